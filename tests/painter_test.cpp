// The painter's method shows what the z-buffer shows.
#include "screen.h"

namespace {

constexpr int kWidth = 240, kHeight = 180;

class PainterTest : public LibraryTest {
 protected:
  // Objects and light are shared by the tests; instances and surfaces are added by each test as it
  // needs them.
  PainterTest() {
    define_object("ball", [] { Qv_Primitive(qk_sphere, CMDEND); });
    define_object("box", [] { Qv_Primitive(qk_box, CMDEND); });
    run_script("light lamp (model = direction, shinefrom = (1, 2, 3));");
  }

  // Surface and instance get the same name, so each shown thing has a colour of its own and names
  // must differ within a test.
  static void show(const char *object, const char *name, const QdVector &where,
                   const QdColor &colour) {
    Qv_Surface(name, qk_color, qk_rgb, &colour, CMDEND);
    place(object, name, name, where);
  }
  // The text lands inside the parentheses of the option command, so a caller can append more
  // settings: "off, antialias (enabled = on)" sets both.
  static void shade(const std::string &shading) {
    run_script("option (shading = " + shading + ");");
  }
  QvRgba middle(QdToken method) { return screen_.render(method).at(kWidth / 2, kHeight / 2); }

  Screen screen_{kWidth, kHeight};
};

}  // namespace

TEST_F(PainterTest, ShowsWhatTheZBufferShows) {
  Qv_Camera("default", qk_lookfrom, by(QdVector{2, 3, 7}), CMDEND);
  show("box", "near", {1, 0, 3}, {1, 0, 0});
  show("ball", "middle", {0, 0, 0}, {0, 1, 0});
  show("box", "far", {-1, 0, -3}, {0, 0, 1});
  for (const std::string shading : {"off", "flat", "gouraud", "smooth"}) {
    for (const std::string antialias : {"off", "on"}) {
      SCOPED_TRACE("shading " + shading + " antialias " + antialias);
      shade(shading + ", antialias (enabled = " + antialias + ")");
      const Picture expected = screen_.render(qk_zbuffer), seen = screen_.render(qk_painters);
      EXPECT_EQ(reports(), "");
      // Must hold before the loop, which indexes both pictures by the size of this one.
      ASSERT_EQ(seen.pixels.size(), static_cast<size_t>(kWidth * kHeight));
      // Counts pixels that stand out from black, so that two empty pictures can't pass as equal.
      // With 600 drawn pixels, fewer than 30 may differ.
      int drawn = 0, different = 0;
      for (size_t i = 0; i < seen.pixels.size(); ++i) {
        drawn += difference(expected.pixels[i], {0, 0, 0, 1}) > 0.05f;
        different += difference(expected.pixels[i], seen.pixels[i]) > 0.02f;
      }
      EXPECT_GT(drawn, 500);
      EXPECT_LT(different, drawn / 20);  // samples on edges may change hands
    }
  }
}

TEST_F(PainterTest, DrawsByTheMeanDepthOfAllVertices) {
  shade("off");
  Qv_Camera("default", qk_lookfrom, by(QdVector{0, 0, 10}), CMDEND);
  // Makes a square whose lower edge lies at z0 and upper edge at z1. The eye is at z = 10, so a
  // greater z is nearer.
  const auto add = [](const char *name, float z0, float z1, const QdColor &colour) {
    define_object(name, [&] { add_polygon({{-1, -1, z0}, {1, -1, z0}, {1, 1, z1}, {-1, 1, z1}}); });
    show(name, name, {0, 0, 0}, colour);
  };
  // They cross: the z-buffer would show both.
  add("slanted", -2, 3, {1, 0, 0});
  add("upright", 0, 0, {0, 1, 0});
  const Picture &seen = screen_.render(qk_painters);
  // One row on either side of the middle row 90; red in both means no crossing is visible.
  for (const int y : {80, 100}) EXPECT_EQ(seen.at(kWidth / 2, y).r, 1);
}

TEST_F(PainterTest, OpacityCountsWithTransparencyOnly) {
  add_glowing_surface("glass", {1, 0, 0}, 0.3f);
  place("box", "box", "glass");
  run_script("background (colour = (1, 1, 1));");
  for (const QdToken method : {qk_zbuffer, qk_painters}) {
    for (const std::string shading : {"off", "flat", "gouraud"}) {
      for (const bool transparency : {false, true}) {
        SCOPED_TRACE(testing::Message() << method << ' ' << shading << ' ' << transparency);
        shade(shading + ", transparency = " + (transparency ? "on" : "off"));
        const QvRgba seen = middle(method);
        EXPECT_NEAR(seen.r, 1, 1e-5);
        // Red at opacity 0.3 over white leaves 0.7 of the background's green. Without transparency
        // the opacity is ignored and green is 0. Red is 1 both ways.
        EXPECT_NEAR(seen.g, transparency ? 0.7f : 0, 1e-5);
      }
    }
  }
}

TEST_F(PainterTest, ASurfaceCanBeLitInAnUnshadedScene) {
  show("box", "box", {0, 0, -0.3f}, {1, 1, 1});  // its corner is not in the middle
  shade("off");
  Qv_Surface("box", qk_shadingoverride, qk_flat, CMDEND);
  // The override alone must give exactly what flat shading of the whole scene gives. The last
  // check rules out that both are black.
  const float lit = middle(qk_zbuffer).r;
  shade("flat");
  EXPECT_EQ(lit, middle(qk_zbuffer).r);
  EXPECT_GT(lit, 0.1f);
}
