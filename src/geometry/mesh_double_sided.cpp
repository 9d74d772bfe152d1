#include "core/library.h"
#include "core/report.h"
#include "geometry/mesh_operations.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

/// Compares polygons by their corners, in any order.
class CornerMatch {
 public:
  CornerMatch(const Mesh &mesh, float tolerance)
      : vertices_(mesh[kVertices]), tolerance_(tolerance) {}

  /// Every corner of a has one of b for itself, and every hole marker a hole marker.
  bool operator()(std::span<const int32_t> a, std::span<const int32_t> b) {
    if (a.size() != b.size()) return false;
    taken_.assign(b.size(), 0);
    return std::ranges::all_of(a, [&](int32_t corner) {
      for (size_t k = 0; k < b.size(); ++k) {
        if (taken_[k] || !matches(corner, b[k])) continue;
        taken_[k] = true;
        return true;
      }
      return false;
    });
  }

 private:
  bool matches(int32_t a, int32_t b) const {
    if (a == b) return true;
    if (a == kHoleMarker || b == kHoleMarker) return false;
    const QdVector &p = vertices_.at(a), &q = vertices_.at(b);
    return same_bytes(p, q) || is_near(p, q, tolerance_);
  }

  const MeshChannel &vertices_;
  float tolerance_;
  vec<uint8_t> taken_;
};

/// A point that polygons with the same corners have in common: the sum of the opposite corners of
/// their boxes.
QdVector place_of(const MeshChannel &vertices, std::span<const int32_t> corners) {
  std::optional<BoundingBox> box;
  for (const int32_t corner : corners) {
    if (corner != kHoleMarker) extend_box(box, vertices.at(corner));
  }
  return box ? box->minimum + box->maximum : QdVector();
}

}  // namespace

std::optional<int32_t> remove_double_sided_polygons(Mesh &mesh, float tolerance) {
  const int32_t count = mesh.num_polygons();
  CornerMatch match(mesh, tolerance);
  // The sums differ by twice the tolerance, and by what their rounding adds.
  PointGrid places(std::max(4 * tolerance, 1e-6f), mesh.sizes.size());
  vec<size_t> starts(mesh.sizes.size());
  vec<uint8_t> doubled(mesh.sizes.size());
  for (const MeshPolygon polygon : mesh.polygons()) {
    const int32_t p = polygon.number;
    if (p % 5000 == 0) {
      report(Severity::info, "INFO_IP_REMOVE_DBL_SIDED", "QV_IndexedPolygons_Combine_Coordinates()",
             p, count);
      if (check_user_interrupt(p, count)) return std::nullopt;
    }
    starts[p] = polygon.first;
    if (polygon.size < 3) continue;
    const std::span<const int32_t> corners = mesh.corners(kVertices, polygon);
    const QdVector place = place_of(mesh[kVertices], corners);
    places.visit_near(place, [&](int32_t q) {
      if (doubled[p]) return false;  // found in another cell
      const MeshPolygon earlier = {q, mesh.sizes[q], starts[q]};
      doubled[p] = match(mesh.corners(kVertices, earlier), corners);
      return !doubled[p];
    });
    if (!doubled[p]) places.add(place, p);
  }
  return replace_with_unflagged_polygons(mesh, doubled);
}

}  // namespace qv
