// Lights, and the records of the shadow maps that they own.
#pragma once

#include <array>
#include <list>
#include <memory>
#include <string_view>

#include "core/tokens.h"
#include "scene/camera.h"

namespace qv {

class BdfReader;
class BdfWriter;
struct BdfSelection;

class ShadowMapImage;

struct ShadowMapSettings {
  Code culling_override = tok::OFF;
  int16_t resolution = 512;  ///< pixels in each direction
  float ambient_attenuation = 0;
  int16_t samples = 16;
  float res_factor = 1;
  float bias0 = 0.3f, bias1 = 0.4f;
  float min_size = 2;
  int16_t min_samples = 3;
  int16_t flags = 0;  ///< 1 fix1, 2 fix2, 4 fix3

  /// True when nobody has set a bias: then there is none. Others are lengths.
  bool has_usual_bias() const { return bias0 == 0.3f && bias1 == 0.4f; }
};

struct ShadowMap {
  ShadowMap();
  ~ShadowMap();

  std::string name;       ///< unique within the light
  std::string file_name;  ///< empty: the map is kept in memory only
  Camera *camera = nullptr;
  bool generated = false;
  bool load_failed = false;
  bool enabled = false;
  bool use_global_values = true;
  ShadowMapSettings params;
  /// +x -x +y -y +z -z from a lamp in the middle of things. Else the last one shows all, and may
  /// have one before it that shows small things from close by.
  std::array<std::unique_ptr<ShadowMapImage>, 6> faces;
};

struct Light : Entity {
  explicit Light(std::string name) : Entity(tok::LIGHT, std::move(name)) {}

  /// What commands edit as a copy and commit.
  struct Settings {
    Code model = tok::LIGHT_POINT;  ///< LIGHT_POINT, LIGHT_SPOT, LIGHT_DIRECTION or AMBIENT_COMP
    bool bdf_save = true;
    QdColor colour = {1, 1, 1};
    bool enabled = true;
    float intensity = 1;
    float distance = 0;                     ///< full intensity up to here
    QdVector shine_from = {100, 100, 100};  ///< position; of a directional light its direction
    QdVector shine_at = {0, 0, 0};
    int16_t dropoff = 1;
    float cutoff = 22.5f;  ///< half-angle of the spot cone in degrees
    float delta = 0;       ///< width of the cone's soft edge in degrees, inside the cutoff
    int16_t decay = 2;
    bool diffuse = true, specular = true;

    float cos_cutoff = 0, cos_inner = 0;  ///< kept by check_light_params

    bool has_cone() const { return model == tok::LIGHT_SPOT && dropoff > 0; }
  } settings;

  QdMatrix matrix = kIdentity;
  Instance *attached_instance = nullptr;
  std::list<ShadowMap> shadow_maps;
};

/// The ambient light that every scene starts with. It has no shadow maps.
inline constexpr std::string_view kDefaultAmbient = "defaultambient";

/// Adds a light that was prepared outside of the scene, with its shadow maps; null after a report
/// when its name is taken.
Light *alloc_light(Light &&prepared, bool distance_given);

/// Ends a change of a light: repairs what makes no light, after a report, and derives the rest.
/// Unless it was given, a distance below 1 is replaced by that of the point shone at.
void check_light_params(Light &light, bool distance_given);

/// Another type of light needs other shadow maps.
void change_light_model(Light &light, Code model);

/// Moves a light, or turns a directional one.
void set_light_vector(std::string_view name, const QdVector &shine_from);

void add_default_ambient_light();
void delete_light(Light &light);
void copy_light(std::string_view source, std::string_view destination);
void attach_light(std::string_view light, std::string_view instance);
void detach_light(std::string_view light);
void detach_instance_from_lights(const Instance &instance);
void list_lights(const char *name);

void write_bdf_lights(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_light(BdfReader &file, const BdfSelection &selection);
void resolve_light_attachment(std::string_view light, std::string_view instance);

}  // namespace qv
