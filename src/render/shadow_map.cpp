// The passes that make shadow maps, before a picture is rendered.
#include "render/shadow_map.h"

#include "core/library.h"
#include "core/report.h"
#include "render/pass.h"
#include "render/shadow_cameras.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr char kCaller[] = "Qv_Create_Shadowmap()";

/// Makes the images of one map.
class MapMaker {
 public:
  // The initializers build on each other: size_ reads settings_, and cameras_ takes both, so these
  // members must stay declared in that order. A resolution of 0 or 1 becomes 2.
  MapMaker(const Light &light, ShadowMap &map, const ShadowScene &scene)
      : light_(light),
        map_(map),
        settings_(settings_in_force(map)),
        size_(std::max<int16_t>(settings_.resolution, 2)),
        cameras_(light, scene, settings_, size_) {}

  /// False when there is a picture missing.
  bool run() {
    // Without casters there is nothing to draw, yet the map counts as made.
    if (!cameras_.any_casters()) return true;
    if (map_.camera) return render(0, map_.camera->settings);
    if (const auto camera = cameras_.widest()) {
      // With a closer camera the widest view goes to face 1 and the closer one to face 0; without
      // one the widest takes face 0. The closer pass runs only when the wide one succeeded.
      const auto closer = cameras_.closer(*camera);
      return render(closer ? 1 : 0, *camera) && (!closer || render(0, *closer, true));
    }
    // A face without a camera is passed over and is no failure, but the first pass that fails ends
    // the loop.
    for (int face = 0; face < static_cast<int>(map_.faces.size()); ++face) {
      const auto camera = cameras_.face(face);
      if (camera && !render(face, *camera)) return false;
    }
    return true;
  }

 private:
  void tell_of_face(int face, bool closer) const {
    if (g_scene->quiet) return;
    if (light_.settings.model == tok::LIGHT_POINT) {
      report(Severity::info, "ERR_SM_GEN_PNT", kCaller, face + 1, light_.name);
    } else if (light_.settings.model == tok::LIGHT_SPOT) {
      report(Severity::info, "ERR_SM_GEN_SPOT", kCaller, light_.name);
    } else if (closer) {
      report(Severity::info, "ERR_SM_GEN_DIREC_PASS2", kCaller, light_.name);
    } else {
      report(Severity::info, "ERR_SM_GEN_DIREC", kCaller, light_.name);
    }
  }

  bool render(int face, const Camera::Settings &camera, bool closer = false) {
    tell_of_face(face, closer);
    PassRequest request;
    SceneOptions &options = request.options;
    options.render_level = tok::SHADOWMAP;
    options.display_mode = tok::USERDEFINED;
    options.antialias = options.preview_mode = options.shadows = options.single_step = false;
    options.field = tok::OFF;
    if (settings_.culling_override != tok::DISABLED) options.culling = settings_.culling_override;
    request.camera = camera;
    request.camera->resolution_override_x = request.camera->resolution_override_y = size_;
    request.shadow = {&map_, face};
    // Only an instance with both flags off is left out, so one that is shadowed but casts nothing
    // is still drawn into the map.
    request.leaves_out = [](const Instance &instance) {
      return !instance.casts_shadows && !instance.shadowed;
    };
    return render_pass(std::move(request));
  }

  const Light &light_;
  ShadowMap &map_;
  const ShadowMapSettings settings_;
  const int16_t size_;
  const ShadowCameras cameras_;
};

void render_shadow_map(const Light &light, ShadowMap &map, const ShadowScene &scene) {
  // The old images go first. When a pass fails, the map isn't marked here as generated and no file
  // is written.
  free_shadow_images(map);
  if (!MapMaker(light, map, scene).run()) return;
  // Also without images: its file must not keep older ones.
  map.generated = true;
  if (!map.file_name.empty()) write_shadow_images(map);
}

/// Asks the host whether maps are to be made. `first` is the light of the first one.
bool are_shadow_maps_wanted(Light &first) {
  enum : QdInt { kMakeAnew, kMakeNone, kNoShadows, kAbort = 4 };
  // A host that leaves the answer alone gets the maps made, and so does one that answers with a
  // number not listed above, such as 3.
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
      // This changes the scene's own option, so it outlasts this call.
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
  std::optional<ShadowScene> scene;
  for (Light &light : g_scene->lights) {
    if (!light.settings.enabled || light.settings.model == tok::AMBIENT_COMP) continue;
    for (ShadowMap &map : light.shadow_maps) {
      if (!map.enabled) continue;
      // Only the first map to be made gets past the exchange, so the host is asked once, and not
      // at all when there is no such map. A refusal ends the whole walk. The scene's boxes are
      // gathered once, after the yes, and serve all the lights.
      if (!std::exchange(asked, true)) {
        if (!are_shadow_maps_wanted(light)) return;
        scene.emplace();
      }
      render_shadow_map(light, map, *scene);
    }
  }
}

}  // namespace qv
