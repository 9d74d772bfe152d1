// The NURB patch: a non-uniform rational B-spline surface.
#pragma once

#include <array>

#include "core/memory.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

class Args;

/// Stands for the limits of a parameter range that was not given.
inline constexpr float kNoRange = -99999;

struct NurbDirection {
  int16_t points = 0;
  int16_t order = 0;          ///< the degree + 1, at most the number of points
  int16_t subdivisions = -1;  ///< below 1: those of the scene
  vec<float> knots;           ///< points + order, not decreasing
  /// The part of the surface to show. An entry of an object has it within the usable knots.
  float minimum = kNoRange, maximum = kNoRange;

  size_t expected_knots() const { return static_cast<size_t>(points) + order; }
  float first_knot() const { return knots[order - 1]; }  ///< where the surface begins
  float last_knot() const { return knots[points]; }      ///< where it ends
};

struct NurbPatch : Primitive {
  NurbPatch() : Primitive(tok::NURBPATCH) {}

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  size_t expected_points() const { return static_cast<size_t>(u.points) * v.points; }

  NurbDirection u, v;
  bool rational = false;
  bool reverse_normals = false;
  vec<QvPoint> points;  ///< u runs fastest; w is the weight, by which x, y and z are not multiplied
  /// u and v of the texture where the surface begins, at its end in u, in both and in v.
  std::optional<std::array<float, 8>> texture;
};

// A patch is made in these steps. Its counts, orders and flags are set first; its range, its
// subdivisions and its texture may be left out.

/// Adds the next knot to tok::UKNOTS or tok::VKNOTS; all those in u come first. False after a
/// report when it is refused.
bool add_nurb_patch_knot(NurbPatch &patch, Code direction, float knot);
/// Adds the next control point, given by 3 or by 4 values. False after a report when it is refused.
bool add_nurb_patch_point(NurbPatch &patch, int count, const QvPoint &point);
/// Sets the texture coordinates of the corners; false after a report when they are refused.
bool set_nurb_patch_textures(NurbPatch &patch, std::span<const float> values);
/// Checks that a patch is complete and settles its range; false after a report.
bool check_nurb_patch_data(NurbPatch &patch);
/// Adds a patch that passes the check to the object being defined.
bool alloc_nurb_patch(std::unique_ptr<NurbPatch> patch);

bool define_nurb_patch(Args &args);

inline constexpr uint16_t kNurbPatchBlock = 0x41e;
std::unique_ptr<Primitive> read_nurb_patch(BdfReader &file, const char *caller);

}  // namespace qv
