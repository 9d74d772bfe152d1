// The output-device layer: takes finished rows and pixels from the renderers to the output drivers.
#pragma once

#include <cstdio>

#include "quivex/image.h"
#include "image/output.h"
#include "scene/scene.h"

namespace qv {

// --- the size of the image -----------------------------------------------------------------------

/// What compute_output_resolution settles beside the sizes in the render state.
struct OutputFit {
  float pixel_aspect = 1;
  float x_scale = 1, y_scale = 1;  ///< the camera's window grows by them to fill the image
};
extern OutputFit g_output_fit;

/// Decides the size of the image from the active camera, the scene's resolution, the driver's wish
/// (or null) and the fallbacks, in this order.
void compute_output_resolution(const QvOutputDriver *driver, int x, int y, float pixel_aspect);

/// The size of the image that Qv_Image_Save is writing.
struct ImageSaveSize {
  int width = 0, height = 0;
};
extern ImageSaveSize g_image_save_size;

// --- an image from its opening to its end --------------------------------------------------------

/// Opens every enabled output driver, or the file of the display mode. False after a report; then
/// nothing is left open. What is still open of an earlier image is closed first.
bool open_output_device();

/// Ends an image. False after a driver or a file has failed.
bool flush_output_device();

/// The file of a display mode that writes one; null for the others.
FILE *output_device_file();

/// One finished row, premultiplied by alpha, over the background; null shows the background only.
/// Rows count from 0 at the bottom. `frame_row` differs from `row` only in field rendering.
void DrawScanLine(int row, int frame_row, const QvRgba *line);

/// The colour that set_pixel draws in. The renderers write it.
extern QvRgba qv_current_colour;

/// Draws a run of pixels in the current colour. `rows_given`: drivers that take whole rows have it.
void set_pixel(int x, int y, int count, bool rows_given);
void QV_Set_Device_Color(const QvRgba &colour, bool foreground);
void clear_window();

/// True when output goes to drivers and every opened one can set single pixels.
bool all_drivers_set_pixels();

/// The background's colour at a place of the image, x and y from 0 to 1, without fog and mist.
QvRgba background_colour(float x, float y);

/// Writes a black picture of the image's size, in the display mode `raster` only.
void save_window(const char *file_name, Code display_mode);

// --- drivers -------------------------------------------------------------------------------------

/// What a driver reports of its device: repaired, kept in the current driver's record, and the size
/// of the image decided anew.
void notify_config_change(QvOdConfig &config);

/// Reports and repairs values that a driver has given of itself.
void QV_Check_Output_Driver_Variables(const OutputDriver &driver, QdInt &x_resolution,
                                      QdInt &y_resolution, QdFloat &pixel_aspect,
                                      QdInt &colour_count, QdInt &origin_mode);

/// True when the image about to begin is to reach this driver as palette indices. Valid in the
/// driver's initialize, once it has reported its number of colours.
bool is_quantised(const QvOutputDriver &record);

/// Takes a driver that goes away out of the image under way. Calls none of its callbacks.
void forget_output_driver(const OutputDriver &driver);

}  // namespace qv
