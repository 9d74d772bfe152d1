/*
 * Builds small trees of instances and objects by name and checks what attaching, detaching,
 * renaming, copying and linking do to them. Most tests follow one pattern: set up a tree, run a
 * command, then compare the tree written out as text and the labels of the errors reported. Asking
 * for the reports also clears them, so each comparison covers what happened since the one before.
 * All of it works on the shared g_scene. The last test repeats the main operations on a hundred
 * thousand instances, to catch work that grows too fast.
 */
#include "scene/hierarchy.h"

#include <ctime>

#include "commands/entities.h"
#include "scene/scene.h"
#include "scene/walk.h"
#include "support.h"

using namespace qv;

namespace {

/// Objects "shape", with a primitive, and "holder", without.
class HierarchyTest : public LibraryTest {
 protected:
  HierarchyTest() {
    add_object("shape");
    // The primitive goes to the object being defined, so this has to follow add_object("shape")
    // directly.
    add_primitive<Primitive>(tok::SPHERE);
    create_null_object("holder");
    red = &g_scene->surfaces.add("red");
  }

  static void attach(const char *child, const char *parent) {
    // The arguments change places here: attach() takes the child first, attach_child() the parent.
    // A failed ASSERT leaves just this helper, and the calling test carries on.
    ASSERT_TRUE(attach_child(tok::INSTANCE, parent, child));
  }

  /// The tree below a node: "a(b c) d".
  static std::string tree(const HierarchyNode &node) {
    std::string text;
    for (const Instance *child : node.children) {
      // Printing a tree also checks the links upwards, so a child listed below one node but
      // pointing to another fails here. Masters are not followed: what hangs below an object does
      // not show up under its instances.
      EXPECT_EQ(child->parent, &node);
      if (!text.empty()) text += ' ';
      text += child->name;
      if (!child->children.empty()) text += "(" + tree(*child) + ")";
    }
    return text;
  }
  static std::string tree(const char *instance) { return tree(*find_instance(instance)); }

  Surface *red;
};

TEST_F(HierarchyTest, GeometryComesFirstAndInTheOrderOfNames) {
  create_null_instance("e2");
  create_null_instance("e1");
  for (const char *name : {"b", "d", "a", "c"}) add_instance("shape", name);
  add_instance("holder", "bb");
  for (const char *name : {"e2", "b", "d", "a", "e1"}) attach(name, "world");
  // Instances with a primitive are sorted by name; empty ones follow in the order they were
  // attached, so e2 stays ahead of e1.
  EXPECT_EQ(tree("world"), "a b d e2 e1");

  // Sorted in by its name, and from there on the end of the sorted children.
  attach("bb", "world");
  attach("c", "world");
  // "c" would sort after "bb", but the search for its place stops at the first child without
  // geometry. Once bb is gone, c lands between b and d as usual.
  EXPECT_EQ(tree("world"), "a b c bb d e2 e1");

  detach_child("bb");
  detach_child("c");
  attach("c", "world");
  EXPECT_EQ(tree("world"), "a b c d e2 e1");

  rename_any(tok::INSTANCE, "a", "cc");
  rename_any(tok::INSTANCE, "e2", "x");
  // A new name moves a sorted child to its new place, a to cc behind c, while an empty instance
  // keeps its place, as x does.
  EXPECT_EQ(tree("world"), "b c cc d x e1");
  detach_child("cc");
  EXPECT_EQ(tree("world"), "b c d x e1");
  EXPECT_EQ(reports(), "");
}

TEST_F(HierarchyTest, RefusedAttachmentsChangeNothing) {
  for (const char *name : {"top", "middle", "bottom", "free"}) create_null_instance(name);
  add_instance("shape", "ball");
  add_instance("holder", "held");
  create_null_object("holder2");
  add_instance("holder2", "held2");
  attach("top", "world");
  attach("middle", "top");
  attach("held", "middle");
  // What is below the master is below its instance: held contains bottom, which contains held2.
  ASSERT_TRUE(attach_child(tok::OBJECT, "holder", "bottom"));
  attach("held2", "bottom");
  // top must have no parent for the cases below, as an attached child is refused for that reason
  // alone. It still contains middle, held and, through the master of held, bottom and held2.
  detach_child("top");
  const std::string before = tree("world") + tree("top");

  // The loops go through masters too. Putting top below bottom would close the circle top, middle,
  // held, holder, bottom, top. With holder2 it would run over held2, an instance of that object
  // found inside top.
  const struct {
    Code kind;
    const char *parent, *child, *label;
  } cases[] = {
      {tok::INSTANCE, "top", "world", "ERR_CHILD_WORLD"},
      {tok::INSTANCE, "top", "none", "ERR_FIND_CHILD"},
      {tok::INSTANCE, "none", "top", "ERR_FIND_PARENT_INST"},
      {tok::OBJECT, "top", "free", "ERR_FIND_PARENT_OBJ"},
      {tok::INSTANCE, "top", "bottom", "ERR_CHILD_ALR_ATTACHED"},
      {tok::INSTANCE, "top", "top", "ERR_ATTACH_INST_ERR"},
      {tok::INSTANCE, "ball", "top", "ERR_ATTACH_EMPTY_INST"},
      {tok::OBJECT, "shape", "top", "ERR_ATTACH_EMPTY_OBJ"},
      {tok::INSTANCE, "middle", "top", "ERR_ATTACH_PARENT_LOOP1"},
      {tok::INSTANCE, "bottom", "top", "ERR_ATTACH_PARENT_LOOP1"},
      {tok::OBJECT, "holder", "top", "ERR_ATTACH_PARENT_LOOP2"},
      {tok::OBJECT, "holder2", "top", "ERR_ATTACH_PARENT_LOOP2"},
  };
  for (const auto &c : cases) {
    EXPECT_FALSE(attach_child(c.kind, c.parent, c.child));
    EXPECT_EQ(reports(), c.label) << c.child << " below " << c.parent;
  }
  EXPECT_EQ(tree("world") + tree("top"), before);

  // An instance cannot hang below its own master, which would then contain itself.
  add_instance("holder", "held again");
  EXPECT_FALSE(attach_child(tok::OBJECT, "holder", "held again"));
  EXPECT_EQ(reports(), "ERR_ATTACH_OBJECT_ERR");
  EXPECT_FALSE(detach_child("top"));
  EXPECT_EQ(reports(), "ERR_CHILD_NOT_ATT");
}

TEST_F(HierarchyTest, ReattachingKeepsPlaceAndSurface) {
  for (const char *name : {"left", "right"}) {
    create_null_instance(name);
    attach(name, "world");
  }
  Instance *ball = add_instance("shape", "ball");
  attach("ball", "left");
  find_instance("left")->surface = red;
  make_translate_matrix(find_instance("left")->matrix, {1, 2, 3}, false);
  make_scale_matrix(find_instance("right")->matrix, {2, 4, 8}, false);
  make_translate_matrix(ball->matrix, {10, 0, 0}, false);
  QdMatrix before, after;
  get_instance_world_matrix(*ball, before);

  Qv_Reattach(qk_instance, "ball", qk_instance, "right", CMDEND);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(tree("world"), "left right(ball)");
  get_instance_world_matrix(*ball, after);
  // The world matrix must survive the move. The ball is at (11, 2, 3) below left; below right,
  // which scales by (2, 4, 8), its own translation has to become (5.5, 0.5, 0.375).
  for (int i = 0; i < 16; ++i) EXPECT_FLOAT_EQ(after.m[i / 4][i % 4], before.m[i / 4][i % 4]);
  // The ball had inherited red from left. As right has no surface, the ball gets red as its own to
  // keep its look.
  EXPECT_TRUE(ball->surface == red);

  // A refusal comes before any change.
  Qv_Reattach(qk_instance, "right", qk_instance, "ball", CMDEND);
  Qv_Reattach(qk_instance, "ball", qk_object, "shape", CMDEND);
  EXPECT_EQ(reports(), "ERR_ATTACH_EMPTY_INST ERR_ATTACH_OBJECT_ERR");
  EXPECT_EQ(tree("world"), "left right(ball)");
  // Still the value from the first move, 11 / 2, so the refused calls did not touch the matrix.
  EXPECT_FLOAT_EQ(ball->matrix.m[3][0], 5.5f);
}

TEST_F(HierarchyTest, RenamingKeepsNamesUniquePerKind) {
  create_null_instance("one");
  create_null_instance("two");
  EXPECT_FALSE(rename_any(tok::INSTANCE, "one", "two"));
  EXPECT_FALSE(rename_any(tok::INSTANCE, "none", "three"));
  EXPECT_FALSE(rename_any(tok::INSTANCE, "world", "earth"));
  EXPECT_FALSE(rename_any(tok::SURFACE, kInheritedSurface, "mine"));
  EXPECT_EQ(reports(), "ERR_EXISTS_INST ERR_FIND_INST ERR_RENAME_WORLD ERR_RENAME_DEFSURF");
  EXPECT_FALSE(create_null_instance("one"));
  EXPECT_FALSE(add_object("shape"));
  EXPECT_EQ(reports(), "ERR_EXISTS_INST ERR_EXISTS_OBJ");

  EXPECT_TRUE(rename_any(tok::INSTANCE, "one", "shape")) << "the name of an object is free here";
  EXPECT_FALSE(g_scene->instances.find("one"));
  EXPECT_EQ(find_instance("shape")->name, "shape");
  // A sphere is no kind that has names. This is a fatal report, which the test sees as an
  // exception.
  EXPECT_THROW(rename_any(tok::SPHERE, "one", "two"), FatalReport);
}

TEST_F(HierarchyTest, ACopyTakesSettingsAndPlace) {
  Instance *ball = add_instance("shape", "ball");
  attach("ball", "world");
  ball->surface = red;
  ball->hidden = true;
  ball->matrix.m[3][1] = 7;
  ball->projection = std::make_unique<TextureProjection>();
  change_disabled_light(*ball, "defaultambient", tok::SPECULAR_COMP, false);

  copy_instance("ball", "copy");
  const Instance *copy = find_instance("copy");
  EXPECT_EQ(tree("world"), "ball copy");
  EXPECT_EQ(copy->master->instances.size(), 2u);
  // Assigning a surface counts as a use, so ball and copy make two. The count has to follow every
  // copy and removal.
  EXPECT_EQ(red->users, 2);
  EXPECT_TRUE(copy->hidden && copy->projection);
  EXPECT_EQ(copy->matrix.m[3][1], 7);
  ASSERT_EQ(copy->disabled_lights.size(), 1u);
  EXPECT_FALSE(copy->disabled_lights[0].specular);

  // Onto an instance with a place and children of its own.
  for (const char *name : {"old", "child"}) create_null_instance(name);
  attach("old", "world");
  attach("child", "old");
  copy_instance("ball", "old");
  // old was an empty instance. It now has geometry and is sorted by name behind copy; its former
  // child still exists but has lost its parent.
  EXPECT_EQ(tree("world"), "ball copy old");
  EXPECT_FALSE(find_instance("child")->parent);
  EXPECT_EQ(reports(), "");

  copy_instance("ball", "ball");
  copy_instance("world", "copy");
  EXPECT_EQ(reports(), "ERR_COPY_INST ERR_COPY_WRLD");
}

TEST_F(HierarchyTest, ChildrenAreCopiedAsATree) {
  for (const char *name : {"source", "a", "b", "target"}) create_null_instance(name);
  add_instance("shape", "ball");
  attach("a", "source");
  attach("b", "a");
  attach("ball", "a");
  attach("target", "world");

  copy_instance_children("source", "target");
  // Each copy gets a free name made from the old one and a number. ball#2 stands ahead of b#2
  // although it was attached later, because it has geometry.
  EXPECT_EQ(tree("target"), "a#2(ball#2 b#2)");
  EXPECT_EQ(tree("source"), "a(ball b)");

  // Below its own source, the destination is no part of what is copied.
  create_null_instance("inner");
  attach("inner", "b");
  // inner lies inside the tree being copied: source, a, b, inner. Leaving it out of the copy keeps
  // the copying from feeding on its own result, so b#3 has no children.
  copy_instance_children("source", "inner");
  EXPECT_EQ(tree("source"), "a(ball b(inner(a#3(ball#3 b#3))))");
  EXPECT_EQ(reports(), "");

  // A refusal must come before the first copy is made, or stray instances would be left behind.
  const size_t count = g_scene->instances.size();
  copy_instance_children("source", "ball");
  copy_instance_children("source", "source");
  copy_instance_children("world", "target");
  EXPECT_EQ(reports(), "ERR_ATTACH_EMPTY_INST ERR_COPY_CHILD ERR_COPY_WRLD2");
  EXPECT_EQ(g_scene->instances.size(), count);
}

TEST_F(HierarchyTest, SurfaceLinksAreCounted) {
  Surface *blue = &g_scene->surfaces.add("blue");
  create_null_instance("one");
  Qv_Surfacelink(qk_surface, "red", qk_instance, "one", CMDEND);
  Qv_Surfacelink("surface", "red", "object", "shape", CMDEND);
  EXPECT_EQ(red->users, 2);
  Qv_Surfacelink(qk_surface, "blue", qk_instance, "one", CMDEND);
  EXPECT_EQ(red->users, 1);
  EXPECT_EQ(blue->users, 1);
  // A null name and an empty one both remove the link, and with it the use that was counted.
  Qv_Surfacelink(qk_surface, nullptr, qk_instance, "one", CMDEND);
  Qv_Surfacelink(qk_surface, "", qk_object, "shape", CMDEND);
  EXPECT_EQ(red->users + blue->users, 0);
  EXPECT_EQ(reports(), "");

  Qv_Surfacelink(qk_surface, kInheritedSurface, qk_object, "shape", CMDEND);
  Qv_Surfacelink(qk_surface, "red", qk_light, "shape", CMDEND);
  Qv_Surfacelink(qk_color, "red", qk_object, "shape", CMDEND);
  // A surplus argument in place of CMDEND refuses the whole call: the count of red stays at 0.
  Qv_Surfacelink(qk_surface, "red", qk_object, "shape", qk_object, CMDEND);
  EXPECT_EQ(reports(), "ERR_MARKER_ASSIGN ERR_WRONG_TOKEN_2 ERR_WRONG_TOKEN ERR_CMDEND_EXPECTED2");
  EXPECT_EQ(red->users, 0);

  // In a definition: the object's own surface first, then switches between its primitives.
  Object *object = add_object("new");
  // While the object has no primitives, a later surface replaces the earlier one, so red is
  // released again. After the sphere, red is appended as an entry of its own and blue remains the
  // object's surface: one use each, two in total.
  set_object_surface(*red);
  set_object_surface(*blue);
  EXPECT_TRUE(object->surface == blue && object->primitives.empty());
  add_primitive<Primitive>(tok::SPHERE);
  set_object_surface(*red);
  EXPECT_EQ(object->primitives.back()->kind, tok::SURFACE);
  EXPECT_EQ(red->users + blue->users, 2);
}

TEST_F(HierarchyTest, CamerasHangOnEmptyInstances) {
  create_null_instance("arm");
  create_null_instance("leg");
  add_instance("shape", "ball");
  // A reference to the field itself, so the checks below see each change of it without asking
  // again.
  const auto &attached = g_scene->active_camera->settings.attached_instance;
  Qv_Attach(qk_camera, "default", qk_instance, "arm", CMDEND);
  Qv_Attach(qk_camera, "default", qk_instance, "leg", CMDEND);
  // Attaching again moves the camera from arm to leg without a report; no detaching is needed in
  // between.
  EXPECT_EQ(attached, find_instance("leg"));
  EXPECT_EQ(reports(), "");
  Qv_Attach(qk_camera, "default", qk_instance, "ball", CMDEND);
  Qv_Attach(qk_camera, "default", qk_object, "shape", CMDEND);
  Qv_Attach(qk_surface, "red", qk_instance, "arm", CMDEND);
  Qv_Attach(qk_instance, "arm", qk_camera, "default", CMDEND);
  EXPECT_EQ(reports(),
            "ERR_ATTACH_CAM_EMPTY_INST ERR_WRONG_TOKEN ERR_WRONG_TOKEN_3 ERR_WRONG_TOKEN_2");
  EXPECT_EQ(attached, find_instance("leg"));
  Qv_Detach(qk_camera, "default", CMDEND);
  Qv_Detach(qk_camera, "default", CMDEND);
  EXPECT_EQ(attached, nullptr);
  EXPECT_EQ(reports(), "");
}

TEST_F(HierarchyTest, HundredThousandInstances) {
  constexpr int kCount = 100000;
  const auto name = [](const char *prefix, int i) { return prefix + std::to_string(i); };
  // Processor time rather than time on the clock, so waiting for other programs does not count.
  const std::clock_t start = std::clock();

  // Below a parent with a parent, in an order that is not that of the names.
  create_null_instance("crowd");
  attach("crowd", "world");
  // Names sort as text, i10 before i2, so new children go in between older ones and not just at
  // the end.
  for (int i = 0; i < kCount; ++i) {
    ASSERT_TRUE(add_instance("shape", name("i", i)));
    ASSERT_TRUE(attach_child(tok::INSTANCE, "crowd", name("i", i)));
    append_to_group(tok::INSTANCE, "all", name("i", i));
  }
  for (int i = 0; i < kCount; ++i)
    ASSERT_TRUE(rename_any(tok::INSTANCE, name("i", i), name("j", i)));
  for (int i = 0; i < kCount; i += 2) ASSERT_TRUE(detach_child(name("j", i)));
  EXPECT_EQ(find_instance("crowd")->children.size(), kCount / 2u);

  // A chain as deep, built from its end.
  create_null_instance("c0");
  for (int i = 1; i < kCount; ++i) {
    create_null_instance(name("c", i));
    // Each new instance becomes the parent of the whole chain so far. A loop check that walked
    // through everything below the child would visit about five billion nodes here.
    ASSERT_TRUE(attach_child(tok::INSTANCE, name("c", i), name("c", i - 1)));
  }
  // c0 is the deepest node and the last c the root, so the loop shows up only after following the
  // full depth.
  EXPECT_FALSE(attach_child(tok::INSTANCE, "c0", name("c", kCount - 1)));
  EXPECT_EQ(reports(), "ERR_ATTACH_PARENT_LOOP1");

  // Removes the half with the higher numbers, attached or not, from the end. The master must drop
  // them too; removing the object then takes its other 50,000 instances along, which empties the
  // crowd.
  for (int i = kCount - 1; i >= kCount / 2; --i) remove_any(tok::INSTANCE, name("j", i));
  EXPECT_EQ(find_object("shape")->instances.size(), kCount / 2u);
  remove_any(tok::OBJECT, "shape");
  EXPECT_TRUE(find_instance("crowd")->children.empty());
  reset_scene();
  // Just the world is left. The deep chain was still there until now, so clearing the scene has to
  // cope with that depth as well.
  EXPECT_EQ(g_scene->instances.size(), 1u);

  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  EXPECT_LT(seconds, 40) << "work that grows with the square of the number takes minutes";
}

}  // namespace
