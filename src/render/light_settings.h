// The settings that Qv_Light and Qv_Inquire_Light name by the same keywords.
#pragma once

#include "core/settings.h"
#include "scene/light.h"

namespace qv {

/// What the shadow maps of lights and the options have in common.
void shadow_map_settings(auto &s, auto &map) {
  s.nonneg(kw_attenuation, map.ambient_attenuation);
  s.nonneg(kw_bias0, map.bias0);
  s.nonneg(kw_bias1, map.bias1);
  s.code(kw_cullingoverride, kCullings, map.culling_override);
  s.count(kw_minsamples, map.min_samples, 0);
  s.nonneg(kw_minsize, map.min_size);
  s.count(kw_numsamples, map.samples, 0);
  s.nonneg(kw_resfactor, map.res_factor);
  s.count(kw_shadowmapsize, map.resolution, 1);
}

void light_settings(auto &s, auto &light) {
  s.enabled(kw_bdfsave, light.bdf_save);
  s.colour(kw_color, light.colour);
  s.nonneg(kw_cutoff, light.cutoff);
  s.count(kw_decay, light.decay, 0);
  s.nonneg(kw_delta, light.delta);
  s.enabled(kw_diffuse, light.diffuse);
  s.nonneg(kw_distance, light.distance);
  s.count(kw_dropoff, light.dropoff, 1);
  s.flag(kw_enabled, light.enabled);
  s.real(kw_intensity, light.intensity);
  s.vector(kw_shineat, light.shine_at);
  s.vector(kw_shinedir, light.shine_from);
  s.vector(kw_shinefrom, light.shine_from);
  s.enabled(kw_specular, light.specular);
}

}  // namespace qv
