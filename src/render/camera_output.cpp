// How a camera's picture fits the output.
#include "core/library.h"
#include "image/device.h"
#include "render/view.h"

namespace qv {

void check_camera_resolution_change() {
  const QvRenderState &state = qv_render_state;
  const auto old_x = state.x_resolution, old_y = state.y_resolution;
  compute_output_resolution(nullptr, -1, -1, -1);
  if (state.x_resolution != old_x || state.y_resolution != old_y) close_output_device();
}

FormScale compute_camera_form_scale(const Camera_Type::Settings &camera, float image_aspect) {
  const bool shows_all = camera.form_mapping_type == tok::TYPE4;
  if (!shows_all && camera.form_mapping_type != tok::TYPE5) return {};
  const float ratio = camera.window_width / camera.window_height / image_aspect;
  return (ratio > 1) == shows_all ? FormScale{1, ratio} : FormScale{1 / ratio, 1};
}

}  // namespace qv
