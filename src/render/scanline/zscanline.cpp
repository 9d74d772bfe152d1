// The shaded scanline method. It works through the image in bands. When one begins, all that shows
// in it is known, so the host's threads can draw its rows at the same time, in any order.
#include "core/held_reports.h"
#include "render/methods.h"
#include "render/scanline/host_threads.h"
#include "render/scanline/method.h"
#include "render/scanline/sweep.h"

namespace qv {
namespace {

class ZScanline : public ScanlineMethod {
 public:
  /// How many samples make a pixel, or in a preview how many pixels show a sample.
  struct Scale {
    int per_pixel_x = 1, per_pixel_y = 1;
    int zoom = 1;

    explicit Scale(const SceneOptions &opt) {
      if (opt.preview_mode) {
        zoom = 3;
      } else if (opt.antialias) {
        per_pixel_x = opt.oversample_x;
        per_pixel_y = opt.oversample_y;
      }
    }
  };

  ZScanline(RenderPass &pass, const Scale &scale)
      : ScanlineMethod(pass, std::max(pass.size.whole_width() / scale.zoom, 1) * scale.per_pixel_x,
                       std::max(pass.size.whole_height() / scale.zoom, 1) * scale.per_pixel_y),
        scale_(scale),
        rows_(pass),
        next_square_row_(pass.size.height - 1) {
    if (scale.zoom == 1) return;
    const auto square = [&](int row) {
      return std::min((pass.size.bottom + row) / scale.zoom, spans_.rows() - 1);
    };
    rows_ = OutputRows(square(0), square(pass.size.height - 1));
    squares_.resize(pass.size.width);
  }

 private:
  /// A row of samples that shows something.
  struct SampleRow {
    int number;
    vec<QvRgba> pixels;  ///< what it adds to them
    // While it waits for a thread of the host, and that draws it:
    size_t first_span, end_span;  ///< of the band's
    HeldReports reports;
    vec<ScanSpan> in_area;
  };
  /// A row of the output: how many rows of samples show something, and which is the first.
  struct PixelRow {
    int first = 0, count = 0, unfinished = 0;
  };
  /// Rows that are drawn at the same time.
  struct Band {
    vec<PixelRow> pixels;
    vec<SampleRow> samples;
    int used = 0;         ///< of the samples
    vec<ScanSpan> spans;  ///< of all rows, one after the other

    void clear() {
      spans.clear();
      pixels.clear();
      used = 0;
    }
    SampleRow &add() {
      static_assert(std::is_nothrow_move_constructible_v<SampleRow>);  // the lists stay in place
      if (used == static_cast<int>(samples.size())) samples.emplace_back();
      return samples[used++];
    }
  };

  void draw_image() override {
    bool is_collected = false;
    for (int top = rows_.count - 1, bottom; top >= 0; top = bottom - 1) {
      bottom = bottom_of(top);
      if (!is_collected) render_deferred(last_sample(bottom));
      const bool shows = is_collected ? band_.used > 0 : spans_.show_down_to(last_sample(bottom));
      const bool lent = shows && HostThreads::are_lent();
      if (!is_collected && !lent) {
        for (int row = top; row >= bottom; --row) draw_alone(row);
        continue;
      }
      if (!is_collected) collect(band_, top, bottom);
      if (lent) {
        is_collected = draw_with_threads(bottom - 1);
      } else {
        for (int i = 0; i < band_.used; ++i) draw_collected(i);
        is_collected = false;
      }
      for (int row = top; row >= bottom; --row) put_out(row, band_, band_.pixels[top - row]);
      std::swap(band_, next_band_);
    }
    for (const auto &sweep : sweeps_) pass_.statistics.shaded_samples += sweep->shaded_samples();
  }

  /// The last row of the band that begins with one.
  int bottom_of(int top) const {
    constexpr int kSamples = 64;  // rows of them: enough for many threads
    return std::max(top + 1 - std::max(kSamples / scale_.per_pixel_y, 1), 0);
  }
  int last_sample(int row) const { return rows_.frame_row(row) * scale_.per_pixel_y; }

  void draw_alone(int row) {
    band_.clear();
    for (int i = scale_.per_pixel_y - 1; i >= 0; --i) {
      const std::span<const ScanSpan> spans = spans_.at(last_sample(row) + i);
      if (spans.empty()) continue;
      SampleRow &samples = band_.add();
      samples.number = last_sample(row) + i;
      draw(samples, spans);
    }
    add_up(band_, {0, band_.used});
    put_out(row, band_, {0, band_.used});
  }

  void collect(Band &band, int top, int bottom) {
    band.clear();
    for (int row = top; row >= bottom; --row) {
      PixelRow &pixels = band.pixels.emplace_back(band.used);
      for (int i = scale_.per_pixel_y - 1; i >= 0; --i) {
        const std::span<const ScanSpan> spans = spans_.at(last_sample(row) + i);
        if (spans.empty()) continue;
        SampleRow &samples = band.add();
        samples.number = last_sample(row) + i;
        samples.first_span = band.spans.size();
        band.spans.insert(band.spans.end(), spans.begin(), spans.end());
        samples.end_span = band.spans.size();
      }
      pixels.count = pixels.unfinished = band.used - pixels.first;
    }
  }

  /// Draws the band that has been collected. Meanwhile collects the next one, unless primitives are
  /// to be rendered for it first. Answers whether it has.
  bool draw_with_threads(int next_top) {
    threads_.start(band_.used, [this](int i) { draw_collected(i); });
    const bool goes_on = next_top >= 0 && !is_deferred(last_sample(bottom_of(next_top)));
    if (goes_on) collect(next_band_, next_top, bottom_of(next_top));
    threads_.finish();
    return goes_on;
  }

  // --- on any thread ---

  void draw_collected(int number) {
    SampleRow &samples = band_.samples[number];
    const ScanSpan *const spans = band_.spans.data();
    samples.reports.hold([&] {
      draw(samples, {spans + samples.first_span, spans + samples.end_span});
    });
    finish(number);
  }

  void draw(SampleRow &samples, std::span<const ScanSpan> spans) {
    samples.pixels.assign(spans_.columns() / scale_.per_pixel_x, {});
    RowSweep *const sweep = borrow_sweep();
    if (pass_.size.is_area()) spans = cut_to_area(spans, samples.in_area);
    sweep->draw(samples.number, spans, samples.pixels.data());
    const HostThreads::Lock lock(threads_);
    idle_sweeps_.push_back(sweep);
  }

  /// Leaves what the area to be put out shows, with a pixel on each side.
  std::span<const ScanSpan> cut_to_area(std::span<const ScanSpan> spans,
                                        vec<ScanSpan> &list) const {
    const ImageSize &size = pass_.size;
    const auto samples = [&](int column) {
      const int sample = column / scale_.zoom * scale_.per_pixel_x;
      return static_cast<float>(std::clamp(sample, 0, spans_.columns()));
    };
    const float first = samples(size.left - scale_.zoom);
    const float end = samples(size.left + size.width + 2 * scale_.zoom - 1);
    list.clear();
    for (ScanSpan span : spans) {
      if (span.right <= first || span.left >= end) continue;
      span.left = std::max(span.left, first);
      span.right = std::min(span.right, end);
      list.push_back(span);
    }
    return list;
  }

  RowSweep *borrow_sweep() {
    const HostThreads::Lock lock(threads_);
    if (idle_sweeps_.empty()) {
      sweeps_.push_back(
          std::make_unique<RowSweep>(pass_, spans_, scale_.per_pixel_x, scale_.per_pixel_y));
      return sweeps_.back().get();
    }
    RowSweep *const sweep = idle_sweeps_.back();
    idle_sweeps_.pop_back();
    return sweep;
  }

  /// The last one of an output row adds that up.
  void finish(int number) {
    const auto row = std::ranges::find_if(
        band_.pixels, [&](const PixelRow &pixels) { return number < pixels.first + pixels.count; });
    {
      const HostThreads::Lock lock(threads_);
      if (--row->unfinished > 0) return;
    }
    add_up(band_, *row);
  }

  /// Makes the pixels of an output row in its first row of samples.
  static void add_up(Band &band, const PixelRow &row) {
    constexpr float kOpaque = 0.9999f;
    if (row.count == 0) return;
    vec<QvRgba> &sum = band.samples[row.first].pixels;
    for (int i = 1; i < row.count; ++i) {
      const vec<QvRgba> &more = band.samples[row.first + i].pixels;
      // They differ where a fatal report waits to be made.
      const size_t width = std::min(sum.size(), more.size());
      for (size_t x = 0; x < width; ++x) {
        const QvRgba &part = more[x];
        QvRgba &pixel = sum[x];
        pixel = {pixel.r + part.r, pixel.g + part.g, pixel.b + part.b, pixel.a + part.a};
      }
    }
    for (QvRgba &pixel : sum) {
      pixel.r = std::min(pixel.r, 1.0f);
      pixel.g = std::min(pixel.g, 1.0f);
      pixel.b = std::min(pixel.b, 1.0f);
      if (pixel.a > kOpaque) pixel.a = 1;
    }
  }

  // --- on the rendering thread ---

  void put_out(int row, Band &band, const PixelRow &samples) {
    for (int i = 0; i < samples.count; ++i) band.samples[samples.first + i].reports.make();
    const QvRgba *const pixels =
        samples.count > 0 ? band.samples[samples.first].pixels.data() : nullptr;
    const ImageSize &size = pass_.size;
    const int frame_row = rows_.frame_row(row);
    if (scale_.zoom == 1) {
      pass_.put_out(row, frame_row, pixels ? pixels + size.left : nullptr);
      return;
    }
    // In a preview, every pixel becomes a square. The last ones fill what is left of the image.
    const int last = spans_.columns() - 1;
    for (int x = 0; pixels && x < size.width; ++x) {
      squares_[x] = pixels[std::min((size.left + x) / scale_.zoom, last)];
    }
    int &next = next_square_row_;
    for (; next >= 0 && size.bottom + next >= frame_row * scale_.zoom; --next) {
      pass_.put_out(next, size.bottom + next, pixels ? squares_.data() : nullptr);
    }
  }

  const Scale scale_;
  OutputRows rows_;
  int next_square_row_;  ///< of a preview
  vec<QvRgba> squares_;

  Band band_, next_band_;
  vec<std::unique_ptr<RowSweep>> sweeps_;
  vec<RowSweep *> idle_sweeps_;
  HostThreads threads_;  ///< the last, for they use the rest
};

}  // namespace

std::unique_ptr<RenderMethod> make_zscanline(RenderPass &pass) {
  return std::make_unique<ZScanline>(pass, ZScanline::Scale(pass.options));
}

}  // namespace qv
