#include <limits>

#include "geometry/mesh.h"

namespace qv {

int32_t mesh_ray_hit(const Mesh &mesh, const QdVector &origin, const QdVector &direction,
                     QdVector &hit, float &distance) {
  constexpr float kFarthest = 1e7f;
  const MeshChannel &vertices = mesh[kVertices];
  float nearest = kFarthest;
  int32_t found = 0;
  vec<QdVector> points;
  for (const MeshPolygon polygon : mesh.polygons()) {
    QdVector normal;
    if (polygon.size < 3 || !make_indexed_normal(mesh, polygon, normal)) continue;
    const std::span<const int32_t> corners = mesh.corners(kVertices, polygon);
    const auto meets = [&](const Contour &contour, float &reach, QdVector &place) {
      points.clear();
      for (const int32_t corner : corners.subspan(contour.first, contour.size)) {
        points.push_back(vertices.at(corner));
      }
      return intersect_polygon(points, normal, origin, direction, reach, place);
    };

    float reach = nearest;
    QdVector place;
    if (!meets(outer_contour(corners), reach, place) || reach >= nearest) continue;
    bool in_hole = false;
    for_each_contour(corners, [&](const Contour &contour) {
      // Rounding may put a hole a little behind its outline.
      float any = std::numeric_limits<float>::max();
      QdVector ignored;
      if (contour.first > 0 && !in_hole) in_hole = meets(contour, any, ignored);
    });
    if (in_hole) continue;
    nearest = distance = reach;
    hit = place;
    found = polygon.number + 1;
  }
  return found;
}

}  // namespace qv
