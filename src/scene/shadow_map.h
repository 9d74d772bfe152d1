// The shadow maps that lights own.
#pragma once

#include <optional>
#include <string_view>

#include "scene/bdf.h"
#include "scene/light.h"
#include "scene/shadow_map_image.h"

namespace qv {

/// Every light but "defaultambient" has a map of this name, which can't be removed or renamed.
inline constexpr std::string_view kDefaultShadowMap = "default";

/// What a command changes in a shadow map. What is not given, or out of range, stays as it is.
struct ShadowMapChanges {
  std::optional<std::string_view> file_name = {}, camera = {};  ///< empty: none
  std::optional<bool> enabled = {}, use_global_values = {};
  std::optional<Code> culling_override = {};
  std::optional<int16_t> resolution = {}, samples = {}, min_samples = {};
  std::optional<float> ambient_attenuation = {}, res_factor = {}, bias0 = {}, bias1 = {},
                       min_size = {};
};

/// The light's map of exactly that name, or null. Reports nothing.
ShadowMap *find_shadow_map(Light &light, std::string_view name);
/// A new map; null after a report when the name is empty or taken.
ShadowMap *add_shadow_map(Light &light, std::string_view name);
/// Changes the light's map of that name, which is created when there is none.
void change_shadow_map(Light &light, std::string_view name, const ShadowMapChanges &changes);
bool rename_light_shadow_map(Light &light, std::string_view old_name, std::string_view new_name);
void remove_shadow_map(Light &light, ShadowMap &map);
/// Gives a light maps with the names and files of another's. A pass reads their images.
void copy_shadow_maps(const Light &source, Light &light);

/// The map's own settings, or those of the scene that it uses instead.
const ShadowMapSettings &settings_in_force(const ShadowMap &map);

/// Frees the computed images, so that the next render with shadows makes or reads them again.
void free_shadow_images(ShadowMap &map);
void free_shadow_images(Light &light);

void list_shadow_maps(const Light &light);

void write_bdf_shadow_map(BdfWriter &file, const Light &light);
/// Reads one map's block into a light. `camera` receives the name of the map's camera, which may
/// come later in the file. Null after a report.
ShadowMap *read_bdf_shadow_map(BdfReader &file, Light &light, std::string &camera);

void resolve_shadow_map_camera(std::string_view light, std::string_view map,
                               std::string_view camera);
void write_bdf_shadow_map_settings(BdfWriter &file, const ShadowMapSettings &params);
/// Reads one packet of those; false when it is none of them.
bool read_bdf_shadow_map_setting(BdfReader &file, uint16_t opcode, ShadowMapSettings &params);

/// Frees the computed images of a light's shadow map, of all of its, or of all lights.
void flush_shadow_maps(const char *light, const char *map);

}  // namespace qv
