#include <limits>

#include "geometry/mesh.h"

namespace qv {
namespace {

/// Where the vertices lie as seen along a ray: left, right, below or above it, as bits. A polygon
/// whose vertices share one is missed, which is cheaper to know than where its plane is met.
vec<uint8_t> sides_of_ray(const vec<QdVector> &vertices, const QdVector &origin,
                          const QdVector &direction) {
  const QdVector axis = std::abs(direction.x) < 0.6f ? QdVector{1, 0, 0} : QdVector{0, 1, 0};
  QdVector right = cross(direction, axis);
  vector_normalize_length(right);
  const QdVector up = cross(right, direction);
  const float origin_size = std::abs(origin.x) + std::abs(origin.y) + std::abs(origin.z);
  vec<uint8_t> sides(vertices.size());
  for (size_t i = 0; i < vertices.size(); ++i) {
    const QdVector &vertex = vertices[i];
    const QdVector way = vertex - origin;
    const float u = dot(way, right), v = dot(way, up);
    // Rounding must not separate what touches.
    const float margin =
        1e-5f * (std::abs(vertex.x) + std::abs(vertex.y) + std::abs(vertex.z) + origin_size);
    sides[i] = static_cast<uint8_t>((u < -margin) | (u > margin) << 1 | (v < -margin) << 2 |
                                    (v > margin) << 3);
  }
  return sides;
}

}  // namespace

int32_t mesh_ray_hit(const Mesh &mesh, const QdVector &origin, const QdVector &direction,
                     QdVector &hit, float &distance) {
  const MeshChannel &vertices = mesh[kVertices];
  float nearest = std::numeric_limits<float>::max();
  int32_t found = 0;
  vec<QdVector> points;
  const vec<uint8_t> sides = sides_of_ray(vertices.data, origin, direction);
  const auto is_aside = [&](std::span<const int32_t> corners) {
    unsigned shared = ~0u;
    for (const int32_t corner : corners) {
      if (!shared) break;
      if (corner != kHoleMarker) shared &= sides[corner - 1];
    }
    return shared != 0;
  };
  for (const MeshPolygon polygon : mesh.polygons()) {
    const std::span<const int32_t> corners = mesh.corners(kVertices, polygon);
    QdVector normal;
    if (polygon.size < 3 || is_aside(corners) || !make_indexed_normal(mesh, polygon, normal)) {
      continue;
    }
    // Inside is what lies in an odd number of contours.
    bool inside = false;
    float reach = 0;
    QdVector place;
    for_each_contour(corners, [&](const Contour &contour) {
      points.clear();
      for (const int32_t corner : corners.subspan(contour.first, contour.size)) {
        points.push_back(vertices.at(corner));
      }
      float any = std::numeric_limits<float>::max();
      if (!intersect_polygon(points, normal, origin, direction, any, place)) return;
      inside = !inside;
      reach = any;
    });
    if (!inside || reach >= nearest) continue;
    nearest = distance = reach;
    hit = place;
    found = polygon.number + 1;
  }
  return found;
}

}  // namespace qv
