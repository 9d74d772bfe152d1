// The start and the end of the library.
#include "core/library.h"

#include "commands/scenes.h"
#include "core/environment.h"
#include "core/report.h"
#include "core/tokens.h"
#include "image/output.h"

using namespace qv;

// Starts the library and shuts it down, with g_initialised and g_initialising as the state both
// calls share. A repeated start still readies the keywords and the scene and resets that scene's
// error record, then only warns. The shutdown clears both flags, so a later start runs in full
// again.
void Qv_Initialize(const char *home, const char *working_dir) {
  init_keywords();
  ensure_scene();
  current_scene_state()->last_error = {nullptr, 1};
  current_scene_state()->defining_object = false;
  if (g_initialised) {
    report(Severity::warning, "ERR_LIB_INITD", "Qv_Initialize()");
    return;
  }
  if (g_initialising) return;

  g_initialising = true;
  clear_last_error();
  reset_handlers();
  forget_abort();
  set_default_environment();
  set_home_and_working_dir(home, working_dir);
  init_output_resolution();
  g_initialised = true;
  g_initialising = false;
}

void Qv_Reset() {
  const RunningCommand command("Qv_Reset()");
  clear_last_error();
  if (!g_initialised || refused_during_render("Qv_Reset()") ||
      refused_during_script("Qv_Reset()") || refused_during_edit("Qv_Reset()")) {
    return;
  }
  // The environment goes last: deleting scenes may report, which needs the message files.
  remove_all_scenes();
  // Puts a scene in place of the removed ones before the last calls run.
  ensure_scene();
  make_last_calls();
  free_environment_list();
  g_initialised = g_initialising = false;
}
