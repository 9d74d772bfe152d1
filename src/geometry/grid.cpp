/*
 * Turns samples of a surface into polygons for a sink, and supplies the directions for sweeping
 * round an axis. The emit functions look at what the sink wants, choose the attributes and kinds
 * of texture, and pass the corners through one shared builder before they send the result. Sweep
 * directions come from points on the unit circle and inherit their exact quarter turns.
 */
#include "geometry/grid.h"

#include <cmath>
#include <numbers>

namespace qv {

namespace {

constexpr uint16_t kSolidTextures = 0x80, kAllTextures = 0xc0;

// Needs at least three corners, because the third decides whether the polygon has colour. With
// normals, the colours of all corners are counted if the third has one, so corners need colours
// together or not at all. Without normals only the third corner's is stored.
QvPipePoly make_polygon(PolygonSink &sink, Corners corners, bool normals, bool uv, bool tangents) {
  const int count = static_cast<int>(corners.size());
  PolygonArrays &arrays = sink.reserve(count);
  size_t i = 0;
  for (const GridSample *corner : corners) {
    arrays.vertices[i] = vector_to_point(corner->position);
    if (normals) arrays.normals[i] = vector_to_point(corner->normal);
    if (normals && corner->colour) arrays.colours[i] = *corner->colour;
    if (uv) arrays.texcoords[i] = corner->uv;
    if (tangents) {
      arrays.tangents_u[i] = vector_to_point(corner->tangent_u);
      arrays.tangents_v[i] = vector_to_point(corner->tangent_v);
    }
    ++i;
  }
  QvPipePoly poly = sink.new_polygon(count);
  if (normals) poly.num_normals = count;
  if (const QvRgba *const colour = corners.begin()[2]->colour) {
    poly.num_colours = normals ? count : 1;
    if (!normals) arrays.colours[0] = *colour;
  }
  poly.has_uv = uv;
  poly.has_tangents = tangents;
  return poly;
}

}  // namespace

void emit_surface(PolygonSink &sink, Corners corners) {
  const PolygonWants &wants = sink.wants();
  const bool smooth = wants.vertex_attributes;
  QvPipePoly poly =
      make_polygon(sink, corners, smooth, smooth && wants.uv, smooth && wants.tangents);
  if (smooth) poly.texture_kinds = kAllTextures;
  sink.send(poly);
}

void emit_end(PolygonSink &sink, Corners corners) {
  const bool smooth = sink.wants().vertex_attributes;
  QvPipePoly poly = make_polygon(sink, corners, smooth, false, false);
  if (smooth) poly.texture_kinds = kSolidTextures;
  sink.send(poly);
}

void emit_cell(PolygonSink &sink, const GridSample &a, const GridSample &b, const GridSample &c,
               const GridSample &d, bool triangles) {
  if (triangles) {
    emit_surface(sink, {&a, &b, &c});
    // Both triangles share the edge from a to c and keep the winding of the quadrilateral.
    emit_surface(sink, {&a, &c, &d});
  } else {
    emit_surface(sink, {&a, &b, &c, &d});
  }
}

void emit_face(PolygonSink &sink, Corners corners, const QdVector *normal) {
  QvPipePoly poly = make_polygon(sink, corners, false, sink.wants().uv, sink.wants().tangents);
  poly.plane_normal = normal;
  poly.texture_kinds = kAllTextures;
  sink.send(poly);
}

void emit_cut(PolygonSink &sink, Corners corners, const QdVector *normal, bool tangents) {
  QvPipePoly poly = make_polygon(sink, corners, false, false, tangents && sink.wants().tangents);
  poly.plane_normal = normal;
  poly.texture_kinds = kSolidTextures;
  sink.send(poly);
}

CirclePoint::CirclePoint(double degrees) {
  const double quarters = degrees / 90;
  if (quarters == std::floor(quarters)) {
    // fmod leaves -3 to 3, and adding 4 before the remainder makes that 0 to 3. So -90 degrees
    // gives -1, then 3, the point (0, -1), and 360 gives 0, the same point as 0 degrees.
    const int quarter = static_cast<int>(std::fmod(quarters, 4) + 4) % 4;
    cosine = quarter == 0 ? 1.0f : quarter == 2 ? -1.0f : 0.0f;
    sine = quarter == 1 ? 1.0f : quarter == 3 ? -1.0f : 0.0f;
  } else {
    const double angle = degrees * (std::numbers::pi / 180);
    cosine = static_cast<float>(std::cos(angle));
    sine = static_cast<float>(std::sin(angle));
  }
}

SweepFrame::SweepFrame(const QdVector &axis) : start_(cross(axis, {0, 0, 1})) {
  // The cross product with z vanishes for an axis along z, so x takes over: for (0, 0, 1) start_
  // becomes (0, 1, 0) and side_ (-1, 0, 0).
  if (vector_normalize_length(start_) < 5e-6f) {
    start_ = cross(axis, {1, 0, 0});
    vector_normalize_length(start_);
  }
  side_ = cross(axis, start_);
}

SweepFrame::Directions SweepFrame::at(double degrees) const {
  const CirclePoint turn(degrees);
  return {start_ * turn.cosine + side_ * turn.sine, side_ * turn.cosine - start_ * turn.sine};
}

}  // namespace qv
