/*
 * Creates, empties and removes scenes, and keeps the output device, picks and scripts in step with
 * them.
 */
#include "commands/scenes.h"

#include "core/library.h"
#include "core/script_hooks.h"
#include "image/output.h"
#include "render/pick_list.h"

namespace qv {

Scene &new_scene() {
  Scene &scene = add_scene();
  check_camera_resolution_change();
  return scene;
}

void ensure_scene() {
  if (!g_scene) new_scene();
}

void empty_scene() {
  pick_list().reset();
  reset_scene();
  check_camera_resolution_change();
}

bool refused_during_script(const char *caller) {
  return script_hooks.is_running() && refuse("ERR_DURING_SCRIPT", caller);
}

bool refused_during_edit(const char *caller) {
  // A script counts as an edit only if the hooks edit in place; otherwise the command test alone
  // decides.
  if (script_hooks.edits_in_place() && refused_during_script(caller)) return true;
  return is_within_command() && refuse("ERR_DURING_COMMAND", caller);
}

void remove_scene(int32_t id) {
  if (scene_exists(id)) {
    // Selected first, because the device and script calls take no id and the test reads g_scene.
    select_scene(id);
    if (g_scene->devices_open) close_output_device();
    script_hooks.abort_files();
  }
  delete_scene(id);
}

void remove_all_scenes() {
  while (const int32_t id = newest_scene()) remove_scene(id);
}

}  // namespace qv
