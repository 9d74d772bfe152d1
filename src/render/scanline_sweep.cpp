#include "render/scanline_sweep.h"

#include <bit>
#include <cfloat>
#include <cstring>

#include "scene/scene.h"

namespace qv {
namespace {

/// Parts of a column that are smaller do not show.
constexpr float kLeastPart = 0.0039f;
constexpr uint32_t kAllSlots = UINT32_MAX;

/// The slots of a column that one and the same pile of layers has covered so far.
struct SlotGroup {
  uint32_t slots;
  float weight;
  uint32_t behind;
};

}  // namespace

RowSweep::RowSweep(ScanSpans &spans, int per_pixel_x, int per_pixel_y)
    : spans_(spans),
      shader_(spans, per_pixel_x, per_pixel_y),
      per_pixel_x_(per_pixel_x),
      sample_weight_(1 / static_cast<float>(per_pixel_x * per_pixel_y)),
      shows_polygons_(qv_current_scene->opt.show_polygons),
      depths_(spans.columns() + kLanes),
      owners_(spans.columns() + kLanes),
      end_counts_(spans.columns() + 1) {}

bool RowSweep::draw(int row, QvRgba *pixels) {
  const std::span<const ScanSpan> spans = spans_.at(row);
  if (spans.empty()) return false;
  shader_.begin_row(row);
  take_spans(spans, static_cast<float>(row) + 0.5f);
  find_owners();
  find_ends();
  draw_columns(pixels);
  add_up(pixels);
  return true;
}

void RowSweep::take_spans(std::span<const ScanSpan> spans, float height) {
  row_.clear();
  for (const ScanSpan &span : spans) {
    if (span.right - span.left <= kLeastPart) continue;
    const ScanPolygon &polygon = spans_.polygon(span);
    Columns full = {round_up(span.left), static_cast<int>(span.right)};
    const Columns all = {static_cast<int>(span.left), round_up(span.right)};
    if (shows_polygons_) full = {all.begin + 1, all.end - 1};  // every span has ends then
    row_.push_back({.span = &span,
                    .left = span.left,
                    .right = span.right,
                    .depth = static_cast<float>(polygon.depth_at(span.left, height)),
                    .slope = static_cast<float>(polygon.depth_per_column),
                    .order = polygon.order,
                    .all = all,
                    .full = full,
                    .hides = !spans_.material(polygon.material).see_through});
  }
}

// --- what shows
// ----------------------------------------------------------------------------------------

QV_VECTORISED void RowSweep::find_owners() {
  std::ranges::fill(depths_, FLT_MAX);
  std::ranges::fill(owners_, kNone);
  see_through_.clear();
  for (uint32_t i = 0; i < row_.size(); ++i) {
    if (row_[i].hides) {
      cover(i);
    } else if (row_[i].full.begin < row_[i].full.end) {
      see_through_.push_back(i);
    }
  }
}

/// Gives a span the columns where it is the nearest so far.
void RowSweep::cover(uint32_t i) {
  const RowSpan &span = row_[i];
  const auto [first, end] = span.full;
  const float depth = span.depth_at(static_cast<float>(first) + 0.5f);
  const float tolerance = span.order.tolerance;
  for (int x = first; x < end; x += kLanes) {
    Lanes depths;
    Mask owners;
    std::memcpy(&depths, &depths_[x], sizeof depths);
    std::memcpy(&owners, &owners_[x], sizeof owners);
    const Lanes here = depth + span.slope * to_float(kLaneNumbers + (x - first));
    const Lanes gap = here - depths;
    const Mask inside = kLaneNumbers < end - x;
    Mask nearer = inside & (gap < -tolerance);
    const Mask same = inside & (magnitude(gap) <= tolerance);
    if (any(same)) {
      for (int lane = 0; lane < kLanes; ++lane) {
        if (same[lane] && span.order.rank < row_[owners[lane]].order.rank) nearer[lane] = -1;
      }
    }
    depths = nearer ? here : depths;
    owners = nearer ? Mask{} + static_cast<int32_t>(i) : owners;
    std::memcpy(&depths_[x], &depths, sizeof depths);
    std::memcpy(&owners_[x], &owners, sizeof owners);
  }
}

/// Finds the ends of spans that are not hidden, in the order of their columns.
void RowSweep::find_ends() {
  found_ends_.clear();
  for (uint32_t i = 0; i < row_.size(); ++i) {
    const auto &[all, full] = std::pair(row_[i].all, row_[i].full);
    if (all.begin < full.begin) add_end(i, all.begin);
    const int last = all.end - 1;
    if (last >= full.end && last >= full.begin) add_end(i, last);
  }
  end_counts_.assign(end_counts_.size(), 0);
  for (const End &end : found_ends_) ++end_counts_[end.column];
  uint32_t before = 0;
  for (uint32_t &count : end_counts_) before += std::exchange(count, before);
  ends_.resize(found_ends_.size());
  for (const End &end : found_ends_) ends_[end_counts_[end.column]++] = end;
}

void RowSweep::add_end(uint32_t i, int column) {
  const RowSpan &span = row_[i];
  const auto begin = static_cast<float>(column);
  const float x = std::clamp(begin + 0.5f, span.left, span.right);
  const uint32_t owner = owners_[column];
  if (owner != kNone && !span.is_before(row_[owner], x)) return;

  const float from = std::max(span.left - begin, 0.0f), to = std::min(span.right - begin, 1.0f);
  const float fraction = to - from;
  const int first_slot = static_cast<int>(32 * from + 0.5f);
  const int slot_count = static_cast<int>(32 * to + 0.5f) - first_slot;
  if (fraction <= kLeastPart || slot_count <= 0) return;
  const uint32_t slots = (kAllSlots >> (32 - slot_count)) << first_slot;
  found_ends_.push_back({column, i, span.depth_at(x), fraction, slots});
}

// --- how much of it
// ------------------------------------------------------------------------------------

void RowSweep::draw_columns(QvRgba *pixels) {
  constexpr int kBatch = 4096, kLongestRun = 1024;
  auto end = ends_.begin();
  auto next = see_through_.begin();
  open_.clear();
  for (int column = row_.empty() ? spans_.columns() : row_[0].all.begin;
       column < spans_.columns();) {
    int stop = std::min(column + kLongestRun, spans_.columns());
    std::erase_if(open_, [&](uint32_t i) { return row_[i].full.end <= column; });
    for (; next != see_through_.end(); ++next) {
      const int begin = row_[*next].full.begin;
      if (begin > column) {
        stop = std::min(stop, begin);
        break;
      }
      open_.push_back(*next);
    }
    const uint32_t owner = owners_[column];
    const auto first_end = end;
    while (end != ends_.end() && end->column == column) ++end;
    if (end != first_end) {
      draw_column(column, {first_end, end}, owner);
      ++column;
    } else {
      if (end != ends_.end()) stop = std::min(stop, end->column);
      for (uint32_t i : open_) stop = std::min(stop, row_[i].full.end);
      int run = column + 1;
      while (run < stop && owners_[run] == owner) ++run;
      draw_run(column, run, owner);
      column = run;
    }
    if (shader_.sample_count() > kBatch) add_up(pixels);
  }
}

/// Columns that are covered wholly, by the same spans.
void RowSweep::draw_run(int column, int end, uint32_t owner) {
  if (open_.empty()) {
    if (owner != kNone) add_share(owner, column, end - column, 1, kNone);
    return;
  }
  pile_ = open_;
  if (owner != kNone) pile_.push_back(owner);
  // The first column after x in which a, now behind b, is before it.
  const auto change = [&](uint32_t a, uint32_t b, float x) {
    const float slope = row_[b].slope - row_[a].slope;
    if (slope <= 0) return end;
    const float gap = row_[a].depth_at(x) - row_[b].depth_at(x) - row_[a].order.lead(row_[b].order);
    if (gap >= slope * static_cast<float>(end - column)) return end;
    return column + 1 + static_cast<int>(std::max(gap, 0.0f) / slope);
  };
  while (column < end) {
    const float x = static_cast<float>(column) + 0.5f;
    int stop = end;
    size_t shown = 0;
    do {
      for (size_t i = shown + 1; i < pile_.size(); ++i) {
        if (row_[pile_[i]].is_before(row_[pile_[shown]], x)) std::swap(pile_[i], pile_[shown]);
      }
      if (shown > 0) stop = std::min(stop, change(pile_[shown], pile_[shown - 1], x));
    } while (pile_[shown++] != owner && shown < pile_.size());
    for (size_t i = shown; i < pile_.size(); ++i) {
      stop = std::min(stop, change(pile_[i], owner, x));
    }
    uint32_t behind = kNone;
    for (size_t i = 0; i < shown; ++i) {
      behind = add_share(pile_[i], column, stop - column, 1, behind);
    }
    column = stop;
  }
}

/// A column that some spans cover in part.
void RowSweep::draw_column(int column, std::span<const End> ends, uint32_t owner) {
  const float x = static_cast<float>(column) + 0.5f;
  layers_.assign(ends.begin(), ends.end());
  for (uint32_t i : open_) {
    if (owner == kNone || row_[i].is_before(row_[owner], x)) {
      layers_.push_back({column, i, row_[i].depth_at(x), 1, kAllSlots});
    }
  }
  SlotGroup groups[64];  // one for each slot, and its successor
  groups[0] = {kAllSlots, 1, kNone};
  int group_count = 1;
  const auto lay = [&](const End &layer, bool nearest) {
    const RowSpan &span = row_[layer.span];
    const bool is_end = column < span.full.begin || column >= span.full.end;
    int kept = 0, begun = group_count;
    for (int i = 0, count = group_count; i < count; ++i) {
      SlotGroup group = groups[i];
      if (const uint32_t covered = group.slots & layer.slots) {
        float weight = group.weight;
        if (covered != group.slots) {
          // The part of the nearest is known exactly.
          weight = nearest ? layer.fraction
                           : group.weight * static_cast<float>(std::popcount(covered)) /
                                 static_cast<float>(std::popcount(group.slots));
        }
        const uint32_t share =
            add_share(layer.span, column, 1, shows_polygons_ && is_end ? 0 : weight, group.behind);
        if (!span.hides) groups[begun++] = {covered, 1, share};
        group.slots &= ~covered;
        group.weight -= weight;
      }
      if (group.slots) groups[kept++] = group;
    }
    for (int i = group_count; i < begun; ++i) groups[kept++] = groups[i];
    group_count = kept;
  };
  for (size_t shown = 0; shown < layers_.size() && group_count > 0; ++shown) {
    for (size_t i = shown + 1; i < layers_.size(); ++i) {
      const End &a = layers_[i], &b = layers_[shown];
      if (row_[a.span].order.is_before(a.depth, row_[b.span].order, b.depth)) {
        std::swap(layers_[i], layers_[shown]);
      }
    }
    lay(layers_[shown], shown == 0);
  }
  if (owner != kNone && group_count > 0) lay({column, owner, 0, 1, kAllSlots}, false);
}

uint32_t RowSweep::add_share(uint32_t i, int column, int count, float weight, uint32_t behind) {
  RowSpan &span = row_[i];
  if (span.piece == kNone || span.piece_end < column) {
    span.piece = shader_.add_piece(*span.span, column);
    span.piece_end = column;
  }
  if (const int more = column + count - span.piece_end; more > 0) {
    shader_.extend(span.piece, more);
    span.piece_end += more;
  }
  uint32_t light = kNone;
  if (!span.hides) {
    light = static_cast<uint32_t>(light_.size());
    light_.resize(light_.size() + count);
  }
  shares_.push_back({span.piece, column, count, weight, behind, light});
  return static_cast<uint32_t>(shares_.size() - 1);
}

/// Shades what has been found, and adds it to the pixels.
void RowSweep::add_up(QvRgba *pixels) {
  constexpr float kOpaque = 0.98f;
  shader_.shade();
  for (const Share &share : shares_) {
    const QvRgba *colours = shader_.colours(share.piece, share.column);
    const float *before = share.behind == kNone ? nullptr : &light_[shares_[share.behind].light];
    for (int i = 0; i < share.count; ++i) {
      const QvRgba &colour = colours[i];
      const float weight = share.weight * (before ? before[i] : sample_weight_);
      QvRgba &pixel = pixels[(share.column + i) / per_pixel_x_];
      pixel.r += weight * colour.r;
      pixel.g += weight * colour.g;
      pixel.b += weight * colour.b;
      pixel.a += weight * colour.a;
      if (share.light != kNone) {
        light_[share.light + i] = colour.a < kOpaque ? weight * (1 - colour.a) : 0;
      }
    }
  }
  shader_.clear();
  shares_.clear();
  light_.clear();
  for (RowSpan &span : row_) span.piece = kNone;
}

}  // namespace qv
