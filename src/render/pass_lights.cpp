/*
 * Brings the scene's lights into eye space and gathers them into sets that shading can read. A
 * pass calls place() first, which stores where the lights stand and which shadows they cast.
 * reaching() then builds a LightSet from those places when it is first asked for one, and keeps it
 * until the next place(). Instances without exceptions share one set, under the key null.
 */
#include "render/pass_lights.h"

#include <algorithm>

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr float kNegligible = 0.002f;

QdVector unit_direction(QdVector v) {
  vector_normalize_length(v);
  return v;
}

/// How much longer a matrix makes things, as a mean of the axes.
float scale_of(const QdMatrix &matrix) {
  double squared = 0;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) squared += double{matrix.m[i][j]} * matrix.m[i][j];
  }
  // The root of the mean squared length of the rows: a uniform scale by 2 sums up to 12, and the
  // root of 12 / 3 is 2.
  return static_cast<float>(std::sqrt(squared / 3));
}

/// The matrix of what the light is attached to.
QdMatrix carrier_matrix(const Light &light, Follow follow) {
  const Instance *instance = light.attached_instance;
  QdMatrix matrix = kIdentity;
  if (instance && !node_world_matrix(*instance, follow, matrix)) {
    report(Severity::error, "ERR_LITE_ACCESS", "xform_lights_to_eye_space()", instance->name,
           light.name);
  }
  return matrix;
}

EyeLight place_lamp(const Light &light, const QdMatrix &carrier, const View &view, Code shading) {
  const auto to_eye = [&](const QdVector &point) {
    const QdVector in_world = transform_position(transform_position(point, light.matrix), carrier);
    return transform_position(in_world, view.world_to_eye);
  };
  const Light::Settings &settings = light.settings;
  EyeLight place = {
      .position = to_eye(settings.shine_from),
      .distance = settings.distance * scale_of(matrix_multiply(light.matrix, carrier))};
  if (settings.model != tok::LIGHT_SPOT) return place;
  if (shading != tok::SMOOTH_SHADING && shading != tok::OFF) {
    report(Severity::warning, "ERR_SPOT_GOUR", "xform_lights_to_eye_space()", light.name);
  }
  // Both points are moved before they are subtracted, so translations cancel out. Shining from (0,
  // 0, 0) at (0, 0, -5) in eye space gives the axis (0, 0, 1), back towards the light.
  if (settings.dropoff > 0) {
    place.direction = unit_direction(place.position - to_eye(settings.shine_at));
  }
  return place;
}

/// True for a surface that is lit in an unshaded scene too.
bool is_lit_by_itself(const Surface &surface) {
  return surface.shading_override == tok::FLAT_SHADING ||
         surface.shading_override == tok::GOURAUD_SHADING;
}

}  // namespace

QdVector world_light_direction(const Light &light, const QdMatrix &carrier) {
  QdMatrix inverse, carrier_inverse;
  // transform_vector() is given the inverse of the way that the direction should go, just as
  // place() passes eye_to_world to get into eye space.
  matrix_invert(light.matrix, inverse);
  matrix_invert(carrier, carrier_inverse);
  const QdVector in_carrier = transform_vector(light.settings.shine_from, inverse);
  return unit_direction(transform_vector(in_carrier, carrier_inverse));
}

void PassLights::place(const View &view, Follow follow, const SceneOptions &options) {
  // Sets hold pointers into shadows_, and last_ points into sets_, so they have to go together.
  sets_.clear();
  shadows_.clear();
  last_ = nullptr;
  const bool unshaded = options.shading == tok::OFF;
  if (unshaded && !std::ranges::any_of(g_scene->surfaces, is_lit_by_itself)) return;
  const bool shadows = !unshaded && options.shadows && options.render_level != tok::WIREFRAME;
  for (Light &light : g_scene->lights) {
    if (!light.settings.enabled) continue;
    if (light.settings.model == tok::AMBIENT_COMP) continue;
    const QdMatrix carrier = carrier_matrix(light, follow);
    // Both branches assign a whole EyeLight, which also resets the shadows of an earlier pass to
    // null.
    EyeLight &place = places_[&light];
    if (light.settings.model == tok::LIGHT_DIRECTION) {
      const QdVector direction = world_light_direction(light, carrier);
      place = {.direction = transform_vector(direction, view.eye_to_world)};
    } else {
      place = place_lamp(light, carrier, view, options.shading);
    }
    if (!shadows) continue;
    // An unordered_map doesn't move its elements when it grows, so this address stays good until
    // shadows_ is cleared.
    const auto &found = shadows_.try_emplace(&light, light, view, options).first->second;
    if (!found.empty()) place.shadows = &found;
  }
}

LightSet::LightSet(const Instance *instance, const EyeLights &places) {
  for (const Light &light : g_scene->lights) {
    const Light::Settings &settings = light.settings;
    // The comparison is negated so that an intensity of NaN is left out too.
    if (!settings.enabled || !(settings.intensity >= kNegligible)) continue;
    bool diffuse = settings.diffuse, specular = settings.specular;
    if (instance) {
      const auto exception =
          std::ranges::find(instance->disabled_lights, &light, &DisabledLight::light);
      if (exception != instance->disabled_lights.end()) {
        if (!exception->illumination || !(exception->diffuse || exception->specular)) continue;
        // An exception can only take away: a light without specular stays so, whatever the
        // exception says.
        diffuse &= exception->diffuse;
        specular &= exception->specular;
      }
    }
    if (settings.model == tok::AMBIENT_COMP) {
      // Ambient lights add up without a limit: white ones of 0.7 and 0.6 give 1.3.
      ambient.r += settings.colour.r * settings.intensity;
      ambient.g += settings.colour.g * settings.intensity;
      ambient.b += settings.colour.b * settings.intensity;
      has_ambient = true;
      continue;
    }
    const auto found = places.find(&light);
    const EyeLight place = found == places.end() ? EyeLight{} : found->second;
    lights.push_back({.model = settings.model,
                      .diffuse = diffuse,
                      .specular = specular,
                      .intensity = settings.intensity,
                      .colour = settings.colour,
                      .position = place.position,
                      .direction = place.direction,
                      .dropoff = settings.dropoff,
                      .cos_cutoff = settings.cos_cutoff,
                      .cos_inner = settings.cos_inner,
                      .decay = settings.decay,
                      .distance = place.distance,
                      .light = &light,
                      .shadows = place.shadows});
  }
}

const LightSet &PassLights::reaching(const Instance *instance) {
  if (instance && instance->disabled_lights.empty()) instance = nullptr;
  // Null is a valid key, so it is last_ that tells whether a set is remembered. The map keeps its
  // elements in place, so the reference holds until the next place().
  if (!last_ || instance != last_instance_) {
    last_ = &sets_.try_emplace(instance, instance, places_).first->second;
    last_instance_ = instance;
  }
  return *last_;
}

}  // namespace qv
