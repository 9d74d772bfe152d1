/*
 * Checks the vector, polygon, ray and checksum routines against small inputs whose results can be
 * worked out by hand. The tests share no state; expect_near compares vectors by component, and
 * hits sends a ray straight down onto the plane z = 0. Many cases sit at the limits: vectors too
 * short to normalise, points on one line, rays that start inside a box or meet a shared edge.
 */
#include <gtest/gtest.h>

#include "core/maths.h"

namespace qv {
namespace {

// A tolerance of 0 asks for equality, which tells an untouched value from one divided by something
// close to 1.
void expect_near(const QdVector &a, const QdVector &b, float tolerance = 1e-6f) {
  EXPECT_NEAR(a.x, b.x, tolerance);
  EXPECT_NEAR(a.y, b.y, tolerance);
  EXPECT_NEAR(a.z, b.z, tolerance);
}

// A very short vector is normalised only if it lies along one axis: 0.0005 on x gives {1, 0, 0},
// but the same on both x and y gives the fallback {0, 1, 0} and -1, as zero and NaN do. For 3e30
// the squares overflow a float, although the length 5e30 fits.
TEST(Vector, NormalisesShortVectorsByTheirAxis) {
  const struct {
    QdVector in, out;
    float length;
  } cases[] = {
      {{3, 4, 0}, {0.6f, 0.8f, 0}, 5},
      {{0, 0, 0}, {0, 1, 0}, -1},
      {{0.0005f, 0, 0}, {1, 0, 0}, 0.0005f},
      {{0, 0, -0.0005f}, {0, 0, -1}, 0.0005f},
      {{0.0005f, 0.0005f, 0}, {0, 1, 0}, -1},
      {{NAN, 0, 0}, {0, 1, 0}, -1},
      {{3e30f, 0, 4e30f}, {0.6f, 0, 0.8f}, 5e30f},
  };
  for (const auto &c : cases) {
    QdVector v = c.in;
    EXPECT_FLOAT_EQ(Qv_Vector_Normalize(&v), c.length);
    expect_near(v, c.out);
  }
  QdVector out;
  // Two equal points have no direction; the fallback is the x axis here, not the y axis as above.
  EXPECT_EQ(Qv_Vector_Direction(&cases[0].in, &cases[0].in, &out), -1);
  expect_near(out, {1, 0, 0});
}

TEST(Vector, RaisesToIntegerPowers) {
  EXPECT_EQ(Qv_Compute_Power(2, 10), 1024);
  EXPECT_EQ(Qv_Compute_Power(2, 0), 1);
  EXPECT_EQ(Qv_Compute_Power(2, -3), 1);
  // This is about 9e-13, which a float can hold, yet 0 is expected.
  EXPECT_EQ(Qv_Compute_Power(0.5f, 40), 0);
  EXPECT_FLOAT_EQ(Qv_Compute_Power(0.9f, 33), std::pow(0.9f, 33.0f));
}

TEST(Vector, TransformDividesByWAndKeepsUnwantedComponents) {
  const QdVector in[] = {{1, 2, 3}};
  // Only x and z are asked for, so y must keep its -7. With w = 2, x becomes (1 + 5) / 2 = 3 and z
  // 3 / 2 = 1.5. With no_divide, a w close to 1 or a negative w, they stay 6 and 3.
  const auto transform = [&](float w, int no_divide) {
    QdMatrix m = kIdentity;
    m.m[3][0] = 5;
    m.m[3][3] = w;
    QdVector out[] = {{-7, -7, -7}};
    Qv_Vector_Transform(1, 1, no_divide, 1, 0, 1, in, &m, out);
    return out[0];
  };
  expect_near(transform(2, 0), {3, -7, 1.5f});
  expect_near(transform(2, 1), {6, -7, 3});
  expect_near(transform(1.00005f, 0), {6, -7, 3}, 0);
  expect_near(transform(-2, 0), {6, -7, 3});

  QdMatrix column = kIdentity;
  column.m[0][3] = 5;
  QdVector p = in[0];
  // The second argument 0 makes the last column the offset, so x is 1 + 5. Input and output are
  // one vector, which must work too.
  Qv_Vector_Transform(1, 0, 0, 1, 1, 1, &p, &column, &p);
  expect_near(p, {6, 2, 3});
}

TEST(Polygon, NormalAndArea) {
  const QdVector square[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  const QdVector clockwise[] = {{0, 1, 0}, {1, 1, 0}, {1, 0, 0}, {0, 0, 0}};
  QdVector tiny[4], normal;
  // The area shrinks to 1e-8, but the normal must still have length 1.
  for (int i = 0; i < 4; ++i) tiny[i] = square[i] * 0.0001f;
  for (const QdVector *polygon : {square, static_cast<const QdVector *>(tiny)}) {
    EXPECT_EQ(Qv_Compute_Normal(polygon, 4, &normal), 1);
    expect_near(normal, {0, 0, 1});
  }
  const QdVector line[] = {{0, 0, 0}, {1, 1, 1}, {2, 2, 2}};
  EXPECT_EQ(Qv_Compute_Normal(line, 3, &normal), 0);
  expect_near(normal, {0, 0, 1});
  EXPECT_EQ(Qv_Compute_Normal(nullptr, 0, &normal), 0);

  EXPECT_FLOAT_EQ(Qv_Compute_Polygon_Area(square, 4), 1);
  EXPECT_FLOAT_EQ(Qv_Compute_Polygon_Area(clockwise, 4), 1);
  EXPECT_EQ(Qv_Compute_Polygon_Area(square, 2), -1);
}

TEST(Polygon, Convexity) {
  const QvPoint square[] = {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 1, 0, 1}};
  const QvPoint clockwise[] = {{0, 1, 0, 1}, {1, 1, 0, 1}, {1, 0, 0, 1}, {0, 0, 0, 1}};
  // An L shape: the corner at {1, 1} turns against the others, which makes the result 0.
  const QvPoint hexagon[] = {{0, 0, 0, 1}, {2, 0, 0, 1}, {2, 1, 0, 1},
                             {1, 1, 0, 1}, {1, 2, 0, 1}, {0, 2, 0, 1}};
  const QdVector down = {0, 0, -1};
  EXPECT_EQ(polygon_convexity(square), -1);
  EXPECT_EQ(polygon_convexity(square, &down), -1);
  EXPECT_EQ(polygon_convexity(clockwise), 1);
  EXPECT_EQ(polygon_convexity(hexagon), 0);
}

// The ray starts at height 1, so a hit lies at distance 1. The distance passed in is also the
// farthest hit allowed, and a miss must leave it alone.
bool hits(std::span<const QdVector> polygon, float x, float y, float limit = 10) {
  QdVector hit;
  float distance = limit;
  const bool result = intersect_polygon(polygon, {0, 0, 1}, {x, y, 1}, {0, 0, -1}, distance, hit);
  EXPECT_EQ(distance, result ? 1 : limit);
  if (result) expect_near(hit, {x, y, 0});
  return result;
}

TEST(Ray, HitsPolygonsAlsoOnTheirDiagonals) {
  const QdVector square[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  const QdVector clockwise[] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
  for (const auto &polygon : {std::span(square), std::span(clockwise)}) {
    // Eighths are exact in binary, so the loop reaches 1 and tests the far corner as well.
    for (float at = 0; at <= 1; at += 0.125f) {
      EXPECT_TRUE(hits(polygon, at, at)) << at;
      EXPECT_TRUE(hits(polygon, 0, at)) << at;
      EXPECT_TRUE(hits(polygon, at, 1)) << at;
    }
    EXPECT_FALSE(hits(polygon, 0.25f, 0.5f, 0.5f));
    EXPECT_FALSE(hits(polygon, 1.1f, 1.1f));
    EXPECT_FALSE(hits(polygon, -0.1f, -0.1f));
  }
  const QdVector hexagon[] = {{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}};
  EXPECT_TRUE(hits(hexagon, 0.5f, 1.5f));
  EXPECT_TRUE(hits(hexagon, 1.5f, 0.5f));
  EXPECT_FALSE(hits(hexagon, 1.5f, 1.5f));
  EXPECT_TRUE(hits(hexagon, 0.5f, 0.5f));

  QdVector hit;
  float distance = 10;
  // The first ray runs parallel to the plane, the second starts below it and points away.
  EXPECT_FALSE(intersect_polygon(square, {0, 0, 1}, {0.2f, 0.5f, 1}, {1, 0, 0}, distance, hit));
  EXPECT_FALSE(intersect_polygon(square, {0, 0, 1}, {0.2f, 0.5f, -1}, {0, 0, -1}, distance, hit));
}

// Both polygons share the bent edge from {1, 0, 0.5} to {1, 1, -0.5}. Each ray must hit exactly
// one of them: 0 would be a gap, 2 an overlap.
TEST(Ray, FindsNoGapBetweenPolygonsThatAreNotFlat) {
  const QdVector left[] = {{0, 0, 0}, {1, 0, 0.5f}, {1, 1, -0.5f}, {0, 1, 0.5f}};
  const QdVector right[] = {{1, 0, 0.5f}, {2, 0, 0}, {2, 1, 0}, {1, 1, -0.5f}};
  constexpr QdVector along = {0.6f, 0, -0.8f};
  for (int i = 1; i < 400; ++i) {
    const QdVector aim = {0.5f + static_cast<float>(i % 20) / 20, static_cast<float>(i) / 400, 0};
    int found = 0;
    for (const std::span<const QdVector> polygon : {std::span(left), std::span(right)}) {
      QdVector normal, hit;
      float distance = 10;
      Qv_Compute_Normal(polygon.data(), 4, &normal);
      found += intersect_polygon(polygon, normal, aim - along * 5, along, distance, hit);
    }
    EXPECT_EQ(found, 1) << aim.x << ", " << aim.y;
  }
}

TEST(Ray, EntersAndLeavesBoxes) {
  const struct {
    QdVector origin, direction;
    bool result;
    QdVector hit;
    float distance;
  } cases[] = {
      {{-2, 0.5f, 0.5f}, {1, 0, 0}, true, {0, 0.5f, 0.5f}, 2},
      {{-2, 0.5f, 0.5f}, {-1, 0, 0}, false, {}, 0},
      {{-2, 3, 0.5f}, {1, 0, 0}, false, {}, 0},
      {{-1, -1, -1}, {1, 1, 1}, true, {0, 0, 0}, std::sqrt(3.0f)},
      {{-0.0005f, 0.5f, 0.5f}, {1, 0, 0}, true, {0, 0.5f, 0.5f}, 0},
      {{0.25f, 0.5f, 0.5f}, {1, 0, 0.1f}, true, {1, 0.5f, 0.575f}, 0.75f},
      {{0.25f, 0.5f, 0.5f}, {0, -1, 0}, true, {0.25f, 0, 0.5f}, 0.5f},
  };
  for (const auto &c : cases) {
    QdVector hit;
    float distance = 10;
    EXPECT_EQ(ray_box_intersection({0, 0, 0}, {1, 1, 1}, c.origin, c.direction, hit, distance),
              c.result);
    if (!c.result) continue;
    expect_near(hit, c.hit);
    EXPECT_FLOAT_EQ(distance, c.distance);
  }
}

TEST(Crc16, HasItsPublishedCheckValue) {
  EXPECT_EQ(Qv_Crc16("123456789", 9), 0xBB3D);
  EXPECT_EQ(Qv_Crc16("", 0), 0);
}

}  // namespace
}  // namespace qv
