/*
 * Tells whether an instance wears a given surface and, where its polygons have a common direction,
 * the mean plane of those that do. find_wearing() feeds the primitives to a Search in their order,
 * which matters because a surface switch holds for the primitives behind it. Search adds up points
 * and normals, and result() makes the mean of them.
 */
#include "render/map_wearers.h"

#include "geometry/mesh.h"
#include "geometry/user_primitive.h"

namespace qv {
namespace {

class Search {
 public:
  Search(const Surface &inherited, const Surface &surface)
      : inherited_(inherited), current_(&inherited), wanted_(surface) {}

  void look_at(Primitive &primitive) {
    // Surfaces are compared by address, so another surface of the same name does not count.
    const bool is_current = current_ == &wanted_;
    switch (primitive.kind) {
      case tok::SURFACE:
        if (const auto &next = static_cast<const SurfaceSwitch &>(primitive).surface) {
          current_ = next.get();
        }
        break;
      case tok::INDEXEDPOLYGONS:
        look_at(static_cast<const IndexedPolygons &>(primitive).mesh, primitive.matrix);
        break;
      case tok::USERDEFINED: {
        bool has_others = false;
        const auto plane =
            query_user_primitive(static_cast<UserPrimitive &>(primitive), wanted_, has_others);
        if (plane) add({plane->point, plane->normal}, primitive.matrix);
        found_ |= plane || (is_current && !has_others);
        break;
      }
      default:
        found_ |= is_current;
    }
  }

  Wearing result() const {
    // The surface may be worn without any plane, as by primitives that take the default case. This
    // also avoids dividing by 0.
    if (planes_ == 0) return {found_, {}};
    const float share = 1.0f / static_cast<float>(planes_);
    MirrorPlane plane = {point_ * share, normal_ * share};
    // The sides of a closed body have no common direction.
    constexpr float kLeastCommon = 0.01f;
    // Normals {0, 0, 1} and {0, 0, -1} cancel out, so the surface is worn but has no plane. The
    // negated test also turns away a NaN.
    if (!(dot(plane.normal, plane.normal) > kLeastCommon * kLeastCommon)) return {true, {}};
    vector_normalize_length(plane.normal);
    return {true, plane};
  }

 private:
  void look_at(const Mesh &mesh, const std::optional<QdMatrix> &matrix) {
    // A polygon with no surface of its own keeps that of the polygon before it. The choice is
    // local, so the next mesh starts from the current surface again.
    const Surface *surface = current_;
    for (const MeshPolygon polygon : mesh.polygons()) {
      if (!mesh.surfaces.empty() && mesh.surfaces[polygon.number]) {
        surface = mesh.surfaces[polygon.number].get();
        if (surface->name == kInheritedSurface) surface = &inherited_;
      }
      if (surface != &wanted_) continue;
      // Set before the corners are checked: a polygon without a usable normal still wears the
      // surface, but adds no plane.
      found_ = true;
      const std::span<const int32_t> corners = mesh.corners(kVertices, polygon);
      QdVector normal;
      if (corners.size() < 3 || !make_indexed_normal(mesh, polygon, normal)) continue;
      add({mesh[kVertices].at(corners[0]), normal}, matrix);
    }
  }

  void add(const MirrorPlane &plane, const std::optional<QdMatrix> &matrix) {
    const MirrorPlane placed = matrix ? transform_plane(plane, *matrix) : plane;
    point_ = point_ + placed.point;
    normal_ = normal_ + placed.normal;
    ++planes_;
  }

  const Surface &inherited_;
  const Surface *current_;
  const Surface &wanted_;
  bool found_ = false;
  QdVector point_ = {}, normal_ = {};  ///< sums
  int planes_ = 0;
};

}  // namespace

Wearing find_wearing(const Instance &instance, const Surface &inherited, const Surface &surface) {
  Search search(inherited, surface);
  for (const auto &primitive : instance.master->primitives) search.look_at(*primitive);
  return search.result();
}

}  // namespace qv
