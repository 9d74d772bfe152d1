// Samples of surfaces, as textures change them and lights shade them: eight of a surface at once.
#pragma once

#include "core/lanes.h"
#include "core/maths.h"
#include "scene/surface.h"

namespace qv {

/// The values of a surface at eight samples. Texture layers change them before the samples are
/// shaded.
struct ShadeValues {
  LaneColour diffuse_colour, ambient_colour, luminous_colour, specular_colour;
  Lanes face_opacity, reflect_opacity;
  Lanes luminous, ambient, diffuse, specular, reflect;

  ShadeValues() = default;
  /// The values of a surface, with colours that take the place of its own.
  LANE_FUNCTION ShadeValues(const Surface &surface, const LaneColour &colour)
      : diffuse_colour(colour),
        ambient_colour(surface.use_ambient_colour ? lanes(surface.ambient_colour) : colour),
        luminous_colour(surface.use_luminous_colour ? lanes(surface.luminous_colour) : colour),
        specular_colour(surface.use_specular_colour ? lanes(surface.specular_colour) : colour),
        face_opacity(lanes(surface.face_opacity)),
        reflect_opacity(lanes(surface.reflect_opacity)),
        luminous(lanes(surface.luminous)),
        ambient(lanes(surface.ambient)),
        diffuse(lanes(surface.diffuse)),
        specular(lanes(surface.specular)),
        reflect(lanes(surface.reflect)) {}

  /// Changes only what depends on the colour.
  LANE_FUNCTION void set_colour(const Surface &surface, const LaneColour &colour) {
    diffuse_colour = colour;
    if (!surface.use_ambient_colour) ambient_colour = colour;
    if (!surface.use_luminous_colour) luminous_colour = colour;
    if (!surface.use_specular_colour) specular_colour = colour;
  }
};

/// Eight places on a surface.
struct SampleLanes {
  LaneVector point;
  LaneVector face_normal;  ///< before bump mapping: decides which side faces the viewer
  LaneVector normal;       ///< unit length
  ShadeValues values;
};

/// Where samples lie in the texture space of their surface, and how far that moves from pixel to
/// pixel.
struct TextureFootprint {
  Lanes u, v;
  Lanes u_dx, v_dx;  ///< to the next column
  Lanes u_dy, v_dy;  ///< to the next row up
  /// The directions in eye space in which u and v grow, of any length. Only bumps need them.
  LaneVector tangent_u, tangent_v;
};

}  // namespace qv
