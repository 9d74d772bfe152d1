// Texture images: a picture in memory with its pyramid of ever smaller copies (MIP levels).
//
// Level k has 2^k x 2^k texels. The picture lies in the lower left corner of the smallest square
// that holds it, and its repetitions fill the rest.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "scene/texture.h"

namespace qv {

inline constexpr int kMipLevels = 12;
inline constexpr int kMaxTextureSide = 1 << (kMipLevels - 1);

constexpr size_t texels_of_level(int level) {
  return size_t{1} << 2 * level;
}
/// Of a level with all that are smaller.
constexpr size_t texels_down_from(int level) {
  return (texels_of_level(level + 1) - 1) / 3;
}

/// Red in the lowest byte, then green, blue and alpha. A grey picture has the same in the first
/// three, and one without alpha has 255 in the last.
using Texel = uint32_t;
constexpr Texel make_texel(uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha = 255) {
  return red | green << 8 | blue << 16 | alpha << 24;
}
constexpr uint8_t texel_channel(Texel texel, int channel) {
  return static_cast<uint8_t>(texel >> 8 * channel);
}

inline bool is_made_from_colours(const AlphaSource &alpha) {
  return alpha.type != tok::OFF && alpha.type != tok::TYPE1;
}
inline bool is_chroma_key(const AlphaSource &alpha) {
  return alpha.type == tok::TYPE2 || alpha.type == tok::TYPE3 || alpha.type == tok::TYPE4;
}

struct FreeTexels {
  size_t count = 0;
  void operator()(Texel *texels) const;
};
using TexelBlock = std::unique_ptr<Texel[], FreeTexels>;

struct TextureImage {
  std::string file_name;
  Code type = 0;           ///< TIFFIMG, TARGA, RASTER ...
  AlphaSource alpha;       ///< with only those settings that matter for its type
  bool in_memory = false;  ///< rendered by the library: no file stands behind it
  std::optional<PostageStamp> stamp;

  // Known once the header has been read.
  int width = 0, height = 0;
  int file_channels = 0;
  int channels = 0;  ///< with an alpha that was made from the colours: 1 to 4
  int top_level = kMipLevels - 1;
  uint16_t source_mark = 0;  ///< of the file, for its MIP-map file

  bool loaded = false;
  bool load_failed = false;  ///< stays until the next picture
  bool mip_failed = false;   ///< stays until the levels are freed
  int lowest_level = kMipLevels - 1;

  bool header_known() const { return channels > 0; }
  bool is_grey() const { return channels < 3; }
  bool has_alpha() const { return channels == 2 || channels == 4; }
  int edge() const { return 1 << top_level; }
  /// The part of the square that the picture covers.
  float u_extent() const { return static_cast<float>(width) / static_cast<float>(edge()); }
  float v_extent() const { return static_cast<float>(height) / static_cast<float>(edge()); }

  /// The texels of a level that is present, row by row, the bottom row first.
  Texel *level(int k) { return k == top_level ? top.get() : below.get() + offset_below(k); }
  const Texel *level(int k) const { return const_cast<TextureImage *>(this)->level(k); }
  size_t offset_below(int k) const { return texels_down_from(top_level - 1) - texels_down_from(k); }

  TexelBlock top;
  TexelBlock below;                       ///< the other levels, the largest first
  std::optional<std::string> cache_path;  ///< of its MIP-map file, empty if there is none
  std::vector<uint8_t> planes;            ///< a copy of the top level for hosts
};

/// The current scene's image of a file with that alpha, made if need be.
TextureImageRef share_texture_image(std::string_view file, Code type, const AlphaSource &alpha);

}  // namespace qv
