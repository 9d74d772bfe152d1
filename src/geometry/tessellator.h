// Cuts polygons into triangles: outlines of any shape, with holes and islands in them.
//
//   Tessellator polygon;
//   for (...) {
//     polygon.begin_contour();
//     for (...) polygon.add_vertex(p);
//   }
//   polygon.triangulate(triangles, crossings);
//
// Contours run either way. A hole may also be drawn as part of its outline, with a bridge that runs
// there and back. Where contours touch or cross, inside is what an odd number of edges separates
// from the outside.
#pragma once

#include <array>
#include <utility>

#include "geometry/spline.h"

namespace qv {

/// A contour's points, from the first to behind the last. `starts` holds the first one of each.
inline std::pair<int32_t, int32_t> contour_range(const vec<size_t> &starts, size_t number,
                                                 size_t num_points) {
  const size_t end = number + 1 < starts.size() ? starts[number + 1] : num_points;
  return {static_cast<int32_t>(starts[number]), static_cast<int32_t>(end)};
}

/// A corner that a polygon did not have, where one of its edges crosses another.
struct Crossing {
  int32_t from, to;  ///< the corners at the ends of the edge
  double part;       ///< of the way between them
};

/// The numbers of its corners, in the order in which they were added, from 0. Those of crossings
/// follow.
using Triangle = std::array<int32_t, 3>;

class Tessellator {
 public:
  void begin_contour() { starts_.push_back(points_.size()); }
  void add_vertex(const Vector3d &position) { points_.push_back(position); }

  /// Fills both lists. The triangles run the way of their outline.
  void triangulate(vec<Triangle> &triangles, vec<Crossing> &crossings) const;

 private:
  bool clip_ears(vec<Triangle> &triangles) const;

  vec<Vector3d> points_;
  vec<size_t> starts_;
};

}  // namespace qv
