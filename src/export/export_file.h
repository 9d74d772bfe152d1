// The file that an exporter writes: text with the line ends that the user wants, or little-endian
// binary data whose lengths can be filled in afterwards. A failed write is remembered, so that only
// the end of the file has to ask. It goes when what is under way is aborted; a host may jump out of
// that, so it must not live on the stack.
//
//   file.print("v ", position, '\n');      numbers with the digits that they need to be read back
//
//   const uint64_t length = file.position();
//   file.u32(0);
//   ...
//   file.patch_u32(length, file.position() - length + 2);
#pragma once

#include <concepts>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "core/abortable.h"
#include "core/files.h"
#include "quivex/types.h"

namespace qv {

/// A number with blanks behind it, up to a width.
struct Padded {
  float value;
  int width;
};

/// A name as a comment can hold it: on one line, and without the end of a C comment.
std::string comment_text(std::string_view name);
/// A text in double quotes, as most formats write strings.
std::string quoted(std::string_view text);

/// Numbers too small to matter as 0.
inline float tidy(float value) {
  return value > -1e-6f && value < 1e-6f ? 0 : value;
}
inline QdVector tidy(const QdVector &v) {
  return {tidy(v.x), tidy(v.y), tidy(v.z)};
}

class ExportFile : public Abortable {
 public:
  /// Removes the file unless it was finished.
  ~ExportFile() override { discard(); }
  void abort() override { discard(); }

  /// Opens a file along the working directory; false when that fails.
  bool open(std::string_view name);
  const std::string &path() const { return path_; }

  /// Closes the file; false when some of it did not reach the disk.
  bool finish();
  /// Lets go of everything; a file that was not finished is removed.
  void discard();
  bool failed() const { return failed_; }
  /// Hands on what has been written so far, for those who have to know whether it arrived.
  void flush();

  // --- text --------------------------------------------------------------------------------------

  void set_line_end(std::string_view line_end) { line_end_ = line_end; }
  std::string_view line_end() const { return line_end_; }

  /// Writes texts, characters, numbers, and vectors as three numbers with blanks between them.
  template <class... Parts>
  void print(const Parts &...parts) {
    (put(parts), ...);
  }

  // --- binary ------------------------------------------------------------------------------------

  void bytes(std::string_view data);
  void u8(uint32_t value) { little_endian<1>(value); }
  void u16(uint32_t value) { little_endian<2>(value); }
  void u32(uint32_t value) { little_endian<4>(value); }
  void f32(float value) {
    uint32_t bits;
    std::memcpy(&bits, &value, sizeof bits);
    u32(bits);
  }
  void vector(const QdVector &v) {
    f32(v.x);
    f32(v.y);
    f32(v.z);
  }

  uint64_t position() const { return flushed_ + used_; }
  /// Replaces four bytes that have been written.
  void patch_u32(uint64_t position, uint32_t value);

 private:
  static constexpr size_t kBufferSize = size_t{1} << 18;
  static constexpr size_t kLongestNumber = 64;

  void put(std::string_view text);
  void put(const char *text) { put(std::string_view(text)); }
  void put(const std::string &text) { put(std::string_view(text)); }
  void put(char c) {
    if (c == '\n') {
      bytes(line_end_);
    } else {
      room(1)[0] = c;
      ++used_;
    }
  }
  void put(std::integral auto value) { put_integer(value); }
  void put(std::floating_point auto value) { put(Padded{static_cast<float>(value), 0}); }
  void put(const Padded &number);
  void put(const QdVector &v) { print(v.x, ' ', v.y, ' ', v.z); }
  void put_integer(int64_t value);

  template <int kBytes>
  void little_endian(uint32_t value) {
    char *const to = room(kBytes);
    for (int i = 0; i < kBytes; ++i) to[i] = static_cast<char>(value >> 8 * i);
    used_ += kBytes;
  }

  /// Where the next bytes go; there is room for that many.
  char *room(size_t count) {
    if (kBufferSize - used_ < count) flush();
    return buffer_.get() + used_;
  }

  File file_;
  std::string path_;
  std::string line_end_ = "\r\n";
  std::unique_ptr<char[]> buffer_;
  size_t used_ = 0;       ///< bytes in the buffer
  uint64_t flushed_ = 0;  ///< bytes before it
  bool failed_ = false;
};

}  // namespace qv
