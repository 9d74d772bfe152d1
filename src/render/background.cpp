#include "render/background.h"

#include <algorithm>
#include <cmath>

namespace qv {
namespace {

constexpr QvRgba kNone = {0, 0, 0, 0};
constexpr QvRgba kColourBars[6] = {{1, 1, 0, 0}, {1, 0, 0, 0}, {0, 1, 0, 0},
                                   {0, 0, 1, 0}, {1, 1, 1, 0}, {0, 0, 0, 0}};

QvRgba blend(const QvRgba &a, const QvRgba &b, float t) {
  return {a.r * (1 - t) + b.r * t, a.g * (1 - t) + b.g * t, a.b * (1 - t) + b.b * t, 0};
}

/// t runs from the bottom to the top of the image.
QvRgba gradient(const SceneOptions::Background &background, float t) {
  if (!background.top_horizon_enabled && !background.bottom_horizon_enabled) {
    return blend(background.bottom, background.top, t);
  }
  const float horizon = background.horizon;
  if (t < horizon) {
    return blend(
        background.bottom,
        background.bottom_horizon_enabled ? background.bottom_horizon : background.top_horizon,
        t / horizon);
  }
  return blend(background.top_horizon_enabled ? background.top_horizon : background.bottom_horizon,
               background.top, (t - horizon) / (1 - horizon));
}

/// The column or row of a pattern. It may repeat more often than an int can count.
int pattern_cell(float place) {
  return static_cast<int>(std::min(1e9f, std::fabs(place)));
}

/// u and v run from 0 to 1 across the image.
QvRgba pattern_at(const SceneOptions::Background &background, float u, float v) {
  if (background.pattern == tok::TYPE1) {
    const int column = pattern_cell(u * 7);
    const int row = 5 - pattern_cell(v * 7);
    return kColourBars[(column + (row < 0 ? 5 : row)) % 6];
  }
  const int column = pattern_cell(u * background.x_repeat);
  const int row = pattern_cell(v * background.y_repeat);
  return (column + row) % 2 ? background.pattern_colour1 : background.pattern_colour2;
}

}  // namespace

void Background::set_size(int width, int height) {
  if (!shown_) return;
  width_ = static_cast<float>(width);
  height_ = static_cast<float>(height);
}

Background::Varies Background::varies() const {
  const SceneOptions::Background &background = options_.background;
  if (!is_ready() || !shown_ || !background.colouring) return Varies::nowhere;
  if (background.scheme == tok::GRADIENT) return Varies::by_row;
  const bool has_pattern = background.pattern == tok::TYPE1 || background.pattern == tok::TYPE2;
  return background.scheme == tok::PATTERN && has_pattern ? Varies::by_pixel : Varies::nowhere;
}

/// Colour maps and the layers of surfaces are not evaluated here yet.
QvRgba Background::colour(float x, float y) const {
  const SceneOptions::Background &background = options_.background;
  if (!shown_ || !background.colouring) return kNone;
  if (background.scheme == tok::COLOUR) return background.colour;
  if (background.scheme == tok::SURFACE && background.surface) return background.surface->colour;
  switch (varies()) {
    case Varies::nowhere:
      return kNone;
    case Varies::by_row: {
      const float t = height_ > 1 ? y / (height_ - 1) : 0;
      return gradient(background, t >= 1 ? 0.9999f : t);
    }
    case Varies::by_pixel:
      return pattern_at(background, x / width_, y / height_);
  }
  return kNone;
}

QvRgba Background::at_pixel(int x, int y) const {
  QvRgba found = colour(static_cast<float>(x), static_cast<float>(y));
  found.a = 0;
  return found;
}

QvRgba Background::at(float x, float y) const {
  QvRgba found = colour(x * width_, y * height_);
  found.a = 0;
  return found;
}

}  // namespace qv
