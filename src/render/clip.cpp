/*
 * Cuts polygons down to a convex volume bounded by planes in eye space, and sorts boxes and point
 * sets into inside, crossing or outside. set_window lays down the first six planes, then a mirror
 * and a part of the window may append theirs, in that order, because each step builds on the count
 * the former one left. A polygon is first tested with crossed_planes, and the bits found there
 * tell clip which planes to cut with. Each cut reads one set of arrays and writes the other.
 */
#include "render/clip.h"

namespace qv {
namespace {

using Plane = ViewVolume::Plane;

/// One plane's cut through a polygon.
class PlaneCut {
 public:
  // More than one normal or colour means one for each vertex, to be carried through the cut; a
  // single one is shared by the whole polygon.
  PlaneCut(const QvPipePoly &from, const Plane &plane, PolygonArrays &to)
      : from_(from),
        plane_(plane),
        to_(to),
        normals_(from.num_normals > 1),
        colours_(from.num_colours > 1) {}

  /// The number of vertices that are left.
  int run() {
    // A closed polygon starts with the edge from its last vertex to its first. An open line has no
    // such edge, so its first vertex is tested by itself.
    int previous = from_.closed ? from_.num_vertices - 1 : 0;
    float d_previous = plane_.at(from_.vertices[previous]);
    if (!from_.closed && d_previous >= 0) add_vertex(0);
    for (int current = from_.closed ? 0 : 1; current < from_.num_vertices; ++current) {
      const float d_current = plane_.at(from_.vertices[current]);
      const bool stays = d_current >= 0;
      // The crossing goes in before the current vertex, which keeps the output in order along the
      // outline.
      if (stays != (d_previous >= 0)) add_crossing(previous, d_previous, current, d_current);
      if (stays) add_vertex(current);
      previous = current;
      d_previous = d_current;
    }
    if (!normals_ && from_.num_normals) to_.normals[0] = from_.normals[0];
    if (!colours_ && from_.num_colours) to_.colours[0] = from_.colours[0];
    return count_;
  }

 private:
  void add_vertex(int i) {
    to_.vertices[count_] = from_.vertices[i];
    if (normals_) to_.normals[count_] = from_.normals[i];
    if (colours_) to_.colours[count_] = from_.colours[i];
    if (from_.has_uv) to_.texcoords[count_] = from_.texcoords[i];
    if (from_.has_tangents) {
      to_.tangents_u[count_] = from_.tangents_u[i];
      to_.tangents_v[count_] = from_.tangents_v[i];
    }
    ++count_;
  }

  void add_crossing(int p, float dp, int c, float dc) {
    // One distance is negative and the other is not, so the divisor is never zero. Distances of -1
    // and 3 give t = 0.25, a quarter of the way from p to c.
    const float t = dp / (dp - dc);
    const int farther = std::abs(dp) > std::abs(dc) ? p : c;
    constexpr float kCancelled = 0.001f;
    const auto direction = [&](const QvPoint *directions) {
      QdVector v = xyz(between(directions[p], directions[c], t));
      // Opposite directions such as (0, 0, 1) and (0, 0, -1) cancel halfway and leave nothing to
      // normalize, so one end's direction is taken as it is.
      return vector_normalize_length(v) < kCancelled ? directions[farther] : vector_to_point(v);
    };
    to_.vertices[count_] = between(from_.vertices[p], from_.vertices[c], t);
    if (normals_) to_.normals[count_] = direction(from_.normals);
    if (colours_) to_.colours[count_] = between(from_.colours[p], from_.colours[c], t);
    if (from_.has_uv) to_.texcoords[count_] = between(from_.texcoords[p], from_.texcoords[c], t);
    if (from_.has_tangents) {
      to_.tangents_u[count_] = direction(from_.tangents_u);
      to_.tangents_v[count_] = direction(from_.tangents_v);
    }
    ++count_;
  }

  const QvPipePoly &from_;
  const Plane &plane_;
  PolygonArrays &to_;
  const bool normals_, colours_;
  int count_ = 0;
};

}  // namespace

void ViewVolume::set_window(const Camera::Settings &camera, const ImageSize &image) {
  set_window(camera.projection == tok::PERSPECTIVE, camera.window_distance,
             camera.window_width * image.x_scale, camera.window_height * image.y_scale,
             camera.hither, camera.yon);
}

void ViewVolume::set_window(bool perspective, float distance, float width, float height,
                            float hither, float yon) {
  perspective_ = perspective;
  distance_ = distance;
  std::ranges::copy(sides_of({-width / 2, -height / 2, width / 2, height / 2}), planes_.begin());
  // Near keeps z >= hither and far keeps z <= yon, as the eye looks along positive z.
  planes_[4] = {0, 0, 1, -hither};
  planes_[5] = {0, 0, -1, yon};
  // This also drops a mirror or window part left from an earlier view.
  count_ = cutting_ = 6;
}

std::array<ViewVolume::Plane, 4> ViewVolume::sides_of(const WindowPart &part) const {
  const auto &[left, bottom, right, top] = part;
  const float d = distance_;
  // A point is seen at x d / z in the window, and x d / z >= left becomes d x - left z >= 0
  // without a division. With d = 2 and left = -1, the limit at z = 4 is x = -2.
  if (perspective_) {
    return {{{d, 0, -left, 0}, {-d, 0, right, 0}, {0, d, -bottom, 0}, {0, -d, top, 0}}};
  }
  return {{{1, 0, 0, -left}, {-1, 0, 0, right}, {0, 1, 0, -bottom}, {0, -1, 0, top}}};
}

void ViewVolume::look_at(const WindowPart &part, bool cuts) {
  // The four sides go behind the planes that cut, at 6 or, with a mirror, at 7, where they just
  // fill the array of 11. After a call that cuts, set_window must come before the next one, or the
  // sides would run past the end.
  std::ranges::copy(sides_of(part), planes_.begin() + cutting_);
  count_ = cutting_ + 4;
  // Without this the sides still serve to reject what lies wholly beside the part, but
  // crossed_planes masks them out and nothing is cut there.
  if (cuts) cutting_ = count_;
}

void ViewVolume::add_mirror(const MirrorPlane &mirror, const View &view) {
  const QdVector point = transform_position(mirror.point, view.world_to_eye);
  // A normal goes from world to eye space by way of the opposite matrix, unlike the point above.
  QdVector normal = transform_vector(mirror.normal, view.eye_to_world);
  vector_normalize_length(normal);
  // The eye is the origin, so d is the plane's value there. A d of 3 would keep the eye, and the
  // plane is then turned round to -3.
  const Plane plane = {normal.x, normal.y, normal.z, -dot(point, normal)};
  // The eye itself is always cut off.
  planes_[6] = plane.d > 0 ? Plane{-plane.a, -plane.b, -plane.c, -plane.d} : plane;
  count_ = cutting_ = 7;
}

Inside ViewVolume::place_of(const BoundingBox &box, const QdMatrix &to_eye) const {
  std::array<QvPoint, 8> corners = bbox_to_corners(box);
  transform_points(corners, to_eye);
  // A bit left in all means that every corner is beyond the same plane. Corners beyond different
  // planes, say bits 01 and 10, leave all at 0 and any at 11, which is partly even if the box
  // misses the volume.
  unsigned any = 0, all = ~0u;
  for (const QvPoint &corner : corners) {
    const unsigned beyond = planes_beyond(corner);
    any |= beyond;
    all &= beyond;
  }
  if (all) return Inside::outside;
  return any ? Inside::partly : Inside::wholly;
}

/// The planes that a point lies beyond, as bits.
unsigned ViewVolume::planes_beyond(const QvPoint &p) const {
  unsigned beyond = 0;
  for (int i = 0; i < count_; ++i) {
    // Written as a negation so that a NaN counts as beyond.
    beyond |= static_cast<unsigned>(!(planes_[i].at(p) >= 0)) << i;
  }
  return beyond;
}

CrossedPlanes ViewVolume::crossed_planes(std::span<const QvPoint> points) const {
  // With no points at all, every bit stays set and the result is outside.
  unsigned any = 0, all = ~0u;
  for (const QvPoint &p : points) {
    const unsigned beyond = planes_beyond(p);
    any |= beyond;
    all &= beyond;
  }
  return {any & ((1u << cutting_) - 1), all != 0};
}

bool ViewVolume::clip(QvPipePoly &poly, unsigned planes) {
  int target = 0;
  for (int i = 0; planes; ++i, planes >>= 1) {
    if (!(planes & 1)) continue;
    PolygonArrays &to = clipped_[target];
    // Each vertex yields at most itself and one crossing, hence twice the count.
    to.reserve(2 * poly.num_vertices);
    const int left = PlaneCut(poly, planes_[i], to).run();
    if (left == 0) return false;
    // From here the polygon reads from the arrays just written, so the next plane must write to
    // the other ones.
    to.attach(poly);
    poly.num_vertices = left;
    if (poly.num_normals > 1) poly.num_normals = left;
    if (poly.num_colours > 1) poly.num_colours = left;
    target = 1 - target;
  }
  return true;
}

bool ViewVolume::clip(std::vector<QvPoint> &polygon) {
  const CrossedPlanes crossed = crossed_planes(polygon);
  if (crossed.outside || !crossed.planes) {
    if (crossed.outside) polygon.clear();
    return !polygon.empty();
  }
  QvPipePoly poly = {};
  poly.num_vertices = static_cast<int>(polygon.size());
  poly.closed = 1;
  poly.vertices = polygon.data();
  if (clip(poly, crossed.planes)) {
    // At least one plane has cut, so these vertices are in the clipping arrays and not in the
    // vector being assigned.
    polygon.assign(poly.vertices, poly.vertices + poly.num_vertices);
  } else {
    polygon.clear();
  }
  return false;
}

}  // namespace qv
