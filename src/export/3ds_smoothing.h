// Smoothing groups: bits that tell which triangles are smooth between each other.
#pragma once

#include "geometry/mesh.h"

namespace qv {

/// A mask for each polygon: those that meet in a corner with the same normal have the same bit.
/// Empty when there are none, and nothing after an interrupt.
std::optional<vec<uint32_t>> smoothing_groups(const Mesh &mesh);

}  // namespace qv
