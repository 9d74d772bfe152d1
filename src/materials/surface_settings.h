// The settings that Qv_Surface and Qv_Inquire_Surface name by the same keywords.
#pragma once

#include "core/settings.h"
#include "scene/surface.h"

namespace qv {

// s decides the direction: a parser stores into surface, an inquiry reads from it. The body must
// therefore also compile for a const surface.
void surface_settings(auto &s, auto &surface) {
  s.colour(kw_color, surface.colour);
  // Each of these colours has its switch. While that is off, ShadeValues uses the diffuse colour
  // instead: with use_ambient_colour false, a red surface has a red ambient colour whatever
  // ambient_colour holds.
  s.switched_colour(kw_ambientcolor, surface.ambient_colour, surface.use_ambient_colour);
  s.switched_colour(kw_luminouscolor, surface.luminous_colour, surface.use_luminous_colour);
  s.switched_colour(kw_specularcolor, surface.specular_colour, surface.use_specular_colour);
  // The groups keep similar keywords apart: kw_reflectcoeff here sets reflect_opacity, kw_reflect
  // in the next group sets reflect, and chrome_settings() uses kw_reflectcoeff for
  // chrome.reflection.
  s.group(kw_opacity, [&](auto &g) {
    g.unit(kw_facecoeff, surface.face_opacity);
    g.unit(kw_reflectcoeff, surface.reflect_opacity);
    g.unit(kw_edgecoeff, surface.edge_opacity);
    g.nonneg(kw_edgeexp, surface.edge_exponent);
    g.enabled(kw_edge, surface.edge_enabled);
  });
  s.group(kw_shadingcoeffs, [&](auto &g) {
    g.nonneg(kw_luminous, surface.luminous);
    g.nonneg(kw_ambient, surface.ambient);
    g.nonneg(kw_diffuse, surface.diffuse);
    g.nonneg(kw_specular, surface.specular);
    g.nonneg(kw_reflect, surface.reflect);
    g.refraction(kw_ior, surface.index_of_refraction);
  });
  s.code(kw_shadingoverride, kShadingOverrides, surface.shading_override);
  s.enabled(kw_shadowcatcher, surface.shadow_catcher);
  s.enabled(kw_passtochildren, surface.pass_to_children);
  s.enabled(kw_bdfsave, surface.bdf_save);
}

void chrome_settings(auto &s, auto &chrome) {
  s.flag(kw_enabled, chrome.enabled);
  s.unit(kw_reflectcoeff, chrome.reflection);
  s.colour(kw_groundcolor, chrome.ground);
  s.colour(kw_horizoncolor, chrome.horizon);
  s.colour(kw_skycolor, chrome.sky);
  s.colour(kw_zenithcolor, chrome.zenith);
}

}  // namespace qv
