// The matrices between the coordinate spaces of the view, and the projection of points.
#include <algorithm>

#include "core/files.h"
#include "core/output.h"
#include "core/report.h"
#include "image/device.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {

ViewState g_view;

void set_instance_view_matrices(const QdMatrix &primitive_to_world,
                                const QdMatrix &world_to_primitive) {
  g_view.primitive_to_eye = matrix_multiply(primitive_to_world, g_view.world_to_eye);
  g_view.eye_to_primitive = matrix_multiply(g_view.eye_to_world, world_to_primitive);
  g_view.eye_up = transform_vector({0, 1, 0}, g_view.eye_to_world);
  // Eye space is left-handed, the others are not.
  QdMatrix adjoint;
  g_view.mirrored = matrix_adjoint_det(g_view.primitive_to_eye, adjoint) > 0;
}

void setup_view_mapping(const Camera_Type &camera) {
  const Camera_Type::Settings &settings = camera.settings;
  const QvCameraViewport port = settings.viewport.value_or(QvCameraViewport{});
  ViewState &view = g_view;
  view.perspective = settings.projection == tok::PERSPECTIVE;
  view.hither = settings.hither;
  view.yon = settings.yon;
  view.window_distance = settings.window_distance;

  const float range = 1 - view.hither / view.yon;
  view.depth_factor = -view.hither / range;
  view.depth_offset = 1 / range;
  const float sx = (port.right - port.left) / (settings.window_width * g_output_fit.x_scale);
  const float sy = (port.top - port.bottom) / (settings.window_height * g_output_fit.y_scale);
  const float ox = (port.left + port.right) / 2, oy = (port.bottom + port.top) / 2;
  view.x_scale = sx;
  view.y_scale = sy;
  view.x_offset = ox;
  view.y_offset = oy;

  if (view.perspective) {
    const float d = view.window_distance;
    view.eye_to_ndc = {{{sx, 0, 0, 0}, {0, sy, 0, 0}, {ox / d, oy / d, 1 / d, 0}, {0, 0, 0, 0}}};
    // A point of the image becomes the point at depth 1 that is seen there.
    view.ndc_to_eye = {{{1 / (sx * d), 0, 0, 0},
                        {0, 1 / (sy * d), 0, 0},
                        {0, 0, 1, 0},
                        {-ox / (sx * d), -oy / (sy * d), 0, 1}}};
  } else {
    view.eye_to_ndc = {{{sx, 0, 0, 0}, {0, sy, 0, 0}, {0, 0, 0, 0}, {ox, oy, 1, 0}}};
    view.ndc_to_eye = {
        {{1 / sx, 0, 0, 0}, {0, 1 / sy, 0, 0}, {0, 0, 1, 0}, {-ox / sx, -oy / sy, 0, 1}}};
  }
  view.world_to_ndc = matrix_multiply(view.world_to_eye, view.eye_to_ndc);
}

QvPoint ToNdcSpace(const QvPoint &eye) {
  const ViewState &view = g_view;
  if (view.perspective) {
    const float shrink = view.window_distance / eye.z;
    return {eye.x * view.x_scale * shrink + view.x_offset,
            eye.y * view.y_scale * shrink + view.y_offset,
            std::min(view.depth_factor / eye.z + view.depth_offset, 1.0f), 1};
  }
  return {eye.x * view.x_scale + view.x_offset, eye.y * view.y_scale + view.y_offset,
          std::min((eye.z - view.hither) / (view.yon - view.hither), 1.0f), 1};
}

void list_matrices(const char *file_name) {
  const struct {
    const char *title;
    const QdMatrix &matrix;
  } kMatrices[] = {
      {"Primitive space to eye space for last primitive rendered:\n", g_view.primitive_to_eye},
      {"Eye space to primitive space for last primitive rendered:\n", g_view.eye_to_primitive},
      {"World space to Eye space:\n", g_view.world_to_eye},
      {"Eye space to World space:\n", g_view.eye_to_world},
      {"World space to Ndc screen space:\n", g_view.world_to_ndc},
      {"Eye Space to Ndc screen space:\n", g_view.eye_to_ndc},
      {"Ndc screen space to Eye Space:\n", g_view.ndc_to_eye},
      {"2D Texture map space to Ndc screen space:\n", g_view.texture_to_ndc},
      {"Ndc screen space to 2D Texture map space:\n", g_view.ndc_to_texture},
  };
  constexpr char kHeading[] =
      "\nInternal system matrices (not initialized until first rendering):\n\n";

  if (!file_name) {
    QV_Printf("%s", kHeading);
    for (const auto &[title, matrix] : kMatrices) {
      QV_Printf("%s", title);
      matrix_print(matrix);
    }
    return;
  }
  File file =
      QV_Search_Open_File(file_name, "wb", qv_current_scene->opt.confirm_overwrites, nullptr);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", "list_matrices()", "matrix list", file_name);
    return;
  }
  std::fputs(kHeading, file.get());
  for (const auto &[title, matrix] : kMatrices) {
    std::fprintf(file.get(), "%s%s", title, matrix_text(matrix, 1).c_str());
  }
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", "list_matrices()", "matrix list", file_name);
  }
}

}  // namespace qv
