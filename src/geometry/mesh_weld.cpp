/*
 * Merges coordinates of a channel that are equal or within a tolerance, and redirects the indices
 * to those that stay. A map sends each coordinate to the first one it merges into;
 * weld_coordinates turns that into new data and new indices and puts them into the mesh at the
 * end. For vertices, combine_coordinates then removes polygons that have become degenerate. A
 * missing result means an interrupt, while 0 means that nothing was removed.
 */
#include <numeric>

#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh_operations.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

constexpr char kCaller[] = "QV_IndexedPolygons_Combine_Coordinates()";

/// Channels up to this size are compared only when the tolerance lets coordinates differ.
constexpr size_t kSmallChannel = 1500;
constexpr float kSmallestTolerance = 1e-6f;

/// For each coordinate the first one that it merges into: itself, or one that stays. Empty after an
/// interrupt.
template <class Find>
vec<int32_t> map_to_first(const char *name, size_t count, Find find_first) {
  vec<int32_t> map(count);
  // The order from low to high matters: find_first looks only among coordinates kept so far.
  for (size_t i = 0; i < count; ++i) {
    if (i % 200 == 0) {
      report(Severity::info, "INFO_IP_COMBINE_PASS1", kCaller, name, i, count);
      if (check_user_interrupt(static_cast<int32_t>(i), static_cast<int32_t>(count))) return {};
    }
    map[i] = find_first(static_cast<int32_t>(i));
  }
  return map;
}

vec<int32_t> map_equal(const char *name, const vec<QdVector> &data) {
  HashChains kept(data.size());
  return map_to_first(name, data.size(), [&](int32_t i) {
    const uint64_t hash = hash_bytes(data[i]);
    // Bytes are compared, not numbers: 0 and -0 stay apart, while a NaN merges with another of the
    // same bits.
    for (int32_t k = kept.newest(hash); k >= 0; k = kept.next(k)) {
      if (same_bytes(data[k], data[i])) return k;
    }
    kept.add(hash, i);
    return i;
  });
}

// Compares only with coordinates that stay, so merging never runs along a chain. With a tolerance
// of 1 and places 0, 0.8 and 1.6 on an axis, the second merges into the first and the third stays.
vec<int32_t> map_near(const char *name, const vec<QdVector> &data, float tolerance) {
  PointGrid kept(tolerance, data.size());
  return map_to_first(name, data.size(), [&](int32_t i) {
    int32_t first = i;
    kept.visit_near(data[i], [&](int32_t k) {
      // The grid also yields points out of reach, hence the test. Infinities and NaN have no
      // usable difference and can merge only by their bytes.
      if (k < first && (is_near(data[i], data[k], tolerance) || same_bytes(data[i], data[k]))) {
        first = k;
      }
      // The search goes on after a match, as the cells do not come in order of number and the
      // lowest is wanted.
      return true;
    });
    if (first == i) kept.add(data[i], i);
    return first;
  });
}

}  // namespace

std::optional<int32_t> weld_coordinates(Mesh &mesh, MeshChannelId id, float tolerance) {
  const char *const name = kMeshChannelNames[id].progress;
  MeshChannel &channel = mesh[id];
  const size_t count = channel.data.size();
  const bool exact = tolerance < kSmallestTolerance;
  if (count < 2 || (exact && count <= kSmallChannel)) return 0;

  const vec<int32_t> map =
      exact ? map_equal(name, channel.data) : map_near(name, channel.data, tolerance);
  // There are at least two coordinates here, so an empty map can only mean an interrupt.
  if (map.empty()) return std::nullopt;
  vec<QdVector> kept;
  vec<int32_t> place(count);  // of a coordinate among those that stay, from 1
  for (size_t i = 0; i < count; ++i) {
    if (map[i] == static_cast<int32_t>(i)) kept.push_back(channel.data[i]);
    // A coordinate merges only into an earlier one, whose place is already known. The map 0, 0, 2
    // keeps two and gives the places 1, 1, 2.
    place[i] =
        map[i] == static_cast<int32_t>(i) ? static_cast<int32_t>(kept.size()) : place[map[i]];
  }
  if (kept.size() == count) return 0;

  // The new indices are made in a list of their own, so an interrupt in this loop leaves the mesh
  // as it was.
  vec<int32_t> indices = mesh.indices(id);
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (polygon.number % 400 == 0) {
      report(Severity::info, "INFO_IP_COMBINE_PASS2", kCaller, name, polygon.number,
             mesh.num_polygons());
      if (check_user_interrupt(polygon.number, mesh.num_polygons())) return std::nullopt;
    }
    for (int32_t &index : std::span(indices).subspan(polygon.first, polygon.size)) {
      if (index >= 1) index = place[index - 1];
    }
  }

  if (id == kVertices) {
    // Their values belong to the vertices as they were.
    for (int other = kNormals; other < kMeshChannels; ++other) {
      unshare_indices(mesh, static_cast<MeshChannelId>(other));
    }
  }
  const auto removed = static_cast<int32_t>(count - kept.size());
  channel.data = std::move(kept);
  channel.indices = std::move(indices);
  channel.shared = false;
  return removed;
}

std::optional<int32_t> combine_coordinates(Mesh &mesh, MeshChannelId id, float tolerance) {
  const std::optional<int32_t> removed = weld_coordinates(mesh, id, tolerance);
  // Only merged vertices can pull the corners of a polygon together.
  if (removed && id == kVertices) {
    remove_degenerate_polygons(mesh);
    update_polygon_flags(mesh);
  }
  return removed;
}

// After an interrupt the channels already done stay combined. The mesh may also run empty on the
// way, when all its polygons turn out degenerate.
std::optional<int32_t> combine_channels(Mesh &mesh, float tolerance) {
  int32_t total = 0;
  for (int id = 0; id < kMeshChannels && !mesh.empty(); ++id) {
    const auto removed = combine_coordinates(mesh, static_cast<MeshChannelId>(id), tolerance);
    if (!removed) return std::nullopt;
    total += *removed;
  }
  return total;
}

void remove_degenerate_polygons(Mesh &mesh) {
  vec<uint8_t> flags(mesh.sizes.size());
  for (const MeshPolygon polygon : mesh.polygons()) {
    QdVector normal;
    // Points and lines have no normal by nature and are kept. From three corners on, a polygon
    // without a normal is removed.
    flags[polygon.number] = polygon.size >= 3 && !make_indexed_normal(mesh, polygon, normal);
  }
  replace_with_unflagged_polygons(mesh, flags);
}

}  // namespace qv
