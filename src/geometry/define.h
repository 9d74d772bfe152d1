// Definitions of master objects: between the start and the end of one, primitives are added to it.
#pragma once

#include "core/args.h"

namespace qv {

struct Object;

void start_object_definition(const char *name, Args &args);
void end_object_definition(Args &args);

/// Gives an object whose definition is complete its bounding box, where it needs one, and its local
/// axes.
void complete_object(Object &object);

}  // namespace qv
