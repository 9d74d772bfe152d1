#include "geometry/flat_contours.h"

#include <algorithm>
#include <numeric>

namespace qv {

namespace {

/// In parts of an edge's length.
constexpr double kNear = 1e-6;

enum class Meeting { apart, touching, crossing };

FlatPoint operator-(const FlatPoint &p, const FlatPoint &q) {
  return {p.u - q.u, p.v - q.v};
}
double cross(const FlatPoint &p, const FlatPoint &q) {
  return p.u * q.v - p.v * q.u;
}
double dot(const FlatPoint &p, const FlatPoint &q) {
  return p.u * q.u + p.v * q.v;
}

Meeting tess_segments_intersect(const FlatPoint &a, const FlatPoint &b, const FlatPoint &c,
                                const FlatPoint &d) {
  const auto is_end = [](double t) { return std::abs(t) < kNear || std::abs(t - 1) < kNear; };
  const auto is_within = [](double t) { return t > -kNear && t < 1 + kNear; };
  constexpr double kParallel = 1e-9;  // as the sine of the angle
  const FlatPoint ab = b - a, cd = d - c, ca = a - c;
  const double squared = dot(ab, ab), sine = cross(ab, cd);
  if (sine * sine > kParallel * kParallel * squared * dot(cd, cd)) {
    const double on_ab = cross(cd, ca) / sine, on_cd = cross(ab, ca) / sine;
    if (!is_within(on_ab) || !is_within(on_cd)) return Meeting::apart;
    return is_end(on_ab) || is_end(on_cd) ? Meeting::touching : Meeting::crossing;
  }
  if (std::abs(cross(ab, ca)) > kNear * squared) return Meeting::apart;
  const double at_c = dot(ab, c - a) / squared, at_d = dot(ab, d - a) / squared;
  const bool apart = std::max(at_c, at_d) < -kNear || std::min(at_c, at_d) > 1 + kNear;
  return apart ? Meeting::apart : Meeting::touching;
}

/// How far from an edge something may lie and still touch it.
double reach(const FlatPoint &a, const FlatPoint &b) {
  return kNear * (std::abs(b.u - a.u) + std::abs(b.v - a.v));
}
FlatBox box_around(const FlatPoint &a, const FlatPoint &b) {
  FlatBox box;
  box.include(a);
  box.include(b);
  box.grow(reach(a, b));
  return box;
}

bool has_repeated_vertex(std::span<const Vector3d> points) {
  constexpr double kSame = 1e-6;
  double shortest = FlatBox::kInfinity, longest = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    const Vector3d step = points[i] - points[i - 1];
    const double length = std::max({std::abs(step.x), std::abs(step.y), std::abs(step.z)});
    shortest = std::min(shortest, length);
    longest = std::max(longest, length);
  }
  return shortest <= kSame * std::min(longest, 1.0);
}

}  // namespace

FlatContours::FlatContours(const vec<Vector3d> &points, const vec<size_t> &starts)
    : owner_(points.size(), -1) {
  for (size_t i = 0; i < starts.size(); ++i) {
    const size_t first = starts[i], end = i + 1 < starts.size() ? starts[i + 1] : points.size();
    const std::span<const Vector3d> own(points.data() + first, end - first);
    if (has_repeated_vertex(own)) fault_ = TessError::repeated_vertex;
    if (own.size() < 3) continue;
    NewellNormal newell;
    for (size_t k = 0; k < own.size(); ++k) newell.add_edge(own[k], own[(k + 1) % own.size()]);
    QdVector normal;
    if (!newell.get(normal)) continue;
    if (contours_.empty()) normal_ = normal;
    const auto number = static_cast<int32_t>(contours_.size());
    std::fill_n(owner_.begin() + static_cast<std::ptrdiff_t>(first), own.size(), number);
    contours_.push_back({static_cast<int32_t>(first), static_cast<int32_t>(end)});
  }
  if (!contours_.empty()) project(points);
}

void FlatContours::project(const vec<Vector3d> &points) {
  // Without the coordinate in which the plane is seen best.
  const double x = std::abs(normal_.x), y = std::abs(normal_.y), z = std::abs(normal_.z);
  const bool along_x = x > y && x > z, along_y = !along_x && y > z;
  flat_.reserve(points.size());
  for (const Vector3d &p : points) {
    flat_.push_back({along_x ? p.y : p.x, along_x || along_y ? p.z : p.y});
  }
  edges_.emplace(points.size(), [&](size_t i) {
    return owner_[i] < 0 ? FlatBox()
                         : box_around(flat_[i], flat_[next_point(static_cast<int32_t>(i))]);
  });
  // A single contour may be bent: its triangles follow it.
  const bool all_flat =
      std::all_of(contours_.begin() + 1, contours_.end(),
                  [&](const Contour &contour) { return is_flat(contour, points); });
  if (fault_ == TessError::none && !all_flat) fault_ = TessError::contours_not_flat;
}

bool FlatContours::is_flat(const Contour &contour, const vec<Vector3d> &points) const {
  const Vector3d &origin = points[contours_[0].first];
  return std::all_of(points.begin() + contour.first, points.begin() + contour.end,
                     [&](const Vector3d &p) {
                       // Far from the origin, single precision rounds coordinates off the plane.
                       const double size = std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
                       return std::abs(dot(normal_, p - origin)) <= std::max(1e-5, 1e-6 * size);
                     });
}

void FlatContours::measure(Contour &contour) const {
  const FlatPoint &origin = flat_[contour.first];
  double area = 0;
  for (int32_t i = contour.first + 2; i < contour.end; ++i) {
    area += turn(origin, flat_[i - 1], flat_[i]);
  }
  contour.area = std::abs(area);
  contour.clockwise = area < 0;
}

// --- meeting edges -------------------------------------------------------------------------------

template <class Test>
bool FlatContours::any_edge_near(int32_t a, int32_t b, Test test) const {
  const FlatPoint &from = flat_[a], &to = flat_[b];
  return edges_->any({from, to, reach(from, to)},
                     [&](size_t item) { return test(static_cast<int32_t>(item)); });
}

bool FlatContours::line_meets(int32_t a, int32_t b, int32_t from, int32_t to) const {
  if (from == a || from == b || to == a || to == b) return false;
  return tess_segments_intersect(flat_[a], flat_[b], flat_[from], flat_[to]) != Meeting::apart;
}

int32_t FlatContours::edge_between(int32_t a, int32_t b) const {
  int32_t found = -1;
  any_edge_near(a, b, [&](int32_t edge) {
    if (!line_meets(a, b, edge, next_point(edge))) return false;
    found = edge;
    return true;
  });
  return found;
}

TessError FlatContours::check_self_intersection(const Contour &contour) const {
  TessError error = TessError::none;
  for (int32_t i = contour.first; i < contour.end && error == TessError::none; ++i) {
    const int32_t end = next_point(i);
    any_edge_near(i, end, [&](int32_t other) {
      const int32_t other_end = other < contour.end ? next_point(other) : i;
      if (other <= i + 1 || other_end == i) return false;
      const Meeting met =
          tess_segments_intersect(flat_[i], flat_[end], flat_[other], flat_[other_end]);
      if (met == Meeting::touching) error = TessError::edges_touch;
      if (met == Meeting::crossing) error = TessError::edges_cross;
      return met != Meeting::apart;
    });
  }
  return error;
}

bool FlatContours::meets_one_before(const Contour &contour) const {
  for (int32_t i = contour.first; i < contour.end; ++i) {
    const int32_t end = next_point(i);
    if (any_edge_near(i, end, [&](int32_t other) {
          return other < contour.first && line_meets(i, end, other, next_point(other));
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
  const FlatPoint &p = flat_[contours_[number].first];
  vec<int32_t> crossed;
  edges_->any(FlatBox{p.u, p.v, FlatBox::kInfinity, p.v}, [&](size_t item) {
    const auto edge = static_cast<int32_t>(item);
    const FlatPoint &from = flat_[edge], &to = flat_[next_point(edge)];
    if (owner_[edge] == number || (from.v <= p.v) == (to.v <= p.v)) return false;
    const double u = to.u + (p.v - to.v) * (from.u - to.u) / (from.v - to.v);
    if (u > p.u) crossed.push_back(owner_[edge]);
    return false;
  });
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

TessError FlatContours::classify_contours() {
  const auto area = [&](int32_t number) { return contours_[number].area; };
  vec<int32_t> order(contours_.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), area);
  for (const int32_t number : order) {
    const vec<int32_t> around = contours_around(number);
    if (around.size() % 2 == 0) {
      outlines_.push_back(number);
      continue;
    }
    Contour &outline = contours_[*std::ranges::min_element(around, std::less(), area)];
    if (outline.clockwise == contours_[number].clockwise) return TessError::contours_meet;
    outline.holes.insert(outline.holes.begin(), number);
  }
  return TessError::none;
}

TessError FlatContours::check() {
  if (fault_ != TessError::none) return fault_;
  for (Contour &contour : contours_) {
    measure(contour);
    const TessError error = check_self_intersection(contour);
    if (error != TessError::none) return error;
    if (meets_one_before(contour)) return TessError::contours_meet;
  }
  return classify_contours();
}

}  // namespace qv
