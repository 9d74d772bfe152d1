// A part of the picture as a picture of its own.
#include <algorithm>
#include <span>

#include "image/output.h"
#include "render/pass.h"
#include "render/render.h"

namespace qv {

void display_area(std::span<const float, 4> corners) {
  const auto [left, right] = std::minmax(corners[0], corners[2]);
  const auto [bottom, top] = std::minmax(corners[1], corners[3]);
  if (!(left < right && bottom < top)) return;
  PassRequest request;
  request.area = {left, bottom, right, top};
  render_pass(std::move(request));
  check_camera_resolution_change();
}

}  // namespace qv
