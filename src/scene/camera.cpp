// Camera records.
#include "scene/camera.h"

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

// This camera cannot be deleted, so delete_camera has a replacement for an active one.
constexpr std::string_view kDefault = "default";

// Takes over only the view. Attachment, window and the other settings of the target stay as they
// are.
void copy_eye(const Settings &from, Settings &to) {
  to.look_from = from.look_from;
  to.look_at = from.look_at;
  to.look_up = from.look_up;
}

/// False for a size that is too small, infinite or no number.
bool is_window_size(float size) {
  return size >= kSmallestCameraValue && std::isfinite(size);
}

}  // namespace

// --- cameras of the scene -----------------------------------------------------------------------

Camera *alloc_camera(std::string_view name, const Settings &settings) {
  NamedList<Camera> &cameras = g_scene->cameras;
  if (cameras.find(name)) {
    report(Severity::error, "ERR_EXISTS_CAMERA", "alloc_camera()", name);
    return nullptr;
  }
  // The scene and its shadow maps hold plain pointers to cameras, so the list must keep its
  // elements in place as it grows.
  Camera &camera = cameras.add(std::string(name));
  camera.settings = settings;
  return &camera;
}

void store_camera(std::string_view name, Settings settings, bool activate) {
  Scene &scene = *g_scene;
  Camera *camera = scene.cameras.find(name);
  // Must come before the old settings are overwritten, as they may supply the replacement view.
  // The rest of the new settings is stored even if its eye vectors were refused.
  if (!check_eye(settings)) copy_eye(camera ? camera->settings : Settings(), settings);
  if (camera) {
    // Overwrites the camera in place, so pointers to it from shadow maps or the scene remain
    // valid.
    camera->settings = std::move(settings);
  } else {
    camera = alloc_camera(name, settings);
  }
  if (activate) scene.active_camera = camera;
}

void create_default_camera() {
  // Expects a scene that has no camera of this name yet; otherwise alloc_camera reports and
  // active_camera becomes null.
  g_scene->active_camera = alloc_camera(kDefault, {});
}

void copy_camera(std::string_view source_name, std::string_view target_name) {
  if (source_name == target_name) {
    report(Severity::error, "ERR_COPY_CAMERA", "copy_camera()", source_name);
    return;
  }
  const Camera *source = find_camera(source_name);
  if (!source) return;
  // An existing target is overwritten but keeps its name and address; a missing one is created.
  if (Camera *target = g_scene->cameras.find(target_name)) {
    target->settings = source->settings;
  } else {
    alloc_camera(target_name, source->settings);
  }
}

void delete_camera(std::string_view name) {
  if (name == kDefault) {
    report(Severity::error, "ERR_RM_DEF_CAMERA", "delete_camera()");
    return;
  }
  Camera *camera = find_camera(name);
  if (!camera) return;
  Scene &scene = *g_scene;
  // Pointers to the camera have to be redirected before it is removed, or the scene and the shadow
  // maps would be left with dangling ones.
  if (scene.active_camera == camera) scene.active_camera = scene.cameras.find(kDefault);
  for (Light &light : scene.lights) {
    for (ShadowMap &map : light.shadow_maps) {
      if (map.camera == camera) map.camera = nullptr;
    }
  }
  scene.cameras.remove(*camera);
}

// --- the window ---------------------------------------------------------------------------------

bool set_camera_viewport(Settings &camera, const Viewport &viewport) {
  constexpr char kCaller[] = "set_camera_viewport()";
  // The negated comparison refuses an empty viewport and NaN as well as swapped edges. The old
  // viewport stays until both axes have passed.
  if (!(viewport.left < viewport.right)) {
    report(Severity::error, "ERR_VIEWP_UPPER_X", kCaller);
    return false;
  }
  if (!(viewport.bottom < viewport.top)) {
    report(Severity::error, "ERR_VIEWP_UPPER_Y", kCaller);
    return false;
  }
  camera.viewport = viewport;
  return true;
}

bool change_window_values(Settings &camera, Code kind, std::span<const float> values) {
  constexpr char kCaller[] = "change_window_values()";
  constexpr float kWidestView = 179;
  constexpr double kRadians = 0.017453292519943295;

  for (const float value : values) {
    // NaN fails this test as well as negative numbers do. Zero gets through and is caught by the
    // size check below.
    if (value >= 0) continue;
    report(Severity::error, "ERR_WIND_PARAM_POS", kCaller);
    return false;
  }
  const bool by_angle = kind == tok::WINDOW2;
  // WINDOW takes at most two values. For WINDOW2 further ones only bring a warning and are
  // ignored.
  if (values.empty() || (!by_angle && values.size() > 2)) {
    report(Severity::error, "ERR_WIND_NUM_PARAMS", kCaller);
    return false;
  }
  float width, height;
  if (by_angle) {
    if (values.size() > 2) report(Severity::warning, "ERR_WIND2_NUM_ARGS", kCaller);
    // The tangent of half the angle grows without bound towards 180 degrees, so angles from there
    // on are treated as 179.
    const double angle = (values[0] < 180 ? values[0] : kWidestView) * kRadians;
    // Without a given aspect ratio the window keeps its present shape.
    const float aspect = values.size() > 1 ? values[1] : camera.window_width / camera.window_height;
    // The angle spans the width at the window's distance: 90 degrees at distance 10 gives 2 * 10 *
    // tan(45°) = 20, and an aspect ratio of 2 then gives a height of 10.
    width = static_cast<float>(2 * camera.window_distance * std::tan(angle / 2));
    height = width / aspect;
  } else {
    width = values[0];
    height = values.size() > 1 ? values[1] : camera.window_height;
  }
  // An aspect ratio of 0 makes the height infinite and is refused here. Nothing has been stored
  // yet, so the camera keeps its old window.
  if (!is_window_size(width) || !is_window_size(height)) {
    if (by_angle) {
      report(Severity::error, "ERR_WIND_TOO_SMALL", kCaller);
    } else {
      report(Severity::error, "ERR_WIND_WH_SMALL", kCaller);
    }
    return false;
  }
  camera.window_width = width;
  camera.window_height = height;
  return true;
}

// --- jitter -------------------------------------------------------------------------------------

CameraJitter &require_jitter(Settings &camera) {
  // An existing jitter is returned as it is; emplacing again would reset its values.
  return camera.drt ? *camera.drt : camera.drt.emplace();
}

void change_jitter(Settings &camera, std::span<const float> values) {
  CameraJitter &drt = require_jitter(camera);
  // The order of the rows is the order of the arguments. Each row refers to the field itself, so
  // assigning through it changes the camera.
  const struct {
    float &field;
    float low, high;
  } kFields[] = {
      {drt.subpixel_x, -INFINITY, INFINITY},
      {drt.subpixel_y, -INFINITY, INFINITY},
      {drt.lens_x, -1, 1},
      {drt.lens_y, -1, 1},
      {drt.focal_distance, 0, INFINITY},
      {drt.fstop, 0, INFINITY},
  };
  for (size_t i = 0; i < std::min(values.size(), std::size(kFields)); ++i) {
    const auto &[field, low, high] = kFields[i];
    // NaN fails both comparisons, so it leaves the field alone like any value out of range, and
    // the values after it are still applied.
    if (values[i] >= low && values[i] <= high) field = values[i];
  }
  if (values.size() > std::size(kFields)) {
    report(Severity::warning, "ERR_EXTRA_DRTPARAMS", "change_drt_values()");
  }
}

// --- the mirror ---------------------------------------------------------------------------------

HierarchyNode *find_mirror_carrier(Code kind, std::string_view name) {
  // Any kind other than OBJECT is looked up as an instance.
  if (kind == tok::OBJECT) return find_object(name);
  return find_instance(name);
}

bool mirror_directions(const CameraMirror &invert, QdVector &x, QdVector &y) {
  // A negative distance means that no direction exists. The second call is skipped when the first
  // fails, so x and y may be used only after a true result.
  return vector_direction_distance(invert.x_point, invert.origin, x) >= 0 &&
         vector_direction_distance(invert.y_point, invert.origin, y) >= 0;
}

bool change_camera_mirror(Settings &camera, const CameraMirror &invert) {
  constexpr char kCaller[] = "change_camera_invert_params()";
  QdVector x, y;
  // Comes before the angle test, which needs two valid unit vectors.
  if (!mirror_directions(invert, x, y)) {
    report(Severity::error, "ERR_INVERT_CAM_ORIGIN", kCaller);
    return false;
  }
  if (are_nearly_parallel(x, y)) {
    report(Severity::error, "ERR_INVERT_CAM_ANGLE", kCaller);
    return false;
  }
  // Replaces the whole record, including the enabled switch and the attachment, so the caller has
  // to fill those in too.
  camera.invert = invert;
  return true;
}

void enable_camera_mirror(Settings &camera, bool enabled) {
  // Only a missing mirror is created, so switching off and on again keeps the plane that was set.
  if (!camera.invert) camera.invert.emplace();
  camera.invert->enabled = enabled;
}

}  // namespace qv
