// Eight numbers at once, in the compiler's vector types: one source for every instruction set, and
// the same results with each.
//
// Functions on lanes are always inlined, so that they take the instruction set of the function that
// they are called in: one marked VECTORISED, which is compiled for several. Others take and
// answer lanes by reference only, since each instruction set passes their values in its own way.
#pragma once

#include <bit>
#include <cstdint>

#include "quivex/types.h"

#define LANE_FUNCTION [[gnu::always_inline]] inline

// The choice is made when the library is loaded, which is before the sanitizers are ready.
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define VECTORISED [[gnu::target_clones("avx2", "default")]]
#else
#define VECTORISED
#endif

namespace qv {

inline constexpr int kLanes = 8;
using Lanes = float __attribute__((vector_size(4 * kLanes)));
/// A lane is true with all bits set. `mask ? a : b` selects lane by lane.
using Mask = int32_t __attribute__((vector_size(4 * kLanes)));

inline constexpr Mask kLaneNumbers = {0, 1, 2, 3, 4, 5, 6, 7};

LANE_FUNCTION Lanes lanes(float x) {
  return Lanes{} + x;
}
LANE_FUNCTION Lanes to_float(Mask x) {
  return __builtin_convertvector(x, Lanes);
}
/// Towards zero.
LANE_FUNCTION Mask to_integer(Lanes x) {
  return __builtin_convertvector(x, Mask);
}

LANE_FUNCTION bool any(Mask mask) {
  using Halves = int64_t __attribute__((vector_size(4 * kLanes)));
  const auto halves = std::bit_cast<Halves>(mask);
  return (halves[0] | halves[1] | halves[2] | halves[3]) != 0;
}

LANE_FUNCTION Lanes at_least(Lanes x, float limit) {
  return x > limit ? x : lanes(limit);
}
LANE_FUNCTION Lanes at_most(Lanes x, float limit) {
  return x < limit ? x : lanes(limit);
}
LANE_FUNCTION Lanes magnitude(Lanes x) {
  return std::bit_cast<Lanes>(std::bit_cast<Mask>(x) & 0x7fffffff);
}
LANE_FUNCTION Lanes square_root(Lanes x) {
  Lanes root;
  for (int i = 0; i < kLanes; ++i) root[i] = __builtin_sqrtf(x[i]);
  return root;
}

/// x to the power n for x at least 0; what falls below 1e-10 is 0.
LANE_FUNCTION Lanes power(Lanes x, int n) {
  constexpr float kFloor = 1e-10f;
  Lanes result = lanes(1);
  for (; n > 0; n >>= 1) {
    if (n & 1) result *= x;
    x *= x;
    x = x < kFloor ? Lanes{} : x;
  }
  return result < kFloor ? Lanes{} : result;
}

struct LaneVector {
  Lanes x, y, z;
};
LANE_FUNCTION LaneVector operator+(const LaneVector &a, const LaneVector &b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
LANE_FUNCTION LaneVector operator-(const LaneVector &a, const LaneVector &b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
LANE_FUNCTION LaneVector operator*(const LaneVector &v, Lanes s) {
  return {v.x * s, v.y * s, v.z * s};
}
LANE_FUNCTION Lanes dot(const LaneVector &a, const LaneVector &b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}
LANE_FUNCTION LaneVector select(Mask mask, const LaneVector &a, const LaneVector &b) {
  return {mask ? a.x : b.x, mask ? a.y : b.y, mask ? a.z : b.z};
}
LANE_FUNCTION LaneVector lanes(const QdVector &v) {
  return {lanes(v.x), lanes(v.y), lanes(v.z)};
}
inline QdVector one_of(const LaneVector &v, int lane) {
  return {v.x[lane], v.y[lane], v.z[lane]};
}

struct LaneColour {
  Lanes r, g, b, a;
};
LANE_FUNCTION LaneColour select(Mask mask, const LaneColour &a, const LaneColour &b) {
  return {mask ? a.r : b.r, mask ? a.g : b.g, mask ? a.b : b.b, mask ? a.a : b.a};
}
LANE_FUNCTION LaneColour lanes(const QvRgba &c) {
  return {lanes(c.r), lanes(c.g), lanes(c.b), lanes(c.a)};
}
inline QvRgba one_of(const LaneColour &c, int lane) {
  return {c.r[lane], c.g[lane], c.b[lane], c.a[lane]};
}

}  // namespace qv
