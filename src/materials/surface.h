// The surfaces of the current scene.
#pragma once

#include <string_view>

#include "scene/surface.h"

namespace qv {

/// Appends a surface to the scene; null after a report when there is one of that name.
Surface_Type *alloc_surface(std::string_view name, const SurfaceSettings &settings = {});

}  // namespace qv
