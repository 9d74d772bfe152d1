/*
 * Carries polygons from the primitives that fill the shared arrays to the sink that takes them.
 * send() checks the attribute counts and lets the surface model replace the polygon by others
 * where the surface in force asks for it. set_surface() therefore has to come before the polygons
 * it applies to.
 */
#include "geometry/polygon_sink.h"

#include "core/library.h"
#include "core/report.h"
#include "scene/scene.h"

namespace qv {

void PolygonArrays::grow(int count) {
  // Doubling spares another growth when slightly larger polygons follow: 4 vertices give 40
  // elements, 30 give 60.
  const size_t size = std::max<size_t>(2 * static_cast<size_t>(count), 40);
  vertices.resize(size);
  normals.resize(size);
  colours.resize(size);
  texcoords.resize(size);
  tangents_u.resize(size);
  tangents_v.resize(size);
}

PolygonArrays &PolygonSink::reserve(int vertices) {
  // At least one element, as a polygon's single colour goes into element 0 even without vertices.
  arrays_.reserve(std::max(vertices, 1));
  return arrays_;
}

QvPipePoly PolygonSink::new_polygon(int vertices) {
  QvPipePoly poly = {};
  poly.num_vertices = vertices;
  poly.closed = 1;
  poly.instance_selected = instance_selected_;
  arrays_.attach(poly);
  return poly;
}

bool PolygonSink::send(QvPipePoly &poly) {
  constexpr char kCaller[] = "render_polygon()";
  if (++polygons_ > polygons_between_polls_) {
    polygons_ = 0;
    poll_user_abort(kCaller);
  }
  if (wants_.vertex_attributes) {
    const int n = poly.num_vertices;
    // A count of 0 or 1 passes, for none or one shared by all vertices.
    if (poly.num_colours > 1 && poly.num_colours != n) {
      report(Severity::fatal, "ERR_COLOURS_NE", kCaller, instance_name());
      return false;
    }
    if (poly.num_normals > 1 && poly.num_normals != n) {
      report(Severity::fatal, "ERR_NORM_NE", kCaller, instance_name());
      return false;
    }
  }
  if (model_.is_plain()) return polygon(poly);
  model_.apply(poly, [this](QvPipePoly &part) { return polygon(part); });
  // True whatever polygon() answered for the parts.
  return true;
}

void PolygonSink::set_surface(Surface &surface) {
  surface_ = &surface;
  wants_.colour = {surface.colour.r, surface.colour.g, surface.colour.b, surface.face_opacity};
  model_.choose(surface, wants_.vertex_attributes || !wants_.lines);
  // Comes last, so that the hook finds the new colour and model in place.
  surface_changed();
}

Surface &PolygonSink::inherited_surface() const {
  return g_scene->surfaces.front();
}

PolygonWants collecting_wants(bool texture_coordinates, bool tangents) {
  const SceneOptions &opt = g_scene->opt;
  const bool wireframe = opt.render_level == tok::WIREFRAME;
  return {.vertex_attributes = true,
          .uv = texture_coordinates,
          .tangents = tangents,
          .opacities = opt.transparency,
          .lines = wireframe,
          .smoothing = !wireframe && opt.render_level != tok::SHADOWMAP,
          .as_defined = true};
}

}  // namespace qv
