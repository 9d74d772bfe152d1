// The lights of a render pass, as shading needs them.
#pragma once

#include <unordered_map>
#include <vector>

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
  const QvLight *light;
  const QvShadowMap *shadow_map;  ///< the first usable one, or null

  bool has_cone() const { return model == tok::LIGHT_SPOT && dropoff > 0; }
};

/// The lights that reach an instance.
struct LightSet {
  explicit LightSet(const QvInstance *instance);

  std::vector<ShadingLight> lights;  ///< without ambient ones
  QdColor ambient = {0, 0, 0};
  bool has_ambient = false;
};

/// The lights of a render pass, gathered when they are first asked for.
class PassLights {
 public:
  const LightSet &reaching(const QvInstance *instance);

 private:
  std::unordered_map<const QvInstance *, LightSet> sets_;  ///< null: no exceptions
  const QvInstance *last_instance_ = nullptr;
  const LightSet *last_ = nullptr;
};

}  // namespace qv
