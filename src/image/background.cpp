/*
 * Computes the background's colour at a point of the image from the scene's options: a single
 * colour, a surface's colour, a gradient over the rows or a pattern. setup_background stores the
 * image size that gradients and patterns are scaled by; while it is 0, they come out black. Both
 * lookups, by pixel and by fraction of the image, go through plain_background, which relies on
 * background_varies to tell gradients from patterns. Only the lookup by pixel can add atmosphere
 * and solarizing.
 */
#include "image/background.h"

#include <algorithm>
#include <cmath>

#include "core/library.h"
#include "image/device.h"
#include "image/services.h"

namespace qv {
namespace {

constexpr QvRgba kNone = {0, 0, 0, 0};
constexpr QvRgba kColourBars[6] = {{1, 1, 0, 0}, {1, 0, 0, 0}, {0, 1, 0, 0},
                                   {0, 0, 1, 0}, {1, 1, 1, 0}, {0, 0, 0, 0}};
// Stands in for a depth when the atmosphere is applied, as no object was hit.
constexpr double kBackgroundDistance = 1e7;

struct ImageSize {
  float width = 0, height = 0;  ///< 0 while the background is not prepared
};
ImageSize g_image;

bool is_ready() {
  return g_image.width > 0;
}

bool shows_background() {
  return qv_current_scene->opt.background.colouring && !qv_current_scene->image_save_active &&
         !qv_render_state.fast_wireframe;
}

QvRgba blend(const QvRgba &a, const QvRgba &b, float t) {
  return {a.r * (1 - t) + b.r * t, a.g * (1 - t) + b.g * t, a.b * (1 - t) + b.b * t, 0};
}

/// t runs from the bottom to the top of the image.
QvRgba gradient(const SceneOptions::Background &background, float t) {
  if (!background.top_horizon_enabled && !background.bottom_horizon_enabled) {
    return blend(background.bottom, background.top, t);
  }
  const float horizon = background.horizon;
  // If only one horizon colour is enabled, it serves both sides. With the horizon at 0.5, t = 0.25
  // lies halfway from the bottom colour to the horizon. A horizon of 0 never gets here with t from
  // 0 up, so nothing is divided by 0.
  if (t < horizon) {
    return blend(
        background.bottom,
        background.bottom_horizon_enabled ? background.bottom_horizon : background.top_horizon,
        t / horizon);
  }
  // With a horizon of 1 the divisor would be 0, but the caller keeps t below 1, which leads to the
  // branch above.
  return blend(background.top_horizon_enabled ? background.top_horizon : background.bottom_horizon,
               background.top, (t - horizon) / (1 - horizon));
}

/// The column or row of a pattern. It may repeat more often than an int can count.
int pattern_cell(float place) {
  // The limit also lets callers add a column and a row: 2e9 still fits a 32-bit int.
  return static_cast<int>(std::min(1e9f, std::fabs(place)));
}

/// u and v run from 0 to 1 across the image.
QvRgba pattern(const SceneOptions::Background &background, float u, float v) {
  if (background.pattern == tok::TYPE1) {
    const int column = pattern_cell(u * 7);
    const int row = 5 - pattern_cell(v * 7);
    // Seven columns and rows share six colours, shifted by one from row to row. The top row would
    // be -1 and takes 5 instead. At u = v = 0.5, column 3 and row 5 - 3 = 2 give entry 5, black.
    return kColourBars[(column + (row < 0 ? 5 : row)) % 6];
  }
  const int column = pattern_cell(u * background.x_repeat);
  const int row = pattern_cell(v * background.y_repeat);
  // A chequerboard whose bottom left cell has colour 2. With 4 repeats each way, u = 0.3 and v =
  // 0.1 give column 1 and row 0, so colour 1.
  return (column + row) % 2 ? background.pattern_colour1 : background.pattern_colour2;
}

/// x and y in pixels. Colour maps and the layers of surfaces are not evaluated here yet.
QvRgba plain_background(float x, float y) {
  const SceneOptions::Background &background = qv_current_scene->opt.background;
  if (!shows_background()) return kNone;
  // These two schemes come before the question of how the background varies, so they work without
  // an image size.
  if (background.scheme == tok::COLOUR) return background.colour;
  if (background.scheme == tok::SURFACE && background.surface) return background.surface->colour;
  switch (background_varies()) {
    case Varies::nowhere:
      return kNone;
    case Varies::by_row: {
      // Divided by height - 1 so that the top row reaches 1: of 101 rows, row 50 gives 0.5 and row
      // 100 gives 1, which is then lowered to 0.9999. An image of one row would divide by 0.
      const float t = g_image.height > 1 ? y / (g_image.height - 1) : 0;
      return gradient(background, t >= 1 ? 0.9999f : t);
    }
    case Varies::by_pixel:
      return pattern(background, x / g_image.width, y / g_image.height);
  }
  return kNone;
}

}  // namespace

void reset_background() {
  g_image = {};
}

void setup_background() {
  // Comes first, so that the early return below leaves no size from an earlier image.
  reset_background();
  if (qv_current_scene->image_save_active || qv_render_state.fast_wireframe ||
      qv_current_scene->opt.display_mode == tok::CUBICALENVMAP) {
    return;
  }
  g_image = {static_cast<float>(qv_render_state.corrected_x_resolution),
             static_cast<float>(qv_render_state.corrected_y_resolution)};
}

Varies background_varies() {
  const SceneOptions::Background &background = qv_current_scene->opt.background;
  if (!is_ready() || !shows_background()) return Varies::nowhere;
  if (background.scheme == tok::GRADIENT) return Varies::by_row;
  const bool has_pattern = background.pattern == tok::TYPE1 || background.pattern == tok::TYPE2;
  return background.scheme == tok::PATTERN && has_pattern ? Varies::by_pixel : Varies::nowhere;
}

QvRgba background_at_pixel(int x, int y, bool effects) {
  QvRgba colour = plain_background(static_cast<float>(x), static_cast<float>(y));
  colour.a = 0;
  // Before the setup even a background of one colour comes without effects.
  if (effects && is_ready()) {
    const SceneOptions &opt = qv_current_scene->opt;
    if (opt.fog.enabled || opt.mist.enabled) {
      apply_atmosphere(x, y, kBackgroundDistance, nullptr, colour, true);
    }
    solarize_colour(colour, nullptr);
  }
  return colour;
}

QvRgba background_colour(float x, float y) {
  // A y of 1 lands one row above the top one, and the gradient's limit on t catches that.
  QvRgba colour = plain_background(x * g_image.width, y * g_image.height);
  colour.a = 0;
  return colour;
}

}  // namespace qv
