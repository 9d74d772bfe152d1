/*
 * Brings colours of several models to red, green and blue between 0 and 1. convert_colour picks
 * the path by model: RGB, HSV, HLS and CMY come as fractions, with hues in degrees, while YIQ, XYZ
 * and the default are on a 0 to 255 scale and get divided by 255. The xyY models are turned into
 * XYZ first and go through the same switch once more. Nothing is kept between calls.
 */
#include "core/colour.h"

#include <cmath>

#include "core/output.h"
#include "core/report.h"

namespace qv {
namespace {

using Rows = float[3][3];

// Each row yields one channel, still on the 0 to 255 scale. The first column is all ones, so 255,
// 0, 0 gives 255 in each channel and ends as white.
constexpr Rows kFromYIQ = {
    {1.0f, 0.9557f, 0.6199f}, {1.0f, -0.2716f, -0.6469f}, {1.0f, -1.1082f, 1.7051f}};
constexpr Rows kFromXYZ1 = {{2.8201044f, -1.0706693f, -0.55985606f},
                            {-0.49730057f, 1.3793054f, 0.08572263f},
                            {0.00486235f, -0.01348615f, 0.9263647f}};
constexpr Rows kFromXYZ2 = {{1.9710258f, -0.54946756f, -0.2974182f},
                            {-0.9537091f, 1.9363185f, -0.02741821f},
                            {0.06375501f, -0.12944199f, 0.9814408f}};
constexpr Rows kFromXYZ3 = {{3.4000597f, -1.6537037f, -0.53064513f},
                            {-1.0535196f, 1.9651613f, 0.03320549f},
                            {0.07332069f, -0.21421143f, 1.0509299f}};

QdColor clamped(const QdColor &c) {
  return {clamp_unit(c.r), clamp_unit(c.g), clamp_unit(c.b)};
}

QdColor from_bytes(const QdColor &c) {
  return {c.r / 255.0f, c.g / 255.0f, c.b / 255.0f};
}

QdColor transform(const Rows &m, const QdColor &c) {
  const auto row = [&](int i) { return m[i][0] * c.r + m[i][1] * c.g + m[i][2] * c.b; };
  return {row(0), row(1), row(2)};
}

/// Chromaticities x and y with the luminance Y. Without a y there is no light.
QdColor xyY_to_XYZ(const QdColor &c) {
  const float x = c.r, y = c.g, Y = c.b;
  // y is the divisor below. With x 0.3, y 0.6 and Y 30 the result is 15, 30 and 5.
  if (y == 0) return {0, 0, 0};
  return {x * Y / y, Y, (1 - x - y) * Y / y};
}

/// Degrees in 0..360; what is no angle counts as 0.
float wrap_hue(float degrees) {
  if (!std::isfinite(degrees)) return 0;
  // fmod keeps the sign, so -90 is still -90 here and becomes 270 below.
  const float hue = std::fmod(degrees, 360.0f);
  if (hue >= 0) return hue;
  const float turned = hue + 360.0f;
  return turned < 360.0f ? turned : 0.0f;  // a tiny negative angle rounds up to the full turn
}

}  // namespace

QdColor hls_to_rgb(float hue, float saturation, float lightness) {
  const float S = saturation, L = lightness;
  if (S == 0) return {L, L, L};
  // The largest and smallest channel, with L halfway between. L 0.5 and S 1 give 1 and 0; hue 30
  // then asks for the angles 150, 30 and -90, which give 1, 0.5 and 0.
  const float high = L <= 0.5f ? L * (1 + S) : L + S - L * S;
  const float low = 2 * L - high;
  const auto value = [&](float degrees) {
    const float h = wrap_hue(degrees);
    if (h < 60) return low + (high - low) * h / 60;
    if (h < 180) return high;
    if (h < 240) return low + (high - low) * (240 - h) / 60;
    return low;
  };
  return {value(hue + 120), value(hue), value(hue - 120)};
}

QdColor hsv_to_rgb(float hue, float saturation, float value) {
  const float S = saturation, V = value;
  if (S == 0) return {V, V, V};
  const float h = wrap_hue(hue) / 60;
  const int sector = static_cast<int>(h);
  // How far the hue is through its sector of 60 degrees. Hue 30 with S and V at 1 is sector 0 with
  // f 0.5: p is 0, t is 0.5 and the colour is 1, 0.5, 0.
  const float f = h - static_cast<float>(sector);
  const float p = V * (1 - S);
  const float q = V * (1 - S * f);
  const float t = V * (1 - S * (1 - f));
  switch (sector) {
    case 0:
      return {V, t, p};
    case 1:
      return {q, V, p};
    case 2:
      return {p, V, t};
    case 3:
      return {p, q, V};
    case 4:
      return {t, p, V};
    default:
      return {V, p, q};
  }
}

QdColor convert_colour(Code model, const QdColor &c) {
  switch (model) {
    case tok::RGB:
      // Only values above 1 are refused; negative ones are clamped to 0.
      if (c.r > 1 || c.g > 1 || c.b > 1) {
        report(Severity::error, "ERR_COLOR_RANGE", "convert_colour()", c.r, c.g, c.b);
        return {1, 1, 1};
      }
      return clamped(c);
    case tok::HSV:
      return clamped(hsv_to_rgb(c.r, c.g, c.b));
    case tok::HLS:
      // The lightness is the second component here but the last parameter there.
      return clamped(hls_to_rgb(c.r, c.b, c.g));
    case tok::CMY: {
      const QdColor ink = clamped(c);
      return {1 - ink.r, 1 - ink.g, 1 - ink.b};
    }
    case tok::YIQ:
      return clamped(from_bytes(transform(kFromYIQ, c)));
    case tok::XYZ1:
      return clamped(from_bytes(transform(kFromXYZ1, c)));
    case tok::XYZ2:
      return clamped(from_bytes(transform(kFromXYZ2, c)));
    case tok::XYZ3:
      return clamped(from_bytes(transform(kFromXYZ3, c)));
    case tok::xyY1:
      return convert_colour(tok::XYZ1, xyY_to_XYZ(c));
    case tok::xyY2:
      return convert_colour(tok::XYZ2, xyY_to_XYZ(c));
    case tok::xyY3:
      return convert_colour(tok::XYZ3, xyY_to_XYZ(c));
    default:  // rgb2
      return clamped(from_bytes(c));
  }
}

QdColor lerp_colour(const QdColor &a, const QdColor &b, float t) {
  const float s = clamp_unit(t);
  return clamped({a.r + (b.r - a.r) * s, a.g + (b.g - a.g) * s, a.b + (b.b - a.b) * s});
}

void print_colour(const QdColor &c, bool end) {
  print_text("(%g %g %g)%s", c.r, c.g, c.b, end ? ".\n" : "");
}

void print_colour4(const QvRgba &c, bool end) {
  print_text("(%g %g %g %g)%s", c.r, c.g, c.b, c.a, end ? ".\n" : "");
}

}  // namespace qv

void Qv_Gamma_Correct(const QdColor *in, QdColor *out, QdInt count, QdFloat gamma) {
  double exponent = 1.0 / gamma;
  if (!std::isfinite(exponent)) exponent = 1;  // there is no such gamma: the colours stay
  const auto correct = [exponent](float c) {
    // For zero, pow would give infinity with a negative exponent. A negative colour with a
    // fractional exponent gives NaN, which ends as 0.
    const double corrected = c == 0 ? 0 : std::pow(static_cast<double>(c), exponent);
    return std::isnan(corrected) ? 0.0f : static_cast<float>(corrected);
  };
  for (QdInt i = 0; i < count; ++i) {
    // All three channels are read before the write, so in and out may be the same array.
    out[i] = {correct(in[i].r), correct(in[i].g), correct(in[i].b)};
  }
}
