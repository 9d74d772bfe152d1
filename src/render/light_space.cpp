// The way of the scene's lights into eye space.
#include <algorithm>

#include "core/report.h"
#include "render/shadow_map.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Also for vectors that a scaled instance has made too short for vector_normalize_length.
QdVector unit_direction(const QdVector &v) {
  // The three-argument hypot does not lose small squares: a length of 1e-30 still counts, though
  // its square is 0 in a float. A zero vector becomes +y, which avoids the division by 0.
  const float length = std::hypot(v.x, v.y, v.z);
  return length > 0 ? v * (1 / length) : QdVector{0, 1, 0};
}

/// The matrix of what the light is attached to.
QdMatrix carrier_matrix(const QvLight &light, Follow follow) {
  // A light that is attached to nothing keeps the identity. A failed lookup is reported as an
  // error, and the light is still transformed.
  const QvInstance *instance = light.attached_instance;
  QdMatrix matrix = kIdentity;
  if (instance && !node_world_matrix(*instance, follow, matrix)) {
    report(Severity::error, "ERR_LITE_ACCESS", "xform_lights_to_eye_space()", instance->name,
           light.name);
  }
  return matrix;
}

// Directions go the same way as points, but transform_vector() takes the inverse of the matrix
// that would move a point. Hence the two inversions, and eye_to_world for the step into eye space.
// The length is made 1 in world space, after any scaling by the light or its carrier.
void xform_direction(QvLight &light, const QdMatrix &carrier) {
  QdMatrix inverse, carrier_inverse;
  matrix_invert(light.matrix, inverse);
  matrix_invert(carrier, carrier_inverse);
  const QdVector in_carrier = transform_vector(light.settings.shine_from, inverse);
  const QdVector in_world = unit_direction(transform_vector(in_carrier, carrier_inverse));
  light.eye_direction = transform_vector(in_world, g_view.eye_to_world);
}

void xform_position(QvLight &light, const QdMatrix &carrier) {
  const auto to_eye = [&](const QdVector &point) {
    const QdVector in_world = transform_position(transform_position(point, light.matrix), carrier);
    return transform_position(in_world, g_view.world_to_eye);
  };
  const QvLight::Settings &settings = light.settings;
  light.eye_position = to_eye(settings.shine_from);
  if (settings.model != tok::LIGHT_SPOT) return;
  if (const Code shading = qv_current_scene->opt.shading;
      shading != tok::SMOOTH_SHADING && shading != tok::OFF) {
    report(Severity::warning, "ERR_SPOT_GOUR", "xform_lights_to_eye_space()", light.name);
  }
  if (settings.dropoff > 0) {
    // Points from the target back to the light: a light at {0, 0, 5} shining at {0, 0, 2} in eye
    // space gives {0, 0, 1}.
    light.eye_direction = unit_direction(light.eye_position - to_eye(settings.shine_at));
  }
}

/// True for a surface that is lit in an unshaded scene too.
bool is_lit_by_itself(const Surface_Type &surface) {
  return surface.shading_override == tok::FLAT_SHADING ||
         surface.shading_override == tok::GOURAUD_SHADING;
}

}  // namespace

// Reads g_view, so the view has to be set before this runs. Disabled lights are skipped and keep
// their old eye-space values.
void xform_lights_to_eye_space(Follow follow) {
  const SceneOptions &options = qv_current_scene->opt;
  const bool unshaded = options.shading == tok::OFF;
  if (unshaded && !std::ranges::any_of(qv_current_scene->surfaces, is_lit_by_itself)) return;
  const bool shadows = !unshaded && options.shadows && options.render_level != tok::WIREFRAME;
  for (QvLight &light : qv_current_scene->lights) {
    if (!light.settings.enabled) continue;
    // Comes before the ambient lights are skipped, so that one with shadow maps gets them loaded
    // too.
    if (shadows && !light.shadow_maps.empty()) load_light_shadowmaps(light);
    if (light.settings.model == tok::AMBIENT_COMP) continue;
    const QdMatrix carrier = carrier_matrix(light, follow);
    if (light.settings.model == tok::LIGHT_DIRECTION) {
      xform_direction(light, carrier);
    } else {
      xform_position(light, carrier);
    }
  }
}

}  // namespace qv
