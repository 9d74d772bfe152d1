#include "render/fake_shadow.h"

#include <algorithm>

#include "core/output.h"
#include "render/pass.h"

namespace qv {
namespace {

using LightSettings = Light::Settings;

constexpr float kLevel = 1e-5f;

}  // namespace

/// True for a light that reaches the whole polygon.
bool FakeShadows::reaches(const LightSettings &light) const {
  if (!light.has_cone()) return true;
  QdVector axis = light.shine_at - light.shine_from;
  vector_normalize_length(axis);
  return std::ranges::all_of(caster_, [&](const QvPoint &p) {
    QdVector ray = xyz(p) - light.shine_from;
    return vector_normalize_length(ray) > 0 && dot(axis, ray) > light.cos_cutoff;
  });
}

/// Fills shadow_ with the image, on the plane across an axis, of the part of the polygon that lies
/// before the plane. False when there is none: the light shines along the plane, or a lamp stands
/// no higher over it than the whole polygon. `side` tells which side of the plane is lit.
bool FakeShadows::project(const LightSettings &light, int axis, float plane, float &side) {
  const QdVector source = light.shine_from;
  const bool parallel = light.model == tok::LIGHT_DIRECTION;
  side = component(source, axis) - (parallel ? 0 : plane);
  const float sign = side > 0 ? 1.0f : -1.0f;
  shadow_.clear();
  QdVector last = xyz(caster_.back());
  for (const QvPoint &p : caster_) {
    const QdVector caster = xyz(p), way_to_light = parallel ? source : source - caster;
    const float rise = component(way_to_light, axis), height = component(caster, axis) - plane;
    if (rise * sign < kLevel) return false;
    const auto add = [&](QdVector point) {
      component(point, axis) = plane;
      shadow_.push_back(vector_to_point(point));
    };
    const float last_height = component(last, axis) - plane;
    if ((height * sign < 0) != (last_height * sign < 0)) {
      add(caster + (last - caster) * (height / (height - last_height)));
    }
    if (height * sign >= 0) add(caster - way_to_light * (height / rise));
    last = caster;
  }
  return shadow_.size() >= 3;
}

void FakeShadows::cast(Pipeline &pipeline, const QvPipePoly &poly,
                       const RenderModel::FakeShadow &model) {
  if (poly.num_vertices < 3) {
    print_text("Fake shadow generator cannot handle lines\n");
    return;
  }
  const QdMatrix to_world = pipeline.place().object_to_world;
  caster_.assign(poly.vertices, poly.vertices + poly.num_vertices);
  transform_points(caster_, to_world);
  pipeline.stand_at(kIdentity);
  for (const Light &lamp : g_scene->lights) {
    LightSettings light = lamp.settings;
    if (light.model == tok::LIGHT_DIRECTION) vector_normalize_length(light.shine_from);
    if (!reaches(light)) continue;
    for (int axis = 0; axis < 3; ++axis) {
      float side;
      if (!model.plane_enabled[axis] || !project(light, axis, model.plane_position[axis], side)) {
        continue;
      }
      QvRgba colour = model.plane_colour[axis];
      if (!pipeline.wants().lines) {
        for (float *part : {&colour.r, &colour.g, &colour.b}) {
          *part = std::clamp(*part * model.colour_scale, 0.0f, 1.0f);
        }
      }
      QdVector normal = {};
      component(normal, axis) = side > 0 ? 1.0f : -1.0f;
      QvPipePoly shadow = {};
      shadow.num_vertices = static_cast<QdInt>(shadow_.size());
      shadow.vertices = shadow_.data();
      shadow.colours = &colour;
      shadow.num_colours = 1;
      shadow.plane_normal = &normal;
      shadow.closed = poly.closed;
      shadow.instance_selected = poly.instance_selected;
      pipeline.show(shadow);
    }
  }
  pipeline.stand_at(to_world);
}

}  // namespace qv
