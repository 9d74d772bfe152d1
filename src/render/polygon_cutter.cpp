/*
 * Polygons that dent inwards or have holes are taken in contour by contour and handed out again as
 * triangles or as single contours. Adding an outline starts afresh; its holes go behind it in the
 * same arrays, and the contour that announces no further hole sets off the tessellation. Triangles
 * refer to those arrays by index, including the vertices appended for crossings. Both kinds of
 * result are built in one shared buffer, so a caller has to finish with one before asking for the
 * next.
 */
#include "render/polygon_cutter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qv {
namespace {

std::span<const QvPoint> vertices_of(const QvPipePoly &poly) {
  return {poly.vertices, static_cast<size_t>(poly.num_vertices)};
}

/// Puts a contour's values behind those of the ones before; the last one serves the vertices that
/// have none.
template <class T>
void append_values(vec<T> &all, size_t first, const T *values, int count, size_t vertices) {
  // Resizing also cuts off what an earlier, longer polygon left, so that crossings can later be
  // pushed right behind the contours. With 4 vertices and 1 normal, slot 0 is copied and the other
  // three repeat it.
  all.resize(first + vertices);
  if (count <= 0) return;
  const size_t given = std::min(static_cast<size_t>(count), vertices);
  std::copy_n(values, given, all.begin() + static_cast<std::ptrdiff_t>(first));
  std::fill(all.begin() + static_cast<std::ptrdiff_t>(first + given), all.end(), values[given - 1]);
}

/// True when a diagonal does not run between the other two corners.
bool is_beside(const QdVector &diagonal, const QdVector &to_one, const QdVector &to_other) {
  // Both cross products stand upright on the plane, and they point the same way when both corners
  // lie on one side. A corner exactly on the diagonal gives 0 and does not count as beside.
  return dot(cross(diagonal, to_one), cross(diagonal, to_other)) > 0;
}

bool is_convex(const QvPipePoly &poly) {
  if (poly.num_vertices == 4) {  // most are, so this is the quick way
    const QdVector a = xyz(poly.vertices[0]), b = xyz(poly.vertices[1]) - a;
    const QdVector c = xyz(poly.vertices[2]) - a, d = xyz(poly.vertices[3]) - a;
    // Both diagonals are tested, because in a dart one of them still runs between the other two
    // corners.
    return !is_beside(c, b, d) && !is_beside(d - b, -b, c - b);
  }
  return poly.num_vertices < 4 || polygon_convexity(vertices_of(poly), poly.plane_normal) != 0;
}

/// False when no more than rounding bends an outline inwards, as where corners lie on a straight
/// edge. All its bends count together: a long dent may have many corners. A star turns one way, but
/// more than once round.
bool has_dents(std::span<const QvPoint> outline) {
  constexpr float kLeastBend = 0.001f, kRound = 2 * std::numbers::pi_v<float>;  // in radians
  QdVector normal;
  polygon_normal_newell(outline, normal);
  // A repeated last corner would make the first incoming edge zero, and the bend at that corner
  // would be lost.
  while (outline.size() > 2 && outline.back() == outline[outline.size() - 2]) {
    outline = outline.first(outline.size() - 1);
  }
  float left = 0, right = 0;
  QdVector corner = xyz(outline.back()), in = corner - xyz(outline[outline.size() - 2]);
  for (const QvPoint &next : outline) {
    const QdVector out = xyz(next) - corner;
    if (dot(out, out) == 0) continue;  // twice the same corner
    // The signed angle between two successive edges. A square adds four quarter turns on one side
    // and nothing on the other.
    const float bend = std::atan2(dot(cross(in, out), normal), dot(in, out));
    (bend > 0 ? left : right) += std::abs(bend);
    corner = xyz(next);
    in = out;
  }
  // The smaller sum is the dents, whichever way the outline runs. A five-pointed star drawn in one
  // stroke turns twice round, 4 pi, which exceeds the limit of 3 pi.
  return std::min(left, right) > kLeastBend || std::max(left, right) > 1.5f * kRound;
}

}  // namespace

bool PolygonCutter::applies_to(const QvPipePoly &poly) {
  if (poly.is_hole || poly.hole_vertex_count > 0) return true;
  return !is_convex(poly) && has_dents(vertices_of(poly));
}

// False has two meanings: more holes are to come, or a hole arrived that nothing was waiting for
// and was ignored. `waits` tells them apart.
bool PolygonCutter::add(const QvPipePoly &contour) {
  if (!contour.is_hole) {
    contours_.clear();
    whole_ = contour;
    if (contour.plane_normal) {
      normal_ = *contour.plane_normal;
    } else {
      polygon_normal_newell(vertices_of(contour), normal_);
    }
  } else if (!waits_) {
    return false;
  }
  append(contour);
  waits_ = contour.hole_vertex_count > 0;
  if (!waits_) cut();
  return !waits_;
}

// All arrays grow by the same number of slots, so one index serves every attribute. An outline of
// 4 and a hole of 3 become the ranges 0 to 4 and 4 to 7, ends excluded.
void PolygonCutter::append(const QvPipePoly &contour) {
  const size_t first = contours_.empty() ? 0 : contours_.back().end;
  const auto n = static_cast<size_t>(contour.num_vertices);
  contours_.push_back({first, first + n});
  append_values(arrays_.vertices, first, contour.vertices, contour.num_vertices, n);
  append_values(arrays_.normals, first, contour.normals, contour.num_normals, n);
  append_values(arrays_.colours, first, contour.colours, contour.num_colours, n);
  const int placed = contour.has_uv ? contour.num_vertices : 0;
  append_values(arrays_.texcoords, first, contour.texcoords, placed, n);
  const int directed = contour.has_tangents ? contour.num_vertices : 0;
  append_values(arrays_.tangents_u, first, contour.tangents_u, directed, n);
  append_values(arrays_.tangents_v, first, contour.tangents_v, directed, n);
}

void PolygonCutter::cut() {
  triangles_.clear();
  Tessellator tessellator;
  for (const auto &[first, end] : contours_) {
    tessellator.begin_contour();
    for (size_t i = first; i < end; ++i) tessellator.add_vertex(xyz(arrays_.vertices[i]));
  }
  tessellator.triangulate(triangles_, crossings_);
  // Crossings are numbered on from the last contour vertex, from 7 in the case of 4 and 3
  // vertices. Every array gets them, in the same order, to keep the indices common.
  const auto add_crossings = [&](auto &values) {
    for (const auto &[from, to, part] : crossings_) {
      values.push_back(between(values[from], values[to], static_cast<float>(part)));
    }
  };
  add_crossings(arrays_.vertices);
  add_crossings(arrays_.normals);
  add_crossings(arrays_.colours);
  add_crossings(arrays_.texcoords);
  add_crossings(arrays_.tangents_u);
  add_crossings(arrays_.tangents_v);
}

template <class VertexAt>
QvPipePoly PolygonCutter::part(int size, VertexAt vertex_at) {
  // Copying the outline carries over whatever is not set below.
  QvPipePoly part = whole_;
  part_.reserve(size);
  part_.attach(part);
  // With one value or none the count stays as it was and slot 0 is read for every vertex.
  const bool one_normal = whole_.num_normals <= 1, one_colour = whole_.num_colours <= 1;
  part.num_vertices = size;
  if (!one_normal) part.num_normals = size;
  if (!one_colour) part.num_colours = size;
  part.plane_normal = &normal_;
  part.is_hole = 0;
  part.hole_vertex_count = 0;
  for (int i = 0; i < size; ++i) {
    const size_t vertex = vertex_at(i);
    part_.vertices[i] = arrays_.vertices[vertex];
    part_.normals[i] = arrays_.normals[one_normal ? 0 : vertex];
    part_.colours[i] = arrays_.colours[one_colour ? 0 : vertex];
    part_.texcoords[i] = arrays_.texcoords[vertex];
    part_.tangents_u[i] = arrays_.tangents_u[vertex];
    part_.tangents_v[i] = arrays_.tangents_v[vertex];
  }
  return part;
}

QvPipePoly PolygonCutter::triangle(size_t number) {
  const Triangle &corners = triangles_[number];
  return part(3, [&](int i) { return static_cast<size_t>(corners[i]); });
}

QvPipePoly PolygonCutter::contour(size_t number) {
  const auto [first, end] = contours_[number];
  QvPipePoly result = part(static_cast<int>(end - first), [&](int i) { return first + i; });
  result.is_hole = number > 0;
  return result;
}

}  // namespace qv
