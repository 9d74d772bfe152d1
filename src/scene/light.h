// Light records and the shadow maps that lights own.
#pragma once

#include <array>
#include <list>
#include <memory>

#include "scene/camera.h"

namespace qv {

struct QvShadowMapImage;

struct QvShadowMapParams {
  Code culling_override = tok::OFF;
  int16_t resolution = 512;  ///< pixels in each direction
  float ambient_attenuation = 0;
  int16_t samples = 16;
  float res_factor = 1;
  float bias0 = 0.3f, bias1 = 0.4f;
  float min_size = 2;
  int16_t min_samples = 3;
  int16_t flags = 0;  ///< 1 fix1, 2 fix2, 4 fix3
};

struct QvShadowMap {
  QvShadowMap();
  ~QvShadowMap();

  std::string name;       ///< unique within the light
  std::string file_name;  ///< empty: the map is kept in memory only
  Camera_Type *camera = nullptr;
  bool generated = false;
  bool load_failed = false;
  bool enabled = false;
  bool use_global_values = true;
  QvShadowMapParams params;
  /// +x -x +y -y +z -z for a point light, else the first only.
  std::array<std::unique_ptr<QvShadowMapImage>, 6> faces;
};

struct QvLight : Comm_Type {
  explicit QvLight(std::string name) : Comm_Type(tok::LIGHT, std::move(name)) {}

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
  } settings;

  QdMatrix matrix = kIdentity;
  QvInstance *attached_instance = nullptr;
  std::list<QvShadowMap> shadow_maps;

  /// In eye space, as of the latest xform_lights_to_eye_space: a unit direction towards the light.
  QdVector eye_position = {}, eye_direction = {};
};

}  // namespace qv
