// Marble, wood and what else has veins or grain.
#include <utility>

#include "materials/pattern_functions.h"

namespace qv {
namespace {

/// From -1..1 to 0..1.
LANE_FUNCTION Lanes raised(Lanes wave) {
  return (wave + 1) * 0.5f;
}

// --- marble -------------------------------------------------------------------------------------

VECTORISED void marble(const Pattern &p, PatternSamples &samples) {
  const Lanes m = raised(sine(7 * samples.point.y + 8 * turbulence(p, samples.point)));
  // The high power leaves white near 0 except on the crests: m = 0.9 gives about 0.03, m = 1 gives
  // 1. The colour therefore turns to white at the crests and, through the factor m, to black in
  // the troughs.
  const Lanes white = power(m, 32);
  const QvRgba &colour = p.params.colour1;
  set_colour(samples, (colour.r * (1 - white) + white) * m, (colour.g * (1 - white) + white) * m,
             (colour.b * (1 - white) + white) * m);
}

VECTORISED void light_marble(const Pattern &p, PatternSamples &samples) {
  Lanes value;
  marble_veins(p, samples.point, value);
  map_or_shade(p, samples, value);
}

VECTORISED void black_marble(const Pattern &p, PatternSamples &samples) {
  Lanes value;
  marble_veins(p, samples.point, value);
  map_or_shade(p, samples, 1 - value);
}

/// Layers along the y axis, or around it.
VECTORISED void layers(const Pattern &p, PatternSamples &samples) {
  const float *param = p.params.param;
  const auto &[x, y, z] = samples.point;
  // Wood measures the distance from the y axis, which gives rings; the other code takes the height
  // itself, which gives flat layers.
  const Lanes place = p.params.code == pattern::wood ? square_root(z * z + x * x) : y;
  const Lanes turns = place * p.param(0, 1) + turbulence(p, samples.point) * param[1];
  Lanes weight = raised(sine(6.28318531f * fraction(turns)));
  // A number below 1 that is squared that often is 0.
  constexpr int kEnough = 32;
  // Each squaring doubles the exponent and narrows the bands: param[2] = 3 gives the 8th power, 0
  // or less leaves the sine as it is. A broken number rounds up, 2.5 being three squarings.
  for (int i = 0; i < kEnough && static_cast<float>(i) < param[2]; ++i) weight *= weight;
  blend(p, samples, weight * p.param(3, 1));
}

VECTORISED void cloudy_marble(const Pattern &p, PatternSamples &samples) {
  const float low = std::max(p.params.param[1], 0.0f);
  float high = p.param(2, 1);
  // An upper border that isn't above the lower one becomes 1. Should low be 1 or more as well, the
  // next line takes a range of 1, so the division below never meets zero or a negative range.
  if (high <= low) high = 1;
  const float range = high - low < 1e-5f ? 1 : high - low;
  map_or_shade(p, samples,
               unit_range((raised_noise(p, samples.point, p.param(0, 4)) - low) / range));
  const float order = p.params.param[3];
  if (order >= 2) {
    std::swap(samples.colour.g, samples.colour.b);
  } else if (order >= 1) {
    std::swap(samples.colour.r, samples.colour.b);
  }
}

// --- wood ---------------------------------------------------------------------------------------

/// 0 below the lower border and 1 from the upper one on.
LANE_FUNCTION Lanes ramp(float low, float high, Lanes x) {
  return unit_range((x - low) / (high - low));
}

VECTORISED void year_rings(const Pattern &p, PatternSamples &samples) {
  const Lanes shift = noise_at(samples.point) + 0.5f;
  const Lanes x = samples.point.x + shift, z = samples.point.z + shift;
  Lanes radius = square_root(x * x + z * z) * p.param(0, 10);
  // This noise depends on the radius alone, so the rings stay round and only their spacing varies.
  radius += magnitude(noise_at(radius) + 0.5f);
  const Lanes place = fraction(radius);
  // Rises over the first 0.8 of a ring, stays at 1 up to 0.83 and is back at 0 at the end, so a
  // ring joins the next without a step. A place of 0.915 gives 1 - 0.5 = 0.5.
  blend(p, samples, ramp(0, 0.8f, place) - ramp(0.83f, 1, place));
}

VECTORISED void ring_wood(const Pattern &p, PatternSamples &samples) {
  Lanes value;
  wood_rings(p, samples.point, value);
  set_shade(samples, p.params.colour1, value);
}

// --- others -------------------------------------------------------------------------------------

void burl(const Pattern &p, PatternSamples &samples) {
  burl_grain(p, samples.point, p.params.code == pattern::swirl, samples.colour);
}

VECTORISED void soap(const Pattern &p, PatternSamples &samples) {
  const float *param = p.params.param;
  const QvRgba &colour = p.params.colour1;
  const Lanes t = turbulence(p, samples.point);
  set_colour(samples, colour.r * sine(param[0] + 9 * t) + 1, colour.g * sine(param[1] + 12 * t) + 1,
             colour.b * sine(15 * t - param[2]) + 1);
}

// Where two codes share a function, as with layers and burl, it tells them apart by p.params.code.
constexpr PatternFunction kFunctions[] = {
    {pattern::marble, marble},
    {pattern::marble2, light_marble},
    {pattern::blackmarble, black_marble},
    {pattern::marble3, layers},
    {pattern::wood, layers},
    {pattern::marble4, cloudy_marble},
    {pattern::wood2, year_rings},
    {pattern::wood3, ring_wood},
    {pattern::burl, burl},
    {pattern::swirl, burl},
    {pattern::soap, soap},
};

}  // namespace

std::span<const PatternFunction> grain_patterns() {
  return kFunctions;
}

VECTORISED void marble_veins(const Pattern &p, const LaneVector &point, Lanes &value) {
  value = power(raised(sine(8 * turbulence(p, point) + 7 * point.y)), 0.77f);
}

VECTORISED void wood_rings(const Pattern &p, const LaneVector &point, Lanes &value) {
  const float rings = p.param(0, 1);
  const Lanes radius = square_root(point.x * point.x + point.z * point.z) +
                       p.param(1, 1) * raised_noise(p, point, p.param(2, 1));
  const Lanes place = fraction(rings * radius);
  const Lanes streaks = (noise_at(10 * rings * radius) + 0.5f) * 0.3f;
  // Within a ring the shade falls from 1 to 0.8 and then jumps back, which draws a sharp border;
  // halfway it is 0.8 + 0.2 * 0.75 = 0.95 before the streaks. These depend on the radius and so
  // follow the rings.
  value = 0.8f + 0.2f * (1 - place * place) - streaks;
}

VECTORISED void burl_grain(const Pattern &p, const LaneVector &point, bool swirl,
                           LaneColour &colour) {
  const Lanes t = turbulence(p, point);
  const Lanes wave = sine(sine(7 * point.x + 8 * t + 3 * point.y));
  // The inner sine keeps the wave within about -0.84 to 0.84. Swirl leaves its sign, burl folds it
  // up; so the fibres along the other direction appear in swirl, while burl meets that branch only
  // where bend is 0.
  const Lanes bend = swirl ? wave : magnitude(wave);
  const Lanes fibres = magnitude(
      sine(bend > 0 ? 50 * point.y + 40 * t : 30 * point.x + (swirl ? 24.0f : 30.0f) * t));
  const Lanes strength = power(magnitude(bend), 0.3f);  // twice the amplitude
  const Lanes depth = power(raised(bend), 0.6f);
  const Lanes dark = depth * (0.6f * fibres + 0.3f), light = depth * (0.2f * fibres + 0.8f);
  const QvRgba &tint = p.params.colour1;
  colour.r = unit_range(tint.r * strength * (0.6f * dark + 0.35f * light));
  colour.g = unit_range(tint.g * 0.5f * strength * (dark > light ? dark : light) *
                        (0.15f * fibres + 0.85f));
  colour.b = unit_range(tint.b * strength * (0.35f * light + 0.25f * dark));
}

}  // namespace qv
