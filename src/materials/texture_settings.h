// The settings that Qv_Texture and Qv_Inquire_Texture name by the same keywords.
#pragma once

#include "core/settings.h"
#include "scene/texture.h"

namespace qv {

// `s` sets the direction: a visitor that parses stores into the fields, one that inquires reads
// them, and `texture` may then be const. A setting added to a list here serves both.
void common_texture_settings(auto &s, auto &texture) {
  s.flag(kw_enabled, texture.enabled);
  s.enabled(kw_bdfsave, texture.bdf_save);
}

void image_settings(auto &s, auto &texture) {
  s.enabled(kw_computemap, texture.map_matrix_computed);
  s.nonneg(kw_mipmapblur, texture.mapping.mipmap_blur);
  s.enabled(kw_wrapu, texture.mapping.wrap_u);
  s.enabled(kw_wrapv, texture.mapping.wrap_v);
}

void alpha_settings(auto &s, auto &alpha) {
  s.enabled(kw_invert, alpha.invert);
  s.colour(kw_chromakeycolor, alpha.key_colour);
}

void pattern_settings(auto &s, auto &texture) {
  auto &pattern = texture.pattern;
  s.tint(kw_color1, pattern.colour1);
  s.tint(kw_color2, pattern.colour2);
  s.tint(kw_color3, pattern.colour3);
  s.nonneg(kw_frequency, pattern.frequency);
  s.nonneg(kw_turbscale, pattern.turbulence);
  // Keyword n goes with element n - 1, so kw_param4 is param[3]; the keywords must stay in this
  // order.
  int index = 0;
  for (const Keyword keyword : {kw_param1, kw_param2, kw_param3, kw_param4, kw_param5, kw_param6}) {
    s.real(keyword, pattern.param[index++]);
  }
}

}  // namespace qv
