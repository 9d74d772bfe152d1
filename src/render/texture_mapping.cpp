/*
 * Builds the matrices that lead from texture coordinates to places on a polygon and in the image.
 * A triangle gets an affine map. A flat quadrilateral gets a projective one, found in its own
 * plane by way of the unit square and then lifted into space. setup_polygon_mapping weighs the
 * coordinates by the divisor of that map, then carries the map on through the world to the image
 * and stores it in the view.
 */
#include "render/texture_mapping.h"

#include <algorithm>
#include <cmath>

#include "render/view.h"

namespace qv {
namespace {

bool triangle_texture_map(std::span<const QvPoint> p, std::span<const QdVector> t, QdMatrix &out) {
  const double u1 = double{t[1].x} - t[0].x, v1 = double{t[1].y} - t[0].y;
  const double u2 = double{t[2].x} - t[1].x, v2 = double{t[2].y} - t[1].y;
  const double area = u1 * v2 - v1 * u2;
  // Texture corners (0, 0), (1, 0), (0, 1) give the area 1; with the last two swapped it is -1,
  // which is refused as mirrored. Written as a negation, the test also refuses NaN.
  if (!(area >= 1e-7)) return false;
  const QdVector edge1 = xyz(p[1]) - xyz(p[0]), edge2 = xyz(p[2]) - xyz(p[1]);
  const auto blend = [&](double a, double b) {
    return edge1 * static_cast<float>(a / area) + edge2 * static_cast<float>(b / area);
  };
  // Solves for the steps in space that belong to one unit of u and of v. For the corners above,
  // along_u is edge1 and along_v is edge1 + edge2, the way from p[0] to p[2].
  const QdVector along_u = blend(v2, -v1), along_v = blend(-u2, u1);
  // The place where the texture coordinates are (0, 0), which may lie outside the triangle.
  const QdVector start = xyz(p[0]) - along_u * t[0].x - along_v * t[0].y;
  out = {{{along_u.x, along_u.y, along_u.z, 0},
          {along_v.x, along_v.y, along_v.z, 0},
          {start.x, start.y, start.z, 1},
          {0, 0, 0, 0}}};
  return true;
}

bool quad_texture_map(std::span<const QvPoint> p, std::span<const QdVector> t, QdMatrix &out) {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < i; ++j) {
      if (p[i].x == p[j].x && p[i].y == p[j].y && p[i].z == p[j].z) return false;
    }
  }
  QdVector normal;
  if (!polygon_normal_newell(p, normal)) return false;

  // Two axes in the polygon's plane, from its first corner.
  QdVector x_axis = std::abs(normal.x) < 0.7f ? QdVector{0, normal.z, -normal.y}
                                              : QdVector{-normal.z, 0, normal.x};
  // The axis is at right angles to the normal. The limit of 0.7 picks the form that can't come
  // close to zero: a normal of (0, 0, 1) gives (0, 1, 0).
  vector_normalize_length(x_axis);
  const QdVector y_axis = cross(normal, x_axis), origin = xyz(p[0]);
  PlaneQuad corners, texture;
  for (int i = 0; i < 4; ++i) {
    const QdVector offset = xyz(p[i]) - origin;
    corners[i] = {dot(offset, x_axis), dot(offset, y_axis)};
    texture[i] = {t[i].x, t[i].y};
  }
  QdMatrix plane;
  if (!quad_to_quad_map(texture, corners, plane)) return false;
  out = {};
  for (int row = 0; row < 3; ++row) {
    const auto &[x, y, w, unused] = plane.m[row];
    // The origin is weighed with w because the result is divided by W later; only then does it
    // count exactly once.
    const QdVector place = x_axis * x + y_axis * y + origin * w;
    out.m[row][0] = place.x;
    out.m[row][1] = place.y;
    out.m[row][2] = place.z;
    out.m[row][3] = w;
  }
  return true;
}

}  // namespace

// After Heckbert, "Fundamentals of Texture Mapping and Image Warping".
bool square_to_quad_map(const PlaneQuad &quad, QdMatrix &out) {
  const auto &[a, b, c, d] = quad;
  // Both are 0 for a parallelogram, so g and h vanish and the map is affine.
  const double px = double{a.x} - b.x + c.x - d.x, py = double{a.y} - b.y + c.y - d.y;
  const double dx1 = double{b.x} - c.x, dx2 = double{d.x} - c.x;
  const double dy1 = double{b.y} - c.y, dy2 = double{d.y} - c.y;
  const double area = dx1 * dy2 - dx2 * dy1;
  // The area is 0 when b, c and d lie on one line.
  if (!(std::abs(area) > 0)) return false;
  const double g = (px * dy2 - dx2 * py) / area, h = (dx1 * py - px * dy1) / area;
  const auto f = [](double value) { return static_cast<float>(value); };
  // A check with the corner (1, 0): the first and third rows add up to (b.x (1 + g), b.y (1 + g),
  // 1 + g), which stands for b.
  out = {{{f(b.x - a.x + g * b.x), f(b.y - a.y + g * b.y), f(g), 0},
          {f(d.x - a.x + h * d.x), f(d.y - a.y + h * d.y), f(h), 0},
          {a.x, a.y, 1, 0},
          {0, 0, 0, 0}}};
  return true;
}

bool quad_to_quad_map(const PlaneQuad &from, const PlaneQuad &to, QdMatrix &out) {
  QdMatrix from_square, to_square, target;
  if (!square_to_quad_map(from, from_square) || !matrix_invert(from_square, to_square) ||
      !square_to_quad_map(to, target)) {
    return false;
  }
  // Goes from the first quadrilateral back to the unit square, then on to the second.
  out = matrix_multiply(to_square, target);
  return true;
}

bool polygon_texture_map(std::span<const QvPoint> points, std::span<const QdVector> texcoords,
                         QdMatrix &out) {
  if (points.size() == 3) return triangle_texture_map(points, texcoords, out);
  return points.size() == 4 && quad_texture_map(points, texcoords, out);
}

bool setup_polygon_mapping(std::span<const QvPoint> points, std::span<QdVector> texcoords,
                           const QdMatrix &primitive_to_world, View &view) {
  QdMatrix map;
  if (!polygon_texture_map(points, texcoords, map)) return false;
  const auto divisor = [&](const QdVector &t) {
    return t.x * map.m[0][3] + t.y * map.m[1][3] + map.m[2][3];
  };
  float least = INFINITY, most = -INFINITY;
  for (const QdVector &t : texcoords) {
    least = std::min(least, divisor(t));
    most = std::max(most, divisor(t));
  }
  // All divisors must have the same sign, and none may be 0.
  if (!(least * most > 0)) return false;  // the image would pass through infinity
  // The divisor farthest from 0, so that no weight is below 1. With divisors 1 and 2, (0.5, 0.5)
  // at the first becomes (1, 1, 2), while the coordinates at the second keep the weight 1.
  const float largest = most > 0 ? most : least;
  for (QdVector &t : texcoords) {
    const float weight = largest / divisor(t);
    t = {t.x * weight, t.y * weight, weight};
  }
  matrix_postmultiply(map, primitive_to_world);
  matrix_postmultiply(map, view.world_to_ndc);
  view.texture_to_ndc = map;
  return matrix_invert(map, view.ndc_to_texture);
}

}  // namespace qv
