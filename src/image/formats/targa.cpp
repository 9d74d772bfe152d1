/*
 * Reads and writes TARGA images one row at a time, with or without run lengths. Writing starts
 * with open(), which puts out the header and any colour map, goes on with write_row() for the
 * rows, and ends with close(), which appends the table of row positions, the extension and the
 * footer. Reading starts with open(), which takes in the header and any colour map, and goes on
 * with read_row(), which spreads the file's pixels over separate channel planes. The packer keeps
 * nothing between rows, while the unpacker carries an unfinished packet over to the next one.
 */
#include "image/formats/targa.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <optional>

#include "core/report.h"
#include "image/file_driver.h"
#include "image/image_reader.h"

namespace qv {

// --- run lengths ---------------------------------------------------------------------------------

namespace {

// A packet's header holds its count less one in seven bits, so 127 + 1 pixels is the most it can
// state.
constexpr int kLongestPacket = 128;

// Splits the row into packets: a header byte, then either one pixel to repeat or the pixels as
// they are. The one-byte pixels A A A B C become 82 A, 00 B, 00 C (headers in hexadecimal), six
// bytes for five pixels. The pixel size is a template argument, which gives the comparisons and
// copies a constant length.
template <size_t kBytes>
size_t pack_row(const uint8_t *pixels, uint8_t *out, int left) {
  uint8_t *const start = out;
  // Whether a pixel equals the one behind it.
  const auto repeats = [&](int i) {
    // This reads pixel i + 1 too, so the loops below must keep i + 1 less than left.
    return std::memcmp(pixels + i * kBytes, pixels + (i + 1) * kBytes, kBytes) == 0;
  };
  while (left > 0) {
    const bool is_run = left > 1 && repeats(0);
    // A packet without a run stops before a pixel that equals its successor, so that the run can
    // begin a packet: A B C C gives 01 A B and then 81 C.
    int count = 1;
    if (is_run) {
      const int limit = std::min(kLongestPacket, left);
      // The first count pixels are known to be equal, and repeats(count - 1) compares the last of
      // them with the next.
      for (count = 2; count < limit && repeats(count - 1);) ++count;
    } else {
      // The row's last pixel is left to a packet of its own.
      const int limit = std::min(kLongestPacket, left - 1);
      while (count < limit && !repeats(count)) ++count;
    }
    *out++ = static_cast<uint8_t>((is_run ? 0x80 : 0) | (count - 1));
    const size_t stored = is_run ? kBytes : count * kBytes;
    std::memcpy(out, pixels, stored);
    out += stored;
    pixels += count * kBytes;
    left -= count;
  }
  return out - start;
}

}  // namespace

size_t write_targa_runs(const uint8_t *pixels, uint8_t *out, int count, int bytes_per_pixel) {
  switch (bytes_per_pixel) {
    case 1:
      return pack_row<1>(pixels, out, count);
    case 2:
      return pack_row<2>(pixels, out, count);
    case 3:
      return pack_row<3>(pixels, out, count);
    // Any size other than 1, 2 or 3 is packed as 4 bytes.
    default:
      return pack_row<4>(pixels, out, count);
  }
}

bool TargaRunReader::read_targa_runs(std::span<uint8_t> out, int bytes_per_pixel,
                                     ByteReader &file) {
  const auto size = static_cast<size_t>(bytes_per_pixel);
  // The size must be 1 to 4, since it divides below and pixel_ holds four bytes. A rest of out
  // that is smaller than a pixel stays as it was.
  while (out.size() >= size && file.ok()) {
    if (pixels_left_ == 0) {
      const uint8_t header = file.byte();
      pixels_left_ = (header & 127) + 1;
      is_run_ = header & 128;
      // A run's pixel is read once and kept in the object, because the run may have to go on in
      // the next call. Header 83 hexadecimal means four equal pixels; if three fit this row, the
      // fourth opens the next.
      if (is_run_) file.read({pixel_, size});
    }
    const size_t count = std::min<size_t>(pixels_left_, out.size() / size);
    if (is_run_) {
      for (size_t i = 0; i < count; ++i) std::memcpy(&out[i * size], pixel_, size);
    } else {
      file.read(out.first(count * size));
    }
    out = out.subspan(count * size);
    pixels_left_ -= static_cast<int>(count);
  }
  return file.ok();
}

// --- writing -------------------------------------------------------------------------------------

namespace {

constexpr size_t kTextSize = 41;  // with its terminating zero
// Without the terminating zero, which write_comments() adds to the field size.
constexpr size_t kCommentLength = 80;
constexpr int kCommentLines = 4;

class TargaDriver : public FileDriver {
 public:
  // The format stores blue before red and write_row() passes pixels on unchanged, so they have to
  // arrive in that order.
  TargaDriver() { blue_first_ = true; }

 private:
  OptionResult set_option(std::string_view name, const std::string &value) override;
  bool open() override;
  bool write_row(int row, const uint8_t *pixels) override;
  bool close() override;

  void write_colour_map();
  void write_extension(uint32_t row_table);
  void write_comments();

  bool compression_ = true;
  // Room for one packed row, sized by open() and used again for the following rows.
  vec<uint8_t> packed_;
  // File positions of the rows in the order they were written; close() turns them into the row
  // table.
  std::vector<uint32_t> row_offsets_;
};

FileDriver::OptionResult TargaDriver::set_option(std::string_view name, const std::string &value) {
  if (name == "compression") return set_switch(value, compression_);
  if (name == "colormaplength") return set_colormap_length(value);
  if (name == "imagedescription") return set_image_description(value);
  return OptionResult::unknown;
}

bool TargaDriver::open() {
  // Grey images are written as mapped ones, with a map in which entry i is the grey level i.
  const bool grey = image().pixels == Pixels::alpha;
  const bool mapped = grey || image().pixels == Pixels::index;
  const int bytes = image().bytes_per_pixel();
  // The worst packing adds one header byte to each pixel, hence the extra width.
  packed_.resize(image().row_bytes() + image().width);

  out().u8(0);  // no image ID
  out().u8(mapped);
  // Type 1 is mapped and 2 is true colour; 8 more marks run lengths, so a packed colour image has
  // type 10.
  out().u8((mapped ? 1 : 2) + (compression_ ? 8 : 0));
  out().u16(0);
  out().u16(static_cast<uint16_t>(grey ? 256 : mapped ? palette().size : 0));
  out().u8(mapped ? 24 : 0);
  out().u16(0);
  out().u16(0);
  out().u16(static_cast<uint16_t>(image().width));
  out().u16(static_cast<uint16_t>(image().height));
  out().u8(static_cast<uint8_t>(8 * bytes));
  out().u8(bytes == 4 ? 0x28 : 0x20);  // top row first, 8 bits of alpha or none
  if (mapped) write_colour_map();
  return true;
}

void TargaDriver::write_colour_map() {
  const bool grey = image().pixels == Pixels::alpha;
  for (int i = 0; i < (grey ? 256 : palette().size); ++i) {
    const auto level = static_cast<uint8_t>(i);
    const auto [red, green, blue] =
        grey ? std::array<uint8_t, 3>{level, level, level} : palette().colours[i];
    // Map entries have blue first, like the pixels.
    const uint8_t entry[] = {blue, green, red};
    out().write(entry);
  }
}

bool TargaDriver::write_row(int, const uint8_t *pixels) {
  // The position must be taken before the row is written, since the table points to where rows
  // begin.
  row_offsets_.push_back(static_cast<uint32_t>(out().position()));
  if (compression_) {
    const size_t size =
        write_targa_runs(pixels, packed_.data(), image().width, image().bytes_per_pixel());
    out().write({packed_.data(), size});
  } else {
    out().write({pixels, image().row_bytes()});
  }
  return true;
}

// The footer has to be the file's last 26 bytes (4 + 4 + 18), because readers look for it from the
// end. The row table comes before the extension, which states where the table lies.
bool TargaDriver::close() {
  const auto row_table = static_cast<uint32_t>(out().position());
  for (const uint32_t offset : row_offsets_) out().u32(offset);
  const auto extension = static_cast<uint32_t>(out().position());
  write_extension(row_table);
  out().u32(extension);
  out().u32(0);  // no developer directory
  out().text("TRUEVISION-XFILE.", 18);
  return true;
}

void TargaDriver::write_extension(uint32_t row_table) {
  const std::time_t now = std::time(nullptr);
  std::tm date = {};
  localtime_r(&now, &date);

  // The size of the whole extension, including these two bytes. The fields below add up to it, so
  // a field can't change its width without breaking the ones behind it.
  out().u16(495);
  out().text("Quivex rendering library", kTextSize);
  write_comments();
  for (const int value : {date.tm_mon + 1, date.tm_mday, date.tm_year + 1900, date.tm_hour,
                          date.tm_min, date.tm_sec}) {
    out().u16(static_cast<uint16_t>(value));
  }
  out().zeros(kTextSize + 6);  // job name and time
  out().text("Quivex TARGA Output Driver", kTextSize);
  out().u16(100);  // version 1.00
  out().u8(' ');
  out().u32(0);  // key colour
  out().u16(1);  // pixel aspect ratio
  out().u16(1);
  // Gamma is stored as a fraction over 10: 2.2 becomes 22 / 10. The limit keeps the numerator
  // within 16 bits.
  out().u16(static_cast<uint16_t>(std::min(image().gamma * 10.0, 65535.0)));
  out().u16(10);
  out().u32(0);  // no colour correction
  out().u32(0);  // no postage stamp
  out().u32(row_table);
  out().u8(image().pixels == Pixels::rgba ? 4 : 0);  // premultiplied alpha or none
}

// Cuts the description into four fields of 80 characters and a zero. With 200 characters the
// fields take 80, 80, 40 and none; anything after the 320th is dropped.
void TargaDriver::write_comments() {
  std::string_view text = image_description();
  for (int line = 0; line < kCommentLines; ++line) {
    out().text(text.substr(0, kCommentLength), kCommentLength + 1);
    text.remove_prefix(std::min(kCommentLength, text.size()));
  }
}

// --- reading -------------------------------------------------------------------------------------

class TargaReader : public ImageReader {
 private:
  // The first four are kinds of image; kPacked is a bit that is added to them, as in 10 for packed
  // colour.
  enum Type { kNoImage = 0, kMapped = 1, kColour = 2, kGrey = 3, kPacked = 8 };
  struct Colour {
    uint8_t red, green, blue, alpha;
  };

  bool open(File file, const std::string &path) override;
  bool read_row(const PixelRow &row) override;

  bool read_targa_header();
  void read_colour_map(int first, int count, int entry_bits);
  Colour read_colour(int bits);
  /// 5 bits for each channel.
  static Colour unpack(uint8_t low, uint8_t high) {
    // The two bytes, low one first, hold a spare bit and then red, green and blue. Multiplying by
    // 8 takes 31 to 248, so full white comes out as 248. The spare bit is ignored and the pixel is
    // opaque.
    return {static_cast<uint8_t>((high >> 2 & 31) * 8),
            static_cast<uint8_t>(((high & 3) << 3 | low >> 5) * 8),
            static_cast<uint8_t>((low & 31) * 8), 255};
  }

  std::optional<ByteReader> file_;
  TargaRunReader runs_;
  int type_ = 0;
  int pixel_bytes_ = 0;
  bool mapped_ = false;
  // Pixels look this up with one byte, so 256 entries cover any index; those the file doesn't set
  // stay zero.
  std::array<Colour, 256> colour_map_ = {};
  vec<uint8_t> row_;
};

bool TargaReader::open(File file, const std::string &) {
  if (!file) {
    report(Severity::error, "ERR_TARGA_NULL_FP", "Read_Targa_Header()");
    return false;
  }
  file_.emplace(std::move(file));
  return read_targa_header();
}

bool TargaReader::read_targa_header() {
  const char *caller = "Read_TGA_Info()";
  const int id_length = file_->byte();
  const bool has_map = file_->byte() != 0;
  type_ = file_->byte();
  const int first = file_->u16();
  const int count = file_->u16();
  const int entry_bits = file_->byte();
  file_->skip(4);  // origin
  const int width = file_->u16();
  const int height = file_->u16();
  const int depth = file_->byte();
  const int descriptor = file_->byte();
  // The ID lies between the header and the colour map, so it must be passed over before the map is
  // read.
  file_->skip(id_length);
  // One check after all the reads is enough, as none of the values has been used for anything but
  // the skip.
  if (!file_->ok()) {
    report(Severity::error, "ERR_TARGA_READ_ERR", caller, 0);
    return false;
  }

  constexpr int kMaxSide = 8192;
  if (depth < 1 || depth > 32) {
    report(Severity::error, "ERR_TARGA_BAD1", caller, depth);
  } else if (width < 1 || width > kMaxSide) {
    report(Severity::error, "ERR_TARGA_BAD2", caller, width);
  } else if (height < 1 || height > kMaxSide) {
    // This lets through types 0 to 3 and 9 to 11. Type 0, a file without an image, is turned down
    // later by read_row().
    report(Severity::error, "ERR_TARGA_BAD3", caller, height);
  } else if ((type_ & ~kPacked) > kGrey || type_ == kPacked) {
    report(Severity::error, "ERR_TARGA_BAD4", caller, type_);
  } else {
    accept_size(width, height);
    info_.bottom_up = !(descriptor & 0x20);
    pixel_bytes_ = (depth + 7) / 8;
    mapped_ = has_map && (type_ & ~kPacked) == kMapped;
    // A map is read even if the pixels don't use it, because the pixels begin behind it.
    if (has_map) read_colour_map(first, count, entry_bits);
    const bool grey = (type_ & ~kPacked) == kGrey || pixel_bytes_ == 1;
    info_.channels = mapped_ ? (entry_bits == 32 ? 4 : 3) : grey ? 1 : std::max(pixel_bytes_, 3);
    return true;
  }
  return false;
}

void TargaReader::read_colour_map(int first, int count, int entry_bits) {
  for (int i = first; i < first + count && file_->ok(); ++i) {
    const Colour colour = read_colour(entry_bits);
    // Entries past the table are still read, to reach the pixels, and then dropped.
    if (i < static_cast<int>(colour_map_.size())) colour_map_[i] = colour;
  }
}

TargaReader::Colour TargaReader::read_colour(int bits) {
  // The size is one byte in the header, so at most 255 bits, and (255 + 7) / 8 = 32 bytes.
  uint8_t bytes[32] = {};
  file_->read({bytes, static_cast<size_t>(bits + 7) / 8});
  switch (bits) {
    case 15:
    case 16:
      return unpack(bytes[0], bytes[1]);
    case 24:
    case 32:
      return {bytes[2], bytes[1], bytes[0], bytes[3]};
    default:
      return {};
  }
}

bool TargaReader::read_row(const PixelRow &row) {
  const char *caller = "Read_Targa_Scanline()";
  if (type_ == kNoImage) {
    report(Severity::error, "ERR_TARGA_IMAGE_TYPE", caller, type_);
    return false;
  }
  const size_t width = info_.width;
  row_.resize(width * pixel_bytes_);
  const bool read =
      type_ & kPacked ? runs_.read_targa_runs(row_, pixel_bytes_, *file_) : file_->read(row_);
  if (!read) {
    report(Severity::error, "ERR_TARGA_READ_ERR", caller, rows_read());
    return false;
  }

  const uint8_t *pixel = row_.data();
  // A single channel goes to the red plane alone, and the other planes are left untouched.
  if (info_.channels == 1) {
    for (size_t x = 0; x < width; ++x, pixel += pixel_bytes_) row.red[x] = *pixel;
    return true;
  }
  for (size_t x = 0; x < width; ++x, pixel += pixel_bytes_) {
    const Colour colour = mapped_             ? colour_map_[*pixel]
                          : pixel_bytes_ == 2 ? unpack(pixel[0], pixel[1])
                                              : Colour{pixel[2], pixel[1], pixel[0], 255};
    row.red[x] = colour.red;
    row.green[x] = colour.green;
    row.blue[x] = colour.blue;
    // Without a map, four channels imply four-byte pixels, so pixel[3] exists here.
    if (info_.channels == 4) row.alpha[x] = mapped_ ? colour.alpha : pixel[3];
  }
  return true;
}

}  // namespace

std::unique_ptr<FileDriver> make_targa_driver() {
  return std::make_unique<TargaDriver>();
}
std::unique_ptr<ImageReader> make_targa_reader() {
  return std::make_unique<TargaReader>();
}

}  // namespace qv
