/*
 * Keeps indexed meshes consistent: checks and repairs index lists, finds normals and flags, and
 * turns polygons round. The vertex list sets the contours of a polygon, and the other channels
 * follow it entry by entry, with a list of their own or by sharing that of the vertices. Indices
 * count from 1, so lookups subtract 1, and the hole marker, itself below 1, has to be told apart
 * from a missing value.
 */
#include "geometry/mesh.h"

#include "core/report.h"

namespace qv {

namespace {

bool lacks_value(int32_t index) {
  return index < 1 && index != kHoleMarker;
}

}  // namespace

int channel_of(Keyword keyword) {
  const auto found = std::ranges::find(kMeshChannelNames, keyword, &MeshChannelNames::keyword);
  return static_cast<int>(found - std::begin(kMeshChannelNames));
}

void reverse_polygon(Mesh &mesh, const MeshPolygon &polygon) {
  // Each contour is turned within its own range, so markers keep their places: 1 2 3 4 -999 5 6 7
  // becomes 4 3 2 1 -999 7 6 5.
  for_each_contour(mesh.corners(kVertices, polygon), [&](const Contour &contour) {
    for (MeshChannel &channel : mesh.channels) {
      // A channel that shares has no indices here and turns with the vertices.
      if (channel.indices.empty()) continue;
      const auto begin = channel.indices.begin() + polygon.first + contour.first;
      std::reverse(begin, begin + contour.size);
    }
  });
}

void check_hole_markers(std::span<int32_t> vertex_list, size_t first) {
  constexpr char kCaller[] = "QV_Add_IndexPolygons_Indices()";
  const size_t size = vertex_list.size();
  // The list must have at least one entry, since its first and last are read.
  for (const size_t k : {size_t{0}, size - 1}) {
    if (vertex_list[k] != kHoleMarker) continue;
    report(Severity::error, "ERR_HOLE_INDX_NEG", kCaller, first + k);
    vertex_list[k] = 1;
  }
  // The second of two adjacent markers becomes vertex 1. In a run of three the last then no longer
  // follows a marker and stays: -999 -999 -999 turns into -999 1 -999.
  for (size_t k = 1; k < size; ++k) {
    if (vertex_list[k - 1] != kHoleMarker || vertex_list[k] != kHoleMarker) continue;
    report(Severity::error, "ERR_HOLE_INDX_NEG2", kCaller, first + k - 1, first + k);
    vertex_list[k] = 1;
  }
  for_each_contour(vertex_list, [&](const Contour &contour) {
    if (contour.first == 0 || contour.size >= 3) return;
    // Counts from the marker before the hole to the end of the list, so at most 3 means that the
    // short hole is the last one. For 1 2 3 4 -999 5 6 it is 7 - 5 + 1 = 3. Short holes are
    // reported but left in the list.
    const size_t left = size - contour.first + 1;
    if (left <= 3) {
      report(Severity::error, "ERR_HOLE_INDEX_CNT", kCaller, left);
    } else {
      report(Severity::error, "ERR_HOLE_INDEX_CNT2", kCaller);
    }
  });
}

bool make_indexed_normal(const QdVector *vertices, std::span<const int32_t> vertex_list,
                         QdVector &out) {
  const size_t size = outer_contour(vertex_list).size;
  NewellNormal normal;
  // The last corner is joined to the first to close the outline; holes contribute nothing.
  for (size_t k = 0; k < size; ++k) {
    normal.add_edge(vertices[vertex_list[k] - 1],
                    vertices[vertex_list[k + 1 < size ? k + 1 : 0] - 1]);
  }
  return normal.get(out);
}

void update_polygon_flags(Mesh &mesh) {
  const vec<QdVector> &vertices = mesh[kVertices].data;
  mesh.flags.assign(mesh.sizes.size(), 0);
  vec<QvPoint> outline;
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (polygon.size < 4) continue;
    std::span<const int32_t> corners = mesh.corners(kVertices, polygon);
    const size_t size = outer_contour(corners).size;
    uint8_t &flags = mesh.flags[polygon.number];
    if (size < corners.size()) flags |= kHasHoles;
    corners = corners.first(size);

    outline.clear();
    for (const int32_t index : corners) outline.push_back(vector_to_point(vertices[index - 1]));
    QdVector normal;
    make_indexed_normal(vertices.data(), corners, normal);
    // The outline can have just three corners here, because polygon.size also counts markers and
    // holes. A triangle is never concave.
    if (size > 3 && polygon_convexity(outline, &normal) == 0) flags |= kConcave;
  }
}

void share_equal_indices(Mesh &mesh) {
  const vec<int32_t> &vertex_indices = mesh[kVertices].indices;
  for (int id = kNormals; id < kMeshChannels; ++id) {
    MeshChannel &channel = mesh.channels[id];
    if (channel.empty() || channel.shared || channel.indices != vertex_indices) continue;
    channel.indices = {};
    channel.shared = true;
  }
}

void unshare_indices(Mesh &mesh, MeshChannelId id) {
  if (!mesh[id].shared) return;
  // The copy includes the hole markers. It has to be made before either list changes alone.
  mesh[id].indices = mesh[kVertices].indices;
  mesh[id].shared = false;
}

std::optional<BoundingBox> vertex_bounds(const Mesh &mesh) {
  std::optional<BoundingBox> box;
  for (const QdVector &vertex : mesh[kVertices].data) extend_box(box, vertex);
  return box;
}

bool is_sound(const Mesh &mesh) {
  size_t total = 0;
  for (const uint16_t size : mesh.sizes) {
    if (size == 0) return false;
    total += size;
  }
  if (total == 0 || mesh[kVertices].empty()) return false;
  for (int id = 0; id < kMeshChannels; ++id) {
    const MeshChannel &channel = mesh.channels[id];
    if (channel.empty()) continue;
    const vec<int32_t> &indices = mesh.indices(static_cast<MeshChannelId>(id));
    if (indices.size() != total) return false;
    // The list has entries here, as max requires, because its size equals a total above 0. Only
    // the upper limit is tested: outside the vertices an index below 1 stands for no value.
    if (std::ranges::max(indices) > static_cast<int64_t>(channel.data.size())) return false;
  }
  return std::ranges::all_of(mesh[kVertices].indices,
                             [](int32_t index) { return index >= 1 || index == kHoleMarker; });
}

void fill_missing_values(MeshChannel &channel, const QdVector &value) {
  if (channel.shared || !std::ranges::any_of(channel.indices, lacks_value)) return;
  // One appended value serves all these corners: with 8 values in data before, they get index 9.
  // Hole markers stay.
  channel.data.push_back(value);
  const auto added = static_cast<int32_t>(channel.data.size());
  std::ranges::replace_if(channel.indices, lacks_value, added);
}

void fill_missing_normals(Mesh &mesh) {
  MeshChannel &normals = mesh[kNormals];
  if (normals.shared || normals.empty()) return;
  for (const MeshPolygon polygon : mesh.polygons()) {
    const std::span own = std::span(normals.indices).subspan(polygon.first, polygon.size);
    if (polygon.size < 3 || !std::ranges::any_of(own, lacks_value)) continue;
    QdVector normal;
    // The result can be ignored, since a polygon without area still gets (0, 0, 1).
    make_indexed_normal(mesh, polygon, normal);
    normals.data.push_back(normal);
    std::ranges::replace_if(own, lacks_value, static_cast<int32_t>(normals.data.size()));
  }
}

}  // namespace qv
