/*
 * Keeps the lists of what is left out for single instances: other instances in their automatic
 * maps, and lights in their lighting. An instance list holds plain pointers, while a light entry
 * also says which components are still on. The change functions look entities up by name and edit
 * one list; the delete functions go through the scene's instances and must run before the entity
 * is gone, or its pointers would dangle.
 */
#include "scene/exceptions.h"

#include <algorithm>

#include "core/report.h"
#include "scene/scene.h"

namespace qv {

void change_disabled_instance(std::vector<Instance *> &list, std::string_view name, bool enable) {
  Instance *instance = find_instance(name);
  if (!instance) return;
  const auto entry = std::find(list.begin(), list.end(), instance);
  if (enable) {
    if (entry == list.end()) {
      report(Severity::warning, "ERR_DIL_NO_INST", "change_disabled_instance()", name);
    } else {
      list.erase(entry);
    }
  } else if (entry == list.end()) {
    list.insert(list.begin(), instance);
    // Set once and not cleared on enabling, as another list may still hold the instance. It lets
    // delete_disabled_instance skip the search for instances that were never left out.
    instance->left_out_of_maps = true;
  }
}

bool change_disabled_instance(const Instance &owner, std::vector<Instance *> &list,
                              std::string_view name, bool enable) {
  constexpr char kCaller[] = "QV_Parse_Common_AutoEnvMap_Params()";
  if (name != owner.name) {
    change_disabled_instance(list, name, enable);
    return true;
  }
  if (enable) {
    report(Severity::error, "ERR_ENVMAP_EQINST", kCaller, name);
  } else {
    report(Severity::error, "ERR_ENVMAP_EQINSTADD", kCaller, name);
  }
  return false;
}

void change_disabled_light(Instance &instance, std::string_view light_name, Code component,
                           bool on) {
  Light *light = find_light(light_name);
  if (!light) return;
  std::vector<DisabledLight> &list = instance.disabled_lights;
  auto entry = std::find_if(list.begin(), list.end(),
                            [&](const DisabledLight &other) { return other.light == light; });
  // No entry means that the light is fully on, so there is nothing to switch on. A new entry
  // starts with all three components on, and the switch below turns one off.
  if (entry == list.end()) {
    if (on) {
      report(Severity::warning, "ERR_LITE_ENA", "change_disabled_light()", light_name);
      return;
    }
    entry = list.insert(list.begin(), {light});
  }
  switch (component) {
    case tok::DIFFUSE_COMP:
      entry->diffuse = on;
      break;
    case tok::SPECULAR_COMP:
      entry->specular = on;
      break;
    case tok::ILLUMINATION:
      entry->illumination = on;
      break;
  }
  // Keeps the rule that a listed light has at least one component off.
  if (entry->diffuse && entry->specular && entry->illumination) list.erase(entry);
}

void delete_disabled_instance(const Instance &instance) {
  if (!instance.left_out_of_maps) return;
  for (Instance &other : g_scene->instances) {
    std::erase(other.auto_cube_map.disabled_instances, &instance);
    std::erase(other.auto_reflect_map.disabled_instances, &instance);
  }
}

void delete_disabled_light(const Light &light) {
  for (Instance &instance : g_scene->instances) {
    std::erase_if(instance.disabled_lights,
                  [&](const DisabledLight &entry) { return entry.light == &light; });
  }
}

}  // namespace qv
