#include "commands/scenes.h"

#include "core/script_hooks.h"
#include "image/output.h"
#include "render/pick_list.h"

namespace qv {

Scene &new_scene() {
  reset_pick_tables();
  Scene &scene = add_scene();
  check_camera_resolution_change();
  return scene;
}

void ensure_scene() {
  if (!g_scene) new_scene();
}

void empty_scene() {
  free_pick_data();
  reset_scene();
  check_camera_resolution_change();
}

void remove_scene(int32_t id) {
  if (scene_exists(id)) {
    select_scene(id);
    if (g_scene->devices_open) close_output_device();
    free_pick_data();
    script_hooks.abort_files();
  }
  delete_scene(id);
}

void remove_all_scenes() {
  while (const int32_t id = newest_scene()) remove_scene(id);
}

}  // namespace qv
