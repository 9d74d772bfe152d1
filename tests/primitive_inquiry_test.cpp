/*
 * Asks the library about primitives by object name and position, through the variadic inquiry call
 * with its token lists. The fixture fills one object with four primitives and leaves another
 * empty. The tests then ask for kinds and boxes, for the arrays of a mesh, and for polygons sent
 * to a callback, along with the reports that wrong requests give.
 */
#include "geometry/box.h"
#include "geometry/line.h"
#include "geometry/sphere.h"
#include "meshes.h"
#include "primitive_checks.h"

namespace {

class PrimitiveInquiry : public LibraryTest {
 protected:
  PrimitiveInquiry() {
    add_object("shapes");
    // The order counts, as the tests ask by position: 0 is the surface switch, 1 the line, 2 the
    // sphere and 3 the cube.
    add_primitive<SurfaceSwitch>(lookup_surface("default"));
    add_primitive<Line>(QdVector{}, QdVector{1, 1, 1});
    alloc_sphere(std::make_unique<Sphere>());
    auto &cube = add_primitive<IndexedPolygons>(make_cube());
    cube.mesh.surfaces.resize(6);
    // Only the second face gets a surface, so the list of names has both set and null entries.
    cube.mesh.surfaces[1] = lookup_surface("default");
    cube.mesh[kNormals].data = {{0, 0, 1}};
    // All 24 corners, four on each of six faces, share the one normal. Indices count from 1.
    cube.mesh[kNormals].indices.assign(24, 1);
    add_object("empty");
    g_scene->object_being_defined = nullptr;
  }
};

}  // namespace

TEST_F(PrimitiveInquiry, TellsKindsAndBoxes) {
  const QdToken expected[] = {nullptr, nullptr, qk_sphere, qk_indexedpolygons};
  QdToken kind;
  for (int i = 0; i < 4; ++i) {
    // Set to something else first, so that a null answer is known to have been written.
    kind = qk_on;
    Qv_Inquire_Primitive(qk_object, "shapes", i, &kind, CMDEND);
    EXPECT_EQ(kind, expected[i]);
  }
  QdVector low, high;
  Qv_Inquire_Primitive(qk_object, "shapes", 2, &kind, qk_boundingbox, &low, &high, CMDEND);
  EXPECT_EQ(high.x, 1);
  Qv_Inquire_Primitive(qk_object, "shapes", 1, &kind, qk_boundingbox, &low, &high, CMDEND);
  // A line answers with no kind, and its box is the "no box" value.
  EXPECT_EQ(low.x, kNoBoxMinimum.x);
  EXPECT_EQ(reports(), "");

  // The object holds numbers 0 to 3, so these are one past each end.
  for (const int number : {4, -1}) {
    kind = qk_on;
    Qv_Inquire_Primitive(qk_object, "shapes", number, &kind, CMDEND);
    EXPECT_FALSE(kind);
  }
  Qv_Inquire_Primitive(qk_object, "empty", 0, &kind, CMDEND);
  Qv_Inquire_Primitive(qk_object, "none", 0, &kind, CMDEND);
  Qv_Inquire_Primitive(qk_object, "shapes", 2, &kind, qk_boundingbox, &low, CMDEND);
  Qv_Inquire_Primitive(qk_object, "shapes", 2, &kind, qk_radius, &low, CMDSEP, qk_boundingbox, &low,
                       &high, qk_radius, CMDEND);
  EXPECT_EQ(reports(),
            "ERR_PRIMINQ_BAD_NUM ERR_PRIMINQ_BAD_NUM ERR_PRIMINQ_NO_PRIM ERR_FIND_OBJ "
            "ERR_UNEXPECTED_END ERR_BAD_TOKEN2 ERR_CMDSEP_EXPECTED");
}

TEST_F(PrimitiveInquiry, ShowsTheArraysOfAMesh) {
  QdToken kind;
  QdInt polygons = -1, vertices = -1, normals = -1, colours = -1, shared = -1;
  const uint16_t *sizes;
  const uint8_t *selected, *flags;
  char **surfaces;
  // colour starts out non-null to show that the call clears it for a mesh without colours.
  const QdVector *points, *normal, *colour = &kNoBoxMinimum;
  const QdInt *indices, *normal_indices, *colour_indices;
  const auto inquire = [&](int number) {
    Qv_Inquire_Primitive(
        qk_object, "shapes", number, &kind, qk_indexedpolygons, qk_numpolygons, &polygons, qk_flags,
        &flags, qk_verticesperpoly, &sizes, qk_selectedpolygonslist, &selected, qk_surfacelink,
        &surfaces, qk_vertex, &vertices, &points, &indices, qk_normal, &normals, &normal,
        &normal_indices, &shared, qk_color, &colours, &colour, &colour_indices, &shared, CMDEND);
  };
  inquire(3);
  EXPECT_EQ(polygons, 6);
  EXPECT_EQ(vertices, 8);
  EXPECT_EQ(sizes[5], 4);
  EXPECT_EQ(flags[5], 0);
  EXPECT_FALSE(selected);
  EXPECT_EQ(points[indices[1] - 1].y, 1);
  EXPECT_EQ(normal[normal_indices[23] - 1].z, 1);
  EXPECT_EQ(colours, 0);
  EXPECT_FALSE(colour);
  EXPECT_FALSE(surfaces[0]);
  EXPECT_STREQ(surfaces[1], "default");
  // The names and the list that holds them are separate allocations that the caller frees, the
  // names first.
  for (int i = 0; i < 6; ++i) Qv_Free_Memory(surfaces[i]);
  Qv_Free_Memory(surfaces);

  // The sphere has none of these arrays, so the values left by the cube must be overwritten with
  // zero and null.
  inquire(2);
  EXPECT_EQ(polygons + vertices + normals + colours + shared, 0);
  EXPECT_FALSE(sizes || flags || surfaces || points || indices);
  Qv_Inquire_Primitive(qk_object, "shapes", 3, &kind, qk_indexedpolygons, qk_radius, CMDEND);
  EXPECT_TRUE(reports().starts_with("ERR_BAD_TOKEN_LIST"));
}

TEST_F(PrimitiveInquiry, SendsPolygons) {
  // The callback is a plain function pointer, so the lambda cannot capture and counts in a static.
  // It is set to 0 apart, as a static is initialised only once.
  static int corners;
  corners = 0;
  const QvPolygonCallback callback = [](QvSendPolyRecord *record) {
    EXPECT_EQ(record->user1, 7);
    EXPECT_EQ(record->user2, -8);
    EXPECT_EQ(record->polygon->has_uv, 0);
    corners += record->polygon->num_vertices;
  };
  const QdInt first = 7, second = -8;
  QdToken kind;
  // The parameters may come in any order around the callback. The second list names no callback,
  // sends nothing and is no error, so the count stays at 6 * 4 = 24.
  Qv_Inquire_Primitive(qk_object, "shapes", 3, &kind, qk_sendpolydata, qk_param2, &second, qk_cbptr,
                       callback, qk_param1, &first, CMDSEP, qk_sendpolydata, CMDEND);
  EXPECT_EQ(corners, 24);
  EXPECT_EQ(reports(), "");
}
