/*
 * Finds sets of polygons that are joined by shared corner normals, and gives each set a bit of a
 * 32-bit mask. find() first sorts the corners by vertex and normal, then grows a group from each
 * polygon that has none yet. When a group is complete, it takes a bit that its surroundings don't
 * use and records it at its vertices, where later groups look for it. So the bits depend on the
 * order of the polygons. Vertex and normal indices count from 1.
 */
#include "export/3ds_smoothing.h"

#include "core/library.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr char kCaller[] = "QV_3DS_ComputeSmoothingGroups()";

class SmoothingGroups {
 public:
  // Only refers to the mesh and its index lists, so the mesh must outlive the object and stay
  // unchanged.
  explicit SmoothingGroups(const Mesh &mesh)
      : mesh_(mesh),
        vertices_(mesh.indices(kVertices)),
        normals_(mesh.indices(kNormals)),
        vertex_bits_(mesh[kVertices].data.size() + 1),
        masks_(mesh.sizes.size()),
        done_(mesh.sizes.size()),
        gathered_(mesh.num_indices()) {
    polygons_.reserve(mesh.sizes.size());
    for (const MeshPolygon polygon : mesh.polygons()) polygons_.push_back(polygon);
  }

  /// False after an interrupt.
  bool find() {
    const int32_t count = mesh_.num_polygons();
    if (!collect_corners()) return false;
    report(Severity::info, "INFO_EXPORT_3DS_SMTHGRP3", kCaller);
    for (int32_t p = 0; p < count; ++p) {
      if (p % 250 == 0) {
        report(Severity::info, "INFO_EXPORT_3DS_SMTHGRP2", kCaller, p, count);
        if (check_user_interrupt(p, count)) return false;
      }
      if (!done_[p]) add_group(p);
    }
    report(Severity::info, "INFO_EXPORT_3DS_SMTHGRP4", kCaller);
    return true;
  }

  vec<uint32_t> take_masks() { return std::move(masks_); }

 private:
  struct Corner {
    // The normal has to be the first member: the comparison goes by the order of declaration, and
    // gather_at() searches the corners by normal.
    int32_t normal, polygon;
    auto operator<=>(const Corner &) const = default;
  };

  std::span<const int32_t> vertices_of(int32_t polygon) const {
    return mesh_.corners(kVertices, polygons_[polygon]);
  }
  std::span<Corner> corners_at(int32_t vertex) {
    return std::span(corners_).subspan(first_[vertex - 1], first_[vertex] - first_[vertex - 1]);
  }

  bool collect_corners();
  void add_group(int32_t seed);
  void gather_at(int32_t vertex, int32_t normal);
  uint32_t free_bit(int32_t seed);
  uint32_t bits_around(int32_t polygon) const;

  const Mesh &mesh_;
  const vec<int32_t> &vertices_, &normals_;
  vec<MeshPolygon> polygons_;
  vec<Corner> corners_;        ///< vertex after vertex, those with the same normal together
  vec<int32_t> first_;         ///< where those of each vertex begin, and the end
  vec<uint32_t> vertex_bits_;  ///< of all polygons around a vertex, by its index
  vec<uint32_t> masks_;
  vec<uint8_t> done_;
  vec<uint8_t> gathered_;  ///< for the first of the corners that lie together
  vec<int32_t> group_;     ///< the polygons of the one under way
};

// A counting sort. For the vertices 1, 2, 2, 3 the counts are 0, 1, 2, 1 and their sums 0, 1, 3,
// 4, so the corners of vertex 2 lie from 1 up to, but not including, 3.
bool SmoothingGroups::collect_corners() {
  const int32_t count = mesh_.num_polygons();
  first_.assign(mesh_[kVertices].data.size() + 1, 0);
  for (const int32_t vertex : vertices_) ++first_[vertex];
  for (size_t i = 1; i < first_.size(); ++i) first_[i] += first_[i - 1];
  corners_.resize(vertices_.size());
  // A copy of the starts that moves on as corners are filled in; first_ itself must stay as it is
  // for corners_at().
  vec<int32_t> next(first_.begin(), first_.end() - 1);
  for (const MeshPolygon &polygon : polygons_) {
    if (polygon.number % 2000 == 0) {
      report(Severity::info, "INFO_EXPORT_3DS_SMTHGRP1", kCaller, polygon.number, count);
      if (check_user_interrupt(polygon.number, count)) return false;
    }
    for (size_t i = polygon.first; i < polygon.first + polygon.size; ++i) {
      corners_[next[vertices_[i] - 1]++] = {normals_[i], polygon.number};
    }
  }
  for (size_t vertex = 1; vertex < first_.size(); ++vertex) std::ranges::sort(corners_at(vertex));
  return true;
}

/// Gives all polygons that are smooth with the seed, or with each other, a bit.
void SmoothingGroups::add_group(int32_t seed) {
  group_.assign(1, seed);
  done_[seed] = true;
  // The group is its own queue: gather_at() appends to it during the loop, so the size is read
  // anew each time and the elements are reached by index.
  for (size_t next = 0; next < group_.size(); ++next) {
    const MeshPolygon polygon = polygons_[group_[next]];
    for (size_t i = polygon.first; i < polygon.first + polygon.size; ++i) {
      // An index of 0 or less stands for no normal and joins nothing.
      if (normals_[i] > 0) gather_at(vertices_[i], normals_[i]);
    }
  }
  // A polygon that is smooth with no other keeps the mask 0 and uses up no bit.
  if (group_.size() == 1) return;
  const uint32_t bit = free_bit(seed);
  for (const int32_t polygon : group_) {
    masks_[polygon] = bit;
    for (const int32_t vertex : vertices_of(polygon)) vertex_bits_[vertex] |= bit;
  }
}

void SmoothingGroups::gather_at(int32_t vertex, int32_t normal) {
  // Never empty, since the corner that led here is in it; front() relies on that.
  const auto same = std::ranges::equal_range(corners_at(vertex), normal, {}, &Corner::normal);
  uint8_t &gathered = gathered_[&same.front() - corners_.data()];
  // The first corner of a run stands for the whole run. Without this mark, each polygon around a
  // vertex would go through all of its corners again.
  if (gathered) return;
  gathered = true;
  for (const Corner &corner : same) {
    if (!done_[corner.polygon]) group_.push_back(corner.polygon);
    done_[corner.polygon] = true;
  }
}

/// The lowest bit that nothing has next to the group, nor within two steps of its seed.
uint32_t SmoothingGroups::free_bit(int32_t seed) {
  uint32_t used = 0;
  for (const int32_t polygon : group_) used |= bits_around(polygon);
  for (const int32_t vertex : vertices_of(seed)) {
    for (const Corner &corner : corners_at(vertex)) {
      // With all 32 bits taken, the group has to share the lowest one with a neighbour.
      if (used == ~0u) return 1;
      used |= bits_around(corner.polygon);
    }
  }
  // Adding 1 carries up to the lowest bit that is clear: with 1011 in use, the sum is 1100, and
  // 0100 is what it has in common with the complement.
  return used == ~0u ? 1 : ~used & (used + 1);
}

uint32_t SmoothingGroups::bits_around(int32_t polygon) const {
  uint32_t bits = 0;
  for (const int32_t vertex : vertices_of(polygon)) bits |= vertex_bits_[vertex];
  return bits;
}

}  // namespace

std::optional<vec<uint32_t>> smoothing_groups(const Mesh &mesh) {
  if (mesh[kNormals].empty()) return vec<uint32_t>();
  SmoothingGroups groups(mesh);
  if (!groups.find()) return std::nullopt;
  vec<uint32_t> masks = groups.take_masks();
  // Happens when no group had more than one polygon. The caller then need not tell a list of zeros
  // from no groups.
  if (std::ranges::all_of(masks, [](uint32_t mask) { return mask == 0; })) masks.clear();
  return masks;
}

}  // namespace qv
