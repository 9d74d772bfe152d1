/*
 * Passes polygons through the outline and extrusion that the chosen surface's model enables. With
 * both on, the outline runs first and each part it yields is extruded.
 */
#include "geometry/surface_model.h"

namespace qv {

void SurfaceModel::choose(const Surface &surface, bool outlines) {
  outlines_ = extrudes_ = false;
  if (!surface.render_model) return;
  model_ = *surface.render_model;
  outlines_ = outlines && model_.outline.enabled;
  extrudes_ = model_.extrude.enabled;
}

// Expects is_plain() to be false: with both effects off, a polygon would still go to the
// extrusion.
void SurfaceModel::apply(QvPipePoly &poly, const SendPolygon &send) {
  if (!outlines_) {
    extrude_.apply(model_.extrude, poly, send);
  } else if (!extrudes_) {
    outline_.apply(model_.outline, poly, send);
  } else {
    outline_.apply(model_.outline, poly, [&](QvPipePoly &part) {
      extrude_.apply(model_.extrude, part, send);
      return true;
    });
  }
}

}  // namespace qv
