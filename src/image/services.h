// What the image folder calls in the folders above it, which define it.
#pragma once

#include <cstdio>

#include "scene/surface.h"

namespace qv {

// --- materials -----------------------------------------------------------------------------------

/// Takes a row of an automatic environment map that is being rendered; null is an empty row.
void QV_AutoEnvMap_Store_Scanline(int row, const QvRgba *line);

// --- render --------------------------------------------------------------------------------------

/// Mist, then fog, at a distance from the eye. `point` is in eye space, null for a pixel of the
/// background.
void apply_atmosphere(int x, int y, double distance, const QdVector *point, QvRgba &colour,
                      bool background);
/// Remaps the channels through the scene's colour map, or the surface's own.
void solarize_colour(QvRgba &colour, const Surface_Type *surface);

// The PostScript file of a wireframe. The page box is in inches.
void WritePrologue(FILE *file, const char *file_name, float x0, float y0, float x1, float y1);
void ps_set_dash(FILE *file);
void WriteTrailer(FILE *file, const char *fonts);

}  // namespace qv
