/*
 * Takes polygons, lines and boxes in the coordinates of their primitive and brings them to the
 * rendering method, to a host or to a polygon file. On the way to the method a polygon is copied,
 * moved to eye space, clipped, projected, culled and given its colours, and it can be dropped at
 * several of these steps. What a surface asks for is worked out in a plan when the surface
 * changes, and where polygons stand is kept as a place that many of them share. open() has to come
 * first, since the other calls read what it sets. The working arrays hold one polygon at a time.
 */
#include "render/pipeline.h"

#include <algorithm>
#include <utility>

#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "image/polyfile.h"
#include "render/methods.h"
#include "render/pass.h"
#include "render/pick_list.h"
#include "render/shading.h"
#include "render/texture_mapping.h"

namespace qv {

namespace {

// --- taking a polygon over -----------------------------------------------------------------------

/// A count of values per vertex that a polygon can have: none, one for all, or one for each.
int whole_count(int count, int vertices) {
  // For five vertices, 3 values become 5, while 0 and 1 stay as they are.
  return count > 1 ? vertices : count;
}

/// Copies values for each vertex; the last one serves the vertices that have none.
template <class T>
void copy_values(const T *from, int count, int wanted, T *to) {
  // Needs at least one value. With 2 values for 5 vertices, the last three vertices get the second
  // value.
  std::copy_n(from, std::min(count, wanted), to);
  if (count < wanted) std::fill(to + count, to + wanted, from[count - 1]);
}

/// False for a polygon with a vertex that is not finite: nothing behind this expects one.
bool transform_vertices(const QvPipePoly &source, const QdMatrix &matrix, QvPipePoly &poly) {
  const QdMatrix m = matrix;
  float zero = 0;
  for (int i = 0; i < source.num_vertices; ++i) {
    const QvPoint p = transform_point(source.vertices[i], m);
    // A finite number times 0 is 0, but an infinity or a NaN gives NaN, which stays in the sum and
    // fails the test at the end. Compiler options that assume finite numbers would break this.
    zero += p.x * 0 + p.y * 0 + p.z * 0;
    poly.vertices[i] = p;
  }
  return zero == 0;
}

/// Unit directions through the transposed matrix.
void transform_directions(const QvPoint *from, int count, const QdMatrix &matrix, QvPoint *to) {
  for (int i = 0; i < count; ++i) {
    // For normals, callers hand in the inverse of the matrix that moves the vertices. Transposed,
    // it keeps them at right angles to the surface even under uneven scaling.
    QdVector v = transform_vector(xyz(from[i]), matrix);
    vector_normalize_length(v);
    to[i] = vector_to_point(v);
  }
}

void transform_attributes(const QvPipePoly &source, const QdMatrix &matrix, QvPipePoly &poly) {
  if (poly.num_normals == 1) {
    transform_directions(source.normals, 1, matrix, poly.normals);
  } else if (poly.num_normals > 1) {
    // take_polygon() has set the wanted count, which can exceed what the source gives: of 3
    // normals for 5 vertices, each is transformed once and the last is then repeated twice.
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

/// Twice a polygon's area on the screen; negative for one that faces the eye, unless a mirror
/// turned it round.
float signed_screen_area(const QvPoint *ndc, int n) {
  float area = 0;
  const QvPoint *p = &ndc[n - 1];
  // Adds up one term for each edge, beginning with the closing edge from the last vertex. The
  // points (0,0), (1,0), (0,1) give -1: twice the area of 0.5, and negative as they run
  // anticlockwise with y upwards.
  for (const QvPoint *q = ndc; q != ndc + n; p = q++) {
    area -= (p->x - q->x) * (p->y + q->y);
  }
  return area;
}

/// True when an image of the surface tilts its normals.
bool has_bumps(const Surface &surface) {
  return std::ranges::any_of(surface.layers, [](const TextureLayer &layer) {
    return layer.bump && layer.is_active() && !layer.texture->procedural;
  });
}

/// True when an image of the surface wants exact maps for the elliptical filter.
bool wants_polygon_maps(const Surface &surface) {
  const auto wants_map = [](const TextureLayer &layer) {
    return layer.texture && !layer.texture->procedural && layer.texture->map_matrix_computed;
  };
  return std::ranges::any_of(surface.layers, wants_map) && is_ewa_used();
}

}  // namespace

// --- what a surface asks for ---------------------------------------------------------------------

Pipeline::SurfacePlan Pipeline::make_plan(const Surface &surface) const {
  const SceneOptions &opt = pass_.options;
  const MethodTraits &method = *pass_.traits;
  const Code override = surface.shading_override;
  const bool lit = method.has(MethodTraits::takes_lit_colours);
  const auto either = [&](Code shading) { return opt.shading == shading || override == shading; };

  SurfacePlan plan;
  if (lit && override != tok::OFF) {
    // Flat is asked for first and so wins: in a flat scene, a surface that overrides with Gouraud
    // stays flat.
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
  // Gouraud light is worked out in this class, so it needs the normals even though the method is
  // not told of them.
  plan.needs_normals =
      plan.shading == VertexShading::gouraud || (plan.attributes & kHasNormal) != 0;
  plan.textured = pass_.textured && surface_has_active_texture(surface);
  plan.maps_polygons = plan.textured && wants_polygon_maps(surface);
  plan.finished = pass_.textured && !surface.shadow_catcher &&
                  ((plan.attributes & kHasNormal) != 0 || method.code == tok::SHADOWMAP);

  // Fake shadows stand in where real ones are switched off or, in a wireframe, cannot show.
  // Without shading there are none, and a shadow map must not hold them as if they were objects.
  const bool casts_shadows = opt.shading != tok::OFF && method.code != tok::SHADOWMAP &&
                             (!opt.shadows || method.code == tok::WIREFRAME);
  if (casts_shadows && surface.render_model && surface.render_model->fake_shadow.enabled) {
    plan.fake_shadow = &surface.render_model->fake_shadow;
  }
  return plan;
}

void Pipeline::surface_changed() {
  // The order matters: the wishes below read the plan, and the projection reads the wish for u and
  // v.
  plan_ = make_plan(*surface());
  const SceneOptions &opt = pass_.options;
  wants_.uv = plan_.textured && surface()->has_image_layer();
  wants_.tangents =
      (lines_ && opt.show_tangents) ||
      (wants_.uv && wants_.vertex_attributes && opt.bump_mapping &&
       (!pass_.host || pass_.host->request().tangents_wanted) && has_bumps(*surface()));
  follow_texture_projection();
  // What is added to the polygons may reach out of the primitive's box.
  if (changes_polygons() || plan_.fake_shadow ||
      (lines_ && (opt.show_normals || opt.show_tangents))) {
    context_.inside_view = false;
  }
}

void Pipeline::follow_texture_projection() {
  // The projector depends on the surface, the instance and the place, so surface_changed() and
  // stand_at() both come here. The old one goes first, because each early return means that there
  // is none.
  projector_.reset();
  if (!wants_.uv || !instance()) return;
  if (const TextureProjection *projection = active_projection(*instance())) {
    projector_.emplace(*projection, *instance(), place().object_to_world);
  }
}

void Pipeline::open(bool vertex_attributes) {
  const SceneOptions &opt = pass_.options;
  const MethodTraits &method = *pass_.traits;
  lines_ = method.has(MethodTraits::draws_lines);
  projects_ = !method.has(MethodTraits::background_only);
  to_file_ = opt.display_mode == tok::POLYFILE;
  wants_ = {.vertex_attributes = vertex_attributes,
            .tangents = lines_ && opt.show_tangents,
            .opacities = opt.transparency,
            .lines = lines_,
            .surfaces = !(lines_ && opt.fast_wireframe),
            .smoothing = !lines_ && method.code != tok::SHADOWMAP && method.code != tok::HIDDENRAS,
            .picked_only = pass_.request.selected_only && picks_polygons()};
  if (method.has(MethodTraits::polls_each_polygon)) polygons_between_polls_ = 0;
  // Gives polygons a place before the first instance. It reads wants_ for the texture projection,
  // so that has to be filled in by now.
  stand_at(kIdentity);
  open_dump();
}

void Pipeline::release() {
  arrays_ = work_ = {};
  ndc_ = {};
  dump_ = nullptr;
  dump_file_.reset();
}

// --- where polygons stand ------------------------------------------------------------------------

void Pipeline::begin_instance(Instance &instance, Surface *inherited_surface, bool in_selection) {
  const Code own = instance.culling_override;
  const Code culling = own == tok::DISABLED ? pass_.options.culling : own;
  // Only the place is carried over, and it remains the former one until stand_at() is called. The
  // culled side is 1 for backs, -1 for fronts and 0 for neither, ready to be multiplied by a
  // screen area in is_culled().
  context_ = {.place = context_.place,
              .inherited_surface = inherited_surface,
              .inside_view = false,
              .in_selection = in_selection,
              .culled_side = culling == tok::BACK    ? 1
                             : culling == tok::FRONT ? -1
                                                     : 0};
  instance_selected_ = in_selection;
  instance_ = &instance;
}

void Pipeline::stand_at(const QdMatrix &object_to_world) {
  constexpr size_t kRemembered = 3;  // fake shadows go to and fro between two
  // Only the last three places are searched. Going from an object to its shadow and back finds the
  // first place again and adds none.
  const auto last = places_.end() - std::min(places_.size(), kRemembered);
  const auto found = std::find_if(last, places_.end(), [&](const PrimitivePlace &place) {
    return place.instance == instance_ && place.object_to_world == object_to_world;
  });
  if (found != places_.end()) {
    context_.place = &*found;
  } else {
    // The last place may be overwritten as long as nothing refers to it. Once place_is_used_ says
    // that a kept context or a drawn polygon does, a new one is appended and the flag starts
    // afresh.
    if (places_.empty() || std::exchange(place_is_used_, false)) places_.emplace_back();
    PrimitivePlace &place = places_.back();
    place = {instance_, object_to_world, {}};
    matrix_invert(object_to_world, place.world_to_object);
    context_.place = &place;
  }
  primitive_view_ = {pass_.view, place().object_to_world, place().world_to_object};
  // The projector was built for the former matrix.
  follow_texture_projection();
  if (pass_.host) pass_.host->request().instance_matrix = object_to_world;
}

// A copy of the context points at the current place, so from now on stand_at() must not overwrite
// that place.
const Pipeline::Context &Pipeline::keep_context() {
  place_is_used_ = true;
  return context_;
}

// The context goes in first, since the instance and the view are then taken from its place.
void Pipeline::resume(const Context &context, Surface &surface) {
  context_ = context;
  instance_selected_ = context.in_selection;
  instance_ = place().instance;
  primitive_view_ = {pass_.view, place().object_to_world, place().world_to_object};
  set_surface(surface);
}

Surface &Pipeline::inherited_surface() const {
  return context_.inherited_surface ? *context_.inherited_surface
                                    : PolygonSink::inherited_surface();
}

const char *Pipeline::instance_name() const {
  return instance() ? instance()->name.c_str() : "none";
}

// --- stages --------------------------------------------------------------------------------------

bool Pipeline::mesh(const Mesh &mesh) {
  return pass_.method && pass_.method->mesh(mesh);
}

bool Pipeline::polygon(QvPipePoly &poly) {
  // A hole must follow its outline, whose shadow has none.
  if (plan_.fake_shadow && !poly.is_hole) {
    // Casting comes before the outline is shown, so that no shadow gets between the outline and
    // its holes.
    fake_shadows_.cast(*this, poly, *plan_.fake_shadow);
    show(poly);
    return true;
  }
  return show(poly);
}

bool Pipeline::show(QvPipePoly &poly) {
  const SceneOptions &opt = pass_.options;
  if (!lines_ || !(opt.show_tangents || opt.show_normals)) return draw(poly);
  // These lines are drawn whether or not the polygon itself is seen, so the answer is true in any
  // case.
  if (opt.show_tangents) show_tangents(poly);
  if (opt.show_normals) show_normals(poly);
  draw(poly);
  return true;
}

bool Pipeline::draw(QvPipePoly &poly) {
  if (!projector_ || !poly.texture_kinds) return deliver(poly);
  // The copy still shares its vertices with `poly`, but its texture arrays are replaced, so the
  // projection does not write into those of the caller.
  QvPipePoly laid_out = poly;
  projected_.reserve(poly.num_vertices);
  laid_out.texcoords = projected_.texcoords.data();
  laid_out.tangents_u = projected_.tangents_u.data();
  laid_out.tangents_v = projected_.tangents_v.data();
  projector_->project(laid_out, wants_.tangents);
  laid_out.texture_kinds |= kImageTextures;
  return deliver(laid_out);
}

bool Pipeline::deliver(const QvPipePoly &poly) {
  if (pass_.host) return give_to_host(poly);
  if (to_file_) return write_to_file(poly);
  // A method that fills only convex polygons gets the others in triangles. Other methods take an
  // outline whole, and use the cutter just for holes that it waits for.
  const bool fills_convex = pass_.traits->has(MethodTraits::fills_convex);
  if (fills_convex ? PolygonCutter::applies_to(poly) : poly.is_hole && cutter_.waits()) {
    return draw_in_parts(poly);
  }
  if (project_and_draw(poly)) return true;
  // An outline out of sight may have islands that can be seen.
  return !fills_convex && !poly.is_hole && poly.hole_vertex_count > 0 && draw_in_parts(poly);
}

bool Pipeline::draw_in_parts(const QvPipePoly &contour) {
  QvPipePoly source = contour;
  // Without light for each vertex, the first one's colour is that of the whole.
  if (!plan_.needs_normals) source.num_colours = std::min(source.num_colours, 1);
  // Nothing is drawn until add() agrees. Up to then, a contour that was taken counts as drawn.
  if (!cutter_.add(source)) return true;

  // All triangles share this part. `continues` turns true with the first one drawn, which tells
  // the method that later ones belong to the same polygon.
  PolygonPart part = {transform_point(cutter_.first_vertex(), primitive_view_.to_eye)};
  part_ = &part;
  const int polygons = pass_.statistics.polygons;
  for (size_t i = 0; i < cutter_.num_triangles(); ++i) {
    part.continues |= project_and_draw(cutter_.triangle(i));
  }
  const bool drawn = part.continues;
  part.is_contour = true;
  // The contours follow only when some triangle was drawn, and `drawn` was noted before so that
  // they have no say in the result.
  const bool has_outlines = !plan_.needs_normals && pass_.traits->has(MethodTraits::fills_convex);
  for (size_t i = 0; drawn && has_outlines && i < cutter_.num_contours(); ++i) {
    project_and_draw(cutter_.contour(i));
  }
  // It points at a local variable, so it must be cleared before another polygon reaches the
  // method.
  part_ = nullptr;
  // Triangles and contours were each counted on the way, but the whole counts once at most.
  // Starting from 7, a polygon cut into 4 triangles gives 8, or 7 if none was drawn.
  pass_.statistics.polygons = polygons + drawn;
  return drawn;
}

void Pipeline::draw_line(const QdVector &from, const QdVector &to, const QvRgba *colour) {
  PolygonArrays &arrays = reserve(2);
  arrays.vertices[0] = vector_to_point(from);
  arrays.vertices[1] = vector_to_point(to);
  QvPipePoly line = new_polygon(2);
  line.closed = 0;
  if (colour) {
    arrays.colours[0] = *colour;
    line.num_colours = 1;
  }
  send(line);
}

void Pipeline::draw_box(const BoundingBox &box) {
  constexpr int kFaces[6][4] = {{0, 5, 6, 7}, {0, 3, 2, 5}, {4, 3, 0, 7},
                                {6, 5, 2, 1}, {1, 2, 3, 4}, {1, 4, 7, 6}};
  const std::array<QvPoint, 8> corners = bbox_to_corners(box);
  // The backs of a box are culled whatever the instance asks for, and the instance's own side is
  // put back after the loop. Going through draw() and not polygon() keeps fake shadows and the
  // lines for normals off the box.
  const int culled_side = std::exchange(context_.culled_side, 1);
  for (const auto &face : kFaces) {
    PolygonArrays &arrays = reserve(4);
    for (int i = 0; i < 4; ++i) arrays.vertices[i] = corners[face[i]];
    QvPipePoly poly = new_polygon(4);
    draw(poly);
  }
  context_.culled_side = culled_side;
}

// --- the last stages -----------------------------------------------------------------------------

void Pipeline::choose_textures(QvPipePoly &poly) const {
  if (!plan_.textured || poly.texture_kinds == 0) {
    poly.texture_kinds = poly.has_uv = 0;
    return;
  }
  if (!surface()->has_image_layer()) poly.has_uv = 0;
  // Without u and v no image can be laid on, but patterns remain.
  if (!poly.has_uv) {
    poly.texture_kinds = surface()->has_pattern_layer() ? kPatternTextures : 0;
  }
}

/// Makes `poly` a copy of the polygon with arrays of its own, where everything but positions,
/// normals and tangents is filled in already. False when it is no polygon.
bool Pipeline::take_polygon(const QvPipePoly &source, QvPipePoly &poly) {
  constexpr char kCaller[] = "process_poly_arrays()";
  const int n = source.num_vertices;
  if (n < 2) {
    report(Severity::warning, "ERR_2FEWVERT", kCaller, n, instance_name());
    return false;
  }
  // Too many values only bring a warning, since the copies stop at n.
  if (source.num_normals > n || source.num_colours > n) {
    report(Severity::warning, "ERR_NORMCOLVERT", kCaller, source.num_normals, source.num_colours, n,
           instance_name());
  }
  pass_.statistics.max_vertices = std::max(pass_.statistics.max_vertices, n);
  ++pass_.statistics.polygons;

  // The struct is copied first, with pointers to the caller's arrays, and attach() then replaces
  // them. The other way round, later steps would write into the caller's data.
  poly = source;
  work_.reserve(n);
  work_.attach(poly);
  poly.num_normals = wants_.vertex_attributes ? whole_count(source.num_normals, n) : 0;
  if (source.num_colours > 0) {
    poly.num_colours = whole_count(source.num_colours, n);
    copy_values(source.colours, std::min(source.num_colours, n), poly.num_colours, poly.colours);
  } else {
    // From here on there is at least one colour, which complete_vertices() relies on when it
    // repeats the last one.
    poly.num_colours = 1;
    poly.colours[0] = wants_.colour;
  }
  choose_textures(poly);
  if (poly.has_uv) take_texture_places(source, poly);
  return true;
}

/// Their third coordinate is a weight: between the vertices, u and v are divided by it.
void Pipeline::take_texture_places(const QvPipePoly &source, QvPipePoly &poly) const {
  const std::span texcoords(poly.texcoords, static_cast<size_t>(poly.num_vertices));
  std::copy_n(source.texcoords, texcoords.size(), texcoords.begin());
  for (QdVector &uvw : texcoords) uvw.z = 1;
  // A host or a file gets u and v as they were given, with a weight of 1.
  if (plan_.maps_polygons && !pass_.host && !to_file_) {
    setup_polygon_mapping(vertices_of(source), texcoords, place().object_to_world, pass_.view);
  }
}

FacePlane Pipeline::plane_of(const QvPipePoly &poly) const {
  FacePlane plane;
  if (poly.plane_normal) {
    plane.normal = transform_vector(*poly.plane_normal, primitive_view_.from_eye);
    vector_normalize_length(plane.normal);
    plane.valid = true;
  } else {
    // Eye space is left-handed, so the vertices run the other way round there, unless a mirror
    // turns them once more.
    plane.valid = polygon_normal_newell(vertices_of(poly), plane.normal);
    if (!primitive_view_.mirrored) plane.normal = -plane.normal;
  }
  // The eye is at the origin and the normal has unit length, so this is the eye's signed distance
  // from the plane. A vertex (0,0,5) and the normal (0,0,-1) give 5: the eye is on the side the
  // normal points to. The vertices must be in eye space by now.
  plane.d = -dot(plane.normal, xyz(poly.vertices[0]));
  return plane;
}

/// True also for a plane that is not finite.
bool Pipeline::is_edge_on(const FacePlane &plane) const {
  const View &view = pass_.view;
  // In perspective, a plane through the eye shows only its edge; in a parallel view, one that runs
  // along z does. A near plane closer than 0.1 lowers the limit: at 0.01 it is 0.00001 and not
  // 0.0001. A NaN fails the comparison and so counts as edge-on.
  const bool shows = view.perspective ? std::abs(plane.d) >= std::min(0.0001f, view.hither * 0.001f)
                                      : std::abs(plane.normal.z) >= 0.001f;
  return !shows || !std::isfinite(plane.d);
}

bool Pipeline::shows_back(const QvPipePoly &poly, const FacePlane &plane) const {
  QdVector outwards = {};
  // Only the sign of the result matters, so the sum stays undivided. Turning the plane's normal
  // round flips both factors, which makes the order of the vertices irrelevant. Vertex normals
  // (0,0,1) on a plane with normal (0,0,-1) and d = 5 give a negative product, a back.
  for (int i = 0; i < poly.num_normals; ++i) outwards = outwards + xyz(poly.normals[i]);
  const float towards_eye = pass_.view.perspective ? plane.d : -plane.normal.z;
  return dot(outwards, plane.normal) * towards_eye < 0;
}

/// Fills ndc_. False after a report when a vertex can't be projected.
bool Pipeline::project(const QvPipePoly &poly) {
  const View &view = pass_.view;
  const size_t n = static_cast<size_t>(poly.num_vertices);
  // Grows to twice the need and never shrinks here, so its size says nothing about the polygon;
  // readers go by num_vertices.
  if (ndc_.size() < n) ndc_.resize(2 * n);
  for (size_t i = 0; i < n; ++i) {
    if (view.is_too_close(poly.vertices[i].z)) {
      report(Severity::error, "FATAL_PERS_BLOWUP", "ToNdcSpace()", instance_name());
      return false;
    }
    ndc_[i] = view.to_ndc(poly.vertices[i]);
  }
  return true;
}

/// Gives each vertex its colour, and its normal where one is used, and lights them.
void Pipeline::complete_vertices(QvPipePoly &poly, const FacePlane &plane) {
  const int n = poly.num_vertices;
  // This also serves a polygon whose normals were set aside as not needed: the normal of its plane
  // stands for them.
  if (poly.num_normals == 0) {
    poly.normals[0] = vector_to_point(plane.normal);
    poly.num_normals = 1;
  }
  if (plan_.needs_normals) {
    std::fill(poly.normals + poly.num_normals, poly.normals + n,
              poly.normals[poly.num_normals - 1]);
    poly.num_normals = n;
  }
  std::fill(poly.colours + poly.num_colours, poly.colours + n, poly.colours[poly.num_colours - 1]);
  poly.num_colours = n;

  if (plan_.shading != VertexShading::none && !pass_.traits->has(MethodTraits::lights_vertices)) {
    shade_polygon_vertices(pass_, vertices_of(poly), poly.normals, poly.num_normals, poly.colours,
                           n, *surface(), instance(), plane.normal);
    // The light may have given each vertex another colour, so the flag set from the original count
    // no longer holds.
    if (plan_.shading == VertexShading::gouraud) poly.single_value_flags &= ~kOneColour;
  }
  if (plan_.dims_transparent) {
    for (QvRgba &c : std::span(poly.colours, static_cast<size_t>(n))) {
      // A colour of (0.8, 0.4, 0.2) with an alpha of 0.5 becomes (0.4, 0.2, 0.1), and the alpha
      // stays.
      if (c.a < 1) c = {c.r * c.a, c.g * c.a, c.b * c.a, c.a};
    }
  }
}

// take_polygon() has counted the polygon, and `uncount` takes that back. Those that the view
// volume removes stay counted. The result is false so that callers can return it directly.
bool Pipeline::drop(bool uncount) {
  if (uncount) --pass_.statistics.polygons;
  if (dump_) {
    std::fputs("*** The polgyon was culled or clipped out of the scene. ***\n\n", dump_);
  }
  return false;
}

bool Pipeline::is_culled(const QvPipePoly &poly, const QvPoint *ndc) const {
  if (context_.culled_side == 0 || poly.num_vertices < 3 || poly.is_hole) return false;
  // With backs culled and no mirror, a front of area -0.3 stays and a back of 0.3 goes. A mirror
  // turns the order of vertices on the screen round, so the side is turned as well. An area of 0
  // is not culled.
  const int culled_turn = primitive_view_.mirrored ? -context_.culled_side : context_.culled_side;
  return signed_screen_area(ndc, poly.num_vertices) * static_cast<float>(culled_turn) > 0;
}

bool Pipeline::project_and_draw(const QvPipePoly &source) {
  QvPipePoly poly;
  if (!take_polygon(source, poly)) return drop(false);
  dump("Pipeline data in primitive-space coordinates:\n", source);

  // The polygon goes no further, but it has been taken and counted, so the answer is true.
  if (!projects_ || (poly.num_vertices < 3 && !lines_)) return true;

  // These have to be noted now: complete_vertices() spreads a single colour over all vertices and
  // raises the count.
  poly.single_value_flags = static_cast<uint8_t>((poly.num_colours == 1 ? kOneColour : 0) |
                                                 (poly.num_normals <= 1 ? kOneNormal : 0));
  poly.attribute_flags = plan_.attributes;
  if (!plan_.needs_normals) poly.num_normals = 0;
  if (poly.has_tangents && wants_.tangents) {
    poly.attribute_flags |= kHasTangentU | kHasTangentV;
  } else {
    poly.has_tangents = 0;
  }

  // The inverse matrix is the right one here, because transform_directions() applies it
  // transposed.
  const QdMatrix &normals_to_eye = primitive_view_.from_eye;
  if (!transform_vertices(source, primitive_view_.to_eye, poly)) return drop(true);

  FacePlane plane;
  if (!lines_) {
    plane = plane_of(poly);
    if (is_edge_on(plane)) return drop(true);
  }

  // Normals and tangents wait until the polygon is known to be seen, if they can.
  bool has_attributes = dump_ != nullptr;
  if (has_attributes) transform_attributes(source, normals_to_eye, poly);
  dump("Pipeline data in eye coordinates:\n", poly);
  if (pass_.clips && !context_.inside_view) {
    const CrossedPlanes crossed = pass_.volume.crossed_planes(vertices_of(poly));
    if (crossed.outside) return drop(false);
    if (crossed.planes) {
      // Clipping makes new vertices between old ones, so it needs the attributes beforehand. The
      // flag must be set with it: a second transformation further down would write the unclipped
      // values over the clipped ones.
      if (!std::exchange(has_attributes, true)) transform_attributes(source, normals_to_eye, poly);
      const int before = poly.num_vertices;
      if (!pass_.volume.clip(poly, crossed.planes)) return drop(false);
      if (poly.num_vertices < (lines_ ? 2 : 3)) return drop(false);
      // Clipping can add vertices: a triangle that loses one corner has four.
      pass_.statistics.max_vertices = std::max(pass_.statistics.max_vertices, poly.num_vertices);
      if (dump_ && poly.num_vertices != before) {
        std::fprintf(dump_, "--> Polygon was clipped to %d vertices (original = %d)\n",
                     poly.num_vertices, before);
        dump("_Clipped_ pipeline data in eye coordinates:\n", poly);
      }
    }
  }

  if (!project(poly)) return drop(true);
  if (dump_) dump_projection(poly.num_vertices);
  // Culling needs the screen positions but no normals or colours, so it comes before these are
  // worked out.
  if (is_culled(poly, ndc_.data())) return drop(true);
  if (!has_attributes) transform_attributes(source, normals_to_eye, poly);
  if (!lines_) complete_vertices(poly, plane);

  // The method may hold on to the place after this call, so stand_at() must not overwrite it.
  place_is_used_ = true;
  const Finish *finish =
      plan_.finished ? pass_.finishes.of(*surface(), place(), poly.texture_kinds) : nullptr;
  const bool back = plan_.needs_normals && shows_back(poly, plane);
  // The arrays of `poly` and ndc_ serve the next polygon again, so the method has to copy what it
  // wants to keep of them.
  pass_.method->polygon({poly, ndc_.data(), *surface(), place(), finish, plane, back, part_});
  if (pass_.options.single_step) read_key();
  return true;
}

/// False when it cannot be drawn.
bool Pipeline::take_to_world(const QvPipePoly &source, QvPipePoly &poly) {
  if (!take_polygon(source, poly)) return false;
  if (!transform_vertices(source, place().object_to_world, poly)) return false;
  transform_attributes(source, place().world_to_object, poly);
  return true;
}

bool Pipeline::give_to_host(const QvPipePoly &source) {
  QvPipePoly poly;
  if (!take_to_world(source, poly)) return false;
  if (!pass_.host->request().tangents_wanted) poly.has_tangents = 0;
  if (poly.num_normals == 0) {
    QdVector normal;
    if (source.plane_normal) {
      normal = *source.plane_normal;
    } else {
      // Worked out before the move to the world and then transformed like a given normal. This way
      // it keeps its side under a mirroring matrix, where the moved vertices would run the other
      // way round.
      polygon_normal_newell(vertices_of(source), normal);
    }
    const QvPoint point = vector_to_point(normal);
    transform_directions(&point, 1, place().world_to_object, poly.normals);
    poly.num_normals = 1;
  }
  pass_.host->polygon(poly);
  return true;
}

// Polygons on this way are neither clipped, culled nor cut: concave outlines and holes are written
// one by one as they come, in world coordinates.
bool Pipeline::write_to_file(const QvPipePoly &source) {
  QvPipePoly poly;
  if (!take_to_world(source, poly)) return false;
  write_polygon_file_record(output_device_file(), poly);
  return true;
}

}  // namespace qv
