// What a render asks of the maps that surfaces reflect their surroundings from.
#pragma once

#include "core/maths.h"

namespace qv {

/// Readies the environment and reflection maps of all surfaces for the current view.
void setup_env_map_matrices();

struct ReflectionPlane {
  QdVector point;
  QdVector normal;  ///< unit length
};
/// The world-space plane of the automatic reflection map being rendered.
ReflectionPlane get_reflectmap_plane();

}  // namespace qv
