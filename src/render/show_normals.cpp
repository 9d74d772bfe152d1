// Wireframes that show the normals and the tangents of polygons as short lines.
#include "render/pass.h"

namespace qv {

// Sends one line as a polygon of two vertices and one colour. The arrays live on the stack, so
// they are good only until draw returns.
void Pipeline::draw_stroke(const QvPoint &from, const QdVector &along, QvRgba colour) {
  QvPoint ends[2] = {from, vector_to_point(xyz(from) + along)};
  QvPipePoly line = {};
  line.num_vertices = 2;
  line.vertices = ends;
  line.num_colours = 1;
  line.colours = &colour;
  draw(line);
}

void Pipeline::show_tangents(const QvPipePoly &poly) {
  constexpr float kUShare = 0.75f;  // tells the two apart
  if (!poly.has_tangents) return;
  const SceneOptions &opt = pass_.options;
  // With a tangent_scale of 2, tangents of length 1 give strokes of 1.5 for u and 2 for v.
  for (const auto &[tangents, scale] : {std::pair(poly.tangents_u, opt.tangent_scale * kUShare),
                                        std::pair(poly.tangents_v, opt.tangent_scale)}) {
    for (int i = 0; i < poly.num_vertices; ++i) {
      draw_stroke(poly.vertices[i], xyz(tangents[i]) * scale, opt.tangent_colour);
    }
  }
}

void Pipeline::show_normals(const QvPipePoly &poly) {
  const SceneOptions &opt = pass_.options;
  // Normal i starts at vertex i, so there must not be more normals than vertices.
  for (int i = 0; i < poly.num_normals; ++i) {
    draw_stroke(poly.vertices[i], xyz(poly.normals[i]) * opt.normal_scale, opt.normal_colour);
  }
  // The plane's normal starts at the mean of the vertices: for a square from (0, 0, 0) to (2, 2,
  // 0) that is (1, 1, 0).
  if (poly.plane_normal) {
    QdVector sum = {};
    for (int i = 0; i < poly.num_vertices; ++i) sum = sum + xyz(poly.vertices[i]);
    draw_stroke(vector_to_point(sum * (1.0f / static_cast<float>(poly.num_vertices))),
                *poly.plane_normal * opt.normal_scale, opt.normal_colour);
  }
}

}  // namespace qv
