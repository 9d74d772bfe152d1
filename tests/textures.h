// What the tests of textures share: image files, and the images made of them.
#pragma once

#include <functional>

#include "image_files.h"
#include "materials/texture_image.h"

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

class TextureImageTest : public LibraryTest {
 protected:
  TextureImageTest() {
    Qv_Set_Environment("QX_SEARCHPATH_MAPS", folder().c_str());
    qv::g_scene->opt.confirm_overwrites = false;
  }

  static qv::TextureImageRef image(const std::string &path, qv::Code type = qv::tok::TARGA,
                                   const qv::AlphaSource &alpha = {}) {
    return qv::share_texture_image(path, type, alpha);
  }
  static std::array<int, 4> texel(const qv::TextureImage &image, int x, int y, int level = -1) {
    if (level < 0) level = image.top_level;
    const qv::Texel t = image.level(level)[(y << level) + x];
    return {qv::texel_channel(t, 0), qv::texel_channel(t, 1), qv::texel_channel(t, 2),
            qv::texel_channel(t, 3)};
  }
};
