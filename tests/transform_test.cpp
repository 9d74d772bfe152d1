/*
 * Checks that transformations commanded by name reach the right matrices, and that refused ones
 * leave them untouched. The fixture makes two instances, one of them scaled by 2; the tests send
 * commands through the public interface, then move a point through the resulting matrix and
 * compare. Reports come as labels and reading them clears them, so an empty string at the end of a
 * test means none since the last look. Some tests call the matrix and box functions directly.
 */
#include "quivex/scene.h"

#include <cstring>

#include "scene/scene.h"
#include "scene/transform.h"
#include "support.h"

namespace qv {
namespace {

void expect_near(const QdVector &a, const QdVector &b) {
  EXPECT_NEAR(a.x, b.x, 1e-5f);
  EXPECT_NEAR(a.y, b.y, 1e-5f);
  EXPECT_NEAR(a.z, b.z, 1e-5f);
}

class TransformTest : public LibraryTest {
 protected:
  // Scaling a by 2 makes the side of a multiplication visible: a step of 1 along x counts 2 if it
  // comes before the scaling and 1 if it comes after. The matrix of b stays as created.
  TransformTest() {
    a = create_null_instance("a");
    b = create_null_instance("b");
    make_scale_matrix(a->matrix, {2, 2, 2}, false);
  }
  QdVector moved(const Instance *instance, const QdVector &p = {0, 0, 0}) {
    return transform_position(p, instance->matrix);
  }
  Instance *a, *b;
  const QdVector step = {1, 0, 0}, zero = {0, 0, 0};
};

TEST_F(TransformTest, MultipliesBeforeOrAfter) {
  Qv_Transform(qk_instance, "a", qk_postmultiply, qk_translate, &step, CMDEND);
  expect_near(moved(a), {1, 0, 0});
  // The new step precedes the scaling, so the origin goes to 1 * 2, and the earlier step adds 1.
  Qv_Transform(qk_instance, "a", qk_premultiply, qk_translate, &step, CMDEND);
  expect_near(moved(a), {3, 0, 0});
  EXPECT_TRUE(g_scene->change_bits & Scene::kTransformChanged);
  // Replaces the matrix; a product with the identity would have left the 3.
  Qv_Transform(qk_instance, "a", qk_matrix, &kIdentity, CMDEND);
  expect_near(moved(a), {0, 0, 0});
  EXPECT_EQ(reports(), "");
}

TEST_F(TransformTest, AppliesToAllAndToGroups) {
  append_to_group(tok::INSTANCE, "g", "b");
  Qv_Transform(qk_group, "g", qk_postmultiply, qk_translate, &step, CMDEND);
  expect_near(moved(a), {0, 0, 0});
  expect_near(moved(b), {1, 0, 0});
  // The name all reaches the world as well as a and b, so b has now moved twice.
  Qv_Transform(qk_instance, "all", qk_postmultiply, qk_translate, &step, CMDEND);
  expect_near(moved(a), {1, 0, 0});
  expect_near(moved(b), {2, 0, 0});
  expect_near(moved(g_scene->world), {1, 0, 0});
  EXPECT_EQ(reports(), "");
}

TEST_F(TransformTest, RotatesAndShears) {
  const struct {
    QdVector from, to, in, out;
  } lines[] = {
      {{1, 0, 0}, {1, 0, 1}, {2, 0, 0}, {1, 1, 0}},
      {{0, 0, 0}, {0, -1, 0}, {0, 0, 1}, {-1, 0, 0}},
      {{0, 0, 0}, {5, 0, 0}, {0, 1, 0}, {0, 0, 1}},
  };
  for (const auto &line : lines) {
    QdMatrix m = kIdentity;
    // The axis runs from the first point to the second. In the first line it stands at x = 1 along
    // z, so (2, 0, 0), one to its right, turns to (1, 1, 0), one above it.
    EXPECT_TRUE(make_rotate3d_matrix(m, 90, line.from, line.to, false));
    expect_near(transform_position(line.in, m), line.out);
  }
  const float angle = 90;
  QdMatrix m = kIdentity;
  Qv_Matrix_Append_Transform(&m, qk_postmultiply, qk_rotate, qk_zaxis, &angle, CMDEND);
  expect_near(transform_position({1, 0, 0}, m), {0, 1, 0});

  // The lengths of the two vectors do not count. At 45 degrees a point moves along x by its height
  // along y, so x becomes 1 + 2 * tan 45 = 3.
  const QdVector up = {0, 3, 0}, along = {2, 0, 0};
  const float slope = 45;
  m = kIdentity;
  Qv_Matrix_Append_Transform(&m, qk_premultiply, qk_shear, &up, &along, &slope, CMDEND);
  expect_near(transform_position({1, 2, 3}, m), {3, 2, 3});
  EXPECT_EQ(reports(), "");
}

TEST_F(TransformTest, RefusalsChangeNothing) {
  append_to_group(tok::INSTANCE, "g", "a");
  g_scene->textures.add("image");
  const QdMatrix before = a->matrix;
  // Negative zero has to count as zero although its bits differ.
  const QdVector flat = {1, -0.0f, 1};
  const float angle = 30;
  const auto refused = [&](const char *label, auto command) {
    command();
    EXPECT_EQ(reports(), label);
    // Compares bits, so even a matrix that was changed and turned back with rounding would be
    // noticed.
    EXPECT_EQ(std::memcmp(&a->matrix, &before, sizeof before), 0) << label;
  };
  refused("ERR_WRONG_TOKEN_2",
          [&] { Qv_Transform(qk_instance, "a", qk_translate, &step, CMDEND); });
  refused("ERR_0_SCALE_ARGS",
          [&] { Qv_Transform(qk_instance, "a", qk_premultiply, qk_scale, &flat, CMDEND); });
  refused("ERR_ROTATE_AXIS", [&] {
    Qv_Transform(qk_instance, "a", qk_premultiply, qk_rotate3d, &step, &step, &angle, CMDEND);
  });
  refused("ERR_SHEAR_AXIS", [&] {
    Qv_Transform(qk_instance, "a", qk_premultiply, qk_shear, &step, &zero, &angle, CMDEND);
  });
  refused("ERR_CMDEND_EXPECTED", [&] {
    Qv_Transform(qk_instance, "a", qk_premultiply, qk_translate, &step, qk_on, CMDEND);
  });
  refused("", [&] { Qv_Transform(qk_instance, "a", qk_premultiply, CMDEND); });
  refused("ERR_POSTMULT_ILLEGAL",
          [&] { Qv_Transform(qk_group, "g", qk_premultiply, qk_translate, &step, CMDEND); });
  refused("ERR_MATRIX_GRP", [&] { Qv_Transform(qk_group, "g", qk_matrix, &kIdentity, CMDEND); });
  refused("ERR_PREMULT_ALL",
          [&] { Qv_Transform(qk_instance, "all", qk_premultiply, qk_translate, &step, CMDEND); });
  refused("ERR_NO_IN_OB_L_DEF",
          [&] { Qv_Transform(qk_object, "all", qk_postmultiply, qk_translate, &step, CMDEND); });
  refused("ERR_TXTROP_ALL",
          [&] { Qv_Transform(qk_texture, "all", qk_postmultiply, qk_translate, &step, CMDEND); });
  refused("ERR_MATRIX_TXTR",
          [&] { Qv_Transform(qk_texture, "image", qk_postmultiply, qk_translate, &step, CMDEND); });
  refused("ERR_MATRIX_ABORT",
          [&] { Qv_Transform(qk_light, "x", qk_postmultiply, qk_translate, &step, CMDEND); });
  refused("ERR_BAD_TOKEN",
          [&] { Qv_Transform(qk_camera, "a", qk_postmultiply, qk_translate, &step, CMDEND); });
}

TEST_F(TransformTest, TexturesKeepTheirInverseAndClass) {
  Texture &marble = g_scene->textures.add("marble");
  marble.procedural = true;
  const QdVector twice = {2, 2, 2};
  const float angle = 30;
  Qv_Transform(qk_texture, "marble", qk_postmultiply, qk_translate, &step, CMDEND);
  EXPECT_EQ(marble.transform->matrix_class, MatrixClass::translation);
  Qv_Transform(qk_texture, "marble", qk_postmultiply, qk_scale, &twice, CMDEND);
  EXPECT_EQ(marble.transform->matrix_class, MatrixClass::scale_translation);

  const QdVector p = {1, 2, 3};
  const TextureTransform &t = *marble.transform;
  // The step comes first, then the scaling: ((1, 2, 3) + (1, 0, 0)) * 2 = (4, 4, 6). The inverse
  // halves and then steps back, so its x is 1 / 2 - 1 = -0.5.
  expect_near(transform_position(p, t.matrix), {4, 4, 6});
  expect_near(transform_position(p, t.inverse), {-0.5f, 1, 1.5f});

  Qv_Transform(qk_texture, "marble", qk_postmultiply, qk_rotate, qk_zaxis, &angle, CMDEND);
  EXPECT_EQ(marble.transform->matrix_class, MatrixClass::general);
  EXPECT_EQ(update_matrix_classification(tok::ROTATE, MatrixClass::scale), MatrixClass::linear);
  EXPECT_EQ(update_matrix_classification(tok::TRANSLATE, MatrixClass::linear),
            MatrixClass::general);
  EXPECT_EQ(reports(), "");
}

TEST_F(TransformTest, BoundingBoxes) {
  std::optional<BoundingBox> box;
  extend_box(box, {1, 2, 3});
  extend_box(box, {0, 5, 3});
  expect_near(box->minimum, {0, 2, 3});
  expect_near(box->maximum, {1, 5, 3});

  QdMatrix turn = kIdentity;
  make_rotate_matrix(turn, tok::Z_AXIS, 45, false);
  const BoundingBox turned = transform_box({{0, 0, 0}, {1, 1, 1}}, turn);
  // The unit square turned onto its corner is as wide as its diagonal, and a turn about z leaves
  // the height at 1.
  expect_near(turned.maximum - turned.minimum, {std::sqrt(2.0f), std::sqrt(2.0f), 1});

  Object &object = *create_null_object("o");
  EXPECT_TRUE(set_object_box("o", {0, 0, 0}, {0, 0, 0}));
  // A minimum above the maximum is refused and the box set before survives. Equal corners, as
  // above, are a valid box.
  EXPECT_FALSE(set_object_box("o", {1, 0, 0}, {0, 0, 0}));
  EXPECT_EQ(reports(), "ERR_BB_MIN_MAX");
  expect_near(object.bounding_box->minimum, {0, 0, 0});
}

}  // namespace
}  // namespace qv
