/*
 * Writes and reads JPEG pictures through libjpeg. A shared wrapper holds the library's record and
 * turns its errors into a false result: each batch of library calls runs as a lambda inside
 * call(), and an error jumps back there. The first failure destroys the record, and later batches
 * do nothing. The driver starts compressing on opening, hands on single rows and finishes only
 * complete pictures. The reader takes the header, has the size checked, starts decompression and
 * then delivers one row per call.
 */
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <type_traits>

#include <jerror.h>
#include <jpeglib.h>

#include "core/memory.h"
#include "core/report.h"
#include "image/file_driver.h"
#include "image/image_reader.h"

namespace qv {
namespace {

// --- calling the library -------------------------------------------------------------------------

/// One image in the library, being written or read. `Codec` is the library's record of it.
template <class Codec>
class JpegCodec : public Codec {
 public:
  // The record starts as zeros, so jpeg_destroy() finds nothing to free if the library has not
  // created the image yet.
  JpegCodec() : Codec() {
    // Has to be in place before the library creates the image, as that can already fail.
    this->err = jpeg_std_error(&errors_);
    errors_.error_exit = [](j_common_ptr codec) {
      // The text does more than inform: a failure that is not empty tells call() that the image is
      // lost.
      codec->err->format_message(codec, errors(codec).failure);
      std::longjmp(errors(codec).exit, 1);
    };
    errors_.output_message = [](j_common_ptr codec) {
      // A later warning replaces an earlier one, so call() reports the last of its batch.
      codec->err->format_message(codec, errors(codec).warning);
    };
  }
  ~JpegCodec() { close(); }
  // err points at the errors_ of this very object, and in a copy it would still point there.
  JpegCodec(const JpegCodec &) = delete;
  JpegCodec &operator=(const JpegCodec &) = delete;

  File file;                     ///< that an image is read from
  bool failure_is_fatal = true;  ///< else it is for the caller to report

  void close() {
    // jpeg_destroy() may run twice on a record, so the destructor can follow a failure that has
    // closed the image already.
    jpeg_destroy(reinterpret_cast<j_common_ptr>(this));
    file.reset();
  }

  /// Runs calls to the library. An error jumps out of them, so they may hold no objects that need
  /// a destructor. Then the image is closed, and after the report the result is false. Later calls
  /// fail quietly.
  template <class Calls>
  bool call(Calls calls) {
    static_assert(std::is_trivially_destructible_v<Calls>);
    if (errors_.failure[0]) return false;
    errors_.warning[0] = '\0';
    const bool done = run(calls);
    if (errors_.warning[0]) {
      report(Severity::error, "ERR_JPEG_ERR_HAND", "JPEG_Output_Message()", errors_.warning);
    }
    if (!done) fail();
    // Only a local is read here, because fail() may have led to the end of this object.
    return done;
  }

 private:
  struct Errors : jpeg_error_mgr {
    std::jmp_buf exit;
    char failure[JMSG_LENGTH_MAX] = "";
    char warning[JMSG_LENGTH_MAX] = "";
  };
  // err is set to errors_ in the constructor, so the cast back to the derived type holds.
  static Errors &errors(j_common_ptr codec) { return static_cast<Errors &>(*codec->err); }

  template <class Calls>
  bool run(Calls &calls) {
    // The function that calls setjmp() must still be running when the library jumps, so the calls
    // are made from here.
    if (setjmp(errors_.exit) != 0) return false;
    calls();
    return true;
  }

  void fail() {
    close();
    if (!failure_is_fatal) return;
    // A fatal report closes the output devices, and this object with them.
    const auto message = std::to_array(errors_.failure);
    if constexpr (std::is_same_v<Codec, jpeg_compress_struct>) {
      report(Severity::fatal, "FATAL_JPEG_WRITE", "JPEG_Error_Exit()", message.data());
    } else {
      report(Severity::fatal, "FATAL_JPEG_READ", "JPEG_Error_Exit()", message.data());
    }
  }

  Errors errors_;
};

// --- writing -------------------------------------------------------------------------------------

class JpegDriver : public FileDriver {
 public:
  JpegDriver() { has_alpha_ = false; }

 private:
  OptionResult set_option(std::string_view name, const std::string &value) override;
  bool open() override;
  bool write_row(int row, const uint8_t *pixels) override;
  bool close() override;

  void write_comment(std::string_view text);

  int quality_ = 75;
  JpegCodec<jpeg_compress_struct> codec_;
};

FileDriver::OptionResult JpegDriver::set_option(std::string_view name, const std::string &value) {
  if (name == "imagedescription") return set_image_description(value);
  if (name != "imagequality") return OptionResult::unknown;
  char *end = nullptr;
  const long quality = std::strtol(value.c_str(), &end, 10);
  // strtol() stops at the first character that it cannot use, so "80x" is refused. An empty value
  // would pass that test and is checked on its own.
  if (value.empty() || *end != '\0') return OptionResult::bad_value;
  // Numbers out of range are accepted and moved to the nearest limit: -5 becomes 0 and 250 becomes
  // 100.
  quality_ = static_cast<int>(std::clamp(quality, 0L, 100L));
  return OptionResult::taken;
}

bool JpegDriver::open() {
  if (std::max(image().width, image().height) > JPEG_MAX_DIMENSION) {
    report(Severity::error, "ERR_OD_SIZE", "QV_JPEG_Initialize()", image().width, image().height,
           "JPEG");
    return false;
  }
  return codec_.call([this] {
    const bool grey = image().pixels == Pixels::alpha;
    // The library needs this order. jpeg_set_defaults() goes by the input colour space and would
    // undo a quality set before it; markers belong between the start and the first row.
    jpeg_create_compress(&codec_);
    jpeg_stdio_dest(&codec_, stream());
    codec_.image_width = image().width;
    codec_.image_height = image().height;
    codec_.input_components = image().bytes_per_pixel();
    codec_.in_color_space = grey ? JCS_GRAYSCALE : JCS_RGB;
    jpeg_set_defaults(&codec_);
    jpeg_set_quality(&codec_, quality_, TRUE);
    jpeg_start_compress(&codec_, TRUE);
    write_comment(image_description());
  });
}

/// In as many markers as it needs.
void JpegDriver::write_comment(std::string_view text) {
  // The 16-bit length of a marker counts its own two bytes, which leaves 65533 for text. 70000
  // bytes become markers of 65533 and 4467; an empty text writes none.
  constexpr size_t kMaxMarker = 65533;
  for (; !text.empty(); text.remove_prefix(std::min(kMaxMarker, text.size()))) {
    jpeg_write_marker(&codec_, JPEG_COM, reinterpret_cast<const JOCTET *>(text.data()),
                      static_cast<unsigned>(std::min(kMaxMarker, text.size())));
  }
}

bool JpegDriver::write_row(int, const uint8_t *pixels) {
  if (!is_complete()) return true;
  return codec_.call([&] {
    // The library's row type is not const, but compressing only reads the samples.
    auto *row = const_cast<JSAMPROW>(pixels);
    jpeg_write_scanlines(&codec_, &row, 1);
  });
}

/// An image that lacks rows stays without its end.
bool JpegDriver::close() {
  // jpeg_finish_compress() treats missing rows as an error, so it is left out for an incomplete
  // image, which still counts as closed.
  return !is_complete() || codec_.call([this] { jpeg_finish_compress(&codec_); });
}

// --- reading -------------------------------------------------------------------------------------

class JpegReader : public ImageReader {
 private:
  /// Of a picture in several passes. A few bytes can ask for gigabytes of them; such a file ends
  /// too early.
  struct Passes : jpeg_progress_mgr {
    uint64_t max_pixels;
  };

  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;
  void limit_passes();

  // Stands before codec_, which can point to it, and so is destroyed after it.
  Passes passes_ = {};
  JpegCodec<jpeg_decompress_struct> codec_;
  vec<uint8_t> row_;
};

bool JpegReader::open(File file, const std::string &) {
  const char *caller = "Read_JPEG_Header()";
  if (!file) {
    report(Severity::error, "ERR_JPEG_NULL_FP", caller);
    return false;
  }
  codec_.file = std::move(file);
  // Set before the first call, since that one can fail already.
  codec_.failure_is_fatal = damage_is_fatal();
  const bool has_header = codec_.call([this] {
    jpeg_create_decompress(&codec_);
    jpeg_stdio_src(&codec_, codec_.file.get());
    jpeg_read_header(&codec_, TRUE);
  });
  // The size is checked between the two calls, before jpeg_start_decompress() allocates its
  // working buffers.
  if (!has_header || !accept_size(caller, codec_.image_width, codec_.image_height) ||
      !codec_.call([this] {
        // With several scans jpeg_start_decompress() reads them all before it returns, so the
        // limit must be set first.
        if (jpeg_has_multiple_scans(&codec_)) limit_passes();
        jpeg_start_decompress(&codec_);
      })) {
    return false;
  }
  // The number of components is known only after the start. Four of them still make three
  // channels, but row_ needs room for all four.
  info_.channels = codec_.output_components == 1 ? 1 : 3;
  row_.resize(static_cast<size_t>(info_.width) * codec_.output_components);
  return true;
}

void JpegReader::limit_passes() {
  // A blank picture needs a byte for some 2000 pixels.
  constexpr uint64_t kMaxPixelsPerByte = 8192;
  struct stat status = {};
  fstat(fileno(codec_.file.get()), &status);
  // A file of 1000 bytes may ask for 8192000 pixels: at 1000 by 1000 that allows 8 scans, and the
  // ninth is refused.
  passes_.max_pixels = kMaxPixelsPerByte * status.st_size;
  passes_.progress_monitor = [](j_common_ptr common) {
    const auto *codec = reinterpret_cast<j_decompress_ptr>(common);
    const uint64_t pixels = uint64_t{codec->image_width} * codec->image_height;
    if (pixels * codec->input_scan_number > static_cast<Passes *>(codec->progress)->max_pixels) {
      // Leaves through error_exit, and so through call(), like an error of the library itself.
      ERREXIT(common, JERR_INPUT_EOF);
    }
  };
  // jpeg_create_decompress() clears the record, so this can be set only after it.
  codec_.progress = &passes_;
}

bool JpegReader::read_row(const PixelRow &row) {
  const bool read = codec_.call([this] {
    JSAMPROW pixels = row_.data();
    jpeg_read_scanlines(&codec_, &pixels, 1);
  });
  if (!read) return false;

  const size_t width = info_.width;
  const auto [red, green, blue, alpha] = row;
  const uint8_t *pixel = row_.data();
  // A grey picture fills red alone, which goes with info_.channels being 1.
  switch (codec_.output_components) {
    case 1:
      std::copy_n(pixel, width, red);
      break;
    case 4:
      // Inks, stored as the light that they leave.
      for (size_t x = 0; x < width; ++x, pixel += 4) {
        // The light left by black dims the other three: 200 with 128 gives 100, and a black value
        // of 0 gives 0.
        red[x] = static_cast<uint8_t>(pixel[0] * pixel[3] / 255);
        green[x] = static_cast<uint8_t>(pixel[1] * pixel[3] / 255);
        blue[x] = static_cast<uint8_t>(pixel[2] * pixel[3] / 255);
      }
      break;
    default:
      for (size_t x = 0; x < width; ++x, pixel += 3) {
        red[x] = pixel[0];
        green[x] = pixel[1];
        blue[x] = pixel[2];
      }
  }
  return true;
}

}  // namespace

std::unique_ptr<FileDriver> make_jpeg_driver() {
  return std::make_unique<JpegDriver>();
}
std::unique_ptr<ImageReader> make_jpeg_reader() {
  return std::make_unique<JpegReader>();
}

}  // namespace qv
