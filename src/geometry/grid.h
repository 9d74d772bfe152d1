// Surfaces that are sampled row by row: the polygons between two rows go to a sink.
//
//   GridRows rows(length);
//   for (int i = 0; i <= steps; ++i) {
//     for (...) rows.current[j] = {...};
//     if (i > 0) {
//       for (...) emit_cell(sink, rows.previous[j], rows.previous[j + 1],
//                                rows.current[j + 1], rows.current[j]);
//     }
//     rows.advance();
//   }
#pragma once

#include <initializer_list>

#include "core/memory.h"
#include "geometry/polygon_sink.h"

namespace qv {

/// A point of a surface with all that a sink may want to know there.
struct GridSample {
  QdVector position = {}, normal = {};
  QdVector uv = {};
  QdVector tangent_u = {}, tangent_v = {};
  const QvRgba *colour = nullptr;  ///< null: that of the surface
};

struct GridRows {
  explicit GridRows(size_t length)
      : samples(2 * length), previous(samples.data()), current(previous + length) {}
  GridRows(const GridRows &) = delete;

  void advance() { std::swap(previous, current); }

  vec<GridSample> samples;
  GridSample *previous, *current;
};

/// The corners of a polygon, counter-clockwise as seen from outside.
using Corners = std::initializer_list<const GridSample *>;

/// A piece of a curved surface: each corner has its normal. A sink that does not want them gets the
/// bare polygon, without texture, in the colour of its third corner.
void emit_surface(PolygonSink &sink, Corners corners);
/// A flat end of such a surface, which takes solid textures only.
void emit_end(PolygonSink &sink, Corners corners);
/// The quadrilateral of four samples, or two triangles.
void emit_cell(PolygonSink &sink, const GridSample &a, const GridSample &b, const GridSample &c,
               const GridSample &d, bool triangles = false);

/// A flat face that takes images and solid textures. Without a normal its own is found.
void emit_face(PolygonSink &sink, Corners corners, const QdVector *normal = nullptr);

/// A flat cut through a solid, which takes solid textures only.
void emit_cut(PolygonSink &sink, Corners corners, const QdVector *normal = nullptr,
              bool tangents = false);

/// The point at an angle on the unit circle. Exact at quarter turns, so that full sweeps close.
struct CirclePoint {
  explicit CirclePoint(double degrees);
  float cosine, sine;
};

/// The directions around an axis, a unit vector.
class SweepFrame {
 public:
  explicit SweepFrame(const QdVector &axis);

  struct Directions {
    QdVector outward;  ///< straight away from the axis
    QdVector onward;   ///< along the turn, which is right-handed
  };
  Directions at(double degrees) const;

 private:
  QdVector start_, side_;
};

}  // namespace qv
