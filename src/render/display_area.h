// Rendering a part of the view through a temporary camera.
#pragma once

#include <optional>
#include <string>

namespace qv {

struct QvDisplayAreaState {
  std::string camera;         ///< the temporary one
  std::string active_camera;  ///< the one it stands in for
  int width, height;          ///< pixels
  float zoom_x, zoom_y;       ///< how much larger the whole view would be
  float x, y;                 ///< the area's first corner in the view, 0 to 1
};
/// Nothing while the whole view is rendered.
extern std::optional<QvDisplayAreaState> qv_display_area_saved;

/// Makes the former camera active again.
void restore_display_area();

}  // namespace qv
