/*
 * Goes along one row of samples and finds, from place to place, which spans show, down to the
 * first that hides the rest. draw() takes in spans by their left ends, find_pile() arranges the
 * open ones, and draw_pile() notes what shows as shares. No colour is needed until add_up(), which
 * has the shader work out the collected samples together and then deals out light in the order of
 * the shares. An open span keeps the number of its piece from one stretch to the next, until
 * add_up() empties the collection.
 */
#include "render/scanline/sweep.h"

#include <cfloat>

namespace qv {

// A sample covered over its full width counts for one part of its pixel: with 4 by 4 samples each
// adds 1/16, and 16 of them make 1.
RowSweep::RowSweep(RenderPass &pass, const ScanSpans &spans, int per_pixel_x, int per_pixel_y)
    : spans_(spans),
      shader_(pass, spans, per_pixel_x, per_pixel_y),
      per_pixel_x_(per_pixel_x),
      sample_weight_(1 / static_cast<float>(per_pixel_x * per_pixel_y)),
      shows_polygons_(pass.options.show_polygons) {}

void RowSweep::draw(int row, std::span<const ScanSpan> spans, QvRgba *pixels) {
  height_ = static_cast<float>(row) + 0.5f;
  shader_.begin_row(row);
  open_.clear();
  pile_size_ = 0;
  float x = 0, end = 0;  // the pile shows between them
  const ScanSpan *next = spans.data(), *const last = next + spans.size();
  while (pile_size_ > 0 || next != last) {
    if (is_crowded(x, next != last ? std::min(end, next->left) : end)) {
      next = sweep_crowded_column(x, next, last);
      if (is_full()) add_up(pixels);
      end = find_pile(x);
      continue;
    }
    float to = end;
    bool changes = true;
    if (pile_size_ == 0 || (next != last && next->left < end)) {
      // With an empty pile there is still a span to come, or the loop would have ended. The spans
      // must be sorted by their left ends, since the loop below stops at the first one beyond this
      // place.
      to = std::max(x, next->left);
      changes = false;
    }
    // is_hidden() compares depths where each span came to last, so the hiding one must first be
    // brought to the place where the new ones begin.
    if (pile_size_ > 0) open_[pile_size_ - 1].come_to(to);
    for (; next != last && next->left <= to; ++next) {
      OpenSpan &span = open_.emplace_back(open(*next));
      span.come_to(to);
      if (!is_hidden(span)) {
        changes = true;
      } else if (const OpenSpan &hiding = open_[pile_size_ - 1]; span.stays_behind(hiding)) {
        open_.pop_back();
      } else {
        // Hidden for now, but it comes forward or outlasts the other, so it stays open behind the
        // pile and may bring the pile's end nearer.
        end = span.overtakes(hiding, to, end);
      }
    }
    // x stays, so that unseen spans do not cut the stretch: behind a wall from 0 to 100, a span
    // from 20 to 40 that stays hidden is dropped, and 0 to 100 is drawn in one go.
    if (!changes) continue;
    draw_pile(x, to, pixels);
    x = to;
    end = find_pile(x);
  }
  add_up(pixels);
}

RowSweep::OpenSpan RowSweep::open(const ScanSpan &span) const {
  const ScanPolygon &polygon = spans_.polygon(span);
  // Its depth at the current place is not set here: come_to() must be called before the span is
  // compared with another.
  return {.span = &span,
          .left = span.left,
          .right = span.right,
          .depth = static_cast<float>(polygon.depth_at(span.left, height_)),
          .slope = static_cast<float>(polygon.depth_per_column),
          .order = polygon.order,
          .hides = !spans_.material(polygon.material).see_through};
}

// --- the pile ------------------------------------------------------------------------------------

bool RowSweep::is_hidden(const OpenSpan &span) const {
  if (pile_size_ == 0) return false;
  const OpenSpan &last = open_[pile_size_ - 1];
  return last.hides && !span.is_before(last);
}

/// Finds the pile that shows at x. Answers where it ends.
float RowSweep::find_pile(float x) {
  // What ends at x itself must go too, or the end found below would be x and the sweep would stand
  // still.
  std::erase_if(open_, [&](const OpenSpan &span) { return span.right <= x; });
  for (OpenSpan &span : open_) span.come_to(x);
  const size_t seen_through = bring_pile_forward();
  sort_pile(seen_through);
  pile_size_ = std::min(seen_through + 1, open_.size());
  float end = FLT_MAX;
  for (size_t i = 0; i < pile_size_; ++i) {
    end = std::min(end, open_[i].right);
    // In a sorted pile the first two to change places are neighbours, so no other pairs need a
    // look.
    if (i > 0) end = open_[i].overtakes(open_[i - 1], x, end);
  }
  size_t kept = pile_size_;
  for (size_t i = pile_size_; i < open_.size(); ++i) {
    const OpenSpan &last = open_[pile_size_ - 1];
    // Spans are left behind the pile only if its last one hides. What stays behind that one up to
    // its own end cannot show any more, and is dropped.
    if (open_[i].stays_behind(last)) continue;
    end = open_[i].overtakes(last, x, end);
    open_[kept++] = open_[i];
  }
  open_.resize(kept);
  return end;
}

/// Puts what is before the nearest span that hides the rest first, in the order that it had, and
/// then that span. Answers how many are before it.
size_t RowSweep::bring_pile_forward() {
  OpenSpan *hiding = nullptr;
  for (OpenSpan &span : open_) {
    if (span.hides && (!hiding || span.is_before(*hiding))) hiding = &span;
  }
  if (!hiding) return open_.size();
  OpenSpan &last = open_.back();
  // The hiding span waits at the back, clear of the swaps below, until its place in the list is
  // known.
  std::swap(*hiding, last);
  size_t count = 0;
  for (size_t i = 0; i + 1 < open_.size(); ++i) {
    if (!open_[i].hides && open_[i].is_before(last)) std::swap(open_[i], open_[count++]);
  }
  std::swap(open_[count], last);
  return count;
}

/// From place to place the order hardly changes.
void RowSweep::sort_pile(size_t count) {
  for (size_t i = 1; i < count; ++i) {
    if (!open_[i].is_before(open_[i - 1])) continue;
    const OpenSpan span = open_[i];
    size_t place = i;
    do {
      open_[place] = open_[place - 1];
    } while (--place > 0 && span.is_before(open_[place - 1]));
    open_[place] = span;
  }
}

// --- its samples ---------------------------------------------------------------------------------

/// The part of a column that lies between two places.
static float width_in(int x, float from, float to) {
  const auto column = static_cast<float>(x);
  // From 2.25 to 3.5, column 2 gets 0.75 and column 3 gets 0.5.
  return std::min(to, column + 1) - std::max(from, column);
}

void RowSweep::draw_pile(float from, float to, QvRgba *pixels) {
  if (pile_size_ == 0) return;
  constexpr float kLongest = 1024;
  const bool alone = pile_size_ == 1 && open_[0].hides;
  while (from < to) {
    // Long stretches are cut so that is_full() is asked in between, not only after the whole width
    // of an image.
    const float end = std::min(to, from + kLongest);
    if (alone) {
      add_share(open_[0], from, end, kNone, kNone);
    } else {
      const uint32_t cells = cell_count();
      for (int x = static_cast<int>(from); x < round_up(end); ++x) add_cell(width_in(x, from, end));
      const uint32_t end_cell = cell_count();
      // The nearest goes first: all these shares draw on the same cells, and add_up() gives each
      // what those before it have let through.
      for (size_t i = 0; i < pile_size_; ++i) add_share(open_[i], from, end, cells, end_cell);
    }
    if (is_full()) add_up(pixels);
    from = end;
  }
}

void RowSweep::add_share(OpenSpan &span, float from, float to, uint32_t cells, uint32_t end_cell) {
  const int first = static_cast<int>(from), end = round_up(to);
  // A span shown up to 6.5 has samples up to column 7. If it goes on from there to 9, first is 6,
  // so the piece grows by two and column 6 is not shaded twice. After a gap a new piece begins,
  // which spares the columns between.
  if (span.piece == kNone || span.piece_end < first) {
    span.piece = shader_.add_piece(*span.span, first);
    span.piece_end = first;
  }
  if (end > span.piece_end) {
    shader_.extend(span.piece, end - span.piece_end);
    span.piece_end = end;
  }
  shares_.push_back({span.piece, from, to, cells, end_cell});
}

/// Whether it is time to add up, before the samples leave the processor's cache.
bool RowSweep::is_full() const {
  constexpr int kSamples = 4096;
  constexpr size_t kShares = 1 << 16;
  return shader_.sample_count() > kSamples || shares_.size() > kShares;
}

/// Answers the light of cells, and leaves there what passes.
inline float RowSweep::take_light(uint32_t cells, uint32_t end_cell, float passes) {
  constexpr float kDark = 1e-12f;  // less is nothing, and denormal numbers are slow
  const auto dim = [&](float &light) {
    const float rest = light * passes;
    return std::exchange(light, rest > kDark ? rest : 0);
  };
  // The answer is the light from before the dimming. A cell of 0.25 under an opacity of 0.6 gives
  // 0.25 and keeps 0.1 for the next span behind.
  if (cells + 1 == end_cell) return dim(light_[cells]);
  float sum = 0;
  for (uint32_t i = cells; i < end_cell; ++i) sum += light_[i];
  for (uint32_t i = cells; i < end_cell; ++i) dim(light_[i]);
  return sum;
}

/// Shades what has been found, and adds it to the pixels.
void RowSweep::add_up(QvRgba *pixels) {
  shader_.shade();
  for (const Share &share : shares_) {
    const int first = static_cast<int>(share.from), end = round_up(share.to);
    const QvRgba *colours = shader_.colours(share.piece, first);
    QvRgba *pixel = &pixels[first / per_pixel_x_];
    // With 3 samples to a pixel, column 7 is the second of pixel 2, so two are left before the
    // next pixel.
    int samples_left = per_pixel_x_ - first % per_pixel_x_;  // in the pixel
    for (int x = first; x < end; ++x) {
      const QvRgba &colour = colours[x - first];
      const bool is_left_out = shows_polygons_ && shader_.is_border(share.piece, x);
      float weight;
      if (share.cells == kNone) {
        weight = width_in(x, share.from, share.to) * sample_weight_;
      } else {
        const uint32_t cell = share.cells + (x - first);
        // Several cells for one column occur only in a share that is one column wide, which then
        // takes them all. A wider share has one cell for each column.
        const uint32_t end_cell = end == first + 1 ? share.end_cell : cell + 1;
        // A border sample lets nothing pass and, with its weight set to 0 below, adds nothing, so
        // what is behind it does not show there either.
        const float passes = colour.a < kOpaque && !is_left_out ? 1 - colour.a : 0;
        weight = take_light(cell, end_cell, passes);
      }
      if (is_left_out) weight = 0;
      pixel->r += weight * colour.r;
      pixel->g += weight * colour.g;
      pixel->b += weight * colour.b;
      pixel->a += weight * colour.a;
      if (--samples_left == 0) {
        ++pixel;
        samples_left = per_pixel_x_;
      }
    }
  }
  shader_.clear();
  shares_.clear();
  light_.clear();
  // The pieces are gone from the shader, so a span that goes on must begin a new one instead of
  // extending an old number.
  for (OpenSpan &span : open_) span.piece = kNone;
}

}  // namespace qv
