// Which surfaces an instance shows.
#pragma once

#include <optional>

#include "render/view.h"
#include "scene/hierarchy.h"

namespace qv {

/// What an instance shows of a surface.
struct Wearing {
  bool anything = false;
  /// The mean plane of the mesh polygons that wear it, in the object's space.
  std::optional<MirrorPlane> plane;
};
/// `inherited` is the surface in force at the instance.
Wearing find_wearing(const Instance &instance, const Surface &inherited, const Surface &surface);

}  // namespace qv
