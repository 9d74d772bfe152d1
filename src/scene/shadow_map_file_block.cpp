// Shadow maps in scene files: their settings, not their images.
#include "scene/bdf_fields.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

enum : uint16_t { kFileName = 15, kCamera = 16, kMapBlock = 1024, kName = 2092 };

// Serves both directions: a BdfFieldWriter writes each field listed here, a BdfFieldReader takes
// the one that matches its opcode. A field added here is thus written and read under the same
// number.
void map_fields(auto &f, auto &map) {
  f.flag(13, map.enabled);
  f.flag(2354, map.use_global_values);
}

// Shared by the blocks of maps and by the two functions below, which handle bare settings without
// a block around them.
void params_fields(auto &f, auto &params) {
  f.number(2353, params.resolution, 1);
  f.culling(2356, params.culling_override);
  f.real(2093, params.ambient_attenuation, 0);
  f.number(2094, params.samples, 0);
  f.real(2095, params.res_factor, 0);
  f.real(2096, params.bias0, 0);
  f.real(2097, params.bias1, 0);
  f.real(2098, params.min_size, 0);
  f.number(2099, params.min_samples, 0);
  f.number(2417, params.flags);
}

}  // namespace

void write_bdf_shadow_map_settings(BdfWriter &file, const ShadowMapSettings &params) {
  BdfFieldWriter fields(file);
  params_fields(fields, params);
}

bool read_bdf_shadow_map_setting(BdfReader &file, uint16_t opcode, ShadowMapSettings &params) {
  BdfFieldReader field(file, opcode);
  params_fields(field, params);
  return field.found();
}

void write_bdf_shadow_map(BdfWriter &file, const Light &light) {
  for (const ShadowMap &map : light.shadow_maps) {
    const BdfWriter::Block block(file, kMapBlock);
    file.string(kName, map.name);
    if (!map.file_name.empty()) file.string(kFileName, map.file_name);
    // Stored by name, as a pointer means nothing in a file; resolve_shadow_map_camera turns the
    // name back into a camera.
    if (map.camera) file.string(kCamera, map.camera->name);
    BdfFieldWriter fields(file);
    map_fields(fields, map);
    params_fields(fields, map.params);
  }
}

ShadowMap *read_bdf_shadow_map(BdfReader &file, Light &light, std::string &camera) {
  // Collects the packets first, so that a block that can't be read adds no map to the light.
  ShadowMap settings;
  const auto read_packet = [&](uint16_t opcode) {
    switch (opcode) {
      case kName:
        settings.name = file.read_string();
        return true;
      case kFileName:
        settings.file_name = file.read_string();
        return true;
      case kCamera:
        camera = file.read_string();
        return true;
    }
    BdfFieldReader field(file, opcode);
    map_fields(field, settings);
    params_fields(field, settings.params);
    return field.found();
  };
  if (!file.read_block("QV_Read_BDF_ShadowMap()", kMapBlock, read_packet)) return nullptr;

  ShadowMap *map = add_shadow_map(light, settings.name);
  if (!map) return nullptr;
  // Must come before change_shadow_map, which compares the biases at its end: a file with bias0 at
  // 0.5 and bias1 at 0.3 thus gives a map with both at 0.5, and a report.
  map->params = settings.params;
  map->params.flags = 0;  // only those of the scene count
  change_shadow_map(light, map->name,
                    {.file_name = settings.file_name,
                     .enabled = settings.enabled,
                     .use_global_values = settings.use_global_values});
  return map;
}

// Works through change_shadow_map, so a map name that the light lacks creates a map.
void resolve_shadow_map_camera(std::string_view light_name, std::string_view map_name,
                               std::string_view camera) {
  Light *light = find_light(light_name);
  if (!light) return;
  // Needs a variable of its own, since the changes hold only a view of the name.
  const std::string name = translate_name(tok::CAMERA, camera);
  change_shadow_map(*light, map_name, {.camera = name});
}

}  // namespace qv
