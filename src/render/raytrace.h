// The preparation for the render level `raytrace`: each instance gets its matrices, flags and a
// hierarchy of bounding boxes.
#pragma once

#include "scene/hierarchy.h"

namespace qv {

/// Prepares the scene, or with an instance its subtree only.
void prepare_raytrace(const Instance *subset);
/// Takes what was prepared from all instances of the scene.
void free_raytrace_data();

}  // namespace qv
