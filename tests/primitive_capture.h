// The polygons of a primitive, as it sends them.
#pragma once

#include <vector>

#include "geometry/polygon_sink.h"

struct CapturedPolygon {
  std::vector<QvPoint> vertices, normals;
  std::vector<QvRgba> colours;
  std::vector<QdVector> texcoords;
  std::vector<QvPoint> tangents_u, tangents_v;
  bool has_plane_normal = false;
  QdVector plane_normal = {};
};

// Stands in for the pipeline at the end of a primitive's render() and keeps everything it is sent.
class CapturingSink : public qv::PolygonSink {
 public:
  explicit CapturingSink(const qv::PolygonWants &wants) { wants_ = wants; }
  std::vector<CapturedPolygon> polygons;

 private:
  // Copies the arrays, so the captures outlive the sender's. Normals and colours go by their own
  // counts, which may differ from the number of corners, whereas texture coordinates and tangents
  // come one per corner and are read only if flagged.
  bool polygon(QvPipePoly &poly) override {
    const int n = poly.num_vertices;
    CapturedPolygon out;
    out.vertices.assign(poly.vertices, poly.vertices + n);
    out.normals.assign(poly.normals, poly.normals + poly.num_normals);
    out.colours.assign(poly.colours, poly.colours + poly.num_colours);
    if (poly.has_uv) out.texcoords.assign(poly.texcoords, poly.texcoords + n);
    if (poly.has_tangents) {
      out.tangents_u.assign(poly.tangents_u, poly.tangents_u + n);
      out.tangents_v.assign(poly.tangents_v, poly.tangents_v + n);
    }
    out.has_plane_normal = poly.plane_normal;
    if (poly.plane_normal) out.plane_normal = *poly.plane_normal;
    polygons.push_back(out);
    return true;
  }
};

// Asks for texture coordinates and tangents unless told otherwise, as the direction checks need
// both.
inline std::vector<CapturedPolygon> capture(qv::Primitive &primitive, bool texture = true,
                                            bool tangents = true) {
  CapturingSink sink(qv::collecting_wants(texture, tangents));
  primitive.render(sink);
  return sink.polygons;
}
