// The stages between a primitive and the last step of the pipeline. A stage takes a polygon and
// hands on what it makes of it:
//
//   bool halve(QvPipePoly &poly, NextStage next) {
//     next(left);
//     return next(right);
//   }
//
// A polygon's arrays are never changed behind a stage, so that several polygons can share them.
#pragma once

#include "geometry/pipeline.h"

namespace qv {

class NextStage;
/// False when the polygon was dropped.
using PolygonStage = bool (*)(QvPipePoly &poly, NextStage next);

class NextStage {
 public:
  explicit NextStage(const PolygonStage *stage) : stage_(stage) {}
  bool operator()(QvPipePoly &poly) const { return (*stage_)(poly, NextStage(stage_ + 1)); }

 private:
  const PolygonStage *stage_;
};

/// The chain for the current surface.
NextStage first_stage();
/// Chooses the stages anew: for another surface, or when a pass opens or closes.
void choose_stages();

// What a surface's rendering model makes of its polygons, in object space.
bool outline_fill_processor(QvPipePoly &poly, NextStage next);
bool extrude_processor(QvPipePoly &poly, NextStage next);
bool fake_shadow_processor(QvPipePoly &poly, NextStage next);

// Diagnostic lines of a wireframe, then the polygon itself.
bool show_tangents_stage(QvPipePoly &poly, NextStage next);
bool show_normals_stage(QvPipePoly &poly, NextStage next);

// The last stages. They ignore what comes next.
bool process_poly_arrays(QvPipePoly &poly, NextStage next);
bool give_polygon_to_custom_renderer(QvPipePoly &poly, NextStage next);
bool write_polygon_to_file(QvPipePoly &poly, NextStage next);

}  // namespace qv
