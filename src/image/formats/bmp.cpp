/*
 * Writes images as Windows bitmaps and reads Windows and OS/2 bitmaps row by row. On the way out,
 * open() fixes the size of header and palette, and write_row() then copies rows that the base
 * class has already ordered and converted. On the way in, the header is parsed once and leaves the
 * depth, the palette and the file position that read_row() depends on, so rows are read after a
 * successful open() and in file order. Both directions share row_stride().
 */
#include <optional>

#include "core/library.h"
#include "core/memory.h"
#include "core/report.h"
#include "image/byte_io.h"
#include "image/file_driver.h"
#include "image/image_reader.h"

namespace qv {
namespace {

constexpr int kFileHeaderSize = 14;
constexpr int kOs2HeaderSize = 12, kWindowsHeaderSize = 40, kOs2V2HeaderSize = 64;

/// Rows are filled up to 32 bits.
uint64_t row_stride(uint64_t width, int bits) {
  // Works in 64 bits, so that a wide row does not overflow. Five pixels of 24 bits are 120 bits:
  // (120 + 31) / 32 gives 4 words, or 16 bytes, of which the last is filler.
  return (width * bits + 31) / 32 * 4;
}

// --- writing -------------------------------------------------------------------------------------

class BmpDriver : public FileDriver {
 public:
  BmpDriver() {
    // open() writes the height as a positive number, which means that the bottom row comes first,
    // so rows have to arrive in that order. write_row() does not swap channels either.
    origin_mode_ = 1;
    blue_first_ = true;
  }

 private:
  OptionResult set_option(std::string_view name, const std::string &value) override;
  bool open() override;
  bool write_row(int row, const uint8_t *pixels) override;

  void write_palette();
};

FileDriver::OptionResult BmpDriver::set_option(std::string_view name, const std::string &value) {
  if (name == "colormaplength") return set_colormap_length(value);
  if (name == "clipboardoutput") return OptionResult::taken;
  return OptionResult::unknown;
}

bool BmpDriver::open() {
  const int bits = 8 * image().bytes_per_pixel();
  // Must equal what write_palette() writes, or the pixels would not start at pixel_offset: three
  // masks, one zero word, or 256 entries of 4 bytes. A 24-bit image of 5 by 2 pixels gets the
  // offset 14 + 40 + 4 = 58 and the size 58 + 2 * 16 = 90.
  const int palette_size = bits == 32 ? 12 : bits == 24 ? 4 : 1024;
  const uint32_t pixel_offset = kFileHeaderSize + kWindowsHeaderSize + palette_size;
  const uint64_t size = pixel_offset + row_stride(image().width, bits) * image().height;
  if (size > UINT32_MAX) {
    report(Severity::error, "ERR_OD_SIZE", "Write_BMP_Header()", image().width, image().height,
           "BMP");
    return false;
  }
  out().text("BM", 2);
  out().u32(static_cast<uint32_t>(size));
  out().u32(0);
  out().u32(pixel_offset);

  out().u32(kWindowsHeaderSize);
  out().u32(image().width);
  out().u32(image().height);
  out().u16(1);  // planes
  out().u16(static_cast<uint16_t>(bits));
  out().u32(bits == 32 ? 3 : 0);  // the channels have masks, or their usual places
  out().zeros(20);                // sizes and counts that follow from the rest
  write_palette();
  return true;
}

void BmpDriver::write_palette() {
  switch (image().pixels) {
    case Pixels::rgba:
      // Masks for a little-endian word whose bytes are blue, green, red and alpha; the top byte
      // has no mask.
      out().u32(0x00FF0000);
      out().u32(0x0000FF00);
      out().u32(0x000000FF);
      break;
    case Pixels::rgb:
      out().u32(0);
      break;
    case Pixels::alpha:
      // A grey ramp, as the pixels are levels and not colours: level 128 becomes 0x808080.
      for (uint32_t level = 0; level < 256; ++level) out().u32(level * 0x010101);
      break;
    case Pixels::index:
      // Goes through the whole table, not just the entries that were set, because open() has
      // counted 1024 bytes.
      for (const auto &[red, green, blue] : palette().colours) {
        const uint8_t entry[] = {blue, green, red, 0};
        out().write(entry);
      }
  }
}

bool BmpDriver::write_row(int, const uint8_t *pixels) {
  // A render that was aborted leaves no picture.
  if (!is_complete() && g_render_state.abort_request) return true;
  const size_t size = image().row_bytes();
  out().write({pixels, size});
  out().zeros(row_stride(size, 8) - size);
  return true;
}

// --- reading -------------------------------------------------------------------------------------

class BmpReader : public ImageReader {
 private:
  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool read_bmp_header();
  bool check_format(int planes, uint32_t compression) const;
  void read_colour_map(uint32_t count, int entry_size);

  std::optional<ByteReader> file_;
  int bits_ = 0;
  std::array<std::array<uint8_t, 3>, 256> palette_ = {};  ///< red, green, blue
  vec<uint8_t> row_;
};

bool BmpReader::open(File file, const std::string &) {
  if (!file) {
    report(Severity::error, "ERR_BMP_NULL_FP", "BMPDecodeHeader()");
    return false;
  }
  file_.emplace(std::move(file));
  return read_bmp_header();
}

bool BmpReader::read_bmp_header() {
  const char *caller = "Read_BMP_Header_Info()";
  const bool has_magic = file_->byte() == 'B' && file_->byte() == 'M';
  file_->skip(8);
  const uint32_t pixel_offset = file_->u32();
  // The values are judged only while the reader is ok. A file that ends too early is left to the
  // check after the seek, which reports it as such.
  if (file_->ok() && !has_magic) {
    report(Severity::error, "ERR_BMP_READ2", caller);
    return false;
  }
  const uint32_t header_size = file_->u32();
  const bool is_os2 = header_size == kOs2HeaderSize;
  if (file_->ok() && (header_size < kOs2HeaderSize || header_size > kOs2V2HeaderSize)) {
    report(Severity::error, "ERR_BMP_READ3", caller, header_size);
    return false;
  }
  if (file_->ok() && !is_os2 && header_size != kWindowsHeaderSize &&
      header_size != kOs2V2HeaderSize) {
    report(Severity::error, "ERR_BMP_READ7", caller, header_size);
    return false;
  }
  // OS/2 headers have unsigned 16-bit sides, the others signed 32-bit ones, where a negative
  // height puts the top row first. In 64 bits even -2147483648 can be negated without overflow.
  const int64_t width = is_os2 ? file_->u16() : static_cast<int32_t>(file_->u32());
  const int64_t height = is_os2 ? file_->u16() : static_cast<int32_t>(file_->u32());
  const int planes = file_->u16();
  bits_ = file_->u16();
  uint32_t compression = 0, colours = 0;
  if (!is_os2) {
    compression = file_->u32();
    file_->skip(12);  // the size of the pixels and the resolution
    colours = file_->u32();
  }
  file_->seek(kFileHeaderSize + header_size);
  if (!file_->ok()) {
    report(Severity::error, "ERR_BMP_READ1", caller);
    return false;
  }
  if (colours == UINT32_MAX) {
    report(Severity::error, "ERR_BMP_READ11", caller);
    return false;
  }
  if (!check_format(planes, compression)) return false;

  if (bits_ <= 8) {
    // Zero means as many as the depth allows, 16 for 4 bits. The shift relies on a depth that
    // check_format() has let through.
    if (colours == 0) colours = 1 << bits_;
    if (colours > palette_.size()) {
      report(Severity::error, "ERR_BMP_READ8", caller, colours);
      return false;
    }
    read_colour_map(colours, is_os2 ? 3 : 4);
  }
  // The pixels may not start inside the headers or the colour map; a gap after them is allowed and
  // skipped.
  if (file_->ok() && pixel_offset < file_->position()) {
    report(Severity::error, "ERR_BMP_READ9", caller);
    return false;
  }
  file_->seek(pixel_offset);
  if (!file_->ok()) {
    report(Severity::error, "ERR_BMP_READ11", caller);
    return false;
  }
  info_.channels = 3;
  info_.bottom_up = height >= 0;
  return accept_size(caller, width, std::abs(height));
}

bool BmpReader::check_format(int planes, uint32_t compression) const {
  const char *caller = "Read_BMP_Header_Info()";
  if (bits_ != 1 && bits_ != 4 && bits_ != 8 && bits_ != 24) {
    report(Severity::error, "ERR_BMP_READ5", caller, bits_);
  } else if (planes != 1) {
    report(Severity::error, "ERR_BMP_READ4", caller, planes);
  } else if (compression != 0) {
    report(Severity::error, "ERR_BMP_READ6", caller);
  } else {
    return true;
  }
  return false;
}

void BmpReader::read_colour_map(uint32_t count, int entry_size) {
  for (uint32_t i = 0; i < count; ++i) {
    uint8_t entry[4];
    file_->read({entry, static_cast<size_t>(entry_size)});
    palette_[i] = {entry[2], entry[1], entry[0]};
  }
}

bool BmpReader::read_row(const PixelRow &row) {
  const size_t width = info_.width;
  // The filler is read too, which leaves the file at the start of the next row.
  row_.resize(row_stride(width, bits_));
  if (!file_->read(row_)) {
    report(Severity::error, "ERR_BMP_READ10", "Read_BMP_Scanline()");
    return false;
  }
  const auto [red, green, blue, alpha] = row;
  const uint8_t *pixels = row_.data();
  if (bits_ == 24) {
    for (size_t x = 0; x < width; ++x, pixels += 3) {
      red[x] = pixels[2];
      green[x] = pixels[1];
      blue[x] = pixels[0];
    }
    return true;
  }
  for (size_t x = 0, bits = bits_; x < width; ++x) {
    const auto &colour = palette_[packed_pixel(pixels, x, bits)];
    red[x] = colour[0];
    green[x] = colour[1];
    blue[x] = colour[2];
  }
  return true;
}

}  // namespace

std::unique_ptr<FileDriver> make_bmp_driver() {
  return std::make_unique<BmpDriver>();
}
std::unique_ptr<ImageReader> make_bmp_reader() {
  return std::make_unique<BmpReader>();
}

}  // namespace qv
