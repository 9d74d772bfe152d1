/*
 * Adds, removes or selects scenes for the host, after refusing every command while a render, a
 * script or an edit is under way.
 */
#include "commands/scenes.h"
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/scene.h"

using namespace qv;

void Qv_Scene_Maintenance(QdToken command, ...) {
  COMMAND_ARGS(args, "Qv_Scene_Maintenance()", command);
  api_entry_check(args.caller());
  if (refused_during_render(args.caller()) || refused_during_script(args.caller()) ||
      refused_during_edit(args.caller())) {
    return;
  }
  command = check_token(args.caller(), command);
  if (!command) return;
  args.set_keyword(command);

  if (command == qk_add) {
    // The scene is created only once there is a place for its id.
    if (QdInt *id = args.next_output_pointer<QdInt>()) *id = new_scene().id;
  } else if (command == qk_remove) {
    const QdInt *id;
    if (!args.parse_pointer(id)) return;
    remove_scene(*id);
    // Removing the last scene leaves none current, so a new one takes its place.
    ensure_scene();
  } else if (command == qk_select) {
    const void *id;
    // Selecting takes the id itself in the pointer argument, whereas removing reads it through a
    // pointer.
    if (args.parse_pointer(id)) select_scene(static_cast<int32_t>(reinterpret_cast<intptr_t>(id)));
  } else {
    report(Severity::error, "ERR_BAD_TOKEN", args.caller(), command);
  }
}
