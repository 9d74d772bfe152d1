// The background: what shows where no object covers a pixel.
#pragma once

#include "quivex/types.h"

namespace qv {

enum class Varies { nowhere, by_row, by_pixel };

/// Prepares the background for an image whose size has been decided. Until then only a background
/// of one colour can be evaluated; the others are black.
void setup_background();
void reset_background();

Varies background_varies();

/// The colour at a pixel, counted from the left and the bottom. `effects`: with fog, mist and
/// solarizing. The alpha is 0, so that a picture's alpha shows what objects cover.
QvRgba background_at_pixel(int x, int y, bool effects);

}  // namespace qv
