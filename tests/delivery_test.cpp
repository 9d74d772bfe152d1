/*
 * Checks what a polygon hands over per vertex when it is rendered: which normal, colour, texture
 * and tangent each vertex gets, and what is left out when shading is flat or a value is not
 * wanted. The tests fill a Polygon call by call, render it into a CapturingSink, directly or
 * through capture, and compare the captured lists. The last test takes the callback route of
 * send_polygons_to_host and captures another polygon from inside the callback.
 */
#include "geometry/delivery.h"
#include "geometry/line.h"
#include "geometry/polygon.h"
#include "primitive_capture.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class Delivery : public LibraryTest {
 protected:
  static Polygon &square(Polygon &polygon) {
    for (const QdVector &v : {QdVector{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}) {
      polygon.add_vertex(v);
    }
    return polygon;
  }
};

constexpr QvRgba kRed = {1, 0, 0, 1}, kBlue = {0, 0, 1, 1};

// Looks at the red channel alone, so a whole colour list compares as one short string; whatever is
// not exactly 1 in red counts as 'b'.
std::string red_values(const std::vector<QvRgba> &colours) {
  std::string out;
  for (const QvRgba &c : colours) out += c.r == 1 ? 'r' : 'b';
  return out;
}

}  // namespace

TEST_F(Delivery, NormalsAndColoursApplyToTheVerticesAfterThem) {
  Polygon polygon;
  polygon.add_vertex({});
  polygon.add_normal({0, 0, 5});
  polygon.add_vertex({});
  polygon.add_colour(kRed);
  polygon.add_vertex({});
  polygon.add_normal({0, 3, 0});
  polygon.add_normal({2, 0, 0});
  polygon.add_colour(kBlue);
  polygon.add_vertex({});
  Surface blue("blue");
  blue.colour = kBlue;
  CapturingSink sink(collecting_wants(true, true));
  sink.set_surface(blue);
  polygon.render(sink);
  const CapturedPolygon out = sink.polygons.at(0);
  // Vertices 0 and 1 precede the first colour and fall back on the blue of the surface, vertex 2
  // follows kRed and vertex 3 follows kBlue.
  EXPECT_EQ(red_values(out.colours), "bbrb");
  ASSERT_EQ(out.normals.size(), 4u);
  // Vertex 0 comes before the first normal and still gets it. The {0, 0, 5} arrives at unit
  // length, and of the two normals ahead of vertex 3 the later one wins.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(out.normals[i].z, 1) << i;
  EXPECT_EQ(out.normals[3].x, 1);
}

TEST_F(Delivery, ValuesMissingAtTheEndRepeatAndSurplusOnesAreIgnored) {
  Polygon polygon;
  polygon.add_tangents({1, 0, 0}, {0, 1, 0});
  polygon.add_texture({0.5f, 0, 0});
  square(polygon);
  CapturedPolygon out = capture(polygon).at(0);
  ASSERT_EQ(out.tangents_v.size(), 4u);
  EXPECT_EQ(out.tangents_v[3].y, 1);
  EXPECT_EQ(out.texcoords[3].x, 0.5f);

  for (int i = 0; i < 1000; ++i) {
    polygon.add_texture({});
    polygon.add_tangents({1, 0, 0}, {0, 1, 0});
    polygon.add_normal({0, 0, 1});
    polygon.add_colour(kRed);
  }
  out = capture(polygon).at(0);
  EXPECT_EQ(out.normals.size(), 4u);
  EXPECT_EQ(out.colours.size(), 4u);

  out = capture(polygon, false, false).at(0);
  EXPECT_TRUE(out.texcoords.empty() && out.tangents_u.empty());
}

TEST_F(Delivery, FlatShadingTakesOneColourAndNoNormals) {
  Polygon polygon;
  polygon.add_normal({0, 0, 1});
  polygon.add_colour(kBlue);
  polygon.add_colour(kRed);
  CapturingSink sink({.colour = {1, 1, 1, 0.25f}});
  square(polygon).render(sink);
  const CapturedPolygon out = sink.polygons.at(0);
  EXPECT_TRUE(out.normals.empty());
  ASSERT_EQ(out.colours.size(), 1u);
  EXPECT_EQ(out.colours[0].b, 1);
  // The 0.25 matches the alpha of the colour given to the sink, while kBlue itself has an alpha of
  // 1.
  EXPECT_EQ(out.colours[0].a, 0.25f);
}

TEST_F(Delivery, CallbacksMayAskForPolygonsThemselves) {
  Polygon polygon;
  square(polygon);
  Line line({}, {1, 1, 1});
  EXPECT_TRUE(capture(line).empty());

  g_scene->opt.fast_wireframe = true;
  Surface &surface = g_scene->surfaces.front();
  // Static because a lambda without captures, which converts to a plain function pointer, can
  // still reach it. It is reset below so a repeated run of the test counts from zero.
  static int calls;
  calls = 0;
  const auto callback = [](QvSendPolyRecord *record) {
    ++calls;
    EXPECT_EQ(record->user4, 4);
    Polygon inner;
    EXPECT_EQ(capture(square(inner)).size(), 1u);
    EXPECT_EQ(record->polygon->num_vertices, 4);
    // The exception leaves through send_polygons_to_host; the capture after it shows that delivery
    // still works once a callback has thrown.
    throw FatalReport{"host"};
  };
  EXPECT_THROW(send_polygons_to_host(polygon, surface, callback, {1, 2, 3, 4}, true, true),
               FatalReport);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(capture(polygon).size(), 1u);
  send_polygons_to_host(polygon, surface, nullptr, {});
}
