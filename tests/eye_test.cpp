/*
 * Checks the matrices that a camera's settings lead to, and the calls that move the camera. The
 * fixture holds references to the active camera and its settings; a test changes these, then calls
 * see(), which rebuilds the view and carries a world point into eye space. Results are compared
 * with a double precision reference or with points worked out by hand. In eye space x runs to the
 * right, y up, and z is the depth, positive in front of the eye. Reported codes are compared too,
 * and reports() has to forget what it returned, since later checks expect new codes only.
 */
#include <array>
#include <numbers>
#include <random>

#include "quivex/render.h"
#include "render/camera_manipulation.h"
#include "scene/scene.h"
#include "support.h"

namespace qv {
namespace {

/// gluLookAt in double precision, but with z growing away from the eye.
QdVector look_at_reference(const Camera::Settings &camera, const QdVector &point) {
  using Vector = std::array<double, 3>;
  // Widens the first operand before subtracting, so the difference is not rounded to float.
  const auto difference = [](const QdVector &a, const QdVector &b) {
    return Vector{double{a.x} - b.x, double{a.y} - b.y, double{a.z} - b.z};
  };
  const auto cross_product = [](const Vector &a, const Vector &b) {
    return Vector{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
  };
  // Divides by the length of the axis, so the axes can be passed unnormalised. An axis of length
  // zero, as from an eye on its target or a look along look_up, has no defined result.
  const auto along = [](const Vector &v, const Vector &axis) {
    const double dot = v[0] * axis[0] + v[1] * axis[1] + v[2] * axis[2];
    return static_cast<float>(dot / std::hypot(axis[0], axis[1], axis[2]));
  };
  const Vector forward = difference(camera.look_at, camera.look_from);
  // Subtracting the zero vector merely turns look_up into doubles.
  const Vector side = cross_product(forward, difference(camera.look_up, {}));
  const Vector up = cross_product(side, forward);
  const Vector p = difference(point, camera.look_from);
  return {along(p, side), along(p, up), along(p, forward)};
}

class EyeTest : public LibraryTest {
 protected:
  /// Where the active camera sees a point.
  QdVector see(const QdVector &point) { return see(point, Follow::path); }
  // Calls look_through each time, so a change to the settings shows in the next see(). The view
  // keeps its matrices afterwards, and tests go on to use them.
  QdVector see(const QdVector &point, Follow follow) {
    view.look_through(PlacedCamera(camera, follow), kImage, follow);
    return transform_position(point, view.world_to_eye);
  }
  static void expect_near(const QdVector &a, const QdVector &b, float tolerance = 1e-4f) {
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
  }
  /// An eye on the z axis: what lies at z = 0 has the depth 10.
  void look_along_z() {
    // Leaves look_up and the other settings alone. The look runs down the z axis, so a point at z
    // has the depth 10 - z: z = 5 gives 5 and z = -30 gives 40.
    settings.look_from = {0, 0, 10};
    settings.look_at = {0, 0, 0};
  }

  static constexpr ImageSize kImage = {.width = 640, .height = 480, .frame_height = 480};
  Camera &camera = *g_scene->active_camera;
  // A reference into the scene, so even settings = {} acts on the live camera.
  Camera::Settings &settings = camera.settings;
  View view;
};

TEST_F(EyeTest, EqualsTheLookAtMatrix) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> coordinate(-20, 20);
  const auto point = [&] {
    // The braces fix the order of the three draws, so one seed gives one series of points.
    return QdVector{coordinate(random), coordinate(random), coordinate(random)};
  };
  int seen = 0;
  while (seen < 500) {
    settings.look_from = point();
    settings.look_at = point();
    settings.look_up = point();
    // Settings that check_eye refuses are drawn again without being counted, so 500 usable views
    // are compared.
    if (!check_eye(settings)) continue;
    ++seen;
    const QdVector p = point(), eye = see(p);
    expect_near(eye, look_at_reference(settings, p));
    expect_near(transform_position(eye, view.eye_to_world), p);
  }
}

TEST_F(EyeTest, AnAttachedCameraRidesOnItsInstance) {
  for (const char *name : {"cart", "seat"}) create_null_instance(name);
  Instance &cart = *find_instance("cart"), &seat = *find_instance("seat");
  attach_child(tok::INSTANCE, "world", "cart");
  attach_child(tok::INSTANCE, "cart", "seat");
  make_rotate_matrix(cart.matrix, tok::Y_AXIS, 70, false);
  make_translate_matrix(cart.matrix, {5, 0, -3}, false);
  // Large enough to leave the up vector very short.
  make_scale_matrix(seat.matrix, {5000, 5000, 5000}, false);
  settings.look_up = {0, 1, 1};
  attach_camera("default", "seat");

  const QdVector local = {1, 2, 3};
  // The cart is only turned and shifted, which changes no distance in eye space, so the seat's
  // scale is all that remains of the path. The depth comes to about 69,000, where neighbouring
  // floats lie 0.008 apart; hence the tolerance of 0.05 below.
  const QdVector expected = look_at_reference(settings, local) * 5000;
  // The innermost matrix comes first: a point goes from the seat to the cart and then to the
  // world.
  const QdMatrix path = matrix_multiply(seat.matrix, cart.matrix);
  expect_near(see(transform_position(local, path)), expected, 0.05f);
  EXPECT_EQ(reports(), "");

  detach_child("cart");
  // With the cart cut off from the world, the camera is placed by the seat's own matrix alone, and
  // the broken path is reported.
  expect_near(see(transform_position(local, seat.matrix)), expected, 0.05f);
  EXPECT_EQ(reports(), "ERR_INST_CAM_UNACCESS");

  // Following its own matrix, the camera needs no path to the world, so the same detached seat
  // gives no report.
  see(local, Follow::own_matrix);
  EXPECT_EQ(reports(), "");
}

TEST_F(EyeTest, Twists) {
  look_along_z();
  expect_near(see({1, 0, 0}), {1, 0, 10});
  settings.twist = 90;
  expect_near(see({1, 0, 0}), {0, -1, 10});
}

TEST_F(EyeTest, MirrorsTheWorld) {
  look_along_z();
  // Compares the mirrored view of a point with the plain view of its image. The mirror has to be
  // reset first, because the previous call leaves it enabled.
  const auto expect_mirrored = [&](const CameraMirror &invert, const QdVector &point,
                                   const QdVector &image) {
    settings.invert.reset();
    const QdVector expected = see(image);
    settings.invert = invert;
    settings.invert->enabled = true;
    expect_near(see(point), expected);
  };
  // The y_point lies in the mirror's plane: (0, 0, 1) in the plane y = 0 here, (1, 1, 0) in the
  // plane z = 0 below.
  const CameraMirror floor = {.y_point = {0, 0, 1}};
  expect_mirrored(floor, {0, -5, 0}, {0, 5, 0});
  const CameraMirror slanted = {.y_point = {1, 1, 0}};
  expect_mirrored(slanted, {0, 0, -3}, {0, 0, 3});

  Instance &pool = *create_null_instance("pool");
  attach_child(tok::INSTANCE, "world", "pool");
  make_translate_matrix(pool.matrix, {0, 2, 0}, false);
  CameraMirror water = floor;
  water.attached_to = &pool;
  // The pool lifts the plane to y = 2. A point at y = -1 is 3 below it, so its image is 3 above,
  // at y = 5.
  expect_mirrored(water, {1, -1, 2}, {1, 5, 2});
  EXPECT_EQ(reports(), "");

  // A carrier that is flattened to a line leaves no plane, and so no mirror.
  make_scale_matrix(pool.matrix, {1, 0, 0}, false);
  expect_mirrored(water, {1, 5, 2}, {1, 5, 2});
  EXPECT_EQ(reports(), "ERR_INVERT_CAM_ORIGIN");
  detach_child("pool");
  // The pool's matrix is still flat, so its missing path to the world and the missing plane are
  // both reported.
  see({});
  EXPECT_EQ(reports(), "ERR_INVERT_ACCESS ERR_INVERT_CAM_ORIGIN");
}

TEST_F(EyeTest, JittersByPixelsAndAcrossTheLens) {
  look_along_z();
  settings.viewport = {.left = 0.25f, .right = 0.75f};
  // Goes through see() first, so that projection and view both follow the latest settings. Scaling
  // by the image size turns the result into pixels, the unit of the subpixel shifts.
  const auto image_of = [&](const QdVector &point) {
    const QdVector eye = see(point);
    view.project_into(settings, kImage);
    const QvPoint ndc = view.to_ndc(vector_to_point(eye));
    return QdVector{ndc.x * static_cast<float>(kImage.width),
                    ndc.y * static_cast<float>(kImage.height), 0};
  };
  // The depths are 5 and 40. A subpixel shift must move both images equally, while the lens must
  // move them differently.
  const QdVector near_point = {1, 2, 5}, far_point = {1, 2, -30};
  for (const Code projection : {tok::PERSPECTIVE, tok::ORTHOGRAPHIC}) {
    settings.projection = projection;
    settings.drt.reset();
    const QdVector near_image = image_of(near_point), far_image = image_of(far_point);
    settings.drt = {.subpixel_x = 0.5f, .subpixel_y = -0.25f};
    expect_near(image_of(near_point) - near_image, {0.5f, -0.25f, 0}, 1e-3f);
    expect_near(image_of(far_point) - far_image, {0.5f, -0.25f, 0}, 1e-3f);
  }

  settings.projection = tok::PERSPECTIVE;
  settings.drt.reset();
  const QdVector near_image = image_of(near_point), far_image = image_of(far_point);
  // The focal distance is the near point's depth, so that point keeps its place on the image while
  // the eye moves across the lens.
  settings.drt = {.lens_x = 1, .focal_distance = 5, .fstop = 2};
  expect_near(image_of(near_point), near_image, 1e-3f);
  // The eye has moved by the lens radius of 10 / (2 * 2).
  expect_near(see({0, 0, 10}), {-2.5f, 0, 0});
  EXPECT_GT(std::abs(image_of(far_point).x - far_image.x), 1);

  // Zero in either field turns the lens off: the far point stays where it was although lens_x is
  // set.
  for (float CameraJitter::*field : {&CameraJitter::focal_distance, &CameraJitter::fstop}) {
    settings.drt = {.lens_x = 1};
    (*settings.drt).*field = 0;
    expect_near(image_of(far_point), far_image, 1e-3f);
  }
}

TEST_F(EyeTest, ABadEyeLeavesTheView) {
  // In the bad rows look_up is parallel to the line of sight, the eye is on its target, look_up is
  // zero, or the eye is at infinity. In the last row look_up is 0.26 radians, about 15 degrees,
  // off the line of sight, which is enough to be accepted.
  const struct {
    QdVector from, at, up;
    const char *labels;
  } cases[] = {
      {{0, 10, 0}, {0, 0, 0}, {0, 1, 0}, "ERR_EYEUP2CLOSE2SV_2 ERR_EYEUP2CLOSE2SV"},
      {{1, 2, 3}, {1, 2, 3}, {0, 1, 0}, "ERR_EYE2CLOSE2COE_2 ERR_EYE2CLOSE2COE"},
      {{0, 10, 0}, {0, 0, 0}, {0, 0, 0}, "ERR_EYEVECTOOSHORT_2 ERR_EYEVECTOOSHORT"},
      {{INFINITY, 0, 0}, {0, 0, 0}, {0, 1, 0}, "ERR_EYEUP2CLOSE2SV_2 ERR_EYEUP2CLOSE2SV"},
      {{0, 10, 0}, {0, 0, 0}, {std::sin(0.26f), std::cos(0.26f), 0}, ""},
  };
  const QdVector before = see({1, 2, 3});
  for (const auto &c : cases) {
    settings.look_from = c.from;
    settings.look_at = c.at;
    settings.look_up = c.up;
    check_eye(settings);
    const QdVector after = see({1, 2, 3});
    EXPECT_EQ(reports(), c.labels);
    // A refused eye must leave the old matrices in place, so the points agree exactly. The good
    // row has to stay last: it changes the view, and a bad row after it would no longer match the
    // first one.
    if (*c.labels) expect_near(after, before, 0);
  }
}

// --- moving the eye -----------------------------------------------------------------------------

TEST_F(EyeTest, ManipulatesTheCamera) {
  const QdVector forward = {0, 0, -17}, too_far = {0, 0, -17.5f}, moved = {1, 2, 3};
  const float quarter = 90, none = 0;
  const auto start = [&] {
    settings = {};
    look_along_z();
  };
  const auto length = [](const QdVector &v) { return std::sqrt(dot(v, v)); };

  Qv_Manipulate_Camera("default", qk_dolly, qk_lookfrom, &forward, CMDEND);
  // Negative z is forward. The default eye is at (10, 10, 10), 17.32 from its target, so a dolly
  // of 17 leaves 0.32. The 17.5 tried next would pass the target, and the eye stays put.
  EXPECT_NEAR(length(settings.look_from), std::sqrt(300.0f) - 17, 1e-4f);
  settings = {};
  Qv_Manipulate_Camera("default", qk_dolly, qk_lookfrom, &too_far, CMDEND);
  EXPECT_EQ(settings.look_from.x, 10);
  start();
  Qv_Manipulate_Camera("default", qk_dolly, qk_both, &moved, CMDEND);
  expect_near(settings.look_from, {1, 2, 13});
  expect_near(settings.look_at, {1, 2, 3});

  start();
  Qv_Manipulate_Camera("default", qk_orbit, &quarter, &none, CMDEND);
  expect_near(settings.look_from, {10, 0, 0});
  expect_near(settings.look_at, {0, 0, 0});
  expect_near(settings.look_up, {0, 1, 0});
  start();
  Qv_Manipulate_Camera("default", qk_orbit, &none, &quarter, CMDEND);
  expect_near(settings.look_from, {0, -10, 0});
  start();
  // The order shows in the result: the first turn brings the eye to (10, 0, 0), and the second,
  // about the x axis, leaves it there and tips look_up from y to z. The other way round the eye
  // would end at (0, -10, 0).
  Qv_Manipulate_Camera("default", qk_orbit, &quarter, &quarter, CMDEND);  // sideways first
  expect_near(settings.look_from, {10, 0, 0});
  expect_near(settings.look_up, {0, 0, 1});
  start();
  Qv_Manipulate_Camera("default", qk_pan, &quarter, &none, CMDEND);
  expect_near(settings.look_from, {0, 0, 10});
  expect_near(settings.look_at, {-10, 0, 10});
  start();
  settings.look_up = {0, 3, 4};
  // Even a roll of zero rebuilds look_up: its part along the line of sight, the 4, is dropped and
  // the rest is brought to length 1.
  Qv_Manipulate_Camera("default", qk_roll, &none, CMDEND);
  expect_near(settings.look_up, {0, 1, 0});

  // The matrix takes column vectors: this one carries z to x.
  const QdMatrix z_to_x = {{{0, 0, 1, 0}, {0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 0, 1}}};
  start();
  Qv_Manipulate_Camera("default", qk_matrix, &z_to_x, CMDEND);
  expect_near(settings.look_from, {10, 0, 0});
  expect_near(settings.look_at, {0, 0, 0});
  EXPECT_EQ(reports(), "");

  start();
  // The pan lacks its second pointer and is reported, yet the roll before the separator has
  // already taken effect.
  Qv_Manipulate_Camera("default", qk_roll, &quarter, CMDSEP, qk_pan, &quarter, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_PARAMS_FLOATPTR");
  expect_near(settings.look_up, {-1, 0, 0});
}

TEST_F(EyeTest, MovesAndTurnsByWords) {
  eyetrans(camera, 5, Follow::own_matrix, tok::IN);
  // Eye and target move together by 5 along the line of sight, which is 5 / sqrt(3) on each axis.
  expect_near(settings.look_from, QdVector{1, 1, 1} * (10 - 5 / std::sqrt(3.0f)));
  expect_near(settings.look_at, QdVector{1, 1, 1} * (-5 / std::sqrt(3.0f)));

  const QdVector target = {0, 0, 0};
  const struct {
    Code direction;
    QdVector looks_at;    ///< after a quarter turn in place
    QdVector looks_from;  ///< after a quarter turn about the target
  } cases[] = {{tok::LEFT, {-10, 0, 10}, {-10, 0, 0}},
               {tok::RIGHT, {10, 0, 10}, {10, 0, 0}},
               {tok::UP, {0, 10, 10}, {0, 10, 0}},
               {tok::DOWN, {0, -10, 10}, {0, -10, 0}}};
  for (const auto &c : cases) {
    look_along_z();
    // Has to be set again before each turn, because a turn up or down carries look_up along.
    // Otherwise the eye would end up looking along it and be reported.
    settings.look_up = {0, 1, 0};
    eyerot(camera, 90, Follow::own_matrix, c.direction, nullptr);
    expect_near(settings.look_from, {0, 0, 10});
    expect_near(settings.look_at, c.looks_at);
    look_along_z();
    settings.look_up = {0, 1, 0};
    eyerot(camera, 90, Follow::own_matrix, c.direction, &target);
    expect_near(settings.look_from, c.looks_from);
    expect_near(settings.look_at, target);
    expect_near(see(target), {0, 0, 10});
  }
  EXPECT_EQ(reports(), "");
}

}  // namespace
}  // namespace qv
