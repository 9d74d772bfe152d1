// The projective maps between a polygon's texture coordinates and the image.
//
// A map of the plane is the upper left 3 x 3 block H of a matrix: (x, y, 1) H = (X, Y, W) stands
// for the point (X/W, Y/W).
#pragma once

#include <array>
#include <span>

#include "render/view.h"

namespace qv {

struct PlanePoint {
  float x, y;
};
using PlaneQuad = std::array<PlanePoint, 4>;

/// Takes the corners (0, 0), (1, 0), (1, 1) and (0, 1) of the unit square to those of the
/// quadrilateral. False when there is no such map.
bool square_to_quad_map(const PlaneQuad &quad, QdMatrix &out);
bool quad_to_quad_map(const PlaneQuad &from, const PlaneQuad &to, QdMatrix &out);

/// The map from texture coordinates to the space of a triangle or a flat quadrilateral:
/// (u, v, 1, 0) M = (X, Y, Z, W). False when the texture has no area there, lies mirrored on a
/// triangle, or the polygon is none of the two.
bool polygon_texture_map(std::span<const QvPoint> points, std::span<const QdVector> texcoords,
                         QdMatrix &out);

/// Weighs texture coordinates so that they follow the polygon's map: (u, v, 1) becomes (uw, vw, w),
/// which changes evenly across the polygon. Keeps the maps to and from the image in the view. False
/// when there is none: the coordinates are left as they are.
bool setup_polygon_mapping(std::span<const QvPoint> points, std::span<QdVector> texcoords,
                           const QdMatrix &primitive_to_world, View &view);

}  // namespace qv
