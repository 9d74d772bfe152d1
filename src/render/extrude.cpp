// Polygons with depth: a back and sides are added to them.
#include <vector>

#include "core/report.h"
#include "render/pass.h"
#include "render/stages.h"

namespace qv {
namespace {

using Extrude = QvRenderModelParams::Extrude;

/// Kept between polygons, so that none of them allocates.
std::vector<QvPoint> g_back, g_face, g_face_normals;

// Fills g_back with one point for each vertex, in the same order, which send_back and send_sides
// rely on.
void find_back(std::span<const QvPoint> points, const QdVector &normal, const Extrude &model) {
  const QdVector target = xyz(model.vanishing_point);
  // The back must lie behind the face whichever side the vanishing point is on. With normal (0, 0,
  // 1), depth 2 and the target at z = 10, a vertex at the origin moves away from the target to z =
  // -2.
  const bool target_in_front = dot(normal, target - xyz(points[0])) > 0;
  g_back.clear();
  for (const QvPoint &p : points) {
    QdVector direction = -normal;
    if (model.use_vanishing_point) {
      QdVector to_target = target - xyz(p);
      // A vertex on the vanishing point itself has no direction to it and keeps the reversed
      // normal.
      if (vector_normalize_length(to_target) > 0) {
        direction = target_in_front ? -to_target : to_target;
      }
    }
    g_back.push_back(vector_to_point(xyz(p) + direction * model.depth));
  }
}

bool coincide(const QvPoint &a, const QvPoint &b) {
  constexpr float kClose = 1e-5f;
  return std::abs(a.x - b.x) < kClose && std::abs(a.y - b.y) < kClose &&
         std::abs(a.z - b.z) < kClose;
}

/// A polygon of one colour on the surface of another one.
QvPipePoly make_face(const QvPipePoly &poly, QvRgba &colour) {
  constexpr uint16_t kSolidTextures = 0x80;
  QvPipePoly face = poly;
  // Only the address is kept, so the caller's colour must outlive the face.
  face.colours = &colour;
  face.num_colours = 1;
  face.texture_kinds = kSolidTextures;
  face.has_uv = face.has_tangents = face.is_hole = 0;
  face.hole_vertex_count = 0;
  return face;
}

void send_back(const QvPipePoly &poly, QvRgba colour, NextStage next) {
  // The order is reversed so that the back faces the other way. The copy leaves g_back untouched
  // for the sides.
  g_face.assign(g_back.rbegin(), g_back.rend());
  QvPipePoly face = make_face(poly, colour);
  face.vertices = g_face.data();
  g_face_normals.clear();
  // Normals are turned round and reversed along with the vertices, so each stays with its own; a
  // single shared one works the same way.
  for (int i = poly.num_normals; i-- > 0;) {
    g_face_normals.push_back(vector_to_point(-xyz(poly.normals[i])));
  }
  face.normals = g_face_normals.data();
  // Declared out here because the face points to it until the next stage returns.
  QdVector plane_normal;
  if (poly.plane_normal) {
    plane_normal = -*poly.plane_normal;
    face.plane_normal = &plane_normal;
  }
  next(face);
}

void send_sides(const QvPipePoly &poly, QvRgba colour, NextStage next) {
  const int n = poly.num_vertices;
  for (int i = 0; i < n; ++i) {
    // The last edge leads back to vertex 0.
    const int j = (i + 1) % n;
    QvPoint corners[4] = {g_back[i], g_back[j], poly.vertices[j], poly.vertices[i]};
    const bool meet = coincide(g_back[i], g_back[j]);  // in the vanishing point
    QvPipePoly face = make_face(poly, colour);
    // When the two back points meet, the first corner is skipped and a triangle of 3 corners
    // remains.
    face.vertices = corners + meet;
    face.num_vertices = 4 - meet;
    face.num_normals = 0;
    QdVector normal;
    // An edge without length, or a depth of 0, spans no area and gives no side.
    if (!polygon_normal_newell({face.vertices, static_cast<size_t>(face.num_vertices)}, normal)) {
      continue;
    }
    face.plane_normal = &normal;
    next(face);
  }
}

}  // namespace

bool extrude_processor(QvPipePoly &poly, NextStage next) {
  if (poly.num_vertices < 3) {
    report(Severity::error, "ERR_EXTRUSION_LINES", "extrude_processor()");
    return true;
  }
  const Extrude &model = g_pass.surface->render_model->extrude;
  const std::span<const QvPoint> points(poly.vertices, static_cast<size_t>(poly.num_vertices));
  QdVector normal;
  polygon_normal_newell(points, normal);
  // Must come before the back and the sides, which both read g_back.
  find_back(points, normal, model);
  if (model.back_face) send_back(poly, model.back_colour, next);
  if (model.side_faces) send_sides(poly, model.side_colour, next);
  // The polygon itself goes on last, after the others have read its vertices and normals.
  if (model.front_face) next(poly);
  return true;
}

}  // namespace qv
