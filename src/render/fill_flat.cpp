// Unshaded polygons: one colour, between vertices that lie on samples, with an outline if wanted.
#include <array>
#include <cmath>

#include "render/zbuffer.h"

namespace qv {
namespace {

bool same_sample(const ScreenVertex &a, const ScreenVertex &b) {
  return a.x == b.x && a.y == b.y;
}

/// The colour of a surface's outlines, or null.
const QvRgba *outline_colour(const SceneOptions &opt, const Surface &surface) {
  if (surface.render_model && surface.render_model->zbuffer_outline.enabled) {
    return &surface.render_model->zbuffer_outline.colour;
  }
  return opt.zbuffer_outline ? &opt.outline_colour : nullptr;
}

}  // namespace

void PolygonBuffer::fill_unshaded(const ScreenPolygon &polygon) {
  QvRgba colour = polygon.poly.colours[0];
  const Code own = polygon.surface.shading_override;
  if (own == tok::FLAT_SHADING || own == tok::GOURAUD_SHADING) {
    VertexLanes vertex = {};
    vertex.set(0, polygon.first_vertex(), vector_to_point(polygon.plane.normal), colour);
    shade_vertices(pass_, polygon.surface, polygon.place.instance, 1, vertex);
    colour = one_of(vertex.colour, 0);
  }
  const float lift = rows_.whole_depths ? 1 : follow_plane(polygon);
  const QvRgba *outline = outline_colour(opt_, polygon.surface);
  if (polygon.part && polygon.part->is_contour) {
    if (outline) draw_outline(*outline, lift);
    return;
  }
  if (vertices_.size() < 3) {
    draw_outline(colour, lift);
    return;
  }
  const Owner owner = patches_.plain(colour);
  const ScreenVertex &last = vertices_.back();
  for (size_t i = 0; i + 2 < vertices_.size(); ++i) {
    const ScreenVertex &a = vertices_[i], &b = vertices_[i + 1];
    const bool is_line = (a.x == b.x && a.x == last.x) || (a.y == b.y && a.y == last.y);
    if (!is_line) fill_polygon(rows_, std::array{a, b, last}, test(DepthTest::not_farther), owner);
  }
  if (outline && !polygon.part) draw_outline(*outline, lift);
}

/// Gives the vertices the depths that the polygon's plane has at their samples, or else a road
/// would sink into the ground. Answers by how much an outline must be nearer to be seen: as much as
/// the plane changes to the next sample. One seen almost from its edge would lead far away; hence
/// the limit.
float PolygonBuffer::follow_plane(const ScreenPolygon &polygon) {
  const auto [nearest, farthest] = std::ranges::minmax(vertices_, {}, &ScreenVertex::depth);
  const float rounding = 1e-6f * std::max(std::abs(nearest.depth), std::abs(farthest.depth));
  if (!polygon.plane.valid) return rounding;
  const float most = (farthest.depth - nearest.depth) / 8;
  const View &view = pass_.view;
  const auto &[normal, d, valid] = polygon.plane;
  const float scale = far_ * (view.perspective ? -view.depth_factor / (d * view.window_distance)
                                               : -1 / (normal.z * (view.yon - view.hither)));
  const auto columns = static_cast<float>(whole_.width - 1);
  const auto rows = static_cast<float>(whole_.height - 1);
  const float dx = normal.x * scale / (view.x_scale * std::max(columns, 1.0f));
  const float dy = normal.y * scale / (view.y_scale * std::max(rows, 1.0f));
  for (ScreenVertex &v : vertices_) {
    const QvPoint &ndc = polygon.ndc[v.index];
    const float x = v.x + static_cast<float>(whole_.left) - ndc.x * columns;
    const float y = v.y + static_cast<float>(whole_.bottom) - ndc.y * rows;
    v.depth += std::clamp(x * dx + y * dy, -most, most);
  }
  return std::min(std::abs(dx) + std::abs(dy), most) + rounding;
}

void PolygonBuffer::draw_outline(const QvRgba &colour, float lift) {
  const Owner owner = patches_.plain(colour);
  const auto plot = [&](float x, float y, float depth) {
    fill_sample(rows_, static_cast<int>(x), static_cast<int>(y), depth,
                test(DepthTest::not_farther), owner);
  };
  const size_t count = vertices_.size(), segments = count == 2 ? 1 : count;
  for (size_t i = 0; i < segments; ++i) {
    const ScreenVertex &from = vertices_[i], &to = vertices_[(i + 1) % count];
    if (same_sample(from, to)) {
      plot(from.x, from.y, std::min(from.depth, to.depth));
      continue;
    }
    const float steps = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
    const float dx = (to.x - from.x) / steps, dy = (to.y - from.y) / steps;
    const float dz = (to.depth - from.depth) / steps;
    for (float step = 0; step < steps; ++step) {
      plot(from.x + step * dx, from.y + step * dy, from.depth + step * dz - lift);
    }
  }
}

}  // namespace qv
