// Bumps, waves, and landscapes that are coloured by their height.
#include "materials/pattern_functions.h"

namespace qv {
namespace {

// --- bumps --------------------------------------------------------------------------------------

VECTORISED void bump(const Pattern &p, PatternSamples &samples) {
  LaneVector value;
  vector_noise(samples.point, value);
  bend_normal(p, samples, p.param(0, 1), value);
}

/// Ripples that come and go, as wind makes them.
VECTORISED void windy(const Pattern &p, PatternSamples &samples) {
  const LaneVector gusts = samples.point * lanes(p.param(0, 0.02f));
  // The sine term keeps the strength between 0.2 and 1, so the ripples weaken between gusts but
  // are never switched off.
  const Lanes strength = (sine(8 * turbulence(p, gusts) + 7 * gusts.z) + 1) * 0.4f + 0.2f;
  const LaneVector ripples = vector_octaves(p, samples.point, p.param(2, 1), 3);
  bend_normal(p, samples, p.param(1, 1), ripples * strength);
}

/// The sine of an angle in turns.
LANE_FUNCTION Lanes turn_sine(Lanes turns) {
  return sine(6.28318531f * fraction(turns));
}

LANE_FUNCTION LaneVector wave(const Pattern &p, const LaneVector &point, int index, bool several) {
  const WaveSource &source = wave_source(index);
  const float amplitude = p.param(2, 1), decay = p.param(3, 1), spread = p.param(5, 1);
  float length = p.param(1, 1);
  if (several) length = std::max(length * source.scale, 1.0f);

  const LaneVector offset = point - lanes(source.centre) * lanes(2 * spread);
  const Lanes distance = square_root(dot(offset, offset));
  const Mask apart = distance > 0;
  // At the source itself the offset has no direction and the product is NaN; select puts the x
  // axis there instead, and the next line takes a distance of 1.
  const LaneVector direction = select(apart, offset * (1 / distance), lanes(QdVector{1, 0, 0}));
  const Lanes turns = (apart ? distance : lanes(1)) / length + p.param(4, 1);
  Lanes height = turn_sine(turns) * amplitude;
  // Fading starts after the first turn, where the sine passes through 0, so there is no step. With
  // decay 0.5 a wave is down to an eighth after 3 turns.
  if (decay != 1) {
    for (int i = 0; i < kLanes; ++i) {
      if (turns[i] > 1) height[i] *= std::pow(decay, turns[i]);
    }
  }
  return direction * height;
}

VECTORISED void waves(const Pattern &p, PatternSamples &samples) {
  // Clamped before the cast, so that the index stays within the wave sources; 2.7 gives 2 waves.
  const int count = static_cast<int>(std::clamp(p.param(0, 1), 1.0f, float{kWaveSources}));
  LaneVector sum = {};
  for (int i = 0; i < count; ++i) sum = sum + wave(p, samples.point, i, count > 1);
  bend_normal(p, samples, 1, sum * lanes(1 / static_cast<float>(count)));
}

VECTORISED void random_bump(const Pattern &p, PatternSamples &samples) {
  PointRandom random(samples.point);
  LaneVector v = {random.next(), random.next(), random.next()};
  v.x = random.next() < 0.5f ? -v.x : v.x;
  v.y = random.next() < 0.5f ? -v.y : v.y;
  v.z = random.next() < 0.5f ? -v.z : v.z;
  bend_normal(p, samples, p.params.param[0], v);
}

// --- landscapes ---------------------------------------------------------------------------------

/// The place in the colour map of a ground that noise makes uneven, 0 to 255. `up` is the cosine of
/// its slope.
LANE_FUNCTION Lanes ground_entry(Lanes height, Lanes roughness, Lanes up) {
  constexpr float kRock = 185;
  const Lanes slope = square_root(1 - up * up);
  const Lanes below = 1 - height, squared = below * below;
  // Unevenness grows with 1 minus the sixth power of below: none at height 0, about 0.98 of it at
  // 0.5, all at 1.
  const Lanes uneven =
      (1 - squared * squared * squared) * (0.4f * roughness - 0.1f * up + 0.025f * slope);
  // Without unevenness, height 0.5 gives entry 200, and from about 0.64 on the limit of 255 holds.
  // Fractions are cut off so that no entry falls between the two ranges below.
  const Lanes entry = to_float(whole(400 * (height + uneven)));
  const Mask steep = ((entry >= 2) & (entry <= 24) & (up < 0.25f)) |
                     ((entry >= 25) & (entry <= 224) & (up < 0.4f));
  return at_most(at_least(steep ? lanes(kRock) : entry, 0), 255);
}

/// A parameter that may be negative; one close to 0 has its default.
float signed_param(const Pattern &p, int index, float fallback) {
  const float value = p.params.param[index];
  return std::abs(value) >= 0.001f ? value : fallback;
}

VECTORISED void mountain(const Pattern &p, PatternSamples &samples) {
  const LaneVector &point = samples.point;
  const Lanes height = point.y / p.param(0, 1);
  if (!p.params.colour_map) {
    set_colour(samples, height, height, height);
    return;
  }
  // Read before bend_normal() so that the slope is the surface's own, not that of the bumps. The
  // clamp keeps the root in ground_entry() from a negative number.
  const Lanes up = at_most(at_least(dot(samples.normal, lanes(p.eye_up)), -1), 1);
  bend_normal(p, samples, signed_param(p, 3, 0.2f), vector_octaves(p, point, 1));
  const Lanes roughness = raised_noise(p, point) * signed_param(p, 2, 0.5f);
  const Lanes entry = ground_entry(height, roughness, up);
  set_from_map(p, samples, entry * (1 / 255.0f));
  // Only entries 25 to 139 get the extra tint, three times as much red as green.
  const Lanes growth = (entry >= 25) & (entry <= 139) ? roughness : Lanes{};
  samples.colour.r += 0.3f * growth;
  samples.colour.g += 0.1f * growth;
}

VECTORISED void strata(const Pattern &p, PatternSamples &samples) {
  const LaneVector &point = samples.point;
  const Lanes t = turbulence(p, point);
  if (!p.params.colour_map) {
    set_shade(samples, p.params.colour1, 0.5f * t + 0.75f);
    return;
  }
  bend_normal(p, samples, 0.15f, vector_octaves(p, point * lanes(3), 1));
  // The colours run through the map fast: with a parameter of 1, a rise of 0.051 in y moves 5000 *
  // 0.051 = 255 entries.
  set_from_map(p, samples, (5000 * point.y / p.param(0, 1) + 240 * t - 75) * (1 / 255.0f));
}

VECTORISED void clouds(const Pattern &p, PatternSamples &samples) {
  const LaneVector &point = samples.point;
  const float scale = p.param(0, 1);
  const Lanes height = point.y / scale;
  if (p.params.colour_map) {
    set_from_map(p, samples, (turbulence(p, point) + 1) * height * (250 / 255.0f));
    return;
  }
  // Projected along the height: a flat sky that runs to the horizon.
  const Lanes divisor = magnitude(height) > kBorder ? height : lanes(scale);
  // Close to height 0 the quotient would grow beyond bounds, so scale takes the place of the
  // height. Elsewhere x and z are divided by the height, which makes the clouds shrink towards the
  // horizon.
  set_shade(samples, p.params.colour1, 0.5f * turbulence(p, point * (1 / divisor)) + 0.5f);
}

// The four entries with false are the functions that only bend the normal and set no colour.
constexpr PatternFunction kFunctions[] = {
    {tok::BUMP, bump, false},       {pattern::windy, windy, false},
    {pattern::waves, waves, false}, {pattern::randombump, random_bump, false},
    {pattern::mountain, mountain},  {pattern::strata, strata},
    {pattern::clouds, clouds},
};

}  // namespace

std::span<const PatternFunction> landscape_patterns() {
  return kFunctions;
}

}  // namespace qv
