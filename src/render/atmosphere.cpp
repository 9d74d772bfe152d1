// Fog, mist and solarizing: what colours take on by where they are, not by their material.
#include <cmath>

#include "core/colour.h"
#include "image/background.h"
#include "image/services.h"
#include "scene/colour_map.h"
#include "render/view.h"
#include "scene/scene.h"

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

double bounded_exp(double x, double lowest) {
  return x < lowest ? 0 : x > 30 ? kOpaque : std::exp(x);
}

/// The part of the light that comes through the mist between the camera and a point of eye space.
float mist_transmission(const Mist &mist, const QdVector &point, double distance) {
  constexpr double kHalving = -0.69314718;  // the mist thins by half with each thickness
  const int up = mist.up_axis == tok::X_AXIS ? 0 : mist.up_axis == tok::Y_AXIS ? 1 : 2;
  const double camera = component(qv_current_scene->active_camera->world_look_from, up);
  const double height = component(transform_position(point, g_view.eye_to_world), up);
  const auto density = [&](double h) {
    return bounded_exp((h - mist.base_altitude) * kHalving * mist.inverse_thickness, -10);
  };
  const double rise = (height - camera) * mist.inverse_thickness;
  double thickness = density(height);
  if (std::abs(rise) > 1e-5) thickness = (density(camera) - thickness) / rise;
  return static_cast<float>(
      bounded_exp(thickness * kHalving * distance * mist.inverse_distance, -7));
}

float fog_amount(const Fog &fog, double distance) {
  const double t = (distance - fog.near_distance) / (fog.far_distance - fog.near_distance);
  const bool linear = fog.type == tok::LINEAR;
  if (distance <= fog.near_distance) return linear ? fog.near_blend : 0;
  if (distance >= fog.far_distance) return fog.far_blend;
  if (linear) return static_cast<float>((1 - t) * fog.near_blend + t * fog.far_blend);
  const double clear = std::exp(-4.6 * t);
  return static_cast<float>((clear > 0.011 ? 1 - clear : 1) * fog.far_blend);
}

}  // namespace

void apply_atmosphere(int x, int y, double distance, const QdVector *point, QvRgba &colour,
                      bool background) {
  const Mist &mist = qv_current_scene->opt.mist;
  if (mist.enabled && background && mist.mist_background && !mist.use_background_colour) {
    colour = mist.colour;
  }
  if (mist.enabled && !background) {
    mix(colour, mist.use_background_colour ? background_at_pixel(x, y, false) : mist.colour,
        1 - mist_transmission(mist, *point, distance));
  }
  const Fog &fog = qv_current_scene->opt.fog;
  if (!fog.enabled || (background && (!fog.fog_background || fog.use_background_colour))) return;
  mix(colour, fog.use_background_colour ? background_at_pixel(x, y, false) : fog.colour,
      fog_amount(fog, distance));
}

void solarize_colour(QvRgba &colour, const Surface_Type *surface) {
  const SceneOptions &opt = qv_current_scene->opt;
  const ColourMap *map = nullptr;
  if (surface && surface->solarize_override == tok::ON) {
    map = surface->colour_map.get();
  } else if (opt.solarize == tok::ON && (!surface || surface->solarize_override == tok::DISABLED)) {
    map = opt.solarize_map.get();
  }
  if (!map) return;
  colour.r = lookup_colormap(*map, colour.r).r;
  colour.g = lookup_colormap(*map, colour.g).g;
  colour.b = lookup_colormap(*map, colour.b).b;
}

}  // namespace qv
