// Texture projections: the command, and the coordinates that polygons get.
#include "materials/texture_projection.h"

#include <set>

#include "export_scene.h"

using namespace qv;

namespace {

constexpr float kTolerance = 1e-5f;

// An object with one instance, which the tests either project directly through check or configure
// through commands. The matrix to_world_ starts as the identity, so world and primitive space
// agree until a test changes it.
class TextureProjectionTest : public LibraryTest {
 protected:
  TextureProjectionTest() {
    create_null_object("shape");
    add_instance("shape", "i");
    i_ = g_scene->instances.find("i");
  }

  // Valid only once a command has given the instance a projection; an inquiry alone leaves the
  // pointer empty.
  const TextureProjection &projection() const { return *i_->projection; }

  /// The coordinates of a polygon, checked against those expected.
  void check(const TextureProjection &projection, std::vector<QvPoint> vertices,
             const std::vector<std::pair<float, float>> &expected,
             const QdVector *normal = nullptr) {
    // None of the expected coordinates is 9, so a compared vertex that the projector leaves
    // unwritten shows up.
    std::vector<QdVector> uv(vertices.size(), QdVector{9, 9, 9});
    std::vector<QvPoint> along_u(vertices.size()), along_v(vertices.size());
    QvPipePoly poly = {};
    poly.num_vertices = static_cast<QdInt>(vertices.size());
    poly.vertices = vertices.data();
    poly.texcoords = uv.data();
    poly.tangents_u = along_u.data();
    poly.tangents_v = along_v.data();
    poly.plane_normal = normal;
    TextureProjector(projection, *i_, to_world_).project(poly, true);
    // The expected list may be shorter than the polygon: vertices beyond it shape the result but
    // are not compared.
    for (size_t k = 0; k < expected.size(); ++k) {
      EXPECT_NEAR(uv[k].x, expected[k].first, kTolerance) << "u of vertex " << k;
      EXPECT_NEAR(uv[k].y, expected[k].second, kTolerance) << "v of vertex " << k;
      EXPECT_NEAR(dot(xyz(along_u[k]), xyz(along_v[k])), 0, kTolerance);
    }
    EXPECT_TRUE(poly.has_uv && poly.has_tangents);
    first_along_u_ = xyz(along_u[0]);
  }

  QdVector first_along_u_;  ///< of the polygon checked last
  Instance *i_;
  QdMatrix to_world_ = kIdentity;
};

/// A place on the unit sphere at a share of the turn, as u counts it.
QvPoint at_turn(float u, float height = 0) {
  // The turn runs towards negative z: u = 0.25 gives a quarter turn and the place (0, height, -1).
  const float angle = u * 6.2831853f;
  return {std::cos(angle), height, -std::sin(angle), 1};
}

TEST_F(TextureProjectionTest, RoundProjectionsGoOnAcrossTheirSeam) {
  TextureProjection sphere;
  check(sphere, {{0, 1, 0, 1}}, {{0, 1}});
  check(sphere, {{0, -1, 0, 1}}, {{0, 0}});
  check(sphere, {{0, 0, 0, 1}}, {{0, 0.5f}});
  check(sphere, {{0, 0, -1, 1}}, {{0.25f, 0.5f}});
  // From 0.9 to 0.05 the plain difference is over half a turn, so the polygon crosses the seam and
  // the small value is raised by 1: 0.05 becomes 1.05, next to 0.95.
  check(sphere, {at_turn(0.9f), at_turn(0.05f), at_turn(0.95f)},
        {{0.9f, 0.5f}, {1.05f, 0.5f}, {0.95f, 0.5f}});
  check(sphere, {at_turn(0.05f), at_turn(0.1f), at_turn(0.9f), at_turn(0.95f)},
        {{1.05f, 0.5f}, {1.1f, 0.5f}, {0.9f, 0.5f}, {0.95f, 0.5f}});
  check(sphere, {at_turn(0.4f), at_turn(0.6f), at_turn(0.5f)},  // the other side has no seam
        {{0.4f, 0.5f}, {0.6f, 0.5f}, {0.5f, 0.5f}});

  // A vertex on the axis lies between the others.
  const QvPoint pole = {1e-6f, 1, 0, 1};
  // The pole's own angle would give u = 0. It takes the mean of its neighbours instead, after the
  // seam is dealt with: (0.9 + 1.05) / 2 = 0.975.
  check(sphere, {pole, at_turn(0.9f, 1), at_turn(0.05f, 1)}, {{0.975f, 1}});
  check(sphere, {pole, at_turn(0.2f, 1), at_turn(0.3f, 1)}, {{0.25f, 1}});

  TextureProjection cylinder;
  cylinder.model = tok::CYLINDRICAL;
  check(cylinder, {pole, at_turn(0.2f, 1), at_turn(0.3f, 1)}, {{0.25f, 1}});
  cylinder.v_length = 2;
  // Height is divided by the length of the v axis: 3 / 2 = 1.5, which is not cut off at 1.
  check(cylinder, {{1, 3, 0, 1}}, {{0, 1.5f}});
  check(cylinder, {at_turn(0.9f, 1), at_turn(0.1f, 2)}, {{0.9f, 0.5f}, {1.1f, 1}});
}

TEST_F(TextureProjectionTest, FlatProjectionsCoverWhatTheySeeEdgeOn) {
  TextureProjection plane;
  plane.model = tok::ORTHOGRAPHIC;
  check(plane, {{2, 3, 4, 1}, {3, 4, 4, 1}, {2, 4, 4, 1}}, {{2, 3}, {3, 4}, {2, 4}});
  // The polygon lies in y = 0, where the projection sees it edge-on and v would be 0 at each
  // corner. The third corner is expected at v = 1 instead, so that the coordinates span an area.
  check(plane, {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 1, 1}, {0, 0, 1, 1}},
        {{0, 0}, {1, 0}, {1, 1}, {0, 0}});

  TextureProjection box;
  box.model = tok::BOX;
  struct Face {
    QdVector normal;
    QvPoint vertex;
    std::pair<float, float> uv;
  };
  // The normal chooses the face, and on some faces a coordinate runs backwards: on the +x face u
  // is 1 - z, so z = 0.25 gives 0.75, while on the -x face u is z itself.
  for (const Face &face : {Face{{1, 0, 0}, {1, 0.5f, 0.25f, 1}, {0.75f, 0.5f}},
                           {{-1, 0, 0}, {0, 0.5f, 0.25f, 1}, {0.25f, 0.5f}},
                           {{0, 1, 0}, {0.25f, 1, 0.25f, 1}, {0.25f, 0.75f}},
                           {{0, -1, 0}, {0.25f, 0, 0.25f, 1}, {0.75f, 0.75f}},
                           {{0, 0, 1}, {0.25f, 0.5f, 1, 1}, {0.25f, 0.5f}},
                           {{0, 0, -1}, {0.25f, 0.5f, 0, 1}, {0.75f, 0.5f}}}) {
    check(box, {face.vertex}, {face.uv}, &face.normal);
  }
}

TEST_F(TextureProjectionTest, PointsLieInTheChosenSpace) {
  make_translate_matrix(i_->master->matrix, {1, 0, 0}, false);
  make_rotate_matrix(i_->matrix, tok::Z_AXIS, 90, false);
  make_scale_matrix(to_world_, {3, 3, 3}, false);
  const QdVector vertex = {1, 2, 0};
  // Each space is paired with the one matrix that leads to it from the vertex as given. The
  // matrices differ, so a mix-up of spaces moves the result: in world space (1, 2, 0) lands at (3,
  // 6, 0), in primitive space it stays.
  for (const auto &[space, matrix] : {std::pair{tok::PRIMITIVE, kIdentity},
                                      {tok::OBJECT, i_->master->matrix},
                                      {tok::INSTANCE, i_->matrix},
                                      {tok::WORLD, to_world_}}) {
    const QdVector place = transform_position(vertex, matrix);
    TextureProjection plane;
    plane.model = tok::ORTHOGRAPHIC;
    plane.coord_system = space;
    check(plane, {vector_to_point(vertex)}, {{place.x, place.y}});
    // The tangent is in the primitive's own space: a step along it, taken through the matrix, must
    // raise u and leave v alone.
    const QdVector next = transform_position(vertex + first_along_u_, matrix);
    EXPECT_GT(next.x, place.x + 0.5f);
    EXPECT_NEAR(next.y, place.y, kTolerance);
  }
}

TEST_F(TextureProjectionTest, CommandsSetAndAnswerIt) {
  QdToken enabled, model, space;
  QdVector point;
  const auto inquire = [&] {
    Qv_Inquire_TxtrParam(qk_instance, "i", qk_enabled, &enabled, CMDSEP, qk_model, &model, CMDSEP,
                         qk_coordsystem, &space, CMDSEP, qk_vpoint, &point, CMDEND);
  };
  inquire();
  EXPECT_FALSE(i_->projection);
  EXPECT_TRUE(enabled == qk_off && model == qk_spherical && space == qk_object && point.y == 1);

  const QdVector far = {0, 0, 5}, high = {0, 2, 0}, zero = {0, 0, 0};
  Qv_TxtrParam(qk_instance, "i", qk_enabled, qk_on, CMDSEP, qk_model, qk_box, CMDSEP,
               qk_coordsystem, qk_world, CMDSEP, qk_vpoint, &high, CMDSEP, qk_wpoint, &far, CMDEND);
  inquire();
  EXPECT_TRUE(enabled == qk_on && model == qk_box && space == qk_world && point.y == 2);
  EXPECT_EQ(projection().w_length, 5);
  EXPECT_EQ(projection().w_axis.z, 1);
  EXPECT_EQ(active_projection(*i_), i_->projection.get());

  // On one line: refused, but not for a plane.
  Qv_TxtrParam(qk_instance, "i", qk_upoint, &high, CMDEND);
  // The v point already lies along y, so a u point there leaves the two axes parallel. The earlier
  // u point stays in force. Reading the reports also empties them, which the next check relies on.
  EXPECT_EQ(reports(), "ERR_BAD_TXTRP_AXES2");
  EXPECT_TRUE(projection().enabled && projection().upoint.x == 1);
  // The model follows the point in the same command, so the axes can be judged only when the whole
  // command has been read.
  Qv_TxtrParam(qk_instance, "i", qk_upoint, &high, CMDSEP, qk_model, qk_orthographic, CMDEND);
  EXPECT_EQ(reports(), "");

  // A u point on the origin gives an axis without length. Unlike the parallel axes, this also
  // switches the projection off.
  Qv_TxtrParam(qk_instance, "i", qk_upoint, &zero, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_TXTRPARAM_AXES");
  EXPECT_FALSE(projection().enabled);
  EXPECT_EQ(active_projection(*i_), nullptr);
  // With the instance's own projection off, the one of its object takes over.
  Qv_TxtrParam(qk_object, "shape", qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(active_projection(*i_), i_->master->projection.get());

  Qv_TxtrParam(qk_light, "i", CMDEND);
  Qv_TxtrParam(qk_object, "i", CMDEND);
  Qv_TxtrParam(qk_instance, "i", qk_enabled, qk_on, CMDSEP, qk_color, CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN_2 ERR_FIND_OBJ ERR_BAD_TOKEN2");
}

// A mesh is taken over as a whole, a box polygon by polygon.
TEST_F(ExportTest, ExportsHaveProjectedCoordinates) {
  // The axes are 8 long and start at (-4, -4), so u = (x + 4) / 8: x = -1 on the frame gives
  // 0.375, and x = 9 on a crate gives 1.625, which is not wrapped.
  const QdVector corner = {-4, -4, 5}, right = {4, -4, 5}, top = {-4, 4, 5};
  for (const char *name : {"frame", "3 crates, left"}) {
    Qv_TxtrParam(qk_instance, name, qk_enabled, qk_on, CMDSEP, qk_model, qk_orthographic, CMDSEP,
                 qk_coordsystem, qk_world, CMDSEP, qk_origin, &corner, CMDSEP, qk_upoint, &right,
                 CMDSEP, qk_vpoint, &top, CMDEND);
  }
  ASSERT_EQ(run(qk_wavefront, "a.obj", {{"line_ending_type", "lf"}}), 0);
  std::istringstream text(text_of("a.obj"));
  // The places looked for are multiples of an eighth, exact in binary and in short decimals, so
  // the set can be searched without a tolerance.
  std::set<std::pair<float, float>> found;
  for (std::string word; text >> word;) {
    float u, v;
    if (word == "vt" && text >> u >> v) found.insert({u, v});
  }
  for (const auto &place : {std::pair{0.0f, 0.0f},
                            {1.0f, 1.0f},
                            {0.375f, 0.625f},  // the frame
                            {1.625f, 0.375f},
                            {2.625f, 0.625f}}) {  // the crates
    EXPECT_TRUE(found.contains(place)) << place.first << " " << place.second;
  }
}

}  // namespace
