// Pictures of the scanline methods, pixel by pixel.
#include <atomic>
#include <cstring>
#include <ctime>
#include <mutex>
#include <numeric>
#include <optional>
#include <random>
#include <thread>

#include "screen.h"

namespace {

std::string text(const QvRgba &c) {
  char out[40];
  // The small addition keeps a value just below zero from printing as -0.00, and lifts one just
  // below a rounding step: 0.12499 prints as 0.13.
  std::snprintf(out, sizeof out, "%.2f %.2f %.2f", c.r + 1e-4, c.g + 1e-4, c.b + 1e-4);
  return out;
}

// The same parts of a pixel may be added up in another order.
constexpr float kRounding = 1e-5f;

// The largest difference at one pixel. Pictures of different sizes fail the test, but the loop
// still stays within the smaller one.
float difference(const Picture &a, const Picture &b) {
  EXPECT_EQ(a.width, b.width);
  EXPECT_EQ(a.height, b.height);
  float most = 0;
  for (size_t i = 0; i < std::min(a.pixels.size(), b.pixels.size()); ++i) {
    most = std::max(most, difference(a.pixels[i], b.pixels[i]));
  }
  return most;
}

const QdColor kRed = {1, 0, 0}, kGreen = {0, 1, 0}, kBlue = {0, 0, 1};

/// The world is the image: one unit is a pixel, and what has the greater z is nearer.
class ScanlineTest : public LibraryTest {
 protected:
  ScanlineTest() { set_size(20, 10); }
  // The handler belongs to the library and not to the test, so it is taken back here even if a
  // test ends early.
  ~ScanlineTest() override { Qv_Reset_User_Interrupt_Handler(); }

  // The eye is 100 in front of z = 0 and the window is measured at that distance. In perspective
  // too, a unit on the plane z = 0 is therefore one pixel, while nearer things look larger.
  static void set_size(int width, int height, QdToken projection = qk_orthographic) {
    Screen::resize(width, height);
    const auto w = static_cast<float>(width), h = static_cast<float>(height);
    const QdVector eye = {w / 2, h / 2, 100}, middle = {w / 2, h / 2, 0};
    const QdFloat window[] = {w, h};
    Qv_Camera("default", qk_lookfrom, &eye, CMDSEP, qk_lookat, &middle, CMDSEP, qk_window, window,
              CMDSEP, qk_focallength, by(100.0f), CMDSEP, qk_projection, projection, CMDEND);
  }
  static void set_perspective(int width, int height) { set_size(width, height, qk_perspective); }
  static void set(const std::string &options) { run_script("option (" + options + ");"); }

  /// Defines an object and places it, with a glowing surface of its own.
  void show(const QdColor &colour, float opacity, const std::function<void()> &add_primitives) {
    const std::string name = "thing" + std::to_string(things_++);
    define_object(name, add_primitives);
    add_glowing_surface(name, colour, opacity);
    place(name, name, name);
  }
  void polygon(const std::vector<QdVector> &corners, const QdColor &colour, float opacity = 1) {
    show(colour, opacity, [&] { add_polygon(corners); });
  }
  void rectangle(float left, float bottom, float right, float top, float z, const QdColor &colour,
                 float opacity = 1) {
    polygon({{left, bottom, z}, {right, bottom, z}, {right, top, z}, {left, top, z}}, colour,
            opacity);
  }

  // The reference is to the screen's own picture. A test that compares two renders has to copy the
  // first.
  const Picture &render(QdToken method = nullptr) { return screen_.render(method); }
  /// A pixel of the last picture, counted from the bottom left.
  std::string at(int x, int y) const { return text(screen_.picture.at(x, y)); }

  Screen screen_{20, 10};

 private:
  int things_ = 0;
};

}  // namespace

TEST_F(ScanlineTest, PixelsAreAsFullAsTheirParts) {
  rectangle(0, 0, 20, 10, 0, kBlue);
  rectangle(5.5f, 2.5f, 10.25f, 8, 1, kRed);
  rectangle(12.25f, 2, 12.75f, 8, 1, kGreen);
  set("antialias (enabled = on)");
  render();
  // Red begins at 5.5 and ends at 10.25, so it fills half of column 5 and a quarter of column 10.
  // It begins at 2.5 in height, which leaves half of row 2 and, in the corner, 0.5 * 0.5 = 0.25.
  // Green is narrower than a pixel and fills half of column 12.
  EXPECT_EQ(at(4, 5), "0.00 0.00 1.00");
  EXPECT_EQ(at(5, 5), "0.50 0.00 0.50");
  EXPECT_EQ(at(6, 5), "1.00 0.00 0.00");
  EXPECT_EQ(at(10, 5), "0.25 0.00 0.75");
  EXPECT_EQ(at(12, 5), "0.00 0.50 0.50");
  EXPECT_EQ(at(7, 2), "0.50 0.00 0.50");
  EXPECT_EQ(at(5, 2), "0.25 0.00 0.75");
  EXPECT_EQ(at(7, 7), "1.00 0.00 0.00");
  EXPECT_EQ(at(7, 8), "0.00 0.00 1.00");

  set("antialias (oversample = (3, 8))");
  render();
  // The quarter in the corner must not depend on the number of samples.
  EXPECT_EQ(at(5, 2), "0.25 0.00 0.75");
  EXPECT_EQ(at(19, 9), "0.00 0.00 1.00");
}

TEST_F(ScanlineTest, NothingShowsThroughSharedEdges) {
  rectangle(0, 0, 20, 10, 0, kBlue);
  // A fan around a point that lies on no pixel's border.
  const QdVector middle = {9.37f, 4.81f, 1};
  std::mt19937 random(3);
  float angle = 0;
  std::vector<QdVector> rim;
  // Steps of 0.05 to 0.38 radians end short of a full turn, and the last triangle goes back to the
  // first rim point. At a radius of 30 the fan covers the whole image.
  for (; angle < 6.2f; angle += 0.05f + static_cast<float>(random() % 100) / 300) {
    rim.push_back({middle.x + 30 * std::cos(angle), middle.y + 30 * std::sin(angle), 1});
  }
  for (size_t i = 0; i < rim.size(); ++i)
    polygon({middle, rim[i], rim[(i + 1) % rim.size()]}, kRed);
  set("antialias (enabled = on)");
  for (const QvRgba &pixel : render().pixels) {
    // Blue lies behind the fan, so a gap between two triangles would show as a blue part, and an
    // edge counted short as an alpha below 1.
    EXPECT_EQ(text(pixel), "1.00 0.00 0.00");
    EXPECT_EQ(pixel.a, 1);
  }
}

TEST_F(ScanlineTest, LayersShowThroughInTheOrderOfTheirDepth) {
  rectangle(0, 0, 20, 10, 0, kBlue);
  rectangle(2, 0, 12, 10, 2, kRed, 0.3f);
  // Green is defined after red but lies behind it, so the order of definition cannot stand in for
  // depth.
  rectangle(8, 0, 18.5f, 10, 1, kGreen, 0.5f);
  for (const std::string shading : {"smooth", "off"}) {
    set("shading = " + shading);
    render();
    EXPECT_EQ(at(5, 5), "0.30 0.00 0.70");
    // Red takes 0.3, green half of the remaining 0.7, and blue gets the last 0.35.
    EXPECT_EQ(at(10, 5), "0.30 0.35 0.35");
    EXPECT_EQ(at(15, 5), "0.00 0.50 0.50");
    // Green ends at 18.5 and covers half of this pixel at half opacity, so it adds 0.25.
    EXPECT_EQ(at(18, 5), "0.00 0.25 0.75");
  }
  set("shading = smooth, transparency = off");
  render();
  EXPECT_EQ(at(10, 5), "1.00 0.00 0.00");
}

TEST_F(ScanlineTest, TheNearerOfCrossingPolygonsWins) {
  // They cross at x = 10, the second time with glass between them.
  polygon({{0, 0, 0}, {20, 0, 20}, {20, 10, 20}, {0, 10, 0}}, kRed);
  // Red lies at z = x and green at z = 20 - x. In the middle of column 9 that is 9.5 against 10.5,
  // so green is nearer; one column on it is the other way round.
  polygon({{0, 0, 20}, {20, 0, 0}, {20, 10, 0}, {0, 10, 20}}, kGreen);
  render();
  EXPECT_EQ(at(9, 5), "0.00 1.00 0.00");
  EXPECT_EQ(at(10, 5), "1.00 0.00 0.00");
  // The glass lies at z = 25 - x and meets red at x = 12.5. At 11.5 it is in front, 13.5 against
  // 11.5, and at 13.5 it is hidden behind red.
  polygon({{0, 0, 25}, {20, 0, 5}, {20, 10, 5}, {0, 10, 25}}, kBlue, 0.5f);
  render();
  EXPECT_EQ(at(3, 5), "0.00 0.50 0.50");
  EXPECT_EQ(at(11, 5), "0.50 0.00 0.50");
  EXPECT_EQ(at(13, 5), "1.00 0.00 0.00");
}

// Each pixel is the mean of what lines of sight through the middle of its row meet.
TEST_F(ScanlineTest, RandomTrianglesMatchTheirDefinition) {
  struct Triangle {
    QdVector corners[3];
    QdColor colour;
    float opacity;

    bool covers(double x, double y) const {
      int left = 0;
      for (int i = 0; i < 3; ++i) {
        const QdVector &a = corners[i], &b = corners[(i + 1) % 3];
        left += (a.x - x) * (b.y - y) > (b.x - x) * (a.y - y);
      }
      // The point is inside if it lies on the same side of the three edges. Counts of 3 and 0
      // stand for the two directions in which the corners may run.
      return left % 3 == 0;
    }
  };
  std::mt19937 random(7);
  const auto number = [&](float high) {
    return high * static_cast<float>(random() % 10000) / 10000;
  };
  for (const int count : {3, 12, 40, 300}) {
    std::vector<Triangle> triangles;
    for (int i = 0; i < count; ++i) {
      // One triangle in three is glass, beginning with the first.
      Triangle triangle = {{}, {number(1), number(1), number(1)}, i % 3 ? 1.0f : 0.4f};
      // One depth for the whole triangle, so triangles do not cross and sorting them by a single
      // corner is enough for the comparison.
      const float z = number(50);
      for (QdVector &corner : triangle.corners) corner = {number(20), number(10), z};
      polygon({triangle.corners[0], triangle.corners[1], triangle.corners[2]}, triangle.colour,
              triangle.opacity);
      triangles.push_back(triangle);
    }
    render();
    // The greatest z, which is the nearest, comes first; equal depths keep the order of
    // definition.
    std::ranges::stable_sort(triangles, std::greater{},
                             [](const Triangle &t) { return t.corners[0].z; });
    for (int y = 0; y < 10; ++y) {
      for (int x = 0; x < 20; ++x) {
        constexpr int kSights = 200;
        QvRgba mean = {};
        // Each of the 200 sights carries an equal share of the light along the middle of the row.
        // A triangle takes its opacity's part of what the nearer ones left, and an opaque one
        // leaves nothing.
        for (int i = 0; i < kSights; ++i) {
          float light = 1.0f / kSights;
          for (const auto &triangle : triangles) {
            if (!triangle.covers(x + (i + 0.5) / kSights, y + 0.5)) continue;
            const auto &[r, g, b] = triangle.colour;
            const float part = light * triangle.opacity;
            mean = {mean.r + part * r, mean.g + part * g, mean.b + part * b, 1};
            light -= part;
          }
        }
        const QvRgba &pixel = screen_.picture.at(x, y);
        // A sight is 0.005 of the pixel, so an edge can be found that much off; the limit allows
        // twice as much.
        EXPECT_LT(difference(pixel, mean), 0.01f) << count << ": " << x << ' ' << y;
      }
    }
    Qv_Flush(qk_structures, CMDEND);
    set_size(20, 10);  // of the new camera
  }
}

TEST_F(ScanlineTest, ThousandsOfLayersAreFast) {
  constexpr int kLayers = 3000;
  constexpr float kOpacity = 0.02f;
  std::vector<int> depths(kLayers);
  std::iota(depths.begin(), depths.end(), 0);
  // Layers that arrive already sorted would be the easy case.
  std::ranges::shuffle(depths, std::mt19937(1));
  std::vector<QdVector> corners;
  std::vector<std::vector<QdInt>> quads;
  for (const int depth : depths) {
    // Indices of a mesh count from 1.
    const int first = static_cast<int>(corners.size()) + 1;
    const auto z = static_cast<float>(depth) / 100;
    for (const auto &[x, y] : {std::pair{0, 0}, {20, 0}, {20, 10}, {0, 10}}) {
      corners.push_back({static_cast<float>(x), static_cast<float>(y), z});
    }
    quads.push_back({first, first + 1, first + 2, first + 3});
  }
  show(kRed, kOpacity, [&] { add_mesh(corners, quads); });
  rectangle(0, 0, 20, 10, -1, kBlue);

  const std::clock_t begin = std::clock();
  render();
  EXPECT_LT(std::clock() - begin, 10 * CLOCKS_PER_SEC);  // minutes, if each layer sorts them anew
  // What 3000 layers let through is 0.98 to the power of 3000, less than 1e-26, so the pixel is
  // practically pure red.
  const float seen = std::pow(1 - kOpacity, static_cast<float>(kLayers));
  EXPECT_LT(difference(screen_.picture.at(10, 5), {1 - seen, 0, seen, 1}), 0.001f);
}

TEST_F(ScanlineTest, FourTimesTheGlassTakesFourTimesTheTime) {
  std::mt19937 random(7);
  // Steps of a hundredth from 0 up to just below the end.
  const auto number = [&](int end) { return static_cast<float>(random() % (100 * end)) / 100; };
  // Builds a scene with this many triangles, measures it and clears it away. The camera goes with
  // the flush, so each call begins by setting the size again.
  const auto seconds = [&](int count) {
    set_size(200, 100);
    std::vector<QdVector> corners;
    std::vector<std::vector<QdInt>> triangles;
    for (int i = 1; i < 3 * count; i += 3) {
      // The corners add up to 12 to the place, which keeps them within the 200 by 100 image.
      const QdVector place = {number(188), number(88), number(50)};
      for (int corner = 0; corner < 3; ++corner) {
        corners.push_back({place.x + number(12), place.y + number(12), place.z});
      }
      triangles.push_back({i, i + 1, i + 2});
    }
    show(kRed, 0.1f, [&] { add_mesh(corners, triangles); });
    std::clock_t least = std::numeric_limits<std::clock_t>::max();
    for (int i = 0; i < 3; ++i) {
      const std::clock_t begin = std::clock();
      render();
      // The fastest of three runs is the one least disturbed by other work on the machine.
      least = std::min(least, std::clock() - begin);
    }
    Qv_Flush(qk_structures, CMDEND);
    return static_cast<double>(least) / CLOCKS_PER_SEC;
  };
  const double few = seconds(14000), many = seconds(56000);
  // Time that grows with the count gives a factor of 4, and time that grows with its square 16; 7
  // lies between them with room for noise.
  EXPECT_LT(many, 7 * few);  // far more, if each change goes through all layers
}

// Their planes and corners are beyond what single precision can multiply.
TEST_F(ScanlineTest, HugePolygonsEndTheRenderOfNoMethod) {
  rectangle(0, 0, 20, 10, 0, kGreen, 0.5f);
  // In single precision 1e13 overflows as a product of three, 1e20 already when squared, and 3e38
  // even when doubled.
  for (const float size : {1e13f, 1e20f, 3e38f}) {
    polygon({{-size, -size, 0}, {size, -size, 1}, {0, size, 0}}, kRed);
    // Runs from far behind the image to far behind the eye, so in perspective it has to be cut.
    polygon({{0, 0, -size}, {size, 5, 0}, {0, 10, size}}, kRed);
  }
  for (const bool perspective : {false, true}) {
    if (perspective) set_perspective(20, 10);
    for (const QdToken method : {qk_zscanline, qk_hiddenras, qk_zbuffer, qk_painters}) {
      render(method);
      // The colours are not checked, just that the ten rows arrive.
      EXPECT_EQ(screen_.rows.size(), 10u) << method;
    }
  }
}

TEST_F(ScanlineTest, OneOfTwoPolygonsInOnePlaneIsSeen) {
  set_perspective(200, 100);
  set("antialias (enabled = on)");
  std::mt19937 random(5);
  const auto number = [&](float low, float high) {
    // The divisor is 2 to the power of 32, the number of values the generator can give.
    return low + (high - low) * static_cast<float>(random()) / 4294967296.0f;
  };
  const float a = 2.3f, b = -1.7f;  // steep
  const auto quad = [&](const QdColor &colour, float size) {
    std::vector<QdVector> points;
    for (int i = 0; i < 4; ++i) {
      // Quarter turns, each with up to one radian added. That is less than a quarter turn, so the
      // corners stay in order round the middle.
      const float angle = static_cast<float>(i) * 1.5707963f + number(0, 1);
      const float x = size * std::cos(angle), y = size * std::sin(angle);
      // Both quads take z from the same formula, but their rounded corners differ, so the planes
      // worked out from them may differ slightly too.
      points.push_back({100 + x, 50 + y, a * x + b * y});
    }
    polygon(points, colour);
  };
  quad(kRed, 12);
  quad(kGreen, 18);
  const Picture &picture = render();
  const auto is_red = [&](int x, int y) { return picture.at(x, y).r > 0.99f; };
  for (int y = 0; y < 100; ++y) {
    // Red lies whole in green, and neither shows in stripes.
    for (int x = 1; x < 199; ++x) {
      // A pixel that is not red between two red ones in a row would be a stripe.
      EXPECT_FALSE(!is_red(x, y) && is_red(x - 1, y) && is_red(x + 1, y));
    }
  }
  EXPECT_EQ(at(100, 50), "1.00 0.00 0.00");
}

TEST_F(ScanlineTest, ConcavePolygonsAndHoles) {
  // An M, a bow tie, and a frame.
  polygon({{0, 0, 0},
           {2, 0, 0},
           {2, 4, 0},
           {4, 2, 0},
           {6, 4, 0},
           {6, 0, 0},
           {8, 0, 0},
           {8, 8, 0},
           {4, 4, 0},
           {0, 8, 0}},
          kRed);
  // The corners are in crossing order: two edges meet at (11, 5), which leaves one triangle above
  // and one below, and nothing at the sides.
  polygon({{9, 1, 0}, {13, 9, 0}, {9, 9, 0}, {13, 1, 0}}, kGreen);
  show(kBlue, 1, [] {
    // The entry -999 ends the outline and begins the hole, whose corners are 5 to 8.
    add_mesh({{14, 1, 0},
              {20, 1, 0},
              {20, 9, 0},
              {14, 9, 0},
              {15, 3, 0},
              {18, 3, 0},
              {18, 6, 0},
              {15, 6, 0}},
             {{1, 2, 3, 4, -999, 5, 6, 7, 8}});
  });
  render();
  EXPECT_EQ(at(0, 6), "1.00 0.00 0.00");
  // For the M, (4, 6) is in the notch at the top and (4, 1) is between the legs, while (3, 3) is
  // in the slanting stroke.
  EXPECT_EQ(at(4, 6), "0.00 0.00 0.00");
  EXPECT_EQ(at(7, 6), "1.00 0.00 0.00");
  EXPECT_EQ(at(4, 1), "0.00 0.00 0.00");
  EXPECT_EQ(at(3, 3), "1.00 0.00 0.00");
  EXPECT_EQ(at(11, 2), "0.00 1.00 0.00");
  EXPECT_EQ(at(11, 8), "0.00 1.00 0.00");
  EXPECT_EQ(at(9, 5), "0.00 0.00 0.00");
  EXPECT_EQ(at(14, 4), "0.00 0.00 1.00");
  // This one is inside the hole, and those before and after it are on the frame to its left and
  // right.
  EXPECT_EQ(at(16, 4), "0.00 0.00 0.00");
  EXPECT_EQ(at(18, 4), "0.00 0.00 1.00");
}

class ScanlineSceneTest : public ScanlineTest {
 protected:
  /// Two balls in each other, a box that reaches past the eye, and glass.
  ScanlineSceneTest() {
    // Replaces the small orthographic view that the base class has just set up.
    set_perspective(90, 60);
    Qv_Surface("red", qk_color, qk_rgb, by(QdColor{1, 0.3f, 0.2f}), CMDEND);
    // The centres are about 23 apart and the radii add up to 35, so the balls cut into each other.
    ball("red ball", "red", {40, 30, 0}, 20);
    ball("white ball", "", {60, 35, 10}, 15);
    define_object("box", [] {
      Qv_Primitive(qk_box, qk_width, by(6.0f), CMDSEP, qk_height, by(6.0f), CMDSEP, qk_length,
                   by(300.0f), CMDEND);
    });
    place("box", "box", "", {13, 8, 0});
    // At z = 40 the glass is in front of both balls, which reach to 20 and 25.
    rectangle(25, 10, 75, 40, 40, kGreen, 0.4f);
  }
  static void ball(const char *name, const char *surface, const QdVector &centre, float radius) {
    define_object(name, [&] {
      Qv_Primitive(qk_sphere, qk_radius, &radius, CMDSEP, qk_usubdiv, by(20), CMDSEP, qk_vsubdiv,
                   by(20), CMDEND);
    });
    place(name, name, surface, centre);
  }
};

TEST_F(ScanlineSceneTest, AgreesWithTheZBufferAwayFromEdges) {
  set("transparency = off");
  for (const std::string shading : {"smooth", "gouraud", "flat", "off"}) {
    set("shading = " + shading);
    const Picture ours = render(qk_zscanline), other = render(qk_zbuffer);
    int compared = 0;
    for (int y = 1; y + 1 < ours.height; ++y) {
      for (int x = 1; x + 1 < ours.width; ++x) {
        const QvRgba &pixel = ours.at(x, y);
        float contrast = 0;
        for (int i = 0; i < 9; ++i) {
          // Goes through the pixel and its eight neighbours: i % 3 gives the column and i / 3 the
          // row.
          contrast = std::max(contrast, difference(pixel, ours.at(x - 1 + i % 3, y - 1 + i / 3)));
        }
        // Near an edge the two methods may fill a pixel differently, so just the even areas are
        // compared.
        if (contrast > 0.1f) continue;
        ++compared;
        EXPECT_LT(difference(pixel, other.at(x, y)), 0.1f) << x << ' ' << y << ' ' << shading;
      }
    }
    // Of 88 * 58 = 5104 inner pixels more than 3000 must have been compared, or the test could
    // pass by skipping them.
    EXPECT_GT(compared, 3000);
  }
}

TEST_F(ScanlineSceneTest, DeferredPrimitivesChangeNothing) {
  set("antialias (enabled = on)");
  const Picture deferred = render();
  // Makes sure that the picture shows something, as two empty ones would agree as well.
  EXPECT_GT(difference(deferred.at(45, 39), deferred.at(5, 9)), 0.1f);
  set("renderlevel = zscanline (processingmode = preprocess)");
  EXPECT_LT(difference(render(), deferred), kRounding);
}

TEST_F(ScanlineSceneTest, FieldsHoldEveryOtherRow) {
  for (const std::string antialias : {"off", "on"}) {
    for (const int height : {60, 61}) {
      set_perspective(90, height);
      set("field = off, antialias (enabled = " + antialias + ")");
      const Picture whole = render();
      for (const std::string field : {"lower", "upper"}) {
        set("field = " + field);
        const Picture &half = render();
        const int first = field == "upper";
        // For 61 rows the lower field has 31 and the upper one 30; for 60 rows both have 30.
        ASSERT_EQ(half.height, (height + 1 - first) / 2);
        for (int y = 0; y < half.height; ++y) {
          for (int x = 0; x < 90; ++x) {
            EXPECT_LT(difference(half.at(x, y), whole.at(x, first + 2 * y)), kRounding);
          }
        }
      }
    }
  }
}

TEST_F(ScanlineTest, APreviewShowsLargePixels) {
  set_size(21, 11);
  rectangle(0, 6, 6, 11, 0, kRed);
  rectangle(15, 0, 21, 6, 0, kGreen);
  set("previewmode = on, antialias (enabled = on), field = upper");
  // The preview takes no notice of the field, which would leave 5 rows of the 11.
  ASSERT_EQ(render().height, 11);
  EXPECT_EQ(at(0, 10), "1.00 0.00 0.00");  // the highest row of large pixels fills what is left
  EXPECT_EQ(at(5, 6), "1.00 0.00 0.00");
  EXPECT_EQ(at(6, 6), "0.00 0.00 0.00");
  EXPECT_EQ(at(5, 5), "0.00 0.00 0.00");
  EXPECT_EQ(at(20, 0), "0.00 1.00 0.00");

  set_size(2, 2);
  // A very small image must still come back with both of its rows.
  EXPECT_EQ(render().height, 2);
}

namespace {

/// A host that lends threads, and has the work done in one way or another.
struct Threads {
  // With at_once the work is done inside the request that hands it over, and with in_order and
  // backwards by threads when the renderer waits. With never it is dropped, and the picture must
  // be right all the same.
  enum Way { at_once, in_order, backwards, never } way = in_order;
  int workers = 4;
  std::vector<int> codes;  ///< the first ones
  std::vector<std::pair<void (*)(void *), void *>> work;
  size_t most = 0;  ///< of the work handed over at once
  std::mutex mutex;

  Threads() {
    // The callback has no argument for the host's own data, so it finds the object through this
    // pointer. Just one may be alive at a time.
    lent = this;
    Qv_Option(qk_multiprocessor, qk_cbptr, request, CMDEND);
  }
  ~Threads() { Qv_Option(qk_multiprocessor, qk_cbptr, nullptr, CMDEND); }

  static void request(QvMultiprocessorRequest *request) { lent->answer(*request); }
  void answer(QvMultiprocessorRequest &request) {
    // Locking and unlocking are two separate requests, so a scoped lock will not do. They are
    // answered first because they may come from threads that are doing work, and the fields below
    // are not guarded.
    if (request.code == QV_MP_LOCK) return mutex.lock();
    if (request.code == QV_MP_UNLOCK) return mutex.unlock();
    if (request.code == QV_MP_WORK_BEGINS || request.code == QV_MP_WORK_ENDS) return;
    if (codes.size() < 4) codes.push_back(request.code);
    if (request.code == QV_MP_WORKERS) request.a = workers;
    if (request.code == QV_MP_RUN && way == at_once) request.work(request.argument);
    // Work that at_once has already done is listed too, so that the count still agrees when the
    // renderer waits.
    if (request.code == QV_MP_RUN) work.emplace_back(request.work, request.argument);
    if (request.code != QV_MP_WAIT) return;
    EXPECT_EQ(request.a, work.size());
    most = std::max(most, work.size());
    if (way == backwards) std::ranges::reverse(work);
    if (way == in_order || way == backwards) do_work();
    work.clear();
  }
  void do_work() {
    // Threads take the next piece from this counter until none is left. It is declared before the
    // threads so that it outlives them: they are joined when their vector is destroyed.
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < workers; ++i) {
      threads.emplace_back([&] {
        for (size_t i = next++; i < work.size(); i = next++) work[i].first(work[i].second);
      });
    }
  }

  static inline Threads *lent;
};

// Bit for bit, with no slack for rounding. The sizes are compared first, so memcmp stays within
// both pictures.
bool is_same(const Picture &a, const Picture &b) {
  return a.pixels.size() == b.pixels.size() &&
         std::memcmp(a.pixels.data(), b.pixels.data(), a.pixels.size() * sizeof(QvRgba)) == 0;
}

}  // namespace

TEST_F(ScanlineSceneTest, AnAbortAtAnyRowLeavesTheNextRenderRight) {
  // Static, since the handler is a plain function pointer and its lambda cannot capture a local.
  static int polls_left;
  set("antialias (enabled = on)");
  const Picture whole = render();
  for (const bool threaded : {false, true}) {
    std::optional<Threads> threads;
    if (threaded) threads.emplace();
    for (const int polls : {1, 2, 30, 60}) {
      polls_left = polls;
      Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *info, QdInt *answer) {
        // The answer is given once, at the chosen poll; calls for other reasons are not counted.
        if (info->reason == 3 && --polls_left == 0) *answer = 1;
      });
      EXPECT_THROW(render(), FatalReport);
      EXPECT_EQ(reports(), "FATAL_USER_ABORT");
      EXPECT_FALSE(screen_.is_open);
      // Handed-over work must have been waited for even after an abort, as the list is emptied at
      // the wait.
      EXPECT_TRUE(!threads || threads->work.empty());
      Qv_Reset_User_Interrupt_Handler();
      // Nothing left over from the broken render may change a single bit of the next one.
      EXPECT_TRUE(is_same(render(), whole));
    }
  }
}

TEST_F(ScanlineSceneTest, ThreadsOfTheHostDrawTheSamePicture) {
  Qv_Texture("veins", qk_procedural, qk_name, "marble", CMDEND);
  Qv_Surface("red", qk_texture, "layer", qk_texturelink, "veins", CMDEND);
  // Without perspective, samples lie at known places in the world. The light below can thus be put
  // right on one, on the wall at z = 60, with 50.5 as the middle of column 50.
  set_size(90, 60);
  // A light that lies on a sample is reported.
  define_object("wall", [] {
    add_polygon({{45, 25, 60}, {60, 25, 60}, {60, 35, 60}, {45, 35, 60}});
  });
  place("wall", "wall", "", {0, 0, 0});
  run_script("light lamp (shinefrom = (40, 30, 50));");
  Qv_Light("close", qk_model, qk_point, CMDSEP, qk_shinefrom, by(QdVector{50.5f, 30.125f, 60}),
           CMDEND);
  run_script("atmosphere (fog (enabled = on, fardistance = 300));");
  set("antialias (enabled = on)");
  const Picture alone = render();
  // The reports made without threads are the measure: with threads they must come neither twice
  // nor in another order.
  const std::string told = reports();
  EXPECT_NE(told, "");

  Threads threads;
  for (const int workers : {2, 8}) {
    for (const auto way :
         {Threads::at_once, Threads::in_order, Threads::backwards, Threads::never}) {
      threads.workers = workers;
      threads.way = way;
      EXPECT_TRUE(is_same(render(), alone)) << workers << ' ' << way;
      EXPECT_EQ(reports(), told);
    }
  }
  // The first four requests since the host was set up: the renderer asks for the number of workers
  // before it opens, starts and hands over work.
  EXPECT_EQ(threads.codes, (std::vector<int>{QV_MP_WORKERS, QV_MP_OPEN, QV_MP_START, QV_MP_RUN}));
  EXPECT_GT(threads.most, 30u);

  threads.workers = 1;
  threads.codes.clear();
  EXPECT_TRUE(is_same(render(), alone));
  // With one worker the renderer asks for the number and goes no further, so the first four
  // requests are all that question.
  EXPECT_EQ(threads.codes, std::vector<int>(4, QV_MP_WORKERS));
  threads.codes.clear();
  set("maxprocessors = 1");
  EXPECT_TRUE(is_same(render(), alone));
  // With a limit of one processor the host is not even asked for its workers.
  EXPECT_TRUE(threads.codes.empty());
}

TEST_F(ScanlineTest, PolygonsCanBeTold) {
  rectangle(2, 0, 8, 10, 0, kRed);
  rectangle(8, 0, 12, 10, 0, kGreen);
  set("showpolygons = on");
  render();
  // The polygons meet at x = 8, and the pixels on both sides of that border are dark.
  EXPECT_EQ(at(7, 5), "0.00 0.00 0.00");
  EXPECT_EQ(at(8, 5), "0.00 0.00 0.00");
  EXPECT_EQ(at(9, 5), "0.00 1.00 0.00");
}

TEST_F(ScanlineTest, WideImagesWithManySamples) {
  set_size(8192, 3);
  rectangle(8000.25f, 0, 8191.5f, 2.25f, 0, kRed);
  rectangle(0, 0, 8192, 3, -1, kBlue);
  set("antialias (enabled = on, oversample = (4, 4))");
  render();
  EXPECT_EQ(at(7999, 1), "0.00 0.00 1.00");
  // Quarters and halves are exact in single precision even at 8000. Red fills 0.75 of column 8000,
  // half of column 8191 and, as it ends at a height of 2.25, a quarter of row 2.
  EXPECT_EQ(at(8000, 1), "0.75 0.00 0.25");
  EXPECT_EQ(at(8191, 1), "0.50 0.00 0.50");
  EXPECT_EQ(at(8100, 2), "0.25 0.00 0.75");
}

TEST_F(ScanlineSceneTest, MemoryDoesNotGrowWithTheImage) {
  const auto peak = [&](int size) {
    set_perspective(size * 3, size * 2);
    QvRenderStatistics statistics;
    Qv_Render(qk_statistics, &statistics, CMDEND);
    return statistics.peak_memory;
  };
  // The larger image has 1500 * 1000 pixels of 16 bytes each.
  EXPECT_LT(peak(500) - peak(100), 300000);  // the pixels alone would take 24 million
}

TEST_F(ScanlineTest, HiddenLines) {
  set("renderlevel = hiddenras, antialias (enabled = on)");  // the latter without effect
  rectangle(2, 0, 12, 8, 0, kRed);
  rectangle(6, 3, 16, 6, 1, kRed);
  const auto drawn = [&] {
    std::string lines;
    // From the top row down, so that the text looks like the picture.
    for (int y = 9; y >= 0; --y) {
      for (int x = 0; x < 20; ++x) lines += screen_.picture.at(x, y).r > 0.5f ? '#' : '.';
      lines += '\n';
    }
    return lines;
  };
  render();
  const std::string lines = drawn();
  // The smaller rectangle is nearer and hides what lies behind it: the right side of the larger
  // one, in column 12, is missing inside it.
  EXPECT_EQ(lines,
            "....................\n"
            "....................\n"
            "..###########.......\n"
            "..#.........#.......\n"
            "..#...###########...\n"
            "..#...#.........#...\n"
            "..#...#.........#...\n"
            "..#...###########...\n"
            "..#.........#.......\n"
            "..###########.......\n");
  set("shading = off");
  render();
  // Compares one character, the background in the top left corner, which has to turn from a dot
  // into a #.
  EXPECT_NE(drawn()[0], lines[0]);
}
