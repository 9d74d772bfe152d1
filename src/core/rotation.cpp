// Euler angles and quaternions, after Ken Shoemake's "Euler Angle Conversion" (Graphics Gems IV).
//
// The matrices here are for column vectors: the library's row vectors take their transpose.
#include <cfloat>
#include <utility>

#include "core/maths.h"

namespace qv {
namespace {

/// What an order code from 0 to 23 packs.
struct EulerOrder {
  // Bit 0 of the code sets rotating, bit 1 repeats, bit 2 odd, and bits 3 and 4 choose the first
  // axis. Code 12 (binary 01100) is odd with i = 1, so j = kNext[2] = 0 and k = kNext[1] = 2: the
  // axes y, x, z.
  explicit EulerOrder(int code) {
    constexpr int kSafe[] = {0, 1, 2, 0};
    constexpr int kNext[] = {1, 2, 0, 1};
    rotating = code & 1;
    repeats = code >> 1 & 1;
    odd = code >> 2 & 1;
    i = kSafe[code >> 3 & 3];
    j = kNext[i + odd];
    k = kNext[i + 1 - odd];
  }
  // The range test comes before the cast, since converting NaN or a float too large for int is
  // undefined. Such codes fall back to order 0.
  explicit EulerOrder(float code)
      : EulerOrder(code >= 0 && code < 32 ? static_cast<int>(code) : 0) {}

  // Structured bindings below unpack these fields by position, so reordering them would silently
  // swap their meanings.
  int i, j, k;    ///< the axes; the first one is the innermost
  bool odd;       ///< the axes run against the cycle x, y, z
  bool repeats;   ///< the first axis is the last one as well
  bool rotating;  ///< the axes turn with the body
};

float to_float(double value) {
  return static_cast<float>(value);
}

}  // namespace
}  // namespace qv

using namespace qv;

QdEulerAngles Qv_Euler_(QdFloat first, QdFloat second, QdFloat third, QdInt order) {
  return {first, second, third, static_cast<float>(order)};
}

// Works with half angles about fixed axes. Order 0 with angles (0, 0, pi/2) gives about (0, 0,
// 0.707, 0.707).
QdQuat Qv_Euler_To_Quat(QdEulerAngles angles) {
  const EulerOrder order(angles.w);
  // Turning with the body equals turning about fixed axes in reverse order, so the outer angles
  // trade places.
  if (order.rotating) std::swap(angles.x, angles.z);
  // An odd order is left-handed. Flipping axis j makes it right-handed: its angle changes sign
  // here, and the result's j component below.
  if (order.odd) angles.y = -angles.y;
  const double ti = angles.x * 0.5, tj = angles.y * 0.5, th = angles.z * 0.5;
  const double ci = std::cos(ti), cj = std::cos(tj), ch = std::cos(th);
  const double si = std::sin(ti), sj = std::sin(tj), sh = std::sin(th);
  const double cc = ci * ch, cs = ci * sh, sc = si * ch, ss = si * sh;
  double axis[3], w;
  if (order.repeats) {
    axis[order.i] = cj * (cs + sc);
    axis[order.j] = sj * (cc + ss);
    axis[order.k] = sj * (cs - sc);
    w = cj * (cc - ss);
  } else {
    axis[order.i] = cj * sc - sj * cs;
    axis[order.j] = cj * ss + sj * cc;
    axis[order.k] = cj * cs - sj * sc;
    w = cj * cc + sj * ss;
  }
  if (order.odd) axis[order.j] = -axis[order.j];
  return {to_float(axis[0]), to_float(axis[1]), to_float(axis[2]), to_float(w)};
}

void Qv_Euler_To_QdMatrix(QdEulerAngles angles, QdMatrix *out) {
  const EulerOrder order(angles.w);
  const auto [i, j, k, odd, repeats, rotating] = order;
  if (rotating) std::swap(angles.x, angles.z);
  if (odd) angles = {-angles.x, -angles.y, -angles.z, angles.w};
  const double ci = std::cos(double{angles.x}), si = std::sin(double{angles.x});
  const double cj = std::cos(double{angles.y}), sj = std::sin(double{angles.y});
  const double ch = std::cos(double{angles.z}), sh = std::sin(double{angles.z});
  const double cc = ci * ch, cs = ci * sh, sc = si * ch, ss = si * sh;
  *out = kIdentity;
  auto &m = out->m;
  if (repeats) {
    m[i][i] = to_float(cj);
    m[i][j] = to_float(sj * si);
    m[i][k] = to_float(sj * ci);
    m[j][i] = to_float(sj * sh);
    m[j][j] = to_float(-cj * ss + cc);
    m[j][k] = to_float(-cj * cs - sc);
    m[k][i] = to_float(-sj * ch);
    m[k][j] = to_float(cj * sc + cs);
    m[k][k] = to_float(cj * cc - ss);
  } else {
    m[i][i] = to_float(cj * ch);
    m[i][j] = to_float(sj * sc - cs);
    m[i][k] = to_float(sj * cc + ss);
    m[j][i] = to_float(cj * sh);
    m[j][j] = to_float(sj * ss + cc);
    m[j][k] = to_float(sj * cs - sc);
    m[k][i] = to_float(-sj);
    m[k][j] = to_float(cj * si);
    m[k][k] = to_float(cj * ci);
  }
}

// The middle angle comes back within 0 to pi when the first axis repeats, otherwise within -pi/2
// to pi/2. Angles beyond that return as another triple for the same rotation: in order 0, (0, 2,
// 0) yields y = 1.14 with x and z half a turn away.
QdEulerAngles Qv_Euler_From_QdMatrix(const QdMatrix *matrix, QdInt code) {
  constexpr double kPole = 16 * FLT_EPSILON;  // below it the outer angles turn about one axis
  const auto [i, j, k, odd, repeats, rotating] = EulerOrder(code);
  const auto &m = matrix->m;
  double x, y, z = 0;
  if (repeats) {
    const double sy = std::hypot(m[i][j], m[i][k]);
    y = std::atan2(sy, m[i][i]);
    if (sy > kPole) {
      x = std::atan2(m[i][j], m[i][k]);
      z = std::atan2(m[j][i], -m[k][i]);
    } else {
      x = std::atan2(-m[j][k], m[j][j]);
    }
  } else {
    const double cy = std::hypot(m[i][i], m[j][i]);
    y = std::atan2(-m[k][i], cy);
    if (cy > kPole) {
      x = std::atan2(m[k][j], m[k][k]);
      z = std::atan2(m[j][i], m[i][i]);
    } else {
      // Only the combined outer turn is known here, so x takes it all and z stays 0. In order 0,
      // angles of 50, 90 and 20 degrees come back as 30, 90 and 0.
      x = std::atan2(-m[j][k], m[j][j]);
    }
  }
  if (odd) x = -x, y = -y, z = -z;
  if (rotating) std::swap(x, z);
  return {to_float(x), to_float(y), to_float(z), static_cast<float>(code)};
}

QdEulerAngles Qv_Euler_From_Quat(QdQuat q, QdInt order) {
  const double x = q.x, y = q.y, z = q.z, w = q.w;
  const double norm = x * x + y * y + z * z + w * w;
  // Dividing by the norm accepts quaternions of any nonzero length: (0, 0, 3, 3) gives s = 1/9 and
  // a quarter turn about z. A zero quaternion becomes the identity matrix.
  const double s = norm > 0 ? 2 / norm : 0;
  const QdMatrix m = {{{to_float(1 - s * (y * y + z * z)), to_float(s * (x * y - w * z)),
                        to_float(s * (x * z + w * y)), 0},
                       {to_float(s * (x * y + w * z)), to_float(1 - s * (x * x + z * z)),
                        to_float(s * (y * z - w * x)), 0},
                       {to_float(s * (x * z - w * y)), to_float(s * (y * z + w * x)),
                        to_float(1 - s * (x * x + y * y)), 0},
                       {0, 0, 0, 1}}};
  return Qv_Euler_From_QdMatrix(&m, order);
}
