// What the library can make or read again, freed on request.
#pragma once

#include "core/vocabulary.h"

namespace qv {

/// Frees the IMAGES or MIPMAPS of a texture, the SHADOWMAPS of a light or one of them, or the
/// AUTOCUBENVMAPS or AUTOREFLECTMAPS of an instance; without a name those of all. POSTAGESTAMP
/// frees all stamps, and STRUCTURES empties the scene.
void flush(Code what, const char *name = nullptr, const char *shadow_map = nullptr);

}  // namespace qv
