// The fixed palette of a colour-mapped device, and the mapping of colours to it.
#pragma once

#include "scene/output_driver.h"

namespace qv {

/// Chooses the palette for the driver's number of colours, with tables for ordered dithering where
/// it is wanted, and hands it to the driver's setcolormap. False after a report.
bool setup_generic_colormap(OutputDriver &driver);

/// Maps the first `count` pixels of a row to places in the driver's palette.
void map_row_to_palette(const QvOutputDriver &driver, int row, const QdColor *colours, int count,
                        uint8_t *indices);

}  // namespace qv
