// Polygons that a host defines datum by datum, or all at once with Qv_Primitive.
#pragma once

#include "core/args.h"

namespace qv {

void begin_polygon(Args &args);
void add_polygon_data(QdToken kind, Args &args);
void end_polygon(Args &args);

/// Drops the open polygon, with a warning.
void discard_polygon(const char *caller);

bool define_polygon(Args &args);

}  // namespace qv
