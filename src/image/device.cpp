/*
 * Carries one image at a time from opening through rows and pixels to flush and close, with its
 * state held in g_device. Opening decides the size, then opens the scene's enabled drivers or
 * creates the file of the display mode. Finished rows go to that file as RGB bytes, or to the
 * drivers as scanlines or runs of pixels. Drivers that take palette indices are served at flush,
 * since the quantizer must first have collected the whole image. Flush therefore has to come
 * before close, which resets g_device and with it the quantizer.
 */
#include "image/device.h"

#include <algorithm>
#include <utility>

#include "core/colour.h"
#include "core/files.h"
#include "core/memory.h"
#include "core/output.h"
#include "image/driver_call.h"
#include "image/polyfile.h"
#include "image/postscript.h"
#include "image/quantizer.h"

namespace qv {

namespace {

/// The image under way.
struct Device {
  std::vector<OutputDriver *> drivers;  ///< the opened ones, in the scene's order
  File file;                            ///< of the display modes that write one
  SizeRules rules = {1, 1};
  SizeWish wish;  ///< for drivers that have none of their own
  ImageSize size;
  Code mode = tok::DEBUG, render_level = tok::DEBUG;
  bool opening = false;  ///< drivers may still change the size
  bool saving = false;
  vec<uint8_t> bytes;  ///< one row

  // Made by is_quantised for the first driver that needs it and shared by the others. Its presence
  // also makes output_row and set_pixel collect colours, so it stays null when no opened driver
  // takes palette indices.
  std::unique_ptr<ImageQuantizer> quantizer;
  // Remembers a failed attempt, so that is_quantised tries and reports once per image and not once
  // per driver.
  bool quantizer_missing = false;
};
Device g_device;

// The modes for which open_output_device creates a file. IRISIMG is not among them, although
// output_row treats it like RASTER: its rows reach write_raster_row, which then finds no file and
// prints progress at most.
bool is_file_mode(Code mode) {
  return mode == tok::POSTSCRIPT || mode == tok::DXFLINES || mode == tok::POLYFILE ||
         mode == tok::RASTER;
}

// --- opening -------------------------------------------------------------------------------------

File open_image_file(const char *caller, const std::string &name, Severity severity) {
  File file = open_file(name, "wb", g_scene->opt.confirm_overwrites, nullptr);
  if (!file) report(severity, "OUTERR_FILE_OPEN_WRITE", caller, "output device", name);
  return file;
}

bool open_device_file(const SceneOptions &opt) {
  const Code mode = opt.display_mode;
  const bool lines = mode == tok::POSTSCRIPT || mode == tok::DXFLINES;
  // Wireframe output consists of lines, which of the file modes just PostScript and DXF accept
  // here. The test comes before the file is opened, so a refusal creates or overwrites nothing.
  if (!lines && opt.render_level == tok::WIREFRAME) {
    report(Severity::fatal, "OUTERR_RASTER_ONLY", "open_output_device()");
    return false;
  }
  g_device.file = open_image_file("open_device_file()", opt.device_file_name, Severity::fatal);
  if (!g_device.file) return false;
  FILE *file = g_device.file.get();
  if (mode == tok::POSTSCRIPT) {
    // The prologue contains the image size, so decide_size must have run before the file is
    // opened.
    write_postscript_prologue(file, opt.device_file_name.c_str(), g_device.size);
    if (opt.dashed_lines && opt.pixels_per_dash > 0) {
      write_postscript_dash(file, opt.pixels_per_dash);
    }
  } else if (mode == tok::POLYFILE) {
    write_polygon_file_header(file);
  }
  return true;
}

bool open_driver(OutputDriver &driver, const QvRgba &background) {
  const char *caller = "open_output_device()";
  QvOutputDriver &record = driver.record;
  const auto refuse = [&](DriverLabel label) {
    report_driver(Severity::error, label, caller, driver);
    return false;
  };
  // The order matters: the instance comes first, then options and background, so that initialize
  // finds them set. A driver that fails on the way never enters g_device.drivers, and
  // close_output_device calls close just for drivers in that list.
  if (!call_driver(driver, record.createinstance, &record.instance)) {
    return refuse("OUTERR_OD_INSTANCE");
  }
  // Refused options are reported, but the result of refuse is dropped on purpose of going on: the
  // driver still opens.
  if (!call_driver(driver, record.setoptions, &record.options)) refuse("OUTERR_OD_SETOPTIONS");
  const QdColor triple = rgb(background);
  if (!call_driver(driver, record.setbackgroundcolor, &triple, background.a)) {
    return refuse("OUTERR_OD_SETBG");
  }
  if (!call_driver(driver, record.initialize)) return refuse("OUTERR_OD_INIT");

  record.opened = 1;
  g_device.drivers.push_back(&driver);
  // Repairs the record in place after initialize, when the driver has had its chance to describe
  // its device. is_quantised reads the colour count, so it has to follow.
  check_driver_values(driver, record.x_resolution, record.y_resolution, record.pixel_aspect,
                      record.colour_count, record.origin_mode);
  driver.quantised = is_quantised(record);
  if (g_render_state.wireframe && !record.drawpolygon && !record.setpixel)
    refuse("OUTERR_OD_NOWIRE");
  return true;
}

bool open_drivers(const QvRgba &background) {
  const char *caller = "open_output_device()";
  if (g_scene->output_drivers.empty()) {
    report(Severity::error, "OUTERR_NO_ODSEL", caller);
    return false;
  }
  // The first driver that fails ends the loop. Those opened before it stay in g_device.drivers
  // until open_output_device closes them.
  for (OutputDriver &driver : g_scene->output_drivers) {
    if (driver.record.enabled && !open_driver(driver, background)) return false;
  }
  if (g_device.drivers.empty()) {
    report(Severity::error, "OUTERR_NO_OPENDEV", caller);
    return false;
  }
  // Clearing waits until all drivers are open, because each initialize may still change the image
  // size through notify_config_change. A failed clear is reported but does not stop the image.
  for (OutputDriver *driver : g_device.drivers) {
    if (!call_driver(*driver, driver->record.clear)) {
      report_driver(Severity::error, "OUTERR_OD_CLEAR", caller, *driver);
    }
  }
  return true;
}

/// The size of an image that no driver has a wish for.
SizeWish wish_of_file(Code mode) {
  SizeWish wish;
  // Only PostScript names a size, a portrait page of 3 to 4. The other modes leave width and
  // height as SizeWish sets them and let the size rules decide.
  if (mode == tok::POSTSCRIPT) {
    wish.width = 7500;
    wish.height = 10000;
  }
  wish.pixel_aspect = 1;
  return wish;
}

void decide_size(const SizeWish &wish) {
  g_device.size = g_device.rules.decide(wish);
  publish_image_size(g_device.size);
}

// --- rows ----------------------------------------------------------------------------------------

/// The row as the driver counts it; -1 for a row that lies outside the device.
int device_row(const QvOutputDriver &record, int row) {
  // Image rows count from the bottom, and the image is aligned with the top of the device. With
  // 480 image rows and 400 device rows, row 479 becomes 0, or 399 if origin_mode is set, while row
  // 0 has from_top 479 and falls outside.
  const int from_top = g_device.size.height - 1 - row;
  const int rows = record.y_resolution > 1 ? record.y_resolution : g_device.size.height;
  if (from_top < 0 || from_top >= rows) return -1;
  return record.origin_mode ? rows - 1 - from_top : from_top;
}

int device_columns(const QvOutputDriver &record) {
  // A resolution of -1, which check_driver_values puts in place of a bad one, means that the
  // driver follows the image width. A narrower device loses the columns on the right.
  return record.x_resolution > 1 ? std::min(record.x_resolution, g_device.size.width)
                                 : g_device.size.width;
}

void give_row_to_drivers(int row, const ImageRow &pixels) {
  for (OutputDriver *driver : g_device.drivers) {
    const QvOutputDriver &record = driver->record;
    // Drivers without a scanline callback are served pixel by pixel through set_pixel instead.
    if (!record.enabled || !record.outputscanline) continue;
    QvScanlineInfo info = {};
    info.row = device_row(record, row);
    if (info.row < 0) continue;
    info.count = device_columns(record);
    info.constant = pixels.constant;
    // The driver gets pointers into the caller's row, not copies. For a constant row just the
    // first element of each array counts.
    info.colour_line = pixels.colours.data();
    info.alpha_line = pixels.alphas.data();
    if (!call_driver(*driver, record.outputscanline, &info)) {
      report(Severity::fatal, "OUTERR_OD_SL", "DrawScanLine()", info.row, record.description,
             driver->name.c_str());
      return;
    }
  }
}

void write_raster_row(int row, const ImageRow &pixels) {
  if (!g_scene->quiet) {
    if (row == 0) print_text("\nScanning out line:\n\n");
    print_text("%d ", row);
    // Ends the printed line after rows 15, 30, 45 and so on.
    if (row > 0 && row % 15 == 0) print_text("\n");
    std::fflush(stdout);
  }
  if (!g_device.file) return;
  vec<uint8_t> &bytes = g_device.bytes;
  // The buffer lives in g_device, so its memory is reused from row to row. Starting the product
  // with a size_t keeps it out of int arithmetic.
  bytes.resize(size_t{3} * g_device.size.width);
  for (int x = 0; x < g_device.size.width; ++x) {
    const QdColor &colour = pixels.colours[pixels.constant ? 0 : x];
    bytes[3 * x] = colour_byte(colour.r);
    bytes[3 * x + 1] = colour_byte(colour.g);
    bytes[3 * x + 2] = colour_byte(colour.b);
  }
  std::fwrite(bytes.data(), 1, bytes.size(), g_device.file.get());  // told when the file is closed
}

void give_row_as_pixels(int row, const ImageRow &pixels, bool rows_given) {
  const auto draw = [&](int x, int count) {
    const QdColor &colour = pixels.colours[x];
    set_pixel(x, row, count, {colour.r, colour.g, colour.b, pixels.alphas[x]}, rows_given);
  };
  // A constant row has one meaningful pixel, so it is drawn as a single run over the whole width
  // rather than as separate pixels.
  if (pixels.constant) {
    draw(0, g_device.size.width);
  } else {
    for (int x = 0; x < g_device.size.width; ++x) draw(x, 1);
  }
}

// --- palette images ------------------------------------------------------------------------------

/// The number of colours that a driver's image is reduced to.
int palette_size(const OutputDriver &driver) {
  constexpr int kFileColours = 256;
  const QvOutputDriver &record = driver.record;
  // The driver's own request comes first, then its colour count. With numcolors 300 and
  // colour_count 1024, a file driver has 256 available, so the excess is reported and 256
  // returned. With numcolors 16 and colour_count 0, available becomes 16 too.
  const int wanted = record.numcolors >= 2 ? record.numcolors : record.colour_count;
  int available = record.colour_count >= 2 ? record.colour_count : wanted;
  if (driver.file_driver) available = std::min(available, kFileColours);
  if (wanted > available) {
    report(Severity::error, "OUTERR_OD_IMQCOL", "flush_output_device()", wanted, record.description,
           driver.name.c_str(), available, available);
  }
  return std::min(wanted, available);
}

/// False after a fatal report.
bool send_encoded_rows(OutputDriver &driver) {
  std::vector<uint16_t> indices(g_device.size.width);
  // Runs from the top of the image to the bottom, so a driver with origin_mode 0 receives its rows
  // in the order 0, 1, 2.
  for (int row = g_device.size.height - 1; row >= 0; --row) {
    QvScanlineInfo info = {};
    info.row = device_row(driver.record, row);
    if (info.row < 0) continue;
    info.count = device_columns(driver.record);
    // Fills indices for the full image width, even when info.count tells a narrower driver to read
    // fewer.
    g_device.quantizer->index_row(row, indices.data());
    info.index_line = indices.data();
    if (!call_driver(driver, driver.record.outencscanline, &info)) {
      report(Severity::fatal, "OUTERR_OD_ENCSL", "flush_output_device()", row,
             driver.record.description, driver.name.c_str());
      return false;
    }
  }
  return true;
}

/// False after a report.
bool send_palette_images() {
  bool accepted = true;
  int made = 0;
  for (OutputDriver *driver : g_device.drivers) {
    if (!driver->quantised || !driver->record.enabled) continue;
    const int colours = palette_size(*driver);
    // Neighbouring drivers with the same number of colours share one result. Drivers wanting 256,
    // 256 and 16 cause two reductions, but 256, 16 and 256 cause three, as only the last is kept.
    if (colours != made && !g_device.quantizer->quantize(colours)) return false;
    made = colours;
    driver->set_palette(g_device.quantizer->palette());
    const QvGenericColormap &map = driver->record.colormap;
    if (!call_driver(*driver, driver->record.setcolormap, map.palette_count, 0, map.palette)) {
      // A refused palette makes the final result false, yet the rows are still sent and the later
      // drivers still get their turn.
      report_driver(Severity::error, "OUTERR_OD_CMAP", "flush_output_device()", *driver);
      accepted = false;
    }
    if (!send_encoded_rows(*driver)) return false;
  }
  return accepted;
}

bool finish_device_file() {
  const Code mode = g_device.mode;
  if (mode == tok::POSTSCRIPT) write_postscript_trailer(g_device.file.get());
  if (mode == tok::POLYFILE) write_polygon_file_trailer(g_device.file.get());
  // The row writer ignores the result of fwrite, so closing is where a failed write comes to
  // light. The trailers must be written before it.
  if (close_written_file(std::move(g_device.file))) return true;
  report(Severity::error, "OUTERR_FILE_WRITE", "flush_output_device()", "output device",
         g_scene->opt.device_file_name);
  return false;
}

}  // namespace

// --- an image from its opening to its end --------------------------------------------------------

bool open_output_device(const SceneOptions &options, const SizeRules &size, const SizeWish &wish,
                        const QvRgba &background) {
  // Has to come first, since closing resets g_device and would wipe the settings made below.
  close_output_device();
  const Code mode = options.display_mode;
  const bool to_drivers = mode == tok::USERDEFINED;
  g_device.opening = true;
  g_device.rules = size;
  g_device.wish = wish;
  g_device.mode = mode;
  // is_quantised reads render_level and saving while the drivers open, so both must be set by
  // then.
  g_device.render_level = options.render_level;
  g_device.saving = size.is_fixed();
  decide_size(to_drivers ? wish : wish_of_file(mode));
  // Modes that neither use drivers nor write a file open nothing here and succeed.
  if (to_drivers ? !open_drivers(background) : is_file_mode(mode) && !open_device_file(options)) {
    close_output_device();
    return false;
  }
  g_device.opening = false;
  g_scene->devices_open = true;
  // The quantizer can begin only now, because the drivers could change the size until the last one
  // was open.
  if (std::ranges::any_of(g_device.drivers, &OutputDriver::quantised)) {
    g_device.quantizer->begin(g_device.size.width, g_device.size.height);
  } else {
    g_device.quantizer.reset();
  }
  return true;
}

bool flush_output_device() {
  if (!g_scene->devices_open) return true;
  // Palette images go out before any driver is flushed. An abort skips them, as the image is
  // incomplete, and does not count as a failure.
  bool written = !g_device.quantizer || g_abort_in_progress || send_palette_images();
  for (OutputDriver *driver : g_device.drivers) {
    if (driver->record.enabled && !call_driver(*driver, driver->record.flush)) {
      report_driver(Severity::error, "OUTERR_OD_FLUSH", "flush_output_device()", *driver);
      written = false;
    }
  }
  // The file is tested first so that its trailer is written and it is closed even when a driver
  // has failed.
  return (!g_device.file || finish_device_file()) && written;
}

bool close_output_device() {
  bool written = true;
  // The host may leave a callback for good: whoever calls next closes the others.
  while (!g_device.drivers.empty()) {
    OutputDriver *const driver = g_device.drivers.front();
    // The driver leaves the list before its callback runs, so a callback that never returns is not
    // called a second time.
    g_device.drivers.erase(g_device.drivers.begin());
    if (!call_driver(*driver, driver->record.close)) {
      report_driver(Severity::error, "OUTERR_OD_CLOSE", "close_output_device()", *driver);
      written = false;
    }
    driver->record.opened = 0;
    driver->quantised = false;
  }
  g_device = {};
  // The scene may be gone already when the last image is closed.
  if (g_scene) g_scene->devices_open = false;
  return written;
}

const ImageSize &output_size() {
  return g_device.size;
}

bool is_saving_image() {
  return g_device.saving;
}

// The file remains owned by g_device. Callers must not close it, nor keep the pointer past the
// flush or close of the image.
FILE *output_device_file() {
  return g_device.file.get();
}

void save_window(const char *file_name, Code display_mode) {
  const char *const caller = running_command();
  if (!g_scene->devices_open || display_mode != tok::RASTER) return;
  File file = open_image_file(caller, file_name, Severity::error);
  if (!file) return;
  // Three zero bytes for each pixel make the black row, which is written once per line of the
  // current render resolution.
  const std::vector<char> row(size_t{3} * g_render_state.x_resolution);
  for (int y = 0; y < g_render_state.y_resolution; ++y) {
    std::fwrite(row.data(), 1, row.size(), file.get());
  }
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", caller, "window", file_name);
  }
}

// --- rows and pixels -----------------------------------------------------------------------------

void output_row(int row, const ImageRow &pixels) {
  if (!g_scene->devices_open || g_device.mode == tok::DEBUG) return;
  if (g_device.mode == tok::RASTER || g_device.mode == tok::IRISIMG) {
    write_raster_row(row, pixels);
    return;
  }
  // A driver that offers both callbacks gets whole rows only. Pixels are for those that have
  // nothing but setpixel.
  bool rows_given = false, wants_pixels = false;
  for (const OutputDriver *driver : g_device.drivers) {
    if (!driver->record.enabled) continue;
    if (driver->record.outputscanline) {
      rows_given = true;
    } else if (driver->record.setpixel) {
      wants_pixels = true;
    }
  }
  if (rows_given) {
    // Colours must reach the quantizer once. If any driver takes rows it is fed here, and
    // rows_given then keeps set_pixel from adding the same pixels again.
    if (g_device.quantizer)
      g_device.quantizer->add_row(row, pixels.colours.data(), pixels.constant);
    give_row_to_drivers(row, pixels);
  }
  if (wants_pixels) give_row_as_pixels(row, pixels, rows_given);
}

void set_pixel(int x, int y, int count, const QvRgba &colour, bool rows_given) {
  const Code mode = g_device.mode;
  if (mode == tok::DEBUG) return;
  if (mode != tok::USERDEFINED) {
    report(Severity::fatal, "OUTERR_SETPIXEL_FAILED", "set_pixel()");
    return;
  }
  // The end is computed before x is raised to 0, or a run starting left of the image would grow.
  // With x -3, count 10 and width 640, end is 7 and seven pixels remain. A count below 1 is drawn
  // as one pixel.
  const int end = std::min(x + std::max(count, 1), g_device.size.width);
  x = std::max(x, 0);
  if (x >= end || y < 0 || y >= g_device.size.height) return;
  if (g_device.quantizer && !rows_given) {
    g_device.quantizer->add_pixels(x, y, end - x, rgb(colour));
  }
  // The setpixel callback receives the place and length of the run but not its colour, so the
  // colour has to be set first.
  set_device_colour(colour, true);
  for (OutputDriver *driver : g_device.drivers) {
    const QvOutputDriver &record = driver->record;
    if (!record.enabled || !record.setpixel || (rows_given && record.outputscanline)) continue;
    const int row = device_row(record, y);
    // Clips again for each device: a run from 500 to 640 on a device of 512 columns keeps 12
    // pixels.
    const int run = std::min(end, device_columns(record)) - x;
    if (row < 0 || run <= 0) continue;
    if (!call_driver(*driver, record.setpixel, x, row, run, 0)) {
      report(Severity::fatal, "OUTERR_OD_SETPIX", "set_pixel()", x, row, record.description,
             driver->name.c_str());
      return;
    }
  }
}

void set_device_colour(const QvRgba &colour, bool foreground) {
  const char *caller = "QV_Set_Device_Color()";
  const QdColor triple = rgb(colour);
  // Goes through the scene's enabled drivers, not the opened ones in g_device, and stops at the
  // first that fails.
  for (OutputDriver &driver : g_scene->output_drivers) {
    const QvOutputDriver &record = driver.record;
    if (!record.enabled) continue;
    const QvOdSetColor callback =
        foreground ? record.setforegroundcolor : record.setbackgroundcolor;
    if (call_driver(driver, callback, &triple, colour.a)) continue;
    const DriverLabel label = foreground ? DriverLabel("OUTERR_OD_SETFG") : "OUTERR_OD_SETBG";
    report_driver(Severity::fatal, label, caller, driver);
    return;
  }
}

bool all_drivers_set_pixels() {
  // The test for an empty list is needed because all_of is true for an empty range.
  return g_device.mode == tok::USERDEFINED && !g_device.drivers.empty() &&
         std::ranges::all_of(g_device.drivers, [](const OutputDriver *driver) {
           return driver->record.setpixel != nullptr;
         });
}

// --- drivers -------------------------------------------------------------------------------------

void check_driver_values(const OutputDriver &driver, QdInt &x_resolution, QdInt &y_resolution,
                         QdFloat &pixel_aspect, QdInt &colour_count, QdInt &origin_mode) {
  const auto complain = [&](DriverLabel label) {
    report_driver(Severity::error, label, "QV_Check_Output_Driver_Variables()", driver);
  };
  // Width and height must both be above 1, or both negative for no wish. A mixture such as 640 by
  // 1, or 0 by 0, is reported and becomes -1 by -1.
  const bool has_wish = x_resolution > 1 && y_resolution > 1;
  if (!has_wish && !(x_resolution < 0 && y_resolution < 0)) {
    complain("ERR_OD_BAD_REZ");
    x_resolution = y_resolution = -1;
  }
  // Written as a negation so that NaN is caught along with zero and negative values.
  if (!(pixel_aspect > 0)) {
    complain("ERR_OD_BAD_PIX_ASPECT");
    pixel_aspect = 1;
  }
  if (colour_count < 0) {
    complain("ERR_OD_BAD_NUM_COLORS");
    colour_count = 0;
  }
  if (origin_mode != 0 && origin_mode != 1) {
    complain("ERR_OD_BAD_ORIGIN_MODE");
    origin_mode = 0;
  }
}

void notify_config_change(QvOdConfig &config) {
  QvOutputDriver *record = g_render_state.current_driver;
  if (!record) return;
  // Repairs the caller's config itself, so the caller sees the corrected values that are then
  // copied to the record.
  check_driver_values(OutputDriver::of(*record), config.x_resolution, config.y_resolution,
                      config.pixel_aspect, config.colour_count, config.origin_mode);
  record->x_resolution = config.x_resolution;
  record->y_resolution = config.y_resolution;
  record->pixel_aspect = config.pixel_aspect;
  record->colour_count = config.colour_count;
  record->origin_mode = config.origin_mode;
  if (!record->enabled) return;
  if (g_device.opening) {
    // Starts from the wish given at opening each time, not from the last driver's. If several
    // drivers report, the last one decides, and the pixel aspect is always taken from it.
    SizeWish wish = g_device.wish;
    if (record->x_resolution > 0) wish = wish_of(*record);
    wish.pixel_aspect = record->pixel_aspect;
    decide_size(wish);
  } else if (!is_rendering() && !is_saving_image()) {
    // With no image being opened, rendered or saved, the size is published for the scene but
    // g_device.size stays as it is.
    publish_image_size(SizeRules::of_scene().decide(wish_of(*record)));
  }
}

bool is_quantised(const QvOutputDriver &record) {
  const Code method = g_device.render_level;
  const bool makes_rows = g_device.saving || method == tok::ZSCANLINE || method == tok::ZBUFFER ||
                          method == tok::PAINTERS;
  const bool in_colour = record.mode == qk_rgb || record.mode == qk_rgba ||
                         record.mode == qk_rgbz || record.mode == qk_rgbaz;
  // The driver must take colour, ask for quantizing, know its number of colours, and have the
  // callbacks for palette and encoded rows. It also needs a row or pixel callback, since without
  // one output_row would pass the quantizer nothing on its behalf.
  if (!makes_rows || !in_colour || !record.imagequantize ||
      (record.numcolors < 2 && record.colour_count < 2) || !record.setcolormap ||
      !record.outencscanline || !(record.outputscanline || record.setpixel)) {
    return false;
  }
  if (!g_device.quantizer && !g_device.quantizer_missing) {
    g_device.quantizer = make_image_quantizer();
    g_device.quantizer_missing = !g_device.quantizer;
    if (g_device.quantizer_missing) {
      report_driver(Severity::error, "OUTERR_OD_NOQUANT", "open_output_device()",
                    OutputDriver::of(record));
    }
  }
  return g_device.quantizer != nullptr;
}

void forget_output_driver(const OutputDriver &driver) {
  std::erase(g_device.drivers, &driver);
  // Cleared as well, so that later calls that work on the current driver do not follow a pointer
  // to one that is gone.
  if (g_render_state.current_driver == &driver.record) g_render_state.current_driver = nullptr;
}

}  // namespace qv

void Qv_Notify_Of_OD_Config_Change(QvOdConfig *config) {
  if (config) qv::notify_config_change(*config);
}
