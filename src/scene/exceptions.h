// Per-instance exceptions from lighting, and the settings of an instance's automatic maps.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/maths.h"
#include "scene/texture.h"

namespace qv {

struct Instance;
struct Light;

/// A light that is partly or wholly off for one instance.
struct DisabledLight {
  Light *light;
  bool illumination = true, diffuse = true, specular = true;
};

/// How one automatic environment or reflection map is rendered.
struct AutoMapSettings {
  int16_t frame_count = 1;
  int16_t image_resolution = 64;
  bool antialias_override = false;
  bool antialias = false;
  int16_t oversample_x = 1, oversample_y = 4;
  Code culling_override = tok::OFF;
  bool shadows_override = false;
  bool shadows = true;
  bool texture_override = false;
  bool texture = true;
};

struct AutoCubeMap {
  bool use_global_values = true;
  AutoMapSettings settings;
  QdVector origin_offset = {0, 0, 0};
  std::vector<Instance *> disabled_instances;        ///< left out of the map, newest first
  std::optional<std::array<ImageMapping, 6>> faces;  ///< once rendered; one without image is black
};

struct AutoReflectMap {
  bool use_global_values = true;
  AutoMapSettings settings = {.image_resolution = 512};
  std::vector<Instance *> disabled_instances;
  std::optional<ImageMapping> picture;  ///< once rendered
};

/// Leaves an instance out of a map (disable) or takes it in again.
void change_disabled_instance(std::vector<Instance *> &list, std::string_view name, bool enable);
/// The same in a list of `owner`, which can't name the owner itself: false after that report.
bool change_disabled_instance(const Instance &owner, std::vector<Instance *> &list,
                              std::string_view name, bool enable);

/// Switches one component (tok::DIFFUSE_COMP, SPECULAR_COMP or ILLUMINATION) of a light for an
/// instance.
void change_disabled_light(Instance &instance, std::string_view light_name, Code component,
                           bool on);

/// Takes an entity that goes away out of all lists.
void delete_disabled_instance(const Instance &instance);
void delete_disabled_light(const Light &light);

}  // namespace qv
