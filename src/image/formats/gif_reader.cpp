/*
 * Decodes the first image of a GIF file into rows of red, green and blue. Opening checks the
 * signature, reads the colour tables, passes over extensions to the first image descriptor and
 * then starts an LZW decoder, which holds a reference to the same file reader and goes on where
 * the header ended. Each row asks the decoder for one width of pixel values, checks them against
 * the size of the colour table and looks up their colours. Rows come out from top to bottom only,
 * since the decoder and the file position move on with each one.
 */
#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include "core/memory.h"
#include "core/report.h"
#include "image/byte_io.h"
#include "image/formats/gif.h"
#include "image/image_reader.h"

namespace qv {
namespace {

// --- decompression -------------------------------------------------------------------------------

/// Reads the pixels that the codes of an image's data blocks stand for.
class LzwReader {
 public:
  static constexpr int kMinPixelBits = 2, kMaxPixelBits = 8;

  LzwReader(ByteReader &file, int pixel_bits);

  // `ended` covers both the end code and data that stops without one; `damaged` is a code that the
  // table cannot know yet.
  enum class Result { complete, ended, damaged };
  /// What lies behind the end of the data stays as it is.
  Result read(std::span<uint8_t> out);

 private:
  static constexpr int kMaxBits = 12, kMaxCodes = 1 << kMaxBits;

  void start_table();
  bool read_code(int &code);
  bool add_string(int code);
  void write_string(int code, uint8_t *out) const;

  ByteReader &file_;
  // The end code is clear_code_ + 1 and the first free one clear_code_ + 2: for 8-bit pixels 256,
  // 257 and 258, read with 9 bits at first.
  const int clear_code_, first_bits_;
  int next_code_, code_bits_;
  int previous_;  ///< the code before; -1 behind a clear code

  // Of each code's string: the code of all but the last pixel, the last and the first pixel.
  std::array<uint16_t, kMaxCodes> prefix_ = {}, length_ = {};
  std::array<uint8_t, kMaxCodes> last_ = {}, first_ = {};

  // Bits that are read but not used yet, the next code lowest. At most 11 wait when a byte is
  // added, so 19 of the 32 are the most in use.
  uint32_t bits_ = 0;
  int bit_count_ = 0;
  int block_left_ = 0;

  std::array<uint8_t, kMaxCodes> string_ = {};  ///< one that did not fit into the last row
  // Points into string_, so nothing may be written there before this is used up; read() takes from
  // it first.
  std::span<const uint8_t> rest_;
};

LzwReader::LzwReader(ByteReader &file, int pixel_bits)
    : file_(file), clear_code_(1 << pixel_bits), first_bits_(pixel_bits + 1) {
  // The strings of single pixels outlast every clear code, so they are set up only here.
  for (int code = 0; code < clear_code_; ++code) {
    first_[code] = last_[code] = static_cast<uint8_t>(code);
    length_[code] = 1;
  }
  start_table();
}

// Old entries need no wiping, since add_string() accepts no code from next_code_ on until it is
// defined anew.
void LzwReader::start_table() {
  next_code_ = clear_code_ + 2;
  code_bits_ = first_bits_;
  previous_ = -1;
}

// Puts bytes above the waiting bits until a whole code is there. A code may be split between two
// blocks, and a block of size 0 ends the data.
bool LzwReader::read_code(int &code) {
  while (bit_count_ < code_bits_) {
    if (block_left_ == 0) block_left_ = file_.byte();
    if (block_left_ == 0) return false;
    --block_left_;
    bits_ |= static_cast<uint32_t>(file_.byte()) << bit_count_;
    bit_count_ += 8;
    if (!file_.ok()) return false;
  }
  code = static_cast<int>(bits_ & ((1u << code_bits_) - 1));
  bits_ >>= code_bits_;
  bit_count_ -= code_bits_;
  return true;
}

/// Each code defines a string: that of the code before and the first pixel of its own. It may be
/// the one that the code itself stands for. False for a code that nothing has defined.
bool LzwReader::add_string(int code) {
  // Behind a clear code there is no string to extend, and a full table stays as it is until the
  // next clear code. Either way the code must be defined already.
  if (previous_ < 0 || next_code_ == kMaxCodes) return code < next_code_;
  if (code > next_code_) return false;
  prefix_[next_code_] = static_cast<uint16_t>(previous_);
  length_[next_code_] = static_cast<uint16_t>(length_[previous_] + 1);
  first_[next_code_] = first_[previous_];
  // When code is next_code_ itself, its first pixel is the one set in the line above, so that line
  // has to come first. With 5 before it and next_code_ at 258, code 258 becomes the string 5 5.
  last_[next_code_] = first_[code];
  ++next_code_;
  // Codes widen as soon as the next one to be defined no longer fits: when next_code_ reaches 512,
  // from 9 bits to 10.
  if (next_code_ >> code_bits_ != 0 && code_bits_ < kMaxBits) ++code_bits_;
  return true;
}

void LzwReader::write_string(int code, uint8_t *out) const {
  // Prefixes lead from the last pixel to the first, so the string is filled in from its end.
  for (int i = length_[code] - 1; i >= 0; --i) {
    out[i] = last_[code];
    code = prefix_[code];
  }
}

LzwReader::Result LzwReader::read(std::span<uint8_t> out) {
  const auto take = [&](size_t count) {
    std::copy_n(rest_.begin(), count, out.begin());
    rest_ = rest_.subspan(count);
    out = out.subspan(count);
  };
  take(std::min(rest_.size(), out.size()));
  while (!out.empty()) {
    int code;
    if (!read_code(code) || code == clear_code_ + 1) return Result::ended;
    if (code == clear_code_) {
      start_table();
      continue;
    }
    if (!add_string(code)) return Result::damaged;
    previous_ = code;
    const size_t length = length_[code];
    if (length <= out.size()) {
      write_string(code, out.data());
      out = out.subspan(length);
    } else {
      // The string crosses the end of the row: the row takes what it has room for, and the rest
      // waits for the next call.
      write_string(code, string_.data());
      rest_ = {string_.data(), length};
      take(out.size());
    }
  }
  return Result::complete;
}

// --- the file ------------------------------------------------------------------------------------

class GifReader : public ImageReader {
 private:
  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool GIFDecodeHeader();
  void read_colour_table(int flags);
  bool find_image();
  bool read_image_descriptor();
  void skip_extension();
  bool decode_row(vec<uint8_t> &pixels);

  std::optional<ByteReader> file_;
  int colour_count_ = 0;  ///< 0: there is no colour table
  std::array<std::array<uint8_t, 3>, 256> colours_ = {};
  // Refers to the reader in file_, which therefore must not be replaced while this is in use.
  std::optional<LzwReader> pixels_;
  bool ended_ = false;
  vec<uint8_t> row_;
};

bool GifReader::open(File file, const std::string &) {
  if (!file) {
    report(Severity::error, "ERR_GIF_NULL_FP", "GIFDecodeHeader()");
    return false;
  }
  file_.emplace(std::move(file));
  if (GIFDecodeHeader()) return true;
  if (!file_->ok()) report(Severity::error, "ERR_GIF_BAD_EOF", "GIFDecodeHeader()");
  return false;
}

bool GifReader::GIFDecodeHeader() {
  const char *caller = "GIFDecodeHeader()";
  const auto is_digit = [](uint8_t c) { return c >= '0' && c <= '9'; };
  std::array<uint8_t, 6> signature;
  if (!file_->read(signature)) return false;
  const auto [g, i, f, tens, ones, letter] = signature;
  // Two digits and a character in this range are enough, so versions other than 87a and 89a are
  // tried too.
  if (g != 'G' || i != 'I' || f != 'F' || !is_digit(tens) || !is_digit(ones) || letter < 'A' ||
      letter > 'z') {
    report(Severity::error, "ERR_GIF_BAD_FORMAT", caller);
    return false;
  }
  file_->skip(4);  // the screen; an image has a size of its own
  const int flags = file_->byte();
  file_->skip(2);
  read_colour_table(flags);
  if (!find_image()) return false;
  if (colour_count_ == 0) {
    report(Severity::error, "ERR_GIF_BAD_CMAP", caller);
    return false;
  }
  const int pixel_bits = file_->byte();
  if (pixel_bits < LzwReader::kMinPixelBits || pixel_bits > LzwReader::kMaxPixelBits) return false;
  pixels_.emplace(*file_, pixel_bits);
  return true;
}

// Serves the table of the file and that of the image. The second overwrites the first from its
// start and sets the count, so after a table of 4 colours pixel 4 is out of range, though an older
// colour may still lie there.
void GifReader::read_colour_table(int flags) {
  if (!(flags & 0x80)) return;
  // The low three bits stand for a power of two: 0 means 2 colours, 7 means 256.
  colour_count_ = 2 << (flags & 7);
  for (int i = 0; i < colour_count_; ++i) file_->read(colours_[i]);
}

/// Goes to the first image. False when there is none.
bool GifReader::find_image() {
  while (file_->ok()) {
    switch (file_->byte()) {
      case 0x21:
        skip_extension();
        break;
      case 0x2C:
        return read_image_descriptor();
      default:
        return false;
    }
  }
  return false;
}

void GifReader::skip_extension() {
  // The label, which is not looked at; the blocks behind it are skipped up to one of size 0.
  file_->byte();
  while (const int size = file_->byte()) file_->skip(size);
}

bool GifReader::read_image_descriptor() {
  file_->skip(4);  // place on the screen
  const int width = file_->u16();
  const int height = file_->u16();
  const int flags = file_->byte();
  read_colour_table(flags);
  info_.channels = 3;
  if (!file_->ok()) return false;
  if (flags & 0x40) {
    report(Severity::error, "ERR_GIF_NO_RD_INTERLACED", "GIFDecodeHeader()");
    return false;
  }
  if (accept_size(width, height)) return true;
  report(Severity::error, "ERR_GIF_BAD_FORMAT", "GIFDecodeHeader()");
  return false;
}

/// The pixels that a file which ends too early lacks are 0.
bool GifReader::decode_row(vec<uint8_t> &pixels) {
  const char *caller = "Read_GIF_Scanline()";
  pixels.assign(info_.width, 0);
  // Rows behind an early end are blank and bring no second report.
  if (ended_) return true;
  const LzwReader::Result result = pixels_->read(pixels);
  if (result == LzwReader::Result::damaged) {
    report(Severity::error, "ERR_GIF_BAD_CODE", caller);
    return false;
  }
  if (result == LzwReader::Result::ended) {
    ended_ = true;
    report(Severity::error, "ERR_GIF_BAD_EOF", caller);
  }
  // Pixels filled in as 0 pass this test, as the header was refused if there were no colours.
  if (*std::ranges::max_element(pixels) < colour_count_) return true;
  report(Severity::error, "ERR_GIF_PIX_RANGE", caller);
  return false;
}

bool GifReader::read_row(const PixelRow &row) {
  if (!decode_row(row_)) return false;
  for (int x = 0; x < info_.width; ++x) {
    const auto &[red, green, blue] = colours_[row_[x]];
    row.red[x] = red;
    row.green[x] = green;
    row.blue[x] = blue;
  }
  return true;
}

}  // namespace

std::unique_ptr<ImageReader> make_gif_reader() {
  return std::make_unique<GifReader>();
}

}  // namespace qv
