/*
 * Packs rows into runs of equal pixels and stretches of different ones, and unpacks them again. A
 * row is stored as a 16-bit byte count followed by its packets, and packets do not cross rows. The
 * writer puts the direction of rows into the second header string, where the reader looks for it.
 * Decoding works on packed_, which read_row() fills from the file, so rows are read in order after
 * DecodeHeader() has succeeded.
 */
#include <algorithm>
#include <cstring>
#include <optional>

#include "core/report.h"
#include "image/file_driver.h"
#include "image/image_reader.h"

namespace qv {
namespace {

constexpr int kMaxSide = 512;
constexpr int kMaxCount = 127;  // pixels of a packet
// The count byte alone tells the kinds apart: 1 to 127 is a run, 128 to 254 a literal packet of 1
// to 127 pixels.
constexpr int kLiteral = 127;   // added to the count of a packet of different pixels

// --- writing -------------------------------------------------------------------------------------

class RleDriver : public FileDriver {
 private:
  OptionResult set_option(std::string_view name, const std::string &value) override;
  bool open() override;
  bool write_row(int row, const uint8_t *pixels) override;

  void write_string(std::string_view text);

  vec<uint8_t> packed_;
};

FileDriver::OptionResult RleDriver::set_option(std::string_view name, const std::string &value) {
  return name == "imagedescription" ? set_image_description(value) : OptionResult::unknown;
}

void RleDriver::write_string(std::string_view text) {
  // The length goes first, in 16 bits, so longer text is cut at 65535 bytes.
  const size_t size = std::min(text.size(), size_t{UINT16_MAX});
  out().u16(static_cast<uint16_t>(size));
  out().text(text, size);
}

bool RleDriver::open() {
  if (image().width > kMaxSide) {
    report(Severity::error, "ERR_RLE_MAX_REZ", "DGPRLE_EncodeHeader()", kMaxSide);
    return false;
  }
  const std::string &description = image_description();
  out().text("**", 2);
  out().u16(2);  // version
  out().u16(static_cast<uint16_t>(image().width));
  out().u16(static_cast<uint16_t>(image().height));
  out().u16(static_cast<uint16_t>(image().bytes_per_pixel()));
  // Strings are known by their position: the creation note, the direction of rows, then the
  // description if there is one. The direction must stay second for the reader to find it.
  out().u16(description.empty() ? 2 : 3);  // strings
  write_string(creation_note("RLE Output Driver v1.0."));
  out().u16(2);
  out().u16(0);  // the top row comes first
  if (!description.empty()) write_string(description);
  return true;
}

bool RleDriver::write_row(int, const uint8_t *pixels) {
  const size_t size = image().bytes_per_pixel();
  const int width = image().width;
  const auto equals_next = [&](int x) {
    return x + 1 < width && std::memcmp(&pixels[x * size], &pixels[(x + 1) * size], size) == 0;
  };
  packed_.clear();
  for (int x = 0; x < width;) {
    int end = x + 1;
    // The pixels A A A B C C become 3 A, 128 B and 2 C. A literal stretch stops before a pixel
    // that equals its successor, so that this pixel can start a run. A last pixel left on its own
    // counts as a run of 1.
    const bool is_run = end == width || equals_next(x);
    if (is_run) {
      while (equals_next(end - 1)) ++end;
    } else {
      while (end < width && !equals_next(end)) ++end;
    }
    while (x < end) {
      // A run of 300 pixels becomes packets of 127, 127 and 46.
      const int count = std::min(end - x, kMaxCount);
      const uint8_t *first = &pixels[x * size];
      packed_.push_back(static_cast<uint8_t>(is_run ? count : count + kLiteral));
      packed_.insert(packed_.end(), first, first + (is_run ? size : count * size));
      x += count;
    }
  }
  // Fits into 16 bits because open() limits the width: at worst, 512 pixels take a count and 4
  // bytes each, 2560 bytes.
  out().u16(static_cast<uint16_t>(packed_.size()));
  out().write(packed_);
  return true;
}

// --- reading -------------------------------------------------------------------------------------

class RleReader : public ImageReader {
 private:
  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool DecodeHeader();
  bool DecodeCCLine(const PixelRow &row);

  std::optional<ByteReader> file_;
  vec<uint8_t> packed_;
};

bool RleReader::open(File file, const std::string &) {
  if (!file) {
    report(Severity::error, "ERR_RLE_INPUT_NULL_FP", "DecodeHeader()");
    return false;
  }
  file_.emplace(std::move(file));
  return DecodeHeader();
}

bool RleReader::DecodeHeader() {
  const char *caller = "DecodeHeader()";
  const int magic = file_->u16();
  const int version = file_->u16();
  const int width = file_->u16();
  const int height = file_->u16();
  const int channels = file_->u16();
  const int strings = file_->u16();
  if (!file_->ok()) {
    report(Severity::error, "ERR_RLE_EOF", caller);
  } else if (magic != ('*' | '*' << 8)) {
    report(Severity::error, "ERR_RLE_NOT_RLE", caller);
  } else if (version < 1 || version > 2) {
    report(Severity::error, "ERR_RLE_BAD_VER", caller);
  } else if (width > kMaxSide || height > kMaxSide || channels < 1 || channels > 4 ||
             !accept_size(width, height)) {
    report(Severity::error, "ERR_RLE_RANGE", caller, kMaxSide);
  } else {
    info_.channels = channels;
    // Stands when the header has fewer than two strings.
    info_.bottom_up = true;
    for (int i = 0; i < strings; ++i) {
      const int size = file_->u16();
      if (i == 1) {
        info_.bottom_up = file_->u16() != 0;  // whatever its size says
      } else {
        file_->skip(size);
      }
    }
    if (file_->ok()) return true;
    report(Severity::error, "ERR_RLE_PREMATURE", caller);
  }
  return false;
}

bool RleReader::read_row(const PixelRow &row) {
  const char *caller = "DecodeCCLine()";
  constexpr int kMaxPacked = 5 * kMaxSide;
  const int size = file_->u16();
  // A larger claim is read up to the limit and then refused below, which bounds the buffer.
  packed_.resize(std::min(size, kMaxPacked));
  if (!file_->read(packed_)) {
    report(Severity::error, "ERR_RLE_EOF", caller);
  } else if (info_.channels == 2) {
    report(Severity::error, "ERR_RLE_BAD_CHAN", caller);
  } else if (size > kMaxPacked || !DecodeCCLine(row)) {
    report(Severity::error, "ERR_RLE_ERR_RD_DATA", caller);
  } else {
    return true;
  }
  return false;
}

/// False when the packets do not make up the row.
bool RleReader::DecodeCCLine(const PixelRow &row) {
  // One channel fills red alone, and three leave alpha untouched. Two do not get here, as
  // read_row() refuses them.
  uint8_t *const planes[] = {row.red, row.green, row.blue, row.alpha};
  const size_t channels = info_.channels;
  std::span<const uint8_t> packed(packed_);
  for (int x = 0; x < info_.width;) {
    if (packed.empty()) return false;
    const bool is_run = packed[0] <= kMaxCount;
    // A byte of 130 announces 3 literal pixels, which take 9 bytes with three channels.
    const int count = is_run ? packed[0] : packed[0] - kLiteral;
    const size_t size = is_run ? channels : count * channels;
    packed = packed.subspan(1);
    // Tested before the copy, so that neither the planes nor the packed bytes are overrun. A count
    // of 0 passes and adds no pixel, but it uses up bytes, so the loop still ends.
    if (count > info_.width - x || size > packed.size()) return false;
    for (size_t c = 0; c < channels; ++c) {
      for (int i = 0; i < count; ++i) planes[c][x + i] = packed[is_run ? c : i * channels + c];
    }
    packed = packed.subspan(size);
    x += count;
  }
  return true;
}

}  // namespace

std::unique_ptr<FileDriver> make_rle_driver() {
  return std::make_unique<RleDriver>();
}
std::unique_ptr<ImageReader> make_rle_reader() {
  return std::make_unique<RleReader>();
}

}  // namespace qv
