// The polygon file: polygons in world coordinates as text.
#pragma once

#include <cstdio>

namespace qv {

void write_polygon_file_header(FILE *file);
void write_polygon_file_trailer(FILE *file);

}  // namespace qv
