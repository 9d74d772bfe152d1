// Vectors, polygons and matrices. Points are row vectors: p' = p M.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <string>

#include "core/vocabulary.h"
#include "quivex/core.h"

namespace qv {

// --- vectors ------------------------------------------------------------------------------------

inline QdVector operator+(const QdVector &a, const QdVector &b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline QdVector operator-(const QdVector &a, const QdVector &b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline QdVector operator-(const QdVector &v) {
  return {-v.x, -v.y, -v.z};
}
inline QdVector operator*(const QdVector &v, float s) {
  return {v.x * s, v.y * s, v.z * s};
}
inline float dot(const QdVector &a, const QdVector &b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline QdVector cross(const QdVector &a, const QdVector &b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline QdVector xyz(const QvPoint &p) {
  return {p.x, p.y, p.z};
}
inline QvPoint vector_to_point(const QdVector &v) {
  return {v.x, v.y, v.z, 1.0f};
}

inline float &component(QdVector &v, int axis) {
  return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}
inline float component(const QdVector &v, int axis) {
  return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}

inline bool is_finite(const QdVector &v) {
  return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

/// Normalises in place and answers the length, negative for a vector without a direction, which
/// becomes (0, 1, 0). Of unit vectors that should be parallel, the cross product still has a
/// direction: that of their rounding errors.
inline float vector_normalize_length(QdVector &v) {
  const double x = v.x, y = v.y, z = v.z;
  const double squared = x * x + y * y + z * z;
  if (!(squared >= 1e-60)) {  // this way round also for a NaN
    v = {0, 1, 0};
    return -1;
  }
  const double length = std::sqrt(squared);
  const double scale = 1 / length;
  v = {static_cast<float>(x * scale), static_cast<float>(y * scale), static_cast<float>(z * scale)};
  return static_cast<float>(length);
}

inline float vector_length(const QdVector &v) {
  return std::hypot(v.x, v.y, v.z);
}

/// The unit vector from b towards a; (1, 0, 0) and a negative result when they coincide.
float vector_direction_distance(const QdVector &a, const QdVector &b, QdVector &out);

// --- polygons -----------------------------------------------------------------------------------

/// A polygon's normal by Newell's method, from its edges.
class NewellNormal {
 public:
  template <class Point>
  void add_edge(const Point &p, const Point &q) {
    const double px = p.x, py = p.y, pz = p.z;
    const double x = (py - q.y) * (pz + q.z), y = (pz - q.z) * (px + q.x),
                 z = (px - q.x) * (py + q.y);
    x_ += x;
    y_ += y;
    z_ += z;
    size_ += std::abs(x) + std::abs(y) + std::abs(z);
  }

  /// The unit normal; false and (0, 0, 1) for a polygon without area.
  bool get(QdVector &out) const {
    constexpr double kRounding = 1e-13;
    const double length = std::sqrt(x_ * x_ + y_ * y_ + z_ * z_);
    if (!(length > size_ * kRounding)) {  // this way round also for a NaN
      out = {0, 0, 1};
      return false;
    }
    const double scale = 1 / length;
    out = {static_cast<float>(x_ * scale), static_cast<float>(y_ * scale),
           static_cast<float>(z_ * scale)};
    return true;
  }

 private:
  double x_ = 0, y_ = 0, z_ = 0;  ///< as long as twice the polygon's area
  double size_ = 0;               ///< of all that was added up
};

/// False and (0, 0, 1) for a polygon without area.
bool polygon_normal_newell(std::span<const QvPoint> points, QdVector &out);
float polygon_area_points(std::span<const QvPoint> points);

/// 1 or -1 for a convex polygon, by the sense of its turns in projection, else 0. Without a normal
/// the polygon's own is used.
int polygon_convexity(std::span<const QvPoint> points, const QdVector *normal = nullptr);

/// x to the power n for x at least 0; results below 1e-10 are 0.
inline float float_power_int(float x, int n) {
  constexpr double kFloor = 1e-10;
  double result = 1, square = x;
  for (; n > 0; n >>= 1) {
    if (n & 1) {
      result *= square;
      if (result < kFloor) return 0;
    }
    square *= square;
    if (square < kFloor) square = 0;
  }
  return static_cast<float>(result);
}

/// The hit of a ray with a planar polygon, no farther than `distance`, which then becomes the
/// hit's.
bool intersect_polygon(std::span<const QdVector> points, const QdVector &normal,
                       const QdVector &origin, const QdVector &direction, float &distance,
                       QdVector &hit);
bool ray_box_intersection(const QdVector &minimum, const QdVector &maximum, const QdVector &origin,
                          const QdVector &direction, QdVector &hit, float &distance);

// --- matrices -----------------------------------------------------------------------------------

inline constexpr QdMatrix kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

/// a first, then b.
QdMatrix matrix_multiply(const QdMatrix &a, const QdMatrix &b);
QdMatrix matrix_transpose(const QdMatrix &m);

/// The adjoint of the linear part; answers its determinant.
float matrix_adjoint_det(const QdMatrix &m, QdMatrix &adjoint);

/// The affine inverse; false for a singular matrix, whose adjoint is left in `inverse`.
bool matrix_invert(const QdMatrix &m, QdMatrix &inverse);

/// A right-handed rotation about a unit axis through the origin, in radians.
QdMatrix make_axis_rotation_matrix(const QdVector &axis, double angle);

/// Splits m = scale * shear * rotations about x, y and z * translation. Angles are in degrees; the
/// shear holds the parts xy, xz and yz.
struct MatrixParts {
  QdVector scale, shear, rotation, translation;
};
MatrixParts matrix_decompose(const QdMatrix &m);

/// Four lines of four numbers, behind that many tabs.
std::string matrix_text(const QdMatrix &m, int indent);
void matrix_print(const QdMatrix &m);

// Each builder multiplies its operation into the target: after it, or with `premultiply` before it.
// Angles are in degrees.
void make_translate_matrix(QdMatrix &target, const QdVector &offset, bool premultiply);
void make_scale_matrix(QdMatrix &target, const QdVector &factors, bool premultiply);
void make_rotate_matrix(QdMatrix &target, Code axis, float angle, bool premultiply);
/// False after a report when the two points of the axis coincide; the target is then unchanged.
bool make_rotate3d_matrix(QdMatrix &target, float angle, const QdVector &point1,
                          const QdVector &point2, bool premultiply);
bool shear_matrix(QdMatrix &target, const QdVector &reference, const QdVector &direction,
                  float angle, bool premultiply);
inline void matrix_postmultiply(QdMatrix &target, const QdMatrix &m) {
  target = matrix_multiply(target, m);
}
/// The right-handed rotation about the line from point1 to point2, false when they coincide.
bool make_line_rotation_matrix(float angle, const QdVector &point1, const QdVector &point2,
                               QdMatrix &out);

// --- points through matrices --------------------------------------------------------------------

/// A w of 0 is a direction; the result's w is 1.
inline QvPoint transform_point(const QvPoint &p, const QdMatrix &m) {
  return {p.x * m.m[0][0] + p.y * m.m[1][0] + p.z * m.m[2][0] + p.w * m.m[3][0],
          p.x * m.m[0][1] + p.y * m.m[1][1] + p.z * m.m[2][1] + p.w * m.m[3][1],
          p.x * m.m[0][2] + p.y * m.m[1][2] + p.z * m.m[2][2] + p.w * m.m[3][2], 1.0f};
}

/// In place; w weighs the translation and is not changed.
inline void transform_points(std::span<QvPoint> points, const QdMatrix &m) {
  for (QvPoint &p : points) {
    const float w = p.w;
    p = transform_point(p, m);
    p.w = w;
  }
}

/// A point with w = 1.
inline QdVector transform_position(const QdVector &p, const QdMatrix &m) {
  return {p.x * m.m[0][0] + p.y * m.m[1][0] + p.z * m.m[2][0] + m.m[3][0],
          p.x * m.m[0][1] + p.y * m.m[1][1] + p.z * m.m[2][1] + m.m[3][1],
          p.x * m.m[0][2] + p.y * m.m[1][2] + p.z * m.m[2][2] + m.m[3][2]};
}

/// A direction through the transposed linear part: with an inverse matrix this carries a normal.
inline QdVector transform_vector(const QdVector &v, const QdMatrix &m) {
  return {v.x * m.m[0][0] + v.y * m.m[0][1] + v.z * m.m[0][2],
          v.x * m.m[1][0] + v.y * m.m[1][1] + v.z * m.m[1][2],
          v.x * m.m[2][0] + v.y * m.m[2][1] + v.z * m.m[2][2]};
}

/// What a texture's matrix does, so that lookups can skip work.
enum class MatrixClass : uint8_t {
  identity,
  translation,
  scale,
  scale_translation,
  linear,
  general
};
MatrixClass update_matrix_classification(Code operation, MatrixClass old);

// --- random numbers -----------------------------------------------------------------------------

struct RandomSeeds {
  uint16_t s1 = 1, s2 = 10000, s3 = 3000;
};

/// The next number in 0..1 of a repeatable sequence.
float random_wichmann_hill(RandomSeeds &seeds);

// --- printing -----------------------------------------------------------------------------------

/// "(1.00 2.50 -3.00)", with the flag followed by a full stop and a new line.
void print_vector(const QdVector &v, bool end);
/// "(1 2.5 -3 1)"
void print_vector4(const QvPoint &v, bool end);

}  // namespace qv

// --- exact comparison, beside the public types ---------------------------------------------------

inline bool operator==(const QvRgba &a, const QvRgba &b) {
  return a.r == b.r && a.g == b.g && a.b == b.b && a.a == b.a;
}
inline bool operator==(const QvPoint &a, const QvPoint &b) {
  return a.x == b.x && a.y == b.y && a.z == b.z && a.w == b.w;
}
inline bool operator==(const QdMatrix &a, const QdMatrix &b) {
  return std::equal(&a.m[0][0], &a.m[0][0] + 16, &b.m[0][0]);
}
