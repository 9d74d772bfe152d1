// What shows on a row of the scanline renderer: hidden surfaces, covered parts of pixels, and
// transparency.
//
// The sweep goes along the row from one place to the next where something else comes into view.
// Between two of them the same pile of spans shows, down to the first that hides the rest. So each
// pixel gets exactly the parts of it that the spans cover.
#pragma once

#include "render/scanline/span_shader.h"

namespace qv {

class RowSweep {
 public:
  RowSweep(RenderPass &pass, const ScanSpans &spans, int per_pixel_x, int per_pixel_y);

  /// Adds the samples of a row to the pixels that they are part of.
  void draw(int row, std::span<const ScanSpan> spans, QvRgba *pixels);

 private:
  static constexpr uint32_t kNone = UINT32_MAX;

  /// A span that the sweep has come to.
  struct OpenSpan {
    const ScanSpan *span;
    float left, right;
    float depth, slope;  ///< at the left, and per column
    float here = 0;      ///< the depth at the place that it has come to
    DepthOrder order;
    bool hides;
    // Those of its samples that are being collected.
    uint32_t piece = kNone;
    int piece_end = 0;

    void come_to(float x) { here = depth_at(x); }
    /// Where both have come to the same place.
    bool is_before(const OpenSpan &other) const {
      return order.is_before(here, other.order, other.here);
    }
    /// Whether the span, behind another one, is so up to its end.
    bool stays_behind(const OpenSpan &other) const {
      return right <= other.right &&
             !order.is_before(depth_at(right), other.order, other.depth_at(right));
    }
    /// Where the span, behind another one at x, comes before it, if that is not after `end`.
    float overtakes(const OpenSpan &other, float x, float end) const;

   private:
    float depth_at(float x) const { return depth + (x - left) * slope; }
  };
  /// What shows of a span between two places.
  struct Share {
    uint32_t piece;
    float from, to;
    uint32_t behind;  ///< the share through which it is seen, or kNone
    uint32_t light;   ///< what gets through this one, per column; kNone when nothing does
  };

  OpenSpan open(const ScanSpan &span) const;
  float find_pile(float x);
  size_t bring_pile_forward();
  void sort_pile(size_t count);
  bool is_hidden(const OpenSpan &span) const;
  void draw_pile(float from, float to, QvRgba *pixels);
  uint32_t add_share(OpenSpan &span, float from, float to, uint32_t behind);
  void add_up(QvRgba *pixels);

  const ScanSpans &spans_;
  SpanShader shader_;
  const int per_pixel_x_;
  const float sample_weight_;
  const bool shows_polygons_;  ///< leaves the borders of their spans out

  float height_ = 0;
  vec<OpenSpan> open_;  ///< the pile, from the nearest one, and what is behind it
  size_t pile_size_ = 0;

  vec<Share> shares_;
  vec<float> light_;
  uint32_t light_count_ = 0;  ///< of those that the shares use
};

}  // namespace qv
