// The size of an image, and how it follows from the camera, the options and the device.
#pragma once

#include "quivex/image.h"
#include "scene/camera.h"
#include "scene/options.h"

namespace qv {

struct ImageSize {
  int width = 0, height = 0;  ///< what is put out
  int frame_height = 0;       ///< of the whole image: field rendering puts out every other row
  int requested_width = 0, requested_height = 0;  ///< before the camera's form was applied
  float pixel_aspect = 1;
  float x_scale = 1, y_scale = 1;  ///< the camera's window grows by them to fill the image

  /// For an area of a larger picture: the pixels of that one on each side.
  int left = 0, bottom = 0, right = 0, top = 0;
  int whole_width() const { return left + width + right; }
  int whole_height() const { return bottom + frame_height + top; }
  bool is_area() const { return left || bottom || right || top; }
  /// Where the area lies in the larger picture, with some pixels around it.
  Viewport area(int margin = 0) const;
};

/// What a device would like. Values below 1 are no wish.
struct SizeWish {
  int width = -1, height = -1;
  float pixel_aspect = -1;
  bool over_options = false;  ///< it comes before the resolution that the options give
};
SizeWish wish_of(const QvOutputDriver &driver);

/// What decides about the size of an image.
class SizeRules {
 public:
  /// With an area, the image is that part of what it would be otherwise, in whole pixels.
  SizeRules(const SceneOptions &options, const Camera::Settings &camera,
            const std::optional<Viewport> &area = {});
  /// An image that has that size, whatever the scene and the device say.
  SizeRules(int width, int height);
  /// For the current scene and its active camera.
  static SizeRules of_scene();

  ImageSize decide(const SizeWish &wish = {}) const;
  bool is_fixed() const { return fixed_; }

 private:
  struct Size {
    int x = 0, y = 0;
  };
  Size choose_resolution(const SizeWish &wish) const;
  Size fit_form(Size output, ImageSize &image) const;
  void cut_area(ImageSize &image) const;
  int field_height(int height) const;

  bool fixed_ = false;
  Size resolution_;        ///< of the options, or fixed
  Code field_ = tok::OFF;  ///< of the image that is put out
  Camera::Settings camera_;
  std::optional<Viewport> area_;
};

/// Tells the size in the record that hosts and output drivers see.
void publish_image_size(const ImageSize &size);
/// The size that was published last.
const ImageSize &current_image_size();
/// Makes that record ready for an image that begins.
void start_render_state(const ImageSize &size, Code render_level, bool fast_wireframe);

}  // namespace qv
