// What the scanline methods share: they take all polygons first and then work through the image row
// by row, from the top.
#pragma once

#include "render/scanline/spans.h"

namespace qv {

class ScanlineMethod : public RenderMethod {
 public:
  void polygon(const ScreenPolygon &polygon) final;
  bool defer(Primitive &primitive, const BoundingBox &box) final;
  void finish() final;
  void statistics(QvRenderStatistics &out) const final;

 protected:
  /// The size of the image in samples.
  ScanlineMethod(RenderPass &pass, int columns, int rows);

  virtual void draw_image() = 0;

  /// What shows up to this row has to be known before the row is drawn: renders the primitives that
  /// have waited for it.
  void render_deferred(int row);

  /// True when some wait that are to be rendered before this row.
  bool is_deferred(int row) const {
    return next_deferred_ < deferred_.size() && deferred_[next_deferred_].row >= row;
  }

  ScanSpans spans_;

 private:
  void add_in_halves(const ScreenPolygon &polygon);

  /// A primitive whose turn comes when the image has come down to its highest row.
  struct Deferred {
    int row;
    uint32_t order;
    Primitive *primitive;
    Surface *surface;
    Pipeline::Context context;
  };

  vec<Deferred> deferred_;
  size_t next_deferred_ = 0;
  uint32_t order_ = 0;  ///< goes up by two with each deferred primitive, whose own lies between
};

/// How the rows that are drawn become those that are put out: in field rendering only every other
/// one.
struct OutputRows {
  explicit OutputRows(const RenderPass &pass);
  /// One for each row from one to another.
  OutputRows(int bottom, int top) : count(top - bottom + 1), frame_height(count), bottom(bottom) {}

  /// The row of the whole image that an output row shows.
  int frame_row(int row) const { return bottom + std::min(row * step + first, frame_height - 1); }

  int count, frame_height, bottom;
  int first = 0, step = 1;
};

}  // namespace qv
