/*
 * Writes a picture with a palette as a GIF file, and gives the row order of interlaced images.
 * Opening writes the header, the colour table, an optional comment and the image descriptor, then
 * creates the LZW encoder, which begins with a clear code. Plain rows go straight to the encoder;
 * interlaced ones are collected and encoded pass by pass on closing. The encoder keeps a waiting
 * string between calls, so strings run on over the ends of rows, and it has to be finished before
 * the last byte of the file is written.
 */
#include <algorithm>
#include <bit>
#include <optional>

#include "core/report.h"
#include "image/file_driver.h"
#include "image/formats/gif.h"

namespace qv {

std::vector<int> gif_interlaced_rows(int height) {
  // For a height of 10 the passes give 0 8, then 4, then 2 6, then 1 3 5 7 9. A pass that starts
  // below the image adds nothing.
  constexpr struct { int first, step; } kPasses[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
  std::vector<int> rows;
  for (const auto &pass : kPasses) {
    for (int row = pass.first; row < height; row += pass.step) rows.push_back(row);
  }
  return rows;
}

namespace {

// --- compression ---------------------------------------------------------------------------------

/// Writes pixels as codes of growing width. A code stands for a pixel, or for the string of an
/// earlier code and one pixel more.
class LzwWriter {
 public:
  LzwWriter(ByteWriter &out, int pixel_bits) : out_(out), pixel_bits_(pixel_bits) {
    // The table comes first, because emit() needs the code width that it sets.
    start_table();
    emit(clear_code());
  }

  void write(std::span<const uint8_t> pixels);
  void finish();

 private:
  static constexpr int kMaxBits = 12, kMaxCodes = 1 << kMaxBits;
  // 8192 slots for fewer than 4096 strings, so a free one is left to end the search in find().
  static constexpr int kHashBits = 13;
  static constexpr int kPacketSize = 254;

  int clear_code() const { return 1 << pixel_bits_; }
  void start_table();
  uint32_t &find(uint32_t string);
  void emit(int code);
  void put_byte(uint8_t byte);
  void write_packet();

  ByteWriter &out_;
  const int pixel_bits_;

  int string_ = -1;  ///< the code of the pixels that wait; -1 for none
  int next_code_, code_bits_;
  /// Strings by their first code and last pixel in the upper 20 bits, with their own code in the
  /// lower 12. No string has the code 0, which leaves 0 for free slots.
  std::array<uint32_t, 1 << kHashBits> table_;

  uint32_t bits_ = 0;
  int bit_count_ = 0;
  std::array<uint8_t, kPacketSize + 1> packet_ = {};  ///< behind its size
};

void LzwWriter::start_table() {
  table_.fill(0);
  next_code_ = clear_code() + 2;
  code_bits_ = pixel_bits_ + 1;
}

// Gives the slot of the string, or the free one where it belongs. The top 13 bits of the product
// choose where to start; taken slots are passed one by one, round the end of the table.
uint32_t &LzwWriter::find(uint32_t string) {
  uint32_t slot = string * 0x9E3779B1u >> (32 - kHashBits);
  while (table_[slot] != 0 && table_[slot] >> kMaxBits != string) {
    slot = (slot + 1) % table_.size();
  }
  return table_[slot];
}

// Extends the waiting string while the table knows the result. If it does not, the code of the
// known part goes out, the longer string gets the next code and the pixel starts a new string. For
// 8-bit pixels 7 7 7 and an empty table, 7 goes out, 7 7 becomes 258, and the second and third
// pixel wait as 258.
void LzwWriter::write(std::span<const uint8_t> pixels) {
  for (const uint8_t pixel : pixels) {
    if (string_ < 0) {
      string_ = pixel;
      continue;
    }
    const uint32_t longer = static_cast<uint32_t>(string_) << 8 | pixel;
    // The reference stays right until the entry is filled below, since emit() does not touch the
    // table.
    uint32_t &entry = find(longer);
    if (entry != 0) {
      string_ = static_cast<int>(entry % kMaxCodes);
      continue;
    }
    emit(string_);
    string_ = pixel;
    if (next_code_ < kMaxCodes) {
      entry = longer << kMaxBits | static_cast<uint32_t>(next_code_++);
    } else {
      // The clear code still goes out with 12 bits, so start_table() may only follow it. The
      // waiting string is a single pixel by now and stays valid.
      emit(clear_code());
      start_table();
    }
  }
}

void LzwWriter::emit(int code) {
  // Fewer than 8 bits wait between calls, so a code of 12 fits above them.
  bits_ |= static_cast<uint32_t>(code) << bit_count_;
  for (bit_count_ += code_bits_; bit_count_ >= 8; bit_count_ -= 8) {
    put_byte(static_cast<uint8_t>(bits_));
    bits_ >>= 8;
  }
  // Tested before write() adds the new string, because a reader defines each string one code
  // later. With 8-bit pixels the code after the definition of 511 still has 9 bits, and the one
  // behind it 10.
  if (next_code_ >> code_bits_ != 0 && code_bits_ < kMaxBits) ++code_bits_;
}

void LzwWriter::put_byte(uint8_t byte) {
  // The first byte counts those behind it, so raising it gives the place of the new one.
  packet_[++packet_[0]] = byte;
  if (packet_[0] == kPacketSize) write_packet();
}

void LzwWriter::write_packet() {
  if (packet_[0] > 0) out_.write({packet_.data(), size_t{1} + packet_[0]});
  packet_[0] = 0;
}

// The order is fixed: the waiting string, the end code, the last bits filled up with zeros, the
// packet begun, and the size 0 that ends the data.
void LzwWriter::finish() {
  if (string_ >= 0) emit(string_);
  emit(clear_code() + 1);
  if (bit_count_ > 0) put_byte(static_cast<uint8_t>(bits_));
  write_packet();
  out_.u8(0);
}

// --- the file ------------------------------------------------------------------------------------

class GifDriver : public FileDriver {
 public:
  GifDriver() { colormap_length_ = kMaxColours; }

 private:
  static constexpr int kMaxColours = 256;

  bool check_mode(const char *caller, const QvOutputDriver &record) const override;
  OptionResult set_option(std::string_view name, const std::string &value) override;
  bool open() override;
  bool write_row(int row, const uint8_t *pixels) override;
  bool close() override;

  void write_comment();

  bool gif89a_ = false, interlaced_ = false;
  std::optional<LzwWriter> pixels_;
  std::vector<vec<uint8_t>> rows_;  ///< of an interlaced image, which needs them in another order
};

bool GifDriver::check_mode(const char *caller, const QvOutputDriver &record) const {
  if (record.mode == qk_rgb) return true;
  report(Severity::error, "ERR_OD_ONLYRGBPM", caller, record.description);
  return false;
}

FileDriver::OptionResult GifDriver::set_option(std::string_view name, const std::string &value) {
  if (name == "gif89a") return set_switch(value, gif89a_);
  if (name == "interlaced") return set_switch(value, interlaced_);
  if (name == "imagedescription") return set_image_description(value);
  if (name != "colormaplength") return OptionResult::unknown;
  const int old_length = colormap_length_;
  const OptionResult result = set_colormap_length(value);
  if (result == OptionResult::bad_value) {
    colormap_length_ = old_length;
  } else if (colormap_length_ == 0) {
    colormap_length_ = kMaxColours;  // there are no GIF images without a palette
  }
  return result;
}

bool GifDriver::open() {
  // The colour table must have a power of two as its size: 17 colours need 5 bits, so 32 entries
  // are written and the flags are 0xC4.
  const int colour_bits = std::bit_width(static_cast<unsigned>(colormap_length_ - 1));
  const auto width = static_cast<uint16_t>(image().width);
  const auto height = static_cast<uint16_t>(image().height);
  out().text(gif89a_ ? "GIF89a" : "GIF87a", 6);
  out().u16(width);
  out().u16(height);
  out().u8(static_cast<uint8_t>(0x80 | (colour_bits - 1) << 4 | (colour_bits - 1)));
  out().u8(0);  // background
  out().u8(0);  // pixel aspect not stated
  for (int i = 0; i < 1 << colour_bits; ++i) out().write(palette().colours[i]);
  // Comments belong to GIF89a, so a GIF87a file goes without the image description.
  if (gif89a_) write_comment();

  out().u8(0x2C);
  out().u16(0);
  out().u16(0);
  out().u16(width);
  out().u16(height);
  out().u8(interlaced_ ? 0x40 : 0);
  // Even two colours need 2 bits here: with 1, the first free code would be 4, which is too big
  // for the first code width of 2 bits.
  const int pixel_bits = std::max(colour_bits, 2);
  out().u8(static_cast<uint8_t>(pixel_bits));
  pixels_.emplace(out(), pixel_bits);
  return true;
}

void GifDriver::write_comment() {
  constexpr size_t kBlockSize = 255;
  out().u8(0x21);
  out().u8(0xFE);
  const std::string note = creation_note("GIF Output Driver v1.0.");
  for (std::string_view text : {std::string_view(note), std::string_view(image_description())}) {
    // An empty text must not write a block, because a size of 0 would end the comment.
    while (!text.empty()) {
      const size_t size = std::min(text.size(), kBlockSize);
      out().u8(static_cast<uint8_t>(size));
      out().text(text, size);
      text.remove_prefix(size);
    }
  }
  out().u8(0);
}

// The row number is not used, so rows have to come from top to bottom.
bool GifDriver::write_row(int, const uint8_t *pixels) {
  if (interlaced_) {
    rows_.emplace_back(pixels, pixels + image().width);
  } else {
    pixels_->write({pixels, image().row_bytes()});
  }
  return true;
}

bool GifDriver::close() {
  if (interlaced_) {
    for (const int row : gif_interlaced_rows(image().height)) pixels_->write(rows_[row]);
  }
  pixels_->finish();
  out().u8(0x3B);
  return true;
}

}  // namespace

std::unique_ptr<FileDriver> make_gif_driver() {
  return std::make_unique<GifDriver>();
}

}  // namespace qv
