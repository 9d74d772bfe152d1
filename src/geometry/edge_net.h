// The edges of a polygon, cut wherever they meet. Their ends lie on a grid, so there is never a
// doubt on which side of an edge something lies, and what rounding has moved apart meets again.
#pragma once

#include <unordered_map>

#include "geometry/box_tree.h"
#include "geometry/tessellator.h"

namespace qv {

class EdgeNet {
 public:
  struct Node {
    FlatPoint place;
    int32_t corner;  ///< its number in triangles
  };
  struct Edge {
    int32_t low, high;  ///< nodes
    int32_t from, to;   ///< corners of the polygon: the edge that it is a part of
  };

  EdgeNet(const vec<FlatPoint> &points, const vec<size_t> &starts, vec<Crossing> &crossings);

  /// False for a scribble with hundreds of thousands of crossings. There is no more to know then.
  bool is_complete() const { return is_complete_; }
  /// The ends of edges, upwards, and from left to right.
  const vec<Node> &nodes() const { return nodes_; }
  /// By their lower nodes, from left to right.
  const vec<Edge> &edges() const { return edges_; }

 private:
  struct Cut {
    int32_t edge, node;
  };

  void join_contours(const vec<size_t> &starts, double reach);
  int32_t add_node(const FlatPoint &place, int32_t corner);
  const FlatPoint &place(int32_t node) const { return nodes_[node].place; }
  FlatBox box_around(const Edge &edge) const {
    FlatBox box;
    box.include(place(edge.low));
    box.include(place(edge.high));
    return box;
  }

  bool cut_all();
  void find_cuts();
  void meet(int32_t a, int32_t b);
  double touch(int32_t edge, int32_t node);
  void cut(int32_t edge, int32_t node);
  void use_cuts();
  void sort();

  static constexpr size_t kMostCuts = 1 << 19;

  vec<Crossing> &crossings_;
  vec<Node> nodes_;
  vec<int32_t> node_of_;                           ///< of each corner of the polygon
  std::unordered_map<uint64_t, int32_t> node_at_;  ///< by its cell
  vec<Edge> edges_;
  vec<Cut> cuts_;
  bool is_complete_ = false;
};

}  // namespace qv
