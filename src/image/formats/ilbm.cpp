/*
 * Reads IFF ILBM pictures, whose rows are stored as bit planes, into red, green and blue. Opening
 * walks through the chunks up to the body and collects the size, the planes, the colour map and
 * the display mode; only then does it choose how values become colours and adjust the map to that.
 * Each row is read plane by plane, unpacked if need be, and its bits are gathered into one value
 * per pixel: a colour, an index or a change to the pixel before. Rows have to be read in order, as
 * each starts where the last one ended in the file.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <optional>

#include "core/memory.h"
#include "core/report.h"
#include "image/byte_io.h"
#include "image/image_reader.h"

namespace qv {
namespace {

// The first character becomes the highest byte, which matches u32_be(): "FORM" gives 0x464F524D.
constexpr uint32_t chunk_id(const char (&name)[5]) {
  uint32_t id = 0;
  for (int i = 0; i < 4; ++i) id = id << 8 | static_cast<uint8_t>(name[i]);
  return id;
}

/// The bits of a byte, the highest first, as the lowest bits of 8 bytes.
constexpr auto kSpreadBits = [] {
  std::array<uint64_t, 256> table = {};
  for (int value = 0; value < 256; ++value) {
    std::array<uint8_t, 8> bits = {};
    for (int i = 0; i < 8; ++i) bits[i] = value >> (7 - i) & 1;
    // The cast keeps the order in memory, so the leftmost pixel comes first whatever the machine's
    // byte order: 0x81 gives the bytes 1 0 0 0 0 0 0 1.
    table[value] = std::bit_cast<uint64_t>(bits);
  }
  return table;
}();

class IffReader : public ImageReader {
 private:
  enum class Mode { indexed, half_brite, ham6, ham8, true_colour };
  using Colour = std::array<uint8_t, 3>;  // red, green, blue
  static constexpr size_t kMaxColours = 1024;
  static constexpr int kMaxPlanes = 24;

  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool IFFDecodeHeader();
  void read_bitmap_header();
  void read_colour_map(uint32_t size);
  void choose_mode();
  void make_4_bit_colours(int count);

  bool read_planes();
  bool read_plane_row();
  Colour hold_and_modify(int value, Colour colour) const;

  std::optional<ByteReader> file_;
  int width_ = 0, height_ = 0;
  int planes_ = 0;
  bool has_mask_ = false, packed_ = false;
  std::optional<uint32_t> display_mode_;
  Mode mode_ = Mode::indexed;
  std::array<Colour, kMaxColours> colour_map_ = {};
  vec<uint8_t> plane_row_;
  // The three entries take planes 0 to 7, 8 to 15 and 16 to 23, with eight pixels in each word.
  std::array<vec<uint64_t>, 3> value_bytes_;  ///< the pixels' values, lowest byte first
};

// --- the header ----------------------------------------------------------------------------------

bool IffReader::open(File file, const std::string &) {
  const char *caller = "IFFDecodeHeader()";
  if (!file) {
    report(Severity::error, "ERR_IFF_NULL_FP", caller);
    return false;
  }
  file_.emplace(std::move(file));
  if (!IFFDecodeHeader()) {
    // A wrong format has been reported by now, so only the end of the file is left to tell.
    if (!file_->ok()) report(Severity::error, "ERR_IFF_EOF", caller);
    return false;
  }
  if (!accept_size(caller, width_, height_)) return false;
  info_.channels = 3;
  choose_mode();
  // Rows of a plane are filled up to 16 bits: 20 pixels take 4 bytes. Each of these bytes has one
  // word in value_bytes_.
  plane_row_.resize((info_.width + 15) / 16 * 2);
  for (auto &bytes : value_bytes_) bytes.resize(plane_row_.size());
  return true;
}

/// Reads up to the picture's rows. False at the end of the file, and after a report.
bool IffReader::IFFDecodeHeader() {
  while (file_->ok()) {
    const uint32_t id = file_->u32_be();
    const uint32_t size = file_->u32_be();
    if (id == chunk_id("FORM")) {
      // A type that could not be read is not a wrong format; open() reports the end of the file
      // instead.
      if (file_->u32_be() != chunk_id("ILBM") && file_->ok()) {
        report(Severity::error, "ERR_IFF_BAD_FORMAT", "IFFDecodeHeader()");
        return false;
      }
      continue;  // its chunks follow
    }
    // Chunks of odd size have a byte of padding, so a size of 15 moves on by 16. Going to this
    // place afterwards skips unknown chunks and makes it unimportant how much of a known one was
    // read.
    const uint64_t end = file_->position() + size + size % 2;
    switch (id) {
      case chunk_id("BODY"):
        // No seek here, as the file has to stay at the first row.
        return file_->ok();
      case chunk_id("BMHD"):
        read_bitmap_header();
        break;
      case chunk_id("CMAP"):
      case chunk_id("XMAP"):
        read_colour_map(size);
        break;
      case chunk_id("CAMG"):
      case chunk_id("XAMG"):
        display_mode_ = file_->u32_be();
    }
    file_->seek(end);
  }
  return false;
}

void IffReader::read_bitmap_header() {
  width_ = file_->u16_be();
  height_ = file_->u16_be();
  file_->skip(4);  // position
  planes_ = file_->byte();
  has_mask_ = file_->byte() == 1;
  packed_ = file_->byte() != 0;
}

void IffReader::read_colour_map(uint32_t size) {
  // Colours of 3 bytes can never add up to 64, so the size alone tells the two forms apart.
  const bool has_4_bits = size == 64;  // 32 colours of 0RGB
  const size_t count = std::min<size_t>(has_4_bits ? 32 : size / 3, colour_map_.size());
  for (size_t i = 0; i < count; ++i) {
    if (has_4_bits) {
      const int colour = file_->u16_be();
      for (int c = 0; c < 3; ++c) {
        // Each nibble lands in the upper half of its byte: 0x0F80 gives 240, 128 and 0.
        colour_map_[i][c] = static_cast<uint8_t>((colour >> (8 - 4 * c) & 15) * 16);
      }
    } else {
      file_->read(colour_map_[i]);
    }
  }
}

void IffReader::choose_mode() {
  const bool half_brite = display_mode_.value_or(0) & 0x80;
  const bool holds = display_mode_.value_or(0) & 0x800;
  // The number of planes goes before the flags: with 8 planes half-brite is ignored, and with 5 or
  // fewer both flags are. Where both count, half-brite wins.
  if (planes_ == 24) {
    mode_ = Mode::true_colour;
  } else if (planes_ == 8) {
    mode_ = holds ? Mode::ham8 : Mode::indexed;
  } else if (planes_ > 5 && half_brite) {
    mode_ = Mode::half_brite;
  } else if (planes_ > 5 && holds) {
    mode_ = Mode::ham6;
  }

  // Ten planes already reach all 1024 entries of the map, so the shift stops there.
  if (mode_ == Mode::indexed) make_4_bit_colours(1 << std::min(planes_, 10));
  if (mode_ == Mode::ham6) make_4_bit_colours(16);
  if (mode_ == Mode::half_brite) {
    // This has to come before the halving, so that the darker colours are half of the final ones:
    // 0x80 becomes 0x88, and its partner 32 places on 0x44.
    make_4_bit_colours(32);
    for (int i = 0; i < 32; ++i) {
      for (int c = 0; c < 3; ++c) colour_map_[32 + i][c] = colour_map_[i][c] >> 1;
    }
  }
}

void IffReader::make_4_bit_colours(int count) {
  for (int i = 0; i < count; ++i) {
    // Repeats the high nibble in the low one, so that 0xF0 becomes the full 0xFF.
    for (uint8_t &value : colour_map_[i]) value = static_cast<uint8_t>((value >> 4) * 17);
  }
}

// --- rows ----------------------------------------------------------------------------------------

bool IffReader::read_plane_row() {
  if (!packed_) return file_->read(plane_row_);
  for (auto out = plane_row_.begin(); out != plane_row_.end() && file_->ok();) {
    // A header below 128 announces header + 1 bytes to copy, one above it a single byte to repeat
    // 257 - header times. So 2 copies 3 bytes, 254 repeats one byte 3 times, and 128 does nothing.
    const int header = file_->byte();
    if (header == 128) continue;
    const int count = header < 128 ? header + 1 : 257 - header;
    // A run that goes beyond the row is cut off. Bytes to copy that find no room are still
    // skipped, or the next plane would start in the wrong place.
    const int fitting = std::min<int>(count, plane_row_.end() - out);
    if (header < 128) {
      file_->read({&*out, static_cast<size_t>(fitting)});
      file_->skip(count - fitting);
    } else {
      std::fill_n(out, fitting, file_->byte());
    }
    out += fitting;
  }
  return file_->ok();
}

/// Gathers the bits of each pixel from the planes.
bool IffReader::read_planes() {
  for (auto &bytes : value_bytes_) std::ranges::fill(bytes, 0);
  for (int plane = 0; plane < planes_ + has_mask_; ++plane) {
    if (!read_plane_row()) return false;
    // The mask, and planes beyond the 24th, are read only to move on in the file.
    if (plane >= std::min(planes_, kMaxPlanes)) continue;
    auto &values = value_bytes_[plane / 8];
    const int bit = plane % 8;
    // Each byte of a spread word is 0 or 1, so a shift of up to 7 stays inside the byte of its
    // pixel.
    for (size_t i = 0; i < values.size(); ++i) values[i] |= kSpreadBits[plane_row_[i]] << bit;
  }
  return true;
}

/// The two highest bits tell which channel changes; the others stay as in the pixel before.
IffReader::Colour IffReader::hold_and_modify(int value, Colour colour) const {
  const bool is_ham8 = mode_ == Mode::ham8;
  const int control = value >> (is_ham8 ? 6 : 4) & 3;
  const int data = value & (is_ham8 ? 63 : 15);
  if (control == 0) return colour_map_[data];
  // Control 1 changes blue, 2 red and 3 green. In HAM6 the value 0x2A means control 2 and data 10,
  // so red becomes 170.
  uint8_t &channel = colour[control == 1 ? 2 : control == 2 ? 0 : 1];
  // HAM8 brings only the upper six bits of a channel; the lower two stay as they were.
  channel = static_cast<uint8_t>(is_ham8 ? data << 2 | (channel & 3) : data * 17);
  return colour;
}

bool IffReader::read_row(const PixelRow &row) {
  if (!read_planes()) {
    report(Severity::error, "ERR_IFF_EOF", "Read_IFF_Scanline()");
    return false;
  }
  const size_t width = info_.width;
  const auto [red, green, blue, alpha] = row;
  // Seen as bytes, the words hold one value per pixel. Those beyond the width are padding and are
  // not used.
  const auto *low = reinterpret_cast<const uint8_t *>(value_bytes_[0].data());
  const auto *middle = reinterpret_cast<const uint8_t *>(value_bytes_[1].data());
  const auto *high = reinterpret_cast<const uint8_t *>(value_bytes_[2].data());
  if (mode_ == Mode::true_colour) {
    std::copy_n(low, width, red);
    std::copy_n(middle, width, green);
    std::copy_n(high, width, blue);
    return true;
  }
  // Every row starts from colour 0, so held channels never carry over from the row above.
  Colour colour = colour_map_[0];
  for (size_t x = 0; x < width; ++x) {
    if (mode_ == Mode::ham6 || mode_ == Mode::ham8) {
      colour = hold_and_modify(low[x], colour);
    } else {
      const size_t value = low[x] | middle[x] << 8 | high[x] << 16;
      // With more than 10 planes an index can lie beyond the map; such pixels become black.
      colour = value < colour_map_.size() ? colour_map_[value] : Colour{};
    }
    red[x] = colour[0];
    green[x] = colour[1];
    blue[x] = colour[2];
  }
  return true;
}

}  // namespace

std::unique_ptr<ImageReader> make_iff_reader() {
  return std::make_unique<IffReader>();
}

}  // namespace qv
