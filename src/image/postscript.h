// Wireframes as encapsulated PostScript. The prologue file defines the operators n, m, l, c and s,
// and maps the unit square to the page.
#pragma once

#include <cstdio>
#include <span>

#include "image/resolution.h"

namespace qv {

void write_postscript_prologue(FILE *file, const char *file_name, const ImageSize &image);
void write_postscript_dash(FILE *file, int pixels_per_dash);
/// Writes lines as a path, in normalised coordinates.
void write_postscript_path(FILE *file, std::span<const QvPoint> points, bool closed);
void write_postscript_trailer(FILE *file);

}  // namespace qv
