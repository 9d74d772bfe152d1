// Qv_Inquire_Camera and Qv_Inquire_Active_Camera.
#include <array>

#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"
#include "render/camera_settings.h"
#include "scene/scene.h"

namespace qv {
namespace {

bool inquire_invert(Args &args, const Camera::Settings &camera) {
  // A camera without a mirror answers with the default values; asking doesn't give it one.
  const CameraMirror invert = camera.invert.value_or(CameraMirror{});
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(word, {qk_attach, qk_enabled, qk_origin, qk_xpoint, qk_ypoint})) {
      return false;
    }
    bool ok;
    switch (keyword_of(word)) {
      case kw_attach: {
        const HierarchyNode *carrier = invert.attached_to;
        // This word takes two answers: first the kind of carrier, or `detach` when there is none,
        // then its name, which is null in that case. The caller must pass an output pointer for
        // each, in this order.
        ok = args.answer(!carrier               ? qk_detach
                         : carrier->is_object() ? qk_object
                                                : qk_instance) &&
             args.answer(carrier ? carrier->name.c_str() : nullptr);
        break;
      }
      case kw_enabled:
        ok = args.answer(invert.enabled ? qk_on : qk_off);
        break;
      case kw_origin:
        ok = args.answer(invert.origin);
        break;
      case kw_xpoint:
        ok = args.answer(invert.x_point);
        break;
      // The y point, the only listed word without a case.
      default:
        ok = args.answer(invert.y_point);
    }
    if (!ok) return false;
  }
  return true;
}

std::optional<bool> inquire_camera(Keyword keyword, Args &args, Camera &camera) {
  Camera::Settings &s = camera.settings;
  switch (keyword) {
    case kw_active:
      // The type is spelled out so that the comparison is written as a QdInt, 1 or 0, and not as a
      // bool.
      return args.answer<QdInt>(&camera == g_scene->active_camera);
    case kw_clipping:
      return args.answer(std::array{s.hither, s.yon});
    case kw_focallength:
      return args.answer(s.window_distance);
    case kw_formaspectratio:
      return args.answer(s.form_aspect_ratio);
    case kw_invert:
      return inquire_invert(args, s);
    case kw_lookup:
      return args.answer(s.look_up);
    case kw_resolutionoverride:
      // The camera keeps these in 16 bits, so they are widened to the type that the caller's array
      // has.
      return args.answer(std::array<QdInt, 2>{s.resolution_override_x, s.resolution_override_y});
    case kw_subpixeloffset: {
      const CameraJitter &drt = require_jitter(s);
      return args.answer(std::array{drt.subpixel_x, drt.subpixel_y});
    }
    case kw_window:
      return args.answer(std::array{s.window_width, s.window_height});
    default:
      // The condition asks whether there is an answer, not whether it is true. A false from a
      // keyword that did match is returned as well, and only an unmatched one goes on below.
      if (const auto done = visit_setting<SettingInquiry>(args, keyword, [&](SettingInquiry &list) {
            camera_settings(list, std::as_const(s));
          })) {
        return done;
      }
      // The word's output pointer goes with it.
      if (!args.next_output_pointer<void>()) return false;
      // Left in place, that pointer would be read as the next keyword.
      return std::nullopt;
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Inquire_Camera(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Camera()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  Camera *camera = g_scene->cameras.find(name);
  // Unlike Qv_Camera, an inquiry makes no camera for an unknown name. The caller's output
  // variables stay as they were.
  if (!camera) {
    report(Severity::error, "ERR_CAMERA_NOT_FOUND", args.caller(), name);
    return;
  }
  for_each_group(args, [&](Keyword keyword) { return inquire_camera(keyword, args, *camera); });
}

// The name handed out is the camera's own string and not a copy, so it is valid no longer than
// that camera and its name. Without an active camera it is null.
void Qv_Inquire_Active_Camera(const char **name, ...) {
  api_entry_check("Qv_Inquire_Active_Camera()");
  const Camera *camera = g_scene->active_camera;
  *name = camera ? camera->name.c_str() : nullptr;
}
