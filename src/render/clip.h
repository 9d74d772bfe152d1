// Clipping against the view volume.
#pragma once

#include <span>
#include <vector>

#include "geometry/pipeline.h"

namespace qv {

/// Builds the clip planes of the active camera.
void setup_view_clipping();
void SetUpClipping(bool perspective, float distance, float width, float height, float hither,
                   float yon);

enum class Inside { outside, partly, wholly };
/// Where an eye-space box lies, given by its corners.
Inside bbox_clip_test(std::span<const QvPoint, 8> corners);

/// Clips a polygon of the pipeline's arrays with its normals, colours, texture coordinates and
/// tangents, as far as it has them. False when nothing is left.
bool ClipPolygon(QvPipePoly &poly, bool positions_only);

/// Clips positions only. True when no plane cut the polygon.
bool ClipSinglePolygon(std::vector<QvPoint> &polygon);

}  // namespace qv
