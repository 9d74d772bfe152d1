// Actions of the commands on cameras.
#pragma once

#include <span>

#include "scene/camera.h"
#include "script/interpreter.h"

namespace qv {

/// A copy of a camera, or a new one, which joins the scene at the end of its command.
struct CameraDraft : Draft {
  explicit CameraDraft(Name name) : name(name) {}

  const Name name;
  Camera::Settings settings;
  bool activate = false;
};
void list_active_camera();
void begin_camera(Interpreter &script, Name name);
void end_camera(Interpreter &script);

inline Camera::Settings &edited_camera(Interpreter &script) {
  return script.draft<CameraDraft>().settings;
}
inline std::span<const float> given(const NumberList *list) {
  return {list->values.data(), static_cast<size_t>(list->count)};
}

// Settings with checks: a refused one is reported and changes nothing.
void set_camera_view(Interpreter &script, const NumberList &values);
void set_clipping(Interpreter &script, float hither, float yon);
void set_focal_distance(Interpreter &script, float distance);
void set_look_up(Interpreter &script, const QdVector &up);
void override_resolution(Interpreter &script, const NumberPair &size);
/// Gives the camera a mirror plane that moves with an object or instance.
void attach_mirror(Interpreter &script, CameraMirror mirror, Code kind, Name carrier);

// --- the eye of the active camera ----------------------------------------------------------------

void print_eye();
void begin_eye(Interpreter &script);
/// Moves the active camera there, unless that makes no view.
void end_eye(Interpreter &script);
/// Turns in place, or about a pivot.
void turn_eye(Code direction, float degrees, const QdVector *pivot);
void move_eye(Code direction, float distance);

}  // namespace qv
