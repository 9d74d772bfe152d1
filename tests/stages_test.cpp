// What the rendering models of a surface make of its polygons.
#include <cmath>

#include "recording_method.h"

namespace qv {
namespace {

// Sends single polygons through the pipeline with a rendering model set on their surface, and
// checks the polygons that reach the recording host. A test changes the model, the options or the
// light, calls send, and compares the count, order and corners of what comes back; colours and
// planes are read from g_host.polygons, which the next send clears. Model, options and light carry
// over from one send to the next within a test, so the order of the steps matters.
class StagesTest : public PassTest {
 protected:
  StagesTest() : surface_(g_scene->surfaces.add("s")), model(surface_.render_model.emplace()) {}

  /// Sends a polygon and answers what has come of it, in world coordinates.
  std::vector<std::vector<QdVector>> send(std::vector<QvPoint> points,
                                          std::vector<QvRgba> colours = {}) {
    g_host.polygons.clear();
    Pipeline &pipeline = open().pipeline;
    pipeline.set_surface(surface_);
    QvPipePoly poly = pipeline.new_polygon(static_cast<int>(points.size()));
    // The polygon only points into the two parameters, which are taken by value and so live until
    // after close().
    poly.vertices = points.data();
    poly.colours = colours.data();
    poly.num_colours = static_cast<int>(colours.size());
    pipeline.send(poly);
    close();
    std::vector<std::vector<QdVector>> seen;
    for (const SeenPolygon &polygon : g_host.polygons) {
      auto &vertices = seen.emplace_back();
      // The eye stands at z = 10 and its depth grows away from it, so depth 11 is z = -1 in the
      // world.
      for (const QvPoint &p : polygon.eye) vertices.push_back({p.x, p.y, 10 - p.z});
    }
    return seen;
  }
  static std::vector<QvPoint> square(float size = 1) {
    return {{0, 0, 0, 1}, {size, 0, 0, 1}, {size, size, 0, 1}, {0, size, 0, 1}};
  }
  static void expect_near(const QdVector &seen, const QdVector &expected) {
    EXPECT_NEAR(seen.x, expected.x, 1e-4f);
    EXPECT_NEAR(seen.y, expected.y, 1e-4f);
    EXPECT_NEAR(seen.z, expected.z, 1e-4f);
  }

  Surface &surface_;
  // Refers into surface_ and must be declared after it, since members are initialised in the order
  // of declaration.
  RenderModel &model;
};

}  // namespace

TEST_F(StagesTest, OutlineRunsAtItsWidthAlongTheEdges) {
  model.outline = {.enabled = true, .width = 0.1f, .mode = tok::BOTH};
  const auto seen = send(square(), {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 1, 1}});
  ASSERT_EQ(seen.size(), 5u);
  expect_near(seen[0][0], {0, 0, 0});
  // Four bands and the interior. A band runs along its edge and back inside: (0, 0), (1, 0), (0.9,
  // 0.1), (0.1, 0.1).
  expect_near(seen[0][2], {0.9f, 0.1f, 0});
  expect_near(seen[4][2], {0.9f, 0.9f, 0});
  // Each part of the band has the colours of its own edge.
  EXPECT_EQ(g_host.polygons[1].colours[0].g, 1);
  EXPECT_EQ(g_host.polygons[1].colours[1].b, 1);
  // Corner 3 is the inner one next to the start of the edge, and takes that corner's green.
  EXPECT_EQ(g_host.polygons[1].colours[3].g, 1);

  model.outline.mode = tok::INTERIOR;
  EXPECT_EQ(send(square()).size(), 1u);
}

TEST_F(StagesTest, OutlineOfStraightReflexAndDoubledCorners) {
  model.outline = {.enabled = true, .width = 0.1f, .mode = tok::INTERIOR};
  g_scene->opt.render_level = tok::ZSCANLINE;  // takes it whole
  // An L with a vertex in the middle of its first side, which is there twice.
  const auto seen = send({{0, 0, 0, 1},
                          {1, 0, 0, 1},
                          {1, 0, 0, 1},
                          {2, 0, 0, 1},
                          {2, 1, 0, 1},
                          {1, 1, 0, 1},
                          {1, 2, 0, 1},
                          {0, 2, 0, 1}});
  ASSERT_EQ(seen.size(), 1u);
  expect_near(seen[0][1], {1, 0.1f, 0});
  expect_near(seen[0][2], {1, 0.1f, 0});
  // At the reflex corner (1, 1) both edges move into the body, down to y = 0.9 and left to x =
  // 0.9. Corners keep their numbers, doubled ones included.
  expect_near(seen[0][5], {0.9f, 0.9f, 0});
}

TEST_F(StagesTest, PolygonsTooThinForABandStayWhole) {
  // Bands from opposite sides would need 1.2 of a square only 1 wide, so the interior would turn
  // inside out.
  model.outline = {.enabled = true, .width = 0.6f, .mode = tok::BOTH};
  const auto seen = send(square());
  ASSERT_EQ(seen.size(), 1u);
  expect_near(seen[0][2], {1, 1, 0});
  model.outline.mode = tok::INTERIOR;
  EXPECT_EQ(send(square()).size(), 0u);
  model.outline.min_interior_area = 0;
  EXPECT_EQ(send(square()).size(), 1u);
}

TEST_F(StagesTest, ExtrusionAddsBackAndSides) {
  model.extrude = {.enabled = true,
                   .side_colour = {0, 1, 0, 1},
                   .back_colour = {0, 0, 1, 1},
                   .depth = 1,
                   .front_face = true,
                   .side_faces = true,
                   .back_face = true};
  std::vector<QvPoint> points = square();
  for (QvPoint &p : points) p = {p.x + 1, p.y + 1, p.z, 1};  // no side is seen edge-on
  const auto seen = send(points);
  ASSERT_EQ(seen.size(), 6u);
  // The back comes first, with its corners reversed, so it starts at the square's last one. Four
  // sides follow, and the front is last.
  expect_near(seen[0][0], {1, 2, -1});
  expect_near(seen[1][0], {1, 1, -1});
  expect_near(seen[1][2], {2, 1, 0});
  expect_near(seen[5][0], {1, 1, 0});
  EXPECT_EQ(g_host.polygons[0].colours[0].b, 1);
  EXPECT_EQ(g_host.polygons[1].colours[0].g, 1);
  // The back faces -z in the world, which is +z in eye coordinates.
  EXPECT_NEAR(g_host.polygons[0].plane.normal.z, 1, 1e-5f);

  // To a point at that very distance: the sides are triangles.
  model.extrude.use_vanishing_point = true;
  model.extrude.back_face = false;
  model.extrude.vanishing_point = {0.5f, 0.5f, -1, 1};
  // Each corner is sqrt(0.25 + 0.25 + 1) from the vanishing point, so all back corners fall
  // together there.
  model.extrude.depth = std::sqrt(1.5f);
  EXPECT_EQ(send(square()).at(0).size(), 3u);

  // Without any of its faces it is what it was.
  model.extrude = {.enabled = true};
  EXPECT_EQ(send(square()).size(), 1u);

  send({{0, 0, 0, 1}, {1, 0, 0, 1}});
  EXPECT_EQ(reports(), "ERR_EXTRUSION_LINES");
}

TEST_F(StagesTest, FakeShadowsFallOnPlanesOfTheWorld) {
  g_scene->opt.shading = tok::FLAT_SHADING;
  g_scene->opt.shadows = false;
  model.fake_shadow = {.enabled = true,
                       .plane_enabled = {false, true, false},
                       .plane_position = {0, -2, 0},
                       .colour_scale = 0.5f,
                       .plane_colour = {{}, {1, 0, 0, 1}, {}}};
  Light::Settings &light = g_scene->lights.front().settings;
  light.shine_from = {0, 4, 0};
  const std::vector<QvPoint> triangle = {{-1, 1, 1, 1}, {1, 1, 1, 1}, {0, 1, -1, 1}};
  auto seen = send(triangle);
  ASSERT_EQ(seen.size(), 2u);
  // The shadow comes before the polygon itself. From the lamp at y = 4 it is 3 down to the corner
  // and 6 to the plane, which doubles x and z.
  expect_near(seen[0][0], {-2, -2, 2});
  expect_near(seen[0][2], {0, -2, -2});
  expect_near(seen[1][0], {-1, 1, 1});
  EXPECT_EQ(g_host.polygons[0].colours[0].r, 0.5f);
  EXPECT_NEAR(g_host.polygons[0].plane.normal.y, 1, 1e-5f);

  light.model = tok::LIGHT_DIRECTION;
  light.shine_from = {1, 1, 0};
  // The light falls along (-1, -1, 0); 3 down to the plane moves x from -1 to -4. A direction
  // parallel to the plane, as next, never meets it.
  expect_near(send(triangle).at(0)[0], {-4, -2, 1});
  light.shine_from = {1, 0, 0};
  EXPECT_EQ(send(triangle).size(), 1u);

  // What throws one lies between the lamp and the plane.
  light = {};
  light.shine_from = {0, 0.5f, 0};
  EXPECT_EQ(send(triangle).size(), 1u);
  // One corner above the lamp is enough to drop the whole shadow.
  EXPECT_EQ(send({{-1, 0, 1, 1}, {1, 0, 1, 1}, {0, 1, -1, 1}}).size(), 1u);
  light.shine_from = {0, 4, 0};
  model.fake_shadow.plane_position[1] = 2;
  EXPECT_EQ(send(triangle).size(), 1u);
  seen = send({{-1, 1, 1, 1}, {1, 1, 1, 1}, {0, 3, -1, 1}});
  ASSERT_EQ(seen.at(0).size(), 3u);
  // Only the part above the plane throws a shadow. The edge from (-1, 1, 1) to (0, 3, -1) is cut
  // at (-0.5, 2, 0), which stays where it is.
  expect_near(seen[0][0], {-0.5f, 2, 0});
  expect_near(seen[0][2], {0, 2, -2});
  model.fake_shadow.plane_position[1] = -2;

  // A spot light has to reach the whole polygon.
  light = {};
  light.model = tok::LIGHT_SPOT;
  light.shine_from = {0, 4, 0};
  light.cos_cutoff = 0.8f;
  EXPECT_EQ(send(triangle).size(), 2u);
  // Seen from the lamp, the corners have cosines of about 0.905 and 0.949 to straight down: inside
  // a cutoff of 0.8, outside one of 0.95.
  light.cos_cutoff = 0.95f;
  EXPECT_EQ(send(triangle).size(), 1u);

  // Widens the cone again, so that the missing shadow below is due to the option alone.
  light.cos_cutoff = 0;
  g_scene->opt.shadows = true;
  EXPECT_EQ(send(triangle).size(), 1u);
}

}  // namespace qv
