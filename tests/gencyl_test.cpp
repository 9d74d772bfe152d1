/*
 * Draws generalized cylinders and checks the polygons that come out against volumes, counts and
 * angles worked out by hand. The fixture builds a Gencyl as one flat list of tagged control
 * points, the tests add further lists or change its settings, and capture() turns it into
 * polygons. Several tests index into these by their order: first cap, sides ring by ring, last
 * cap. Where the handling of bad input or the scene file matters, the cylinder first goes through
 * alloc_gencyl into the object that the fixture has opened.
 */
#include "geometry/gencyl.h"

#include <numbers>

#include "primitive_checks.h"

namespace {

class GencylTest : public LibraryTest {
 protected:
  GencylTest() { object_ = add_object("shapes"); }

  /// A tube with a round contour; its control points lie on a circle of that radius.
  std::unique_ptr<Gencyl> tube(std::initializer_list<QdVector> path, int sides = 8,
                               float radius = 1) {
    auto gencyl = std::make_unique<Gencyl>();
    for (const QdVector &point : path) gencyl->data.push_back({tok::PATH, point});
    // A cubic spline uses four neighbouring points per segment, so n points give n - 3 segments.
    // Repeating the first three closes the curve: 8 sides take 11 points and give 8 segments.
    for (int i = 0; i < sides + 3; ++i) {
      const double angle = 2 * std::numbers::pi * (i % sides) / sides;
      gencyl->data.push_back({tok::CONTOUR,
                              {radius * static_cast<float>(std::cos(angle)),
                               radius * static_cast<float>(std::sin(angle)), 0}});
    }
    gencyl->capped = true;
    return gencyl;
  }
  Gencyl &add(std::unique_ptr<Gencyl> gencyl) {
    // No object is named here: the cylinder lands in the one the constructor opened, as its last
    // primitive. The caller's pointer is empty afterwards, so tests go on with the returned
    // reference.
    alloc_gencyl(std::move(gencyl));
    return static_cast<Gencyl &>(*object_->primitives.back());
  }

  Object *object_;
};

// Six points make three segments, and the curve runs from the second point to the fifth, z = -1 to
// -4. A list that grows evenly with the index i is therefore seen for i from 1 to 4.
const std::initializer_list<QdVector> kStraight = {{0, 0, 0},  {0, 0, -1}, {0, 0, -2},
                                                   {0, 0, -3}, {0, 0, -4}, {0, 0, -5}};
const std::initializer_list<QdVector> kBent = {{0, 0, 0}, {0, 4, 0},  {5, 6, 2},
                                               {9, 3, 0}, {9, -2, 3}, {4, -6, 3}};

void expect_inside(const Polygons &polygons, const BoundingBox &box) {
  // The copy can only grow, so it stays equal exactly when no vertex lies outside. How tightly the
  // box fits is not tested.
  BoundingBox grown = box;
  for (const CapturedPolygon &polygon : polygons) {
    for (const QvPoint &p : polygon.vertices) grown.include(xyz(p));
  }
  for (int axis = 0; axis < 3; ++axis) {
    EXPECT_EQ(component(grown.minimum, axis), component(box.minimum, axis));
    EXPECT_EQ(component(grown.maximum, axis), component(box.maximum, axis));
  }
}

}  // namespace

TEST_F(GencylTest, TubesAreClosedAndFaceOutward) {
  auto with = [&](std::initializer_list<QdVector> path, auto &&change) {
    auto gencyl = tube(path);
    gencyl->path_subdivisions = 60;
    gencyl->contour_subdivisions = 30;
    change(*gencyl);
    return gencyl;
  };
  const auto each = [](Gencyl &g, Code kind, auto value) {
    const size_t count = g.controls(tok::PATH).size();
    for (size_t i = 0; i < count; ++i) g.data.push_back({kind, value(static_cast<float>(i))});
  };
  const struct {
    const char *name;
    double size;  ///< the mean area of the sections, as a multiple of the contour's
    std::unique_ptr<Gencyl> gencyl;
  } cases[] = {
      {"straight", 1, with(kStraight, [](Gencyl &) {})},
      {"bent", 1, with(kBent, [](Gencyl &) {})},
      {"up", 1, with({{0, 0, 0}, {0, 0, 1}, {0, 0, 2}, {0, 0, 3}}, [](Gencyl &) {})},
      {"cardinal", 1,
       with(kBent,
            [](Gencyl &g) {
              g.path_basis = g.contour_basis = {tok::CARDINAL, 0.5f};
            })},
      {"horn", 2.775,
       with(kStraight,
            [&](Gencyl &g) {
              // With i running from 1 to 4, a section has (0.5 + 0.5i)(0.5 + 0.4i) = 0.25 + 0.45i
              // + 0.2i² times the contour's area. The means of i and i² are 2.5 and 7, hence 0.25
              // + 1.125 + 1.4 = 2.775.
              each(g, tok::SCALE, [](float i) {
                return QdVector{0.5f + i * 0.5f, 0.5f + i * 0.4f, 0};
              });
            })},
      {"twisted", 1.5,
       with(kStraight,
            [&](Gencyl &g) {
              g.twist = 60;
              each(g, tok::SCALE, [](float) { return QdVector{1.5f, 1, 0}; });
            })},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    const Polygons polygons = capture(*c.gencyl);
    const Gencyl &g = *c.gencyl;
    double length = 0, area = 0;
    const auto path = spline_curve(g.controls(tok::PATH), g.path_basis, 40);
    const auto contour = spline_curve(g.controls(tok::CONTOUR), g.contour_basis, 40);
    for (size_t i = 1; i < path.size(); ++i) {
      const Vector3d step = path[i].position - path[i - 1].position;
      length += std::sqrt(dot(step, step));
    }
    // Shoelace formula: every step adds the signed triangle between the origin and two neighbours.
    // No closing step is needed, as the contour ends where it began.
    for (size_t i = 1; i < contour.size(); ++i) {
      area += cross(contour[i - 1].position, contour[i].position).z / 2;
    }
    EXPECT_NEAR(closed_volume(polygons), c.size * length * area, 0.005 * length * area);
    check_directions(polygons);
    expect_inside(polygons, *c.gencyl->bounds(true));
    for (const CapturedPolygon &p : polygons) {
      const QdVector face =
          cross(xyz(p.vertices[1]) - xyz(p.vertices[0]), xyz(p.vertices[2]) - xyz(p.vertices[0]));
      ASSERT_GE(dot(face, xyz(p.normals[0])), 0);
    }
  }
}

TEST_F(GencylTest, EndsOfHollowContoursStayInside) {
  auto star = tube(kStraight);
  int i = 0;
  for (auto &[kind, value] : star->data) {
    // i counts contour points alone, since && skips the increment for the path. As 8 sides is an
    // even number, the three repeated points are treated like the first three and the star stays
    // closed.
    if (kind == tok::CONTOUR && i++ % 2) value = value * 0.1f;
  }
  const Polygons polygons = capture(*star);
  double face = 0, overlapping = 0;
  for (const CapturedPolygon &p : polygons) {
    if (p.vertices.size() != 3) continue;
    const QdVector a = xyz(p.vertices[0]);
    // Twice the signed area of a cap triangle; the sides are quads and were skipped. A triangle
    // reaching outside the star would wind the other way and lower face but not overlapping, so
    // equal sums rule that out.
    const double size = cross(xyz(p.vertices[1]) - a, xyz(p.vertices[2]) - a).z;
    face += size * p.normals[0].z;
    overlapping += std::abs(size);
  }
  EXPECT_NEAR(face, overlapping, 1e-6);
  EXPECT_GT(closed_volume(polygons), 0);
}

TEST_F(GencylTest, SettingsPlaceTheSections) {
  auto gencyl = tube(kStraight);
  // Two steps per segment: 3 path segments give 6 rings, 8 contour segments give 16 quads in each,
  // and a cap with 16 corners is cut into 14 triangles.
  EXPECT_EQ(capture(*gencyl).size(), 6u * 16 + 2 * 14);
  gencyl->capped = false;
  // Without caps the last 16 polygons are the last ring, and vertex 1 of its first quad lies on
  // the final section. Each call draws anew and so sees the settings of that moment.
  const auto ring_start = [&] {
    const Polygons polygons = capture(*gencyl);
    return xyz(polygons[polygons.size() - 16].vertices[1]);
  };
  const auto degrees = [&] {
    const QdVector p = ring_start();
    return std::atan2(p.y, p.x) * 180 / std::numbers::pi;
  };
  const double start = degrees();

  // A twist turns with the path, which runs along -z.
  gencyl->twist = 90;
  EXPECT_NEAR(degrees(), start - 90, 0.01);
  gencyl->twist = 0;
  // Unlike the twist, which is spread over the path, these angles add up from section to section,
  // the first included: 7 * 10 = 70 degrees.
  for (int i = 0; i < 6; ++i) gencyl->data.push_back({tok::ROTATE, {10, 0, 0}});
  EXPECT_NEAR(degrees(), start - 70, 0.01);  // 7 sections

  const QdVector before = ring_start();
  gencyl->offset_x = 2;
  EXPECT_NEAR(std::hypot(ring_start().x - before.x, ring_start().y - before.y), 2, 1e-5);
}

TEST_F(GencylTest, ColoursRunAlongThePath) {
  auto gencyl = tube(kStraight);
  for (int i = 0; i < 6; ++i) gencyl->data.push_back({tok::COLOUR, {i * 0.1f, 0, 1}});
  const Polygons polygons = capture(*gencyl);
  // Polygon 14 is the first side, after the 14 triangles of the first cap. Red is a tenth of the
  // index: 0.1 on the first section, 0.15 half a segment further, and 0.4 at the far end, which
  // the last cap shows.
  const CapturedPolygon &first = polygons[14], &cap = polygons.back();
  ASSERT_EQ(first.colours.size(), 4u);
  EXPECT_NEAR(first.colours[0].r, 0.1, 1e-6);
  EXPECT_NEAR(first.colours[1].r, 0.15, 1e-6);
  EXPECT_EQ(first.colours[1].a, 1);
  EXPECT_EQ(first.texcoords[0].x, 1);
  ASSERT_EQ(cap.colours.size(), 3u);
  EXPECT_NEAR(cap.colours[2].r, 0.4, 1e-6);
}

TEST_F(GencylTest, ListsThatDoNotMatchHaveNoEffect) {
  auto gencyl = tube(kStraight);
  const Polygons plain = capture(*gencyl);
  // One scale for six path points. If it were applied, x would shrink to a tenth on polygon 20,
  // which is a side.
  gencyl->data.push_back({tok::SCALE, {0.1f, 0.1f, 0}});
  Gencyl &added = add(std::move(gencyl));
  EXPECT_EQ(reports(), "YACC_PNTS_NE");
  EXPECT_EQ(capture(added)[20].vertices[0].x, plain[20].vertices[0].x);
  expect_inside(plain, *added.bounds(true));

  EXPECT_TRUE(capture(*tube({{0, 0, 0}, {0, 0, 1}, {0, 0, 2}})).empty());
  EXPECT_TRUE(capture(*std::make_unique<Gencyl>()).empty());
}

TEST_F(GencylTest, BlocksOfSceneFilesComeBackTheSame) {
  auto gencyl = tube(kStraight, 4);
  for (const Code kind : {tok::SCALE, tok::ROTATE, tok::COLOUR}) {
    for (int i = 0; i < 6; ++i) gencyl->data.push_back({kind, {1, 1, 0}});
  }
  gencyl->twist = 20;
  gencyl->offset_y = 3;
  gencyl->contour_basis = {tok::CARDINAL, 0.5f};
  gencyl->bounding_box = {{-1, -2, -3}, {1, 2, 3}};
  add(std::move(gencyl));
  check_block(path("block"), *object_, 0);
}

TEST_F(GencylTest, ListingsShowTheSettings) {
  Gencyl gencyl;
  gencyl.capped = true;
  gencyl.path_subdivisions = 3;
  gencyl.data = {{tok::PATH, {1, 2, 3}},
                 {tok::CONTOUR, {1, 2, 0}},
                 {tok::SCALE, {1, 2, 0}},
                 {tok::ROTATE, {10, 0, 0}},
                 {tok::COLOUR, {1, 0.5f, 0}}};
  testing::internal::CaptureStdout();
  gencyl.list();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\t\tGeneralized cylinder.\n\t\t\tTwist value: 0.000000\n\t\t\tThe ends are capped\n"
            "\t\t\tPath subdivision = 3\n\t\t\tPath spline type = Beta2. Tension = 0\n"
            "\t\t\tContour spline type = Beta2. Tension = 0\n\t\t\tContour offsets: x = 0, y = 0\n"
            "\t\t\tPath Vertex 1.0000 2.0000 3.0000\n\t\t\tContour vertex 1.0000 2.0000\n"
            "\t\t\tScale pair 1.0000 2.0000\n\t\t\tContour rotation by 10 degrees\n"
            "\t\t\tColour (1 0.5 0 1).\n");
}
