// Wireframes: what output drivers and PostScript files get.
#include <algorithm>
#include <fstream>
#include <set>
#include <sstream>

#include "core/library.h"
#include "meshes.h"
#include "render/lines.h"
#include "render/render.h"
#include "scene/scene.h"
#include "support.h"

namespace qv {
namespace {

// Renders small scenes as wireframes and compares the result with coordinates worked out by hand:
// polylines or pixels handed to a user-defined driver, or a PostScript file. The driver's
// callbacks are plain functions, so they record into one global, g_screen, which the fixture
// resets and the tests read after a render. The view is fixed so that a unit at z = 0 is ten
// pixels and the origin falls on pixel (50, 50). Polylines are kept in the order the driver got
// them, which several tests rely on.
struct SeenLines {
  std::vector<std::pair<int, int>> points;
  bool closed, selected;
  std::string instance, object;
  char axis;  ///< 'x', 'y', 'z' or '-'
};

struct Screen {
  std::vector<SeenLines> lines;
  std::vector<QdColor> colours;
  std::set<std::pair<int, int>> pixels;
  bool wants_axes = false;
  int origin = 1;
};
Screen g_screen;

QdShort accept(QvRenderState *) {
  return 0;
}
QdShort initialize(QvRenderState *) {
  // The last field is taken from g_screen when the device starts, so a test can turn the order of
  // rows round between two renders.
  QvOdConfig config = {101, 101, 1, 0, 0, g_screen.origin};
  Qv_Notify_Of_OD_Config_Change(&config);
  return 0;
}
QdShort take_lines(QvRenderState *, QvPolylineRecord *line) {
  // Points and names are copied, so nothing refers to the record once the callback has returned. A
  // null name becomes an empty string.
  SeenLines seen = {{},
                    line->closed != 0,
                    line->polygon_selected != 0,
                    line->instance_name ? line->instance_name : "",
                    line->object_name ? line->object_name : "",
                    line->axis_x   ? 'x'
                    : line->axis_y ? 'y'
                    : line->axis_z ? 'z'
                                   : '-'};
  for (int i = 0; i < line->count; ++i) {
    seen.points.emplace_back(line->points[i].x, line->points[i].y);
  }
  g_screen.lines.push_back(std::move(seen));
  // The answer goes back to the renderer in the record; when it is true, a picked instance gets
  // its axes drawn after its outline.
  line->answer = g_screen.wants_axes;
  return 0;
}
QdShort take_pixels(QvRenderState *, QdInt x, QdInt row, QdInt, QdInt) {
  g_screen.pixels.emplace(x, row);
  return 0;
}
QdShort take_colour(QvRenderState *, const QdColor *colour, QdFloat) {
  g_screen.colours.push_back(*colour);
  return 0;
}

/// The eye is on the z axis at 10 and sees -5 to 5 at z = 0, on 101 x 101 pixels.
class WireframeTest : public LibraryTest {
 protected:
  WireframeTest() {
    // g_screen outlives a test, so settings such as origin 0 and lines from an earlier one have to
    // go first.
    g_screen = {};
    Qv_Output_Driver("screen", qk_userdefined, "host", qk_od_fn_close, accept, qk_od_fn_initialize,
                     initialize, qk_od_fn_drawpolygon, take_lines, qk_od_fn_setforegroundcolor,
                     take_colour, CMDEND);
    SceneOptions &opt = g_scene->opt;
    opt.display_mode = tok::USERDEFINED;
    opt.render_level = tok::WIREFRAME;
    opt.confirm_overwrites = false;
    g_scene->quiet = true;
    g_scene->active_camera->settings.look_from = {0, 0, 10};
  }

  static Instance &add(const char *name, Mesh mesh) {
    Object &object = *add_object(name);
    object.primitives.push_back(std::make_unique<IndexedPolygons>(std::move(mesh)));
    g_scene->defining_object = false;
    Instance &instance = *add_instance(name, name);
    attach_child(tok::INSTANCE, "world", name);
    return instance;
  }
  static Mesh square(float size = 1) {
    // size is half a side: 1 gives corners at -1 and 1, which fall on pixels 40 and 60. Corner
    // indices count from 1.
    return make_mesh({{-size, -size, 0}, {size, -size, 0}, {size, size, 0}, {-size, size, 0}},
                     {{1, 2, 3, 4}});
  }
  static std::vector<SeenLines> render() {
    // Colours and pixels are not cleared and add up over several renders. The lines are returned
    // as a copy, so a test can keep them across the next call.
    g_screen.lines.clear();
    render_world();
    return g_screen.lines;
  }
};
using Points = std::vector<std::pair<int, int>>;

}  // namespace

TEST_F(WireframeTest, DriversGetOutlinesInTheirRows) {
  add("s", square());
  g_scene->surfaces.front().colour = {1, 0, 0, 1};
  const auto lines = render();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_EQ(lines[0].points, (Points{{40, 40}, {60, 40}, {60, 60}, {40, 60}}));
  EXPECT_TRUE(lines[0].closed);
  EXPECT_EQ(lines[0].instance, "s");
  EXPECT_EQ(lines[0].object, "s");
  ASSERT_FALSE(g_screen.colours.empty());
  EXPECT_EQ(g_screen.colours.back().g, 0);
  QvRenderStatistics statistics;
  get_render_statistics(statistics);
  EXPECT_EQ(statistics.lines, 4);

  // Origin 0 counts rows from the top: the lower corners move from row 40 to 100 - 40 = 60.
  g_screen.origin = 0;
  EXPECT_EQ(render().at(0).points, (Points{{40, 60}, {60, 60}, {60, 40}, {40, 40}}));
  EXPECT_EQ(reports(), "");
}

TEST_F(WireframeTest, DriversWithoutLinesGetPixels) {
  QvOutputDriver &record = g_scene->output_drivers.find("screen")->record;
  record.drawpolygon = nullptr;
  record.setpixel = take_pixels;
  add("s", square());
  render();
  // Four sides of 21 pixels share four corners, and the set counts a shared one once: 4 * 21 - 4 =
  // 80.
  EXPECT_EQ(g_screen.pixels.size(), 80u);
  EXPECT_TRUE(g_screen.pixels.contains({40, 50}));
  EXPECT_FALSE(g_screen.pixels.contains({50, 50}));
  EXPECT_EQ(reports(), "");
}

TEST_F(WireframeTest, WhatLeavesTheImageIsCutOff) {
  // Nothing is clipped in space, so a side lies far beyond the range of device points.
  g_scene->opt.boundingbox_clipping = false;
  add("s", make_mesh({{0, 0, 0}, {1e5f, 0, 0}, {1e5f, 1, 0}, {0, 1, 0}}, {{1, 2, 3, 4}}));
  const auto lines = render();
  // The right side would lie at column 50 + 10 * 1e5, so the outline falls into two open pieces:
  // the lower side as far as column 100, and the upper side back from there, which runs on into
  // the left side.
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_EQ(lines[0].points, (Points{{50, 50}, {100, 50}}));
  EXPECT_EQ(lines[1].points, (Points{{100, 60}, {50, 60}, {50, 50}}));
  EXPECT_FALSE(lines[0].closed);
}

TEST_F(WireframeTest, FastMeshesHaveTheSameLines) {
  // Partly in view, with a hole.
  Mesh mesh = make_cube();
  // At z = 1 the eye is 9 away and sees 4.5 to either side, so this corner lies outside the
  // picture.
  mesh[kVertices].data[7] = {9, 9, 1};
  add("cube", mesh);
  // -999 parts the outer loop from the hole, whose corners 5, 7, 6 turn the other way round.
  add("holed", make_mesh({{-2, -2, 0},
                          {-1, -2, 0},
                          {-1, -1, 0},
                          {-2, -1, 0},
                          {-1.8f, -1.8f, 0},
                          {-1.2f, -1.8f, 0},
                          {-1.2f, -1.2f, 0}},
                         {{1, 2, 3, 4, -999, 5, 7, 6}}));
  for (const Code culling : {tok::OFF, tok::BACK, tok::FRONT}) {
    g_scene->opt.culling = culling;
    std::vector<Points> seen[2];
    QvRenderStatistics statistics[2];
    for (const bool fast : {false, true}) {
      g_scene->opt.fast_wireframe = fast;
      for (const SeenLines &lines : render()) seen[fast].push_back(lines.points);
      get_render_statistics(statistics[fast]);
    }
    // Two empty lists would be equal too, so some outlines have to be there before the comparison
    // means anything.
    EXPECT_GE(seen[0].size(), 2u);
    EXPECT_EQ(seen[0], seen[1]) << culling;
    EXPECT_EQ(statistics[0].lines, statistics[1].lines);
    EXPECT_EQ(statistics[0].polygons, statistics[1].polygons);
  }
}

TEST_F(WireframeTest, SelectedPolygonsAreDrawnLast) {
  g_scene->opt.fast_wireframe = true;
  Mesh mesh = make_cube();
  mesh.selected = {0, 1, 0, 0, 1, 0};
  add("cube", mesh);
  std::string order;
  for (const SeenLines &lines : render()) order += lines.selected ? 's' : '-';
  EXPECT_EQ(order, "----ss");
}

TEST_F(WireframeTest, BoxesStandForGeometry) {
  g_scene->opt.show_bounding_boxes = true;
  add("cube", make_cube()).master->bounding_box = {{-1, -1, -1}, {1, 1, 1}};
  // The eye sees only the front of it: the sides turn away from the z axis.
  const auto lines = render();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_EQ(lines[0].points.size(), 4u);
}

TEST_F(WireframeTest, SelectedInstancesShowTheirAxes) {
  Instance &instance = add("s", square());
  instance.axes = kInitialAxes;
  instance.axes.axes_valid = instance.axes.origin_valid = 1;
  g_screen.wants_axes = true;
  EXPECT_EQ(render().size(), 1u);
  Qv_Pick(qk_method, qk_byinstancename, "s", CMDEND);
  const auto lines = render();
  // Record 0 is the outline and the axes follow, x before y, both a unit long: ten pixels to the
  // right or up from (50, 50).
  ASSERT_GT(lines.size(), 4u);
  EXPECT_EQ(lines[1].axis, 'x');
  EXPECT_EQ(lines[1].points, (Points{{50, 50}, {60, 50}}));
  EXPECT_EQ(lines[2].points, (Points{{50, 50}, {50, 60}}));
  EXPECT_EQ(std::ranges::count(lines, 'y', &SeenLines::axis), 9);

  // Moves the axes 50 units to the right, near column 550 of a picture that ends at 100, so the
  // outline is left alone.
  instance.axes.frame.m[3][0] = 50;
  EXPECT_EQ(render().size(), 1u);
}

TEST_F(WireframeTest, NormalsAreShownAsLines) {
  g_scene->opt.show_normals = true;
  g_scene->opt.normal_colour = {0, 1, 0, 1};
  Mesh mesh = square();
  mesh[kNormals].data = {{1, 0, 0}};
  // The four corners share one normal along x. A line ten pixels long starts at each corner, and
  // the outline comes as the fifth record.
  mesh[kNormals].indices = {1, 1, 1, 1};
  add("s", mesh);
  const auto lines = render();
  ASSERT_EQ(lines.size(), 5u);
  EXPECT_EQ(lines[0].points, (Points{{40, 40}, {50, 40}}));
  EXPECT_EQ(lines[4].points.size(), 4u);
}

TEST_F(WireframeTest, DashesAndEndsOfLines) {
  const auto drawn = [](QvDevicePoint from, QvDevicePoint to, int dash) {
    Points pixels;
    draw_line_2d(from, to, dash, [&](QvDevicePoint p) { pixels.emplace_back(p.x, p.y); });
    return pixels;
  };
  // Columns go up by one and rows are rounded: 0.4, 0.8, 1.2 and 1.6 become 0, 1, 1 and 2. Both
  // ends are drawn.
  EXPECT_EQ(drawn({0, 0}, {5, 2}, 0), (Points{{0, 0}, {1, 0}, {2, 1}, {3, 1}, {4, 2}, {5, 2}}));
  EXPECT_EQ(drawn({3, 3}, {3, 3}, 0), (Points{{3, 3}}));
  std::string row(20, ' ');
  // The line runs from right to left, and 19 - x puts its pixels in drawing order: a dash starts
  // at the first end, four on and four off.
  for (const auto &[x, y] : drawn({19, 0}, {0, 0}, 4)) row[19 - x] = '#';
  EXPECT_EQ(row, "####    ####    ####");
  EXPECT_EQ(drawn({0, 0}, {0, 5}, 4).size(), 6u);
}

TEST_F(WireframeTest, PostScriptIsWholeAndInItsPlace) {
  SceneOptions &opt = g_scene->opt;
  opt.display_mode = tok::POSTSCRIPT;
  opt.device_file_name = path("picture.eps");
  // At -1 by -1 the picture fills 540 by 720 points. At 400 by 200 it keeps the width and gets a
  // height of 540 * 200 / 400 = 270, so its top edge is at 36 + 270 = 306.
  const struct {
    int width, height;
    int page[4], square[4];  // boxes in points
  } kCases[] = {{-1, -1, {36, 36, 576, 756}, {36, 36, 576, 756}},
                {400, 200, {36, 36, 576, 306}, {36, 36, 576, 306}}};
  // Just inside the view of -5 to 5, so no side is cut off; the gap is less than a tenth of a
  // point on paper.
  add("s", square(4.999f));
  for (const auto &test : kCases) {
    opt.resolution_x = static_cast<int16_t>(test.width);
    opt.resolution_y = static_cast<int16_t>(test.height);
    render();
    EXPECT_EQ(reports(), "");
    std::stringstream text;
    text << std::ifstream(path("picture.eps")).rdbuf();
    std::ostringstream box;
    box << "%%BoundingBox:";
    for (const int edge : test.page) box << ' ' << edge;
    EXPECT_TRUE(text.str().starts_with("%!PS-Adobe-2.0 EPSF-2.0\n%%Filename: "));
    EXPECT_NE(text.str().find(box.str() + '\n'), std::string::npos) << text.str();

    ASSERT_TRUE(has_program("gs"));
    // Ghostscript's bbox device writes the box of what is really painted to the error stream,
    // hence 2>.
    const std::string command =
        "gs -q -dBATCH -dNOPAUSE -sDEVICE=bbox " + path("picture.eps") + " 2> " + path("box");
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::ifstream seen(path("box"));
    std::string label;
    ASSERT_TRUE(seen >> label) << command;
    for (const int edge : test.square) {
      int found = 0;
      seen >> found;
      EXPECT_NEAR(found, edge, 1);
    }
  }
}

TEST_F(WireframeTest, MissingPrologueIsFatal) {
  Qv_Set_Environment("QX_PS_PROLOGUE_FILE", "nothing.pro");
  g_scene->opt.display_mode = tok::POSTSCRIPT;
  g_scene->opt.device_file_name = path("picture.eps");
  EXPECT_THROW(render_world(), FatalReport);
  EXPECT_EQ(reports(), "ERR_FILE_OPEN_READ");
}

}  // namespace qv
