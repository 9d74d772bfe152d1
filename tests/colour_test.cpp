/*
 * Conversions to red, green and blue are checked here, and gamma correction after them. A table
 * gives convert_colour an input and a result for each model, and a grid of hues compares
 * hsv_to_rgb and hls_to_rgb with formulas written in another way. The results go through
 * expect_near, whose label tells which case of a loop failed.
 */
#include "core/colour.h"

#include <cmath>

#include "support.h"

using namespace qv;

namespace {

using ColourTest = LibraryTest;

void expect_near(const QdColor &c, const QdColor &expected, float tolerance, const char *what) {
  EXPECT_NEAR(c.r, expected.r, tolerance) << what;
  EXPECT_NEAR(c.g, expected.g, tolerance) << what;
  EXPECT_NEAR(c.b, expected.b, tolerance) << what;
}

TEST_F(ColourTest, EveryModel) {
  // Inputs are in the units of their model: -120 degrees is the same hue as 240, blue. For xyY, X
  // = x * Y / y, so 1/3, 1/3, 100 must agree with the XYZ rows, and y = 0 gives black instead of a
  // division by zero. An infinite hue counts as 0.
  const struct {
    const char *what;
    Code model;
    QdColor in, out;
  } cases[] = {
      {"rgb keeps", tok::RGB, {0.2f, 0.4f, 1}, {0.2f, 0.4f, 1}},
      {"rgb clamps below", tok::RGB, {-0.5f, 0.5f, 0.5f}, {0, 0.5f, 0.5f}},
      {"rgb2", tok::RGB2, {255, 128, 0}, {1, 0.50196f, 0}},
      {"hsv red", tok::HSV, {0, 1, 1}, {1, 0, 0}},
      {"hsv blue", tok::HSV, {-120, 1, 1}, {0, 0, 1}},
      {"hsv grey", tok::HSV, {720, 0, 0.3f}, {0.3f, 0.3f, 0.3f}},
      {"hls red", tok::HLS, {0, 0.5f, 1}, {1, 0, 0}},
      {"cmy", tok::CMY, {1, 0, 0}, {0, 1, 1}},
      {"YIQ white", tok::YIQ, {255, 0, 0}, {1, 1, 1}},
      {"YIQ", tok::YIQ, {100, 50, 20}, {0.62817f, 0.28816f, 0.30860f}},
      {"XYZ1", tok::XYZ1, {100, 100, 100}, {0.46650f, 0.37950f, 0.35990f}},
      {"XYZ2", tok::XYZ2, {100, 100, 100}, {0.44084f, 0.37459f, 0.35912f}},
      {"XYZ3", tok::XYZ3, {100, 100, 100}, {0.47675f, 0.37053f, 0.35688f}},
      // X = Y = Z = 100
      {"xyY1", tok::xyY1, {1 / 3.0f, 1 / 3.0f, 100}, {0.46650f, 0.37950f, 0.35990f}},
      {"xyY2", tok::xyY2, {1 / 3.0f, 1 / 3.0f, 100}, {0.44084f, 0.37459f, 0.35912f}},
      {"xyY3", tok::xyY3, {1 / 3.0f, 1 / 3.0f, 100}, {0.47675f, 0.37053f, 0.35688f}},
      {"xyY without y", tok::xyY1, {0.3f, 0, 100}, {0, 0, 0}},
      {"endless hue", tok::HSV, {INFINITY, 1, 1}, {1, 0, 0}},
      {"huge hue", tok::HLS, {1.2e20f, 1, 0.5f}, {1, 1, 1}},
  };
  for (const auto &[what, model, in, out] : cases) {
    expect_near(convert_colour(model, in), out, 2e-5f, what);
  }
  EXPECT_EQ(reports(), "");
  // A component above 1 is reported and turns the whole colour white, while a negative one is
  // raised to 0 in silence.
  expect_near(convert_colour(tok::RGB, {1.2f, 0.5f, 0.5f}), {1, 1, 1}, 0, "rgb above 1");
  EXPECT_EQ(reports(), "ERR_COLOR_RANGE");
}

// The closed forms with one expression per channel, which know no sectors.
TEST(Colour, HueModelsAgreeWithTheirClosedForms) {
  // 7 has no factor in common with 60, so the hues fall on many different places within the
  // sectors.
  for (int degrees = -720; degrees <= 720; degrees += 7) {
    // Steps of 0.25 and 0.125 are exact in binary, so both loops reach 1 itself.
    for (double s = 0; s <= 1; s += 0.25) {
      for (double v = 0; v <= 1; v += 0.125) {
        // fmod keeps the sign of its first operand, so the turn must not be negative.
        const double turn = degrees < 0 ? degrees + 720 : degrees;
        const auto hsv = [&](double n) {
          const double k = std::fmod(n + turn / 60, 6);
          // For hue 0 with s = v = 1, n = 5 gives min(5, -1, 1) = -1, raised to 0, so red is 1; n
          // = 3 and n = 1 give 1, so green and blue are 0.
          return static_cast<float>(v - v * s * std::max(0.0, std::min({k, 4 - k, 1.0})));
        };
        const auto hls = [&](double n) {
          const double k = std::fmod(n + turn / 30, 12);
          const double a = s * std::min(v, 1 - v);
          return static_cast<float>(v - a * std::max(-1.0, std::min({k - 3, 9 - k, 1.0})));
        };
        const auto h = static_cast<float>(degrees), sf = static_cast<float>(s),
                   vf = static_cast<float>(v);
        expect_near(hsv_to_rgb(h, sf, vf), {hsv(5), hsv(3), hsv(1)}, 2e-6f, "hsv");
        // The function takes saturation before lightness, although an HLS colour in the table
        // above has lightness second.
        expect_near(hls_to_rgb(h, sf, vf), {hls(0), hls(8), hls(4)}, 2e-6f, "hls");
      }
    }
  }
}

TEST(Colour, GammaCorrection) {
  QdColor colours[] = {{0.5f, 0, 1}, {-0.0f, 0.25f, 0.75f}};
  // Input and output are the same array, so correcting in place has to work. 0.5 becomes
  // 0.5^(1/2.2) = 0.7297.
  Qv_Gamma_Correct(colours, colours, 2, 2.2f);
  expect_near(colours[0], {0.7297f, 0, 1}, 1e-4f, "gamma 2.2");
  const QdColor before = colours[1];
  Qv_Gamma_Correct(colours, colours, 2, 1);
  expect_near(colours[1], before, 0, "gamma 1");
  Qv_Gamma_Correct(colours, colours, 2, 0);
  expect_near(colours[1], before, 0, "no gamma");
}

}  // namespace
