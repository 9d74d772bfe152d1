/*
 * Takes lines from normalised coordinates to the output drivers. clip_line_2d() cuts a line to the
 * window of the image, device_point() turns its ends into pixels, and draw_polyline_2d() hands
 * these to the open and enabled drivers, as a record or through draw_line_2d() pixel by pixel. The
 * window is a little larger than the image, so device_point() has to clamp what lies in the
 * margin. Rows count from the bottom until a driver needs them turned, which happens in place.
 */
#include "render/lines.h"

#include <cmath>
#include <cstdlib>

#include "image/driver_call.h"
#include "render/pass.h"

namespace qv {
namespace {

/// What the image shows of the whole picture, which counts with one more pixel on every side.
struct Window {
  explicit Window(const ImageSize &image) {
    // An edge at 0 moves one pixel outward: -0.01 for a picture 100 wide. An edge at 50 in a
    // picture 101 wide gives 50 / 100 = 0.5. The max() keeps a picture of one pixel from dividing
    // by 0.
    const auto place = [](int pixels, int whole) {
      if (pixels == 0) return -1.0f / static_cast<float>(whole);
      return static_cast<float>(pixels) / static_cast<float>(std::max(whole - 1, 1));
    };
    const int width = image.whole_width(), height = image.whole_height();
    left = place(image.left, width);
    bottom = place(image.bottom, height);
    // With nothing cropped on the right, this is 1 + 1 / width, or 1.01 for a width of 100.
    right = image.right ? place(image.left + image.width, width) : 1 - place(0, width);
    top = image.top ? place(image.bottom + image.height, height) : 1 - place(0, height);
  }
  float left, bottom, right, top;
};

/// The part of a line that has not been cut off, from 0 at its start to 1 at its end.
struct Part {
  float begin = 0, end = 1;

  /// Cuts off what lies beyond one side of the window. False when nothing is left.
  bool clip_test_2d(float towards, float distance) {
    // A line parallel to the side is wholly in or out, and must not reach the division. Otherwise
    // a negative value means that the line comes in across this side and moves begin, a positive
    // one that it leaves and moves end. From x = -1 to 1 with the left side at 0, towards is -2
    // and distance -1, so begin becomes 0.5.
    if (towards == 0) return distance >= 0;
    const float crossing = distance / towards;
    if (towards < 0) {
      begin = std::max(begin, crossing);
    } else {
      end = std::min(end, crossing);
    }
    return begin <= end;
  }
};

// Its own inverse: with a height of 480, row 0 becomes 479 and a second turn brings it back.
void turn_rows(std::span<QvDevicePoint> points, int height) {
  for (QvDevicePoint &p : points) {
    p.y = static_cast<QdShort>(height - 1 - p.y);
  }
}

void draw_pixels(const SceneOptions &opt, OutputDriver &driver, const QvPolylineRecord &line) {
  const int dash = opt.dashed_lines ? opt.pixels_per_dash : 0;
  const auto plot = [&](QvDevicePoint p) {
    if (call_driver(driver, driver.record.setpixel, p.x, p.y, 1, 0)) return;
    report(Severity::fatal, "OUTERR_OD_SETPIX", running_command(), p.x, p.y,
           driver.record.description, driver.name.c_str());
  };
  for (int i = 1; i < line.count; ++i) {
    draw_line_2d(line.points[i - 1], line.points[i], dash, plot);
  }
  if (line.closed) draw_line_2d(line.points[line.count - 1], line.points[0], dash, plot);
}

}  // namespace

bool is_in_window(const ImageSize &image, const QvPoint &p) {
  const Window window(image);
  return p.x >= window.left && p.x <= window.right && p.y >= window.bottom && p.y <= window.top;
}

bool clip_line_2d(const ImageSize &image, QvPoint &from, QvPoint &to) {
  const Window window(image);
  const float dx = to.x - from.x, dy = to.y - from.y;
  Part part;
  if (!part.clip_test_2d(-dx, from.x - window.left) ||
      !part.clip_test_2d(dx, window.right - from.x) ||
      !part.clip_test_2d(-dy, from.y - window.bottom) ||
      !part.clip_test_2d(dy, window.top - from.y)) {
    return false;
  }
  const QvPoint start = from;
  const auto at = [&](float t) {
    return QvPoint{start.x + t * dx, start.y + t * dy, start.z + t * (to.z - start.z), start.w};
  };
  // An end that is not cut keeps its exact values. at() reads to.z by reference, so "to" may
  // change only after both cuts have been worked out.
  const QvPoint end = part.end < 1 ? at(part.end) : to;
  if (part.begin > 0) from = at(part.begin);
  to = end;
  return true;
}

QvDevicePoint device_point(const ImageSize &image, const QvPoint &ndc) {
  const auto pixel = [](float ndc, int whole, int first, int count) {
    // An image that shows the left 50 of 101 pixels lets 0.5 through the window; its place, 50, is
    // clamped to 49.
    const int place = static_cast<int>(static_cast<float>(whole - 1) * ndc) - first;
    return static_cast<QdShort>(std::clamp(place, 0, count - 1));
  };
  return {pixel(ndc.x, image.whole_width(), image.left, image.width),
          pixel(ndc.y, image.whole_height(), image.bottom, image.height)};
}

void draw_polyline_2d(RenderPass &pass, std::span<QvDevicePoint> points, QvPolylineRecord record) {
  record.points = points.data();
  record.count = static_cast<QdInt>(points.size());
  if (const Instance *instance = pass.pipeline.instance()) {
    record.instance_name = instance->name.c_str();
    if (instance->master) record.object_name = instance->master->name.c_str();
  }
  // Tracks which way the rows count now, so they are turned only when a driver differs from the
  // one before. The caller's points may be left turned.
  bool from_bottom = true;
  for (OutputDriver &driver : g_scene->output_drivers) {
    const QvOutputDriver &device = driver.record;
    if (!device.opened || !device.enabled || (!device.drawpolygon && !device.setpixel)) continue;
    if (from_bottom != (device.origin_mode == 1)) {
      turn_rows(points, pass.size.height);
      from_bottom = !from_bottom;
    }
    if (device.drawpolygon) {
      // Cleared for each driver, since they share the record; one nonzero answer is enough to ask
      // for axes.
      record.answer = 0;
      call_driver(driver, device.drawpolygon, &record);
      if (record.answer) pass.axes_wanted = true;
    } else {
      draw_pixels(pass.options, driver, record);
    }
  }
}

void draw_line_2d(QvDevicePoint from, QvDevicePoint to, int pixels_per_dash,
                  const std::function<void(QvDevicePoint)> &plot) {
  constexpr int kSolidEnd = 3;  // pixels that are drawn in any case
  const int dx = std::abs(to.x - from.x), dy = std::abs(to.y - from.y);
  const int step_x = to.x < from.x ? -1 : 1, step_y = to.y < from.y ? -1 : 1;
  const bool steep = dy > dx;
  const int major = steep ? dy : dx, minor = steep ? dx : dy;
  // The sign decides when to step along the shorter direction. From (0, 0) to (4, 2) it starts at
  // 0, and the pixels are (0, 0), (1, 1), (2, 1), (3, 2) and (4, 2).
  int error = 2 * minor - major;
  int x = from.x, y = from.y;
  for (int i = 0; i <= major; ++i) {
    // With a dash of 4, pixels 0 to 3 are drawn and 4 to 7 are not. The test for 0 has to precede
    // the division.
    const bool pen_is_down = pixels_per_dash <= 0 || i / pixels_per_dash % 2 == 0;
    if (pen_is_down || i > major - kSolidEnd) {
      plot({static_cast<QdShort>(x), static_cast<QdShort>(y)});
    }
    if (error >= 0) {
      (steep ? x += step_x : y += step_y);
      error -= 2 * major;
    }
    (steep ? y += step_y : x += step_x);
    error += 2 * minor;
  }
}

}  // namespace qv
