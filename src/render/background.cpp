/*
 * Answers the colour that lies behind the scene at a pixel: one colour, a gradient, a colour map,
 * a pattern or a textured surface. varies() sorts the options by whether the colour changes by
 * row, by pixel or not at all, and colour() picks its way by that. set_size() has to come before
 * gradients, colour maps and patterns are asked for, as they divide by the size. look_through()
 * prepares a textured surface, which until then answers with its plain colour.
 */
#include "render/background.h"

#include <algorithm>
#include <cmath>

#include "materials/texture_layers.h"
#include "scene/colour_map.h"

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
  // A single horizon colour serves both halves, so they meet without a break; with two, the colour
  // jumps at the horizon.
  if (!background.top_horizon_enabled && !background.bottom_horizon_enabled) {
    return blend(background.bottom, background.top, t);
  }
  const float horizon = background.horizon;
  // For a horizon of 0.25, t = 0.1 lies 0.4 of the way up the lower part, and t = 0.625 halfway up
  // the upper one. A horizon of 0 never gets here to be divided by, and one of 1 takes all t below
  // 1, so neither division is by zero.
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
  // The cap keeps the cast in range, and the sum of two cells, at most 2e9, still fits an int. As
  // the first argument it also wins when the place is not a number.
  return static_cast<int>(std::min(1e9f, std::fabs(place)));
}

/// u and v run from 0 to 1 across the image.
QvRgba pattern_at(const SceneOptions::Background &background, float u, float v) {
  if (background.pattern == tok::TYPE1) {
    const int column = pattern_cell(u * 7);
    // The seventh row from below gives -1, which would lead outside the table, and is taken as 5.
    // At u = 0.5 and v = 0.9 the column is 3 and the row 5, so 8 % 6 picks bar 2, green.
    const int row = 5 - pattern_cell(v * 7);
    return kColourBars[(column + (row < 0 ? 5 : row)) % 6];
  }
  const int column = pattern_cell(u * background.x_repeat);
  const int row = pattern_cell(v * background.y_repeat);
  return (column + row) % 2 ? background.pattern_colour1 : background.pattern_colour2;
}

}  // namespace

/// A surface that fills the image as if it stood where the camera's window is.
class Background::TexturedSurface {
 public:
  TexturedSurface(const Surface &surface, const Camera::Settings &camera, const ImageSize &size,
                  const View &view)
      : surface_(surface),
        world_to_eye_(view.world_to_eye),
        eye_to_world_(view.eye_to_world),
        layers_(surface,
                {.world_to_eye = world_to_eye_,
                 .eye_to_world = eye_to_world_,
                 .eye_to_primitive = &kIdentity},
                {}),
        width_(camera.window_width * size.x_scale),
        height_(camera.window_height * size.y_scale),
        distance_(camera.window_distance),
        pixel_u_(1 / static_cast<float>(size.whole_width())),
        pixel_v_(1 / static_cast<float>(size.whole_height())) {}

  /// Neighbours are worked out together; each thread keeps those that it asked for last.
  QvRgba at_pixel(int x, int y) const {
    struct Group {
      unsigned surface = 0;
      int column = 0, row = 0;
      LaneColour colours;
    };
    // Shared by all surfaces that a thread draws, hence the number in the key. Numbers start at 1,
    // so a fresh group with 0 matches none. With 8 lanes, x = 19 would be lane 3 of column 2,
    // which covers pixels 16 to 23.
    thread_local Group last;
    const int column = x / kLanes;
    if (last.surface != number_ || last.column != column || last.row != y) {
      last.surface = number_;
      last.column = column;
      last.row = y;
      // Half a pixel is added to sample at the centres.
      sample((to_float(kLaneNumbers + column * kLanes) + 0.5f) * pixel_u_,
             lanes((static_cast<float>(y) + 0.5f) * pixel_v_), last.colours);
    }
    return one_of(last.colours, x % kLanes);
  }

 private:
  VECTORISED void sample(const Lanes &u, const Lanes &v, LaneColour &colours) const {
    TextureFootprint footprint = {};
    footprint.u = u;
    footprint.v = v;
    // One pixel to the right moves u by pixel_u_ alone, and one row moves v by pixel_v_ alone; the
    // other two changes stay 0.
    footprint.u_dx = lanes(pixel_u_);
    footprint.v_dy = lanes(pixel_v_);
    footprint.tangent_u = lanes(QdVector{1, 0, 0});
    footprint.tangent_v = lanes(QdVector{0, 1, 0});
    SampleLanes samples = {};
    samples.values = {surface_, lanes(surface_.colour)};
    samples.values.face_opacity = lanes(1);
    // In eye space, with u and v of 0.5 on the axis: a window 4 wide runs from -2 to 2. The normal
    // points back at the eye.
    samples.point = {(u - 0.5f) * width_, (v - 0.5f) * height_, lanes(distance_)};
    samples.normal = samples.face_normal = lanes(QdVector{0, 0, -1});
    // Zero minus one sets all bits, so every lane takes part.
    layers_.apply(footprint, Mask{} - 1, samples);
    colours = samples.values.diffuse_colour;
  }

  const Surface &surface_;
  // Declared before layers_, which is given both: members are set up in the order of their
  // declaration.
  const QdMatrix world_to_eye_, eye_to_world_;
  const TextureLayers layers_;
  const float width_, height_, distance_;
  const float pixel_u_, pixel_v_;

  static inline unsigned made_ = 0;
  const unsigned number_ = ++made_;  ///< no other surface has it
};

Background::Background(const SceneOptions &options, bool shown)
    : options_(options), shown_(shown) {}

// Defined here because TexturedSurface is complete only in this place, and deleting one needs
// that.
Background::~Background() = default;

void Background::look_through(const Camera::Settings &camera, const ImageSize &size,
                              const View &view) {
  // Varying by pixel under the SURFACE scheme implies that there is a surface with an active
  // texture, so the pointer below is not null.
  if (!is_ready() || varies() != Varies::by_pixel || options_.background.scheme != tok::SURFACE) {
    return;
  }
  textured_ = std::make_unique<TexturedSurface>(*options_.background.surface, camera, size, view);
}

void Background::set_size(int width, int height) {
  if (!shown_) return;
  width_ = static_cast<float>(width);
  height_ = static_cast<float>(height);
}

Background::Varies Background::varies() const {
  const SceneOptions::Background &background = options_.background;
  if (!is_ready() || !shown_ || !background.colouring) return Varies::nowhere;
  if (background.scheme == tok::GRADIENT) return Varies::by_row;
  if (background.scheme == tok::COLOURMAP && background.colour_map) return Varies::by_row;
  if (background.scheme == tok::SURFACE && background.surface) {
    // Nowhere means one colour for the whole image, not that there is none; colour() still answers
    // the surface's own.
    return surface_has_active_texture(*background.surface) ? Varies::by_pixel : Varies::nowhere;
  }
  const bool has_pattern = background.pattern == tok::TYPE1 || background.pattern == tok::TYPE2;
  return background.scheme == tok::PATTERN && has_pattern ? Varies::by_pixel : Varies::nowhere;
}

QvRgba Background::colour(int x, int y) const {
  const SceneOptions::Background &background = options_.background;
  if (!shown_ || !background.colouring) return kNone;
  // Single colours are answered before the switch, where they would count as nowhere and come out
  // black.
  if (background.scheme == tok::COLOUR) return background.colour;
  if (background.scheme == tok::SURFACE && background.surface) {
    return textured_ ? textured_->at_pixel(x, y) : background.surface->colour;
  }
  switch (varies()) {
    case Varies::nowhere:
      return kNone;
    case Varies::by_row: {
      // In an image 101 rows high, row 50 gives 0.5 and row 100 gives 1, which is lowered to
      // 0.9999 so that t stays below 1. One row alone would divide by zero and takes 0.
      float t = height_ > 1 ? static_cast<float>(y) / (height_ - 1) : 0;
      if (t >= 1) t = 0.9999f;
      return background.scheme == tok::COLOURMAP ? lookup_colormap(*background.colour_map, t)
                                                 : gradient(background, t);
    }
    case Varies::by_pixel:
      return pattern_at(background, static_cast<float>(x) / width_,
                        static_cast<float>(y) / height_);
  }
  return kNone;
}

QvRgba Background::at_pixel(int x, int y) const {
  QvRgba found = colour(x, y);
  // Colours from the options may carry an alpha of their own.
  found.a = 0;
  return found;
}

}  // namespace qv
