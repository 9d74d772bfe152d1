#include "scene/scene.h"

#include <algorithm>

#include "core/library.h"
#include "core/report.h"
#include "scene/colour_map.h"
#include "scene/user_data.h"

namespace qv {

Scene *g_scene = nullptr;

namespace {

/// All scenes, the newest last. Never destroyed: scenes call back into the host when they go, which
/// must not happen while the process ends.
std::vector<std::unique_ptr<Scene>> &all_scenes() {
  static auto &scenes = *std::make_unique<std::vector<std::unique_ptr<Scene>>>().release();
  return scenes;
}

/// 0 and 1 mark the ends of argument lists, so no handle may look like them.
int32_t next_scene_id() {
  static int32_t last = 1;
  return ++last;
}

void make_current(Scene *scene) {
  g_scene = scene;
  set_current_scene_state(scene);
}

/// The place of a scene among all; the end after a report.
auto find_scene(const char *caller, int32_t id) {
  auto &scenes = all_scenes();
  const auto found = std::find_if(scenes.begin(), scenes.end(),
                                  [&](const auto &scene) { return scene->id == id; });
  if (found == scenes.end()) report(Severity::error, "ERR_BAD_SCENE_NUM", caller, id);
  return found;
}

/// Removes all entities but the output drivers. They go as a whole, so nothing is detached or
/// reported one by one.
void delete_scene_contents(Scene &scene) {
  scene.opt.background.surface = {};
  scene.opt.background.colour_map = {};
  scene.opt.solarize_map = {};
  scene.object_being_defined = nullptr;
  scene.current_primitive = nullptr;
  scene.open_polygon.reset();
  scene.defining_object = false;
  scene.active_camera = nullptr;
  scene.world = nullptr;

  scene.cameras.clear();
  scene.lights.clear();
  scene.groups.clear();
  scene.instances.clear();
  scene.objects.clear();

  struct Materials {
    NamedList<ColourMap> colour_maps;
    NamedList<Texture> textures;
    NamedList<Surface> surfaces;
  };
  Materials going = {std::exchange(scene.colour_maps, {}), std::exchange(scene.textures, {}),
                     std::exchange(scene.surfaces, {})};
  // The handler of a fatal report may empty the scene before it leaves those who still use them.
  if (is_forgotten_work_on_stack()) keep(std::make_unique<Materials>(std::move(going)));
}

}  // namespace

Scene::Scene() : id(next_scene_id()) {}
Scene::~Scene() = default;

void Scene::count_users() {
  for (const auto &scene : all_scenes()) qv::count_users(*scene);
}

Scene &add_scene() {
  make_current(all_scenes().emplace_back(std::make_unique<Scene>()).get());
  reset_scene();
  return *g_scene;
}

void reset_scene() {
  Scene &scene = *g_scene;
  delete_scene_contents(scene);
  scene.opt.background.scheme = tok::COLOUR;

  scene.world = &scene.instances.add("world", nullptr);
  create_default_surfaces();
  init_default_texture();
  create_default_camera();
  add_default_ambient_light();
}

int32_t newest_scene() {
  return all_scenes().empty() ? 0 : all_scenes().back()->id;
}

bool scene_exists(int32_t id) {
  return std::ranges::any_of(all_scenes(), [&](const auto &scene) { return scene->id == id; });
}

void select_scene(int32_t id) {
  const auto found = find_scene("Qv_Scene_Maintenance()", id);
  if (found != all_scenes().end()) make_current(found->get());
}

void delete_scene(int32_t id) {
  auto &scenes = all_scenes();
  const auto found = find_scene("QV_Delete_Scene()", id);
  if (found == scenes.end()) return;
  // What the scene owns looks for its scene while it goes.
  Scene &scene = **found;
  make_current(&scene);
  delete_scene_contents(scene);
  g_render_state.current_driver = nullptr;
  scene.output_drivers.clear();
  scene.user_data.reset();

  const std::unique_ptr<Scene> going = std::move(*found);
  scenes.erase(found);
  make_current(scenes.empty() ? nullptr : scenes.back().get());
}

}  // namespace qv
