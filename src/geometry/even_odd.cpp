#include "geometry/even_odd.h"

#include <utility>

#include "geometry/edge_net.h"
#include "geometry/flat_contours.h"

namespace qv {
namespace {

/// Goes up through the edges and cuts what lies inside into triangles on the way.
class Sweep {
 public:
  Sweep(const vec<EdgeNet::Node> &nodes, bool clockwise, vec<Triangle> &triangles)
      : nodes_(nodes), clockwise_(clockwise), triangles_(triangles) {}

  void run(std::span<const EdgeNet::Edge> edges);

 private:
  /// The border of what is not cut yet: a chain of nodes on one side that bends inwards, and on the
  /// other side an edge that starts where the chain does.
  struct Piece {
    vec<int32_t> chain;
    bool on_left;
  };
  /// What lies between two edges. Where two such parts have met, both wait for the next node, which
  /// a line from the place where they met can reach.
  struct Part {
    int32_t left = -1, right = -1;  ///< pieces, the same one for most
  };
  struct Side {
    int32_t low, high;
    Part part;  ///< to the right of it, if that is inside
  };

  void pass(int32_t node, std::span<const EdgeNet::Edge> starting);
  int32_t new_piece(int32_t node) {
    pieces_.push_back({{node}, true});
    return static_cast<int32_t>(pieces_.size()) - 1;
  }
  void add(int32_t piece, int32_t node, bool on_left);
  void finish(int32_t piece, int32_t node) {
    add(piece, node, !pieces_[piece].on_left);
    pieces_[piece].chain = {};
  }
  void add_left(Part &part, int32_t node);
  void add_right(Part &part, int32_t node);
  Part split(Part &part, int32_t node);
  double side_of(int32_t a, int32_t b, int32_t c) const {
    return turn(nodes_[a].place, nodes_[b].place, nodes_[c].place);
  }
  void emit(int32_t a, int32_t b, int32_t c);

  const vec<EdgeNet::Node> &nodes_;
  const bool clockwise_;
  vec<Triangle> &triangles_;
  vec<Piece> pieces_;
  vec<Side> sides_;  ///< the edges at the height of the node, from left to right
};

void Sweep::run(std::span<const EdgeNet::Edge> edges) {
  for (int32_t node = 0; node < static_cast<int32_t>(nodes_.size()); ++node) {
    size_t count = 0;
    while (count < edges.size() && edges[count].low == node) ++count;
    pass(node, edges.first(count));
    edges = edges.subspan(count);
  }
}

void Sweep::pass(int32_t node, std::span<const EdgeNet::Edge> starting) {
  const auto side = [&](const Side &edge) { return side_of(edge.low, edge.high, node); };
  const auto first =
      std::ranges::partition_point(sides_, [&](auto &edge) { return side(edge) < 0; });
  const auto last =
      std::partition_point(first, sides_.end(), [&](auto &edge) { return side(edge) == 0; });
  const auto place = first - sides_.begin();
  Part *const before = place % 2 == 1 ? &first[-1].part : nullptr;
  Part behind;
  if (first == last) {
    if (starting.empty()) return;
    if (before) behind = split(*before, node);
  } else {
    if (before) add_right(*before, node);
    for (auto edge = first + place % 2; edge < last; edge += 2) {
      behind = edge->part;
      if (edge + 1 == last) {
        add_left(behind, node);
      } else {
        finish(behind.left, node);
        if (behind.right != behind.left) finish(behind.right, node);
      }
    }
    if (before && starting.empty()) before->right = behind.right;
  }

  sides_.insert(sides_.erase(first, last), starting.size(), {});
  for (size_t i = 0; i < starting.size(); ++i) {
    Side &edge = sides_[place + i];
    edge = {node, starting[i].high, {}};
    if ((place + i) % 2 == 1) continue;
    if (i + 1 == starting.size()) {
      edge.part = behind;
    } else {
      edge.part.left = edge.part.right = new_piece(node);
    }
  }
}

/// Cuts off what the node can see of a piece.
void Sweep::add(int32_t piece, int32_t node, bool on_left) {
  vec<int32_t> &chain = pieces_[piece].chain;
  if (std::exchange(pieces_[piece].on_left, on_left) != on_left) {
    for (size_t i = 1; i < chain.size(); ++i) emit(chain[i - 1], chain[i], node);
    chain.erase(chain.begin(), chain.end() - 1);
  }
  while (chain.size() > 1) {
    const double bend = side_of(chain.end()[-2], chain.back(), node);
    if (on_left ? bend >= 0 : bend <= 0) break;
    emit(chain.end()[-2], chain.back(), node);
    chain.pop_back();
  }
  chain.push_back(node);
}

/// For a node on the left side of a part.
void Sweep::add_left(Part &part, int32_t node) {
  if (part.left != part.right) finish(std::exchange(part.left, part.right), node);
  add(part.left, node, true);
}

void Sweep::add_right(Part &part, int32_t node) {
  if (part.left != part.right) finish(std::exchange(part.right, part.left), node);
  add(part.right, node, false);
}

/// Answers what lies to the right of a node within a part, which keeps what lies to the left.
Sweep::Part Sweep::split(Part &part, int32_t node) {
  if (part.left == part.right) {
    const bool on_left = pieces_[part.left].on_left;
    const int32_t seen = pieces_[part.left].chain.back();
    (on_left ? part.left : part.right) = new_piece(seen);
  }
  const Part right = {part.right, part.right};
  part.right = part.left;
  add(part.left, node, false);
  add(right.left, node, true);
  return right;
}

void Sweep::emit(int32_t a, int32_t b, int32_t c) {
  const double side = side_of(a, b, c);
  if (side == 0) return;
  if ((side < 0) != clockwise_) std::swap(b, c);
  triangles_.push_back({nodes_[a].corner, nodes_[b].corner, nodes_[c].corner});
}

/// The coordinate that is left out when a polygon is seen best.
int widest_view(const vec<Vector3d> &points, const vec<size_t> &starts) {
  // Not from the normal, which has no length when a contour turns both ways.
  Vector3d seen;
  for (size_t i = 0; i < starts.size(); ++i) {
    const auto [first, end] = contour_range(starts, i, points.size());
    for (int32_t k = first + 2; k < end; ++k) {
      const Vector3d area = cross(points[k - 1] - points[first], points[k] - points[first]);
      seen += {std::abs(area.x), std::abs(area.y), std::abs(area.z)};
    }
  }
  return seen.x > seen.y && seen.x > seen.z ? 0 : seen.y > seen.z ? 1 : 2;
}

}  // namespace

void fill_even_odd(const vec<Vector3d> &points, const vec<size_t> &starts, vec<Triangle> &triangles,
                   vec<Crossing> &crossings) {
  const int axis = widest_view(points, starts);
  vec<FlatPoint> flat;
  FlatBox box;
  for (const Vector3d &p : points) {
    flat.push_back(flatten(p, axis));
    box.include(flat.back());
  }
  if (!(box.u_max > box.u_min && box.v_max > box.v_min)) return;

  double area = 0;  // of the outline
  const auto [first, end] = contour_range(starts, 0, flat.size());
  for (int32_t i = first + 2; i < end; ++i) area += turn(flat[first], flat[i - 1], flat[i]);
  const EdgeNet net(flat, starts, crossings);
  if (!net.is_complete()) {
    // Hardly anything would be left of it between the lines.
    crossings.clear();
    for (int32_t i = first + 2; i < end; ++i) triangles.push_back({first, i - 1, i});
    return;
  }
  Sweep(net.nodes(), area < 0, triangles).run(net.edges());
}

}  // namespace qv
