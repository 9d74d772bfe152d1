/*
 * Objects are defined here call by call, in the right order and in wrong ones. An object is
 * opened, gets whole primitives or polygons built datum by datum, and is closed again; the tests
 * then compare the reported labels and look at what the scene holds. An object can be found while
 * it is still open, so several checks come before its end. Reading the reports empties them, so
 * each comparison covers the calls since the last one.
 */
#include <cmath>
#include <functional>

#include "geometry/cone.h"
#include "geometry/polygon.h"
#include "geometry/sphere.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

// Five corners are all there are, so vertices must not be asked for more. The third one reaches
// furthest in y and z, which shows in the bounding box.
constexpr QdVector kCorners[] = {{0, 0, 0}, {2, 0, 0}, {0, 3, -1}, {-1, 2, 0}, {-1, 1, 0}};

class Define : public LibraryTest {
 protected:
  void begin(const char *name = "thing") { Qv_Object_Define(name, CMDEND); }
  void end() { Qv_Object_End(CMDEND); }
  void vertices(int count) {
    for (int i = 0; i < count; ++i) Qv_Polygon_Data(qk_vertex, &kCorners[i], CMDEND);
  }
  // Null if there is no such object. The two helpers below do not check for that, so they need an
  // object that exists.
  static Object *find(const char *name = "thing") { return g_scene->objects.find(name); }
  static size_t primitives() { return find()->primitives.size(); }
  template <class T>
  static T &last() {
    // Nothing checks the type: T has to be the class of the primitive added last, and there has to
    // be one.
    return static_cast<T &>(*find()->primitives.back());
  }
};

TEST_F(Define, AMissingColourNameIsReported) {
  const QdVector corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  const char *const names[] = {"red", nullptr, "blue"};
  const QdInt three = 3;
  Qv_Object_Define("triangle", CMDEND);
  Qv_Primitive(qk_polygon, qk_numvertices, &three, CMDSEP, qk_vertex, corners, CMDSEP, qk_color,
               qk_colorname, names, CMDEND);
  Qv_Object_End(CMDEND);
  // The missing name is reported once and the polygon stays; had it gone, ending the empty object
  // would have given ERR_OBJ_DELETE as well.
  EXPECT_EQ(reports(), "ERR_BAD_NAME1");
}

}  // namespace

TEST_F(Define, ObjectsLiveOnWhatIsAddedToThem) {
  end();
  EXPECT_EQ(reports(), "ERR_END_OBJECT");
  begin();
  end();
  EXPECT_EQ(reports(), "ERR_OBJ_DELETE");
  EXPECT_FALSE(find());

  begin();
  // The wrong closing token leaves the object open, which is why beginning another one is fatal.
  Qv_Object_End(qk_end);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED2");
  EXPECT_THROW(begin("other"), FatalReport);
  take_reports();
  Qv_Primitive(qk_box, CMDEND);
  end();
  EXPECT_EQ(reports(), "");
  ASSERT_TRUE(find());

  // A name that is taken opens nothing, so the three calls below find no object. That is checked
  // first, so even the nonsense token gets the same label.
  begin();
  EXPECT_EQ(reports(), "ERR_EXISTS_OBJ");
  Qv_Polygon_Begin(CMDEND);
  Qv_Primitive("nonsense", CMDEND);
  Qv_Polygon_End(CMDEND);
  EXPECT_EQ(reports(), "ERR_NOT_DEFINING ERR_NOT_DEFINING ERR_NOT_DEFINING");
  Qv_Object_Define("", qk_box);
  EXPECT_EQ(reports(), "ERR_BAD_NAME4");
}

TEST_F(Define, InstancesAndEmptyNodes) {
  // An empty node may stay without primitives, unlike an object that is defined and ended with
  // nothing in it.
  Qv_Add_Empty_Node(qk_object, "empty", CMDEND);
  Qv_Add_Empty_Node(qk_instance, "node", CMDEND);
  Qv_Add_Instance(qk_instance, "one", qk_object, "empty", CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(find_instance("one")->master, find("empty"));
  EXPECT_FALSE(find_instance("node")->master);

  Qv_Add_Empty_Node(qk_camera, "x", CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN_2");
  Qv_Add_Instance(qk_object, "x", qk_object, "empty", CMDEND);
  EXPECT_EQ(reports(), "ERR_WRONG_TOKEN");
  Qv_Add_Instance(qk_instance, "x", qk_object, "empty", "more", CMDEND);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED2");
  Qv_Add_Instance(qk_instance, "x", qk_object, "missing", CMDEND);
  EXPECT_EQ(reports(), "ERR_FIND_OBJ");
  // The refused calls above all used this name, and none may have left an instance behind.
  EXPECT_FALSE(g_scene->instances.find("x"));
}

TEST_F(Define, PolygonDatumByDatum) {
  Qv_Polygon_Data(qk_vertex, &kCorners[0], CMDEND);
  EXPECT_EQ(reports(), "ERR_NOT_DOING_POLY");
  begin();
  Qv_Polygon_Begin(CMDEND);
  // The nested call is reported and the first polygon stays open for the data below.
  Qv_Polygon_Begin(CMDEND);
  EXPECT_EQ(reports(), "ERR_POLY_BEGIN_NESTING");
  // Its length of 2 shows that normals and tangents are stored with length 1.
  const QdVector up = {0, 0, 2};
  const QdFloat uv[] = {0.25f, 0.5f};
  const QdColor hsv = {0, 0, 0.5f};
  Qv_Polygon_Data(qk_normal, &up, CMDEND);
  Qv_Polygon_Data(qk_texture, uv, CMDEND);
  Qv_Polygon_Data(qk_color, qk_hsv, &hsv, CMDEND);
  Qv_Polygon_Data(qk_tangents, &up, &up, CMDEND);
  vertices(3);
  EXPECT_EQ(reports(), "");
  Qv_Polygon_Data(qk_vertex, &up, "stray", CMDEND);
  Qv_Polygon_Data(qk_radius, &up, CMDEND);
  Qv_Polygon_Data(qk_normal, CMDEND);
  // The one faulty call of these four that still leaves a datum: an unknown name is stored as
  // white, the last entry expected below.
  Qv_Polygon_Data(qk_color, qk_colorname, "no such colour", CMDEND);
  EXPECT_EQ(reports(), "ERR_CMDEND_EXPECTED ERR_BAD_TOKEN ERR_BAD_PARAMS_PTR ERR_COLOR_DB_ERR6");
  Qv_Polygon_End(CMDEND);
  end();
  EXPECT_EQ(reports(), "");

  auto &data = last<Polygon>().data;
  // The data keep the order of the calls. A pair of tangents takes two entries, the HSV grey is
  // stored as red, green and blue, and components that were not given are 1.
  const std::vector<std::pair<Code, QvPoint>> expected = {
      {tok::NORMAL, {0, 0, 1, 1}},          {tok::TEXTURE, {0.25f, 0.5f, 1, 1}},
      {tok::COLOUR, {0.5f, 0.5f, 0.5f, 1}}, {tok::TANGENTS, {0, 0, 1, 1}},
      {tok::TANGENTS, {0, 0, 1, 1}},        {tok::VERTEX, {0, 0, 0, 1}},
      {tok::VERTEX, {2, 0, 0, 1}},          {tok::VERTEX, {0, 3, -1, 1}},
      {tok::COLOUR, {1, 1, 1, 1}}};
  ASSERT_EQ(data.size(), expected.size());
  for (size_t i = 0; i < data.size(); ++i) {
    const auto &[kind, value] = expected[i];
    EXPECT_EQ(data[i].kind, kind) << i;
    EXPECT_TRUE(data[i].value.x == value.x && data[i].value.y == value.y &&
                data[i].value.z == value.z && data[i].value.w == value.w)
        << i;
  }
  EXPECT_EQ(find()->bounding_box->minimum.z, -1);
  EXPECT_EQ(find()->bounding_box->maximum.y, 3);
}

TEST_F(Define, PolygonsThatCannotBeAreDropped) {
  const QdVector v = {1, 0, 0};
  // Two corners are too few, and a textured polygon of five is refused. Tangents may come once for
  // the polygon or once for each corner, so two for four corners fail.
  const struct {
    int vertices, textures, tangents;
    const char *reports;
  } cases[] = {
      {2, 0, 0, "ERR_2_VERT ERR_REMOVE_PRIM"},
      {5, 1, 0, "ERR_POLY_TXTR ERR_REMOVE_PRIM"},
      {4, 0, 2, "ERR_POLY_TANGS ERR_REMOVE_PRIM"},
      {4, 4, 1, ""},
      {5, 0, 5, ""},
  };
  begin();
  size_t kept = 0;
  for (const auto &c : cases) {
    Qv_Polygon_Begin(CMDEND);
    vertices(c.vertices);
    for (int i = 0; i < c.textures; ++i) Qv_Polygon_Data(qk_texture, &v, CMDEND);
    for (int i = 0; i < c.tangents; ++i) Qv_Polygon_Data(qk_tangents, &v, &v, CMDEND);
    Qv_Polygon_End(CMDEND);
    EXPECT_EQ(reports(), c.reports);
    // No expected label means that the polygon is kept.
    kept += *c.reports == '\0';
    EXPECT_EQ(primitives(), kept);
  }

  // Ending what is not open leaves the finished ones alone.
  Qv_Polygon_End(CMDEND);
  Qv_Polygon_End(qk_end);
  EXPECT_EQ(reports(), "ERR_END_POLYGON ERR_CMDEND_EXPECTED2");
  // A primitive in between stays, and the open polygon goes.
  Qv_Polygon_Begin(CMDEND);
  // The sphere now stands behind the open polygon, so ending the object has to remove that polygon
  // and not simply the last primitive.
  Qv_Primitive(qk_sphere, CMDEND);
  end();
  EXPECT_EQ(reports(), "ERR_END_OBJ_POLY ERR_REMOVE_PRIM");
  EXPECT_EQ(primitives(), kept + 1);
  EXPECT_EQ(last<Sphere>().kind, tok::SPHERE);
}

TEST_F(Define, TheBoxOfAnObjectWithPolygonsHoldsAllOfIt) {
  begin();
  // The corners at NaN and infinity must not get into the box, which the sphere then widens to -10
  // and 10.
  for (const QdFloat x : {NAN, INFINITY, 1.0f}) {
    const QdVector corner = {x, 0, 0};
    Qv_Polygon_Begin(CMDEND);
    Qv_Polygon_Data(qk_vertex, &corner, CMDEND);
    vertices(3);
    Qv_Polygon_End(CMDEND);
  }
  const QdFloat radius = 10;
  Qv_Primitive(qk_sphere, qk_radius, &radius, CMDEND);
  end();
  EXPECT_EQ(find()->bounding_box->minimum.x, -10);
  EXPECT_EQ(find()->bounding_box->maximum.x, 10);
  EXPECT_EQ(find()->axes.scale, 8);
}

TEST_F(Define, PrimitivesStartFromDefaults) {
  begin();
  Qv_Primitive(qk_sphere, CMDEND);
  const Sphere &sphere = last<Sphere>();
  EXPECT_TRUE(sphere.radius == 1 && sphere.angle == 360 && !sphere.closed);

  const QdFloat angle = 400, radius = 3;
  // 65536 + 10, which comes out as 10.
  const QdInt subdivisions = 65546;
  const QdVector base = {1, 2, 3};
  Qv_Primitive("cone", qk_angle, &angle, CMDSEP, qk_baseradius, &radius, CMDSEP, qk_apexradius,
               &radius, CMDSEP, qk_basevertex, &base, CMDSEP, qk_capped, qk_enabled, qk_on, CMDSEP,
               qk_upaxis, qk_xaxis, CMDSEP, qk_subdiv, &subdivisions, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_PRIM_ANGLE ERR_BAD_TOKEN2");
  // The angle is brought down to 360 and the apex radius is refused, but the options after them
  // still count. The apex lies one unit from the base along x, at 2, and the base radius takes the
  // box to z = 3 + 3 = 6.
  const Cone &cone = last<Cone>();
  EXPECT_TRUE(cone.capped && cone.angle == 360 && cone.subdivisions == 10);
  EXPECT_TRUE(cone.apex.x == 2 && cone.apex_radius == 0);
  EXPECT_TRUE(cone.bounding_box->minimum.x == 1 && cone.bounding_box->maximum.z == 6);
}

TEST_F(Define, RefusedPrimitivesLeaveTheObjectAsItWas) {
  begin();
  const QdFloat minus = -1, two = 2;
  const QdInt four = 4, five = 5;
  // The calls are wrapped in functions so that each one runs just before its own check. A cone
  // whose only option is refused is dropped, while the one in the test above, with more options
  // after the bad one, is kept.
  const struct {
    std::function<void()> define;
    const char *reports;
  } cases[] = {
      {[] { Qv_Primitive(qk_camera, CMDEND); }, "ERR_BAD_TOKEN"},
      {[&] { Qv_Primitive(qk_cone, qk_apexradius, &two, CMDEND); }, "ERR_BAD_TOKEN2"},
      {[&] { Qv_Primitive(qk_sphere, qk_radius, &minus, CMDEND); }, "ERR_BAD_NEG_FLOAT"},
      {[&] { Qv_Primitive(qk_box, qk_width, &two, qk_height, &two, CMDEND); },
       "ERR_CMDSEP_EXPECTED"},
      {[&] { Qv_Primitive(qk_disc, "nonsense", CMDEND); }, "ERR_BAD_TOKEN"},
      {[&] { Qv_Primitive(qk_polygon, qk_vertex, kCorners, CMDEND); }, "ERR_POLY_NUMVERT"},
      {[&] { Qv_Primitive(qk_polygon, qk_numvertices, &four, CMDEND); }, "ERR_NO_VERTICES"},
      {[&] {
         Qv_Primitive(qk_polygon, qk_numvertices, &five, CMDSEP, qk_vertex, kCorners, CMDSEP,
                      qk_texture, kCorners, CMDEND);
       },
       "ERR_POLY_TXTR"},
  };
  for (const auto &c : cases) {
    c.define();
    EXPECT_EQ(reports(), c.reports);
  }
  EXPECT_EQ(primitives(), 0u);

  const char *names[] = {"red", "white", "blue", "red"};
  Qv_Primitive(qk_polygon, qk_numvertices, &four, CMDSEP, qk_vertex, kCorners, CMDSEP, qk_texture,
               kCorners, CMDSEP, qk_normal, kCorners, CMDSEP, qk_color, qk_colorname, names, CMDSEP,
               qk_tangents, kCorners, kCorners, CMDEND);
  EXPECT_EQ(reports(), "");
  // Four corners with a vertex, a texture place, a normal, a colour and two tangents each: 4 * 6 =
  // 24.
  EXPECT_EQ(last<Polygon>().data.size(), 24u);
  end();
}
