// What a render asks of the maps that surfaces reflect their surroundings from.
#pragma once

#include "core/maths.h"

namespace qv {

struct QvInstance;

/// Readies the environment and reflection maps of all surfaces for the current view.
void setup_env_map_matrices();

struct ReflectionPlane {
  QdVector point;
  QdVector normal;  ///< unit length
};
/// The world-space plane of the automatic reflection map being rendered.
ReflectionPlane get_reflectmap_plane();

/// True when the automatic map being rendered is to leave the instance out.
bool is_left_out_of_current_map(const QvInstance &instance);

/// Ends the rendering of an automatic map that is aborted.
void restore_after_envmap();

}  // namespace qv
