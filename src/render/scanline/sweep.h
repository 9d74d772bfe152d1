// What shows on a row of the scanline renderer: hidden surfaces, covered parts of pixels, and
// transparency.
//
// The sweep goes along the row from one place to the next where something else comes into view.
// Between two of them the same pile of spans shows, down to the first that hides the rest. So each
// pixel gets exactly the parts of it that the spans cover. Where many transparent spans begin or
// end within a column, their pile is not gone through again for each (crowded_column.cpp).
#pragma once

#include "render/scanline/span_shader.h"

namespace qv {

class RowSweep {
 public:
  RowSweep(RenderPass &pass, const ScanSpans &spans, int per_pixel_x, int per_pixel_y);

  /// Adds the samples of a row to the pixels that they are part of.
  void draw(int row, std::span<const ScanSpan> spans, QvRgba *pixels);
  int64_t shaded_samples() const { return shader_.shaded_samples(); }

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
    uint32_t layer = kNone;  ///< the latest one in a crowded column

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
  /// What shows of a span between two places. Where others show through or behind it, it takes its
  /// part of the light of cells, which are parts of columns: one of each column, or in a crowded
  /// column several of that one.
  struct Share {
    uint32_t piece;
    float from, to;
    uint32_t cells, end_cell;  ///< kNone where it shows alone
  };
  /// A span in a crowded column, while nothing changes places with it.
  struct Layer {
    uint32_t span;
    uint32_t cells, end_cell;
    uint32_t next;  ///< behind it
  };
  /// Where the span `front` ends, or another one comes before it.
  struct Change {
    float x;
    uint32_t front, behind;  ///< the latter kNone for an end

    bool operator<(const Change &other) const { return x > other.x; }  // for a heap
  };

  OpenSpan open(const ScanSpan &span) const;
  float find_pile(float x);
  size_t bring_pile_forward();
  void sort_pile(size_t count);
  bool is_hidden(const OpenSpan &span) const;
  void draw_pile(float from, float to, QvRgba *pixels);
  void add_share(OpenSpan &span, float from, float to, uint32_t cells, uint32_t end_cell);
  uint32_t cell_count() const { return static_cast<uint32_t>(light_.size()); }
  void add_cell(float width) { light_.push_back(width * sample_weight_); }
  float take_light(uint32_t cells, uint32_t end_cell, float passes);

  bool is_crowded(float x, float next_change) const;
  const ScanSpan *sweep_crowded_column(float &x, const ScanSpan *next, const ScanSpan *last);
  size_t place_of(const OpenSpan &span, float x);
  void enter(size_t place, uint32_t span);
  void leave(size_t place);
  void watch(size_t place, float x, float end);
  void expect(float x, uint32_t front, uint32_t behind, float end);
  void make_change(float x, float end);
  void share_layers(float from, float to, uint32_t first_cell);

  bool is_full() const;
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
  vec<float> light_;  ///< what is left of each cell's

  // Of a crowded column.
  vec<uint32_t> order_;  ///< the open spans at the place that it has come to, from the nearest one
  vec<Layer> layers_;
  uint32_t first_layer_;
  vec<Change> changes_;
  vec<char> hidden_cells_;
  vec<OpenSpan> sorted_;
};

inline float RowSweep::OpenSpan::overtakes(const OpenSpan &other, float x, float end) const {
  const float approach = other.slope - slope;
  const float gap = here - other.here - order.lead(other.order);
  // One branch for both: which of them holds is anyone's guess.
  if ((approach <= 0) | (gap >= approach * (end - x))) return end;
  // Rounding must not keep the sweep at one place, also not far out in a wide image.
  const float shortest = std::max(1.0f / 64, x * 0x1p-22f);
  return std::min(x + std::max(gap / approach, shortest), end);
}

}  // namespace qv
