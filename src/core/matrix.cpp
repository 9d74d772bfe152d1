/*
 * Works on 4 x 4 matrices for row vectors: the upper three rows hold the linear part and row 3 the
 * translation. matrix_invert builds on matrix_adjoint_det, while matrix_decompose takes a matrix
 * apart into scale, shear, angles and translation. The Qv_ functions at the end hand their
 * pointers to these helpers without a test for null. Inputs are copied, or results built apart
 * from them, so one matrix may serve as both input and output.
 */
#include <cstdio>

#include "core/maths.h"
#include "core/output.h"

namespace qv {

// As vectors are rows, the product applies a first and b second.
QdMatrix matrix_multiply(const QdMatrix &a, const QdMatrix &b) {
  QdMatrix out;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      out.m[i][j] = a.m[i][0] * b.m[0][j] + a.m[i][1] * b.m[1][j] + a.m[i][2] * b.m[2][j] +
                    a.m[i][3] * b.m[3][j];
    }
  }
  return out;
}

QdMatrix matrix_transpose(const QdMatrix &m) {
  QdMatrix out;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) out.m[j][i] = m.m[i][j];
  }
  return out;
}

float matrix_adjoint_det(const QdMatrix &m, QdMatrix &adjoint) {
  // The copy lets adjoint be the same matrix as m.
  const QdMatrix in = m;
  // Row 3 and column 3 keep these values, since the loops write the upper 3 x 3 part only.
  adjoint = kIdentity;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      // With the rows and columns taken in turn, the cofactor's sign comes out by itself.
      const int r1 = (j + 1) % 3, r2 = (j + 2) % 3, c1 = (i + 1) % 3, c2 = (i + 2) % 3;
      // A product of two floats is exact in double, so just the difference and the cast round.
      adjoint.m[i][j] = static_cast<float>(double{in.m[r1][c1]} * in.m[r2][c2] -
                                           double{in.m[r1][c2]} * in.m[r2][c1]);
    }
  }
  // Row 0 times column 0 of the adjoint is the determinant. For a diagonal of 2, 3, 4 the adjoint
  // starts with 3 * 4 = 12, and 2 * 12 = 24.
  return static_cast<float>(double{in.m[0][0]} * adjoint.m[0][0] +
                            double{in.m[0][1]} * adjoint.m[1][0] +
                            double{in.m[0][2]} * adjoint.m[2][0]);
}

bool matrix_invert(const QdMatrix &m, QdMatrix &inverse) {
  // Read before matrix_adjoint_det writes to inverse, which may be m itself.
  const QdVector translation = {m.m[3][0], m.m[3][1], m.m[3][2]};
  const double determinant = matrix_adjoint_det(m, inverse);
  // The negated comparison refuses NaN too. On false, inverse already holds the adjoint and not
  // its former values.
  if (!(std::abs(determinant) >= 1e-30)) return false;
  const double scale = 1 / determinant;
  for (int j = 0; j < 3; ++j) {
    for (int i = 0; i < 3; ++i) inverse.m[i][j] = static_cast<float>(inverse.m[i][j] * scale);
    // The new translation is the old one sent through the inverted linear part and negated, so
    // column j has to be scaled first.
    inverse.m[3][j] = -(translation.x * inverse.m[0][j] + translation.y * inverse.m[1][j] +
                        translation.z * inverse.m[2][j]);
  }
  return true;
}

// The axis must have length 1, and the angle is in radians. A quarter turn about z gives row 0 the
// values (0, 1, 0), so it carries x to y.
QdMatrix make_axis_rotation_matrix(const QdVector &axis, double angle) {
  const double x = axis.x, y = axis.y, z = axis.z;
  const double c = std::cos(angle), s = std::sin(angle), t = 1 - c;
  const auto f = [](double value) { return static_cast<float>(value); };
  return {{{f(x * x + (1 - x * x) * c), f(t * x * y + s * z), f(t * x * z - s * y), 0},
           {f(t * x * y - s * z), f(y * y + (1 - y * y) * c), f(t * y * z + s * x), 0},
           {f(t * x * z + s * y), f(t * y * z - s * x), f(z * z + (1 - z * z) * c), 0},
           {0, 0, 0, 1}}};
}

MatrixParts matrix_decompose(const QdMatrix &m) {
  constexpr double kDegrees = 57.29577951308232;
  const auto row = [&](int i) { return QdVector{m.m[i][0], m.m[i][1], m.m[i][2]}; };
  QdVector r0 = row(0), r1 = row(1), r2 = row(2);
  MatrixParts parts;
  parts.translation = row(3);

  // What is left of the rows without their lengths and slants are the axes of the rotation. A row
  // of which only rounding errors are left has the scale -1, so the divisions are safe.
  const auto take_length = [&](QdVector &rest, int i) {
    constexpr float kRounding = 1e-6f;
    QdVector whole = row(i);
    const float length = vector_normalize_length(rest);
    // The limit is relative to the row's full length, so small matrices are not taken for flat
    // ones. Normalizing changes its argument, hence the copy in whole.
    if (length > kRounding * vector_normalize_length(whole)) return length;
    rest = {0, 1, 0};
    return -1.0f;
  };
  QdVector &scale = parts.scale, &shear = parts.shear;
  scale.x = take_length(r0, 0);
  // The shear is measured along the unit axis r0 and later divided by the scale of its own row.
  // Rows (2, 0, 0) and (3, 4, 0) give shear 3, leave (0, 4, 0) with scale 4, and end with shear 3
  // / 4 = 0.75.
  shear.x = dot(r0, r1);
  r1 = r1 - r0 * shear.x;
  scale.y = take_length(r1, 1);
  shear.x /= scale.y;
  shear.y = dot(r0, r2);
  shear.z = dot(r1, r2);
  r2 = r2 - (r0 * shear.y + r1 * shear.z);
  scale.z = take_length(r2, 2);
  shear.y /= scale.z;
  shear.z /= scale.z;
  // A negative triple product means a mirrored set of axes, which no angles can express. Negating
  // three axes and three scales makes it a rotation and leaves their products, and so the shears,
  // as they were.
  if (dot(r0, cross(r1, r2)) < 0) {
    scale = -scale;
    r0 = -r0;
    r1 = -r1;
    r2 = -r2;
  }

  // Row 0 of the rotation is (cos y cos z, cos y sin z, -sin y), for turns about x, then y, then
  // z. As cos_y is not negative, y lies between -90 and 90 degrees.
  const double cos_y = std::hypot(r0.x, r0.y);
  const double y = std::atan2(-r0.z, cos_y);
  // With cos y near 0, x and z turn about the same line, so z is set to 0 and x takes the whole
  // turn.
  const double z = cos_y > 1e-6 ? std::atan2(r0.y, r0.x) : 0;
  // Near the poles the z column is all rounding errors. There x is what the other angles leave.
  const double cz = std::cos(z), sz = std::sin(z);
  const double x = cos_y > 0.1 ? std::atan2(r1.z, r2.z)
                               : std::atan2(sz * r2.x - cz * r2.y, cz * r1.y - sz * r1.x);
  parts.rotation = {static_cast<float>(x * kDegrees), static_cast<float>(y * kDegrees),
                    static_cast<float>(z * kDegrees)};
  return parts;
}

std::string matrix_text(const QdMatrix &m, int indent) {
  std::string text;
  for (const auto &row : m.m) {
    // A negative indent would become a huge count, so it is skipped like 0.
    if (indent > 0) text.append(indent, '\t');
    for (const float value : row) {
      char number[32];
      // snprintf returns the length that append needs. Three significant digits, a sign and an
      // exponent stay far below 32 characters.
      text.append(number, std::snprintf(number, sizeof number, "%-8.3g ", value));
    }
    text += '\n';
  }
  return text;
}

void matrix_print(const QdMatrix &m) {
  print_text("%s", matrix_text(m, 3).c_str());
}

}  // namespace qv

using namespace qv;

void Qv_Matrix_Identity(QdMatrix *m) {
  *m = kIdentity;
}

void Qv_Matrix_Display(const QdMatrix *m, QdShort indent) {
  print_text("%s", matrix_text(*m, indent).c_str());
}

void Qv_Matrix_Copy(const QdMatrix *source, QdMatrix *destination) {
  *destination = *source;
}

void Qv_Matrix_Create_Axis_Rotation(QdFloat angle, const QdVector *axis, QdMatrix *out) {
  // Normalizing works in place, so the caller's axis is copied. A negative length means that it
  // has no direction, and the result is then the identity.
  QdVector unit = *axis;
  *out = vector_normalize_length(unit) < 0 ? kIdentity : make_axis_rotation_matrix(unit, angle);
}

QdFloat Qv_Matrix_Adjoint(const QdMatrix *m, QdMatrix *adjoint) {
  return matrix_adjoint_det(*m, *adjoint);
}

QdInt Qv_Matrix_Invert(const QdMatrix *m, QdMatrix *inverse) {
  // Gives 1 on success and 0 for a matrix without a usable inverse.
  return matrix_invert(*m, *inverse);
}

void Qv_Matrix_Transpose(const QdMatrix *m, QdMatrix *out) {
  *out = matrix_transpose(*m);
}

void Qv_Matrix_Decompose(const QdMatrix *m, QdVector *scale, QdVector *shear, QdVector *rotation,
                         QdVector *translation) {
  const MatrixParts parts = matrix_decompose(*m);
  *scale = parts.scale;
  *shear = parts.shear;
  *rotation = parts.rotation;
  *translation = parts.translation;
}

// A nonzero order applies a first, and 0 applies b first.
void Qv_Matrix_Multiply(QdShort order, const QdMatrix *a, const QdMatrix *b, QdMatrix *out) {
  *out = order ? matrix_multiply(*a, *b) : matrix_multiply(*b, *a);
}
