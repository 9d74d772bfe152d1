// How a camera's picture fits the output.
#include "render/view.h"

namespace qv {

FormScale compute_camera_form_scale(const Camera::Settings &camera, float image_aspect) {
  const bool shows_all = camera.form_mapping_type == tok::TYPE4;
  if (!shows_all && camera.form_mapping_type != tok::TYPE5) return {};
  const float ratio = camera.window_width / camera.window_height / image_aspect;
  return (ratio > 1) == shows_all ? FormScale{1, ratio} : FormScale{1 / ratio, 1};
}

}  // namespace qv
