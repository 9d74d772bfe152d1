// Axis-aligned bounding boxes.
#pragma once

#include <array>
#include <cfloat>
#include <optional>

#include "core/maths.h"

namespace qv {

struct BoundingBox {
  QdVector minimum, maximum;

  void include(const QdVector &p) {
    if (p.x < minimum.x) minimum.x = p.x;
    if (p.y < minimum.y) minimum.y = p.y;
    if (p.z < minimum.z) minimum.z = p.z;
    if (p.x > maximum.x) maximum.x = p.x;
    if (p.y > maximum.y) maximum.y = p.y;
    if (p.z > maximum.z) maximum.z = p.z;
  }
  /// Grows by its own extent on every side.
  void enlarge() {
    const QdVector extent = maximum - minimum;
    minimum = minimum - extent;
    maximum = maximum + extent;
  }
};

/// The box of which two opposite corners are given, in any order.
inline BoundingBox box_between(const QdVector &a, const QdVector &b) {
  BoundingBox box = {a, a};
  box.include(b);
  return box;
}

/// What hosts receive as the minimum of an absent box; the maximum is its negative.
inline constexpr QdVector kNoBoxMinimum = {-FLT_MAX, -FLT_MAX, -FLT_MAX};

/// Grows the box by a point; an absent box becomes the point.
void extend_box(std::optional<BoundingBox> &box, const QdVector &point);
void unite(std::optional<BoundingBox> &target, const BoundingBox &source);

std::array<QvPoint, 8> bbox_to_corners(const BoundingBox &box);
/// Prints "Bounding box:" and the corners, indented; nothing for an absent box.
void print_bounding_box(const std::optional<BoundingBox> &box);
/// The axis-aligned box around the transformed corners.
BoundingBox transform_box(const BoundingBox &box, const QdMatrix &m);

/// Sets an object's box; false after a report when a minimum exceeds its maximum.
bool set_object_box(std::string_view object_name, const QdVector &minimum, const QdVector &maximum);

}  // namespace qv
