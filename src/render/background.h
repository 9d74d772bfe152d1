// The background: what shows where no object covers a pixel.
#pragma once

#include <memory>

#include "render/view.h"
#include "scene/options.h"

namespace qv {

class Background {
 public:
  /// `shown` off: it is black.
  Background(const SceneOptions &options, bool shown);
  ~Background();

  /// Until the size of the image is known, only a background of one colour can be evaluated; the
  /// others are black.
  void set_size(int width, int height);
  bool is_ready() const { return width_ > 0; }
  /// Prepares the textures of a surface. Until then it shows its plain colour.
  void look_through(const Camera::Settings &camera, const ImageSize &size, const View &view);

  enum class Varies { nowhere, by_row, by_pixel };
  Varies varies() const;

  /// The colour at a pixel, counted from the left and the bottom, without fog and mist. The alpha
  /// is 0, so that a picture's alpha shows what objects cover.
  QvRgba at_pixel(int x, int y) const;

 private:
  QvRgba colour(int x, int y) const;

  class TexturedSurface;

  const SceneOptions &options_;
  const bool shown_;
  float width_ = 0, height_ = 0;
  std::unique_ptr<const TexturedSurface> textured_;
};

}  // namespace qv
