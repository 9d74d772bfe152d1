// The matrices between the coordinate spaces of the view, and the projection of points.
#include <algorithm>

#include "core/files.h"
#include "core/output.h"
#include "core/report.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {

namespace {

// The view and the last primitive's matrices outlive the pass that made them, so that
// list_matrices and Qv_Inquire_Mapping can still answer after it. Until remember_view is called
// they hold the default values of their types.
View g_last_view;
PrimitiveView g_last_primitive;

}  // namespace

// The reference leads to the kept view itself, so what it shows changes with the next
// remember_view. A caller that wants to recompute something has to work on a copy.
const View &last_view() {
  return g_last_view;
}

void remember_view(const View &view, const PrimitiveView &last_primitive) {
  g_last_view = view;
  g_last_primitive = last_primitive;
}

// The point goes through the matrix, the normal through its inverse: under uneven scaling a normal
// carried like a direction would no longer be perpendicular to the plane. The matrix must
// therefore be invertible. The inverse also changes the length, so the normal is brought back to
// unit length at the end.
MirrorPlane transform_plane(const MirrorPlane &plane, const QdMatrix &matrix) {
  QdMatrix inverse;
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
  // An ordinary placement gives a negative determinant here, because the step into eye space
  // changes the handedness once. An object scaled by -1 along one axis changes it again, which
  // makes the determinant positive and `mirrored` true; two such axes cancel out.
  mirrored = matrix_adjoint_det(to_eye, adjoint) > 0;
}

// Needs `world_to_eye` to be set already, since the last line builds `world_to_ndc` from it. After
// any change of the eye matrices this has to run again.
void View::project_into(const Camera::Settings &camera, const ImageSize &image) {
  const Viewport port = camera.viewport.value_or(Viewport{});
  perspective = camera.projection == tok::PERSPECTIVE;
  hither = camera.hither;
  yon = camera.yon;
  window_distance = camera.window_distance;

  // These two constants make depth_factor / z + depth_offset run from 0 at hither to 1 at yon.
  // With hither 1 and yon 5, range is 0.8, the factor -1.25 and the offset 1.25: z = 1 gives 0 and
  // z = 5 gives -0.25 + 1.25 = 1.
  const float range = 1 - hither / yon;
  depth_factor = -hither / range;
  depth_offset = 1 / range;
  const float sx = (port.right - port.left) / (camera.window_width * image.x_scale);
  const float sy = (port.top - port.bottom) / (camera.window_height * image.y_scale);
  const float ox = (port.left + port.right) / 2, oy = (port.bottom + port.top) / 2;
  x_scale = sx;
  y_scale = sy;
  x_offset = ox;
  y_offset = oy;

  if (perspective) {
    const float d = window_distance;
    // Points are row vectors, and the divisor comes out in the third component as z / d, not in
    // the fourth, which is 0. Dividing by it gives x * sx * d / z + ox, the same as to_ndc. The
    // last row is zero, so this matrix has no inverse and the way back is written out separately.
    eye_to_ndc = {{{sx, 0, 0, 0}, {0, sy, 0, 0}, {ox / d, oy / d, 1 / d, 0}, {0, 0, 0, 0}}};
    // A point of the image becomes the point at depth 1 that is seen there.
    ndc_to_eye = {{{1 / (sx * d), 0, 0, 0},
                   {0, 1 / (sy * d), 0, 0},
                   {0, 0, 1, 0},
                   {-ox / (sx * d), -oy / (sy * d), 0, 1}}};
  } else {
    // Without perspective the third component is the constant 1, so the same division by it leaves
    // x and y as they are. The depth is lost on the way.
    eye_to_ndc = {{{sx, 0, 0, 0}, {0, sy, 0, 0}, {0, 0, 0, 0}, {ox, oy, 1, 0}}};
    ndc_to_eye = {{{1 / sx, 0, 0, 0}, {0, 1 / sy, 0, 0}, {0, 0, 1, 0}, {-ox / sx, -oy / sy, 0, 1}}};
  }
  world_to_ndc = matrix_multiply(world_to_eye, eye_to_ndc);
}

// Depth is limited only from above: a point beyond yon gets 1, one in front of hither a negative
// value. In perspective it is not linear: with hither 1 and yon 5, z = 2 gives 0.625, where the
// parallel projection gives 0.25. `eye.z` must not be 0 in perspective.
QvPoint View::to_ndc(const QvPoint &eye) const {
  if (perspective) {
    const float shrink = window_distance / eye.z;
    return {eye.x * x_scale * shrink + x_offset, eye.y * y_scale * shrink + y_offset,
            std::min(depth_factor / eye.z + depth_offset, 1.0f), 1};
  }
  return {eye.x * x_scale + x_offset, eye.y * y_scale + y_offset,
          std::min((eye.z - hither) / (yon - hither), 1.0f), 1};
}

// A null `file_name` sends the list to the text output instead of a file.
void list_matrices(const char *file_name) {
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
  // The results of the single writes are not looked at, and buffered text may reach the disk only
  // on closing, so this is where a failed write is reported.
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", "list_matrices()", "matrix list", file_name);
  }
}

}  // namespace qv
