// The script commands on textures and their projections: the same as what a host's functions do.
#include <fstream>
#include <iterator>

#include "materials/textures.h"
#include "scene/scene.h"
#include "textures.h"

using namespace qv;

namespace {

// The host's functions take numbers and colours by address, so the values need named objects.
const QdFloat kHalf = 0.5f, kTwo = 2;
const QdInt kThree = 3;
const QdColor kRed = {1, 0, 0};

// Writes a.tga into the test's folder and makes that folder the working directory, so that scripts
// and host calls can both name the image without a path.
class ScriptTextureTest : public TextureImageTest {
 protected:
  ScriptTextureTest() {
    Qv_Set_Environment("QX_WORKING_DIR", folder().c_str());
    write_targa(path("a.tga"), 8, 8, speckle);
  }

  // Returns what the commands reported; an empty string means that nothing was. Reading the
  // reports also clears them, so successive expectations see just the errors of their own command.
  std::string run(const std::string &commands) {
    Qv_Script_Command(qk_execute, commands.c_str(), CMDEND);
    return reports();
  }
  // The texture must already exist, as the result of find() is dereferenced at once.
  static Texture &texture(const char *name) { return *g_scene->textures.find(name); }
};

TEST_F(ScriptTextureTest, MakesWhatAHostMakes) {
  // The script spells colour1 with a u and color2 without; both have to arrive as the tokens
  // qk_color1 and qk_color2 that the host passes below.
  EXPECT_EQ(run("texture p (procedural, name = dfbm, colour1 = (1, 0, 0), color2 = (1, 0, 0),"
                "  frequency = 2, turbscale = 0.5, numoctaves = 3, param1 = 2, param2 = 0.5,"
                "  param6 = 2, enabled = off);"
                "texture i (image, textureimage = (targa, \"a.tga\"), filter = bilinear,"
                "  alphachansrc = (type = type7, invert = on, chromakeycolor = (1, 0, 0),"
                "    chromakeytolerance = (1, 2, 3)), mipmapblur = 0.5, wrapu = off, wrapv = off,"
                "  computemap = on, cropwindow = (0, 0.25, 0.5, 1));"
                "txtrparam (instance = \"world\", enabled = on, model = cylindrical,"
                "  coordsystem = world, origin = (0, 0, 1), upoint = (2, 0, 1),"
                "  vpoint = (0, 2, 1), wpoint = (0, 0, 3));"),
            "");
  // Must be taken before the second scene is added, because the calls after that work on the new
  // scene.
  const std::string by_script = saved_scene();

  QdInt scene;
  Qv_Scene_Maintenance(qk_add, &scene, CMDEND);
  g_scene->opt.confirm_overwrites = false;  // as in the first scene
  Qv_Texture("p", qk_procedural, qk_name, "dfbm", CMDSEP, qk_color1, qk_rgb, &kRed, CMDSEP,
             qk_color2, qk_rgb, &kRed, CMDSEP, qk_frequency, &kTwo, CMDSEP, qk_turbscale, &kHalf,
             CMDSEP, qk_numoctaves, &kThree, CMDSEP, qk_param1, &kTwo, CMDSEP, qk_param2, &kHalf,
             CMDSEP, qk_param6, &kTwo, CMDSEP, qk_enabled, qk_off, CMDEND);
  const QdInt tolerance[] = {1, 2, 3};
  const QdFloat window[] = {0, 0.25f, 0.5f, 1};
  // Switches such as invert and wrapu take an extra qk_enabled before their state here, where the
  // script writes just "wrapu = off".
  Qv_Texture("i", qk_image, qk_textureimage, qk_targa, "a.tga", CMDSEP, qk_filter, qk_bilinear,
             CMDSEP, qk_alphachansrc, qk_type, qk_type7, qk_invert, qk_enabled, qk_on,
             qk_chromakeycolor, qk_rgb, &kRed, qk_chromakeytolerance, tolerance, CMDSEP,
             qk_mipmapblur, &kHalf, CMDSEP, qk_wrapu, qk_enabled, qk_off, CMDSEP, qk_wrapv,
             qk_enabled, qk_off, CMDSEP, qk_computemap, qk_enabled, qk_on, CMDSEP, qk_cropwindow,
             window, CMDEND);
  const QdVector origin = {0, 0, 1}, u = {2, 0, 1}, v = {0, 2, 1}, w = {0, 0, 3};
  Qv_TxtrParam(qk_instance, "world", qk_enabled, qk_on, CMDSEP, qk_model, qk_cylindrical, CMDSEP,
               qk_coordsystem, qk_world, CMDSEP, qk_origin, &origin, CMDSEP, qk_upoint, &u, CMDSEP,
               qk_vpoint, &v, CMDSEP, qk_wpoint, &w, CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(saved_scene() == by_script);
}

TEST_F(ScriptTextureTest, ARefusedCommandChangesNothing) {
  run("texture i (image, textureimage = (targa, \"a.tga\"), filter = ewa (2, 7));"
      "texture p (procedural, name = marble);");
  // The snapshot holds i and p but no n, so a refused command that left an unfinished n behind
  // would show just as a changed p would.
  const std::string before = saved_scene();
  EXPECT_EQ(run("texture n (image,);"), "ERR_UPDTXTR_FN");
  EXPECT_EQ(run("texture p (image, wrapu = off);"), "ERR_UPDTXTR_FN");
  EXPECT_EQ(run("texture n (procedural, colour1 = (1, 0, 0));"), "ERR_UPDTXTR_3DNAME");
  EXPECT_EQ(run("texture p (procedural, numoctaves = 12);"), "ERR_NUM_OCT");
  // The frequency is valid and stands before the unknown word, so the snapshot would differ if
  // settings were applied while the command is still being read.
  run("texture p (procedural, frequency = 5, nonsense);");
  EXPECT_TRUE(saved_scene() == before);
  // An unknown instance ends in an exception, unlike the errors above, which are collected as
  // text.
  EXPECT_THROW(run("txtrparam (instance = nosuch);"), FatalReport);

  run("txtrparam (instance = \"world\", enabled = on);");
  EXPECT_NE(run("txtrparam (instance = \"world\", model = box, upoint = (0, 0, 0));"), "");
  // The refused command named its model before the bad point. The model is still the one that the
  // first command left, so nothing was applied halfway.
  EXPECT_EQ(g_scene->instances.find("world")->projection->model, tok::SPHERICAL);
}

TEST_F(ScriptTextureTest, AnExistingTextureKeepsWhatIsNotNamed) {
  run("texture i (image, textureimage = (targa, \"a.tga\"), filter = ewa (1, 7));"
      "texture i (image, filter = mipmap);");
  const ImageMapping &mapping = texture("i").mapping;
  EXPECT_TRUE(mapping.image);
  EXPECT_EQ(mapping.sampling, tok::MIPMAP);
  // The settings of the former filter stay beneath the new one: ewa_clamp still has the 7 of "ewa
  // (1, 7)" although mipmap is now in use.
  EXPECT_TRUE(mapping.ewa_pyramid);
  EXPECT_EQ(mapping.ewa_clamp, 7);
}

}  // namespace
