// The run lengths of TARGA rows, which MIP-map files use as well.
#pragma once

#include "image/byte_io.h"

namespace qv {

/// Packs a row of pixels of 1 to 4 bytes and answers the packed size, at most one byte a pixel
/// more.
size_t write_targa_runs(const uint8_t *pixels, uint8_t *out, int count, int bytes_per_pixel);

/// Unpacks rows. A packet may run on into the next row.
class TargaRunReader {
 public:
  /// Fills whole pixels; false when the file ends before.
  bool read_targa_runs(std::span<uint8_t> out, int bytes_per_pixel, ByteReader &file);

 private:
  int pixels_left_ = 0;  ///< of the current packet
  bool is_run_ = false;
  uint8_t pixel_[4] = {};
};

}  // namespace qv
