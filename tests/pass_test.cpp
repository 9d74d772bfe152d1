// What a render pass draws, and how it ends.
#include "render/pass.h"

#include <csetjmp>

#include "core/report.h"
#include "geometry/polygon.h"
#include "recording_method.h"
#include "render/render.h"
#include "screen.h"

namespace qv {
namespace {

// Builds scenes from the library's own structures and reads back what the recording method in
// g_host was handed. A scene is thus checked by instance names and eye coordinates, not by pixels.
class RenderPassTest : public PassTest {
 protected:
  /// An object of one triangle around the origin, which faces the eye.
  static Object &triangle(const char *name) {
    Object &object = *add_object(name);
    add_triangle(object);
    // The definition is closed by hand, as no command does it here.
    g_scene->defining_object = false;
    return object;
  }
  // The reference stays good when more primitives are added, since the object holds pointers and
  // the primitive itself doesn't move.
  static Primitive &add_triangle(Object &object) {
    auto polygon = std::make_unique<Polygon>();
    for (const QdVector &v : {QdVector{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}}) polygon->add_vertex(v);
    return *object.primitives.emplace_back(std::move(polygon));
  }
  // A null parent leaves the instance out of the tree, where render_world doesn't find it. The x
  // offset goes in the last row of the matrix, as points are row vectors.
  static Instance &place(const char *name, const char *object, const char *parent = "world",
                         float x = 0) {
    Instance &instance = *add_instance(object, name);
    instance.matrix.m[3][0] = x;
    if (parent) attach_child(tok::INSTANCE, parent, name);
    return instance;
  }
  /// An instance that can have children.
  static Instance &place_node(const char *name, float x) {
    // Has no object, so it adds its matrix to its children's but shows up in no list of drawn
    // names.
    Instance &node = *create_null_instance(name);
    node.matrix.m[3][0] = x;
    attach_child(tok::INSTANCE, "world", name);
    return node;
  }
  /// The instances of the polygons seen since the last call.
  static std::string drawn() {
    // Empties the record as it reads it. Checks on g_host.polygons or first_x therefore have to
    // come before this call.
    std::string names;
    for (const SeenPolygon &polygon : std::exchange(g_host.polygons, {})) {
      names += polygon.instance + ' ';
    }
    return names;
  }
  // The first vertex of the triangle has x = -1, so an instance moved by 1 answers 0.
  static float first_x(size_t polygon) { return g_host.polygons.at(polygon).eye[0].x; }
};

}  // namespace

TEST_F(RenderPassTest, DrawsTheTreeWithItsMatrices) {
  triangle("t");
  place("a", "t", "world", 1);
  place_node("node", 1);
  place("b", "t", "node", 2);
  place("loose", "t", nullptr);
  render_world();
  ASSERT_EQ(g_host.polygons.size(), 2u);
  EXPECT_NEAR(first_x(0), 0, 1e-5f);
  // The matrices add up along the tree: -1 + 1 for the node + 2 for b = 2.
  EXPECT_NEAR(first_x(1), 2, 1e-5f);
  EXPECT_EQ(drawn(), "a b ");
  EXPECT_EQ(g_host.finished, 1);
  EXPECT_FALSE(running_pass());

  // Starting at b still applies the node's matrix, so x is 2 as before.
  render_instance_subtree("b");
  EXPECT_NEAR(first_x(0), 2, 1e-5f);
  EXPECT_EQ(drawn(), "b ");
  render_instance_subtree("nobody");
  EXPECT_EQ(reports(), "ERR_FIND_INST");
  // The unknown name was refused before a pass began: the two starts are those of the world and of
  // b.
  EXPECT_EQ(g_host.starts, 2);
}

TEST_F(RenderPassTest, LeavesOutWhatIsHiddenOutOfViewOrNotSelected) {
  // The box is set by hand; the pass judges by it whether an instance is in view.
  triangle("t").bounding_box = {{-1, -1, 0}, {1, 1, 0}};
  place("a", "t").selected = true;
  place("b", "t").hidden = true;
  place_node("node", 0).selected = true;
  place("c", "t", "node");
  // Far lies wholly outside and is dropped. Border, at 5, is partly in view: it is drawn, but
  // marked as not inside, so its polygons still need clipping.
  place("far", "t", "world", 50);
  place("border", "t", "world", 5);
  render_world();
  ASSERT_EQ(g_host.polygons.size(), 3u);
  EXPECT_TRUE(g_host.polygons[0].inside_view);
  EXPECT_FALSE(g_host.polygons[1].inside_view);
  // The child c comes after border, although its node was placed first.
  EXPECT_EQ(drawn(), "a border c ");
  render_world_selected();
  // Selecting the node selects c below it. The next full pass shows that the restriction ends with
  // its own pass.
  EXPECT_EQ(drawn(), "a c ");
  render_world();
  EXPECT_EQ(drawn(), "a border c ");

  // An extruded polygon reaches out of its box, so the box decides nothing.
  Surface &thick = g_scene->surfaces.add("thick");
  thick.render_model.emplace().extrude.enabled = true;
  // The switch stands behind the triangle in the list and so doesn't colour it, yet it changes how
  // the whole object's box is treated.
  g_scene->objects.find("t")->primitives.push_back(std::make_unique<SurfaceSwitch>(&thick));
  render_world();
  EXPECT_FALSE(g_host.polygons.at(0).inside_view);
}

TEST_F(RenderPassTest, SurfacesAndMatricesOfPrimitives) {
  Object &object = triangle("t");
  Surface &red = g_scene->surfaces.add("red");
  Surface &own = g_scene->surfaces.add("own");
  QdMatrix shifted = kIdentity;
  shifted.m[3][0] = 3;
  // Moves this one triangle by 3 within the object; the triangle after it must be back at the
  // object's own place.
  add_triangle(object).matrix = shifted;
  object.primitives.push_back(std::make_unique<SurfaceSwitch>(&red));
  add_triangle(object);
  place("a", "t").surface = &own;
  place("b", "t");
  render_world();
  std::string surfaces;
  for (const SeenPolygon &polygon : g_host.polygons) surfaces += polygon.surface + ' ';
  // The instance's surface holds until the switch to red. The second instance starts from the
  // default again, so the switch doesn't leak from one instance to the next.
  EXPECT_EQ(surfaces, "own own red default default red ");
  // -1 + 3 = 2 for the moved triangle, and -1 again for the next.
  EXPECT_NEAR(first_x(1), 2, 1e-5f);
  EXPECT_NEAR(first_x(2), -1, 1e-5f);
}

TEST_F(RenderPassTest, DisplayIgnoresTheHierarchy) {
  triangle("t");
  place("a", "t", nullptr, 1);
  create_null_instance("node")->matrix.m[3][0] = 5;  // not below "world", which would ask back
  place("b", "t", "node", 2);
  g_scene->groups.add("g").members.append(*g_scene->instances.find("b"));
  g_scene->groups.add("empty");
  display_all_with_show_check();
  // Only b's own offset counts: -1 + 2 = 1. With the node's 5 it would be 6. Instance a is drawn
  // although it has no parent.
  EXPECT_NEAR(first_x(1), 1, 1e-5f);
  EXPECT_EQ(drawn(), "a b ");
  display_instance(*g_scene->instances.find("a"));
  EXPECT_EQ(drawn(), "a ");
  display_group(*g_scene->groups.find("g"));
  EXPECT_EQ(drawn(), "b ");
  display_group(*g_scene->groups.find("empty"));
  EXPECT_EQ(reports(), "ERR_GRP_DISP");
}

TEST_F(RenderPassTest, AnAreaIsAPictureOfItsOwn) {
  triangle("t");
  place("a", "t");
  // The corners are fractions of the full 640 by 480 picture, so 0.25 to 0.75 gives 320 by 240.
  const auto area = [](float x0, float y0, float x1, float y1) {
    const float crop[] = {x0, y0, x1, y1};
    display_area(crop);
  };
  area(0.25f, 0.25f, 0.75f, 0.75f);
  EXPECT_EQ(g_host.width, 320);
  EXPECT_EQ(g_host.height, 240);
  EXPECT_EQ(g_host.polygons.size(), 1u);
  area(0.7f, 0, 1, 1);
  EXPECT_EQ(g_host.polygons.size(), 1u);  // it is elsewhere
  // An area without width starts no pass, so the count stays at the two before it.
  area(0.5f, 0, 0.5f, 1);
  EXPECT_EQ(g_host.starts, 2);
  // 0.0005 of 640 is about a third of a pixel, which is rounded up to one.
  area(0.5f, 0, 0.5005f, 1);
  EXPECT_EQ(g_host.width, 1);
  EXPECT_EQ(g_host.height, 480);
}

TEST_F(RenderPassTest, AnyWayOutOfAPassLeavesTheNextOneRight) {
  triangle("t");
  place("a", "t");
  place("b", "t");
  const float crop[] = {0, 0, 1, 1};
  const auto expect_next_is_right = [&] {
    // Resets the counts and also removes the hooks, which would otherwise break off this pass too.
    g_host = {};
    render_world();
    EXPECT_EQ(drawn(), "a b ");
    EXPECT_EQ(g_host.finished, 1);
    EXPECT_EQ(g_host.width, 640);
    EXPECT_EQ(reports(), "");
  };

  // A fatal report out of the method, whose handler throws.
  g_host.on_polygon = [] { report(Severity::fatal, "FATAL_USER_ABORT", "a test"); };
  EXPECT_THROW(display_area(crop), FatalReport);
  EXPECT_FALSE(running_pass());
  // The method is told of the end even though an exception cut the pass short.
  EXPECT_EQ(g_host.ends, 1);
  EXPECT_EQ(reports(), "FATAL_USER_ABORT");
  expect_next_is_right();

  // An exception of a foreign type has to pass through unchanged and leave no running pass behind.
  g_host.on_polygon = [] { throw 1; };
  EXPECT_THROW(display_area(crop), int);
  EXPECT_FALSE(running_pass());
  expect_next_is_right();

#ifndef __SANITIZE_ADDRESS__
  // A host written in C jumps. The few lists of the tree walk are lost then, which the sanitizer
  // takes for a fault.
  static std::jmp_buf way_out;
  // The jump skips the destructors on its way, so the pass can't rely on them to clean up; the
  // next pass has to start right all the same. The buffer is static because the hook captures
  // nothing.
  g_host.on_poll = [](QdInt *) { std::longjmp(way_out, 1); };
  if (setjmp(way_out) == 0) {
    render_world();
    // Reached if the pass returns normally, which would mean that the hook was not polled.
    ADD_FAILURE();
  }
  expect_next_is_right();
#endif
}

TEST_F(RenderPassTest, AnotherPassCanRunWithinOne) {
  // Keeps one flag per row: whether column 5 is covered. The request owns the target, so the flags
  // live outside it, where the test can read them afterwards.
  struct Memory : ImageTarget {
    explicit Memory(std::vector<bool> &rows) : rows(rows) {}
    void row(int row, int, const QvRgba *line) override {
      // Grows to fit whichever row arrives, so the order of rows doesn't matter. A null line
      // counts as empty.
      rows.resize(std::max<size_t>(rows.size(), row + 1));
      rows[row] = line && line[5].a > 0;
    }
    std::vector<bool> &rows;
  };
  triangle("t");
  place("a", "t");
  place("b", "t").surface = &g_scene->surfaces.add("glass");
  static std::vector<bool> rows;
  rows.clear();
  g_host.on_polygon = [] {
    // The hook runs for each polygon of the outer pass; rows already filled mean that the inner
    // pass has been made.
    if (!rows.empty()) return;
    const QvRenderState before = g_render_state;
    Qv_Reset_User_Interrupt_Handler();  // the z-buffer itself draws this one
    PassRequest request;
    // With 11 by 11 samples, row 5 and column 5 are the middle, where the triangle lies.
    request.options.resolution_x = request.options.resolution_y = 11;
    request.camera.emplace().look_from = {0, 0, 5};
    request.camera->window_width = request.camera->window_height = 2;
    request.target = std::make_unique<Memory>(rows);
    request.leaves_out = [](const Instance &instance) { return instance.name == "b"; };
    EXPECT_TRUE(render_pass(std::move(request)));
    // Has to be set again before the outer pass goes on, or its remaining polygons would not be
    // recorded.
    Qv_Set_User_Interrupt_Handler(take_part_in_pass);
    EXPECT_EQ(g_render_state.x_resolution, before.x_resolution);
  };
  render_world();
  EXPECT_EQ(rows.size(), 11u);
  EXPECT_TRUE(rows[5]);
  EXPECT_EQ(drawn(), "a b ");
  EXPECT_EQ(g_host.finished, 1);
  EXPECT_EQ(reports(), "");
}

TEST_F(RenderPassTest, CountsWhatItHasDone) {
  triangle("t");
  place("a", "t");
  place("border", "t", "world", 5);
  render_world();
  QvRenderStatistics statistics;
  get_render_statistics(statistics);
  // Both instances share one object, but its triangle counts once for each.
  EXPECT_EQ(statistics.polygons, 2);
  EXPECT_GE(statistics.max_vertices, 3);
  EXPECT_EQ(statistics.lines, 0);
}

TEST_F(RenderPassTest, ReportsAMethodThatThereIsNot) {
  // A valid token, but not one that names a rendering method. It is reported and no pass starts.
  g_scene->opt.render_level = tok::SPHERE;
  render_world();
  EXPECT_EQ(reports(), "ERR_RENDER_LEVEL");
  EXPECT_EQ(g_host.starts, 0);
}

TEST_F(RenderPassTest, RayTracingFindsTheBoxesAndShowsTheBackground) {
  Qv_Reset_User_Interrupt_Handler();  // the method draws itself
  Screen screen(7, 7);
  g_scene->opt.render_level = tok::RAYTRACE;

  triangle("t");
  create_null_object("holder");
  place("part", "t", nullptr, 3);
  attach_child(tok::OBJECT, "holder", "part");
  Instance &one = place("one", "holder", "world", 10);
  Instance &two = place("two", "holder", "world", 20);
  Instance &node = place_node("node", 10);
  Instance &child = place("child", "t", "node", 100);
  render_world();
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(screen.rows.size(), 7u);
  // The holder has no primitives of its own, just the instance "part", so its boxes come from the
  // children.
  EXPECT_TRUE(one.raytrace->no_primitives);
  // The part spans 3 - 1 to 3 + 1, that is 2 to 4; moved by 20 the box begins at 22. For the other
  // instance, moved by 10, it ends at 14.
  EXPECT_EQ(two.raytrace->total_box->minimum.x, 22);
  EXPECT_EQ(one.raytrace->master_children_box->maximum.x, 14);
  // The node's 10 and the child's 100 make 110, and the triangle reaches 1 further. The child's
  // prepared matrix holds the full 110.
  EXPECT_EQ(node.raytrace->total_box->maximum.x, 111);
  EXPECT_EQ(child.raytrace->matrix.m[3][0], 110);

  // What is prepared again owes nothing to the boxes of before.
  child.matrix.m[3][0] = 0;
  render_world();
  // 10 + 0 + 1. Had the old box been merged in, this would still be 111.
  EXPECT_EQ(node.raytrace->total_box->maximum.x, 11);
  render_instance_subtree("two");
  EXPECT_TRUE(two.raytrace);
  EXPECT_EQ(one.raytrace->matrix.m[3][0], 0);  // what was prepared of the others is gone
}

}  // namespace qv
