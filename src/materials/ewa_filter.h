// The elliptical weighted average: a texture filter that weighs all texels of a sample's footprint.
// After Heckbert, "Fundamentals of Texture Mapping and Image Warping".
#pragma once

#include <vector>

#include "materials/surface_sample.h"
#include "materials/texture_sampling.h"

namespace qv {

struct EwaKernel {
  Code code;
  const char *name;
  bool takes_window;
  float support;  ///< its diameter in pixels
  float parameters[2];
};

enum class EwaWindow { none, bartlett, hanning, hamming, blackman, kaiser, lanczos };

/// The filter that all scenes share. Its kernel is chosen with change_ewa_filter (textures.h).
struct EwaSettings {
  EwaSettings();

  const EwaKernel *kernel;
  float support;
  float parameters[2];  ///< omega or sigma; of Mitchell's kernel its B and C
  EwaWindow window = EwaWindow::none;
  float kaiser_alpha = 6.5f;

  /// Weights by the squared distance from the kernel's middle; the last one is on its edge.
  std::vector<float> weights() const;
};
const EwaSettings &ewa_settings();

/// How a surface layer places an image.
struct ImagePlacement {
  float u_scale = 1, v_scale = 1;
  float u_offset = 0, v_offset = 0;
};

class EwaFilter {
 public:
  EwaFilter(const ImageMapping &mapping, const ImagePlacement &placement);

  /// Filters the samples that it can, and sets those in `done`: not the ones whose footprint has no
  /// shape or which lie far outside of the image. The alpha is 1.
  void filter(const TextureSampler &sampler, const TextureFootprint &footprint, const Mask &active,
              LaneColour &out, Mask &done) const;

 private:
  ImagePlacement placement_;
  float radius_;  ///< of the kernel, in pixels
  bool uses_pyramid_;
  float most_eccentric_;  ///< 0: no limit
  std::vector<float> weights_;
};

}  // namespace qv
