// Numbered boxes in a plane, and which of them another box overlaps. Searches are fast where boxes
// with neighbouring numbers lie near each other, as the edges of an outline do.
#pragma once

#include <algorithm>
#include <bit>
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
  bool overlaps(const FlatBox &other) const {
    return u_min <= other.u_max && other.u_min <= u_max && v_min <= other.v_max &&
           other.v_min <= v_max;
  }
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

  /// Calls test(item) for those that overlap the box, by their numbers, until it answers true.
  template <class Test>
  bool any(const FlatBox &box, Test &&test) const {
    return any(1, box, test);
  }

 private:
  void join(size_t node) {
    boxes_[node] = boxes_[2 * node];
    boxes_[node].include(boxes_[2 * node + 1]);
  }

  template <class Test>
  bool any(size_t node, const FlatBox &box, Test &test) const {
    if (!boxes_[node].overlaps(box)) return false;
    if (node >= leaves_) return test(node - leaves_);
    return any(2 * node, box, test) || any(2 * node + 1, box, test);
  }

  size_t leaves_;
  vec<FlatBox> boxes_;  ///< node n spans the nodes 2n and 2n + 1
};

}  // namespace qv
