// Actions of the commands on output drivers and on files of other formats.
#pragma once

#include <initializer_list>

#include "core/args.h"
#include "image/device.h"
#include "scene/bdf.h"
#include "script/interpreter.h"

namespace qv {

// --- drivers -------------------------------------------------------------------------------------

/// Names the driver that the settings which follow are for, and ends the image under way.
void begin_driver(Interpreter &script, Name driver);
/// One list of Qv_Output_Driver, without its end.
void set_driver(Interpreter &script, std::initializer_list<Slot> keywords);
void set_shades(Interpreter &script, const QdVector &shades);

QdToken on_off_token(bool on);
QdToken pixel_mode_token(Code mode);

// The scene's own device, which stands in for the drivers.
void set_device(Code format, Name file);
void set_vga_device(Interpreter &script);
void set_debug_device(float selector);
void refuse_device(const char *name);

// --- files ---------------------------------------------------------------------------------------

/// A scene file to be written or read, and what of the scene.
struct SceneFileDraft : Draft {
  explicit SceneFileDraft(Name name) : name(name) {}

  const Name name;
  std::string pattern;    ///< of names; empty: all
  int32_t selection = 0;  ///< kBdfObjects ...; 0: everything
};
inline void begin_scene_file(Interpreter &script, Name file) {
  script.begin<SceneFileDraft>(file);
}
inline SceneFileDraft &scene_file(Interpreter &script) {
  return script.draft<SceneFileDraft>();
}
void write_selected(Interpreter &script);
void read_selected(Interpreter &script);

void export_scene(Code format, Name file);

}  // namespace qv
