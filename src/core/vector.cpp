#include <algorithm>

#include "core/maths.h"
#include "core/output.h"

namespace qv {

float vector_direction_distance(const QdVector &a, const QdVector &b, QdVector &out) {
  out = a - b;
  const float distance = vector_normalize_length(out);
  if (distance < 0) out = {1, 0, 0};
  return distance;
}

void print_vector(const QdVector &v, bool end) {
  print_text("(%.2f %.2f %.2f)%s", v.x, v.y, v.z, end ? ".\n" : "");
}

void print_vector4(const QvPoint &v, bool end) {
  print_text("(%g %g %g %g)%s", v.x, v.y, v.z, v.w, end ? ".\n" : "");
}

}  // namespace qv

using namespace qv;

namespace {

/// Hosts are promised that a vector shorter than 0.001 has a direction only along an axis.
float normalize_for_host(QdVector &v) {
  constexpr float kShort = 0.001f, kFloor = 1e-6f;
  const QdVector original = v;
  const float length = vector_normalize_length(v);
  if (length < 0 || length >= kShort) return length;
  for (int axis = 0; axis < 3; ++axis) {
    const float along = component(original, axis);
    const bool others_vanish = std::abs(component(original, (axis + 1) % 3)) < kFloor &&
                               std::abs(component(original, (axis + 2) % 3)) < kFloor;
    if (std::abs(along) > kFloor && others_vanish) {
      v = {0, 0, 0};
      component(v, axis) = along < 0 ? -1.0f : 1.0f;
      return std::abs(along);
    }
  }
  v = {0, 1, 0};
  return -1;
}

}  // namespace

void Qv_Vector_Scale(const QdVector *v, QdFloat s, QdVector *out) {
  *out = *v * s;
}

void Qv_Vector_Add(const QdVector *a, const QdVector *b, QdVector *out) {
  *out = *a + *b;
}

void Qv_Vector_Subtract(const QdVector *a, const QdVector *b, QdVector *out) {
  *out = *a - *b;
}

void Qv_Vector_Zero(QdVector *v) {
  *v = {0, 0, 0};
}

void Qv_Vector_Reflect(QdVector *v) {
  *v = -*v;
}

QdFloat Qv_Vector_Normalize(QdVector *v) {
  return normalize_for_host(*v);
}

QdFloat Qv_Vector_Direction(const QdVector *a, const QdVector *b, QdVector *out) {
  *out = *a - *b;
  const float distance = normalize_for_host(*out);
  if (distance < 0) *out = {1, 0, 0};
  return distance;
}

void Qv_Compute_Cross_Product(const QdVector *a, const QdVector *b, QdVector *out) {
  *out = cross(*a, *b);
}

QdFloat Qv_Compute_Power(QdFloat x, QdShort n) {
  return float_power_int(x, n);
}

void Qv_Vector_Transform(QdInt n, QdShort row_vectors, QdShort no_divide, QdShort do_x,
                         QdShort do_y, QdShort do_z, const QdVector *in, const QdMatrix *m,
                         QdVector *out) {
  const QdMatrix matrix = row_vectors ? *m : matrix_transpose(*m);
  const auto &r = matrix.m;
  for (QdInt i = 0; i < n; ++i) {
    const QdVector p = in[i];
    QdVector moved = transform_position(p, matrix);
    if (!no_divide) {
      const double w = p.x * r[0][3] + p.y * r[1][3] + p.z * r[2][3] + r[3][3];
      if (w > 0.0001 && (w < 0.9999 || w > 1.0001)) moved = moved * static_cast<float>(1 / w);
    }
    if (do_x) out[i].x = moved.x;
    if (do_y) out[i].y = moved.y;
    if (do_z) out[i].z = moved.z;
  }
}
