/*
 * Grows, transforms, prints and assigns axis-aligned boxes. An absent optional stands for a box
 * without points; extend_box turns it into a real one at the first finite point, and unite builds
 * on that.
 */
#include "scene/bounding_box.h"

#include "core/output.h"
#include "core/report.h"
#include "scene/hierarchy.h"

namespace qv {

void extend_box(std::optional<BoundingBox> &box, const QdVector &point) {
  if (!is_finite(point)) return;  // what it belongs to is not drawn
  // Starts at the point itself; starting from zero would pull the origin into the box.
  if (!box) box = {point, point};
  box->include(point);
}

void unite(std::optional<BoundingBox> &target, const BoundingBox &source) {
  // Two opposite corners are enough, since both boxes lie along the same axes.
  extend_box(target, source.minimum);
  extend_box(target, source.maximum);
}

std::array<QvPoint, 8> bbox_to_corners(const BoundingBox &box) {
  const auto &[x0, y0, z0] = box.minimum;
  const auto &[x1, y1, z1] = box.maximum;
  return {{{x1, y1, z1, 1},
           {x0, y0, z0, 1},
           {x0, y1, z0, 1},
           {x1, y1, z0, 1},
           {x1, y0, z0, 1},
           {x0, y1, z1, 1},
           {x0, y0, z1, 1},
           {x1, y0, z1, 1}}};
}

void print_bounding_box(const std::optional<BoundingBox> &box) {
  if (!box) return;
  print_text("\t\t\tBounding box:\n\t\t\t\t");
  print_vector(box->minimum, false);
  print_text(" to ");
  print_vector(box->maximum, true);
}

BoundingBox transform_box(const BoundingBox &box, const QdMatrix &m) {
  auto corners = bbox_to_corners(box);
  transform_points(corners, m);
  // Starts from a transformed corner, and all eight are needed: turning a unit square by 45
  // degrees puts its minimum and maximum corners both at x = 0, while the other two reach about
  // -0.71 and 0.71.
  BoundingBox out = {xyz(corners[0]), xyz(corners[0])};
  for (const QvPoint &corner : corners) out.include(xyz(corner));
  return out;
}

bool set_object_box(std::string_view object_name, const QdVector &minimum,
                    const QdVector &maximum) {
  Object *object = find_object(object_name);
  if (!object) return false;
  // Written as a negated test so that NaN is refused too. Equal values pass, which allows flat
  // boxes.
  if (!(minimum.x <= maximum.x && minimum.y <= maximum.y && minimum.z <= maximum.z)) {
    report(Severity::error, "ERR_BB_MIN_MAX", "set_object_bb()");
    return false;
  }
  object->bounding_box = {minimum, maximum};
  return true;
}

}  // namespace qv
