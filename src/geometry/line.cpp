/*
 * Lists the two end points of a line and carries them to and from a block of a scene file, where
 * each point has its own opcode on which writer and reader must agree.
 */
#include "geometry/line.h"

#include "core/output.h"
#include "scene/hierarchy.h"

namespace qv {

void Line::list() const {
  print_text("\t\tLine:\n\t\t\tfrom ");
  print_vector4(vector_to_point(from), false);
  print_text(" to ");
  print_vector4(vector_to_point(to), true);
}

void alloc_line(const QdVector &from, const QdVector &to) {
  add_primitive<Line>(from, to);
}

void Line::write(BdfWriter &file) const {
  const BdfWriter::Block block(file, kLineBlock);
  file.vertex(0x90b, from);
  file.vertex(0x90c, to);
}

std::unique_ptr<Primitive> read_line(BdfReader &file, const char *caller) {
  // A point that the block does not contain stays at the origin.
  QdVector from = {}, to = {};
  const bool whole = file.read_block(caller, kLineBlock, [&](uint16_t opcode) {
    switch (opcode) {
      case 0x90b:
        from = file.read_vertex();
        return true;
      case 0x90c:
        to = file.read_vertex();
        return true;
    }
    return false;
  });
  if (!whole) return nullptr;
  return std::make_unique<Line>(from, to);
}

}  // namespace qv
