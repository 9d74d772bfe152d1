// Texture application: the layers of a surface change its values at samples, each what the previous
// ones have left.
#pragma once

#include <memory>
#include <vector>

#include "materials/ewa_filter.h"
#include "materials/patterns.h"
#include "materials/surface_sample.h"

namespace qv {

/// The active layers of a surface, ready for the samples of a primitive. It refers to the surface,
/// which must not change while it is used. Making it loads the images.
class TextureLayers {
 public:
  struct Use {
    bool images = true;    ///< the samples have texture coordinates
    bool patterns = true;  ///< else only those that change opacities are applied
    bool opacity = true;   ///< opacities matter in the picture
    bool opacity_only = false;
  };

  TextureLayers(const Surface &surface, const PatternSpaces &spaces, const Use &use);
  TextureLayers(const TextureLayers &) = delete;
  TextureLayers &operator=(const TextureLayers &) = delete;

  bool empty() const { return layers_.empty(); }
  bool has_images() const { return has_images_; }  ///< it reads footprints
  bool has_bumps() const { return has_bumps_; }    ///< it reads their tangents
  bool has_opacities() const { return has_opacities_; }

  /// Changes the values and normals of the active samples, and maybe of others.
  void apply(const TextureFootprint &footprint, const Mask &active, SampleLanes &samples) const;

 private:
  struct Layer {
    const TextureLayer &settings;
    bool changes_opacity = false, changes_colours = false, changes_coefficients = false;
    bool changes_normal = false;

    // One of both.
    std::optional<Pattern> pattern;
    std::optional<TextureSampler> image;
    std::unique_ptr<EwaFilter> ewa = nullptr;  ///< null unless it is the image's filter
  };
  class Samples;

  const Surface &surface_;
  const QdMatrix eye_to_primitive_;
  std::vector<Layer> layers_;
  bool has_images_ = false, has_bumps_ = false, has_opacities_ = false;
};

/// True when the surface has a layer that can be seen.
bool surface_has_active_texture(const Surface &surface);

}  // namespace qv
