/*
 * Tests meshes of indexed polygons on every way in that is exercised here, by command, host
 * record, scene file and value by value, and on their way out through rendering, ray hits,
 * listings and scripts. The command tests open an object named "thing", add primitives, close it
 * and then read the stored mesh back from g_scene. Indices in a stored mesh count from 1, -1
 * stands for no value and -999 separates the contours of one polygon. Each read of reports() is
 * expected to give just the labels gathered since the read before, so the order of the checks
 * matters.
 */
#include "geometry/mesh.h"

#include <cstring>
#include <fstream>

#include "commands/entities.h"
#include "geometry/listing.h"
#include "geometry/mesh_builder.h"
#include "geometry/primitive_blocks.h"
#include "meshes.h"
#include "primitive_checks.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

// The first four points are a square of side 4, the last four a square of side 1 inside it, all at
// z 0. Several tests also pass the array as normals or tangents, where only the count of eight
// matters.
constexpr QdVector kSquare[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0},
                                {1, 1, 0}, {2, 1, 0}, {2, 2, 0}, {1, 2, 0}};
// Outline, marker and hole in one list. The marker takes a place of its own, so this polygon has
// size 9 although it has eight corners.
constexpr int32_t kHoleCorners[] = {1, 2, 3, 4, -999, 5, 6, 7, 8};
// The command takes counts by address, so they need to be objects and not literals.
constexpr QdInt kEight = 8, kNine = 9, kOne = 1, kTwo = 2, kThree = 3, kFour = 4;

class MeshTest : public LibraryTest {
 protected:
  // Surfaces are looked up by name, so a link to any name but these and the built-in ones is an
  // unknown surface to the tests.
  MeshTest() {
    for (const char *name : {"red", "blue"}) g_scene->surfaces.add(name);
  }

  void begin() { Qv_Object_Define("thing", CMDEND); }
  // The lookup comes after the definition has been closed. Tests that expect the command to fail
  // must ignore the result, since the object may then be gone.
  Object *end() {
    Qv_Object_End(CMDEND);
    return g_scene->objects.find("thing");
  }
  /// Ends the definition of a single mesh.
  Mesh &defined() { return static_cast<IndexedPolygons &>(*end()->primitives.back()).mesh; }
  /// A mesh of one polygon with eight vertices and normals.
  const Mesh *define(std::vector<int32_t> corners, std::vector<int32_t> normals,
                     QdToken clockwise = qk_off, QdInt offset = 0) {
    // A test may call this several times. Without the removal the new definition would meet the
    // "thing" of the call before.
    if (g_scene->objects.find("thing")) remove_any(tok::OBJECT, "thing");
    // The size counts hole markers as well as corners: four corners, a marker and three more make
    // 8.
    const QdInt size = static_cast<QdInt>(corners.size());
    begin();
    // The normal list carries no length of its own, so a list that isn't empty must be as long as
    // the corner list. An empty one is passed as null, which makes the normals share the indices
    // of the vertices.
    Qv_Primitive(qk_indexedpolygons, qk_numpolygons, &kOne, CMDSEP, qk_verticesperpoly, &size,
                 CMDSEP, qk_vertex, &kEight, kSquare, corners.data(), CMDSEP, qk_normal, &kEight,
                 kSquare, normals.empty() ? nullptr : normals.data(), CMDSEP, qk_clockwise,
                 qk_enabled, clockwise, CMDSEP, qk_indiceoffset, &offset, CMDEND);
    return &defined();
  }
};

}  // namespace

TEST_F(MeshTest, IndicesOfAHostAreCheckedAndCorrected) {
  // Each row pairs the lists of a host with what is stored after correction. In "out of range"
  // there are eight values, so 0 and -4 become 1 and 9 becomes 8, with one label per corrected
  // entry: three for the corners, then two for the normals. Normals that are all negative are
  // valid and become -1, while a mix of signs costs the polygon all its normals. Holes with two
  // corners are reported but kept.
  const struct {
    const char *name;
    std::vector<int32_t> corners, normals;
    const char *reports;
    // One inner list per polygon, so each row here has a single one.
    Lists stored_corners, stored_normals;
  } cases[] = {
      {"own normals", {1, 2, 3}, {3, 2, 1}, "", {{1, 2, 3}}, {{3, 2, 1}}},
      {"no normals", {1, 2, 3}, {-5, -2, -1}, "", {{1, 2, 3}}, {{-1, -1, -1}}},
      {"mixed", {1, 2, 3}, {-2, 3, 1}, "ERR_INDX_POSNEG", {{1, 2, 3}}, {{-1, -1, -1}}},
      {"out of range",
       {0, 9, -4},
       {0, 9, 2},
       "ERR_INDX_BADINDEX ERR_INDX_MAXINDEX ERR_INDX_BADINDEX ERR_INDX_BADINDEX ERR_INDX_MAXINDEX",
       {{1, 8, 1}},
       {{1, 8, 2}}},
      {"markers at the ends",
       {-999, 2, 3, -999},
       {4, 3, 2, 1},
       "ERR_HOLE_INDX_NEG ERR_HOLE_INDX_NEG",
       {{1, 2, 3, 1}},
       {{4, 3, 2, 1}}},
      {"two markers",
       {1, 2, 3, -999, -999, 5, 6, 7},
       {},
       "ERR_HOLE_INDX_NEG2",
       {{1, 2, 3, -999, 1, 5, 6, 7}},
       {{1, 2, 3, -999, 1, 5, 6, 7}}},
      {"small holes",
       {1, 2, 3, -999, 5, 6, -999, 7, 8},
       {},
       "ERR_HOLE_INDEX_CNT2 ERR_HOLE_INDEX_CNT",
       {{1, 2, 3, -999, 5, 6, -999, 7, 8}},
       {{1, 2, 3, -999, 5, 6, -999, 7, 8}}},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    const Mesh *mesh = define(c.corners, c.normals);
    EXPECT_EQ(reports(), c.reports);
    ASSERT_TRUE(mesh);
    EXPECT_EQ(lists(*mesh, kVertices), c.stored_corners);
    EXPECT_EQ(lists(*mesh, kNormals), c.stored_normals);
    EXPECT_TRUE(is_sound(*mesh));
    // In this table the two stored lists are equal just in the rows without normal indices, so
    // equality can stand for the shared flag.
    EXPECT_EQ((*mesh)[kNormals].shared, c.stored_corners == c.stored_normals);
    take_reports();
  }

  // The offset of 1 is added first, giving 1 2 3 4 and 5 6 7 for the corners. Clockwise order then
  // reverses each contour within its own bounds, so the outline stays in front of its hole. The
  // normal list has an ordinary 0 where the corners have the marker, and that entry must be
  // overwritten with -999 to keep both lists parallel.
  const Mesh *mesh = define({0, 1, 2, 3, -999, 4, 5, 6}, {4, 5, 6, 7, 0, 1, 2, 3}, qk_on, 1);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(lists(*mesh, kVertices), (Lists{{4, 3, 2, 1, -999, 7, 6, 5}}));
  EXPECT_EQ(lists(*mesh, kNormals), (Lists{{8, 7, 6, 5, -999, 4, 3, 2}}));
  // The flags are compared as a whole, so the polygon must not be marked concave as well.
  EXPECT_EQ(mesh->flags[0], kHasHoles);
}

TEST_F(MeshTest, ACommandNeedsItsArrays) {
  // A size of 0 is refused for the second polygon. 70000 is beyond the 65535 that the 16-bit sizes
  // of a mesh can hold, and it must be refused before the corners are read, as kHoleCorners has
  // only nine entries.
  const QdInt sizes[] = {3, 0}, large = 70000;
  const QdVector low = {1, 0, 0}, high = {0, 1, 1};
  // Hides the method of the same name: this one passes its arguments on as they are, so that a
  // command can lack any part.
  const auto define = [&](auto... slots) {
    begin();
    Qv_Primitive(qk_indexedpolygons, slots..., CMDEND);
    end();
    std::string labels = reports();
    // A failed command also costs the object, which is reported after the cause. The text is cut
    // there, so the rows below name the cause alone; without that label it stays whole.
    if (const size_t at = labels.find(" ERR_OBJ_DELETE"); at != labels.npos) labels.resize(at);
    return labels;
  };
  EXPECT_EQ(define(qk_verticesperpoly, sizes), "ERR_INDX_NUMPOLY");
  EXPECT_EQ(define(qk_numpolygons, &kOne), "ERR_INDX_NOVERTICES");
  EXPECT_EQ(define(qk_numpolygons, &kOne, CMDSEP, qk_vertex, &kEight, kSquare, kHoleCorners),
            "ERR_INDX_NUMVERT");
  EXPECT_EQ(define(qk_numpolygons, &kTwo, CMDSEP, qk_vertex, &kEight, kSquare, kHoleCorners, CMDSEP,
                   qk_verticesperpoly, sizes),
            "ERR_INDX_BADVERT");
  EXPECT_EQ(define(qk_numpolygons, &kOne, CMDSEP, qk_vertex, &kEight, kSquare, kHoleCorners, CMDSEP,
                   qk_verticesperpoly, &large),
            "ERR_INDX_BADVERT");

  // What can be mended is reported, and the mesh built.
  const char *const surfaces[] = {"none of ours"};
  // The count of 0 leaves the command without normals. The CMDEND behind it doesn't end the
  // command, since the surface and the box that follow are still expected to be reported.
  const QdInt none = 0;
  // Four flaws in one command: U tangents without V tangents, a polygon of two corners, an unknown
  // surface, and a box whose lower x of 1 lies above its upper x of 0.
  EXPECT_EQ(define(qk_numpolygons, &kOne, CMDSEP, qk_vertex, &kEight, kSquare, kHoleCorners, CMDSEP,
                   qk_verticesperpoly, &kTwo, CMDSEP, qk_utangent, &kEight, kSquare, nullptr,
                   CMDSEP, qk_normal, &none, CMDEND, CMDSEP, CMDSEP, qk_surfacelink, surfaces,
                   CMDSEP, qk_boundingbox, &low, &high),
            "ERR_INDX_UVTANG ERR_INDX_2FEWVERT ERR_INDX_SURF ERR_INDX_BB");
  ASSERT_TRUE(g_scene->objects.find("thing"));
  const Object &object = *g_scene->objects.find("thing");
  // The 4 comes from the vertices; the rejected box had 0 there.
  EXPECT_EQ(object.primitives[0]->bounding_box->maximum.x, 4);
  // U tangents are of no use without V tangents, so they are dropped and not stored half complete.
  EXPECT_TRUE(static_cast<IndexedPolygons &>(*object.primitives[0]).mesh[kUTangents].data.empty());
}

TEST_F(MeshTest, HostsHandOverARecord) {
  QdIndexedPolygons record;
  // Each call breaks one rule: no vertices, a negative count, and a list that doesn't end with
  // CMDEND. A result of 1 means failure, 0 success.
  EXPECT_EQ(Qv_Alloc_IndexedPolygons(&record, 1, 9, 0, 0, 0, 0, 0, 0, 0, 0, 0, CMDEND), 1);
  EXPECT_EQ(Qv_Alloc_IndexedPolygons(&record, 1, 9, 8, -1, 0, 0, 0, 0, 0, 0, 0, CMDEND), 1);
  EXPECT_EQ(Qv_Alloc_IndexedPolygons(&record, 1, 9, 8, 0, 0, 0, 0, 0, 0, 0, 0, CMDSEP), 1);
  EXPECT_EQ(reports(), "ERR_NZ_PVI ERR_INDX_PPOS ERR_CMDEND_EXPECTED2");

  ASSERT_EQ(Qv_Alloc_IndexedPolygons(&record, 1, 9, 8, 8, 1, 0, 8, 8, 0, 1, 1, CMDEND), 0);
  // The vectors lie in one block in channel order: 8 vertices, 8 normals and 8 U tangents put the
  // V tangents at 24. The index lists are laid out alike with 9 entries each, and the normals have
  // none because they share, so vertices, colours and U tangents put the V tangent indices at 27.
  EXPECT_EQ(record.normals, record.vertices + 8);
  EXPECT_EQ(record.vtangents, record.vertices + 24);
  EXPECT_EQ(record.colour_indices, record.vertex_indices + 9);
  EXPECT_EQ(record.vtangent_indices, record.vertex_indices + 27);
  EXPECT_FALSE(record.normal_indices || record.textures || record.opacities);
  for (QdVector *data : {record.vertices, record.normals, record.utangents, record.vtangents}) {
    std::copy(std::begin(kSquare), std::end(kSquare), data);
  }
  record.colours[0] = {1, 0.5f, 0};
  // Index 1 is the one colour, at place 0 of the data. It is also written where the corners have
  // their marker, which the mesh must put right.
  std::fill_n(record.colour_indices, 9, 1);
  // The tangents get the same indices as the vertices, but as lists of their own. The mesh is
  // expected to notice this and share them.
  for (QdInt *indices : {record.vertex_indices, record.utangent_indices, record.vtangent_indices}) {
    std::copy(std::begin(kHoleCorners), std::end(kHoleCorners), indices);
  }
  record.vertices_per_polygon[0] = 9;
  record.surface_names[0] = static_cast<char *>(Qv_Alloc_Memory(1, 1, 10));
  std::strcpy(record.surface_names[0], "red");

  begin();
  Qv_Primitive(qk_indexedpolygons, qk_data, &record, CMDEND);
  // The same record is used a second time with a size of 10 against lists of 9. The primitive must
  // be refused without harm to the one added before it.
  record.vertices_per_polygon[0] = 10;  // more than the lists hold
  Qv_Primitive(qk_indexedpolygons, qk_data, &record, CMDEND);
  // The record is freed before the mesh is examined, so all that is checked below must be the
  // mesh's own copy.
  Qv_Free_IndexedPolygons(&record, CMDEND);
  EXPECT_FALSE(record.vertices);
  EXPECT_EQ(reports(), "ERR_INDX_VPP_CNT");

  const Mesh &mesh = defined();
  EXPECT_TRUE(mesh.surfaces[0] == g_scene->surfaces.find("red"));
  // Only the first primitive counts as a user; the refused one must not leave a count behind.
  EXPECT_EQ(mesh.surfaces[0]->users, 1);
  EXPECT_TRUE(mesh[kUTangents].shared);
  EXPECT_EQ(mesh[kColours].at(1).y, 0.5f);
  // The 1 at the fifth place has been replaced by the marker.
  EXPECT_EQ(lists(mesh, kColours), (Lists{{1, 1, 1, 1, -999, 1, 1, 1, 1}}));
}

TEST_F(MeshTest, ColoursComeInAnyModelOrByName) {
  const char *const names[] = {"red", ""};
  const QdColor hsv[] = {{120, 1, 1}, {0, 0, 0.5f}};
  const int32_t indices[] = {1, 2, 1};
  const auto define = [&](QdToken model, const void *colours) {
    // The size of 3 uses only the first three entries of kHoleCorners, so the marker is never
    // reached.
    Qv_Primitive(qk_indexedpolygons, qk_numpolygons, &kOne, CMDSEP, qk_verticesperpoly, &kThree,
                 CMDSEP, qk_vertex, &kEight, kSquare, kHoleCorners, CMDSEP, qk_color, &kTwo, model,
                 colours, indices, CMDEND);
    // The object is still open, so the primitive is taken from the scene's current one. The second
    // colour is read, which shows that the conversion goes on past the first entry.
    return static_cast<IndexedPolygons &>(*g_scene->current_primitive).mesh[kColours].data[1];
  };
  begin();
  EXPECT_EQ(define(qk_colorname, names).x, 1);
  // With saturation 0 the hue has no effect and each component equals the value, here 0.5.
  EXPECT_EQ(define(qk_hsv, hsv).x, 0.5f);
  end();
}

TEST_F(MeshTest, PolygonsKnowTheirShape) {
  // The six points form an L whose inward corner is the fourth, at (1, 1). Only the polygon that
  // visits all six is concave; the one over points 1, 2, 3 and 6 leaves that corner out. The last
  // polygon returns to its first point and has no area, and must get no flag.
  const Mesh mesh =
      make_mesh({{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}},
                {{1, 2, 3, 4, 5, 6}, {1, 2, 3}, {1, 2, 3, 6}, {1, 2, 5, -999, 3, 4, 5}, {1, 2, 1}});
  EXPECT_EQ(mesh.flags, (vec<uint8_t>{kConcave, 0, 0, kHasHoles, 0}));

  QdVector normal;
  // The edges are (0, 0, 1e-5) and (0, 1e-5, 0), whose cross product is (-1e-10, 0, 0). Such a
  // small length must still be normalised, to x = -1, and not be taken for zero.
  const QdVector tiny[] = {{0, 0, 0}, {0, 0, 1e-5f}, {0, 1e-5f, 0}};
  const QdInt corners[] = {1, 2, 3}, line[] = {1, 2, 1};
  EXPECT_EQ(Qv_Make_Indexed_Normal(tiny, corners, 3, &normal), 1);
  EXPECT_EQ(normal.x, -1);
  // A line there and back has no area. The result is 0, yet the normal is still set to a usable
  // default that points along z.
  EXPECT_EQ(Qv_Make_Indexed_Normal(tiny, line, 3, &normal), 0);
  EXPECT_EQ(normal.z, 1);
}

TEST_F(MeshTest, MissingValuesCanBeFilledIn) {
  Mesh mesh = make_cube();
  mesh[kNormals] = {{{1, 0, 0}}, vec<int32_t>(24, 1)};
  // The first four entries belong to the first face, so this face alone lacks normals. The data
  // holds one value, which the other twenty entries use.
  std::fill_n(mesh[kNormals].indices.begin(), 4, kNoValue);
  // The copy must be made before the normals are filled, or the colours would have no gaps left to
  // fill.
  mesh[kColours] = mesh[kNormals];
  fill_missing_normals(mesh);
  fill_missing_values(mesh[kColours], {1, 1, 1});
  EXPECT_TRUE(is_sound(mesh));
  // The first face runs (0,0,0), (0,1,0), (1,1,0), (1,0,0). The cross product of its first two
  // edges is (0, 0, -1), the outward direction at the bottom of the cube.
  EXPECT_EQ(mesh[kNormals].at(mesh[kNormals].indices[0]).z, -1);
  // The fill colour is appended behind the single existing one, so the gaps point to entry 2.
  EXPECT_EQ(mesh[kColours].indices[3], 2);
}

// --- rendering -----------------------------------------------------------------------------------

namespace {

// Holds plain values taken from each polygon as it arrives, so the checks can run after rendering
// is over.
struct Delivered {
  int vertices, normals, colours, hole, follow;
  bool has_uv;
  float plane_z;  ///< 0 without a plane normal
  float alpha;
  std::string surface;
};

// Records what a primitive delivers, in order. The surface is the one current when the polygon
// arrives, and alpha is read from the first colour, or taken as 1 if no colours come.
struct DeliverySink : PolygonSink {
  DeliverySink() { wants_ = collecting_wants(true, true); }
  bool polygon(QvPipePoly &p) override {
    out.push_back({p.num_vertices, p.num_normals, p.num_colours, p.is_hole, p.hole_vertex_count,
                   p.has_uv != 0, p.plane_normal ? p.plane_normal->z : 0,
                   p.num_colours ? p.colours[0].a : 1, surface()->name});
    return true;
  }
  std::vector<Delivered> out;
};

// The first surface of the scene is set before rendering. Polygons that bring none of their own
// are recorded with it, and the inherited surface leads back to it.
std::vector<Delivered> deliver(IndexedPolygons &primitive) {
  DeliverySink sink;
  sink.set_surface(g_scene->surfaces.front());
  primitive.render(sink);
  return sink.out;
}

}  // namespace

TEST_F(MeshTest, HolesFollowTheirOutline) {
  IndexedPolygons primitive(make_mesh({std::begin(kSquare), std::end(kSquare)},
                                      {{1, 2, 3, 4, -999, 5, 6, 7, 8}, {1, 2}, {1, 2, 3}}));
  Mesh &mesh = primitive.mesh;
  // The polygons take 9, 2 and 3 index places, hence 14. Place 4 is the marker of the first
  // polygon and must match the corner list; the last three places are the triangle, which is left
  // without normals.
  mesh[kNormals] = {{{0, 0, 1}}, vec<int32_t>(14, 1)};
  mesh[kNormals].indices[4] = kHoleMarker;
  std::fill(mesh[kNormals].indices.end() - 3, mesh[kNormals].indices.end(), kNoValue);
  mesh[kTextures] = {vec<QdVector>(8), {}, true};

  const std::vector<Delivered> polygons = deliver(primitive);
  // Outline, hole and triangle arrive; the polygon of two corners is left out.
  ASSERT_EQ(polygons.size(), 3u);
  EXPECT_EQ(polygons[0].vertices, 4);
  EXPECT_EQ(polygons[0].normals, 4);
  EXPECT_EQ(polygons[0].hole, 0);
  // The outline announces what is still to come for it: four hole corners and their marker make 5.
  // The hole itself announces 0, as it is the last contour.
  EXPECT_EQ(polygons[0].follow, 5);
  EXPECT_EQ(polygons[0].plane_z, 0);
  EXPECT_TRUE(polygons[0].has_uv);
  EXPECT_EQ(polygons[1].hole, 1);
  EXPECT_EQ(polygons[1].follow, 0);
  EXPECT_EQ(polygons[1].plane_z, 1);
  EXPECT_EQ(polygons[2].normals, 0);

  // Holes with too few corners never come, so nobody must wait for them.
  IndexedPolygons slits(make_mesh({std::begin(kSquare), std::end(kSquare)},
                                  {{1, 2, 3, 4, -999, 5, 6, 7, -999, 5, 6, -999, 7, 8}}));
  const std::vector<Delivered> contours = deliver(slits);
  ASSERT_EQ(contours.size(), 2u);
  // Only the hole 5 6 7 is drawn, so 3 corners and a marker make 4. Counting the two holes with
  // two corners as well would give 10.
  EXPECT_EQ(contours[0].follow, 4);
  EXPECT_EQ(contours[1].follow, 0);
}

TEST_F(MeshTest, PolygonsBringTheirSurfaces) {
  IndexedPolygons primitive(make_cube());
  NamedList<Surface> &surfaces = g_scene->surfaces;
  // The entries that stay null, for faces 1, 3 and 6, mean no change: such a face keeps the
  // surface of the face before it. The inherited surface at face 4 ends the run of "red" and goes
  // back to the default.
  primitive.mesh.surfaces.resize(6);
  primitive.mesh.surfaces[1] = surfaces.find("red");
  primitive.mesh.surfaces[3] = surfaces.find(kInheritedSurface);
  primitive.mesh.surfaces[4] = surfaces.find("blue");
  std::vector<std::string> names;
  for (const Delivered &polygon : deliver(primitive)) names.push_back(polygon.surface);
  EXPECT_EQ(names, (std::vector<std::string>{"default", "red", "red", "default", "blue", "blue"}));
}

TEST_F(MeshTest, OpacitiesFadeTheColours) {
  IndexedPolygons primitive(make_cube());
  // Colours are needed here because alpha travels in them. Without any, the sink would record 1
  // whatever the opacities are.
  primitive.mesh[kColours] = {vec<QdVector>(8), {}, true};
  primitive.mesh[kOpacities] = {{{0.25f, 0, 0}}, vec<int32_t>(24, 1)};
  // Places 4 to 7 are the second face, which gets no opacity and so stays opaque.
  std::fill_n(primitive.mesh[kOpacities].indices.begin() + 4, 4, kNoValue);
  EXPECT_EQ(deliver(primitive)[0].alpha, 0.25f);
  EXPECT_EQ(deliver(primitive)[1].alpha, 1);
  g_scene->opt.transparency = false;
  EXPECT_EQ(deliver(primitive)[0].alpha, 1);
}

TEST_F(MeshTest, RaysPassThroughHoles) {
  const Mesh mesh = make_mesh({{0, 0, 0},
                               {4, 0, 0},
                               {4, 4, 0},
                               {0, 4, 0},
                               {1, 1, 0},
                               {2, 1, 0},
                               {2, 2, 0},
                               {1, 2, 0},
                               {0, 0, -1},
                               {4, 0, -1},
                               {0, 4, -1}},
                              {{9, 10, 11}, {1, 2, 3, 4, -999, 5, 6, 7, 8}});
  QdVector hit;
  float distance = -1;
  // The rays start at z 5 and go straight down. They meet the square with its hole at z 0 and the
  // triangle below it at z -1.
  const auto shoot = [&](float x, float y) {
    return mesh_ray_hit(mesh, {x, y, 5}, {0, 0, -1}, hit, distance);
  };
  EXPECT_EQ(shoot(9, 9), 0);
  // A miss must leave the distance as it was.
  EXPECT_EQ(distance, -1);
  // The result is the polygon's number counted from 1, and 0 for a miss. At (1.5, 1.5) the ray
  // goes through the hole to the triangle, so the distance is 5 + 1 = 6.
  EXPECT_EQ(shoot(1.5f, 1.5f), 1);
  EXPECT_EQ(distance, 6);
  // Both polygons lie under this point. The nearer one wins although it comes second in the mesh.
  EXPECT_EQ(shoot(0.5f, 0.5f), 2);
  // The point is outside the triangle, as 3.5 + 3.5 exceeds 4. Floats near 1e9 are 64 apart, yet
  // the hit must still lie on the plane of the square.
  EXPECT_EQ(mesh_ray_hit(mesh, {3.5f, 3.5f, 1e9f}, {0, 0, -1}, hit, distance), 2);
  EXPECT_EQ(hit.z, 0);

  // Where two holes overlap the polygon is filled.
  const Mesh overlapping =
      make_mesh({{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {1, 1, 0}, {4, 1, 0}, {1, 4, 0}},
                {{1, 2, 3, -999, 4, 5, 6, -999, 4, 5, 6}});
  // The point lies inside the outline and inside both copies of the hole. Three contours is an odd
  // number, so it counts as filled.
  EXPECT_EQ(mesh_ray_hit(overlapping, {1.5f, 1.5f, 5}, {0, 0, -1}, hit, distance), 1);
}

// --- text and files ------------------------------------------------------------------------------

namespace {

/// Two polygons, of which one has a surface and normals.
Mesh make_example() {
  // The first triangle has normals and no surface, the second has "red" and no normals. The
  // texture coordinates share the vertex indices, so the three forms of index list all occur in
  // the output.
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1.5f, 0}}, {{1, 2, 3}, {3, 2, 1}});
  mesh.surfaces = {nullptr, g_scene->surfaces.find("red")};
  mesh[kNormals] = {{{0, 0, 1}}, {1, 1, 1, -1, -1, -1}};
  mesh[kTextures] = {vec<QdVector>(3), {}, true};
  return mesh;
}

}  // namespace

TEST_F(MeshTest, ListingsShowAllChannels) {
  IndexedPolygons primitive(make_example());
  // The inherited surface is listed by a phrase and not by its stored name. A channel without
  // values has a line among the counts but no section of its own.
  primitive.mesh.surfaces[0] = g_scene->surfaces.find(kInheritedSurface);
  testing::internal::CaptureStdout();
  primitive.list();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\t\tIndexedPolygons:\n"
            "\n\t\t\tNumber of polygons = 2\n\t\t\tNumber of indices per group = 6\n"
            "\t\t\tNumber of vertices = 3\n\t\t\tNumber of normals = 1\n"
            "\t\t\tNumber of colours = 0\n\t\t\tNumber of texture coordinates = 3\n"
            "\t\t\tNumber of U tangents = 0\n\t\t\tNumber of V tangents = 0\n"
            "\t\t\tNumber of opacity values = 0\n"
            "\n\t\t\tVertices:\n\t\t\t\t0.000 0.000 0.000\n\t\t\t\t1.000 0.000 0.000\n"
            "\t\t\t\t0.000 1.500 0.000\n"
            "\n\t\t\tVertices indice list:\n"
            "\t\t\t\t(3)  1 2 3 , \"(surface inherited from parent)\"\n"
            "\t\t\t\t(3)  3 2 1 , \"red\"\n"
            "\n\t\t\tNormals:\n\t\t\t\t0.000 0.000 1.000\n"
            "\n\t\t\tNormals indice list:\n\t\t\t\t1 1 1 \n\t\t\t\t-1 -1 -1 \n"
            "\n\t\t\tTexture Coordinates:\n\t\t\t\t0.000 0.000 0.000\n\t\t\t\t0.000 0.000 0.000\n"
            "\t\t\t\t0.000 0.000 0.000\n"
            "\n\t\t\tTexture Coordinates indice list:\n"
            "\t\t\t\tTexture Coordinates indices shared with vertex indices\n\n");
}

TEST_F(MeshTest, ObjectsAreWrittenAsAScript) {
  testing::internal::CaptureStdout();
  // Without a file name the output goes to the standard output.
  write_objects_script(nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "No objects are currently defined\n");

  // This object gets no primitives and is expected to be left out of the script.
  add_object("boxes");
  add_object("thing");
  // Only this primitive has a box, so the boundingbox line must be missing from the second one.
  add_primitive<IndexedPolygons>(make_example()).bounding_box = {{0, 0, 0}, {1, 1.5f, 0}};
  add_primitive<IndexedPolygons>(make_mesh({{0, 0, 0}}, {{1}}));
  const std::string name = path("meshes.scr");
  write_objects_script(name.c_str());
  std::ifstream file(name);
  // Reads the file character by character with its white space intact, as the script is compared
  // exactly.
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}),
            "define object \"thing\" {\nindexedpolygons (\n"
            "\tnumpolygons = 2,\n\tnumindices = 6,\n\tnumvertices = 3,\n\tnumnormals = 1,\n"
            "\tnumcolours = 0,\n\tnumtextures = 3,\n\tnumutangents = 0,\n\tnumvtangents = 0,\n"
            "\tnumopacities = 0,\n"
            "\tboundingbox = ((0, 0, 0), (1, 1.5, 0)),\n"
            "\tvertices = (\n\t(0, 0, 0),\n\t(1, 0, 0),\n\t(0, 1.5, 0),\n\t), indices = (\n"
            "\t3, ( 1,2,3),\n\t3, ( 3,2,1, surface = \"red\"),\n),\n"
            "\tnormals = (\n\t(0, 0, 1),\n\t), indices = (\n\t( 1,1,1),\n\t( -1,-1,-1),\n),\n"
            "\ttextures = (\n\t(0, 0, 0),\n\t(0, 0, 0),\n\t(0, 0, 0),\n\t), indices = ( shared ),\n"
            "\t);\nindexedpolygons (\n"
            "\tnumpolygons = 1,\n\tnumindices = 1,\n\tnumvertices = 1,\n\tnumnormals = 0,\n"
            "\tnumcolours = 0,\n\tnumtextures = 0,\n\tnumutangents = 0,\n\tnumvtangents = 0,\n"
            "\tnumopacities = 0,\n"
            "\tvertices = (\n\t(0, 0, 0),\n\t), indices = (\n\t1, ( 1),\n),\n\t);\n}\n\n");

  testing::internal::CaptureStdout();
  write_objects_script(path("no/such/folder").c_str());
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Error opening file '" + path("no/such/folder") + "'\n");
}

TEST_F(MeshTest, SceneFilesKeepMeshes) {
  Object &object = *add_object("thing");
  Mesh full =
      make_mesh({std::begin(kSquare), std::end(kSquare)}, {{1, 2, 3, 4, -999, 5, 6, 7, 8}, {1, 2}});
  for (const MeshChannelId id : {kNormals, kColours, kTextures, kUTangents, kVTangents}) {
    full[id] = {vec<QdVector>(8, {1, 0, 0}), {}, true};
  }
  // Gives the U tangents a list of their own while the other channels stay shared, so both forms
  // pass through one file.
  unshare_indices(full, kUTangents);
  full.surfaces = {nullptr, g_scene->surfaces.find("red")};
  add_primitive<IndexedPolygons>(std::move(full)).bounding_box = {{0, 0, 0}, {4, 4, 0}};
  EXPECT_GT(check_block(path("mesh.bdf"), object, 0), 0u);

  // 40000 vertices need wide indices. Opacities stay behind.
  Mesh large = make_mesh(std::vector<QdVector>(40000), {{1, 2, 40000}});
  // Indices that all say "no value" must come back as -1, not as a channel that is missing.
  large[kNormals] = {{{0, 0, 1}}, vec<int32_t>(3, kNoValue)};
  large[kOpacities] = {{{0, 0, 1}}, vec<int32_t>(3, 1)};
  const IndexedPolygons &original = add_primitive<IndexedPolygons>(std::move(large));
  // Reading adds the copy to the object as a further primitive, which is why it is found at the
  // back.
  ASSERT_TRUE(
      read_primitive(written(path("large.bdf"), [&](BdfWriter &file) { original.write(file); })));
  const auto &copy = static_cast<const IndexedPolygons &>(*object.primitives.back()).mesh;
  EXPECT_EQ(lists(copy, kVertices), (Lists{{1, 2, 40000}}));
  EXPECT_EQ(lists(copy, kNormals), (Lists{{-1, -1, -1}}));
  EXPECT_TRUE(copy[kOpacities].empty());
}

TEST_F(MeshTest, FilesOfOtherTimesAndDamagedOnes) {
  Object &object = *add_object("thing");
  const QdVector corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  // Builds an index list in its narrow form: a leading 16-bit 1, then one 16-bit number per index.
  // Six indices take 2 + 12 = 14 bytes.
  const auto indices = [](std::initializer_list<int16_t> values) {
    std::vector<std::byte> bytes(2 + 2 * values.size());
    const int16_t narrow = 1;
    std::memcpy(bytes.data(), &narrow, 2);
    std::memcpy(bytes.data() + 2, values.begin(), 2 * values.size());
    return bytes;
  };
  // Each row changes one thing in a file of two triangles. Trouble with surfaces is reported and
  // the mesh kept; a bad index, or sizes such as 3 + 2 for six indices, costs the whole primitive.
  const struct {
    const char *name;
    int minor_version;
    int shared;
    std::vector<uint16_t> sizes;
    std::vector<std::byte> vertex_indices;
    const char *surface;
    int run;
    const char *reports;
    bool accepted;
  } cases[] = {
      {"sound", 9, 1, {3, 3}, indices({1, 2, 3, 3, 2, 1}), "red", 2, "", true},
      {"before shared indices", 4, 1, {3, 3}, indices({1, 2, 3, 3, 2, 1}), "red", 2, "", true},
      {"short surface list",
       9,
       1,
       {3, 3},
       indices({1, 2, 3, 3, 2, 1}),
       "red",
       1,
       "ERR_BDF_SURFLIST",
       true},
      {"long surface list",
       9,
       1,
       {3, 3},
       indices({1, 2, 3, 3, 2, 1}),
       "red",
       3,
       "ERR_BDF_SURFLIST",
       true},
      {"lost surface",
       9,
       1,
       {3, 3},
       indices({1, 2, 3, 3, 2, 1}),
       "lost",
       2,
       "ERR_FIND_SURFACE",
       true},
      {"index too large",
       9,
       1,
       {3, 3},
       indices({1, 2, 4, 3, 2, 1}),
       "red",
       2,
       "ERR_BDF_VALUE ERR_REMOVE_PRIM",
       false},
      {"index 0",
       9,
       1,
       {3, 3},
       indices({1, 2, 0, 3, 2, 1}),
       "red",
       2,
       "ERR_BDF_VALUE ERR_REMOVE_PRIM",
       false},
      {"sizes that differ",
       9,
       1,
       {3, 2},
       indices({1, 2, 3, 3, 2, 1}),
       "red",
       2,
       "ERR_BDF_VALUE ERR_REMOVE_PRIM",
       false},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    // Versions before 5 have no shared field at the end of the counts, and their normals bring an
    // index list of their own.
    const bool old = c.minor_version < 5;
    const auto bytes = written(path("mesh.bdf"), [&](BdfWriter &file) {
      const BdfWriter::Block block(file, kMeshBlock);
      if (old) {
        file.longs(2000, 2, 3, 6, 3, 0, 0, 0, 0, 0);
      } else {
        file.longs(2000, 2, 3, 6, 3, 0, 0, 0, 0, 0, c.shared);
      }
      file.compressed_vertices(2001, corners, c.vertex_indices);
      file.compressed_vertices(2002, corners,
                               old ? indices({1, 1, 1, 2, 2, 2}) : std::vector<std::byte>());
      file.compressed_shorts(2008, c.sizes);
      // Both Block objects live to the end of the lambda and are destroyed in reverse order, so
      // the surfaces stay nested in the mesh block.
      const BdfWriter::Block surfaces(file, 1058);
      file.string(7, c.surface);
      file.longs(2227, c.run);
    });
    BdfReader reader(bytes, "test.bdf");
    // The bytes hold just this block, so the version has to be set by hand before anything is
    // read.
    reader.minor_version = c.minor_version;
    BdfReader::Header header;
    bool known;
    ASSERT_TRUE(reader.read_header(header));
    // The result is true for refused primitives too. The refusal shows in the reports and in the
    // number of primitives.
    EXPECT_TRUE(read_primitive_block(reader, header.opcode, known));
    EXPECT_EQ(reports(), c.reports);
    EXPECT_EQ(object.primitives.size(), c.accepted);
    if (c.accepted) {
      const auto &mesh = static_cast<const IndexedPolygons &>(*object.primitives[0]).mesh;
      EXPECT_EQ(mesh[kNormals].shared, !old);
      EXPECT_EQ(mesh.surfaces[0] == g_scene->surfaces.find("red"), std::string(c.surface) == "red");
      // The run is the number of polygons the surface covers. A run of 1 leaves the second
      // triangle without one, and a run of 3 is reported but still covers both.
      EXPECT_EQ(bool{mesh.surfaces[1]}, std::string(c.surface) == "red" && c.run > 1);
    }
    // Each row expects to find either no primitive or one, so the object is emptied in between.
    object.primitives.clear();
  }
}

// --- value by value ------------------------------------------------------------------------------

TEST_F(MeshTest, ScriptsBuildMeshesValueByValue) {
  // The lists below have 8 and 3 entries, marker included, which makes the 11 indices announced
  // here. The values are 8 vertices and 1 normal.
  MeshCounts counts = {.polygons = 2, .indices = 11, .values = {8, 1}, .index_offset = 1};
  counts.clockwise = true;
  MeshBuilder builder(counts);
  for (const QdVector &vertex : kSquare) builder.add_point(kVertices, vertex);
  const int32_t first[] = {0, 1, 2, 3, -999, 4, 5, 6}, second[] = {0, 1, 2};
  builder.add_indices(kVertices, first, g_scene->surfaces.find("red"));
  builder.add_indices(kVertices, second);
  builder.add_point(kNormals, {0, 0, 1});
  // The -1 at the fifth place stands where the corners have their marker, so it doesn't count as
  // mixing signs and becomes -999. In the other list -1 must stay "no value" and not be moved to 0
  // by the offset.
  const int32_t none[] = {-1, -1, -1}, normals[] = {0, 0, 0, 0, -1, 0, 0, 0};
  builder.add_indices(kNormals, normals);
  builder.add_indices(kNormals, none);
  const std::unique_ptr<IndexedPolygons> primitive = builder.finish_mesh();
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(lists(primitive->mesh, kVertices), (Lists{{4, 3, 2, 1, -999, 7, 6, 5}, {3, 2, 1}}));
  EXPECT_EQ(lists(primitive->mesh, kNormals), (Lists{{1, 1, 1, 1, -999, 1, 1, 1}, {-1, -1, -1}}));
  EXPECT_TRUE(is_sound(primitive->mesh));
  EXPECT_EQ(primitive->bounding_box->maximum.x, 4);
}

TEST_F(MeshTest, WhatDoesNotFitADefinitionIsFatal) {
  using List = std::vector<int32_t>;
  // The builder is promised one polygon, three indices, three vertices and two normals, and each
  // row breaks that promise once. For example, normal index 3 exceeds the two normals, and a
  // normal list of two entries doesn't match a polygon of three corners.
  const struct {
    const char *label;
    int vertices, normals;
    std::vector<List> corners, normal_lists;
  } cases[] = {
      {"FATAL_INDX_MINDX1", 4, 0, {}, {}},
      {"FATAL_INDX_CNTR", 2, 0, {{1, 2, 2}}, {}},
      {"FATAL_INDX_INCPLY", 3, 2, {}, {}},
      {"FATAL_INDX_INCIND", 3, 2, {{1, 2}}, {}},
      {"FATAL_INDX_ICNTR", 3, 2, {{1, 2, 3}}, {}},
      {"FATAL_INDX_2MNYIND", 3, 2, {{1, 2, 3, 1}}, {}},
      {"FATAL_INDX_2MNYPLY", 3, 2, {{1, 2}, {3}}, {}},
      {"FATAL_INDX_NEG", 3, 2, {{1, 2, -3}}, {}},
      {"FATAL_INDX_VID0", 3, 2, {{1, 2, 0}}, {}},
      {"FATAL_INDX_VBND", 3, 2, {{1, 2, 4}}, {}},
      {"FATAL_INDX_NBND", 3, 2, {{1, 2, 3}}, {{1, 2, 3}}},
      {"FATAL_INDX_POSNEG", 3, 2, {{1, 2, 3}}, {{1, 2, -1}}},
      {"YACC_BAD_INDICES", 3, 2, {{1, 2, 3}}, {{1, 2}}},
  };
  for (const auto &c : cases) {
    MeshBuilder builder({.polygons = 1, .indices = 3, .values = {3, 2}});
    // Stays empty if nothing is thrown, so a flaw that goes unnoticed fails the comparison.
    std::string label;
    try {
      for (int i = 0; i < c.vertices; ++i) builder.add_point(kVertices, {});
      for (int i = 0; i < c.normals; ++i) builder.add_point(kNormals, {});
      for (const List &list : c.corners) builder.add_indices(kVertices, list);
      for (const List &list : c.normal_lists) builder.add_indices(kNormals, list);
      // Definitions that merely lack something, such as a polygon or the normal indices, can be
      // found incomplete no later than here.
      builder.finish_mesh();
    } catch (const FatalReport &report) {
      label = report.label;
    }
    EXPECT_EQ(label, c.label);
  }
}
