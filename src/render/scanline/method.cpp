/*
 * Takes in polygons and deferred primitives for a RenderPass and leaves the drawing of the rows to
 * a derived class. Polygons go to spans_ whole, except bent quadrilaterals, which are cut into two
 * triangles unless lines are drawn. finish() sorts the deferred primitives from the highest row
 * down before it calls draw_image(). From there render_deferred() resumes the context of each one
 * when its row comes and renders it under the order number reserved for it.
 */
#include "render/scanline/method.h"

#include "core/report.h"
#include "render/render.h"

namespace qv {

ScanlineMethod::ScanlineMethod(RenderPass &pass, int columns, int rows)
    : RenderMethod(pass), spans_(pass, columns, rows) {
  if (!pass_.is_quiet()) report(Severity::info, "INFO_ZSCAN_ACCUM", "StartZScanline()");
}

/// True for a quadrilateral that is not flat, where the eye would see its mean plane far from its
/// corners.
static bool is_bent(const ScreenPolygon &polygon, bool perspective) {
  constexpr float kFar = 0.05f;  // of its size
  const QvPipePoly &poly = polygon.poly;
  if (poly.num_vertices != 4 || poly.is_hole || poly.hole_vertex_count > 0) return false;
  const auto &[normal, d, valid] = polygon.plane;
  const QdVector across = xyz(poly.vertices[2]) - xyz(poly.vertices[0]);
  // Squares are compared, so no root is needed: off * off / facing is the squared distance from
  // the plane along the line of sight. With a diagonal of 10, a corner may be 0.5 off where the
  // plane is seen head-on, but only 0.25 where facing is 0.25. The length of the normal cancels
  // out, as off and facing both contain it.
  const float least = kFar * kFar * dot(across, across);
  for (int i = 1; i < 4; ++i) {
    const QdVector corner = xyz(poly.vertices[i]);
    const float along = dot(normal, corner), off = along + d;
    const float facing = perspective ? along * along / dot(corner, corner) : normal.z * normal.z;
    if (off * off > least * facing) return true;
  }
  return false;
}

void ScanlineMethod::polygon(const ScreenPolygon &polygon) {
  // Lines would show the cut.
  if (pass_.options.render_level != tok::HIDDENRAS && is_bent(polygon, pass_.view.perspective)) {
    add_in_halves(polygon);
  } else {
    spans_.add(polygon, order_);
  }
}

/// Adds the triangles of the corners 1, 2, 3 and 0, 1, 3: those that the z-buffer draws.
void ScanlineMethod::add_in_halves(const ScreenPolygon &polygon) {
  const QvPipePoly &whole = polygon.poly;
  QvPoint ndc[4];
  // These are copied, but the arrays of the polygon itself are changed in place further down. Each
  // of those must have four entries, even where fewer normals count.
  std::copy_n(polygon.ndc, 4, ndc);
  const auto add = [&](int first) {
    QvPipePoly half = whole;
    half.num_vertices = 3;
    half.num_normals = std::min(half.num_normals, 3);
    // This normal belongs to the whole polygon, not to the half whose plane is asked for below.
    half.plane_normal = nullptr;
    half.vertices += first;
    half.normals += first;
    half.colours += first;
    half.texcoords += first;
    half.tangents_u += first;
    half.tangents_v += first;
    const Pipeline &pipeline = pass_.pipeline;
    const FacePlane plane = pipeline.plane_of(half);
    // A half seen edge-on is left out on its own; the other may still be added.
    if (pipeline.is_edge_on(plane)) return;
    const bool back = half.num_normals > 1 && pipeline.shows_back(half, plane);
    spans_.add({half, ndc + first, polygon.surface, polygon.place, polygon.finish, plane, back},
               order_);
  };
  // Corners 1, 2, 3 have to go first, since the next step overwrites corner 2 with corner 3 to
  // bring 0, 1, 3 together.
  add(1);
  const auto skip_third = [](auto *values) { values[2] = values[3]; };
  skip_third(ndc);
  skip_third(whole.vertices);
  skip_third(whole.normals);
  skip_third(whole.colours);
  skip_third(whole.texcoords);
  skip_third(whole.tangents_u);
  skip_third(whole.tangents_v);
  add(0);
}

void ScanlineMethod::finish() {
  if (!pass_.is_quiet()) report(Severity::info, "INFO_ZSCAN_SORT", "Hidden()");
  std::ranges::stable_sort(deferred_, std::greater{}, &Deferred::row);
  if (!pass_.is_quiet()) {
    report(Severity::info, "INFO_BEGIN_ZSCAN", "Hidden()", spans_.polygon_count, spans_.edge_count,
           spans_.vertex_count);
  }
  draw_image();
}

void ScanlineMethod::statistics(QvRenderStatistics &out) const {
  out.scanline_polygons = static_cast<float>(spans_.polygon_count);
  out.max_segments = static_cast<float>(spans_.most_spans);
  out.edges = static_cast<float>(spans_.edge_count);
  out.vertices = static_cast<float>(spans_.vertex_count);
}

size_t segment_size() {
  return sizeof(ScanSpan);
}

// --- deferred primitives -------------------------------------------------------------------------

/// The highest row that a box of the primitive being rendered can reach.
static int highest_row(const RenderPass &pass, const BoundingBox &box, int rows) {
  const View &view = pass.view;
  float top = 0;
  for (int corner = 0; corner < 8; ++corner) {
    const QvPoint point = {corner & 1 ? box.maximum.x : box.minimum.x,
                           corner & 2 ? box.maximum.y : box.minimum.y,
                           corner & 4 ? box.maximum.z : box.minimum.z, 1};
    const QvPoint eye = transform_point(point, pass.pipeline.primitive_view().to_eye);
    // What reaches past the eye may show anywhere.
    if (view.perspective && !(eye.z > view.hither)) return rows;
    top = std::max(top, view.to_ndc(eye).y);
  }
  // The limit of 1 keeps corners far above the image from overflowing the row number: with 200
  // rows the result is at most 201.
  return static_cast<int>(std::min(top, 1.0f) * static_cast<float>(rows)) + 1;
}

bool ScanlineMethod::defer(Primitive &primitive, const BoundingBox &box) {
  deferred_.push_back({.row = highest_row(pass_, box, spans_.rows()),
                       .order = order_ + 1,
                       .primitive = &primitive,
                       .surface = pass_.pipeline.surface(),
                       .context = pass_.pipeline.keep_context()});
  order_ += 2;
  return true;
}

void ScanlineMethod::render_deferred(int row) {
  while (is_deferred(row)) {
    const Deferred &next = deferred_[next_deferred_++];
    if (!pass_.is_quiet()) {
      report(Severity::info, "INFO_PREPROCESS_INST", "Render_Primitive()",
             next.context.place->instance->name, spans_.polygon_count);
    }
    order_ = next.order;
    pass_.pipeline.resume(next.context, *next.surface);
    next.primitive->render(pass_.pipeline);
  }
}

// --- rows of the output device -------------------------------------------------------------------

OutputRows::OutputRows(const RenderPass &pass)
    : count(pass.size.height), frame_height(pass.size.frame_height), bottom(pass.size.bottom) {
  // In a frame of 480 rows with 240 put out, the upper field shows rows 1, 3 and so on to 479, the
  // other one 0, 2 and so on to 478, both counted from bottom.
  const Code field = pass.options.field;
  if (field != tok::OFF) step = 2;
  if (field == tok::UPPER) first = 1;
}

}  // namespace qv
