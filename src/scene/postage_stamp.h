// Postage stamps: small pictures with a palette that preview an image, a pattern or a surface.
#pragma once

#include <cstddef>
#include <cstdint>

#include "quivex/materials.h"

namespace qv {

class BdfReader;
class BdfWriter;

/// A record that hosts see, and fill: its buffers come from Qv_Alloc_Memory. Copies are deep.
struct PostageStamp : SnapShotImage_Info {
  static constexpr int kSize = 64;  ///< of the stamps that the library makes
  static constexpr int kPaletteBytes = 3 * 256;

  PostageStamp() : SnapShotImage_Info{} { bits_per_index = 8; }
  PostageStamp(const PostageStamp &other);
  PostageStamp(PostageStamp &&other) noexcept;
  PostageStamp &operator=(PostageStamp other) noexcept;
  ~PostageStamp();

  bool operator==(const PostageStamp &other) const;

  /// A finished picture with all that its sizes promise, whoever filled it.
  bool is_usable() const;

  /// Makes a buffer of that size, in place of the one there; false when there is no memory.
  static bool allocate(uint8_t *&buffer, uint32_t &length, size_t size);
};

/// The opcodes of the two kinds of blocks in scene files.
enum class StampBlock : uint16_t { entity = 0x442, image = 0x444 };

/// Writes a stamp's block; nothing for one without any buffer.
void write_bdf_snapshot_image(BdfWriter &file, const PostageStamp &stamp, StampBlock kind);
/// Reads a block whose start has been read; false after a report, and then `stamp` is as before.
bool read_bdf_snapshot_image(BdfReader &file, StampBlock kind, PostageStamp &stamp);

}  // namespace qv
