// What patterns need on top of core/lanes.h. Whatever the lanes hold, numbers beyond all reason and
// NaN included, whole numbers made from them can be added up and used as indices after masking.
#pragma once

#include <cmath>

#include "core/lanes.h"

namespace qv {

using UnsignedLanes = uint32_t __attribute__((vector_size(4 * kLanes)));

/// Towards zero; 0 for what lies beyond 2^28.
LANE_FUNCTION Mask whole(Lanes x) {
  constexpr float kLargest = 268435456;
  return to_integer(magnitude(x) < kLargest ? x : Lanes{});
}

LANE_FUNCTION Lanes round_down(Lanes x) {
  constexpr float kAllWhole = 8388608;  // from here on no float has a fraction
  const Lanes cut = to_float(whole(x));
  return magnitude(x) < kAllWhole ? (cut > x ? cut - 1 : cut) : x;
}

/// The part above the next lower whole number. It can round to 1 for x just below zero.
LANE_FUNCTION Lanes fraction(Lanes x) {
  return x - round_down(x);
}

/// Cells begin a little below their borders, so that a face on a border lies in one cell.
constexpr float kBorder = 0.001f;

/// The place in a cell of width 1.
LANE_FUNCTION Lanes cell_fraction(Lanes x) {
  return at_least(x - round_down(x + kBorder), 0);
}

/// NaN gives 0.
LANE_FUNCTION Lanes unit_range(Lanes x) {
  return at_most(at_least(x, 0), 1);
}

/// The sine of angles in radians, to seven digits for up to some thousand turns.
LANE_FUNCTION Lanes sine(Lanes angle) {
  constexpr float kHalfTurn[3] = {3.140625f, 0.000967502594f, 1.50995788e-7f};  // their sum is pi
  const Lanes half_turns = round_down(angle * 0.318309886f + 0.5f);
  Lanes x = angle;
  for (const float part : kHalfTurn) x -= half_turns * part;
  x = at_most(at_least(x, -1.5707964f), 1.5707964f);
  const Lanes s = x * x;
  const Lanes value =
      x *
      (1 + s * (-1 / 6.0f + s * (1 / 120.0f + s * (-1 / 5040.0f +
                                                   s * (1 / 362880.0f - s * (1 / 39916800.0f))))));
  return fraction(half_turns * 0.5f) > 0 ? -value : value;
}

/// For x at least 0.
LANE_FUNCTION Lanes power(Lanes x, float exponent) {
  for (int i = 0; i < kLanes; ++i) x[i] = std::pow(x[i], exponent);
  return x;
}

}  // namespace qv
