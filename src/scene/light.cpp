// Lights of the scene.
#include "scene/light.h"

#include <algorithm>
#include <utility>

#include "core/report.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

using Settings = Light::Settings;

// The distance is that between the two default points, rounded: from (100, 100, 100) to the origin
// it is the root of 30000, about 173.2.
void reset_vectors(Settings &light) {
  const Settings defaults;
  light.shine_from = defaults.shine_from;
  light.shine_at = defaults.shine_at;
  light.distance = 173;
}

void check_direction(Settings &light) {
  // Only a copy is normalized, to find out whether the vector has a usable length; a good
  // shine_from stays as it was given.
  QdVector direction = light.shine_from;
  if (vector_normalize_length(direction) >= 0) return;
  light.shine_from = {1, 1, 1};
  report(Severity::error, "ERR_LITE_DIRVEC", "check_light_params()");
}

void check_distance(Settings &light, bool distance_given) {
  constexpr float kSmallest = 0.0001f;
  // A distance of 0.5 stays if it was given and is otherwise replaced by the one between the two
  // points. A value of 0 is replaced either way, and so is a NaN, which fails each comparison.
  if (light.distance > kSmallest && (light.distance >= 1 || distance_given)) return;
  QdVector direction;
  light.distance = vector_direction_distance(light.shine_from, light.shine_at, direction);
  if (light.distance >= 0) return;
  reset_vectors(light);
  report(Severity::error, "ERR_LITE_SH_AT", "check_light_params()");
}

float cosine_of_degrees(float angle) {
  constexpr double kRadians = 0.017453292519943295;
  return static_cast<float>(std::cos(angle * kRadians));
}

void check_cone(Settings &light) {
  constexpr char kCaller[] = "check_light_params()";
  QdVector axis;
  // Needed although check_distance() has run: that returns early for a distance of, say, 5, even
  // when both points coincide.
  if (vector_direction_distance(light.shine_from, light.shine_at, axis) < 0) {
    reset_vectors(light);
    report(Severity::error, "ERR_LITE_SH_CLOSE", kCaller);
  }
  // Written as a negated range so that a NaN is caught too. The cutoff has to be repaired before
  // delta, which is compared with it.
  if (!(light.cutoff > 0 && light.cutoff < 90)) {
    const float bad_cutoff = std::exchange(light.cutoff, Settings().cutoff);
    report(Severity::error, "ERR_LITE_CUTOFF", kCaller, bad_cutoff);
  }
  if (!(light.delta >= 0 && light.delta <= light.cutoff)) {
    const float bad_delta = std::exchange(light.delta, 0.0f);
    report(Severity::error, "ERR_LITE_DELTA", kCaller, bad_delta, light.cutoff);
  }
  // With a cutoff of 30 and a delta of 10 degrees these become about 0.866 and 0.940. The inner
  // cosine is never the smaller one, since delta lies between 0 and the cutoff.
  light.cos_cutoff = cosine_of_degrees(light.cutoff);
  light.cos_inner = cosine_of_degrees(light.cutoff - light.delta);
}

void detach(Light &light) {
  light.attached_instance = nullptr;
  free_shadow_images(light);
}

}  // namespace

// --- creating and changing ----------------------------------------------------------------------

Light *alloc_light(Light &&prepared, bool distance_given) {
  NamedList<Light> &lights = g_scene->lights;
  // Tested before the shadow maps are moved out, so a refused light is still whole for the caller.
  // Name, settings, matrix and shadow maps are taken over, but not an attachment or a group.
  if (lights.find(prepared.name)) {
    report(Severity::error, "ERR_EXISTS_LIGHT", "alloc_light()", prepared.name);
    return nullptr;
  }
  Light &light = lights.add(prepared.name);
  light.settings = prepared.settings;
  light.matrix = prepared.matrix;
  light.shadow_maps = std::move(prepared.shadow_maps);
  if (light.name != kDefaultAmbient && !find_shadow_map(light, kDefaultShadowMap)) {
    add_shadow_map(light, kDefaultShadowMap);
  }
  check_light_params(light, distance_given);
  return &light;
}

void check_light_params(Light &light, bool distance_given) {
  Settings &settings = light.settings;
  if (!settings.enabled) free_shadow_images(light);
  if (settings.model == tok::LIGHT_DIRECTION) check_direction(settings);
  // The distance comes before the cone, as both may reset the two points and the cone's cosines
  // are derived last.
  if (settings.model == tok::LIGHT_POINT || settings.model == tok::LIGHT_SPOT) {
    check_distance(settings, distance_given);
  }
  if (settings.has_cone()) check_cone(settings);
}

void change_light_model(Light &light, Code model) {
  // Compared before the assignment, so that setting the same model again keeps the shadow images.
  if (light.settings.model != model) free_shadow_images(light);
  light.settings.model = model;
}

void set_light_vector(std::string_view name, const QdVector &shine_from) {
  Light *light = find_light(name);
  if (!light) return;
  light->settings.shine_from = shine_from;
  // Zero makes check_distance() measure anew from the new position. A directional light skips that
  // check and keeps the 0.
  light->settings.distance = 0;
  check_light_params(*light, false);
}

void add_default_ambient_light() {
  Light light{std::string(kDefaultAmbient)};
  light.settings.model = tok::AMBIENT_COMP;
  if (!alloc_light(std::move(light), false)) {
    report(Severity::error, "ERR_DEFAMB_ALLOC", "add_default_ambient_light()");
  }
}

void copy_light(std::string_view source_name, std::string_view copy_name) {
  // Copying a light onto itself would clear its shadow maps before they could be copied.
  if (source_name == copy_name) {
    report(Severity::error, "ERR_COPY_LIGHT", "QV_Copy_Light()", source_name);
    return;
  }
  const Light *source = find_light(source_name);
  if (!source) return;
  NamedList<Light> &lights = g_scene->lights;
  // An existing light of that name is overwritten in place and stays in its own group; the
  // source's group is not copied.
  Light *copy = lights.find(copy_name);
  if (!copy) copy = &lights.add(std::string(copy_name));
  copy->settings = source->settings;
  copy->matrix = source->matrix;
  copy->attached_instance = source->attached_instance;
  copy->shadow_maps.clear();
  copy_shadow_maps(*source, *copy);
}

void delete_light(Light &light) {
  delete_disabled_light(light);
  if (const Group *group = light.group) {
    // Reported first, because the group itself goes when this was its last member, and its name
    // with it.
    report(Severity::warning, "ERR_LITE_RM_GRP", "delete_light()", light.name, group->name);
    remove_from_group(light);
  }
  g_scene->lights.remove(light);
}

// --- lights on instances ------------------------------------------------------------------------

void attach_light(std::string_view light_name, std::string_view instance_name) {
  constexpr char kCaller[] = "attach_light()";
  Light *light = find_light(light_name);
  if (!light) return;
  // An attached light is not moved silently; it has to be detached first.
  if (light->attached_instance) {
    report(Severity::error, "ERR_LITE_AL_ATTACH", kCaller, light_name, instance_name,
           light->attached_instance->name);
    return;
  }
  Instance *instance = find_instance(instance_name);
  if (!instance) return;
  if (instance->master) {
    report(Severity::error, "ERR_ATTACH_LITE_EMPTY_INST", kCaller, light_name, instance_name,
           instance_name);
    return;
  }
  light->attached_instance = instance;
  free_shadow_images(*light);
}

void detach_light(std::string_view name) {
  Light *light = find_light(name);
  if (!light) return;
  if (light->attached_instance) {
    detach(*light);
  } else {
    report(Severity::error, "ERR_LITE_DETACH", "detach_light()", name);
  }
}

void detach_instance_from_lights(const Instance &instance) {
  // Clears each pointer to the instance, which would dangle once the instance is gone. The
  // instance must still exist here, as its name goes into the report.
  for (Light &light : g_scene->lights) {
    if (light.attached_instance != &instance) continue;
    detach(light);
    report(Severity::info, "ERR_LITE_INST_DETACH", "detach_instance_from_lights()", instance.name,
           light.name);
  }
}

}  // namespace qv
