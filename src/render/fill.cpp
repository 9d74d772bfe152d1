#include "render/fill.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace qv {
namespace {

constexpr int kMostCorners = 4;
constexpr float kFarAway = 1e9f;

/// The next whole number from x up; x is at least -1.
int round_up(float x) {
  const int whole = static_cast<int>(x);
  return whole + (static_cast<float>(whole) < x);
}

/// Twice the area of a triangle, negative for one that turns to the right.
float signed_area(const ScreenVertex &a, const ScreenVertex &b, const ScreenVertex &c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// --- covering ------------------------------------------------------------------------------------

/// One side of a polygon. Both polygons at an edge find the same columns.
struct Edge {
  float x, low, high, slope;

  Edge() = default;
  Edge(const ScreenVertex &a, const ScreenVertex &b) {
    const ScreenVertex &from = a.y < b.y ? a : b, &to = a.y < b.y ? b : a;
    x = from.x;
    low = from.y;
    high = to.y;
    slope = (to.x - from.x) / (high - low);
  }
};

/// What changes evenly over a polygon.
struct Interior {
  float x, y;  ///< the reference point
  Gradient depth;
  Gradient second_half;  ///< above 0 where the owner is the next one
};

template <DepthTest test, bool whole_depths, bool halves>
LANE_FUNCTION Mask fill_span(SampleGroup *row, int first, int last, float least_step, float depth,
                             float second_half, const Interior &inside, uint32_t owner) {
  Mask covered = {};
  for (int i = first / kLanes; i <= last / kLanes; ++i) {
    SampleGroup &group = row[i];
    const Mask column = kLaneNumbers + i * kLanes;
    const Lanes step = to_float(column - first);
    Mask passes = (column >= first) & (column <= last);
    if constexpr (test != DepthTest::always) {
      Lanes here = depth + at_least(step, least_step) * inside.depth.dx;
      if constexpr (whole_depths) here = to_float(to_integer(here));
      passes &= test == DepthTest::nearer ? here < group.depth : here <= group.depth;
      group.depth = passes ? here : group.depth;
    }
    Mask owners = Mask{} + static_cast<int32_t>(owner);
    if constexpr (halves) owners -= second_half + step * inside.second_half.dx > 0;
    group.owner = passes ? owners : group.owner;
    covered |= passes;
  }
  return covered;
}

/// Fills a convex polygon.
template <DepthTest test, bool whole_depths, bool halves>
LANE_FUNCTION bool fill_rows(const SampleRows &rows, const ScreenVertex *vertices, int count,
                             const Interior &inside, uint32_t owner) {
  Edge edges[kMostCorners];
  float low = vertices[0].y, high = low;
  for (int i = 0; i < count; ++i) {
    edges[i] = Edge(vertices[i], vertices[i + 1 < count ? i + 1 : 0]);
    low = std::min(low, vertices[i].y);
    high = std::max(high, vertices[i].y);
  }
  const int last_row = std::min(static_cast<int>(high), rows.height - 1);

  Mask covered = {};
  for (int begin = std::max(round_up(low), 0); begin <= last_row; begin += kLanes) {
    const Lanes y = to_float(kLaneNumbers + begin);
    Lanes left = lanes(kFarAway), right = lanes(-kFarAway);
    for (int i = 0; i < count; ++i) {
      const Edge &edge = edges[i];
      const Mask crosses = (y >= edge.low) & (y <= edge.high);
      const Lanes x = edge.x + (y - edge.low) * edge.slope;  // NaN at most on a level edge
      left = crosses & (x < left) ? x : left;
      right = crosses & (x > right) ? x : right;
    }

    // What is less than a column belongs to the column that it begins in.
    Mask first = to_integer(left), last = to_integer(right);
    const Mask is_wide = first < last;
    first = is_wide ? to_integer(left + 0.5f) : first;
    first = first > 0 ? first : Mask{};
    last = last < rows.width ? last : Mask{} + (rows.width - 1);

    // Outside the polygon a hidden face would come before the one that hides it: what is covered in
    // part has the depth of its covered part's middle.
    const Lanes inset = left - to_float(first);
    const Lanes least_step = is_wide & (inset > 0) ? (inset + 0.5f) * 0.5f : Lanes{};
    const Lanes middle = (left + right) * 0.5f;
    const Lanes dx = (is_wide ? to_float(first) : middle) - inside.x, dy = y - inside.y;
    const Lanes depth = inside.depth.at(dx, dy);
    const Lanes second_half = halves ? inside.second_half.at(dx, dy) : Lanes{};

    const int end = std::min(last_row - begin + 1, kLanes);
    SampleGroup *row = rows.row(begin);
    for (int i = 0; i < end; ++i, row += rows.groups) {
      covered |= fill_span<test, whole_depths, halves>(row, first[i], last[i], least_step[i],
                                                       depth[i], second_half[i], inside, owner);
    }
  }
  return any(covered);
}

template <bool halves>
VECTORISED bool fill_convex(const SampleRows &rows, const ScreenVertex *vertices, int count,
                            const Interior &inside, DepthTest test, uint32_t owner) {
  using enum DepthTest;
  switch (test) {
    case nearer:
      return rows.whole_depths
                 ? fill_rows<nearer, true, halves>(rows, vertices, count, inside, owner)
                 : fill_rows<nearer, false, halves>(rows, vertices, count, inside, owner);
    case not_farther:
      return rows.whole_depths
                 ? fill_rows<not_farther, true, halves>(rows, vertices, count, inside, owner)
                 : fill_rows<not_farther, false, halves>(rows, vertices, count, inside, owner);
    case always:
      return fill_rows<always, false, halves>(rows, vertices, count, inside, owner);
  }
  return false;
}

// --- triangles -----------------------------------------------------------------------------------

using Triangle = std::array<ScreenVertex, 3>;

/// A triangle with the gradients of its values, among them the depth.
struct Piece {
  TriangleGradients gradients;
  Interior inside;

  void set_depth(const Triangle &v) {
    inside = {gradients.x, gradients.y, gradients(v[0].depth, v[1].depth, v[2].depth), {}};
  }
};

/// False for a triangle that is narrower than a column or lower than a row.
bool find_gradients(const Triangle &v, Piece &out) {
  const auto &[a, b, c] = v;
  const float area = signed_area(a, b, c);
  const float height = std::max({a.y, b.y, c.y}) - std::min({a.y, b.y, c.y});
  if (!(height >= 1 && std::abs(area) >= height)) return false;
  const float scale = 1 / area;
  out.gradients = {.corners = {a.index, b.index, c.index},
                   .x = a.x,
                   .y = a.y,
                   .second = {0, (c.y - a.y) * scale, (a.x - c.x) * scale},
                   .third = {0, (a.y - b.y) * scale, (b.x - a.x) * scale}};
  out.set_depth(v);
  return true;
}

/// For such a triangle: values change along it, but not across. Next to it they would run out of
/// bounds.
void find_thin_gradients(Triangle v, Piece &out) {
  std::ranges::sort(v, {}, &ScreenVertex::y);
  const auto &[bottom, middle, top] = v;
  const float height = top.y - bottom.y;
  const float per_row = height > 0 ? 1 / height : 0;
  TriangleGradients &gradients = out.gradients;
  gradients = {.corners = {bottom.index, middle.index, top.index},
               .x = bottom.x,
               .y = bottom.y,
               .second = {0, 0, 0},
               .third = {0, 0, per_row}};
  if (height < 1) {
    const auto row = static_cast<float>(round_up(bottom.y));
    const float part = std::min((row - bottom.y) * per_row, 1.0f);
    const float middle_part = (middle.y - bottom.y) * per_row;
    const float across = middle.x - bottom.x - middle_part * (top.x - bottom.x);
    const float per_column = std::abs(across) >= 1 ? 1 / across : 0;
    gradients.x += part * (top.x - bottom.x);
    gradients.y = row;
    gradients.second = {0, per_column, 0};
    gradients.third = {part, -middle_part * per_column, 0};
  }
  out.set_depth(v);
  if (height >= 1) {
    // In the middle of its width, or a front and a back that meet would be at the same depth.
    const float edge = bottom.depth + (middle.y - bottom.y) * out.inside.depth.dy;
    out.inside.depth.value += (middle.depth - edge) / 3;
  }
}

/// False for a triangle within one sample. One between two rows is made to cover the upper one,
/// from its left to its right end, so that thin things do not vanish. One that stands on the lower
/// row covers that: below it there may be nothing else, as at the image's edge.
bool is_visible(Triangle &v) {
  const auto same = [&](float ScreenVertex::*axis) {
    const int whole = static_cast<int>(v[0].*axis);
    return whole == static_cast<int>(v[1].*axis) && whole == static_cast<int>(v[2].*axis);
  };
  if (!same(&ScreenVertex::y)) return true;
  const float low = std::trunc(v[0].y), column = std::trunc(v[0].x);
  if (same(&ScreenVertex::x)) {
    return std::ranges::any_of(v, [&](const auto &p) { return p.x == column && p.y == low; });
  }
  if (std::ranges::count(v, low, &ScreenVertex::y) == 2) return true;
  const auto [left, right] = std::ranges::minmax(v, {}, &ScreenVertex::x);
  const auto row = static_cast<float>(round_up(right.y));
  v = {left, right, left};
  v[0].y = row - 0.5f;
  v[1].y = row;
  v[2].y = row + 0.5f;
  return true;
}

// --- quadrilaterals ------------------------------------------------------------------------------

/// True for a convex quadrilateral whose corners lie in one plane: then it need not be cut.
bool is_flat_and_convex(std::span<const ScreenVertex, 4> v, const Interior &plane,
                        bool whole_depths) {
  bool left = false, right = false;
  for (int i = 0; i < 4; ++i) {
    const float area = signed_area(v[i], v[(i + 1) % 4], v[(i + 2) % 4]);
    left |= area > 0;
    right |= area < 0;
  }
  const Gradient &depth = plane.depth;
  const float at_third =
      depth.value + (v[2].y - plane.y) * depth.dy + (v[2].x - plane.x) * depth.dx;
  float tolerance = 4;
  if (!whole_depths) {
    // Vertices were moved to a grid, and what is bent by so little looks flat.
    tolerance = (std::abs(depth.dx) + std::abs(depth.dy)) / 256 + 1e-5f * std::abs(v[2].depth);
  }
  return !(left && right) && std::abs(at_third - v[2].depth) <= tolerance;
}

/// Positive on c's side of the line from a to b.
Gradient side_of(const ScreenVertex &a, const ScreenVertex &b, const ScreenVertex &c, float x,
                 float y) {
  const float sign = signed_area(a, b, c) > 0 ? 1.0f : -1.0f;
  const float dx = (a.y - b.y) * sign, dy = (b.x - a.x) * sign;
  return {(x - a.x) * dx + (y - a.y) * dy, dx, dy};
}

}  // namespace

bool fill_polygon(const SampleRows &rows, std::span<const ScreenVertex> vertices, DepthTest test,
                  uint32_t owner, std::vector<TriangleGradients> *shown) {
  if (shown) shown->clear();
  bool covers = false;
  Piece piece;
  for (size_t i = 0; i + 2 < vertices.size(); ++i) {
    Triangle triangle = {vertices[i], vertices[i + 1], vertices.back()};
    if (!is_visible(triangle)) continue;
    if (!find_gradients(triangle, piece)) {
      find_thin_gradients(triangle, piece);
    } else if (i == 0 && vertices.size() == 4 &&
               is_flat_and_convex(vertices.first<4>(), piece.inside, rows.whole_depths)) {
      const ScreenVertex *v = vertices.data();
      if (!shown) return fill_convex<false>(rows, v, 4, piece.inside, test, owner);
      piece.inside.second_half = side_of(v[1], v[3], v[2], piece.inside.x, piece.inside.y);
      if (!fill_convex<true>(rows, v, 4, piece.inside, test, owner)) return false;
      shown->push_back(piece.gradients);
      const Triangle second = {v[1], v[2], v[3]};
      if (!find_gradients(second, piece)) find_thin_gradients(second, piece);
      shown->push_back(piece.gradients);
      return true;
    }
    if (!fill_convex<false>(rows, triangle.data(), 3, piece.inside, test, owner)) continue;
    covers = true;
    if (shown) {
      shown->push_back(piece.gradients);
      ++owner;
    }
  }
  return covers;
}

void fill_sample(const SampleRows &rows, int x, int y, float depth, DepthTest test,
                 uint32_t owner) {
  if (x < 0 || x >= rows.width || y < 0 || y >= rows.height) return;
  SampleGroup &group = rows.row(y)[x / kLanes];
  const int lane = x % kLanes;
  if (test != DepthTest::always) {
    if (rows.whole_depths) depth = std::trunc(std::max(depth, 0.0f));
    const float here = group.depth[lane];
    if (test == DepthTest::nearer ? depth >= here : depth > here) return;
    group.depth[lane] = depth;
  }
  group.owner[lane] = static_cast<int32_t>(owner);
}

}  // namespace qv
