// Boxes, and prisms: boxes whose top is a ridge along z.
#pragma once

#include <memory>

#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

class Args;

struct BoxShape {
  QdVector centre = {};
  float width = 1, height = 1, length = 1;  ///< along x, y and z
  /// Bits from 1: front (+z), right, left, back, top and bottom. 0 draws all.
  int16_t faces = 0x3f;
};

struct Box : Primitive, BoxShape {
  /// tok::BOX or tok::PRISM
  explicit Box(Code kind, const BoxShape &shape = {}) : Primitive(kind), BoxShape(shape) {}

  void render(PolygonSink &sink) override;
  void list() const override;
  void write(BdfWriter &file) const override;
};

/// Adds a box to the object being defined.
void alloc_box(std::unique_ptr<Box> box);

bool define_box(Args &args);
bool define_prism(Args &args);

inline constexpr uint16_t kBoxBlock = 0x428;
std::unique_ptr<Primitive> read_box(BdfReader &file, const char *caller);

}  // namespace qv
