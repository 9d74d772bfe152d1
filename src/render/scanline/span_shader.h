// The colours of the samples that show on a row. They are collected first, so that eight of one
// material are shaded together, wherever they lie.
#pragma once

#include "render/scanline/spans.h"
#include "render/shading.h"

namespace qv {

class SpanShader {
 public:
  /// `per_pixel` samples make a pixel in each direction.
  SpanShader(RenderPass &pass, const ScanSpans &spans, int per_pixel_x, int per_pixel_y);

  void begin_row(int row);

  // Samples of a span that lie side by side make a piece, which can grow until shade().
  uint32_t add_piece(const ScanSpan &span, int column) {
    pieces_.push_back({&span, spans_.polygon(span).material, column});
    return static_cast<uint32_t>(pieces_.size() - 1);
  }
  void extend(uint32_t piece, int count) {
    pieces_[piece].count += count;
    sample_count_ += count;
  }
  int sample_count() const { return sample_count_; }

  /// Works out the colours of all samples: premultiplied, with the alpha that hides what is behind.
  void shade();
  const QvRgba *colours(uint32_t piece, int column) const {
    return &colours_[pieces_[piece].first + column - pieces_[piece].column];
  }
  /// True for the first and the last column of the piece's span.
  bool is_border(uint32_t piece, int column) const {
    const ScanSpan &span = *pieces_[piece].span;
    return column == static_cast<int>(span.left) || column == round_up(span.right) - 1;
  }
  void clear();
  int64_t shaded_samples() const { return shaded_samples_; }

 private:
  struct Piece {
    const ScanSpan *span;
    uint32_t material;
    int column, count = 0;
    int first = 0;  ///< of its samples
  };
  /// What is known of samples before they are lit. Each has its array.
  enum Channel {
    kX,
    kDepth,
    kNormalX,
    kNormalY,
    kNormalZ,
    kBack,  ///< 1 where the back is seen
    kRed,
    kGreen,
    kBlue,
    kAlpha,
    // Of images: a TextureFootprint.
    kU,
    kV,
    kUDx,
    kVDx,
    kUDy,
    kVDy,
    kTangentU,
    kTangentV = kTangentU + 3,
    // Of reflections: a SurfaceSpread.
    kPointDx = kTangentV + 3,
    kPointDy = kPointDx + 3,
    kNormalDx = kPointDy + 3,
    kNormalDy = kNormalDx + 3,
    kChannels = kNormalDy + 3
  };

  /// What a span's vertices have, one value a lane, as it changes along a row from its left edge
  /// on.
  struct SpanValues {
    Lanes from, per_column;
  };
  LANE_FUNCTION SpanValues values_over(const ScanSpan &span, const auto &of_vertex) const;
  LANE_FUNCTION Lanes change_per_row(const ScanSpan &span, const auto &of_vertex,
                                     const Lanes &per_column) const;

  LANE_FUNCTION void interpolate(const Piece &piece);
  LANE_FUNCTION void add_footprints(const Piece &piece);
  LANE_FUNCTION void add_spread(const Piece &piece, const Lanes &vertex_per_column);
  LANE_FUNCTION LaneVector point_at(Lanes x, float height, Lanes depth) const;
  LANE_FUNCTION Lanes get(Channel channel, int first) const;
  LANE_FUNCTION void set(Channel channel, int first, const Lanes &values);
  LANE_FUNCTION LaneVector get_vector(int channel, int first) const;
  LANE_FUNCTION void set_vector(int channel, int first, const LaneVector &values);
  LANE_FUNCTION void light(const ScanMaterial &material, int first, int end);
  LANE_FUNCTION void store(const LaneColour &colour, int first);
  LANE_FUNCTION TextureFootprint footprints(const TextureLayers &textures, int first) const;

  RenderPass &pass_;
  const ScanSpans &spans_;
  const int per_pixel_x_, per_pixel_y_;
  int row_ = 0, pixel_row_ = 0;
  float height_ = 0;

  int64_t shaded_samples_ = 0;

  vec<Piece> pieces_;
  vec<uint32_t> by_material_;
  int sample_count_ = 0;
  int stride_ = 0;  ///< from channel to channel
  vec<float> channels_;
  vec<QvRgba> colours_;
};

}  // namespace qv
