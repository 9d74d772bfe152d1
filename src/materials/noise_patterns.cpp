// Patterns of bare noise, and a few plain ones that belong to no other family.
#include "core/colour.h"
#include "materials/pattern_functions.h"

namespace qv {
namespace {

// --- turbulence and noise -----------------------------------------------------------------------

VECTORISED void raw_turbulence(const Pattern &p, PatternSamples &samples) {
  // A value of 0 gives the second colour and 1 the first, the reverse of the two-colour blend that
  // takes the pattern. The half for rawturbulence2 goes in before the scaling, so the strength
  // multiplies it too: 0.1 at strength 2 becomes 1.2, which is cut to 1.
  Lanes value = turbulence(p, samples.point, p.param(1, 1));
  if (p.params.code == pattern::rawturbulence2) value += 0.5f;
  value *= p.param(0, 1);
  if (p.params.colour_map) {
    set_from_map(p, samples, value);
  } else {
    blend(samples, p.params.colour2, p.params.colour1, value);
  }
}

/// The sample points, moved about by noise as far as the first parameter says.
LANE_FUNCTION LaneVector stirred(const Pattern &p, const LaneVector &point) {
  // Read directly rather than through param(), so that negative and very small amounts count. Zero
  // skips the cost of the vector noise.
  const float amount = p.params.param[0];
  return amount != 0 ? point + vector_octaves(p, point, 0.5f) * lanes(amount) : point;
}

VECTORISED void plain_noise(const Pattern &p, PatternSamples &samples) {
  // The half lifts noise around 0 to the middle of the range: -0.25 becomes 0.25. What still lies
  // below 0 or above 1 after scaling is cut off when the colour is set.
  map_or_shade(p, samples, (noise_at(stirred(p, samples.point)) + 0.5f) * p.param(1, 1));
}

/// A vector around 0 as a colour, tinted by the first of the texture's.
LANE_FUNCTION void set_from_vector(const Pattern &p, PatternSamples &samples, const LaneVector &v,
                                   float scale) {
  // A zero vector gives half the tint. With a scale of 1, v.x = 0.25 and a red tint of 0.8 give
  // 0.75 * 0.8 = 0.6.
  const QvRgba &tint = p.params.colour1;
  set_colour(samples, (v.x + 0.5f) * (scale * tint.r), (v.y + 0.5f) * (scale * tint.g),
             (v.z + 0.5f) * (scale * tint.b));
}

VECTORISED void coloured_noise(const Pattern &p, PatternSamples &samples) {
  LaneVector value;
  vector_noise(stirred(p, samples.point), value);
  set_from_vector(p, samples, value, p.param(1, 1));
}

// Noise up to the border shows the first colour alone; the rest is stretched to 0..1 so that the
// second fades in without a step. With a border of 0.2, noise of 0.6 gives 0.4 / 0.8 = 0.5.
VECTORISED void patchy(const Pattern &p, PatternSamples &samples) {
  const float border = p.params.param[0];
  const Lanes value = noise_at(samples.point);
  blend(p, samples, value <= border ? Lanes{} : (value - border) / (1 - border));
}

// --- fractional Brownian motion -----------------------------------------------------------------

LANE_FUNCTION Lanes brownian(const Pattern &p, const LaneVector &point) {
  // Unlike octave_sum, this takes the weight and lacunarity from the texture. The plain form has
  // to be named, since Octaves defaults to absolute, which would lose the negative half that
  // brownian_range and brownian_clouds work with.
  Lanes sum;
  fractal_noise(point,
                {.count = p.octaves,
                 .scale = p.frequency,
                 .weight = p.params.fractal_weight,
                 .lacunarity = p.param(0, 2),
                 .form = NoiseForm::plain},
                sum);
  return sum;
}

VECTORISED void brownian_range(const Pattern &p, PatternSamples &samples) {
  const float *param = p.params.param;
  // The part of the sum between low and high is stretched to 0..1: with -0.5 and 0.5, a sum of
  // 0.25 gives 0.75. Limits that are both 0 become 0 and 1.
  const float low = std::clamp(param[2], -1.0f, 1.0f);
  float high = std::clamp(param[3], -1.0f, 1.0f);
  if (high <= low) high = 1;
  // Low can be 1 itself, which leaves high equal to it; a range of 1 then avoids dividing by zero.
  const float range = high - low < 1e-5f ? 1 : high - low;
  const Lanes value = unit_range((brownian(p, samples.point) - low) / range);
  // The fifth parameter is the contrast and the sixth an offset, read directly because it may be
  // negative.
  map_or_shade(p, samples, unit_range(value * p.param(4, 1) + param[5]));
}

VECTORISED void brownian_clouds(const Pattern &p, PatternSamples &samples) {
  // The value is 0 on the plane y = 0, as displaced by the noise, and grows on both sides of it.
  // The fourth parameter is the height at which it reaches 1 without noise.
  const Lanes height = samples.point.y / p.param(3, 1);
  map_or_shade(p, samples, magnitude(height + p.param(2, 1) * brownian(p, samples.point)));
}

// --- wild and chaotic ---------------------------------------------------------------------------

/// The exponent that a parameter stands for: 1 and the whole number in it.
int exponent(float param) {
  // 0.9 gives 1, 1 gives 2 and 2.7 gives 3. The upper limit keeps the conversion to int in range.
  return param >= 1 ? static_cast<int>(std::min(param, 1e6f)) + 1 : 1;
}

// Odd powers keep the sign and even ones drop it: -0.5 gives -0.125 for n = 3 but 0.25 for n = 2.
LANE_FUNCTION Lanes signed_power(Lanes x, int n) {
  if (n == 1) return x;
  const Lanes result = power(magnitude(x), n);
  return n % 2 != 0 ? (x < 0 ? -result : result) : result;
}

VECTORISED void wild(const Pattern &p, PatternSamples &samples) {
  map_or_shade(p, samples, raised_noise(p, samples.point, 4) * p.param(0, 1));
}

VECTORISED void wild_bump(const Pattern &p, PatternSamples &samples) {
  // One height serves for all three components, so the normal is bent along the diagonal of the
  // primitive's space. Only its length varies from point to point.
  const Lanes height = signed_power(raised_noise(p, samples.point, 4), exponent(p.params.param[1]));
  bend_normal(p, samples, p.param(0, 1), {height, height, height});
}

VECTORISED void chaotic(const Pattern &p, PatternSamples &samples) {
  const int n = exponent(p.params.param[1]);
  // The third parameter is the octaves' weight. Its default of 1 makes them equally strong, where
  // other sums halve them.
  const LaneVector v = vector_octaves(p, samples.point, p.param(2, 1));
  set_from_vector(p, samples, {signed_power(v.x, n), signed_power(v.y, n), signed_power(v.z, n)},
                  p.param(0, 1));
}

VECTORISED void chaotic_bump(const Pattern &p, PatternSamples &samples) {
  bend_normal(p, samples, p.param(0, 1), vector_octaves(p, samples.point, p.param(2, 1)));
}

// --- others -------------------------------------------------------------------------------------

/// From one colour to the other along an axis, once or over and over again.
VECTORISED void transition(const Pattern &p, PatternSamples &samples) {
  const float *param = p.params.param;
  // The third parameter picks the axis by its whole part: 1 is x, 3 is z, and anything else, 2
  // included, is y.
  const auto is_axis = [&](float number) { return param[2] >= number && param[2] < number + 1; };
  const Lanes &place = is_axis(1)   ? samples.point.x
                       : is_axis(3) ? samples.point.z
                                    : samples.point.y;
  // With a start of 2 and a length of 4, the place 3 gives 0.25 and 11 gives 2.25. Repeating turns
  // the latter into 0.25, with a jump back to the first colour at each period; otherwise it is cut
  // to 1 and the end colour goes on.
  Lanes t = (place - param[0]) / p.param(1, 1);
  if (param[3] > 0) t = cell_fraction(t);
  if (p.params.colour_map) {
    set_from_map(p, samples, t);
  } else {
    blend(p, samples, t);
  }
}

VECTORISED void random_mix(const Pattern &p, PatternSamples &samples) {
  const QvRgba &a = p.params.colour1, &b = p.params.colour2;
  PointRandom random(samples.point);
  // Each channel has its own weight, so the result needn't lie on the line between the two
  // colours. The order of these draws decides which channel gets which number.
  const Lanes r = random.next(), g = random.next(), blue = random.next();
  set_colour(samples, a.r * r + b.r * (1 - r), a.g * g + b.g * (1 - g),
             a.b * blue + b.b * (1 - blue));
}

void hue_sweep(const Pattern &, PatternSamples &samples) {
  for (int i = 0; i < kLanes; ++i) {
    // One unit along y is a full turn of the hue: 0.25 gives 90 degrees.
    const QdColor colour = hls_to_rgb(samples.point.y[i] * 360, 1, 0.5f);
    samples.colour.r[i] = colour.r;
    samples.colour.g[i] = colour.g;
    samples.colour.b[i] = colour.b;
  }
}

// A code belongs in one family's table only, as find_function stops at the first match. False
// marks the functions that only bend normals; Pattern::apply then leaves the caller's colours
// alone.
constexpr PatternFunction kFunctions[] = {
    {pattern::rawturbulence, raw_turbulence},
    {pattern::rawturbulence2, raw_turbulence},
    {pattern::noise, plain_noise},
    {pattern::noise3d, coloured_noise},
    {pattern::patchy, patchy},
    {pattern::dfbm, brownian_range},
    {pattern::dfbmclouds, brownian_clouds},
    {pattern::wild, wild},
    {pattern::wildbump, wild_bump, false},
    {pattern::chaotic3d, chaotic},
    {pattern::chaoticbump, chaotic_bump, false},
    {pattern::transition, transition},
    {pattern::randomcolormix, random_mix},
    {pattern::hlssweep, hue_sweep},
};

}  // namespace

// The table is static, so the span and pointers into it stay valid.
std::span<const PatternFunction> noise_patterns() {
  return kFunctions;
}

}  // namespace qv
