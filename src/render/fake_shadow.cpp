// Shadows on planes across the world's axes, drawn as polygons: a cheap substitute for real ones.
#include <algorithm>
#include <vector>

#include "core/output.h"
#include "render/methods.h"
#include "render/stages.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {
namespace {

using Light = QvLight::Settings;

constexpr float kLevel = 1e-5f;

/// The polygon in the world, and its shadow there. Kept between polygons, so that none of them
/// allocates.
std::vector<QvPoint> g_caster, g_shadow;

bool casts_shadows() {
  const SceneOptions &opt = qv_current_scene->opt;
  return g_pass.open && opt.shading != tok::OFF && !qv_current_scene->lights.empty() &&
         g_pass.traits->code != tok::SHADOWMAP &&
         (!opt.shadows || g_pass.traits->code == tok::WIREFRAME);
}

/// True for a light that reaches the whole polygon.
bool reaches(const Light &light) {
  if (light.model != tok::LIGHT_SPOT || light.dropoff <= 0) return true;
  QdVector axis = light.shine_at - light.shine_from;
  vector_normalize_length(axis);
  return std::ranges::all_of(g_caster, [&](const QvPoint &p) {
    QdVector ray = xyz(p) - light.shine_from;
    return vector_normalize_length(ray) > 0 && dot(axis, ray) > light.cos_cutoff;
  });
}

/// Fills g_shadow with the polygon's image on the plane across an axis. False when the light shines
/// along the plane. `side` tells which side of the plane is lit.
bool project(const Light &light, int axis, float plane, float &side) {
  const QdVector source = light.shine_from;
  const bool parallel = light.model == tok::LIGHT_DIRECTION;
  side = component(source, axis) - (parallel ? 0 : plane);
  g_shadow.clear();
  for (const QvPoint &p : g_caster) {
    const QdVector caster = xyz(p), ray = parallel ? source : caster - source;
    const float rise = component(ray, axis);
    if (std::abs(rise) < kLevel) return false;
    QdVector shadow = caster + ray * ((plane - component(caster, axis)) / rise);
    component(shadow, axis) = plane;
    g_shadow.push_back(vector_to_point(shadow));
  }
  return true;
}

void emit_fake_shadow_polygon(const QvPipePoly &caster, QvRgba colour, const QdVector &normal,
                              NextStage next) {
  QvPipePoly shadow = {};
  shadow.num_vertices = caster.num_vertices;
  shadow.vertices = g_shadow.data();
  shadow.colours = &colour;
  shadow.num_colours = 1;
  shadow.plane_normal = &normal;
  shadow.closed = caster.closed;
  shadow.instance_selected = caster.instance_selected;
  next(shadow);
}

/// Polygons are sent in world coordinates while this exists.
class InWorldSpace {
 public:
  InWorldSpace() { use(kIdentity, kIdentity); }
  ~InWorldSpace() { use(to_world_, from_world_); }
  InWorldSpace(const InWorldSpace &) = delete;
  InWorldSpace &operator=(const InWorldSpace &) = delete;

 private:
  static void use(const QdMatrix &to_world, const QdMatrix &from_world) {
    g_pass.object_to_world = to_world;
    g_pass.world_to_object = from_world;
    set_instance_view_matrices(to_world, from_world);
  }
  const QdMatrix to_world_ = g_pass.object_to_world, from_world_ = g_pass.world_to_object;
};

void draw_shadows(const QvPipePoly &poly, const QvRenderModelParams::FakeShadow &model,
                  NextStage next) {
  g_caster.assign(poly.vertices, poly.vertices + poly.num_vertices);
  transform_points(g_caster, g_pass.object_to_world);
  const InWorldSpace in_world_space;
  for (const QvLight &lamp : qv_current_scene->lights) {
    Light light = lamp.settings;
    if (light.model == tok::LIGHT_DIRECTION) vector_normalize_length(light.shine_from);
    if (!reaches(light)) continue;
    for (int axis = 0; axis < 3; ++axis) {
      float side;
      if (!model.plane_enabled[axis] || !project(light, axis, model.plane_position[axis], side)) {
        continue;
      }
      QvRgba colour = model.plane_colour[axis];
      if (g_pass.traits->code != tok::WIREFRAME) {
        for (float *part : {&colour.r, &colour.g, &colour.b}) {
          *part = std::clamp(*part * model.colour_scale, 0.0f, 1.0f);
        }
      }
      QdVector normal = {};
      component(normal, axis) = side > 0 ? 1.0f : -1.0f;
      emit_fake_shadow_polygon(poly, colour, normal, next);
    }
  }
}

}  // namespace

bool fake_shadow_processor(QvPipePoly &poly, NextStage next) {
  if (casts_shadows()) {
    if (poly.num_vertices < 3) {
      QV_Printf("Fake shadow generator cannot handle lines\n");
    } else {
      draw_shadows(poly, g_pass.surface->render_model->fake_shadow, next);
    }
  }
  next(poly);
  return true;
}

}  // namespace qv
