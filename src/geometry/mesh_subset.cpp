/*
 * Appends the flagged polygons of one mesh to another, and builds copying and removing polygons on
 * that. append_polygons adds the channels, then the surfaces, then the sizes; the steps read the
 * target's old counts, so their order matters. A surface list has a short form, where an empty
 * entry repeats the last surface named before it, and a long form that names one for each polygon.
 * Lists are joined in the long form and shortened afterwards.
 */
#include "geometry/mesh_operations.h"

namespace qv {

namespace {

/// Copies a channel's flagged polygons behind those of the target.
void append_channel(Mesh &target, const Mesh &source, MeshChannelId id, PolygonFlags flags,
                    size_t num_indices) {
  MeshChannel &to = target[id];
  const MeshChannel &from = source[id];
  if (from.empty() && to.empty()) return;
  // Polygons of a mesh without the channel have no values in it.
  to.indices.resize(target.num_indices(), kNoValue);
  to.indices.reserve(to.indices.size() + num_indices);
  if (from.empty()) {
    to.indices.resize(to.indices.size() + num_indices, kNoValue);
    return;
  }

  // First a mark for used coordinates, then their index in the target. If the first and third of
  // three are used and the target has five, this ends as 6, 0, 7.
  vec<int32_t> place(from.data.size());  // of the coordinates that are used: theirs in the target
  const auto for_each_index = [&](auto use) {
    for (const MeshPolygon polygon : source.polygons()) {
      if (!flags[polygon.number]) continue;
      for (const int32_t index : source.corners(id, polygon)) use(index);
    }
  };
  for_each_index([&](int32_t index) {
    if (index >= 1) place[index - 1] = 1;
  });
  for (size_t i = 0; i < place.size(); ++i) {
    if (!place[i]) continue;
    to.data.push_back(from.data[i]);
    place[i] = static_cast<int32_t>(to.data.size());
  }
  // Indices below 1 are markers, not places, and are copied as they are.
  for_each_index(
      [&](int32_t index) { to.indices.push_back(index >= 1 ? place[index - 1] : index); });
  if (to.empty()) to.indices = {};  // none of the polygons has a value
}

/// Appends the surfaces of a mesh's flagged polygons, each named.
void append_surfaces(vec<SurfaceRef> &target, const Mesh &source, PolygonFlags flags,
                     Surface *inherited) {
  SurfaceRef current = inherited;
  for (size_t i = 0; i < source.sizes.size(); ++i) {
    // Polygons that are not flagged still set the surface for those after them. With A on the
    // first and an empty entry on the second, copying only the second must give it A.
    if (!source.surfaces.empty() && source.surfaces[i]) current = source.surfaces[i];
    if (flags[i]) target.push_back(current);
  }
}

}  // namespace

void append_polygons(Mesh &target, const Mesh &source, PolygonFlags flags) {
  size_t num_indices = 0;
  for (const MeshPolygon polygon : source.polygons()) {
    if (flags[polygon.number]) num_indices += polygon.size;
  }
  // A channel that shares the vertices' indices needs its own before the two lists grow apart.
  for (int id = kNormals; id < kMeshChannels; ++id) {
    unshare_indices(target, static_cast<MeshChannelId>(id));
  }
  // The vertices come last: their number of indices tells the others where they stand.
  for (int id = kMeshChannels - 1; id >= 0; --id) {
    append_channel(target, source, static_cast<MeshChannelId>(id), flags, num_indices);
  }

  if (!source.surfaces.empty() || !target.surfaces.empty()) {
    Surface *const inherited = lookup_surface(kInheritedSurface);
    expand_surface_list(target);
    // The sizes still count only the old polygons here. If the target had no surface list, they
    // all get the inherited surface.
    target.surfaces.resize(target.sizes.size(), inherited);
    append_surfaces(target.surfaces, source, flags, inherited);
  }
  for (const MeshPolygon polygon : source.polygons()) {
    if (flags[polygon.number]) target.sizes.push_back(static_cast<uint16_t>(polygon.size));
  }
  compact_surface_list(target);
  target.selected = {};
  share_equal_indices(target);
  update_polygon_flags(target);
}

Mesh copy_marked_polygons(const Mesh &source, PolygonFlags flags) {
  Mesh copy;
  append_polygons(copy, source, flags);
  return copy;
}

int32_t replace_with_unflagged_polygons(Mesh &mesh, PolygonFlags flags) {
  const auto kept = std::ranges::count(flags, 0);
  const auto removed = static_cast<int32_t>(flags.size() - kept);
  if (removed == 0) return 0;
  vec<uint8_t> others(flags.size());
  std::ranges::transform(flags, others.begin(), [](uint8_t flag) { return !flag; });
  // The copy is complete before it replaces the mesh that it is made from.
  mesh = copy_marked_polygons(mesh, others);
  return removed;
}

// Entries before the first named surface get the inherited one. An empty list stays empty.
void expand_surface_list(Mesh &mesh) {
  if (mesh.surfaces.empty()) return;
  SurfaceRef current = lookup_surface(kInheritedSurface);
  for (SurfaceRef &surface : mesh.surfaces) {
    if (surface) {
      current = surface;
    } else {
      surface = current;
    }
  }
}

// Drops each name that repeats the one in force: inherited, A, A, B becomes empty, A, empty, B. A
// list that names nothing but the inherited surface goes altogether.
void compact_surface_list(Mesh &mesh) {
  const Surface *current = lookup_surface(kInheritedSurface);
  bool any = false;
  for (SurfaceRef &surface : mesh.surfaces) {
    if (surface == current) {
      surface = {};
    } else if (surface) {
      current = surface.get();
      any = true;
    }
  }
  if (!any) mesh.surfaces = {};
}

}  // namespace qv
