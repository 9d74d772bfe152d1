// The edges of bodies, where their polygons turn from front to back.
#include "core/maths.h"
#include "render/polygon_cutter.h"
#include "screen.h"

namespace {

// Renders small scenes into a 90 by 90 picture with several methods and judges the pixels: which
// are lit, which stay black, and how many differ between two pictures. The constructor sets
// camera, lamp and a matt surface; a test then defines an object, places it as an instance,
// changes options by script and renders. With 30 pixels to the unit, a point (x, y) near z = 0
// lands near pixel (45 + 30x, 45 + 30y). The PolygonCutter tests at the end need no picture and
// call the cutter directly.
class SilhouetteTest : public LibraryTest {
 protected:
  /// Looks along the z axis at a body of radius 1, which is lit from the left.
  SilhouetteTest() {
    // The distance and the focal length are both 10, so the plane z = 0 is seen at scale 1.
    // Changing either, or the window, shifts the pixel positions and counts the tests rely on.
    const QdFloat window[] = {3, 3};
    Qv_Camera("default", qk_lookfrom, by(QdVector{0, 0, 10}), CMDSEP, qk_lookat, by(QdVector{}),
              CMDSEP, qk_focallength, by(10.0f), CMDSEP, qk_window, window, CMDEND);
    Qv_Light("lamp", qk_model, qk_direction, CMDSEP, qk_shinedir, by(QdVector{-1, 0, 0}), CMDEND);
    Qv_Surface("chalk", qk_shadingcoeffs, qk_ambient, by(0.0f), qk_diffuse, by(1.0f), qk_specular,
               by(0.0f), CMDEND);
  }

  Screen screen_{90, 90};
};

TEST_F(SilhouetteTest, TheDarkSideOfABallHasNoBrightRim) {
  define_object("ball", [] { Qv_Primitive(qk_sphere, CMDEND); });
  place("ball", "ball", "chalk");
  for (const QdToken method : {qk_zscanline, qk_zbuffer, qk_painters}) {
    SCOPED_TRACE(method);
    const Picture &picture = screen_.render(method);
    // Column 20 lies about 0.82 left of the centre. The ball's normal there has nearly that share
    // towards the lamp, so diffuse light alone gives about 0.8.
    EXPECT_GT(picture.at(20, 45).r, 0.7f);
    for (int y = 0; y < 90; ++y) {
      // From column 50 on the ball faces away from the lamp, and without ambient light it must
      // stay dark right up to its rim.
      for (int x = 50; x < 90; ++x) ASSERT_LT(picture.at(x, y).r, 0.05f) << x << ' ' << y;
    }
  }
}

TEST_F(SilhouetteTest, BentQuadrilateralsStayWhereTheirCornersAre) {
  define_object("twist", [] {
    Qv_Primitive(qk_superquadric, qk_twistangle, by(90.0f), CMDSEP, qk_e1, by(0.3f), CMDSEP, qk_e2,
                 by(0.3f), CMDEND);
  });
  place("twist", "twist", "chalk");
  // Kept by value, because a second picture is rendered while this one is still needed for the
  // comparison.
  const Picture triangles = screen_.render(qk_zbuffer);
  const Picture &planes = screen_.render(qk_zscanline);
  int different = 0;
  for (size_t i = 0; i < planes.pixels.size(); ++i) {
    different += difference(planes.pixels[i], triangles.pixels[i]) > 0.25f;
  }
  EXPECT_LT(different, 120);
}

TEST_F(SilhouetteTest, HiddenFacesDoNotShowAtTheEdges) {
  define_object("box", [] { Qv_Primitive(qk_box, CMDEND); });
  place("box", "box", "chalk");
  run_script("rotate (instance = box, yaxis, -30); rotate (instance = box, xaxis, 20);");
  // The box is closed and opaque, so its back faces are hidden by the front ones. Culling them may
  // therefore change no more than three stray pixels.
  run_script("option (culling = back);");
  const Picture front = screen_.render(qk_zbuffer);
  run_script("option (culling = off);");
  const Picture &both = screen_.render(qk_zbuffer);
  int different = 0;
  for (size_t i = 0; i < both.pixels.size(); ++i) {
    different += difference(front.pixels[i], both.pixels[i]) > 0.05f;
  }
  EXPECT_LT(different, 4);
}

TEST_F(SilhouetteTest, PatternsDoNotChangeNextToAnEdge) {
  run_script(R"(
    texture cells (procedural, name = checker, colour1 = (0, 1, 0), colour2 = (1, 0, 0));
    surface tile (texturelayer cells (texturelink = cells), shadingcoeffs (luminous = 1, diffuse = 0,
      specular = 0, ambient = 0));
    define object cell { box (width = 1, height = 1, length = 1, centervertex = (0.5, 0.5, 0.5)); }
  )");
  place("cell", "cell", "tile");
  run_script("rotate (instance = cell, zaxis, 10); camera default (projection = orthographic);");
  for (const QdToken method : {qk_zbuffer, qk_painters}) {
    int red = 0, green = 0;
    for (const QvRgba &pixel : screen_.render(method).pixels) {
      red += pixel.r > 0.5f;
      green += pixel.g > 0.5f;
    }
    // Without perspective only the face of 1 by 1 is seen, about 30 * 30 = 900 pixels. Turning it
    // about the line of sight keeps that area.
    EXPECT_GT(red, 800) << method;  // the front
    EXPECT_EQ(green, 0) << method;
  }
}

TEST_F(SilhouetteTest, DentsAndHolesStayOpen) {
  using qv::operator*;
  // An L, and a frame whose hole turns the same way.
  for (const auto &[name, size] :
       {std::pair{std::string("small"), 0.001f}, {"plain", 1.0f}, {"large", 1e5f}}) {
    std::vector<QdVector> corners = {
        {-1.2f, -1, 0},   {-0.2f, -1, 0}, {-0.2f, 0, 0}, {-0.7f, 0, 0},  {-0.7f, 1, 0},
        {-1.2f, 1, 0},    {0, -1, 0},     {2, -1, 0},    {2, 1, 0},      {0, 1, 0},
        {0.4f, -0.5f, 0}, {1, -0.5f, 0},  {1, 0.5f, 0},  {0.4f, 0.5f, 0}};
    for (QdVector &corner : corners) corner = corner * size;
    define_object(name, [&] {
      // Indices count from 1, and -999 starts another contour of the same polygon. Corners 1 to 6
      // are the L, 7 to 10 the frame and 11 to 14 its hole.
      add_mesh(corners, {{1, 2, 3, 4, 5, 6}, {7, 8, 9, 10, -999, 11, 12, 13, 14}});
    });
    add_glowing_surface(name, {1, 0, 0});
    place(name, name, name);
    // The distance grows with the body, so each size gives the same picture and only the magnitude
    // of the coordinates changes. The clipping range has to grow along, or the body would fall
    // outside it.
    Qv_Camera("default", qk_lookfrom, by(QdVector{0, 0, 10 * size}), CMDEND);
    run_script("camera default (clipping = (" + std::to_string(size) + ", " +
               std::to_string(100 * size) + "));");
    for (const char *shading : {"off", "flat", "gouraud", "smooth"}) {
      run_script(std::string("option (shading = ") + shading + ");");
      const Picture expected = screen_.render(qk_zscanline);
      ASSERT_GT(expected.at(20, 30).r, 0.9f);
      for (const QdToken method : {qk_zbuffer, qk_painters}) {
        const Picture &seen = screen_.render(method);
        int different = 0;
        for (size_t i = 0; i < seen.pixels.size(); ++i) {
          different += difference(expected.pixels[i], seen.pixels[i]) > 0.5f;
        }
        EXPECT_LT(different, 300) << size << shading << method;  // half a pixel along the edges
        // Pixel (35, 65) is about (-0.32, 0.68), in the dent of the L, and (65, 45) is about
        // (0.68, 0), in the hole of the frame.
        EXPECT_EQ(seen.at(35, 65).r, 0) << size << shading << method;
        EXPECT_EQ(seen.at(65, 45).r, 0) << size << shading << method;
      }
    }
    run_script("detach (instance = " + name + ");");
  }
}

// Each within a square of 8 m, on a leaning wall whose corners are given in whole millimetres.
TEST_F(SilhouetteTest, EveryMethodFillsTheSameWhereEdgesMeet) {
  using Contours = std::vector<std::vector<std::pair<int, int>>>;
  const std::vector<std::pair<int, int>> wall = {{0, 0}, {8, 0}, {8, 8}, {0, 8}};
  // Contours fill by the even-odd rule, whatever their order or direction. In "overlapping" the
  // two holes cover 16 each and share 4, which is filled again: 64 - 32 + 2 * 4 = 40, or 0.625.
  // Leaving the shared part open would give 0.5625, outside the tolerance.
  const struct {
    std::string name;
    Contours contours;
    // The star's middle counts as empty; filled, it would bring 0.217 to about 0.31. The triangle
    // of "island" lies far outside the picture and adds nothing.
    float area;  ///< of the wall's
  } cases[] = {
      {"door", {wall, {{2, 0}, {5, 0}, {5, 5}, {2, 5}}}, 49 / 64.0f},
      {"touching",
       {wall, {{1, 2}, {4, 2}, {4, 6}, {1, 6}}, {{4, 3}, {7, 3}, {7, 7}, {4, 7}}},
       0.625f},
      {"overlapping",
       {wall, {{1, 1}, {5, 1}, {5, 5}, {1, 5}}, {{3, 3}, {7, 3}, {7, 7}, {3, 7}}},
       0.625f},
      {"dotted", {{{3, 0}, {5, 0}, {5, 3}, {3, 3}}, {{1, 4}, {7, 4}, {7, 8}, {1, 8}}}, 30 / 64.0f},
      {"island", {{{100, 1}, {104, 1}, {104, 7}}, wall}, 1},
      {"star", {{{4, 8}, {2, 0}, {8, 5}, {0, 5}, {6, 0}}}, 0.217f},
      {"bow", {{{0, 0}, {8, 8}, {8, 0}, {0, 8}}}, 0.5f},
  };
  run_script("camera default (projection = orthographic);");
  for (const auto &[name, contours, area] : cases) {
    std::vector<QdVector> corners;
    std::vector<int32_t> indices;
    for (const auto &contour : contours) {
      if (!indices.empty()) indices.push_back(-999);
      for (const auto &[x, y] : contour) {
        const float u = 1000.0f * x - 4000, v = 1000.0f * y - 4000;
        // The factors turn whole metres into whole millimetres, so rounding only removes float
        // error: corner (2, 0) has u = -2000, v = -4000 and becomes (-1000, -3900, -2200).
        corners.push_back({std::round(0.9f * u - 0.2f * v), std::round(0.25f * u + 0.85f * v),
                           std::round(0.3f * u + 0.4f * v)});
        indices.push_back(static_cast<int32_t>(corners.size()));
      }
    }
    define_object(name, [&] { add_mesh(corners, {indices}); });
    add_glowing_surface(name, {1, 0, 0});
    place(name, name, name);
    run_script("scale (instance = " + name + ", (0.0003, 0.0003, 0.0003));");
    for (const QdToken method : {qk_zscanline, qk_zbuffer, qk_painters}) {
      int filled = 0;
      for (const QvRgba &pixel : screen_.render(method).pixels) filled += pixel.r > 0.5f;
      // Pixels of the full wall, about 4225: 64 square metres, times the determinant 0.815 of the
      // slant in x and y, times 0.3 squared for the scale, times 900 pixels per square unit.
      const float whole = 8 * 8 * (0.9f * 0.85f + 0.2f * 0.25f) * 0.09f * 900;
      EXPECT_NEAR(filled / whole, area, 0.05f) << name << method;
    }
    run_script("detach (instance = " + name + ");");
  }
}

TEST_F(SilhouetteTest, HolesStayOpenWhateverASurfaceMakesOfThem) {
  const std::vector<QdVector> corners = {{-1, -1, 0},     {1, -1, 0},        {1, 1, 0},
                                         {-1, 1, 0},      {-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0},
                                         {0.5f, 0.5f, 0}, {0, 0.3f, 0},      {-0.5f, 0.5f, 0}};
  define_object("frame", [&] { add_mesh(corners, {{1, 2, 3, 4, -999, 5, 6, 7, 8, 9}}); });
  add_glowing_surface("red", {1, 0, 0});
  place("frame", "frame", "red");
  // Shadows are switched off because a fake shadow is left out while they are on. Without
  // perspective the back of the extrusion lies right behind its front, so the hole must show
  // black.
  run_script("camera default (projection = orthographic); option (shadows = off);");
  for (const char *model : {"extrude (enabled = on, depth = 1, faceenables = (1, 1, 1))",
                            "extrude (enabled = off), fakeshadow (enabled = on, "
                            "planeenables = (0, 1, 0), planeoffsets = (0, -1, 0))"}) {
    run_script(std::string("surface red (rendermodel (") + model + "));");
    for (const QdToken method : {qk_zscanline, qk_zbuffer, qk_painters}) {
      const Picture &picture = screen_.render(method);
      EXPECT_GT(picture.at(21, 45).r, 0.9f) << model << method;
      EXPECT_EQ(picture.at(45, 45).r, 0) << model << method;
    }
  }
}

// Corners on a straight edge are bent by rounding, and those of a fine curve hardly more.
TEST(PolygonCutter, TellsDentsFromRounding) {
  constexpr int kCorners = 2000;
  std::vector<QvPoint> crescent, plate;
  for (int i = 0; i <= kCorners; ++i) {
    const float t = static_cast<float>(i) / kCorners, height = 2 * t - 1;
    // Bulges into the body, so the outline is dented, yet the slope changes by only 0.0006 from
    // one corner to the next.
    crescent.push_back({0.3f * (1 - height * height), height, 0, 1});
  }
  crescent.push_back({1, 1, 0, 1});
  crescent.push_back({1, -1, 0, 1});
  for (int i = 0; i < 10; ++i) {
    const float t = static_cast<float>(i) / 10;
    plate.push_back({0.3f * t, 0.7f * t, 0.1f * t, 1});
  }
  plate.push_back({0.3f, 0.7f, 0.1f, 1});
  plate.push_back({1, 0, 0, 1});
  const auto is_cut = [](std::vector<QvPoint> &outline) {
    QvPipePoly poly = {};
    poly.vertices = outline.data();
    poly.num_vertices = static_cast<QdInt>(outline.size());
    return qv::PolygonCutter::applies_to(poly);
  };
  // The plate is a triangle with extra corners on one side. Convexity must come out as 0 here, so
  // that the last check shows applies_to leaving such an outline uncut.
  ASSERT_EQ(qv::polygon_convexity(plate), 0);
  EXPECT_TRUE(is_cut(crescent));
  EXPECT_FALSE(is_cut(plate));
}

TEST(PolygonCutter, HolesWithoutAreaFillNoOthers) {
  std::vector<std::vector<QvPoint>> contours = {
      {{0, 0, 0, 1}, {9, 0, 0, 1}, {9, 9, 0, 1}, {0, 9, 0, 1}},
      {{1, 1, 0, 1}, {3, 1, 0, 1}, {1, 3, 0, 1}},
      {{5, 5, 0, 1}, {5, 5, 0, 1}, {5, 5, 0, 1}},
      {{6, 6, 0, 1}, {7, 8, 0, 1}}};
  qv::PolygonCutter cutter;
  for (size_t i = 0; i < contours.size(); ++i) {
    QvPipePoly contour = {};
    contour.vertices = contours[i].data();
    contour.num_vertices = static_cast<QdInt>(contours[i].size());
    contour.is_hole = i > 0;
    // Holds the number of contours still to come, here 3, 2, 1, 0. The cutter answers true only
    // for the last.
    contour.hole_vertex_count = static_cast<QdInt>(contours.size() - 1 - i);
    EXPECT_EQ(cutter.add(contour), i + 1 == contours.size());
  }
  // The square and the triangular hole have 7 corners, and one hole adds two triangles: 7 + 2 - 2
  // = 7. The point and the line add none.
  EXPECT_EQ(cutter.num_triangles(), 7u);
}

}  // namespace
