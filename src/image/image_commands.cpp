// Image files for the host, row by row and without a render.
#include <memory>
#include <string>
#include <utility>

#include "core/abortable.h"
#include "core/args.h"
#include "core/library.h"
#include "core/memory.h"
#include "core/report.h"
#include "image/device.h"
#include "image/image_reader.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr uint16_t kMark = 0x55aa;  // of a record that a command has set up

/// What both commands begin with: a keyword, or null after a report.
QdToken read_command(Args &args, QdToken command) {
  api_entry_check(args.caller());
  if (is_rendering()) {
    report(Severity::error, "ERR_IMG_INVALID", args.caller());
    return nullptr;
  }
  const QdToken keyword = check_token(args.caller(), command);
  // Set before the command is carried out, so that refuse_command() can name the keyword.
  args.set_keyword(keyword);
  return keyword;
}

bool refuse_command(const Args &args) {
  report(Severity::error, "ERR_BAD_TOKEN", args.caller(), args.keyword());
  return false;
}

/// Counts a row; false after a report when there are no more.
bool advance(const Args &args, int height, QdShort &row) {
  // Rows start at -1, so the first call gives 0. With a height of 10, row 9 is the last, and a
  // further call leaves it at 9.
  if (row + 1 < height) {
    ++row;
    return true;
  }
  report(Severity::error, "ERR_IMAGE_BAD_SLNUM", args.caller(), height);
  return false;
}

// --- loading -------------------------------------------------------------------------------------

/// What a record's `file` points to, and with it the memory that the record shows.
struct LoadedImage {
  std::string path;
  std::unique_ptr<ImageReader> reader;
  vec<uint8_t> planes;
};

void close_image(QdImageLoadInfo &info) {
  // Takes the memory back from the record and frees it at the end of the function, so the pointers
  // into it are cleared as well. With a null file nothing is freed, which makes a second call
  // harmless.
  const std::unique_ptr<LoadedImage> image(static_cast<LoadedImage *>(info.file));
  info.file = nullptr;
  info.path = nullptr;
  info.red = info.green = info.blue = info.alpha = nullptr;
}

bool read_header(Args &args, const char *path_variable, QdImageLoadInfo &info) {
  // What the record held before is not looked at, so it may come uninitialised. After a failure
  // further down it stays zeroed and without the mark.
  info = {};
  QdToken type;
  const char *name;
  if (!args.parse_token_list(
          type, {qk_tiff, qk_gif, qk_dgprle, qk_targa, qk_jpeg, qk_bmp, qk_flic, qk_iff}) ||
      !args.parse_filename(false, name) || !args.end_list()) {
    return false;
  }
  auto image = std::make_unique<LoadedImage>();
  File file = open_file(name, "rb", false, path_variable, &image->path);
  if (!file) {
    report(Severity::error, "ERR_FILE_OPEN_READ", args.caller(), "image", name);
    return false;
  }
  release(file.get());  // the host reads it with further commands
  const Code code = image_type_code(type);
  image->reader = ImageReader::read_image_header(code, name, std::move(file), image->path, 1, true);
  if (!image->reader) return false;

  const ImageInfo &header = image->reader->info();
  const size_t width = header.width;
  // There are four planes whatever the number of channels, so the record's pointers can all be
  // set.
  image->planes.resize(4 * width);
  info.width = static_cast<QdShort>(header.width);
  info.height = static_cast<QdShort>(header.height);
  info.channels = static_cast<QdShort>(header.channels);
  info.rows_bottom_up = header.bottom_up;
  info.red = image->planes.data();
  info.green = info.red + width;
  info.blue = info.green + width;
  info.alpha = info.blue + width;
  info.path = image->path.c_str();
  info.file_type = static_cast<QdShort>(code);
  // One before the first row, as advance() counts up before a row is read.
  info.current_row = -1;
  info.mark = kMark;
  // From here the record owns the image, until close_image() takes it back. Nothing after this can
  // fail.
  info.file = image.release();
  return true;
}

bool read_scanline(Args &args, QdImageLoadInfo &info) {
  // The mark outlives close_image(), so the file is checked as well: a closed record has the one
  // without the other.
  if (info.mark != kMark || !info.file) {
    report(Severity::error, "ERR_IMAGE_STRUCT_BAD1", args.caller());
    return false;
  }
  ImageReader &reader = *static_cast<LoadedImage *>(info.file)->reader;
  // The steps run in this order and stop at the first that fails. A failure of any of them,
  // including a request past the last row, closes the image.
  const bool read = args.end_list() && advance(args, reader.info().height, info.current_row) &&
                    reader.read_image_row({info.red, info.green, info.blue, info.alpha});
  if (!read) close_image(info);
  return read;
}

bool load_image(Args &args, const char *path_variable, QdToken command, QdImageLoadInfo &info) {
  switch (keyword_of(read_command(args, command))) {
    // Nothing is reported here, because read_command() has done so before it returned null.
    case kw_000_FIRST_KEYWORD:
      return false;
    case kw_readheader:
      return read_header(args, path_variable, info);
    case kw_readscanline:
      return read_scanline(args, info);
    case kw_close:
      if (info.mark != kMark) {
        report(Severity::error, "ERR_IMAGE_STRUCT_BAD1", args.caller());
        return false;
      }
      // The image is closed before the rest of the arguments is checked, so a wrong list doesn't
      // keep its memory.
      close_image(info);
      return args.end_list();
    default:
      return refuse_command(args);
  }
}

// --- saving --------------------------------------------------------------------------------------

/// The image that the output device is taking. There is one device: another image, or a render,
/// takes it away from an image that was not closed.
class SavedImage : public Abortable {
 public:
  // A record is recognised by the address of its line. The test for null keeps a closed record
  // from matching when no image is open.
  bool is(const QdImageSaveInfo &info) const { return info.line && info.line == line_; }
  bool is_open() const { return is_saving_image() && !aborted_; }

  /// False after a report.
  bool open(const QdImageSaveInfo &info) {
    line_ = info.line;
    row_ = ImageRow(info.width);
    aborted_ = false;
    begin();
    const SizeRules size(info.width, info.height);
    // The device is released before it is opened again for this image, whoever had it.
    close_output_device();
    start_render_state(size.decide(), tok::DEBUG, false);
    return open_output_device(g_scene->opt, size);
  }
  void put_out(int row, const QvRgba *line) {
    for (size_t x = 0; x < row_.alphas.size(); ++x) row_.set(static_cast<int>(x), line[x]);
    output_row(row, row_);
  }
  /// False when the image has not reached all of its files.
  bool close() {
    end();
    // The record no longer matches from here on, even if the closing fails.
    line_ = nullptr;
    // The device has gone to something else in the meantime, so it must not be closed here.
    if (!is_saving_image()) return false;
    const bool flushed = flush_output_device();
    // Closing stands first in the expression so that it happens even when the flush has failed.
    return close_output_device() && flushed && !aborted_;
  }
  // Only sets a flag: is_open() then refuses further rows, and close() answers false.
  void abort() override { aborted_ = true; }

 private:
  const QvRgba *line_ = nullptr;  ///< of the record that the host has
  ImageRow row_;
  bool aborted_ = false;
};
SavedImage g_saved_image;

/// False when the image has not reached all of its files.
bool end_image(QdImageSaveInfo &info) {
  // This has to come before the line is cleared, since is() compares it. A record that doesn't
  // have the device must leave it alone.
  const bool written = !g_saved_image.is(info) || g_saved_image.close();
  // The byte planes lie in the same block, so freeing the line frees them too.
  const std::unique_ptr<QvRgba[]> line(std::exchange(info.line, nullptr));
  info.red = info.green = info.blue = info.alpha = nullptr;
  return written;
}

/// Corrects the settings that have a usual value; false after a report for the others.
bool check_image(const Args &args, QdImageSaveInfo &info) {
  constexpr int kMinSide = 2, kMaxSide = 8192;
  if (info.orientation != 0 && info.orientation != 1) {
    report(Severity::error, "ERR_IMGSAV_BADORI", args.caller());
    info.orientation = 0;
  }
  if (info.channels < 1 || info.channels > 4) {
    report(Severity::error, "ERR_IMGSAV_BADZ", args.caller());
    info.channels = 1;
  }
  if (info.width < kMinSide || info.width > kMaxSide) {
    report(Severity::error, "ERR_IMGSAV_BADX", args.caller());
    return false;
  }
  if (info.height < kMinSide || info.height > kMaxSide) {
    report(Severity::error, "ERR_IMGSAV_BADY", args.caller());
    return false;
  }
  return true;
}

bool write_header(Args &args, QdImageSaveInfo &info) {
  // Cleared before anything can fail, so a refused header leaves a record that write_scanline()
  // won't accept.
  info.red = info.green = info.blue = info.alpha = nullptr;
  info.line = nullptr;
  info.mark = 0;
  if (!args.end_list() || !check_image(args, info)) return false;

  // The line of colours, and behind it the planes of bytes.
  const size_t width = info.width;
  // The four planes are rounded up to whole elements. If QvRgba has 16 bytes, a width of 101 needs
  // 404 bytes, and (404 + 15) / 16 = 26 elements behind the 101 of the line. The record owns the
  // block until end_image().
  info.line = std::make_unique<QvRgba[]>(width + (4 * width + sizeof(QvRgba) - 1) / sizeof(QvRgba))
                  .release();
  info.red = reinterpret_cast<uint8_t *>(info.line + width);
  info.green = info.red + width;
  info.blue = info.green + width;
  info.alpha = info.blue + width;
  info.current_row = -1;
  info.mark = kMark;

  // The line must exist by now, as open() remembers its address.
  if (g_saved_image.open(info)) return true;
  end_image(info);
  return false;
}

void fill_line(const QdImageSaveInfo &info) {
  constexpr float kUnit = 0.003921569f;  // 1 / 255
  for (int x = 0; x < info.width; ++x) {
    // Channels that the host doesn't supply become 0 for green and blue and 1, opaque, for alpha.
    // Red is always taken from the host's bytes.
    info.line[x] = {static_cast<float>(info.red[x]) * kUnit,
                    info.channels >= 2 ? static_cast<float>(info.green[x]) * kUnit : 0,
                    info.channels >= 3 ? static_cast<float>(info.blue[x]) * kUnit : 0,
                    info.channels >= 4 ? static_cast<float>(info.alpha[x]) * kUnit : 1};
  }
}

bool write_scanline(Args &args, QdImageSaveInfo &info) {
  // The record must be marked, be the one that has the device, and not have been aborted. An image
  // that lost the device to another fails the second test.
  if (info.mark != kMark || !g_saved_image.is(info) || !g_saved_image.is_open()) {
    report(Severity::error, "ERR_IMAGE_STRUCT_BAD2", args.caller());
    return false;
  }
  if (!args.end_list() || !advance(args, info.height, info.current_row)) {
    // A row too many or a wrong argument list ends the whole image, and its memory goes with it.
    end_image(info);
    return false;
  }
  fill_line(info);
  // Orientation 0 starts at the bottom: with a height of 10, the first row given is put out as row
  // 9. Orientation 1 starts at the top.
  const int row = info.orientation == 0 ? info.height - 1 - info.current_row : info.current_row;
  g_saved_image.put_out(row, info.line);
  return true;
}

bool save_image(Args &args, QdToken command, QdImageSaveInfo &info) {
  switch (keyword_of(read_command(args, command))) {
    case kw_000_FIRST_KEYWORD:
      return false;
    case kw_writeheader:
      return write_header(args, info);
    case kw_writescanline:
      return write_scanline(args, info);
    case kw_close:
      if (info.mark != kMark) {
        report(Severity::error, "ERR_IMAGE_STRUCT_BAD2", args.caller());
        return false;
      }
      // The image is ended first, so its memory is freed even if the argument list is wrong.
      // Closing twice is accepted, because the mark stays and the line is null by then.
      return end_image(info) && args.end_list();
    default:
      return refuse_command(args);
  }
}

}  // namespace
}  // namespace qv

// The status is 1 before the command begins and turns 0 only on success, so it reads as a failure
// if the call is left early.
void Qv_Image_Load(QdImageLoadInfo *image, const char *path_variable, QdInt *status,
                   QdToken command, ...) {
  COMMAND_ARGS(args, "Qv_Image_Load()", command);
  *status = 1;
  *status = !qv::load_image(args, path_variable, command, *image);
}

// The status works as in Qv_Image_Load(). After a close, 1 can also mean that the image didn't
// reach all of its files.
void Qv_Image_Save(QdImageSaveInfo *image, QdInt *status, QdToken command, ...) {
  COMMAND_ARGS(args, "Qv_Image_Save()", command);
  *status = 1;
  *status = !qv::save_image(args, command, *image);
}
