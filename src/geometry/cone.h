// Cones, also cut off ones, and cylinders.
#pragma once

#include "geometry/quadric.h"

namespace qv {

class Args;

struct Cone : Primitive {
  /// tok::CONE or tok::CYLINDER. A cone's apex radius is 0.
  explicit Cone(Code kind) : Primitive(kind), apex_radius(kind == tok::CYLINDER ? 1 : 0) {}
  explicit Cone(const QuadricData &data);

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  Code axis = tok::Y_AXIS;  ///< from the base to the apex
  QdVector base = {}, apex = {};
  float base_radius = 1, apex_radius;
  float angle = 360;  ///< swept about the axis, in degrees
  bool capped = false;
  bool closed = false;        ///< a partial sweep has flat walls
  int16_t subdivisions = -1;  ///< of a quarter turn of a full sweep; below 1: those of the scene
};

/// Places the apex `length` along the axis, which may be negative, and adds the cone to the object
/// being defined. One whose measures make no cone is reported and dropped.
void alloc_cone(std::unique_ptr<Cone> cone, float length);

bool define_cone(Args &args);
bool define_cylinder(Args &args);

}  // namespace qv
