// CRC-16/ARC: polynomial 0x8005, reflected, start value 0.
#include <array>

#include "quivex/core.h"

namespace {

constexpr std::array<uint16_t, 256> kTable = [] {
  std::array<uint16_t, 256> table{};
  for (int byte = 0; byte < 256; ++byte) {
    int crc = byte;
    // 0xA001 is 0x8005 with its bits reversed, as the lowest bit leaves first. Shifts bind tighter
    // than the exclusive or.
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
    table[byte] = static_cast<uint16_t>(crc);
  }
  return table;
}();

}  // namespace

uint16_t Qv_Crc16(const void *bytes, uint16_t length) {
  const auto *data = static_cast<const unsigned char *>(bytes);
  uint16_t crc = 0;
  // One lookup replaces eight single-bit steps. A length of 0 gives 0.
  for (int i = 0; i < length; ++i) crc = crc >> 8 ^ kTable[(data[i] ^ crc) & 0xFF];
  return crc;
}
