/*
 * Turns screen polygons into the stretches of samples they cover, row by row from the top of the
 * image down. add() stores the vertices, depth plane and material of a polygon and queues it on
 * the highest row it reaches. at() walks from the last row down to the new one, cuts the polygons
 * queued there into trapezoids, and merges those that begin with the spans that go on. Both share
 * `row_` and the lists in `coming_`, so rows have to be asked for in falling order, and a hole has
 * to be added before at() comes to the row where its outline begins.
 */
#include "render/scanline/spans.h"

#include <cmath>

namespace qv {
namespace {

constexpr uint32_t kNone = UINT32_MAX;

/// The lowest row whose middle is not below a height.
int row_above(float height) {
  // Middles lie at halves: 2.6 gives round_up(2.1) = 3, as the middle of row 2 is at 2.5, while
  // 2.5 itself gives 2. Height 0 gives -0.5, still within what round_up() takes.
  return round_up(height - 0.5f);
}

float middle_of(int row) {
  return static_cast<float>(row) + 0.5f;
}

/// Into the image, also what lies far outside of it.
float place(float ndc, int size) {
  // The 0 stands first in max() so that a NaN becomes 0: the comparison fails and the first
  // argument is answered.
  return std::min(std::max(0.0f, ndc), 1.0f) * static_cast<float>(size);
}

}  // namespace

SightLines::SightLines(const View &view, int columns, int rows) {
  const double distance = view.perspective ? view.window_distance : 1;
  x = -view.x_offset / (view.x_scale * distance);
  y = -view.y_offset / (view.y_scale * distance);
  x_per_column = 1 / (columns * view.x_scale * distance);
  y_per_row = 1 / (rows * view.y_scale * distance);
}

ScanSpans::ScanSpans(RenderPass &pass, int columns, int rows)
    : view_(pass.view),
      lights_(pass.lights),
      columns_(columns),
      rows_(rows),
      sight_(pass.view, columns, rows),
      last_polygon_(kNone),
      row_(rows),
      coming_(rows, {kNone, kNone}),
      free_trapezoid_(kNone) {}

// --- taking polygons -----------------------------------------------------------------------------

void ScanSpans::add(const ScreenPolygon &polygon, uint32_t order) {
  const bool is_hole = polygon.poly.is_hole;
  if (is_hole && last_polygon_ == kNone) return;
  const auto number = static_cast<uint32_t>(polygons_.size());
  const auto first_vertex = static_cast<uint32_t>(vertices_.size());
  const int highest_row = add_vertices(polygon);
  if (!is_hole) {
    ++polygon_count;
    // An outline between two row middles leaves no entry. Forgetting it here makes its holes drop
    // out too, instead of joining an earlier polygon.
    last_polygon_ = highest_row < 0 ? kNone : number;
  }
  if (highest_row < 0) return;
  if (is_hole) {
    add_hole(polygon.poly, first_vertex, highest_row);
  } else {
    add_plane(polygon, order, highest_row);
    last_begins_ = highest_row;
  }
  // Either branch has just appended the new entry. That of a hole holds only this range, and must
  // directly follow its outline and earlier holes, where cut() looks for it.
  polygons_.back().first_vertex = first_vertex;
  polygons_.back().end_vertex = static_cast<uint32_t>(vertices_.size());
}

void ScanSpans::add_hole(const QvPipePoly &poly, uint32_t first_vertex, int highest_row) {
  ScanPolygon &outline = polygons_[last_polygon_];
  ++outline.holes;
  if (!(poly.attribute_flags & kHasNormal) && poly.single_value_flags & kOneColour) {
    // Flat light is that of the outline.
    const QvRgba colour = vertices_[outline.first_vertex].colour;
    for (uint32_t i = first_vertex; i < vertices_.size(); ++i) vertices_[i].colour = colour;
  }
  if (highest_row > last_begins_) {
    // It is no hole, but lies above the outline, like the dot of an i.
    coming_[last_begins_].polygons = next_polygons_[last_polygon_];
    // The outline was added last and so heads its row's list, which is why it could be unhooked
    // above without a search. Now it heads the list of the higher row.
    next_polygons_[last_polygon_] = std::exchange(coming_[highest_row].polygons, last_polygon_);
    last_begins_ = highest_row;
  }
  polygons_.emplace_back();
}

/// Answers the highest row that can still show them; -1, and adds none, when they lie between the
/// middles of two rows.
int ScanSpans::add_vertices(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const int n = poly.num_vertices;
  const size_t first = vertices_.size();
  const bool lit = poly.attribute_flags & kHasNormal;
  const bool one_colour = poly.single_value_flags & kOneColour;
  make_room(vertices_, n);
  make_room(x_, n);
  vertices_.resize(first + n);
  x_.resize(first + n);
  // An edge counts only if its ends differ in row_above(), so that it crosses the middle of a row.
  // Heights 2.6 and 3.4 both give 3, so a polygon between them has no such edge and is taken back
  // below.
  int before = row_above(place(polygon.ndc[n - 1].y, rows_)), edges = 0, top = 0;
  for (int i = 0; i < n; ++i) {
    const float y = place(polygon.ndc[i].y, rows_);
    vertices_[first + i] = {lit ? xyz(poly.normals[i]) : QdVector{}, y,
                            poly.colours[one_colour ? 0 : i]};
    x_[first + i] = place(polygon.ndc[i].x, columns_);
    const int row = row_above(y);
    edges += row != before;
    top = std::max(top, row);
    before = row;
  }
  vertex_count += n;
  edge_count += edges;
  if (edges > 0) {
    if (polygon.finish && polygon.finish->reads_texture_places()) add_images(polygon);
    // The first row whose middle is below the highest vertex is one under `top`: height 7.2 gives
    // 7, hence row 6 with its middle at 6.5. The limit `row_` lets a polygon that comes late begin
    // under the row already handed out.
    return std::min(top, row_) - 1;
  }
  vertices_.resize(first);
  x_.resize(first);
  return -1;
}

/// Of the vertices that were added last.
void ScanSpans::add_images(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  make_room(images_, vertices_.size() - images_.size());
  images_.resize(vertices_.size());
  ScanImage *image = &*images_.end() - poly.num_vertices;
  for (int i = 0; i < poly.num_vertices; ++i, ++image) {
    // Over the image u / z and 1 / z change linearly, but u does not. Interpolated u divided by
    // interpolated weight gives the true place again.
    const float scale = view_.perspective ? 1 / poly.vertices[i].z : 1;
    const auto &[u, v, weight] = poly.texcoords[i];
    image->u = u * scale;
    image->v = v * scale;
    image->weight = weight * scale;
  }
  if (polygon.finish->textures->has_bumps()) add_tangents(poly);
}

void ScanSpans::add_tangents(const QvPipePoly &poly) {
  make_room(tangents_, vertices_.size() - tangents_.size());
  tangents_.resize(vertices_.size());
  if (!poly.has_tangents) return;
  ScanTangents *tangents = &*tangents_.end() - poly.num_vertices;
  for (int i = 0; i < poly.num_vertices; ++i) {
    tangents[i] = {xyz(poly.tangents_u[i]), xyz(poly.tangents_v[i]), {}};
  }
}

void ScanSpans::add_plane(const ScreenPolygon &polygon, uint32_t order, int highest_row) {
  // What rounding may do to the eye-space coordinates that depths are made of.
  constexpr double kRounding = 2e-6;
  const auto &[normal, d, valid] = polygon.plane;
  const double a = normal.x, b = normal.y, c = normal.z;
  // Points of the plane satisfy a*x + b*y + c*z + d = 0. With perspective a point is z times its
  // sight line, so (a*x + b*y + c) / d = -1/z: eye depths 2 and 4 give -0.5 and -0.25. Without it,
  // solving for z gives the factor -1/c.
  const double scale = view_.perspective ? 1 / static_cast<double>(d) : -1 / c;
  const double constant = view_.perspective ? c : d;
  // Adds up how large the terms of a depth can get across the image, with a and b taken as 1 at
  // most. Multiplied by `scale`, the tolerance has the units of the depths: extent 3 and scale 0.5
  // give 3e-6.
  const double extent = std::abs(sight_.x) + std::abs(sight_.y) + sight_.x_per_column * columns_ +
                        sight_.y_per_row * rows_ + std::abs(constant);
  uint32_t &begins = coming_[highest_row].polygons;
  const auto number = static_cast<uint32_t>(polygons_.size());
  make_room(polygons_, 1);
  // With the order in the upper half of the rank, order 1 and number 9 still come before order 2
  // and number 3. add() fills in the vertex range afterwards, and add_hole() counts the holes.
  polygons_.push_back(
      {.depth = (a * sight_.x + b * sight_.y + constant) * scale,
       .depth_per_column = a * sight_.x_per_column * scale,
       .depth_per_row = b * sight_.y_per_row * scale,
       .order = {.rank = uint64_t{order} << 32 | number,
                 .tolerance = static_cast<float>(kRounding * extent * std::abs(scale))},
       .material = material_of(polygon),
       .first_vertex = 0,
       .end_vertex = 0,
       .holes = 0,
       .shows_back = polygon.shows_back});
  next_polygons_.resize(polygons_.size());
  next_polygons_[number] = std::exchange(begins, number);
}

uint32_t ScanSpans::material_of(const ScreenPolygon &polygon) {
  const QvPipePoly &poly = polygon.poly;
  const Surface &surface = polygon.surface;
  const bool lit = poly.attribute_flags & kHasNormal;
  bool see_through = lit && surface.shadow_catcher;
  if (poly.attribute_flags & kTransparent) {
    see_through |=
        lit && (surface.edge_enabled || (polygon.finish && polygon.finish->changes_opacity()));
    see_through |= std::any_of(poly.colours, poly.colours + poly.num_vertices,
                               [](const QvRgba &colour) { return colour.a < kOpaque; });
  }
  // Materials are compared by these addresses, so equal surfaces in two places make two materials.
  // What they point to has to stay where it is while the spans are in use.
  const ScanMaterial material = {&surface,       &polygon.place,
                                 polygon.finish, lit,
                                 see_through,    &lights_.reaching(polygon.place.instance)};
  if (!materials_.empty() && materials_.back() == material) {
    return static_cast<uint32_t>(materials_.size() - 1);
  }
  const auto number = static_cast<uint32_t>(materials_.size());
  const auto [found, is_new] = material_numbers_.try_emplace(material, number);
  if (is_new) materials_.push_back(material);
  return found->second;
}

// --- cutting -------------------------------------------------------------------------------------

void ScanSpans::cut(uint32_t polygon) {
  edges_.clear();
  for (uint32_t i = polygon; i <= polygon + polygons_[polygon].holes; ++i) {
    const uint32_t first = polygons_[i].first_vertex, end = polygons_[i].end_vertex;
    for (uint32_t a = end - 1, b = first; b < end; a = b++) {
      const bool down = vertices_[a].y > vertices_[b].y;
      const uint32_t upper = down ? a : b, lower = down ? b : a;
      const float top = vertices_[upper].y, bottom = vertices_[lower].y;
      // An edge from 5.2 down to 2.4 crosses the middles of rows 4 to 2. A middle exactly at a
      // vertex belongs to the edge above it, so edges that meet there do not both count. Level
      // edges cross none and are skipped, which keeps the slope from dividing by zero.
      const int first_row = row_above(top) - 1, last_row = row_above(bottom);
      if (first_row < last_row) continue;
      const float slope = (x_[lower] - x_[upper]) / (top - bottom);
      edges_.push_back({{x_[upper], top, slope, {upper, lower}}, first_row, last_row});
    }
  }
  std::ranges::sort(edges_, std::greater{}, &CutEdge::first_row);

  const auto at = [](float height) {
    return [height](const CutEdge *edge) { return edge->line.at(height); };
  };
  const auto sort_crossed = [&](float height) { std::ranges::sort(crossed_, {}, at(height)); };
  const auto is_sorted_at = [&](float height) {
    return std::ranges::is_sorted(crossed_, {}, at(height));
  };
  cuts_.clear();
  auto next = edges_.begin();
  int row = 0;
  while (next != edges_.end() || !crossed_.empty()) {
    if (crossed_.empty()) row = next->first_row;
    while (next != edges_.end() && next->first_row == row) crossed_.push_back(&*next++);

    // They stay neighbours until one of them ends, another begins, or two cross.
    int last_row = next != edges_.end() ? next->first_row + 1 : 0;
    for (const CutEdge *edge : crossed_) last_row = std::max(last_row, edge->last_row);
    sort_crossed(0.5f * (middle_of(row) + middle_of(last_row)));
    // Straight edges in the same order at both ends do not cross in between. Otherwise the band is
    // halved: rows 9 to 2 become 9 to 6, then 9 to 8, then 9 alone, where the order is exact. Two
    // edges alone may cross, as at() takes the smaller place as the left.
    while (crossed_.size() > 2 && last_row < row &&
           !(is_sorted_at(middle_of(row)) && is_sorted_at(middle_of(last_row)))) {
      last_row = row - (row - last_row) / 2;
      sort_crossed(0.5f * (middle_of(row) + middle_of(last_row)));
    }
    // By the even-odd rule the inside lies between the first and second edge, the third and
    // fourth, and so on, which leaves holes open.
    for (size_t i = 0; i + 1 < crossed_.size(); i += 2) {
      cover(*crossed_[i], *crossed_[i + 1], polygon, row, last_row);
    }
    std::erase_if(crossed_, [&](const CutEdge *edge) { return edge->last_row == last_row; });
    row = last_row - 1;
  }
}

void ScanSpans::cover(CutEdge &left, const CutEdge &right, uint32_t polygon, int first_row,
                      int last_row) {
  // A band may have ended because of edges elsewhere in the polygon. If the same pair goes on
  // right below, its trapezoid is lengthened instead of a new one begun.
  if (left.partner == &right && cuts_[left.trapezoid].span.last_row == first_row + 1) {
    cuts_[left.trapezoid].span.last_row = last_row;
    return;
  }
  left.partner = &right;
  left.trapezoid = cuts_.size();
  cuts_.push_back({{0, 0, {left.line, right.line}, last_row, polygon}, first_row, kNone});
}

// --- rows ----------------------------------------------------------------------------------------

std::span<const ScanSpan> ScanSpans::at(int row) {
  begin_spans(row);
  // `spans_` lies in the other list, so this one can grow and be written while the last row is
  // still read.
  vec<ScanSpan> &list = lists_[list_in_use_ ^= 1];
  const size_t most = spans_.size() + beginning_.size();
  if (list.size() < most) list.resize(most);
  ScanSpan *const spans = list.data();

  // From row to row the order hardly changes.
  const float height = middle_of(row), border = static_cast<float>(columns_);
  size_t count = 0;
  const auto add = [&](const ScanSpan &before) {
    if (before.last_row > row) return;
    const float a = before.edges[0].at(height), b = before.edges[1].at(height);
    const float left = std::max(std::min(a, b), 0.0f);
    size_t place = count++;
    // Steps back past spans that now lie farther right: lefts of 4 and then 3.5 end up as 3.5 and
    // 4. Equal ones keep the order in which they came.
    for (; place > 0 && left < spans[place - 1].left; --place) spans[place] = spans[place - 1];
    spans[place] = before;
    spans[place].left = left;
    spans[place].right = std::min(std::max(a, b), border);
  };
  auto next = order_.begin();
  for (const ScanSpan &before : spans_) {
    while (next != order_.end() && (*next)->left < before.left) add(**next++);
    // The merge compares lefts of the last row with those of this one, so it only comes near the
    // right order; add() settles it.
    add(before);
  }
  while (next != order_.end()) add(**next++);

  most_spans = std::max(most_spans, static_cast<int>(count));
  row_ = row;
  return spans_ = {spans, count};
}

bool ScanSpans::show_down_to(int row) const {
  const auto begins = [](const Row &coming) {
    return coming.polygons != kNone || coming.trapezoids != kNone;
  };
  return !spans_.empty() ||
         std::any_of(coming_.begin() + row, coming_.begin() + std::max(row, row_), begins);
}

/// Finds the spans that begin since the last row, from left to right.
void ScanSpans::begin_spans(int row) {
  const float height = middle_of(row);
  const auto begin = [&](const ScanSpan &span) {
    if (span.last_row > row) return;
    beginning_.push_back(span);
    beginning_.back().left = std::min(span.edges[0].at(height), span.edges[1].at(height));
  };
  beginning_.clear();
  // Rows that were skipped are visited as well. What begins and ends between the two rows is
  // dropped by begin().
  for (int above = row_ - 1; above >= row; --above) {
    for (uint32_t i = coming_[above].trapezoids; i != kNone;) {
      Trapezoid &trapezoid = trapezoids_[i];
      begin(trapezoid.span);
      // Goes on to the next one and puts this place at the head of the free list. begin() has
      // already copied the span, so wait() may overwrite it.
      i = std::exchange(trapezoid.next, std::exchange(free_trapezoid_, i));
    }
    fetch_polygons(above);
    for (const uint32_t i : fetched_) {
      cut(i);
      for (const Trapezoid &cut : cuts_) {
        // The others begin below `row`, so this loop does not come to their lists; a later call
        // does.
        if (cut.first_row >= row) {
          begin(cut.span);
        } else {
          wait(cut);
        }
      }
    }
  }
  order_.clear();
  // Pointers are taken only now that `beginning_` has stopped growing, since growth may move its
  // spans.
  for (const ScanSpan &span : beginning_) order_.push_back(&span);
  std::ranges::sort(order_, {}, &ScanSpan::left);
}

/// Lists the polygons that begin on a row. They lie anywhere in memory, which is slow to read one
/// after the other, so it is asked for all of them first.
void ScanSpans::fetch_polygons(int row) {
  fetched_.clear();
  for (uint32_t i = coming_[row].polygons; i != kNone; i = next_polygons_[i]) {
    __builtin_prefetch(&polygons_[i]);
    fetched_.push_back(i);
  }
  for (const uint32_t i : fetched_) {
    const uint32_t first = polygons_[i].first_vertex, last = polygons_[i].end_vertex - 1;
    __builtin_prefetch(&vertices_[first]);
    __builtin_prefetch(&vertices_[last]);
    __builtin_prefetch(&x_[first]);
  }
}

void ScanSpans::wait(const Trapezoid &trapezoid) {
  uint32_t place = free_trapezoid_;
  if (place == kNone) {
    place = static_cast<uint32_t>(trapezoids_.size());
    trapezoids_.push_back(trapezoid);
  } else {
    // The link to the next free place has to be read before the trapezoid overwrites it.
    free_trapezoid_ = trapezoids_[place].next;
    trapezoids_[place] = trapezoid;
  }
  trapezoids_[place].next = std::exchange(coming_[trapezoid.first_row].trapezoids, place);
}

}  // namespace qv
