// What the functions behind the patterns share. One function serves one or several codes; each
// changes the colour or the normal of eight samples.
#pragma once

#include <bit>
#include <span>

#include "materials/lane_maths.h"
#include "materials/noise.h"
#include "materials/patterns.h"
#include "scene/colour_map.h"

namespace qv {

// A row of a family's table, which ties a code to its function. By the time evaluate runs,
// Pattern::apply has taken the points into the pattern's space, added any turbulence and set alpha
// to 1.
struct PatternFunction {
  Code code;
  void (*evaluate)(const Pattern &, PatternSamples &);
  // If false, whatever the function writes to the colour is dropped.
  bool has_colour = true;
};

// A new family also has to be listed in find_function, or its codes are reported as unknown.
std::span<const PatternFunction> noise_patterns();
std::span<const PatternFunction> grain_patterns();
std::span<const PatternFunction> tile_patterns();
std::span<const PatternFunction> landscape_patterns();

// Grains that fill planks and tiles too.
void marble_veins(const Pattern &pattern, const LaneVector &point, Lanes &value);
void wood_rings(const Pattern &pattern, const LaneVector &point, Lanes &value);
void burl_grain(const Pattern &pattern, const LaneVector &point, bool swirl, LaneColour &colour);

// --- noise as patterns want it ------------------------------------------------------------------

LANE_FUNCTION Lanes noise_at(const LaneVector &point) {
  Lanes value;
  noise(point, value);
  return value;
}
/// Noise along the x axis.
LANE_FUNCTION Lanes noise_at(Lanes x) {
  return noise_at(LaneVector{x, Lanes{}, Lanes{}});
}

// Weight and lacunarity keep their defaults here, whatever the texture's fractal weight is. The
// pattern's frequency goes in as the scale, so it also divides the sum: at 2 the features are half
// as large and half as strong. The frequency argument is passed on separately.
LANE_FUNCTION Lanes octave_sum(const Pattern &pattern, const LaneVector &point, float frequency,
                               NoiseForm form) {
  Lanes sum;
  fractal_noise(
      point,
      {.count = pattern.octaves, .scale = pattern.frequency, .frequency = frequency, .form = form},
      sum);
  return sum;
}
LANE_FUNCTION Lanes turbulence(const Pattern &pattern, const LaneVector &point,
                               float frequency = 1) {
  return octave_sum(pattern, point, frequency, NoiseForm::absolute);
}
LANE_FUNCTION Lanes raised_noise(const Pattern &pattern, const LaneVector &point,
                                 float frequency = 1) {
  return octave_sum(pattern, point, frequency, NoiseForm::raised);
}

// The plain form keeps the components around 0, so that they can displace points or bend normals
// either way. This overload is for callers that want another number of octaves than the pattern's.
LANE_FUNCTION LaneVector vector_octaves(const Pattern &pattern, const LaneVector &point,
                                        float weight, int count) {
  LaneVector sum;
  fractal_vector_noise(
      point,
      {.count = count, .scale = pattern.frequency, .weight = weight, .form = NoiseForm::plain},
      sum);
  return sum;
}
LANE_FUNCTION LaneVector vector_octaves(const Pattern &pattern, const LaneVector &point,
                                        float weight) {
  return vector_octaves(pattern, point, weight, pattern.octaves);
}

/// Random numbers that depend on nothing but the point.
class PointRandom {
 public:
  LANE_FUNCTION explicit PointRandom(const LaneVector &point) {
    for (const Lanes &coordinate : {point.x, point.y, point.z}) {
      // Scattering after each coordinate makes their order count, so (1, 2, 3) and (2, 1, 3) give
      // different numbers. The bits are what is used, not the value: 0 and -0 differ, and the
      // slightest move changes everything.
      state_ = scattered(state_ ^ std::bit_cast<UnsignedLanes>(coordinate));
    }
  }
  /// In 0..1.
  LANE_FUNCTION Lanes next() {
    // Stepping first matters at the origin, whose state is 0, because scattered() maps 0 to 0. The
    // step is odd, so the state runs through all 32-bit values before it repeats.
    state_ += 0x9e3779b9u;
    // The shift leaves 24 bits, which a float holds exactly and which stay positive when read as
    // signed. The largest result is therefore just below 1; 0x800000 gives 0.5.
    return to_float(std::bit_cast<Mask>(scattered(state_) >> 8)) * (1 / 16777216.0f);
  }

 private:
  // Shifts carry high bits down and multiplications carry low bits up. Both can be undone, as the
  // factors are odd, so different inputs never give the same output.
  LANE_FUNCTION static UnsignedLanes scattered(UnsignedLanes x) {
    x = (x ^ x >> 16) * 0x85ebca6bu;
    x = (x ^ x >> 13) * 0xc2b2ae35u;
    return x ^ x >> 16;
  }
  UnsignedLanes state_ = {};
};

// --- colours ------------------------------------------------------------------------------------

LANE_FUNCTION void set_colour(PatternSamples &samples, Lanes r, Lanes g, Lanes b) {
  // Alpha is left as it is.
  samples.colour.r = unit_range(r);
  samples.colour.g = unit_range(g);
  samples.colour.b = unit_range(b);
}

// Channels are cut one by one after the multiplication, so a strength above 1 can change the hue:
// 2 turns (0.3, 0.6, 0.2) into (0.6, 1, 0.4).
LANE_FUNCTION void set_shade(PatternSamples &samples, const QvRgba &colour, Lanes strength) {
  set_colour(samples, colour.r * strength, colour.g * strength, colour.b * strength);
}

/// The second of two colours at a weight of 1.
LANE_FUNCTION void blend(PatternSamples &samples, const QvRgba &first, const QvRgba &second,
                         Lanes weight) {
  const Lanes t = unit_range(weight);
  set_colour(samples, first.r + (second.r - first.r) * t, first.g + (second.g - first.g) * t,
             first.b + (second.b - first.b) * t);
}
LANE_FUNCTION void blend(const Pattern &pattern, PatternSamples &samples, Lanes weight) {
  blend(samples, pattern.params.colour1, pattern.params.colour2, weight);
}

// Lanes set in the mask get the second colour, with a hard edge and no mixing.
LANE_FUNCTION void choose(const Pattern &pattern, PatternSamples &samples, const Mask &second) {
  const PatternParams &params = pattern.params;
  set_colour(samples, second ? lanes(params.colour2.r) : lanes(params.colour1.r),
             second ? lanes(params.colour2.g) : lanes(params.colour1.g),
             second ? lanes(params.colour2.b) : lanes(params.colour1.b));
}

/// The texture's colour map, which it must have.
LANE_FUNCTION void set_from_map(const Pattern &pattern, PatternSamples &samples, Lanes place) {
  const ColourMap &map = *pattern.params.colour_map;
  // Places outside the map take the colour at its nearer end.
  place = unit_range(place);
  for (int i = 0; i < kLanes; ++i) {
    const QvRgba colour = lookup_colormap(map, place[i]);
    samples.colour.r[i] = colour.r;
    samples.colour.g[i] = colour.g;
    samples.colour.b[i] = colour.b;
    // Replaces the alpha of 1 that Pattern::apply has set.
    samples.colour.a[i] = colour.a;
  }
}

/// Without a colour map, the first colour in that strength.
LANE_FUNCTION void map_or_shade(const Pattern &pattern, PatternSamples &samples, Lanes value) {
  if (pattern.params.colour_map) {
    set_from_map(pattern, samples, value);
  } else {
    set_shade(samples, pattern.params.colour1, value);
  }
}

// --- bumps --------------------------------------------------------------------------------------

/// Adds a vector of the primitive's space to the normals, as long as it is there.
LANE_FUNCTION void bend_normal(const Pattern &pattern, PatternSamples &samples, float amount,
                               LaneVector v) {
  if (pattern.eye_to_primitive) {
    const auto &m = pattern.eye_to_primitive->m;
    // The matrix is applied the other way round than for points in patterns.cpp, and without its
    // translation. This takes a normal from the primitive's space back to eye space without
    // needing an inverse.
    const LaneVector turned = {v.x * m[0][0] + v.y * m[0][1] + v.z * m[0][2],
                               v.x * m[1][0] + v.y * m[1][1] + v.z * m[1][2],
                               v.x * m[2][0] + v.y * m[2][1] + v.z * m[2][2]};
    constexpr float kShortest = 1e-30f;
    // Gives the turned vector its old length, so that the primitive's scale doesn't change the
    // strength of a bump. Squared lengths of 4 before and 16 after give a factor of 0.5. The lower
    // bound keeps a zero vector at zero instead of 0 / 0.
    v = turned * square_root(dot(v, v) / at_least(dot(turned, turned), kShortest));
  }
  const LaneVector bent = samples.normal + v * lanes(amount);
  const Lanes squared = dot(bent, bent);
  // Where the bump cancels the normal, or the sum is huge or not a number, the old normal stays.
  // The comparisons are false for NaN, and select drops the useless quotient of those lanes.
  const Mask has_direction = (squared > 1e-12f) & (squared < 1e30f);
  samples.normal = select(has_direction, bent * (1 / square_root(squared)), samples.normal);
}

}  // namespace qv
