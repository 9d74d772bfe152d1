// A line between two points. It is kept, listed and stored, but has no polygons to draw.
#pragma once

#include <memory>

#include "scene/bdf.h"
#include "scene/primitive.h"

namespace qv {

struct Line : Primitive {
  Line(const QdVector &from, const QdVector &to) : Primitive(tok::LINE), from(from), to(to) {}

  void list() const override;
  void write(BdfWriter &file) const override;

  QdVector from, to;
};

/// Adds a line to the object being defined.
void alloc_line(const QdVector &from, const QdVector &to);

inline constexpr uint16_t kLineBlock = 0x438;
std::unique_ptr<Primitive> read_line(BdfReader &file, const char *caller);

}  // namespace qv
