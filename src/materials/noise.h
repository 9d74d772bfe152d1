// The noise that procedural patterns are made of. It is the same in every run.
//
// Functions that aren't inlined take and answer lanes by reference (see core/lanes.h).
#pragma once

#include "core/lanes.h"

namespace qv {

/// Gradient noise, about -1 to 1: 0 at whole coordinates, repeating every 256 cells.
void noise(const LaneVector &point, Lanes &value);

/// Noise with a direction.
void vector_noise(const LaneVector &point, LaneVector &value);

/// What a sum of octaves adds up.
enum class NoiseForm {
  plain,
  absolute,
  raised  ///< the noise plus a half
};

/// A sum of noise whose frequency rises and whose strength falls from octave to octave.
struct Octaves {
  int count = 6;
  float scale = 1;  ///< multiplies the frequency and divides the sum
  float frequency = 1;
  float weight = 0.5f;   ///< the strength of an octave over that of the one before
  float lacunarity = 2;  ///< the same for frequencies
  NoiseForm form = NoiseForm::absolute;
};
void fractal_noise(const LaneVector &point, const Octaves &octaves, Lanes &sum);
void fractal_vector_noise(const LaneVector &point, const Octaves &octaves, LaneVector &sum);

/// Where the waves of a water surface come from.
struct WaveSource {
  QdVector centre;
  float scale;  ///< of its wavelength, 0.25 to 1
};
inline constexpr int kWaveSources = 20;
const WaveSource &wave_source(int index);

}  // namespace qv
