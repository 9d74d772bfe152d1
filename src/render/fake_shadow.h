// Shadows on planes across the world's axes, drawn as polygons: a cheap substitute for real ones.
#pragma once

#include <vector>

#include "quivex/geometry.h"
#include "scene/light.h"

namespace qv {

class Pipeline;

class FakeShadows {
 public:
  /// Sends the shadows of a polygon down the pipeline that it comes by.
  void cast(Pipeline &pipeline, const QvPipePoly &poly, const RenderModel::FakeShadow &model);

 private:
  bool reaches(const Light::Settings &light) const;
  bool project(const Light::Settings &light, int axis, float plane, float &side);

  /// The polygon in the world, and its shadow there. Kept between polygons, so that none of them
  /// allocates.
  std::vector<QvPoint> caster_, shadow_;
};

}  // namespace qv
