// Qv_Camera.
#include <algorithm>

#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "image/output.h"
#include "quivex/render.h"
#include "render/camera_settings.h"
#include "scene/scene.h"

namespace qv {
namespace {

using Settings = Camera::Settings;

// A setter answers false when the command ends. A value that is only ignored is reported, and the
// setter answers true.

bool set_clipping(Args &args, Settings &camera) {
  const float *values;
  if (!args.parse_float_array(2, true, false, values)) return false;
  const float hither = values[0], yon = values[1];
  // The two distances are taken or refused as a pair: 5 and 2 are reported, and the camera keeps
  // both old values. The command goes on.
  if (hither >= yon) {
    report(Severity::error, "ERR_HITH_YON", args.caller());
  } else if (hither < kSmallestCameraValue) {
    // Only the near distance needs this check, as the far one is already known to be larger.
    report(Severity::error, "ERR_HITHER_TOOSMALL", args.caller(), kSmallestCameraValue);
  } else {
    camera.hither = hither;
    camera.yon = yon;
  }
  return true;
}

bool set_focal_length(Args &args, Settings &camera) {
  float distance;
  if (!args.parse_nonneg_float(distance)) return false;
  // Unlike a bad clipping pair, this ends the command, and Qv_Camera then drops the other settings
  // it has read.
  if (distance < kSmallestCameraValue) {
    report(Severity::error, "ERR_BAD_DISTANCE", args.caller(), kSmallestCameraValue);
    return false;
  }
  camera.window_distance = distance;
  return true;
}

bool set_form_aspect_ratio(Args &args, Settings &camera) {
  float ratio;
  if (!args.parse_float(ratio)) return false;
  // Written as a negation so that NaN is refused too; `ratio <= 0` would let it pass.
  if (!(ratio > 0)) {
    report(Severity::error, "ERR_FORM_AR_NZ", args.caller());
    return false;
  }
  camera.form_aspect_ratio = ratio;
  return true;
}

bool set_look_up(Args &args, Settings &camera) {
  constexpr float kFloor = 1e-6f;
  QdVector up;
  if (!args.parse_vector(up)) return false;
  // Refused only when all three components are tiny: (0, 1e-5, 0) passes. The vector is stored
  // with the length it has, so whoever uses it must normalize it.
  if (std::abs(up.x) < kFloor && std::abs(up.y) < kFloor && std::abs(up.z) < kFloor) {
    report(Severity::error, "ERR_BAD_LOOKUP_VEC", args.caller());
  } else {
    camera.look_up = up;
  }
  return true;
}

bool set_resolution_override(Args &args, Settings &camera) {
  const int32_t *size;
  if (!args.parse_long_array(2, false, size)) return false;
  // The pair holds references into the parsed array, which is why the elements are passed directly
  // and not as temporaries.
  const auto [smaller, larger] = std::minmax(size[0], size[1]);
  if (larger < 1) {
    // Neither value is positive here. They are kept with their sign, but held at the least 16-bit
    // value: -40000 becomes -32768, where a bare cast would wrap it to 25536.
    camera.resolution_override_x = static_cast<int16_t>(std::max(size[0], INT16_MIN));
    camera.resolution_override_y = static_cast<int16_t>(std::max(size[1], INT16_MIN));
  } else if (smaller > 1 && larger <= INT16_MAX) {
    // Both lie between 2 and 32767 here, so the casts lose nothing. A 1, or a mix such as 0 and
    // 600, ends in the report below and changes nothing.
    camera.resolution_override_x = static_cast<int16_t>(size[0]);
    camera.resolution_override_y = static_cast<int16_t>(size[1]);
  } else {
    report(Severity::error, "ERR_SCR_REZ", args.caller());
  }
  return true;
}

bool set_subpixel_offset(Args &args, Settings &camera) {
  const float *offset;
  if (!args.parse_float_array(2, false, false, offset)) return false;
  change_jitter(camera, {offset, 2});
  return true;
}

bool set_window(Args &args, Settings &camera) {
  const float *size;
  if (!args.parse_float_array(2, true, false, size)) return false;
  // Both sides are checked before either is stored. The height must not be zero, as
  // compute_camera_form_scale divides by it.
  if (size[0] < kSmallestCameraValue || size[1] < kSmallestCameraValue) {
    report(Severity::error, "ERR_WINDOW_WIDTH", args.caller(), kSmallestCameraValue);
    return false;
  }
  camera.window_width = size[0];
  camera.window_height = size[1];
  return true;
}

bool set_invert(Args &args, Settings &camera) {
  constexpr TokenCode kCarriers[] = {{kw_object, tok::OBJECT}, {kw_instance, tok::INSTANCE}};
  // Works on a copy of the camera's mirror, or on a new one that is switched on. Naming any part
  // of a mirror for the first time therefore enables it, unless the command says otherwise, and a
  // word that fails leaves the camera's mirror alone.
  CameraMirror invert = camera.invert.value_or(CameraMirror{.enabled = true});
  Code carrier_kind = 0;
  const char *carrier = nullptr;
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(
            word, {qk_attach, qk_detach, qk_enabled, qk_origin, qk_xpoint, qk_ypoint})) {
      return false;
    }
    bool ok = true;
    switch (keyword_of(word)) {
      case kw_attach:
        ok = args.parse_code(kCarriers, carrier_kind) && args.parse_handle_name(carrier);
        break;
      case kw_detach:
        invert.attached_to = nullptr;
        // Forgets a carrier named earlier in the group, so that of several attach and detach words
        // the last one counts.
        carrier = nullptr;
        break;
      case kw_enabled:
        ok = args.parse_onoff(invert.enabled);
        break;
      case kw_origin:
        ok = args.parse_vector(invert.origin);
        break;
      case kw_xpoint:
        ok = args.parse_vector(invert.x_point);
        break;
      // Only the y point is left, since parse_token_list admits no other words than those listed
      // above.
      default:
        ok = args.parse_vector(invert.y_point);
    }
    if (!ok) return false;
  }
  // The carrier is looked up once the whole group has been read, so only the last name given must
  // exist. If it isn't found, the points and the switch read with it are dropped too, but the
  // command goes on.
  if (carrier) {
    invert.attached_to = find_mirror_carrier(carrier_kind, carrier);
    if (!invert.attached_to) return true;
  }
  change_camera_mirror(camera, invert);
  return true;
}

std::optional<bool> set_camera(Keyword keyword, Args &args, Settings &camera, bool &activate) {
  switch (keyword) {
    case kw_active:
      // The assignment's value, true, is also the answer. The camera becomes active only when
      // store_camera gets the flag.
      return activate = true;
    case kw_clipping:
      return set_clipping(args, camera);
    case kw_focallength:
      return set_focal_length(args, camera);
    case kw_formaspectratio:
      return set_form_aspect_ratio(args, camera);
    case kw_invert:
      return set_invert(args, camera);
    case kw_lookup:
      return set_look_up(args, camera);
    case kw_resolutionoverride:
      return set_resolution_override(args, camera);
    case kw_subpixeloffset:
      return set_subpixel_offset(args, camera);
    case kw_window:
      return set_window(args, camera);
    default:
      return visit_setting<SettingParser>(args, keyword,
                                          [&](SettingParser &s) { camera_settings(s, camera); });
  }
}

/// A command that ends early leaves the camera as it was, but for the jitter and the mirror that it
/// had already: hosts see these change group by group.
void keep_block_changes(Settings &camera, const Settings &changed) {
  // For example, a subpixel offset followed by a window of 0 by 0 ends the command early, yet the
  // offset stays if the camera had a jitter before. A jitter or mirror first made by such a
  // command is lost with the copy.
  if (camera.drt) camera.drt = changed.drt;
  if (camera.invert) camera.invert = changed.invert;
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Camera(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Camera()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  Camera *existing = g_scene->cameras.find(name);
  // The groups change only this copy, which starts from the camera of that name or from the
  // defaults. Nothing reaches the scene before the last group has been read.
  Camera::Settings settings = existing ? existing->settings : Camera::Settings();
  bool activate = false;
  const bool complete = for_each_group(
      args, [&](Keyword keyword) { return set_camera(keyword, args, settings, activate); });
  if (complete) {
    store_camera(name, std::move(settings), activate);
    // Must follow the store, as until then the scene holds the old resolution.
    check_camera_resolution_change();
  } else if (existing) {
    keep_block_changes(existing->settings, settings);
  }
}
