// The coordinate spaces of the view: from the camera's place to eye space, and on to the image.
#include "render/view.h"

#include <algorithm>

#include "core/files.h"
#include "core/output.h"
#include "core/report.h"
#include "render/camera_manipulation.h"
#include "scene/eye_axes.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

View g_last_view;
PrimitiveView g_last_primitive;

// Points are row vectors here, so the axes stand in the columns and the translation in the last
// row. The camera's place becomes the origin: with from = (0, 0, -5) and n = (0, 0, 1), the
// world's origin gets the eye depth 5.
QdMatrix eye_matrix(const EyeAxes &axes, const QdVector &from) {
  const auto &[u, v, n] = axes;
  return {{{u.x, v.x, n.x, 0},
           {u.y, v.y, n.y, 0},
           {u.z, v.z, n.z, 0},
           {-dot(from, u), -dot(from, v), -dot(from, n), 1}}};
}

/// The matrix that carries an attached camera; `caller` reports when it cannot follow its path.
QdMatrix carrier_matrix(const Instance &instance, Follow follow, const char *caller) {
  QdMatrix matrix;
  // A failure still leaves the instance's own matrix in place, so the camera is placed by that
  // after the report.
  if (!node_world_matrix(instance, follow, matrix)) {
    report(Severity::error, "ERR_INST_CAM_UNACCESS", caller, instance.name);
  }
  return matrix;
}

/// The mirror plane of a camera in the world; false after a report when it is none.
bool camera_mirror_plane(const PlacedCamera &camera, Follow follow, MirrorPlane &plane) {
  constexpr char kCaller[] = "reflect_world()";
  constexpr float kParallel = 1e-6f;  // as the sine of the angle
  // A copy, because the points of an attached mirror are moved into the world below and the
  // camera's settings must keep theirs.
  CameraMirror invert = *camera.settings.invert;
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
    // This call also gives the normal the unit length that reflection() relies on. Directions that
    // are nearly parallel span no plane and fall through to the report.
    if (vector_normalize_length(plane.normal) > kParallel) return true;
  }
  report(Severity::error, "ERR_INVERT_CAM_ORIGIN", kCaller);
  return false;
}

// The normal must have unit length, or the result would scale as well as mirror. For a plane
// through (0, 3, 0) with normal (0, 1, 0) the shift is 6 in y, so a point at y = 1 goes to -1 + 6
// = 5.
QdMatrix reflection(const MirrorPlane &plane) {
  // p' = p - 2 ((p - point) . n) n
  const QdVector &n = plane.normal;
  const QdVector shift = n * (2 * dot(plane.point, n));
  return {{{1 - 2 * n.x * n.x, -2 * n.x * n.y, -2 * n.x * n.z, 0},
           {-2 * n.y * n.x, 1 - 2 * n.y * n.y, -2 * n.y * n.z, 0},
           {-2 * n.z * n.x, -2 * n.z * n.y, 1 - 2 * n.z * n.z, 0},
           {shift.x, shift.y, shift.z, 1}}};
}

/// Shifts the view by the camera's jitter: inside a pixel, and across the lens in such a way that
/// what lies at the focal distance keeps its place.
void apply_jitter(QdMatrix &view, const Camera::Settings &camera, const ImageSize &image) {
  const CameraJitter &drt = *camera.drt;
  const Viewport port = camera.viewport.value_or(Viewport{});
  const auto pixels_x = static_cast<float>(image.whole_width());
  const auto pixels_y = static_cast<float>(image.whole_height());
  // Turns a fraction of a pixel into eye units at the window. With a window 4 wide on 400 pixels
  // and a viewport of width 1, half a pixel is 0.5 / 400 * 4 = 0.005; a viewport of width 0.5
  // doubles that, as the window then covers only 200 pixels.
  const float x =
      drt.subpixel_x / pixels_x * camera.window_width * image.x_scale / (port.right - port.left) +
      drt.window_x;
  const float y =
      drt.subpixel_y / pixels_y * camera.window_height * image.y_scale / (port.top - port.bottom) +
      drt.window_y;
  // Without perspective the same shift suits every depth, so it is simply added to the
  // translation.
  if (camera.projection != tok::PERSPECTIVE) {
    view.m[3][0] += x;
    view.m[3][1] += y;
    return;
  }
  QdMatrix jitter = kIdentity;
  // In perspective the shift has to grow with depth to stay constant in the image. At window
  // distance 10, a point at depth 20 moves by twice x, and the projection halves that again.
  jitter.m[2][0] = x / camera.window_distance;
  jitter.m[2][1] = y / camera.window_distance;
  // The lens shift at depth z is lens_x * (z / focal_distance - 1), which is 0 at the focal
  // distance. With a window distance of 10 and an fstop of 2.5 the radius is 2. The test keeps
  // both divisors above 0.
  if (drt.fstop > 0 && drt.focal_distance > 0) {
    const float lens_radius = camera.window_distance / (2 * drt.fstop);
    const float lens_x = drt.lens_x * lens_radius, lens_y = drt.lens_y * lens_radius;
    jitter.m[2][0] += lens_x / drt.focal_distance;
    jitter.m[2][1] += lens_y / drt.focal_distance;
    jitter.m[3][0] = -lens_x;
    jitter.m[3][1] = -lens_y;
  }
  // Multiplied on the right, so that the jitter acts on points already in eye space.
  view = matrix_multiply(view, jitter);
}

}  // namespace

bool node_world_matrix(const HierarchyNode &node, Follow follow, QdMatrix &out) {
  // An object gives its own matrix whichever way is asked for. The cast relies on every other node
  // being an Instance.
  if (follow == Follow::path && !node.is_object()) {
    return get_instance_world_matrix(static_cast<const Instance &>(node), out);
  }
  out = node.matrix;
  return true;
}

// The look vectors are read from the member settings, which the class declares before them and
// which is therefore already filled. Without an attached instance they are world coordinates as
// given.
PlacedCamera::PlacedCamera(std::string_view name, const Camera::Settings &given, Follow follow)
    : name(name),
      settings(given),
      look_from(settings.look_from),
      look_at(settings.look_at),
      look_up(settings.look_up) {
  if (!settings.attached_instance) return;
  const QdMatrix matrix = carrier_matrix(*settings.attached_instance, follow, "setup_eye()");
  QdMatrix inverse;
  matrix_invert(matrix, inverse);
  look_from = transform_position(look_from, matrix);
  look_at = transform_position(look_at, matrix);
  // The up vector is a direction and goes with the inverse, like the normal in transform_plane().
  // Scaling in the matrix can change its length, hence the normalising.
  look_up = transform_vector(look_up, inverse);
  vector_normalize_length(look_up);
}

bool View::look_through(const PlacedCamera &camera, const ImageSize &image, Follow follow,
                        const MirrorPlane *mirror) {
  constexpr EyeLabels kLabels = {"ERR_EYEVECTOOSHORT", "ERR_EYE2CLOSE2COE", "ERR_EYEUP2CLOSE2SV"};
  const Camera::Settings &settings = camera.settings;
  EyeAxes axes;
  // The axes are found before any member is written, which is what leaves the view untouched on
  // failure.
  if (!find_eye_axes(camera.look_from, camera.look_at, camera.look_up, "Make_Eye_Matrix()", kLabels,
                     axes)) {
    return false;
  }
  world_to_eye = eye_matrix(axes, camera.look_from);
  MirrorPlane plane;
  // A plane from the caller takes precedence over the camera's own mirror. The reflection is the
  // left factor, so world points are mirrored first and then seen by the camera. If the camera's
  // own plane proves unusable, the view goes on unmirrored.
  if (mirror) {
    world_to_eye = matrix_multiply(reflection(*mirror), world_to_eye);
  } else if (settings.invert && settings.invert->enabled &&
             camera_mirror_plane(camera, follow, plane)) {
    world_to_eye = matrix_multiply(reflection(plane), world_to_eye);
  }
  if (settings.twist != 0) make_rotate_matrix(world_to_eye, tok::Z_AXIS, -settings.twist, false);
  if (settings.drt) apply_jitter(world_to_eye, settings, image);
  // The inverse comes last, so that it also undoes the mirror, the twist and the jitter.
  matrix_invert(world_to_eye, eye_to_world);
  return true;
}

WindowPart window_part(const Camera::Settings &camera, const ImageSize &image,
                       const Viewport &picture_part) {
  const Viewport port = camera.viewport.value_or(Viewport{});
  // Maps low to minus half the size and high to plus half. For a viewport from 0 to 0.5 and a
  // window 4 wide, the picture's edge at 1 lands at (2 - 0.5) * 4 = 6, well beside the window's
  // own edge at 2. The viewport must not be empty.
  const auto place = [](float at, float low, float high, float size) {
    return ((at - low) / (high - low) - 0.5f) * size;
  };
  const float width = camera.window_width * image.x_scale;
  const float height = camera.window_height * image.y_scale;
  return {place(picture_part.left, port.left, port.right, width),
          place(picture_part.bottom, port.bottom, port.top, height),
          place(picture_part.right, port.left, port.right, width),
          place(picture_part.top, port.bottom, port.top, height)};
}

FormScale compute_camera_form_scale(const Camera::Settings &camera, float image_aspect) {
  const bool shows_all = camera.form_mapping_type == tok::TYPE4;
  if (!shows_all && camera.form_mapping_type != tok::TYPE5) return {};
  // Above 1 the window is wider than the image in proportion. A 4 by 2 window on a square image
  // gives 2: TYPE4 doubles the height to 4 by 4 and shows everything, while TYPE5 halves the width
  // to 2 by 2 and cuts off the sides.
  const float ratio = camera.window_width / camera.window_height / image_aspect;
  return (ratio > 1) == shows_all ? FormScale{1, ratio} : FormScale{1 / ratio, 1};
}

const View &last_view() {
  return g_last_view;
}

// Both are copied, so the caller's view may go away. A call without a primitive replaces the
// remembered one with an empty one.
void remember_view(const View &view, const PrimitiveView &last_primitive) {
  g_last_view = view;
  g_last_primitive = last_primitive;
}

MirrorPlane transform_plane(const MirrorPlane &plane, const QdMatrix &matrix) {
  QdMatrix inverse;
  // Under uneven scaling a normal carried along like a point would no longer be perpendicular to
  // its plane, hence the inverse.
  matrix_invert(matrix, inverse);
  MirrorPlane result = {transform_position(plane.point, matrix),
                        transform_vector(plane.normal, inverse)};
  vector_normalize_length(result.normal);
  return result;
}

PrimitiveView::PrimitiveView(const View &view, const QdMatrix &to_world, const QdMatrix &from_world)
    : to_eye(matrix_multiply(to_world, view.world_to_eye)),
      from_eye(matrix_multiply(view.eye_to_world, from_world)) {
  // Eye space is left-handed, the others are not.
  QdMatrix adjoint;
  // Each mirroring turns the sign of the determinant, so a mirrored camera and a mirroring
  // instance cancel out.
  mirrored = matrix_adjoint_det(to_eye, adjoint) > 0;
}

void View::project_into(const Camera::Settings &camera, const ImageSize &image) {
  const Viewport port = camera.viewport.value_or(Viewport{});
  perspective = camera.projection == tok::PERSPECTIVE;
  hither = camera.hither;
  yon = camera.yon;
  window_distance = camera.window_distance;

  const float sx = (port.right - port.left) / (camera.window_width * image.x_scale);
  const float sy = (port.top - port.bottom) / (camera.window_height * image.y_scale);
  const float ox = (port.left + port.right) / 2, oy = (port.bottom + port.top) / 2;
  x_scale = sx;
  y_scale = sy;
  x_offset = ox;
  y_offset = oy;

  if (perspective) {
    // The depth factor / z + offset is 0 at hither and 1 at yon. For 1 and 100 the range is 0.99,
    // the factor about -1.0101 and the offset 1.0101: z = 100 gives -0.0101 + 1.0101 = 1. Neither
    // plane may be at 0, nor both at the same depth.
    const float range = 1 - hither / yon;
    depth_factor = -hither / range;
    depth_offset = 1 / range;
    const float d = window_distance;
    // Column 2 yields z / d, by which x and y are still to be divided. The centre offsets are
    // multiplied by z / d as well, so that they survive this division unchanged.
    eye_to_ndc = {{{sx, 0, 0, 0}, {0, sy, 0, 0}, {ox / d, oy / d, 1 / d, 0}, {0, 0, 0, 0}}};
    // A point of the image becomes the point at depth 1 that is seen there.
    ndc_to_eye = {{{1 / (sx * d), 0, 0, 0},
                   {0, 1 / (sy * d), 0, 0},
                   {0, 0, 1, 0},
                   {-ox / (sx * d), -oy / (sy * d), 0, 1}}};
  } else {
    // The parallel depth runs from 0 to 1 by itself, so an offset left by an earlier perspective
    // projection must go.
    depth_offset = 0;
    eye_to_ndc = {{{sx, 0, 0, 0}, {0, sy, 0, 0}, {0, 0, 0, 0}, {ox, oy, 1, 0}}};
    ndc_to_eye = {{{1 / sx, 0, 0, 0}, {0, 1 / sy, 0, 0}, {0, 0, 1, 0}, {-ox / sx, -oy / sy, 0, 1}}};
  }
  world_to_ndc = matrix_multiply(world_to_eye, eye_to_ndc);
}

QvPoint View::to_ndc(const QvPoint &eye) const {
  if (perspective) {
    // The depth is given without its offset: for planes at 1 and 100 it runs from about -1.0101 to
    // -0.0101, still growing with distance.
    const float shrink = window_distance / eye.z;
    return {eye.x * x_scale * shrink + x_offset, eye.y * y_scale * shrink + y_offset,
            depth_factor / eye.z, 1};
  }
  return {eye.x * x_scale + x_offset, eye.y * y_scale + y_offset, (eye.z - hither) / (yon - hither),
          1};
}

void list_matrices(const char *file_name) {
  // The entries refer to the remembered views themselves, and so list what they hold at the time
  // of the call.
  const struct {
    const char *title;
    const QdMatrix &matrix;
  } kMatrices[] = {
      {"Primitive space to eye space for last primitive rendered:\n", g_last_primitive.to_eye},
      {"Eye space to primitive space for last primitive rendered:\n", g_last_primitive.from_eye},
      {"World space to Eye space:\n", g_last_view.world_to_eye},
      {"Eye space to World space:\n", g_last_view.eye_to_world},
      {"World space to Ndc screen space:\n", g_last_view.world_to_ndc},
      {"Eye Space to Ndc screen space:\n", g_last_view.eye_to_ndc},
      {"Ndc screen space to Eye Space:\n", g_last_view.ndc_to_eye},
      {"2D Texture map space to Ndc screen space:\n", g_last_view.texture_to_ndc},
      {"Ndc screen space to 2D Texture map space:\n", g_last_view.ndc_to_texture},
  };
  constexpr char kHeading[] =
      "\nInternal system matrices (not initialized until first rendering):\n\n";

  if (!file_name) {
    print_text("%s", kHeading);
    for (const auto &[title, matrix] : kMatrices) {
      print_text("%s", title);
      matrix_print(matrix);
    }
    return;
  }
  File file = open_file(file_name, "wb", g_scene->opt.confirm_overwrites, nullptr);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", "list_matrices()", "matrix list", file_name);
    return;
  }
  std::fputs(kHeading, file.get());
  for (const auto &[title, matrix] : kMatrices) {
    std::fprintf(file.get(), "%s%s", title, matrix_text(matrix, 1).c_str());
  }
  // Buffered text may reach the disk only on closing, so a failed write can show up as late as
  // here.
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", "list_matrices()", "matrix list", file_name);
  }
}

}  // namespace qv
