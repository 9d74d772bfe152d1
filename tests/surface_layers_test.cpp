// Texture layers and environment maps of surfaces.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "materials/textures.h"
#include "scene/scene.h"
#include "textures.h"

using namespace qv;

namespace {

// The commands take numbers by address, so these need to be objects and not literals.
const QdFloat kHalf = 0.5f, kFour = 4, kZero = 0, kNinety = 90;

// Starts with an image file and two textures, one for each kind of layer, and no surface. The
// tests build the surface "s" through the public commands and then look at it both by inquiry and
// directly.
class SurfaceLayersTest : public TextureImageTest {
 protected:
  SurfaceLayersTest() {
    write_targa(path("a.tga"), 8, 8, speckle);
    add_textures();
  }
  /// An image texture "image" and a pattern "marble".
  void add_textures() {
    // Kept apart from the constructor because a test that starts a new scene has to make the
    // textures again; the image file is still in the folder then.
    const std::string file = path("a.tga");
    update_texture("image", {}, {.image_file = file, .image_type = tok::TARGA});
    TextureSettings pattern;
    pattern.procedural = true;
    pattern.pattern.code = pattern::hlssweep;
    update_texture("marble", pattern, {.names_pattern = true});
  }
  // The surface must exist, since the result is dereferenced unchecked. Tests that expect none
  // call lookup_surface() themselves.
  static Surface &surface(const char *name = "s") { return *lookup_surface(name); }
  static int users(const char *texture) { return find_texture(texture)->users; }
  static std::string order() {
    std::string names;
    // Layers have names of one letter, so the joined names show the order at a glance.
    for (const TextureLayer &layer : surface().layers) names += layer.name;
    return names;
  }
  static void add_layers(const char *names) {
    for (; *names; ++names) {
      // Each letter becomes a layer of its own, linked to "image": "abc" makes three layers and
      // three users of that texture.
      const std::string name(1, *names);
      Qv_Surface("s", qk_texture, name.c_str(), qk_texturelink, "image", CMDEND);
    }
  }
};

// Each setting gets a value of its own, so that none can stand for another.
TEST_F(SurfaceLayersTest, InquiriesAnswerEverySetting) {
  add_layers("a");
  const std::vector<QdToken> colours = {qk_color, qk_ambientcolor, qk_specularcolor,
                                        qk_luminouscolor};
  const std::vector<QdToken> coefficients = {qk_diffuse, qk_ambient, qk_luminous, qk_specular,
                                             qk_reflect};
  const std::vector<QdToken> others = {qk_bumpu, qk_bumpv, qk_faceopacity, qk_reflectopacity};
  // Pairs of a setting and its target: 2 * 9 for multiplier and bias, 7 for mix and 4 for
  // colorblend, 29 in all.
  std::vector<std::pair<QdToken, QdToken>> numbers;
  for (const QdToken setting : {qk_multiplier, qk_bias}) {
    for (const auto &targets : {coefficients, others}) {
      for (const QdToken target : targets) numbers.push_back({setting, target});
    }
  }
  for (const QdToken target : coefficients) numbers.push_back({qk_mix, target});
  for (const QdToken target : {qk_faceopacity, qk_reflectopacity}) {
    numbers.push_back({qk_mix, target});
  }
  for (size_t i = 0; i < 4; ++i) numbers.push_back({qk_colorblend, coefficients[i]});
  // Values run from 1/64 to 29/64. A float holds them exactly, so they can be compared for
  // equality after the way through the library.
  const auto value_of = [](size_t i) { return static_cast<QdFloat>(i + 1) / 64; };
  // Everything is written before anything is read back, so a setting that lands in the place of
  // another is noticed.
  for (size_t i = 0; i < numbers.size(); ++i) {
    const QdFloat value = value_of(i);
    Qv_Surface("s", qk_texture, "a", numbers[i].first, numbers[i].second, &value, CMDEND);
  }
  for (size_t i = 0; i < colours.size(); ++i) {
    const auto x = static_cast<QdFloat>(i);
    // The three components differ and the bias is negative, so that swapped components or a
    // swapped multiplier and bias show up. For i = 1 they are (1, 2, 3) and (-1, -2, -3).
    const QdVector multiplier = {x, x + 1, x + 2}, bias = {-x, -x - 1, -x - 2};
    Qv_Surface("s", qk_texture, "a", qk_multiplier, colours[i], &multiplier, qk_bias, colours[i],
               &bias, qk_modulatesrc, colours[i], i % 2 ? qk_rgb : qk_alphachan, qk_colorblendmask,
               coefficients[i], i % 2 ? qk_rgb : qk_alphachan, CMDEND);
  }

  for (size_t i = 0; i < numbers.size(); ++i) {
    // No setting was given -1, so an inquiry that leaves the variable alone fails the comparison.
    QdFloat value = -1;
    Qv_Inquire_Surface("s", qk_texture, "a", numbers[i].first, numbers[i].second, &value, CMDEND);
    EXPECT_EQ(value, value_of(i)) << numbers[i].first << " " << numbers[i].second;
  }
  for (size_t i = 0; i < colours.size(); ++i) {
    QdVector multiplier, bias;
    QdToken source, mask;
    Qv_Inquire_Surface("s", qk_texture, "a", qk_multiplier, colours[i], &multiplier, qk_bias,
                       colours[i], &bias, qk_modulatesrc, colours[i], &source, qk_colorblendmask,
                       coefficients[i], &mask, CMDEND);
    EXPECT_EQ(multiplier.y, static_cast<float>(i + 1));
    EXPECT_EQ(bias.z, -static_cast<float>(i + 2));
    EXPECT_EQ(source, i % 2 ? qk_rgb : qk_alphachan);
    // Both were chosen by whether i is odd, so they have to agree.
    EXPECT_EQ(mask, source);
  }

  Qv_Surface("s", qk_texture, "a", qk_modulate, qk_color, qk_enabled, qk_off, qk_modulate, qk_bump,
             qk_enabled, qk_on, qk_modulate, qk_faceopacity, qk_invert, qk_enabled, qk_on, qk_matte,
             qk_uscale, &kFour, qk_uoffset, &kHalf, CMDEND);
  QdToken colour, bump, opacity, transparency;
  QdFloat scale, offset;
  const char *texture;
  Qv_Inquire_Surface("s", qk_texture, "a", qk_modulate, qk_color, qk_enabled, &colour, qk_modulate,
                     qk_bump, qk_enabled, &bump, qk_modulate, qk_faceopacity, qk_enabled, &opacity,
                     qk_modulate, qk_faceopacity, qk_invert, qk_enabled, &transparency, qk_uscale,
                     &scale, qk_uoffset, &offset, qk_texturelink, &texture, CMDEND);
  EXPECT_EQ(colour, qk_off);
  EXPECT_EQ(bump, qk_on);
  // Inverted modulation of the opacity has a switch of its own: only the inverse was turned on, so
  // the plain inquiry says off and the one with qk_invert says on.
  EXPECT_EQ(opacity, qk_off);
  EXPECT_EQ(transparency, qk_on);
  EXPECT_EQ(scale, 4);
  // The layer stores the reciprocal, 1 / 4, and the inquiry turns it back into the 4 that was
  // given.
  EXPECT_EQ(surface().layers[0].u_scale, 0.25f);
  EXPECT_EQ(offset, 0.5f);
  EXPECT_STREQ(texture, "image");
  EXPECT_EQ(reports(), "");
}

TEST_F(SurfaceLayersTest, KeepTheirOrderAndNames) {
  add_layers("abc");
  // Sends one command for a layer and returns the order that results, so each expectation below
  // builds on the one before it.
  const auto change = [](const char *layer, auto... arguments) {
    Qv_Surface("s", qk_texture, layer, arguments..., CMDEND);
    return order();
  };
  EXPECT_EQ(change("b", qk_move, qk_down), "acb");
  // The layer is last already; moving it further changes nothing and is no error. The same holds
  // for moving the first one up.
  EXPECT_EQ(change("b", qk_move, qk_down), "acb");
  EXPECT_EQ(change("a", qk_move, qk_up), "acb");
  EXPECT_EQ(change("b", qk_texturelink, "marble", qk_move, qk_up), "abc");
  // The new texture went along with the layer when the same command moved it from place 2 to place
  // 1.
  EXPECT_EQ(surface().layers[1].texture->name, "marble");
  EXPECT_EQ(change("a", qk_rename, "x", qk_uscale, &kFour), "xbc");
  // The scale came after the rename in one command and still reached the renamed layer.
  EXPECT_EQ(surface().layers[0].u_scale, 0.25f);
  EXPECT_EQ(reports(), "");

  // Names are unique within a surface, so a name in use is refused and the layer keeps its old
  // one.
  EXPECT_EQ(change("x", qk_rename, "b"), "xbc");
  EXPECT_EQ(reports(), "ERR_RENAME_TXTR_REF");
  // Removing a layer ends its part of the command. The layer goes, and the settings that follow it
  // are reported.
  EXPECT_EQ(change("x", qk_remove, qk_enabled, qk_off), "bc");
  EXPECT_EQ(reports(), "ERR_CMDSEP_EXPECTED");
  // What is left is b with the pattern and c with the image, so both kinds are present until c
  // goes.
  EXPECT_TRUE(surface().has_pattern_layer() && surface().has_image_layer());
  EXPECT_EQ(change("c", qk_remove), "b");
  EXPECT_TRUE(surface().has_pattern_layer() && !surface().has_image_layer());
  // All three layers began with this texture: b was linked to "marble", and the other two were
  // removed.
  EXPECT_EQ(users("image"), 0);
  EXPECT_EQ(users("marble"), 1);
}

TEST_F(SurfaceLayersTest, NewOnesNeedATexture) {
  Qv_Surface("s", qk_texture, "a", qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "ERR_NO_TXTRLINK");
  // The refused layer was the whole command, and the new surface is not kept either.
  EXPECT_EQ(lookup_surface("s"), nullptr);

  // Three parts with different fates: a has an unknown texture and is not made, b cannot be
  // removed or renamed while it is new but is made with its texture, and the opacity is applied
  // after both.
  Qv_Surface("s", qk_texture, "a", qk_texturelink, "none", CMDSEP, qk_texture, "b", qk_remove,
             qk_rename, "c", qk_texturelink, "image", CMDSEP, qk_opacity, qk_facecoeff, &kHalf,
             CMDEND);
  EXPECT_EQ(reports(), "ERR_FIND_TXTRDEF ERR_RMV_TXTR_NODE ERR_RENAME_TXTR_NODE");
  EXPECT_EQ(order(), "b");
  EXPECT_EQ(surface().face_opacity, 0.5f);

  Qv_Surface("s", qk_texture, "b", qk_texturelink, "none", CMDSEP, qk_texture, "b", qk_uscale,
             &kZero, CMDEND);
  EXPECT_EQ(reports(), "ERR_FIND_TXTRDEF ERR_BAD_ZERO_FLOAT");
  // A failed link leaves the old texture in place. The zero scale is refused too, as the layer
  // would have to store its reciprocal.
  EXPECT_EQ(surface().layers[0].texture->name, "image");

  // While a layer shows it, a texture stays.
  Qv_Copy(qk_surface, "s", "copy", CMDEND);
  // The layer of the copy counts as a user of its own, so removing "s" alone does not free the
  // texture.
  EXPECT_EQ(users("image"), 2);
  Qv_Remove(qk_surface, "s", CMDEND);
  Qv_Remove(qk_texture, "image", CMDEND);
  EXPECT_EQ(reports(), "ERR_TXTR_SURFPNT");
  Qv_Remove(qk_surface, "copy", CMDEND);
  Qv_Remove(qk_texture, "image", CMDEND);
  EXPECT_EQ(reports(), "");
}

TEST_F(SurfaceLayersTest, TransformationsApplyInTheirOrder) {
  // The second vector has a zero factor. Such a scale cannot be inverted, and the layer needs the
  // inverse as well, so it is reported and the two steps before it stay.
  const QdVector right = {1, 0, 0}, flat = {1, 0, 1};
  Qv_Surface("s", qk_texture, "a", qk_texturelink, "marble", qk_translate, &right, qk_rotate,
             qk_zaxis, &kNinety, qk_scale, &flat, CMDEND);
  EXPECT_EQ(reports(), "ERR_0_SCALE_ARGS");
  QdMatrix expected = kIdentity, matrix;
  // Built in the order of the command. Turning first and moving afterwards would give another
  // matrix.
  make_translate_matrix(expected, right, false);
  make_rotate_matrix(expected, tok::Z_AXIS, 90, false);
  Qv_Inquire_Surface("s", qk_texture, "a", qk_matrix, &matrix, CMDEND);
  EXPECT_TRUE(matrix == expected);
  // Going through the matrix and then its inverse has to lead back to the start, which shows that
  // the two are kept in step.
  const QdVector back =
      transform_position(transform_position(right, matrix), surface().layers[0].transform->inverse);
  EXPECT_NEAR(back.x, 1, 1e-6);

  Qv_Surface("s", qk_texture, "a", qk_matrix, &kIdentity, CMDEND);
  // A matrix given as a whole counts as general, even if it is the identity; its values are not
  // examined for a simpler class.
  EXPECT_EQ(surface().layers[0].transform->matrix_class, MatrixClass::general);
}

// --- maps ---------------------------------------------------------------------------------------

TEST_F(SurfaceLayersTest, MapsWithoutImagesAreSwitchedOff) {
  // A map that is turned on without a picture is reported and turned off again, but the command
  // goes on, as the opacity at its end shows.
  Qv_Surface("s", qk_cubicalenvmap, qk_enabled, qk_on, CMDSEP, qk_reflectmap, qk_enabled, qk_on,
             CMDSEP, qk_sphenvmap, qk_enabled, qk_on, CMDSEP, qk_opacity, qk_facecoeff, &kHalf,
             CMDEND);
  EXPECT_EQ(reports(), "ERR_CUBICALENVMAP_2D ERR_REFLECTMAP_2D ERR_SPHENVMAP_2D");
  EXPECT_FALSE(surface().cubical_map->enabled || surface().reflect_map->enabled ||
               surface().spherical_map->enabled);
  EXPECT_EQ(surface().face_opacity, 0.5f);

  // Each map now has a source: the cube is made automatically, the reflection has an image file,
  // and the sphere has a texture.
  Qv_Surface("s", qk_cubicalenvmap, qk_enabled, qk_on, qk_automatic, qk_enabled, qk_on, CMDSEP,
             qk_reflectmap, qk_textureimage, qk_targa, "a.tga", qk_enabled, qk_on, CMDSEP,
             qk_sphenvmap, qk_texturelink, "image", qk_enabled, qk_on, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(surface().cubical_map->enabled && surface().reflect_map->enabled &&
              surface().spherical_map->is_active());
  EXPECT_EQ(users("image"), 1);

  // A spherical map needs an image, and a pattern is none. Unlike the missing images above, this
  // ends the command: the map loses the texture it had, and the opacity keeps its 0.5.
  Qv_Surface("s", qk_sphenvmap, qk_texturelink, "marble", CMDSEP, qk_opacity, qk_facecoeff, &kZero,
             CMDEND);
  EXPECT_EQ(reports(), "ERR_SPHENVMAP_3D");
  EXPECT_FALSE(surface().spherical_map->enabled || surface().spherical_map->texture);
  EXPECT_EQ(surface().face_opacity, 0.5f);
  Qv_Surface("new", qk_sphenvmap, qk_texturelink, "marble", qk_enabled, qk_on, CMDEND);
  // The same error on a surface that is not there yet leaves neither the surface nor a user of the
  // texture behind.
  EXPECT_EQ(lookup_surface("new"), nullptr);
  EXPECT_EQ(users("marble"), 0);
}

TEST_F(SurfaceLayersTest, InquiriesAnswerMaps) {
  QdToken filter, type;
  const char *left;
  QdFloat scale;
  QdMatrix rotation;
  // Fills the same variables at each call, first with the defaults and later with what the test
  // has set.
  const auto inquire = [&] {
    Qv_Inquire_Surface("s", qk_cubicalenvmap, qk_filter, &filter, qk_textureimage, qk_left, &type,
                       &left, CMDSEP, qk_sphenvmap, qk_uscale, &scale, qk_matrix, &rotation,
                       CMDEND);
  };
  // A command without settings is enough to make a surface, here one with all its defaults.
  Qv_Surface("s", CMDEND);
  inquire();
  EXPECT_EQ(filter, qk_mipmap);
  EXPECT_EQ(type, qk_tiff);
  EXPECT_EQ(left, nullptr);
  EXPECT_EQ(scale, 1);
  Qv_Surface("s", qk_cubicalenvmap, qk_filter, qk_bilinear, qk_textureimage, qk_left, qk_targa,
             "a.tga", CMDSEP, qk_sphenvmap, qk_uscale, &kFour, qk_rotate, qk_yaxis, &kNinety,
             qk_rotate, qk_yaxis, &kNinety, CMDEND);
  inquire();
  EXPECT_EQ(filter, qk_bilinear);
  // The filter belongs to the whole cube, so it reaches the last face too, which was given no
  // image.
  EXPECT_EQ(surface().cubical_map->faces[5].sampling, tok::BILINEAR);
  EXPECT_EQ(type, qk_targa);
  EXPECT_STREQ(left, "a.tga");
  EXPECT_EQ(scale, 4);
  // Two turns of 90 degrees about the y axis make 180, whose cosine is -1. The transformations of
  // one command add up and do not replace each other.
  EXPECT_NEAR(rotation.m[0][0], -1, 1e-6);
  Qv_Surface("s", qk_cubicalenvmap, qk_textureimage, qk_left, qk_targa, "", CMDEND);
  inquire();
  EXPECT_EQ(left, nullptr);

  SnapShotImage_Info *stamp = nullptr, *again = nullptr;
  Qv_Inquire_Surface("s", qk_snapshotinfo, &stamp, CMDSEP, qk_snapshotinfo, &again, CMDEND);
  ASSERT_TRUE(stamp);
  // Asking twice gives the same pointer, so the answer is not made anew for each inquiry.
  EXPECT_EQ(stamp, again);
  EXPECT_EQ(reports(), "");
}

TEST_F(SurfaceLayersTest, CubeListsStandForTheWholeCube) {
  std::ofstream(path("room.cub")) << "# a room\r\n\n FRONT = Wall.TGA\r\nceiling = x.tga\n"
                                     "top=\nleft = notes.txt\nbottom = floor.tif\n";
  // The top and left images are set before the list is loaded, to show that the list clears faces
  // it does not fill.
  Qv_Surface("s", qk_cubicalenvmap, qk_textureimage, qk_top, qk_targa, "a.tga", qk_textureimage,
             qk_left, qk_targa, "a.tga", qk_loadfromcubfile, "ROOM", qk_enabled, qk_on, CMDEND);
  std::string messages;
  for (const Reported &r : take_reports()) {
    if (r.severity == 4) messages += r.label + r.message;
  }
  EXPECT_TRUE(messages.starts_with("ERR_ENVMAP_CUBERR1")) << messages;
  EXPECT_NE(messages.find("line 4 "), std::string::npos) << messages;
  EXPECT_NE(messages.find("ERR_BAD_FILETYPE"), std::string::npos) << messages;
  std::string faces;
  for (const ImageMapping &face : surface().cubical_map->faces) {
    faces += (face.image ? face.image->file_name : "-") + " ";
  }
  // Names come out in lower case. The top has no file in the list and the left one has a type that
  // is not accepted, so both are empty despite the images set before.
  EXPECT_EQ(faces, "wall.tga - - - - floor.tif ");

  Qv_Surface("s", qk_cubicalenvmap, qk_loadfromcubfile, "hall", CMDEND);
  EXPECT_EQ(reports(), "ERR_ENVMAP_NOCUB");
  // If the list cannot be found, the cube keeps the faces it had.
  EXPECT_TRUE(surface().cubical_map->faces[0].image);
}

// --- listings and enumerations -------------------------------------------------------------------

TEST_F(SurfaceLayersTest, ListingsShowThem) {
  add_layers("a");
  Qv_Surface("s", qk_texture, "a", qk_uscale, &kFour, qk_modulate, qk_bump, qk_enabled, qk_on,
             CMDSEP, qk_texture, "b", qk_texturelink, "marble", qk_modulate, qk_color, qk_enabled,
             qk_off, qk_mix, qk_specular, &kHalf, CMDSEP, qk_cubicalenvmap, qk_textureimage,
             qk_back, qk_targa, "a.tga", qk_enabled, qk_on, CMDSEP, qk_sphenvmap, qk_texturelink,
             "image", qk_enabled, qk_on, CMDSEP, qk_reflectmap, qk_filter, qk_bilinear, CMDEND);
  testing::internal::CaptureStdout();
  list_surfaces("s");
  // Output of stdio may still wait in its buffer, and the text has to be complete before it is
  // fetched.
  std::fflush(stdout);
  const std::string text = testing::internal::GetCapturedStdout();
  // Pieces are searched for one by one, so that other lines of the listing may change. The scaling
  // is shown as it was given, 4, and not as the stored 0.25.
  for (const char *part :
       {"\t\tCubical environment mapping is on\n\t\t\tSampling method = Mipmap\n",
        "\t\t\t\tBack face = a.tga\n\t\tSpherical environment mapping is on\n"
        "\t\t\tTexture defintion = \"image\"\n",
        "\t\tPlaner reflectance map is off\n\t\t\tType = image file\n"
        "\t\t\tSampling method = Bilinear\n\t\t\tReflection coefficient = 1\n",
        "\t\tTextures associated with surface:\n\t\t\tTexture reference node name: \"a\"\n"
        "\t\t\t\tEnabled = on\n\t\t\t\t2d texture:\n\t\t\t\t\tName = \"image\"\n"
        "\t\t\t\tU,V scaling = 4, 1\n\t\t\t\tU,V offset = 0, 0\n\n"
        "\t\t\t\tModulated surface parameters:\n\t\t\t\t\tDiffuse surface colour\n"
        "\t\t\t\t\t\tBlending mask = Off\n\t\t\t\t\t\tColor blend value is 1\n"
        "\t\t\t\t\t\tModulation source = Rgb\n\t\t\t\t\t\tMultiplier = (1,1,1)\n",
        "\t\t\t\t\tBump mapping\n\t\t\t\t\t\tU multiplier = 0.2\n",
        "\t\t\t\t3d procedural texture:\n\t\t\t\t\tName = \"marble\"\n"
        "\t\t\t\tWorldspace option is off\n\t\t\t\tModulated surface parameters:\n"
        "\t\t\t\t\tNone currently enabled\n",
        "\t\t\t\t\tSpecular shading coefficient mapping\n\n\t\t\t\t\t\tMixing value is 0.5\n",
        "\t\t\t\tSpecular coeff mix from previous layer = 0.5\n",
        "\t\t\t\tMatting is off. Matte colour = (0 0 0)\n"}) {
    EXPECT_NE(text.find(part), std::string::npos) << part << text;
  }
}

TEST_F(SurfaceLayersTest, CanBeEnumerated) {
  add_layers("abc");
  Qv_Copy(qk_surface, "s", "t", CMDEND);
  // The copy has its own layers: b goes from "t" and stays in "s".
  Qv_Surface("t", qk_texture, "b", qk_remove, CMDEND);
  // The callback becomes a plain function pointer and so cannot capture; it can reach this string
  // because it is static. For the same reason the string is cleared before use, as it outlives the
  // test.
  static std::string seen;
  seen.clear();
  QdInt count = 0;
  Qv_Enumerate(
      &count, "?", 0, 0, 0,
      [](QvEnumerateInfo *info) -> QdInt {
        seen += std::to_string(info->call_index) + info->name + info->second_name + " ";
        return 0;
      },
      qk_surface, qk_texture, CMDEND);
  // Three layers of "s" and two of "t". The index starts at 1 and runs on from one surface to the
  // next.
  EXPECT_EQ(count, 5);
  EXPECT_EQ(seen, "1sa 2sb 3sc 4ta 5tc ");
}

// --- scene files --------------------------------------------------------------------------------

class LayerFile : public SurfaceLayersTest {
 protected:
  Bytes write() {
    // The mask restricts the file to surfaces. Textures are not written along, so whoever reads
    // the file has to provide them.
    QdInt status = -1, mask = kBdfSurfaces;
    Qv_BDF_Write(path("s.bdf").c_str(), &status, qk_selectmask, &mask, CMDSEP, qk_confirm,
                 qk_overwrites, qk_enabled, qk_off, CMDEND);
    EXPECT_EQ(status, 0);
    return read_file(path("s.bdf"));
  }
  void read() {
    QdInt status = -1;
    Qv_BDF_Read(path("s.bdf").c_str(), &status, CMDEND);
    EXPECT_EQ(status, 0);
  }
};

TEST_F(LayerFile, ReadingAndWritingAgainGivesTheSameBytes) {
  const QdInt ten = 10;
  Qv_Surface("s", qk_texture, "a", qk_texturelink, "marble", qk_rotate, qk_xaxis, &kNinety,
             qk_modulate, qk_luminous, qk_enabled, qk_on, qk_modulate, qk_reflectopacity, qk_invert,
             qk_enabled, qk_on, qk_mix, qk_reflect, &kHalf, qk_bias, qk_bumpv, &kFour,
             qk_colorblendmask, qk_luminous, qk_alphachan, qk_modulatesrc, qk_bumpu, qk_alphachan,
             CMDSEP, qk_texture, "b", qk_texturelink, "image", qk_uscale, &kFour, qk_enabled,
             qk_off, CMDSEP, qk_cubicalenvmap, qk_textureimage, qk_left, qk_targa, "a.tga",
             qk_textureimage, qk_top, qk_tiff, "b.tif", qk_filter, qk_bilinear, qk_enabled, qk_on,
             CMDSEP, qk_sphenvmap, qk_texturelink, "image", qk_rotate, qk_yaxis, &kNinety,
             qk_voffset, &kHalf, qk_enabled, qk_on, CMDSEP, qk_reflectmap, qk_textureimage, qk_gif,
             "c.gif", CMDSEP, qk_model, qk_phong, qk_shininess, &ten, CMDEND);
  surface().layers[0].matte_colour = {1, 0.5f, 0, 0};
  PostageStamp &stamp = surface().stamp.emplace();
  // One index for each pixel of the 2 by 2 stamp that is set up below.
  ASSERT_TRUE(PostageStamp::allocate(stamp.indices, stamp.index_length, 4));
  stamp.present = 1;
  stamp.width = stamp.height = 2;
  const auto first = write();
  ASSERT_TRUE(has_program("python3"));
  // The script is looked for beside this source file, so the sources must be in place when the
  // test runs. It reads the file without the library's own reader.
  const auto script = std::filesystem::path(__FILE__).replace_filename("bdf_independent.py");
  EXPECT_EQ(std::system(("python3 " + script.string() + " " + path("s.bdf")).c_str()), 0);

  // A copy, because the surface goes away with its scene when add_scene() starts a new one.
  const SurfaceSettings settings = surface();
  add_scene();
  // Layers are stored with the name of their texture, so the textures have to exist before the
  // file is read.
  add_textures();
  read();
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(write() == first);
  for (size_t i = 0; i < 2; ++i) {
    TextureLayer expected = settings.layers[i];
    // The copied layer still points to a texture of the former scene. It gets the one of the same
    // name in the new scene before the two are compared.
    expected.texture = find_texture(i == 0 ? "marble" : "image");
    EXPECT_TRUE(surface().layers.at(i) == expected);
  }
  EXPECT_TRUE(surface().cubical_map == settings.cubical_map);
  EXPECT_TRUE(surface().reflect_map == settings.reflect_map);
  EXPECT_TRUE(surface().stamp == settings.stamp);
  EXPECT_TRUE(surface().spherical_map->is_active());

  // Without its textures, the surface is read all the same.
  add_scene();
  read();
  // One report for the spherical map and one for each of the two layers. The layers are dropped,
  // while settings that need no texture, such as the shininess, survive.
  EXPECT_EQ(reports(), "ERR_BDF_SPHENVMAP_2D ERR_FIND_TXTRDEF ERR_FIND_TXTRDEF");
  EXPECT_TRUE(surface().layers.empty());
  EXPECT_FALSE(surface().spherical_map->enabled);
  EXPECT_EQ(surface().shininess, 10);
}

TEST_F(LayerFile, OlderVersionsHaveOtherPackets) {
  char *data = nullptr;
  size_t size = 0;
  // The stream writes to memory that grows as needed; data and size can be relied on only after it
  // is flushed or closed.
  FILE *stream = open_memstream(&data, &size);
  {
    BdfWriter file(stream);
    // A block ends with its object, the inner one first. The braces around them make sure that
    // both are complete before the stream is closed.
    const BdfWriter::Block block(file, 1004);
    file.string(7, "s");
    const BdfWriter::Block layer(file, 1018);
    file.string(11, "a");
    file.string(8, "image");
    file.shorts(2040, 0, 2, 4);
    // The values count up, so the checks below can tell which place went where: the 6th is the
    // last bias of the colour, the 9th the multiplier of bump_v and the 14th the bias of the
    // reflected opacity.
    file.floats(2328, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14);
    file.floats(2329, 0.5f);
    file.shorts(2387, 1, 0, 1, 0, 1);
    file.shorts(2386, 1);
  }
  std::fclose(stream);
  BdfReader file({reinterpret_cast<unsigned char *>(data), size}, "old.bdf");
  // Has to be set before reading, as it makes the reader take the packets in their older form.
  file.minor_version = 0;
  BdfReader::Header header;
  // The header of the surface block comes first and leaves the reader at the contents that
  // read_bdf_surface() expects.
  EXPECT_TRUE(file.read_header(header) && read_bdf_surface(file, {}));
  // The buffer of open_memstream() belongs to the caller. The reader works on it, so it is freed
  // after the last read.
  std::free(data);
  EXPECT_EQ(reports(), "");
  const TextureLayer &layer = surface().layers.at(0);
  EXPECT_FALSE(layer.colour.enabled);
  EXPECT_TRUE(layer.bump && layer.face_opacity.inverted);
  EXPECT_EQ(layer.colour.bias[2], 6);
  EXPECT_EQ(layer.bump_v.multiplier, 9);
  EXPECT_EQ(layer.reflect_opacity.bias, 14);
  EXPECT_EQ(layer.face_opacity.mix, 0.5f);
  EXPECT_EQ(layer.bump_u.source, tok::ALPHACHAN);
  EXPECT_EQ(layer.colour.mask, tok::RGB);
}

}  // namespace
