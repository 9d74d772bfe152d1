/*
 * Tints colours by distance and height, and works out how the empty background looks. A point at a
 * known distance goes through apply_atmosphere, which mixes in mist by the part of the light that
 * mist_transmission lets through, and then fog by fog_amount. Background goes through
 * background_pixel, which has no real distance: mist replaces the colour, fog is taken from very
 * far off, and solarize comes last. Nothing is kept between calls; the settings are read from the
 * pass.
 */
#include "render/atmosphere.h"

#include <cmath>

#include "core/colour.h"
#include "scene/colour_map.h"

namespace qv {
namespace {

using Fog = SceneOptions::Fog;
using Mist = SceneOptions::Mist;

constexpr double kOpaque = 1e13;

/// Blends the colour's red, green and blue.
void mix(QvRgba &colour, const QvRgba &other, float part) {
  colour.r = colour.r * (1 - part) + other.r * part;
  colour.g = colour.g * (1 - part) + other.g * part;
  colour.b = colour.b * (1 - part) + other.b * part;
}

// Beyond 30 the result stays at 1e13, close to exp(30), so it cannot overflow.
double bounded_exp(double x, double lowest) {
  return x < lowest ? 0 : x > 30 ? kOpaque : std::exp(x);
}

/// The part of the light that comes through the mist between the camera and a point of eye space.
float mist_transmission(const RenderPass &pass, const QdVector &point, double distance) {
  const Mist &mist = pass.options.mist;
  constexpr double kHalving = -0.69314718;  // the mist thins by half with each thickness
  const int up = mist.up_axis == tok::X_AXIS ? 0 : mist.up_axis == tok::Y_AXIS ? 1 : 2;
  const double camera = component(pass.camera.look_from, up);
  const double height = component(transform_position(point, pass.view.eye_to_world), up);
  const auto density = [&](double h) {
    // 1 at the base altitude, 0.5 one thickness above it, and 0 from about 14.4 thicknesses up.
    return bounded_exp((h - mist.base_altitude) * kHalving * mist.inverse_thickness, -10);
  };
  const double rise = (height - camera) * mist.inverse_thickness;
  // Divided by the rise this is the mean density times 0.693, whichever end is higher, as both
  // differences change sign together.
  const double thinning = density(camera) - density(height);
  // Without a difference it is the limit, or the eye's own height would show as a line.
  const double thickness =
      std::abs(rise) > 1e-5 && thinning != 0 ? thinning / rise : -kHalving * density(height);
  // With eye and point at the base altitude, the full mist distance apart: exp(-0.693 * 0.693), or
  // 0.62 of the light.
  return static_cast<float>(
      bounded_exp(thickness * kHalving * distance * mist.inverse_distance, -7));
}

float fog_amount(const Fog &fog, double distance) {
  const double t = (distance - fog.near_distance) / (fog.far_distance - fog.near_distance);
  const bool linear = fog.type == tok::LINEAR;
  if (distance <= fog.near_distance) return linear ? fog.near_blend : 0;
  if (distance >= fog.far_distance) return fog.far_blend;
  if (linear) return static_cast<float>((1 - t) * fog.near_blend + t * fog.far_blend);
  // near_blend is not used here. Halfway, clear is 0.1 and the fog 0.9 of far_blend; from a t of
  // about 0.98 it is all of far_blend, which hides the step at the far distance.
  const double clear = std::exp(-4.6 * t);
  return static_cast<float>((clear > 0.011 ? 1 - clear : 1) * fog.far_blend);
}

/// Remaps each channel through the colour map of the options.
void solarize(const SceneOptions &options, QvRgba &colour) {
  const ColourMap *map = options.solarize_map.get();
  if (options.solarize != tok::ON || !map) return;
  colour.r = lookup_colormap(*map, colour.r).r;
  colour.g = lookup_colormap(*map, colour.g).g;
  colour.b = lookup_colormap(*map, colour.b).b;
}

}  // namespace

void apply_atmosphere(const RenderPass &pass, int x, int y, double distance, const QdVector &point,
                      QvRgba &colour) {
  const Mist &mist = pass.options.mist;
  if (mist.enabled) {
    mix(colour, mist.use_background_colour ? pass.background.at_pixel(x, y) : mist.colour,
        1 - mist_transmission(pass, point, distance));
  }
  const Fog &fog = pass.options.fog;
  if (!fog.enabled) return;
  mix(colour, fog.use_background_colour ? pass.background.at_pixel(x, y) : fog.colour,
      fog_amount(fog, distance));
}

QvRgba background_pixel(const RenderPass &pass, int x, int y) {
  constexpr double kDistance = 1e7;
  QvRgba colour = pass.background.at_pixel(x, y);
  if (!pass.background.is_ready()) return colour;
  const Mist &mist = pass.options.mist;
  // With use_background_colour the mist would blend the background with itself, so the colour
  // stays.
  if (mist.enabled && mist.mist_background && !mist.use_background_colour) colour = mist.colour;
  const Fog &fog = pass.options.fog;
  if (fog.enabled && fog.fog_background && !fog.use_background_colour) {
    mix(colour, fog.colour, fog_amount(fog, kDistance));
  }
  solarize(pass.options, colour);
  return colour;
}

}  // namespace qv
