/*
 * Carries out the host's script command: it walks through the keyword groups, changes settings of
 * the current scene's interpreter or starts runs, and returns a status joined with the scene's
 * change bits. Runs go through start_run(), which refuses to nest them. Aborting does not, so a
 * callback can use it on the run that called it.
 */
#include <algorithm>

#include "commands/scenes.h"
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "scene/scene.h"
#include "script/interpreter.h"

namespace qv {
namespace {

/// Runs a script, unless the host calls from a callback of what a script must not disturb.
template <class Run>
bool start_run(const Args &args, Run run) {
  if (script_runs()) {
    report(Severity::error, "ERR_SCR_RUNNING", args.caller());
    return false;
  }
  if (refused_during_render(args.caller()) || refused_during_edit(args.caller())) return false;
  run();
  return true;
}

QdInt script_command(Args &args) {
  Interpreter &script = script_interpreter();
  QdInt status = QV_SCRIPT_DONE;
  // False means that an argument did not parse or a run was refused, nullopt that the keyword is
  // not one of these.
  const auto handle_group = [&](Keyword keyword) -> std::optional<bool> {
    switch (keyword) {
      case kw_abort:
        script.abort();
        return true;
      case kw_cbptr:
        script.set_callback(reinterpret_cast<QvScriptCallback>(args.next_word()));
        return true;
      case kw_execute: {
        const char *commands;
        return args.parse_pointer(commands) &&
               start_run(args, [&] { status = script.execute_script_string(commands); });
      }
      case kw_maxerrors: {
        int32_t limit;
        if (!args.parse_posnz_long(limit)) return false;
        // The field takes 16 bits, so a limit of 40000 is stored as 32767.
        g_scene->script.max_errors = static_cast<int16_t>(std::min(limit, 32767));
        return true;
      }
      case kw_printprompt:
        if (script.listing()) script.print_prompt();
        return true;
      case kw_read: {
        const char *name;
        return args.parse_filename(false, name) &&
               start_run(args, [&] { status = script.run_script_file(name); });
      }
      case kw_quiet: {
        bool quiet;
        if (!args.parse_enabled(quiet)) return false;
        script.set_quiet(quiet);
        return true;
      }
      default:
        return std::nullopt;
    }
  };
  try {
    for_each_group(args, handle_group);
  } catch (const ScriptAborted &) {
    // The exception has left for_each_group(), so groups behind the aborted run are not handled.
    status = QV_SCRIPT_ABORTED;
  }
  return status;
}

}  // namespace
}  // namespace qv

QdInt Qv_Script_Command(QdToken first, ...) {
  COMMAND_ARGS(args, "Qv_Script_Command()", first);
  qv::api_entry_check(args.caller());
  args.prepend(first);
  // Cleared first, so that the result carries bits set from here on, such as the one read_file()
  // sets.
  qv::g_scene->change_bits = 0;
  const QdInt status = qv::script_command(args);
  return status | static_cast<QdInt>(qv::g_scene->change_bits);
}
