// 3D Studio files, as other programs read them.
#include "export/3ds.h"
#include "export/3ds_maps.h"
#include "export/3ds_smoothing.h"
#include "export_scene.h"
#include "materials/texture_image.h"

namespace {

/// The parts of a text that were expected and are not there, in their order.
std::string missing(const std::string &text, const std::vector<std::string> &expected) {
  std::string out;
  size_t from = 0;
  // A part that is missing leaves the search where it was, so the parts after it can still be
  // found. A part listed twice has to occur twice.
  for (const std::string &part : expected) {
    const size_t at = text.find(part, from);
    if (at == std::string::npos) {
      out += part + "\n";
    } else {
      from = at + part.size();
    }
  }
  return out;
}

size_t count(const std::string &text, const std::string &part) {
  size_t found = 0;
  for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at += part.size()) ++found;
  return found;
}

}  // namespace

class Export3dsTest : public ExportTest {
 protected:
  /// What 3dsdump tells about the exported scene. -s lists the chunks, -m the materials, -c the
  /// cameras, -l the lights.
  std::string dump(const std::string &options) {
    // Each call exports anew, so a test can change the scene and dump it again. The word unknown
    // anywhere in the text fails the test, whatever the options.
    EXPECT_EQ(run(qk_3dstudio, "s.3ds"), 0);
    const std::string text = output_of("3dsdump {}/s.3ds " + options);
    EXPECT_EQ(text.find("unknown"), std::string::npos) << text;
    return text;
  }
};

TEST_F(Export3dsTest, IsReadByAnotherProgram) {
  ASSERT_EQ(run(qk_3dstudio, "s.3ds"), 0);
  EXPECT_EQ(reports(), "INFO_EXPORT_3DS_DIR_LITE");
  ASSERT_TRUE(has_program("assimp"));
  // The last numbers of the three mesh lines, 8, 12 and 12, add up to the 32 faces. Two meshes
  // have the same line, so it is listed twice.
  const std::string info = output_of("assimp info {}/s.3ds");
  EXPECT_EQ(
      missing(info, {"Cameras:            1", "Lights:             3", "Faces:              32",
                     "Minimum point      (-4.000000 -4.000000 -1.000000)",
                     "Maximum point      (17.000000 4.000000 5.000000)", "[8 / 0 / 8 |",
                     "[8 / 0 / 12 |", "[8 / 0 / 12 |", "'default#1'", "'a.b'", "'a_b'", "view 1",
                     "bulb", "spot 2", "sun"}),
      "")
      << info;
}

TEST_F(Export3dsTest, PlacesCamerasAndLights) {
  ASSERT_TRUE(has_program("3dsdump"));
  // They are carried by the shelf, ten units to the right.
  qv::Instance *const shelf = qv::find_instance("shelf");
  for (const char *light : {"spot 2", "bulb"}) qv::find_light(light)->attached_instance = shelf;
  qv::Camera::Settings &camera = qv::find_camera("view 1")->settings;
  camera.attached_instance = shelf;
  // A window ten times as wide as its distance is expected to give a field of view of 160 degrees.
  camera.window_width = 10 * camera.window_distance;
  qv::find_light("bulb")->settings.enabled = false;
  const std::string text = dump("-c -l");
  EXPECT_EQ(missing(text, {"view 1", "position:   (10.000000, -30.000000, 0.000000)",
                           "target      (10.000000, -0.000000, 0.000000)", "fov:        160.000000",
                           "bulb", "position          (10.000000, -0.000000, 20.000000)",
                           "off:              yes", "spot 2", "spot_light:       yes",
                           "position          (10.000000, -0.000000, 20.000000)",
                           "spot              (10.000000, -0.000000, 0.000000)",
                           "hot_spot:         50.000000", "fall_off:         60.000000", "sun",
                           "position          (6.500000, -28.250000, 0.000000)"}),
            "")
      << text;
}

TEST_F(Export3dsTest, NamesAreUniqueAmongAllObjects) {
  ASSERT_TRUE(has_program("3dsdump"));
  // An object takes the name of a light, and a light that of a camera, so names must differ across
  // kinds. One of each pair is filled up to ten characters: bulb has four, so five underscores
  // precede the 1.
  place("crate", "bulb", "world", {0, 0, 0});
  Qv_Light("view 1", qk_model, qk_point, CMDEND);
  const std::string text = dump("-c -l -t");
  for (const char *name : {"view 1", "view 1___1", "bulb", "bulb_____1"}) {
    EXPECT_NE(text.find(name), std::string::npos) << name << "\n" << text;
  }
}

TEST_F(Export3dsTest, TranslatesSurfaces) {
  ASSERT_TRUE(has_program("3dsdump"));
  qv::Surface &metal = *qv::g_scene->surfaces.find("a.b");
  metal.phong_metal = 0.9f;
  metal.face_opacity = 0.25f;
  qv::Surface &flat = *qv::g_scene->surfaces.find("a_b");
  flat.shading_override = qv::tok::FLAT_SHADING;
  // Colours are expected as bytes that are not rounded up: 0.5 * 255 = 127.5 becomes 127 and is
  // read back as 0.498039.
  flat.colour = {1, 0.5f, 0.25f, 1};
  // Lies above 1 and must not brighten the colour: 0.5 stays 127 / 255 instead of growing to 0.75.
  flat.diffuse = 1.5f;
  flat.shininess = -8;
  const std::string text = dump("-m");
  EXPECT_EQ(
      missing(text, {"a.b", "diffuse:       (0.800000, 0.478431, 0.000000)",
                     "specular:      (1.000000, 0.600000, 0.000000)", "shininess:     0.740000",
                     "shin_strength: 0.340000", "shading:       4", "a_b",
                     "diffuse:       (1.000000, 0.498039, 0.247059)",
                     "specular:      (1.000000, 1.000000, 1.000000)", "shininess:     0.000000",
                     "shin_strength: 0.690000", "shading:       1", "default#1",
                     "ambient:       (0.298039, 0.298039, 0.298039)", "shininess:     0.590000"}),
      "")
      << text;
}

TEST_F(Export3dsTest, GivesMaterialsAnImageForEachPurpose) {
  using namespace qv;
  ASSERT_TRUE(has_program("3dsdump"));
  Texture wood("wood"), moss("moss"), rust("rust");
  for (Texture *texture : {&wood, &moss, &rust}) {
    texture->mapping.image = std::make_shared<TextureImage>();
    texture->mapping.image->file_name = "maps/" + texture->name + ".png";
  }
  moss.mapping.wrap_u = moss.mapping.wrap_v = false;
  Surface surface("s");
  // Each returned reference is finished with before the next layer is added, so the list may move
  // its elements as it grows.
  const auto add_layer = [&](Texture &texture) -> TextureLayer & {
    TextureLayer &layer = surface.layers.emplace_back();
    layer.texture = &texture;
    return layer;
  };
  // This layer is off and must leave no trace: texture1_map has to be wood.
  add_layer(rust).enabled = false;
  add_layer(*find_texture("default"));  // a pattern has no image
  TextureLayer &boards = add_layer(wood);
  boards.colour.blend = 0.75f;
  boards.u_scale = 2;
  boards.u_offset = 0.5f;
  TextureLayer &shade = add_layer(moss);
  // Moss works through diffuse and bump instead of colour, so it is expected twice: as the second
  // texture with 0.25 and as the bump map with 0.1.
  shade.colour.enabled = false;
  shade.diffuse.enabled = shade.bump = true;
  shade.diffuse.multiplier = 0.5f;
  shade.bump_u.multiplier = 0.4f;
  TextureLayer &holes = add_layer(rust);
  // Rust asks for a bump too, but the bump map is expected to stay with moss, the earlier layer.
  holes.bump = holes.face_opacity.enabled = true;
  ExportFile file;
  ASSERT_TRUE(file.open(path("m.3ds")));
  {
    // The chunks are destroyed in reverse order, innermost first. The block makes that happen
    // before finish().
    Chunk3ds document(file, 0x4D4D), scene(file, 0x3D3D), material(file, 0xAFFF);
    write_maps_3ds(file, surface_images(surface));
  }
  ASSERT_TRUE(file.finish());
  const std::string text = output_of("3dsdump {}/m.3ds -s -m");
  EXPECT_EQ(text.find("unknown"), std::string::npos) << text;
  EXPECT_EQ(
      missing(text, {"texture1_map", "WOOD.TIF", "flags:       0", "percent:     0.750000",
                     "scale:       (2.000000, 1.000000)", "offset:      (0.500000, 0.000000)",
                     "texture2_map", "MOSS.TIF", "flags:       11", "percent:     0.250000",
                     "opacity_map", "RUST.TIF", "bump_map", "MOSS.TIF", "percent:     0.100000"}),
      "")
      << text;
}

TEST_F(Export3dsTest, MirrorsSurroundings) {
  using namespace qv;
  ASSERT_TRUE(has_program("3dsdump"));
  Texture &sky = g_scene->textures.add("sky");
  sky.mapping.image = std::make_shared<TextureImage>();
  sky.mapping.image->file_name = "sky.tga";
  Surface &ball = *g_scene->surfaces.find("a.b");
  ball.spherical_map = SphereMapSettings{.enabled = true, .reflection = 0.5f, .texture = &sky};
  EXPECT_EQ(missing(dump("-m"), {"reflection_map", "SKY.TGA", "percent:     0.500000"}), "");

  // What is rendered beforehand has no image yet.
  ball.reflect_map = ReflectMapSettings{.enabled = true, .automatic = true, .reflection = 0.25f};
  const std::string mirror = dump("-s -m");
  EXPECT_EQ(missing(mirror, {"(0xA220) size=21", "(0xA310) size=18"}), "") << mirror;
  EXPECT_EQ(mirror.find("SKY"), std::string::npos);
  // The length is given because the bytes contain zeros, at which a plain literal would end. The
  // first two are 0xA310, low byte first, and the next four the size, 0x12 = 18.
  const std::string settings("\x10\xa3\x12\0\0\0\3\2\x11\0\0\2\0\0\1\0\0\0", 18);
  EXPECT_NE(text_of("s.3ds").find(settings), std::string::npos);
}

TEST(ImageNames, HaveTheFormOf3dStudio) {
  // Folders and drive go, and the name ends at its first dot or after eight characters:
  // Wood_Texture gives WOOD_TEX. The ending tga stays, while jpeg and JPG turn into TIF; a name
  // without an ending gets three blanks.
  const std::pair<const char *, const char *> cases[] = {
      {"C:\\maps\\Wood_Texture.jpeg", "WOOD_TEX.TIF"},
      {"/home/me/floor.tga", "FLOOR.TGA"},
      {"c:floor.old.JPG", "FLOOR.TIF"},
      {"sky", "SKY.   "},
  };
  for (const auto &[path, expected] : cases) EXPECT_EQ(qv::image_name_3ds(path), expected);
}

TEST_F(Export3dsTest, WritesTheSettingsOfTheScene) {
  ASSERT_TRUE(has_program("3dsdump"));
  // A size of 6 is a chunk with nothing but its header: two bytes of id and four of length.
  EXPECT_EQ(
      missing(dump("-s"), {"VIEWPORT_LAYOUT (0x7001) size=584", "AMBIENT_LIGHT (0x2100) size=42",
                           "SOLID_BGND (0x1200) size=42", "USE_SOLID_BGND (0x1201) size=6"}),
      "");

  auto &options = qv::g_scene->opt;
  options.background.scheme = qv::tok::GRADIENT;
  options.fog.enabled = true;
  qv::g_scene->active_camera->settings.projection = qv::tok::ORTHOGRAPHIC;
  qv::Instance &frame = *qv::find_instance("frame");
  frame.hidden = true;
  // The name of the next object ends the expected list, which shows that the chunks for these
  // settings stand before it, with frame.
  frame.casts_shadows = frame.shadowed = false;
  const std::string text = dump("-s");
  EXPECT_EQ(missing(text, {"V_GRADIENT (0x1300) size=118", "USE_V_GRADIENT (0x1301) size=6",
                           "FOG (0x2200) size=46", "FOG_BGND (0x2210) size=6",
                           "USE_FOG (0x2201) size=6", "(0x3000) size=40", "(0x3070) size=34",
                           "NAME=frame", "(0x4010)", "(0x4012)", "(0x4017)", "NAME=3 crates,"}),
            "")
      << text;
}

TEST_F(Export3dsTest, SplitsLargeMeshes) {
  using namespace qv;
  ASSERT_TRUE(has_program("3dsdump"));
  constexpr int kTriangles = 70000;
  std::vector<QdVector> vertices;
  std::vector<std::vector<int32_t>> polygons;
  // Rows of 300 triangles, each 1 wide in a cell of 2, so none touch: i = 301 starts at (2, 2).
  // Each has three vertices of its own.
  for (int i = 0; i < kTriangles; ++i) {
    const float x = 2.0f * static_cast<float>(i % 300), y = 2.0f * static_cast<float>(i / 300);
    vertices.insert(vertices.end(), {{x, y, 0}, {x + 1, y, 0}, {x, y + 1, 0}});
    polygons.push_back({3 * i + 1, 3 * i + 2, 3 * i + 3});
  }
  add_object("chaff");
  add_primitive<IndexedPolygons>(make_mesh(vertices, polygons));
  g_scene->object_being_defined = nullptr;
  place("chaff", "chaff", "world", {0, 0, 0});
  const std::string text = dump("-s");
  // A point takes 12 bytes, and 8 more are the header and a 16-bit count. A full part has 65499
  // points, or 21833 triangles; three of them leave 70000 - 65499 = 4501 triangles with 13503
  // points for the fourth.
  const std::string full = "POINT_ARRAY (0x4110) size=" + std::to_string(12 * 65499 + 8);
  EXPECT_EQ(missing(text, {"NAME=chaff____1", full, "NAME=chaff____2", full, "NAME=chaff____3",
                           full, "NAME=chaff____4",
                           "size=" + std::to_string(12 * 3 * (kTriangles - 3 * 21833) + 8)}),
            "");
  // The search above would not notice a fifth part.
  EXPECT_EQ(count(text, "NAME=chaff"), 4u);
}

TEST(Names3ds, AreShortAndUnique) {
  qv::Names3ds names(10);
  // The order matters, since each name issued is taken from then on. Names are cut to ten
  // characters and lose blanks at the end. A taken name has its end overwritten by a number, so
  // 1234567890 becomes 1234567891.
  const std::pair<const char *, const char *> cases[] = {
      {"Sphere", "Sphere"},
      {"Sphere", "Sphere___1"},
      {"Sphere", "Sphere___2"},
      {"default", "default#1"},
      {"12345678901", "1234567890"},
      {"1234567890", "1234567891"},
      {"12345678 0123", "12345678 0"},
      {"1234567  89012", "1234567  8"},
      {"a        b", "a        b"},
      {"a         bc", "a"},
  };
  for (const auto &[name, expected] : cases) EXPECT_EQ(names.issue(name), expected);
  // The cases used up the numbers 1 and 2, and the loop takes 3 to 9. The number 10 needs one more
  // place, so one underscore fewer remains.
  for (int i = 3; i < 10; ++i) names.issue("Sphere");
  EXPECT_EQ(names.issue("Sphere"), "Sphere__10");
}

TEST_F(LibraryTest, SmoothingGroupsFollowNormals) {
  using Masks = std::vector<uint32_t>;
  // The normals themselves are all alike, so groups can only come from the indices that corners
  // share. The mesh is a copy, and the caller's stays as it is.
  const auto masks_of = [](qv::Mesh mesh, std::vector<int32_t> normals) {
    mesh[qv::kNormals].data.assign(std::ranges::max(normals), {0, 0, 1});
    mesh[qv::kNormals].indices.assign(normals.begin(), normals.end());
    const auto masks = qv::smoothing_groups(mesh);
    return Masks(masks->begin(), masks->end());
  };

  qv::Mesh cube = make_cube();
  qv::triangulate_convex(cube);
  cube.sizes.assign(12, 3);
  std::vector<int32_t> flat, smooth(36);
  // Six corners, or two triangles, make a face of the cube: corners 0 to 5 get normal 1, and 30 to
  // 35 get normal 6. Faces share no normal, so each is expected to have a bit of its own.
  for (int corner = 0; corner < 36; ++corner) flat.push_back(corner / 6 + 1);
  // With the vertex index as normal, faces share normals along their edges and fall into one
  // group.
  std::ranges::copy(cube[qv::kVertices].indices, smooth.begin());
  EXPECT_EQ(masks_of(cube, flat), (Masks{1, 1, 2, 2, 4, 4, 8, 8, 16, 16, 32, 32}));
  EXPECT_EQ(masks_of(cube, smooth), Masks(12, 1));

  // Two smooth strips that meet far from where the search for the first begins, with a triangle of
  // its own behind them.
  const qv::Mesh strips = make_mesh({{0, 0, 0},
                                     {0, 1, 0},
                                     {1, 0, 0},
                                     {1, 1, 0},
                                     {2, 0, 0},
                                     {2, 1, 0},
                                     {3, 0, 0},
                                     {3, 1, 0},
                                     {4, 0, 0},
                                     {4, 1, 0},
                                     {5, 0, 0}},
                                    {{1, 3, 2},
                                     {2, 3, 4},
                                     {3, 5, 4},
                                     {4, 5, 6},
                                     {5, 7, 6},
                                     {6, 7, 8},
                                     {7, 9, 8},
                                     {8, 9, 10},
                                     {9, 11, 10}});
  // The first 18 corners, or six triangles, use normal 1, the next six normal 2 and the last three
  // normal 3. The last triangle shares no normal with a neighbour and gets 0, no group.
  EXPECT_EQ(masks_of(strips, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
                              1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 3, 3, 3}),
            (Masks{1, 1, 1, 1, 1, 1, 2, 2, 0}));
  // Where no triangle has a neighbour, the list is expected empty rather than holding a 0.
  EXPECT_EQ(masks_of(make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}}), {1, 1, 1}),
            Masks{});
}
