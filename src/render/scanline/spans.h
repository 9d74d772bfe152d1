// What the polygons of a scanline pass cover of each row.
//
// Polygons are kept as they come. When the image has come down to one, it is cut into trapezoids:
// pieces between two of its edges, for as many rows as these are neighbours. So concave polygons
// and holes cost nothing while rows are drawn.
#pragma once

#include <map>
#include <span>

#include "core/lanes.h"
#include "core/memory.h"
#include "render/pass.h"

namespace qv {

/// The next whole number from x up; x is above -1.
inline int round_up(float x) {
  const int whole = static_cast<int>(x);
  return whole + (static_cast<float>(whole) < x);
}

/// An edge in units of samples. Rows count from 0 at the bottom, and a row is seen at its middle.
struct ScanEdge {
  float x, y;        ///< the upper end
  float slope;       ///< columns per row down
  uint32_t ends[2];  ///< the vertices at the upper and at the lower end

  float at(float height) const { return x + (y - height) * slope; }
};

/// A trapezoid, and what it covers of the row that was asked for last.
struct ScanSpan {
  float left, right;
  ScanEdge edges[2];  ///< they may have crossed
  int last_row;
  uint32_t polygon;
};

/// What a vertex hands on to the samples around it.
struct ScanVertex {
  QdVector normal;
  float y;  ///< in units of samples
  QvRgba colour;
};
static_assert(sizeof(ScanVertex) == sizeof(Lanes));

/// How an image lies on a vertex.
struct ScanImage {
  float u, v, weight;  ///< under a perspective camera divided by the eye depth
  float unused[5];
};
static_assert(sizeof(ScanImage) == sizeof(Lanes));

/// The directions in which u and v grow at a vertex.
struct ScanTangents {
  QdVector u, v;
  float unused[2];
};
static_assert(sizeof(ScanTangents) == sizeof(Lanes));

/// From this opacity on, nothing behind shows.
inline constexpr float kOpaque = 0.98f;

/// What polygons of the same looks have in common.
struct ScanMaterial {
  const Surface *surface;
  const PrimitivePlace *place;
  const Finish *finish;  ///< null for none
  bool lit;              ///< sample by sample; else the vertices have their final colours
  bool see_through;      ///< samples may let through what is behind them
  const LightSet *lights;

  auto operator<=>(const ScanMaterial &) const = default;
};

/// Decides which of two polygons is in front where both are seen. What rounding can't tell apart,
/// like two polygons in one plane, stays in the order in which the polygons came.
struct DepthOrder {
  uint64_t rank;
  float tolerance;

  /// How much farther away the polygon may be than the other one, and still be before it.
  float lead(const DepthOrder &other) const {
    const float margin = std::max(tolerance, other.tolerance);
    return rank < other.rank ? margin : -margin;
  }
  bool is_before(float depth, const DepthOrder &other, float other_depth) const {
    return depth - other_depth < lead(other);
  }
};

/// A polygon's plane as the image shows it. Depths are smaller where it is nearer, and linear in
/// the image: z, or with perspective -1/z.
struct alignas(64) ScanPolygon {  // of a cache line
  double depth, depth_per_column, depth_per_row;
  DepthOrder order;
  uint32_t material;
  uint32_t first_vertex, end_vertex;
  uint32_t holes : 31;  ///< how many of the next entries are holes of it
  uint32_t shows_back : 1;

  double depth_at(double x, double y) const {
    return depth + x * depth_per_column + y * depth_per_row;
  }
};

/// Takes places in the image, in samples, back to the lines of sight of eye space: to points at the
/// depth 1, or at any without perspective.
struct SightLines {
  double x, x_per_column, y, y_per_row;

  SightLines(const View &view, int columns, int rows);
};

class ScanSpans {
 public:
  /// The size of the image in samples.
  ScanSpans(RenderPass &pass, int columns, int rows);

  /// Adds a polygon, or a hole to the one before. `order` comes first in deciding which of two
  /// polygons in one plane is seen.
  void add(const ScreenPolygon &polygon, uint32_t order);

  /// The spans of a row from left to right, until the next call. Rows are asked for from the top
  /// down; polygons that come in between begin at the next one.
  std::span<const ScanSpan> at(int row);

  /// False when nothing shows from the last row that was asked for down to this one.
  bool show_down_to(int row) const;

  const ScanPolygon &polygon(const ScanSpan &span) const { return polygons_[span.polygon]; }
  const ScanPolygon &polygon(uint32_t i) const { return polygons_[i]; }
  const ScanVertex &vertex(uint32_t i) const { return vertices_[i]; }
  /// Only of vertices whose material reads it.
  const ScanImage &image(uint32_t vertex) const { return images_[vertex]; }
  /// Only of vertices whose material has bumps.
  const ScanTangents &tangents(uint32_t vertex) const { return tangents_[vertex]; }
  const ScanMaterial &material(uint32_t i) const { return materials_[i]; }

  int columns() const { return columns_; }
  int rows() const { return rows_; }
  const SightLines &sight() const { return sight_; }

  // For the statistics of the pass.
  int polygon_count = 0, vertex_count = 0, edge_count = 0, most_spans = 0;

 private:
  /// An edge of the polygon that is being cut.
  struct CutEdge {
    ScanEdge line;
    int first_row, last_row;           ///< from the top
    const CutEdge *partner = nullptr;  ///< the right edge of the last trapezoid that it begins
    size_t trapezoid = 0;
  };
  struct Trapezoid {
    ScanSpan span;
    int first_row;
    uint32_t next;  ///< of those that begin on the same row, or are free
  };

  int add_vertices(const ScreenPolygon &polygon);
  void add_hole(const QvPipePoly &poly, uint32_t first_vertex, int highest_row);
  void add_images(const ScreenPolygon &polygon);
  void add_tangents(const QvPipePoly &poly);
  void add_plane(const ScreenPolygon &polygon, uint32_t order, int highest_row);
  uint32_t material_of(const ScreenPolygon &polygon);

  void cut(uint32_t polygon);
  void cover(CutEdge &left, const CutEdge &right, uint32_t polygon, int first_row, int last_row);
  void begin_spans(int row);
  void fetch_polygons(int row);
  void wait(const Trapezoid &trapezoid);

  const View &view_;
  PassLights &lights_;
  const int columns_, rows_;
  const SightLines sight_;

  vec<ScanPolygon> polygons_;
  vec<ScanVertex> vertices_;
  vec<ScanImage> images_;       ///< of the vertices, up to the last that has one
  vec<ScanTangents> tangents_;  ///< likewise
  vec<float> x_;                ///< of the vertices, in units of samples
  vec<ScanMaterial> materials_;
  std::map<ScanMaterial, uint32_t> material_numbers_;  ///< by first appearance
  uint32_t last_polygon_;                              ///< to which holes belong
  int last_begins_ = 0;                                ///< the row on which that one begins

  int row_;                          ///< the last one asked for
  std::span<const ScanSpan> spans_;  ///< its own
  vec<ScanSpan> beginning_;
  vec<const ScanSpan *> order_;  ///< of these, from left to right
  vec<ScanSpan> lists_[2];       ///< the last row's is read for the next one
  int list_in_use_ = 0;

  // What begins on the rows to come: polygons, and trapezoids of polygons that have begun.
  struct Row {
    uint32_t polygons, trapezoids;
  };
  vec<Row> coming_;
  vec<uint32_t> next_polygons_;  ///< of each polygon: the next that begins on the same row
  vec<uint32_t> fetched_;        ///< those of the row that has been come to
  vec<Trapezoid> trapezoids_;
  uint32_t free_trapezoid_;

  // Of the polygon that is being cut.
  vec<CutEdge> edges_;
  vec<CutEdge *> crossed_;  ///< those that cross the rows being cut
  vec<Trapezoid> cuts_;
};

}  // namespace qv
