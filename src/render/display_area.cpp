#include "render/display_area.h"

#include <utility>

#include "core/library.h"
#include "image/device.h"
#include "image/output.h"
#include "render/camera_manipulation.h"
#include "render/render.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {

std::optional<QvDisplayAreaState> qv_display_area_saved;

namespace {

int pixels(float share, int whole) {
  return std::max(static_cast<int>(share * static_cast<float>(whole)), 1);
}

std::string unique_camera_name() {
  QV_BDF_Free_Translations();
  std::string name = QV_BDF_MakeNameUnique(tok::CAMERA, "temp_camera");
  QV_BDF_Free_Translations();
  return name;
}

/// Puts a camera that sees the area only in the place of the active one. False for an area that is
/// too thin. The corners are given as x0, y0, x1, y1.
bool set_up_display_area(float image_aspect, std::span<const float, 4> crop) {
  constexpr float kThinnest = 0.01f;  // in units of the camera's window
  QvScene &scene = *qv_current_scene;
  const Camera_Type &whole = *scene.active_camera;
  compute_output_resolution(nullptr, -1, -1, -1);
  const FormScale scale = compute_camera_form_scale(whole.settings, image_aspect);
  const float window_x = whole.settings.window_width * scale.x;
  const float window_y = whole.settings.window_height * scale.y;
  const float x0 = (crop[0] - 0.5f) * window_x, x1 = (crop[2] - 0.5f) * window_x;
  const float y0 = (crop[1] - 0.5f) * window_y, y1 = (crop[3] - 0.5f) * window_y;
  const float width = std::abs(x1 - x0), height = std::abs(y1 - y0);
  if (!(width >= kThinnest && height >= kThinnest)) return false;

  const QvDisplayAreaState area = {
      .camera = unique_camera_name(),
      .active_camera = whole.name,
      .width = pixels(std::abs(crop[2] - crop[0]), qv_render_state.corrected_x_resolution),
      .height = pixels(std::abs(crop[3] - crop[1]), qv_render_state.corrected_y_resolution),
      .zoom_x = window_x / width,
      .zoom_y = window_y / height,
      .x = crop[0],
      .y = crop[1]};
  Camera_Type *camera = alloc_camera(area.camera, whole.settings);
  if (!camera) return false;
  qv_display_area_saved = area;
  Camera_Type::Settings &settings = camera->settings;
  settings.form_mapping_type = tok::TYPE3;
  settings.window_width = width;
  settings.window_height = height;
  settings.resolution_override_x = static_cast<int16_t>(area.width);
  settings.resolution_override_y = static_cast<int16_t>(area.height);
  QvDrtParams &jitter = QV_Alloc_DRT_Struct(settings);
  jitter.window_x -= (x0 + x1) / 2;
  jitter.window_y -= (y0 + y1) / 2;
  scene.active_camera = camera;
  check_camera_resolution_change();
  return true;
}

}  // namespace

void display_area(float image_aspect, std::span<const float, 4> crop) {
  if (!set_up_display_area(image_aspect, crop)) return;
  render_world();
  restore_display_area();
}

void restore_display_area() {
  const auto area = std::exchange(qv_display_area_saved, std::nullopt);
  if (!area) return;
  QvScene &scene = *qv_current_scene;
  if (Camera_Type *camera = scene.cameras.find(area->active_camera)) scene.active_camera = camera;
  check_camera_resolution_change();
  if (scene.cameras.find(area->camera)) delete_camera(area->camera);
}

}  // namespace qv
