// Textures as hosts and scripts define them, and as scene files keep them.
#include "bdf_scene.h"
#include "materials/textures.h"
#include "textures.h"

using namespace qv;

namespace {

const QdFloat kHalf = 0.5f, kTwo = 2;
const QdInt kTwelve = 12, kSeven = 7, kThree = 3;
const QdColor kOrange = {1, 0.5f, 0.25f};

// Writes one 12 x 8 picture for each test. saved_scene() and read_scene() share one file name, so
// a test has to save before it reads, and a later save replaces the earlier file.
class TextureCommandTest : public TextureImageTest {
 protected:
  TextureCommandTest() {
    write_targa(path("wood.tga"), 12, 8, speckle);
    // Textures name their file as plain "wood.tga"; this search path lets it be found in the
    // test's own folder.
    Qv_Set_Environment("QX_SEARCHPATH_TEXTURES", folder().c_str());
  }

  static void run(const char *commands) { Qv_Script_Command(qk_execute, commands, CMDEND); }
  static Texture *find(const char *name) { return g_scene->textures.find(name); }

  // The scene comes back as the bytes of its file, so comparing two results covers everything that
  // gets saved. The status starts at -1, so a write that leaves it untouched fails too.
  std::vector<unsigned char> saved_scene() {
    QdInt status = -1;
    Qv_BDF_Write(path("saved.bdf").c_str(), &status, qk_confirm, qk_overwrites, qk_enabled, qk_off,
                 CMDEND);
    EXPECT_EQ(status, 0);
    return file_bytes(path("saved.bdf"));
  }
  QdInt read_scene() {
    QdInt status = -1;
    Qv_BDF_Read(path("saved.bdf").c_str(), &status, CMDEND);
    return status;
  }

  // Defines one image texture and one procedural texture. Some values differ from the defaults,
  // such as a clamp of 7 against 20 and wrapping in v switched off, which lets a later test tell a
  // reset from a kept value.
  static void define_textures() {
    const QdFloat window[] = {0.25f, 0.25f, 0.75f, 1};
    const QdInt tolerance[] = {1, 2, 3};
    Qv_Texture("wood", qk_image, qk_textureimage, qk_targa, "wood.tga", CMDSEP, qk_alphachansrc,
               qk_type, qk_type2, qk_invert, qk_enabled, qk_on, qk_chromakeycolor, qk_rgb, &kOrange,
               qk_chromakeytolerance, tolerance, CMDSEP, qk_filter, qk_ewa, qk_ewaclamp, &kSeven,
               CMDSEP, qk_cropwindow, window, CMDSEP, qk_mipmapblur, &kHalf, CMDSEP, qk_wrapv,
               qk_enabled, qk_off, CMDSEP, qk_computemap, qk_enabled, qk_on, CMDEND);
    Qv_Texture("stone", qk_procedural, qk_name, "dfbm", CMDSEP, qk_color2, qk_rgb, &kOrange, CMDSEP,
               qk_param1, &kTwo, CMDSEP, qk_param2, &kHalf, CMDSEP, qk_numoctaves, &kThree, CMDSEP,
               qk_turbscale, &kHalf, CMDSEP, qk_frequency, &kTwo, CMDSEP, qk_enabled, qk_off,
               CMDEND);
  }
};

TEST_F(TextureCommandTest, InquiriesAnswerWhatWasSet) {
  define_textures();
  QdToken kind, type, alpha, invert, filter, wrap_u, wrap_v, enabled;
  const char *file, *name;
  QdFloat window[4], frequency;
  QdInt tolerance[3], clamp, users, octaves;
  QdColor key, colour;
  Qv_Inquire_Texture("wood", &kind, qk_textureimage, &type, &file, CMDSEP, qk_alphachansrc, qk_type,
                     &alpha, qk_invert, qk_enabled, &invert, qk_chromakeycolor, &key,
                     qk_chromakeytolerance, tolerance, CMDSEP, qk_filter, &filter, qk_ewaclamp,
                     &clamp, CMDSEP, qk_cropwindow, window, CMDSEP, qk_wrapu, qk_enabled, &wrap_u,
                     CMDSEP, qk_wrapv, qk_enabled, &wrap_v, CMDSEP, qk_referencecount, &users,
                     CMDEND);
  EXPECT_TRUE(kind == qk_image && type == qk_targa && alpha == qk_type2 && invert == qk_on &&
              filter == qk_ewa && wrap_u == qk_on && wrap_v == qk_off);
  EXPECT_STREQ(file, "wood.tga");
  EXPECT_TRUE(window[0] == 0.25f && window[2] == 0.75f && window[3] == 1);
  EXPECT_TRUE(tolerance[0] == 1 && tolerance[2] == 3 && clamp == 7 && users == 0);
  EXPECT_EQ(key.g, 0.5f);

  Qv_Inquire_Texture("stone", &kind, qk_name, &name, CMDSEP, qk_color2, &colour, CMDSEP,
                     qk_numoctaves, &octaves, CMDSEP, qk_frequency, &frequency, CMDSEP, qk_enabled,
                     &enabled, CMDEND);
  EXPECT_TRUE(kind == qk_procedural && colour.b == 0.25f && octaves == 3 && frequency == 2 &&
              enabled == qk_off);
  EXPECT_STREQ(name, "dfbm");
  EXPECT_EQ(find("stone")->pattern.fractal_weight, 0.5f);  // 2 to the power -(2 * 0.5 + 1) / 2
  EXPECT_EQ(reports(), "");
  Qv_Inquire_Texture("none", &kind, CMDEND);
  EXPECT_EQ(kind, qk_notfound);
  EXPECT_EQ(reports(), "ERR_FIND_TXTRDEF");
}

TEST_F(TextureCommandTest, HostsSeeTheImage) {
  define_textures();
  QdToken kind;
  QvTextureImageInfo info;
  // With qk_headeronly the size is known, but the planes stay null and the image is not loaded.
  // The edge is the power of two that holds the longer side, so 12 x 8 gives 16.
  Qv_Inquire_Texture("wood", &kind, qk_imageinfo, &info, qk_headeronly, CMDEND);
  EXPECT_EQ(info.status, 0);
  EXPECT_TRUE(info.x_resolution == 12 && info.y_resolution == 8 && info.edge == 16);
  EXPECT_EQ(info.red, nullptr);
  EXPECT_FALSE(find("wood")->mapping.image->loaded);

  SnapShotImage_Info *stamp;
  Qv_Inquire_Texture("wood", &kind, qk_imageinfo, &info, CMDSEP, qk_postagestamp, &stamp, CMDEND);
  EXPECT_EQ(info.channels, 4);
  // Rows of a plane are as long as the edge, 16, and not the picture's width of 12, so index 16 +
  // 3 is column 3 of row 1.
  EXPECT_EQ(info.blue[16 + 3], speckle(3, 1)[2]);
  EXPECT_TRUE(info.alpha && stamp && stamp->complete);
  Qv_Texture("wood", qk_image, qk_postagestamp, qk_remove, CMDEND);
  Qv_Inquire_Texture("wood", &kind, qk_postagestamp, &stamp, CMDEND);
  EXPECT_EQ(stamp, nullptr);

  // A procedural texture has no image to describe, which shows as status 1 without a report.
  // Addresses are compared because the stamp must be the texture's own.
  Qv_Inquire_Texture("stone", &kind, qk_imageinfo, &info, CMDSEP, qk_snapshotinfo, &stamp, CMDEND);
  EXPECT_EQ(info.status, 1);
  EXPECT_EQ(stamp, &*find("stone")->stamp);
  EXPECT_EQ(reports(), "");
}

TEST_F(TextureCommandTest, RefusedCommandsChangeNothing) {
  define_textures();
  const TextureSettings wood = *find("wood"), stone = *find("stone");
  const QdFloat window[] = {0, 0, 1.5f, 1};
  // In the order of the reports below: a new image without a file, a new pattern without a name, a
  // token that is no kind of texture, and a change to an image without a file.
  Qv_Texture("new", qk_image, CMDEND);
  Qv_Texture("new", qk_procedural, qk_frequency, &kTwo, CMDEND);
  Qv_Texture("stone", qk_surface, CMDEND);
  Qv_Texture("stone", qk_image, CMDEND);
  EXPECT_EQ(reports(), "ERR_UPDTXTR_FN ERR_UPDTXTR_3DNAME ERR_BAD_TXTRTYPE ERR_UPDTXTR_FN");
  EXPECT_FALSE(find("new"));
  // In both commands a good group comes before the bad one. Its value must not stick either, so
  // the blur stays 0.5 and does not become 2.
  Qv_Texture("wood", qk_image, qk_mipmapblur, &kTwo, CMDSEP, qk_cropwindow, window, CMDEND);
  Qv_Texture("stone", qk_procedural, qk_frequency, &kHalf, CMDSEP, qk_name, "granite", CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_NORM_FLOAT2 ERR_BAD_PROC_TXTR");
  EXPECT_EQ(find("wood")->mapping.mipmap_blur, wood.mapping.mipmap_blur);
  EXPECT_EQ(find("stone")->pattern.frequency, stone.pattern.frequency);

  // These two only cost their own group.
  Qv_Texture("stone", qk_procedural, qk_numoctaves, &kTwelve, CMDSEP, qk_frequency, &kHalf, CMDEND);
  // qk_rgb is no alpha type, so the rest of its group is dropped up to CMDSEP. Reading goes on
  // after the separator, and the blur of 2 still arrives.
  Qv_Texture("wood", qk_image, qk_alphachansrc, qk_type, qk_rgb, qk_invert, CMDSEP, qk_mipmapblur,
             &kTwo, CMDEND);
  EXPECT_EQ(reports(), "ERR_NUM_OCT ERR_BAD_TOKEN2");
  EXPECT_EQ(find("stone")->pattern.octaves, 3);
  EXPECT_EQ(find("stone")->pattern.frequency, 0.5f);
  EXPECT_EQ(find("wood")->mapping.mipmap_blur, 2);
}

// A change of kind drops the old settings for good. Back as an image, "wood" has the default clamp
// of 20 and wraps in v, not the 7 and off it had before.
TEST_F(TextureCommandTest, AnotherKindStartsWithItsDefaults) {
  define_textures();
  Qv_Texture("wood", qk_procedural, qk_name, "marble", CMDEND);
  EXPECT_EQ(find("wood")->pattern.octaves, 6);
  EXPECT_FALSE(find("wood")->mapping.image);
  Qv_Texture("wood", qk_image, qk_textureimage, qk_targa, "wood.tga", CMDSEP, qk_filter, qk_ewa,
             CMDEND);
  EXPECT_EQ(find("wood")->mapping.ewa_clamp, 20);
  EXPECT_TRUE(find("wood")->mapping.wrap_v);
  EXPECT_EQ(reports(), "");
}

TEST_F(TextureCommandTest, ScriptsDefineTheSameTextures) {
  // Must give the same textures as define_textures(), though written differently: names with or
  // without quotes, colour2 for qk_color2, and a tolerance of 2.5 that has to end as the integer
  // 2.
  run("texture \"wood\" (image, textureimage = (targa, \"wood.tga\"), alphachansrc = (type = type2,"
      "  invert = on, chromakeycolor = (1, 0.5, 0.25), chromakeytolerance = (1, 2.5, 3)),"
      "  filter = ewa (1, 7), cropwindow = (0.25, 0.25, 0.75, 1), mipmapblur = 0.5, wrapv = off,"
      "  computemap = on);"
      "texture stone (procedural, name = dfbm, colour2 = (1, 0.5, 0.25), param1 = 2, param2 = 0.5,"
      "  numoctaves = 3, turbscale = 0.5, frequency = 2, enabled = off);"
      "nullnode (instance = i); txtrparam (instance = i, enabled = on, model = box,"
      "  coordsystem = world, wpoint = (0, 0, 5));");
  EXPECT_EQ(reports(), "");
  const auto by_script = saved_scene();
  reset_scene();
  define_textures();
  const QdVector far = {0, 0, 5};
  Qv_Add_Empty_Node(qk_instance, "i", CMDEND);
  Qv_TxtrParam(qk_instance, "i", qk_enabled, qk_on, CMDSEP, qk_model, qk_box, CMDSEP,
               qk_coordsystem, qk_world, CMDSEP, qk_wpoint, &far, CMDEND);
  EXPECT_TRUE(saved_scene() == by_script);

  run("texture t (image,); texture t (procedural, colour1 = (1, 0, 0));"
      "texture stone (procedural, numoctaves = 12);"
      "txtrparam (instance = i, upoint = (0, 0, 0));");
  EXPECT_EQ(reports(), "ERR_UPDTXTR_FN ERR_UPDTXTR_3DNAME ERR_NUM_OCT ERR_BAD_TXTRPARAM_AXES");
  EXPECT_TRUE(find_instance("i")->projection->enabled);
  // Unlike the refusals above, an unknown object is fatal, which the tests see as an exception.
  EXPECT_THROW(run("txtrparam (object = nosuch);"), FatalReport);
}

TEST_F(TextureCommandTest, SceneFilesKeepThem) {
  define_textures();
  Qv_Texture("again", qk_image, qk_textureimage, qk_targa, "wood.tga", CMDEND);
  Qv_Texture("unsaved", qk_procedural, qk_name, "marble", CMDSEP, qk_bdfsave, qk_enabled, qk_off,
             CMDEND);
  const QdVector offset = {1, 2, 3};
  Qv_Transform(qk_texture, "stone", qk_postmultiply, qk_translate, &offset, CMDEND);
  Qv_Surface("s", qk_texture, "layer", qk_texturelink, "stone", CMDEND);
  // Saving, emptying the scene, reading and saving again has to give the same bytes, so reading
  // may lose nothing that was saved.
  const auto first = saved_scene();
  reset_scene();
  EXPECT_EQ(read_scene(), 0);
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(saved_scene() == first);
  EXPECT_FALSE(find("unsaved"));
  // A move by (1, 2, 3) is undone by (-1, -2, -3). The offset sits in row 3 of the matrix, so
  // [3][1] holds -2.
  EXPECT_EQ(find("stone")->transform->inverse.m[3][1], -2);
  EXPECT_TRUE(find("again")->mapping.image->stamp->is_usable());

  EXPECT_EQ(read_scene(), 0);  // names that are taken
  EXPECT_TRUE(compare_textures("stone", "stone#2"));
  EXPECT_TRUE(compare_textures("wood", "wood#2"));
  // The surface from the second reading must link to the renamed texture, not to the "stone" that
  // was there first.
  EXPECT_EQ(find("stone#2")->users, 1);
}

TEST_F(TextureCommandTest, DamagedSceneFilesAreReported) {
  define_textures();
  auto bytes = saved_scene();
  const std::string word = "dfbm";
  // Spoils one letter of the pattern's name in the saved file: "dfbm" becomes "xfbm", which names
  // no known pattern.
  const auto at = std::search(bytes.begin(), bytes.end(), word.begin(), word.end());
  ASSERT_NE(at, bytes.end());
  *at = 'x';
  write_file(path("saved.bdf"), bytes);
  reset_scene();
  EXPECT_NE(read_scene(), 0);
  EXPECT_NE(reports().find("ERR_BDF_BADPROCTXTR"), std::string::npos);
  EXPECT_FALSE(find("stone"));
}

}  // namespace
