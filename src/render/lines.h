// Lines on the screen: the last step of wireframes and of the marks drawn with them.
#pragma once

#include <functional>
#include <span>

#include "quivex/image.h"
#include "scene/hierarchy.h"

namespace qv {

class RenderPass;
struct ImageSize;

/// True for a point of the image, in normalised coordinates; a pixel around it counts as well.
bool is_in_window(const ImageSize &image, const QvPoint &p);
/// Cuts a line to the image. False when nothing of it is left.
bool clip_line_2d(const ImageSize &image, QvPoint &from, QvPoint &to);

/// The pixel of a point in the image; row 0 is at the bottom.
QvDevicePoint device_point(const ImageSize &image, const QvPoint &ndc);

/// Hands lines to the output drivers: as a record, or else pixel by pixel. The rows of the points
/// count from the bottom, and are turned for drivers that count from the top. The record tells
/// whose lines they are; the instance's names are filled in.
void draw_polyline_2d(RenderPass &pass, std::span<QvDevicePoint> points, QvPolylineRecord record);

/// Calls plot for each pixel of a line that is drawn. A dash length of 0 makes a solid line.
void draw_line_2d(QvDevicePoint from, QvDevicePoint to, int pixels_per_dash,
                  const std::function<void(QvDevicePoint)> &plot);

}  // namespace qv
