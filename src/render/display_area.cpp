// A part of the view as a picture of its own.
#include <span>

#include "image/device.h"
#include "image/output.h"
#include "render/pass.h"
#include "render/render.h"

namespace qv {
namespace {

int pixels(float share, int whole) {
  return std::max(static_cast<int>(share * static_cast<float>(whole)), 1);
}

/// Makes the camera see the area only. False for an area that is too thin. The corners are given as
/// x0, y0, x1, y1.
bool crop_view(float image_aspect, std::span<const float, 4> crop, PassRequest &request) {
  constexpr float kThinnest = 0.01f;  // in units of the camera's window
  Camera::Settings &camera = *request.camera;
  const ImageSize whole = SizeRules(request.options, camera).decide();
  const FormScale scale = compute_camera_form_scale(camera, image_aspect);
  const float window_x = camera.window_width * scale.x, window_y = camera.window_height * scale.y;
  const float x0 = (crop[0] - 0.5f) * window_x, x1 = (crop[2] - 0.5f) * window_x;
  const float y0 = (crop[1] - 0.5f) * window_y, y1 = (crop[3] - 0.5f) * window_y;
  const float width = std::abs(x1 - x0), height = std::abs(y1 - y0);
  if (!(width >= kThinnest && height >= kThinnest)) return false;

  request.crop = {.width = pixels(std::abs(crop[2] - crop[0]), whole.width),
                  .height = pixels(std::abs(crop[3] - crop[1]), whole.frame_height),
                  .zoom_x = window_x / width,
                  .zoom_y = window_y / height,
                  .x = crop[0],
                  .y = crop[1]};
  camera.form_mapping_type = tok::TYPE3;
  camera.window_width = width;
  camera.window_height = height;
  camera.resolution_override_x = static_cast<int16_t>(request.crop->width);
  camera.resolution_override_y = static_cast<int16_t>(request.crop->height);
  CameraJitter &jitter = require_jitter(camera);
  jitter.window_x -= (x0 + x1) / 2;
  jitter.window_y -= (y0 + y1) / 2;
  return true;
}

}  // namespace

void display_area(float image_aspect, std::span<const float, 4> crop) {
  PassRequest request;
  request.camera = g_scene->active_camera->settings;
  if (!crop_view(image_aspect, crop, request)) return;
  render_pass(std::move(request));
  check_camera_resolution_change();
}

}  // namespace qv
