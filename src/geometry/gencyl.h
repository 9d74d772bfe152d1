// The generalized cylinder: a contour that is swept along a path.
#pragma once

#include "geometry/spline.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

struct GencylDatum {
  Code kind;  ///< tok::PATH, CONTOUR, SCALE, ROTATE or COLOUR
  QdVector value;
};

struct Gencyl : Primitive {
  Gencyl() : Primitive(tok::GENCYL) {}

  /// A generous box: the record has none of its own unless a scene file brought one.
  std::optional<BoundingBox> bounds(bool enumerate) override;
  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  /// The control points of one kind. Those of the path are points in space. The contour lies in the
  /// xy plane, counter-clockwise for a body that faces outward, and closes when it ends with its
  /// first three points. For each point of the path there may be a scale, x and y of the contour;
  /// a rotation about the path, x in degrees; and a colour.
  vec<QdVector> controls(Code kind) const;

  vec<GencylDatum> data;                  ///< in the order of definition
  SplineBasis path_basis, contour_basis;  ///< BETA2 or CARDINAL
  bool capped = false;
  float twist = 0;                   ///< of the contour, from end to end, in degrees
  float offset_x = 0, offset_y = 0;  ///< of the contour in its plane
  int16_t path_subdivisions = -1;    ///< of each piece; below 1: those of the scene
  int16_t contour_subdivisions = -1;
};

/// Adds a body to the object being defined. One with fewer than 4 points in its path or its contour
/// shows nothing; scales, rotations and colours that do not match the path are reported and have no
/// effect.
void alloc_gencyl(std::unique_ptr<Gencyl> gencyl);

inline constexpr uint16_t kGencylBlock = 0x42e;
std::unique_ptr<Primitive> read_gencyl(BdfReader &file, const char *caller);

}  // namespace qv
