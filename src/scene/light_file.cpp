// Lights in scene files.
#include <algorithm>
#include <vector>

#include "core/choices.h"
#include "scene/bdf_fields.h"
#include "scene/light.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

// These codes are stored in scene files, so changing one makes existing files unreadable in that
// part. The same holds for the numbers in light_fields().
enum : uint16_t {
  kMatrix = 3,
  kName = 9,
  kInstance = 17,
  kLightBlock = 1022,
  kShadowMapBlock = 1024,
  kAttached = 2091
};

// One list serves both directions: the writer is handed all fields in one pass, while the reader
// is built for a single opcode and passes through the list once per packet. A field added here is
// therefore both saved and loaded. Its code must differ from those that read_packet() handles
// itself, since they are taken first.
void light_fields(auto &f, auto &light) {
  f.code(2077, light.model, kLightModels, tok::LIGHT_POINT);
  f.flag(13, light.enabled);
  f.colour(2078, light.colour);
  f.real(2079, light.intensity);
  f.vertex(2080, light.shine_from);
  f.vertex(2081, light.shine_at);
  f.number(2082, light.dropoff);
  f.number(2083, light.decay, 0);
  f.wide_real(2084, light.distance, 0);
  f.wide_real(2085, light.cutoff, 0);
  f.wide_real(2086, light.cos_cutoff);
  f.wide_real(2087, light.delta, 0);
  f.wide_real(2088, light.cos_inner);
  f.flag(2089, light.diffuse);
  f.flag(2090, light.specular);
}

// has_cone() needs a dropoff above 0, so a spot light that passes through here has a cone.
void raise_dropoff(Light::Settings &light) {
  light.dropoff = std::max<int16_t>(light.dropoff, 1);
}

void write_light(BdfWriter &file, Light &light) {
  // This changes the light in the scene as well, not just what is written.
  raise_dropoff(light.settings);
  const BdfWriter::Block block(file, kLightBlock);
  // The name goes first because the reader decides by it whether to abandon the rest of the block.
  file.string(kName, light.name);
  BdfFieldWriter fields(file);
  light_fields(fields, light.settings);
  file.shorts(kAttached, light.attached_instance != nullptr);
  file.matrix(kMatrix, light.matrix);
  if (light.attached_instance) file.string(kInstance, light.attached_instance->name);
  write_bdf_shadow_map(file, light);
}

class LightReader {
 public:
  LightReader(BdfReader &file, const BdfSelection &selection)
      : file_(file), selection_(selection) {}

  // Packets are only collected in the members; the scene changes in create(), after the whole
  // block was read. A light that was not selected still counts as read. Without a name a bad value
  // is reported and nothing is created, because selected_ is still false.
  bool read() {
    if (!file_.read_block("QV_Read_BDF_Light()", kLightBlock,
                          [&](uint16_t opcode) { return read_packet(opcode); })) {
      return false;
    }
    if (light_.name.empty()) file_.report_bad_value();
    if (selected_) create();
    return true;
  }

 private:
  struct MapCamera {
    std::string map, camera;
  };

  bool read_packet(uint16_t opcode) {
    switch (opcode) {
      case kName:
        light_.name = file_.read_string();
        selected_ = !light_.name.empty() && selection_.matches(light_.name);
        if (!selected_) file_.abandon_block();
        return true;
      case kAttached:
        file_.read_flag();  // the instance's name says it
        return true;
      case kMatrix:
        matrix_ = file_.read_matrix();
        return true;
      case kInstance:
        carrier_ = file_.read_string();
        return true;
      case kShadowMapBlock: {
        std::string camera;
        const ShadowMap *map = read_bdf_shadow_map(file_, light_, camera);
        // The camera is just a name so far, kept with its map until add_references() queues it.
        if (map && !camera.empty()) map_cameras_.push_back({map->name, camera});
        return true;
      }
    }
    BdfFieldReader field(file_, opcode);
    light_fields(field, light_.settings);
    return field.found();
  }

  void create() {
    Light::Settings &settings = light_.settings;
    raise_dropoff(settings);
    // Point and spot lights keep the cosines from the file for now; check_light_params() derives
    // them again when there is a cone.
    if (settings.model != tok::LIGHT_POINT && settings.model != tok::LIGHT_SPOT) {
      settings.cos_cutoff = settings.cos_inner = 0;
    }
    Light *light = g_scene->lights.find(light_.name);
    // The default ambient light is overwritten rather than added under another name, and is
    // dropped if the scene has none. Other lights whose name is taken get a new one, so the light
    // already there stays untouched.
    if (light_.name == kDefaultAmbient) {
      if (light) replace(*light);
    } else {
      if (light) light_.name = make_name_unique(tok::LIGHT, light_.name);
      light = alloc_light(std::move(light_), true);
    }
    if (!light) return;
    if (matrix_) light->matrix = *matrix_;
    add_references(*light);
  }

  void replace(Light &light) {
    light.settings = light_.settings;
    // attach_light() refuses a light that is attached already, so the old link has to go before
    // the queued one is resolved.
    light.attached_instance = nullptr;
    light.shadow_maps = std::move(light_.shadow_maps);
    check_light_params(light, true);
  }

  void add_references(const Light &light) {
    if (!carrier_.empty()) {
      // Queued under the name the light has in the scene, which may differ from the one in the
      // file.
      queue_reference(Resolve::light_on_instance, light.name, carrier_);
    }
    for (const auto &[map, camera] : map_cameras_) {
      queue_reference(Resolve::shadowmap_camera, light.name, map, camera);
    }
  }

  BdfReader &file_;
  const BdfSelection &selection_;
  Light light_{""};
  std::optional<QdMatrix> matrix_;
  std::string carrier_;
  std::vector<MapCamera> map_cameras_;
  bool selected_ = false;
};

}  // namespace

void write_bdf_lights(BdfWriter &file, const BdfSelection &selection) {
  for (Light &light : g_scene->lights) {
    if (!file.ok()) return;
    // The selection can override a light's save flag, but the name has to match in either case.
    const bool saved = light.settings.bdf_save || selection.ignore_save_flags;
    if (saved && selection.matches(light.name)) write_light(file, light);
  }
}

bool read_bdf_light(BdfReader &file, const BdfSelection &selection) {
  return LightReader(file, selection).read();
}

void resolve_light_attachment(std::string_view light, std::string_view instance) {
  // Goes through attach_light(), so a missing instance, or one with a master, is reported and the
  // light stays unattached.
  attach_light(light, translate_name(tok::INSTANCE, instance));
}

}  // namespace qv
