// Filling polygons: which samples a polygon covers, and at which of them it is in front.
//
// A sample lies at whole numbers x and y; rows count from 0 at the bottom.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/lanes.h"

namespace qv {

/// A polygon's vertex in units of samples. The smaller depth is nearer.
struct ScreenVertex {
  float x, y, depth;
  int index = 0;  ///< in the polygon
};

/// When a covered sample changes hands.
enum class DepthTest { nearer, not_farther, always };

/// Eight samples side by side, in one line of the cache.
struct alignas(2 * sizeof(Lanes)) SampleGroup {
  Lanes depth;
  Mask owner;  ///< who covers them
};

/// The samples of an image, row by row in whole groups.
struct SampleRows {
  int width = 0, height = 0;
  int groups = 0;  ///< of a row
  SampleGroup *first = nullptr;
  bool whole_depths = false;  ///< depths are cut to whole numbers

  SampleGroup *row(int y) const { return first + static_cast<size_t>(y) * groups; }
};

/// A value that changes evenly across the image.
struct Gradient {
  float value;   ///< at a reference point
  float dx, dy;  ///< per column and per row

  /// At a distance from there.
  LANE_FUNCTION Lanes at(Lanes x, Lanes y) const { return value + y * dy + x * dx; }
};

/// Continues what a polygon has at the corners of a triangle across the image.
struct TriangleGradients {
  int corners[3];  ///< vertices of the polygon
  float x, y;      ///< the reference point

  /// How much of a gradient comes from a corner's difference to the first one.
  struct Share {
    float value, dx, dy;
  } second, third;

  Gradient operator()(float a, float b, float c) const {
    b -= a;
    c -= a;
    return {a + b * second.value + c * third.value, b * second.dx + c * third.dx,
            b * second.dy + c * third.dy};
  }
};

/// Gives the samples of a polygon that pass the test to an owner; false when there are none. The
/// polygon is cut into a fan around its last vertex.
///
/// With `shown`, each triangle has an owner of its own: those that cover something are listed
/// there, and their owners count up from `owner`.
bool fill_polygon(const SampleRows &rows, std::span<const ScreenVertex> vertices, DepthTest test,
                  uint32_t owner, std::vector<TriangleGradients> *shown = nullptr);

/// The same for a single sample, which may lie outside the image.
void fill_sample(const SampleRows &rows, int x, int y, float depth, DepthTest test, uint32_t owner);

}  // namespace qv
