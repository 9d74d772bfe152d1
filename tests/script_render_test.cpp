// Script commands on cameras, lights, options, atmosphere and background: the same as what a host's
// functions do.
#include <fstream>
#include <iterator>

#include "scene/scene.h"
#include "scene/shadow_map.h"
#include "support.h"

using namespace qv;

namespace {

// Runs command strings and looks at the scene they leave behind. The listing callback does
// nothing, which keeps listings out of the test's output.
class ScriptRenderTest : public LibraryTest {
 protected:
  ScriptRenderTest() {
    Qv_Set_Environment("QX_WORKING_DIR", folder().c_str());
    Qv_Script_Command(
        qk_cbptr, +[](const QvScriptCallbackInfo *, QdInt *) {}, CMDEND);
  }

  /// Runs commands and answers what was reported: labels, or the text of a syntax error.
  std::string run(const std::string &commands) {
    Qv_Script_Command(qk_execute, commands.c_str(), CMDEND);
    std::string answer;
    for (const Reported &report : take_reports()) {
      // Reports below severity 3 are dropped, so an empty answer means that nothing serious was
      // reported, not that nothing was reported at all.
      if (report.severity < 3) continue;
      // Several reports are joined by spaces. A test that expects one label therefore also fails
      // when a second report follows it.
      if (!answer.empty()) answer += ' ';
      answer += report.label.empty() ? report.message : report.label;
    }
    return answer;
  }
  // The camera must exist, since the result of find() is used without a check and is null for an
  // unknown name. Tests that expect an object to be absent call find() themselves. The same holds
  // for light().
  static Camera::Settings &camera(const char *name) {
    return g_scene->cameras.find(name)->settings;
  }
  static Light &light(const char *name) { return *g_scene->lights.find(name); }

  // Bound once, to the scene that is current when the fixture is built. It does not follow g_scene
  // if that later points to another scene.
  SceneOptions &opt = g_scene->opt;
};

// The host's functions take values by address through a variable argument list, so the values need
// named objects. The compiler converts nothing there: a QdInt passed where a QdFloat is read would
// be misread, which is why decay gets &kOne and delta gets &kTwo.
const QdFloat kHalf = 0.5f, kTwo = 2, kFour = 4, kThirty = 30, kHundred = 100;
const QdInt kOne = 1, kThree = 3, kEight = 8, kSize[] = {64, 48};
const QdColor kRed = {1, 0, 0};

// Builds one scene by script and a second by the host's functions, then compares what saving each
// of them gives. A setting added to one half needs its counterpart in the other.
TEST_F(ScriptRenderTest, BuildsTheSceneThatAHostBuilds) {
  EXPECT_EQ(run("camera c (lookfrom = (1, 2, 9), lookat = (0, 1, 0), lookup = (0, 1, 0.5),"
                "  clipping = (0.5, 100), focaldistance = 4, window = (2, 4), twist = 30,"
                "  projection = orthographic, resolutionoverride = (64, 48), paroverride = 2,"
                "  formaspectratio = 2, formmappingtype = type4, bdfoverwrite = on, active,"
                "  invert (enabled = on, (0, 0, 0), (1, 0, 0), (0, 0, 1), instance = \"world\"));"
                "light l (model = spot, colour = (1, 0, 0), intensity = 0.5, shinefrom = (1, 2, 9),"
                "  shineat = (0, 1, 0), cutoff = 30, delta = 2, decay = 1, dropoff = 3,"
                "  distance = 4, diffuse = off, specular = off,"
                "  shadowmap m (enabled = on, numsamples = 8, minsamples = 3, bias0 = 0.5,"
                "    bias1 = 2, attenuation = 0.5, resfactor = 4, minsize = 4,"
                "    shadowmapsize = 8, cullingoverride = back, useglobalvalues = off,"
                "    usecamera = c, shadowmapfilename = \"m.shm\"));"
                "option (culling = back, shading = flat, renderlevel = painters, bumpmapping = off,"
                "  resolution = (64, 48), antialias (enabled = on, oversample = (1, 3)),"
                "  shadowmap (numsamples = 8, bias0 = 0.5, bias1 = 2, shadowmapsize = 8),"
                "  shownormals (enabled = on, scale = 2, colour = (1, 0, 0)),"
                "  subdivisions (cone = 8, patch = (3, 8), gencyl = (3, 8), triangles = on),"
                "  texture (preload = on, filteroverride = bilinear),"
                "  autoreflectmap (framecount = 3, shadows = off), field = upper);"
                "atmosphere (fog (enabled = on, type = exponential, colour = (1, 0, 0),"
                "    neardistance = 2, fardistance = 100, nearblend = 0.5, usebgcolour = on),"
                "  mist (enabled = on, upaxis = zaxis, distance = 4, scale = 2, offset = 30));"
                "background (gradient (colour1 = (1, 0, 0), horizbot = off, horizpos = 0.5));"),
            "");
  // Has to be taken before the next scene is added, as the host's calls below are saved by the
  // same function.
  const std::string by_script = saved_scene();

  QdInt scene;
  // The host's calls need a scene of their own. On top of the script's scene they would only
  // repeat values already set, and a setting that they leave out would go unnoticed.
  Qv_Scene_Maintenance(qk_add, &scene, CMDEND);
  const QdVector from = {1, 2, 9}, at = {0, 1, 0}, up = {0, 1, 0.5f};
  const QdVector origin = {0, 0, 0}, x = {1, 0, 0}, z = {0, 0, 1};
  const QdFloat clipping[] = {0.5f, 100}, window[] = {2, 4};
  // CMDSEP parts the settings and CMDEND ends the list. The words differ in places from the
  // script's: focaldistance is qk_focallength here. The three points of invert go by their order
  // in the script but by name here, so the script's third point, (0, 0, 1), is passed as
  // qk_ypoint.
  Qv_Camera("c", qk_lookfrom, &from, CMDSEP, qk_lookat, &at, CMDSEP, qk_lookup, &up, CMDSEP,
            qk_clipping, clipping, CMDSEP, qk_focallength, &kFour, CMDSEP, qk_window, window,
            CMDSEP, qk_twist, &kThirty, CMDSEP, qk_projection, qk_orthographic, CMDSEP,
            qk_resolutionoverride, kSize, CMDSEP, qk_paroverride, &kTwo, CMDSEP, qk_formaspectratio,
            &kTwo, CMDSEP, qk_formmappingtype, qk_type4, CMDSEP, qk_bdfoverwrite, qk_enabled, qk_on,
            CMDSEP, qk_active, CMDSEP, qk_invert, qk_origin, &origin, qk_xpoint, &x, qk_ypoint, &z,
            qk_attach, qk_instance, "world", CMDEND);
  // Everything from qk_shadowmap to CMDEND belongs to the map "m", so no CMDSEP may stand between
  // its settings.
  Qv_Light("l", qk_model, qk_spot, CMDSEP, qk_color, qk_rgb, &kRed, CMDSEP, qk_intensity, &kHalf,
           CMDSEP, qk_shinefrom, &from, CMDSEP, qk_shineat, &at, CMDSEP, qk_cutoff, &kThirty,
           CMDSEP, qk_delta, &kTwo, CMDSEP, qk_decay, &kOne, CMDSEP, qk_dropoff, &kThree, CMDSEP,
           qk_distance, &kFour, CMDSEP, qk_diffuse, qk_enabled, qk_off, CMDSEP, qk_specular,
           qk_enabled, qk_off, CMDSEP, qk_shadowmap, "m", qk_enabled, qk_on, qk_numsamples, &kEight,
           qk_minsamples, &kThree, qk_bias0, &kHalf, qk_bias1, &kTwo, qk_attenuation, &kHalf,
           qk_resfactor, &kFour, qk_minsize, &kFour, qk_shadowmapsize, &kEight, qk_cullingoverride,
           qk_back, qk_useglobalvalues, qk_enabled, qk_off, qk_usecamera, "c", qk_shadowmapfilename,
           "m.shm", CMDEND);
  const QdInt oversample[] = {1, 3};
  // The script writes a pair where the host names both parts: patch = (3, 8) is qk_usubdiv 3 and
  // qk_vsubdiv 8, and gencyl = (3, 8) is qk_path 3 and qk_contour 8. Each kind of shape repeats
  // qk_subdivisions after a CMDSEP.
  Qv_Option(qk_culling, qk_back, CMDSEP, qk_shading, qk_flat, CMDSEP, qk_renderlevel, qk_painters,
            CMDSEP, qk_bumpmapping, qk_enabled, qk_off, CMDSEP, qk_resolution, kSize, CMDSEP,
            qk_antialias, qk_enabled, qk_on, qk_oversample, oversample, CMDSEP, qk_shadowmap,
            qk_numsamples, &kEight, qk_bias0, &kHalf, qk_bias1, &kTwo, qk_shadowmapsize, &kEight,
            CMDSEP, qk_shownormals, qk_enabled, qk_on, qk_scale, &kTwo, qk_color, qk_rgb, &kRed,
            CMDSEP, qk_subdivisions, qk_cone, qk_usubdiv, &kEight, CMDSEP, qk_subdivisions,
            qk_patch, qk_usubdiv, &kThree, qk_vsubdiv, &kEight, CMDSEP, qk_subdivisions, qk_gencyl,
            qk_path, &kThree, qk_contour, &kEight, CMDSEP, qk_subdivisions, qk_triangles,
            qk_enabled, qk_on, CMDSEP, qk_texture, qk_preload, qk_enabled, qk_on, qk_filteroverride,
            qk_bilinear, CMDSEP, qk_autoreflectmap, qk_framecount, &kThree, qk_shadows, qk_enabled,
            qk_off, CMDSEP, qk_field, qk_upper, CMDEND);
  // For mist, the script's scale is qk_thickness and its offset is qk_basealtitude, here 2 and 30.
  Qv_Atmosphere(qk_fog, qk_enabled, qk_on, qk_fogtype, qk_exponential, qk_color, qk_rgb, &kRed,
                qk_neardistance, &kTwo, qk_fardistance, &kHundred, qk_nearblend, &kHalf,
                qk_usebgcolor, qk_enabled, qk_on, CMDSEP, qk_mist, qk_enabled, qk_on, qk_upaxis,
                qk_zaxis, qk_distance, &kFour, qk_thickness, &kTwo, qk_basealtitude, &kThirty,
                CMDEND);
  Qv_Background(qk_colorscheme, qk_gradient, qk_color1, qk_rgb, &kRed, qk_horizbot, qk_enabled,
                qk_off, qk_horizpos, &kHalf, CMDEND);
  EXPECT_EQ(reports(), "");
  // Comparing inside EXPECT_TRUE keeps a failure from printing both saved scenes in full.
  EXPECT_TRUE(saved_scene() == by_script);
}

// Each command must give exactly the expected label and leave the saved scene as it was.
TEST_F(ScriptRenderTest, ReportsWhatItRefuses) {
  struct Case {
    const char *command, *reports;
  };
  // The camera and the light have to exist beforehand. Otherwise the first command on each could
  // add it, and the scene would differ for that reason alone.
  run("camera c (); light l ();");
  for (const Case &c : {
           // Only the first row names Case. The loop deduces its element type from that row and
           // converts the others to it.
           Case{"camera c (clipping = (5, 5));", "YACC_HITH_YON"},
           {"camera c (clipping = (0, 5));", "YACC_HITHER_TOOSMALL"},
           {"camera c (focaldistance = 0);", "YACC_WIND_DIST"},
           {"camera c (camview = (1, 2, 3));", "YACC_CAMVIEW_ARGS"},
           {"camera c (lookup = (0, 0, 0));", "YACC_EYEUP_NZ"},
           {"camera c (resolutionoverride = (640, 0));", "YACC_XY_REZ"},
           {"camera c (invert (enabled = on, (0, 0, 0), (1, 0, 0), (1, 0, 0)));",
            "ERR_INVERT_CAM_ANGLE"},
           {"light l (shadowmap none (remove));", "YACC_LIGHT_SM_DEL"},
           {"light l (shadowmap default (rename = other));", "ERR_SM_RENAME"},
           {"option (resolution = (640, 0));", "YACC_XY_REZ"},
           {"option (antialias (oversample = (0, 2)));", "YACC_AA_NZ"},
           {"option (subdivisions (gencyl = 3));", "YACC_2FEW_SUBDIV"},
           {"option (subdivisions (cone = (3, 3, 3)));", "YACC_2MNY_SUBDIV"},
           {"option (subdivisions (cone = 0));", "YACC_SUBDIV_GT0"},
           {"option (shadowmap (shadowmapsize = 0, numsamples = 0));", "ERR_BAD_POSNZ_LONG"},
           {"atmosphere (mist (distance = 0));", "YACC_MIST_DIST"},
           {"atmosphere (mist (scale = 0));", "YACC_MIST_NZ"},
           {"atmosphere (fog (enabled = on, neardistance = 9, fardistance = 9));",
            "ERR_FOG_NEARFAR"},
           {"background (surface = nosuch);", "ERR_BG_SURF"},
       }) {
    // Saved anew for every row, so a change made by one command is not blamed on the next.
    const std::string before = saved_scene();
    EXPECT_EQ(run(c.command), c.reports) << c.command;
    EXPECT_TRUE(saved_scene() == before) << c.command;
  }
}

// A point needs its own parentheses inside those of eye, as in "eye ((0, 0, 8))", and gaussian
// takes its value after an equals sign, not a comma. Only the presence of a report is checked, not
// its text.
TEST_F(ScriptRenderTest, ValuesNeedTheirForm) {
  EXPECT_NE(run("eye (1, 2, 3);"), "");
  EXPECT_NE(run("option (filter (ewa (gaussian, 1)));"), "");
}

TEST_F(ScriptRenderTest, CamerasAreStoredWhenTheirCommandEnds) {
  // An eye without a view gives way to the one before it, and the rest counts.
  EXPECT_NE(run("camera c (lookat = (10, 10, 10), twist = 5);"), "");
  // The refused lookat is not stored, while the twist of the same command is.
  EXPECT_EQ(camera("c").look_at.x, 0);
  EXPECT_EQ(camera("c").twist, 5);
  run("camera c (lookfrom = (0, 0, 9));");
  // Here lookat falls on the eye at (0, 0, 9), which leaves no direction to look in. The command
  // is reported, but its twist of 6 counts.
  EXPECT_NE(run("camera c (lookat = (0, 0, 9), twist = 6);"), "");
  EXPECT_EQ(camera("c").look_from.z, 9);
  EXPECT_EQ(camera("c").twist, 6);
  // A syntax error is different from a refused value: nothing of the command is stored, not even
  // the twist in front of the error. So c keeps 6, and d never comes into being.
  run("camera c (twist = 7, nonsense); camera d (twist = 7, nonsense);");
  EXPECT_EQ(camera("c").twist, 6);
  EXPECT_EQ(g_scene->cameras.find("d"), nullptr);

  // In the order written: a window by angle depends on the distance.
  run("camera a (window2 = (60, 1), focaldistance = 20);"
      "camera b (focaldistance = 20, window2 = (60, 1));");
  // At a fixed angle the width of a window grows in proportion to the distance. Camera a works out
  // its width before the distance becomes 20, camera b afterwards. The factor of two therefore
  // means that a new camera starts at a distance of 10.
  EXPECT_FLOAT_EQ(2 * camera("a").window_width, camera("b").window_width);
}

TEST_F(ScriptRenderTest, TheEyeOfTheActiveCameraMoves) {
  // A question mark stands for an argument that is left out. The three forms after the first eye
  // command, with a question mark, with nothing and with empty parentheses, are accepted and leave
  // the eye at z = 8.
  EXPECT_EQ(run("camera c (active); eye ((0, 0, 8), ?, (0, 1, 0)); eye ? ; eye; eye ();"), "");
  EXPECT_EQ(camera("c").look_from.z, 8);
  // Eye and target on the same point are refused, and the old eye stays.
  EXPECT_NE(run("eye ((0, 0, 0), (0, 0, 0));"), "");
  EXPECT_EQ(camera("c").look_from.z, 8);
  EXPECT_EQ(run("eyetrans (in = 2);"), "");
  // Moving in by 2 takes the eye from z = 8 to z = 6.
  EXPECT_NEAR(camera("c").look_from.z, 6, 1e-5);
  EXPECT_EQ(run("eyerot (left = 90, origin = (0, 0, 0));"), "");
  // A quarter turn about the origin takes the eye from the z axis to the x axis, still 6 away. The
  // absolute value leaves open on which side it ends up.
  EXPECT_NEAR(std::abs(camera("c").look_from.x), 6, 1e-5);
  EXPECT_NEAR(camera("c").look_from.z, 0, 1e-5);
  EXPECT_NE(run("eyerot (left = 90, origin = (1e9, 0, 0));"), "");  // too far to see anything
  // The refused turn must leave the eye where the previous one put it.
  EXPECT_NEAR(std::abs(camera("c").look_from.x), 6, 1e-5);
}

TEST_F(ScriptRenderTest, AnExistingLightChangesAtOnce) {
  // Unlike a camera, an existing light keeps what was set before the error, so l has intensity 2
  // although its model is refused. The new light m is dropped altogether.
  run("light l (); light l (intensity = 2, model = sideways); light m (model = sideways);");
  EXPECT_EQ(light("l").settings.intensity, 2);
  // The light has a shadow map called "default" although no command named one.
  EXPECT_NE(find_shadow_map(light("l"), "default"), nullptr);
  EXPECT_EQ(g_scene->lights.find("m"), nullptr);

  EXPECT_EQ(run("light l (shadowmap s (bias0 = 0.1, rename = t, enabled = on));"),
            "ERR_FIND_SHADOWMAP");
  // The new name holds within the same command: the second clause already finds the map as t.
  EXPECT_EQ(run("light l (shadowmap s (rename = t, enabled = off), shadowmap t (minsamples = 7));"),
            "");
  EXPECT_EQ(find_shadow_map(light("l"), "s"), nullptr);
  EXPECT_FALSE(find_shadow_map(light("l"), "t")->enabled);
  // Together with the check above, this shows that both clauses reached one map: t is switched off
  // by the clause for s and has the 7 samples of the clause for t.
  EXPECT_EQ(find_shadow_map(light("l"), "t")->params.min_samples, 7);
  EXPECT_EQ(run("light l (shadowmap t (remove)); move (light = l, (0, 10, 0));"), "");
  EXPECT_EQ(find_shadow_map(light("l"), "t"), nullptr);
  EXPECT_EQ(light("l").settings.distance, 10);
}

TEST_F(ScriptRenderTest, OptionsThatOnlyScriptsKnow) {
  // A dash length of 0 is reported but not refused outright: dashes are switched on, with one
  // pixel for each.
  EXPECT_EQ(run("option (linestyle = dashed = 0);"), "YACC_DASHES");
  EXPECT_TRUE(opt.dashed_lines);
  EXPECT_EQ(opt.pixels_per_dash, 1);
  run("option (linestyle = solid, boundingbox = off, erasedisplay = off, singlestep = off,"
      "  closedevice = on, axes (enabled = on, scale = 3), maxprocessors = 1, resolution = (0, 0),"
      "  renderlevel = zscanline (processingmode = preprocess), shownormals (scale = 0),"
      "  texture (filteroverride = ewa (1, 3)), solarize (enabled = on, filename = \"\"),"
      "  filter (ewa (gaussian = 2, )), zbuffer (cheap = on),"
      "  zbuffer (depthmap (filename = \"d.dep\", enabled = on)));");
  EXPECT_EQ(reports(), "");
  EXPECT_FALSE(opt.dashed_lines);
  EXPECT_FALSE(opt.boundingbox_clipping);
  EXPECT_EQ(opt.axes_scale, 3);
  // Two zeros are accepted as a resolution, whereas (640, 0) is refused in ReportsWhatItRefuses.
  EXPECT_EQ(opt.resolution_x, 0);
  EXPECT_FALSE(opt.deferred);
  // A scale of 0 for the normals is stored as 1.
  EXPECT_EQ(opt.normal_scale, 1);
  // The second number of ewa (1, 3) is the clamp.
  EXPECT_EQ(opt.ewa_clamp, 3);
  EXPECT_EQ(opt.solarize, tok::ON);
  EXPECT_EQ(opt.depth_map_file, "d.dep");
  run("option (renderlevel = irispipe (maxpolygons = 40000), texture (filteroverride = ewa));");
  EXPECT_EQ(opt.irispipe_max_polygons, 40000);
  // Naming ewa without numbers keeps the clamp of 3 from the earlier command.
  EXPECT_EQ(opt.ewa_clamp, 3);
}

TEST_F(ScriptRenderTest, BackgroundsHoldTheirSurface) {
  // The surface has to exist first, since a background with an unknown surface gives ERR_BG_SURF.
  Qv_Surface("slate", CMDEND);
  // The test compares with this count and not with a fixed number, so users that the surface
  // already has do not matter.
  const int before = lookup_surface("slate")->users;
  run("background (surface = slate);");
  EXPECT_EQ(lookup_surface("slate")->users, before + 1);
  run("background (pattern (type = type2, xrepeat = 4), enabled = off);");
  // Changing to a pattern gives the surface back. Without that the count would stay one too high
  // after each change of background.
  EXPECT_EQ(lookup_surface("slate")->users, before);
  EXPECT_EQ(opt.background.scheme, tok::PATTERN);
  // Switching the background off in the same command does not undo the choice of scheme; only the
  // colouring flag goes.
  EXPECT_FALSE(opt.background.colouring);
  EXPECT_EQ(run("background (colourmap (filename = \"nosuch.cmp\"));"), "ERR_CMAP_NOFILE");
  // After a colour map that cannot be found, the scheme is plain colour and not the pattern from
  // before.
  EXPECT_EQ(opt.background.scheme, tok::COLOUR);
}

}  // namespace
