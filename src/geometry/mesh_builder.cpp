/*
 * Builds an indexed polygon mesh from values and index lists that come one at a time, checking
 * them against counts fixed at construction. Points are appended to a channel's data; index lists
 * then arrive channel by channel, with `channel_` and `polygons_` tracking which list is next. The
 * vertex lists must come first, because they set the polygon sizes and hole markers that later
 * lists are checked against. finish_mesh() compares the totals, applies surfaces, direction, flags
 * and bounding box, and hands the primitive over.
 */
#include "geometry/mesh_builder.h"

#include "core/report.h"

namespace qv {

namespace {

using BoundLabel = ReportLabel<const char *, int64_t, int32_t>;
using CountLabel = ReportLabel<const char *, size_t, int32_t>;

constexpr BoundLabel kIndexTooLarge[kMeshChannels] = {
    "FATAL_INDX_VBND",  "FATAL_INDX_NBND",  "FATAL_INDX_CBND", "FATAL_INDX_TBND",
    "FATAL_INDX_UTBND", "FATAL_INDX_VTBND", "FATAL_INDX_OBND",
};
constexpr CountLabel kTooManyValues[kMeshChannels] = {
    "FATAL_INDX_MINDX1", "FATAL_INDX_MINDX2", "FATAL_INDX_MINDX3", "FATAL_INDX_MINDX4",
    "FATAL_INDX_MINDX5", "FATAL_INDX_MINDX6", "FATAL_INDX_MINDX7",
};

}  // namespace

MeshBuilder::MeshBuilder(const MeshCounts &counts) : counts_(counts) {
  for (int id = kNormals; id < kMeshChannels; ++id) {
    if (counts.shared[id]) share_indices(static_cast<MeshChannelId>(id));
  }
}

void MeshBuilder::share_indices(MeshChannelId id) {
  counts_.shared[id] = true;
  mesh_[id].shared = counts_.values[id] > 0;
}

void MeshBuilder::add_point(MeshChannelId id, const QdVector &value) {
  constexpr const char *kCaller = "add_indexedpolygons_point()";
  vec<QdVector> &data = mesh_[id].data;
  if (static_cast<int64_t>(data.size()) >= counts_.values[id]) {
    report(Severity::fatal, kTooManyValues[id], kCaller, data.size(), counts_.values[id]);
  }
  data.push_back(value);
}

// Looks at the current channel only: add_indices() calls it before leaving a channel,
// finish_mesh() for the last one.
void MeshBuilder::check_channel_is_complete(const char *caller) const {
  if (polygons_ != counts_.polygons) {
    report(Severity::fatal, "FATAL_INDX_INCPLY", caller, counts_.polygons, polygons_);
  }
  const size_t indices = mesh_[channel_].indices.size();
  if (static_cast<int64_t>(indices) != counts_.indices) {
    report(Severity::fatal, "FATAL_INDX_INCIND", caller, counts_.indices, indices);
  }
}

void MeshBuilder::add_indices(MeshChannelId id, std::span<const int32_t> given, Surface *surface) {
  constexpr const char *kCaller = "add_indexedpolygons_indice()";
  if (id != channel_) {
    check_channel_is_complete(kCaller);
    channel_ = id;
    polygons_ = 0;
  }
  vec<int32_t> &indices = mesh_[id].indices;
  const size_t first = indices.size();
  const bool expected = id == kVertices || (counts_.values[id] > 0 && !counts_.shared[id]);
  // A channel that shares indices or has no values has room for none, so the first index given for
  // it is reported. Returning to a finished channel fails too, since its room is used up.
  const int32_t room = expected ? counts_.indices : 0;
  if (static_cast<int64_t>(first + given.size()) > room) {
    report(Severity::fatal, "FATAL_INDX_2MNYIND", kCaller, first + given.size(), room);
  }
  if (polygons_ == counts_.polygons) report(Severity::fatal, "FATAL_INDX_2MNYPLY", kCaller);

  const bool is_vertex_list = id == kVertices;
  // Clamping changes a vertex list's size only outside 1 to kMaxCorners, which the next check then
  // notices. Other lists must match the size of the same polygon's vertex list.
  const size_t size =
      is_vertex_list ? std::clamp<size_t>(given.size(), 1, kMaxCorners) : mesh_.sizes[polygons_];
  if (given.size() != size) report(Severity::fatal, "YACC_BAD_INDICES", kCaller, size);

  // Hole markers stand in the vertex list only; what the others have there means nothing.
  const auto is_marker = [&](size_t k) {
    return (is_vertex_list ? given[k] : mesh_[kVertices].indices[first + k]) == kHoleMarker;
  };
  // Signs are gathered over the whole list, leaving hole markers out. Outside the vertices a
  // wholly negative list is allowed and stored as given, without offset or range check.
  bool negative = false, positive = false;
  for (size_t k = 0; k < given.size(); ++k) {
    if (!is_marker(k)) (given[k] < 0 ? negative : positive) = true;
  }
  if (negative && is_vertex_list) report(Severity::fatal, "FATAL_INDX_NEG", kCaller);
  if (negative && positive) report(Severity::fatal, "FATAL_INDX_POSNEG", kCaller);

  for (size_t k = 0; k < given.size(); ++k) {
    // Stored indices count from 1. With an offset of 1 and 4 values, 3 becomes 4 and fits, while 4
    // becomes 5 and is reported. The sum is 64 bits wide so that a large offset cannot overflow
    // it.
    int64_t index = is_marker(k) ? kHoleMarker : given[k];
    if (index >= 0) {
      index += counts_.index_offset;
      if (index < 1) report(Severity::fatal, "FATAL_INDX_VID0", kCaller);
      if (index > counts_.values[id]) {
        report(Severity::fatal, kIndexTooLarge[id], kCaller, index, counts_.values[id]);
      }
    }
    indices.push_back(static_cast<int32_t>(index));
  }

  if (is_vertex_list) {
    check_hole_markers(std::span(indices).subspan(first), first);
    mesh_.sizes.push_back(static_cast<uint16_t>(given.size()));
    surfaces_.push_back(surface);
  }
  ++polygons_;
}

std::unique_ptr<IndexedPolygons> MeshBuilder::finish_mesh(const std::optional<BoundingBox> &box) {
  constexpr const char *kCaller = "check_indexedpolygons()";
  int64_t values = 0, declared_values = 0, indices = 0, declared_indices = 0;
  for (int id = 0; id < kMeshChannels; ++id) {
    const MeshChannel &channel = mesh_.channels[id];
    values += static_cast<int64_t>(channel.data.size());
    declared_values += counts_.values[id];
    indices += static_cast<int64_t>(channel.indices.size());
    // With 6 indices, vertices, own normals and shared colours, this comes to 12. Comparing the
    // totals finds a channel whose lists never came, which the check of the last channel cannot
    // see.
    if (counts_.values[id] > 0 && !channel.shared) declared_indices += counts_.indices;
  }
  if (values != declared_values) {
    report(Severity::fatal, "FATAL_INDX_CNTR", kCaller, values, declared_values);
  }
  check_channel_is_complete(kCaller);
  if (indices != declared_indices) {
    report(Severity::fatal, "FATAL_INDX_ICNTR", kCaller, indices, declared_indices);
  }

  // A channel that shares the vertices' indices may be shorter than they reach.
  const int32_t highest = std::ranges::max(mesh_[kVertices].indices);
  for (int id = kNormals; id < kMeshChannels; ++id) {
    if (mesh_.channels[id].shared && highest > counts_.values[id]) {
      report(Severity::fatal, kIndexTooLarge[id], kCaller, int64_t{highest}, counts_.values[id]);
    }
  }

  if (std::ranges::any_of(surfaces_, [](const Surface *surface) { return surface; })) {
    mesh_.surfaces.assign(surfaces_.begin(), surfaces_.end());
  }
  if (counts_.clockwise) {
    for (const MeshPolygon polygon : mesh_.polygons()) reverse_polygon(mesh_, polygon);
  }
  update_polygon_flags(mesh_);
  primitive_->bounding_box = box ? box : vertex_bounds(mesh_);
  // Afterwards primitive_ is null and mesh_ refers to what the caller owns, so this must be the
  // last call on the builder.
  return std::move(primitive_);
}

}  // namespace qv
