// The settings that Qv_Light and Qv_Inquire_Light name by the same keywords.
#pragma once

#include "core/settings.h"
#include "scene/light.h"

namespace qv {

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
