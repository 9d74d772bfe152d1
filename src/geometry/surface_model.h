// What a surface's rendering model makes of its polygons before they go on, in their own space.
#pragma once

#include <functional>
#include <vector>

#include "quivex/geometry.h"
#include "scene/surface.h"

namespace qv {

/// Hands a polygon on; false when it was dropped. What it points at is read only.
using SendPolygon = std::function<bool(QvPipePoly &)>;

/// Polygons drawn as a band along their edges, as what lies inside of it, or as both.
class OutlineModel {
 public:
  void apply(const RenderModel::Outline &model, const QvPipePoly &poly, const SendPolygon &send);

 private:
  std::vector<QvPoint> inset_;  ///< kept between polygons, so that none of them allocates
};

/// Polygons with depth: a back and sides are added to them.
class ExtrudeModel {
 public:
  void apply(const RenderModel::Extrude &model, QvPipePoly &poly, const SendPolygon &send);

 private:
  /// A contour of a polygon with holes. All of a face's contours must follow each other.
  struct Contour {
    QvPipePoly poly;
    std::vector<QvPoint> vertices, normals;
  };
  void keep(const QvPipePoly &contour);
  void find_back(std::span<const QvPoint> points, const QdVector &normal,
                 const RenderModel::Extrude &model);
  void send_back(const QvPipePoly &poly, QvRgba colour, const SendPolygon &send);
  void send_sides(const QvPipePoly &poly, QvRgba colour, const SendPolygon &send) const;

  std::vector<QvPoint> back_, face_, face_normals_;
  std::vector<Contour> contours_;  ///< of the polygon under way, if it has holes
  QdVector normal_ = {};           ///< of their plane
};

/// Both, as the surface in force asks for them.
class SurfaceModel {
 public:
  /// `outlines` off: only what changes the geometry.
  void choose(const Surface &surface, bool outlines);
  bool is_plain() const { return !outlines_ && !extrudes_; }
  void apply(QvPipePoly &poly, const SendPolygon &send);

 private:
  RenderModel model_;
  bool outlines_ = false, extrudes_ = false;
  OutlineModel outline_;
  ExtrudeModel extrude_;
};

}  // namespace qv
