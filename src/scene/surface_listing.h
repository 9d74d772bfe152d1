// Parts of the listing of a surface.
#pragma once

#include "scene/surface_layer.h"

namespace qv {

/// Prints a text and behind it a token's word, with a capital letter.
void print_named_word(const char *text, Code code);
void print_layers(const SurfaceLayers &layers);

}  // namespace qv
