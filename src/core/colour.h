// Colour models and the small colour operations that shading, images and listings share.
#pragma once

#include <algorithm>

#include "core/vocabulary.h"
#include "quivex/core.h"

namespace qv {

/// From any of the twelve colour models (tok::RGB, HSV, ...) to red, green and blue in 0..1.
QdColor convert_colour(Code model, const QdColor &components);

inline float clamp_unit(float x) {
  return x > 0 ? (x < 1 ? x : 1.0f) : 0.0f;
}  // NaN gives 0

/// A channel as image files hold it. The product in double keeps 1/255 steps exact.
inline uint8_t colour_byte(float x) {
  return static_cast<uint8_t>(clamp_unit(x) * 255.0);
}

QdColor lerp_colour(const QdColor &a, const QdColor &b, float t);
QdColor hls_to_rgb(float hue, float saturation, float lightness);
QdColor hsv_to_rgb(float hue, float saturation, float value);

inline QdColor rgb(const QvRgba &c) {
  return {c.r, c.g, c.b};
}
inline QvRgba opaque(const QdColor &c) {
  return {c.r, c.g, c.b, 1.0f};
}

/// "(0.5 1 0)", with the flag followed by a full stop and a new line.
void print_colour(const QdColor &c, bool end);
void print_colour4(const QvRgba &c, bool end);

}  // namespace qv
