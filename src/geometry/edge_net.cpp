/*
 * Turns contours into a net of edges that meet only at nodes. Points are rounded to a grid and
 * share a node where they coincide; corners that nearly touch another contour are joined to it;
 * then edges are cut where they cross or pass a node, round after round, until nothing is left to
 * cut. The searches only collect cuts, and use_cuts() applies them all at once and renumbers the
 * edges. A net that is complete is sorted at the end.
 */
#include "geometry/edge_net.h"

#include <cmath>
#include <functional>
#include <tuple>
#include <utility>

#include "geometry/flat_contours.h"

namespace qv {

namespace {

/// A number for a place on the grid, near those of the places around it.
uint64_t cell_number(const FlatPoint &place) {
  // Spreads the bits of a whole number so that a gap follows each; the bits of u and v then
  // alternate. For u 3 and v 1 that is 5 and 2, together 7. Values must not be negative. Different
  // places of the grid get different numbers, which add_node() relies on.
  const auto spread = [](double value) {
    auto bits = static_cast<uint64_t>(value);
    bits = (bits | bits << 16) & 0x0000ffff0000ffff;
    bits = (bits | bits << 8) & 0x00ff00ff00ff00ff;
    bits = (bits | bits << 4) & 0x0f0f0f0f0f0f0f0f;
    bits = (bits | bits << 2) & 0x3333333333333333;
    return (bits | bits << 1) & 0x5555555555555555;
  };
  return spread(place.u) | spread(place.v) << 1;
}

}  // namespace

EdgeNet::EdgeNet(const vec<FlatPoint> &points, const vec<size_t> &starts, vec<Crossing> &crossings)
    : crossings_(crossings) {
  constexpr double kSteps = 1 << 17;
  FlatBox box;
  for (const FlatPoint &p : points) box.include(p);
  const double scale = kSteps / box.size();
  for (const FlatPoint &p : points) {
    // Taking off the minimum keeps the coordinates from being negative, as cell_number() needs. A
    // box of size 2 has 65536 steps to the unit.
    const FlatPoint place = {std::round((p.u - box.u_min) * scale),
                             std::round((p.v - box.v_min) * scale)};
    node_of_.push_back(add_node(place, static_cast<int32_t>(node_of_.size())));
  }
  for (size_t i = 0; i < starts.size(); ++i) {
    const auto [first, end] = contour_range(starts, i, points.size());
    // Starts with the edge from the last corner to the first, which closes the contour. Edges
    // whose ends were rounded to the same node are left out.
    for (int32_t to = first, from = end - 1; to < end; from = to++) {
      if (node_of_[from] != node_of_[to]) {
        edges_.push_back({node_of_[from], node_of_[to], from, to});
      }
    }
  }
  join_contours(starts, kSteps * kTouching);
  is_complete_ = cut_all();
  if (is_complete_) sort();
}

/// Takes edges through the corners of other contours that touch them, but for rounding.
void EdgeNet::join_contours(const vec<size_t> &starts, double reach) {
  vec<int32_t> contour(node_of_.size());
  for (size_t i = 0; i < starts.size(); ++i) {
    const auto [first, end] = contour_range(starts, i, node_of_.size());
    std::fill(contour.begin() + first, contour.begin() + end, static_cast<int32_t>(i));
  }
  const BoxTree corners(node_of_.size(), [&](size_t corner) {
    const FlatPoint &p = place(node_of_[corner]);
    return FlatBox{p.u, p.v, p.u, p.v};
  });
  vec<uint8_t> touches(node_of_.size());
  vec<std::pair<int32_t, size_t>> found;  // edges and corners
  // With a single contour there is nothing to join, and the search is skipped.
  for (size_t edge = 0; edge < edges_.size() && starts.size() > 1; ++edge) {
    const FlatPoint &low = place(edges_[edge].low), &high = place(edges_[edge].high);
    const double u = high.u - low.u, v = high.v - low.v, squared = u * u + v * v;
    // Answers false in every case, so that the search goes on through all corners near the edge.
    corners.any({low, high, reach}, [&](size_t corner) {
      if (contour[corner] == contour[edges_[edge].from]) return false;
      const FlatPoint &p = place(node_of_[corner]);
      const double side = turn(low, high, p), way = (p.u - low.u) * u + (p.v - low.v) * v;
      // Compares squares, which saves the root and the division for the distance. `way` runs from
      // 0 at the low end to the squared length at the high end, so corners beyond either end are
      // left out.
      if (side * side > reach * reach * squared || way < 0 || way > squared) return false;
      touches[corner] = true;
      found.emplace_back(edge, corner);
      return false;
    });
  }
  // A contour that follows others all the way leaves a fine line on purpose.
  for (size_t i = 0; i < starts.size(); ++i) {
    const auto [first, end] = contour_range(starts, i, node_of_.size());
    const std::span own(touches.begin() + first, touches.begin() + end);
    // When every corner of a contour touches another one, its marks are cleared and none of them
    // cuts an edge.
    if (std::ranges::find(own, 0) == own.end()) std::ranges::fill(own, 0);
  }
  // The cuts wait until the search is over, because `found` has edge numbers and use_cuts()
  // changes those.
  for (const auto &[edge, corner] : found) {
    if (touches[corner]) cut(edge, node_of_[corner]);
  }
  use_cuts();
}

/// Answers the one that is there already, if any.
int32_t EdgeNet::add_node(const FlatPoint &place, int32_t corner) {
  const auto number = static_cast<int32_t>(nodes_.size());
  const auto [known, is_new] = node_at_.try_emplace(cell_number(place), number);
  if (is_new) nodes_.push_back({place, corner});
  return known->second;
}

/// False when there are too many cuts.
bool EdgeNet::cut_all() {
  // An edge bends to the grid where it is cut, and may meet another one then.
  constexpr int kMostRounds = 50;
  for (int round = 0; round < kMostRounds; ++round) {
    // Each round searches the edges as the last one left them. Only a round that finds nothing to
    // cut makes the net complete.
    find_cuts();
    if (cuts_.empty()) return true;
    if (cuts_.size() >= kMostCuts) return false;
    use_cuts();
  }
  return false;
}

void EdgeNet::find_cuts() {
  cuts_.clear();
  const BoxTree boxes(edges_.size(), [&](size_t edge) { return box_around(edges_[edge]); });
  for (size_t a = 0; a < edges_.size() && cuts_.size() < kMostCuts; ++a) {
    boxes.any({place(edges_[a].low), place(edges_[a].high), 0.5}, [&](size_t b) {
      // Each pair is looked at once, from its lower number. Answering true ends the search when
      // there are too many cuts.
      if (b > a) meet(static_cast<int32_t>(a), static_cast<int32_t>(b));
      return cuts_.size() >= kMostCuts;
    });
  }
}

void EdgeNet::meet(int32_t a, int32_t b) {
  const Edge one = edges_[a], other = edges_[b];
  const size_t cuts = cuts_.size();
  // touch() gives the side and may also add a cut. If any was added, a crossing of the two is left
  // to the next round, when the edges have been split at those nodes.
  const double other_low = touch(a, other.low), other_high = touch(a, other.high);
  const double one_low = touch(b, one.low), one_high = touch(b, one.high);
  const bool cross = other_low * other_high < 0 && one_low * one_high < 0;
  if (!cross || cuts_.size() > cuts) return;

  const FlatPoint low = place(one.low), high = place(one.high);
  // The distances from the other edge give the share: sides of 3 and -1 put the crossing at 3 / 4
  // of the way from low to high.
  const double part = one_low / (one_low - one_high);
  const FlatPoint at = {std::round(low.u + (high.u - low.u) * part),
                        std::round(low.v + (high.v - low.v) * part)};
  // Crossings are numbered on from the corners: with 10 corners and 2 crossings the next is 12. If
  // add_node() answers a node that was there before, its corner differs and no crossing is
  // recorded.
  const auto corner = static_cast<int32_t>(node_of_.size() + crossings_.size());
  const int32_t node = add_node(at, corner);
  if (nodes_[node].corner == corner) {
    const FlatPoint &from = place(node_of_[one.from]), &to = place(node_of_[one.to]);
    const double u = to.u - from.u, v = to.v - from.v;
    // The share is measured from `from` to `to` on the contour's own edge, not on the piece that
    // was cut, and for the rounded place.
    crossings_.push_back(
        {one.from, one.to, ((at.u - from.u) * u + (at.v - from.v) * v) / (u * u + v * v)});
  }
  cut(a, node);
  cut(b, node);
}

/// Cuts an edge where it passes through a node's square of the grid. Answers on which side of the
/// edge the node lies.
double EdgeNet::touch(int32_t edge, int32_t node) {
  const FlatPoint &low = place(edges_[edge].low), &high = place(edges_[edge].high);
  const FlatPoint &p = place(node);
  const double side = turn(low, high, p);
  // The line meets the square of one step around the node when the side is within this reach. For
  // an edge from (0, 0) to (4, 2) the reach is 3: node (3, 2) has a side of 2 and cuts it, node
  // (2, 2) has 4 and does not.
  const double reach = 0.5 * (std::abs(high.u - low.u) + std::abs(high.v - low.v));
  if (std::abs(side) <= reach && box_around(edges_[edge]).overlaps({p.u, p.v, p.u, p.v})) {
    cut(edge, node);
  }
  return side;
}

void EdgeNet::cut(int32_t edge, int32_t node) {
  // An edge's own ends are no cuts; otherwise cut_all() would find some in every round.
  if (node != edges_[edge].low && node != edges_[edge].high) cuts_.push_back({edge, node});
}

void EdgeNet::use_cuts() {
  const auto way = [&](const Cut &cut) {
    const FlatPoint &from = place(edges_[cut.edge].low), &to = place(edges_[cut.edge].high);
    const FlatPoint &p = place(cut.node);
    return (p.u - from.u) * (to.u - from.u) + (p.v - from.v) * (to.v - from.v);
  };
  // Sorted by edge and then along it, so that one pass over edges and cuts together is enough. The
  // same node found twice for an edge comes out side by side and is skipped below.
  std::ranges::sort(cuts_, [&](const Cut &a, const Cut &b) {
    return std::tuple(a.edge, way(a), a.node) < std::tuple(b.edge, way(b), b.node);
  });
  vec<Edge> parts;
  parts.reserve(edges_.size() + cuts_.size());
  auto next = cuts_.begin();
  for (size_t i = 0; i < edges_.size(); ++i) {
    Edge rest = edges_[i];
    for (; next != cuts_.end() && next->edge == static_cast<int32_t>(i); ++next) {
      if (next->node == rest.low) continue;
      // An edge from 1 to 9 with cuts at 4 and 6 becomes 1 to 4, 4 to 6 and 6 to 9. All parts keep
      // the corners of the contour's edge they came from.
      parts.push_back({rest.low, next->node, rest.from, rest.to});
      rest.low = next->node;
    }
    parts.push_back(rest);
  }
  edges_ = std::move(parts);

  // Neighbours get numbers near each other, for the next search. Two edges that run along each
  // other separate nothing.
  for (Edge &edge : edges_) std::tie(edge.low, edge.high) = std::minmax({edge.low, edge.high});
  std::ranges::sort(edges_, std::less(), [&](const Edge &edge) {
    return std::tuple(cell_number(place(edge.low)), edge.low, edge.high);
  });
  size_t left = 0;
  for (const Edge &edge : edges_) {
    const Edge *const last = left > 0 ? &edges_[left - 1] : nullptr;
    if (last && last->low == edge.low && last->high == edge.high) {
      // Equal edges cancel in pairs: of two none is left, of three one.
      --left;
    } else {
      edges_[left++] = edge;
    }
  }
  edges_.resize(left);
}

void EdgeNet::sort() {
  // Numbers the nodes anew by v, then u. Only nodes that an edge uses are kept.
  vec<int32_t> order, number(nodes_.size());
  for (const Edge &edge : edges_) order.insert(order.end(), {edge.low, edge.high});
  std::ranges::sort(order, std::less(),
                    [&](int32_t node) { return std::pair(place(node).v, place(node).u); });
  order.erase(std::unique(order.begin(), order.end()), order.end());
  vec<Node> sorted;
  for (const int32_t node : order) {
    number[node] = static_cast<int32_t>(sorted.size());
    sorted.push_back(nodes_[node]);
  }
  nodes_ = std::move(sorted);
  for (Edge &edge : edges_) {
    std::tie(edge.low, edge.high) = std::minmax({number[edge.low], number[edge.high]});
  }
  std::ranges::sort(edges_, [&](const Edge &a, const Edge &b) {
    // Edges from the same low node are put in order by angle. Comparing turns is enough, since
    // each edge leads to a greater v, or to a greater u at the same v, and so all directions lie
    // within half a turn.
    return a.low != b.low ? a.low < b.low : turn(place(a.low), place(a.high), place(b.high)) < 0;
  });
}

}  // namespace qv
