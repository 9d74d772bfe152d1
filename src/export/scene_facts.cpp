#include "export/scene_facts.h"

#include <cmath>

#include "core/library.h"
#include "image/device.h"
#include "render/view.h"
#include "scene/walk.h"

namespace qv {
namespace {

QdVector unit(const QdVector &v) {
  const float length = std::hypot(v.x, v.y, v.z);
  return length > 0 ? v * (1 / length) : QdVector{0, -1, 0};
}

}  // namespace

bool is_reserved_name(std::string_view name) {
  return name.starts_with("QUIVEX___");
}

std::vector<const Surface_Type *> surfaces_in_use() {
  std::vector<const Surface_Type *> used;
  for (const Surface_Type &surface : qv_current_scene->surfaces) {
    if (is_reserved_name(surface.name)) continue;
    if (surface.users > 0 || surface.name == kDefaultSurface) used.push_back(&surface);
  }
  return used;
}

CameraFacts active_camera_facts() {
  Camera_Type &camera = *qv_current_scene->active_camera;
  setup_eye(camera, {.lights = false, .environment_maps = false});
  compute_output_resolution(nullptr, -1, -1, -1);
  return {.camera = camera,
          .look_from = camera.world_look_from,
          .look_at = camera.world_look_at,
          .look_up = camera.world_look_up,
          .world_to_eye = g_view.world_to_eye,
          .window_width = camera.settings.window_width * g_output_fit.x_scale,
          .window_height = camera.settings.window_height * g_output_fit.y_scale,
          .image_width = qv_render_state.corrected_x_resolution,
          .image_height = qv_render_state.corrected_y_resolution,
          .pixel_aspect = g_output_fit.pixel_aspect};
}

LightFacts light_facts(const QvLight &light) {
  QdMatrix to_world = light.matrix;
  if (light.attached_instance) {
    QdMatrix carrier;
    get_instance_world_matrix(*light.attached_instance, carrier);
    to_world = matrix_multiply(light.matrix, carrier);
  }
  const QvLight::Settings &settings = light.settings;
  LightFacts facts = {.position = transform_position(settings.shine_from, to_world),
                      .target = transform_position(settings.shine_at, to_world),
                      .direction = {}};
  if (settings.model == tok::LIGHT_DIRECTION) {
    QdMatrix inverse;
    matrix_invert(to_world, inverse);
    facts.direction = unit(transform_vector(settings.shine_from, inverse) * -1);
  } else {
    facts.direction = unit(facts.target - facts.position);
  }
  return facts;
}

}  // namespace qv
