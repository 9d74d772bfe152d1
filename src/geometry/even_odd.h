// Cuts polygons into triangles whose edges touch, cross or run along each other. Inside is what an
// odd number of edges separates from the outside.
#pragma once

#include "geometry/tessellator.h"

namespace qv {

/// `starts` holds the first point of each contour. Where edges cross, the triangles have corners of
/// their own: they are added to `crossings` and numbered behind the points.
void fill_even_odd(const vec<Vector3d> &points, const vec<size_t> &starts, vec<Triangle> &triangles,
                   vec<Crossing> &crossings);

}  // namespace qv
