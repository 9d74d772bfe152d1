// Samples of surfaces, as textures change them and lights shade them: eight of a surface at once.
#pragma once

#include <type_traits>

#include "core/lanes.h"
#include "core/maths.h"
#include "scene/surface.h"

namespace qv {

/// A surface's values at one sample, or in lanes at eight. Texture layers change them before the
/// samples are shaded.
template <class Colour, class Number>
struct SurfaceValues {
  Colour diffuse_colour, ambient_colour, luminous_colour, specular_colour;
  Number face_opacity, reflect_opacity;
  Number luminous, ambient, diffuse, specular, reflect;

  SurfaceValues() = default;
  /// The values of a surface, with a colour that takes the place of its own.
  LANE_FUNCTION SurfaceValues(const Surface &surface, const Colour &colour)
      : diffuse_colour(colour),
        ambient_colour(surface.use_ambient_colour ? spread(surface.ambient_colour) : colour),
        luminous_colour(surface.use_luminous_colour ? spread(surface.luminous_colour) : colour),
        specular_colour(surface.use_specular_colour ? spread(surface.specular_colour) : colour),
        face_opacity(spread(surface.face_opacity)),
        reflect_opacity(spread(surface.reflect_opacity)),
        luminous(spread(surface.luminous)),
        ambient(spread(surface.ambient)),
        diffuse(spread(surface.diffuse)),
        specular(spread(surface.specular)),
        reflect(spread(surface.reflect)) {}

  /// Changes only what depends on the colour.
  LANE_FUNCTION void set_colour(const Surface &surface, const Colour &colour) {
    diffuse_colour = colour;
    if (!surface.use_ambient_colour) ambient_colour = colour;
    if (!surface.use_luminous_colour) luminous_colour = colour;
    if (!surface.use_specular_colour) specular_colour = colour;
  }

 private:
  template <class T>
  LANE_FUNCTION static auto spread(const T &value) {
    if constexpr (std::is_same_v<Number, float>) {
      return value;
    } else {
      return lanes(value);
    }
  }
};
using ShadeValues = SurfaceValues<QvRgba, float>;

/// A place on a surface.
struct SurfaceSample {
  QdVector point;
  QdVector face_normal;  ///< before bump mapping: decides which side faces the viewer
  QdVector normal;       ///< unit length
  ShadeValues values;
};

/// SurfaceSample in lanes: the same members in the same order.
struct SampleLanes {
  LaneVector point, face_normal, normal;
  SurfaceValues<LaneColour, Lanes> values;

  void set(int lane, const SurfaceSample &sample);
  SurfaceSample get(int lane) const;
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
