// Small meshes for tests.
#pragma once

#include <map>
#include <vector>

#include "geometry/mesh_operations.h"

/// A mesh of polygons that are given by their vertex lists.
inline qv::Mesh make_mesh(std::vector<QdVector> vertices,
                          const std::vector<std::vector<int32_t>> &polygons) {
  qv::Mesh mesh;
  mesh[qv::kVertices].data.assign(vertices.begin(), vertices.end());
  for (const auto &corners : polygons) {
    mesh.sizes.push_back(static_cast<uint16_t>(corners.size()));
    for (const int32_t corner : corners) mesh[qv::kVertices].indices.push_back(corner);
  }
  qv::update_polygon_flags(mesh);
  return mesh;
}

/// A cube of side 1 whose six faces look outward.
inline qv::Mesh make_cube() {
  std::vector<QdVector> vertices;
  for (int i = 0; i < 8; ++i) {
    vertices.push_back({float(i & 1), float(i >> 1 & 1), float(i >> 2 & 1)});
  }
  return make_mesh(
      vertices,
      {{1, 3, 4, 2}, {5, 6, 8, 7}, {1, 2, 6, 5}, {3, 7, 8, 4}, {1, 5, 7, 3}, {2, 4, 8, 6}});
}

/// The lists of a channel, polygon by polygon.
inline std::vector<std::vector<int32_t>> lists(const qv::Mesh &mesh, qv::MeshChannelId id) {
  std::vector<std::vector<int32_t>> out;
  for (const qv::MeshPolygon polygon : mesh.polygons()) {
    const auto corners = mesh.corners(id, polygon);
    out.emplace_back(corners.begin(), corners.end());
  }
  return out;
}
using Lists = std::vector<std::vector<int32_t>>;
