/*
 * Draws the outlines of polygons as they arrive and keeps nothing for the end of the pass. A
 * polygon first sets the device's line colour where needed, then its outline is clipped to the
 * window, and each connected run that remains goes out as a path. The display mode decides whether
 * that path becomes device pixels, PostScript or a line of text. The point buffers are members,
 * reused from one polygon to the next.
 */
#include "render/wireframe.h"

#include <algorithm>
#include <utility>

#include "core/output.h"
#include "image/device.h"
#include "image/postscript.h"
#include "render/lines.h"
#include "render/methods.h"

namespace qv {

Wireframe::Wireframe(RenderPass &pass)
    : RenderMethod(pass),
      fast_(pass.options.fast_wireframe),
      display_mode_(pass.options.display_mode) {
  // The fast mode sets its colours once here, since polygon() then leaves them alone.
  if (!fast_ || display_mode_ != tok::USERDEFINED) return;
  set_device_colour({1, 1, 1, 1}, true);
  set_device_colour({0, 0, 0, 0}, false);
}

void Wireframe::polygon(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  // The colour goes to the device only when it changes. The first vertex's colour serves the whole
  // outline, and the initial -1 values make an ordinary first colour count as a change.
  if (!fast_ && display_mode_ == tok::USERDEFINED && !(colour_ == poly.colours[0])) {
    colour_ = poly.colours[0];
    set_device_colour(colour_, true);
  }
  draw_wireframe_polygon({polygon.ndc, static_cast<size_t>(poly.num_vertices)}, poly);
}

void Wireframe::draw_wireframe_polygon(std::span<const QvPoint> corners, const QvPipePoly &poly) {
  // Four corners have four edges when closed and three when open. An open outline must have a
  // corner, as the size is unsigned.
  const size_t edges = poly.closed ? corners.size() : corners.size() - 1;
  pass_.statistics.lines += static_cast<int>(edges);
  if (std::ranges::all_of(corners, [&](const QvPoint &p) { return is_in_window(pass_.size, p); })) {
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
    if (!clip_line_2d(pass_.size, from, to)) continue;
    // A start that differs from the last end means that something was cut away, so a new run
    // begins. If only B of a triangle ABC is outside, A to the border is one run, and the border
    // to C and on to A the other.
    if (visible_.empty() || !(visible_.back() == from)) {
      draw_visible();
      visible_.push_back(from);
    }
    visible_.push_back(to);
  }
  draw_visible();
}

/// As fractions of the area's size.
std::vector<QvPoint> Wireframe::places_in_area(std::span<const QvPoint> points) const {
  const ImageSize &size = pass_.size;
  const auto place = [](float ndc, int whole, int before, int length) {
    return (ndc * static_cast<float>(whole) - static_cast<float>(before)) /
           static_cast<float>(length);
  };
  std::vector<QvPoint> places(points.begin(), points.end());
  for (QvPoint &p : places) {
    // In a picture 800 wide with an area 400 wide from 200 on, 0.5 becomes (400 - 200) / 400 =
    // 0.5, and 0.25 becomes 0.
    p.x = place(p.x, size.whole_width(), size.left, size.width);
    p.y = place(p.y, size.whole_height(), size.bottom, size.frame_height);
  }
  return places;
}

void Wireframe::draw_path(std::span<const QvPoint> points, bool closed, const QvPipePoly &poly) {
  switch (display_mode_) {
    case tok::USERDEFINED: {
      pixels_.resize(points.size());
      std::ranges::transform(points, pixels_.begin(),
                             [&](const QvPoint &p) { return device_point(pass_.size, p); });
      QvPolylineRecord record = {};
      record.closed = closed;
      record.polygon_selected = poly.polygon_selected;
      record.instance_selected = poly.instance_selected;
      draw_polyline_2d(pass_, pixels_, record);
      break;
    }
    case tok::POSTSCRIPT:
      if (pass_.size.is_area()) {
        write_postscript_path(output_device_file(), places_in_area(points), closed);
      } else {
        write_postscript_path(output_device_file(), points, closed);
      }
      break;
    case tok::DEBUG:
      print_text("PolyLine, %d vertices \n", static_cast<int>(points.size()));
      break;
    default:
      break;  // devices without lines
  }
}

std::unique_ptr<RenderMethod> make_wireframe(RenderPass &pass) {
  return std::make_unique<Wireframe>(pass);
}

}  // namespace qv
