// Texture projections: coordinates that follow from where the vertices of a polygon lie.
#pragma once

#include <span>

#include "quivex/geometry.h"
#include "scene/hierarchy.h"

namespace qv {

enum class ProjectionAxes {
  good,
  no_length,  ///< a point lies on the origin
  no_plane    ///< the u and v points lie on one line through the origin
};
/// Derives the axes and lengths from the points. Anything but `good` has been reported.
ProjectionAxes find_projection_axes(TextureProjection &projection,
                                    const char *caller = "compute_txtrproj_params()");

/// The projection in force for an instance: its own or its master's, null when none is enabled.
const TextureProjection *active_projection(const Instance &instance);

/// Gives the polygons of one primitive the coordinates of a projection.
class TextureProjector {
 public:
  TextureProjector(const TextureProjection &projection, const Instance &instance,
                   const QdMatrix &primitive_to_world);

  /// Writes u and v of each vertex, and with `tangents` the directions in which they grow. The
  /// vertices are those of the primitive.
  void project(QvPipePoly &poly, bool tangents) const;

 private:
  struct Axes {
    QdVector origin, u, v, w;
    float u_length, v_length, w_length;
  };
  struct Projected {
    float u, v;
    QdVector tangent_u, tangent_v;
  };

  Axes box_face(const QvPipePoly &poly) const;
  static Projected on_plane(const Axes &axes, const QdVector &place);
  static Projected on_sphere(const Axes &axes, const QdVector &place);
  static Projected on_cylinder(const Axes &axes, const QdVector &place);

  Code model_;
  Axes axes_;
  QdMatrix to_space_;         ///< from the primitive's vertices to the projection's points
  QdMatrix normal_to_space_;  ///< its inverse, for boxes
};

}  // namespace qv
