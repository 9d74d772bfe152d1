#include <algorithm>
#include <cmath>

#include "core/maths.h"

namespace qv {
namespace {

template <class Point>
bool newell(std::span<const Point> points, QdVector &out) {
  NewellNormal normal;
  for (size_t i = 0; i < points.size(); ++i) {
    normal.add_edge(points[i], points[i + 1 < points.size() ? i + 1 : 0]);
  }
  return normal.get(out);
}

template <class Point>
float fan_area(std::span<const Point> points, double least_squared = 0) {
  const Point &last = points.back();
  double area = 0;
  for (size_t i = 0; i + 2 < points.size(); ++i) {
    const double ax = double{points[i].x} - last.x, bx = double{points[i + 1].x} - last.x;
    const double ay = double{points[i].y} - last.y, by = double{points[i + 1].y} - last.y;
    const double az = double{points[i].z} - last.z, bz = double{points[i + 1].z} - last.z;
    const double x = ay * bz - az * by, y = az * bx - ax * bz, z = ax * by - ay * bx;
    const double squared = x * x + y * y + z * z;
    if (squared > least_squared) area += 0.5 * std::sqrt(squared);
  }
  return static_cast<float>(area);
}

/// The two axes that are left when a space is projected along a vector's largest component.
struct Projection {
  explicit Projection(const QdVector &vector) {
    const float x = std::abs(vector.x), y = std::abs(vector.y), z = std::abs(vector.z);
    const float largest = std::max({x, y, z});
    if (largest == x) {
      u = 1, v = 2;
    } else if (largest == y) {
      u = 0, v = 2;
    } else {
      u = 0, v = 1;
    }
  }
  int u, v;
};

}  // namespace

bool polygon_normal_newell(std::span<const QvPoint> points, QdVector &out) {
  const bool valid = newell(points, out);
  if (points.size() != 4) return valid;
  // The halves of a bow tie turn against each other. Rounding is all that is left of their sum, and
  // it points anywhere.
  constexpr float kUpright = 1e-6f, kNothingLeft = 1e-4f;
  const QdVector a = xyz(points[0]), side = xyz(points[1]) - a;
  const float lean = dot(out, side);
  if (valid && lean * lean <= kUpright * dot(side, side)) return true;
  const QdVector diagonal = xyz(points[2]) - a, half = cross(side, diagonal);
  const QdVector sum = half + cross(diagonal, xyz(points[3]) - a);
  if (dot(sum, sum) >= kNothingLeft * dot(half, half)) return valid;
  const QdVector rest = out;
  const bool has_half = newell(points.first(3), out);
  if (dot(out, rest) < 0) out = -out;
  return has_half;
}

float polygon_area_points(std::span<const QvPoint> points) {
  return points.size() < 3 ? 0 : fan_area(points);
}

int polygon_convexity(std::span<const QvPoint> points, const QdVector *normal) {
  QdVector own;
  if (!normal) {
    polygon_normal_newell(points, own);
    normal = &own;
  }
  const Projection axes(*normal);
  const auto at = [&](size_t i) { return xyz(points[i % points.size()]); };
  bool left = false, right = false;
  double last_v = 0;
  int changes = 0;  // between up and down: a star turns one way, but more than once round
  for (size_t i = 0; i < points.size(); ++i) {
    const QdVector a = at(i), b = at(i + 1), c = at(i + 2);
    const double in_u = double{component(b, axes.u)} - component(a, axes.u);
    const double in_v = double{component(b, axes.v)} - component(a, axes.v);
    const double out_u = double{component(c, axes.u)} - component(b, axes.u);
    const double out_v = double{component(c, axes.v)} - component(b, axes.v);
    const double turn = in_u * out_v - in_v * out_u;
    left |= turn > 0;
    right |= turn < 0;
    changes += in_v * last_v < 0;
    if (in_v != 0) last_v = in_v;
  }
  if (changes > 2) return 0;
  if (!left) return 1;
  return right ? 0 : -1;
}

// After Badouel: the hit lies inside when an odd number of the triangles (0, i, i + 1) holds it.
// All is seen along the ray, so that neighbours leave no gap between them when they aren't quite
// flat.
bool intersect_polygon(std::span<const QdVector> points, const QdVector &normal,
                       const QdVector &origin, const QdVector &direction, float &distance,
                       QdVector &hit) {
  if (points.size() < 3) return false;
  if (!(std::abs(dot(normal, direction)) >= 1e-6)) return false;

  const Projection axes(direction);
  const int along = 3 - axes.u - axes.v;
  struct Place {
    double u, v;  ///< beside the ray
    double t;     ///< along it
    Place operator-(const Place &o) const { return {u - o.u, v - o.v, t - o.t}; }
  };
  const auto seen = [&](const QdVector &p) -> Place {
    const auto offset = [&](int axis) {
      return double{component(p, axis)} - component(origin, axis);
    };
    const double t = offset(along) / component(direction, along);
    return {offset(axes.u) - t * component(direction, axes.u),
            offset(axes.v) - t * component(direction, axes.v), t};
  };
  const auto area = [](const Place &a, const Place &b) { return a.u * b.v - a.v * b.u; };

  // Neighbouring triangles share the side test of their diagonal, and a hit on it counts as on the
  // left, so that exactly one of them holds it. The polygon's own edges belong to it.
  const Place first = seen(points[0]), place = Place{} - first;
  const size_t last = points.size() - 1;
  bool inside = false;
  double t = 0;
  Place edge = seen(points[1]) - first;
  double side = area(edge, place);
  for (size_t i = 1; i < last; ++i) {
    const Place next_edge = seen(points[i + 1]) - first;
    const double next_side = area(next_edge, place);
    const double whole = area(edge, next_edge);
    const double sign = whole < 0 ? -1 : 1;
    const bool within_first = side * sign > 0 || (side == 0 && (i == 1 || sign > 0));
    const bool within_second =
        next_side * sign < 0 || (next_side == 0 && (i + 1 == last || sign < 0));
    const bool within_outer = (side - next_side) * sign <= whole * sign;
    if (whole != 0 && within_first && within_second && within_outer) {
      inside = !inside;
      t = first.t + (side * next_edge.t - next_side * edge.t) / whole;
    }
    edge = next_edge;
    side = next_side;
  }
  if (!inside || !(t >= 0 && t <= distance)) return false;
  distance = static_cast<float>(t);
  hit = origin + direction * distance;
  return true;
}

// After Woo: only the farthest of the planes that face the origin can hold the point of entry.
bool ray_box_intersection(const QdVector &minimum, const QdVector &maximum, const QdVector &origin,
                          const QdVector &direction, QdVector &hit, float &distance) {
  bool outside = false;
  int entry_axis = 0;
  float entry = -1, entry_plane = 0;
  float leave = INFINITY;
  for (int axis = 0; axis < 3; ++axis) {
    const float from = component(origin, axis), along = component(direction, axis);
    const float low = component(minimum, axis), high = component(maximum, axis);
    if (from < low || from > high) {
      outside = true;
      const float plane = from < low ? low : high;
      const float t = along != 0 ? (plane - from) / along : -1;
      if (t > entry) {
        entry = t;
        entry_axis = axis;
        entry_plane = plane;
      }
    } else if (std::abs(along) >= 1e-6) {
      leave = std::min(leave, ((along > 0 ? high : low) - from) / along);
    }
  }

  if (!outside) {
    if (!(leave <= distance) || std::isinf(leave)) return false;
    hit = origin + direction * leave;
    distance = leave;
    return true;
  }
  if (entry < 0) return false;
  QdVector place = origin + direction * entry;
  component(place, entry_axis) = entry_plane;
  for (int axis = 0; axis < 3; ++axis) {
    const float at = component(place, axis);
    if (!(at >= component(minimum, axis) && at <= component(maximum, axis))) return false;
  }
  hit = place;
  QdVector way = hit - origin;
  const float length = vector_normalize_length(way);
  distance = length < 0.001 ? 0 : length;
  return true;
}

}  // namespace qv

QdInt Qv_Compute_Normal(const QdVector *points, QdShort n, QdVector *out) {
  return qv::newell(std::span(points, n > 0 ? n : 0), *out);
}

QdFloat Qv_Compute_Polygon_Area(const QdVector *points, QdShort n) {
  constexpr double kLeastSquared = 1e-5;  // smaller triangles count as none, as hosts are promised
  return n < 3 ? -1 : qv::fan_area(std::span(points, n), kLeastSquared);
}
