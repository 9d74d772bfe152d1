// The surface of revolution: a spline in the xy plane, turned about the y axis.
#pragma once

#include "geometry/spline.h"
#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

struct Revolve : Primitive {
  Revolve() : Primitive(tok::REVOLVE) {}

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  vec<QdVector> profile;  ///< control points: x is the distance from the axis, z is not used
  SplineBasis basis;      ///< BETA2 or CARDINAL
  bool centered = false;  ///< the curve is moved until its smallest x lies on the axis
  float angle = 360;      ///< swept from +x towards -z, in degrees
  int16_t rotation_subdivisions = -1;  ///< of the sweep; below 1: those of the scene
  int16_t spline_subdivisions = -1;    ///< of each piece of the curve; below 1: those of the scene
};

/// Adds a surface to the object being defined. One with fewer than 4 control points shows nothing.
void alloc_revolve(std::unique_ptr<Revolve> revolve);

inline constexpr uint16_t kRevolveBlock = 0x434;
std::unique_ptr<Primitive> read_revolve(BdfReader &file, const char *caller);

}  // namespace qv
