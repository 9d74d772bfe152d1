/*
 * Tests surfaces of revolution from the outside: the fixture turns a list of x and y pairs into a
 * primitive and hands it to the library, and the tests read back what was made of it. Most then
 * change settings on the stored primitive and capture its polygons again, so that a change has to
 * show without a new allocation. The other checks look at the bounding box, the block in a scene
 * file and the printed listing.
 */
#include "geometry/revolve.h"

#include <numbers>

#include "primitive_checks.h"

namespace {

class RevolveTest : public LibraryTest {
 protected:
  RevolveTest() { object_ = add_object("shapes"); }

  // Ownership goes to the object under definition, and the reference is to the primitive stored
  // last there.
  Revolve &add(std::initializer_list<std::pair<float, float>> profile,
               const SplineBasis &basis = {}, bool centered = false) {
    auto revolve = std::make_unique<Revolve>();
    for (const auto &[x, y] : profile) revolve->profile.push_back({x, y, 0});
    revolve->basis = basis;
    revolve->centered = centered;
    alloc_revolve(std::move(revolve));
    return static_cast<Revolve &>(*object_->primitives.back());
  }
  /// Three points in one place make the curve pass through it.
  Revolve &add_drop() {
    return add({{0, -1}, {0, -1}, {0, -1}, {2, 0}, {1, 2}, {0, 3}, {0, 3}, {0, 3}});
  }

  Object *object_;
};

}  // namespace

TEST_F(RevolveTest, ClosedProfilesMakeClosedBodies) {
  Revolve &drop = add_drop();
  drop.rotation_subdivisions = drop.spline_subdivisions = 120;
  const Polygons polygons = capture(drop);
  check_directions(polygons);

  // By discs, along the curve.
  double volume = 0;
  const vec<CurvePoint> curve = spline_curve(drop.profile, drop.basis, 400);
  for (size_t i = 1; i < curve.size(); ++i) {
    const Vector3d &a = curve[i - 1].position, &b = curve[i].position;
    // The volume of a cone cut off between radii a.x and b.x: radii 1 and 2 over a height of 3
    // give pi / 3 * 7 * 3 = 7 pi.
    volume += std::numbers::pi / 3 * (a.x * a.x + a.x * b.x + b.x * b.x) * (b.y - a.y);
  }
  EXPECT_NEAR(closed_volume(polygons), volume, volume * 0.001);
  for (const CapturedPolygon &polygon : polygons) {
    for (size_t i = 0; i < 4; ++i) {
      const QvPoint &p = polygon.vertices[i], &n = polygon.normals[i];
      // The normal's part across the y axis must not point inwards; the small slack is for
      // rounding where a point lies on the axis.
      ASSERT_GE(p.x * n.x + p.z * n.z, -1e-6);
    }
  }
}

TEST_F(RevolveTest, SubdivisionsChooseThePolygons) {
  Revolve &revolve = add({{1, 0}, {1, 1}, {2, 2}, {1, 3}, {1, 4}, {1, 5}});
  EXPECT_EQ(capture(revolve).size(), 120u);
  g_scene->opt.subdivisions.triangles = true;
  EXPECT_EQ(capture(revolve).size(), 240u);
  // Three control points are too few for a cubic span, so nothing is drawn.
  revolve.profile.resize(3);
  EXPECT_TRUE(capture(revolve).empty());
}

TEST_F(RevolveTest, BoxesHoldTheSurface) {
  const BoundingBox plain = *add({{0.5f, 0}, {2, 1}, {1, 2}, {1, 4}}).bounding_box;
  EXPECT_EQ(plain.minimum.x, -2);
  EXPECT_EQ(plain.maximum.y, 4);
  EXPECT_EQ(plain.maximum.z, 2);
  const BoundingBox wide =
      *add({{0.5f, 0}, {2, 1}, {1, 2}, {1, 4}}, {tok::CARDINAL, 0.5f}).bounding_box;
  // The plain box measures 4 both in x and y, and here it reaches 4 further on either side: -2 - 4
  // = -6, 0 - 4 = -4 and 4 + 4 = 8. A cardinal spline may swing outside its control points.
  EXPECT_EQ(wide.minimum.x, -6);
  EXPECT_EQ(wide.minimum.y, -4);
  EXPECT_EQ(wide.maximum.y, 8);

  for (const float x : {-30000.0f, 2.0f, 30000.0f}) {
    Revolve &revolve = add({{x, 0}, {x, 0}, {x, 0}, {x + 3, 1}, {x + 1, 2}}, {}, true);
    float nearest = 1e9f, farthest = 0;
    for (const CapturedPolygon &polygon : capture(revolve)) {
      for (const QvPoint &p : polygon.vertices) {
        nearest = std::min(nearest, std::hypot(p.x, p.z));
        farthest = std::max(farthest, std::hypot(p.x, p.z));
      }
    }
    // The threefold point has the least x of the profile, and centering must bring it onto the
    // axis whether x was negative, small or large.
    EXPECT_EQ(nearest, 0);
    EXPECT_GT(farthest, 1);
    EXPECT_LE(farthest, revolve.bounding_box->maximum.x);
  }
}

TEST_F(RevolveTest, BlocksOfSceneFilesComeBackTheSame) {
  Revolve &drop = add_drop();
  drop.basis = {tok::CARDINAL, 0.5f};
  drop.angle = 90;
  drop.centered = true;
  drop.rotation_subdivisions = 3;
  check_block(path("block"), *object_, 0);
}

TEST_F(RevolveTest, ListingsShowTheSettings) {
  Revolve &revolve = add({{1, 2}});
  revolve.centered = true;
  revolve.spline_subdivisions = 3;
  testing::internal::CaptureStdout();
  revolve.list();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\t\tSurface of Revolution (centered).\n\t\t\tAngle of rotation = 360 degrees.\n"
            "\t\t\tSpline type = Beta2. Tension = 0.\n\t\t\twith a spline subdivision of 3\n"
            "\t\t\tBounding box:\n\t\t\t\t(-1.00 2.00 -1.00) to (1.00 2.00 1.00).\n"
            "\t\t\tControl point 1.0000 2.0000\n");
}
