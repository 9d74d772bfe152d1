// The patterns of procedural textures.
#include <cmath>

#include "materials/patterns.h"
#include "support.h"

using namespace qv;

namespace {

constexpr QvRgba kFirst = {1, 0, 0, 1}, kSecond = {0, 1, 0, 1}, kThird = {0, 0, 1, 1};

// Entries of param that the list doesn't reach keep the defaults of PatternParams. The copy has no
// bound of its own, so a list must fit into param; the longest one in these tests has six values.
// update_fractal_weight comes last, when the code and all parameters are in place.
PatternParams params_of(Code code, std::initializer_list<float> param = {}) {
  PatternParams params;
  params.code = code;
  params.colour1 = kFirst;
  params.colour2 = kSecond;
  params.colour3 = kThird;
  std::ranges::copy(param, params.param);
  params.update_fractal_weight();
  return params;
}

// Eye and world space coincide here and no eye_to_primitive is given, so a point passed to
// sample() is the point at which the pattern is looked up.
const PatternSpaces kEyeSpace = {kIdentity, kIdentity};

struct Sampled {
  QvRgba colour;
  QdVector normal;
};

// Runs a pattern on one point spread over all lanes and reads the answer from lane 0. The starting
// values serve as marks: a colour still at -1 was not written by the pattern, and a normal still
// at (0, 0, -1) was not turned.
Sampled sample(const PatternParams &params, const QdVector &point,
               const PatternSpaces &spaces = kEyeSpace, const PatternPlacement &placement = {}) {
  LaneVector normals = lanes(QdVector{0, 0, -1});
  LaneColour colours = lanes(QvRgba{-1, -1, -1, -1});
  Pattern(params, spaces, placement).apply(lanes(point), normals, colours);
  return {one_of(colours, 0), one_of(normals, 0)};
}

void expect_colour(const QvRgba &colour, const QvRgba &expected) {
  EXPECT_NEAR(colour.r, expected.r, 1e-4);
  EXPECT_NEAR(colour.g, expected.g, 1e-4);
  EXPECT_NEAR(colour.b, expected.b, 1e-4);
  EXPECT_EQ(colour.a, 1);
}

// The blend from kFirst to kSecond, with t as the share of the second: mix(0.1f) is {0.9, 0.1, 0,
// 1}.
QvRgba mix(float t) {
  return {1 - t, t, 0, 1};
}

TEST(Patterns, ColoursAtKnownPlaces) {
  using namespace pattern;
  // Some rows probe the edges of a rule. RGB takes the part above the next lower whole number, so
  // -0.25 gives 0.75. A checker point at -0.0005 still belongs to the cell above 0, while -0.5
  // lies in the next one. The transition {2, 4} starts at 2 and is 4 wide: height 4 gives (4 - 2)
  // / 4 = 0.5, and 7 is past the end. With 1 as its fourth parameter it repeats, so (7 - 2) / 4 =
  // 1.25 becomes 0.25.
  const struct {
    Code code;
    std::initializer_list<float> param;
    QdVector point;
    QvRgba colour;
  } cases[] = {
      {tok::RGB, {}, {1.25f, 2.5f, -0.25f}, {0.25f, 0.5f, 0.75f, 1}},
      {tok::HSV, {}, {0.5f, 0.25f, 0.5f}, {0.25f, 0.25f, 0.25f, 1}},
      {checker, {}, {0.5f, 0.5f, 0.5f}, kFirst},
      {checker, {}, {1.5f, 0.5f, 0.5f}, kSecond},
      {checker, {}, {-0.5f, 0.5f, 0.5f}, kSecond},
      {checker, {}, {-0.0005f, 0.5f, 0.5f}, kFirst},
      {checker2, {0, 1}, {0.5f, 7.5f, 0.5f}, kFirst},
      {checkerblend, {}, {0.1f, 0, 0.5f}, mix(0.1f)},
      {checkerblend, {}, {-0.1f, 0, 0.5f}, mix(0.9f)},
      {checkerblend, {}, {1.5f, 0, 0.5f}, kSecond},
      {checkermarble, {}, {1.5f, 0, 0.5f}, kSecond},
      {floor1, {}, {0.5f, 0, 0.5f}, kSecond},
      {floor1, {}, {0.1f, 0, 0.1f}, kFirst},
      {floor1, {0, 0.2f}, {0.45f, 0, 0.05f}, kThird},
      {floor2, {}, {0.05f, 0, 0.05f}, kSecond},
      {floor2, {}, {0.2f, 0, 0.05f}, kFirst},
      {floor2, {}, {0.95f, 0, 0.4f}, kSecond},
      {grid, {0.1f}, {0.95f, 0, 0.5f}, kSecond},
      {grid, {0.1f}, {0.5f, 0, 0.5f}, kFirst},
      {parquet, {}, {3.01f, 0, 0.5f}, {0.1f, 0, 0, 1}},
      {hardwood, {0, 0, 0, 0.05f}, {4.02f, 0, 0.5f}, {0, 0, 0, 1}},
      {wood, {0, 0, 1.5f}, {0, 3, 0}, mix(0.0625f)},
      {transition, {2, 4}, {0, 1, 0}, kFirst},
      {transition, {2, 4}, {0, 4, 0}, mix(0.5f)},
      {transition, {2, 4}, {0, 7, 0}, kSecond},
      {transition, {2, 4, 0, 1}, {0, 7, 0}, mix(0.25f)},
      {transition, {2, 4, 3}, {0, 7, 4}, mix(0.5f)},
      {strata, {}, {0, 0, 0}, {0.75f, 0, 0, 1}},
      {mountain, {4}, {0, 1, 0}, {0.25f, 0.25f, 0.25f, 1}},
      {hlssweep, {}, {0, 1 / 3.0f, 0}, {0, 1, 0, 1}},
      {soap, {0, 0, 0}, {0, 0, 0}, {1, 1, 1, 1}},
  };
  for (const auto &c : cases) {
    // The comparisons sit in expect_colour, whose own place would be the same for each row, so the
    // trace has to name the pattern and the point.
    SCOPED_TRACE(testing::Message() << proc_texture_name_from_code(c.code) << " at " << c.point.x
                                    << ' ' << c.point.y << ' ' << c.point.z);
    expect_colour(sample(params_of(c.code, c.param), c.point).colour, c.colour);
  }
}

TEST(Patterns, BumpsTurnNormalsAndLeaveColours) {
  for (const Code code :
       {Code(tok::BUMP), Code(pattern::windy), Code(pattern::waves), Code(pattern::randombump),
        Code(pattern::wildbump), Code(pattern::chaoticbump)}) {
    const Sampled bumped = sample(params_of(code, {0.5f}), {0.3f, 0.4f, 0.6f});
    // The mark from sample() must survive: a bump pattern may touch the normal only.
    EXPECT_EQ(bumped.colour.r, -1) << code;
    EXPECT_NEAR(dot(bumped.normal, bumped.normal), 1, 1e-5) << code;
    // The normal came in with x and y at 0, so any sideways part comes from the bump.
    EXPECT_GT(std::abs(bumped.normal.x) + std::abs(bumped.normal.y), 0.01f) << code;
  }
  // Without a strength in the first parameter, randombump leaves the normal exactly as it came.
  EXPECT_EQ(sample(params_of(pattern::randombump), {0.3f, 0.4f, 0.6f}).normal.z, -1);
}

// A wave's bump points away from its source; a turned primitive takes the direction along.
TEST(Patterns, BumpsFollowTheirPrimitive) {
  const PatternParams params = params_of(pattern::waves, {1, 4});
  QdMatrix turned = kIdentity;
  make_rotate_matrix(turned, tok::Z_AXIS, 90, false);
  const PatternSpaces spaces = {
      .world_to_eye = kIdentity, .eye_to_world = kIdentity, .eye_to_primitive = &turned};
  // From this far out, the directions from wave sources near the origin are almost parallel to the
  // x axis, and after the quarter turn to the y axis.
  const QdVector point = {1000, 0, 0};
  const QdVector in_primitive = transform_position(point, turned);
  // The reference is looked up directly in primitive coordinates, with no matrix involved. The
  // second sample starts from the eye point and must find the same bump, carried over by the
  // matrix.
  const QdVector plain = sample(params, in_primitive).normal;
  const QdVector followed = sample(params, point, spaces).normal;
  const QdVector expected = transform_vector(plain, turned);
  // Without a clear bump along y, the comparisons below would also hold for a pattern that did
  // nothing.
  EXPECT_GT(std::abs(plain.y), 0.1f);
  EXPECT_NEAR(followed.x, expected.x, 1e-3);
  EXPECT_NEAR(followed.y, expected.y, 1e-3);
}

TEST(Patterns, BumpsAreAsStrongInAnySize) {
  const PatternParams params = params_of(tok::BUMP);
  const QdVector point = {0.3f, 0.4f, 0.6f};
  const QdVector expected = sample(params, point).normal;
  for (const float size : {0.1f, 10.0f}) {
    QdMatrix to_primitive = kIdentity;
    make_scale_matrix(to_primitive, {1 / size, 1 / size, 1 / size}, false);
    const PatternSpaces spaces = {
        .world_to_eye = kIdentity, .eye_to_world = kIdentity, .eye_to_primitive = &to_primitive};
    // The point grows with the primitive, so the lookup lands on the same place: for size 0.1, 0.3
    // * 0.1 * 10 is 0.3 again. Only the strength could then differ, if the scale of the matrix
    // leaked into the normal.
    const QdVector normal = sample(params, point * size, spaces).normal;
    EXPECT_NEAR(normal.x, expected.x, 1e-3) << size;
    EXPECT_NEAR(normal.y, expected.y, 1e-3) << size;
  }
}

// Rounding moves the points of a face to and fro across the border that it lies on.
TEST(Patterns, FacesOnBordersLieInOneCell) {
  for (const Code code :
       {Code(tok::RGB), Code(tok::HSV), Code(tok::YIQ), Code(pattern::checker),
        Code(pattern::floor2), Code(pattern::parquet), Code(pattern::hardwood),
        Code(pattern::hardwood2), Code(pattern::transition), Code(pattern::clouds)}) {
    // The fourth parameter is the one that the hardwood row of the colour table sets too; the
    // first three stay at 0.
    const PatternParams params = params_of(code, {0, 0, 0, 0.05f});
    for (const float border : {-1.0f, 0.0f, 1.0f}) {
      for (float QdVector::*axis : {&QdVector::x, &QdVector::y, &QdVector::z}) {
        // 0.37 keeps the other two coordinates well inside a cell, so only the chosen axis is near
        // a border.
        QdVector below = {0.37f, 0.37f, 0.37f}, above = below;
        // A step of 1e-6 is still larger than the spacing of floats near 1, so the two points
        // really lie on different sides. With a plain fraction, RGB would give almost 1 below the
        // border and almost 0 above it, far outside the tolerance of 0.05.
        below.*axis = border - 1e-6f;
        above.*axis = border + 1e-6f;
        const QvRgba a = sample(params, below).colour, b = sample(params, above).colour;
        EXPECT_NEAR(a.r, b.r, 0.05f) << code << ' ' << border;
        EXPECT_NEAR(a.g, b.g, 0.05f) << code << ' ' << border;
        EXPECT_NEAR(a.b, b.b, 0.05f) << code << ' ' << border;
      }
    }
  }
}

TEST(Patterns, LieWhereTheyArePlaced) {
  // The two shifts differ, 0.25 to the primitive and 0.5 to the world, so the red of the RGB
  // pattern tells which space was used.
  QdMatrix to_primitive = kIdentity, to_world = kIdentity;
  make_translate_matrix(to_primitive, {0.25f, 0, 0}, false);
  make_translate_matrix(to_world, {0.5f, 0, 0}, false);
  QdMatrix from_world;
  matrix_invert(to_world, from_world);
  const PatternSpaces spaces = {
      .world_to_eye = from_world, .eye_to_world = to_world, .eye_to_primitive = &to_primitive};
  TextureTransform doubled, shifted;
  make_scale_matrix(doubled.matrix, {2, 2, 2}, false);
  doubled.matrix_class = MatrixClass::scale;
  make_translate_matrix(shifted.matrix, {0, 0.125f, 0}, false);
  shifted.matrix_class = MatrixClass::translation;
  // The matrices are set by hand here, so their inverses must be filled in as well before a
  // pattern uses the transforms.
  for (TextureTransform *t : {&doubled, &shifted}) matrix_invert(t->matrix, t->inverse);

  const PatternParams params = params_of(tok::RGB);
  const QdVector point = {0.125f, 0.5f, 0};
  expect_colour(sample(params, point).colour, {0.125f, 0.5f, 0, 1});
  // Red is 0.125 + 0.25 in primitive space; the next line gets 0.125 + 0.5 in world space.
  expect_colour(sample(params, point, spaces).colour, {0.375f, 0.5f, 0, 1});
  expect_colour(sample(params, point, spaces, {.in_world = true}).colour, {0.625f, 0.5f, 0, 1});
  // The inverses act on the primitive point (0.375, 0.5, 0), the layer's first: halving gives
  // (0.1875, 0.25, 0), then the shift takes 0.125 from y. The other order would give 0.1875 for y.
  expect_colour(sample(params, point, spaces, {.layer = &doubled, .texture = &shifted}).colour,
                {0.1875f, 0.125f, 0, 1});

  // The second parameter lifts a landscape.
  const PatternParams mountain = params_of(pattern::mountain, {0, 0.25f});
  // Both spaces move points along x only, so the height is 0.5 in each and the lift leaves 0.5 -
  // 0.25 = 0.25.
  expect_colour(sample(mountain, point, spaces, {.in_world = true}).colour,
                {0.25f, 0.25f, 0.25f, 1});
  expect_colour(sample(mountain, point, spaces).colour, {0.25f, 0.25f, 0.25f, 1});
}

TEST(Patterns, RandomOnesDependOnThePointOnly) {
  const PatternParams params = params_of(pattern::randomcolormix);
  const QvRgba first = sample(params, {1, 2, 3}).colour;
  EXPECT_FALSE(sample(params, {1, 2, 3.001f}).colour == first);
  // Another point was sampled in between, so a generator that carried its state from call to call
  // would fail here.
  EXPECT_TRUE(sample(params, {1, 2, 3}).colour == first);
}

TEST(Patterns, SurviveAnyPointAndParameter) {
  // Going through the whole range of numbers brings in each named pattern without a list to keep
  // up to date.
  for (int code = 0; code < 10000; ++code) {
    if (code == tok::OFF || !proc_texture_name_from_code(code)) continue;
    SCOPED_TRACE(proc_texture_name_from_code(code));
    for (const float value : {-5.0f, 1e9f, -1e30f, INFINITY, NAN}) {
      PatternParams params = params_of(code, {value, value, value, value, value, value});
      // The extreme value serves as a coordinate too, so infinite and NaN points are covered along
      // with such parameters.
      for (const float x : {0.3f, -1e12f, value}) {
        const Sampled result = sample(params, {x, -x, x});
        EXPECT_TRUE(is_finite(result.normal)) << value << " at " << x;
        // A NaN fails this test, since comparisons with it are false. The -1 that bump patterns
        // leave behind passes.
        EXPECT_TRUE(std::abs(result.colour.r) <= 1 && std::abs(result.colour.g) <= 1 &&
                    std::abs(result.colour.b) <= 1)
            << value << " at " << x;
      }
    }
  }
}

using PatternReports = LibraryTest;

// The constructor alone must report the unknown code; apply() is not reached.
TEST_F(PatternReports, ACodeWithoutPatternIsAnInternalError) {
  EXPECT_THROW(Pattern(params_of(8990), kEyeSpace, {}), FatalReport);
  EXPECT_EQ(reports(), "FATAL_DEF_REACHED");
}

}  // namespace
