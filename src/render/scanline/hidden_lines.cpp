// The hidden-line picture of the method `hiddenras`: a pixel is drawn where the nearest polygon
// begins or ends, or is another one than above.
#include <cfloat>

#include "render/methods.h"
#include "render/scanline/method.h"

namespace qv {
namespace {

constexpr uint32_t kNobody = UINT32_MAX;

class HiddenLines : public ScanlineMethod {
 public:
  explicit HiddenLines(RenderPass &pass)
      : ScanlineMethod(pass, pass.size.whole_width(), pass.size.whole_height()),
        columns_(spans_.columns()),
        line_(spans_.columns()) {
    const float fill = pass.options.shading == tok::OFF ? 1 : 0;
    fill_colour_ = {fill, fill, fill, 1};
    line_colour_ = {1 - fill, 1 - fill, 1 - fill, 1};
  }

 private:
  struct Column {
    float depth;
    uint32_t polygon = kNobody;  ///< the nearest one
    uint32_t above = kNobody;    ///< on the row before
    bool is_end;                 ///< of the nearest polygon's span
  };

  void draw_image() override {
    const OutputRows rows(pass_);
    // What begins on an area's first row is told by the one above it.
    if (pass_.size.top > 0) draw_row(rows.frame_row(rows.count - 1) + 1);
    for (int row = rows.count - 1; row >= 0; --row) {
      const int frame_row = rows.frame_row(row);
      draw_row(frame_row);
      pass_.put_out(row, frame_row, line_.data() + pass_.size.left);
    }
  }

  void draw_row(int row) {
    render_deferred(row);
    for (Column &column : columns_) {
      column.above = column.polygon;
      column.depth = FLT_MAX;
      column.polygon = kNobody;
      column.is_end = false;
    }
    for (const ScanSpan &span : spans_.at(row)) cover(span, static_cast<float>(row) + 0.5f);

    const size_t last = columns_.size() - 1;
    for (size_t x = 0; x <= last; ++x) {
      const Column &column = columns_[x];
      const bool at_border = (column.polygon != kNobody && (x == 0 || x == last)) ||
                             (column.above != kNobody && row == 0);
      const bool drawn = at_border || column.is_end || column.polygon != column.above;
      line_[x] = drawn ? line_colour_ : fill_colour_;
    }
  }

  /// Spans within a single column draw nothing.
  void cover(const ScanSpan &span, float height) {
    // Lines on the border of two pixels are not to jump between them.
    constexpr float kNudge = 0.0005f;
    const int first = static_cast<int>(span.left + kNudge);
    const int last = std::min(static_cast<int>(span.right + kNudge), spans_.columns() - 1);
    if (first >= last) return;
    const ScanPolygon &polygon = spans_.polygon(span);
    for (int x = first; x <= last; ++x) {
      Column &column = columns_[x];
      const auto depth = static_cast<float>(polygon.depth_at(x + 0.5, height));
      if (column.polygon != kNobody &&
          !polygon.order.is_before(depth, spans_.polygon(column.polygon).order, column.depth)) {
        continue;
      }
      column.depth = depth;
      column.polygon = span.polygon;
      column.is_end = x == first || x == last;
    }
  }

  QvRgba fill_colour_, line_colour_;
  vec<Column> columns_;
  vec<QvRgba> line_;
};

}  // namespace

std::unique_ptr<RenderMethod> make_hidden_lines(RenderPass &pass) {
  return std::make_unique<HiddenLines>(pass);
}

}  // namespace qv
