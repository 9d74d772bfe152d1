// Cuts polygons with dents and holes into triangles, for methods that fill convex ones only.
#pragma once

#include "geometry/polygon_sink.h"
#include "geometry/tessellator.h"

namespace qv {

class PolygonCutter {
 public:
  /// True for a polygon that is to be cut, and for each of its contours.
  static bool applies_to(const QvPipePoly &poly);

  /// Takes a contour over. True with the last one: then the polygon has been cut.
  bool add(const QvPipePoly &contour);
  /// True while the next hole is to come.
  bool waits() const { return waits_; }

  size_t num_triangles() const { return triangles_.size(); }
  size_t num_contours() const { return contours_.size(); }
  // Polygons of their own, each valid until the next one. Where the outline has one value for all
  // of its vertices, they have that.
  QvPipePoly triangle(size_t number);
  QvPipePoly contour(size_t number);

  const QvPoint &first_vertex() const { return arrays_.vertices.front(); }

 private:
  struct Contour {
    size_t first, end;  ///< of its vertices
  };

  void append(const QvPipePoly &contour);
  void cut();
  template <class VertexAt>
  QvPipePoly part(int size, VertexAt vertex_at);

  QvPipePoly whole_ = {};  ///< the outline
  QdVector normal_ = {};
  bool waits_ = false;  ///< for the next hole
  PolygonArrays arrays_, part_;
  vec<Contour> contours_;
  vec<Triangle> triangles_;
  vec<Crossing> crossings_;
};

}  // namespace qv
