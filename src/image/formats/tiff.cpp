/*
 * Writes and reads TIFF images through libtiff, one row at a time. Both directions use a wrapper
 * that holds the open file and collects the library's messages, which are passed on after the
 * library calls have returned. The writer sets the tags when it opens, writes rows and flushes at
 * the end. The reader turns the tags into a list of channels, each with the sample it comes from
 * and a table from sample values to bytes; reading a row then fetches its scanlines and runs the
 * samples through those tables. Files with separate planes are opened once for each plane that is
 * needed.
 */
#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <utility>

#include <tiffio.h>

#include "core/memory.h"
#include "core/report.h"
#include "image/byte_io.h"
#include "image/file_driver.h"
#include "image/image_reader.h"

namespace qv {
namespace {

// --- calling the library -------------------------------------------------------------------------

/// A file in the library. What that says about it is kept until it has returned, since the host's
/// handler of reports may not do so.
class TiffFile {
 public:
  TiffFile() = default;
  // The library holds this object's address for its handlers, so the object must not be copied
  // while the file is open.
  TiffFile(const TiffFile &) = delete;
  TiffFile &operator=(const TiffFile &) = delete;

  bool open(const std::string &path, const char *mode);
  operator TIFF *() const { return file_.get(); }

  void report_messages();
  void forget_messages() { messages_.clear(); }

 private:
  struct Message {
    bool is_error;
    std::string text;
  };
  struct Closer {
    void operator()(TIFF *file) const { TIFFClose(file); }
  };

  template <bool kIsError>
  static int keep_message(TIFF *, void *self, const char *, const char *format, va_list values);

  // Declared before file_ and so destroyed after it: closing the file may still add messages here.
  std::vector<Message> messages_;
  std::unique_ptr<TIFF, Closer> file_;
};

template <bool kIsError>
int TiffFile::keep_message(TIFF *, void *self, const char *, const char *format, va_list values) {
  // Longer messages are cut to 255 characters.
  char text[256];
  std::vsnprintf(text, sizeof text, format, values);
  // Tags of other programs are no trouble.
  constexpr char kUnknownTag[] = "unknown field with tag";
  // The comparison leaves out the terminating zero, which makes it a test of the beginning,
  // whatever the case of the letters. Errors are kept whatever they say.
  if (kIsError || strncasecmp(text, kUnknownTag, sizeof kUnknownTag - 1) != 0) {
    static_cast<TiffFile *>(self)->messages_.push_back({kIsError, text});
  }
  return 1;  // the library's own handlers need not see it
}

bool TiffFile::open(const std::string &path, const char *mode) {
  TIFFOpenOptions *options = TIFFOpenOptionsAlloc();
  // The handlers belong to this one file and are set before it is opened, so that messages about a
  // failed opening are caught too.
  TIFFOpenOptionsSetErrorHandlerExtR(options, keep_message<true>, this);
  TIFFOpenOptionsSetWarningHandlerExtR(options, keep_message<false>, this);
  file_.reset(TIFFOpenExt(path.c_str(), mode, options));
  TIFFOpenOptionsFree(options);
  return file_ != nullptr;
}

void TiffFile::report_messages() {
  // The list is taken out first, so a message that arrives while report() runs goes to a new list
  // and doesn't disturb this loop.
  for (const auto &[is_error, text] : std::exchange(messages_, {})) {
    if (is_error) {
      report(Severity::error, "ERR_TIFF_ERR_HAND", "QV_TIFF_Error_Handler()", text);
    } else {
      report(Severity::error, "ERR_TIFF_WARN_HAND", "QV_TIFF_Warning_Handler()", text);
    }
  }
}

// --- writing -------------------------------------------------------------------------------------

class TiffDriver : public FileDriver {
 private:
  OptionResult set_option(std::string_view name, const std::string &value) override;
  bool open() override;
  bool write_row(int row, const uint8_t *pixels) override;
  bool close() override;

  void write_tiff_header();
  void write_colour_map();

  uint16_t compression_ = COMPRESSION_LZW;
  TiffFile file_;
};

FileDriver::OptionResult TiffDriver::set_option(std::string_view name, const std::string &value) {
  if (name == "colormaplength") return set_colormap_length(value);
  if (name == "imagedescription") return set_image_description(value);
  if (name != "compression") return OptionResult::unknown;
  if (value == "lzw") {
    compression_ = COMPRESSION_LZW;
  } else if (value == "packbits") {
    compression_ = COMPRESSION_PACKBITS;
  } else if (value == "off") {
    compression_ = COMPRESSION_NONE;
  } else {
    // The former choice of compression stays in force after a bad value.
    return OptionResult::bad_value;
  }
  return OptionResult::taken;
}

bool TiffDriver::open() {
  // The library opens the path for itself, so the driver's own file is given up first.
  close_file();
  const bool opened = file_.open(path(), "w");
  if (opened) write_tiff_header();
  // Comes before the check of the result, so that the library's reason for a failure is told ahead
  // of the general report.
  file_.report_messages();
  if (!opened) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", "QV_TIFF_Initialize()", "TIFF", path());
  }
  return opened;
}

// The order of the tags matters in places: the library takes the length of the colour map from the
// bits per sample, and checks the extra samples against the samples per pixel, so those two must
// be set earlier.
void TiffDriver::write_tiff_header() {
  const Pixels pixels = image().pixels;
  const int samples = image().bytes_per_pixel();
  TIFFSetField(file_, TIFFTAG_IMAGEWIDTH, image().width);
  TIFFSetField(file_, TIFFTAG_IMAGELENGTH, image().height);
  TIFFSetField(file_, TIFFTAG_COMPRESSION, compression_);
  TIFFSetField(file_, TIFFTAG_PHOTOMETRIC,
               pixels == Pixels::index   ? PHOTOMETRIC_PALETTE
               : pixels == Pixels::alpha ? PHOTOMETRIC_MINISBLACK
                                         : PHOTOMETRIC_RGB);
  if (pixels == Pixels::alpha) {
    TIFFSetField(file_, TIFFTAG_MINSAMPLEVALUE, 0);
    TIFFSetField(file_, TIFFTAG_MAXSAMPLEVALUE, 255);
  }
  TIFFSetField(file_, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(file_, TIFFTAG_SAMPLESPERPIXEL, samples);
  TIFFSetField(file_, TIFFTAG_BITSPERSAMPLE, 8);
  TIFFSetField(file_, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);

  const std::time_t now = std::time(nullptr);
  std::tm date = {};
  localtime_r(&now, &date);
  char text[32];
  std::strftime(text, sizeof text, "%m/%d/%Y %H:%M:%S", &date);
  TIFFSetField(file_, TIFFTAG_DATETIME, text);
  TIFFSetField(file_, TIFFTAG_SOFTWARE, "The Quivex rendering library. TIFF Output Driver v1.0.");
  TIFFSetField(file_, TIFFTAG_DOCUMENTNAME, image().file_name.c_str());
  if (!image_description().empty()) {
    TIFFSetField(file_, TIFFTAG_IMAGEDESCRIPTION, image_description().c_str());
  }

  constexpr size_t kStripSize = 8000;
  // Strips hold about 8000 bytes. A row of 1920 bytes gives 4 rows a strip; a row longer than 8000
  // gives 0, which is raised to 1.
  const size_t strip_rows = std::max(kStripSize / image().row_bytes(), size_t{1});
  // The cast is needed because variable arguments aren't converted, and the library fetches 32
  // bits for this tag.
  TIFFSetField(file_, TIFFTAG_ROWSPERSTRIP, static_cast<uint32_t>(strip_rows));
  if (pixels == Pixels::index) write_colour_map();
  if (pixels == Pixels::rgba) {
    // Associated alpha means that the colours are already multiplied by it. It is also the one
    // kind that the reader accepts as alpha.
    const uint16_t alpha = EXTRASAMPLE_ASSOCALPHA;
    TIFFSetField(file_, TIFFTAG_EXTRASAMPLES, 1, &alpha);
  }
}

// The tag takes three arrays of 256 entries for 8-bit samples, so the map is filled whole,
// whatever the palette's size. The library copies the arrays, which may therefore be local.
void TiffDriver::write_colour_map() {
  std::array<std::array<uint16_t, 256>, 3> map;
  for (int i = 0; i < 256; ++i) {
    for (int c = 0; c < 3; ++c) map[c][i] = palette().colours[i][c] * 257;  // 255 becomes 65535
  }
  TIFFSetField(file_, TIFFTAG_COLORMAP, map[0].data(), map[1].data(), map[2].data());
}

bool TiffDriver::write_row(int row, const uint8_t *pixels) {
  const bool written = TIFFWriteScanline(file_, const_cast<uint8_t *>(pixels), row, 0) >= 0;
  file_.report_messages();
  return written;
}

bool TiffDriver::close() {
  // Flushing here is what makes a late failure visible, since TIFFClose(), which runs when file_
  // is destroyed, returns nothing.
  const bool written = TIFFFlush(file_) != 0;
  file_.report_messages();
  return written;
}

// --- reading -------------------------------------------------------------------------------------

class TiffReader : public ImageReader {
 private:
  /// Where a channel of the image comes from.
  struct Channel {
    int sample;          ///< of the file's pixels
    // It has one entry for each possible value, so 2 to the power of bits_, and needs no range
    // check when looked up.
    vec<uint8_t> bytes;  ///< for each value of the sample
  };
  /// The samples of a file whose channels lie in separate planes. Each plane has the file open for
  /// itself: the library would unpack a strip from its beginning after every change of planes.
  struct Plane {
    TiffFile file;
    vec<uint8_t> row;
  };

  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool read_tiff_header(const std::string &path);
  bool choose_channels(uint16_t photometric);
  bool open_planes(const std::string &path);
  vec<uint8_t> grey_levels(bool min_is_white) const;
  bool add_palette_channels();
  void setorientation();
  void convert(const Channel &channel, uint8_t *out) const;

  // The library leaves the variable alone when the tag is absent, so the default survives. T must
  // be the exact type that the library stores for the tag, because it writes through an untyped
  // pointer.
  template <class T>
  T field(uint32_t tag, T if_absent) const {
    TIFFGetField(planes_[0].file, tag, &if_absent);
    return if_absent;
  }

  // The first one also serves files whose samples lie together, and it is the one that the tags
  // are read from.
  std::array<Plane, 4> planes_;
  int plane_count_ = 1;
  int bits_ = 0;
  // Samples per pixel in the file at first; open_planes() makes it 1 for separate planes, after
  // which it is the step from pixel to pixel within a row.
  int samples_ = 0;
  std::vector<Channel> channels_;
};

bool TiffReader::open(File file, const std::string &path) {
  // The library needs the path and opens the file itself.
  file.reset();
  TiffFile &tiff = planes_[0].file;
  const bool opened = tiff.open(path, "r");
  tiff.report_messages();
  if (!opened) {
    report(Severity::error, "ERR_FILE_OPEN_READ", "Read_TIFF_Header()", "TIFF", path);
    return false;
  }
  const bool read = read_tiff_header(path);
  tiff.report_messages();
  return read;
}

bool TiffReader::read_tiff_header(const std::string &path) {
  const char *caller = "Read_TIFF_Header()";
  bits_ = field<uint16_t>(TIFFTAG_BITSPERSAMPLE, 1);
  if (bits_ != 1 && bits_ != 2 && bits_ != 4 && bits_ != 8 && bits_ != 16) {
    report(Severity::error, "ERR_TIFF_BAD_BITS", caller, bits_);
    return false;
  }
  samples_ = field<uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1);
  if (samples_ != 1 && samples_ != 3 && samples_ != 4) {
    report(Severity::error, "ERR_TIFF_BAD_CHAN", caller, samples_);
    return false;
  }
  if (!accept_size(caller, field<uint32_t>(TIFFTAG_IMAGEWIDTH, 0),
                   field<uint32_t>(TIFFTAG_IMAGELENGTH, 0))) {
    return false;
  }

  // Stands for a missing tag, which is then settled by the number of samples and reported, without
  // giving up the file.
  constexpr uint16_t kNone = 0xFFFF;
  uint16_t photometric = field<uint16_t>(TIFFTAG_PHOTOMETRIC, kNone);
  if (photometric == kNone) {
    photometric = samples_ == 1 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB;
    report(Severity::error, "ERR_TIFF_PHOTOM2", caller, samples_ == 1 ? "min-is-black" : "RGB");
  }
  const bool is_jpeg = field<uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE) == COMPRESSION_JPEG;
  if (photometric == PHOTOMETRIC_YCBCR && is_jpeg) {
    // Makes the library convert the pixels to RGB. It has to come before open_planes() asks for
    // the scanline size, which can depend on this mode.
    TIFFSetField(planes_[0].file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    photometric = PHOTOMETRIC_RGB;
  }
  if (!choose_channels(photometric)) return false;
  setorientation();
  return open_planes(path);
}

bool TiffReader::choose_channels(uint16_t photometric) {
  const char *caller = "Read_TIFF_Header()";
  switch (photometric) {
    case PHOTOMETRIC_MINISWHITE:
    case PHOTOMETRIC_MINISBLACK:
      if (samples_ > 1) {
        report(Severity::error, "ERR_TIFF_IS_BW", caller);
        return false;
      }
      channels_.push_back({0, grey_levels(photometric == PHOTOMETRIC_MINISWHITE)});
      break;
    case PHOTOMETRIC_PALETTE:
      if (!add_palette_channels()) return false;
      break;
    case PHOTOMETRIC_RGB: {
      if (samples_ == 1) {
        report(Severity::error, "ERR_TIFF_IS_COLOR", caller);
        return false;
      }
      uint16_t extra_count = 0;
      const uint16_t *extra = nullptr;
      TIFFGetFieldDefaulted(planes_[0].file, TIFFTAG_EXTRASAMPLES, &extra_count, &extra);
      // A fourth sample counts as alpha only if the file says that the colours are multiplied by
      // it. Otherwise three channels are made and the fourth sample is passed over. The count is
      // checked before extra is read.
      const bool has_alpha =
          samples_ == 4 && extra_count == 1 && extra[0] == EXTRASAMPLE_ASSOCALPHA;
      for (int i = 0; i < (has_alpha ? 4 : 3); ++i) channels_.push_back({i, grey_levels(false)});
      break;
    }
    default:
      report(Severity::error, "ERR_TIFF_PHOTOM", caller, photometric);
      return false;
  }
  info_.channels = static_cast<int>(channels_.size());
  return true;
}

/// The range of values that the file states, spread over 0 to 255.
vec<uint8_t> TiffReader::grey_levels(bool min_is_white) const {
  const int count = 1 << bits_;
  int min = field<uint16_t>(TIFFTAG_MINSAMPLEVALUE, 0);
  int max = field<uint16_t>(TIFFTAG_MAXSAMPLEVALUE, static_cast<uint16_t>(count - 1));
  // An empty or reversed range would divide by zero below, so it is replaced by the full one.
  if (max <= min) {
    min = 0;
    max = count - 1;
  }
  vec<uint8_t> levels(count);
  for (int value = 0; value < count; ++value) {
    // With 4 bits and the full range, value 5 gives 5 * 255 / 15 = 85, or 170 if the minimum is
    // white. Values outside the stated range take the level of its nearer end.
    const int level = std::clamp(value, min, max);
    levels[value] =
        static_cast<uint8_t>((min_is_white ? max - level : level - min) * 255 / (max - min));
  }
  return levels;
}

bool TiffReader::add_palette_channels() {
  const uint16_t *map[3] = {};
  if (!TIFFGetField(planes_[0].file, TIFFTAG_COLORMAP, &map[0], &map[1], &map[2])) {
    report(Severity::error, "ERR_TIFF_CLRMAP_TAG", "Read_TIFF_Header()");
    return false;
  }
  const int count = 1 << bits_;
  // Some files keep 8-bit colours in the 16-bit entries. If no entry in the three maps exceeds
  // 255, the values are taken as bytes, with a warning.
  const bool is_16_bit = std::ranges::any_of(map, [&](const uint16_t *values) {
    return std::any_of(values, values + count, [](uint16_t value) { return value > 255; });
  });
  if (!is_16_bit) report(Severity::warning, "ERR_TIFF_COLRMAP", "checkcmap()");
  for (const uint16_t *values : map) {
    // The three channels share sample 0, the index, and differ in their tables.
    Channel channel = {0, vec<uint8_t>(count)};
    std::transform(values, values + count, channel.bytes.begin(), [&](uint16_t value) {
      // Undoes the factor 257 of write_colour_map(): 128 was stored as 32896, and 32896 * 256 /
      // 65535 is 128 again. 65535 gives 256, hence the limit.
      return static_cast<uint8_t>(is_16_bit ? std::min(value * 256 / 65535, 255) : value);
    });
    channels_.push_back(std::move(channel));
  }
  return true;
}

// Only the order of the rows is followed. Orientations that mirror or turn the image are reported
// and then read as if their first column were on the left. Bottom-left takes the default branch,
// without a warning.
void TiffReader::setorientation() {
  const int orientation = field<uint16_t>(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
  info_.bottom_up = false;
  switch (orientation) {
    case ORIENTATION_TOPLEFT:
      break;
    case ORIENTATION_TOPRIGHT:
    case ORIENTATION_LEFTTOP:
    case ORIENTATION_RIGHTTOP:
      report(Severity::warning, "ERR_TIFF_TOP_LEFT", "setorientation()");
      break;
    case ORIENTATION_BOTRIGHT:
    case ORIENTATION_RIGHTBOT:
    case ORIENTATION_LEFTBOT:
      report(Severity::warning, "ERR_TIFF_BOT_LEFT", "setorientation()");
      [[fallthrough]];
    default:
      info_.bottom_up = true;
  }
}

bool TiffReader::open_planes(const std::string &path) {
  const bool separate =
      samples_ > 1 &&
      field<uint16_t>(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_SEPARATE;
  // Planes are opened up to the last one that a channel uses, so a fourth sample that isn't alpha
  // costs nothing.
  if (separate) plane_count_ = channels_.back().sample + 1;
  const size_t samples = separate ? 1 : samples_;
  // Rounded up to whole bytes: 10 pixels of one bit take (10 + 7) / 8 = 2.
  const size_t row_size = (info_.width * samples * bits_ + 7) / 8;
  for (int i = 0; i < plane_count_; ++i) {
    auto &[file, row] = planes_[i];
    if (i > 0) {
      if (!file.open(path, "r")) return false;
      file.forget_messages();  // the first plane's file has told them
    }
    // The buffer must hold what the library writes as well as what convert() reads, so the larger
    // size counts.
    row.resize(std::max(row_size, static_cast<size_t>(TIFFScanlineSize64(file))));
  }
  // This must come last, as the row size and the choice of planes rest on the file's own number.
  if (separate) samples_ = 1;
  return true;
}

bool TiffReader::read_row(const PixelRow &row) {
  for (int i = 0; i < plane_count_; ++i) {
    auto &[file, bytes] = planes_[i];
    const bool read =
        TIFFReadScanline(file, bytes.data(), rows_read(), static_cast<uint16_t>(i)) >= 0;
    file.report_messages();
    if (!read) return false;
  }
  // The order matches that of channels_: a grey image fills red alone, and alpha is written only
  // for a fourth channel.
  uint8_t *const outs[] = {row.red, row.green, row.blue, row.alpha};
  for (size_t i = 0; i < channels_.size(); ++i) convert(channels_[i], outs[i]);
  return true;
}

void TiffReader::convert(const Channel &channel, uint8_t *out) const {
  const bool separate = plane_count_ > 1;
  const uint8_t *row = planes_[separate ? channel.sample : 0].row.data();
  const uint8_t *const bytes = channel.bytes.data();
  const size_t width = info_.width, step = samples_;
  // Counts samples, not bytes. With three samples together, channel 1 reads samples 1, 4, 7 and so
  // on; in a plane of its own it reads 0, 1, 2.
  size_t sample = separate ? 0 : channel.sample;
  if (bits_ == 8) {
    for (size_t x = 0; x < width; ++x, sample += step) out[x] = bytes[row[sample]];
  } else if (bits_ == 16) {
    for (size_t x = 0; x < width; ++x, sample += step) {
      uint16_t value;
      // Copied because a buffer of bytes is read as 16-bit values; the library has already put
      // them in the machine's byte order.
      std::memcpy(&value, row + 2 * sample, sizeof value);
      out[x] = bytes[value];
    }
  } else {
    for (size_t x = 0, bits = bits_; x < width; ++x, sample += step) {
      out[x] = bytes[packed_pixel(row, sample, bits)];
    }
  }
}

}  // namespace

std::unique_ptr<FileDriver> make_tiff_driver() {
  return std::make_unique<TiffDriver>();
}
std::unique_ptr<ImageReader> make_tiff_reader() {
  return std::make_unique<TiffReader>();
}

}  // namespace qv
