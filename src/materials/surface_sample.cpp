/*
 * Moves one surface sample into or out of one lane of the eight-wide records by treating both as
 * flat runs of floats, so number i of a SurfaceSample must belong to the i-th Lanes of
 * SampleLanes.
 */
#include "materials/surface_sample.h"

#include <array>
#include <bit>

namespace qv {

// Both records hold nothing but numbers.
static constexpr size_t kSampleNumbers = sizeof(SurfaceSample) / sizeof(float);
using SampleNumbers = std::array<float, kSampleNumbers>;
// Compares sizes only; fields reordered in just one of the records would pass and be mixed up.
static_assert(sizeof(SampleLanes) == kSampleNumbers * sizeof(Lanes));

void SampleLanes::set(int lane, const SurfaceSample &sample) {
  const auto numbers = std::bit_cast<SampleNumbers>(sample);
  auto *all = reinterpret_cast<Lanes *>(this);
  for (size_t i = 0; i < kSampleNumbers; ++i) all[i][lane] = numbers[i];
}

SurfaceSample SampleLanes::get(int lane) const {
  SampleNumbers numbers;
  const auto *all = reinterpret_cast<const Lanes *>(this);
  for (size_t i = 0; i < kSampleNumbers; ++i) numbers[i] = all[i][lane];
  return std::bit_cast<SurfaceSample>(numbers);
}

}  // namespace qv
