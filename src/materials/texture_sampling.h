// Colours out of texture images.
#pragma once

#include <array>
#include <optional>

#include "core/lanes.h"
#include "materials/texture_image.h"

namespace qv {

/// What the samples of a mapping have in common. Made once for a surface and a pass, or for any
/// group of samples; it loads the image and makes its levels, so that sampling changes nothing.
/// It holds on to the mapping's image, whose pixels must stay while it is used.
struct TextureSampler {
  /// The part of a level that the mapping shows, in texels.
  struct Level {
    const Texel *texels = nullptr;
    int edge = 1;
    int first_column = 0, last_column = 0;
    int first_row = 0, last_row = 0;
  };

  /// Nothing when there is no picture to be had. `caller` is named in reports.
  static std::optional<TextureSampler> make(const ImageMapping &mapping, const char *caller);

  bool is_grey = false;    ///< the picture has one value beside its alpha
  bool has_alpha = false;  ///< else all samples are opaque
  Code filter = tok::MIPMAP;
  const PostageStamp *stamp = nullptr;  ///< takes the place of the picture

  const TextureImage *image = nullptr;
  TextureWindow window;
  bool wrap_u = true, wrap_v = true;
  bool pointwise = false;  ///< single texels, without blending
  bool top_only = false;   ///< the smaller levels are not used
  float u_extent = 1, v_extent = 1;
  float footprint_scale = 1;  ///< from a sample's footprint to that in the window
  int top_level = 0, lowest_level = 0;
  std::array<Level, kMipLevels> levels;

 private:
  void measure_levels();
};

/// Eight samples at (u, v) of the mapping, whose footprints are that wide in its units. Grey is the
/// same in red, green and blue. Lanes that are not active answer anything.
void sample_texture_image(const TextureSampler &sampler, const Lanes &u, const Lanes &v,
                          const Lanes &footprint, const Mask &active, LaneColour &out);
QvRgba sample_texture_image(const TextureSampler &sampler, float u, float v, float footprint);

/// A sample of one level at a place of the whole square, 0 to 1.
QvRgba sample_mipmap(const TextureSampler &sampler, int level, float u, float v);

}  // namespace qv
