// Looking up colour maps.
#pragma once

#include "scene/texture.h"

namespace qv {

/// The colour at a place of the map, 0 to 1.
QvRgba lookup_colormap(const ColourMap &map, float t);

}  // namespace qv
