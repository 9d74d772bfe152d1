// Cubic splines: their bases, curves along control points, and the directions of the surfaces made
// from them. All is computed in double precision, so that small shapes far from the origin keep
// their normals.
#pragma once

#include <span>

#include "core/maths.h"
#include "core/memory.h"

namespace qv {

struct Vector3d {
  double x = 0, y = 0, z = 0;

  Vector3d() = default;
  Vector3d(double x, double y, double z) : x(x), y(y), z(z) {}
  Vector3d(const QdVector &v) : x(v.x), y(v.y), z(v.z) {}

  Vector3d &operator+=(const Vector3d &v) {
    x += v.x, y += v.y, z += v.z;
    return *this;
  }
  QdVector to_float() const {
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
  }
};

inline Vector3d operator*(const Vector3d &v, double s) {
  return {v.x * s, v.y * s, v.z * s};
}
inline Vector3d operator+(const Vector3d &a, const Vector3d &b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline Vector3d operator-(const Vector3d &a, const Vector3d &b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline double dot(const Vector3d &a, const Vector3d &b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Vector3d cross(const Vector3d &a, const Vector3d &b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// --- bases --------------------------------------------------------------------------------------

struct SplineBasis {
  Code type = tok::BETA2;  ///< BETA, BETA2, BEZIER, CARDINAL or TENSION
  float first = 0;         ///< the bias of BETA, the tension of the others
  float second = 0;        ///< the tension of BETA
};

/// The bases that curves can have, in the order of their codes in scene files.

/// A segment with the control values p0 to p3 is [t^3 t^2 t 1] m [p0 p1 p2 p3], for t from 0 to 1.
struct BasisMatrix {
  double m[4][4];
};
BasisMatrix setup_bicubic_matrix(const SplineBasis &basis);

// --- curves -------------------------------------------------------------------------------------

/// A cubic and its derivative, evaluated at equal steps with three additions each.
struct ForwardDifferences {
  Vector3d value, first, second, third;
  Vector3d slope, slope_first, slope_second;

  void advance() {
    value += first;
    first += second;
    second += third;
    slope += slope_first;
    slope_first += slope_second;
  }
};
/// The segment of four control points, from its start in steps of that length.
ForwardDifferences spline_forward_differences(const BasisMatrix &basis, const QdVector *controls,
                                              double step);

struct CurvePoint {
  Vector3d position;
  Vector3d tangent;  ///< the derivative, per segment
};
/// The whole curve, `steps` to a segment. Fewer than 4 control points make none.
vec<CurvePoint> spline_curve(std::span<const QdVector> controls, const SplineBasis &basis,
                             int steps);

// --- directions ---------------------------------------------------------------------------------

/// Where an edge of a surface shrinks to a point, the derivatives there span no plane. Those of a
/// place next to it, towards the middle of the range from 0 to 1, do.
inline double further_in(double parameter) {
  constexpr double kStep = 1e-4;
  return parameter < 0.5 ? parameter + kStep : parameter - kStep;
}

/// Tells derivatives that vanish, where control points coincide, from those of small shapes.
class Vanishing {
 public:
  void include(const QdVector &control) {
    for (const float c : {control.x, control.y, control.z}) {
      limit_ = std::max(limit_, kRounding * std::abs(c));
    }
  }

  /// The unit vector along a derivative, or `otherwise` where it vanishes.
  QdVector direction(const Vector3d &derivative, const QdVector &otherwise) const;
  bool vanishes(const Vector3d &derivative) const {
    return dot(derivative, derivative) <= limit_ * limit_;
  }
  /// False where one vanishes or both are parallel.
  bool spans_plane(const Vector3d &a, const Vector3d &b) const;
  /// The unit vector along a x b, or (0, 1, 0) where one vanishes or both are parallel.
  QdVector normal(const Vector3d &a, const Vector3d &b) const;

 private:
  static constexpr double kRounding = 1e-9;
  double limit_ = 0;
};

}  // namespace qv
