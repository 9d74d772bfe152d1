// The background: what shows where no object covers a pixel.
#pragma once

#include "scene/options.h"

namespace qv {

class Background {
 public:
  /// `shown` off: it is black.
  Background(const SceneOptions &options, bool shown) : options_(options), shown_(shown) {}

  /// Until the size of the image is known, only a background of one colour can be evaluated; the
  /// others are black.
  void set_size(int width, int height);
  bool is_ready() const { return width_ > 0; }

  enum class Varies { nowhere, by_row, by_pixel };
  Varies varies() const;

  /// The colour at a pixel, counted from the left and the bottom, without fog and mist. The alpha
  /// is 0, so that a picture's alpha shows what objects cover.
  QvRgba at_pixel(int x, int y) const;
  /// The same at a place of the image, x and y from 0 to 1.
  QvRgba at(float x, float y) const;

 private:
  /// x and y in pixels.
  QvRgba colour(float x, float y) const;

  const SceneOptions &options_;
  const bool shown_;
  float width_ = 0, height_ = 0;
};

}  // namespace qv
