// Shadows of ordinary scenes at their default settings, against rays cast through the same
// geometry.
#include "shadow_rays.h"

#include "scene/scene.h"

using namespace qv;

namespace {

/// Lengths are in metres; !m is how many units a metre has.
struct ShadowCase {
  const char *name;
  // Script text that goes between the braces of one object definition, so all shapes of a case end
  // up in a single object.
  const char *shapes;
  // Goes into the lamp's command ahead of its shadow map. A position is given in !m, but a
  // direction is bare numbers, as its length does not matter.
  const char *light;
  // Written without the outer parentheses, which the script adds.
  const char *eye, *middle;
};

// Many things here touch or nearly do, and their numbers depend on each other. The post reaches
// from 0.4 to 2.4 m and so stands on the stage, the apple of radius 0.04 rests at 0.79 on a table
// top at 0.75, and the third ball sits at 0.5 + 0.866 = 1.366 on the other two. Changing one
// number alone opens a gap or sinks one thing into another.
constexpr ShadowCase kCases[] = {
    {"a stage with a post on it, in a low sun",
     "rectangle (width = (40 * !m), length = (40 * !m));"
     "box (width = (10 * !m), height = (0.4 * !m), length = (10 * !m),"
     "     centervertex = (0, (0.2 * !m), 0));"
     "box (width = (0.4 * !m), height = (2 * !m), length = (0.4 * !m),"
     "     centervertex = ((4 * !m), (1.4 * !m), (3 * !m)));",
     "model = direction, shinefrom = (-4.7, 1, 0)", "(16 * !m), (9 * !m), (14 * !m)",
     "(3 * !m), 0, 0"},
    {"an apple on a table, below a lamp",
     "sphere (radius = (0.04 * !m), centervertex = (0, (0.79 * !m), 0), usubdiv = 12,"
     "        vsubdiv = 16);"
     "box (width = (1.6 * !m), height = (0.75 * !m), length = (0.9 * !m),"
     "     centervertex = (0, (0.375 * !m), 0));"
     "rectangle (width = (5 * !m), length = (5 * !m));"
     "rectangle (upaxis = zaxis, width = (5 * !m), length = (2.6 * !m),"
     "           centervertex = (0, (1.3 * !m), (-1.5 * !m)));",
     "shinefrom = ((-0.8 * !m), (2.4 * !m), (0.6 * !m))", "(0.2 * !m), (1.1 * !m), (0.35 * !m)",
     "0, (0.75 * !m), 0"},
    {"a rug between a stool and a cupboard",
     "rectangle (width = (6 * !m), length = (5 * !m));"
     "box (width = (2 * !m), height = (0.01 * !m), length = (1.4 * !m),"
     "     centervertex = (0, (0.005 * !m), 0));"
     "box (width = !m, height = (1.8 * !m), length = (0.5 * !m),"
     "     centervertex = ((1.8 * !m), (0.9 * !m), (-1.5 * !m)));"
     "cylinder (basevertex = ((-1.6 * !m), 0, (0.6 * !m)), baseradius = (0.2 * !m),"
     "          apexradius = (0.2 * !m), length = (0.45 * !m), capped = on, subdiv = 10);",
     "model = direction, shinefrom = (-5, 3, 3)", "!m, (1.7 * !m), (4 * !m)", "0, (0.3 * !m), 0"},
    {"paving just above a lawn, with sheds",
     "rectangle (width = (800 * !m), length = (800 * !m));"
     "rectangle (width = (200 * !m), length = (200 * !m), offset = (0.02 * !m));"
     "box (width = (20 * !m), height = (10 * !m), length = (20 * !m),"
     "     centervertex = ((-80 * !m), (5 * !m), (-80 * !m)));"
     "box (width = (20 * !m), height = (10 * !m), length = (20 * !m),"
     "     centervertex = ((80 * !m), (5 * !m), (80 * !m)));",
     "model = direction, shinefrom = (-5, 5, 4)", "0, (120 * !m), (220 * !m)", "0, 0, 0"},
    {"a room of thick walls with a window",
     "rectangle (width = (4 * !m), length = (5 * !m));"
     "box (width = (4.2 * !m), height = (0.1 * !m), length = (5.2 * !m),"
     "     centervertex = (0, (2.55 * !m), 0));"
     "box (width = (4.2 * !m), height = (2.5 * !m), length = (0.1 * !m),"
     "     centervertex = (0, (1.25 * !m), (-2.55 * !m)));"
     "box (width = (0.1 * !m), height = (2.5 * !m), length = (5 * !m),"
     "     centervertex = ((2.05 * !m), (1.25 * !m), 0));"
     "box (width = (0.1 * !m), height = (0.9 * !m), length = (5 * !m),"
     "     centervertex = ((-2.05 * !m), (0.45 * !m), 0));"
     "box (width = (0.1 * !m), height = (0.4 * !m), length = (5 * !m),"
     "     centervertex = ((-2.05 * !m), (2.3 * !m), 0));"
     "box (width = (0.1 * !m), height = (1.2 * !m), length = (3 * !m),"
     "     centervertex = ((-2.05 * !m), (1.5 * !m), (-1 * !m)));",
     "model = direction, shinefrom = (-5, 4, 2)", "(0.8 * !m), (1.5 * !m), (2.4 * !m)",
     "(-0.2 * !m), (0.9 * !m), (-2 * !m)"},
    {"a lamp in a room whose walls have no thickness",
     "rectangle (width = (4 * !m), length = (5 * !m));"
     "rectangle (width = (4 * !m), length = (5 * !m), offset = (2.5 * !m));"
     "rectangle (upaxis = zaxis, width = (4 * !m), length = (2.5 * !m),"
     "           centervertex = (0, (1.25 * !m), (-2.5 * !m)));"
     "rectangle (upaxis = xaxis, width = (5 * !m), length = (2.5 * !m),"
     "           centervertex = ((-2 * !m), (1.25 * !m), 0));"
     "box (width = (1.2 * !m), height = (0.03 * !m), length = (0.8 * !m),"
     "     centervertex = (0, (0.75 * !m), 0));"
     "sphere (radius = (0.1 * !m), centervertex = (0, (0.865 * !m), 0), usubdiv = 12,"
     "        vsubdiv = 16);",
     "shinefrom = ((0.3 * !m), (2.3 * !m), 0)", "(1.8 * !m), (1.7 * !m), (2.3 * !m)",
     "(-0.2 * !m), (0.7 * !m), (-0.5 * !m)"},
    {"a plate, a tilted slab and a thin wall in a spot",
     "rectangle (width = (9 * !m), length = (9 * !m));"
     "cylinder (basevertex = ((-1 * !m), (0.02 * !m), !m), baseradius = (0.5 * !m),"
     "          apexradius = (0.3 * !m), length = (-0.02 * !m), capped = on, subdiv = 12);"
     "rotate (zaxis, 25); translate (0, !m, 0);"
     "box (width = (2 * !m), height = (0.1 * !m), length = (1.5 * !m));"
     "box (width = (0.01 * !m), height = !m, length = (2 * !m),"
     "     centervertex = ((1.6 * !m), (0.5 * !m), (0.6 * !m)));",
     "model = spot, shinefrom = ((-3 * !m), (5 * !m), (2 * !m)), cutoff = 30",
     "(3 * !m), (4 * !m), (6 * !m)", "0, (0.3 * !m), 0"},
    {"balls that touch each other, and one half sunk in the floor",
     "rectangle (width = (8 * !m), length = (8 * !m));"
     "sphere (radius = (0.5 * !m), centervertex = ((-0.5 * !m), (0.5 * !m), 0), usubdiv = 16,"
     "        vsubdiv = 20);"
     "sphere (radius = (0.5 * !m), centervertex = ((0.5 * !m), (0.5 * !m), 0), usubdiv = 16,"
     "        vsubdiv = 20);"
     "sphere (radius = (0.5 * !m), centervertex = (0, (1.366 * !m), 0), usubdiv = 16,"
     "        vsubdiv = 20);"
     "sphere (radius = (0.5 * !m), centervertex = (!m, 0, !m), usubdiv = 16, vsubdiv = 20);",
     "model = direction, shinefrom = (-2, 3, 2)", "(3 * !m), (3 * !m), (5 * !m)",
     "(0.3 * !m), (0.4 * !m), 0"},
};

}  // namespace

class ShadowTruthTest : public LibraryTest {};

// Runs 8 cases with 2 methods in 4 units, which makes 64 runs of two renders each. Lengths scale
// with !m, camera and clipping included, so the unit must not change the picture.
TEST_F(ShadowTruthTest, RaysAgreeInAnyUnit) {
  constexpr int kWidth = 160, kHeight = 120;
  // Lone pixels may differ: 15 of 160 * 120 = 19200 are less than 0.1 percent.
  constexpr int kSinglePixels = 15;
  // The first call with an empty in_metres fills it; later calls with the same variable are
  // compared with it.
  const auto compare = [&](const ShadowCase &scene, QdToken method, const std::string &unit,
                           Picture &in_metres) {
    SCOPED_TRACE(std::string(scene.name) + ", " + method + ", units per metre: " + unit);
    Screen screen(kWidth, kHeight);
    Qv_Option(qk_renderlevel, method, CMDEND);
    // !m has to be set first, because shapes, light, camera and clipping are worked out from it.
    // The window's 1.3333 is the picture's 160 / 120.
    run_script("!m = " + unit + "; define object things {" + scene.shapes + "}" +
               "add instance (all_of_them, things); attach (childinstance = all_of_them);" +
               "light lamp (" + scene.light + ", shadowmap default (enabled = on));" +
               "camera view (active, lookfrom = (" + scene.eye + "), lookat = (" + scene.middle +
               "), window2 = (45, 1.3333), clipping = ((0.02 * !m), (2000 * !m)));");
    // The triangles are gathered while the arguments are made, so before judge_shadows() changes
    // the surfaces, and they live until the verdict is there.
    const ShadowVerdict found = judge_shadows(screen, *g_scene->lights.find("lamp"), RayScene());
    // Without enough shadow in view the checks below would pass and prove nothing.
    EXPECT_GT(found.shadows, 20);
    // Wrong pixels count only from 3 map pixels off an edge; with map pixels 3 picture pixels
    // wide, that already leaves out 9 picture pixels.
    EXPECT_LT(found.map_pixel, 3) << "a coarse map has wide edges, which nobody judges";
    EXPECT_LE(found.lit, kSinglePixels) << "too bright";
    EXPECT_LE(found.dark, kSinglePixels) << "too dark";
    EXPECT_LE(found.noise, kSinglePixels) << "neither lit nor dark";

    // screen.picture holds the shaded render, which judge_shadows() makes last. In the first unit
    // the picture is compared with itself and nothing differs.
    if (in_metres.pixels.empty()) in_metres = screen.picture;
    int others = 0;
    for (size_t i = 0; i < in_metres.pixels.size(); ++i) {
      others += difference(screen.picture.pixels[i], in_metres.pixels[i]) > 0.25f;
    }
    EXPECT_LE(others, kSinglePixels) << "differ from the picture in metres";
    // Clears the structures, as the next unit defines the same names again.
    run_script("flush (structures);");
  };
  for (const ShadowCase &scene : kCases) {
    for (const QdToken method : {qk_zscanline, qk_zbuffer}) {
      // New for each method, so that only units are compared and not one method with another.
      Picture in_metres;
      // 1 must come first, as the others are measured by it. At 0.001 the apple's radius is
      // 0.00004 units and at 100000 the lawn is 80000000 units wide, so a tolerance of fixed size
      // would show up here.
      for (const char *unit : {"1", "0.001", "1000", "100000"}) {
        compare(scene, method, unit, in_metres);
      }
    }
  }
  EXPECT_EQ(reports(), "");
}
