// Primitives in scene files.
#pragma once

#include "scene/bdf.h"

namespace qv {

/// Reads one primitive's block into the object being defined. `opcode` opened it; false with `known`
/// false when no primitive has that opcode.
bool read_primitive_block(BdfReader &file, uint16_t opcode, bool &known);

}  // namespace qv
