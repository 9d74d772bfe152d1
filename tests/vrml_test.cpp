// VRML files, and what another program reads from them.
#include "export/vrml.h"

#include <cmath>
#include <filesystem>

#include "export_scene.h"
#include "textures.h"

namespace {

using namespace qv;

/// The point lists and faces of a file that another program has written.
struct ReadVrml {
  // Stays empty until a point is read, so a file without points can be told from one whose box is
  // at the origin.
  std::optional<BoundingBox> box;
  int faces = 0;

  // Splits the text at white space and remembers which list it is in, so that numbers of other
  // fields are passed over. In a point list the word found is x, and y and z are read straight
  // after it; in coordIndex a -1 ends each face, so counting them counts the faces.
  explicit ReadVrml(const std::string &text) {
    std::istringstream words(text);
    enum { kNothing, kPoints, kFaces } list = kNothing;
    for (std::string word; words >> word;) {
      if (word == "point") list = kPoints;
      if (word == "coordIndex") list = kFaces;
      if (word == "]" || word == "],") list = kNothing;
      // std::stof throws on words that are not numbers, so names, brackets and lone commas have to
      // be dropped first. A comma after a number does no harm, because std::stof stops there.
      if (word[0] != '-' && !std::isdigit(static_cast<unsigned char>(word[0]))) continue;
      const float number = std::stof(word);
      if (list == kFaces) faces += number == -1;
      if (list != kPoints) continue;
      QdVector p = {number, 0, 0};
      words >> p.y >> p.z;
      extend_box(box, p);
    }
  }
};

}  // namespace

// Writes the scene as VRML 1.0 and 2.0, has tovrmlx3d convert both, and expects the same bounds
// and face count from each. A mistake in the syntax of either version thus shows up as a message
// or as lost geometry.
TEST_F(ExportTest, VrmlIsReadByAnotherProgram) {
  ASSERT_TRUE(has_program("tovrmlx3d"));
  g_scene->active_camera->settings.window_width = 20;
  for (const intptr_t version : {10, 20}) {
    const std::string name = version == 10 ? "1" : "2";
    ASSERT_EQ(run(qk_vrml, name + ".wrl", {{"file_version", number(version)}}), 0);
    EXPECT_EQ(reports(), "");
    const std::string written = text_of(name + ".wrl");
    // The two versions name the camera angle differently, but the value is the same, in radians:
    // about 53.13 degrees.
    for (const char *line :
         {version == 10 ? "heightAngle 0.927295" : "fieldOfView 0.927295", "shininess 0.25"}) {
      EXPECT_NE(written.find(line), std::string::npos) << line;
    }
    // It tells of errors, but has no exit code for them.
    EXPECT_EQ(output_of("tovrmlx3d {}/" + name + ".wrl > {}/" + name + ".out"), "");
    const std::string read = text_of(name + ".out");
    const ReadVrml scene(read);
    // An assertion, not an expectation, because the lines below dereference the box.
    ASSERT_TRUE(scene.box) << read;
    EXPECT_EQ(scene.box->minimum.x, -4);
    EXPECT_EQ(scene.box->minimum.z, -1);
    EXPECT_EQ(scene.box->maximum.x, 17);
    EXPECT_EQ(scene.box->maximum.z, 5);
    EXPECT_EQ(scene.faces, 20);
    for (const char *node : {"PointLight", "SpotLight", "DirectionalLight",
                             version == 10 ? "PerspectiveCamera" : "Viewpoint"}) {
      EXPECT_NE(read.find(node), std::string::npos) << node << "\n" << read;
    }
  }
}

// Covers three things: names that VRML does not allow, the ambient colour, and polygons of one
// object with different surfaces. The name a.b turns into a_b, so the surface really called a_b
// has to become a_b_2, and "3 d" gets a leading underscore because a name may not start with a
// digit.
TEST_F(ExportTest, VrmlMaterialsAndFaceSets) {
  Surface &surface = *g_scene->surfaces.find("a.b");
  surface.use_ambient_colour = true;
  surface.ambient_colour = {0.2f, 0.4f, 0.6f, 1};
  g_scene->lights.find("defaultambient")->settings.colour = {0.5f, 0.5f, 0.5f};
  g_scene->surfaces.add("3 d");
  // Polygons of the surfaces A, A, B, A.
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {2, 2, 0}},
                        {{1, 2, 3}, {2, 4, 3}, {3, 4, 5}, {4, 2, 5}});
  Surface *const other = g_scene->surfaces.find("a_b");
  // One entry for each polygon, in the order of the faces.
  mesh.surfaces = {&surface, &surface, other, &surface};
  add_object("mixed");
  add_primitive<IndexedPolygons>(std::move(mesh));
  g_scene->object_being_defined = nullptr;
  place("mixed", "mixed", "world", {0, 0, 0});

  // The texts searched for below contain bare line feeds, so the line ending must be set.
  ASSERT_EQ(run(qk_vrml, "s.wrl", {{"line_ending_type", "lf"}}), 0);
  const std::string text = text_of("s.wrl");
  // Each ambient component is written as 0.15 times that of the surface: 0.2 becomes 0.03 and 0.6
  // becomes 0.09.
  EXPECT_NE(text.find("\nDEF a_b Material {\n\tdiffuseColor 0.4 0.24000001 0\n"
                      "\tambientColor 0.030000001 0.060000002 0.09\n"),
            std::string::npos)
      << text;
  EXPECT_NE(text.find("\nDEF _3_d Material"), std::string::npos);
  std::string uses;
  // Collects the names after USE, starting at the object. Neighbouring polygons of one surface
  // share a face set, so A, A, B, A must give three names, not four. "a_b a_b_2 a_b " has 14
  // characters, so the limit of 13 ends the loop after the third name, before those of later
  // objects.
  for (size_t at = text.find("'mixed'"); (at = text.find("USE ", at)) != std::string::npos;) {
    at += 4;
    uses += text.substr(at, text.find('\n', at) - at) + ' ';
    if (uses.size() > 13) break;
  }
  EXPECT_EQ(uses, "a_b a_b_2 a_b ");
}

// The axis and the angle carry VRML's own view into that of the camera.
TEST(VrmlOrientation, TurnsTheViewOfTheFormat) {
  // Applies the rotation through a matrix, so the result is checked by its effect. An axis and
  // angle could not be compared directly, as the opposite axis with the opposite angle is the same
  // turn.
  const auto turn = [](const VrmlRotation &r, const QdVector &v) {
    const QdVector axis = {static_cast<float>(r.x), static_cast<float>(r.y),
                           static_cast<float>(r.z)};
    return transform_position(v, make_axis_rotation_matrix(axis, r.angle));
  };
  const auto expect_near = [](const QdVector &v, const QdVector &expected) {
    EXPECT_NEAR(v.x, expected.x, 1e-5f);
    EXPECT_NEAR(v.y, expected.y, 1e-5f);
    EXPECT_NEAR(v.z, expected.z, 1e-5f);
  };
  const QdVector up = {0, 1, 0};
  // Looking along -z with y up is already the view of the format, so there is no rotation to
  // return.
  EXPECT_FALSE(compute_vrml_orientation({0, 0, 9}, {0, 0, 0}, up));
  const auto back = compute_vrml_orientation({0, 0, 0}, {0, 0, 9}, up);
  ASSERT_TRUE(back);
  EXPECT_NEAR(back->y, 1, 1e-9);
  EXPECT_NEAR(back->angle, 3.14159265, 1e-7);
  for (const QdVector &at : {QdVector{1, -1, 0}, {-3, 2, 1}, {0.1f, 5, -1}, {0, 0.5f, 4}}) {
    // Takes from up its part along the view, which leaves the upward direction of the picture. For
    // {1, -1, 0} that is {0, 1, 0} + {0.5, -0.5, 0} = {0.5, 0.5, 0}, at right angles to the view.
    // A point straight above would leave a zero vector, so none is in the list.
    QdVector direction = at, view_up = up - at * (at.y / dot(at, at));
    vector_normalize_length(direction);
    vector_normalize_length(view_up);
    const auto rotation = compute_vrml_orientation({0, 0, 0}, at, up);
    ASSERT_TRUE(rotation);
    expect_near(turn(*rotation, {0, 0, -1}), direction);
    expect_near(turn(*rotation, {0, 1, 0}), view_up);
  }
  // No view direction exists when both points are equal, and no upright picture when the view runs
  // along up. Both give an empty result, just like a view that needs no turn.
  EXPECT_FALSE(compute_vrml_orientation({0, 0, 0}, {0, 0, 0}, up));
  EXPECT_FALSE(compute_vrml_orientation({0, 0, 0}, {0, 3, 0}, up));
}

TEST_F(ExportTest, VrmlHoldsImages) {
  // Targa: white and blue above red and black. Files may begin with either row.
  const auto write = [&](const char *name, bool bottom_up) {
    // The lengths are given because the data contains zero bytes, at which a plain C string would
    // end.
    const std::string top("\xff\xff\xff\xff\0\0", 6), bottom("\0\0\xff\0\0\0", 6);
    std::string file("\0\0\2\0\0\0\0\0\0\0\0\0\2\0\2\0\x18", 17);
    // Bit 0x20 of the last header byte says that the top row comes first.
    file += bottom_up ? '\0' : '\x20';
    file += bottom_up ? bottom + top : top + bottom;
    std::ofstream(path(name), std::ios::binary) << file;
  };
  write("up.tga", true);
  write("down.tga", false);
  for (const char *name : {"up.tga", "down.tga"}) {
    const auto image = read_vrml_image(name, path("s.wrl"));
    ASSERT_TRUE(image) << name << " " << reports();
    ExportFile file;
    // The second pass opens the same output file again.
    g_scene->opt.confirm_overwrites = false;
    ASSERT_TRUE(file.open(path("pixels")));
    file.set_line_end("\n");
    write_vrml_pixels(file, *image);
    ASSERT_TRUE(file.finish());
    // VRML lists pixels from the bottom row up, so red and black come first for both files,
    // whatever their own row order.
    EXPECT_EQ(text_of("pixels"), "0xff0000 0 \n0xffffff 0x0000ff \n") << name;
  }

  // Lines break before they are too long.
  VrmlImage wide = {30, 1, 3, vec<uint8_t>(90, 1)};
  ExportFile file;
  ASSERT_TRUE(file.open(path("wide")));
  write_vrml_pixels(file, wide);
  ASSERT_TRUE(file.finish());
  // Each pixel takes nine characters, "0x010101 ", so eight of them fill 72 before the break.
  EXPECT_EQ(text_of("wide").find('\r'), 72u);

  EXPECT_EQ(reports(), "");
  EXPECT_FALSE(read_vrml_image("none.tga", path("s.wrl")));
  EXPECT_EQ(reports(), "ERR_FILE_OPEN_READ");
  EXPECT_FALSE(read_vrml_image("down.xyz", path("s.wrl")));
  EXPECT_EQ(reports(), "ERR_BAD_FILETYPE");
  // Leaves the 18 bytes of the header and no pixels, so reading must fail.
  std::filesystem::resize_file(path("up.tga"), 18);
  EXPECT_FALSE(read_vrml_image("up.tga", path("s.wrl")));
}

TEST_F(ExportTest, VrmlPlacesImagesOnSurfaces) {
  write_targa(path("wall.tga"), 2, 2, speckle);
  Texture &texture = g_scene->textures.add("wall");
  attach_texture_image(texture.mapping, path("wall.tga"), tok::TARGA);
  Surface &surface = *g_scene->surfaces.find("a.b");
  TextureLayer &layer = surface.layers.emplace_back();
  layer.texture = &texture;
  layer.u_scale = 4;
  layer.u_offset = 0.5f;
  add_object("card");
  set_object_surface(surface);
  Mesh mesh = make_mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}});
  mesh[kTextures].data = {{0.25f, 0, 1}, {1, 0, 1}, {0, 1, 1}};
  mesh[kTextures].shared = true;
  add_primitive<IndexedPolygons>(std::move(mesh));
  g_scene->object_being_defined = nullptr;
  place("card", "card", "world", {0, 0, 0});
  g_scene->opt.confirm_overwrites = false;

  // VRML 1.0 scales texture coordinates before it moves them, VRML 2.0 afterwards.
  const struct {
    // The texture coordinate wanted is (u - 0.5) * 4, which equals 4u - 2. The offset is therefore
    // written as -2 where scaling comes first and as -0.5 where it comes last.
    intptr_t version, embeds;
    // Without embedding, the file refers to wall.gif although the image read is wall.tga. Embedded
    // images begin with width, height and components per pixel.
    const char *image, *shift;
  } cases[] = {
      {10, 0, "filename \"wall.gif\"", "translation -2 0"},
      {10, 1, "image 2 2 3 ", "translation -2 0"},
      {20, 0, "url \"wall.gif\"", "translation -0.5 0"},
      {20, 1, "image 2 2 3 ", "translation -0.5 0"},
  };
  for (const auto &[version, embeds, image, shift] : cases) {
    ASSERT_EQ(run(qk_vrml, "s.wrl",
                  {{"file_version", number(version)},
                   {"output_texture_data", number(1)},
                   {"embed_texture_images", number(embeds)}}),
              0);
    const std::string text = text_of("s.wrl");
    for (const char *part : {image, shift}) {
      EXPECT_NE(text.find(part), std::string::npos) << version << " " << part << "\n" << text;
    }
    ASSERT_TRUE(has_program("tovrmlx3d"));
    EXPECT_EQ(output_of("tovrmlx3d {}/s.wrl > {}/s.out"), "") << text;
  }
}
