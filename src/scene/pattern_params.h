// What a procedural texture says about its pattern.
#pragma once

#include <cmath>

#include "quivex/types.h"
#include "scene/node.h"

namespace qv {

struct ColourMap;

/// The codes of the procedural patterns. The colour models tok::RGB, CMY, HSV, HLS, YIQ and XYZ1
/// can stand in their place, and tok::OFF for none.
namespace pattern {
enum : Code {
#define PATTERN_NAME(name, code) name = code,
#include "core/vocabulary.def"
#undef PATTERN_NAME
};
}  // namespace pattern

inline constexpr int kMaxOctaves = 10;

struct PatternParams {
  Code code = tok::OFF;
  QvRgba colour1 = {1, 1, 1, 1}, colour2 = {0, 0, 0, 1}, colour3 = {0.5f, 0.5f, 0.5f, 1};
  CountedRef<ColourMap> colour_map;  ///< may be null
  float param[6] = {};               ///< what each means depends on the pattern
  float turbulence = 0;              ///< how far noise displaces the points; 0 or less: not at all
  float frequency = 1;               ///< of the first octave of noise
  int octaves = 6;                   ///< below 1 it means 6

  /// By what "dfbm" and "dfbmclouds" multiply the strength of noise from octave to octave. Scene
  /// files hold it too.
  float fractal_weight = 0;

  /// To be called whenever the parameters or the code have changed.
  void update_fractal_weight() {
    if (code != pattern::dfbm && code != pattern::dfbmclouds) return;
    const float lacunarity = param[0] >= 1e-5f ? param[0] : 2;
    fractal_weight = std::pow(lacunarity, -(2 * param[1] + 1) / 2);
  }
};

}  // namespace qv
