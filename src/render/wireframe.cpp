#include "render/wireframe.h"

#include <algorithm>
#include <utility>

#include "core/output.h"
#include "image/device.h"
#include "render/lines.h"
#include "render/stages.h"

namespace qv {

Wireframe::Wireframe()
    : fast_(qv_current_scene->opt.fast_wireframe),
      display_mode_(qv_current_scene->opt.display_mode) {
  if (!fast_ || display_mode_ != tok::USERDEFINED) return;
  QV_Set_Device_Color({1, 1, 1, 1}, true);
  QV_Set_Device_Color({0, 0, 0, 0}, false);
}

void Wireframe::polygon(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  if (!fast_ && display_mode_ == tok::USERDEFINED && !(colour_ == poly.colours[0])) {
    colour_ = poly.colours[0];
    QV_Set_Device_Color(colour_, true);
  }
  draw_wireframe_polygon({polygon.ndc, static_cast<size_t>(poly.num_vertices)}, poly);
}

void Wireframe::draw_wireframe_polygon(std::span<const QvPoint> corners, const QvPipePoly &poly) {
  const size_t edges = poly.closed ? corners.size() : corners.size() - 1;
  g_pass.lines += static_cast<int>(edges);
  if (std::ranges::all_of(corners, is_in_window)) {
    draw_path(corners, poly.closed, poly);
    return;
  }
  // What is left of the outline may hang together no more.
  visible_.clear();
  const auto draw_visible = [&] {
    if (!visible_.empty()) draw_path(visible_, false, poly);
    visible_.clear();
  };
  for (size_t i = 0; i < edges; ++i) {
    QvPoint from = corners[i], to = corners[(i + 1) % corners.size()];
    if (!clip_line_2d(from, to)) continue;
    if (visible_.empty() || !(visible_.back() == from)) {
      draw_visible();
      visible_.push_back(from);
    }
    visible_.push_back(to);
  }
  draw_visible();
}

void Wireframe::draw_path(std::span<const QvPoint> points, bool closed, const QvPipePoly &poly) {
  switch (display_mode_) {
    case tok::USERDEFINED: {
      pixels_.resize(points.size());
      std::ranges::transform(points, pixels_.begin(), device_point);
      QvPolylineRecord record = {};
      record.closed = closed;
      record.polygon_selected = poly.polygon_selected;
      record.instance_selected = poly.instance_selected;
      draw_polyline_2d(pixels_, record);
      break;
    }
    case tok::POSTSCRIPT:
      write_postscript_path(output_device_file(), points, closed);
      break;
    case tok::DEBUG:
      QV_Printf("PolyLine, %d vertices \n", static_cast<int>(points.size()));
      break;
    default:
      break;  // devices without lines
  }
}

std::unique_ptr<RenderMethod> make_wireframe() {
  return std::make_unique<Wireframe>();
}

void render_bbox_only(const QvBoundingBox &box) {
  constexpr int kFaces[6][4] = {{0, 5, 6, 7}, {0, 3, 2, 5}, {4, 3, 0, 7},
                                {6, 5, 2, 1}, {1, 2, 3, 4}, {1, 4, 7, 6}};
  const std::array<QvPoint, 8> corners = bbox_to_corners(box);
  const int culled_side = std::exchange(g_pass.culled_side, back_side());
  for (const auto &face : kFaces) {
    PipeArrays &arrays = pipe_reserve(4);
    for (int i = 0; i < 4; ++i) arrays.vertices[i] = corners[face[i]];
    QvPipePoly poly = init_pipe_poly(4);
    process_poly_arrays(poly, NextStage(nullptr));
  }
  g_pass.culled_side = culled_side;
}

}  // namespace qv
