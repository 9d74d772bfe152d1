/*
 * Runs contours through the Tessellator and judges the triangles by their area, their number and
 * by sample points. Triangles refer to corners by index in the order of adding, with the points
 * where edges cross appended behind them, so tessellate() rebuilds the same list before it
 * measures anything. It sums the areas with and without their sign; if both agree in size, no
 * triangle is turned over. Areas in Result are doubled, which keeps them whole for corners on
 * whole numbers and allows exact comparisons. Random input is seeded by the loop counter, so a
 * failing case can be run again.
 */
#include "geometry/tessellator.h"

#include <cmath>
#include <numbers>
#include <random>

#include "support.h"

using namespace qv;

namespace {

using Contour = std::vector<Vector3d>;

Contour flat(std::initializer_list<std::pair<double, double>> points) {
  Contour contour;
  for (const auto &[x, y] : points) contour.push_back({x, y, 0});
  return contour;
}
// Runs counterclockwise from its lower left corner. Reversed, it starts at the upper left one, so
// the indices then mean other corners.
Contour square(double x, double y, double size, bool clockwise = false) {
  Contour contour = flat({{x, y}, {x + size, y}, {x + size, y + size}, {x, y + size}});
  if (clockwise) std::reverse(contour.begin(), contour.end());
  return contour;
}

// The total is at least as large as the area without its sign. A greater total means that some
// triangles run the other way and cover ground twice or lie outside.
struct Result {
  std::vector<Triangle> triangles;
  Contour corners;   ///< of the polygon, and where its edges cross
  double area = 0;   ///< of the triangles, twice
  double total = 0;  ///< the same without regard to the way that they run
};

/// Twice the area as seen along an axis.
double area(const Vector3d &axis, const Vector3d &a, const Vector3d &b, const Vector3d &c) {
  // Positive if a, b, c run counterclockwise as seen from the tip of the axis. The corners (0,0),
  // (1,0), (0,1) give 1, twice their area of 0.5. The axis has to have length 1 for true sizes.
  return dot(axis, cross(b - a, c - a));
}

Result tessellate(const std::vector<Contour> &contours, const Vector3d &axis = {0, 0, 1}) {
  Tessellator polygon;
  Contour points;
  for (const Contour &contour : contours) {
    polygon.begin_contour();
    for (const Vector3d &p : contour) {
      polygon.add_vertex(p);
      points.push_back(p);
    }
  }
  vec<Triangle> triangles;
  vec<Crossing> crossings;
  polygon.triangulate(triangles, crossings);
  // Appends the points in the order given, as a crossing may name a point by its index, and the
  // triangles count on the same numbering.
  for (const auto &[from, to, part] : crossings) {
    points.push_back(points[from] + (points[to] - points[from]) * part);
  }
  Result result = {{triangles.begin(), triangles.end()}, points};
  for (const auto &[a, b, c] : triangles) {
    const double size = area(axis, points[a], points[b], points[c]);
    result.area += size;
    result.total += std::abs(size);
  }
  return result;
}

// Adds up a fan of triangles from the first corner. Parts outside the contour are counted once
// with each sign and cancel, so it holds for outlines with dents; fewer than three corners give 0.
double contour_area(const Vector3d &axis, const Contour &contour) {
  double sum = 0;
  for (size_t i = 2; i < contour.size(); ++i) {
    sum += area(axis, contour[0], contour[i - 1], contour[i]);
  }
  return sum;
}

class Random {
 public:
  explicit Random(unsigned seed) : generator_(seed) {}
  double operator()(double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(generator_);
  }

  /// A ragged outline, on the plane that u and v span.
  Contour star(double x, double y, double inner, double outer, int size, bool clockwise) {
    Contour contour;
    for (int i = 0; i < size; ++i) {
      // Each corner strays by less than a whole step, so the angles keep rising and the outline
      // cannot cross itself.
      const double angle = 2 * std::numbers::pi * (i + (*this)(0, 0.9)) / size;
      const double radius = (*this)(inner, outer);
      const double s = x + radius * std::cos(angle), t = y + radius * std::sin(angle);
      contour.push_back(u * s + v * t);
    }
    if (clockwise) std::reverse(contour.begin(), contour.end());
    return contour;
  }

  // Set these before calling star() to tilt the plane. They must be at right angles and of length
  // 1, or areas are distorted.
  Vector3d u = {1, 0, 0}, v = {0, 1, 0};

 private:
  std::mt19937 generator_;
};

}  // namespace

TEST(Tessellator, CoversRandomPolygonsWithHolesExactly) {
  for (unsigned seed = 0; seed < 400; ++seed) {
    SCOPED_TRACE(seed);
    Random random(seed);
    const double tilt = random(0, 6), roll = random(0, 6);
    random.u = {std::cos(tilt), std::sin(tilt), 0};
    // At right angles to u and of length 1 for any tilt and roll, so the cross product is a unit
    // axis.
    random.v = {-std::sin(tilt) * std::cos(roll), std::cos(tilt) * std::cos(roll), std::sin(roll)};
    const Vector3d axis = cross(random.u, random.v);
    const bool clockwise = seed % 2;
    const int across = static_cast<int>(seed % 5);
    // Sixty is a multiple of five, so the number of corners goes with the number of holes: five
    // corners come without holes. With six, the least with a hole, an edge stays at least 0.54
    // from the centre, and the hole reaches 0.42.
    std::vector<Contour> contours = {
        random.star(0, 0, 1, 3, 5 + static_cast<int>(seed % 60), clockwise)};
    // With across at 0 the body does not run, so nothing is divided by it. Otherwise hole centres
    // lie 0.8 steps apart and the holes reach 0.35 steps each, 0.7 together, so they do not touch.
    for (int i = 0; i < across * across; ++i) {
      const double step = 1.2 / across, x = (i % across + 0.5) * step - 0.6,
                   y = (i / across + 0.5) * step - 0.6;
      contours.push_back(
          random.star(x * 0.8, y * 0.8, step * 0.1, step * 0.35, 3 + i % 9, !clockwise));
    }
    const Result result = tessellate(contours, axis);
    double expected = 0;
    for (const Contour &contour : contours) expected += contour_area(axis, contour);
    // A polygon of n corners with h holes takes n + 2h - 2 triangles. Crossings would add corners,
    // but there are none here.
    EXPECT_EQ(result.triangles.size(), result.corners.size() + 2 * (contours.size() - 1) - 2);
    EXPECT_NEAR(result.area, expected, 1e-9);
    // All run the same way.
    EXPECT_NEAR(result.total, std::abs(expected), 1e-9);
  }
}

TEST(Tessellator, TakesTheFirstCornerThatCanGo) {
  using Triangles = std::vector<Triangle>;
  EXPECT_EQ(tessellate({square(0, 0, 1)}).triangles, (Triangles{{0, 1, 2}, {0, 2, 3}}));
  EXPECT_EQ(tessellate({square(0, 0, 1, true)}).triangles, (Triangles{{0, 1, 2}, {0, 2, 3}}));
  // The tiny copy has to give the same triangles, so tolerances must go by the size of the polygon
  // and not be fixed lengths.
  for (const double size : {1.0, 1e-7}) {
    Contour corner = flat({{0, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}});
    for (Vector3d &p : corner) p = p * size;
    EXPECT_EQ(tessellate({corner}).triangles,
              (Triangles{{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}}));
  }

  const Result holed = tessellate({square(0, 0, 3), square(1, 1, 1, true)});
  EXPECT_EQ(holed.triangles.size(), 8u);
  // Twice the 9 - 1 units that are left.
  EXPECT_EQ(holed.area, 16);
}

TEST(Tessellator, HolesCanBePartOfTheOutline) {
  // One contour walks to the hole, round it and back over the same line, so edges coincide and
  // corners occur twice. Areas are doubled: 2 * (81 - 1 - 1) = 158 for two unit holes, 2 * (81 -
  // 0.5 - 0.5) = 160 for two triangles.
  const struct {
    Contour outline;
    double area;
  } cases[] = {
      {flat({{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}, {1, 1}}), 16},
      // Two holes behind each other, and a line that leads nowhere.
      {flat({{0, 0},
             {9, 0},
             {9, 5},
             {7, 5},
             {9, 5},
             {9, 9},
             {0, 9},
             {0, 0},
             {1, 1},
             {1, 2},
             {2, 2},
             {3, 3},
             {3, 4},
             {4, 4},
             {4, 3},
             {3, 3},
             {2, 2},
             {2, 1},
             {1, 1}}),
       158},
      // Two holes at the same corner.
      {flat({{0, 0},
             {9, 0},
             {9, 9},
             {0, 9},
             {0, 0},
             {1, 2},
             {1, 3},
             {2, 3},
             {1, 2},
             {0, 0},
             {2, 1},
             {3, 2},
             {3, 1},
             {2, 1}}),
       160},
  };
  for (const auto &[outline, expected] : cases) {
    for (const bool clockwise : {false, true}) {
      Contour contour = outline;
      if (clockwise) std::reverse(contour.begin(), contour.end());
      const Result result = tessellate({contour});
      // Triangles run the way the outline runs, so reversing it changes the sign and not the size.
      EXPECT_EQ(result.area, clockwise ? -expected : expected);
      EXPECT_EQ(result.total, expected);
    }
  }
}

TEST(Tessellator, IslandsStandInHoles) {
  std::vector<Contour> nested;
  double expected = 0;
  for (int depth = 0; depth < 7; ++depth) {
    const double size = 14 - 2 * depth;
    // Each square goes in front of the larger ones, so the outermost comes last and nesting cannot
    // be read off the order of the contours.
    nested.insert(nested.begin(), square(depth, depth, size, depth % 2));
    expected += (depth % 2 ? -2 : 2) * size * size;
  }
  const Result result = tessellate(nested);
  EXPECT_EQ(result.area, expected);
  // The 28 corners end with the hole of size 12 at 20 to 23 and the outline of size 14 at 24 to
  // 27. The first triangle has to start from one of these.
  EXPECT_GE(result.triangles[0][0], 20) << "the largest outline comes first";
}

TEST(Tessellator, ManyHolesShareFewCorners) {
  // More holes than the outline has corners, and the first ones hide those behind.
  std::vector<Contour> contours = {flat({{0, 0}, {100, 0}, {0, 100}})};
  double expected = 10000;
  for (int i = 0; i < 15; ++i) {
    for (int j = 0; j < 15; ++j) {
      contours.push_back(flat({{i + 1.0, j + 1.0}, {i + 1.0, j + 1.9}, {i + 1.9, j + 1.0}}));
      expected -= 0.9 * 0.9;
    }
  }
  const Result result = tessellate(contours);
  // By the same rule as above: 226 contours of three corners and 225 holes, 678 + 450 - 2 = 1126.
  EXPECT_EQ(result.triangles.size(), 3 * 226u + 2 * 225 - 2);
  EXPECT_NEAR(result.area, expected, 1e-6);
}

TEST(Tessellator, SizeDoesNotMatter) {
  for (const double scale : {1e-4, 1.0, 1e4}) {
    for (const int size : {30, 3000, 20000}) {
      Contour circle, hole;
      for (int i = 0; i < size; ++i) {
        const double angle = 2 * std::numbers::pi * i / size;
        const double x = scale * std::cos(angle), y = scale * std::sin(angle);
        circle.push_back({x, y, 0});
        // The minus turns the direction round, as a hole needs, and half the radius takes away a
        // quarter of the area.
        hole.push_back({x * 0.5, -y * 0.5, 0});
      }
      const Result result = tessellate({circle, hole});
      const double expected = contour_area({0, 0, 1}, circle) * 0.75;
      // The tolerance grows with the area, so the smallest scale is judged as strictly as the
      // largest.
      EXPECT_NEAR(result.area, expected, 1e-6 * expected);
      EXPECT_NEAR(result.total, expected, 1e-6 * expected);
    }
  }
}

TEST(Tessellator, EdgesMayMeet) {
  const Contour outline = square(0, 0, 8);
  Contour star, bent = flat({{0, 0}, {4, 4}, {0, 2}, {-4, 4}});
  for (int i = 0; i < 5; ++i) {
    // Steps of 144 degrees visit every second point of a pentagon, so the edges cross. The middle
    // lies behind two edges and does not count, which leaves the five tips.
    const double angle = 0.8 * std::numbers::pi * i;
    star.push_back({std::cos(angle), std::sin(angle), 0});
  }
  // Lifts one corner out of the plane. The area is measured as seen along z, so it stays 8.
  bent[1].z = 1;
  Contour raised = square(1, 1, 2);
  for (Vector3d &p : raised) p.z = 0.005;
  // These areas are not doubled. What lies behind an even number of edges is outside: two
  // overlapping holes leave 64 - 28 + 4 = 40, as the shared part is filled again, and a hole
  // reaching out adds as much outside as it takes inside.
  const struct {
    const char *name;
    std::vector<Contour> contours;
    double area;
  } cases[] = {
      {"door", {outline, flat({{2, 0}, {4, 0}, {4, 5}, {2, 5}})}, 54},
      {"door, rounded", {outline, flat({{2, 0.001}, {4, -0.001}, {4, 5}, {2, 5}})}, 54},
      {"holes that touch", {outline, square(1, 1, 3), square(4, 2, 3)}, 46},
      {"holes at a corner", {outline, square(1, 1, 3), square(4, 4, 3)}, 46},
      {"holes that overlap", {outline, square(1, 1, 4), square(3, 3, 4)}, 40},
      {"a hole that reaches out", {outline, square(6, 1, 4)}, 64},
      {"twice the same hole", {outline, square(1, 1, 3), square(1, 1, 3)}, 64},
      {"a hole that fills the outline", {outline, outline}, 0},
      {"a hole that turns like the outline", {outline, square(1, 1, 3)}, 55},
      {"a hole a little off the plane", {outline, raised}, 60},
      {"bow tie", {flat({{0, 0}, {4, 4}, {4, 0}, {0, 4}})}, 8},
      {"star", {star}, 0.77568},
      {"a corner on an edge", {flat({{0, 0}, {4, 0}, {4, 4}, {2, 0}, {0, 4}})}, 8},
      {"a corner twice", {flat({{0, 0}, {4, 0}, {4, 0}, {4, 4}, {0, 0}})}, 8},
      {"a line that leads back in part", {flat({{0, 0}, {4, 0}, {2, 0}, {2, 2}})}, 2},
      {"bent", {bent}, 8},
      {"contours without area",
       {outline, flat({{1, 1}, {2, 2}}), flat({{1, 1}, {2, 2}, {3, 3}})},
       64},
      {"nothing", {{}, flat({{1, 1}})}, 0},
  };
  for (const auto &[name, contours, expected] : cases) {
    const Result result = tessellate(contours);
    // Wide enough for the slightly slanted door and the rounded area of the star.
    EXPECT_NEAR(result.total, 2 * expected, 0.02) << name;
    EXPECT_NEAR(result.area, result.total, 1e-9) << name << ": all run the way of the outline";
  }
}

// Scribbles, also on a coarse grid, where edges touch and run along each other.
TEST(Tessellator, InsideIsBehindAnOddNumberOfEdges) {
  for (unsigned seed = 0; seed < 200; ++seed) {
    Random random(seed);
    const bool on_grid = seed % 2;
    // One to three contours of 3 to 19 corners; odd seeds round them to whole numbers, so that
    // corners and edges coincide often.
    std::vector<Contour> contours(1 + seed % 3);
    for (Contour &contour : contours) {
      for (unsigned i = 0; i < 3 + seed % 17; ++i) {
        const double x = random(0, 6), y = random(0, 6);
        contour.push_back(on_grid ? Vector3d(std::round(x), std::round(y), 0) : Vector3d(x, y, 0));
      }
    }
    const Result result = tessellate(contours);
    for (int i = 0; i < 200; ++i) {
      const Vector3d p = {random(0, 6), random(0, 6), 0};
      bool inside = false, in_doubt = false;
      for (const Contour &contour : contours) {
        for (size_t k = 0; k < contour.size(); ++k) {
          const Vector3d &a = contour[k], &b = contour[(k + 1) % contour.size()];
          const double side = area({0, 0, 1}, a, b, p);
          // Leaves out points close to the line through an edge, where rounding could decide
          // either way.
          in_doubt |= std::abs(side) < 0.01;
          // Counts the edges that a ray to the right of p meets. An edge counts if its ends lie on
          // different sides of p's height, with a corner at just that height taken as below, so a
          // shared corner is not counted twice.
          if ((a.y > p.y) != (b.y > p.y)) inside ^= (side > 0) == (b.y > a.y);
        }
      }
      if (in_doubt) continue;
      const auto holds = [&](const Triangle &t) {
        const auto side = [&](int k) {
          return area({0, 0, 1}, result.corners[t[k]], result.corners[t[(k + 1) % 3]], p) > 0;
        };
        // The point is within if it lies on the same side of all three edges, whichever way the
        // triangle runs.
        return side(0) == side(1) && side(1) == side(2);
      };
      // Exactly one triangle has to hold a point inside and none a point outside, so overlaps fail
      // as well as gaps.
      ASSERT_EQ(std::ranges::count_if(result.triangles, holds), inside) << seed;
    }
  }
}
