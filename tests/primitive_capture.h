// The polygons of a primitive, as its renderer hands them to the pipeline.
#pragma once

#include <vector>

#include "geometry/pipeline.h"

struct CapturedPolygon {
  std::vector<QvPoint> vertices, normals;
  std::vector<QvRgba> colours;
  std::vector<QdVector> texcoords;
  std::vector<QvPoint> tangents_u, tangents_v;
  bool has_plane_normal = false;
  QdVector plane_normal = {};
};

inline void capture_polygon(QvSendPolyRecord *record) {
  const QvPipePoly &poly = *record->polygon;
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
  reinterpret_cast<std::vector<CapturedPolygon> *>(record->user1)->push_back(out);
}

inline std::vector<CapturedPolygon> capture(qv::QvPrimitiveEntry &primitive, bool texture = true,
                                            bool tangents = true) {
  std::vector<CapturedPolygon> polygons;
  const intptr_t user[4] = {reinterpret_cast<intptr_t>(&polygons)};
  qv::Send_Primitive_PolyData_To_Host(primitive, capture_polygon, user, texture, tangents);
  return polygons;
}
