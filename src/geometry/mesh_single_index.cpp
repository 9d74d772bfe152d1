// One list of indices for all channels, for formats that know no other.
#include <numeric>

#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh_operations.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

constexpr char kCaller[] = "QV_IndexedPolygons_CombineToSingleIndiceArray()";

/// The places of a corner's values in all channels, from 0; -1 for none. Equal values have the
/// place of the first.
using Corner = std::array<int32_t, kMeshChannels>;

/// For each value of a channel the first that is equal.
vec<int32_t> first_equal(const vec<QdVector> &data) {
  // Room for as many chains as there are values keeps them short even when none are equal.
  HashChains seen(data.size());
  vec<int32_t> first(data.size());
  for (size_t i = 0; i < data.size(); ++i) {
    const uint64_t hash = hash_bytes(data[i]);
    // A chain may hold values of other hashes, so the bytes decide. Values A, B, A get the firsts
    // 0, 1, 0.
    int32_t k = seen.newest(hash);
    while (k >= 0 && !same_bytes(data[k], data[i])) k = seen.next(k);
    first[i] = k >= 0 ? k : static_cast<int32_t>(i);
    // Only firsts enter the chains, so a value found there is its own first and repeated values do
    // not lengthen the search.
    if (k < 0) seen.add(hash, first[i]);
  }
  return first;
}

/// Numbers the different corners of a mesh.
class Corners {
 public:
  // There are at most as many different corners as indices. Vertices get no table of firsts: two
  // vertices at equal positions remain two.
  explicit Corners(const Mesh &mesh) : mesh_(mesh), chains_(mesh.num_indices()) {
    for (int id = kNormals; id < kMeshChannels; ++id) {
      first_equal_[id] = first_equal(mesh.channels[id].data);
    }
  }

  // Numbers follow the order of first appearance, so a corner's number is also its place in
  // corners_.
  int32_t number_of(size_t position) {
    const Corner corner = at(position);
    uint64_t hash = 0;
    for (const int32_t place : corner) hash = mix_hash(hash, static_cast<uint32_t>(place));
    for (int32_t k = chains_.newest(hash); k >= 0; k = chains_.next(k)) {
      if (corners_[k] == corner) return k;
    }
    const auto number = static_cast<int32_t>(corners_.size());
    chains_.add(hash, number);
    corners_.push_back(corner);
    return number;
  }

  const vec<Corner> &all() const { return corners_; }

 private:
  Corner at(size_t position) const {
    Corner corner;
    // The position must not hold kHoleMarker, which combine_indices sees to: sort_by_vertex later
    // uses this place as a subscript.
    corner[kVertices] = mesh_[kVertices].indices[position] - 1;
    for (int id = kNormals; id < kMeshChannels; ++id) {
      const auto channel = static_cast<MeshChannelId>(id);
      const int32_t index = mesh_[channel].empty() ? 0 : mesh_.indices(channel)[position];
      corner[id] = index >= 1 ? first_equal_[id][index - 1] : -1;
    }
    return corner;
  }

  const Mesh &mesh_;
  vec<int32_t> first_equal_[kMeshChannels];
  HashChains chains_;
  vec<Corner> corners_;
};

/// The corners by their vertices, those of one vertex from the last to the first. Empty after an
/// interrupt.
vec<int32_t> sort_by_vertex(const vec<Corner> &corners, size_t num_vertices) {
  // A counting sort: first the corners of each vertex, then where each vertex's group ends.
  // Corners with vertices 0, 1, 0 give the counts 2, 1 and the ends 2, 3.
  vec<int32_t> ends(num_vertices + 1);
  for (const Corner &corner : corners) ++ends[corner[kVertices]];
  for (size_t i = 0, total = 0; i < num_vertices; ++i) {
    if (i % 2000 == 0) {
      report(Severity::info, "INFO_IP_SINGARRAY_PASS2", kCaller, i, num_vertices);
      if (check_user_interrupt(static_cast<int32_t>(i), static_cast<int32_t>(num_vertices))) {
        return {};
      }
    }
    ends[i] = static_cast<int32_t>(total += ends[i]);
  }
  vec<int32_t> order(corners.size());
  for (size_t k = 0; k < corners.size(); ++k) {
    // Filling each group from its end puts later corners first: the example gives the order 2, 0,
    // 1.
    order[--ends[corners[k][kVertices]]] = static_cast<int32_t>(k);
  }
  return order;
}

constexpr QdVector kMissingValues[kMeshChannels] = {
    {}, {1, 0, 0}, {1, 1, 1}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 1},
};

}  // namespace

bool combine_indices(Mesh &mesh) {
  const auto is_single = [](const MeshChannel &channel) {
    return channel.empty() || channel.shared;
  };
  // Nothing needs changing when the other channels are empty or already use the indices of the
  // vertices.
  if (mesh[kVertices].data.size() < 2 ||
      std::all_of(mesh.channels.begin() + kNormals, mesh.channels.end(), is_single)) {
    return true;
  }

  Corners corners(mesh);
  // Holes are never numbered below and so keep their marker.
  vec<int32_t> indices(mesh.num_indices(), kHoleMarker);
  for (const MeshPolygon polygon : mesh.polygons()) {
    const int32_t p = polygon.number, count = mesh.num_polygons();
    if (p % 1000 == 0) report(Severity::info, "INFO_IP_SINGARRAY_PASS1", kCaller, p, count);
    // Up to the loop over the channels the mesh is only read, so an interrupt leaves it as it was.
    if (p % 100 == 0 && check_user_interrupt(p, count)) return false;
    for (size_t i = polygon.first; i < polygon.first + polygon.size; ++i) {
      if (mesh[kVertices].indices[i] != kHoleMarker) indices[i] = corners.number_of(i);
    }
  }

  const vec<int32_t> order = sort_by_vertex(corners.all(), mesh[kVertices].data.size());
  if (order.empty()) return false;
  vec<int32_t> place(order.size());
  // The inverse of the order, counted from 1 as indices are: the order 2, 0, 1 gives the places 2,
  // 3, 1.
  for (size_t k = 0; k < order.size(); ++k) place[order[k]] = static_cast<int32_t>(k + 1);
  for (int32_t &index : indices) {
    if (index != kHoleMarker) index = place[index];
  }

  for (int id = 0; id < kMeshChannels; ++id) {
    MeshChannel &channel = mesh.channels[id];
    if (channel.empty()) continue;
    vec<QdVector> data;
    data.reserve(order.size());
    // A vertex with several different corners is repeated here, and one that no corner uses drops
    // out.
    for (const int32_t k : order) {
      const int32_t from = corners.all()[k][id];
      data.push_back(from >= 0 ? channel.data[from] : kMissingValues[id]);
    }
    // The old data has been read by now. All channels but the vertices give up their own indices
    // and share those set below.
    channel = {std::move(data), {}, id != kVertices};
  }
  mesh[kVertices].indices = std::move(indices);
  return true;
}

}  // namespace qv
