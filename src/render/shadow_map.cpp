// The passes that make shadow maps, before a picture is rendered.
#include "render/shadow_map.h"

#include "core/library.h"
#include "core/report.h"
#include "render/pass.h"
#include "render/shadow_cameras.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

constexpr char kCaller[] = "Qv_Create_Shadowmap()";

/// False when there is no picture.
bool render_face(ShadowMap &map, int face, const Camera::Settings &camera) {
  const ShadowMapSettings &settings = settings_in_force(map);
  PassRequest request;
  SceneOptions &options = request.options;
  options.render_level = tok::SHADOWMAP;
  options.display_mode = tok::USERDEFINED;
  options.antialias = options.preview_mode = options.shadows = options.single_step = false;
  options.field = tok::OFF;
  if (settings.culling_override != tok::DISABLED) options.culling = settings.culling_override;
  request.camera = camera;
  request.camera->resolution_override_x = request.camera->resolution_override_y =
      std::max<int16_t>(settings.resolution, 2);
  request.shadow = {&map, face};
  request.leaves_out = [](const Instance &instance) {
    return !instance.casts_shadows && !instance.shadowed;
  };
  return render_pass(std::move(request));
}

bool render_point_light(const Light &light, ShadowMap &map, const BoundingBox &casters) {
  for (int face = 0; face < static_cast<int>(map.faces.size()); ++face) {
    const auto camera = point_shadow_camera(light, face, casters);
    if (!camera) continue;
    report(Severity::info, "ERR_SM_GEN_PNT", kCaller, face + 1, light.name);
    if (!render_face(map, face, *camera)) return false;
  }
  return true;
}

bool render_directional_light(const Light &light, ShadowMap &map, const BoundingBox &casters) {
  const Camera::Settings camera = directional_shadow_camera(light, casters);
  report(Severity::info, "ERR_SM_GEN_DIREC", kCaller, light.name);
  if (!render_face(map, 0, camera)) return false;
  if (!map.faces[0]) return true;
  const auto fitted = fitted_shadow_camera(camera, *map.faces[0]);
  if (!fitted) return true;
  report(Severity::info, "ERR_SM_GEN_DIREC_PASS2", kCaller, light.name);
  return render_face(map, 0, *fitted);
}

void render_shadow_map(const Light &light, ShadowMap &map,
                       const std::optional<BoundingBox> &casters) {
  free_shadow_images(map);
  if (!casters) return;
  const Code model = light.settings.model;
  bool complete;
  if (map.camera) {
    if (model == tok::LIGHT_POINT) {
      report(Severity::info, "ERR_SM_GEN_PNT", kCaller, 1, light.name);
    } else if (model == tok::LIGHT_SPOT) {
      report(Severity::info, "ERR_SM_GEN_SPOT", kCaller, light.name);
    } else {
      report(Severity::info, "ERR_SM_GEN_DIREC", kCaller, light.name);
    }
    complete = render_face(map, 0, map.camera->settings);
  } else if (model == tok::LIGHT_POINT) {
    complete = render_point_light(light, map, *casters);
  } else if (model == tok::LIGHT_SPOT) {
    report(Severity::info, "ERR_SM_GEN_SPOT", kCaller, light.name);
    complete = render_face(map, 0, spot_shadow_camera(light));
  } else {
    complete = render_directional_light(light, map, *casters);
  }
  if (!complete) return;
  map.generated = true;
  if (!map.file_name.empty()) write_shadow_images(map);
}

/// Asks the host whether maps are to be made. `first` is the light of the first one.
bool are_shadow_maps_wanted(Light &first) {
  enum : QdInt { kMakeAnew, kMakeNone, kNoShadows, kAbort = 4 };
  QdInt answer = kMakeAnew;
  const QvUserConfirmHandler ask = user_confirmation_handler();
  if (g_scene->opt.confirm_shadowmaps && ask) {
    const QvUserConfirmRequest request = {2, nullptr, nullptr};
    ask(&request, &answer);
  }
  switch (answer) {
    case kMakeAnew:
      free_shadow_images(first);
      return true;
    case kMakeNone:
      return false;
    case kNoShadows:
      g_scene->opt.shadows = false;
      return false;
    case kAbort:
      report(Severity::fatal, "FATAL_USER_ABORT", "Qv_Create_All_Shadowmaps()");
      return false;
    default:
      return true;
  }
}

}  // namespace

void render_shadow_maps() {
  bool asked = false;
  std::optional<BoundingBox> casters;
  for (Light &light : g_scene->lights) {
    if (!light.settings.enabled || light.settings.model == tok::AMBIENT_COMP) continue;
    for (ShadowMap &map : light.shadow_maps) {
      if (!map.enabled) continue;
      if (!std::exchange(asked, true)) {
        if (!are_shadow_maps_wanted(light)) return;
        casters = worldspace_extents(true);
      }
      render_shadow_map(light, map, casters);
    }
  }
}

}  // namespace qv
