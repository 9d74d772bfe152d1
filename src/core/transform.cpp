// The elementary transformations: their matrices, and what they make of a texture matrix's class.
#include "core/maths.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr double kRadians = 0.017453292f;

void combine(QdMatrix &target, const QdMatrix &operation, bool premultiply) {
  target = premultiply ? matrix_multiply(operation, target) : matrix_multiply(target, operation);
}

}  // namespace

void make_translate_matrix(QdMatrix &target, const QdVector &offset, bool premultiply) {
  QdMatrix operation = kIdentity;
  operation.m[3][0] = offset.x;
  operation.m[3][1] = offset.y;
  operation.m[3][2] = offset.z;
  combine(target, operation, premultiply);
}

void make_scale_matrix(QdMatrix &target, const QdVector &factors, bool premultiply) {
  QdMatrix operation = kIdentity;
  operation.m[0][0] = factors.x;
  operation.m[1][1] = factors.y;
  operation.m[2][2] = factors.z;
  combine(target, operation, premultiply);
}

void make_rotate_matrix(QdMatrix &target, Code axis, float angle, bool premultiply) {
  QdVector direction;
  switch (axis) {
    case tok::X_AXIS:
      direction = {1, 0, 0};
      break;
    case tok::Y_AXIS:
      direction = {0, 1, 0};
      break;
    case tok::Z_AXIS:
      direction = {0, 0, 1};
      break;
    default:
      return;
  }
  combine(target, make_axis_rotation_matrix(direction, angle * kRadians), premultiply);
}

bool make_line_rotation_matrix(float angle, const QdVector &point1, const QdVector &point2,
                               QdMatrix &out) {
  QdVector direction;
  if (vector_direction_distance(point2, point1, direction) < 0) return false;
  out = make_axis_rotation_matrix(direction, angle * kRadians);
  const QdVector shift = point1 - transform_position(point1, out);
  out.m[3][0] = shift.x;
  out.m[3][1] = shift.y;
  out.m[3][2] = shift.z;
  return true;
}

bool make_rotate3d_matrix(QdMatrix &target, float angle, const QdVector &point1,
                          const QdVector &point2, bool premultiply) {
  QdMatrix operation;
  if (!make_line_rotation_matrix(angle, point1, point2, operation)) {
    report(Severity::error, "ERR_ROTATE_AXIS", running_command());
    return false;
  }
  combine(target, operation, premultiply);
  return true;
}

bool shear_matrix(QdMatrix &target, const QdVector &reference, const QdVector &direction,
                  float angle, bool premultiply) {
  QdVector axis = reference, along = direction;
  if (vector_normalize_length(axis) < 0) {
    report(Severity::error, "ERR_SHEAR_AXIS", "shear_matrix()", 1);
    return false;
  }
  if (vector_normalize_length(along) < 0) {
    report(Severity::error, "ERR_SHEAR_AXIS", "shear_matrix()", 2);
    return false;
  }
  // A point moves along the direction by its height over the plane that the direction lies in.
  const QdVector height = cross(cross(along, axis), along);
  const float slope = static_cast<float>(std::tan(angle * kRadians));
  QdMatrix operation = kIdentity;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      operation.m[i][j] += slope * component(height, i) * component(along, j);
    }
  }
  combine(target, operation, premultiply);
  return true;
}

MatrixClass update_matrix_classification(Code operation, MatrixClass old) {
  using enum MatrixClass;
  const bool moves = old == translation || old == scale_translation;
  switch (operation) {
    case tok::TRANSLATE:
      if (old == identity) return translation;
      if (old == scale) return scale_translation;
      return old == linear ? general : old;
    case tok::SCALE:
      if (old == identity) return scale;
      return old == translation ? scale_translation : old;
    case tok::ROTATE:
      return moves || old == general ? general : linear;
    case tok::ROTATE3D:
    case tok::SHEAR:
      return general;
    default:
      report_unknown_code("update_matrix_classification");
      return general;
  }
}

}  // namespace qv
