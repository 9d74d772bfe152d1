// What the preparation for ray tracing keeps with an instance.
#pragma once

#include <optional>

#include "scene/bounding_box.h"

namespace qv {

struct RaytraceData {
  QdMatrix matrix = kIdentity, inverse_matrix = kIdentity;  ///< to the world, and from it
  bool no_master = false;
  bool no_primitives = false;
  bool hidden = false;

  // Around ... in the space of the instance's parent, where nothing else is said.
  std::optional<BoundingBox> prims_box;            ///< the master object's primitives
  std::optional<BoundingBox> children_box;         ///< its own children, in its own space
  std::optional<BoundingBox> geometry_box;         ///< both
  std::optional<BoundingBox> master_children_box;  ///< the master object's children
  std::optional<BoundingBox> total_box;            ///< all of it
};

}  // namespace qv
