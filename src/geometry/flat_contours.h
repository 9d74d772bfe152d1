// The contours of a flat polygon in its own plane: whether they are sound, and how they lie in each
// other.
#pragma once

#include <optional>

#include "geometry/box_tree.h"
#include "geometry/tessellator.h"

namespace qv {

/// Contours that come this near each other touch, in parts of the polygon's size: their corners are
/// often given in whole millimetres.
inline constexpr double kTouching = 1.0 / 4096;

/// Twice the area of a triangle, negative for one that runs clockwise.
inline double turn(const FlatPoint &a, const FlatPoint &b, const FlatPoint &c) {
  return (b.u - a.u) * (c.v - a.v) - (b.v - a.v) * (c.u - a.u);
}

/// Leaves out a coordinate: 0 for x.
inline FlatPoint flatten(const Vector3d &p, int axis) {
  return {axis == 0 ? p.y : p.x, axis == 2 ? p.y : p.z};
}

class FlatContours {
 public:
  struct Contour {
    int32_t first, end;  ///< of its points
    double area = 0;     ///< twice of it
    bool clockwise = false;
    vec<int32_t> holes = {};  ///< of an outline, the smallest first
  };

  /// `starts` holds the first point of each contour. Those without area are left out.
  FlatContours(const vec<Vector3d> &points, const vec<size_t> &starts);

  /// Tells outlines from holes. False when edges touch or cross: the rest is not for such polygons.
  bool classify();

  int32_t next_point(int32_t point) const {
    const Contour &contour = contours_[owner_[point]];
    return point + 1 < contour.end ? point + 1 : contour.first;
  }
  const vec<FlatPoint> &points() const { return flat_; }
  const Contour &contour(int32_t number) const { return contours_[number]; }
  const vec<int32_t> &outlines() const { return outlines_; }  ///< the largest first

  /// True when the line between two points meets the one between two others.
  bool line_meets(int32_t a, int32_t b, int32_t from, int32_t to) const;
  /// The point where an edge begins that the line meets, -1 for none.
  int32_t edge_between(int32_t a, int32_t b) const;

 private:
  /// Calls test(edge) for the edges near the line between two points, until it answers true.
  template <class Test>
  bool any_edge_near(int32_t a, int32_t b, double reach, Test test) const;

  void project(const vec<Vector3d> &points);
  void measure(Contour &contour) const;
  bool edges_meet() const;
  vec<int32_t> contours_around(int32_t number) const;

  vec<Contour> contours_;
  vec<int32_t> outlines_;
  vec<int32_t> owner_;  ///< the contour of each point, -1 for none
  bool is_sound_ = true;
  Vector3d normal_;  ///< of the first contour, unit length
  vec<FlatPoint> flat_;
  std::optional<BoxTree> edges_;  ///< by the points where they begin
};

}  // namespace qv
