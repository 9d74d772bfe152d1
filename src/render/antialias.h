// The filter that makes pixels of samples: a Gaussian bell over three pixels in each direction.
#pragma once

#include <span>

#include "core/memory.h"

namespace qv {

/// The filter in one direction. Across and down, the weights multiply.
class SampleFilter {
 public:
  SampleFilter(int pixels, int samples_per_pixel);

  struct Tap {
    int sample;
    float weight;
  };
  /// The samples that make a pixel; their weights add up to 1.
  std::span<const Tap> taps(int pixel) const {
    return {taps_.data() + begins_[pixel], taps_.data() + begins_[pixel + 1]};
  }

 private:
  vec<Tap> taps_;
  vec<int> begins_;
};

}  // namespace qv
