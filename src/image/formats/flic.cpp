/*
 * Decodes a single picture of palette indexes and turns it into colours row by row.
 * FLCDecodeHeader() settles which of two paths is taken. A CEL file stores its rows plainly, so
 * they are read straight from the file behind the header. For an animation, the first call of
 * read_row() applies the chunks of the frames up to the wanted one to pixels_ and colour_map_, and
 * the rows are then served from that memory. next_chunk_ carries the file position from one chunk
 * or frame to the next.
 */
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "core/report.h"
#include "image/byte_io.h"
#include "image/image_reader.h"

namespace qv {
namespace {

/// Reads one picture: a CEL file, or a frame of an FLI or FLC animation. Frames are changes to the
/// ones before them.
class FlicReader : public ImageReader {
 private:
  enum Chunk {
    kPalette = 4,
    kWordDelta = 7,
    kPalette64 = 11,
    kByteDelta = 12,
    kBlack = 13,
    kRuns = 15,
    kPixels = 16,
    kPostageStamp = 18,
  };
  enum class Packet { literal, run };

  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool FLCDecodeHeader();
  bool read_cel_header();
  std::array<uint8_t, 3> read_colour(bool is_6_bit);

  bool read_flc_image();
  bool read_frame();
  bool read_chunk(int type);
  void read_palette(bool is_6_bit);
  void read_byte_delta();
  void read_word_delta();
  void read_delta_packets(int y, int count, int pixels_per_unit);
  bool read_runs();

  uint8_t *line(int y);
  bool read_packet(Packet kind, int y, int &x, int units, int pixels_per_unit);

  std::optional<ByteReader> file_;
  bool is_cel_ = false;
  int wanted_frame_ = 1;
  uint64_t next_chunk_ = 0;  ///< its place in the file
  std::array<std::array<uint8_t, 3>, 256> colour_map_ = {};
  // With a line below the picture that takes what is too much. A short file can claim a huge
  // picture, so a line's memory is only touched when the line is written; the others are black.
  std::unique_ptr<uint8_t[]> pixels_;
  // False for a line that was never filled or that a black chunk has cleared; its memory must not
  // be read then. line() sets the flag, so writes to pixels_ have to go through that method.
  std::vector<bool> is_written_;
  std::vector<uint8_t> row_;  ///< of a CEL file, or black
};

// --- the header ----------------------------------------------------------------------------------

bool FlicReader::open(File file, const std::string &) {
  if (!file) {
    report(Severity::error, "ERR_FLC_NULL_FP", "FLCDecodeHeader()");
    return false;
  }
  file_.emplace(std::move(file));
  return FLCDecodeHeader();
}

bool FlicReader::FLCDecodeHeader() {
  const char *caller = "FLCDecodeHeader()";
  std::array<uint8_t, 6> start;
  file_->read(start);
  // An animation has a 4-byte size before its magic number, while a CEL file begins with the magic
  // number, followed by width and height. Six bytes are enough to tell them apart.
  const bool is_animation = (start[4] == 0x11 || start[4] == 0x12) && start[5] == 0xAF;
  is_cel_ = !is_animation && start[0] == 0x19 && start[1] == 0x91;
  info_.channels = 3;
  int width = 0, height = 0;
  if (is_cel_) {
    width = start[2] | start[3] << 8;
    height = start[4] | start[5] << 8;
    if (!read_cel_header()) return false;
  } else if (is_animation) {
    const int frames = std::max<int>(file_->u16(), 1);
    width = file_->u16();
    height = file_->u16();
    file_->skip(116);
    // A number beyond the last frame is reported but does not fail: the last frame is shown
    // instead.
    wanted_frame_ = std::min(frame(), frames);
    if (frame() > frames && file_->ok()) {
      report(Severity::error, "ERR_FLC_FRM_NUM", caller, frame(), frames);
    }
  }
  if (!(is_cel_ || is_animation) || !file_->ok()) {
    report(Severity::error, "ERR_FLC_BAD_FORMAT", caller);
    return false;
  }
  next_chunk_ = file_->position();
  return accept_size(caller, width, height);
}

bool FlicReader::read_cel_header() {
  file_->skip(5);  // position and depth
  if (file_->byte() != 0) {
    report(Severity::error, "ERR_FLC_OLD_FRMT", "FLCDecodeHeader()");
    return false;
  }
  file_->skip(20);
  for (auto &colour : colour_map_) colour = read_colour(true);
  return true;
}

std::array<uint8_t, 3> FlicReader::read_colour(bool is_6_bit) {
  std::array<uint8_t, 3> colour;
  file_->read(colour);
  if (is_6_bit) {
    // Stretches 0 to 63 over 0 to 255: 32 becomes 32 * 255 / 63 = 129. Larger values count as 63.
    for (uint8_t &value : colour) value = static_cast<uint8_t>(std::min<int>(value, 63) * 255 / 63);
  }
  return colour;
}

// --- rows ----------------------------------------------------------------------------------------

bool FlicReader::read_row(const PixelRow &row) {
  const char *caller = "Read_FLC_Scanline()";
  const size_t width = info_.width;
  const uint8_t *pixels;
  if (is_cel_) {
    row_.resize(width);
    if (!file_->read(row_)) {
      report(Severity::error, "ERR_FLC_EOF", caller);
      return false;
    }
    pixels = row_.data();
  } else {
    if (!pixels_) {
      const size_t size = width * (info_.height + 1);
      pixels_.reset(new (std::nothrow) uint8_t[size]);
      if (!pixels_) {
        report(Severity::error, "ERR_FLC_NO_SPACE", caller, size);
        return false;
      }
      is_written_.resize(info_.height + 1);
      row_.resize(width);
      if (!read_flc_image()) return false;
    }
    pixels = is_written_[rows_read()] ? &pixels_[width * rows_read()] : row_.data();
  }
  const auto [red, green, blue, alpha] = row;
  for (size_t x = 0; x < width; ++x) {
    const auto &colour = colour_map_[pixels[x]];
    red[x] = colour[0];
    green[x] = colour[1];
    blue[x] = colour[2];
  }
  return true;
}

// --- frames --------------------------------------------------------------------------------------

bool FlicReader::read_flc_image() {
  // Starts from the first frame even when a later one is wanted, because a frame may change just
  // parts of the picture or palette before it.
  for (int frame = 1; frame <= wanted_frame_; ++frame) {
    if (read_frame()) continue;
    // If ok() still holds, read_frame() or read_runs() has already reported the cause.
    if (!file_->ok()) report(Severity::error, "ERR_FLC_EOF", "read_flc_image()");
    return false;
  }
  return true;
}

/// False at the end of the file, and after a report.
bool FlicReader::read_frame() {
  constexpr int kChunkHeaderSize = 6;
  // Other things than frames may lie between them.
  file_->seek(next_chunk_);
  file_->skip(4);
  // Slides a 16-bit window forward by one byte at a time until the mark of a frame appears: the
  // bytes 00 FA F1 give 0xFA00 and then 0xF1FA. The end of the file stops the search.
  for (int magic = file_->u16(); magic != 0xF1FA; magic = magic >> 8 | file_->byte() << 8) {
    if (!file_->ok()) return false;
  }
  const int chunks = file_->u16();
  file_->skip(8);
  next_chunk_ = file_->position();
  for (int i = 0; i < chunks; ++i) {
    file_->seek(next_chunk_);
    const uint32_t size = file_->u32();
    const int type = file_->u16();
    if (!file_->ok()) return false;
    // The size includes the chunk's own header, so a smaller one is invalid; zero would not move
    // on at all.
    if (size < kChunkHeaderSize) {
      report(Severity::error, "ERR_FLC_EOF", "read_flc_image()");
      return false;
    }
    // The next chunk is found by the stated size, however many bytes the decoder of this one
    // reads.
    next_chunk_ += size;
    if (!read_chunk(type) || !file_->ok()) return false;
  }
  return file_->ok();
}

bool FlicReader::read_chunk(int type) {
  switch (type) {
    case kPalette:
    case kPalette64:
      read_palette(type == kPalette64);
      break;
    case kWordDelta:
      read_word_delta();
      break;
    case kByteDelta:
      read_byte_delta();
      break;
    case kBlack:
      // Clearing the flags is enough: read_row() shows such lines as index 0, and line() zeroes
      // them before they are written again.
      is_written_.assign(is_written_.size(), false);
      break;
    case kRuns:
      return read_runs();
    case kPixels:
      for (int y = 0; y < info_.height && file_->ok(); ++y) {
        file_->read({line(y), static_cast<size_t>(info_.width)});
      }
      break;
    case kPostageStamp:
      break;
    default:
      // An unknown chunk is reported and passed over; the frame goes on.
      report(Severity::error, "ERR_FLC_BAD_CHUNK", "read_flc_image()", type);
  }
  return true;
}

void FlicReader::read_palette(bool is_6_bit) {
  size_t place = 0;
  for (int packets = file_->u16(); packets > 0 && file_->ok(); --packets) {
    place += file_->byte();
    const int count = file_->byte();
    // A count of 0 means 256. Entries past the table are still read, to keep the place in the
    // file, but dropped: after a skip of 10, the last 10 of 256 go nowhere.
    for (int i = 0; i < (count ? count : 256); ++i, ++place) {
      const auto colour = read_colour(is_6_bit);
      if (place < colour_map_.size()) colour_map_[place] = colour;
    }
  }
}

// --- packets of pixels ---------------------------------------------------------------------------

uint8_t *FlicReader::line(int y) {
  // Lines below the picture share the spare one, which is not shown.
  y = std::min(y, info_.height);
  uint8_t *const pixels = &pixels_[static_cast<size_t>(y) * info_.width];
  if (!is_written_[y]) std::fill_n(pixels, info_.width, uint8_t{0});
  is_written_[y] = true;
  return pixels;
}

/// Units are single pixels or pairs. False when some did not fit into the line and were dropped.
bool FlicReader::read_packet(Packet kind, int y, int &x, int units, int pixels_per_unit) {
  // With width 10, x at 8 and 3 pairs, one pair fits. A literal packet then stores 2 bytes and
  // skips 4, and x becomes 14, so that later packets of the line are dropped too.
  const int fitting = std::clamp((info_.width - x) / pixels_per_unit, 0, units);
  const size_t size = static_cast<size_t>(fitting) * pixels_per_unit;
  uint8_t *out = line(y) + (fitting > 0 ? x : 0);
  if (kind == Packet::literal) {
    file_->read({out, size});
    file_->skip((units - fitting) * pixels_per_unit);
  } else {
    uint8_t unit[2];
    file_->read({unit, static_cast<size_t>(pixels_per_unit)});
    for (size_t i = 0; i < size; ++i) out[i] = unit[i % pixels_per_unit];
  }
  x += units * pixels_per_unit;
  return fitting == units;
}

/// The packets of one line, each behind a number of pixels that it leaves as they are.
void FlicReader::read_delta_packets(int y, int count, int pixels_per_unit) {
  bool all_fit = true;
  for (int x = 0; count > 0 && file_->ok(); --count) {
    x += file_->byte();
    // The count is signed: 3 means three literal units, and 0xFE, or -2, a run of two. In
    // read_runs() the small counts are the runs.
    const int units = static_cast<int8_t>(file_->byte());
    all_fit &= read_packet(units < 0 ? Packet::run : Packet::literal, y, x, std::abs(units),
                           pixels_per_unit);
  }
  if (!all_fit) report(Severity::error, "ERR_FLC_EOL", "read_flc_image()", y);
}

void FlicReader::read_byte_delta() {
  const int first = file_->u16();
  const int count = file_->u16();
  for (int y = first; y < first + count && file_->ok(); ++y) {
    read_delta_packets(y, file_->byte(), 1);
  }
}

void FlicReader::read_word_delta() {
  int y = 0;
  for (int lines = file_->u16(); lines > 0 && file_->ok();) {
    int word = file_->u16();
    // Moves down without using up one of `lines`: 0xFFFD skips 3. The limit keeps y from growing
    // with repeated skips.
    if (word >= 0xC000) {
      y = std::min(y + 0x10000 - word, info_.height);
      continue;
    }
    // Pairs cannot reach the last pixel of an odd width, so its value comes in the low byte of a
    // word of its own, and the packet count follows in the next. 0x8007 sets that pixel to 7.
    const bool has_last_pixel = word & 0x8000;
    const auto last_pixel = static_cast<uint8_t>(word);
    if (has_last_pixel) word = file_->u16();
    read_delta_packets(y, word, 2);
    if (has_last_pixel) line(y)[info_.width - 1] = last_pixel;
    ++y;
    --lines;
  }
}

bool FlicReader::read_runs() {
  for (int y = 0; y < info_.height; ++y) {
    file_->byte();  // a count of packets, too small for wide pictures
    for (int x = 0; x < info_.width;) {
      const int count = file_->byte();
      if (!file_->ok()) return false;
      if (count == 0 || count == 128) {
        report(Severity::error, "ERR_FLC_BAD_SCAN", "read_flc_image()", count);
        return false;
      }
      // Counts of 1 to 127 repeat one pixel; 129 to 255 copy 256 - count pixels, so 255 is one and
      // 129 is 127 of them. What passes the right edge is dropped without a report.
      if (count < 128) {
        read_packet(Packet::run, y, x, count, 1);
      } else {
        read_packet(Packet::literal, y, x, 256 - count, 1);
      }
    }
  }
  return true;
}

}  // namespace

std::unique_ptr<ImageReader> make_flic_reader() {
  return std::make_unique<FlicReader>();
}

}  // namespace qv
