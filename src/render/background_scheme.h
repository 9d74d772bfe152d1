// What the scene's background shows.
#pragma once

#include <string_view>

#include "core/vocabulary.h"

namespace qv {

/// Makes a scheme the background's: COLOUR, GRADIENT or PATTERN, SURFACE with its name, or
/// COLOURMAP with its file name. What can't be found is reported.
void update_background_type(Code scheme, std::string_view name = {});

}  // namespace qv
