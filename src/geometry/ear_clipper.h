// Cuts a simple ring of points into triangles, one corner after the other.
#pragma once

#include <functional>
#include <queue>

#include "geometry/flat_contours.h"

namespace qv {

/// The first corner of the ring, in its order, that can be cut off goes first. What keeps a corner
/// from it is remembered, so that it is looked at again only when that has gone.
class EarClipper {
 public:
  /// `ring` holds numbers of points; where a hole was joined, two of them appear twice.
  EarClipper(const vec<FlatPoint> &points, const vec<int32_t> &ring, bool clockwise);

  /// False when nothing more could be cut off.
  bool clip(vec<Triangle> &triangles);

 private:
  /// A triangle starts at a place of the ring and takes the next two.
  struct Ear {
    int32_t a, b, c;
  };
  Ear ear_at(int32_t place) const { return {place, next_[place], next_[next_[place]]}; }
  void emit(const Ear &ear, vec<Triangle> &triangles) const {
    triangles.push_back({ring_[ear.a], ring_[ear.b], ring_[ear.c]});
  }
  const FlatPoint &point(int32_t place) const { return points_[ring_[place]]; }

  void examine(int32_t place);
  void examine_all();
  bool is_inside(const Ear &ear, int32_t place) const;
  int32_t find_ear();
  void cut(const Ear &ear);

  const vec<FlatPoint> &points_;
  const vec<int32_t> &ring_;
  const double sign_;
  double tolerance_ = 1e-6;

  vec<int32_t> next_, previous_;  ///< -1 for places that have gone
  BoxTree tree_;
  vec<uint8_t> is_ear_;
  std::priority_queue<int32_t, vec<int32_t>, std::greater<>> ears_;  ///< and some that were

  /// Places whose triangles wait for a point inside them to go.
  struct Waiting {
    int32_t place, next;
  };
  vec<Waiting> waiting_;
  vec<int32_t> waiting_for_;  ///< the newest of each point, -1 for none
};

}  // namespace qv
