// Where the picture of a pass goes. The output devices are one target; pictures that the library
// makes for itself have others.
#pragma once

#include <memory>

#include "quivex/types.h"

namespace qv {

class RenderPass;

/// A pass owns its target. When the host aborts it, or jumps out of it, the target goes with it, so
/// results live elsewhere.
class ImageTarget {
 public:
  virtual ~ImageTarget() = default;

  /// May change the size of the pass's image. False after a report.
  virtual bool open(RenderPass &) { return true; }
  /// Takes a row, premultiplied by alpha; null for one that shows the background only.
  virtual void row(int row, int frame_row, const QvRgba *line) = 0;
  /// The picture is finished, or has been aborted. A fatal report on the way calls this again, to
  /// do what is left.
  virtual void close() {}

  /// True when pixels may also come one by one, as soon as they are known.
  virtual bool takes_pixels() const { return false; }
  virtual void pixel(int /*x*/, int /*y*/, const QvRgba &) {}
};

/// The output devices: lays the rows over the background.
std::unique_ptr<ImageTarget> make_device_target();

}  // namespace qv
