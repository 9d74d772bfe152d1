// What the preparation for ray tracing keeps with an instance.
#pragma once

#include <optional>

#include "scene/bounding_box.h"

namespace qv {

struct QvRaytraceInstanceData {
  QdMatrix matrix = kIdentity, inverse_matrix = kIdentity;  ///< to the world, and from it
  bool no_master = false;
  bool no_primitives = false;
  bool hidden = false;

  // Around ... in the space of the instance's parent, where nothing else is said.
  std::optional<QvBoundingBox> prims_box;            ///< the master object's primitives
  std::optional<QvBoundingBox> children_box;         ///< its own children, in its own space
  std::optional<QvBoundingBox> geometry_box;         ///< both
  std::optional<QvBoundingBox> master_children_box;  ///< the master object's children
  std::optional<QvBoundingBox> total_box;            ///< all of it
};

}  // namespace qv
