// A mesh that is taken over as it is, with the polygons, values and place that a capture would give
// it.
#include "core/library.h"
#include "core/report.h"
#include "geometry/capture.h"
#include "geometry/mesh_operations.h"

namespace qv {

namespace {

/// Calls use(polygon) until the host interrupts: the answer is false then.
template <class Use>
bool for_each_polygon(const Mesh &mesh, Use use) {
  constexpr int32_t kPolygonsBetweenPolls = 2000;
  for (const MeshPolygon polygon : mesh.polygons()) {
    // Polls at polygons 0, 2000, 4000 and so on, so even a small mesh is polled once.
    if (polygon.number % kPolygonsBetweenPolls == 0 &&
        check_user_interrupt(polygon.number, mesh.num_polygons())) {
      return false;
    }
    use(polygon);
  }
  return true;
}

}  // namespace

bool PolygonCapture::take_over(IndexedPolygons &primitive, const QdMatrix &to_world,
                               bool keep_holes) {
  Mesh &source = primitive.mesh;
  // check_copy() looks up the flags of each polygon by number, so they must exist first.
  if (source.flags.empty()) update_polygon_flags(source);
  report(Severity::info, "INFO_EXPORT_CHKOPT", running_command(), instance_name());
  bool possible = !source.empty();
  // There are three outcomes: a mesh that needs cutting or is empty answers false, so the caller
  // adds its polygons; a finished copy answers true; an interrupt also answers true, but leaves
  // copied_ unset.
  if (check_copy(source, keep_holes, possible)) {
    if (!possible) return false;
    report(Severity::info, "INFO_EXPORT_CHKCPY", running_command(), source.num_polygons());
    if (!check_user_interrupt(0, 100)) {
      // As when they are added, polygons with too few corners don't count.
      vec<uint8_t> whole(source.sizes.size());
      std::ranges::transform(source.sizes, whole.begin(), [](uint16_t size) { return size >= 3; });
      mesh_ = copy_marked_polygons(source, whole);
      copied_ = prepare_copy(to_world);
    }
  }
  // Makes capture_build_indexed_polygons() return nothing after an interrupt, instead of an
  // unfinished mesh.
  interrupted_ = !copied_;
  return true;
}

bool PolygonCapture::check_copy(const Mesh &mesh, bool keep_holes, bool &possible) const {
  // Triangulating a copy makes plain fans, which are wrong for concave polygons, so these are
  // refused under either option.
  const bool cuts_concave = options_.tessellate_concave || options_.triangulate_all;
  return for_each_polygon(mesh, [&](const MeshPolygon &polygon) {
    const uint8_t flags = mesh.flags[polygon.number];
    if ((options_.triangulate_over_4 && polygon.size > 4) || (cuts_concave && flags & kConcave) ||
        (!keep_holes && flags & kHasHoles)) {
      possible = false;
    }
  });
}

// The order matters. Unwanted channels go first, which saves work on them later; textures are
// projected while the vertices are still in the primitive's own space; and surfaces are named
// before polygons are cut, since each triangle copies the surface of its polygon.
bool PolygonCapture::prepare_copy(const QdMatrix &to_world) {
  const std::pair<MeshChannelId, bool> channels[] = {
      {kNormals, options_.normals},    {kColours, options_.colours},
      {kTextures, options_.textures},  {kUTangents, options_.tangents},
      {kVTangents, options_.tangents}, {kOpacities, false},
  };
  for (const auto &[id, wanted] : channels) {
    // Opacities are dropped whatever the options.
    if (!wanted) mesh_[id] = {};
  }
  fill_missing(mesh_);
  if (!name_surfaces()) return false;
  if (options_.project_texture_coords && options_.textures) project_textures(to_world);
  if (options_.to_world && !transform_copy(to_world)) return false;
  if (options_.triangulate_all) triangulate_convex(mesh_);
  // As in transform_corners(), a mirroring matrix would turn the fronts to the back.
  if (options_.to_world && mirrors(to_world)) {
    for (const MeshPolygon polygon : mesh_.polygons()) reverse_polygon(mesh_, polygon);
  }
  return true;
}

/// Gives every polygon its surface; for the one that it inherits, that in force.
bool PolygonCapture::name_surfaces() {
  if (check_user_interrupt(0, 100)) return false;
  report(Severity::info, "INFO_EXPORT_CHKSRF", running_command());
  if (mesh_.surfaces.empty()) {
    // Without a list, all polygons share the surface in force.
    mesh_.surfaces.resize(mesh_.sizes.size(), this->surface());
    return true;
  }
  const Surface *const marker = lookup_surface(kInheritedSurface);
  // The loop below looks surfaces up by polygon number, which needs an entry for each polygon.
  expand_surface_list(mesh_);
  return for_each_polygon(mesh_, [&](const MeshPolygon &polygon) {
    SurfaceRef &surface = mesh_.surfaces[polygon.number];
    if (surface == marker) surface = this->surface();
  });
}

void PolygonCapture::project_textures(const QdMatrix &to_world) {
  MeshChannel projected;
  // Starts without any values, so polygons for which there is no projection simply keep none.
  projected.indices.assign(mesh_.num_indices(), kNoValue);
  for (const MeshPolygon polygon : mesh_.polygons()) {
    const auto corners = mesh_.corners(kVertices, polygon);
    PolygonArrays &arrays = reserve(polygon.size);
    int count = 0;
    for (const int32_t index : corners) {
      // Markers between contours are no vertices, so `count` falls behind the position in the
      // polygon: after three corners and a marker, the next corner is at position 4 but is vertex
      // 3. The loop that reads the results skips them in the same way to stay in step.
      if (index == kHoleMarker) continue;
      arrays.vertices[count++] = vector_to_point(mesh_[kVertices].at(index));
    }
    QvPipePoly poly = new_polygon(count);
    options_.project_texture_coords(poly, to_world);
    if (!poly.has_uv) continue;
    count = 0;
    for (size_t i = 0; i < corners.size(); ++i) {
      if (corners[i] == kHoleMarker) continue;
      const QdVector &uv = arrays.texcoords[count++];
      projected.data.push_back({uv.x, uv.y, 1});
      // Taken after the value is added, so indices count from 1.
      projected.indices[polygon.first + i] = static_cast<int32_t>(projected.data.size());
    }
  }
  // When no polygon was projected, the mesh keeps the texture coordinates it had.
  if (projected.empty()) return;
  mesh_[kTextures] = std::move(projected);
  weld_coordinates(mesh_, kTextures, 0);
}

bool PolygonCapture::transform_copy(const QdMatrix &to_world) {
  QdMatrix inverse;
  matrix_invert(to_world, inverse);
  const auto transform = [&](MeshChannelId id) {
    // Each stored value is transformed once, however many corners share it; the indices stay as
    // they are.
    for (QdVector &value : mesh_[id].data) value = place_in_world(id, value, to_world, inverse);
    return !check_user_interrupt(0, 100);
  };
  const auto size = [&](MeshChannelId id) { return mesh_[id].data.size(); };
  report(Severity::info, "INFO_EXPORT_CHKXFRM", running_command(), mesh_.num_polygons());
  if (!transform(kVertices)) return false;
  if (size(kNormals))
    report(Severity::info, "INFO_EXPORT_CHKXFRMNORM", running_command(), size(kNormals));
  if (!transform(kNormals)) return false;
  if (size(kUTangents)) {
    report(Severity::info, "INFO_EXPORT_CHKXFRMUTANG", running_command(), size(kUTangents));
    report(Severity::info, "INFO_EXPORT_CHKXFRMVTANG", running_command(), size(kVTangents));
  }
  return transform(kUTangents) && transform(kVTangents);
}

void triangulate_convex(Mesh &mesh) {
  Mesh triangles;
  // Only the index lists are rewritten; the values stay as they are. The sizes remain in `mesh`,
  // where the loop below still needs them.
  triangles.channels = std::move(mesh.channels);
  vec<int32_t> lists[kMeshChannels];
  for (const MeshPolygon polygon : mesh.polygons()) {
    // Five corners make three triangles. A polygon of two corners stays one piece of size 2, so
    // that it keeps its place in the lists.
    const int32_t pieces = std::max(polygon.size - 2, 1);
    const auto size = static_cast<uint16_t>(std::min(polygon.size, 3));
    triangles.sizes.insert(triangles.sizes.end(), pieces, size);
    if (!mesh.surfaces.empty()) {
      triangles.surfaces.insert(triangles.surfaces.end(), pieces, mesh.surfaces[polygon.number]);
    }
    for (int id = 0; id < kMeshChannels; ++id) {
      const vec<int32_t> &from = triangles.channels[id].indices;
      // A channel without indices is absent and stays so.
      if (from.empty()) continue;
      const int32_t *const corner = &from[polygon.first];
      for (int32_t i = 0; i < pieces; ++i) {
        lists[id].push_back(corner[0]);
        // The second piece of a polygon, with i = 1, takes corners 0, 2 and 3.
        for (int k = 1; k < size; ++k) lists[id].push_back(corner[i + k]);
      }
    }
  }
  for (int id = 0; id < kMeshChannels; ++id) triangles.channels[id].indices = std::move(lists[id]);
  // Triangles are neither concave nor have holes, so the flags of the old polygons no longer
  // apply.
  triangles.flags.assign(triangles.sizes.size(), 0);
  mesh = std::move(triangles);
}

}  // namespace qv
