// Xiaolin Wu's colour quantiser ("Efficient Statistical Computations for Optimal Color
// Quantization", Graphics Gems II): colours are counted in a grid of 32 cells a side, which is
// split into boxes where the colours differ most. Each box becomes one colour of the palette.
#include <array>
#include <queue>
#include <vector>

#include "core/colour.h"
#include "core/memory.h"
#include "core/report.h"
#include "image/quantizer.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr int kSide = 33;  // sums over boxes need an empty cell in front of the first one
constexpr int kCells = kSide * kSide * kSide;
constexpr std::array<int, 3> kStride = {kSide * kSide, kSide, 1};

/// Sums over the pixels of some cells.
struct Moments {
  int64_t weight = 0, red = 0, green = 0, blue = 0, square = 0;

  Moments &operator+=(const Moments &m) {
    weight += m.weight;
    red += m.red;
    green += m.green;
    blue += m.blue;
    square += m.square;
    return *this;
  }
  Moments &operator-=(const Moments &m) {
    weight -= m.weight;
    red -= m.red;
    green -= m.green;
    blue -= m.blue;
    square -= m.square;
    return *this;
  }
  friend Moments operator-(Moments a, const Moments &b) { return a -= b; }

  /// The squared length of the sum of colours, by the number of pixels.
  double spread() const {
    const auto r = static_cast<double>(red), g = static_cast<double>(green),
               b = static_cast<double>(blue);
    return (r * r + g * g + b * b) / static_cast<double>(weight);
  }
};

/// The cells above `low` up to `high` on each axis: red, green and blue.
struct Box {
  std::array<int, 3> low, high;

  int volume() const { return (high[0] - low[0]) * (high[1] - low[1]) * (high[2] - low[2]); }
};

class WuQuantizer : public ImageQuantizer {
 public:
  void begin(int width, int height) override;
  void add_row(int row, const QdColor *colours, bool constant) override;
  void add_pixels(int x, int row, int count, const QdColor &colour) override;
  bool quantize(int colours) override;
  std::span<const QdColor> palette() const override { return palette_; }
  void index_row(int row, uint16_t *indices) const override;

 private:
  uint16_t add_sample(const QdColor &colour);
  void cumulate_moments();
  Moments sum_below(const Box &box, int axis, int position) const;
  Moments sum(const Box &box) const;
  double variance(const Box &box) const;
  bool cut(Box &box, Box &upper) const;
  std::vector<Box> split_colours(int count) const;
  void mark(const Box &box, uint16_t index);

  int width_ = 0, height_ = 0;
  vec<uint16_t> cells_;   ///< of each pixel, the cell that its colour is in
  vec<Moments> moments_;  ///< of each cell; then of all cells up to it
  bool cumulated_ = false;

  std::vector<QdColor> palette_;
  vec<uint16_t> lookup_;  ///< from cells to the palette
};

// --- collecting ----------------------------------------------------------------------------------

void WuQuantizer::begin(int width, int height) {
  width_ = width;
  height_ = height;
  cells_.assign(size_t{1} * width * height, 0);
  moments_.assign(kCells, {});
}

uint16_t WuQuantizer::add_sample(const QdColor &colour) {
  const int red = colour_byte(colour.r), green = colour_byte(colour.g),
            blue = colour_byte(colour.b);
  const int cell = ((red >> 3) + 1) * kStride[0] + ((green >> 3) + 1) * kStride[1] +
                   ((blue >> 3) + 1) * kStride[2];
  moments_[cell] += {1, red, green, blue, red * red + green * green + blue * blue};
  return static_cast<uint16_t>(cell);
}

void WuQuantizer::add_row(int row, const QdColor *colours, bool constant) {
  if (row < 0 || row >= height_) {
    report(Severity::error, "ERR_WU_SL", "QV_WuQuantize_AddScanline()", row, height_ - 1);
    return;
  }
  uint16_t *cells = &cells_[size_t{1} * row * width_];
  if (constant) {
    std::fill_n(cells, width_, add_sample(colours[0]));
  } else {
    for (int x = 0; x < width_; ++x) cells[x] = add_sample(colours[x]);
  }
}

void WuQuantizer::add_pixels(int x, int row, int count, const QdColor &colour) {
  const int end = std::min(x + count, width_);
  x = std::max(x, 0);
  if (row < 0 || row >= height_ || x >= end) return;
  std::fill_n(&cells_[size_t{1} * row * width_ + x], end - x, add_sample(colour));
}

// --- sums over boxes -----------------------------------------------------------------------------

void WuQuantizer::cumulate_moments() {
  for (const int stride : kStride) {
    for (int cell = stride; cell < kCells; ++cell) {
      if (cell / stride % kSide != 0) moments_[cell] += moments_[cell - stride];
    }
  }
}

/// Of the box's cells, and of those below the box on the axis, the sum up to a position.
Moments WuQuantizer::sum_below(const Box &box, int axis, int position) const {
  const int a = (axis + 1) % 3, b = (axis + 2) % 3;
  const Moments *at = &moments_[position * kStride[axis]];
  const int low_a = box.low[a] * kStride[a], high_a = box.high[a] * kStride[a];
  const int low_b = box.low[b] * kStride[b], high_b = box.high[b] * kStride[b];
  Moments sum = at[high_a + high_b];
  sum -= at[high_a + low_b];
  sum -= at[low_a + high_b];
  sum += at[low_a + low_b];
  return sum;
}

Moments WuQuantizer::sum(const Box &box) const {
  return sum_below(box, 0, box.high[0]) - sum_below(box, 0, box.low[0]);
}

double WuQuantizer::variance(const Box &box) const {
  if (box.volume() <= 1) return 0;
  const Moments all = sum(box);
  return static_cast<double>(all.square) - all.spread();
}

// --- splitting -----------------------------------------------------------------------------------

/// Cuts a box where the two parts differ most. False when all its pixels are in one cell.
bool WuQuantizer::cut(Box &box, Box &upper) const {
  const Moments all = sum(box);
  double best = 0;
  int best_axis = 0, best_position = -1;
  for (int axis = 0; axis < 3; ++axis) {
    const Moments before = sum_below(box, axis, box.low[axis]);
    for (int position = box.low[axis] + 1; position < box.high[axis]; ++position) {
      const Moments below = sum_below(box, axis, position) - before;
      if (below.weight == 0 || below.weight == all.weight) continue;
      const double value = below.spread() + (all - below).spread();
      if (value > best) {
        best = value;
        best_axis = axis;
        best_position = position;
      }
    }
  }
  if (best_position < 0) return false;
  upper = box;
  box.high[best_axis] = upper.low[best_axis] = best_position;
  return true;
}

std::vector<Box> WuQuantizer::split_colours(int count) const {
  using Candidate = std::pair<double, int>;  // the variance, and the box counted down from 0
  std::priority_queue<Candidate> candidates;
  std::vector<Box> boxes = {{{0, 0, 0}, {kSide - 1, kSide - 1, kSide - 1}}};
  candidates.emplace(1, 0);
  while (static_cast<int>(boxes.size()) < count && !candidates.empty()) {
    const int next = -candidates.top().second;
    candidates.pop();
    Box upper;
    if (!cut(boxes[next], upper)) continue;
    boxes.push_back(upper);
    for (const int box : {next, static_cast<int>(boxes.size()) - 1}) {
      const double size = variance(boxes[box]);
      if (size > 0) candidates.emplace(size, -box);
    }
  }
  return boxes;
}

void WuQuantizer::mark(const Box &box, uint16_t index) {
  for (int red = box.low[0] + 1; red <= box.high[0]; ++red) {
    for (int green = box.low[1] + 1; green <= box.high[1]; ++green) {
      uint16_t *row = &lookup_[red * kStride[0] + green * kStride[1]];
      std::fill(row + box.low[2] + 1, row + box.high[2] + 1, index);
    }
  }
}

bool WuQuantizer::quantize(int colours) {
  const char *caller = "QV_WuQuantize_DoQuant()";
  if (colours < 2 || colours > UINT16_MAX) {
    report(Severity::error, "ERR_WU_NUMCOL", caller);
    colours = 2;
  }
  if (colours == static_cast<int>(palette_.size())) return true;

  const bool tells = !g_scene->quiet;
  if (tells) report(Severity::info, "INFO_WU3", caller);
  if (!cumulated_) {
    cumulate_moments();
    cumulated_ = true;
    if (tells) report(Severity::info, "INFO_WU1", caller);
  }
  const std::vector<Box> boxes = split_colours(colours);
  if (tells) report(Severity::info, "INFO_WU2", caller);

  palette_.assign(colours, {});
  lookup_.assign(kCells, 0);
  for (size_t i = 0; i < boxes.size(); ++i) {
    mark(boxes[i], static_cast<uint16_t>(i));
    const Moments all = sum(boxes[i]);
    if (all.weight == 0) continue;
    const auto mean = [&](int64_t sum) {
      // A whole byte: drivers cut off the rest, which would darken the picture.
      return static_cast<float>((2 * sum + all.weight) / (2 * all.weight)) / 255;
    };
    palette_[i] = {mean(all.red), mean(all.green), mean(all.blue)};
  }
  return true;
}

void WuQuantizer::index_row(int row, uint16_t *indices) const {
  const uint16_t *cells = &cells_[size_t{1} * row * width_];
  for (int x = 0; x < width_; ++x) indices[x] = lookup_[cells[x]];
}

}  // namespace

std::unique_ptr<ImageQuantizer> make_image_quantizer() {
  return std::make_unique<WuQuantizer>();
}

}  // namespace qv
