/*
 * Gives polygons depth: their vertices are copied backwards, against the normal or along lines
 * through a vanishing point, and the back, the sides and the front go out through a callback. A
 * polygon without holes is done within one call of apply(). One with holes takes a call for the
 * outline and then one for each hole; contours_ and normal_ last between these calls, and backs
 * and sides follow the last hole. find_back() fills back_ for one contour, which send_back() and
 * send_sides() then read.
 */
#include <algorithm>

#include "core/maths.h"
#include "core/report.h"
#include "geometry/surface_model.h"

namespace qv {
namespace {

using Extrude = RenderModel::Extrude;

/// True when an edge of the front has shrunk to a point at the back.
bool has_vanished(const QvPoint &back_from, const QvPoint &back_to, const QvPoint &from,
                  const QvPoint &to) {
  constexpr float kRounding = 1e-5f;
  // Squared lengths spare the roots, so the factor is squared too: behind a front edge 2 long, a
  // back edge of up to 0.00002 counts as a point.
  const QdVector back = xyz(back_to) - xyz(back_from), front = xyz(to) - xyz(from);
  return dot(back, back) <= kRounding * kRounding * dot(front, front);
}

std::span<const QvPoint> vertices_of(const QvPipePoly &poly) {
  return {poly.vertices, static_cast<size_t>(poly.num_vertices)};
}

/// A polygon of one colour on the surface of another one.
QvPipePoly make_face(const QvPipePoly &poly, QvRgba &colour) {
  constexpr uint16_t kSolidTextures = 0x80;
  // A shallow copy: vertices and normals remain those of the polygon until the caller puts in
  // others. The colour is only pointed to, so it has to outlive the face.
  QvPipePoly face = poly;
  face.colours = &colour;
  face.num_colours = 1;
  face.texture_kinds = kSolidTextures;
  face.has_uv = face.has_tangents = 0;
  return face;
}

}  // namespace

void ExtrudeModel::keep(const QvPipePoly &contour) {
  const std::span<const QvPoint> vertices = vertices_of(contour);
  Contour &kept = contours_.emplace_back();
  kept.vertices.assign(vertices.begin(), vertices.end());
  kept.normals.assign(contour.normals, contour.normals + contour.num_normals);
  // A hole runs the other way round than its outline, so that its sides face into it.
  QdVector normal;
  polygon_normal_newell(vertices, normal);
  if (contour.is_hole && dot(normal, normal_) > 0) {
    // Both are reversed, so that the normals stay with their vertices.
    std::ranges::reverse(kept.vertices);
    std::ranges::reverse(kept.normals);
  }
  kept.poly = contour;
  // The copy still points at the caller's arrays. The kept ones take their place, because backs
  // and sides are built during a later call.
  kept.poly.vertices = kept.vertices.data();
  kept.poly.normals = kept.normals.data();
  kept.poly.plane_normal = &normal_;
}

void ExtrudeModel::find_back(std::span<const QvPoint> points, const QdVector &normal,
                             const Extrude &model) {
  const QdVector target = xyz(model.vanishing_point);
  // Points move away from a target in front and towards one behind, so that the back lies behind
  // the front. With normal (0, 0, 1), target (0, 0, -4) and depth 2.5, the point (3, 0, 0) moves
  // to (1.5, 0, -2). A point on the target itself moves against the normal.
  const bool target_in_front = dot(normal, target - xyz(points[0])) > 0;
  back_.clear();
  for (const QvPoint &p : points) {
    QdVector direction = -normal;
    if (model.use_vanishing_point) {
      QdVector to_target = target - xyz(p);
      if (vector_normalize_length(to_target) > 0) {
        direction = target_in_front ? -to_target : to_target;
      }
    }
    back_.push_back(vector_to_point(xyz(p) + direction * model.depth));
  }
}

void ExtrudeModel::send_back(const QvPipePoly &poly, QvRgba colour, const SendPolygon &send) {
  // The back looks the other way, so its vertices run in reverse and its normals are reversed and
  // negated.
  face_.assign(back_.rbegin(), back_.rend());
  QvPipePoly face = make_face(poly, colour);
  face.vertices = face_.data();
  face_normals_.clear();
  for (int i = poly.num_normals; i-- > 0;) {
    face_normals_.push_back(vector_to_point(-xyz(poly.normals[i])));
  }
  face.normals = face_normals_.data();
  QdVector plane_normal;
  if (poly.plane_normal) {
    plane_normal = -*poly.plane_normal;
    face.plane_normal = &plane_normal;
  }
  send(face);
}

void ExtrudeModel::send_sides(const QvPipePoly &poly, QvRgba colour,
                              const SendPolygon &send) const {
  const int n = poly.num_vertices;
  for (int i = 0; i < n; ++i) {
    const int j = (i + 1) % n;
    QvPoint corners[4] = {back_[i], back_[j], poly.vertices[j], poly.vertices[i]};
    const bool meet = has_vanished(back_[i], back_[j], poly.vertices[i], poly.vertices[j]);
    QvPipePoly face = make_face(poly, colour);
    // Where the back edge has vanished, the first corner is skipped: back_[j] and the two front
    // vertices make a triangle.
    face.vertices = corners + meet;
    face.num_vertices = 4 - meet;
    face.num_normals = face.is_hole = 0;
    face.hole_vertex_count = 0;
    QdVector normal;
    // A side without area, as from a doubled vertex, has no normal and is left out.
    if (!polygon_normal_newell({face.vertices, static_cast<size_t>(face.num_vertices)}, normal)) {
      continue;
    }
    face.plane_normal = &normal;
    send(face);
  }
}

void ExtrudeModel::apply(const Extrude &model, QvPipePoly &poly, const SendPolygon &send) {
  if (poly.num_vertices < 3 && !poly.is_hole) {
    report(Severity::error, "ERR_EXTRUSION_LINES", "extrude_processor()");
    return;
  }
  const bool any_face = model.back_face || model.side_faces || model.front_face;
  // With no face chosen at all, the front is still sent.
  const bool front_face = model.front_face || !any_face;
  if (!poly.is_hole) {
    contours_.clear();
    polygon_normal_newell(vertices_of(poly), normal_);
  }
  if (!poly.is_hole && poly.hole_vertex_count == 0) {
    find_back(vertices_of(poly), normal_, model);
    if (model.back_face) send_back(poly, model.back_colour, send);
    if (model.side_faces) send_sides(poly, model.side_colour, send);
    if (front_face) send(poly);
    return;
  }

  keep(poly);
  if (front_face) send(poly);
  // A count above 0 means that more holes follow. Only the contour with 0 gets past this line.
  if (poly.hole_vertex_count > 0) return;
  for (const Contour &contour : contours_) {
    find_back(contour.vertices, normal_, model);
    if (model.back_face) send_back(contour.poly, model.back_colour, send);
  }
  // back_ holds a single contour, so it is found again here. The sides wait until the backs of
  // outline and holes have gone out in a row.
  for (const Contour &contour : contours_) {
    find_back(contour.vertices, normal_, model);
    if (model.side_faces) send_sides(contour.poly, model.side_colour, send);
  }
}

}  // namespace qv
