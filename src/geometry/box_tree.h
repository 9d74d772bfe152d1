// Numbered boxes in a plane, and which of them another box overlaps. Searches are fast where boxes
// with neighbouring numbers lie near each other, as the edges of an outline do.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <initializer_list>
#include <limits>

#include "core/memory.h"

namespace qv {

struct FlatPoint {
  double u, v;
};

struct FlatBox {
  static constexpr double kInfinity = std::numeric_limits<double>::infinity();
  double u_min = kInfinity, v_min = kInfinity, u_max = -kInfinity, v_max = -kInfinity;  ///< empty

  void include(const FlatBox &box) {
    u_min = std::min(u_min, box.u_min);
    v_min = std::min(v_min, box.v_min);
    u_max = std::max(u_max, box.u_max);
    v_max = std::max(v_max, box.v_max);
  }
  void include(const FlatPoint &p) { include(FlatBox{p.u, p.v, p.u, p.v}); }
  void grow(double margin) {
    u_min -= margin, v_min -= margin;
    u_max += margin, v_max += margin;
  }
  double size() const { return std::max(u_max - u_min, v_max - v_min); }
  bool overlaps(const FlatBox &other) const {
    return u_min <= other.u_max && other.u_min <= u_max && v_min <= other.v_max &&
           other.v_min <= v_max;
  }
};

/// What a search looks for: things near a line, or near a triangle.
class FlatRegion {
 public:
  FlatRegion(const FlatBox &box) : box_(box) {}
  FlatRegion(const FlatPoint &a, const FlatPoint &b, double margin) { add_sides({a, b}, margin); }
  /// The triangle runs counter-clockwise.
  FlatRegion(const FlatPoint &a, const FlatPoint &b, const FlatPoint &c, double margin) {
    add_sides({a, b, c}, margin);
  }

  /// False only for boxes that lie wholly outside.
  bool may_overlap(const FlatBox &box) const {
    if (!box_.overlaps(box)) return false;
    for (int i = 0; i < num_sides_; ++i) {
      const Side &side = sides_[i];
      const double farthest = side.u * (side.u > 0 ? box.u_max : box.u_min) +
                              side.v * (side.v > 0 ? box.v_max : box.v_min);
      if (farthest < side.offset) return false;
    }
    return true;
  }

 private:
  struct Side {
    double u, v;    ///< the normal that points inside
    double offset;  ///< of the points on the side
  };

  void add_sides(std::initializer_list<FlatPoint> corners, double margin) {
    const FlatPoint *a = corners.end() - 1;
    for (const FlatPoint &b : corners) {
      box_.include(b);
      const double u = a->v - b.v, v = b.u - a->u;
      const double reach = margin * (std::abs(u) + std::abs(v));
      sides_[num_sides_++] = {u, v, u * b.u + v * b.v - reach};
      a = &b;
    }
    box_.grow(margin);
  }

  FlatBox box_;
  Side sides_[3] = {};
  int num_sides_ = 0;
};

class BoxTree {
 public:
  /// `box_of` answers the box of each number below `count`; it may be empty.
  template <class BoxOf>
  BoxTree(size_t count, BoxOf box_of) : leaves_(std::bit_ceil(count + 1)), boxes_(2 * leaves_) {
    for (size_t i = 0; i < count; ++i) boxes_[leaves_ + i] = box_of(i);
    for (size_t node = leaves_ - 1; node > 0; --node) join(node);
  }

  void remove(size_t item) {
    size_t node = leaves_ + item;
    boxes_[node] = {};
    while (node /= 2) join(node);
  }

  /// Calls test(item) for those in or near the region, by their numbers, until it answers true.
  template <class Test>
  bool any(const FlatRegion &region, Test &&test) const {
    return any(1, region, test);
  }

 private:
  void join(size_t node) {
    boxes_[node] = boxes_[2 * node];
    boxes_[node].include(boxes_[2 * node + 1]);
  }

  template <class Test>
  bool any(size_t node, const FlatRegion &region, Test &test) const {
    if (!region.may_overlap(boxes_[node])) return false;
    if (node >= leaves_) return test(node - leaves_);
    return any(2 * node, region, test) || any(2 * node + 1, region, test);
  }

  size_t leaves_;
  vec<FlatBox> boxes_;  ///< node n spans the nodes 2n and 2n + 1
};

}  // namespace qv
