// What shows on a row of the scanline renderer, and how much of it: hidden surfaces, covered parts
// of pixels, and transparency.
//
// A column of samples belongs to the nearest opaque span that covers it wholly. Only what lies
// before that has to be put in order: the ends of spans, and spans that can be seen through.
#pragma once

#include "render/scanline_shading.h"

namespace qv {

class RowSweep {
 public:
  RowSweep(ScanSpans &spans, int per_pixel_x, int per_pixel_y);

  /// Adds a row of samples to the pixels that they are part of. False when nothing shows on it.
  bool draw(int row, QvRgba *pixels);

 private:
  static constexpr uint32_t kNone = UINT32_MAX;

  struct Columns {
    int begin, end;
  };
  struct RowSpan {
    const ScanSpan *span;
    float left, right;
    float depth, slope;  ///< at the left, and per column
    DepthOrder order;
    Columns all, full;  ///< those that it covers at all, and wholly
    bool hides;
    // The samples of it that are being collected.
    uint32_t piece = kNone;
    int piece_end = 0;

    float depth_at(float x) const { return depth + (x - left) * slope; }
    bool is_before(const RowSpan &other, float x) const {
      return order.is_before(depth_at(x), other.order, other.depth_at(x));
    }
  };
  /// A span in a column that it covers in part: as a fraction, and as 32 slots, which tell whether
  /// two spans cover the same part.
  struct End {
    int column;
    uint32_t span;
    float depth;
    float fraction;
    uint32_t slots;
  };
  /// What a span gives to some columns.
  struct Share {
    uint32_t piece;
    int column, count;
    float weight;     ///< of what gets through the share in front
    uint32_t behind;  ///< that share, or kNone
    uint32_t light;   ///< what gets through this one, per column; kNone when nothing does
  };

  void take_spans(std::span<const ScanSpan> spans, float height);
  void find_owners();
  QV_LANE_FUNCTION void cover(uint32_t span);
  void find_ends();
  void add_end(uint32_t span, int column);

  void draw_columns(QvRgba *pixels);
  void draw_run(int column, int end, uint32_t owner);
  void draw_column(int column, std::span<const End> ends, uint32_t owner);
  uint32_t add_share(uint32_t span, int column, int count, float weight, uint32_t behind);
  void add_up(QvRgba *pixels);

  ScanSpans &spans_;
  SpanShader shader_;
  const int per_pixel_x_;
  const float sample_weight_;
  const bool shows_polygons_;

  vec<RowSpan> row_;
  vec<float> depths_;     ///< of the columns
  vec<uint32_t> owners_;  ///< spans
  vec<End> ends_, found_ends_;
  vec<uint32_t> end_counts_;  ///< of the columns
  vec<uint32_t> see_through_;

  vec<uint32_t> open_;  ///< spans that can be seen through, at the current column
  vec<uint32_t> pile_;
  vec<End> layers_;
  vec<Share> shares_;
  vec<float> light_;
};

}  // namespace qv
