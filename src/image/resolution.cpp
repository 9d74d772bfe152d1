/*
 * Decides how large an output image is and publishes the result in the global render state.
 * SizeRules gathers options, camera and an optional area; decide() then settles pixel aspect,
 * resolution, fit to the camera's form, cut to the area and field height, each step building on
 * the one before. publish_image_size() spreads the result over the render state, which
 * check_camera_resolution_change() compares with a fresh decision to see whether the output
 * devices must close.
 */
#include "image/resolution.h"

#include <algorithm>
#include <cmath>

#include "core/library.h"
#include "image/device.h"

namespace qv {
namespace {

int whole_pixels(float length) {
  // The cast drops the fraction; the lower bound keeps an extremely narrow form from giving a side
  // of 0.
  return std::max(static_cast<int>(length), 1);
}

/// False for methods that always put out the whole image.
bool has_fields(const SceneOptions &options) {
  return options.render_level == tok::HIDDENRAS ||
         (options.render_level == tok::ZSCANLINE && !options.preview_mode);
}

const Camera::Settings &active_camera() {
  // Static, because a reference to it is returned.
  static const Camera::Settings kNone;
  const Camera *camera = g_scene->active_camera;
  return camera ? camera->settings : kNone;
}

}  // namespace

// The borders of this area as shares of the whole image. The margin widens it on all four sides:
// with 20 of 100 columns cut off on the left and a margin of 2, the left border is 0.18. An area
// at the image's edge then reaches below 0 or above 1.
Viewport ImageSize::area(int margin) const {
  const auto share = [&](int pixels, int whole) {
    return static_cast<float>(pixels - margin) / static_cast<float>(whole);
  };
  return {share(left, whole_width()), share(bottom, whole_height()),
          1 - share(right, whole_width()), 1 - share(top, whole_height())};
}

SizeWish wish_of(const QvOutputDriver &driver) {
  return {driver.x_resolution, driver.y_resolution, driver.pixel_aspect};
}

SizeRules::SizeRules(const SceneOptions &options, const Camera::Settings &camera,
                     const std::optional<Viewport> &area)
    : resolution_({options.resolution_x, options.resolution_y}),
      field_(has_fields(options) ? options.field : Code{tok::OFF}),
      camera_(camera),
      area_(area) {}

// With fixed_ set, decide() takes this size as it stands: no camera override, wish or form changes
// it.
SizeRules::SizeRules(int width, int height) : fixed_(true), resolution_({width, height}) {}

SizeRules SizeRules::of_scene() {
  return {g_scene->opt, active_camera()};
}

// Sizes are taken in pairs, so one unusable side discards both. The camera's override comes first,
// then a wish that goes over the options, then the options, then an ordinary wish. With options of
// 0 x 0 and a wish of -1 x -1 the result is 640 x 480.
SizeRules::Size SizeRules::choose_resolution(const SizeWish &wish) const {
  if (camera_.resolution_override_x >= 1 && camera_.resolution_override_y >= 1) {
    return {camera_.resolution_override_x, camera_.resolution_override_y};
  }
  const Size wished = {wish.width, wish.height};
  if (wish.over_options && wished.x > 2 && wished.y > 2) return wished;
  if (resolution_.x >= 1 && resolution_.y >= 1) return resolution_;
  if (wished.x >= 1 && wished.y >= 1) return wished;
  return {640, 480};
}

/// Fits the image, or the camera's window, to the form that the camera asks for.
SizeRules::Size SizeRules::fit_form(Size output, ImageSize &image) const {
  const float device_aspect =
      static_cast<float>(output.x) / static_cast<float>(output.y) * image.pixel_aspect;
  const float form = camera_.form_mapping_type == tok::TYPE2
                         ? camera_.form_aspect_ratio
                         : camera_.window_width / camera_.window_height;
  // Above 1 the form asked for is wider than the output. A window height of 0 makes this infinite
  // or NaN; the negated test also catches NaN, and the output then stays unfitted.
  const float ratio = form / device_aspect;
  if (!(ratio > 0) || !std::isfinite(ratio)) return output;

  switch (camera_.form_mapping_type) {
    case tok::TYPE1:
    case tok::TYPE2:
      // Only ever shrinks one side. For 640 x 480 with square pixels, form 2 gives ratio 1.5 and
      // 640 x 320; form 1 gives 0.75 and 480 x 480.
      return ratio > 1 ? Size{output.x, whole_pixels(static_cast<float>(output.y) / ratio)}
                       : Size{whole_pixels(static_cast<float>(output.x) * ratio), output.y};
    case tok::TYPE4:
    case tok::TYPE5:
      // The pixels stay and a scale changes instead. TYPE4 gives a scale of 1 or more, TYPE5 one
      // of 1 or less: at ratio 1.5 they set y_scale to 1.5 and x_scale to 0.667 respectively.
      if ((ratio > 1) == (camera_.form_mapping_type == tok::TYPE4)) {
        image.y_scale = ratio;
      } else {
        image.x_scale = 1 / ratio;
      }
      return output;
    default:
      return output;
  }
}

/// Leaves the area's pixels, at least one in each direction. Each edge goes to the nearest border
/// between pixels, so that areas side by side leave no gap and do not overlap. Those of a field lie
/// between pairs of rows: each area then begins with a row of the same field.
void SizeRules::cut_area(ImageSize &image) const {
  const auto cut = [](float from, float to, int step, int &length, int &before, int &behind) {
    const auto whole = static_cast<float>(length);
    // One in the middle of a pixel goes down, also when the two areas give it not quite alike.
    const auto border = [&](float edge) {
      // The middle of a pixel goes down: edge 0.5 of 5 pixels is 2.5, less 0.51 is 1.99, which
      // rounds up to 2. With step 2 an odd border drops to the even one below. The image's end is
      // exempt, so the last row of an odd height is not lost.
      const int nearest = static_cast<int>(std::ceil(edge * whole - 0.51f));
      return nearest < length ? nearest - nearest % step : length;
    };
    int first = border(from), end = border(to);
    // Both edges fell on one border, so the pixel at the area's middle is taken. Of 100 columns,
    // 0.501 to 0.502 gives border 50 twice and becomes column 50 alone.
    if (end <= first) {
      first = std::min(static_cast<int>((from + to) / 2 * whole), length - 1);
      first -= first % step;
      end = std::min(first + step, length);
    }
    // What is cut off is kept, so before, length and behind still add up to the old length.
    before = first;
    behind = length - end;
    length = end - first;
  };
  cut(area_->left, area_->right, 1, image.width, image.left, image.right);
  cut(area_->bottom, area_->top, field_ == tok::OFF ? 1 : 2, image.frame_height, image.bottom,
      image.top);
  image.requested_width = image.width;
  image.requested_height = image.frame_height;
}

// The lower field gets the odd row: height 5 splits into 3 and 2. At height 1 both fields have one
// row.
int SizeRules::field_height(int height) const {
  if (field_ == tok::LOWER) return (height + 1) / 2;
  if (field_ == tok::UPPER) return std::max(height / 2, 1);
  return height;
}

ImageSize SizeRules::decide(const SizeWish &wish) const {
  ImageSize image;
  Size output = resolution_, fitted = resolution_;
  if (!fixed_) {
    // Settled before fit_form(), which reads it from the image. The camera's override goes before
    // the wish.
    if (camera_.pixel_aspect_override > 0) {
      image.pixel_aspect = camera_.pixel_aspect_override;
    } else if (wish.pixel_aspect > 0) {
      image.pixel_aspect = wish.pixel_aspect;
    }
    output = choose_resolution(wish);
    fitted = fit_form(output, image);
  }
  image.requested_width = output.x;
  image.requested_height = output.y;
  image.width = fitted.x;
  image.frame_height = fitted.y;
  // The cut counts rows of the full frame, so it has to come before the height is reduced to one
  // field.
  if (area_) cut_area(image);
  image.height = field_height(image.frame_height);
  return image;
}

static ImageSize g_current;

const ImageSize &current_image_size() {
  return g_current;
}

// With a field, corrected_y_resolution keeps the full frame while y_resolution has the field's
// rows: 480 and 240, for example, with last_row at 239, as the last column and row are inclusive.
void publish_image_size(const ImageSize &size) {
  g_current = size;
  QvRenderState &state = g_render_state;
  state.requested_x_resolution = size.requested_width;
  state.requested_y_resolution = size.requested_height;
  state.corrected_x_resolution = state.x_resolution = size.width;
  state.corrected_y_resolution = size.frame_height;
  state.y_resolution = size.height;
  state.first_column = state.first_row = 0;
  state.last_column = size.width - 1;
  state.last_row = size.height - 1;
}

void start_render_state(const ImageSize &size, Code render_level, bool fast_wireframe) {
  g_render_state.current_driver = nullptr;
  // Cleared so that an earlier request to abort does not stop the new image.
  g_render_state.abort_request = 0;
  g_render_state.wireframe = render_level == tok::WIREFRAME;
  g_render_state.fast_wireframe = g_render_state.wireframe && fast_wireframe;
  publish_image_size(size);
}

void init_output_resolution() {
  const SceneOptions &opt = g_scene->opt;
  start_render_state(SizeRules::of_scene().decide(), opt.render_level, opt.fast_wireframe);
}

void check_camera_resolution_change() {
  // While an image is being saved, the published size must stay the one it was started with.
  if (is_saving_image()) return;
  const ImageSize size = SizeRules::of_scene().decide();
  const QvRenderState &state = g_render_state;
  // Compared before publishing, since `state` refers to the very fields that get overwritten. Only
  // width and field height count; a change of scale alone is published without closing anything.
  const bool changed = size.width != state.x_resolution || size.height != state.y_resolution;
  publish_image_size(size);
  if (changed) close_output_device();
}

}  // namespace qv
