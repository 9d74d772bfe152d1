// Meshes that arrive value by value, as scripts define them:
//
//   MeshBuilder builder({.polygons = 1, .indices = 3, .values = {3}});
//   for (...) builder.add_point(kVertices, {x, y, z});
//   builder.add_indices(kVertices, indices, surface);
//   add_primitive_entry(builder.finish_mesh());
//
// Each channel's values come first, then its index lists, one per polygon; the vertices are the
// first channel. Whatever does not fit the counts is a fatal report.
#pragma once

#include "geometry/mesh.h"

namespace qv {

/// There must be a polygon, an index and a vertex, and no number below 0.
struct MeshCounts {
  int32_t polygons = 0, indices = 0;
  int32_t values[kMeshChannels] = {};
  bool shared[kMeshChannels] = {};  ///< channels that use the vertices' indices
  int32_t index_offset = 0;         ///< is added to every index
  bool clockwise = false;           ///< the polygons are stored turned round
};

class MeshBuilder {
 public:
  explicit MeshBuilder(const MeshCounts &counts);

  /// Lets a channel use the vertices' indices, as its count could have said.
  void share_indices(MeshChannelId id);

  void add_point(MeshChannelId id, const QdVector &value);
  /// A surface counts with vertex lists only.
  void add_indices(MeshChannelId id, std::span<const int32_t> indices, Surface *surface = nullptr);
  /// The finished mesh. Without a box it gets the one around its vertices.
  std::unique_ptr<IndexedPolygons> finish_mesh(
      const std::optional<BoundingBox> &box = std::nullopt);

 private:
  void check_channel_is_complete(const char *caller) const;

  MeshCounts counts_;
  std::unique_ptr<IndexedPolygons> primitive_ = std::make_unique<IndexedPolygons>();
  Mesh &mesh_ = primitive_->mesh;
  MeshChannelId channel_ = kVertices;  ///< whose index lists are coming
  int32_t polygons_ = 0;               ///< lists of that channel so far
  /// Without a hold on them: a mesh that is never finished may outlive its scene's surfaces.
  vec<Surface *> surfaces_;
};

}  // namespace qv
