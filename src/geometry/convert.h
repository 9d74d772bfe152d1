// Primitives as meshes.
#pragma once

#include <optional>

#include "geometry/mesh.h"
#include "scene/hierarchy.h"

namespace qv {

/// The polygons of a primitive, in its own space. Those that inherit their surface and colour go on
/// doing so. Empty when it has no polygons, and nothing after an interrupt.
std::optional<QvIndexedPolygonsData> convert_to_mesh(QvPrimitiveEntry &primitive);

/// Makes indexed-polygon meshes of an object's primitives: of all, or of the one with a number
/// from 1.
bool convert_object_to_indexed_polygons(QvObject &object, int which);

/// A primitive as it is on a surface, for a delivery.
struct OnSurface : QvPrimitiveEntry {
  OnSurface(QvPrimitiveEntry &primitive, Surface_Type &surface)
      : QvPrimitiveEntry(primitive.kind), primitive(primitive), surface(surface) {}

  void render() override;

  QvPrimitiveEntry &primitive;
  Surface_Type &surface;
  bool own_colours_only = false;  ///< its polygons do not take the surface's colour
};

}  // namespace qv
