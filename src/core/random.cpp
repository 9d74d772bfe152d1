#include "core/maths.h"

namespace qv {

// After Wichmann and Hill, with multipliers of our own: textures depend on this very sequence.
float random_wichmann_hill(RandomSeeds &seeds) {
  seeds.s1 = static_cast<uint16_t>(171 * seeds.s1 % 30269);
  seeds.s2 = static_cast<uint16_t>(176 * seeds.s2 % 30307);
  seeds.s3 = static_cast<uint16_t>(178 * seeds.s3 % 30323);
  const double sum = seeds.s1 * (1.0 / 30269) + seeds.s2 * (1.0 / 30307) + seeds.s3 * (1.0 / 30323);
  return static_cast<float>(sum - std::floor(sum));
}

}  // namespace qv
