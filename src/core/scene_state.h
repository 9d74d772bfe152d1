// What the core keeps per scene. The scene record derives from it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/vocabulary.h"
#include "quivex/core.h"

namespace qv {

class ColourNames;

struct MemoryStats {
  int64_t peak = 0;
  int64_t current = 0;
  int64_t total = 0;
};

/// What a report needs to know of a running script. The script interpreter keeps it up to date.
struct ScriptPosition {
  int open_files = 0;
  std::string file_name;  ///< of the innermost open script file
  int32_t line = 0;
  bool parsing = false;     ///< a command is being parsed
  int16_t error_count = 0;  ///< an error outside of all files clears it
  bool errors_cleared = false;
  int16_t max_errors = 100;
};

struct SceneState {
  SceneState();
  virtual ~SceneState();

  /// How the scene is rendered, for the host's interrupt callback.
  virtual Code render_method() const { return tok::WIREFRAME; }
  /// Counts in all scenes anew who uses an entity: some users were lost without a word.
  virtual void count_users() {}

  QvLastError last_error = {nullptr, 0};
  bool debug_messages = false;
  bool verbose_parsing = false;
  bool quiet = false;
  bool defining_object = false;  ///< most commands refuse to run while it is set
  MemoryStats memory;
  ScriptPosition script;
  std::unique_ptr<ColourNames> colour_names;  ///< loaded when first needed
};

/// The current scene's state; null before the first Qv_Initialize.
SceneState *current_scene_state();
void set_current_scene_state(SceneState *state);

}  // namespace qv
