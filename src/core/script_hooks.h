// What the folders below the command language ask of it.
#pragma once

namespace qv {

/// The command language installs its functions here. Without it there is nothing to do.
struct ScriptHooks {
  /// Closes the current scene's script files and drops the command being parsed.
  void (*abort_files)() = [] {};
  /// Drops the object, surface, camera or light whose definition a fatal report interrupts.
  void (*drop_definition)() = [] {};
  /// Hands a text to the host's script callback; false when there is none.
  bool (*send_text)(const char *text) = [](const char *) { return false; };
  bool (*is_running)() = [] { return false; };
  /// A command is being read whose settings go straight into an entity.
  bool (*edits_in_place)() = [] { return false; };
  void (*list_variables)() = [] {};
};
inline constinit ScriptHooks script_hooks;

}  // namespace qv
