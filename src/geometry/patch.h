// The bicubic patch: a grid of control points, of which each 4 x 4 spans a piece of the surface.
#pragma once

#include "core/report.h"
#include "geometry/spline.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

class Args;

struct PatchDirection {
  int16_t points = 4;         ///< a direction with a Bezier basis has 4, the others at least 4
  int16_t subdivisions = -1;  ///< of each piece; below 1: those of the scene
  SplineBasis basis = {tok::BEZIER};
};

struct BicubicPatch : Primitive {
  BicubicPatch() : Primitive(tok::PATCH) {}

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  size_t expected_points() const { return static_cast<size_t>(u.points) * v.points; }

  PatchDirection u, v;
  vec<QdVector> points;  ///< u runs fastest
};

// A patch is made in these steps. Its directions are set first, and hold what their comments ask.

/// Adds the next control point; false after a report when the patch has all of them.
bool add_patch_point(BicubicPatch &patch, const QdVector &point);
/// Adds a complete patch to the object being defined. One that lacks points is reported, with that
/// severity, and dropped.
bool alloc_patch(std::unique_ptr<BicubicPatch> patch, Severity severity = Severity::error);

bool define_patch(Args &args);

inline constexpr uint16_t kPatchBlock = 0x42c;
std::unique_ptr<Primitive> read_patch(BdfReader &file, const char *caller);

}  // namespace qv
