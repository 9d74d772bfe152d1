// The polygons of a primitive for the host.
#pragma once

#include "geometry/polygon_sink.h"

namespace qv {

/// Hands every polygon to a callback, as the primitive has it on that surface. Null: nothing is
/// done.
void send_polygons_to_host(Primitive &primitive, Surface &surface, QvPolygonCallback callback,
                           const intptr_t (&user)[4], bool texture_coordinates = false,
                           bool tangents = false);

}  // namespace qv
