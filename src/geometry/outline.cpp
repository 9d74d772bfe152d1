#include "core/maths.h"
#include "geometry/surface_model.h"

namespace qv {
namespace {

/// From a vertex towards the next one that lies elsewhere; `step` is 1, or n - 1 to go back.
QdVector edge_direction(std::span<const QvPoint> points, size_t vertex, size_t step) {
  const size_t n = points.size();
  for (size_t i = 1, other = vertex; i < n; ++i) {
    other = (other + step) % n;
    QdVector direction = xyz(points[other]) - xyz(points[vertex]);
    if (vector_normalize_length(direction) > 0) return direction;
  }
  return {};
}

/// Moves each edge of a polygon inwards.
void inset_polygon(std::span<const QvPoint> points, float width, std::vector<QvPoint> &out) {
  QdVector normal;
  polygon_normal_newell(points, normal);
  out.resize(points.size());
  for (size_t i = 0; i < points.size(); ++i) {
    // The inward normals of the edges that meet here.
    const QdVector a = cross(edge_direction(points, i, points.size() - 1), normal);
    const QdVector b = cross(normal, edge_direction(points, i, 1));
    // Where the polygon turns right back there is no corner inside.
    constexpr float kSharpest = 1e-4f;
    const float turn = std::max(1 + dot(a, b), kSharpest);
    out[i] = vector_to_point(xyz(points[i]) + (a + b) * (width / turn));
  }
}

class OutlineFill {
 public:
  OutlineFill(const QvPipePoly &poly, std::vector<QvPoint> &inset, const SendPolygon &send)
      : poly_(poly), inset_(inset), send_(send), n_(poly.num_vertices) {}

  void run(const RenderModel::Outline &model) {
    const std::span<const QvPoint> points(poly_.vertices, static_cast<size_t>(n_));
    inset_polygon(points, model.width, inset_);
    if (model.min_interior_area != 0 &&
        band_area() + model.min_interior_area > polygon_area_points(points)) {
      if (model.mode == tok::INTERIOR) return;
      QvPipePoly whole = part();
      send_(whole);
      return;
    }
    if (model.mode != tok::INTERIOR) send_band();
    if (model.mode != tok::OUTLINE) {
      QvPipePoly interior = part();
      interior.vertices = inset_.data();
      send_(interior);
    }
  }

 private:
  /// Like the polygon, but its image textures do not fit any more.
  QvPipePoly part() const {
    QvPipePoly part = poly_;
    part.has_uv = part.has_tangents = 0;
    part.is_hole = 0;
    part.hole_vertex_count = 0;
    return part;
  }

  /// What the band takes of an edge's two vertices: outside there, and inside back.
  template <class T>
  static void along_edge(const T *values, int i, int j, T (&out)[4]) {
    out[0] = out[3] = values[i];
    out[1] = out[2] = values[j];
  }
  void quad_at(int i, int j, QvPoint (&quad)[4]) const {
    quad[0] = poly_.vertices[i];
    quad[1] = poly_.vertices[j];
    quad[2] = inset_[j];
    quad[3] = inset_[i];
  }

  float band_area() const {
    float area = 0;
    for (int i = 0; i < n_; ++i) {
      QvPoint quad[4];
      quad_at(i, (i + 1) % n_, quad);
      area += polygon_area_points(quad);
    }
    return area;
  }

  void send_band() {
    for (int i = 0; i < n_; ++i) {
      const int j = (i + 1) % n_;
      QvPoint vertices[4], normals[4];
      QvRgba colours[4];
      quad_at(i, j, vertices);
      QvPipePoly quad = part();
      quad.num_vertices = 4;
      quad.vertices = vertices;
      if (poly_.num_normals > 1) {
        along_edge(poly_.normals, i, j, normals);
        quad.normals = normals;
        quad.num_normals = 4;
      }
      if (poly_.num_colours > 1) {
        along_edge(poly_.colours, i, j, colours);
        quad.colours = colours;
        quad.num_colours = 4;
      }
      send_(quad);
    }
  }

  const QvPipePoly &poly_;
  std::vector<QvPoint> &inset_;
  const SendPolygon &send_;
  const int n_;
};

}  // namespace

void OutlineModel::apply(const RenderModel::Outline &model, const QvPipePoly &poly,
                         const SendPolygon &send) {
  if (poly.num_vertices > 2) OutlineFill(poly, inset_, send).run(model);
}

}  // namespace qv
