// The texture layers of a surface in scene files.
#pragma once

#include "scene/bdf_fields.h"
#include "scene/surface_layer.h"

namespace qv {

void layer_blocks(BdfFieldWriter &f, const SurfaceLayers &layers);
/// Reads a block of a layer. One without a known texture is reported and left out.
void layer_blocks(BdfFieldReader &f, SurfaceLayers &layers);

}  // namespace qv
