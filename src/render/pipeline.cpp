// The way of a polygon from a primitive to the render method.
#include <algorithm>

#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "image/polyfile.h"
#include "render/clip.h"
#include "render/custom.h"
#include "render/methods.h"
#include "render/pipeline_dump.h"
#include "render/shading.h"
#include "render/stages.h"
#include "render/view.h"
#include "scene/scene.h"

namespace qv {

PipeArrays g_pipe;
PipeWants g_pipe_wants;

namespace {

enum class VertexShading { none, flat, gouraud };

/// What follows from the surface in force and the options, worked out once for all its polygons.
struct SurfacePlan {
  VertexShading shading = VertexShading::none;
  bool needs_normals = false;
  bool dims_transparent = false;  ///< an unshaded polygon's colour is weighted by its alpha
  uint8_t attributes = 0;         ///< attribute_flags that all polygons share
};
SurfacePlan g_plan;

/// The polygon under way, in eye space or in world space.
PipeArrays g_work;
vec<QvPoint> g_ndc;

SurfacePlan make_plan(const Surface_Type &surface) {
  const SceneOptions &opt = qv_current_scene->opt;
  const MethodTraits &method = *g_pass.traits;
  const Code override = surface.shading_override;
  const bool lit = method.has(MethodTraits::takes_lit_colours);
  const auto either = [&](Code shading) { return opt.shading == shading || override == shading; };

  SurfacePlan plan;
  if (lit && override != tok::OFF) {
    if (either(tok::FLAT_SHADING)) {
      plan.shading = VertexShading::flat;
    } else if (either(tok::GOURAUD_SHADING)) {
      plan.shading = VertexShading::gouraud;
    }
  }
  // The light of vertices has been weighted already.
  plan.dims_transparent =
      plan.shading == VertexShading::none && lit && either(tok::OFF) && opt.transparency;

  if (method.has(MethodTraits::draws_lines)) {
    plan.attributes = kHasPosition;
  } else if (method.code == tok::PAINTERS && opt.shading == tok::OFF) {
    plan.attributes = kHasColour;
  } else if (method.code == tok::SHADOWMAP) {
    plan.attributes = kHasPosition;
  } else {
    plan.attributes = kHasColour | kHasPosition;
    if (opt.transparency) plan.attributes |= kTransparent;
    if (opt.shading == tok::SMOOTH_SHADING &&
        (override == tok::DISABLED || override == tok::SMOOTH_SHADING)) {
      plan.attributes |= kHasNormal;
    }
  }
  plan.needs_normals =
      plan.shading == VertexShading::gouraud || (plan.attributes & kHasNormal) != 0;
  return plan;
}

// --- taking a polygon over -----------------------------------------------------------------------

/// A count of values per vertex that a polygon can have: none, one for all, or one for each.
int whole_count(int count, int vertices) {
  return count > 1 ? vertices : count;
}

/// Copies values for each vertex; the last one serves the vertices that have none.
template <class T>
void copy_values(const T *from, int count, int wanted, T *to) {
  std::copy_n(from, std::min(count, wanted), to);
  if (count < wanted) std::fill(to + count, to + wanted, from[count - 1]);
}

/// Makes `poly` a copy of the polygon with arrays of its own, where everything but positions,
/// normals and tangents is filled in already. False when it is no polygon.
bool take_polygon(const QvPipePoly &source, QvPipePoly &poly) {
  constexpr char kCaller[] = "process_poly_arrays()";
  const int n = source.num_vertices;
  if (n < 2) {
    report(Severity::warning, "ERR_2FEWVERT", kCaller, n, current_instance_name());
    return false;
  }
  if (source.num_normals > n || source.num_colours > n) {
    report(Severity::warning, "ERR_NORMCOLVERT", kCaller, source.num_normals, source.num_colours, n,
           current_instance_name());
  }
  g_pass.max_vertices = std::max(g_pass.max_vertices, n);
  ++g_pass.polygons;

  poly = source;
  g_work.reserve(n);
  g_work.attach(poly);
  poly.num_normals = g_pipe_wants.vertex_attributes ? whole_count(source.num_normals, n) : 0;
  if (source.num_colours > 0) {
    poly.num_colours = whole_count(source.num_colours, n);
    copy_values(source.colours, std::min(source.num_colours, n), poly.num_colours, poly.colours);
  } else {
    poly.num_colours = 1;
    poly.colours[0] = g_pipe_wants.colour;
  }
  if (!g_pass.surface_textured) poly.texture_kinds = poly.has_uv = 0;
  if (poly.has_uv) std::copy_n(source.texcoords, n, poly.texcoords);
  return true;
}

/// False for a polygon with a vertex that is not finite: nothing behind this expects one.
bool transform_vertices(const QvPipePoly &source, const QdMatrix &matrix, QvPipePoly &poly) {
  const QdMatrix m = matrix;
  float zero = 0;
  for (int i = 0; i < source.num_vertices; ++i) {
    const QvPoint p = transform_point(source.vertices[i], m);
    zero += p.x * 0 + p.y * 0 + p.z * 0;
    poly.vertices[i] = p;
  }
  return zero == 0;
}

/// Unit directions through the transposed matrix.
void transform_directions(const QvPoint *from, int count, const QdMatrix &matrix, QvPoint *to) {
  for (int i = 0; i < count; ++i) {
    QdVector v = transform_vector(xyz(from[i]), matrix);
    vector_normalize_length(v);
    to[i] = vector_to_point(v);
  }
}

void transform_attributes(const QvPipePoly &source, const QdMatrix &matrix, QvPipePoly &poly) {
  if (poly.num_normals == 1) {
    transform_directions(source.normals, 1, matrix, poly.normals);
  } else if (poly.num_normals > 1) {
    const int given = std::min(source.num_normals, poly.num_normals);
    transform_directions(source.normals, given, matrix, poly.normals);
    std::fill(poly.normals + given, poly.normals + poly.num_normals, poly.normals[given - 1]);
  }
  if (poly.has_tangents) {
    transform_directions(source.tangents_u, source.num_vertices, matrix, poly.tangents_u);
    transform_directions(source.tangents_v, source.num_vertices, matrix, poly.tangents_v);
  }
}

// --- to the screen -------------------------------------------------------------------------------

std::span<const QvPoint> vertices_of(const QvPipePoly &poly) {
  return {poly.vertices, static_cast<size_t>(poly.num_vertices)};
}

QvPipeFacet plane_of(const QvPipePoly &poly, const QdMatrix &normals_to_eye) {
  QvPipeFacet plane;
  if (poly.plane_normal) {
    plane.normal = transform_vector(*poly.plane_normal, normals_to_eye);
    vector_normalize_length(plane.normal);
    plane.valid = true;
  } else {
    // Eye space is left-handed, so the vertices run the other way round there, unless a mirror
    // turns them once more.
    plane.valid = polygon_normal_newell(vertices_of(poly), plane.normal);
    if (!g_view.mirrored) plane.normal = -plane.normal;
  }
  plane.d = -dot(plane.normal, xyz(poly.vertices[0]));
  return plane;
}

/// True also for a plane that is not finite.
bool is_edge_on(const QvPipeFacet &plane) {
  const bool shows =
      g_view.perspective ? std::abs(plane.d) >= 0.0001f : std::abs(plane.normal.z) >= 0.001f;
  return !shows || !std::isfinite(plane.d);
}

/// Fills g_ndc. False after a report when a vertex can't be projected.
bool project(const QvPipePoly &poly) {
  const size_t n = static_cast<size_t>(poly.num_vertices);
  if (g_ndc.size() < n) g_ndc.resize(2 * n);
  for (size_t i = 0; i < n; ++i) {
    if (too_close_to_project(poly.vertices[i].z)) {
      report(Severity::error, "FATAL_PERS_BLOWUP", "ToNdcSpace()", current_instance_name());
      return false;
    }
    g_ndc[i] = ToNdcSpace(poly.vertices[i]);
  }
  return true;
}

/// Twice a polygon's area on the screen; negative for one that faces the eye.
float signed_screen_area(const QvPoint *ndc, int n) {
  float area = 0;
  const QvPoint *p = &ndc[n - 1];
  for (const QvPoint *q = ndc; q != ndc + n; p = q++) {
    area -= (p->x - q->x) * (p->y + q->y);
  }
  return area;
}

/// Gives each vertex its colour, and its normal where one is used, and lights them.
void complete_vertices(QvPipePoly &poly, const QvPipeFacet &plane) {
  const int n = poly.num_vertices;
  if (poly.num_normals == 0) {
    poly.normals[0] = vector_to_point(plane.normal);
    poly.num_normals = 1;
  }
  if (g_plan.needs_normals) {
    std::fill(poly.normals + poly.num_normals, poly.normals + n,
              poly.normals[poly.num_normals - 1]);
    poly.num_normals = n;
  }
  std::fill(poly.colours + poly.num_colours, poly.colours + n, poly.colours[poly.num_colours - 1]);
  poly.num_colours = n;

  if (g_plan.shading != VertexShading::none && !g_pass.traits->has(MethodTraits::lights_vertices)) {
    shade_polygon_vertices(vertices_of(poly), poly.normals, poly.num_normals, poly.colours, n,
                           *g_pass.surface, plane.normal);
    if (g_plan.shading == VertexShading::gouraud) poly.single_value_flags &= ~kOneColour;
  }
  if (g_plan.dims_transparent) {
    for (QvRgba &c : std::span(poly.colours, static_cast<size_t>(n))) {
      if (c.a < 1) c = {c.r * c.a, c.g * c.a, c.b * c.a, c.a};
    }
  }
}

bool drop(bool uncount) {
  if (uncount) --g_pass.polygons;
  if (g_pipe_dump) {
    std::fputs("*** The polgyon was culled or clipped out of the scene. ***\n\n", g_pipe_dump);
  }
  return false;
}

void dump(const char *title, const QvPipePoly &poly) {
  if (g_pipe_dump) print_pipe_data(g_pipe_dump, title, poly);
}

void dump_projection(int n) {
  std::fputs("Pipeline vertices in NDC coordinates:\n", g_pipe_dump);
  for (int i = 0; i < n; ++i) {
    std::fprintf(g_pipe_dump, "\t%d : (%g,%g)\n", i, g_ndc[i].x, g_ndc[i].y);
  }
  std::fputc('\n', g_pipe_dump);
}

/// Asks the host now and then whether to go on.
void poll_host() {
  constexpr int kPolygonsBetweenPolls = 500;
  static int polygons = 0;
  const bool each = g_pass.open && g_pass.traits->has(MethodTraits::polls_each_polygon);
  if (++polygons <= kPolygonsBetweenPolls && !each) return;
  polygons = 0;
  poll_user_abort("render_polygon()");
}

}  // namespace

// --- what primitives call ------------------------------------------------------------------------

void PipeArrays::grow(int count) {
  const size_t size = std::max<size_t>(2 * static_cast<size_t>(count), 40);
  vertices.resize(size);
  normals.resize(size);
  colours.resize(size);
  texcoords.resize(size);
  tangents_u.resize(size);
  tangents_v.resize(size);
}

PipeArrays &pipe_reserve(int vertices) {
  g_pipe.reserve(std::max(vertices, 1));
  return g_pipe;
}

QvPipePoly init_pipe_poly(int vertices) {
  QvPipePoly poly = {};
  poly.num_vertices = vertices;
  poly.closed = 1;
  poly.instance_selected = g_pass.in_selection;
  g_pipe.attach(poly);
  return poly;
}

void free_pipeline_arrays() {
  g_pipe = {};
  g_work = {};
  g_ndc = {};
}

void setup_surface_for_render(Surface_Type &surface) {
  g_pass.surface = &surface;
  g_pipe_wants.colour = {surface.colour.r, surface.colour.g, surface.colour.b,
                         surface.face_opacity};
  if (g_pass.open) {
    const SceneOptions &opt = qv_current_scene->opt;
    g_pass.surface_textured = g_pass.textured && surface_has_active_texture(surface);
    g_pipe_wants.uv = false;
    g_pipe_wants.tangents = g_pass.traits->code == tok::WIREFRAME && opt.show_tangents;
    g_plan = make_plan(surface);
  }
  choose_stages();
}

Surface_Type *current_surface() {
  return g_pass.surface;
}

void restore_current_surface(Surface_Type *surface) {
  g_pass.surface = surface;
  choose_stages();
}

Surface_Type *inherited_surface() {
  return g_pass.inherited_surface ? g_pass.inherited_surface : &qv_current_scene->surfaces.front();
}

bool draws_picked_polygons() {
  return g_pass.selected_only && picks_polygons();
}

const char *current_instance_name() {
  return g_pass.instance ? g_pass.instance->name.c_str() : "none";
}

bool is_pipeline_open() {
  return g_pass.open;
}

bool render_polygon(QvPipePoly &poly) {
  poll_host();
  if (g_pipe_wants.vertex_attributes) {
    const int n = poly.num_vertices;
    if (poly.num_colours > 1 && poly.num_colours != n) {
      report(Severity::fatal, "ERR_COLOURS_NE", "render_polygon()", current_instance_name());
      return false;
    }
    if (poly.num_normals > 1 && poly.num_normals != n) {
      report(Severity::fatal, "ERR_NORM_NE", "render_polygon()", current_instance_name());
      return false;
    }
  }
  return first_stage()(poly);
}

bool render_whole_mesh(const QvIndexedPolygonsData &mesh) {
  return g_pass.method && g_pass.method->mesh(mesh);
}

bool is_culled(const QvPipePoly &poly, const QvPoint *ndc) {
  return g_pass.culled_side != 0 && poly.num_vertices > 2 && !poly.is_hole &&
         signed_screen_area(ndc, poly.num_vertices) * static_cast<float>(g_pass.culled_side) > 0;
}

// --- the last stages -----------------------------------------------------------------------------

bool process_poly_arrays(QvPipePoly &source, NextStage) {
  QvPipePoly poly;
  if (!take_polygon(source, poly)) return drop(false);
  dump("Pipeline data in primitive-space coordinates:\n", source);

  const MethodTraits &method = *g_pass.traits;
  const bool lines = method.has(MethodTraits::draws_lines);
  if (method.has(MethodTraits::background_only) || (poly.num_vertices < 3 && !lines)) return true;

  poly.single_value_flags = static_cast<uint8_t>((poly.num_colours == 1 ? kOneColour : 0) |
                                                 (poly.num_normals <= 1 ? kOneNormal : 0));
  poly.attribute_flags = g_plan.attributes;
  if (!g_plan.needs_normals) poly.num_normals = 0;
  if (poly.has_tangents && g_pipe_wants.tangents) {
    poly.attribute_flags |= kHasTangentU | kHasTangentV;
  } else {
    poly.has_tangents = 0;
  }

  const QdMatrix &normals_to_eye = g_view.eye_to_primitive;
  if (!transform_vertices(source, g_view.primitive_to_eye, poly)) return drop(true);

  QvPipeFacet plane;
  if (!lines) {
    plane = plane_of(poly, normals_to_eye);
    if (is_edge_on(plane)) return drop(true);
  }

  // Normals and tangents wait until the polygon is known to be seen, if they can.
  bool has_attributes = g_pipe_dump != nullptr;
  if (has_attributes) transform_attributes(source, normals_to_eye, poly);
  dump("Pipeline data in eye coordinates:\n", poly);
  if (g_pass.clips && !g_pass.inside_view) {
    const CrossedPlanes crossed = crossed_planes(vertices_of(poly));
    if (crossed.outside) return drop(false);
    if (crossed.planes) {
      if (!std::exchange(has_attributes, true)) transform_attributes(source, normals_to_eye, poly);
      const int before = poly.num_vertices;
      if (!ClipPolygon(poly, crossed.planes)) return drop(false);
      if (poly.num_vertices < (lines ? 2 : 3)) return drop(false);
      g_pass.max_vertices = std::max(g_pass.max_vertices, poly.num_vertices);
      if (g_pipe_dump && poly.num_vertices != before) {
        std::fprintf(g_pipe_dump, "--> Polygon was clipped to %d vertices (original = %d)\n",
                     poly.num_vertices, before);
        dump("_Clipped_ pipeline data in eye coordinates:\n", poly);
      }
    }
  }

  if (!project(poly)) return drop(true);
  if (g_pipe_dump) dump_projection(poly.num_vertices);
  if (is_culled(poly, g_ndc.data())) return drop(true);
  if (!has_attributes) transform_attributes(source, normals_to_eye, poly);
  if (!lines) complete_vertices(poly, plane);

  const TextureMapping mapping =
      g_view.perspective ? TextureMapping::perspective : TextureMapping::plain;
  g_pass.method->polygon(
      {poly, g_ndc.data(), *g_pass.surface, g_pass.instance, poly.texture_kinds, mapping, plane});
  if (qv_current_scene->opt.single_step) read_key();
  return true;
}

bool give_polygon_to_custom_renderer(QvPipePoly &source, NextStage) {
  QvPipePoly poly;
  if (!take_polygon(source, poly)) return false;
  if (!g_udr_request.tangents_wanted) poly.has_tangents = 0;
  if (!transform_vertices(source, g_pass.object_to_world, poly)) return false;
  transform_attributes(source, g_pass.world_to_object, poly);
  if (poly.num_normals == 0) {
    QdVector normal;
    if (source.plane_normal) {
      normal = *source.plane_normal;
    } else {
      polygon_normal_newell(vertices_of(source), normal);
    }
    const QvPoint point = vector_to_point(normal);
    transform_directions(&point, 1, g_pass.world_to_object, poly.normals);
    poly.num_normals = 1;
  }
  custom_renderer_polygon(poly);
  return true;
}

bool write_polygon_to_file(QvPipePoly &source, NextStage) {
  QvPipePoly poly;
  if (!take_polygon(source, poly)) return false;
  if (!transform_vertices(source, g_pass.object_to_world, poly)) return false;
  transform_attributes(source, g_pass.world_to_object, poly);
  write_polygon_file_record(output_device_file(), poly);
  return true;
}

}  // namespace qv
