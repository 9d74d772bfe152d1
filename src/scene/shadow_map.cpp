/*
 * Finds, creates, edits, renames, copies and removes the shadow maps that a light owns. A map is
 * known by its name within its light, so add_shadow_map refuses an empty or taken name, and
 * change_shadow_map goes through it when the light has no such map yet. A different file name or
 * switching a map off drops the computed images through free_shadow_images, which leaves the map
 * and its settings in place.
 */
#include "scene/shadow_map.h"

#include <algorithm>
#include <cfloat>

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

// Both ends of the range are allowed. A value outside of it, or a NaN, fails the comparisons and
// leaves the field alone: where `low` is 3, a resolution of 2 is ignored and 3 is taken.
template <class T>
void change(T &field, const std::optional<T> &value, T low, T high) {
  if (value && *value >= low && *value <= high) field = *value;
}

// Giving the same name again keeps the images, and so does clearing the name; only a different
// name that is not empty frees them.
void change_file_name(ShadowMap &map, std::string_view name) {
  if (map.file_name == name) return;
  if (!name.empty()) free_shadow_images(map);
  map.file_name = name;
}

}  // namespace

ShadowMap::ShadowMap() = default;
ShadowMap::~ShadowMap() = default;

ShadowMap *find_shadow_map(Light &light, std::string_view name) {
  const auto found = std::ranges::find(light.shadow_maps, name, &ShadowMap::name);
  return found == light.shadow_maps.end() ? nullptr : &*found;
}

ShadowMap *add_shadow_map(Light &light, std::string_view name) {
  constexpr char kCaller[] = "add_shadowmap_node()";
  if (name.empty()) {
    report(Severity::error, "ERR_SM_NULL_IDNAME", kCaller);
    return nullptr;
  }
  if (find_shadow_map(light, name)) {
    report(Severity::error, "ERR_SM_ASSOC", kCaller, name);
    return nullptr;
  }
  ShadowMap &map = light.shadow_maps.emplace_back();
  map.name = name;
  return &map;
}

void change_shadow_map(Light &light, std::string_view name, const ShadowMapChanges &changes) {
  ShadowMap *map = find_shadow_map(light, name);
  if (!map) map = add_shadow_map(light, name);
  if (!map) return;

  if (changes.file_name) change_file_name(*map, *changes.file_name);
  if (changes.camera)
    map->camera = changes.camera->empty() ? nullptr : find_camera(*changes.camera);
  if (changes.enabled) {
    if (!*changes.enabled) free_shadow_images(*map);
    map->enabled = *changes.enabled;
  }
  map->use_global_values = changes.use_global_values.value_or(map->use_global_values);

  ShadowMapSettings &params = map->params;
  params.culling_override = changes.culling_override.value_or(params.culling_override);
  change<int16_t>(params.resolution, changes.resolution, 3, INT16_MAX);
  change<int16_t>(params.samples, changes.samples, 1, INT16_MAX);
  change<int16_t>(params.min_samples, changes.min_samples, 1, INT16_MAX);
  change(params.ambient_attenuation, changes.ambient_attenuation, 0.0f, 1.0f);
  change(params.res_factor, changes.res_factor, 0.0f, FLT_MAX);
  change(params.bias0, changes.bias0, 0.0f, FLT_MAX);
  change(params.bias1, changes.bias1, 0.0f, FLT_MAX);
  change(params.min_size, changes.min_size, 0.0f, FLT_MAX);
  // Comes after both biases are set, so that it judges the final pair. With 0.2 and 0.4 in place,
  // changing bias0 alone to 0.5 raises bias1 to 0.5 and reports it.
  if (params.bias1 < params.bias0) {
    params.bias1 = params.bias0;
    report(Severity::error, "ERR_SM_BIAS_ERR", "QV_Change_Shadowmap()");
  }
}

// Renaming a map to the name it already has fails too, because the search for the new name finds
// the map itself.
bool rename_light_shadow_map(Light &light, std::string_view old_name, std::string_view new_name) {
  constexpr char kCaller[] = "rename_shadowmap_node()";
  ShadowMap *map = find_shadow_map(light, old_name);
  if (!map) {
    report(Severity::error, "ERR_FIND_SHADOWMAP", kCaller, old_name);
  } else if (old_name == kDefaultShadowMap) {
    report(Severity::error, "ERR_SM_RENAME", kCaller);
  } else if (find_shadow_map(light, new_name)) {
    report(Severity::error, "ERR_SM_ASSOC", kCaller, new_name);
  } else {
    map->name = new_name;
    return true;
  }
  return false;
}

// Destroys the map unless it is the default one, so the caller must not use `map` afterwards.
void remove_shadow_map(Light &light, ShadowMap &map) {
  if (map.name == kDefaultShadowMap) {
    report(Severity::error, "ERR_SM_REMOVE", "remove_shadowmap_node()");
    return;
  }
  light.shadow_maps.remove_if([&](const ShadowMap &other) { return &other == &map; });
}

// Camera and settings of the copies stay at their defaults. Stops at the first name that `light`
// already has, keeping the copies made so far.
void copy_shadow_maps(const Light &source, Light &light) {
  for (const ShadowMap &original : source.shadow_maps) {
    ShadowMap *copy = add_shadow_map(light, original.name);
    if (!copy) return;
    copy->file_name = original.file_name;
  }
}

// The result refers into the map or the current scene and must not outlive it.
const ShadowMapSettings &settings_in_force(const ShadowMap &map) {
  return map.use_global_values ? g_scene->opt.shadowmap : map.params;
}

void free_shadow_images(ShadowMap &map) {
  for (auto &face : map.faces) face.reset();
  map.generated = map.load_failed = false;
}

void free_shadow_images(Light &light) {
  for (ShadowMap &map : light.shadow_maps) free_shadow_images(map);
}

void flush_shadow_maps(const char *light_name, const char *map_name) {
  constexpr char kCaller[] = "QV_Flush_Shadowmaps()";
  if (!light_name) {
    if (map_name) {
      report(Severity::error, "ERR_SM_NO_LITENAME", kCaller, map_name);
    } else {
      for (Light &light : g_scene->lights) free_shadow_images(light);
    }
    return;
  }
  Light *light = find_light(light_name);
  if (!light) return;
  if (!map_name) {
    free_shadow_images(*light);
  } else if (ShadowMap *map = find_shadow_map(*light, map_name)) {
    free_shadow_images(*map);
  } else {
    report(Severity::error, "ERR_FIND_SHADOWMAP", kCaller, map_name);
  }
}

}  // namespace qv
