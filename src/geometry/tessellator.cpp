#include "geometry/tessellator.h"

#include <algorithm>
#include <deque>

#include "geometry/ear_clipper.h"
#include "geometry/even_odd.h"
#include "geometry/mesh_search.h"

namespace qv {

namespace {

/// Holes are often drawn as part of their outline, with a bridge that runs there and back. Without
/// their bridges such contours fall into an outline and its holes.
class BridgeCutter {
 public:
  explicit BridgeCutter(const vec<Vector3d> &points) : points_(points) {}

  void add_contour(int32_t begin, int32_t end);

  /// The points of all contours, and where each contour begins.
  vec<int32_t> order;
  vec<size_t> starts;

 private:
  static uint64_t hash(const Vector3d &p) {
    const auto bits = [](double value) { return std::bit_cast<uint64_t>(value + 0.0); };  // no -0
    return mix_hash(mix_hash(bits(p.x), bits(p.y)), bits(p.z));
  }
  bool same(int32_t a, int32_t b) const {
    const Vector3d &p = points_[a], &q = points_[b];
    return p.x == q.x && p.y == q.y && p.z == q.z;
  }

  const vec<Vector3d> &points_;
};

void BridgeCutter::add_contour(int32_t begin, int32_t end) {
  // An edge has the number of the point where it begins.
  const int32_t size = end - begin;
  const auto end_of = [&](int32_t edge) { return begin + (edge + 1) % size; };
  vec<int32_t> next(size), previous(size);
  const auto link = [&](int32_t from, int32_t to) {
    next[from] = to;
    previous[to] = from;
  };
  for (int32_t edge = 0; edge < size; ++edge) link(edge, (edge + 1) % size);

  vec<uint8_t> is_done(size);
  HashChains edges(size);
  for (int32_t edge = 0; edge < size; ++edge) {
    if (same(begin + edge, end_of(edge))) {  // twice the same corner
      link(previous[edge], next[edge]);
      is_done[edge] = true;
      continue;
    }
    const uint64_t ends = hash(points_[begin + edge]) + hash(points_[end_of(edge)]);
    int32_t back = edges.newest(ends);
    while (back >= 0 && (is_done[back] || !same(begin + back, end_of(edge)) ||
                         !same(end_of(back), begin + edge))) {
      back = edges.next(back);
    }
    edges.add(ends, edge);
    if (back < 0) continue;
    // Both go: what came before each of them goes on behind the other.
    const int32_t before = previous[edge], after = next[edge];
    link(previous[back], after);
    link(before, next[back]);
    is_done[edge] = is_done[back] = true;
  }
  for (int32_t edge = 0; edge < size; ++edge) {
    if (is_done[edge]) continue;
    starts.push_back(order.size());
    for (int32_t i = edge; !is_done[i]; i = next[i]) {
      order.push_back(begin + i);
      is_done[i] = true;
    }
  }
}

/// Joins an outline and its holes to one ring, by bridges that run there and back.
class RingMerger {
 public:
  explicit RingMerger(const FlatContours &contours)
      : contours_(contours), bridged_(contours.points().size()) {}

  /// Numbers of points; those at the ends of bridges come twice. Empty when a hole can't be
  /// reached.
  vec<int32_t> tess_merge_holes(const FlatContours::Contour &outline);

 private:
  struct Corner {
    int32_t point, previous, next;
  };

  int32_t add_contour(const FlatContours::Contour &contour, bool backwards);
  bool tess_find_bridge(int32_t ring, int32_t hole, bool reuse, int32_t &a, int32_t &b);
  bool is_free(int32_t a, int32_t b);
  bool leads_inside(const Corner &corner, int32_t to) const;
  void tess_bridge_hole(int32_t a, int32_t b);
  void link(int32_t from, int32_t to) {
    corners_[from].next = to;
    corners_[to].previous = from;
  }

  const FlatContours &contours_;
  bool clockwise_ = false;
  vec<Corner> corners_;
  vec<std::pair<int32_t, int32_t>> bridges_;
  vec<uint8_t> bridged_;   ///< points at the ends of bridges
  int32_t obstacle_ = -1;  ///< the edge that the last line met
};

int32_t RingMerger::add_contour(const FlatContours::Contour &contour, bool backwards) {
  const auto first = static_cast<int32_t>(corners_.size());
  for (int32_t i = 0; i < contour.end - contour.first; ++i) {
    const int32_t corner = first + i;
    corners_.push_back(
        {backwards ? contour.end - 1 - i : contour.first + i, corner - 1, corner + 1});
  }
  link(static_cast<int32_t>(corners_.size()) - 1, first);
  return first;
}

bool RingMerger::is_free(int32_t a, int32_t b) {
  // What hid the last pair of points often hides the next one, too.
  if (obstacle_ >= 0 && contours_.line_meets(a, b, obstacle_, contours_.next_point(obstacle_))) {
    return false;
  }
  obstacle_ = contours_.edge_between(a, b);
  return obstacle_ < 0 && std::ranges::none_of(bridges_, [&](const auto &bridge) {
           return contours_.line_meets(a, b, bridge.first, bridge.second);
         });
}

/// True when a line from a corner starts into the polygon. Where several corners share a point,
/// each has its own part of the surroundings.
bool RingMerger::leads_inside(const Corner &corner, int32_t to) const {
  const vec<FlatPoint> &points = contours_.points();
  const FlatPoint &at = points[corner.point], &target = points[to];
  const FlatPoint *before = &points[corners_[corner.previous].point];
  const FlatPoint *after = &points[corners_[corner.next].point];
  if (clockwise_) std::swap(before, after);
  const bool left_of_after = turn(at, *after, target) > 0;
  const bool right_of_before = turn(at, *before, target) < 0;
  return turn(*before, at, *after) > 0 ? left_of_after && right_of_before
                                       : left_of_after || right_of_before;
}

/// Takes the first corner of the ring that sees one of the hole. Points that have a bridge already
/// are left out unless there is no other way.
bool RingMerger::tess_find_bridge(int32_t ring, int32_t hole, bool reuse, int32_t &a, int32_t &b) {
  a = ring;
  do {
    const Corner &corner = corners_[a];
    const bool bridged = bridged_[corner.point];
    if (!bridged || reuse) {
      b = hole;
      do {
        const int32_t point = corners_[b].point;
        if ((!bridged || leads_inside(corner, point)) && is_free(corner.point, point)) return true;
        b = corners_[b].next;
      } while (b != hole);
    }
    a = corner.next;
  } while (a != ring);
  return false;
}

void RingMerger::tess_bridge_hole(int32_t a, int32_t b) {
  const auto copy = [&](int32_t corner) {
    corners_.push_back(Corner(corners_[corner]));
    bridged_[corners_[corner].point] = true;
    return static_cast<int32_t>(corners_.size()) - 1;
  };
  const int32_t a_copy = copy(a), b_copy = copy(b);
  link(a_copy, corners_[a].next);
  link(b_copy, corners_[b].next);
  link(a, b_copy);
  link(b, a_copy);
  bridges_.emplace_back(corners_[a].point, corners_[b].point);
}

vec<int32_t> RingMerger::tess_merge_holes(const FlatContours::Contour &outline) {
  corners_.clear();
  bridges_.clear();
  clockwise_ = outline.clockwise;
  const int32_t ring = add_contour(outline, false);
  std::deque<int32_t> holes;
  for (const int32_t number : outline.holes) {
    const FlatContours::Contour &hole = contours_.contour(number);
    holes.push_back(add_contour(hole, hole.clockwise == clockwise_));
  }

  // A hole behind others waits until they belong to the ring.
  bool reuse = false;
  for (size_t failures = 0; !holes.empty();) {
    int32_t a, b;
    const int32_t hole = holes.front();
    holes.pop_front();
    if (tess_find_bridge(ring, hole, reuse, a, b)) {
      tess_bridge_hole(a, b);
      failures = 0;
      reuse = false;
      continue;
    }
    holes.push_back(hole);
    if (++failures < holes.size()) continue;
    if (reuse) return {};
    reuse = true;
    failures = 0;
  }

  vec<int32_t> points;
  int32_t corner = ring;
  do {
    points.push_back(corners_[corner].point);
    corner = corners_[corner].next;
  } while (corner != ring);
  return points;
}

}  // namespace

void Tessellator::triangulate(vec<Triangle> &triangles, vec<Crossing> &crossings) const {
  triangles.clear();
  crossings.clear();
  const auto is_finite = [](const Vector3d &p) { return std::isfinite(p.x + p.y + p.z); };
  if (!std::ranges::all_of(points_, is_finite)) return;
  if (clip_ears(triangles)) return;
  triangles.clear();
  fill_even_odd(points_, starts_, triangles, crossings);
}

/// Makes the fewest triangles, without new corners. False when edges touch or cross.
bool Tessellator::clip_ears(vec<Triangle> &triangles) const {
  BridgeCutter cut(points_);
  for (size_t i = 0; i < starts_.size(); ++i) {
    const auto [first, end] = contour_range(starts_, i, points_.size());
    cut.add_contour(first, end);
  }
  vec<Vector3d> points;
  points.reserve(cut.order.size());
  for (const int32_t number : cut.order) points.push_back(points_[number]);
  FlatContours contours(points, cut.starts);
  if (!contours.classify()) return false;

  RingMerger merger(contours);
  for (const int32_t number : contours.outlines()) {
    const FlatContours::Contour &outline = contours.contour(number);
    const vec<int32_t> ring = merger.tess_merge_holes(outline);
    if (ring.empty() || !EarClipper(contours.points(), ring, outline.clockwise).clip(triangles)) {
      return false;
    }
  }
  for (Triangle &triangle : triangles) {
    for (int32_t &corner : triangle) corner = cut.order[corner];
  }
  return true;
}

}  // namespace qv
