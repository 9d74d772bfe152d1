// Primitives as meshes.
#pragma once

#include <optional>

#include "geometry/mesh.h"
#include "scene/hierarchy.h"

namespace qv {

/// The polygons of a primitive, in its own space. Those that inherit their surface and colour go on
/// doing so. Empty when it has no polygons, and nothing after an interrupt.
std::optional<Mesh> convert_to_mesh(Primitive &primitive);

/// Makes indexed-polygon meshes of an object's primitives: of all, or of the one with a number
/// from 1.
bool convert_object_to_indexed_polygons(Object &object, int which);

}  // namespace qv
