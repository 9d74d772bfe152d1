/*
 * Tests the matrix routines by building matrices from known parts and checking what comes back.
 * compose() fixes the order in which scale, shear, rotation and translation combine, and
 * matrix_decompose() has to return parts that fit this order. Points are row vectors, so the
 * translation sits in row 3 and a later step multiplies on the right. Random inputs come from a
 * fixed seed, which makes failures repeatable.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/maths.h"

namespace qv {
namespace {

void expect_near(const QdMatrix &a, const QdMatrix &b, float tolerance) {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) EXPECT_NEAR(a.m[i][j], b.m[i][j], tolerance) << i << ' ' << j;
  }
}

void expect_near(const QdVector &a, const QdVector &b, float tolerance) {
  EXPECT_NEAR(a.x, b.x, tolerance);
  EXPECT_NEAR(a.y, b.y, tolerance);
  EXPECT_NEAR(a.z, b.z, tolerance);
}

// Appends scale, shear, the rotations about x, y and z in degrees, and then the translation, which
// is therefore neither scaled nor rotated. Changing the order breaks the round trip through
// matrix_decompose().
QdMatrix compose(const MatrixParts &parts) {
  QdMatrix m = kIdentity;
  make_scale_matrix(m, parts.scale, false);
  QdMatrix shear = kIdentity;
  // The shear terms lie below the diagonal. With row vectors, shear.x adds a share of y to x,
  // shear.y a share of z to x, and shear.z a share of z to y.
  shear.m[1][0] = parts.shear.x;
  shear.m[2][0] = parts.shear.y;
  shear.m[2][1] = parts.shear.z;
  matrix_postmultiply(m, shear);
  make_rotate_matrix(m, tok::X_AXIS, parts.rotation.x, false);
  make_rotate_matrix(m, tok::Y_AXIS, parts.rotation.y, false);
  make_rotate_matrix(m, tok::Z_AXIS, parts.rotation.z, false);
  make_translate_matrix(m, parts.translation, false);
  return m;
}

class Random {
 public:
  float operator()(float low, float high) {
    return std::uniform_real_distribution<float>(low, high)(engine_);
  }
  QdVector vector(float low, float high) {
    // Braces evaluate their elements from left to right, so the draws go to x, y and z in a fixed
    // order.
    return {(*this)(low, high), (*this)(low, high), (*this)(low, high)};
  }

 private:
  std::mt19937 engine_{1};
};

TEST(Matrix, DecomposedMatricesRecompose) {
  Random random;
  // At 90 and -90 degrees about y, the x and z rotations turn about the same line and cannot be
  // told apart. That is why the test compares recomposed matrices and not the parts.
  const float poles[] = {90, -90, 89.999f, -89.99f, 89.9f, 0, 180};
  for (int i = 0; i < 2000; ++i) {
    MatrixParts in = {random.vector(0.2f, 3), random.vector(-1, 1), random.vector(-180, 180),
                      random.vector(-9, 9)};
    // Every third round takes the next pole: i = 0, 3 and 6 use 90, -90 and 89.999, and i = 21
    // starts over.
    if (i % 3 == 0) in.rotation.y = poles[i / 3 % 7];
    // A negative scale on one axis gives a mirroring matrix, which may decompose into other signs
    // than went in.
    if (i % 5 == 0) in.scale.y = -in.scale.y;
    const QdMatrix m = compose(in);
    expect_near(compose(matrix_decompose(m)), m, 1e-5f);
    if (HasFailure()) FAIL() << "rotation " << in.rotation.x << ' ' << in.rotation.y;
  }
}

TEST(Matrix, DecomposesIntoTheExpectedParts) {
  QdMatrix mirror = kIdentity;
  mirror.m[0][0] = -1;
  // The mirror flips x alone, yet its parts negate all three axes: the half turn about x then
  // flips y and z back, which leaves (-1, 1, 1). The all-zero matrix must still give finite parts.
  const struct {
    QdMatrix m;
    MatrixParts parts;
  } cases[] = {
      {compose({{2, 3, 4}, {0, 0, 0}, {10, 20, 30}, {5, 6, 7}}),
       {{2, 3, 4}, {0, 0, 0}, {10, 20, 30}, {5, 6, 7}}},
      {mirror, {{-1, -1, -1}, {0, 0, 0}, {-180, 0, 0}, {0, 0, 0}}},
      {{}, {{-1, -1, -1}, {0, 0, 0}, {0, 0, 90}, {0, 0, 0}}},
  };
  for (const auto &c : cases) {
    MatrixParts parts;
    Qv_Matrix_Decompose(&c.m, &parts.scale, &parts.shear, &parts.rotation, &parts.translation);
    expect_near(parts.scale, c.parts.scale, 1e-5f);
    expect_near(parts.shear, c.parts.shear, 1e-5f);
    expect_near(parts.rotation, c.parts.rotation, 1e-4f);
    expect_near(parts.translation, c.parts.translation, 1e-5f);
  }
}

TEST(Matrix, InverseUndoesTheAffinePart) {
  Random random;
  for (int i = 0; i < 500; ++i) {
    QdMatrix m = compose({random.vector(0.5f, 2), random.vector(-1, 1), random.vector(-180, 180),
                          random.vector(-5, 5)});
    const QdMatrix affine = m;
    // The last column is disturbed after the affine copy was taken, and the inverse has to ignore
    // it. The inversion also runs in place.
    m.m[0][3] = 0.5f;
    m.m[3][3] = 9;
    QdMatrix inverse = m;
    ASSERT_EQ(Qv_Matrix_Invert(&inverse, &inverse), 1);
    expect_near(matrix_multiply(affine, inverse), kIdentity, 2e-5f);
  }
}

TEST(Matrix, SingularInverseLeavesTheAdjoint) {
  QdMatrix m = kIdentity, inverse;
  // The determinant is about 1e-29, tiny but not zero, so this must still count as invertible.
  make_scale_matrix(m, {1e-10f, 1e-10f, 1e-9f}, false);
  EXPECT_EQ(Qv_Matrix_Invert(&m, &inverse), 1);
  EXPECT_FLOAT_EQ(inverse.m[0][0], 1e10f);
  m = kIdentity;
  make_scale_matrix(m, {0, 2, 3}, false);
  make_translate_matrix(m, {1, 2, 3}, false);
  EXPECT_EQ(Qv_Matrix_Invert(&m, &inverse), 0);
  // With scale (0, 2, 3) the cofactors on the diagonal are 2 * 3 = 6, 0 * 3 = 0 and 0 * 2 = 0. The
  // translation row is expected to be zero, though m was moved by (1, 2, 3).
  QdMatrix adjoint = kIdentity;
  adjoint.m[0][0] = 6;
  adjoint.m[1][1] = adjoint.m[2][2] = 0;
  expect_near(inverse, adjoint, 0);
}

TEST(Matrix, MultipliesInEitherOrderAndInPlace) {
  QdMatrix move = kIdentity, grow = kIdentity, out;
  make_translate_matrix(move, {1, 0, 0}, false);
  make_scale_matrix(grow, {2, 2, 2}, false);
  // With 0 the second matrix acts first: growing and then moving leaves an offset of 1. With 1 the
  // move comes first and is doubled to 2. That second call also writes over one of its inputs.
  Qv_Matrix_Multiply(0, &move, &grow, &out);
  EXPECT_EQ(out.m[3][0], 1);
  Qv_Matrix_Multiply(1, &move, &grow, &move);
  EXPECT_EQ(move.m[3][0], 2);
}

TEST(Matrix, RotatesAboutAnAxis) {
  QdMatrix m;
  const QdVector none = {0, 0, 0}, z = {0, 0, 2};
  // An axis without length gives no direction to turn about, and the result is the identity.
  Qv_Matrix_Create_Axis_Rotation(1, &none, &m);
  expect_near(m, kIdentity, 0);
  // The angle is in radians and the axis length of 2 must not matter: 30 degrees about z take (1,
  // 0, 0) to (cos 30, sin 30, 0).
  Qv_Matrix_Create_Axis_Rotation(static_cast<float>(M_PI / 6), &z, &m);
  expect_near(transform_position({1, 0, 0}, m), {std::sqrt(0.75f), 0.5f, 0}, 1e-6f);
}

TEST(Matrix, PrintsRows) {
  // One tab, four values padded to nine characters and a newline make 38.
  EXPECT_EQ(matrix_text(kIdentity, 1).substr(0, 38), "\t1        0        0        0        \n");
}

}  // namespace
}  // namespace qv
