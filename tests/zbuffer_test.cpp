// Whole pictures of the z-buffer: hosts' polygons in, rows out.
#include "render/zbuffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <sstream>

#include "screen.h"

using namespace qv;

namespace {

// Draws polygons straight into a PolygonBuffer and compares the picture that reaches the screen
// with values worked out by hand. The usual path is to set options, then open, draw and send_rows:
// open makes a pass from the options of that moment, and letter reads a pixel back as one
// character. At 41 by 31 pixels there are 40 by 30 steps between the edges, so whole corner
// coordinates fall on pixels. The last test goes through scripts and a complete render instead.
constexpr int kWidth = 41, kHeight = 31;
constexpr QvRgba kRed = {1, 0, 0, 1}, kGreen = {0, 1, 0, 1}, kBlue = {0, 0, 1, 1};

struct Corner {
  float x, y, depth;  ///< samples across and up, and 0 to 1
};

class ZBufferTest : public LibraryTest {
 protected:
  ZBufferTest() {
    opt().background.colour = {0, 0, 0, 1};
    opt().shading = tok::OFF;
    g_scene->active_camera->settings.projection = tok::ORTHOGRAPHIC;
  }
  ~ZBufferTest() override {
    // This body runs before the members are destroyed, so screen_ still exists while the pass is
    // aborted.
    if (pass_) pass_->abort();
  }

  static SceneOptions &opt() { return g_scene->opt; }
  static Surface &surface() { return g_scene->surfaces.front(); }
  /// Makes a pass with the options as they are now.
  void open() {
    // A pass that is still there is ended before another takes its place. Options changed later
    // need a new call of open to count.
    if (pass_) pass_->abort();
    PassRequest request;
    request.options.render_level = tok::ZBUFFER;
    pass_.emplace(std::move(request));
    ASSERT_TRUE(pass_->open());
  }

  /// Draws a polygon one unit away from the eye, which faces it.
  void draw(PolygonBuffer &buffer, const std::vector<Corner> &corners, const QvRgba &colour) {
    const size_t n = corners.size();
    // The corners share one point in space and a normal towards the eye; ndc alone says where they
    // lie in the picture.
    std::vector<QvPoint> ndc, vertices(n, {0, 0, 1, 1}), normals(n, {0, 0, -1, 1});
    std::vector<QvRgba> colours(n, colour);
    for (const auto &[x, y, depth] : corners) {
      ndc.push_back({x / (kWidth - 1), y / (kHeight - 1), depth, 1});
    }
    QvPipePoly poly = {};
    poly.num_vertices = poly.num_colours = poly.num_normals = static_cast<QdInt>(n);
    poly.vertices = vertices.data();
    poly.normals = normals.data();
    poly.colours = colours.data();
    poly.single_value_flags = kOneColour;
    poly.attribute_flags = kHasNormal;
    // The plane -z + 1 = 0 holds the shared point at z = 1.
    FacePlane plane = {{0, 0, -1}, 1, true};
    buffer.draw({poly, ndc.data(), surface(), place_, nullptr, plane});
  }
  static std::vector<Corner> box(float left, float low, float right, float high, float depth) {
    return {{left, low, depth}, {right, low, depth}, {right, high, depth}, {left, high, depth}};
  }

  std::optional<RenderPass> pass_;
  const PrimitivePlace place_;
  Screen screen_{kWidth, kHeight};

  char letter(int x, int y) const {
    const QvRgba &c = screen_.picture.at(x, y);
    return c.r > 0.5f ? 'r' : c.g > 0.5f ? 'g' : c.b > 0.5f ? 'b' : '.';
  }
};

/// Surfaces that only glow: the colour of a polygon does not depend on lights.
void make_glowing(Surface &surface) {
  surface.luminous = 1;
  surface.diffuse = surface.specular = surface.ambient = 0;
}

TEST_F(ZBufferTest, TheNearerOfTwoCrossingPolygonsWinsAtEveryPixel) {
  make_glowing(surface());
  const std::vector<Corner> rising = {{0, 0, 0.2f}, {40, 0, 0.6f}, {40, 30, 0.6f}, {0, 30, 0.2f}};
  const std::vector<Corner> falling = {{0, 0, 0.7f}, {40, 0, 0.4f}, {40, 30, 0.1f}, {0, 30, 0.4f}};
  for (const Code shading : {tok::FLAT_SHADING, tok::GOURAUD_SHADING, tok::SMOOTH_SHADING}) {
    for (const bool swapped : {false, true}) {
      for (const bool cheap : {false, true}) {
        SCOPED_TRACE(testing::Message() << shading << swapped << cheap);
        opt().shading = shading;
        opt().zbuffer_cheap = cheap;
        open();
        PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth);
        if (swapped) draw(buffer, falling, kGreen);
        draw(buffer, rising, kRed);
        if (!swapped) draw(buffer, falling, kGreen);
        buffer.send_rows();
        EXPECT_EQ(screen_.rows.size(), size_t{kHeight});
        for (int y = 0; y < kHeight; ++y) {
          for (int x = 0; x < kWidth; ++x) {
            const double u = x / 40.0, v = y / 30.0;
            const double red = 0.2 + 0.4 * u, green = 0.7 - 0.3 * u - 0.3 * v;
            // Where the planes meet, as at pixel (20, 15) with 0.4 for both, rounding decides, so
            // such pixels are left out.
            if (std::abs(red - green) < 1e-4) continue;
            ASSERT_EQ(letter(x, y), red < green ? 'r' : 'g') << x << "," << y;
          }
        }
      }
    }
  }
}

TEST_F(ZBufferTest, UnshadedPolygonsTakeTurnsAtEqualDepthAndHaveOutlines) {
  open();
  PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth);
  draw(buffer, box(2, 2, 12, 12, 0.5f), kRed);
  // Set between the two draws, so the second box has an outline and the first has none.
  surface().render_model.emplace().zbuffer_outline = {true, kBlue};
  draw(buffer, box(6, 2, 16, 12, 0.5f), kGreen);
  buffer.send_rows();
  std::string row;
  for (int x = 0; x < 19; ++x) row += letter(x, 5);
  // Red covers columns 2 to 12 and green 6 to 16 at the same depth. The shared columns go to the
  // box drawn later, whose outline lies on its own border columns, 6 and 16.
  EXPECT_EQ(row, "..rrrrbgggggggggb..");
  EXPECT_EQ(letter(9, 2), 'b');
  EXPECT_EQ(letter(9, 12), 'b');
  EXPECT_EQ(letter(9, 13), '.');
}

TEST_F(ZBufferTest, GouraudColoursFollowTheCorners) {
  opt().shading = tok::SMOOTH_SHADING;
  // The surface's own shading has to win over the smooth shading of the options.
  surface().shading_override = tok::GOURAUD_SHADING;
  make_glowing(surface());
  open();
  PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth);
  std::vector<QvPoint> ndc = {{0, 0, 0.5f, 1}, {1, 0, 0.5f, 1}, {0, 1, 0.5f, 1}};
  std::vector<QvPoint> vertices(3, {0, 0, 1, 1}), normals(3, {0, 0, -1, 1});
  std::vector<QvRgba> colours = {kRed, kGreen, kBlue};
  QvPipePoly poly = {};
  poly.num_vertices = poly.num_colours = poly.num_normals = 3;
  poly.vertices = vertices.data();
  poly.normals = normals.data();
  poly.colours = colours.data();
  const FacePlane plane = {{0, 0, -1}, 1, true};
  buffer.draw({poly, ndc.data(), surface(), place_, nullptr, plane});
  buffer.send_rows();
  for (const auto &[x, y] : {std::pair(0, 0), {20, 10}, {7, 19}, {40, 0}, {0, 30}}) {
    // u and v are the shares of the green and blue corners, and red has the rest: pixel (20, 10)
    // is 1/6 red, 1/2 green and 1/3 blue.
    const float u = x / 40.0f, v = y / 30.0f;
    EXPECT_NEAR(screen_.picture.at(x, y).r, 1 - u - v, 1e-5);
    EXPECT_NEAR(screen_.picture.at(x, y).g, u, 1e-5);
    EXPECT_NEAR(screen_.picture.at(x, y).b, v, 1e-5);
  }
}

TEST_F(ZBufferTest, ColoursThatAreKeptEarlyAreTheSame) {
  opt().shading = tok::SMOOTH_SHADING;
  make_glowing(surface());
  std::vector<QvRgba> pictures[2];
  for (const bool early : {false, true}) {
    open();
    // The limit of 100 bytes makes the buffer keep colours early; the other picture is made with
    // the usual limit.
    PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth,
                         early ? 100 : PolygonBuffer::kMostPatchBytes);
    int i = 0;
    for (const Code shading : {tok::SMOOTH_SHADING, tok::GOURAUD_SHADING, tok::FLAT_SHADING}) {
      surface().shading_override = shading;
      for (const QvRgba &colour : {kRed, kGreen, kBlue}) {
        const auto at = static_cast<float>(3 * i++);
        // The triangles start 3 columns apart, overlap and slope in depth, so they hide parts of
        // one another across the changes of shading.
        draw(buffer, {{at, 1, 0.1f}, {at + 11, 8, 0.9f}, {at + 4, 29, 0.3f}}, colour);
      }
    }
    buffer.send_rows();
    pictures[early] = screen_.picture.pixels;
  }
  // Compared byte for byte: when a colour is worked out may not change even its rounding.
  EXPECT_EQ(std::memcmp(pictures[0].data(), pictures[1].data(), kWidth * kHeight * sizeof(QvRgba)),
            0);
}

TEST_F(ZBufferTest, DevicesThatTakePixelsGetThemAtOnce) {
  Screen::take_pixels();
  open();
  PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth);
  draw(buffer, box(10, 10, 13, 12, 0.5f), kRed);
  EXPECT_EQ(screen_.single_pixels, 12);
  // Columns 12 and 13 lie behind the red box, at 0.6 against 0.5. Column 14 alone is new, and
  // three pixels high.
  draw(buffer, box(12, 10, 14, 12, 0.6f), kGreen);
  EXPECT_EQ(screen_.single_pixels, 12 + 3);
  EXPECT_EQ(letter(13, 12), 'r');
  EXPECT_EQ(letter(14, 12), 'g');
  buffer.send_rows();
  EXPECT_TRUE(screen_.rows.empty());
}

TEST_F(ZBufferTest, AHalfCoveredPixelIsMixed) {
  opt().antialias = true;
  opt().oversample_x = opt().oversample_y = 3;
  open();
  PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth);
  // In samples the border lies at column 61, the middle of pixel 20.
  const float scale = 40.0f / (kWidth * 3 - 1);
  draw(buffer, box(0, 0, 61 * scale, 30, 0.5f), kRed);
  buffer.send_rows();
  EXPECT_EQ(screen_.picture.at(5, 15).r, 1);
  EXPECT_EQ(screen_.picture.at(30, 15).r, 0);

  // The bell over nine samples, those up to the border covered. Its middle is the pixel's first.
  double covered = 0, all = 0;
  for (int i = 0; i < 9; ++i) {
    const double x = -1.5 + (i + 0.5) / 3, weight = std::exp(-2 * x * x);
    all += weight;
    // The bell takes samples 56 to 64. The six up to 61 are covered and carry about 0.847 of the
    // weight.
    if (20 * 3 - 4 + i <= 61) covered += weight;
  }
  EXPECT_NEAR(screen_.picture.at(20, 15).r, covered / all, 1e-5);

  opt().preview_mode = true;
  open();
  PolygonBuffer preview(*pass_, PolygonBuffer::Order::by_depth);
  draw(preview, box(0, 0, 20, 30, 0.5f), kGreen);
  preview.send_rows();
  EXPECT_EQ(letter(20, 15), 'g');
  EXPECT_EQ(letter(21, 15), '.');
}

TEST_F(ZBufferTest, TheDepthMapHoldsEverySample) {
  open();
  PolygonBuffer buffer(*pass_, PolygonBuffer::Order::by_depth);
  draw(buffer, box(1, 0, 2, 1, 0.25f), kRed);
  buffer.write_depth_map(path("depth.txt"));
  std::ifstream file(path("depth.txt"));
  std::stringstream text;
  text << file.rdbuf();
  const std::string start =
      "Zbuffer depth map output from Quivex\nDepth map resolution = 41 by 31.\n"
      "Infinity = 10000000\n\n10000000\n2500000\n2500000\n10000000\n";
  // Sample 0 is empty, 1 and 2 have 0.25 of 10000000, and 3 is empty again.
  EXPECT_EQ(text.str().substr(0, start.size()), start);
  // Four lines of heading, the blank one included, and one for each sample: 4 + 41 * 31 = 1275.
  EXPECT_EQ(std::ranges::count(text.str(), '\n'), 4 + kWidth * kHeight);
  EXPECT_EQ(reports(), "");
  buffer.write_depth_map(path("none/depth.txt"));
  EXPECT_EQ(reports(), "OUTERR_FILE_OPEN_WRITE");

  g_scene->active_camera->settings.projection = tok::PERSPECTIVE;
  open();
  PolygonBuffer seen(*pass_, PolygonBuffer::Order::by_depth);
  // In perspective, depth is not in proportion to distance, so to_ndc has to turn z = 0.4 into the
  // depth to draw. At four times the near distance 1 - 1/4 = 0.75 is expected, written as 7500000.
  draw(seen, box(0, 0, 2, 1, pass_->view.to_ndc({0, 0, 0.4f, 1}).z), kRed);
  seen.write_depth_map(path("seen.txt"));
  std::ifstream lines(path("seen.txt"));
  std::string line;
  // Skips the heading. The box covers samples 0 to 2, so the first number is its depth and the
  // fourth is infinity.
  for (int i = 0; i < 4; ++i) std::getline(lines, line);
  float first = 0, fourth = 0;
  lines >> first >> line >> line >> fourth;
  EXPECT_NEAR(first, 7.5e6, 10);  // four times as far as the near plane
  EXPECT_EQ(fourth, 1e7f);
}

/// Seen from 700 m it must not sink into the ground, whatever the units are.
TEST_F(ZBufferTest, ARoadLiesFiveCentimetresAboveFarGround) {
  Screen::resize(640, 480);
  run_script(
      "define object road { rectangle (width = 12, length = 2000, offset = 0.05); }"
      "define object ground { rectangle (width = 3000, length = 3000); }"
      "camera default (projection = perspective, lookfrom = (25, 30, 400), lookat = (0, 0, 0),"
      " window2 = (20, 1.3333));");
  add_glowing_surface("red", {1, 0, 0});
  add_glowing_surface("green", {0, 1, 0});
  const auto red_pixels = [&](const std::string &options) {
    run_script(options);
    const Picture &picture = screen_.render(qk_zbuffer);
    return std::ranges::count_if(picture.pixels, [](const QvRgba &c) { return c.r > c.g; });
  };
  const std::string kShadings[] = {"option (shading = off);", "option (shading = smooth);"};
  place("road", "road", "red");
  // Counted before the ground is placed: this is how much of the road shows when nothing competes
  // with it.
  const std::ptrdiff_t alone[] = {red_pixels(kShadings[0]), red_pixels(kShadings[1])};
  place("ground", "ground", "green");
  // A nearer plane is what smaller units make of the usual one.
  for (const std::string near : {"0.1", "0.001"}) {
    for (int i = 0; i < 2; ++i) {
      // Without this a road out of view would pass, as 0 equals 0.
      EXPECT_GT(alone[i], 1000);
      // The match is exact, so one road pixel lost to the ground is enough to fail. With the near
      // plane at 0.001 the far one is 1e8 times as far away, which leaves the depths of distant
      // things very close together.
      EXPECT_EQ(red_pixels(kShadings[i] + "camera default (clipping = (" + near + ", 100000));"),
                alone[i])
          << kShadings[i] << near;
    }
  }
}

}  // namespace
