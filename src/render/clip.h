// Clipping against the view volume, in eye space.
#pragma once

#include <span>
#include <vector>

#include "geometry/pipeline.h"

namespace qv {

/// Builds the clip planes of the active camera.
void setup_view_clipping();
/// Builds them for a window of that size at a distance from the eye.
void SetUpClipping(bool perspective, float distance, float width, float height, float hither,
                   float yon);

enum class Inside { outside, partly, wholly };
/// Where a box of the instance being rendered lies. Partly may also mean outside.
Inside bbox_clip_test(const QvBoundingBox &box);

/// The planes that a polygon reaches beyond, as bits.
struct CrossedPlanes {
  unsigned planes = 0;
  bool outside = false;  ///< wholly beyond one of them
};
CrossedPlanes crossed_planes(std::span<const QvPoint> points);

/// Clips a polygon against those planes, with all that it has for each vertex. Its arrays then are
/// the clipper's, until the next polygon. False when nothing is left.
bool ClipPolygon(QvPipePoly &poly, unsigned planes);
void free_clip_buffers();

/// Clips positions only. True when no plane cut the polygon.
bool ClipSinglePolygon(std::vector<QvPoint> &polygon);

}  // namespace qv
