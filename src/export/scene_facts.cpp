/*
 * Gathers what exporters need to know of surfaces, the camera and lights, worked out from the
 * current scene. The camera's facts combine the scene's image size, the placed camera and a view
 * set up from both, so they agree with each other. A light is first carried into the world by its
 * own matrix and that of the instance it hangs on, and its direction is derived from there.
 */
#include "export/scene_facts.h"

#include <cmath>

#include "render/view.h"
#include "scene/walk.h"

namespace qv {
namespace {

QdVector unit(const QdVector &v) {
  const float length = vector_length(v);
  // A zero vector has no direction, so it becomes straight down instead of a division by zero.
  return length > 0 ? v * (1 / length) : QdVector{0, -1, 0};
}

/// What is up in the picture. The camera's twist turns it around the line of sight.
QdVector twisted_up(const PlacedCamera &camera) {
  QdMatrix turn;
  const float twist = camera.settings.twist;
  // Without a twist, or when no rotation can be made about the line of sight, the plain up vector
  // stands.
  if (twist == 0 || !make_line_rotation_matrix(-twist, camera.look_from, camera.look_at, turn)) {
    return camera.look_up;
  }
  const QdVector &up = camera.look_up;
  // The fourth coordinate is 0, so the turn's translation can't shift what is a direction and not
  // a point.
  return xyz(transform_point({up.x, up.y, up.z, 0}, turn));
}

}  // namespace

bool is_reserved_name(std::string_view name) {
  return name.starts_with("QUIVEX___");
}

std::vector<const Surface *> surfaces_in_use() {
  std::vector<const Surface *> used;
  for (const Surface &surface : g_scene->surfaces) {
    if (is_reserved_name(surface.name)) continue;
    // The default surface is kept even when its user count is 0.
    if (surface.users > 0 || surface.name == kDefaultSurface) used.push_back(&surface);
  }
  return used;
}

CameraFacts active_camera_facts() {
  const Camera &camera = *g_scene->active_camera;
  const ImageSize image = SizeRules::of_scene().decide();
  const PlacedCamera placed(camera, Follow::path);
  // The view is set up in a local copy, so look_through() changes this one only.
  View view = last_view();
  view.look_through(placed, image, Follow::path);
  return {.camera = camera,
          .look_from = placed.look_from,
          .look_at = placed.look_at,
          .look_up = twisted_up(placed),
          .world_to_eye = view.world_to_eye,
          .window_width = camera.settings.window_width * image.x_scale,
          .window_height = camera.settings.window_height * image.y_scale,
          .image_width = image.width,
          .image_height = image.frame_height,
          .pixel_aspect = image.pixel_aspect};
}

LightFacts light_facts(const Light &light) {
  QdMatrix to_world = light.matrix;
  if (light.attached_instance) {
    QdMatrix carrier;
    get_instance_world_matrix(*light.attached_instance, carrier);
    // The light's own matrix applies first, then its carrier's.
    to_world = matrix_multiply(light.matrix, carrier);
  }
  const Light::Settings &settings = light.settings;
  LightFacts facts = {.position = transform_position(settings.shine_from, to_world),
                      .target = transform_position(settings.shine_at, to_world),
                      .direction = {}};
  if (settings.model == tok::LIGHT_DIRECTION) {
    QdMatrix inverse;
    matrix_invert(to_world, inverse);
    // Here shine_from is read as a direction towards the light, so its negative is the way the
    // light goes.
    facts.direction = unit(transform_vector(settings.shine_from, inverse) * -1);
  } else {
    facts.direction = unit(facts.target - facts.position);
  }
  return facts;
}

}  // namespace qv
