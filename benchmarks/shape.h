// The polygons that are measured, as the object "shape" of the current scene.
#pragma once

#include <algorithm>

#include "polygons.h"
#include "quivex/quivex.h"

/// Makes one mesh of them.
inline void define_shape(const Quads &quads) {
  const auto corners = static_cast<QdInt>(quads.size());
  QdIndexedPolygons mesh;
  Qv_Alloc_IndexedPolygons(&mesh, corners / 4, corners, corners, corners, 0, 0, 0, 0, 0, 1, 0,
                           CMDEND);
  for (QdInt i = 0; i < corners; ++i) {
    mesh.vertices[i] = quads[i].position;
    mesh.normals[i] = quads[i].normal;
    mesh.vertex_indices[i] = i + 1;
  }
  std::fill_n(mesh.vertices_per_polygon, corners / 4, 4);
  Qv_Object_Define("shape", CMDEND);
  Qv_Primitive(qk_indexedpolygons, qk_data, &mesh, CMDEND);
  Qv_Object_End(CMDEND);
}
