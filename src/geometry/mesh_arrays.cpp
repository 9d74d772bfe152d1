// Arrays that a host fills to hand over a mesh.
#include <algorithm>
#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "quivex/geometry.h"

namespace qv {

namespace {

template <class T>
T *allocate(size_t count) {
  return static_cast<T *>(Qv_Alloc_Memory(false, false, count * sizeof(T)));
}

/// The next `count` elements of a block that several arrays share; null for none.
template <class T>
T *take(T *&block, size_t count) {
  // Returns the current start of the block and moves it on by count. A count of 0 does not move
  // it.
  return count ? std::exchange(block, block + count) : nullptr;
}

void free_arrays(QdIndexedPolygons &mesh) {
  // Each name is a block of its own. Their number is taken from num_polygons, which must therefore
  // still be the count used for the allocation.
  for (QdInt i = 0; mesh.surface_names && i < mesh.num_polygons; ++i) {
    Qv_Free_Memory(mesh.surface_names[i]);
  }
  Qv_Free_Memory(mesh.surface_names);
  // Normals, textures and tangents lie in the block of the vertices, and the other index lists in
  // that of vertex_indices, so these go with the pointer to the start of their block.
  Qv_Free_Memory(mesh.vertices_per_polygon);
  Qv_Free_Memory(mesh.vertex_indices);
  Qv_Free_Memory(mesh.colours);
  Qv_Free_Memory(mesh.opacities);
  Qv_Free_Memory(mesh.vertices);
  // Clears the counts along with the pointers, so that the record no longer refers to freed
  // memory.
  mesh = {};
}

/// Allocates the arrays that the record's counts ask for.
bool allocate_arrays(QdIndexedPolygons &mesh, bool surface_names) {
  // Stops at the first failure and leaves the arrays made so far in the record, for the caller to
  // free.
  const auto size = [](QdInt count) { return static_cast<size_t>(count); };
  QdVector *vectors = allocate<QdVector>(size(mesh.num_vertices) + size(mesh.num_normals) +
                                         size(mesh.num_textures) + size(mesh.num_utangents) +
                                         size(mesh.num_vtangents));
  mesh.vertices = vectors;
  if (!vectors) return false;
  // The block holds vertices, normals, textures, u tangents and v tangents in this order. With 4
  // vertices, 4 normals and no textures, the normals start at element 4 and textures is null.
  vectors += mesh.num_vertices;
  mesh.normals = take(vectors, mesh.num_normals);
  mesh.textures = take(vectors, mesh.num_textures);
  mesh.utangents = take(vectors, mesh.num_utangents);
  mesh.vtangents = take(vectors, mesh.num_vtangents);

  if (mesh.num_colours && !(mesh.colours = allocate<QdColor>(mesh.num_colours))) return false;
  if (mesh.num_opacities && !(mesh.opacities = allocate<QdColor>(mesh.num_opacities))) return false;

  struct {
    QdInt count;
    int shared_bit;
    QdInt **indices;
  } const channels[] = {
      {mesh.num_normals, 1, &mesh.normal_indices},
      {mesh.num_colours, 2, &mesh.colour_indices},
      {mesh.num_textures, 4, &mesh.texture_indices},
      {mesh.num_opacities, 32, &mesh.opacity_indices},
      {mesh.num_utangents, 8, &mesh.utangent_indices},
      {mesh.num_vtangents, 16, &mesh.vtangent_indices},
  };
  // A channel gets its own list only if it has values and its bit in shared_mask is clear.
  // Otherwise its index pointer stays null.
  const auto has_indices = [&](const auto &channel) {
    return channel.count > 0 && !(mesh.shared_mask & channel.shared_bit);
  };
  const size_t lists = 1 + std::ranges::count_if(channels, has_indices);
  QdInt *indices = allocate<QdInt>(lists * size(mesh.num_indices));
  mesh.vertex_indices = indices;
  if (!indices) return false;
  for (const auto &channel : channels) {
    // Moves on before assigning, because the first list belongs to the vertices. With 12 indices
    // and own lists for normals and textures, 3 * 12 = 36 entries are allocated, and these two
    // start at 12 and 24.
    if (has_indices(channel)) *channel.indices = indices += mesh.num_indices;
  }

  mesh.vertices_per_polygon = allocate<QdInt>(mesh.num_polygons);
  if (!mesh.vertices_per_polygon) return false;
  if (!surface_names) return true;
  mesh.surface_names = static_cast<char **>(
      Qv_Alloc_Memory(false, true, size(mesh.num_polygons) * sizeof *mesh.surface_names));
  return mesh.surface_names;
}

}  // namespace

}  // namespace qv

using namespace qv;

// Returns 0 when all arrays are there and 1 after an error. Rejected arguments leave the record as
// it was, while a failed allocation leaves it cleared.
QdInt Qv_Alloc_IndexedPolygons(QdIndexedPolygons *mesh, QdInt polygons, QdInt indices,
                               QdInt vertices, QdInt normals, QdInt colours, QdInt textures,
                               QdInt utangents, QdInt vtangents, QdInt opacities, QdInt shared_mask,
                               QdInt surface_names, QdToken end) {
  constexpr char kCaller[] = "Qv_Alloc_Indexedpolygons()";
  api_definition_entry_check(kCaller);
  if (end != CMDEND) {
    report(Severity::error, "ERR_CMDEND_EXPECTED2", kCaller);
  } else if (polygons == 0 || indices == 0 || vertices == 0) {
    report(Severity::error, "ERR_NZ_PVI", kCaller);
  } else if (std::min({polygons, indices, vertices, normals, colours, textures, utangents,
                       vtangents, opacities}) < 0) {
    report(Severity::error, "ERR_INDX_PPOS", kCaller);
  } else {
    *mesh = {};
    // The record has just been cleared without freeing anything, so arrays from an earlier call
    // must be freed beforehand. The counts go in first because the allocation reads them.
    mesh->shared_mask = shared_mask;
    mesh->num_polygons = polygons;
    mesh->num_indices = indices;
    mesh->num_vertices = vertices;
    mesh->num_normals = normals;
    mesh->num_colours = colours;
    mesh->num_textures = textures;
    mesh->num_utangents = utangents;
    mesh->num_vtangents = vtangents;
    mesh->num_opacities = opacities;
    if (allocate_arrays(*mesh, surface_names)) return 0;
    free_arrays(*mesh);
  }
  return 1;
}

void Qv_Free_IndexedPolygons(QdIndexedPolygons *mesh, QdToken end) {
  constexpr char kCaller[] = "Qv_Free_Indexedpolygons()";
  api_definition_entry_check(kCaller);
  // With another end token nothing is freed and the record keeps its arrays.
  if (end == CMDEND) {
    free_arrays(*mesh);
  } else {
    report(Severity::error, "ERR_CMDEND_EXPECTED2", kCaller);
  }
}
