/*
 * Feeds primitives to a PolygonCapture and checks the indexed mesh that comes out: how corners are
 * shared, which polygons are cut and which values the corners carry. Polygons get in by two
 * routes: add() streams what a primitive renders, while take_over() accepts an IndexedPolygons as
 * a whole or declines it. Either comes before capture_build_indexed_polygons(), which hands out
 * the result. Several tests send one shape down both routes, and many capture the built mesh again
 * to compare areas or volumes instead of a particular choice of triangles.
 */
#include "geometry/capture.h"

#include "geometry/box.h"
#include "geometry/cone.h"
#include "geometry/convert.h"
#include "geometry/disc.h"
#include "geometry/polygon.h"
#include "geometry/revolve.h"
#include "geometry/sphere.h"
#include "geometry/superquadric.h"
#include "meshes.h"
#include "primitive_checks.h"

namespace {

double surface_area(const Polygons &polygons) {
  double area = 0;
  for (const CapturedPolygon &polygon : polygons) area += polygon_area_points(polygon.vertices);
  return area;
}

class CaptureTest : public LibraryTest {
 protected:
  // Primitives that the tests make through library calls land in this object and are reached by
  // index.
  CaptureTest() { object_ = add_object("shapes"); }

  Mesh capture_all(Primitive &primitive, CaptureOptions options = {},
                   const QdMatrix &to_world = kIdentity) {
    // A new capture for each call keeps earlier polygons out. Input whose polygons all vanish
    // still gives a mesh, an empty one, so value() holds there too.
    PolygonCapture capture(std::move(options));
    capture.add(primitive, to_world);
    return capture.capture_build_indexed_polygons().value();
  }

  /// One with that many sides and a colour and texture coordinates of its own at each corner.
  static void add_corners(Polygon &polygon, std::initializer_list<QdVector> points) {
    for (const QdVector &p : points) {
      // The colour goes first because a vertex takes the values that are current when it is added.
      // {5, 3, 0} gets green 3 / 10.
      polygon.add_colour({p.x / 10, p.y / 10, 0, 1});
      polygon.add_vertex(p);
    }
  }

  Object *object_;
};

// Convex and counterclockwise seen from +z, so its number of corners is the one reason to cut it.
constexpr std::initializer_list<QdVector> kPentagon = {
    {0, 0, 0}, {4, 0, 0}, {5, 3, 0}, {2, 5, 0}, {-1, 3, 0}};
// Concave, with the notch at {0, 2, 0} and an area of 8. The diagonal from the first to the third
// corner lies inside, the other one outside.
constexpr std::initializer_list<QdVector> kArrow = {{0, 0, 0}, {4, 4, 0}, {0, 2, 0}, {-4, 4, 0}};

/// Sends contours as one polygon with holes.
struct Holed : Primitive {
  explicit Holed(std::vector<std::vector<QdVector>> contours)
      : Primitive(tok::POLYGON), contours(std::move(contours)) {}

  void render(PolygonSink &sink) override {
    for (size_t i = 0; i < contours.size(); ++i) {
      const int size = static_cast<int>(contours[i].size());
      PolygonArrays &arrays = sink.reserve(size);
      QvPipePoly poly = sink.new_polygon(size);
      for (int k = 0; k < size; ++k) {
        const QdVector &p = contours[i][k];
        arrays.vertices[k] = vector_to_point(p);
        // A function of the position, so a test can work out what belongs at any corner.
        arrays.texcoords[k] = {p.x * 2, p.y * 3, 1};
      }
      // One colour serves the whole contour. Red is 0 for the outline, 0.5 for the first hole and
      // 1 for the second, which tells later where a corner came from.
      arrays.colours[0] = {i * 0.5f, 0, 0, 1};
      poly.num_colours = 1;
      poly.has_uv = 1;
      poly.is_hole = i > 0;
      // Holds the number of contours still to follow, not of vertices: 2, 1 and 0 for an outline
      // with two holes.
      poly.hole_vertex_count = static_cast<QdInt>(contours.size() - i - 1);
      sink.send(poly);
    }
  }

  std::vector<std::vector<QdVector>> contours;
};

// The square runs counterclockwise and both holes clockwise. Their areas are 81, 1 and 4.5.
const std::vector<QdVector> kSquare = {{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}};
const std::vector<QdVector> kHole = {{1, 1, 0}, {1, 2, 0}, {2, 2, 0}, {2, 1, 0}};
const std::vector<QdVector> kOtherHole = {{5, 5, 0}, {5, 8, 0}, {8, 5, 0}};

}  // namespace

TEST_F(CaptureTest, ConvertedPrimitivesKeepTheirShape) {
  // The small size checks that welding nearby corners does not make a tiny shape collapse.
  for (const float size : {1.0f, 3e-4f}) {
    auto sphere = std::make_unique<Sphere>();
    sphere->radius = size;
    alloc_sphere(std::move(sphere));
    alloc_box(std::make_unique<Box>(tok::PRISM, BoxShape{{}, size, size, size}));
    auto superquadric = std::make_unique<Superquadric>();
    superquadric->scale = {size, size, size};
    superquadric->e1 = superquadric->e2 = 1.7f;
    superquadric->v = {0.3f, 1};
    superquadric->closed = true;
    alloc_superquadric(std::move(superquadric));
  }
  auto cone = std::make_unique<Cone>(tok::CYLINDER);
  // A sweep of 200 degrees leaves a gap, so both flags are needed for a solid. Open borders would
  // fail the edge check below.
  cone->capped = cone->closed = true;
  cone->angle = 200;
  alloc_cone(std::move(cone), 2);
  set_object_surface(*lookup_surface("default"));
  add_primitive<IndexedPolygons>(make_cube());

  std::vector<Polygons> before;
  for (const auto &primitive : object_->primitives) before.push_back(capture(*primitive));
  const size_t count = object_->primitives.size();
  // Set to see that conversion keeps a matrix; the identity leaves the shape comparable with the
  // one captured before.
  object_->primitives[0]->matrix = kIdentity;
  // Numbers count from 1, so 2 converts primitives[1] and leaves the sphere alone. 0 converts the
  // whole object.
  ASSERT_TRUE(convert_object_to_indexed_polygons(*object_, 2));
  EXPECT_EQ(object_->primitives[0]->kind, tok::SPHERE);
  EXPECT_EQ(object_->primitives[1]->kind, tok::INDEXEDPOLYGONS);
  ASSERT_TRUE(convert_object_to_indexed_polygons(*object_, 0));

  ASSERT_EQ(object_->primitives.size(), count);
  EXPECT_TRUE(object_->primitives[0]->matrix);
  for (size_t i = 0; i < count; ++i) {
    SCOPED_TRACE(i);
    Primitive &primitive = *object_->primitives[i];
    if (primitive.kind == tok::SURFACE) continue;
    ASSERT_EQ(primitive.kind, tok::INDEXEDPOLYGONS);
    auto &mesh = static_cast<IndexedPolygons &>(primitive).mesh;
    EXPECT_TRUE(is_sound(mesh));
    EXPECT_TRUE(mesh[kColours].empty() && mesh.surfaces.empty()) << "they come from the instance";
    Polygons after = capture(primitive);
    // The tolerance is relative because the tiny shapes have areas near 1e-6, where an absolute
    // 1e-4 would accept anything.
    EXPECT_NEAR(surface_area(after), surface_area(before[i]), 1e-4 * surface_area(before[i]));
    // The volume check has an absolute tolerance and would mean nothing for the tiny shapes, whose
    // volumes are below 1e-9.
    if (primitive.bounding_box->maximum.x > 0.01f) {
      EXPECT_NEAR(closed_volume(after), closed_volume(before[i]), 1e-4);
    }
    // Welding has joined the corners: every edge has its counterpart.
    std::multiset<std::pair<int, int>> edges;
    for (const MeshPolygon polygon : mesh.polygons()) {
      const auto corners = mesh.corners(kVertices, polygon);
      for (size_t k = 0; k < corners.size(); ++k) {
        // The modulo joins the last corner to the first.
        edges.emplace(corners[k], corners[(k + 1) % corners.size()]);
      }
    }
    // Neighbours in a closed surface run along their common edge in opposite directions. Equal
    // positions under different indices would leave an edge without its reverse.
    for (const auto &[from, to] : edges) {
      ASSERT_EQ(edges.count({from, to}), edges.count({to, from}));
    }
  }
  EXPECT_EQ(reports(), "");
  EXPECT_FALSE(convert_object_to_indexed_polygons(*object_, static_cast<int>(count) + 1));
  EXPECT_EQ(reports(), "ERR_CONVERT_NUM");
}

TEST_F(CaptureTest, ColoursOfTheirOwnStay) {
  auto &coloured = add_primitive<Polygon>();
  add_corners(coloured, kPentagon);
  auto &half = add_primitive<Polygon>();
  half.add_vertex({0, 0, 0});
  half.add_vertex({1, 0, 0});
  // Comes after two vertices, which therefore have no colour of their own. The first is expected
  // to come out with red 1, while the third keeps 0.5.
  half.add_colour({0.5f, 0, 0, 1});
  half.add_vertex({1, 1, 0});
  convert_object_to_indexed_polygons(*object_, 0);
  EXPECT_EQ(capture(*object_->primitives[0])[0].colours[2].g, 0.3f);
  const auto colours = capture(*object_->primitives[1])[0].colours;
  ASSERT_EQ(colours.size(), 3u);
  EXPECT_EQ(colours[0].r, 1);
  EXPECT_EQ(colours[2].r, 0.5f);
}

TEST_F(CaptureTest, OptionsDecideWhatIsCut) {
  Polygon pentagon, arrow;
  add_corners(pentagon, kPentagon);
  add_corners(arrow, kArrow);
  EXPECT_EQ(lists(capture_all(pentagon), kVertices), (Lists{{1, 2, 3, 4, 5}}));
  // A fan from the first corner: n corners give n - 2 triangles.
  const Lists fan = {{1, 2, 3}, {1, 3, 4}, {1, 4, 5}};
  EXPECT_EQ(lists(capture_all(pentagon, {.triangulate_over_4 = true}), kVertices), fan);
  EXPECT_EQ(lists(capture_all(pentagon, {.triangulate_all = true}), kVertices), fan);
  EXPECT_EQ(capture_all(pentagon, {.tessellate_concave = true}).num_polygons(), 1);
  // Four corners are not over the limit, so the arrow stays whole although it is concave.
  EXPECT_EQ(capture_all(arrow, {.triangulate_over_4 = true}).num_polygons(), 1);
  for (const CaptureOptions &options :
       {CaptureOptions{.triangulate_all = true}, CaptureOptions{.tessellate_concave = true}}) {
    IndexedPolygons cut(capture_all(arrow, options));
    EXPECT_EQ(cut.mesh.num_polygons(), 2);
    // The count alone would not prove a right cut: along the outer diagonal the triangles would
    // have areas of 16 and 8, not 4 and 4.
    EXPECT_FLOAT_EQ(surface_area(capture(cut)), 8);
  }
}

TEST_F(CaptureTest, RepeatedCornersGo) {
  Polygon polygon;
  // Gives (0, 0) twice, (3, 9) three times, (4, 16) and (0, 0) again. The last equals the first
  // across the closing edge and goes too, leaving three corners.
  for (const float x : {0, 0, 3, 3, 3, 4, 0}) polygon.add_vertex({x, x * x, 0});
  EXPECT_EQ(lists(capture_all(polygon), kVertices), (Lists{{1, 2, 3}}));
  Polygon line;
  for (const float x : {0, 0, 3, 3, 0}) line.add_vertex({x, 0, 0});
  EXPECT_TRUE(capture_all(line).empty());
}

TEST_F(CaptureTest, PolygonsWithHolesKeepTheirValues) {
  Holed holed({kSquare, kHole, kOtherHole});
  IndexedPolygons mesh(capture_all(holed));
  // With h holes, n corners give n + 2h - 2 triangles if none are added: 11 + 4 - 2 = 13.
  EXPECT_EQ(mesh.mesh.num_polygons(), 4 + 4 + 3 + 4 - 2);
  const Polygons triangles = capture(mesh);
  EXPECT_FLOAT_EQ(surface_area(triangles), 81 - 1 - 4.5f);
  for (const CapturedPolygon &triangle : triangles) {
    for (int i = 0; i < 3; ++i) {
      const QvPoint &p = triangle.vertices[i];
      EXPECT_EQ(triangle.texcoords[i].y, p.y * 3);
      // x alone tells the contour: 0 or 9 is the outline, 1 or 2 the first hole, 5 or 8 the
      // second.
      const bool outside = p.x == 0 || p.x == 9;
      EXPECT_EQ(triangle.colours[i].r, outside ? 0 : p.x < 3 ? 0.5f : 1);
    }
  }

  // Contours without an area, an outline that is none, and a polygon that never ends.
  Holed flat_hole({kSquare, {{1, 1, 0}, {2, 2, 0}}});
  EXPECT_EQ(capture_all(flat_hole).num_polygons(), 2);
  Holed no_outline({{{1, 1, 0}, {1, 1, 0}, {2, 2, 0}}, kHole});
  // Two different points make no outline, and the hole must not become a polygon in its place.
  EXPECT_TRUE(capture_all(no_outline).empty());

  // New corners have what lies between those of the edge.
  Holed reaching_out({kSquare, {{1, 1, 0}, {1, 10, 0}, {2, 1, 0}}});
  IndexedPolygons cut(capture_all(reaching_out));
  const Polygons parts = capture(cut);
  // The hole's tip above y = 9 is the whole triangle scaled by 1 / 9, so its area is 4.5 / 81 = 1
  // / 18. It takes nothing from the square and is itself filled, which adds 1 / 18 twice.
  EXPECT_NEAR(surface_area(parts), 81 - 4.5f + 1 / 9.0f, 1e-3);
  for (const CapturedPolygon &part : parts) {
    // Along a hole's side the value runs from 3 at y = 1 to 30 at y = 10, so a new corner at y = 9
    // must get 27.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(part.texcoords[i].y, part.vertices[i].y * 3, 1e-3);
  }
}

TEST_F(CaptureTest, MissingValuesAndSingleIndices) {
  Polygon plain, full;
  for (const QdVector &p : kArrow) plain.add_vertex(p);
  // Set once, these hold for all the vertices that follow.
  full.add_normal({1, 0, 0});
  full.add_tangents({0, 1, 0}, {0, 0, 1});
  full.add_texture({0.5f, 0.5f, 0});
  add_corners(full, {{0, 0, 1}, {1, 0, 1}, {0, 1, 1}});
  const auto both = [&](CaptureOptions options) {
    PolygonCapture capture(options);
    capture.add(plain);
    capture.add(full);
    return capture.capture_build_indexed_polygons().value();
  };
  Mesh mesh = both({});
  // The arrow has no normals but the other polygon does, so its four corners are marked in the
  // channel instead of being left out.
  EXPECT_EQ(lists(mesh, kNormals)[0], (std::vector<int32_t>(4, kNoValue)));
  mesh = both({.keep_missing = false});
  // The gaps are now filled to suit the arrow's plane, z = 0: a normal towards +z and a u tangent
  // along x.
  EXPECT_EQ(mesh[kNormals].at(lists(mesh, kNormals)[0][0]).z, 1);
  EXPECT_EQ(mesh[kUTangents].at(lists(mesh, kUTangents)[0][0]).x, 1);
  mesh = both({.colours = false, .textures = false, .normals = false, .tangents = false});
  for (int id = kNormals; id < kMeshChannels; ++id) EXPECT_TRUE(mesh.channels[id].empty());
}

TEST_F(CaptureTest, WorldSpaceKeepsDirectionsTrue) {
  QdMatrix stretch = {{{3, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {5, 6, 7, 1}}};
  Polygon slope;
  slope.add_normal({-1, 1, 0});
  slope.add_tangents({1, 1, 0}, {0, 0, 1});
  for (const QdVector &p : {QdVector{0, 0, 0}, {0, 0, 1}, {1, 1, 0}}) slope.add_vertex(p);
  const Mesh streamed = capture_all(slope, {.to_world = true}, stretch);

  IndexedPolygons whole(capture_all(slope));
  PolygonCapture direct({.to_world = true});
  ASSERT_TRUE(direct.take_over(whole, stretch));
  for (const Mesh &mesh : {streamed, *direct.capture_build_indexed_polygons()}) {
    EXPECT_EQ(mesh[kVertices].data[0].y, 6);
    const QdVector &normal = mesh[kNormals].data[0], &tangent = mesh[kUTangents].data[0];
    const QdVector edge = mesh[kVertices].data[2] - mesh[kVertices].data[0];
    // The edge (1, 1, 0) becomes (3, 1, 0). A normal stretched like a position would be (-3, 1,
    // 0), with a product of -8; dividing x by 3 instead gives (-1/3, 1, 0) and 0.
    EXPECT_NEAR(dot(normal, edge), 0, 1e-6);
    EXPECT_NEAR(dot(tangent, unit(edge)), 1, 1e-6);
  }
}

TEST_F(CaptureTest, MirrorsKeepTheFront) {
  // The determinant is -2: the volume doubles, and the order of corners has to be reversed to keep
  // the faces pointing outwards.
  const QdMatrix mirror = {{{-1, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 1, 0}, {5, 6, 7, 1}}};
  IndexedPolygons cube(make_cube());
  // Texture coordinates store the original positions, as tags that show whether both channels were
  // reordered alike.
  cube.mesh[kTextures].data = cube.mesh[kVertices].data;
  cube.mesh[kTextures].indices = cube.mesh[kVertices].indices;
  for (const bool triangulates : {false, true}) {
    const CaptureOptions options = {.triangulate_all = triangulates, .to_world = true};
    PolygonCapture direct(options);
    ASSERT_TRUE(direct.take_over(cube, mirror));
    for (const Mesh &mesh :
         {capture_all(cube, options, mirror), *direct.capture_build_indexed_polygons()}) {
      IndexedPolygons placed(mesh);
      EXPECT_FLOAT_EQ(closed_volume(capture(placed)), 2);
      for (size_t i = 0; i < mesh.num_indices(); ++i) {
        EXPECT_EQ(mesh[kVertices].at(mesh.indices(kVertices)[i]).x,
                  5 - mesh[kTextures].at(mesh.indices(kTextures)[i]).x);
      }
    }
  }
}

TEST_F(CaptureTest, PolygonsThatCrossThemselvesAreCut) {
  IndexedPolygons crossed(make_mesh({{0, 0, 0}, {4, 4, 0}, {4, 0, 0}, {0, 5, 0}}, {{1, 2, 3, 4}}));
  for (const CaptureOptions &options :
       {CaptureOptions{.triangulate_all = true}, CaptureOptions{.tessellate_concave = true}}) {
    IndexedPolygons cut(capture_all(crossed, options));
    EXPECT_EQ(cut.mesh.num_polygons(), 2);
    // The edges cross at x = y = 20 / 9, which leaves triangles of 50 / 9 and 32 / 9.
    EXPECT_NEAR(surface_area(capture(cut)), 82 / 9.0f, 1e-3);
  }
}

TEST_F(CaptureTest, MeshesAreTakenOverWhenTheirPolygonsMayStay) {
  Surface &current = *lookup_surface("default");
  IndexedPolygons cube(make_cube());
  const auto polygons_of = [&](IndexedPolygons &source, CaptureOptions options,
                               bool keep_holes = false) {
    PolygonCapture capture(options);
    capture.set_surface(current);
    // Stands for a refusal, as no polygon count is negative.
    if (!capture.take_over(source, kIdentity, keep_holes)) return -1;
    const auto mesh = capture.capture_build_indexed_polygons();
    EXPECT_TRUE(is_sound(*mesh));
    EXPECT_EQ(mesh->surfaces[0], &current);
    return mesh->num_polygons();
  };
  EXPECT_EQ(polygons_of(cube, {}), 6);
  EXPECT_EQ(polygons_of(cube, {.triangulate_over_4 = true}), 6);
  // Convex quads can be split without leaving this route, so the cube is still accepted.
  EXPECT_EQ(polygons_of(cube, {.triangulate_all = true}), 12);

  IndexedPolygons arrow(make_mesh(kArrow, {{1, 2, 3, 4}}));
  EXPECT_EQ(polygons_of(arrow, {}), 1);
  // Cutting a concave polygon is refused here, and so is the pentagon below, convex but over four
  // corners.
  EXPECT_EQ(polygons_of(arrow, {.triangulate_all = true}), -1);
  IndexedPolygons pentagon(make_mesh(kPentagon, {{1, 2, 3, 4, 5}}));
  EXPECT_EQ(polygons_of(pentagon, {.triangulate_over_4 = true}), -1);
  std::vector<QdVector> points = kSquare;
  points.insert(points.end(), kHole.begin(), kHole.end());
  // The marker separates outline and hole within one polygon, so the count stays 1 when holes are
  // kept.
  IndexedPolygons holed(make_mesh(points, {{1, 2, 3, 4, kHoleMarker, 5, 6, 7, 8}}));
  EXPECT_EQ(polygons_of(holed, {}), -1);
  EXPECT_EQ(polygons_of(holed, {}, true), 1);
}

TEST_F(CaptureTest, ProjectionsGiveTextureCoordinates) {
  const CaptureOptions options = {.project_texture_coords = [](QvPipePoly &poly, const QdMatrix &) {
    for (int i = 0; i < poly.num_vertices; ++i) {
      poly.texcoords[i] = {poly.vertices[i].x, poly.vertices[i].y, 0};
    }
    poly.has_uv = 1;
  }};
  IndexedPolygons cube(make_cube());
  const Mesh streamed = capture_all(cube, options);
  PolygonCapture direct(options);
  ASSERT_TRUE(direct.take_over(cube));
  for (const Mesh &mesh : {streamed, *direct.capture_build_indexed_polygons()}) {
    const auto vertices = lists(mesh, kVertices), textures = lists(mesh, kTextures);
    for (size_t p = 0; p < 6; ++p) {
      for (size_t k = 0; k < 4; ++k) {
        // The channels have separate indices, so values are compared and not index numbers.
        EXPECT_EQ(mesh[kTextures].at(textures[p][k]).y, mesh[kVertices].at(vertices[p][k]).y);
      }
    }
  }
}
