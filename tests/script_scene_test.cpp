// Script commands on the scene, on runs and on output: the same as what a host's functions do.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

// Gathers the callback's texts of kind 0. It lives outside the fixture because the callback is a
// plain function pointer and can carry no state of its own.
std::string g_heard;

// Each test starts with the library's folders turned to the test's own folder and with a callback
// that records what scripts print. The tests then compare either the library's state, its reports,
// its files or g_heard.
class ScriptSceneTest : public LibraryTest {
 protected:
  ScriptSceneTest() {
    Qv_Set_Environment("QX_WORKING_DIR", folder().c_str());
    Qv_Set_Environment("QX_SEARCHPATH_SCRIPTS", folder().c_str());
    Qv_Set_Environment("QX_SEARCHPATH_SCENES", folder().c_str());
    // The text outlives a fixture, so what an earlier test left must go before the new callback
    // can add to it.
    g_heard.clear();
    Qv_Script_Command(
        qk_cbptr,
        +[](const QvScriptCallbackInfo *info, QdInt *) {
          if (info->kind == 0) g_heard += info->text;
        },
        CMDEND);
  }

  // Runs commands from a string and returns the whole status, so that a test can also compare the
  // flags that tell what has changed.
  static int run(const std::string &commands) {
    return Qv_Script_Command(qk_execute, commands.c_str(), CMDEND);
  }
  // Runs the text as a script file, which some commands treat differently from a string. Only the
  // low eight bits of the status are kept, so flags above them don't disturb a comparison. The
  // unnamed stream closes at the end of its statement, so the file is complete before it is read.
  int read(const std::string &text) {
    std::ofstream(path("test.scr")) << text;
    return Qv_Script_Command(qk_read, "test.scr", CMDEND) & 0xff;
  }

  // Reads in binary mode, so pictures compare byte for byte. A file that can't be opened gives an
  // empty string, not an error.
  std::string contents(const std::string &name) {
    std::ifstream file(path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
};

constexpr char kObjects[] =
    "define object ball { sphere (radius = 1); }"
    "define object block { box (width = 2, height = 1, length = 1); }";

// Builds one scene twice, first by script and then through the host's functions, and compares the
// saved forms. The scene is flushed in between, so the second build can't lean on the first.
TEST_F(ScriptSceneTest, BuildsTheSceneThatAHostBuilds) {
  run(kObjects);
  // The commands mix named and positional arguments and leave some empty between commas, which has
  // to be accepted. An attach without a parent matches the host's attach to "world" below. The
  // copy d becomes e by renaming, and f is copied, detached and removed again, so that of these
  // only e may show in the saved scene.
  run("add instance (a, ball); add instance (instance = b, object = \"block\");"
      "nullnode (instance = arm); nullnode (object = pair); add instance (c, pair);"
      "add instance (inner, ball); attach (childinstance = inner, parentobject = pair);"
      "attach (childinstance = arm); attach (childinstance = a, parentinstance = arm);"
      "attach (childinstance = b); attach (childinstance = c); detach (instance = b);"
      "surfacelink (instance = a, surface = default);"
      "localaxes (object = ball, matrix = ((0, 1, 0), (1, 0, 0), (0, 0, 1), (4, 5, 6)), , scale = "
      "2,"
      "           axesvalid = on, originvalid = on, globalaxesaligned = off);"
      "boundingbox (object = ball, (-1, -1, -1), (1, 1, 2));"
      "matrix (instance = b, ((1, 0, 0), (0, 1, 0), (0, 0, 1), (5, 6, 7)));"
      "instance a (castsshadows = off, , shadowed = off, cullingoverride = back,"
      "  lightoverride defaultambient (diffuse = off),"
      "  autocubenvmap (useglobalvalues = off, originoffset = (1, 2, 3), imageresolution = 32,"
      "                 disabled (instance = b, add)),"
      "  autoreflectmap (framecount = 3, antialias (enabled = on, oversample = (2, 3))));"
      "copy (instance, a, d); rename (instance, d, e); copy (instance, a, f);"
      "detach (instance = f); remove (instance = f);");
  EXPECT_EQ(reports(), "");
  const std::string by_script = saved_scene();
  run("flush (structures);");
  // The one instance that survives the flush is the world: the host's calls below attach to it
  // without making it.
  EXPECT_EQ(g_scene->instances.size(), 1u);

  run(kObjects);
  Qv_Add_Instance(qk_instance, "a", qk_object, "ball", CMDEND);
  Qv_Add_Instance(qk_instance, "b", qk_object, "block", CMDEND);
  Qv_Add_Empty_Node(qk_instance, "arm", CMDEND);
  Qv_Add_Empty_Node(qk_object, "pair", CMDEND);
  Qv_Add_Instance(qk_instance, "c", qk_object, "pair", CMDEND);
  Qv_Add_Instance(qk_instance, "inner", qk_object, "ball", CMDEND);
  Qv_Attach(qk_instance, "inner", qk_object, "pair", CMDEND);
  Qv_Attach(qk_instance, "arm", qk_instance, "world", CMDEND);
  Qv_Attach(qk_instance, "a", qk_instance, "arm", CMDEND);
  Qv_Attach(qk_instance, "b", qk_instance, "world", CMDEND);
  Qv_Attach(qk_instance, "c", qk_instance, "world", CMDEND);
  Qv_Detach(qk_instance, "b", CMDEND);
  Qv_Surfacelink(qk_surface, "default", qk_instance, "a", CMDEND);
  // A script's matrix has four rows of three numbers; the host's has the fourth column 0, 0, 0, 1
  // written out. The last four values stand for scale = 2, axesvalid = on, originvalid = on and
  // globalaxesaligned = off.
  const QdAxes axes = {{{{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}, {4, 5, 6, 1}}}, 2, 1, 1, 0};
  const QdVector low = {-1, -1, -1}, high = {1, 1, 2}, offset = {1, 2, 3};
  Qv_Object("ball", qk_localaxes, &axes, CMDSEP, qk_boundingbox, &low, &high, CMDEND);
  const QdMatrix moved = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {5, 6, 7, 1}}};
  Qv_Transform(qk_instance, "b", qk_matrix, &moved, CMDEND);
  const QdInt resolution = 32, frames = 3, oversample[] = {2, 3};
  // Numbers and vectors go by address, while switches go as tokens. CMDSEP closes one group of
  // settings before the next keyword starts another.
  Qv_Instance("a", qk_castsshadows, qk_enabled, qk_off, CMDSEP, qk_shadowed, qk_enabled, qk_off,
              CMDSEP, qk_cullingoverride, qk_back, CMDSEP, qk_lightoverride, "defaultambient",
              qk_diffuse, qk_enabled, qk_off, CMDSEP, qk_autocubenvmap, qk_useglobalvalues,
              qk_enabled, qk_off, qk_originoffset, &offset, qk_imageresolution, &resolution,
              qk_disabledinstance, "b", qk_add, CMDSEP, qk_autoreflectmap, qk_framecount, &frames,
              qk_antialias, qk_enabled, qk_on, qk_oversample, oversample, CMDEND);
  // Makes e directly, where the script went by way of d.
  Qv_Copy(qk_instance, "a", "e", CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(saved_scene() == by_script);
}

// Commands such as translate act after the instance's matrix, and those with a leading p act
// before it. For scale (2, 1, 1), the point's x of 1 first becomes 11 and then 22; for pscale it
// becomes 2 and then 12.
TEST_F(ScriptSceneTest, Transforms) {
  struct Case {
    const char *command;
    QdVector out;  ///< where (1, 2, 3) gets to; the instance lies at (10, 0, 0) before
  };
  run("nullnode (instance = i); nullnode (instance = j); add to group g (, instance = i, );");
  // For rotate3d and protate3d the order of the two axis points sets the sense of the turn: from
  // (0, 0, 1) to (0, 0, 0) gives the same as zaxis, the reverse order gives the opposite. A shear
  // of 45 degrees adds y to x, so 11 becomes 13.
  for (const Case &c : {
           Case{"translate (instance = i, (1, 1, 1));", {12, 3, 4}},
           {"scale (instance = i, (2, 1, 1));", {22, 2, 3}},
           {"pscale (instance = i, (2, 1, 1));", {12, 2, 3}},
           {"rotate (instance = i, zaxis, 90);", {-2, 11, 3}},
           {"protate (instance = i, zaxis, 90);", {8, 1, 3}},
           {"protate3d (instance = i, 90, (0, 0, 1), (0, 0, 0));", {8, 1, 3}},
           {"rotate3d (instance = i, 90, (0, 0, 0), (0, 0, 1));", {2, -11, 3}},
           {"shear (instance = i, 45, (0, 1, 0), (1, 0, 0));", {13, 2, 3}},
           {"translate (instance = all, (0, 0, 1));", {11, 2, 4}},
           {"translate (group = g, (0, 0, 1));", {11, 2, 4}},
       }) {
    // Puts the matrix back before each case, as the commands would otherwise pile up on one
    // another.
    run("matrix (instance = i, ((1, 0, 0), (0, 1, 0), (0, 0, 1), (10, 0, 0)));");
    const int status = run(c.command);
    EXPECT_EQ(status, QV_SCRIPT_DONE | QV_SCRIPT_TRANSFORM_CHANGED);
    QdMatrix m;
    Qv_Inquire_Instance("i", qk_matrix, &m, CMDEND);
    // Takes (1, 2, 3) as a row vector with w = 1, so the fourth row holds the translation. With
    // the starting matrix, column(0) is 1 + 0 + 0 + 10 = 11.
    const auto column = [&](int i) {
      return m.m[0][i] + 2 * m.m[1][i] + 3 * m.m[2][i] + m.m[3][i];
    };
    EXPECT_NEAR(column(0), c.out.x, 1e-4) << c.command;
    EXPECT_NEAR(column(1), c.out.y, 1e-4) << c.command;
    EXPECT_NEAR(column(2), c.out.z, 1e-4) << c.command;
  }
  EXPECT_EQ(reports(), "");
  // A p command for all instances at once is refused, although the plain translate above accepts
  // "all".
  run("ptranslate (instance = all, (0, 0, 1));");
  EXPECT_EQ(reports(), "ERR_PREMULT_ALL");
  // Removing an entry without naming its group is an error too, even though i belongs to g.
  run("remove group entry (instance = i);");
  EXPECT_EQ(reports(), "ERR_DEL_GRP");
}

// A command on an unknown instance ends in a fatal report, which the test handler turns into an
// exception. Wrong values inside a command for an existing instance are reported one by one
// instead.
TEST_F(ScriptSceneTest, InstancesThatAreNotThereEndTheRun) {
  EXPECT_THROW(run("instance nobody (hidden = on);"), FatalReport);
  EXPECT_THROW(run("localaxes (instance = nobody, scale = 1);"), FatalReport);
  take_reports();
  // The instance may not be listed in its own reflection map, neither to add nor to remove it, and
  // a resolution or frame count of 0 is refused. All four reports come from one command, in the
  // order of its settings, so a refusal doesn't stop the reading.
  run("nullnode (instance = i);"
      "instance i (autoreflectmap (disabled (instance = i, add), disabled (instance = i, remove),"
      "            imageresolution = 0, framecount = 0));");
  EXPECT_EQ(reports(), "ERR_ENVMAP_EQINSTADD ERR_ENVMAP_EQINST ERR_ENVMAP_REZ ERR_BAD_POSNZ_LONG");
  EXPECT_EQ(run("instance i (hidden = on);"), QV_SCRIPT_DONE | QV_SCRIPT_INSTANCE_CHANGED);
  // Comparing for equality also proves that a flag is missing: this command, unlike the one before
  // it, doesn't announce a changed instance.
  EXPECT_EQ(run("instance i (shadowed = on);"), QV_SCRIPT_DONE);
}

TEST_F(ScriptSceneTest, ListsGoToTheHostOrToFiles) {
  run(kObjects);
  // One list request without its name is reported, and the lists around it still reach the
  // callback.
  run("list names; list object ball; list colours (\"re*\"); list; list cad3dobjects;");
  EXPECT_EQ(reports(), "ERR_CAD3D_NAME");
  EXPECT_NE(g_heard.find("ball"), std::string::npos);
  EXPECT_NE(g_heard.find("red"), std::string::npos);
  const std::string name = "a name that is longer than that of an entity may be.txt";
  // The list goes to the quoted file. Its long name must arrive whole, since the test opens the
  // file under the full name.
  run("list children (\"" + path(name) + "\");");
  EXPECT_EQ(reports(), "");
  EXPECT_FALSE(contents(name).empty());
}

TEST_F(ScriptSceneTest, CommandsThatDriveTheRun) {
  // In a string, reset ends the run at once, so the printf after it gives no answer.
  EXPECT_EQ(run("reset; printf(1);"), QV_SCRIPT_RESET);
  EXPECT_EQ(g_heard.find("Answer"), std::string::npos);
  // In a file, reset is only reported and reading goes on. The first comment command then switches
  // execution off until the next one, so printf(1) and even the malformed "nonsense {" pass
  // without an answer or a report.
  EXPECT_EQ(read("reset;\ncomment;\nprintf(1);\nnonsense {\ncomment\nprintf(2);"),
            QV_SCRIPT_ERRORS);
  EXPECT_EQ(reports(), "YACC_RESET_SCR");
  EXPECT_EQ(g_heard.find("Answer = 1"), std::string::npos);
  EXPECT_NE(g_heard.find("Answer = 2"), std::string::npos);
  // Both commands make sense only for files and are reported when they come from a string.
  run("listscript = off; comment;");
  EXPECT_EQ(reports(), "YACC_LISTSC YACC_COMMENT_SCR");

  g_heard.clear();
  // Switching listscript off stops the echo of lines, not the output. The searches below include
  // "printf(" so that they match an echoed line and not the printed letter.
  read("listscript = off;\nprintf(\"a\");\noption;\nlistscript = on;\nprintf(\"b\");");
  EXPECT_EQ(g_heard.find("printf(\"a\")"), std::string::npos);
  EXPECT_NE(g_heard.find("printf(\"b\")"), std::string::npos);

  // These must all be accepted without a report; of them, only the effect of wire is checked
  // below.
  run("wire; dir (x); edit (x); exec (x); history (5); unixsocket (1, !v, x); news; ;");
  run("help anything at all");
  run("setenv (QX_TEST, \"some value\"); add colour (mine, rgb, 0.5, 0.5, 1);"
      "copy (colour, mine, yours);");
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(g_scene->opt.render_level, tok::WIREFRAME);
  const char *value;
  Qv_Inquire_Environment("QX_TEST", &value);
  EXPECT_STREQ(value, "some value");
  QdColor colour;
  Qv_Inquire_Colorname("yours", &colour, CMDEND);
  // The component 0.5 is cut to eight bits: 0.5 * 255 = 127.5 becomes 127, hence not exactly 0.5.
  EXPECT_EQ(colour.g, 127 / 255.0f);
}

TEST_F(ScriptSceneTest, PicturesOfAScriptAndOfAHostAreTheSame) {
  run(kObjects);
  // The instance b joins the group but is attached to nothing, so the picture of the whole scene
  // shows only a.
  run("add instance (a, ball); attach (childinstance = a); add instance (b, block);"
      "add to group g (instance = b);"
      "outputdriver file1 (file = (targa, \"script.tga\"), mode = mode_rgba, displaygamma = 1.8,"
      "                  dither = off, , enabled = on);"
      "show;");
  const std::string by_script = contents("script.tga");
  // Only the file name changes here; the mode, gamma and dither settings that the script made stay
  // in force for the host's picture.
  Qv_Output_Driver("file1", qk_filename, "host.tga", CMDEND);
  Qv_Render(CMDEND);
  EXPECT_EQ(reports(), "");
  // Two missing files would also compare as equal, so the size shows that there is a picture at
  // all.
  EXPECT_GT(by_script.size(), 1000u);
  EXPECT_TRUE(by_script == contents("host.tga"));

  // Without the hierarchy: all, one, or the members of a group.
  const auto picture = [&](const std::string &command) {
    // Without this, a command that renders nothing would hand back the picture of the call before.
    std::filesystem::remove(path("one.tga"));
    run("outputdriver file1 (devicefilename = \"one.tga\"); " + command);
    return contents("one.tga");
  };
  EXPECT_TRUE(picture("show (instance = a);") == by_script);
  EXPECT_TRUE(picture("display (instance = a);") == by_script);
  const std::string block = picture("display (instance = b);");
  EXPECT_FALSE(block == by_script);
  EXPECT_TRUE(picture("display (group = g);") == block);
  EXPECT_EQ(reports(), "");
}

TEST_F(ScriptSceneTest, DriverSettings) {
  // Fractions are cut, not rounded, where whole numbers are needed: 16.9 gives 16 colours and 7.9
  // gives 7 shades.
  run("outputdriver file1 (file = (gif, \"a.gif\"), imagequantize (enabled = on, numcolors = 16.9),"
      "  rgbshades = (7.9, 8, 4), grayscale = on, optionstring = \"interlace=yes\");");
  QdToken type, quantize, grey;
  const char *description;
  QdInt colours, shades[3];
  Qv_Inquire_Output_Driver("file1", &type, &description, qk_imagequantize, qk_enabled, &quantize,
                           qk_numcolors, &colours, CMDSEP, qk_rgbshades, shades, CMDSEP,
                           qk_grayscale, qk_enabled, &grey, CMDEND);
  EXPECT_EQ(quantize, qk_on);
  EXPECT_EQ(grey, qk_on);
  EXPECT_EQ(colours, 16);
  EXPECT_EQ(shades[0], 7);
  EXPECT_EQ(reports(), "");
  EXPECT_THROW(run("outputdriver file1 (framebuffer = x11);"), FatalReport);

  // The scene's own device takes the place of the drivers, whatever it can do.
  run(kObjects);
  run("add instance (a, ball); attach (childinstance = a);");
  for (const char *device : {"file = (postscript, \"a.out\")", "file = (irisimg, \"a.out\")",
                             "file = (sunraster, \"a.out\")", "file = (raster, \"a.out\")",
                             "polyfile = (quivex, \"a.out\")", "framebuffer = ibm",
                             "framebuffer = mswindows", "debug (1, 2)", "debug"}) {
    std::string settings(device);
    // The devices that write a file name it a.out; that is replaced by a path in the test's
    // folder, so the removal below finds it. Devices without a file are left as they are.
    if (const size_t name = settings.find("a.out"); name != std::string::npos) {
      settings.replace(name, 5, path("a.out"));
    }
    run("option; outputdriver file1 (" + settings + "); zscan;");
    // Some devices may end in a fatal report, which is accepted here. The loop only demands that
    // each one comes to an orderly end.
    try {
      // The word stands at position 8 in the postscript entry. In the others find returns npos, a
      // huge number, so they take the plain show.
      run(std::string_view(device).find("postscript") < 20 ? "wire; show;" : "show;");
    } catch (const FatalReport &) {
    }
    std::filesystem::remove(path("a.out"));
  }
}

TEST_F(ScriptSceneTest, FilesOfOtherFormats) {
  run(kObjects);
  // The pattern bl* fits block but not ball, which is why some.bdf brings back a single object
  // after the flush below.
  run("add instance (a, ball); attach (childinstance = a);"
      "export (bdf, filename = \"all.bdf\");"
      "export (bdf, filename = \"some.bdf\", object, pattern = \"bl*\", );"
      "export (wavefront, filename = \"scene.obj\"); import (cad3d, filename = a, verbose = on);");
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(contents("all.bdf") == saved_scene());
  EXPECT_NE(contents("scene.obj").find("\nf "), std::string::npos);
  run("flush (structures); import (bdf, filename = \"" + path("some.bdf") + "\");");
  EXPECT_EQ(g_scene->objects.size(), 1u);
  // Naming object and instance limits the import to these kinds, which is enough to bring back a.
  run("import (bdf, filename = \"" + path("all.bdf") + "\", object, instance);");
  EXPECT_EQ(reports(), "");
  EXPECT_TRUE(g_scene->instances.find("a"));
}

// The interrupt handler runs in the middle of a render and tries to flush the scene being drawn.
// The command must have no effect, so a is still there afterwards.
TEST_F(ScriptSceneTest, NoScriptRunsWithinAPicture) {
  Qv_Set_User_Interrupt_Handler(+[](QvUserInterruptInfo *, QdInt *) {
    Qv_Script_Command(qk_execute, "flush (structures);", CMDEND);
  });
  run(kObjects);
  run("add instance (a, ball); attach (childinstance = a);");
  take_reports();
  Qv_Render(CMDEND);
  EXPECT_TRUE(g_scene->instances.find("a"));
  // The handler belongs to the library and not to this fixture, so it has to go before another
  // test renders.
  Qv_Reset_User_Interrupt_Handler();
}

}  // namespace
