/*
 * Builds superquadrics with varied settings and judges the polygons that come out by volume,
 * bounds, directions and number. add() puts a shape into the object of the fixture and returns the
 * stored one, whose polygons capture() then collects for the checks. The remaining cases look at
 * the power function, at the correction of bad values, and at a shape made by the public commands,
 * with its block in a file and its printed listing.
 */
#include "geometry/superquadric.h"

#include <numbers>

#include "primitive_checks.h"

namespace {

class SuperquadricTest : public LibraryTest {
 protected:
  SuperquadricTest() { object_ = add_object("shapes"); }

  // The change runs before alloc_superquadric() takes the shape over, so values out of range are
  // corrected there. After the move q is empty, and the reference comes from the last primitive of
  // the object, which must be the one just added.
  template <class Change>
  Superquadric &add(Change change) {
    auto q = std::make_unique<Superquadric>();
    q->u_subdivisions = q->v_subdivisions = 40;
    change(*q);
    alloc_superquadric(std::move(q));
    return static_cast<Superquadric &>(*object_->primitives.back());
  }

  Object *object_;
};

using Change = std::function<void(Superquadric &)>;

}  // namespace

TEST_F(SuperquadricTest, BodiesAreClosedAndFaceOutward) {
  using std::numbers::pi;
  // Marks the shapes without a known volume, for which a positive one is enough.
  constexpr double kAnyVolume = 0;
  const auto torus = [](Superquadric &q) {
    q.model = tok::TOROID;
    // With unit scales the volume expected below, 2 * pi * pi * 3, is that of a ring of radius 3
    // and a tube of radius 1. It fits a radius divided by the root of 1 + 1.
    q.radius = 3 * std::numbers::sqrt2_v<float>;
  };
  const struct {
    const char *name;
    // The scaled sphere has 4 pi / 3 * 1 * 2 * 3 = 8 pi. The twisted shape has square sections of
    // area 4 (1 - z * z), which add up to 16 / 3, and turning them leaves their area alone.
    double volume;
    Change change;
  } cases[] = {
      {"sphere", 4 * pi / 3, [](Superquadric &) {}},
      {"scaled", 8 * pi,
       [](Superquadric &q) {
         q.scale = {1, 2, 3};
       }},
      {"octahedron", 4.0 / 3, [](Superquadric &q) { q.e1 = q.e2 = 2; }},
      {"box", 7.9, [](Superquadric &q) { q.e1 = q.e2 = 0.02f; }},
      {"twisted", 16.0 / 3, [](Superquadric &q) { q.e2 = 0.02f, q.twist = 90; }},
      {"tapered", kAnyVolume, [](Superquadric &q) { q.taper = 1.5f, q.e1 = 0.3f, q.twist = 40; }},
      {"pinched", kAnyVolume, [](Superquadric &q) { q.e1 = 3, q.e2 = 2.5f; }},
      {"torus", 2 * pi * pi * 3, torus},
      {"quarter", pi / 3,
       [](Superquadric &q) {
         q.u = {0.25f, 0.5f};
         // A quarter of the sphere encloses a volume only with its cuts covered.
         q.closed = true;
       }},
      {"half", 2 * pi / 3,
       [](Superquadric &q) {
         q.v = {0.5f, 1};
         q.closed = true;
       }},
      {"piece", kAnyVolume,
       [](Superquadric &q) {
         q.u = {0.1f, 0.8f};
         q.v = {0.2f, 0.7f};
         q.closed = true;
         q.twist = 30, q.taper = 1;
       }},
      {"part of a torus", pi * pi * 3,
       [&](Superquadric &q) {
         torus(q);
         // Half of the turn, 0.7 - 0.2, so half of the volume of the whole torus.
         q.u = {0.2f, 0.7f};
         q.closed = true;
       }},
      {"open tube", kAnyVolume,
       [&](Superquadric &q) {
         torus(q);
         q.u = {0.2f, 0.7f};
         q.v = {0.1f, 0.6f};
         q.closed = true;
         q.taper = 2;
       }},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    Superquadric &q = add(c.change);
    const Polygons polygons = capture(q);
    const double volume = closed_volume(polygons);
    if (c.volume == kAnyVolume) {
      EXPECT_GT(volume, 0);
    } else {
      EXPECT_NEAR(volume, c.volume, 0.02 * c.volume);
    }
    for (const CapturedPolygon &polygon : polygons) {
      for (const QvPoint &p : polygon.vertices) {
        for (int axis = 0; axis < 3; ++axis) {
          // The size of a coordinate is compared with the maximum alone, which supposes a box
          // symmetric about the origin. The factor leaves room for rounding.
          const float limit = component(q.bounding_box->maximum, axis) * 1.0001f;
          ASSERT_LE(std::abs(component(xyz(p), axis)), limit);
        }
      }
    }
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(SuperquadricTest, NormalsAndTangentsFollowTheSurface) {
  const Change cases[] = {
      [](Superquadric &) {},
      [](Superquadric &q) {
        q.e1 = 0.6f, q.e2 = 1.5f, q.scale = {1, 2, 3};
      },
      [](Superquadric &q) {
        q.twist = 70, q.taper = 1.3f, q.e2 = 0.7f, q.scale = {1, 2, 1};
      },
      [](Superquadric &q) { q.model = tok::TOROID, q.radius = 3, q.twist = 50, q.taper = 0.5f; },
  };
  for (const Change &change : cases) {
    SCOPED_TRACE(&change - cases);
    Superquadric &q = add([&](Superquadric &q) {
      // The change comes first, so that the patch and the subdivisions set below hold for all
      // cases.
      change(q);
      // Away from the poles, and from edges where the surface turns fast.
      q.u = {0.03f, 0.22f};
      q.v = {0.55f, 0.85f};
      q.u_subdivisions = q.v_subdivisions = 120;
    });
    check_directions(capture(q));
  }
}

TEST_F(SuperquadricTest, CountsOfPolygons) {
  const auto count = [&](const Change &change) {
    return capture(add([&](Superquadric &q) {
             // A value of -1 leaves the number of steps to the global setting, which gives 15 each
             // way here.
             q.u_subdivisions = q.v_subdivisions = -1;
             change(q);
           }))
        .size();
  };
  EXPECT_EQ(count([](Superquadric &q) { q.closed = true; }), 15u * 15);
  // The high exponent triples the steps in one direction, while exponents of 2 below add none.
  EXPECT_EQ(count([](Superquadric &q) { q.e1 = 3; }), 15u * 45);
  EXPECT_EQ(count([](Superquadric &q) { q.e1 = q.e2 = 2; }), 15u * 15);
  // The cut in u has two sides of 15 polygons each, 225 + 30 in all. The cut in v below is covered
  // once, 225 + 15, because its other end is the end of the full range.
  EXPECT_EQ(count([](Superquadric &q) { q.u = {0, 0.5f}, q.closed = true; }), 15u * 15 + 2 * 15);
  EXPECT_EQ(count([](Superquadric &q) { q.v = {0.2f, 1}, q.closed = true; }), 15u * 15 + 15);
  EXPECT_EQ(count([](Superquadric &q) { q.v = {0.2f, 1}; }), 15u * 15);
}

TEST_F(SuperquadricTest, SignedPower) {
  EXPECT_EQ(sq_signed_power(-0.5, 0), -1);
  EXPECT_EQ(sq_signed_power(-0.5, 2), -0.25);
  EXPECT_EQ(sq_signed_power(0.5, -1), 2);
  // The true result would be 1e7; a base this close to zero gives 0 instead.
  EXPECT_EQ(sq_signed_power(1e-7, -1), 0);
}

TEST_F(SuperquadricTest, ValuesOutOfRangeTakeTheirDefaults) {
  const Superquadric &q = add([](Superquadric &q) {
    q.taper = -1;
    q.scale = {1, 0, 1};
    q.u = {0.6f, 0.4f};
    q.v = {-1, 0.5f};
  });
  // The order of the labels is the order of the checks, and one bad value does not keep the others
  // from being looked at.
  EXPECT_EQ(reports(), "ERR_SUP_TAPER ERR_SUP_SCALE ERR_SUP_UMINMAX ERR_SUP_VMIN");
  EXPECT_EQ(q.taper, 0);
  EXPECT_EQ(q.scale.y, 1);
  EXPECT_TRUE(q.u.is_full() && q.v.is_full());
}

TEST_F(SuperquadricTest, CommandBlockAndListing) {
  object_ = nullptr;
  Qv_Object_Define("commanded", CMDEND);
  const float e1 = 0.5f, radius = 2, twist = -400, range[2] = {0.25f, 0.75f};
  const QdVector scale = {1, 2, 2};
  const QdInt steps = 4;
  Qv_Primitive(qk_superquadric, qk_model, qk_toroid, CMDSEP, qk_e1, &e1, CMDSEP, qk_toroidradius,
               &radius, CMDSEP, qk_twistangle, &twist, CMDSEP, qk_urange, range, CMDSEP, qk_scale,
               &scale, CMDSEP, qk_usubdiv, &steps, CMDSEP, qk_closed, qk_enabled, qk_on, CMDEND);
  // The twist of -400 is refused and the shape is still made, so the listing below shows 0
  // degrees.
  EXPECT_EQ(reports(), "ERR_BAD_TWIST_ANGLE");
  Object *const object = find_object("commanded");
  EXPECT_EQ(check_block(path("block"), *object, 0), 198u);

  testing::internal::CaptureStdout();
  auto &q = static_cast<Superquadric &>(*object->primitives[0]);
  q.bounding_box.reset();
  q.list();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\t\tSuperquadric Toroid\n\t\t\tRadius = 2\n\t\t\tSubdivisions in U = 4\n"
            "\t\t\tSubdiv. in V set by global subdiv parameter\n\t\t\te1 = 0.5, e2 = 1\n"
            "\t\t\tTwist = 0 degrees, taper = 0\n\t\t\tu min = 0.25, u max = 0.75\n"
            "\t\t\tv min = 0, v max = 1\n\t\t\tScale factors = 1, 2, 2\n"
            "\t\t\tSurface will be closed\n");
}
