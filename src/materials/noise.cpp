#include "materials/noise.h"

#include <array>
#include <cmath>
#include <cstring>
#include <numeric>
#include <span>
#include <utility>

#include "core/maths.h"
#include "materials/lane_maths.h"

namespace qv {
namespace {

constexpr int kPeriod = 256;     // of gradient noise, in cells
constexpr int kHashSize = 4096;  // the period of vector noise
constexpr int kOne = 4096;       // one cell in fixed point
constexpr int kFractionBits = 12;

/// A gradient's three components in ten bits each.
int32_t packed(int x, int y, int z) {
  return (x & 0x3ff) | (y & 0x3ff) << 10 | (z & 0x3ff) << 20;
}
/// Of one gradient, or of one in each lane.
LANE_FUNCTION auto unpacked(const auto &gradients, int component) {
  return gradients << (22 - 10 * component) >> 22;
}

struct NoiseTables {
  // Both begin again behind the period, so that sums of two indices need no masking.
  std::array<int32_t, 2 * kPeriod + 2> permutation;
  std::array<int32_t, 2 * kPeriod + 2> gradients;  // packed, of length 256
  std::array<uint16_t, kHashSize> hash;
  std::array<float, kPeriod + 11> values;  // twelve in a row make one vector value
  std::array<WaveSource, kWaveSources> wave_sources;

  NoiseTables();

 private:
  void make_values();
  void make_gradients(RandomSeeds &seeds);
};

const NoiseTables &tables() {
  static const NoiseTables built;
  return built;
}

// --- gradient noise -----------------------------------------------------------------------------

/// A coordinate's cell and where in the cell it lies.
struct FixedAxis {
  Mask cell;
  Mask offset;  ///< from the cell's lower side
  Mask weight;  ///< of its upper side

  LANE_FUNCTION explicit FixedAxis(Lanes x) {
    // Beyond the limit a fixed-point number would overflow.
    constexpr float kLimit = 524031;
    if (any(~(magnitude(x) <= kLimit))) {
      x = magnitude(x) > kLimit ? x - to_float(to_integer(x * (1 / kLimit))) * kLimit : x;
      x = magnitude(x) <= kLimit ? x : Lanes{};
    }
    const Mask fixed = to_integer(x * kOne) + kPeriod * kOne;
    cell = fixed >> kFractionBits & (kPeriod - 1);
    offset = fixed & (kOne - 1);

    // A cubic ease: 4 t^3 up to the middle, its mirror image from there on.
    Lanes t = to_float(offset) * (1.0f / kOne);
    const Mask upper = offset > kOne / 2;
    t = upper ? 1 - t : t;
    t = 4 * t * t * t;
    weight = to_integer((upper ? 1 - t : t) * kOne);
  }
};

/// Entries of a table at indices, and those behind them.
struct Neighbours {
  Mask first, second;

  LANE_FUNCTION Neighbours(const int32_t *table, const Mask &indices) {
    for (int i = 0; i < kLanes; ++i) {
      const int32_t *entry = table + indices[i];
      first[i] = entry[0];
      second[i] = entry[1];
    }
  }
};

/// The same for an index that all lanes have in common.
struct SharedNeighbours {
  int32_t first, second;

  LANE_FUNCTION SharedNeighbours(const int32_t *table, int32_t index)
      : first(table[index]), second(table[index + 1]) {}
};

LANE_FUNCTION Mask mix(const Mask &a, const Mask &b, const Mask &weight) {
  return a + ((b - a) * weight >> kFractionBits);
}

/// Noise at places in cells.
struct CellNoise {
  const NoiseTables &tables;
  const FixedAxis &x, &y, &z;

  template <class Entries>
  LANE_FUNCTION Mask in(const auto &cell_x, const auto &cell_y, const auto &cell_z) const {
    const int32_t *permutation = tables.permutation.data(), *gradients = tables.gradients.data();
    const Entries columns(permutation, cell_x);
    const Entries left(permutation, columns.first + cell_y);
    const Entries right(permutation, columns.second + cell_y);

    // Between the corners on the left and on the right, at the near and the far side in z.
    Mask near[2], far[2];
    for (int j = 0; j < 2; ++j) {
      const Entries a(gradients, (j ? left.second : left.first) + cell_z);
      const Entries b(gradients, (j ? right.second : right.first) + cell_z);
      near[j] = mix(at_corner(a.first, 0, j, 0), at_corner(b.first, 1, j, 0), x.weight);
      far[j] = mix(at_corner(a.second, 0, j, 1), at_corner(b.second, 1, j, 1), x.weight);
    }
    return mix(mix(near[0], near[1], y.weight), mix(far[0], far[1], y.weight), z.weight);
  }

 private:
  /// What the gradient of a cell's corner gives.
  LANE_FUNCTION Mask at_corner(const auto &gradient, int i, int j, int k) const {
    return (unpacked(gradient, 0) * (x.offset - i * kOne) +
            unpacked(gradient, 1) * (y.offset - j * kOne) +
            unpacked(gradient, 2) * (z.offset - k * kOne)) >>
           kFractionBits;
  }
};

LANE_FUNCTION Lanes gradient_noise(const NoiseTables &t, const LaneVector &point) {
  const FixedAxis x(point.x), y(point.y), z(point.z);
  const CellNoise noise = {t, x, y, z};
  // Neighbouring samples mostly lie in one cell.
  const int cell_x = x.cell[0], cell_y = y.cell[0], cell_z = z.cell[0];
  const bool spread = any((x.cell ^ cell_x) | (y.cell ^ cell_y) | (z.cell ^ cell_z));
  const Mask value = spread ? noise.in<Neighbours>(x.cell, y.cell, z.cell)
                            : noise.in<SharedNeighbours>(cell_x, cell_y, cell_z);
  return to_float(value) * (1 / 256.0f);
}

// --- vector noise -------------------------------------------------------------------------------

using Quad = float __attribute__((vector_size(16)));

struct CellAxis {
  Mask cell;
  Lanes offset, weight;

  LANE_FUNCTION explicit CellAxis(Lanes x) {
    constexpr float kLimit = 268435456;  // a multiple of the period
    x = magnitude(x) >= kLimit ? x - to_float(to_integer(x * (1 / kLimit))) * kLimit : x;
    x = magnitude(x) < kLimit ? x : Lanes{};
    const Lanes shifted = x + 0.001f;
    cell = to_integer(shifted) + (shifted < 0);  // a true lane is -1
    offset = x - to_float(cell);
    weight = offset * offset * (3 - 2 * offset);
  }
};

QdVector vector_noise_lane(const NoiseTables &t, const int (&cell)[3], const float (&offset)[3],
                           const float (&weight)[3]) {
  Quad sums[3] = {};
  for (int corner = 0; corner < 8; ++corner) {
    const int i = corner & 1, j = corner >> 1 & 1, k = corner >> 2;
    constexpr int kMask = kHashSize - 1;
    int hash = t.hash[(cell[0] + i) & kMask];
    hash = t.hash[((cell[1] + j) & kMask) ^ hash];
    hash = t.hash[((cell[2] + k) & kMask) ^ hash] & (kPeriod - 1);
    const float share = (i ? weight[0] : 1 - weight[0]) * (j ? weight[1] : 1 - weight[1]) *
                        (k ? weight[2] : 1 - weight[2]);
    const Quad factors = share * Quad{0.5f, offset[0] - i, offset[1] - j, offset[2] - k};
    for (int axis = 0; axis < 3; ++axis) {
      Quad values;
      std::memcpy(&values, &t.values[hash + 4 * axis], sizeof values);
      sums[axis] += factors * values;
    }
  }
  constexpr float kScale = 0.934579f;
  const auto total = [&](const Quad &q) { return (q[0] + q[1] + q[2] + q[3]) * kScale; };
  return {total(sums[0]), total(sums[1]), total(sums[2])};
}

LANE_FUNCTION LaneVector vector_noise(const NoiseTables &t, const LaneVector &point) {
  const CellAxis x(point.x), y(point.y), z(point.z);
  LaneVector value;
  for (int i = 0; i < kLanes; ++i) {
    const QdVector one = vector_noise_lane(t, {x.cell[i], y.cell[i], z.cell[i]},
                                           {x.offset[i], y.offset[i], z.offset[i]},
                                           {x.weight[i], y.weight[i], z.weight[i]});
    value.x[i] = one.x;
    value.y[i] = one.y;
    value.z[i] = one.z;
  }
  return value;
}

// --- the tables ---------------------------------------------------------------------------------

/// Entries change places with earlier ones, whichever the random numbers pick.
template <class T>
void shuffle(std::span<T> entries, RandomSeeds &seeds) {
  const auto last = static_cast<float>(entries.size() - 1);
  for (size_t i = entries.size() - 1; i > 0; --i) {
    std::swap(entries[i], entries[static_cast<size_t>(random_wichmann_hill(seeds) * last)]);
  }
}

void NoiseTables::make_values() {
  for (size_t i = 0; i < values.size(); ++i) {
    const auto coordinate = static_cast<float>(static_cast<double>(i) * 0.12345);
    const float point[3] = {coordinate, coordinate, coordinate};
    values[i] = Qv_Crc16(point, sizeof point) * (1 / 32768.0f) - 1;
  }
}

void NoiseTables::make_gradients(RandomSeeds &seeds) {
  for (int i = 0; i < kPeriod; ++i) {
    int g[3];
    for (int &component : g) {
      component = static_cast<int>(random_wichmann_hill(seeds) * 511.0f - 256.0f);
    }
    const double length = std::sqrt(static_cast<double>(g[0] * g[0] + g[1] * g[1] + g[2] * g[2]));
    for (int &component : g) {
      component = length > 0 ? static_cast<int>(component * 256 / length) : 0;
    }
    gradients[i] = packed(g[0], g[1], g[2]);
  }
}

NoiseTables::NoiseTables() {
  RandomSeeds seeds;
  std::iota(hash.begin(), hash.end(), uint16_t{0});
  shuffle(std::span<uint16_t>(hash), seeds);
  make_values();
  make_gradients(seeds);
  std::iota(permutation.begin(), permutation.begin() + kPeriod, 0);
  shuffle(std::span<int32_t>(permutation).first(kPeriod), seeds);
  for (int i = 0; i < kPeriod + 2; ++i) {
    permutation[kPeriod + i] = permutation[i];
    gradients[kPeriod + i] = gradients[i];
  }
  for (int i = 0; i < kWaveSources; ++i) {
    const LaneVector place = {lanes(100.0f * static_cast<float>(i)), Lanes{}, Lanes{}};
    wave_sources[i].centre = one_of(vector_noise(*this, place), 0);
    wave_sources[i].scale = 0.25f + 0.75f * random_wichmann_hill(seeds);
  }
}

// --- octaves ------------------------------------------------------------------------------------

constexpr float kLeast = 1e-5f;  // of a frequency or a strength that still counts

/// Calls `add` with the points and the strength of each octave.
template <class Add>
LANE_FUNCTION void for_each_octave(const LaneVector &point, const Octaves &octaves, Add add) {
  const float scale = octaves.scale >= 1e-6f ? octaves.scale : 1e-6f;
  float frequency = octaves.frequency * scale, strength = 1 / scale;
  for (int i = 0; i < octaves.count; ++i) {
    const LaneVector scaled = point * lanes(frequency);
    frequency *= octaves.lacunarity;
    if (!(frequency >= kLeast && std::isfinite(frequency))) return;
    add(scaled, strength);
    strength *= octaves.weight;
    if (!(strength >= kLeast)) return;
  }
}

LANE_FUNCTION Lanes in_form(Lanes value, NoiseForm form) {
  if (form == NoiseForm::raised) return value + 0.5f;
  return form == NoiseForm::absolute ? magnitude(value) : value;
}

}  // namespace

VECTORISED void noise(const LaneVector &point, Lanes &value) {
  value = gradient_noise(tables(), point);
}

VECTORISED void vector_noise(const LaneVector &point, LaneVector &value) {
  value = vector_noise(tables(), point);
}

VECTORISED void fractal_noise(const LaneVector &point, const Octaves &octaves, Lanes &sum) {
  const NoiseTables &t = tables();
  Lanes total = {};
  for_each_octave(
      point, octaves, [&](const LaneVector &scaled, float strength) __attribute__((always_inline)) {
        total += in_form(gradient_noise(t, scaled), octaves.form) * strength;
      });
  sum = total;
}

VECTORISED void fractal_vector_noise(const LaneVector &point, const Octaves &octaves,
                                     LaneVector &sum) {
  const NoiseTables &t = tables();
  LaneVector total = {};
  for_each_octave(
      point, octaves, [&](const LaneVector &scaled, float strength) __attribute__((always_inline)) {
        const LaneVector value = vector_noise(t, scaled);
        total = total + LaneVector{in_form(value.x, octaves.form), in_form(value.y, octaves.form),
                                   in_form(value.z, octaves.form)} *
                            lanes(strength);
      });
  sum = total;
}

const WaveSource &wave_source(int index) {
  return tables().wave_sources[index];
}

}  // namespace qv
