/*
 * Stores one face sparsely. The constructor sets up tile number 0 as a shared tile full of
 * kNoDepth, and set_tile appends each tile that has a depth under the next number. Lookups of
 * absent tiles thus need no test. `depths_` and `ranges_` must grow in step, as one number indexes
 * both.
 */
#include "scene/shadow_map_image.h"

#include <algorithm>

namespace qv {

ShadowMapImage::ShadowMapImage(int width, int height)
    : width(width),
      height(height),
      tiles_across((width + kTileWidth - 1) / kTileWidth),
      tiles_down((height + kTileHeight - 1) / kTileHeight),
      numbers_(static_cast<size_t>(tiles_across) * tiles_down),
      depths_(kTilePixels, kNoDepth),
      ranges_(1) {
  ranges_[0].fill({kNoDepth, kNoDepth});
}

void ShadowMapImage::set_tile(int column, int row, const float *pixels, int stride) {
  const size_t first = depths_.size();
  const int left = column * kTileWidth, bottom = row * kTileHeight;
  int lowest = -1, highest = -1;
  TileRanges ranges;
  for (int y = 0; y < kTileHeight; ++y, pixels += stride) {
    for (int x = 0; x < kTileWidth; ++x) {
      const float depth = pixels[x];
      // Blocks count row by row, four across: pixel x = 5, y = 9 falls into block 9 / 4 * 4 + 5 /
      // 4 = 9.
      Range &range = ranges[y / kBlock * kBlocksAcross + x / kBlock];
      range = {std::min(range.nearest, depth), std::max(range.farthest, depth)};
      if (!(depth < kNoDepth)) continue;
      min_depth = std::min(min_depth, depth);
      max_depth = std::max(max_depth, depth);
      if (lowest < 0) lowest = bottom + y;
      highest = bottom + y;
    }
    depths_.insert(depths_.end(), pixels, pixels + kTileWidth);
  }
  if (lowest < 0) {
    depths_.resize(first);
    return;
  }
  // Across, the bounds cover whole tiles; upwards, only rows with a depth. empty() is still true
  // for the first tile, because its ranges are appended last.
  min_x = empty() ? left : std::min(min_x, left);
  min_y = empty() ? lowest : std::min(min_y, lowest);
  max_x = std::max(max_x, left + kTileWidth - 1);
  max_y = std::max(max_y, highest);
  numbers_[row * tiles_across + column] = static_cast<uint32_t>(ranges_.size());
  ranges_.push_back(ranges);
}

// Gives kNoDepth as soon as one pixel of the tile has no depth.
float ShadowMapImage::farthest(int column, int row) const {
  return std::ranges::max(ranges_[number(column, row)], {}, &Range::farthest).farthest;
}

}  // namespace qv
