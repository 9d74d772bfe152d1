// Cuts flat polygons into triangles: outlines of any shape, with holes and islands in them.
//
//   Tessellator polygon;
//   for (...) {
//     polygon.begin_contour();
//     for (...) polygon.add_vertex(p);
//   }
//   TessError error = polygon.triangulate(triangles);
//
// A hole runs the other way round than the outline that it lies in. It may also be drawn as part of
// its outline, with a bridge that runs there and back. Contours without area are left out.
#pragma once

#include <array>

#include "geometry/spline.h"

namespace qv {

enum class TessError {
  none,
  edges_touch,       ///< a corner lies on another edge of its contour
  contours_meet,     ///< they touch or cross, or a hole runs the same way as its outline
  repeated_vertex,   ///< twice in a row
  no_ear,            ///< no further triangle could be cut off
  edges_cross,       ///< of the same contour
  contours_not_flat  ///< not all in the plane of the first
};

/// Tells the host why a polygon was not cut.
void report_tessellator_error(TessError error);

/// The numbers of its corners, in the order in which they were added, from 0.
using Triangle = std::array<int32_t, 3>;

class Tessellator {
 public:
  void begin_contour() { starts_.push_back(points_.size()); }
  void add_vertex(const Vector3d &position) { points_.push_back(position); }

  /// Appends the triangles, which run the way of their outline; none after an error.
  TessError triangulate(vec<Triangle> &triangles) const;

 private:
  vec<Vector3d> points_;
  vec<size_t> starts_;
};

}  // namespace qv
