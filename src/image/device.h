// The output-device layer: takes finished rows and pixels from the renderers to the output drivers.
#pragma once

#include <cstdio>

#include "core/memory.h"
#include "image/output.h"
#include "image/resolution.h"
#include "scene/scene.h"

namespace qv {

// --- an image from its opening to its end --------------------------------------------------------

/// Opens every enabled output driver, or the file of the display mode. False after a report; then
/// nothing is left open. What is still open of an earlier image is closed first. Drivers that want
/// to know the background are told that colour.
bool open_output_device(const SceneOptions &options, const SizeRules &size,
                        const SizeWish &wish = {}, const QvRgba &background = {0, 0, 0, 0});
/// The size of the image, which its drivers may have wished for.
const ImageSize &output_size();

/// Ends an image. False after a driver or a file has failed.
bool flush_output_device();

/// True while an image of a fixed size is open: one that is saved without a render.
bool is_saving_image();

/// The file of a display mode that writes one; null for the others.
FILE *output_device_file();

/// Finished pixels, premultiplied by alpha.
struct ImageRow {
  vec<QdColor> colours;
  vec<float> alphas;
  bool constant = false;  ///< the first pixel stands for all of them

  explicit ImageRow(int width = 0) : colours(width), alphas(width) {}
  void set(int x, const QvRgba &colour) {
    colours[x] = {colour.r, colour.g, colour.b};
    alphas[x] = colour.a;
  }
};
/// Rows count from 0 at the bottom.
void output_row(int row, const ImageRow &pixels);

/// Draws a run of pixels. `rows_given`: drivers that take whole rows have it.
void set_pixel(int x, int y, int count, const QvRgba &colour, bool rows_given);
void set_device_colour(const QvRgba &colour, bool foreground);

/// True when output goes to drivers and every opened one can set single pixels.
bool all_drivers_set_pixels();

/// Writes a black picture of the image's size, in the display mode `raster` only.
void save_window(const char *file_name, Code display_mode);

// --- drivers -------------------------------------------------------------------------------------

/// What a driver reports of its device: repaired, kept in the current driver's record, and the size
/// of the image decided anew.
void notify_config_change(QvOdConfig &config);

/// Reports and repairs values that a driver has given of itself.
void check_driver_values(const OutputDriver &driver, QdInt &x_resolution, QdInt &y_resolution,
                         QdFloat &pixel_aspect, QdInt &colour_count, QdInt &origin_mode);

/// True when the image about to begin is to reach this driver as palette indices. Valid in the
/// driver's initialize, once it has reported its number of colours.
bool is_quantised(const QvOutputDriver &record);

/// Takes a driver that goes away out of the image under way. Calls none of its callbacks.
void forget_output_driver(const OutputDriver &driver);

}  // namespace qv
