// Where primitives send their polygons: into a picture, to the host, into a mesh. A primitive fills
// the sink's arrays with one polygon after the other:
//
//   PolygonArrays &arrays = sink.reserve(4);
//   arrays.vertices[0] = ...;
//   QvPipePoly poly = sink.new_polygon(4);
//   sink.send(poly);
//
// A new sink derives from PolygonSink, sets wants_ and takes the polygons in polygon(). The caller
// of a primitive's render() gives it its surface with set_surface() before.
#pragma once

#include "core/memory.h"
#include "geometry/surface_model.h"
#include "quivex/geometry.h"
#include "scene/hierarchy.h"

namespace qv {

struct Mesh;

// What lies between two vertices, at part t of the way.
inline QvPoint between(const QvPoint &p, const QvPoint &q, float t) {
  return {p.x + t * (q.x - p.x), p.y + t * (q.y - p.y), p.z + t * (q.z - p.z), 1};
}
inline QvRgba between(const QvRgba &p, const QvRgba &q, float t) {
  return {p.r + t * (q.r - p.r), p.g + t * (q.g - p.g), p.b + t * (q.b - p.b),
          p.a + t * (q.a - p.a)};
}
inline QdVector between(const QdVector &p, const QdVector &q, float t) {
  return p + (q - p) * t;
}

/// One element per vertex. They only grow, and growing loses their contents.
struct PolygonArrays {
  vec<QvPoint> vertices;
  vec<QvPoint> normals;
  vec<QvRgba> colours;
  vec<QdVector> texcoords;
  vec<QvPoint> tangents_u, tangents_v;

  void reserve(int count) {
    if (vertices.size() < static_cast<size_t>(count)) grow(count);
  }
  /// Points a polygon at the arrays.
  void attach(QvPipePoly &poly) {
    poly.vertices = vertices.data();
    poly.normals = normals.data();
    poly.colours = colours.data();
    poly.texcoords = texcoords.data();
    poly.tangents_u = tangents_u.data();
    poly.tangents_v = tangents_v.data();
  }

 private:
  void grow(int count);
};

/// What a sink makes use of. Primitives may leave out the rest.
struct PolygonWants {
  bool vertex_attributes = false;  ///< normals and colours
  bool uv = false;
  bool tangents = false;
  bool opacities = false;        ///< of single vertices
  bool lines = false;            ///< also polygons of two vertices
  bool surfaces = true;          ///< those that single polygons name
  bool smoothing = true;         ///< normals that a host lets the library work out
  bool picked_only = false;      ///< nothing but the picked polygons of meshes
  bool as_defined = false;       ///< polygons are collected, with no values but their own
  QvRgba colour = {1, 1, 1, 1};  ///< of the surface in force, for polygons without one
};

class PolygonSink {
 public:
  PolygonSink() = default;
  virtual ~PolygonSink() = default;
  PolygonSink(const PolygonSink &) = delete;
  PolygonSink &operator=(const PolygonSink &) = delete;

  const PolygonWants &wants() const { return wants_; }

  /// Makes room for a polygon of that many vertices in all arrays.
  PolygonArrays &reserve(int vertices);
  /// A closed polygon of the arrays' first vertices, with no normals, colours or texture yet.
  QvPipePoly new_polygon(int vertices);
  /// False when the polygon was dropped: culled, clipped away or seen edge-on. Then its holes need
  /// not be sent. What it points at is read only.
  bool send(QvPipePoly &poly);
  /// Takes a whole mesh at once. False: its polygons are to be sent one by one.
  virtual bool mesh(const Mesh &) { return false; }

  /// Puts a surface in force for the polygons that follow.
  void set_surface(Surface &surface);
  /// Null for none.
  Surface *surface() const { return surface_; }
  /// The surface of polygons that inherit theirs.
  virtual Surface &inherited_surface() const;

  /// Whose polygons they are, for reports.
  virtual const char *instance_name() const { return "none"; }

 protected:
  virtual bool polygon(QvPipePoly &poly) = 0;
  /// Another surface is in force, and its colour in wants_.
  virtual void surface_changed() {}
  /// True when the surface in force makes other polygons of those that are sent.
  bool changes_polygons() const { return !model_.is_plain(); }

  PolygonWants wants_;
  PolygonArrays arrays_;
  bool instance_selected_ = false;
  int polygons_between_polls_ = 500;  ///< the host is asked now and then whether to go on

 private:
  Surface *surface_ = nullptr;
  SurfaceModel model_;
  int polygons_ = 0;  ///< since the host was asked
};

/// What sinks want that collect polygons without drawing them, for the current scene.
PolygonWants collecting_wants(bool texture_coordinates, bool tangents);

}  // namespace qv
