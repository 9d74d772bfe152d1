// Flat discs and rings.
#pragma once

#include "geometry/quadric.h"

namespace qv {

class Args;

struct Disc : Primitive {
  Disc() : Primitive(tok::DISC) {}
  explicit Disc(const QuadricData &data);

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  Code axis = tok::Y_AXIS;  ///< the disc's normal
  QdVector centre = {};
  float inner_radius = 0, outer_radius = 1;
  float angle = 360;          ///< swept about the normal, in degrees
  bool twist = false;         ///< the texture winds around the centre; else it lies flat across
  int16_t subdivisions = -1;  ///< of a quarter turn of a full sweep; below 1: those of the scene
};

/// Adds a disc to the object being defined. One whose radii make no disc is reported and dropped.
void alloc_disc(std::unique_ptr<Disc> disc);

bool define_disc(Args &args);

}  // namespace qv
