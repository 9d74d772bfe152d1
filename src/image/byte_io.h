// Bytes and numbers of image files, in stated widths and byte order.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "core/files.h"

namespace qv {

/// Reads a file through a buffer of its own. Nothing is read past the end: from there on all values
/// are 0 and ok() stays false, so that a format can test it once after a group of reads.
class ByteReader {
 public:
  explicit ByteReader(File file);

  bool ok() const { return ok_; }
  uint64_t size() const { return size_; }
  uint64_t position() const { return buffer_offset_ + next_; }
  uint64_t remaining() const { return size_ - position(); }

  uint8_t byte() { return next_ < filled_ || fill() ? buffer_[next_++] : 0; }
  bool read(std::span<uint8_t> out);
  void skip(uint64_t bytes) { seek(bytes > remaining() ? size_ + 1 : position() + bytes); }
  void seek(uint64_t position);

  // Little-endian, and big-endian with _be.
  uint16_t u16() {
    const uint16_t low = byte();
    return static_cast<uint16_t>(low | byte() << 8);
  }
  uint32_t u32() {
    const uint32_t low = u16();
    return low | static_cast<uint32_t>(u16()) << 16;
  }
  uint16_t u16_be() {
    const uint16_t high = byte();
    return static_cast<uint16_t>(high << 8 | byte());
  }
  uint32_t u32_be() {
    const uint32_t high = u16_be();
    return high << 16 | u16_be();
  }

 private:
  static constexpr size_t kBufferSize = 1 << 16;
  bool fill();

  File file_;
  uint64_t size_ = 0;
  std::unique_ptr<uint8_t[]> buffer_;
  uint64_t buffer_offset_ = 0;  ///< of the buffer's first byte in the file
  size_t next_ = 0, filled_ = 0;
  bool ok_ = true;
};

/// A pixel of a row whose pixels have 1, 2, 4 or 8 bits, the leftmost in a byte's highest bits.
inline int packed_pixel(const uint8_t *row, size_t x, int bits) {
  const size_t bit = x * bits;
  return row[bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1);
}

/// Writes little-endian. After a failed write ok() stays false and nothing more is written.
class ByteWriter {
 public:
  ByteWriter() = default;
  explicit ByteWriter(FILE *file) : file_(file) {}

  bool ok() const { return ok_; }
  uint64_t position() const { return position_; }

  void write(std::span<const uint8_t> bytes);
  void text(std::string_view text, size_t width);  ///< cut or filled with zeros to the width
  void zeros(size_t count);
  void u8(uint8_t value) { write({&value, 1}); }
  void u16(uint16_t value) {
    const uint8_t bytes[] = {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8)};
    write(bytes);
  }
  void u32(uint32_t value) {
    u16(static_cast<uint16_t>(value));
    u16(static_cast<uint16_t>(value >> 16));
  }

 private:
  FILE *file_ = nullptr;
  uint64_t position_ = 0;
  bool ok_ = true;
};

}  // namespace qv
