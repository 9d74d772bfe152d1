// Reduction of an image to a palette, as the output-device layer uses it.
#pragma once

#include <memory>
#include <span>

#include "quivex/types.h"

namespace qv {

/// Collects the pixels of one image; then it makes palettes of any size from them.
class ImageQuantizer {
 public:
  virtual ~ImageQuantizer() = default;

  /// Tells the image's size, once, before the first pixel.
  virtual void begin(int width, int height) = 0;
  /// A row of the image's width; rows count from 0 at the bottom. Of a constant row only the first
  /// pixel is read.
  virtual void add_row(int row, const QdColor *colours, bool constant) = 0;
  virtual void add_pixels(int x, int row, int count, const QdColor &colour) = 0;

  /// Makes a palette of that many colours; false after a report. No pixels may follow.
  virtual bool quantize(int colours) = 0;
  virtual std::span<const QdColor> palette() const = 0;
  /// A row as places in the palette.
  virtual void index_row(int row, uint16_t *indices) const = 0;
};

/// Null after a report when there is none to be had.
std::unique_ptr<ImageQuantizer> make_image_quantizer();

}  // namespace qv
