#include "render/shadow_cameras.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "render/clip.h"
#include "render/pass_lights.h"
#include "render/shadow_map.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

/// Of the six faces, at the distance 1: a little more than 90 degrees, so that they overlap.
constexpr float kFaceWindow = 2.0351181f;

/// Of single pictures: wider ones would be too coarse in the middle.
constexpr float kWidest = 2 * kFaceWindow;

/// The matrix of what the light is attached to.
QdMatrix carrier_matrix(const Light &light) {
  QdMatrix carrier = kIdentity;
  if (light.attached_instance) node_world_matrix(*light.attached_instance, Follow::path, carrier);
  return carrier;
}

QdVector to_world(const Light &light, const QdVector &point) {
  return transform_position(point, matrix_multiply(light.matrix, carrier_matrix(light)));
}

LightSource source_of(const Light &light) {
  if (light.settings.model == tok::LIGHT_DIRECTION) {
    return {true, world_light_direction(light, carrier_matrix(light))};
  }
  return {false, to_world(light, light.settings.shine_from)};
}

View view_of(const Settings &camera) {
  View view;
  view.look_through({"", camera, Follow::path}, {}, Follow::path);
  return view;
}

void look_at(Settings &camera, const QdVector &point) {
  QdVector ahead = point - camera.look_from;
  vector_normalize_length(ahead);
  camera.look_at = point;
  camera.look_up = cross(ahead, std::abs(ahead.z) < 0.99f ? QdVector{0, 0, 1} : QdVector{1, 0, 0});
}

BoundingBox box_around(std::span<const BoxCorners> boxes) {
  BoundingBox all = {boxes[0][0], boxes[0][0]};
  for (const BoxCorners &box : boxes) {
    for (const QdVector &corner : box) all.include(corner);
  }
  return all;
}

/// What a camera sees of boxes. x and y are places in its window, z is the depth: not above 0 when
/// a lamp's camera can't see it all.
BoundingBox seen_box(const View &view, bool parallel, std::span<const BoxCorners> boxes) {
  std::optional<BoundingBox> all;
  for (const BoxCorners &box : boxes) {
    for (const QdVector &corner : box) {
      const QdVector eye = transform_position(corner, view.world_to_eye);
      if (!parallel && !(eye.z > 0)) return {};
      const float scale = parallel ? 1 : 1 / eye.z;
      extend_box(all, {eye.x * scale, eye.y * scale, eye.z});
    }
  }
  return *all;
}

}  // namespace

ShadowCameras::ShadowCameras(const Light &light, const ShadowScene &scene,
                             const ShadowMapSettings &settings, int size)
    : light_(light), source_(source_of(light)), casters_(scene.casters(source_)) {
  const auto pixels = static_cast<float>(size);
  const float border = shadow_radius(settings, size) + 2;
  margin_ = pixels / (pixels - 2 * std::min(border, pixels / 4));
  if (casters_.empty()) return;
  camera_.window_distance = 1;
  // Edges are as soft as pixels are large. So a map that is to be soft shows more of the scene.
  const float softness = std::clamp((settings.res_factor - 1) / 8, 0.0f, 1.0f);
  if (source_.parallel) {
    stand_before_scene(scene);
    Settings all = camera_;
    frame(all, casters_);
    least_window_ = std::max(softness * all.window_width, kSmallestCameraValue);
  } else {
    stand_at_lamp(scene);
    Settings all = camera_;
    const float window = frame(all, scene.boxes()) ? all.window_width : kFaceWindow;
    least_window_ =
        std::max(softness * std::min(window, cone_window().value_or(kFaceWindow)), 1e-6f);
  }
}

/// The width of a spot's cone. None when one picture can't show all that a lamp shines on.
std::optional<float> ShadowCameras::cone_window() const {
  constexpr float kRadians = 0.0174532925f;
  if (!light_.settings.has_cone()) return {};
  const float width = 2 * std::tan(std::min(light_.settings.cutoff, 89.0f) * kRadians);
  return width <= kWidest ? std::optional(width) : std::nullopt;
}

/// Just before the first thing that throws a shadow, where depths are most exact.
void ShadowCameras::stand_before_scene(const ShadowScene &scene) {
  const BoundingBox box = box_around(casters_);
  const QdVector middle = (box.minimum + box.maximum) * 0.5f, &direction = source_.place;
  const float size = std::max(vector_length(box.maximum - box.minimum), kSmallestCameraValue);
  float nearest = -size, farthest = size;
  for (const BoxCorners &corners : casters_) {
    for (const QdVector &p : corners) nearest = std::max(nearest, dot(p - middle, direction));
  }
  for (const BoxCorners &corners : scene.boxes()) {
    for (const QdVector &p : corners) farthest = std::max(farthest, dot(middle - p, direction));
  }
  const float gap = 0.01f * size;
  camera_.projection = tok::ORTHOGRAPHIC;
  camera_.look_from = middle + direction * (nearest + gap);
  look_at(camera_, camera_.look_from - direction * (1 + size + vector_length(camera_.look_from)));
  camera_.hither = 0;
  camera_.yon = nearest + farthest + 2 * gap;
}

void ShadowCameras::stand_at_lamp(const ShadowScene &scene) {
  constexpr float kNearest = 1e-5f;  // of the distance to the end of the nearest caster
  const auto reach = [&](const BoxCorners &box) {
    float farthest = 0;
    for (const QdVector &p : box) farthest = std::max(farthest, vector_length(p - source_.place));
    return farthest;
  };
  const BoundingBox box = box_around(casters_);
  camera_.look_from = source_.place;
  camera_.yon = 1.1f * std::ranges::max(scene.boxes() | std::views::transform(reach));
  camera_.hither = std::max(kNearest * std::ranges::min(casters_ | std::views::transform(reach)),
                            1e-10f * camera_.yon);
  look_at(camera_, (box.minimum + box.maximum) * 0.5f);
}

/// Turns a lamp's camera, or shifts another one, until boxes are in the middle of its window, and
/// fits this to them. False when it can't see them all.
bool ShadowCameras::frame(Settings &camera, std::span<const BoxCorners> boxes) const {
  const bool parallel = source_.parallel;
  for (int turns = parallel ? 1 : 2;; --turns) {
    const View view = view_of(camera);
    const BoundingBox seen = seen_box(view, parallel, boxes);
    if (!parallel && !(seen.minimum.z > 0)) return false;
    if (turns == 0) {
      const QdVector &low = seen.minimum, &high = seen.maximum;
      const float half = std::max({-low.x, high.x, -low.y, high.y});
      camera.window_width = camera.window_height = std::max(2 * half * margin_, least_window_);
      return true;
    }
    const QdVector middle = (seen.minimum + seen.maximum) * 0.5f;
    if (parallel) {
      const QdVector place = transform_position({middle.x, middle.y, 0}, view.eye_to_world);
      camera.look_at = camera.look_at + (place - camera.look_from);
      camera.look_from = place;
    } else {
      const float depth = middle.z;
      look_at(camera,
              transform_position({middle.x * depth, middle.y * depth, depth}, view.eye_to_world));
    }
  }
}

std::optional<Settings> ShadowCameras::widest() const {
  const std::optional<float> cone = cone_window();
  Settings camera = camera_;
  const bool fits = frame(camera, casters_);
  if (source_.parallel || (fits && camera.window_width <= cone.value_or(kFaceWindow))) {
    return camera;
  }
  if (!cone) return {};
  camera = camera_;
  look_at(camera, to_world(light_, light_.settings.shine_at));
  camera.window_width = camera.window_height = *cone;
  return camera;
}

std::optional<Settings> ShadowCameras::closer(const Settings &camera) const {
  constexpr float kSmall = 1 / 16.0f, kWorthwhile = 0.7f;  // of the picture
  const View view = view_of(camera);
  const float window = camera.window_width;
  std::vector<BoxCorners> small;
  float least = window;
  for (const BoxCorners &box : casters_) {
    const auto &[low, high] = seen_box(view, source_.parallel, {&box, 1});
    if (!source_.parallel && !(low.z > 0)) continue;
    const float size = std::max(high.x - low.x, high.y - low.y);
    if (size > kSmall * window) continue;
    small.push_back(box);
    least = std::min(least, size / kSmall);
  }
  Settings fitted = camera;
  if (small.empty() || !frame(fitted, small)) return {};
  // It comes closer bit by bit as things get smaller, and as a lamp's picture gets narrower than
  // one of six, which have no closer ones. Else something at rest would get a sharper or softer
  // shadow at once when something else moves a little.
  if (!source_.parallel && !cone_window()) least = std::max(least, window * window / kFaceWindow);
  fitted.window_width = fitted.window_height = std::max(fitted.window_width, least);
  if (fitted.window_width > kWorthwhile * window) return {};
  return fitted;
}

std::optional<Settings> ShadowCameras::face(int number) const {
  constexpr struct {
    QdVector ahead, up;
  } kFaces[] = {{{1, 0, 0}, {0, 1, 0}},   {{-1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, 1}},
                {{0, -1, 0}, {0, 0, -1}}, {{0, 0, 1}, {0, 1, 0}},  {{0, 0, -1}, {0, 1, 0}}};
  const auto &[ahead, up] = kFaces[number];
  Settings camera = camera_;
  camera.look_at = camera.look_from + ahead * (1 + vector_length(camera.look_from));
  camera.look_up = up;
  camera.window_width = camera.window_height = kFaceWindow;
  ViewVolume volume;
  volume.set_window(camera, {});
  const View view = view_of(camera);
  const bool is_empty = std::ranges::all_of(casters_, [&](const BoxCorners &box) {
    return volume.place_of(box_around({&box, 1}), view.world_to_eye) == Inside::outside;
  });
  if (is_empty) return {};
  return camera;
}

}  // namespace qv
