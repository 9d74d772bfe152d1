// The lights of a render pass, as shading needs them.
#pragma once

#include <unordered_map>
#include <vector>

#include "render/shadow_map.h"
#include "render/view.h"
#include "scene/light.h"

namespace qv {

struct ShadingLight {
  Code model;
  bool diffuse, specular;
  float intensity;
  QdColor colour;
  QdVector position;   ///< of spot and point lights, in eye space
  QdVector direction;  ///< towards a directional light; the axis of a spot light
  int dropoff;         ///< of a spot light; 0 or less: it has no cone
  float cos_cutoff, cos_inner;
  int decay;
  float distance;
  const Light *light;
  const LightShadows *shadows;  ///< null for none

  bool has_cone() const { return model == tok::LIGHT_SPOT && dropoff > 0; }
};

/// Where a light stands in eye space.
struct EyeLight {
  QdVector position = {};   ///< of spot and point lights
  QdVector direction = {};  ///< a unit vector: towards a directional light, or a spot light's axis
  float distance = 0;       ///< up to which a spot or point light has its full intensity
  const LightShadows *shadows = nullptr;
};
using EyeLights = std::unordered_map<const Light *, EyeLight>;

/// The lights that reach an instance.
struct LightSet {
  LightSet(const Instance *instance, const EyeLights &places);

  std::vector<ShadingLight> lights;  ///< without ambient ones
  QdColor ambient = {0, 0, 0};
  bool has_ambient = false;
};

/// Towards a directional light in the world. `carrier` is the matrix of what it is attached to.
QdVector world_light_direction(const Light &light, const QdMatrix &carrier);

class PassLights {
 public:
  /// Brings the lights of the scene into a view.
  void place(const View &view, Follow follow, const SceneOptions &options);
  /// Gathers them when they are first asked for. Null: those without exceptions.
  const LightSet &reaching(const Instance *instance);

 private:
  EyeLights places_;
  std::unordered_map<const Light *, LightShadows> shadows_;
  std::unordered_map<const Instance *, LightSet> sets_;  ///< null: no exceptions
  const Instance *last_instance_ = nullptr;
  const LightSet *last_ = nullptr;
};

}  // namespace qv
