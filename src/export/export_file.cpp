/*
 * Collects what an exporter writes in a buffer of 256 KiB and passes it to stdio when room() finds
 * too little space left. Text, numbers and binary values all go that way, so flushed_ + used_ is
 * the position in the output. A failed write only sets failed_, and writing goes on until finish()
 * answers for all of it. finish(), abort() and the destructor end in discard(), after which
 * further writes land in memory and are lost.
 */
#include "export/export_file.h"

#include <charconv>

#include "scene/scene.h"

namespace qv {

std::string comment_text(std::string_view name) {
  std::string text(name);
  for (size_t i = 0; i < text.size(); ++i) {
    const bool ends_comment = text[i] == '/' && i > 0 && text[i - 1] == '*';
    if (ends_comment || static_cast<unsigned char>(text[i]) < ' ' || text[i] == 0x7f) text[i] = '_';
  }
  return text;
}

std::string quoted(std::string_view text) {
  std::string result = "\"";
  for (const char c : comment_text(text)) {
    if (c == '"' || c == '\\') result += '\\';
    result += c;
  }
  return result + '"';
}

bool ExportFile::open(std::string_view name) {
  file_ = open_file(name, "wb", g_scene->opt.confirm_overwrites, "QX_WORKING_DIR", &path_);
  if (!file_) return false;
  begin();
  std::setvbuf(file_.get(), nullptr, _IONBF, 0);
  buffer_ = std::make_unique_for_overwrite<char[]>(kBufferSize);
  used_ = 0;
  flushed_ = 0;
  failed_ = false;
  return true;
}

void ExportFile::flush() {
  // After an abort there is neither file nor buffer, but those who write may still go on.
  if (!file_ || std::fwrite(buffer_.get(), 1, used_, file_.get()) != used_) failed_ = true;
  if (!buffer_) buffer_ = std::make_unique_for_overwrite<char[]>(kBufferSize);
  flushed_ += used_;
  used_ = 0;
}

bool ExportFile::finish() {
  flush();
  failed_ = failed_ || !close_written_file(std::move(file_));
  discard();
  return !failed_;
}

void ExportFile::discard() {
  end();
  const bool is_partial = file_ || failed_;
  file_.reset();
  buffer_.reset();
  // A full count without a buffer makes the next room() call flush(), which allocates a new one.
  used_ = kBufferSize;
  if (is_partial) remove_partial_file(path_);
  path_.clear();
}

void ExportFile::patch_u32(uint64_t position, uint32_t value) {
  if (!file_) return;
  char bytes[4];
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<char>(value >> 8 * i);
  // Still in the buffer: with 262144 bytes flushed, position 262150 is offset 6.
  if (position >= flushed_) {
    std::memcpy(buffer_.get() + (position - flushed_), bytes, sizeof bytes);
    return;
  }
  flush();
  // The last seek goes back to the end, or the next flush would write over what follows the patch.
  const bool patched = !failed_ &&
                       std::fseek(file_.get(), static_cast<long>(position), SEEK_SET) == 0 &&
                       std::fwrite(bytes, 1, sizeof bytes, file_.get()) == sizeof bytes &&
                       std::fseek(file_.get(), 0, SEEK_END) == 0;
  if (!patched) failed_ = true;
}

void ExportFile::bytes(std::string_view data) {
  while (!data.empty()) {
    char *const to = room(1);
    const size_t count = std::min(data.size(), kBufferSize - used_);
    std::memcpy(to, data.data(), count);
    used_ += count;
    data.remove_prefix(count);
  }
}

void ExportFile::put(std::string_view text) {
  for (;;) {
    const size_t line = text.find('\n');
    bytes(text.substr(0, line));
    if (line == std::string_view::npos) return;
    bytes(line_end_);
    text.remove_prefix(line + 1);
  }
}

void ExportFile::put(const Padded &number) {
  char *const to = room(kLongestNumber);
  // 0.5 with width 8 becomes "0.5" and five blanks; a longer number is not cut. The width must not
  // exceed kLongestNumber, the room asked for above.
  char *end = std::to_chars(to, to + kLongestNumber, number.value, std::chars_format::general).ptr;
  while (end - to < number.width) *end++ = ' ';
  used_ += end - to;
}

void ExportFile::put_integer(int64_t value) {
  char *const to = room(kLongestNumber);
  used_ += std::to_chars(to, to + kLongestNumber, value).ptr - to;
}

}  // namespace qv
