// An area of a picture has the pixels of the whole one, whatever these show.
#include "image/resolution.h"
#include "screen.h"

using namespace qv;

namespace {

// Edges such as 20 / 97 have no exact float value, so the corners that expect_same_pixels() passes
// must be rounded back to the very pixel they came from.
constexpr int kWidth = 97, kHeight = 70;

class AreaTest : public LibraryTest {
 protected:
  // The second ball gets no surface of its own, the ground reflects through an automatic map, and
  // the first ball is textured, so an area has to agree on more than outlines and plain shading.
  AreaTest() {
    run_script(
        "texture squares (procedural, name = checker, colour1 = (1, 1, 1), colour2 = (0, 0, 1));"
        "surface tiles (texturelayer a (texturelink = squares));"
        "surface pond (colour = (0.2, 0.3, 0.4), reflectmap (enabled = on, automatic = on,"
        " reflectcoeff = 0.8));"
        "define object ball { sphere (radius = 2); }"
        "define object ground { rectangle (width = 30, length = 30); }"
        "add instance (g, ground); add instance (ball1, ball); add instance (ball2, ball);"
        "translate (instance = ball1, (3, 2, 1)); translate (instance = ball2, (-4, 1, -2));"
        "surfacelink (instance = g, surface = pond);"
        "surfacelink (instance = ball1, surface = tiles);"
        "attach (childinstance = g); attach (childinstance = ball1);"
        "attach (childinstance = ball2);"
        "light lamp (model = point, shinefrom ="
        " (0, 6, 4));");
    // The temporary array behind data() lives until the full call has ended, so the pointer is
    // good while Qv_Camera reads it; kept for longer it would dangle.
    Qv_Camera("default", qk_lookfrom, by(QdVector{6, 7, 14}), CMDSEP, qk_window,
              std::array{9.0f, 6.0f}.data(), CMDEND);
  }

  /// Renders an area, given in pixels, and compares it with the whole picture.
  void expect_same_pixels(const Picture &whole, int left, int bottom, int width, int height) {
    // The order is left, bottom, right, top, as fractions of the whole picture. The area of 50 x
    // 40 at (20, 10) becomes 20/97, 10/70, 70/97, 50/70.
    const float corners[] = {float(left) / kWidth, float(bottom) / kHeight,
                             float(left + width) / kWidth, float(bottom + height) / kHeight};
    // Emptied first, so that the picture of an earlier render can't pass for this area. For the
    // same reason `whole` must be a picture of its own and not a reference to this one.
    screen_.picture = {};
    Qv_Render(qk_area, qk_imageaspectratio, by(1.4f), qk_cropwindow, corners, CMDEND);
    const Picture &area = screen_.picture;
    // A wrong size leaves this function before the loops read outside a picture; the caller still
    // goes on with its next area.
    ASSERT_EQ(area.width, width);
    ASSERT_EQ(area.height, height);
    int others = 0;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Counts the pixels that differ by more than one step of 8 bits, which gives one message
        // for an area instead of thousands.
        others += difference(area.at(x, y), whole.at(left + x, bottom + y)) > 1.0f / 255;
      }
    }
    EXPECT_EQ(others, 0) << "of " << width << " x " << height << " at " << left << ", " << bottom;
  }

  // Built before the constructor's body runs, so the script there already finds a screen.
  Screen screen_{kWidth, kHeight};
};

TEST_F(AreaTest, HasThePixelsOfTheWholePicture) {
  // The texts build on each other within the one test: the third takes back the orthographic
  // projection of the second, while the fog of the fifth stays on for those after it. Their order
  // is therefore part of what is tested.
  const char *const kScenes[] = {
      "background (gradient (horizpos = 0.6));",
      "camera default (projection = orthographic); background (pattern (type = type2));",
      "camera default (projection = perspective, viewport = (0.1, 0.2, 0.8, 0.9));",
      "background (surface = tiles); option (antialias (enabled = on, oversample = (2, 3)));",
      "atmosphere (fog (enabled = on, fardistance = 40, usebgcolour = on));",
      "camera default (formmappingtype = type4, drtparams = (0.4, 0.3, 0.5, 0.2, 10, 4));",
      "option (previewmode = on);",
      "option (previewmode = off, antialias (enabled = off), shading = gouraud);",
      "option (shading = flat);",
      "option (shading = off);",
  };
  for (const char *commands : kScenes) {
    run_script(commands);
    for (const QdToken method : {qk_zscanline, qk_zbuffer, qk_painters, qk_hiddenras}) {
      SCOPED_TRACE(std::string(commands) + " " + method);
      const Picture whole = screen_.render(method);
      // An area inside, a strip of full height at the left edge, a piece of a single row, and the
      // last pixel in the top right corner (96 + 1 = 97, 69 + 1 = 70).
      expect_same_pixels(whole, 20, 10, 50, 40);
      expect_same_pixels(whole, 0, 0, 31, 70);
      expect_same_pixels(whole, 41, 33, 7, 1);
      expect_same_pixels(whole, 96, 69, 1, 1);
    }
  }
}

TEST_F(AreaTest, AreasSideBySideMakeTheWholePicture) {
  SceneOptions options;
  for (const int size : {30, 97, 641, 645, 4095, 32767}) {
    options.resolution_x = options.resolution_y = size;
    for (const int parts : {1, 2, 3, 7, 10, 30}) {
      const float step = 1.0f / parts;
      int next_left = 0, next_bottom = 0;
      // Neighbours must meet without a gap or an overlap. With a size of 97 in 2 parts the shared
      // edge lies at 48.5, and both areas have to round it to the same column. Across, the edge is
      // reckoned in two ways, i * step + step and then (i + 1) * step; upwards both areas use the
      // same quotient.
      for (int i = 0; i < parts; ++i) {
        // An edge that two areas share may differ in its last digit.
        const Viewport area = {i * step, float(i) / parts, std::min(i * step + step, 1.0f),
                               float(i + 1) / parts};
        const ImageSize image = SizeRules(options, {}, area).decide();
        EXPECT_EQ(image.left, next_left) << i << " of " << parts << " in " << size;
        EXPECT_EQ(image.bottom, next_bottom) << i << " of " << parts << " in " << size;
        next_left = image.left + image.width;
        next_bottom = image.bottom + image.height;
      }
      EXPECT_EQ(next_left, size);
      EXPECT_EQ(next_bottom, size);
    }
  }
}

TEST_F(AreaTest, AreasOfAFieldMakeTheWholeOne) {
  for (const char *field : {"upper", "lower"}) {
    run_script(std::string("option (field = ") + field + ");");
    const Picture whole = screen_.render(qk_zscanline);
    // Runs on through the three areas, because the height of each third of a field is not known
    // beforehand. The bound in the loop keeps whole.at() inside the picture, and too few rows in
    // total show at the end.
    int row = 0;
    for (const float bottom : {0.0f, 1 / 3.0f, 2 / 3.0f}) {
      const float corners[] = {0, bottom, 1, std::min(bottom + 1 / 3.0f, 1.0f)};
      screen_.picture = {};
      Qv_Render(qk_area, qk_imageaspectratio, by(1.4f), qk_cropwindow, corners, CMDEND);
      const Picture &area = screen_.picture;
      for (int y = 0; y < area.height && row < whole.height; ++y, ++row) {
        for (int x = 0; x < kWidth; ++x) {
          ASSERT_LE(difference(area.at(x, y), whole.at(x, row)), 1.0f / 255) << field << row;
        }
      }
    }
    EXPECT_EQ(row, whole.height);
  }
}

TEST_F(AreaTest, HasThemAlsoPixelByPixel) {
  Screen::take_pixels();
  const Picture whole = screen_.render(qk_zbuffer);
  // The areas are compared by column and row of the whole, so a picture of another width would be
  // read in the wrong places.
  ASSERT_EQ(whole.width, kWidth);
  expect_same_pixels(whole, 20, 10, 50, 40);
  // Equal pictures alone would not prove that pixels came one at a time; the counter does.
  EXPECT_GT(screen_.single_pixels, 500);
}

}  // namespace
