/*
 * Checks the noise functions against fixed values, at whole coordinates, at extreme points and in
 * sums of octaves. The helpers copy one point into the lanes and read lane 0 back, while the table
 * of fixed values puts a different point into each of the first four lanes. The tests share no
 * state, so their order does not matter.
 */
#include "materials/noise.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace qv;

namespace {

LaneVector at(float x, float y, float z) {
  return {lanes(x), lanes(y), lanes(z)};
}

float noise_at(float x, float y, float z) {
  Lanes value;
  noise(at(x, y, z), value);
  return value[0];
}

float octaves_at(const LaneVector &point, const Octaves &octaves) {
  Lanes sum;
  fractal_noise(point, octaves, sum);
  return sum[0];
}

// Worked out by a separate program. Pictures depend on them.
TEST(Noise, HasTheSameValuesInEveryRun) {
  const struct {
    QdVector point;
    float value;
    QdVector vector;
  } cases[] = {
      {{0.5f, 0.25f, 0.75f}, 0.21484375f, {0.301070f, 0.421039f, -0.023893f}},
      {{-3.3f, 17.1f, 255.6f}, 0.1953125f, {-0.158220f, -0.000630f, 0.381936f}},
      {{1000.4f, -0.2f, -77.7f}, 0.03125f, {-0.258666f, 0.269968f, 0.463915f}},
      {{-0.0005f, 2.5f, 9.9f}, 0.28125f, {-0.323269f, -0.043635f, 0.635304f}},
  };
  // Gives a defined value to whatever lanes the loop below does not fill.
  LaneVector points = {};
  for (int i = 0; i < 4; ++i) {
    points.x[i] = cases[i].point.x;
    points.y[i] = cases[i].point.y;
    points.z[i] = cases[i].point.z;
  }
  Lanes values;
  LaneVector vectors;
  noise(points, values);
  vector_noise(points, vectors);
  for (int i = 0; i < 4; ++i) {
    // Noise values must match to the last bit, while vectors may differ by 2e-5.
    EXPECT_EQ(values[i], cases[i].value) << i;
    EXPECT_NEAR(vectors.x[i], cases[i].vector.x, 2e-5) << i;
    EXPECT_NEAR(vectors.y[i], cases[i].vector.y, 2e-5) << i;
    EXPECT_NEAR(vectors.z[i], cases[i].vector.z, 2e-5) << i;
  }
  EXPECT_NEAR(wave_source(1).centre.y, -0.432551f, 1e-5);
  EXPECT_NEAR(wave_source(1).scale, 0.412431f, 1e-5);
}

TEST(Noise, IsZeroAtWholeCoordinatesAndRepeats) {
  EXPECT_EQ(noise_at(5, -7, 300), 0);
  // The x coordinate moves by +256 and z by -256 (0.75 - 256 = -255.25), so a shift by 256 must
  // change nothing.
  EXPECT_EQ(noise_at(0.5f, 0.25f, 0.75f), noise_at(256.5f, 0.25f, -255.25f));
  // 524032 is 2047 * 256, which a period of 256 alone would bring to 0, yet the value expected
  // here is the one at 1.
  EXPECT_EQ(noise_at(524032, 0.25f, 0.75f), noise_at(1, 0.25f, 0.75f));
}

TEST(Noise, SurvivesAnyPoint) {
  for (const float x : {3e9f, -3e9f, 1e20f, -INFINITY, NAN}) {
    const LaneVector point = at(x, 0.3f, -x);
    Lanes value;
    LaneVector vector;
    noise(point, value);
    vector_noise(point, vector);
    // The bounds are loose because they only have to catch runaway results. A NaN fails too, as it
    // compares false with everything.
    EXPECT_LE(std::abs(value[0]), 2) << x;
    EXPECT_LE(std::abs(vector.x[0] + vector.y[0] + vector.z[0]), 10) << x;
  }
}

TEST(FractalNoise, AddsUpOctaves) {
  const LaneVector point = at(0.3f, 0.7f, 1.9f);
  // These are the point times 2 and times 4: the scale gives the first octave, and the default
  // lacunarity doubles it for the second.
  const float first = noise_at(0.6f, 1.4f, 3.8f), second = noise_at(1.2f, 2.8f, 7.6f);
  const Octaves two = {.count = 2, .scale = 2};
  // The second octave counts half, and the sum is halved again. This form adds magnitudes, while
  // the raised one adds 0.5 to each signed value.
  EXPECT_FLOAT_EQ(octaves_at(point, two), (std::abs(first) + std::abs(second) / 2) / 2);
  Octaves raised = two;
  raised.form = NoiseForm::raised;
  EXPECT_FLOAT_EQ(octaves_at(point, raised), (first + 0.5f + (second + 0.5f) / 2) / 2);
  EXPECT_EQ(octaves_at(point, {.count = 0}), 0);
  // The frequency dies out after one octave.
  EXPECT_EQ(octaves_at(at(1e4f, 2e4f, 3e4f), {.count = 5, .scale = 3e-5f, .lacunarity = 0.5f}),
            octaves_at(at(1e4f, 2e4f, 3e4f), {.count = 1, .scale = 3e-5f}));
}

}  // namespace
