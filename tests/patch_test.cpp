/*
 * Follows bicubic patches from control points to polygons, and through scene files, listings and
 * the command interface. Grids from hills are split up by capture, and the corners, normals and
 * texture coordinates that come out are compared with formulas worked out on the spot. Patches
 * reach an object through alloc_patch, a file block or Qv_Primitive, and refused ones must leave
 * it empty. Each command's reports are read before the next one runs, so that every comparison
 * sees its own codes.
 */
#include "geometry/patch.h"

#include "../examples/teapot.h"
#include "primitive_checks.h"

namespace {

// Opens an object that receives the patches made by alloc_patch and by blocks read from files.
class Patch : public LibraryTest {
 protected:
  Patch() { object_ = add_object("shapes"); }

  Object *object_;
};

/// A hilly grid.
QdVector control_point(int i, int j) {
  // A height over the x-z plane, so the grid can't fold over. With i along x and j along -z, the
  // cross product of the two directions points up, which the normal test relies on.
  return {static_cast<float>(i), std::sin(0.8f * i + 0.6f * j), -static_cast<float>(j)};
}

std::unique_ptr<BicubicPatch> hills(int u_points, int v_points, const SplineBasis &u_basis,
                                    const SplineBasis &v_basis) {
  auto patch = std::make_unique<BicubicPatch>();
  // The -1 means no subdivision override, so the scene's setting applies. Point counts are set
  // before points are added.
  patch->u = {static_cast<int16_t>(u_points), -1, u_basis};
  patch->v = {static_cast<int16_t>(v_points), -1, v_basis};
  // Points are stored with u running fastest: point (i, j) is at j * u_points + i.
  for (int j = 0; j < v_points; ++j) {
    for (int i = 0; i < u_points; ++i) add_patch_point(*patch, control_point(i, j));
  }
  return patch;
}

double distance(const QvPoint &a, const QvPoint &b) {
  return std::hypot(a.x - b.x, a.y - b.y, a.z - b.z);
}

}  // namespace

TEST_F(Patch, BezierPatchesFollowTheBernsteinPolynomials) {
  const auto patch = hills(4, 4, {tok::BEZIER}, {tok::BEZIER});
  const Polygons polygons = capture(*patch);
  // Four by four points make one segment, split 6 by 6. As triangles it gives twice as many.
  ASSERT_EQ(polygons.size(), 36u);
  const auto bernstein = [](int i, double t) {
    constexpr int kChoose[] = {1, 3, 3, 1};
    return kChoose[i] * std::pow(t, i) * std::pow(1 - t, 3 - i);
  };
  for (const CapturedPolygon &polygon : polygons) {
    for (int corner = 0; corner < 4; ++corner) {
      // The texture coordinates of a single segment are its parameters, so the exact point can be
      // worked out from them. At t = 0.5 the four weights are 1/8, 3/8, 3/8 and 1/8.
      const QdVector &uv = polygon.texcoords[corner];
      QdVector expected = {};
      for (int i = 0; i < 16; ++i) {
        const double weight = bernstein(i % 4, uv.x) * bernstein(i / 4, uv.y);
        expected = expected + control_point(i % 4, i / 4) * static_cast<float>(weight);
      }
      EXPECT_LT(distance(polygon.vertices[corner], vector_to_point(expected)), 1e-5);
    }
  }
  g_scene->opt.subdivisions.triangles = true;
  EXPECT_EQ(capture(*patch).size(), 72u);
}

TEST_F(Patch, ThreeBasesMakeTheUniformSpline) {
  // With these parameters all three reduce to the uniform cubic B-spline, so the later two are
  // compared with the first.
  const SplineBasis bases[] = {{tok::BETA, 1, 0}, {tok::BETA2, 0}, {tok::TENSION, 1}};
  Polygons first;
  for (const SplineBasis &basis : bases) {
    const Polygons polygons = capture(*hills(7, 5, basis, basis));
    // Each dimension has three segments fewer than points: 7 - 3 = 4 by 5 - 3 = 2, with 36
    // polygons each.
    ASSERT_EQ(polygons.size(), 4u * 2 * 36);
    // The coordinates run from 0 to 1 over the whole patch and don't begin again at each segment.
    EXPECT_FLOAT_EQ(polygons.back().texcoords[2].x, 1);
    EXPECT_FLOAT_EQ(polygons.back().texcoords[2].y, 1);
    if (first.empty()) first = polygons;
    for (size_t i = 0; i < first.size(); ++i) {
      for (int corner = 0; corner < 4; ++corner) {
        ASSERT_LT(distance(first[i].vertices[corner], polygons[i].vertices[corner]), 1e-5);
      }
    }
  }
}

TEST_F(Patch, NormalsAndTangentsFollowTheSurface) {
  for (const SplineBasis &basis : {SplineBasis{tok::BETA, 1.5f, 2},
                                   {tok::BETA2, 3},
                                   {tok::CARDINAL, 0.5f},
                                   {tok::TENSION, 0.7f}}) {
    SCOPED_TRACE(basis.type);
    auto patch = hills(5, 6, basis, {tok::CARDINAL, 0.5f});
    // A fine division keeps the flat polygons close to the curved surface, so their directions can
    // be compared.
    patch->u.subdivisions = patch->v.subdivisions = 60;
    Polygons polygons = capture(*patch);
    check_directions(polygons);
    for (const CapturedPolygon &p : polygons) ASSERT_GT(p.normals[0].y, 0);

    // Size and place make no difference.
    for (QdVector &point : patch->points) point = point * 0.001f + QdVector{0.5f, 0, 0};
    const Polygons small = capture(*patch);
    for (size_t i = 0; i < small.size(); ++i) {
      ASSERT_LT(distance(small[i].normals[0], polygons[i].normals[0]), 0.01);
    }
  }
}

TEST_F(Patch, PolesAreSmooth) {
  // An eighth of a sphere, of which one edge is a point.
  const float k = 0.5523f, arc[4][2] = {{1, 0}, {1, k}, {k, 1}, {0, 1}};
  auto patch = hills(4, 4, {tok::BEZIER}, {tok::BEZIER});
  for (int i = 0; i < 16; ++i) {
    const auto [radius, z] = arc[i / 4];
    patch->points[i] = {radius * arc[i % 4][0], radius * arc[i % 4][1], z};
  }
  for (const CapturedPolygon &polygon : capture(*patch)) {
    for (int i = 0; i < 4; ++i) {
      // On a unit sphere around the origin the normal equals the position. At the pole the
      // derivative along u vanishes, so the normal there can't come from the plain cross product.
      ASSERT_LT(distance(polygon.normals[i], polygon.vertices[i]), 2e-3);
      ASSERT_NEAR(polygon.tangents_u[i].z, 0, 1e-3);
    }
  }
}

TEST_F(Patch, BlocksOfSceneFilesComeBackTheSame) {
  // Counts, bases and parameters differ between u and v, so a mix-up of the two would be noticed.
  ASSERT_TRUE(alloc_patch(hills(5, 4, {tok::BETA, 2, 3}, {tok::CARDINAL, 0.25f})));
  check_block(path("block"), *object_, 0);
}

TEST_F(Patch, DamagedBlocksAreRefused) {
  const struct {
    const char *name;
    std::function<void(BdfWriter &)> write;
    const char *reports;
  } cases[] = {
      {"points before their counts",
       [](BdfWriter &file) { file.vertices(0x8d8, std::vector<QdVector>(16)); },
       "ERR_BDF_BADCNT ERR_REMOVE_PRIM"},
      {"too few points",
       [](BdfWriter &file) {
         // Three by six would be 18 points, more than the 16 of the smallest patch, but each
         // dimension needs four of its own.
         file.shorts(0x8d9, 3);
         file.shorts(0x8da, 6);
       },
       "ERR_BDF_VALUE ERR_REMOVE_PRIM"},
      {"no basis",
       [](BdfWriter &file) {
         file.shorts(0x8d9, 4);
         file.shorts(0x8da, 4);
         file.vertices(0x8d8, std::vector<QdVector>(16));
         file.shorts(0x8df, 5);
       },
       "ERR_BDF_VALUE ERR_REMOVE_PRIM"},
      {"counts that changed",
       [](BdfWriter &file) {
         file.shorts(0x8d9, 4);
         file.shorts(0x8da, 4);
         file.vertices(0x8d8, std::vector<QdVector>(16));
         file.shorts(0x8df, 0);
         file.shorts(0x8e0, 0);
         // The count changes after 16 points have been read, so it no longer fits them. Each value
         // may pass by itself; the final check of the whole patch has to catch this.
         file.shorts(0x8da, 4000);
       },
       "ERR_REMOVE_PRIM"},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    read_primitive(written(path("damaged"), [&](BdfWriter &file) {
      // Has to be a named variable: the block encloses what is written during its lifetime.
      const BdfWriter::Block block(file, kPatchBlock);
      c.write(file);
    }));
    EXPECT_EQ(reports(), c.reports);
    EXPECT_TRUE(object_->primitives.empty());
  }
}

TEST_F(Patch, ListingsShowTheSettings) {
  auto patch = hills(4, 4, {tok::BETA, 1, 0}, {tok::CARDINAL, 0.5f});
  patch->v.subdivisions = 3;
  for (QdVector &point : patch->points) point = {1, 2, 3};
  // The listing shows the box widened by its own size on every side: x from 0 to 1 becomes -1 to
  // 2.
  patch->bounding_box = {{0, 0, 0}, {1, 2, 3}};
  alloc_patch(std::move(patch));
  testing::internal::CaptureStdout();
  object_->primitives[0]->list();
  const std::string text = testing::internal::GetCapturedStdout();
  std::string expected =
      "\t\t`u' dimension basis and parameters:\n"
      "\t\t\tBeta spline. Bias = 1.00, tension = 0.00\n"
      "\t\t`v' dimension basis and parameters:\n\t\t\tCardinal spline. Tension = 0.50\n"
      "\t\t\tusing a `v' subdivision override value of 3\n\t\t\t4 u points by 4 v points.\n"
      "\t\t\tBounding box:\n\t\t\t\t(-1.00 -2.00 -3.00) to (2.00 4.00 6.00).\n";
  for (int i = 0; i < 16; ++i) expected += "\t\t\tknot (1.00 2.00 3.00).\n";
  EXPECT_EQ(text, expected);
}

class PatchCommand : public LibraryTest {
 protected:
  PatchCommand() { Qv_Object_Define("pot", CMDEND); }

  // The extra arguments go in just before CMDEND, so they need separators between them but none at
  // the end. Without them the patch has no vertices. The v basis is fixed, as the tests vary u.
  template <class... Args>
  void define(QdInt u_points, QdInt v_points, QdToken u_basis, Args... args) {
    Qv_Primitive(qk_patch, qk_numuctrlpnts, &u_points, CMDSEP, qk_numvctrlpnts, &v_points, CMDSEP,
                 qk_ubasis, u_basis, CMDSEP, qk_vbasis, qk_beta2, CMDSEP, args..., CMDEND);
  }
  auto &primitives() { return g_scene->objects.find("pot")->primitives; }

  // More points than any patch here uses; the two counts decide how many are read.
  const std::vector<QdVector> points_ = std::vector<QdVector>(100);
};

TEST_F(PatchCommand, SettlesTheParametersOfEachBasis) {
  const QdFloat two = 2;
  // The same tension of 2 lands in the second parameter for beta and in the first for beta2. For
  // cardinal and tension it is out of range: it is reported and the default stays. Bezier has no
  // parameters and ignores it silently.
  const struct {
    QdToken basis;
    bool given;
    float first, second;
    const char *reports;
  } cases[] = {
      {qk_beta, false, 1, 0, ""},        {qk_beta, true, 1, 2, ""},
      {qk_beta2, false, 0, 0, ""},       {qk_beta2, true, 2, 0, ""},
      {qk_cardinal, false, 0.5f, 0, ""}, {qk_cardinal, true, 0.5f, 0, "ERR_SPLINE_TENSION"},
      {qk_tension, false, 1, 0, ""},     {qk_tension, true, 1, 0, "ERR_SPLINE_TENSION"},
      {qk_bezier, true, 0, 0, ""},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.basis);
    if (c.given) {
      define(4, 5, c.basis, qk_vertices, points_.data(), CMDSEP, qk_utension, &two);
    } else {
      define(4, 5, c.basis, qk_vertices, points_.data());
    }
    EXPECT_EQ(reports(), c.reports);
    // Patches pile up in the object, so the case's own is the last. A refused tension doesn't stop
    // the patch from being added.
    const auto &patch = static_cast<BicubicPatch &>(*primitives().back());
    EXPECT_EQ(patch.u.basis.first, c.first);
    EXPECT_EQ(patch.u.basis.second, c.second);
    EXPECT_EQ(patch.points.size(), 20u);
  }
}

TEST_F(PatchCommand, RefusalsLeaveTheObjectAsItWas) {
  const QdInt four = 4;
  Qv_Primitive(qk_patch, qk_numuctrlpnts, &four, CMDEND);
  EXPECT_EQ(reports(), "ERR_PATCH_NO_PARAM");
  define(4, 4, qk_beta2);
  EXPECT_EQ(reports(), "ERR_PATCH_NO_PARAM");
  // Nine points are fewer than 16. The next has 20, but five in a row don't suit a Bezier basis;
  // the last has 18, but three in one dimension.
  define(3, 3, qk_bezier, qk_vertices, points_.data());
  EXPECT_EQ(reports(), "ERR_BICUBIC_16VERT");
  define(5, 4, qk_bezier, qk_vertices, points_.data());
  EXPECT_EQ(reports(), "ERR_BEZ_4PNTS");
  define(3, 6, qk_beta2, qk_vertices, points_.data());
  EXPECT_EQ(reports(), "ERR_PATCH_ARGS");

  // Step by step, as scripts do.
  auto patch = std::make_unique<BicubicPatch>();
  for (int i = 0; i < 16; ++i) EXPECT_TRUE(add_patch_point(*patch, {}));
  EXPECT_FALSE(add_patch_point(*patch, {}));
  EXPECT_EQ(reports(), "ERR_PATCH_KNOTS");
  // With 15 of 16 points the patch is incomplete. The severity passed in makes the refusal fatal,
  // which the test's handler turns into an exception.
  patch->points.pop_back();
  EXPECT_THROW(alloc_patch(std::move(patch), Severity::fatal), FatalReport);
  EXPECT_TRUE(primitives().empty());
}

TEST_F(PatchCommand, TheTeapotFacesOutward) {
  add_teapot();
  EXPECT_EQ(reports(), "");
  ASSERT_EQ(primitives().size(), 32u);
  struct Part {
    size_t first, count;
  };
  // Each part is judged around its own centre, since a handle or spout lies to one side of the
  // pot's.
  for (const auto [first, count] : {Part{0, 16}, {16, 8}, {24, 4}, {28, 4}}) {  // body to spout
    SCOPED_TRACE(first);
    Polygons polygons;
    QdVector middle = {};
    for (size_t i = first; i < first + count; ++i) {
      for (const CapturedPolygon &polygon : capture(*primitives()[i])) polygons.push_back(polygon);
    }
    for (const CapturedPolygon &polygon : polygons) {
      middle = middle + xyz(polygon.vertices[0]) * (1.0f / polygons.size());
    }
    double outward = 0;
    for (const CapturedPolygon &polygon : polygons) {
      const QdVector a = xyz(polygon.vertices[0]), b = xyz(polygon.vertices[1]);
      const QdVector c = xyz(polygon.vertices[2]), d = xyz(polygon.vertices[3]);
      // The cross product of the diagonals is twice the area, along the facing direction. Where an
      // edge has shrunk to a point it may be almost zero, hence the small tolerance below.
      const QdVector area = cross(c - a, d - b);
      EXPECT_GE(dot(area, xyz(polygon.normals[2])), -1e-6);
      // Sums up over the part, because single polygons on the inner side of a bend may rightly
      // face its middle. The total is positive if the part as a whole faces outward.
      outward += dot(area, a - middle);
    }
    EXPECT_GT(outward, 0);
  }
}
