/*
 * Moves bytes between image files and memory, with errors kept in a flag instead of being thrown.
 * The reader serves requests from its buffer and refills it when it runs out; a seek within the
 * buffered range only moves the index. Positions count from the start of the file, even if it was
 * handed over further on.
 */
#include "image/byte_io.h"

#include <sys/types.h>

#include <algorithm>
#include <cstring>

namespace qv {

ByteReader::ByteReader(File file)
    : file_(std::move(file)), buffer_(std::make_unique<uint8_t[]>(kBufferSize)) {
  std::setvbuf(file_.get(), nullptr, _IONBF, 0);
  const off_t start = ftello(file_.get());
  if (start < 0 || fseeko(file_.get(), 0, SEEK_END) != 0) {
    ok_ = false;
    return;
  }
  // If ftello fails with -1, the start serves as the end.
  size_ = static_cast<uint64_t>(std::max(ftello(file_.get()), start));
  buffer_offset_ = static_cast<uint64_t>(start);
  ok_ = fseeko(file_.get(), start, SEEK_SET) == 0;
}

bool ByteReader::fill() {
  if (!ok_) return false;
  // Must come before filled_ is overwritten: the new buffer begins where the old one ended.
  buffer_offset_ += filled_;
  next_ = 0;
  filled_ = std::fread(buffer_.get(), 1, kBufferSize, file_.get());
  return ok_ = filled_ > 0;
}

bool ByteReader::read(std::span<uint8_t> out) {
  while (!out.empty()) {
    if (next_ == filled_ && !fill()) {
      std::ranges::fill(out, uint8_t{0});
      return false;
    }
    const size_t count = std::min(out.size(), filled_ - next_);
    std::memcpy(out.data(), &buffer_[next_], count);
    next_ += count;
    out = out.subspan(count);
  }
  return ok_;
}

void ByteReader::seek(uint64_t position) {
  if (!ok_) return;
  // The end of the buffer is included, since the file itself stands there and the next read simply
  // refills.
  if (position >= buffer_offset_ && position <= buffer_offset_ + filled_) {
    next_ = static_cast<size_t>(position - buffer_offset_);
    return;
  }
  // Limited to the size so that remaining() cannot wrap below 0 after a seek past the end, which
  // skip() provokes with size_ + 1.
  buffer_offset_ = std::min(position, size_);
  next_ = filled_ = 0;
  ok_ = position <= size_ && fseeko(file_.get(), static_cast<off_t>(position), SEEK_SET) == 0;
}

void ByteWriter::write(std::span<const uint8_t> bytes) {
  if (!ok_) return;
  ok_ = std::fwrite(bytes.data(), 1, bytes.size(), file_) == bytes.size();
  position_ += bytes.size();
}

void ByteWriter::text(std::string_view text, size_t width) {
  text = text.substr(0, width);
  write({reinterpret_cast<const uint8_t *>(text.data()), text.size()});
  zeros(width - text.size());
}

void ByteWriter::zeros(size_t count) {
  constexpr uint8_t kZeros[512] = {};
  for (; count > 0 && ok_; count -= std::min(count, sizeof kZeros)) {
    write({kZeros, std::min(count, sizeof kZeros)});
  }
}

}  // namespace qv
