#include "image/device.h"

#include <algorithm>
#include <utility>

#include "core/colour.h"
#include "core/files.h"
#include "core/memory.h"
#include "core/output.h"
#include "image/background.h"
#include "image/driver_call.h"
#include "image/polyfile.h"
#include "image/quantizer.h"
#include "image/services.h"

namespace qv {

QvRgba qv_current_colour = {0, 0, 0, 1};

namespace {

/// The image under way.
struct Device {
  std::vector<OutputDriver *> drivers;  ///< the opened ones, in the scene's order
  File file;                            ///< of the display modes that write one
  int width = 0, height = 0;
  Varies background_varies = Varies::nowhere;
  QvRgba background = {};  ///< where it varies nowhere

  // One row.
  vec<QdColor> colours;
  vec<float> alphas;
  vec<uint8_t> bytes;

  std::unique_ptr<ImageQuantizer> quantizer;
  bool quantizer_missing = false;
};
Device g_device;

bool is_file_mode(Code mode) {
  return mode == tok::POSTSCRIPT || mode == tok::DXFLINES || mode == tok::POLYFILE ||
         mode == tok::RASTER;
}

// --- opening -------------------------------------------------------------------------------------

File open_image_file(const char *caller, const std::string &name, Severity severity) {
  File file = QV_Search_Open_File(name, "wb", qv_current_scene->opt.confirm_overwrites, nullptr);
  if (!file) report(severity, "OUTERR_FILE_OPEN_WRITE", caller, "output device", name);
  return file;
}

bool open_device_file(Code mode) {
  const SceneOptions &opt = qv_current_scene->opt;
  const bool lines = mode == tok::POSTSCRIPT || mode == tok::DXFLINES;
  if (!lines && opt.render_level == tok::WIREFRAME) {
    report(Severity::fatal, "OUTERR_RASTER_ONLY", "open_output_device()");
    return false;
  }
  g_device.file = open_image_file("open_device_file()", opt.device_file_name, Severity::fatal);
  if (!g_device.file) return false;
  FILE *file = g_device.file.get();
  if (mode == tok::POSTSCRIPT) {
    WritePrologue(file, opt.device_file_name.c_str(), 0.5f, 0.5f, 8.0f, 10.5f);
    ps_set_dash(file);
  } else if (mode == tok::POLYFILE) {
    write_polygon_file_header(file);
  }
  return true;
}

bool open_driver(OutputDriver &driver, const QdColor &background, float alpha) {
  const char *caller = "open_output_device()";
  QvOutputDriver &record = driver.record;
  const auto refuse = [&](DriverLabel label) {
    report_driver(Severity::error, label, caller, driver);
    return false;
  };
  if (!call_driver(driver, record.createinstance, &record.instance)) {
    return refuse("OUTERR_OD_INSTANCE");
  }
  if (!call_driver(driver, record.setoptions, &record.options)) refuse("OUTERR_OD_SETOPTIONS");
  if (!call_driver(driver, record.setbackgroundcolor, &background, alpha)) {
    return refuse("OUTERR_OD_SETBG");
  }
  if (!call_driver(driver, record.initialize)) return refuse("OUTERR_OD_INIT");

  record.opened = 1;
  g_device.drivers.push_back(&driver);
  QV_Check_Output_Driver_Variables(driver, record.x_resolution, record.y_resolution,
                                   record.pixel_aspect, record.colour_count, record.origin_mode);
  driver.quantised = is_quantised(record);
  if (qv_render_state.wireframe && !record.drawpolygon && !record.setpixel)
    refuse("OUTERR_OD_NOWIRE");
  return true;
}

bool open_drivers() {
  const char *caller = "open_output_device()";
  if (qv_current_scene->output_drivers.empty()) {
    report(Severity::error, "OUTERR_NO_ODSEL", caller);
    return false;
  }
  const QvRgba background = background_at_pixel(0, 0, true);
  for (OutputDriver &driver : qv_current_scene->output_drivers) {
    if (driver.record.enabled && !open_driver(driver, rgb(background), background.a)) return false;
  }
  if (g_device.drivers.empty()) {
    report(Severity::error, "OUTERR_NO_OPENDEV", caller);
    return false;
  }
  for (OutputDriver *driver : g_device.drivers) {
    if (!call_driver(*driver, driver->record.clear)) {
      report_driver(Severity::error, "OUTERR_OD_CLEAR", caller, *driver);
    }
  }
  return true;
}

/// The size of an image that no driver has a wish for.
void compute_file_resolution(Code mode) {
  QvOutputDriver substitute = {};
  substitute.x_resolution = mode == tok::POSTSCRIPT ? 7500 : -1;
  substitute.y_resolution = mode == tok::POSTSCRIPT ? 10000 : -1;
  substitute.pixel_aspect = 1;
  compute_output_resolution(&substitute, -1, -1, -1);
}

// --- rows ----------------------------------------------------------------------------------------

/// The row as the driver counts it; -1 for a row that lies outside the device.
int device_row(const QvOutputDriver &record, int row) {
  const int from_top = g_device.height - 1 - row;
  const int rows = record.y_resolution > 1 ? record.y_resolution : g_device.height;
  if (from_top < 0 || from_top >= rows) return -1;
  return record.origin_mode ? rows - 1 - from_top : from_top;
}

int device_columns(const QvOutputDriver &record) {
  return record.x_resolution > 1 ? std::min(record.x_resolution, g_device.width) : g_device.width;
}

void store(size_t x, const QvRgba &colour) {
  g_device.colours[x] = rgb(colour);
  g_device.alphas[x] = colour.a;
}

/// Lays a row over the background, which is asked only where it shows.
template <class Background>
void lay_over(const QvRgba *line, Background &&background) {
  for (int x = 0; x < g_device.width; ++x) {
    const QvRgba &c = line[x];
    if (c.a >= 1) {
      store(x, c);
      continue;
    }
    const QvRgba b = background(x);
    if (c.a > 0) {
      const float t = 1 - c.a;
      store(x, {b.r * t + c.r, b.g * t + c.g, b.b * t + c.b, b.a * t + c.a});
    } else {
      store(x, b);
    }
  }
}

/// Fills the row's colours and alphas. True when the first pixel stands for all of them.
bool compose_row(int frame_row, const QvRgba *line) {
  const auto pixel = [&](int x) { return background_at_pixel(x, frame_row, true); };
  if (qv_current_scene->image_save_active && line) {
    for (int x = 0; x < g_device.width; ++x) store(x, line[x]);
    return false;
  }
  if (!line && g_device.background_varies == Varies::nowhere) {
    store(0, g_device.background);
    return true;
  }
  if (!line) {
    for (int x = 0; x < g_device.width; ++x) store(x, pixel(x));
  } else if (g_device.background_varies == Varies::by_pixel) {
    lay_over(line, pixel);
  } else {
    const QvRgba colour =
        g_device.background_varies == Varies::nowhere ? g_device.background : pixel(0);
    lay_over(line, [&](int) { return colour; });
  }
  return false;
}

void give_row_to_drivers(int row, bool constant) {
  for (OutputDriver *driver : g_device.drivers) {
    const QvOutputDriver &record = driver->record;
    if (!record.enabled || !record.outputscanline) continue;
    QvScanlineInfo info = {};
    info.row = device_row(record, row);
    if (info.row < 0) continue;
    info.count = device_columns(record);
    info.constant = constant;
    info.colour_line = g_device.colours.data();
    info.alpha_line = g_device.alphas.data();
    if (!call_driver(*driver, record.outputscanline, &info)) {
      report(Severity::fatal, "OUTERR_OD_SL", "DrawScanLine()", info.row, record.description,
             driver->name.c_str());
      return;
    }
  }
}

void write_raster_row(int row, bool constant) {
  if (!qv_current_scene->quiet) {
    if (row == 0) QV_Printf("\nScanning out line:\n\n");
    QV_Printf("%d ", row);
    if (row > 0 && row % 15 == 0) QV_Printf("\n");
    std::fflush(stdout);
  }
  if (!g_device.file) return;
  vec<uint8_t> &bytes = g_device.bytes;
  bytes.resize(size_t{3} * g_device.width);
  for (int x = 0; x < g_device.width; ++x) {
    const QdColor &colour = g_device.colours[constant ? 0 : x];
    bytes[3 * x] = colour_byte(colour.r);
    bytes[3 * x + 1] = colour_byte(colour.g);
    bytes[3 * x + 2] = colour_byte(colour.b);
  }
  std::fwrite(bytes.data(), 1, bytes.size(), g_device.file.get());  // told when the file is closed
}

void give_row_as_pixels(int row, bool constant, bool rows_given) {
  const auto draw = [&](int x, int count) {
    const QdColor &colour = g_device.colours[x];
    qv_current_colour = {colour.r, colour.g, colour.b, g_device.alphas[x]};
    set_pixel(x, row, count, rows_given);
  };
  if (constant) {
    draw(0, g_device.width);
  } else {
    for (int x = 0; x < g_device.width; ++x) draw(x, 1);
  }
}

// --- palette images ------------------------------------------------------------------------------

/// The number of colours that a driver's image is reduced to.
int palette_size(const OutputDriver &driver) {
  constexpr int kFileColours = 256;
  const QvOutputDriver &record = driver.record;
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
  std::vector<uint16_t> indices(g_device.width);
  for (int row = g_device.height - 1; row >= 0; --row) {
    QvScanlineInfo info = {};
    info.row = device_row(driver.record, row);
    if (info.row < 0) continue;
    info.count = device_columns(driver.record);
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
    if (colours != made && !g_device.quantizer->quantize(colours)) return false;
    made = colours;
    driver->set_palette(g_device.quantizer->palette());
    const QvGenericColormap &map = driver->record.colormap;
    if (!call_driver(*driver, driver->record.setcolormap, map.palette_count, 0, map.palette)) {
      report_driver(Severity::error, "OUTERR_OD_CMAP", "flush_output_device()", *driver);
      accepted = false;
    }
    if (!send_encoded_rows(*driver)) return false;
  }
  return accepted;
}

bool finish_device_file() {
  const Code mode = qv_current_scene->opt.display_mode;
  if (mode == tok::POSTSCRIPT) WriteTrailer(g_device.file.get(), "None");
  if (mode == tok::POLYFILE) write_polygon_file_trailer(g_device.file.get());
  if (close_written_file(std::move(g_device.file))) return true;
  report(Severity::error, "OUTERR_FILE_WRITE", "flush_output_device()", "output device",
         qv_current_scene->opt.device_file_name);
  return false;
}

}  // namespace

// --- an image from its opening to its end --------------------------------------------------------

bool open_output_device() {
  close_output_device();
  reset_background();
  const Code mode = qv_current_scene->opt.display_mode;
  const bool to_drivers = mode == tok::USERDEFINED;
  if (!to_drivers) compute_file_resolution(mode);
  if (to_drivers ? !open_drivers() : is_file_mode(mode) && !open_device_file(mode)) {
    close_output_device();
    return false;
  }
  qv_current_scene->devices_open = true;
  setup_background();

  g_device.width = qv_render_state.x_resolution;
  g_device.height = qv_render_state.y_resolution;
  g_device.colours.resize(g_device.width);
  g_device.alphas.resize(g_device.width);
  g_device.background = background_at_pixel(0, 0, true);
  g_device.background_varies = background_varies();
  if (std::ranges::any_of(g_device.drivers, &OutputDriver::quantised)) {
    g_device.quantizer->begin(g_device.width, g_device.height);
  } else {
    g_device.quantizer.reset();
  }
  return true;
}

bool flush_output_device() {
  if (!qv_current_scene->devices_open) return true;
  bool written = !g_device.quantizer || qv_abort_in_progress || send_palette_images();
  for (OutputDriver *driver : g_device.drivers) {
    if (driver->record.enabled && !call_driver(*driver, driver->record.flush)) {
      report_driver(Severity::error, "OUTERR_OD_FLUSH", "flush_output_device()", *driver);
      written = false;
    }
  }
  return (!g_device.file || finish_device_file()) && written;
}

bool close_output_device() {
  bool written = true;
  for (OutputDriver *driver : std::exchange(g_device.drivers, {})) {
    if (!call_driver(*driver, driver->record.close)) {
      report_driver(Severity::error, "OUTERR_OD_CLOSE", "close_output_device()", *driver);
      written = false;
    }
    driver->record.opened = 0;
    driver->quantised = false;
  }
  g_device = {};
  if (qv_current_scene) qv_current_scene->devices_open = false;
  return written;
}

FILE *output_device_file() {
  return g_device.file.get();
}

void clear_window() {
  for (OutputDriver *driver : g_device.drivers) {
    if (driver->record.enabled && !call_driver(*driver, driver->record.clear)) {
      report_driver(Severity::error, "OUTERR_OD_CLEAR", "clear_window()", *driver);
    }
  }
}

void save_window(const char *file_name, Code display_mode) {
  const char *caller = "save_window()";
  if (!qv_current_scene->devices_open || display_mode != tok::RASTER) return;
  File file = open_image_file(caller, file_name, Severity::error);
  if (!file) return;
  const std::vector<char> row(size_t{3} * qv_render_state.x_resolution);
  for (int y = 0; y < qv_render_state.y_resolution; ++y) {
    std::fwrite(row.data(), 1, row.size(), file.get());
  }
  if (!close_written_file(std::move(file))) {
    report(Severity::error, "OUTERR_FILE_WRITE", caller, "window", file_name);
  }
}

// --- rows and pixels -----------------------------------------------------------------------------

void DrawScanLine(int row, int frame_row, const QvRgba *line) {
  if (!qv_current_scene->devices_open) return;
  const SceneOptions &opt = qv_current_scene->opt;
  const bool polls = !qv_current_scene->image_save_active && opt.render_level != tok::ZBUFFER &&
                     opt.render_level != tok::PAINTERS;
  if (polls && check_user_interrupt(g_device.height - row, g_device.height)) {
    report(Severity::fatal, "FATAL_USER_ABORT", "DrawScanLine()");
    return;
  }
  if (opt.display_mode == tok::DEBUG) return;
  if (opt.display_mode == tok::CUBICALENVMAP) {
    QV_AutoEnvMap_Store_Scanline(row, line);
    return;
  }

  const bool constant = compose_row(frame_row, line);
  if (opt.display_mode == tok::RASTER || opt.display_mode == tok::IRISIMG) {
    write_raster_row(row, constant);
    return;
  }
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
    if (g_device.quantizer) g_device.quantizer->add_row(row, g_device.colours.data(), constant);
    give_row_to_drivers(row, constant);
  }
  if (wants_pixels) give_row_as_pixels(row, constant, rows_given);
}

void set_pixel(int x, int y, int count, bool rows_given) {
  const Code mode = qv_current_scene->opt.display_mode;
  if (mode == tok::DEBUG) return;
  if (mode != tok::USERDEFINED) {
    report(Severity::fatal, "OUTERR_SETPIXEL_FAILED", "set_pixel()");
    return;
  }
  const int end = std::min(x + std::max(count, 1), g_device.width);
  x = std::max(x, 0);
  if (x >= end || y < 0 || y >= g_device.height) return;
  if (g_device.quantizer && !rows_given) {
    g_device.quantizer->add_pixels(x, y, end - x, rgb(qv_current_colour));
  }
  QV_Set_Device_Color(qv_current_colour, true);
  for (OutputDriver *driver : g_device.drivers) {
    const QvOutputDriver &record = driver->record;
    if (!record.enabled || !record.setpixel || (rows_given && record.outputscanline)) continue;
    const int row = device_row(record, y);
    const int run = std::min(end, device_columns(record)) - x;
    if (row < 0 || run <= 0) continue;
    if (!call_driver(*driver, record.setpixel, x, row, run, 0)) {
      report(Severity::fatal, "OUTERR_OD_SETPIX", "set_pixel()", x, row, record.description,
             driver->name.c_str());
      return;
    }
  }
}

void QV_Set_Device_Color(const QvRgba &colour, bool foreground) {
  const char *caller = "QV_Set_Device_Color()";
  const QdColor triple = rgb(colour);
  for (OutputDriver &driver : qv_current_scene->output_drivers) {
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
  return qv_current_scene->opt.display_mode == tok::USERDEFINED && !g_device.drivers.empty() &&
         std::ranges::all_of(g_device.drivers, [](const OutputDriver *driver) {
           return driver->record.setpixel != nullptr;
         });
}

// --- drivers -------------------------------------------------------------------------------------

void QV_Check_Output_Driver_Variables(const OutputDriver &driver, QdInt &x_resolution,
                                      QdInt &y_resolution, QdFloat &pixel_aspect,
                                      QdInt &colour_count, QdInt &origin_mode) {
  const auto complain = [&](DriverLabel label) {
    report_driver(Severity::error, label, "QV_Check_Output_Driver_Variables()", driver);
  };
  const bool has_wish = x_resolution > 1 && y_resolution > 1;
  if (!has_wish && !(x_resolution < 0 && y_resolution < 0)) {
    complain("ERR_OD_BAD_REZ");
    x_resolution = y_resolution = -1;
  }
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
  QvOutputDriver *record = qv_render_state.current_driver;
  if (!record) return;
  QV_Check_Output_Driver_Variables(OutputDriver::of(*record), config.x_resolution,
                                   config.y_resolution, config.pixel_aspect, config.colour_count,
                                   config.origin_mode);
  record->x_resolution = config.x_resolution;
  record->y_resolution = config.y_resolution;
  record->pixel_aspect = config.pixel_aspect;
  record->colour_count = config.colour_count;
  record->origin_mode = config.origin_mode;
  if (record->enabled) compute_output_resolution(record, -1, -1, -1);
}

bool is_quantised(const QvOutputDriver &record) {
  const Code method = qv_current_scene->opt.render_level;
  const bool makes_rows = qv_current_scene->image_save_active || method == tok::ZSCANLINE ||
                          method == tok::ZBUFFER || method == tok::PAINTERS;
  const bool in_colour = record.mode == qk_rgb || record.mode == qk_rgba ||
                         record.mode == qk_rgbz || record.mode == qk_rgbaz;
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
  if (qv_render_state.current_driver == &driver.record) qv_render_state.current_driver = nullptr;
}

}  // namespace qv

void Qv_Notify_Of_OD_Config_Change(QvOdConfig *config) {
  if (config) qv::notify_config_change(*config);
}
