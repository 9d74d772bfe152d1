/*
 * Owns the three buffers of a postage stamp (data, palette and indices) and moves stamps to and
 * from scene files. Buffers are made through PostageStamp::allocate, which sets pointer and length
 * together, and freed there or in the destructor. The writer states the three lengths ahead of the
 * buffers, and the reader compares them with what it got before it replaces the caller's stamp.
 */
#include "scene/postage_stamp.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

#include "core/report.h"
#include "quivex/core.h"
#include "scene/bdf.h"

namespace qv {
namespace {

// A null buffer gives an empty span whatever its length says, so callers need no test of their
// own.
std::span<const uint8_t> bytes_of(const uint8_t *buffer, uint32_t length) {
  return {buffer, buffer ? length : 0};
}

// Null equals only null here, and the lengths must agree before the bytes are compared.
bool same_buffer(const uint8_t *a, uint32_t a_length, const uint8_t *b, uint32_t b_length) {
  return !a == !b && a_length == b_length &&
         std::ranges::equal(bytes_of(a, a_length), bytes_of(b, b_length));
}

void copy_buffer(uint8_t *&buffer, uint32_t &length, std::span<const uint8_t> bytes) {
  // The pointer still is the source's, copied with the record. Unless it is cleared first,
  // allocate would free the buffer of the stamp being copied.
  buffer = nullptr;
  if (!PostageStamp::allocate(buffer, length, bytes.size())) return;
  std::ranges::copy(bytes, buffer);
}

void write_buffer(BdfWriter &file, uint16_t opcode, std::span<const uint8_t> bytes) {
  if (!bytes.empty()) file.raw(opcode, std::as_bytes(bytes));
}

void read_buffer(BdfReader &file, uint8_t *&buffer, uint32_t &length) {
  const std::vector<std::byte> bytes = file.read_raw();
  // Without memory the length stays 0, which the comparison with the stated lengths turns into a
  // failed read. A repeated opcode replaces the earlier buffer.
  if (!PostageStamp::allocate(buffer, length, bytes.size())) return;
  std::ranges::transform(bytes, buffer, [](std::byte b) { return static_cast<uint8_t>(b); });
}

}  // namespace

PostageStamp::PostageStamp(const PostageStamp &other) : SnapShotImage_Info(other) {
  copy_buffer(data, data_length, bytes_of(other.data, other.data_length));
  copy_buffer(palette, palette_length, bytes_of(other.palette, other.palette_length));
  copy_buffer(indices, index_length, bytes_of(other.indices, other.index_length));
}

// The source is left with an empty record, so that its destructor does not free the buffers that
// have moved.
PostageStamp::PostageStamp(PostageStamp &&other) noexcept
    : SnapShotImage_Info(std::exchange(static_cast<SnapShotImage_Info &>(other), {})) {}

// The argument is already a copy or a moved stamp. After the swap it holds the old buffers and
// frees them as it goes, which also makes self-assignment work.
PostageStamp &PostageStamp::operator=(PostageStamp other) noexcept {
  std::swap(static_cast<SnapShotImage_Info &>(*this), static_cast<SnapShotImage_Info &>(other));
  return *this;
}

PostageStamp::~PostageStamp() {
  Qv_Free_Memory(data);
  Qv_Free_Memory(palette);
  Qv_Free_Memory(indices);
}

bool PostageStamp::operator==(const PostageStamp &other) const {
  const auto words = [](const PostageStamp &s) {
    return std::array{s.complete,     s.failed,        s.present,        s.width, s.height,
                      s.source_width, s.source_height, s.bits_per_index, s.extra};
  };
  return words(*this) == words(other) &&
         same_buffer(data, data_length, other.data, other.data_length) &&
         same_buffer(palette, palette_length, other.palette, other.palette_length) &&
         same_buffer(indices, index_length, other.indices, other.index_length);
}

// The pointer passed in must be null or own its buffer, since it is freed first. A size of 0 also
// answers false, with a null buffer and length 0.
bool PostageStamp::allocate(uint8_t *&buffer, uint32_t &length, size_t size) {
  Qv_Free_Memory(buffer);
  buffer = size > 0 ? static_cast<uint8_t *>(Qv_Alloc_Memory(false, true, size)) : nullptr;
  length = buffer ? static_cast<uint32_t>(size) : 0;
  return buffer != nullptr;
}

// A stamp of 64 by 64 needs at least 768 palette bytes and 4096 index bytes; `data` may be
// missing. The product is taken in size_t because two large 16-bit sizes would overflow an int.
bool PostageStamp::is_usable() const {
  return complete && width > 0 && height > 0 && palette && palette_length >= kPaletteBytes &&
         indices && index_length >= size_t{width} * height;
}

void write_bdf_snapshot_image(BdfWriter &file, const PostageStamp &stamp, StampBlock kind) {
  const auto data = bytes_of(stamp.data, stamp.data_length);
  const auto palette = bytes_of(stamp.palette, stamp.palette_length);
  const auto indices = bytes_of(stamp.indices, stamp.index_length);
  if (data.empty() && palette.empty() && indices.empty()) return;

  const BdfWriter::Block block(file, static_cast<uint16_t>(kind));
  file.shorts(0x935, stamp.width);
  file.shorts(0x936, stamp.height);
  file.shorts(0x93d, stamp.source_width);
  file.shorts(0x93e, stamp.source_height);
  file.shorts(0x937, stamp.bits_per_index);
  file.longs(0x938, data.size(), palette.size(), indices.size());
  file.shorts(0x93c, stamp.extra);
  write_buffer(file, 0x939, data);
  write_buffer(file, 0x93a, palette);
  write_buffer(file, 0x93b, indices);
}

bool read_bdf_snapshot_image(BdfReader &file, StampBlock kind, PostageStamp &stamp) {
  const char *const caller = running_command();
  PostageStamp read;
  // Lengths that the block never states count as 0, so a buffer without a stated length fails the
  // comparison below.
  std::array<uint32_t, 3> stated = {};
  const auto word = [&](uint16_t &field) {
    field = static_cast<uint16_t>(file.read_short());
    return true;
  };
  const auto buffer = [&](uint8_t *&bytes, uint32_t &length) {
    read_buffer(file, bytes, length);
    return true;
  };
  const bool ok = file.read_block(caller, static_cast<uint16_t>(kind), [&](uint16_t opcode) {
    switch (opcode) {
      case 0x935:
        return word(read.width);
      case 0x936:
        return word(read.height);
      case 0x93d:
        return word(read.source_width);
      case 0x93e:
        return word(read.source_height);
      case 0x937:
        return word(read.bits_per_index);
      case 0x93c:
        return word(read.extra);
      case 0x938:
        for (uint32_t &length : stated) length = static_cast<uint32_t>(file.read_long());
        return true;
      case 0x939:
        return buffer(read.data, read.data_length);
      case 0x93a:
        return buffer(read.palette, read.palette_length);
      case 0x93b:
        return buffer(read.indices, read.index_length);
    }
    return false;
  });
  if (!ok) return false;
  const std::array found = {read.data_length, read.palette_length, read.index_length};
  // Finds the first length that differs: with 0, 768, 4096 stated and 0, 768, 4000 found, `want`
  // points at 4096, which the report names.
  if (const auto [want, got] = std::ranges::mismatch(stated, found); want != stated.end()) {
    report(Severity::error, "ERR_BDF_SNAPSHOT_MEM", caller, *want);
    file.fail();
    return false;
  }
  read.present = 1;
  // is_usable tests `complete` itself, so it must be 1 before the call. A block that reads well
  // but has too few indices for its size still succeeds, with `complete` at 0.
  read.complete = 1;
  read.complete = read.is_usable();
  stamp = std::move(read);
  return true;
}

}  // namespace qv
