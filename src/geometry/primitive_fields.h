// Scene-file blocks of primitives whose packets hold one setting each, and at the end the bounding
// box. One list of the settings (see scene/bdf_fields.h) serves both directions.
#pragma once

#include "scene/bdf_fields.h"
#include "scene/primitive.h"

namespace qv {

/// `list` receives the fields to fill: list(f).
template <class List>
void write_primitive_fields(BdfWriter &file, uint16_t start_opcode,
                            const std::optional<BoundingBox> &box, List list) {
  const BdfWriter::Block block(file, start_opcode);
  BdfFieldWriter fields(file);
  list(fields);
  file.bounding_box(box);
}

template <class List>
bool read_primitive_fields(BdfReader &file, const char *caller, uint16_t start_opcode,
                           std::optional<BoundingBox> &box, List list) {
  return file.read_block(caller, start_opcode, [&](uint16_t opcode) {
    if (opcode == 2) {
      box = file.read_bounding_box();
      return true;
    }
    BdfFieldReader field(file, opcode);
    list(field);
    return field.found();
  });
}

}  // namespace qv
