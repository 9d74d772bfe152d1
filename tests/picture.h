// Pictures that tests make, receive, compare and write to files.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <vector>

#include "core/colour.h"
#include "quivex/quivex.h"

using Bytes = std::vector<uint8_t>;

/// Rows of red, green, blue and alpha, the top row first.
struct Picture {
  int width = 0, height = 0;
  std::vector<QvRgba> pixels;

  /// The pixel counted from the bottom left.
  const QvRgba &at(int x, int y) const { return pixels.at((height - 1 - y) * width + x); }

  /// Channels side by side, as bytes.
  Bytes bytes(int first_channel, int channels) const {
    Bytes out;
    for (const QvRgba &pixel : pixels) {
      const float values[] = {pixel.r, pixel.g, pixel.b, pixel.a};
      for (int c = first_channel; c < first_channel + channels; ++c) {
        out.push_back(qv::colour_byte(values[c]));
      }
    }
    return out;
  }
  Bytes rgb() const { return bytes(0, 3); }
};

/// How far the colours are apart in the channel where they differ most.
inline float difference(const QvRgba &a, const QvRgba &b) {
  return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

inline Bytes read_file(const std::string &path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void write_file(const std::string &path, const Bytes &bytes) {
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char *>(bytes.data()),
             static_cast<std::streamsize>(bytes.size()));
}

/// A 24-bit TARGA file; `colour` tells the bytes red, green and blue at (x, y), y from the bottom.
inline void write_targa(const std::string &path, int width, int height,
                        const std::function<std::array<int, 3>(int, int)> &colour) {
  Bytes bytes(18);
  bytes[2] = 2;
  bytes[12] = static_cast<uint8_t>(width);
  bytes[13] = static_cast<uint8_t>(width >> 8);
  bytes[14] = static_cast<uint8_t>(height);
  bytes[15] = static_cast<uint8_t>(height >> 8);
  bytes[16] = 24;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const auto [red, green, blue] = colour(x, y);
      for (const int value : {blue, green, red}) bytes.push_back(static_cast<uint8_t>(value));
    }
  }
  write_file(path, bytes);
}

/// Colours without any pattern, the same on every run.
inline std::array<int, 3> speckle(int x, int y) {
  const uint32_t hash =
      (static_cast<uint32_t>(x) * 73856093u ^ static_cast<uint32_t>(y) * 19349663u) * 2654435761u;
  return {static_cast<int>(hash >> 24), static_cast<int>(hash >> 16 & 255),
          static_cast<int>(hash >> 8 & 255)};
}
