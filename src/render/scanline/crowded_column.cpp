// A column of samples in which the pile of transparent spans changes often.
//
// Each change touches its neighbours in the pile only. At the end of the column the spans are gone
// through once, from the nearest one, and take their parts of the light in the cells between the
// changes.
#include <cmath>

#include "render/scanline/sweep.h"

namespace qv {

bool RowSweep::is_crowded(float x, float next_change) const {
  constexpr size_t kMany = 12;
  return pile_size_ >= kMany && next_change < std::floor(x) + 1;
}

/// Finds what shows from x, where the open spans are known, to the end of its column, and goes
/// there. Answers the next span to come.
const ScanSpan *RowSweep::sweep_crowded_column(float &x, const ScanSpan *next,
                                               const ScanSpan *last) {
  const float from = x, end = std::floor(x) + 1;
  const auto first_cell = static_cast<uint32_t>(light_.size());
  order_.clear();
  layers_.clear();
  changes_.clear();
  first_layer_ = kNone;
  sort_pile(open_.size());
  for (uint32_t i = 0; i < open_.size(); ++i) {
    enter(i, i);
    expect(open_[i].right, i, kNone, end);
    watch(i, x, end);
  }
  for (;;) {
    const float begin = next != last ? next->left : end;
    const float change = changes_.empty() ? end : changes_.front().x;
    const float to = std::clamp(std::min(begin, change), x, end);
    if (to > x) add_cell(to - x);
    x = to;
    if (x >= end) break;
    if (begin <= change) {
      const auto span = static_cast<uint32_t>(open_.size());
      open_.push_back(open(*next++));
      open_[span].come_to(x);
      const size_t place = place_of(open_[span], x);
      enter(place, span);
      expect(open_[span].right, span, kNone, end);
      watch(place, x, end);
      watch(place + 1, x, end);
    } else {
      make_change(x, end);
    }
  }
  while (!order_.empty()) leave(order_.size() - 1);
  share_layers(from, end, first_cell);
  return next;
}

size_t RowSweep::place_of(const OpenSpan &span, float x) {
  const auto is_behind = [&](uint32_t other) {
    open_[other].come_to(x);
    return !span.is_before(open_[other]);
  };
  return std::ranges::partition_point(order_, is_behind) - order_.begin();
}

void RowSweep::enter(size_t place, uint32_t span) {
  const auto layer = static_cast<uint32_t>(layers_.size()), cell = cell_count();
  layers_.push_back({span, cell, kNone, kNone});
  uint32_t &link = place > 0 ? layers_[open_[order_[place - 1]].layer].next : first_layer_;
  layers_[layer].next = std::exchange(link, layer);
  open_[span].layer = layer;
  order_.insert(order_.begin() + place, span);
}

void RowSweep::leave(size_t place) {
  layers_[open_[order_[place]].layer].end_cell = cell_count();
  order_.erase(order_.begin() + place);
}

/// Notes where the span at a place comes before the one in front of it.
void RowSweep::watch(size_t place, float x, float end) {
  if (place == 0 || place >= order_.size()) return;
  OpenSpan &front = open_[order_[place - 1]], &behind = open_[order_[place]];
  front.come_to(x);
  behind.come_to(x);
  expect(behind.overtakes(front, x, end), order_[place - 1], order_[place], end);
}

void RowSweep::expect(float x, uint32_t front, uint32_t behind, float end) {
  if (x >= end) return;
  changes_.push_back({x, front, behind});
  std::push_heap(changes_.begin(), changes_.end());
}

void RowSweep::make_change(float x, float end) {
  std::pop_heap(changes_.begin(), changes_.end());
  const auto [at, front, behind] = changes_.back();
  changes_.pop_back();
  const size_t place = std::ranges::find(order_, front) - order_.begin();
  if (behind == kNone) {
    leave(place);
    watch(place, x, end);
  } else if (place + 1 < order_.size() && order_[place + 1] == behind) {
    leave(place);
    enter(place + 1, front);
    watch(place, x, end);
    watch(place + 2, x, end);
  }
}

/// Leaves out what is hidden in all its cells.
void RowSweep::share_layers(float from, float to, uint32_t first_cell) {
  hidden_cells_.assign(cell_count() - first_cell, false);
  sorted_.clear();
  for (uint32_t i = first_layer_; i != kNone; i = layers_[i].next) {
    const auto &[number, cells, end_cell, next] = layers_[i];
    OpenSpan &span = open_[number];
    const auto begin = hidden_cells_.begin() + (cells - first_cell);
    const auto end = hidden_cells_.begin() + (end_cell - first_cell);
    if (std::find(begin, end, false) != end) {
      add_share(span, from, to, cells, end_cell);
      if (span.hides) std::fill(begin, end, true);
    }
    if (span.layer == i) sorted_.push_back(span);
  }
  open_.swap(sorted_);
}

}  // namespace qv
