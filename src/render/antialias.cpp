#include "render/antialias.h"

#include <cmath>

namespace qv {

SampleFilter::SampleFilter(int pixels, int samples_per_pixel) {
  const int samples = pixels * samples_per_pixel;
  const int length = 3 * samples_per_pixel;
  begins_.reserve(pixels + 1);
  taps_.reserve(static_cast<size_t>(pixels) * length);
  for (int pixel = 0; pixel < pixels; ++pixel) {
    const size_t begin = taps_.size();
    begins_.push_back(static_cast<int>(begin));
    // The window is centred on the pixel's first sample, or for an even number on its border.
    const float first = static_cast<float>(pixel * samples_per_pixel) + 0.5f - 0.5f * length;
    float sum = 0;
    for (int i = 0; i < length; ++i) {
      const int sample = static_cast<int>(first + i);  // towards 0: the border may count twice
      if (first + i <= -1 || sample >= samples) continue;
      const float x = -1.5f + (i + 0.5f) / samples_per_pixel;
      taps_.push_back({sample, std::exp(-2 * x * x)});
      sum += taps_.back().weight;
    }
    for (size_t i = begin; i < taps_.size(); ++i) taps_[i].weight /= sum;
  }
  begins_.push_back(static_cast<int>(taps_.size()));
}

}  // namespace qv
