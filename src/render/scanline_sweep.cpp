/*
 * Sweeps a row from left to right with a pile: the spans that show at the current place, nearest
 * first, down to the first that hides what is behind it. `draw` goes to the next place where the
 * pile may change, `find_pile` orders it there, and `draw_pile` records what its spans give as
 * shares. Shading waits until `add_up`, which works off the shares and empties the lists. The pile
 * is the front part of `open_`, so reordering that changes the pile.
 */
#include "render/scanline_sweep.h"

#include <cfloat>

#include "scene/scene.h"

namespace qv {

RowSweep::RowSweep(const ScanSpans &spans, int per_pixel_x, int per_pixel_y)
    : spans_(spans),
      shader_(spans, per_pixel_x, per_pixel_y),
      per_pixel_x_(per_pixel_x),
      sample_weight_(1 / static_cast<float>(per_pixel_x * per_pixel_y)),
      shows_polygons_(qv_current_scene->opt.show_polygons) {}

// The spans must come sorted by their left ends, for only the next one is compared with the end of
// the pile.
void RowSweep::draw(int row, std::span<const ScanSpan> spans, QvRgba *pixels) {
  height_ = static_cast<float>(row) + 0.5f;
  shader_.begin_row(row);
  open_.clear();
  pile_size_ = 0;
  float x = 0, end = 0;  // the pile shows between them
  auto next = spans.begin();
  while (pile_size_ > 0 || next != spans.end()) {
    if (pile_size_ == 0 || (next != spans.end() && next->left < end)) {
      const float begin = std::max(x, next->left);
      const OpenSpan &span = open_.emplace_back(open(*next++));
      // A span that starts behind an opaque one changes nothing yet, so the pile goes on; it may
      // just end sooner, where the new span comes through.
      if (is_hidden(span, begin)) {
        end = span.overtakes(open_[pile_size_ - 1], begin, end);
        continue;
      }
      draw_pile(x, begin, pixels);
      x = begin;
    } else {
      draw_pile(x, end, pixels);
      x = end;
    }
    end = find_pile(x);
  }
  add_up(pixels);
}

RowSweep::OpenSpan RowSweep::open(const ScanSpan &span) const {
  const ScanPolygon &polygon = spans_.polygon(span);
  return {.span = &span,
          .left = span.left,
          .right = span.right,
          .depth = static_cast<float>(polygon.depth_at(span.left, height_)),
          .slope = static_cast<float>(polygon.depth_per_column),
          .order = polygon.order,
          .hides = !spans_.material(polygon.material).see_through};
}

// --- the pile ------------------------------------------------------------------------------------

bool RowSweep::is_hidden(const OpenSpan &span, float x) const {
  if (pile_size_ == 0) return false;
  const OpenSpan &last = open_[pile_size_ - 1];
  return last.hides && !span.is_before(last, x);
}

// Where this span, behind `other` at x, gets in front of it, or `end` if it does not do so
// earlier. With a gap of 3 at x = 10, an approach of 0.5 per column and an end of 20, 3 is less
// than 5, so the answer is 10 + 6 = 16.
float RowSweep::OpenSpan::overtakes(const OpenSpan &other, float x, float end) const {
  constexpr float kShortest = 1.0f / 64;  // rounding must not keep the sweep at one place
  const float approach = other.slope - slope;
  if (approach <= 0) return end;
  const float gap = depth_at(x) - other.depth_at(x) - order.lead(other.order);
  if (gap >= approach * (end - x)) return end;
  return std::min(x + std::max(gap / approach, kShortest), end);
}

/// Puts the pile that shows at x in order. Answers where it ends.
float RowSweep::find_pile(float x) {
  std::erase_if(open_, [&](const OpenSpan &span) { return span.right <= x; });
  float end = FLT_MAX;
  for (pile_size_ = 0; pile_size_ < open_.size();) {
    OpenSpan &nearest = open_[pile_size_];
    // Selects one nearest span at a time and stops at one that hides, so what is behind that stays
    // unsorted.
    for (size_t i = pile_size_ + 1; i < open_.size(); ++i) {
      if (open_[i].is_before(nearest, x)) std::swap(open_[i], nearest);
    }
    end = std::min(end, nearest.right);
    if (pile_size_ > 0) end = nearest.overtakes(open_[pile_size_ - 1], x, end);
    ++pile_size_;
    if (nearest.hides) break;
  }
  for (size_t i = pile_size_; i < open_.size(); ++i) {
    end = open_[i].overtakes(open_[pile_size_ - 1], x, end);
  }
  return end;
}

// --- its samples ---------------------------------------------------------------------------------

void RowSweep::draw_pile(float from, float to, QvRgba *pixels) {
  if (pile_size_ == 0) return;
  constexpr int kBatch = 4096;
  constexpr float kLongest = 1024;
  while (from < to) {
    const float end = std::min(to, from + kLongest);
    uint32_t behind = kNone;
    for (size_t i = 0; i < pile_size_; ++i) behind = add_share(open_[i], from, end, behind);
    // Only between stretches: shares refer to each other by index, and `add_up` empties the list.
    if (shader_.sample_count() > kBatch) add_up(pixels);
    from = end;
  }
}

uint32_t RowSweep::add_share(OpenSpan &span, float from, float to, uint32_t behind) {
  const int first = static_cast<int>(from), end = round_up(to);
  // Stretches that meet within a column use the same sample: after 2 to 5.5 the piece ends at 6,
  // so 5.5 to 8 adds just two columns.
  if (span.piece == kNone || span.piece_end < first) {
    span.piece = shader_.add_piece(*span.span, first);
    span.piece_end = first;
  }
  if (end > span.piece_end) {
    shader_.extend(span.piece, end - span.piece_end);
    span.piece_end = end;
  }
  uint32_t light = kNone;
  if (!span.hides) {
    light = static_cast<uint32_t>(light_.size());
    light_.resize(light_.size() + end - first);
  }
  shares_.push_back({span.piece, from, to, behind, light});
  return static_cast<uint32_t>(shares_.size() - 1);
}

/// Shades what has been found, and adds it to the pixels.
void RowSweep::add_up(QvRgba *pixels) {
  shader_.shade();
  for (const Share &share : shares_) {
    const int first = static_cast<int>(share.from), end = round_up(share.to);
    const QvRgba *colours = shader_.colours(share.piece, first);
    // Both shares cover the same columns, and the one in front is earlier in the list, so its
    // light is already known.
    const float *before = share.behind == kNone ? nullptr : &light_[shares_[share.behind].light];
    QvRgba *pixel = &pixels[first / per_pixel_x_];
    int samples_left = per_pixel_x_ - first % per_pixel_x_;  // in the pixel
    for (int x = first; x < end; ++x) {
      float weight;
      if (before) {
        weight = before[x - first];
      } else {
        const auto column = static_cast<float>(x);
        weight = (std::min(share.to, column + 1) - std::max(share.from, column)) * sample_weight_;
      }
      if (shows_polygons_ && shader_.is_border(share.piece, x)) weight = 0;
      const QvRgba &colour = colours[x - first];
      pixel->r += weight * colour.r;
      pixel->g += weight * colour.g;
      pixel->b += weight * colour.b;
      pixel->a += weight * colour.a;
      if (share.light != kNone) {
        light_[share.light + x - first] = colour.a < kOpaque ? weight * (1 - colour.a) : 0;
      }
      if (--samples_left == 0) {
        ++pixel;
        samples_left = per_pixel_x_;
      }
    }
  }
  shader_.clear();
  shares_.clear();
  light_.clear();
  // The shader has dropped its pieces, so spans that are still open have to begin new ones.
  for (OpenSpan &span : open_) span.piece = kNone;
}

}  // namespace qv
