/*
 * Cuts polygons, lines and lists of positions against a ViewVolume and checks what is left. The
 * fixture's clip() works in two steps: crossed_planes() tells whether the points lie wholly
 * outside and which planes they cross, and those planes go to ViewVolume::clip(), which changes
 * the polygon. Random outlines are compared with an area computed separately in the plane of the
 * window; the other tests use small shapes whose results can be worked out by hand.
 */
#include "render/clip.h"

#include <algorithm>
#include <random>

#include "support.h"

namespace qv {
namespace {

/// The window is 10 x 10 at a distance of 10.
class ClipTest : public LibraryTest {
 protected:
  ViewVolume volume;

  ClipTest() { volume.set_window(true, 10, 10, 10, 0.1f, 1000); }

  // The polygon points into the vector, which must outlive it and not be resized meanwhile.
  static QvPipePoly polygon(std::vector<QvPoint> &points) {
    QvPipePoly poly = {};
    poly.num_vertices = static_cast<int>(points.size());
    poly.closed = 1;
    poly.vertices = points.data();
    return poly;
  }
  /// The number of vertices that are left.
  int clip(QvPipePoly &poly) {
    const CrossedPlanes crossed =
        volume.crossed_planes({poly.vertices, static_cast<size_t>(poly.num_vertices)});
    // 0 stands both for points wholly outside and for a cut that leaves nothing. Read the result
    // through poly: four corners can become eight, more than the caller's vector holds.
    return !crossed.outside && volume.clip(poly, crossed.planes) ? poly.num_vertices : 0;
  }
  bool sees(const QvPoint &point) const { return !volume.crossed_planes({&point, 1}).outside; }
};

struct Point2 {
  double x, y;
};

/// The signed area of a polygon's part inside the square of half-width 5: its edges' distances from
/// the left side, cut to the square, summed over its rows.
double area_in_window(const std::vector<Point2> &polygon) {
  constexpr double kHalf = 5;
  double area = 0;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Point2 p = polygon[i], q = polygon[(i + 1) % polygon.size()];
    const auto at = [&](double t) { return Point2{p.x + t * (q.x - p.x), p.y + t * (q.y - p.y)}; };
    // Between these places the cut edge is straight.
    std::vector<double> parts = {0, 1};
    for (const double side : {-kHalf, kHalf}) {
      // The fraction of the edge at which it meets the line of this side. A place beyond the edge
      // is clamped to its end and gives a piece without length.
      parts.push_back(std::clamp((side - p.x) / (q.x - p.x), 0.0, 1.0));
      parts.push_back(std::clamp((side - p.y) / (q.y - p.y), 0.0, 1.0));
    }
    std::ranges::sort(parts);
    for (size_t k = 0; k + 1 < parts.size(); ++k) {
      const Point2 a = at(parts[k]), b = at(parts[k + 1]);
      const auto cut = [=](double v) { return std::clamp(v, -kHalf, kHalf); };
      // Sums x dy with both cut to the window. A counterclockwise square of half-width 6 gives 5 *
      // 10 on the right and -5 * -10 on the left, together 100, the whole window. Clockwise
      // outlines come out negative.
      area += (cut(a.x) + cut(b.x)) / 2 * (cut(b.y) - cut(a.y));
    }
  }
  return area;
}

double whole_area(const std::vector<Point2> &polygon) {
  double area = 0;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Point2 p = polygon[i], q = polygon[(i + 1) % polygon.size()];
    // Signed like area_in_window(), so that outlines crossing themselves compare as well. No
    // points give 0.
    area += (p.x * q.y - q.x * p.y) / 2;
  }
  return area;
}

}  // namespace

TEST_F(ClipTest, LeavesWhatAnyOutlineHasInsideTheWindow) {
  std::mt19937 random(7);
  // The depths stay well between 0.1 and 1000, so just the four sides cut and two dimensions are
  // enough for the comparison.
  std::uniform_real_distribution<float> across(-12, 12), depth(5, 20);
  for (const bool perspective : {true, false}) {
    volume.set_window(perspective, 10, 10, 10, 0.1f, 1000);
    const auto on_window = [&](const QvPoint *points, int count) {
      std::vector<Point2> out;
      for (int i = 0; i < count; ++i) {
        // Moves the point along its line of sight to distance 10: x = 12 at z = 20 lands at 6.
        // Straight edges stay straight, so the corners need not share a plane.
        const double shrink = perspective ? 10.0 / points[i].z : 1;
        out.push_back({points[i].x * shrink, points[i].y * shrink});
      }
      return out;
    };
    for (int trial = 0; trial < 3000; ++trial) {
      // Convex, concave and crossing themselves.
      std::vector<QvPoint> points(3 + trial % 12);
      for (QvPoint &p : points) p = {across(random), across(random), depth(random), 1};
      const double expected =
          area_in_window(on_window(points.data(), static_cast<int>(points.size())));
      QvPipePoly poly = polygon(points);
      const int left = clip(poly);
      ASSERT_NEAR(whole_area(on_window(poly.vertices, left)), expected, 2e-3) << trial;
    }
  }
}

TEST_F(ClipTest, CarriesAllThatAVertexHas) {
  // Everything follows from the place, so it must do so at new vertices as well.
  std::vector<QvPoint> points, normals;
  std::vector<QvRgba> colours;
  std::vector<QdVector> texcoords;
  const auto value = [](const QvPoint &p, float offset) {
    // Linear in x and y, so interpolating along an edge must agree with it at the new place.
    return p.x * 0.1f + p.y * 0.3f + offset;
  };
  // At depth 20 the window reaches to 10. Every corner lies beyond a different side and is
  // replaced by two, which makes eight.
  for (const QvPoint &p :
       {QvPoint{-14, 1, 20, 1}, {2, -13, 20, 1}, {15, 2, 20, 1}, {-1, 14, 20, 1}}) {
    points.push_back(p);
    normals.push_back({0, 0, -1, 1});
    colours.push_back({value(p, 0), value(p, 1), value(p, 2), value(p, 3)});
    texcoords.push_back({value(p, 4), value(p, 5), 1});
  }
  QvPipePoly poly = polygon(points);
  poly.num_normals = poly.num_colours = 4;
  poly.has_uv = poly.has_tangents = 1;
  poly.normals = poly.tangents_u = poly.tangents_v = normals.data();
  poly.colours = colours.data();
  poly.texcoords = texcoords.data();
  const int left = clip(poly);
  ASSERT_EQ(left, 8);
  EXPECT_EQ(poly.num_normals, 8);
  EXPECT_EQ(poly.num_colours, 8);
  for (int i = 0; i < left; ++i) {
    const QvPoint &p = poly.vertices[i];
    EXPECT_NEAR(poly.colours[i].r, value(p, 0), 1e-4f);
    EXPECT_NEAR(poly.colours[i].a, value(p, 3), 1e-4f);
    EXPECT_NEAR(poly.texcoords[i].y, value(p, 5), 1e-4f);
    EXPECT_EQ(poly.normals[i].z, -1);
    EXPECT_EQ(poly.tangents_v[i].z, -1);
  }
}

TEST_F(ClipTest, OpposedNormalsGiveWayToOneOfThem) {
  // The right side of the window lies halfway between the vertices at the top.
  std::vector<QvPoint> points = {{4, 0, 10, 1}, {4, 1, 10, 1}, {6, 1, 10, 1}};
  std::vector<QvPoint> normals = {{0, 0, -1, 1}, {1, 0, 0, 1}, {-1, 0, 0, 1}};
  QvPipePoly poly = polygon(points);
  poly.num_normals = 3;
  poly.normals = normals.data();
  ASSERT_EQ(clip(poly), 4);
  EXPECT_EQ(poly.vertices[3].x, 5);
  // Halfway between (1, 0, 0) and (-1, 0, 0) the blend is zero and has no direction, so one of the
  // two is taken whole.
  EXPECT_EQ(poly.normals[3].x, -1);
}

TEST_F(ClipTest, KnowsTheBordersOfTheView) {
  // Points on a border count as seen, at the sides as well as at 0.1 and 1000.
  EXPECT_TRUE(sees({5, 0, 10, 1}));
  EXPECT_FALSE(sees({5.1f, 0, 10, 1}));
  EXPECT_TRUE(sees({0, -5, 10, 1}));
  EXPECT_TRUE(sees({0, 0, 0.1f, 1}));
  EXPECT_FALSE(sees({0, 0, 0.09f, 1}));
  EXPECT_TRUE(sees({0, 0, 1000, 1}));
  EXPECT_FALSE(sees({0, 0, 1000.1f, 1}));
  volume.set_window(false, 10, 10, 10, 0.1f, 1000);
  // Without perspective the limit is 5 at any depth.
  EXPECT_TRUE(sees({5, 0, 1000, 1}));
  EXPECT_FALSE(sees({5.1f, 0, 1, 1}));
}

TEST_F(ClipTest, CutsAtTheNearPlane) {
  std::vector<QvPoint> triangle = {{0, 0, 5, 1}, {0.01f, 0, 5, 1}, {0, 0, -5, 1}};
  QvPipePoly poly = polygon(triangle);
  // The corner behind the eye gives way to two on the near plane. The triangle is narrow enough
  // for the sides to cut nothing.
  ASSERT_EQ(clip(poly), 4);
  for (int i = 0; i < 4; ++i) EXPECT_GE(poly.vertices[i].z, 0.0999f);

  std::vector<QvPoint> behind = {{0, 0, -5, 1}, {1, 0, -5, 1}, {0, 1, 0, 1}};
  poly = polygon(behind);
  EXPECT_EQ(clip(poly), 0);
}

TEST_F(ClipTest, AnOpenLineStaysOpen) {
  std::vector<QvPoint> line = {{0, 0, 10, 1}, {10, 0, 10, 1}};
  QvPipePoly poly = polygon(line);
  // Without an edge from the last vertex back to the first, the line crosses x = 5 once and keeps
  // two ends.
  poly.closed = 0;
  ASSERT_EQ(clip(poly), 2);
  EXPECT_EQ(poly.vertices[0].x, 0);
  EXPECT_EQ(poly.vertices[1].x, 5);
}

TEST_F(ClipTest, TellsWhetherPositionsWereCut) {
  std::vector<QvPoint> inside = {{0, 0, 10, 1}, {1, 0, 10, 1}, {0, 1, 10, 1}};
  std::vector<QvPoint> partly = {{0, 0, 10, 1}, {9, 0, 10, 1}, {0, 9, 10, 1}};
  std::vector<QvPoint> outside = {{9, 0, 10, 1}, {10, 0, 10, 1}, {9, 1, 10, 1}};
  EXPECT_TRUE(volume.clip(inside));
  EXPECT_EQ(inside.size(), 3u);
  // False covers both a partial cut and a total loss; the size that is left tells them apart.
  EXPECT_FALSE(volume.clip(partly));
  // The edge x + y = 9 passes inside the window's corner (5, 5), so (0, 0), (5, 0), (5, 4), (4, 5)
  // and (0, 5) remain.
  EXPECT_EQ(partly.size(), 5u);
  EXPECT_FALSE(volume.clip(outside));
  EXPECT_TRUE(outside.empty());
}

TEST_F(ClipTest, PlacesBoxes) {
  QdMatrix to_eye = kIdentity;
  // Moves the boxes 10 along z, so those around the origin lie at the window's distance and the
  // fourth ends up behind the eye.
  to_eye.m[3][2] = 10;
  const struct {
    BoundingBox box;
    Inside place;
  } kCases[] = {
      {{{-1, -1, -1}, {1, 1, 1}}, Inside::wholly},
      {{{4, -1, -1}, {6, 1, 1}}, Inside::partly},
      {{{-9, -1, -1}, {-7, 1, 1}}, Inside::outside},
      {{{-1, -1, -30}, {1, 1, -20}}, Inside::outside},
      {{{-5000, -5000, -5000}, {5000, 5000, 5000}}, Inside::partly},
  };
  // The last box encloses the whole view with none of its corners in it, so looking at corners
  // alone would not be enough.
  for (const auto &[box, place] : kCases)
    EXPECT_EQ(volume.place_of(box, to_eye), place) << box.minimum.x;
}

}  // namespace qv
