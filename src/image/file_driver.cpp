/*
 * Connects an output driver's callbacks to a FileDriver object that writes one image file, and
 * does the work common to the formats. setup_file_driver() registers the callbacks;
 * create_instance() makes the object, begin_image() fixes size, pixel layout and gamma and opens
 * the file, rows arrive through take_row() or take_encoded_row(), and end_image() fills gaps and
 * closes. Each row is converted in row_ and goes through give_row(), which puts rows in order for
 * the format's write_row(). The first write failure sets failed_, after which no further row is
 * written.
 */
#include "image/file_driver.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <ctime>
#include <utility>

#include "core/colour.h"
#include "core/library.h"
#include "core/report.h"
#include "image/device.h"
#include "image/dither.h"
#include "image/driver_commands.h"

namespace qv {
namespace {

// The description does more than inform: install_callbacks() compares it to tell whether a driver
// already has these callbacks, so no two entries may share one. The last field decides whether the
// format gets the callbacks for palettes and encoded rows.
constexpr FileFormat kFormats[] = {
    {kw_bmp, "BMP", "Microsoft Windows BMP File Output Driver", "quivex.bmp", make_bmp_driver,
     true},
    {kw_dgprle, "RLE", "DGP RLE File Output Driver", "quivex.rle", make_rle_driver, false},
    {kw_gif, "GIF", "GIF File Output Driver", "quivex.gif", make_gif_driver, true},
    {kw_jpeg, "JPEG", "JPEG File Output Driver", "quivex.jpg", make_jpeg_driver, false},
    {kw_targa, "TARGA", "TARGA File Output Driver", "quivex.tga", make_targa_driver, true},
    {kw_tiff, "TIFF", "TIFF File Output Driver", "quivex.tiff", make_tiff_driver, true},
};

constexpr int kMaxSide = 65535;  // most formats keep their sizes in 16 bits

// --- the callbacks of all formats ----------------------------------------------------------------

OutputDriver &current_driver(const QvRenderState *state) {
  // Works only while the current driver is the record of a file driver, so callbacks must be
  // reached through call_driver() or with the render state set likewise.
  return OutputDriver::of(*state->current_driver);
}

QdShort status(bool success) {
  // Zero means success, which is what call_driver() compares with.
  return success ? 0 : 1;
}

void free_instance(OutputDriver &driver) {
  // The record's pointer leads to the object that file_driver owns, so both are cleared together;
  // otherwise it would dangle.
  driver.file_driver.reset();
  driver.record.instance = nullptr;
}

// Needs file_format, which setup_file_driver() stores once the driver is configured. The driver
// owns the object, and the pointer given out ends with free_instance().
QdShort create_instance(QvRenderState *state, void **instance) {
  OutputDriver &driver = current_driver(state);
  driver.file_driver = FileDriver::create(*driver.file_format);
  *instance = driver.file_driver.get();
  return status(*instance != nullptr);
}

QdShort set_options(QvRenderState *state, const QvOdOptionList *options) {
  return status(current_driver(state).file_driver->set_options(*options));
}

QdShort initialize(QvRenderState *state) {
  OutputDriver &driver = current_driver(state);
  const bool begun = driver.file_driver->begin_image(driver);
  // After a failed beginning the object is gone, so no row, option or close callback may follow
  // until create_instance() has run again.
  if (!begun) free_instance(driver);
  return status(begun);
}

QdShort output_scanline(QvRenderState *state, const QvScanlineInfo *line) {
  return status(current_driver(state).file_driver->take_row(*line));
}

QdShort output_encoded_scanline(QvRenderState *state, const QvScanlineInfo *line) {
  return status(current_driver(state).file_driver->take_encoded_row(*line));
}

QdShort set_colormap(QvRenderState *state, QdInt count, QdInt first, const QdColor *colours) {
  current_driver(state).file_driver->set_palette(count, first, colours);
  return 0;
}

QdShort close(QvRenderState *state) {
  OutputDriver &driver = current_driver(state);
  // The result has to be taken before the object is freed.
  const bool written = driver.file_driver->end_image();
  free_instance(driver);
  return status(written);
}

template <class Function>
Slot slot(Function *function) {
  // The function loses its type here and gets it back in assign() by another cast. A callback
  // whose parameters differ from those of its slot in QvOutputDriver would still compile, so the
  // two must be kept in step by hand.
  return reinterpret_cast<Slot>(function);
}

}  // namespace

bool setup_file_driver(Keyword keyword, const char *driver_name) {
  const FileFormat &format = *std::ranges::find(kFormats, keyword, &FileFormat::keyword);
  // This is the list that a user would pass to Qv_Output_Driver() for a userdefined driver: type,
  // description and callbacks, then after separators the file name and mode. The keyword must be
  // one of kFormats, because the search result is used directly.
  std::vector<Slot> slots = {
      qk_userdefined,          format.description,    qk_od_fn_close,      slot(close),
      qk_od_fn_createinstance, slot(create_instance), qk_od_fn_initialize, slot(initialize),
      qk_od_fn_outputscanline, slot(output_scanline), qk_od_fn_setoptions, slot(set_options),
  };
  // Without these two slots call_driver() finds no callback to call and counts that as success.
  if (format.takes_palettes) {
    slots.insert(slots.end(), {qk_od_fn_outencscanline, slot(output_encoded_scanline),
                               qk_od_fn_setcolormap, slot(set_colormap)});
  }
  slots.insert(slots.end(), {CMDSEP, qk_filename, format.default_file, CMDSEP, qk_mode, qk_rgb});
  Args args("Qv_Output_Driver()", slots);
  if (!configure_output_driver(driver_name, args)) return false;
  // The driver may have been created only by the call above, so it is looked up again now. The
  // pointer leads into the constant table and stays valid for the whole run.
  g_scene->output_drivers.find(driver_name)->file_format = &format;
  return true;
}

std::string creation_note(std::string_view driver) {
  const std::time_t now = std::time(nullptr);
  std::tm date = {};
  localtime_r(&now, &date);
  char text[64];
  // The finished text takes 45 characters and its terminator, so it fits into the 64 bytes. A
  // longer format would need a bigger buffer, as strftime() leaves the contents undefined when
  // they do not fit.
  std::strftime(text, sizeof text, "Image created on %m/%d/%Y at %H:%M:%S with ", &date);
  return std::string(text).append("the Quivex rendering library. ").append(driver);
}

bool write_tiff_picture(const std::string &path, int width, int height,
                        const std::function<const QdColor *(int row)> &row) {
  OutputDriver driver("picture");
  driver.record.mode = qk_rgb;
  driver.record.enabled = false;  // so that it has no say in the size of the scene's pictures
  driver.set_filename(path);
  const std::unique_ptr<FileDriver> file =
      FileDriver::create(*std::ranges::find(kFormats, kw_tiff, &FileFormat::keyword));

  const ImageSize size = current_image_size();
  // fix_image() reads the size from the render state and not from a parameter. The picture's size
  // is therefore published for the length of begin_image() only, and the former size and current
  // driver are put back before any row is written.
  publish_image_size({.width = width, .height = height, .frame_height = height});
  QvOutputDriver *const current = std::exchange(g_render_state.current_driver, &driver.record);
  bool written = file->begin_image(driver);
  g_render_state.current_driver = current;
  publish_image_size(size);
  const vec<float> opaque(width, 1.0f);
  for (int i = 0; i < height && written; ++i) {
    QvScanlineInfo line = {};
    line.row = i;
    line.count = width;
    line.colour_line = row(height - 1 - i);
    line.alpha_line = opaque.data();
    written = file->take_row(line);
  }
  // end_image() stands first so that the file is closed even when writing has already failed.
  return file->end_image() && written;
}

// --- options -------------------------------------------------------------------------------------

std::unique_ptr<FileDriver> FileDriver::create(const FileFormat &format) {
  std::unique_ptr<FileDriver> driver = format.make();
  // The factory takes no arguments, so format_ is set only after construction. A format's
  // constructor cannot use it yet, nor caller(), which reads it.
  if (driver) driver->format_ = &format;
  return driver;
}

std::string FileDriver::caller(const char *callback) const {
  return std::string("QV_") + format_->name + "_" + callback + "()";
}

bool FileDriver::set_options(const QvOdOptionList &options) {
  if (record_) {
    // The image under way keeps its settings. Only its description may still change.
    const std::unique_ptr<FileDriver> checked = create(*format_);
    // The new object has no image under way, so this call runs the loop below on it. Values are
    // checked and reported without touching the settings of the image being written.
    const bool accepted = checked->set_options(options);
    description_ = std::move(checked->description_);
    return accepted;
  }
  bool accepted = true;
  for (int i = 0; i < options.count; ++i) {
    const char *name = options.names[i], *value = options.values[i];
    // An unknown name is reported and the remaining options are still tried, whereas a bad value
    // ends the loop at once. Options taken before that stay in force in both cases.
    switch (set_option(name, value)) {
      case OptionResult::taken:
        break;
      case OptionResult::unknown:
        report(Severity::error, "ERR_OD_BADTOKEN", caller("SetOptions"), name);
        accepted = false;
        break;
      case OptionResult::bad_value:
        report(Severity::error, "ERR_OD_BADDATA", caller("SetOptions"), value, name);
        return false;
    }
  }
  return accepted;
}

FileDriver::OptionResult FileDriver::set_switch(const std::string &value, bool &option) {
  // Only these exact lower-case words count; for others the option keeps its value.
  if (value != "on" && value != "off") return OptionResult::bad_value;
  option = value == "on";
  return OptionResult::taken;
}

FileDriver::OptionResult FileDriver::set_colormap_length(const std::string &value) {
  int length = -1;
  const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), length);
  // The whole text must be a number from 0 to 256, so "12x" is refused because reading stops at
  // the x. A refused value sets the length back to 256.
  if (error != std::errc() || *end != '\0' || length < 0 || length > 256) {
    colormap_length_ = 256;
    return OptionResult::bad_value;
  }
  // A palette needs at least two colours, so "1" is stored as 0, just like "0", while "16" stays
  // 16.
  colormap_length_ = length < 2 ? 0 : length;
  return OptionResult::taken;
}

FileDriver::OptionResult FileDriver::set_image_description(const std::string &value) {
  if (value.empty()) return OptionResult::bad_value;
  description_ = value;
  return OptionResult::taken;
}

// --- the beginning of an image -------------------------------------------------------------------

bool FileDriver::check_mode(const char *caller, const QvOutputDriver &record) const {
  const QdToken mode = record.mode;
  if (mode != qk_rgbz && mode != qk_rgbaz && mode != qk_z && mode != qk_az) return true;
  report(Severity::error, "ERR_OD_BPM", caller, record.description);
  return false;
}

bool FileDriver::check_image(const std::string &caller, const QvOutputDriver &record) const {
  if (!check_mode(caller.c_str(), record)) return false;
  // A format without palettes refuses quantising only when two or more colours are asked for; a
  // smaller or negative number passes this check.
  if (!format_->takes_palettes && record.imagequantize && record.numcolors >= 2) {
    report(Severity::error, "ERR_OD_B8Q", caller, record.description);
    return false;
  }
  return true;
}

// Copies what the image needs from the record and the render state, so that later commands do not
// change its layout halfway. The order of the cases matters: a palette wins over the mode, and
// alpha is kept beside the colours only if the format has room for it, otherwise qk_rgba is
// written as plain colours.
void FileDriver::fix_image(const QvOutputDriver &record) {
  quantised_ = is_quantised(record);
  image_.width = g_render_state.x_resolution;
  image_.height = g_render_state.y_resolution;
  image_.gamma = record.display_gamma;
  image_.file_name = record.filename ? record.filename : "";
  if (quantised_ || record.colour_count > 0) {
    image_.pixels = Pixels::index;
  } else if (record.mode == qk_a) {
    image_.pixels = Pixels::alpha;
  } else {
    image_.pixels = record.mode == qk_rgba && has_alpha_ ? Pixels::rgba : Pixels::rgb;
  }
  for (int i = 0; i < 256; ++i) {
    // Tabulated once, as the correction is needed for each colour value of each pixel. With a
    // gamma of 2.2 the value 128 becomes 186, while 0 and 255 stay as they are; the added 0.5
    // rounds to the nearest value.
    const double corrected = std::pow(i / 255.0, 1.0 / image_.gamma);
    gamma_table_[i] = static_cast<uint8_t>(corrected * 255 + 0.5);
  }
  row_.resize(image_.row_bytes());
}

bool FileDriver::begin_image(OutputDriver &driver) {
  const std::string function = caller("Initialize");
  const QvOutputDriver &record = driver.record;
  if (!check_image(function, record)) return false;
  QvOdConfig config = {-1, -1, 1.0f, colormap_length_, 1, origin_mode_};
  notify_config_change(config);
  // Follows the notification so that it reads the render state as that call leaves it. The size
  // check below relies on the values it stores.
  fix_image(record);
  if (image_.width > kMaxSide || image_.height > kMaxSide) {
    report(Severity::error, "ERR_OD_SIZE", function, image_.width, image_.height, format_->name);
    return false;
  }

  // Set before the palette is chosen, because setup_generic_colormap() hands the palette to
  // setcolormap and set_palette() takes its gamma from this record.
  record_ = &record;
  if (record.colour_count > 0 && !quantised_ && !setup_generic_colormap(driver)) return false;

  file_ =
      open_file(image_.file_name, "wb", g_scene->opt.confirm_overwrites, "QX_WORKING_DIR", &path_);
  if (!file_) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", function, format_->name, image_.file_name);
    return false;
  }
  out_ = ByteWriter(file_.get());
  // The palette of a quantised image is known only at its end.
  return quantised_ || write_header();
}

bool FileDriver::write_header() {
  // begun_ tells end_image() whether there are rows and an ending to write. It stays true when the
  // header was produced but could not be written; failed_ then stops the rest.
  begun_ = open();
  return begun_ && (out_.ok() || fail_write("Initialize"));
}

void FileDriver::set_palette(int count, int first, const QdColor *colours) {
  const double exponent = 1.0 / (record_ ? record_->display_gamma : 1.0f);
  const auto corrected = [&](float value) {
    // The value is limited to the unit range before the power is taken, since a negative base with
    // a fractional exponent gives no number.
    return colour_byte(static_cast<float>(std::pow(clamp_unit(value), exponent)));
  };
  const int size = static_cast<int>(palette_.colours.size());
  first = std::clamp(first, 0, size);
  // Depends on first being limited already: with 256 places, a first of 250 and a count of 10,
  // only 6 colours are taken.
  count = std::clamp(count, 0, size - first);
  std::fill(palette_.colours.begin() + count, palette_.colours.end(), std::array<uint8_t, 3>{});
  for (int i = 0; i < count; ++i) {
    palette_.colours[first + i] = {corrected(colours[i].r), corrected(colours[i].g),
                                   corrected(colours[i].b)};
  }
  palette_.size = std::max(palette_.size, first + count);
}

// --- rows ----------------------------------------------------------------------------------------

void FileDriver::convert_colours(const QvScanlineInfo &line) {
  const size_t pixel_size = image_.bytes_per_pixel();
  // The line's count is the end of the drawn span, not its length. With a width of 100, first_x 10
  // and count 60, pixels 10 to 59 are converted and those on both sides are set to 0.
  const auto first = static_cast<size_t>(std::clamp(line.first_x, 0, image_.width));
  const auto end = std::max(first, static_cast<size_t>(std::clamp(line.count, 0, image_.width)));
  std::fill_n(row_.begin(), first * pixel_size, uint8_t{0});
  std::fill(row_.begin() + end * pixel_size, row_.end(), uint8_t{0});
  if (first == end) return;

  // A constant line carries a single colour at place 0, while other lines are indexed by pixel.
  // Only one pixel is then converted here and repeated at the end.
  const size_t source = line.constant ? 0 : first;
  const size_t count = line.constant ? 1 : end - first;
  const QdColor *colours = line.colour_line + source;
  const float *alphas = line.alpha_line + source;
  uint8_t *out = row_.data() + first * pixel_size;
  const int red = blue_first_ ? 2 : 0, blue = 2 - red;
  if (image_.pixels == Pixels::alpha) {
    // Alpha is not a brightness, so it goes out without gamma correction, here as well as in the
    // fourth byte below.
    std::transform(alphas, alphas + count, out, colour_byte);
  } else {
    for (size_t i = 0; i < count; ++i) {
      uint8_t *pixel = out + i * pixel_size;
      pixel[red] = gamma_table_[colour_byte(colours[i].r)];
      pixel[1] = gamma_table_[colour_byte(colours[i].g)];
      pixel[blue] = gamma_table_[colour_byte(colours[i].b)];
      if (pixel_size == 4) pixel[3] = colour_byte(alphas[i]);
    }
  }
  if (line.constant) {
    // Each byte is taken from the pixel before it, so the first pixel spreads along the span. This
    // depends on going forwards, as the source of each copy has just been written.
    for (size_t i = pixel_size; i < (end - first) * pixel_size; ++i) out[i] = out[i - pixel_size];
  }
}

bool FileDriver::take_row(const QvScanlineInfo &line) {
  // The pixels of a quantised image come later through take_encoded_row(), so these rows are
  // passed over as a success.
  if (quantised_) return true;
  if (image_.pixels != Pixels::index) {
    convert_colours(line);
    return give_row(line.row);
  }
  const int count = std::clamp(line.count, 0, image_.width);
  const int first = std::clamp(line.first_x, 0, count);
  std::ranges::fill(row_, uint8_t{0});
  // Mapping starts at pixel 0 even if the span begins later, so the places before first_x are
  // cleared afterwards. A constant line is mapped once and its place copied along the row.
  map_row_to_palette(*record_, line.row, line.colour_line, line.constant ? 1 : count, row_.data());
  if (line.constant) std::fill_n(row_.begin(), count, row_[0]);
  std::fill_n(row_.begin(), first, uint8_t{0});
  return give_row(line.row);
}

bool FileDriver::take_encoded_row(const QvScanlineInfo &line) {
  if (!quantised_) return true;
  // The header was put off in begin_image() until the palette is known, so the first encoded row
  // writes it. The palette must have been set by then.
  if (!begun_ && !write_header()) return false;
  std::ranges::fill(row_, uint8_t{0});
  const int end = std::clamp(line.count, 0, image_.width);
  for (int x = std::max(line.first_x, 0); x < end; ++x) {
    // Indices count from the first place of the image's own colours: index 3 with a first_index of
    // 16 gives place 19.
    row_[x] = static_cast<uint8_t>(line.index_line[line.constant ? 0 : x] + line.first_index);
  }
  return give_row(line.row);
}

bool FileDriver::give_row(int row) {
  // Rows may come in any order but are written from 0 upwards. Those already written or outside
  // the image are ignored as a success; a later one waits. If 2, 0, 1 arrive, row 2 is stored, row
  // 0 is written, and row 1 is written with row 2 right behind it.
  if (row < next_row_ || row >= image_.height) return true;
  if (row > next_row_) {
    waiting_.resize(image_.height);
    waiting_[row] = row_;
    return true;
  }
  if (!write_next_row(row_.data())) return false;
  // An empty entry means that the row has not come yet. Moving the pixels out releases their
  // memory once they are written.
  while (next_row_ < static_cast<int>(waiting_.size()) && !waiting_[next_row_].empty()) {
    const vec<uint8_t> pixels = std::move(waiting_[next_row_]);
    if (!write_next_row(pixels.data())) return false;
  }
  return true;
}

bool FileDriver::write_next_row(const uint8_t *pixels) {
  if (failed_) return false;
  // The row number advances even if the write fails, which does not matter because failed_ then
  // blocks all further rows.
  return (write_row(next_row_++, pixels) && out_.ok()) || fail_write("OutputScanline");
}

bool FileDriver::fail_write(const char *callback) {
  // Reports only the first failure of an image, so a full disk does not give one message for each
  // row. The result is constantly false, for use in return expressions.
  if (!failed_) {
    report(Severity::error, "OUTERR_FILE_WRITE", caller(callback),
           std::string(format_->name) + " scanline data", image_.file_name);
  }
  failed_ = true;
  return false;
}

bool FileDriver::end_image() {
  if (begun_) {
    // The list is empty if all rows came in order, so it is brought to full height before it is
    // searched.
    waiting_.resize(image_.height);
    // Counted before the loop below fills the gaps. With a height of 4 and rows 0 and 2 received,
    // next_row_ is 1 and rows 1 and 3 are missing, which gives 2.
    missing_rows_ = static_cast<int>(std::count_if(waiting_.begin() + next_row_, waiting_.end(),
                                                   [](const auto &row) { return row.empty(); }));
    std::ranges::fill(row_, uint8_t{0});
    while (next_row_ < image_.height && !failed_) {
      const vec<uint8_t> pixels = std::move(waiting_[next_row_]);
      // A missing row is written as zeros, so the file still gets its full number of rows.
      write_next_row(pixels.empty() ? row_.data() : pixels.data());
    }
    if (!failed_ && !(close() && out_.ok())) fail_write("Close");
  }
  // Done even after a failure or when no header was written, since the file may be open in those
  // cases too. Errors that show only on closing are caught here.
  if (file_ && !close_written_file(std::move(file_))) fail_write("Close");
  const bool aborted = g_render_state.abort_request != 0;
  // An image that was cut short by an abort request counts as a success, provided that no write
  // failed. Otherwise it must have begun and be complete.
  return !failed_ && (aborted || (begun_ && is_complete()));
}

}  // namespace qv

// A driver set up this way keeps the type userdefined, unlike one made with the file group of
// Qv_Output_Driver(), which is marked as a file driver afterwards. Failures are only reported, not
// returned.
void QV_Setup_BMP_Output_Driver(const char *name) {
  qv::api_entry_check("QV_Setup_BMP_Output_Driver()");
  qv::setup_file_driver(qv::kw_bmp, name);
}

void QV_Setup_GIF_Output_Driver(const char *name) {
  qv::api_entry_check("QV_Setup_GIF_Output_Driver()");
  qv::setup_file_driver(qv::kw_gif, name);
}

void QV_Setup_JPEG_Output_Driver(const char *name) {
  qv::api_entry_check("QV_Setup_JPEG_Output_Driver()");
  qv::setup_file_driver(qv::kw_jpeg, name);
}

void QV_Setup_TARGA_Output_Driver(const char *name) {
  qv::api_entry_check("QV_Setup_TARGA_Output_Driver()");
  qv::setup_file_driver(qv::kw_targa, name);
}

void QV_Setup_TIFF_Output_Driver(const char *name) {
  qv::api_entry_check("QV_Setup_TIFF_Output_Driver()");
  qv::setup_file_driver(qv::kw_tiff, name);
}
