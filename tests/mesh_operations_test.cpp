/*
 * Tests the operations on polygon meshes: welding, subsets, surface links, normals, orientation
 * and the removal of doubled polygons. Some tests call the functions on a Mesh, others go through
 * Qv_Manipulate_IndexedPolygons, which finds the mesh by object name and primitive number. A mesh
 * keeps each kind of value in a channel, a data array with one-based indices for the corners; a
 * shared channel uses the vertex indices instead. Operations may renumber values, so many checks
 * compare what the corners show, through corner_values(), and not the indices.
 */
#include "geometry/mesh_operations.h"

#include <numeric>
#include <random>
#include <set>

#include "geometry/box.h"
#include "meshes.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class MeshOperations : public LibraryTest {
 protected:
  MeshOperations() {
    for (const char *name : {"red", "blue"}) g_scene->surfaces.add(name);
  }
  Surface *surface(const char *name) { return g_scene->surfaces.find(name); }

  /// An object "thing" with the mesh as its first primitive.
  IndexedPolygons &add(Mesh mesh, const char *name = "thing") {
    add_object(name);
    auto &primitive = add_primitive<IndexedPolygons>(std::move(mesh));
    // Ending the definition here leaves the object complete for commands that look it up by name.
    // The returned reference dies with the primitive, which some commands delete.
    g_scene->object_being_defined = nullptr;
    return primitive;
  }
};

// Every point gets a polygon of one corner, so indices[i] still belongs to point i after welding
// and tells where the point went.
Mesh make_points(const std::vector<QdVector> &points) {
  std::vector<std::vector<int32_t>> polygons;
  for (size_t i = 0; i < points.size(); ++i) polygons.push_back({static_cast<int32_t>(i + 1)});
  return make_mesh(points, polygons);
}

/// The corners of a cube's faces, each with vertices of its own.
Mesh make_loose_cube() {
  const Mesh cube = make_cube();
  Mesh loose = cube;
  loose[kVertices].data.clear();
  // The 6 faces of 4 corners give 24 vertices, and corner i then refers to vertex i + 1.
  for (const int32_t index : cube[kVertices].indices) {
    loose[kVertices].data.push_back(cube[kVertices].at(index));
  }
  std::iota(loose[kVertices].indices.begin(), loose[kVertices].indices.end(), 1);
  return loose;
}

/// What all corners of a mesh look like, whatever its arrays are.
std::vector<std::vector<float>> corner_values(const Mesh &mesh, MeshChannelId id) {
  std::vector<std::vector<float>> out;
  for (const MeshPolygon polygon : mesh.polygons()) {
    for (const int32_t index : mesh.corners(id, polygon)) {
      // Indices below 1 are the marks for a missing value or a hole. They become an empty list,
      // which cannot be mistaken for a real value such as (0, 0, 0).
      if (index < 1) {
        out.push_back({});
      } else {
        const QdVector &v = mesh[id].at(index);
        out.push_back({v.x, v.y, v.z});
      }
    }
  }
  return out;
}

}  // namespace

TEST_F(MeshOperations, WeldingFollowsTheOrderOfTheCoordinates) {
  std::mt19937 random(7);
  // Whole steps of 0.1 place the points on a coarse grid, so that coincident points and close
  // neighbours turn up among 2000 of them.
  std::uniform_int_distribution<int> step(-12, 12);
  for (const float tolerance : {0.0f, 1e-6f, 0.1f, 0.35f, 5.0f}) {
    for (const int count : {200, 2000}) {
      SCOPED_TRACE(testing::Message() << tolerance << " " << count);
      std::vector<QdVector> points;
      for (int i = 0; i < count; ++i) {
        points.push_back({step(random) * 0.1f, step(random) * 0.1f, step(random) * 0.1f});
      }
      // Each survivor takes in what is near to it and still there.
      std::vector<int> first(count);
      std::iota(first.begin(), first.end(), 0);
      // With a tolerance of 0, the 200 points are expected to stay as they are, while among 2000
      // the exact duplicates are still merged.
      const bool compares = tolerance > 0 || count > 1500;
      for (int i = 0; compares && i < count; ++i) {
        // A point that was taken in takes in no others, so merging does not run along a chain:
        // with tolerance 0.1 and x at 0, 0.1 and 0.2, the second joins the first and the third
        // stays.
        if (first[i] != i) continue;
        for (int j = i + 1; j < count; ++j) {
          const QdVector d = points[i] - points[j];
          // Nearness is the largest difference on one axis, not the straight distance. At 0.35,
          // points that differ by 0.3 on all three axes merge though they are 0.52 apart.
          const float farthest = std::max({std::abs(d.x), std::abs(d.y), std::abs(d.z)});
          if (first[j] == j && farthest <= tolerance) first[j] = i;
        }
      }
      int expected = 0;
      for (int i = 0; i < count; ++i) expected += first[i] != i;

      Mesh mesh = make_points(points);
      EXPECT_EQ(weld_coordinates(mesh, kVertices, tolerance), expected);
      EXPECT_TRUE(is_sound(mesh));
      for (int i = 0; i < count; ++i) {
        const QdVector &place = mesh[kVertices].at(mesh[kVertices].indices[i]);
        const QdVector &wanted = points[first[i]];
        ASSERT_TRUE(place.x == wanted.x && place.y == wanted.y && place.z == wanted.z) << i;
      }
    }
  }
}

TEST_F(MeshOperations, WeldingKeepsTheValuesOfOtherChannels) {
  Mesh mesh = make_loose_cube();
  for (int i = 0; i < 24; ++i) mesh[kTextures].data.push_back({float(i), 0, 0});
  // A shared channel finds its values through the vertex indices. Merging 24 vertices into 8 must
  // therefore give the textures indices of their own, or 16 of the values would be lost.
  mesh[kTextures].shared = true;
  const auto before = corner_values(mesh, kTextures);
  EXPECT_EQ(combine_channels(mesh, 1e-4f), 16);
  EXPECT_EQ(mesh[kVertices].data.size(), 8u);
  EXPECT_EQ(corner_values(mesh, kTextures), before);
}

TEST_F(MeshOperations, PolygonsThatCollapseGo) {
  add(make_mesh({{0, 0, 0}, {1e-5f, 0, 0}, {0, 1e-5f, 0}, {1, 0, 0}, {0, 1, 0}},
                {{1, 2, 3}, {1, 4, 5}}));
  const QdFloat tolerance = 1e-4f;
  const auto combine = [&] {
    return Qv_Manipulate_IndexedPolygons("thing", 0, qk_combine, qk_vertex, &tolerance, CMDSEP,
                                         qk_unifyorientation, CMDEND);
  };
  // The first triangle shrinks to a point at 1e-4 and goes. The result is that of the last command
  // in the list, and the one triangle left needs no turning, so it is 0.
  EXPECT_EQ(combine(), 0);
  // A tolerance of 2 merges the remaining triangle into one point. The mesh loses its last
  // polygon, the object goes with it, and -2 comes back instead of a count from the flip.
  const QdFloat all = 2;
  EXPECT_EQ(Qv_Manipulate_IndexedPolygons("thing", 0, qk_combine, qk_all, &all, CMDSEP,
                                          qk_flipallnormals, CMDEND),
            -2);
  EXPECT_FALSE(g_scene->objects.find("thing"));
}

TEST_F(MeshOperations, SubsetsTakeWhatTheyUse) {
  Mesh mesh =
      make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {9, 9, 9}, {0, 0, 1}, {1, 0, 1}, {0, 1, 1}},
                {{5, 6, 7}, {4, 4, 1}, {1, 2, 3, -999, 1, 2, 3}});
  mesh[kNormals] = {{{0, 0, 1}, {1, 0, 0}}, {2, 2, 2, 1, 1, 1, -1, -1, -1, -999, -1, -1, -1}};
  mesh.surfaces = {nullptr, surface("red"), nullptr};
  // The first and third polygons are kept. Vertex 4 is used by the second alone and drops out, so
  // 5, 6 and 7 become 4, 5 and 6. Normal 2 is the one still in use and becomes 1, while -1 and
  // -999 are marks and stay as they are.
  const uint8_t flags[] = {1, 0, 1};
  const Mesh copy = copy_marked_polygons(mesh, flags);
  EXPECT_EQ(lists(copy, kVertices), (Lists{{4, 5, 6}, {1, 2, 3, -999, 1, 2, 3}}));
  EXPECT_EQ(lists(copy, kNormals), (Lists{{1, 1, 1}, {-1, -1, -1, -999, -1, -1, -1}}));
  EXPECT_EQ(copy[kNormals].data.size(), 1u);
  EXPECT_FALSE(copy.surfaces[0]);
  EXPECT_TRUE(copy.surfaces[1] == surface("red"));
  EXPECT_EQ(surface("red")->users, 2);
  EXPECT_EQ(copy.flags, (vec<uint8_t>{0, kHasHoles}));
}

TEST_F(MeshOperations, SubsetsAreCopiedAndDeleted) {
  Mesh cube = make_cube();
  cube[kColours] = {vec<QdVector>(8), {}, true};
  cube.surfaces = vec<SurfaceRef>(6, surface("red"));
  IndexedPolygons &primitive = add(cube);
  uint8_t flags[] = {1, 0, 1, 0, 0, 0};
  const auto copy = [&](const char *target) {
    return Qv_Manipulate_IndexedPolygons("thing", 0, qk_copysubset, target, flags, CMDEND);
  };
  const auto mesh_of = [](const char *object, size_t number = 0) -> Mesh & {
    const auto &primitives = g_scene->objects.find(object)->primitives;
    // The cast is unchecked: the caller has to name a primitive that is an IndexedPolygons.
    return static_cast<IndexedPolygons &>(*primitives.at(number)).mesh;
  };
  EXPECT_EQ(copy("new"), 2);
  EXPECT_EQ(mesh_of("new").num_polygons(), 2);

  // They join a mesh that has no surfaces or colours.
  add(make_mesh({{5, 5, 5}, {6, 5, 5}, {5, 6, 5}}, {{1, 2, 3}}), "old");
  EXPECT_EQ(copy("old"), 2);
  const Mesh &joined = mesh_of("old");
  EXPECT_TRUE(is_sound(joined));
  // The joined mesh gains both channels. The polygon that was there first gets -1 for its colours
  // and no surface, and the copied ones come after it.
  EXPECT_EQ(lists(joined, kColours)[0], (std::vector<int32_t>{-1, -1, -1}));
  EXPECT_FALSE(joined.surfaces[0]);
  EXPECT_TRUE(joined.surfaces[1] == surface("red"));
  // The bounding box has to follow the joined polygons: its minimum x moves from 5 to 0.
  EXPECT_EQ(g_scene->objects.find("old")->primitives[0]->bounding_box->minimum.x, 0);

  // In another space they would be in the wrong place.
  primitive.matrix = kIdentity;
  primitive.matrix->m[3][0] = 5;
  EXPECT_EQ(copy("old"), 2);
  EXPECT_EQ(mesh_of("old", 1).num_polygons(), 2);
  // Copying into the object that holds the source adds a second primitive too and does not extend
  // the source.
  EXPECT_EQ(copy("thing"), 2);
  EXPECT_EQ(mesh_of("thing", 1).num_polygons(), 2);

  const auto remove = [&](int number) {
    return Qv_Manipulate_IndexedPolygons("thing", number, qk_deletesubset, flags, CMDSEP,
                                         qk_clearallsurfaces, CMDEND);
  };
  // The second command clears the surfaces and yields 0, which hides the number of polygons
  // deleted.
  EXPECT_EQ(remove(0), 0);
  EXPECT_EQ(primitive.mesh.num_polygons(), 4);
  // The flags come back inverted and now mark the polygons that were kept.
  EXPECT_EQ(std::vector(flags, flags + 6), (std::vector<uint8_t>{0, 1, 0, 1, 1, 1}));
  std::fill_n(flags, 6, 1);
  // When no polygon is left the primitive goes, the second command does not run, and the number
  // deleted is returned: 4. The copy made above then moves up to number 0, and deleting its 2
  // polygons removes the object as well.
  EXPECT_EQ(remove(0), 4);
  EXPECT_EQ(remove(0), 2);
  EXPECT_FALSE(g_scene->objects.find("thing"));
  EXPECT_EQ(reports(), "");
}

TEST_F(MeshOperations, PolygonsAreNotCopiedIntoAnObjectWithChildren) {
  add(make_cube());
  Object *const parent = create_null_object("parent");
  create_null_instance("child");
  ASSERT_TRUE(attach_child(tok::OBJECT, "parent", "child"));
  uint8_t flags[] = {1, 1, 1, 1, 1, 1};
  // The target already has a child, so nothing is copied. The result is a count of 0 with a
  // report, not -1.
  EXPECT_EQ(Qv_Manipulate_IndexedPolygons("thing", 0, qk_copysubset, "parent", flags, CMDEND), 0);
  EXPECT_EQ(reports(), "ERR_EXISTS_OBJ");
  EXPECT_TRUE(parent->primitives.empty());
}

TEST_F(MeshOperations, ChannelsWithoutValuesAreNotCopied) {
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}, {1, 2, 3}});
  // Only the second polygon has normals. With the first alone no value is in use, so the channel
  // is dropped and not kept as a list of -1.
  mesh[kNormals] = {{{0, 0, 1}}, {-1, -1, -1, 1, 1, 1}};
  Mesh copy = copy_marked_polygons(mesh, vec<uint8_t>{1, 0});
  EXPECT_TRUE(copy[kNormals].indices.empty());
}

TEST_F(MeshOperations, SurfacesAreLinked) {
  IndexedPolygons &primitive = add(make_cube());
  uint8_t flags[] = {1, 1, 1, 1, 1, 1};
  const auto link = [&](const char *name) {
    return Qv_Manipulate_IndexedPolygons("thing", 0, qk_surfacelink, name, flags, CMDEND);
  };
  EXPECT_EQ(link("red"), 6);
  const vec<SurfaceRef> &surfaces = primitive.mesh.surfaces;
  EXPECT_TRUE(surfaces[0] == surface("red"));
  EXPECT_EQ(surface("red")->users, 1);
  // The flags of polygons 4 and 5 remain set, and the next link replaces the surface they had.
  std::fill_n(flags, 4, 0);
  EXPECT_EQ(link("blue"), 2);
  EXPECT_TRUE(surfaces[4] == surface("blue"));
  EXPECT_EQ(link("none"), -1);
  EXPECT_EQ(reports(), "ERR_FIND_SURFACE");
  EXPECT_EQ(Qv_Manipulate_IndexedPolygons("thing", 0, qk_clearallsurfaces, CMDEND), 0);
  EXPECT_TRUE(surfaces.empty());
  EXPECT_EQ(surface("red")->users, 0);
}

TEST_F(MeshOperations, NormalsAreSmoothUpToAnAngleOrWithinGroups) {
  Mesh mesh = make_cube();
  // Adjacent faces of a cube meet at 90 degrees. A limit of 30 keeps them flat, with one normal
  // for each of the 6 faces; 100 smooths across the edges, with one for each of the 8 vertices.
  EXPECT_EQ(calc_normals_by_angle(mesh, 30), 6);
  EXPECT_EQ(corner_values(mesh, kNormals)[0], (std::vector<float>{0, 0, -1}));
  EXPECT_EQ(calc_normals_by_angle(mesh, 100), 8);
  for (const MeshPolygon polygon : mesh.polygons()) {
    for (size_t i = polygon.first; i < polygon.first + polygon.size; ++i) {
      const QdVector &normal = mesh[kNormals].at(mesh[kNormals].indices[i]);
      const QdVector outward =
          mesh[kVertices].at(mesh[kVertices].indices[i]) - QdVector{.5, .5, .5};
      // The normal is (1, 1, 1) / sqrt(3) up to signs, and the corner lies 0.5 from the centre on
      // each axis, so the product is 1.5 / sqrt(3) = sqrt(0.75). An inward normal would give the
      // negative.
      EXPECT_NEAR(dot(normal, outward), std::sqrt(0.75), 1e-6);
    }
  }

  // The first face joins the second over the third, which is in both their groups.
  const uint32_t masks[] = {1, 0, 3, 0, 2, 0};
  // Mask 0 keeps a face flat. The 6 flat directions still occur, and 3 blended ones join them: one
  // where the three masked faces meet, and one at the other end of each edge that the third face
  // shares with the first or the fifth.
  EXPECT_EQ(calc_normals_by_masks(mesh, masks), 6 + 3);
  const float third = 1 / std::sqrt(3.0f);
  EXPECT_NEAR(corner_values(mesh, kNormals)[0][0], -third, 1e-6);

  // A sliver has no normal to share.
  mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {2, 0, 0}}, {{1, 2, 3}, {1, 2, 4}});
  // The second triangle has its corners on one line and so no area. The two corners it shares with
  // the first take that normal; vertex 4 belongs to no other polygon and gets a value of its own.
  EXPECT_EQ(calc_normals_by_angle(mesh, 180), 2);
  EXPECT_EQ(lists(mesh, kNormals), (Lists{{1, 1, 1}, {1, 1, 2}}));

  mesh = make_mesh({{0, 0, 0}, {1, 0, 0}}, {{1, 2}});
  mesh[kNormals] = {vec<QdVector>(2), {}, true};
  // A polygon of two corners has no normal. The old values are cleared, so that none are left over
  // from before.
  EXPECT_EQ(calc_normals_by_angle(mesh, 30), 0);
  EXPECT_TRUE(mesh[kNormals].empty() && mesh[kNormals].indices.empty());
}

TEST_F(MeshOperations, OneListOfIndicesServesAllChannels) {
  Mesh mesh = make_cube();
  calc_normals_by_angle(mesh, 30);
  mesh[kColours] = {{{1, 0, 0}, {0, 1, 0}, {1, 0, 0}}, vec<int32_t>(24, 1)};
  mesh[kColours].indices[0] = 3;  // the same colour
  // The second face has no colour. Once the channels share one list of indices a corner cannot go
  // without a value, so these corners come out white, (1, 1, 1).
  std::fill_n(mesh[kColours].indices.begin() + 4, 4, kNoValue);
  const auto vertices = corner_values(mesh, kVertices), normals = corner_values(mesh, kNormals);
  ASSERT_TRUE(combine_indices(mesh));
  EXPECT_TRUE(is_sound(mesh) && mesh[kNormals].shared && mesh[kColours].shared);
  // Three faces with different normals meet at each corner of the cube, so no two of the 24
  // polygon corners can share a vertex.
  EXPECT_EQ(mesh[kVertices].data.size(), 24u);
  EXPECT_EQ(corner_values(mesh, kVertices), vertices);
  EXPECT_EQ(corner_values(mesh, kNormals), normals);
  EXPECT_EQ(corner_values(mesh, kColours)[0], (std::vector<float>{1, 0, 0}));
  EXPECT_EQ(corner_values(mesh, kColours)[4], (std::vector<float>{1, 1, 1}));

  // Corners that agree stay one vertex. Those of a vertex are numbered from the last.
  mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}, {1, 2, 3}});
  // The corners at vertex 1 have textures 1 and 2, so it is split in two, while vertices 2 and 3
  // stay whole, which makes 4 in all.
  mesh[kTextures] = {{{0, 0, 0}, {1, 0, 0}}, {1, 1, 1, 2, 1, 1}};
  ASSERT_TRUE(combine_indices(mesh));
  EXPECT_EQ(lists(mesh, kVertices), (Lists{{2, 3, 4}, {1, 3, 4}}));
}

TEST_F(MeshOperations, NeighboursAreMadeToAgree) {
  std::mt19937 random(3);
  for (int round = 0; round < 20; ++round) {
    Mesh mesh = make_cube();
    // Odd rounds use flat normals, even ones smooth normals that neighbouring faces share.
    calc_normals_by_angle(mesh, round % 2 ? 30 : 100);
    const Mesh original = mesh;
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (random() % 2 == 0) continue;
      reverse_polygon(mesh, polygon);
      // Its normals turn with it, which takes new ones where others share them.
      for (size_t i = polygon.first; i < polygon.first + polygon.size; ++i) {
        int32_t &index = mesh[kNormals].indices[i];
        mesh[kNormals].data.push_back(-mesh[kNormals].at(index));
        // Indices are one-based, so the size after the push is the index of the new normal.
        index = static_cast<int32_t>(mesh[kNormals].data.size());
      }
    }
    const int32_t turned = unify_orientation(mesh);
    EXPECT_LT(turned, 6);
    flip_normals_inout(mesh, true);
    // The second call must find nothing to turn, because the first has settled the direction.
    EXPECT_FALSE(flip_normals_inout(mesh, true));

    std::set<std::pair<int32_t, int32_t>> edges;
    for (const auto &list : lists(mesh, kVertices)) {
      // Faces that agree run along a common edge in opposite directions, so the 12 edges give 24
      // different pairs. A face turned the wrong way would repeat a pair and leave the set
      // smaller.
      for (size_t k = 0; k < 4; ++k) edges.insert({list[k], list[(k + 1) % 4]});
    }
    EXPECT_EQ(edges.size(), 24u);
    for (const MeshPolygon polygon : mesh.polygons()) {
      QdVector face;
      make_indexed_normal(mesh, polygon, face);
      for (const int32_t index : mesh.corners(kNormals, polygon)) {
        // A smooth corner normal makes 1 / sqrt(3) = 0.577 with the face and a flat one makes 1,
        // so 0.5 accepts both and rejects a normal on the wrong side.
        EXPECT_GT(dot(face, mesh[kNormals].at(index)), 0.5f);
      }
    }
  }
}

TEST_F(MeshOperations, MeshesFaceInwardOrOutward) {
  Mesh cube = make_cube();
  // At a hundredth of its size the cube holds a volume of 1e-6, and the way it faces must still be
  // recognised.
  for (QdVector &vertex : cube[kVertices].data) vertex = vertex * 0.01f;
  IndexedPolygons &primitive = add(cube);
  const auto flip = [](QdToken way) {
    return Qv_Manipulate_IndexedPolygons("thing", 0, way, CMDEND);
  };
  // The result is the number of polygons turned. The cube starts facing outward, so this is 0;
  // later, flipping all 6 from inward leaves nothing for the last call to do.
  EXPECT_EQ(flip(qk_flipnormalsoutward), 0);
  EXPECT_EQ(flip(qk_flipnormalsinward), 6);
  EXPECT_EQ(flip(qk_flipnormalsinward), 0);
  EXPECT_EQ(flip(qk_flipallnormals), 6);
  EXPECT_EQ(flip(qk_flipnormalsoutward), 0);

  // A flat sheet faces neither way.
  primitive.mesh = make_mesh({{0, 0, 0}, {7, 0, 0.1f}, {0, 3, 0}}, {{1, 2, 3}});
  EXPECT_EQ(flip(qk_flipnormalsinward), 0);
  EXPECT_EQ(flip(qk_flipnormalsoutward), 0);
}

TEST_F(MeshOperations, DoubledPolygonsGo) {
  const std::vector<QdVector> points = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1.05f, 0}, {3, 3, 3}};
  const std::vector<std::vector<int32_t>> polygons = {{1, 2, 3}, {1, 2, 4}, {3, 2, 1},
                                                      {2, 1},    {2, 1},    {5, 2, 1}};
  Mesh mesh = make_mesh(points, polygons);
  // The third polygon is the first one reversed and goes even at tolerance 0. The two polygons of
  // two corners are alike as well, but both stay.
  EXPECT_EQ(remove_double_sided_polygons(mesh, 0), 1);
  EXPECT_EQ(mesh.num_polygons(), 5);
  // Vertices 3 and 4 are 0.05 apart, so the second polygon now doubles the first, though both run
  // the same way round. Vertex 4 is then unused and dropped, which turns index 5 into 4.
  EXPECT_EQ(remove_double_sided_polygons(mesh, 0.1f), 1);
  EXPECT_EQ(lists(mesh, kVertices), (Lists{{1, 2, 3}, {2, 1}, {2, 1}, {4, 2, 1}}));

  // Another polygon close by, which the search meets after the one that is doubled.
  mesh = make_mesh({{0, 0, 0}, {1.5f, 0, 0}, {0, 1, 0}, {1.7f, 0, 0}},
                   {{1, 2, 3}, {1, 4, 3}, {3, 2, 1}});
  EXPECT_EQ(remove_double_sided_polygons(mesh, 0.1f), 1);
}

TEST_F(MeshOperations, AnInterruptLeavesTheMeshAsItWas) {
  add(make_loose_cube());
  // The handler answers 1 whenever it is asked, which stops the operation under way.
  Qv_Set_User_Interrupt_Handler([](QvUserInterruptInfo *, QdInt *answer) { *answer = 1; });
  const QdFloat value = 0.1f;
  const struct {
    QdToken keyword, mode;
    QdInt result;
  } cases[] = {
      {qk_combine, qk_all, -2}, {qk_removedblsided, nullptr, -2}, {qk_calcnormals, qk_angle, -1}};
  for (const auto &c : cases) {
    // A null mode marks a command that takes none. It has to be left out of the call, since it
    // would otherwise be read as the next argument.
    const QdInt result =
        c.mode ? Qv_Manipulate_IndexedPolygons("thing", 0, c.keyword, c.mode, &value, CMDEND)
               : Qv_Manipulate_IndexedPolygons("thing", 0, c.keyword, &value, CMDEND);
    EXPECT_EQ(result, c.result);
  }
  auto &mesh = static_cast<IndexedPolygons &>(*g_scene->objects.find("thing")->primitives[0]).mesh;
  EXPECT_EQ(mesh[kVertices].data.size(), 24u);
  EXPECT_TRUE(mesh[kNormals].empty());
  mesh[kColours] = {{{1, 0, 0}}, vec<int32_t>(24, 1)};
  // An interrupted combine_indices() returns false and leaves the colours their own 24 indices.
  EXPECT_FALSE(combine_indices(mesh));
  EXPECT_EQ(mesh[kColours].indices.size(), 24u);
}

TEST_F(MeshOperations, ACommandNeedsAMesh) {
  add(make_cube());
  create_null_object("empty");
  // The object now holds a mesh as number 0 and a box as number 1, so number 2 is just past the
  // end.
  g_scene->objects.find("thing")->primitives.push_back(std::make_unique<Box>(tok::BOX));
  // The argument list ends right after the keyword, so qk_copysubset lacks its target and flags.
  // qk_radius is a token, but not one of the commands accepted here.
  const struct {
    const char *object;
    int number;
    QdToken keyword;
    const char *reports;
  } cases[] = {
      {"none", 0, qk_flipallnormals, "ERR_FIND_OBJ"},
      {"empty", 0, qk_flipallnormals, "ERR_MANIP_IP_NO_PRIM"},
      {"thing", 2, qk_flipallnormals, "ERR_MANIP_IP_BAD_NUM"},
      {"thing", -1, qk_flipallnormals, "ERR_MANIP_IP_BAD_NUM"},
      {"thing", 1, qk_flipallnormals, "ERR_MANIP_IP_NO_IP_PRIMS"},
      {"thing", 0, qk_radius, "ERR_BAD_TOKEN2"},
      {"thing", 0, qk_copysubset, "ERR_BAD_PARAMS_PTR"},
  };
  for (const auto &c : cases) {
    EXPECT_EQ(Qv_Manipulate_IndexedPolygons(c.object, c.number, c.keyword, CMDEND), -1);
    EXPECT_EQ(reports(), c.reports);
  }
}
