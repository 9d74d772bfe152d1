// The polygon file: polygons in world coordinates as text.
#pragma once

#include <cstdio>

#include "quivex/geometry.h"

namespace qv {

void write_polygon_file_header(FILE *file);
/// A polygon in world coordinates, or a line.
void write_polygon_file_record(FILE *file, const QvPipePoly &polygon);
void write_polygon_file_trailer(FILE *file);

}  // namespace qv
