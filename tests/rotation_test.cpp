#include "core/maths.h"
#include "support.h"

namespace qv {
namespace {

/// The rotation of a quaternion, for row vectors.
QdVector rotate(const QdQuat &q, const QdVector &v) {
  const QdVector axis = {q.x, q.y, q.z};
  const QdVector turn = cross(axis, v) * 2;
  return v + turn * q.w + cross(axis, turn);
}

/// Turns a vector about the axes of an order one by one.
QdVector rotate(const char *axes, const float (&angles)[3], QdVector v) {
  for (int i = 0; i < 3; ++i) {
    QdVector axis = {0, 0, 0};
    component(axis, axes[i] - 'x') = 1;
    v = transform_position(v, make_axis_rotation_matrix(axis, angles[i]));
  }
  return v;
}

void expect_near(const QdVector &a, const QdVector &b) {
  EXPECT_NEAR(a.x, b.x, 2e-6f);
  EXPECT_NEAR(a.y, b.y, 2e-6f);
  EXPECT_NEAR(a.z, b.z, 2e-6f);
}

// The order in which the three angles apply to a static frame. A rotating frame takes the last
// first.
constexpr const char *kStaticAxes[] = {"xyz", "xyx", "xzy", "xzx", "yzx", "yzy",
                                       "yxz", "yxy", "zxy", "zxz", "zyx", "zyz"};

TEST(Euler, AllOrdersAgreeWithSingleRotationsAndConvertBack) {
  const QdVector probe = {0.3f, -0.5f, 0.8f};
  const float middles[] = {0.5f, 1.4f, static_cast<float>(M_PI / 2), 0};
  for (int order = 0; order < 24; ++order) {
    for (const float middle : middles) {
      SCOPED_TRACE(testing::Message() << "order " << order << ", middle angle " << middle);
      const QdEulerAngles angles = Qv_Euler_(0.3f, middle, -0.7f, order);
      EXPECT_EQ(angles.w, order);
      const bool rotating = order & 1, repeats = order & 2;
      const QdVector expected = rotating
                                    ? rotate(kStaticAxes[order / 2], {-0.7f, middle, 0.3f}, probe)
                                    : rotate(kStaticAxes[order / 2], {0.3f, middle, -0.7f}, probe);

      QdMatrix m;
      Qv_Euler_To_QdMatrix(angles, &m);
      expect_near(transform_position(probe, matrix_transpose(m)), expected);
      const QdQuat q = Qv_Euler_To_Quat(angles);
      expect_near(rotate(q, probe), expected);

      // Other angles may come back, but they mean the same rotation.
      for (const QdEulerAngles &back :
           {Qv_Euler_From_QdMatrix(&m, order), Qv_Euler_From_Quat(q, order)}) {
        QdMatrix again;
        Qv_Euler_To_QdMatrix(back, &again);
        expect_near(transform_position(probe, matrix_transpose(again)), expected);
        if (middle == 0.5f && !repeats)
          expect_near({back.x, back.y, back.z}, {0.3f, middle, -0.7f});
      }
    }
  }
  EXPECT_EQ(Qv_Euler_From_Quat({0, 0, 0, 0}, 0).x, 0);
}

TEST(Random, DrawsTheSequenceThatTexturesDependOn) {
  RandomSeeds seeds;
  EXPECT_NEAR(random_wichmann_hill(seeds), 0.6884366f, 1e-6f);
  EXPECT_EQ(seeds.s3, 18509);
  EXPECT_NEAR(random_wichmann_hill(seeds), 0.3573862f, 1e-6f);
  EXPECT_EQ(seeds.s1, 29241);
}

}  // namespace
}  // namespace qv
