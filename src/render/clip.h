// Clipping against the view volume, in eye space.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "geometry/polygon_sink.h"
#include "render/view.h"

namespace qv {

enum class Inside { outside, partly, wholly };

/// The planes that a polygon reaches beyond, as bits.
struct CrossedPlanes {
  unsigned planes = 0;
  bool outside = false;  ///< wholly beyond one of them
};

class ViewVolume {
 public:
  /// For a window of that size at a distance from the eye.
  void set_window(bool perspective, float distance, float width, float height, float hither,
                  float yon);
  void set_window(const Camera::Settings &camera, const ImageSize &image);
  /// What lies beside a part of the window is outside as well. Where polygons are not cut there,
  /// they show the same in that part as in the whole. To be called last.
  void look_at(const WindowPart &part, bool cuts);
  /// Also cuts off what stands before a mirror of the world, where the eye is. To be called after
  /// set_window.
  void add_mirror(const MirrorPlane &mirror, const View &view);

  /// Partly may also mean outside.
  Inside place_of(const BoundingBox &box, const QdMatrix &to_eye) const;
  CrossedPlanes crossed_planes(std::span<const QvPoint> points) const;

  /// Clips a polygon against those planes, with all that it has for each vertex. Its arrays then
  /// are this object's, until the next polygon. False when nothing is left.
  bool clip(QvPipePoly &poly, unsigned planes);
  /// Clips positions only. True when no plane cut the polygon.
  bool clip(std::vector<QvPoint> &polygon);

  /// What lies at a x + b y + c z + d >= 0 stays.
  struct Plane {
    float a, b, c, d;
    float at(const QvPoint &p) const { return a * p.x + b * p.y + c * p.z + d; }
  };

 private:
  unsigned planes_beyond(const QvPoint &p) const;
  std::array<Plane, 4> sides_of(const WindowPart &part) const;

  /// Left, right, bottom, top, near and far, the mirror, and the sides of the part looked at.
  std::array<Plane, 11> planes_ = {};
  int count_ = 6, cutting_ = 6;
  bool perspective_ = true;
  float distance_ = 1;        ///< of the window
  PolygonArrays clipped_[2];  ///< a polygon goes to and fro between them, plane by plane
};

}  // namespace qv
