// A fixed table of numbers spread over -1 to 1, for what shall look irregular and be the same in
// every run: the samples of shadow maps, the planks of wooden floors.
#pragma once

#include <array>
#include <cstdint>

namespace qv {

inline constexpr auto kJitter = [] {
  std::array<float, 512> table = {-0.648392f, -0.689932f, 0.731353f, -0.141810f,
                                  -0.590272f, 0.0172531f, 0.471492f, 0.479273f};
  uint32_t state = 1;
  for (int i = 8; i < static_cast<int>(table.size()); ++i) {
    state = state * 1664525u + 1013904223u;
    table[i] = static_cast<float>(state >> 8) * (1 / 8388608.0f) - 1;
  }
  return table;
}();

}  // namespace qv
