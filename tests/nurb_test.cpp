/*
 * Checks NURB patches from their first knot to the captured polygons. A patch is filled in steps,
 * sizes and orders first, then U knots, V knots and control points; alloc_nurb_patch takes it
 * over, and capture yields polygons to compare with known shapes. Other tests feed in bad ranges,
 * steps and command arguments and compare the reported labels, or send patches through scene files
 * and listings. The fixture opens an object before a test adds its patches, and reports gathered
 * by one step are read before the next is judged.
 */
#include "geometry/nurb.h"

#include "primitive_checks.h"

namespace {

constexpr float kHalf = 0.70710678f;  // the weight of the middle point of a quarter circle

struct Axis {
  int order;
  std::vector<float> knots;
  // A knot list holds points + order entries, so the number of points follows from it: kArc has 6
  // knots and order 3, which leaves 3 points.
  int points() const { return static_cast<int>(knots.size()) - order; }
};
const Axis kArc = {3, {0, 0, 0, 1, 1, 1}}, kLine = {2, {0, 0, 1, 1}};

/// A patch made in the steps that scripts take.
std::unique_ptr<NurbPatch> make_patch(const Axis &u, const Axis &v, std::vector<QvPoint> points,
                                      bool rational = true) {
  auto patch = std::make_unique<NurbPatch>();
  // Has to be set before the points go in, because a weight given to a patch that is not rational
  // is reported and replaced by 1.
  patch->rational = rational;
  // Sizes and orders come before the knots, whose permitted number is points + order.
  patch->u.points = u.points();
  patch->u.order = u.order;
  patch->v.points = v.points();
  patch->v.order = v.order;
  // U knots go first, since a V knot is refused while the U knots are lacking.
  for (const float knot : u.knots) add_nurb_patch_knot(*patch, tok::UKNOTS, knot);
  for (const float knot : v.knots) add_nurb_patch_knot(*patch, tok::VKNOTS, knot);
  for (const QvPoint &p : points) add_nurb_patch_point(*patch, rational ? 4 : 3, p);
  return patch;
}

/// A quarter of a cylinder of radius 1 about the z axis.
std::unique_ptr<NurbPatch> quarter_cylinder() {
  std::vector<QvPoint> points;
  for (const float z : {0.0f, 2.0f}) {
    // Points run along u first, one arc for each z. Coordinates are not multiplied by the weight
    // beforehand: halfway along the arc, x = (0.25 + 0.5 * 0.7071) / (0.5 + 0.5 * 0.7071) =
    // 0.7071, which lies on the circle.
    points.insert(points.end(), {{1, 0, z, 1}, {1, 1, z, kHalf}, {0, 1, z, 1}});
  }
  return make_patch(kArc, kLine, points);
}

/// An uneven surface with a double knot, which does not begin at its first control points.
std::unique_ptr<NurbPatch> hills() {
  // This gives 7 by 4 points. The surface spans u from knot 3 to knot 7 (counted from 0), thus 3
  // to 6, and v from 0.5 to 3. The double knot at 5 lowers the smoothness there.
  const Axis u = {4, {0, 1, 2, 3, 4, 5, 5, 6, 7, 8, 9}}, v = {3, {-1, 0, 0.5f, 2, 3, 4, 6}};
  std::vector<QvPoint> points;
  for (int j = 0; j < v.points(); ++j) {
    for (int i = 0; i < u.points(); ++i) {
      points.push_back({static_cast<float>(i), std::sin(0.8f * i + 0.6f * j),
                        -static_cast<float>(j), 1 + 0.5f * (i % 2)});
    }
  }
  return make_patch(u, v, points);
}

class Nurb : public LibraryTest {
 protected:
  // Opens the object that receives the patches; tests look into it through object_.
  Nurb() { object_ = add_object("shapes"); }

  NurbPatch &add(std::unique_ptr<NurbPatch> patch) {
    // Taken before the move, which leaves the pointer empty. The reference lets a test change
    // settings of a patch that has already been handed over.
    NurbPatch &added = *patch;
    EXPECT_TRUE(alloc_nurb_patch(std::move(patch)));
    return added;
  }

  Object *object_;
};

}  // namespace

TEST_F(Nurb, RationalArcsLieOnTheCircle) {
  const Polygons polygons = capture(add(quarter_cylinder()));
  // One knot span in each direction, cut into the default 14 subdivisions.
  ASSERT_EQ(polygons.size(), 14u * 14);
  for (const CapturedPolygon &polygon : polygons) {
    for (int i = 0; i < 4; ++i) {
      const QvPoint &p = polygon.vertices[i], &n = polygon.normals[i];
      EXPECT_NEAR(std::hypot(p.x, p.y), 1, 1e-6);
      // The texture coordinate equals the v parameter, which runs from 0 to 1 over a height of 2.
      EXPECT_NEAR(p.z, 2 * polygon.texcoords[i].y, 1e-6);
      // Normals point at the axis here. At (1, 0) the u tangent is +y and the v tangent +z, and v
      // cross u gives -x.
      EXPECT_NEAR(n.x, -p.x, 1e-5);
      EXPECT_NEAR(n.y, -p.y, 1e-5);
      EXPECT_NEAR(polygon.tangents_u[i].x, -p.y, 1e-5);
      EXPECT_NEAR(polygon.tangents_v[i].z, 1, 1e-5);
    }
  }
}

TEST_F(Nurb, SpheresAreClosedAndSmoothAtTheirPoles) {
  // Four quarter arcs joined at double knots: 12 knots less order 3 give the 9 points around. The
  // meridian joins two arcs, with 8 - 3 = 5 points from the south pole to the north pole.
  const Axis circle = {3, {0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4}};
  const Axis meridian = {3, {0, 0, 0, 1, 1, 2, 2, 2}};
  const float around[][2] = {{1, 0},   {1, 1},  {0, 1},  {-1, 1}, {-1, 0},
                             {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
  const float profile[][2] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}};  // radius, z
  std::vector<QvPoint> points;
  for (int j = 0; j < 5; ++j) {
    for (int i = 0; i < 9; ++i) {
      const float radius = profile[j][0];
      // The weight is the product of both directions, so a point in the middle of an arc both ways
      // gets 0.7071 * 0.7071 = 0.5. At the poles the radius is 0 and all nine points of the row
      // coincide, which leaves no u derivative to build a normal from.
      points.push_back({radius * around[i][0], radius * around[i][1], profile[j][1],
                        (i % 2 ? kHalf : 1) * (j % 2 ? kHalf : 1)});
    }
  }
  NurbPatch &sphere = add(make_patch(circle, meridian, points));
  // Turns the normals outwards, where on a unit sphere they equal the position.
  sphere.reverse_normals = true;
  const Polygons polygons = capture(sphere);
  for (const CapturedPolygon &polygon : polygons) {
    for (int i = 0; i < 4; ++i) {
      const QdVector difference = xyz(polygon.normals[i]) - xyz(polygon.vertices[i]);
      ASSERT_LT(std::sqrt(dot(difference, difference)), 1e-3);
      ASSERT_NEAR(polygon.tangents_u[i].z, 0, 1e-4);
    }
  }
  // Vertex 2 of the last polygon is the corner at the end of both u and v, here the north pole.
  EXPECT_NEAR(polygons.back().vertices[2].z, 1, 1e-6);
  EXPECT_NEAR(polygons.back().vertices[2].x, 0, 1e-6);
}

TEST_F(Nurb, NormalsAndTangentsFollowTheSurface) {
  NurbPatch &patch = add(hills());
  // Set after the patch was handed over, so capture has to use the settings of the moment.
  patch.u.subdivisions = patch.v.subdivisions = 80;
  const Polygons whole = capture(patch);
  check_directions(whole);

  patch.reverse_normals = true;
  // Compares with polygons captured before the switch, as only the sign may differ.
  EXPECT_EQ(capture(patch)[9].normals[2].y, -whole[9].normals[2].y);
}

TEST_F(Nurb, KnotsOfAnySizeWork) {
  for (const float scale : {1e-3f, 1.0f, 1e5f}) {
    // The spans are 0.001, 1 and 100000 long, so a fixed tolerance for comparing knots would fail
    // at one end or the other. Seven knots less order 3 give 4 points each way.
    const Axis stretched = {3, {0, 0, 0, scale, 2 * scale, 2 * scale, 2 * scale}};
    std::vector<QvPoint> points;
    for (int j = 0; j < 4; ++j) {
      for (const float x : {0.0f, 1.0f, 3.0f, 4.0f}) points.push_back({x, 5, 1.0f * j, 1});
    }
    NurbPatch &patch = add(make_patch(stretched, stretched, points, false));
    const Polygons polygons = capture(patch);
    // Triple knots at the ends make the surface reach its last control point, (4, 5, 3).
    EXPECT_NEAR(polygons.back().vertices[2].x, 4, 1e-3);
    EXPECT_NEAR(polygons.back().vertices[2].z, 3, 1e-3);
    for (const CapturedPolygon &polygon : polygons) ASSERT_NEAR(polygon.vertices[2].y, 5, 1e-5);
  }
}

TEST_F(Nurb, RangesAndCornersPlaceTheTexture) {
  auto patch = quarter_cylinder();
  // The height is 2 * v, so this range cuts out z from 0.5 to 1.5. Texture coordinates keep the
  // parameters instead of stretching to 0 and 1.
  patch->v.minimum = 0.25f;
  patch->v.maximum = 0.75f;
  NurbPatch &part = add(std::move(patch));
  Polygons polygons = capture(part);
  EXPECT_NEAR(polygons.front().vertices[0].z, 0.5, 1e-6);
  EXPECT_NEAR(polygons.back().vertices[2].z, 1.5, 1e-6);
  EXPECT_EQ(polygons.front().texcoords[0].y, 0.25f);
  EXPECT_EQ(polygons.back().texcoords[2].y, 0.75f);
  EXPECT_EQ(polygons.back().texcoords[2].x, 1);

  const float corners[] = {1, 0, 1, 1, 0, 1, 0, 0};  // a quarter turn
  EXPECT_TRUE(set_nurb_patch_textures(part, corners));
  polygons = capture(part);
  // The corners go around the patch: (0,0), (1,0), (1,1), (0,1). At u = 1, v = 0.75 the second and
  // third mix to 0.25 * (1, 1) + 0.75 * (0, 1) = (0.25, 1).
  EXPECT_EQ(polygons.back().texcoords[2].x, 0.25f);
  EXPECT_EQ(polygons.back().texcoords[2].y, 1);
}

TEST_F(Nurb, RangesAreSettledWithinTheKnots) {
  const struct {
    float minimum, maximum, settled_minimum, settled_maximum;
    const char *reports;
  } cases[] = {
      {0.5f, 0.5f, 0, 1, "ERR_NURB_UMIN"},
      {-1, 2, 0, 1, "ERR_NURB_UMIN_RANGE ERR_NURB_UMAX_RANGE"},
      {0.25f, 5, 0.25f, 1, "ERR_NURB_UMAX_RANGE"},
      {4, 5, 0, 1, "ERR_NURB_UMAX_RANGE"},
      {kNoRange, kNoRange, 0, 1, ""},
  };
  for (const auto &c : cases) {
    auto patch = quarter_cylinder();
    patch->u.minimum = c.minimum;
    patch->u.maximum = c.maximum;
    // A bad range is reported but repaired, so the check still succeeds. Equal limits fall back to
    // the whole range, limits outside the knots move to their ends, and kNoRange takes the whole
    // range silently.
    EXPECT_TRUE(check_nurb_patch_data(*patch));
    EXPECT_EQ(patch->u.minimum, c.settled_minimum);
    EXPECT_EQ(patch->u.maximum, c.settled_maximum);
    EXPECT_EQ(reports(), c.reports);
  }

  // A surface without extent shows nothing.
  NurbPatch &empty = add(make_patch({2, {1, 1, 1, 1}}, kLine, std::vector<QvPoint>(4)));
  // All U knots are 1, so the range has no length. The patch is accepted nevertheless and simply
  // yields no polygons.
  EXPECT_TRUE(capture(empty).empty());
}

TEST_F(Nurb, StepsRefuseWhatDoesNotFit) {
  auto patch = std::make_unique<NurbPatch>();
  patch->u.points = patch->u.order = patch->v.points = patch->v.order = 2;
  EXPECT_FALSE(add_nurb_patch_knot(*patch, tok::VKNOTS, 0));
  // With 2 points and order 2, four knots fit. 0 and 1 are taken, the second 0 is refused as
  // decreasing, two more 1s fill the list and the last 1 is one too many.
  for (const float knot : {0, 1, 0, 1, 1, 1}) add_nurb_patch_knot(*patch, tok::UKNOTS, knot);
  EXPECT_EQ(reports(), "ERR_NURB_VBFU ERR_NURB_UDEC ERR_NURB_2MANY_U");
  EXPECT_FALSE(add_nurb_patch_point(*patch, 2, {}));
  // The patch is not rational yet, so the weight 2.5 is reported and becomes 1, but the point is
  // kept.
  EXPECT_TRUE(add_nurb_patch_point(*patch, 4, {1, 2, 3, 2.5f}));
  EXPECT_EQ(patch->points[0].w, 1);
  patch->rational = true;
  // A weight has to be positive; 0 also becomes 1.
  EXPECT_TRUE(add_nurb_patch_point(*patch, 4, {1, 2, 3, 0}));
  EXPECT_EQ(patch->points[1].w, 1);
  EXPECT_EQ(reports(), "ERR_NURB_CTRL ERR_NURB_RAT ERR_NURB_W_POS");
  const float values[] = {0, 0, 1, 0, 1, 1, 0, 1.0001f};
  // Texture corners need eight values from 0 to 1. The last one is just above, and the shortened
  // list below has only seven.
  EXPECT_FALSE(set_nurb_patch_textures(*patch, values));
  EXPECT_FALSE(set_nurb_patch_textures(*patch, std::span(values).first(7)));
  EXPECT_EQ(reports(), "ERR_NURB_TXTRNORM ERR_NURB_TXTRC");

  // Only two of four points are there, and this alone is reported although the V knots are missing
  // too. The next check gets past the points and finds the knots.
  EXPECT_FALSE(check_nurb_patch_data(*patch));
  patch->points.resize(4);
  EXPECT_FALSE(alloc_nurb_patch(std::move(patch)));
  EXPECT_EQ(reports(), "ERR_NURB_NUM_CTL ERR_NURB_NUM_VKNT");
  EXPECT_TRUE(object_->primitives.empty());
}

TEST_F(Nurb, BlocksOfSceneFilesComeBackTheSame) {
  NurbPatch &rational = add(quarter_cylinder());
  const float corners[] = {1, 0, 1, 1, 0, 1, 0, 0};
  set_nurb_patch_textures(rational, corners);
  add(make_patch(kLine, kLine, std::vector<QvPoint>(4, {1, 2, 3, 1}), false));
  for (const size_t i : {0, 1}) check_block(path("block"), *object_, i);
  // Drops earlier reports, so that those below stem from the bad block alone.
  take_reports();

  // A block whose values make no surface.
  rational.v.order = 3;
  EXPECT_TRUE(read_primitive(written(path("order"), [&](BdfWriter &file) {
    // The extra knot keeps the count right at 2 + 3 = 5, so what remains wrong is an order of 3
    // with only 2 points.
    rational.v.knots.push_back(1);
    rational.write(file);
  })));
  EXPECT_EQ(reports(), "ERR_NURB_ORDER ERR_REMOVE_PRIM");
}

TEST_F(Nurb, ListingsShowTheSettings) {
  const NurbPatch &patch = add(quarter_cylinder());
  // Has to start before the listing. The comparison is exact, down to the blank after the last
  // knot.
  testing::internal::CaptureStdout();
  patch.list();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\t\tNURB patch\n\t\t\tNumber of control points: u = 3, v = 2\n"
            "\t\t\tPatch order: u = 3, v = 2\n\t\t\tSubdiv. in U set by global subdiv parameter\n"
            "\t\t\tSubdiv. in V set by global subdiv parameter\n"
            "\t\t\tUrange: umin = 0, umax = 1\n\t\t\tVrange: vmin = 0, vmax = 1\n"
            "\t\t\tPatch is rational\n\t\t\tU knots: 0 0 0 1 1 1 \n\t\t\tV knots: 0 0 1 1 \n"
            "\t\t\tBounding box:\n\t\t\t\t(0.00 0.00 0.00) to (1.00 1.00 2.00).\n"
            "\t\t\tControl points:\n\t\t\t\t1.00 0.00 0.00 1.00 \n\t\t\t\t1.00 1.00 0.00 0.71 \n"
            "\t\t\t\t0.00 1.00 0.00 1.00 \n\t\t\t\t1.00 0.00 2.00 1.00 \n"
            "\t\t\t\t1.00 1.00 2.00 0.71 \n\t\t\t\t0.00 1.00 2.00 1.00 \n");
}

TEST_F(Nurb, TheCommandBuildsAndRefuses) {
  // Ends the fixture's object, so that the command's patches land in the new one.
  g_scene->object_being_defined = nullptr;
  Qv_Object_Define("sail", CMDEND);
  auto &primitives = g_scene->objects.find("sail")->primitives;
  const QdInt two = 2;
  const float knots[] = {0, 0, 1, 1}, falling[] = {0, 0, 1, 0.5f}, weights[] = {1, 2, 3, 4};
  const QdVector points[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  // The trailing arguments vary by call; without any, the command ends after the U knots.
  const auto define = [&](const float *u_knots, auto... args) {
    Qv_Primitive(qk_nurbpatch, qk_numuctrlpnts, &two, CMDSEP, qk_numvctrlpnts, &two, CMDSEP,
                 qk_uorder, &two, CMDSEP, qk_vorder, &two, CMDSEP, qk_uknots, u_knots, CMDSEP,
                 args..., CMDEND);
  };
  // V knots and vertices are missing.
  define(knots);
  EXPECT_EQ(reports(), "ERR_NURB_NO_PARAM6");
  // The U knots fall from 1 to 0.5, which stops the whole patch from being added.
  define(falling, qk_vknots, knots, CMDSEP, qk_vertices, points);
  EXPECT_EQ(reports(), "ERR_NURB_UDEC");
  EXPECT_TRUE(primitives.empty());

  // A null pointer for the weights counts as none and leaves the patch not rational.
  define(knots, qk_vknots, knots, CMDSEP, qk_weights, nullptr, CMDSEP, qk_vertices, points);
  // Weights may follow the vertices they belong to.
  define(knots, qk_vknots, knots, CMDSEP, qk_vertices, points, CMDSEP, qk_texture, points, CMDSEP,
         qk_weights, weights);
  EXPECT_EQ(reports(), "");
  ASSERT_EQ(primitives.size(), 2u);
  EXPECT_FALSE(static_cast<NurbPatch &>(*primitives[0]).rational);
  EXPECT_EQ(static_cast<NurbPatch &>(*primitives[1]).points[3].w, 4);
  EXPECT_TRUE(static_cast<NurbPatch &>(*primitives[1]).texture);
}
