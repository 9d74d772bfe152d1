/*
 * Checks how scenes are added, selected, removed and emptied, by calling the library's scene
 * function or reset_scene and then looking straight into the global g_scene. The fixture knows
 * what a fresh scene holds and counts entities over all eight containers, so a test can show that
 * nothing of its own is left behind. What was reported comes from reports() as labels joined by
 * blanks, and an empty string means that there was no report.
 */
#include "scene/scene.h"

#include "support.h"

using namespace qv;

namespace {

class SceneTest : public LibraryTest {
 protected:
  /// The number of entities of the current scene.
  static size_t entities() {
    const Scene &scene = *g_scene;
    return scene.instances.size() + scene.objects.size() + scene.groups.size() +
           scene.lights.size() + scene.cameras.size() + scene.textures.size() +
           scene.surfaces.size() + scene.colour_maps.size();
  }

  static void expect_default_entities() {
    const Scene &scene = *g_scene;
    EXPECT_EQ(scene.world, scene.instances.find("world"));
    EXPECT_EQ(scene.active_camera, scene.cameras.find("default"));
    EXPECT_EQ(scene.surfaces.find(kDefaultSurface), &*scene.surfaces.begin());
    EXPECT_TRUE(scene.surfaces.find(kInheritedSurface));
    EXPECT_TRUE(scene.textures.find("default"));
    EXPECT_TRUE(scene.lights.find("defaultambient"));
    // The lookups above account for one instance, one camera, two surfaces, one texture and one
    // light. A count of six therefore also proves that objects, groups and colour maps are empty.
    EXPECT_EQ(entities(), 6u);
  }
};

TEST_F(SceneTest, ScenesAreAddedSelectedAndRemoved) {
  const QdInt first = g_scene->id;
  create_null_instance("mine");
  QdInt second = 0, third = 0;
  Qv_Scene_Maintenance(qk_add, &second, CMDEND);
  Qv_Scene_Maintenance("add", &third, CMDEND);
  // Adding also selects: after two additions the current scene is the later one.
  EXPECT_EQ(g_scene->id, third);
  expect_default_entities();

  // Selecting takes the number itself, widened to pointer size, while adding and removing take the
  // address of a number.
  Qv_Scene_Maintenance(qk_select, static_cast<intptr_t>(first), CMDEND);
  EXPECT_TRUE(g_scene->instances.find("mine"));
  Qv_Scene_Maintenance(qk_remove, &second, CMDEND);
  EXPECT_EQ(g_scene->id, third) << "the newest scene follows, whichever was current";
  EXPECT_EQ(reports(), "");

  // The second scene is gone by now, so neither call finds its number, and the third call has a
  // token that does not fit. None of them may change the current scene.
  Qv_Scene_Maintenance(qk_remove, &second, CMDEND);
  Qv_Scene_Maintenance(qk_select, static_cast<intptr_t>(second), CMDEND);
  Qv_Scene_Maintenance(qk_color, &second, CMDEND);
  EXPECT_EQ(reports(), "ERR_BAD_SCENE_NUM ERR_BAD_SCENE_NUM ERR_BAD_TOKEN");
  EXPECT_EQ(g_scene->id, third);
}

TEST_F(SceneTest, TheLastSceneIsReplaced) {
  const QdInt only = g_scene->id;
  // A mark on the old scene: the replacement starts with default options, so shadows are on again.
  g_scene->opt.shadows = false;
  create_null_instance("mine");
  Qv_Scene_Maintenance(qk_remove, &only, CMDEND);
  EXPECT_NE(g_scene->id, only);
  EXPECT_TRUE(g_scene->opt.shadows);
  expect_default_entities();
}

TEST_F(SceneTest, EmptyingAFullSceneLeavesNothingDangling) {
  Scene &scene = *g_scene;
  Surface &surface = scene.surfaces.add("red");
  ColourMap &map = scene.colour_maps.add("map");
  surface.colour_map = &map;
  scene.opt.background.scheme = tok::SURFACE;
  scene.opt.background.surface = &surface;
  scene.opt.background.colour_map = &map;
  scene.opt.solarize_map = &map;
  scene.opt.shadows = false;

  // The definition stays open on purpose of the checks below, which expect the reset to clear both
  // the object being defined and the current primitive.
  Object *object = add_object("shape");
  set_object_surface(surface);
  add_primitive<SurfaceSwitch>(&surface);
  Instance *group = create_null_instance("group");
  add_instance("shape", "one");
  attach_child(tok::INSTANCE, "world", "group");
  attach_child(tok::INSTANCE, "group", "one");
  append_to_group(tok::OBJECT, "things", "shape");
  append_to_group(tok::INSTANCE, "things", "group");
  // Lamp, camera and group now refer to each other's neighbours, so entities are still referred to
  // while the scene is being emptied.
  scene.lights.add("lamp").attached_instance = group;
  change_disabled_light(*group, "lamp", tok::DIFFUSE_COMP, false);
  change_disabled_instance(group->auto_cube_map.disabled_instances, "one", false);
  scene.active_camera->settings.attached_instance = group;
  scene.active_camera->settings.invert = CameraMirror{.attached_to = object};
  // Matches the three links made above: the background, the object and the surface switch.
  ASSERT_EQ(surface.users, 3);

  reset_scene();
  EXPECT_EQ(reports(), "");
  expect_default_entities();
  EXPECT_FALSE(scene.object_being_defined);
  EXPECT_FALSE(scene.current_primitive);
  EXPECT_EQ(scene.opt.background.scheme, tok::COLOUR);
  EXPECT_FALSE(scene.opt.background.surface || scene.opt.solarize_map);
  EXPECT_FALSE(scene.opt.shadows) << "options stay";
}

}  // namespace
