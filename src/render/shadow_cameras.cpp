#include "render/shadow_cameras.h"

#include <algorithm>
#include <cmath>

#include "render/camera_manipulation.h"
#include "render/clip.h"
#include "render/pass_lights.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

Settings shadow_camera(Code projection, const QdVector &from, const QdVector &at,
                       const QdVector &up, float window) {
  Settings camera;
  camera.projection = projection;
  camera.look_from = from;
  camera.look_at = at;
  camera.look_up = up;
  camera.window_width = camera.window_height = window;
  camera.window_distance = 1;
  return camera;
}

/// The matrix of what the light is attached to.
QdMatrix carrier_matrix(const Light &light) {
  QdMatrix carrier = kIdentity;
  if (light.attached_instance) node_world_matrix(*light.attached_instance, Follow::path, carrier);
  return carrier;
}
QdMatrix light_to_world(const Light &light) {
  return matrix_multiply(light.matrix, carrier_matrix(light));
}

View view_of(const Settings &camera) {
  View view;
  view.look_through({"", camera, Follow::path}, {}, Follow::path);
  return view;
}

/// A vector across a direction: as the axis gives it, or another one when that is parallel.
QdVector direction_across(const QdVector &direction) {
  QdVector across = cross(direction, {0, 0, 1});
  if (vector_normalize_length(across) >= 0) return across;
  across = cross(direction, {1, 0, 0});
  vector_normalize_length(across);
  return across;
}

}  // namespace

Settings spot_shadow_camera(const Light &light) {
  constexpr double kRadians = 0.017453292519943295;
  const QdMatrix to_world = light_to_world(light);
  const QdVector from = transform_position(light.settings.shine_from, to_world);
  const QdVector at = transform_position(light.settings.shine_at, to_world);
  QdVector direction = at - from;
  vector_normalize_length(direction);
  const double cutoff = light.settings.cutoff < 90 ? light.settings.cutoff : 89;
  const auto window = static_cast<float>(2 * std::tan(cutoff * kRadians));
  return shadow_camera(tok::PERSPECTIVE, from, at, direction_across(direction), window);
}

std::optional<Settings> point_shadow_camera(const Light &light, int face,
                                            const BoundingBox &casters) {
  // A little more than 90 degrees, so that the faces overlap.
  constexpr float kWindow = 2.0351181f;
  constexpr struct {
    QdVector ahead, up;
  } kFaces[] = {{{1, 0, 0}, {0, 1, 0}},   {{-1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, 1}},
                {{0, -1, 0}, {0, 0, -1}}, {{0, 0, 1}, {0, 1, 0}},  {{0, 0, -1}, {0, 1, 0}}};
  const auto &[ahead, up] = kFaces[face];
  const QdVector from = transform_position(light.settings.shine_from, light_to_world(light));
  const Settings camera = shadow_camera(tok::PERSPECTIVE, from, from + ahead * 100, up, kWindow);
  ViewVolume volume;
  volume.set_window(true, 1, kWindow, kWindow, 1e-5f, camera.yon);
  if (volume.place_of(casters, view_of(camera).world_to_eye) == Inside::outside) return {};
  return camera;
}

Settings directional_shadow_camera(const Light &light, const BoundingBox &casters) {
  constexpr float kSteep = 0.92f;
  const QdVector direction = world_light_direction(light, carrier_matrix(light));
  const QdVector up = direction.y > kSteep    ? QdVector{0, 0, -1}
                      : direction.y < -kSteep ? QdVector{0, 0, 1}
                                              : QdVector{0, 1, 0};
  const QdVector centre = (casters.minimum + casters.maximum) * 0.5f;
  Settings camera = shadow_camera(tok::ORTHOGRAPHIC, centre + direction, centre, up, 1);
  const BoundingBox seen = transform_box(casters, view_of(camera).world_to_eye);

  // The box's centre is in the middle of what is seen.
  const QdVector size = seen.maximum - seen.minimum;
  const float distance = std::max(1.2f * size.z, 1.0f);
  camera.look_from = centre + direction * distance;
  camera.window_width = camera.window_height =
      std::max({1.1f * size.x, 1.1f * size.y, kSmallestCameraValue});
  return camera;
}

std::optional<Settings> fitted_shadow_camera(const Settings &camera, const ShadowMapImage &image) {
  constexpr int kBorder = 4;  // pixels
  const int width = image.width, height = image.height, margin = width / 20;
  const int left = std::max(image.min_x - kBorder, 0), low = std::max(image.min_y - kBorder, 0);
  const int right = std::min(image.max_x + kBorder, width - 1);
  const int high = std::min(image.max_y + kBorder, height - 1);
  if (left <= margin && low <= margin && right >= width - margin && high >= height - margin) {
    return {};
  }
  const auto share = [](float pixels, int size) { return pixels / static_cast<float>(size); };
  const float middle_x = 0.5f * static_cast<float>(left + right + 1);
  const float middle_y = 0.5f * static_cast<float>(low + high + 1);
  const float window = camera.window_width;
  Settings fitted = camera;
  dolly_camera(
      fitted, tok::BOTH,
      {window * (share(middle_x, width) - 0.5f), window * (share(middle_y, height) - 0.5f), 0});
  const float part = std::max(share(static_cast<float>(right - left + 1 + 2 * kBorder), width),
                              share(static_cast<float>(high - low + 1 + 2 * kBorder), height));
  fitted.window_width = fitted.window_height = window * std::min(part, 1.0f);
  return fitted;
}

}  // namespace qv
