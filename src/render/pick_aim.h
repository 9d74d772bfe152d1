// What a pick aims with: a ray, or a window in the view of a camera.
#pragma once

#include <optional>
#include <span>

#include "geometry/mesh.h"
#include "render/clip.h"

namespace qv {

struct BoxHit;

/// A ray in the world.
class PickRay {
 public:
  QdVector origin = {}, direction = {};  ///< unit length

  /// The ray as it runs in the space of an instance or a primitive.
  struct Local {
    QdVector origin, direction;
    float scale;  ///< units there for one of the world
  };
  /// Nothing for a space that is squeezed flat.
  std::optional<Local> into(const QdMatrix &to_world) const;

  /// Where the ray meets a box; nothing when it misses, or when the box lies farther away than
  /// `farthest` altogether.
  std::optional<BoxHit> meet(const BoundingBox &box, const QdMatrix &to_world,
                             float farthest) const;

 private:
  bool may_meet(const BoundingBox &box, const QdMatrix &to_world, float farthest) const;
};

struct BoxHit {
  PickRay::Local ray;  ///< in the box's space
  float distance;      ///< in the world
};

struct PolygonHit {
  int32_t number;  ///< of the polygon, from 0
  float distance;  ///< in the world
};
/// The polygon that a ray meets first.
std::optional<PolygonHit> first_polygon(const Mesh &mesh, const PickRay::Local &ray);

/// Where a ray meets the polygons that a primitive sends, in the world.
struct SurfaceHit {
  bool has_polygons;
  std::optional<float> distance;
};
SurfaceHit meet_polygons(Primitive &primitive, const PickRay::Local &ray);

/// A window that a camera shows, with the volume behind it.
class PickWindow {
 public:
  /// A part of the picture from x0, y0 to x1, y1, as fractions of its size. False after a report
  /// when the camera sees nothing.
  bool look_through(const Camera &camera, float image_aspect, std::span<const float, 4> corners);

  /// True when the window is too thin to hold anything.
  bool is_point() const { return is_point_; }
  /// True when it lies beside all that the camera shows.
  bool is_beside_view() const { return is_beside_view_; }
  /// The ray from the eye through the window's centre.
  PickRay centre_ray() const;

  Inside place_of(const BoundingBox &box, const QdMatrix &to_world);
  /// Calls use(number) for the polygons that lie in the window, or with `wholly` those that lie in
  /// it altogether.
  void for_each_polygon(const Mesh &mesh, const QdMatrix &to_world, bool wholly,
                        const std::function<void(int32_t)> &use);

 private:
  /// Clips the polygon.
  bool reaches_in(std::vector<QvPoint> &polygon);

  View view_;
  ViewVolume volume_;
  bool perspective_ = true;
  QdVector centre_ = {};  ///< in eye space
  bool is_point_ = true, is_beside_view_ = false;
  std::vector<QvPoint> polygon_, points_;  // scratch
  std::vector<unsigned> beyond_;
};

}  // namespace qv
