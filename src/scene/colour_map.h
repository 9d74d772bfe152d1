// Colour maps.
#pragma once

#include <string_view>

#include "scene/texture.h"

namespace qv {

/// The colour at a place of the map, 0 to 1.
QvRgba lookup_colormap(const ColourMap &map, float t);

/// The colour map of that name, read from its file if need be. `current` is what the caller has
/// held so far: it stays after a failure, which is reported, and goes for "none".
ColourMapRef find_or_load_colormap(std::string_view name, ColourMapRef current = {});

}  // namespace qv
