#include "render/pass_lights.h"

#include <algorithm>

#include "render/shadow_map.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr float kNegligible = 0.002f;

const QvShadowMap *usable_shadow_map(const QvLight &light) {
  const auto is_usable = [](const QvShadowMap &map) { return map.enabled && map.generated; };
  const auto found = std::ranges::find_if(light.shadow_maps, is_usable);
  return found == light.shadow_maps.end() ? nullptr : &*found;
}

}  // namespace

LightSet::LightSet(const QvInstance *instance) {
  for (const QvLight &light : qv_current_scene->lights) {
    const QvLight::Settings &settings = light.settings;
    if (!settings.enabled || !(settings.intensity >= kNegligible)) continue;
    bool diffuse = settings.diffuse, specular = settings.specular;
    if (instance) {
      const auto exception =
          std::ranges::find(instance->disabled_lights, &light, &QvDisabledLight::light);
      if (exception != instance->disabled_lights.end()) {
        if (!exception->illumination || !(exception->diffuse || exception->specular)) continue;
        diffuse &= exception->diffuse;
        specular &= exception->specular;
      }
    }
    if (settings.model == tok::AMBIENT_COMP) {
      ambient.r += settings.colour.r * settings.intensity;
      ambient.g += settings.colour.g * settings.intensity;
      ambient.b += settings.colour.b * settings.intensity;
      has_ambient = true;
      continue;
    }
    lights.push_back({.model = settings.model,
                      .diffuse = diffuse,
                      .specular = specular,
                      .intensity = settings.intensity,
                      .colour = settings.colour,
                      .position = light.eye_position,
                      .direction = light.eye_direction,
                      .dropoff = settings.dropoff,
                      .cos_cutoff = settings.cos_cutoff,
                      .cos_inner = settings.cos_inner,
                      .decay = settings.decay,
                      .distance = settings.distance,
                      .light = &light,
                      .shadow_map = usable_shadow_map(light)});
  }
}

const LightSet &PassLights::reaching(const QvInstance *instance) {
  if (instance && instance->disabled_lights.empty()) instance = nullptr;
  if (!last_ || instance != last_instance_) {
    last_ = &sets_.try_emplace(instance, instance).first->second;
    last_instance_ = instance;
  }
  return *last_;
}

}  // namespace qv
