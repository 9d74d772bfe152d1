/*
 * Evaluates cubic splines and judges the directions derived from them. setup_bicubic_matrix()
 * turns a type and its parameters into weights, spline_forward_differences() applies them to four
 * control points, and spline_curve() moves that window along the points one at a time. Vanishing
 * turns derivatives into unit vectors, with a substitute where they are too small against a limit
 * that include() has to raise beforehand.
 */
#include "geometry/spline.h"

#include "core/report.h"

namespace qv {

namespace {

/// With a bias b and a tension t.
BasisMatrix beta_basis(double b, double t) {
  const double b2 = b * b, b3 = b2 * b;
  // Dividing by this makes the last row add up to 1. With b = 1 and t = 0 it is 12, and that row
  // becomes 1/6, 4/6, 1/6, 0, the uniform B-spline.
  const double sum = 2 * b3 + 4 * b2 + 4 * b + t + 2;
  // A file can hold the pair without a spline: its curves shrink to a point.
  const double s = sum != 0 ? 1 / sum : 0;
  return {{{-2 * b3 * s, 2 * (t + b3 + b2 + b) * s, -2 * (t + b2 + b + 1) * s, 2 * s},
           {6 * b3 * s, -3 * (t + 2 * b3 + 2 * b2) * s, 3 * (t + 2 * b2) * s, 0},
           {-6 * b3 * s, 6 * (b3 - b) * s, 6 * b * s, 0},
           {2 * b3 * s, (t + 4 * (b2 + b)) * s, 2 * s, 0}}};
}

}  // namespace

BasisMatrix setup_bicubic_matrix(const SplineBasis &basis) {
  switch (basis.type) {
    case tok::BETA:
      return beta_basis(basis.first, basis.second);
    case tok::BETA2:
      return beta_basis(1, basis.first);
    case tok::BEZIER:
      return {{{-1, 3, -3, 1}, {3, -6, 3, 0}, {-3, 3, 0, 0}, {1, 0, 0, 0}}};
    case tok::CARDINAL: {
      // Without any tension the derivative would vanish at every control point.
      const double t = std::max<double>(basis.first, 0.001f);
      // The segment runs from p1 to p2 and starts with the slope t (p2 - p0), so the curve passes
      // through its inner control points.
      return {{{-t, 2 - t, t - 2, t}, {2 * t, t - 3, 3 - 2 * t, -t}, {-t, 0, t, 0}, {0, 1, 0, 0}}};
    }
    case tok::TENSION: {
      const double t = std::max<double>(basis.first, 1e-8f);
      return {{{-t / 6, 2 - 1.5 * t, 1.5 * t - 2, t / 6},
               {t / 2, 2 * t - 3, 3 - 2.5 * t, 0},
               {-t / 2, 0, t / 2, 0},
               {t / 6, 1 - t / 3, t / 6, 0}}};
    }
    default:
      report_unknown_code("setup_bicubic_matrix()");
      return {};
  }
}

ForwardDifferences spline_forward_differences(const BasisMatrix &basis, const QdVector *controls,
                                              double step) {
  Vector3d a[4];  // of t^3, t^2, t and 1
  for (int power = 0; power < 4; ++power) {
    for (int i = 0; i < 4; ++i) a[power] += Vector3d(controls[i]) * basis.m[power][i];
  }
  const double h = step, h2 = h * h, h3 = h2 * h;
  // These are the differences of a cubic at step h, for advance() to add up. For t^3 with h = 0.5
  // they are 0.125, 0.75 and 0.75: the value goes from 0 to 0.125 and then, with first grown to
  // 0.875, to 1.
  return {.value = a[3],
          .first = a[0] * h3 + a[1] * h2 + a[2] * h,
          .second = a[0] * (6 * h3) + a[1] * (2 * h2),
          .third = a[0] * (6 * h3),
          .slope = a[2],
          .slope_first = a[0] * (3 * h2) + a[1] * (2 * h),
          .slope_second = a[0] * (6 * h2)};
}

vec<CurvePoint> spline_curve(std::span<const QdVector> controls, const SplineBasis &basis,
                             int steps) {
  vec<CurvePoint> curve;
  if (controls.size() < 4) return curve;
  // The subtraction is unsigned, so it must follow the size test. Six points make 3 segments,
  // which at 4 steps each give 13 curve points.
  const size_t segments = controls.size() - 3;
  curve.reserve(segments * steps + 1);
  const BasisMatrix matrix = setup_bicubic_matrix(basis);
  for (size_t segment = 0; segment < segments; ++segment) {
    ForwardDifferences f = spline_forward_differences(matrix, &controls[segment], 1.0 / steps);
    // Later segments start where the one before ended, so only the first adds its start; otherwise
    // every joint would appear twice.
    if (segment == 0) curve.push_back({f.value, f.slope});
    for (int i = 0; i < steps; ++i) {
      f.advance();
      curve.push_back({f.value, f.slope});
    }
  }
  return curve;
}

QdVector Vanishing::direction(const Vector3d &derivative, const QdVector &otherwise) const {
  if (vanishes(derivative)) return otherwise;
  return (derivative * (1 / std::sqrt(dot(derivative, derivative)))).to_float();
}

bool Vanishing::spans_plane(const Vector3d &a, const Vector3d &b) const {
  const Vector3d n = cross(a, b);
  // Divided by the longer length, the cross product is the distance of the shorter vector's tip
  // from the longer one's line. Comparing that with the limit rejects nearly parallel vectors as
  // well as short ones.
  return dot(n, n) > limit_ * limit_ * std::max(dot(a, a), dot(b, b));
}

QdVector Vanishing::normal(const Vector3d &a, const Vector3d &b) const {
  if (!spans_plane(a, b)) return {0, 1, 0};
  const Vector3d n = cross(a, b);
  return (n * (1 / std::sqrt(dot(n, n)))).to_float();
}

}  // namespace qv
