/*
 * Removes entities that others still refer to and checks that no reference stays behind: not in
 * groups, cameras, parents, surface user counts or lists of exceptions. The fixture provides an
 * object with a sphere and an empty instance below the world; the tests add links through the same
 * commands that a host uses, then remove or detach by name. The order of the labels in reports()
 * is part of what is checked. Reading the reports also clears them, so each check covers only what
 * happened since the last one.
 */
#include "commands/entities.h"
#include "scene/scene.h"
#include "support.h"

using namespace qv;

namespace {

class RemoveTest : public LibraryTest {
 protected:
  RemoveTest() {
    // The object stays open for definition, which is why the sphere below and later
    // set_object_surface() go to it without naming it.
    add_object("shape");
    add_primitive<Primitive>(tok::SPHERE);
    create_null_instance("top");
    attach_child(tok::INSTANCE, "world", "top");
  }
};

TEST_F(RemoveTest, NothingRefersToARemovedInstance) {
  Instance *top = find_instance("top");
  create_null_instance("child");
  attach_child(tok::INSTANCE, "top", "child");
  Instance *child = find_instance("child");
  append_to_group(tok::INSTANCE, "things", "top");
  append_to_group(tok::INSTANCE, "things", "child");
  Surface &red = g_scene->surfaces.add("red");
  top->surface = &red;
  Camera::Settings &camera = g_scene->active_camera->settings;
  camera.attached_instance = top;
  camera.invert = CameraMirror{.attached_to = top};
  change_disabled_instance(child->auto_cube_map.disabled_instances, "top", false);
  // The copy is made after the exception is set, so two instances now exclude "top".
  copy_instance("child", "other");  // with the exception
  // From here on the links were made under one name and the removal uses another, so links kept by
  // the old name would be missed.
  rename_any(tok::INSTANCE, "top", "roof");
  ASSERT_EQ(reports(), "");

  remove_any(tok::INSTANCE, "roof");
  EXPECT_EQ(reports(), "ERR_RM_GRP_INST ERR_RM_CAM_INST ERR_RM_INST_INVT ERR_DETACH_PI");
  EXPECT_TRUE(g_scene->world->children.empty());
  // The group lives on with "child" as its member.
  EXPECT_EQ(find_group("things")->members.size(), 1u);
  EXPECT_EQ(red.users, 0);
  EXPECT_FALSE(camera.attached_instance || camera.invert->attached_to);
  EXPECT_TRUE(child->auto_cube_map.disabled_instances.empty());
  EXPECT_TRUE(find_instance("other")->auto_cube_map.disabled_instances.empty());
  // Removing a parent frees its children instead of taking them along, so the child can be
  // attached elsewhere.
  EXPECT_FALSE(child->parent);
  EXPECT_TRUE(attach_child(tok::INSTANCE, "world", "child"));

  remove_any(tok::INSTANCE, "child");
  // "child" was the last member, and an emptied group is removed with it. The detach report is due
  // to the new place below the world.
  EXPECT_EQ(reports(), "ERR_RM_GRP_INST ERR_DEL_GRP ERR_DETACH_PI");
  EXPECT_TRUE(g_scene->groups.empty());
}

TEST_F(RemoveTest, AnObjectTakesItsInstancesAlong) {
  Surface &red = g_scene->surfaces.add("red");
  set_object_surface(red);
  create_null_object("holder");
  attach_child(tok::OBJECT, "holder", "top");
  for (const char *name : {"one", "two", "three"}) add_instance("shape", name);
  attach_child(tok::INSTANCE, "top", "two");
  // "top" already hangs below the world, so attaching it to "holder" was refused.
  ASSERT_EQ(reports(), "ERR_CHILD_ALR_ATTACHED");

  remove_any(tok::OBJECT, "shape");
  // The instances go in the order "one", "two", "three"; only "two" had a parent, hence the single
  // detach report after the second. The world and "top" remain.
  EXPECT_EQ(reports(), "ERR_RM_OBJ_INST ERR_RM_OBJ_INST ERR_DETACH_PI ERR_RM_OBJ_INST");
  EXPECT_EQ(g_scene->instances.size(), 2u);
  EXPECT_EQ(red.users, 0);
  EXPECT_FALSE(g_scene->object_being_defined);

  detach_child("top");
  attach_child(tok::OBJECT, "holder", "top");
  remove_any(tok::OBJECT, "holder");
  EXPECT_EQ(reports(), "");
  // "top" is not an instance of "holder" but its child, so it stays and only loses its parent.
  EXPECT_FALSE(find_instance("top")->parent);
}

TEST_F(RemoveTest, GroupsHoldAnEntityOnce) {
  append_to_group(tok::OBJECT, "a", "shape");
  append_to_group(tok::LIGHT, "a", "defaultambient");
  append_to_group(tok::OBJECT, "b", "shape");
  append_to_group(tok::INSTANCE, "b", "none");
  // The first label is for "shape", which is already in "a", and the second for the unknown
  // instance. Neither attempt leaves an empty group "b" behind.
  EXPECT_EQ(reports(), "ERR_GROUP1 ERR_FIND_INST");
  EXPECT_EQ(g_scene->groups.size(), 1u);
  remove_any(tok::GROUP, "a");
  append_to_group(tok::OBJECT, "b", "shape");
  EXPECT_EQ(reports(), "");
  remove_from_group(*find_object("shape"));
  remove_from_group(*find_object("shape"));
  // The first call empties "b" and so deletes it; the second finds "shape" in no group.
  EXPECT_EQ(reports(), "ERR_DEL_GRP ERR_GROUP_ASSOC2");
}

TEST_F(RemoveTest, BuiltInAndUnknownEntitiesAreRefused) {
  remove_any(tok::INSTANCE, "world");
  remove_any(tok::TEXTURE, "default");
  remove_any(tok::OBJECT, "none");
  EXPECT_EQ(reports(), "ERR_RM_WLD_INST ERR_RM_DEF_TEXTURE ERR_FIND_OBJ");
  EXPECT_TRUE(g_scene->textures.find("default"));
  // A sphere is not a kind of entity that can be removed by name, which is fatal and not an
  // ordinary error.
  EXPECT_THROW(remove_any(tok::SPHERE, "none"), FatalReport);
}

TEST_F(RemoveTest, LightOverridesFollowTheLight) {
  Instance *top = find_instance("top");
  g_scene->lights.add("lamp");
  change_disabled_light(*top, "lamp", tok::DIFFUSE_COMP, false);
  change_disabled_light(*top, "lamp", tok::SPECULAR_COMP, false);
  change_disabled_light(*top, "defaultambient", tok::ILLUMINATION, false);
  // Both components of the lamp share one entry. The ambient light comes first although it was
  // added last.
  ASSERT_EQ(top->disabled_lights.size(), 2u);
  EXPECT_EQ(top->disabled_lights[0].light->name, "defaultambient");
  // This refers into the list, so it must not be used after the changes below.
  const DisabledLight &lamp = top->disabled_lights[1];
  EXPECT_TRUE(lamp.illumination && !lamp.diffuse && !lamp.specular);

  change_disabled_light(*top, "defaultambient", tok::ILLUMINATION, true);
  change_disabled_light(*top, "defaultambient", tok::ILLUMINATION, true);
  // The first call drops the entry; the second finds nothing disabled and says so.
  EXPECT_EQ(reports(), "ERR_LITE_ENA");
  rename_any(tok::LIGHT, "lamp", "bulb");
  delete_disabled_light(*find_light("bulb"));
  EXPECT_TRUE(top->disabled_lights.empty());
}

TEST_F(RemoveTest, OneRemovalIsOneErrorOfAScript) {
  for (int i = 0; i < 10; ++i) add_instance("shape", "i" + std::to_string(i));
  ScriptPosition &script = g_scene->script;
  // An open file makes the library count errors as if a script were running.
  script.open_files = 1;
  script.error_count = 0;
  script.max_errors = 3;
  remove_any(tok::OBJECT, "shape");
  // Ten instances go with the object, each with its own report. Counted singly they would pass the
  // maximum of 3 and end in a fatal report.
  EXPECT_EQ(script.error_count, 1);
  script.open_files = 0;
}

}  // namespace
