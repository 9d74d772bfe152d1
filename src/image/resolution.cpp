#include <algorithm>
#include <cmath>

#include "core/library.h"
#include "image/device.h"
#include "scene/camera.h"

namespace qv {

OutputFit g_output_fit;
ImageSaveSize g_image_save_size;

namespace {

struct Size {
  int x = 0, y = 0;
};

Size choose_resolution(const Camera_Type::Settings &camera, const QvOutputDriver *driver,
                       Size wish) {
  const SceneOptions &opt = qv_current_scene->opt;
  if (camera.resolution_override_x >= 1 && camera.resolution_override_y >= 1) {
    return {camera.resolution_override_x, camera.resolution_override_y};
  }
  if (!driver && wish.x > 2 && wish.y > 2) return wish;
  if (opt.resolution_x >= 1 && opt.resolution_y >= 1) return {opt.resolution_x, opt.resolution_y};
  if (wish.x >= 1 && wish.y >= 1) return wish;
  return {640, 480};
}

int whole_pixels(float length) {
  return std::max(static_cast<int>(length), 1);
}

/// Fits the image, or the camera's window, to the form that the camera asks for.
Size fit_form(const Camera_Type::Settings &camera, Size output) {
  const float device_aspect =
      static_cast<float>(output.x) / static_cast<float>(output.y) * g_output_fit.pixel_aspect;
  const float form = camera.form_mapping_type == tok::TYPE2
                         ? camera.form_aspect_ratio
                         : camera.window_width / camera.window_height;
  const float ratio = form / device_aspect;
  if (!(ratio > 0) || !std::isfinite(ratio)) return output;

  switch (camera.form_mapping_type) {
    case tok::TYPE1:
    case tok::TYPE2:
      return ratio > 1 ? Size{output.x, whole_pixels(static_cast<float>(output.y) / ratio)}
                       : Size{whole_pixels(static_cast<float>(output.x) * ratio), output.y};
    case tok::TYPE4:
    case tok::TYPE5:
      if ((ratio > 1) == (camera.form_mapping_type == tok::TYPE4)) {
        g_output_fit.y_scale = ratio;
      } else {
        g_output_fit.x_scale = 1 / ratio;
      }
      return output;
    default:
      return output;
  }
}

int field_height(int height) {
  const SceneOptions &opt = qv_current_scene->opt;
  const bool has_fields = opt.render_level == tok::HIDDENRAS ||
                          (opt.render_level == tok::ZSCANLINE && !opt.preview_mode);
  if (!has_fields) return height;
  if (opt.field == tok::LOWER) return (height + 1) / 2;
  if (opt.field == tok::UPPER) return std::max(height / 2, 1);
  return height;
}

}  // namespace

void compute_output_resolution(const QvOutputDriver *driver, int x, int y, float pixel_aspect) {
  QvRenderState &state = qv_render_state;
  Size output, image;
  if (qv_current_scene->image_save_active) {
    output = image = {g_image_save_size.width, g_image_save_size.height};
    state.y_resolution = image.y;
  } else {
    static const Camera_Type::Settings kNoCamera;
    const Camera_Type::Settings &camera =
        qv_current_scene->active_camera ? qv_current_scene->active_camera->settings : kNoCamera;
    if (driver) {
      x = driver->x_resolution;
      y = driver->y_resolution;
      pixel_aspect = driver->pixel_aspect;
    }
    output = choose_resolution(camera, driver, {x, y});
    g_output_fit = {};
    if (camera.pixel_aspect_override > 0) {
      g_output_fit.pixel_aspect = camera.pixel_aspect_override;
    } else if (pixel_aspect > 0) {
      g_output_fit.pixel_aspect = pixel_aspect;
    }
    image = fit_form(camera, output);
    state.y_resolution = field_height(image.y);
  }
  state.requested_x_resolution = output.x;
  state.requested_y_resolution = output.y;
  state.corrected_x_resolution = image.x;
  state.corrected_y_resolution = image.y;
  state.x_resolution = image.x;
  state.first_column = state.first_row = 0;
  state.last_column = state.x_resolution - 1;
  state.last_row = state.y_resolution - 1;
}

void init_output_resolution() {
  const SceneOptions &opt = qv_current_scene->opt;
  qv_render_state.current_driver = nullptr;
  compute_output_resolution(nullptr, -1, -1, -1);
  qv_render_state.abort_request = 0;
  qv_render_state.wireframe =
      !qv_current_scene->image_save_active && opt.render_level == tok::WIREFRAME;
  qv_render_state.fast_wireframe = qv_render_state.wireframe && opt.fast_wireframe;
}

}  // namespace qv
