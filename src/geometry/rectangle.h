// Flat rectangles across one of the axes.
#pragma once

#include <memory>

#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

class Args;

struct Rectangle : Primitive {
  Rectangle() : Primitive(tok::RECTANGLE) {}

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;

  QdVector centre = {};
  float width = 1;          ///< along x; along z when the rectangle lies across x
  float length = 1;         ///< along z; along y when it lies across x or z
  float offset = 0;         ///< of its plane from the centre
  Code axis = tok::Y_AXIS;  ///< across the plane
  bool reverse = false;     ///< it faces the other way
};

/// Adds a rectangle to the object being defined.
void alloc_rectangle(std::unique_ptr<Rectangle> rectangle);

bool define_rectangle(Args &args);

inline constexpr uint16_t kRectangleBlock = 0x420;
std::unique_ptr<Primitive> read_rectangle(BdfReader &file, const char *caller);

}  // namespace qv
