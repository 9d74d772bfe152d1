// The computed picture of a shadow map: depths between what throws a shadow and what it falls on.
#pragma once

#include <array>
#include <climits>

#include "core/lanes.h"
#include "core/maths.h"
#include "core/memory.h"

namespace qv {

struct ShadowMap;

/// One face of a shadow map. Only tiles of the image that hold a depth are kept. Rows count from 0
/// at the bottom.
class ShadowMapImage {
 public:
  static constexpr int kTileWidth = 16, kTileHeight = 32;
  static constexpr int kTilePixels = kTileWidth * kTileHeight;
  /// Stands for a pixel where nothing is in the shadow.
  static constexpr float kNoDepth = 1e7f;

  ShadowMapImage() = default;
  ShadowMapImage(int width, int height);

  /// Takes the rows of a tile, from the lowest up, `stride` floats apart. One without a depth is
  /// not kept.
  void set_tile(int column, int row, const float *pixels, int stride);
  bool has_tile(int column, int row) const { return number(column, row) != 0; }
  const float *tile(int column, int row) const { return depths(number(column, row)); }
  bool empty() const { return ranges_.size() <= 1; }

  /// Those of eight pixels, which must lie in the tiles.
  LANE_FUNCTION Lanes depths(Mask x, Mask y) const {
    constexpr int kAcross = std::countr_zero(unsigned{kTileWidth});
    constexpr int kDown = std::countr_zero(unsigned{kTileHeight});
    const Mask tiles = (y >> kDown) * tiles_across + (x >> kAcross);
    const Mask pixels = ((y & (kTileHeight - 1)) << kAcross) + (x & (kTileWidth - 1));
    Lanes result;
    for (int i = 0; i < kLanes; ++i) result[i] = depths(numbers_[tiles[i]])[pixels[i]];
    return result;
  }

  /// Of the pixels of a block, which is a part of a tile.
  struct Range {
    float nearest = kNoDepth, farthest = -kNoDepth;
  };
  static constexpr int kBlock = 4;  ///< pixels in each direction
  const Range &range(unsigned column, unsigned row) const {
    const auto &blocks = ranges_[number(column / kBlocksAcross, row / kBlocksDown)];
    return blocks[row % kBlocksDown * kBlocksAcross + column % kBlocksAcross];
  }
  /// The farthest of all pixels of a tile.
  float farthest(int column, int row) const;

  int width = 0, height = 0;
  int tiles_across = 0, tiles_down = 0;
  int min_x = 0, max_x = -1, min_y = 0, max_y = -1;  ///< what lies outside of it has no depth
  float min_depth = kNoDepth, max_depth = -kNoDepth;
  bool perspective = true;
  QdMatrix world_to_light = kIdentity;
  /// To pixels. In perspective they are to be divided by element (2, 2) times the depth.
  QdMatrix light_to_pixels = kIdentity;

 private:
  uint32_t number(int column, int row) const { return numbers_[row * tiles_across + column]; }
  const float *depths(uint32_t tile) const { return &depths_[size_t{tile} * kTilePixels]; }

  vec<uint32_t> numbers_;  ///< of the tiles; 0 for one without depths
  vec<float> depths_;      ///< tile by tile
  static constexpr int kBlocksAcross = kTileWidth / kBlock, kBlocksDown = kTileHeight / kBlock;
  using TileRanges = std::array<Range, kBlocksAcross * kBlocksDown>;
  vec<TileRanges> ranges_;
};

/// Keeps a map's images in its file.
void write_shadow_images(const ShadowMap &map);
/// Replaces a map's images by those of its file; false after a report.
bool read_shadow_images(ShadowMap &map);

}  // namespace qv
