/*
 * Carries out script commands on cameras. A camera command edits a draft: begin_camera fills it,
 * the setters check and change it, and end_camera stores it under its name. Commands on the eye
 * use the same draft, filled from the active camera, but end_eye writes back to that camera
 * directly. Turning and moving the eye bypass the draft and act on the active camera at once.
 */
#include "script/actions_cameras.h"

#include "core/report.h"
#include "image/output.h"
#include "render/camera_manipulation.h"
#include "scene/scene.h"
#include "script/value_forms.h"

namespace qv {

void list_active_camera() {
  list_cameras(g_scene->active_camera->name.c_str());
}

void begin_camera(Interpreter &script, Name name) {
  CameraDraft &draft = script.begin<CameraDraft>(name);
  const Camera *existing = g_scene->cameras.find(name);
  // Settings that the command does not mention thus keep their values. For a new name the draft
  // stays at its defaults.
  if (existing) draft.settings = existing->settings;
}

void end_camera(Interpreter &script) {
  const CameraDraft &draft = script.draft<CameraDraft>();
  store_camera(draft.name, draft.settings, draft.activate);
  check_camera_resolution_change();
}

// --- settings ------------------------------------------------------------------------------------

void set_camera_view(Interpreter &script, const NumberList &values) {
  if (values.count > 2) {
    report(Severity::error, "YACC_CAMVIEW_ARGS", kScriptParser);
    return;
  }
  Camera::Settings &camera = edited_camera(script);
  camera.reserved_a = values[0];
  if (values.count == 2) camera.reserved_b = values[1];
}

void set_clipping(Interpreter &script, float hither, float yon) {
  // Written as a negation so that a NaN in either value is refused as well. Equal planes fail too.
  if (!(hither < yon)) {
    report(Severity::error, "YACC_HITH_YON", kScriptParser);
  } else if (hither < kSmallestCameraValue) {
    report(Severity::error, "YACC_HITHER_TOOSMALL", kScriptParser);
  } else {
    edited_camera(script).hither = hither;
    edited_camera(script).yon = yon;
  }
}

void set_focal_distance(Interpreter &script, float distance) {
  if (distance >= kSmallestCameraValue) {
    edited_camera(script).window_distance = distance;
  } else {
    report(Severity::error, "YACC_WIND_DIST", kScriptParser);
  }
}

void set_look_up(Interpreter &script, const QdVector &up) {
  // A vector of length zero gives no direction.
  if (up.x == 0 && up.y == 0 && up.z == 0) {
    report(Severity::error, "YACC_EYEUP_NZ", kScriptParser);
  } else {
    edited_camera(script).look_up = up;
  }
}

void override_resolution(Interpreter &script, const NumberPair &size) {
  // Both sizes must be given or neither: 640 by 0 is refused, while 0 by 0 passes and is stored.
  if ((size.first >= 1) != (size.second >= 1)) {
    report(Severity::error, "YACC_XY_REZ", kScriptParser);
    return;
  }
  edited_camera(script).resolution_override_x = to_int<int16_t>(size.first);
  edited_camera(script).resolution_override_y = to_int<int16_t>(size.second);
}

void attach_mirror(Interpreter &script, CameraMirror mirror, Code kind, Name carrier) {
  mirror.attached_to = find_mirror_carrier(kind, carrier);
  // Without a carrier the draft keeps the mirror settings it had.
  if (mirror.attached_to) change_camera_mirror(edited_camera(script), mirror);
}

// --- the eye of the active camera ----------------------------------------------------------------

void print_eye() {
  print_active_camera_eye(g_scene->active_camera->settings);
}

void begin_eye(Interpreter &script) {
  begin_camera(script, script.scanner().keep(g_scene->active_camera->name));
}

void end_eye(Interpreter &script) {
  const Camera::Settings &moved = edited_camera(script);
  // A rejected eye stays in the draft, and the active camera keeps its old settings.
  if (check_eye(moved)) g_scene->active_camera->settings = moved;
}

void turn_eye(Code direction, float degrees, const QdVector *pivot) {
  eyerot(*g_scene->active_camera, degrees, Follow::own_matrix, direction, pivot);
}

void move_eye(Code direction, float distance) {
  eyetrans(*g_scene->active_camera, distance, Follow::own_matrix, direction);
}

}  // namespace qv
