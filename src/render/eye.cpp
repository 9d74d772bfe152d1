// The view of a camera: the matrix from the world to its eye space.
#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "materials/environment_maps.h"
#include "render/camera_manipulation.h"
#include "render/pass.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

using EyeLabel = ReportLabel<const char *>;

// Two callers share the same tests but report them under labels of their own.
struct EyeLabels {
  EyeLabel no_up, no_direction, up_along_sight;
};

// Unit vectors at right angles to each other, as find_eye_axes leaves them.
struct EyeAxes {
  QdVector right, up, ahead;
};

/// False after a report when the vectors make no view.
bool find_eye_axes(const QdVector &from, const QdVector &at, QdVector up, const char *caller,
                   const EyeLabels &labels, EyeAxes &axes) {
  QdVector ahead = at - from;
  // The tests also normalize, and their order matters: are_nearly_parallel compares a dot product
  // with a cosine, which needs both vectors at unit length. Only the first failure is reported.
  if (vector_normalize_length(up) < 0) {
    report(Severity::error, labels.no_up, caller);
  } else if (vector_normalize_length(ahead) < 0) {
    report(Severity::error, labels.no_direction, caller);
  } else if (are_nearly_parallel(ahead, up)) {
    report(Severity::error, labels.up_along_sight, caller);
  } else {
    QdVector right = cross(ahead, up);
    vector_normalize_length(right);
    // The given up vector need not be square to the line of sight, so it is replaced by one that
    // is. For ahead (0, 0, -1) and up (0, 1, 0), right becomes (1, 0, 0) and up stays.
    axes = {right, cross(right, ahead), ahead};
    return true;
  }
  return false;
}

QdMatrix eye_matrix(const EyeAxes &axes, const QdVector &from) {
  const auto &[u, v, n] = axes;
  // Points are row vectors, so the axes stand in the columns and the shift in the last row. With
  // the eye at (0, 0, 5) looking at the origin, the origin lands at z = 5, ahead being positive.
  return {{{u.x, v.x, n.x, 0},
           {u.y, v.y, n.y, 0},
           {u.z, v.z, n.z, 0},
           {-dot(from, u), -dot(from, v), -dot(from, n), 1}}};
}

/// An up vector only gives a direction. Carried through a matrix that scales, it may become too
/// short to be taken for one.
QdVector with_unit_length(const QdVector &v) {
  const float length = std::hypot(v.x, v.y, v.z);
  // A zero vector is returned unchanged, so that find_eye_axes can still report it.
  return length > 0 ? v * (1 / length) : v;
}

/// The matrix that carries an attached camera; `caller` reports when it cannot follow its path.
QdMatrix carrier_matrix(const QvInstance &instance, Follow follow, const char *caller) {
  QdMatrix matrix;
  if (!node_world_matrix(instance, follow, matrix)) {
    report(Severity::error, "ERR_INST_CAM_UNACCESS", caller, instance.name);
  }
  return matrix;
}

void place_in_world(Camera_Type &camera, Follow follow) {
  const Camera_Type::Settings &settings = camera.settings;
  // The settings stay in the carrier's space; only these world copies are moved, and
  // Make_Eye_Matrix reads nothing else for the camera's place.
  camera.world_look_from = settings.look_from;
  camera.world_look_at = settings.look_at;
  camera.world_look_up = settings.look_up;
  if (!settings.attached_instance) return;

  const QdMatrix matrix = carrier_matrix(*settings.attached_instance, follow, "setup_eye()");
  QdMatrix inverse;
  matrix_invert(matrix, inverse);
  camera.world_look_from = transform_position(settings.look_from, matrix);
  camera.world_look_at = transform_position(settings.look_at, matrix);
  // Directions take the matrix of the opposite way: the inverse here, and the carrier's own matrix
  // in eye_to_world(), which goes back.
  camera.world_look_up = with_unit_length(transform_vector(settings.look_up, inverse));
}

/// The mirror plane of a camera in the world; false after a report when it is none.
bool camera_mirror_plane(const Camera_Type &camera, Follow follow, ReflectionPlane &plane) {
  constexpr char kCaller[] = "reflect_world()";
  // A copy, as the points are moved below and the camera's settings must not change. The camera
  // must have an invert record; reflect_world gets here only when Make_Eye_Matrix found one
  // enabled.
  QvCameraInvert invert = *camera.settings.invert;
  if (const HierarchyNode *carrier = invert.attached_to) {
    QdMatrix matrix;
    if (!node_world_matrix(*carrier, follow, matrix)) {
      report(Severity::error, "ERR_INVERT_ACCESS", kCaller, carrier->name, camera.name);
    }
    for (QdVector *point : {&invert.origin, &invert.x_point, &invert.y_point}) {
      *point = transform_position(*point, matrix);
    }
  }
  QdVector x, y;
  if (mirror_directions(invert, x, y)) {
    plane = {invert.origin, cross(x, y)};
    // Directions that are parallel have no cross product to normalize and end in the report below.
    if (vector_normalize_length(plane.normal) >= 0) return true;
  }
  report(Severity::error, "ERR_INVERT_CAM_ORIGIN", kCaller);
  return false;
}

/// The reflection at the plane of the pass, or else of the camera.
QdMatrix reflect_world(const Camera_Type &camera, Follow follow) {
  ReflectionPlane plane;
  if (g_pass.mirrored) {
    plane = get_reflectmap_plane();
  } else if (!camera_mirror_plane(camera, follow, plane)) {
    // Without a plane the view goes on unreflected.
    return kIdentity;
  }
  // p' = p - 2 ((p - point) . n) n
  const QdVector &n = plane.normal;
  // The formula needs a unit normal. For a plane through (0, 1, 0) with normal (0, 1, 0), y is
  // scaled by -1 and shifted by 2, so 3 becomes -1.
  const QdVector shift = n * (2 * dot(plane.point, n));
  return {{{1 - 2 * n.x * n.x, -2 * n.x * n.y, -2 * n.x * n.z, 0},
           {-2 * n.y * n.x, 1 - 2 * n.y * n.y, -2 * n.y * n.z, 0},
           {-2 * n.z * n.x, -2 * n.z * n.y, 1 - 2 * n.z * n.z, 0},
           {shift.x, shift.y, shift.z, 1}}};
}

/// Shifts the view by the camera's jitter: inside a pixel, and across the lens in such a way that
/// what lies at the focal distance keeps its place.
void apply_jitter(QdMatrix &view, const Camera_Type::Settings &camera) {
  const QvDrtParams &drt = *camera.drt;
  const QvCameraViewport port = camera.viewport.value_or(QvCameraViewport{});
  const auto pixels_x = static_cast<float>(qv_render_state.x_resolution);
  const auto pixels_y = static_cast<float>(qv_render_state.y_resolution);
  // The jitter is turned from pixels into window units. Half a pixel of 500, over a window 2 wide
  // that fills a port from 0 to 1, is 0.002.
  const float x = drt.subpixel_x / pixels_x * camera.window_width * g_output_fit.x_scale /
                      (port.right - port.left) +
                  drt.window_x;
  const float y = drt.subpixel_y / pixels_y * camera.window_height * g_output_fit.y_scale /
                      (port.top - port.bottom) +
                  drt.window_y;
  // With parallel rays a plain shift moves everything alike, and the lens has no part in it.
  if (camera.projection != tok::PERSPECTIVE) {
    view.m[3][0] += x;
    view.m[3][1] += y;
    return;
  }
  QdMatrix jitter = kIdentity;
  // A shift that grows with z becomes the same shift everywhere in the window once the projection
  // divides by z.
  jitter.m[2][0] = x / camera.window_distance;
  jitter.m[2][1] = y / camera.window_distance;
  // Both values are divisors, so a zero in either one means no lens.
  if (drt.fstop > 0 && drt.focal_distance > 0) {
    const float lens_radius = camera.window_distance / (2 * drt.fstop);
    const float lens_x = drt.lens_x * lens_radius, lens_y = drt.lens_y * lens_radius;
    // The shear adds lens_x * z / focal_distance and the last row takes lens_x away. At the focal
    // distance the two cancel; at twice that distance lens_x is left over.
    jitter.m[2][0] += lens_x / drt.focal_distance;
    jitter.m[2][1] += lens_y / drt.focal_distance;
    jitter.m[3][0] = -lens_x;
    jitter.m[3][1] = -lens_y;
  }
  view = matrix_multiply(view, jitter);
}

/// Builds the view matrix from the camera's place in the world. False after a report.
bool Make_Eye_Matrix(const Camera_Type &camera, Follow follow) {
  constexpr EyeLabels kLabels = {"ERR_EYEVECTOOSHORT", "ERR_EYE2CLOSE2COE", "ERR_EYEUP2CLOSE2SV"};
  const Camera_Type::Settings &settings = camera.settings;
  EyeAxes axes;
  if (!find_eye_axes(camera.world_look_from, camera.world_look_at, camera.world_look_up,
                     "Make_Eye_Matrix()", kLabels, axes)) {
    return false;
  }
  QdMatrix view = eye_matrix(axes, camera.world_look_from);
  if (g_pass.mirrored || (settings.invert && settings.invert->enabled)) {
    // The reflection stands on the left because it acts in the world, before the view.
    view = matrix_multiply(reflect_world(camera, follow), view);
  }
  if (settings.twist != 0) make_rotate_matrix(view, tok::Z_AXIS, -settings.twist, false);
  if (settings.drt && qv_current_scene->opt.render_level != tok::SHADOWMAP) {
    // Comes after the twist, so that the shifts run along the sides of the window and not of the
    // untwisted camera.
    apply_jitter(view, settings);
  }
  // Written only on success, so a failure leaves the former view in place.
  g_view.world_to_eye = view;
  return true;
}

bool has_lights(Code method) {
  return method == tok::ZBUFFER || method == tok::ZSCANLINE || method == tok::IRISPIPE ||
         method == tok::SHADOWMAP || method == tok::PAINTERS;
}

bool has_environment_maps(Code method) {
  return method == tok::ZBUFFER || method == tok::ZSCANLINE || method == tok::PAINTERS;
}

}  // namespace

// Both vectors must have unit length. Opposite directions count as parallel too.
bool are_nearly_parallel(const QdVector &a, const QdVector &b) {
  constexpr float kCosine = 0.9848f;         // 10 degrees
  return !(std::abs(dot(a, b)) <= kCosine);  // this way round also for a NaN
}

bool node_world_matrix(const HierarchyNode &node, Follow follow, QdMatrix &out) {
  // Only an instance has a path to follow. An object, or another way of following, gives the
  // node's own matrix and cannot fail.
  if (follow == Follow::path && !node.is_object()) {
    return get_instance_world_matrix(static_cast<const QvInstance &>(node), out);
  }
  out = node.matrix;
  return true;
}

bool check_eye(const Camera_Type::Settings &camera) {
  constexpr EyeLabels kLabels = {"ERR_EYEVECTOOSHORT_2", "ERR_EYE2CLOSE2COE_2",
                                 "ERR_EYEUP2CLOSE2SV_2"};
  EyeAxes axes;
  // The settings are tested as they stand, without a carrier's matrix, and the axes are thrown
  // away, so the view does not change.
  return find_eye_axes(camera.look_from, camera.look_at, camera.look_up, "check_eye()", kLabels,
                       axes);
}

void setup_eye(Camera_Type &camera, const EyeOptions &options) {
  place_in_world(camera, options.follow);
  // On failure the inverse, the lights and the maps are left alone as well, in step with the old
  // matrix.
  if (!Make_Eye_Matrix(camera, options.follow)) return;
  // Without this option the inverse still belongs to an earlier view.
  if (options.eye_to_world) matrix_invert(g_view.world_to_eye, g_view.eye_to_world);
  const Code method = qv_current_scene->opt.render_level;
  if (options.lights && has_lights(method)) xform_lights_to_eye_space(options.follow);
  if (options.environment_maps && has_environment_maps(method)) setup_env_map_matrices();
}

// The reverse of place_in_world: takes a view given in the world and stores it in the active
// camera's settings, in its carrier's space if it has one.
void eye_to_world(Follow follow, const QdVector &look_from, const QdVector &look_at,
                  const QdVector &look_up) {
  Camera_Type::Settings &camera = qv_current_scene->active_camera->settings;
  QdMatrix matrix = kIdentity, inverse;
  QdVector up = look_up;
  if (camera.attached_instance) {
    matrix = carrier_matrix(*camera.attached_instance, follow, "eye_to_world()");
    up = with_unit_length(transform_vector(look_up, matrix));
  }
  // A carrier matrix without an inverse leaves the camera as it was, since nothing has been stored
  // yet.
  if (!matrix_invert(matrix, inverse)) return;
  camera.look_from = transform_position(look_from, inverse);
  camera.look_at = transform_position(look_at, inverse);
  camera.look_up = up;
  for (QdVector *v : {&camera.look_from, &camera.look_at, &camera.look_up}) vector_snap_zero(*v);
}

}  // namespace qv
