/*
 * Lays the contours of a polygon into a plane by leaving out one coordinate, and finds out which
 * are outlines and which are holes. The constructor drops contours without area, projects the
 * points and puts the edges into a box tree, which the later searches go through. classify() then
 * checks that no edges meet, measures the contours and nests them; areas, directions, holes and
 * outlines mean nothing before it has returned true. Points keep the numbers they came with, while
 * contours are numbered anew without the dropped ones.
 */
#include "geometry/flat_contours.h"

#include <algorithm>
#include <numeric>

namespace qv {

namespace {

/// In parts of an edge's length.
constexpr double kNear = 1e-6;

FlatPoint operator-(const FlatPoint &p, const FlatPoint &q) {
  return {p.u - q.u, p.v - q.v};
}
// Positive when q points to the left of p, negative to the right, 0 when they are parallel.
double cross(const FlatPoint &p, const FlatPoint &q) {
  return p.u * q.v - p.v * q.u;
}
double dot(const FlatPoint &p, const FlatPoint &q) {
  return p.u * q.u + p.v * q.v;
}

/// True also for lines that pass each other within the reach.
bool tess_segments_intersect(const FlatPoint &a, const FlatPoint &b, const FlatPoint &c,
                             const FlatPoint &d, double reach) {
  const FlatPoint ab = b - a, cd = d - c;
  // Each is the distance from the line through a and b, times the length of ab. For a = (0, 0), b
  // = (10, 0) and c = (4, 2) it is 20, a distance of 2. Hence the test below multiplies the reach
  // by that length, all squared, and needs no root.
  const double c_side = cross(ab, c - a), d_side = cross(ab, d - a);
  const bool splits_cd = c_side * d_side < 0;
  const double nearest = std::min(std::abs(c_side), std::abs(d_side));
  if (!splits_cd && nearest * nearest > reach * reach * dot(ab, ab)) return false;
  if (splits_cd && cross(cd, a - c) * cross(cd, b - c) < 0) return true;
  const auto is_near = [&](const FlatPoint &p, const FlatPoint &from, const FlatPoint &way) {
    const double part = std::clamp(dot(p - from, way) / dot(way, way), 0.0, 1.0);
    const FlatPoint off = {p.u - from.u - part * way.u, p.v - from.v - part * way.v};
    return dot(off, off) <= reach * reach;
  };
  // Lines that do not cross are nearest to each other at an end of one of them, so four ends are
  // enough to look at.
  return is_near(c, a, ab) || is_near(d, a, ab) || is_near(a, c, cd) || is_near(b, c, cd);
}

/// How far from an edge something may lie and still touch it.
double reach(const FlatPoint &a, const FlatPoint &b) {
  // The sum of both extents stands in for the length and is at most 1.42 times as long: from (0,
  // 0) to (3, 4) it gives 7 instead of 5.
  return kNear * (std::abs(b.u - a.u) + std::abs(b.v - a.v));
}
FlatBox box_around(const FlatPoint &a, const FlatPoint &b) {
  FlatBox box;
  box.include(a);
  box.include(b);
  box.grow(reach(a, b));
  return box;
}

bool is_straight(std::span<const Vector3d> points) {
  for (size_t i = 2; i < points.size(); ++i) {
    const Vector3d area = cross(points[i - 1] - points[0], points[i] - points[0]);
    if (dot(area, area) > 0) return false;
  }
  return true;
}

}  // namespace

// Points of dropped contours keep the owner -1. With 10 points and starts 0, 4 and 6, the second
// contour has only two points: points 4 and 5 stay at -1, and the third contour gets number 1.
FlatContours::FlatContours(const vec<Vector3d> &points, const vec<size_t> &starts)
    : owner_(points.size(), -1) {
  for (size_t i = 0; i < starts.size(); ++i) {
    const auto [first, end] = contour_range(starts, i, points.size());
    const std::span own(points.begin() + first, points.begin() + end);
    if (own.size() < 3) continue;
    NewellNormal newell;
    for (size_t k = 0; k < own.size(); ++k) newell.add_edge(own[k], own[(k + 1) % own.size()]);
    QdVector normal;
    if (!newell.get(normal)) {
      // The halves of an 8 cancel out in the normal although they have area. Such a contour makes
      // classify() fail, while one that is merely a line is dropped without harm to the others.
      is_sound_ &= is_straight(own);  // or it turns both ways, like an 8
      continue;
    }
    if (contours_.empty()) normal_ = normal;
    const auto number = static_cast<int32_t>(contours_.size());
    std::fill_n(owner_.begin() + first, own.size(), number);
    contours_.push_back({first, end});
  }
  if (!contours_.empty()) project(points);
}

void FlatContours::project(const vec<Vector3d> &points) {
  // Without the coordinate in which the plane is seen best. Contours may be bent, and holes lie a
  // little beside the plane: the triangles follow their corners.
  const double x = std::abs(normal_.x), y = std::abs(normal_.y), z = std::abs(normal_.z);
  // The largest part of the normal decides: for (0.6, 0, 0.8) z is left out, which shrinks areas
  // to 0.8 of their size. Without y they would shrink to nothing.
  const int axis = x > y && x > z ? 0 : y > z ? 1 : 2;
  flat_.reserve(points.size());
  for (const Vector3d &p : points) flat_.push_back(flatten(p, axis));
  // Item i of the tree is the edge that starts at point i. Points without a contour get an empty
  // box, since next_point() would look up contour -1 for them.
  edges_.emplace(points.size(), [&](size_t i) {
    return owner_[i] < 0 ? FlatBox()
                         : box_around(flat_[i], flat_[next_point(static_cast<int32_t>(i))]);
  });
}

void FlatContours::measure(Contour &contour) const {
  const FlatPoint &origin = flat_[contour.first];
  double area = 0;
  // A fan from the first point. Triangles that lie outside a hollow contour count negative and
  // cancel out. A square with sides of 2 gives 4 + 4 = 8, twice its area.
  for (int32_t i = contour.first + 2; i < contour.end; ++i) {
    area += turn(origin, flat_[i - 1], flat_[i]);
  }
  contour.area = std::abs(area);
  contour.clockwise = area < 0;
}

// --- meeting edges -------------------------------------------------------------------------------

template <class Test>
bool FlatContours::any_edge_near(int32_t a, int32_t b, double reach, Test test) const {
  return edges_->any({flat_[a], flat_[b], reach},
                     [&](size_t item) { return test(static_cast<int32_t>(item)); });
}

bool FlatContours::line_meets(int32_t a, int32_t b, int32_t from, int32_t to) const {
  // Edges that share an end with the line touch it there anyway. This goes by the numbers of
  // points, so different points in the same place still count as meeting.
  if (from == a || from == b || to == a || to == b) return false;
  return tess_segments_intersect(flat_[a], flat_[b], flat_[from], flat_[to],
                                 reach(flat_[a], flat_[b]));
}

int32_t FlatContours::edge_between(int32_t a, int32_t b) const {
  int32_t found = -1;
  // The first edge that passes the test ends the search; it need not be the nearest one.
  any_edge_near(a, b, reach(flat_[a], flat_[b]), [&](int32_t edge) {
    if (!line_meets(a, b, edge, next_point(edge))) return false;
    found = edge;
    return true;
  });
  return found;
}

bool FlatContours::edges_meet() const {
  FlatBox box;
  for (const FlatPoint &p : flat_) box.include(p);
  const double touching = kTouching * box.size();
  for (int32_t i = 0; i < static_cast<int32_t>(flat_.size()); ++i) {
    if (owner_[i] < 0) continue;
    const int32_t end = next_point(i);
    if (any_edge_near(i, end, touching, [&](int32_t other) {
          // Each pair is tested once, from its later edge. Within a contour the fine reach of
          // line_meets() applies and neighbours may share a corner; different contours have to
          // keep the wider distance: 2 for a box size of 8192.
          if (other >= i) return false;
          const int32_t other_end = next_point(other);
          return owner_[i] == owner_[other]
                     ? line_meets(i, end, other, other_end)
                     : tess_segments_intersect(flat_[i], flat_[end], flat_[other], flat_[other_end],
                                               touching);
        })) {
      return true;
    }
  }
  return false;
}

// --- holes and islands ---------------------------------------------------------------------------

/// The contours that hold another one, at least its first point: those that a line from there
/// crosses an odd number of times.
vec<int32_t> FlatContours::contours_around(int32_t number) const {
  // One point can stand for the whole contour because classify() has already made sure that no
  // edges meet.
  const FlatPoint &p = flat_[contours_[number].first];
  vec<int32_t> crossed;
  edges_->any(FlatBox{p.u, p.v, FlatBox::kInfinity, p.v}, [&](size_t item) {
    const auto edge = static_cast<int32_t>(item);
    const FlatPoint &from = flat_[edge], &to = flat_[next_point(edge)];
    // A corner at the very height of the point counts as below it. So a line through a corner is
    // not counted twice where the contour passes on upwards, and level edges drop out before the
    // division by their height.
    if (owner_[edge] == number || (from.v <= p.v) == (to.v <= p.v)) return false;
    // Where the edge is at that height: from (4, 0) to (6, 4) at height 1, u is 6 - 1.5 = 4.5.
    const double u = to.u + (p.v - to.v) * (from.u - to.u) / (from.v - to.v);
    if (u > p.u) crossed.push_back(owner_[edge]);
    return false;
  });
  // Sorting brings equal numbers together, so that pairs cancel: 2, 0, 2, 1, 2 leaves 0, 1, 2.
  std::ranges::sort(crossed);
  vec<int32_t> around;
  for (const int32_t other : crossed) {
    if (!around.empty() && around.back() == other) {
      around.pop_back();
    } else {
      around.push_back(other);
    }
  }
  return around;
}

// To be called once, as outlines_ and the lists of holes only grow.
bool FlatContours::classify() {
  if (!is_sound_ || edges_meet()) return false;
  std::ranges::for_each(contours_, [&](Contour &contour) { measure(contour); });
  const auto area = [&](int32_t number) { return contours_[number].area; };
  vec<int32_t> order(contours_.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), area);
  for (const int32_t number : order) {
    const vec<int32_t> around = contours_around(number);
    // With A around B around C, A has none around it and is an outline, B has one and is a hole,
    // and C has two and is an outline again, an island in the hole.
    if (around.size() % 2 == 0) {
      outlines_.push_back(number);
      continue;
    }
    // The smallest contour around a hole is the one directly outside it. Holes come in falling
    // size, so putting each in front leaves the smallest first.
    Contour &outline = contours_[*std::ranges::min_element(around, std::less(), area)];
    outline.holes.insert(outline.holes.begin(), number);
  }
  return true;
}

}  // namespace qv
