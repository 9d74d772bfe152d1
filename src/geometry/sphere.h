// The sphere, or a wedge of one.
#pragma once

#include "geometry/quadric.h"

namespace qv {

class Args;

struct Sphere : Primitive {
  Sphere() : Primitive(tok::SPHERE) {}
  explicit Sphere(const QuadricData &data);

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  QdVector centre = {};
  float radius = 1;
  float angle = 360;    ///< swept about the y axis, from +x towards -z; degrees
  bool closed = false;  ///< a wedge has flat walls
  int16_t u_subdivisions = -1, v_subdivisions = -1;  ///< below 1: those of the scene
};

/// Adds a sphere to the object being defined.
void alloc_sphere(std::unique_ptr<Sphere> sphere);

bool define_sphere(Args &args);

}  // namespace qv
