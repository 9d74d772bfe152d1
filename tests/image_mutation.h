// Damaged copies of image files. Whatever happens to a file, the worst that a reader does is
// report.
#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>

#include "image/image_reader.h"
#include "support.h"

/// Reads an image and drops its pixels. False when it was refused.
inline bool read_through(qv::Code type, const std::string &path) {
  constexpr int kMaxPixels = 1 << 20;  // a damaged header may promise a thousand times more
  const auto reader = qv::ImageReader::read_image_header(
      type, path, qv::File(std::fopen(path.c_str(), "rb")), path);
  if (!reader) return false;
  const int width = reader->info().width;
  std::vector<uint8_t> planes(size_t{4} * width);
  uint8_t *red = planes.data();
  const qv::PixelRow row = {red, red + width, red + 2 * width, red + 3 * width};
  const int rows = std::min(reader->info().height, kMaxPixels / width + 1);
  for (int y = 0; y < rows; ++y) {
    if (!reader->read_image_row(row)) return false;
  }
  return true;
}

/// Reads copies of a file that are cut short, and others with some bits flipped, half of these in
/// the first bytes. A fatal report fails the test.
inline void read_damaged_copies(qv::Code type, const std::string &path) {
  std::ifstream in(path, std::ios::binary);
  const std::string whole{std::istreambuf_iterator<char>(in), {}};
  ASSERT_FALSE(whole.empty()) << path;
  const std::string damaged_path = path + ".damaged";
  unsigned noise = 1;
  const auto random = [&](size_t limit) {
    noise = noise * 1664525 + 1013904223;
    return (noise >> 8) % limit;
  };
  const auto read = [&](const std::string &bytes) {
    std::ofstream(damaged_path, std::ios::binary) << bytes;
    EXPECT_NO_THROW(read_through(type, damaged_path));
  };

  constexpr size_t kCopies = 400, kHeader = 64;
  const size_t step = std::max(whole.size() / kCopies, size_t{1});
  for (size_t size = 0; size < whole.size(); size += size < kHeader ? 1 : step) {
    read(whole.substr(0, size));
  }
  for (size_t i = 0; i < kCopies; ++i) {
    std::string bytes = whole;
    const size_t reach = i % 2 ? std::min(kHeader, bytes.size()) : bytes.size();
    for (size_t flips = 1 + random(4); flips > 0; --flips) {
      bytes[random(reach)] ^= static_cast<char>(1 << random(8));
    }
    read(bytes);
  }
}
