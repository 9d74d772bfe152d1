/*
 * Measures rays and camera windows against boxes and polygons. A ray is carried into the space of
 * the box or mesh, where the test is done, and distances are scaled back so that hits from
 * different spaces compare. A window works in eye space: look_through() must succeed first, since
 * it sets the view and the volume that the other window methods use. Those share scratch vectors,
 * so one window can't serve two calls at a time.
 */
#include "render/pick_aim.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <utility>

#include "geometry/polygon_sink.h"
#include "scene/scene.h"

namespace qv {
namespace {

// A space enlarged twofold has scale 0.5, so a distance of 3 there is 3 / 0.5 = 6 in the world.
float world_distance(float distance, const PickRay::Local &ray) {
  return distance / ray.scale;
}

}  // namespace

std::optional<PickRay::Local> PickRay::into(const QdMatrix &to_world) const {
  QdMatrix inverse;
  if (!matrix_invert(to_world, inverse)) return std::nullopt;
  // The direction goes in with w = 0, so that the matrix's translation leaves it alone.
  Local local = {transform_position(origin, inverse),
                 xyz(transform_point({direction.x, direction.y, direction.z, 0}, inverse)), 1};
  local.scale = vector_length(local.direction);
  // Written so that NaN fails as well. A zero direction ends here too, before the division by its
  // length.
  if (!(local.scale > 0) || !std::isfinite(local.scale)) return std::nullopt;
  local.direction = local.direction * (1 / local.scale);
  return local;
}

/// A quick test that most boxes of a scene fail: by the ball around them.
bool PickRay::may_meet(const BoundingBox &box, const QdMatrix &to_world, float farthest) const {
  const QdVector half = (box.maximum - box.minimum) * 0.5f;
  const auto extent = [&](int axis) {
    return std::abs(half.x * to_world.m[0][axis]) + std::abs(half.y * to_world.m[1][axis]) +
           std::abs(half.z * to_world.m[2][axis]);
  };
  // Half the size of the world-aligned box around the transformed one. Its length is the radius of
  // a ball that holds all the corners.
  const QdVector reach = {extent(0), extent(1), extent(2)};
  const QdVector way = transform_position(box.minimum + half, to_world) - origin;
  // As the direction has unit length, the cross product's length is the distance of the ball's
  // centre from the ray, and the dot product is how far along the ray it lies.
  const QdVector aside = cross(way, direction);
  const float along = dot(way, direction);
  // Slack that grows with the coordinates, so that rounding far from the world's origin doesn't
  // drop a box that the ray meets.
  const float rounding = 1e-5f * (std::sqrt(dot(way, way)) + std::sqrt(dot(origin, origin)));
  const float radius = std::sqrt(dot(reach, reach)) * 1.001f + rounding;
  // With radius 2, a centre 10 along the ray and farthest 7, the ball begins at 8 and is dropped.
  // NaN makes all three comparisons false, so the box goes on to the exact test.
  return !(dot(aside, aside) > radius * radius || along < -radius || along - radius > farthest);
}

std::optional<BoxHit> PickRay::meet(const BoundingBox &box, const QdMatrix &to_world,
                                    float farthest) const {
  // Spares most boxes the matrix inversion. Only the ball is held against farthest, so a hit that
  // is returned can still lie beyond it, and callers compare again.
  if (!may_meet(box, to_world, farthest)) return std::nullopt;
  const std::optional<Local> ray = into(to_world);
  QdVector hit;
  float distance = FLT_MAX;
  if (!ray ||
      !ray_box_intersection(box.minimum, box.maximum, ray->origin, ray->direction, hit, distance)) {
    return std::nullopt;
  }
  return BoxHit{*ray, world_distance(distance, *ray)};
}

std::optional<PolygonHit> first_polygon(const Mesh &mesh, const PickRay::Local &ray) {
  QdVector hit;
  float distance = 0;
  const int32_t found = mesh_ray_hit(mesh, ray.origin, ray.direction, hit, distance);
  if (!found) return std::nullopt;
  // mesh_ray_hit() counts polygons from 1 and gives 0 for none, so 1 becomes polygon 0.
  return PolygonHit{found - 1, world_distance(distance, ray)};
}

namespace {

/// Keeps the nearest place where a ray meets a polygon.
class RaySink : public PolygonSink {
 public:
  explicit RaySink(const PickRay::Local &ray) : ray_(ray) {
    wants_.surfaces = wants_.smoothing = false;
    polygons_between_polls_ = INT_MAX;
  }

  /// To be called when all polygons have come.
  SurfaceHit take() {
    // No further polygon follows to settle the last one, so it is done here.
    keep_last();
    SurfaceHit hit = {has_polygons_, {}};
    if (nearest_ < FLT_MAX) hit.distance = world_distance(nearest_, ray_);
    return hit;
  }

 private:
  bool polygon(QvPipePoly &poly) override {
    if (poly.num_vertices < 3) return true;
    // A contour that isn't a hole begins a new polygon, so the one before it is complete.
    if (!poly.is_hole) keep_last();
    has_polygons_ = true;
    // A ray through the outer contour and through a hole flips this twice, which leaves the
    // polygon unmet.
    is_met_ ^= meets(poly);  // inside an odd number of its contours
    return true;
  }

  /// Also notes where.
  bool meets(const QvPipePoly &poly) {
    const std::span<const QvPoint> vertices(poly.vertices, static_cast<size_t>(poly.num_vertices));
    QdVector normal, place;
    if (!polygon_normal_newell(vertices, normal)) return false;
    points_.clear();
    for (const QvPoint &vertex : vertices) points_.push_back(xyz(vertex));
    float distance = FLT_MAX;
    if (!intersect_polygon(points_, normal, ray_.origin, ray_.direction, distance, place)) {
      return false;
    }
    distance_ = distance;
    return true;
  }

  /// Its holes have come as well.
  void keep_last() {
    // Clears the flag for the next polygon as it reads it.
    if (std::exchange(is_met_, false)) nearest_ = std::min(nearest_, distance_);
  }

  const PickRay::Local &ray_;
  vec<QdVector> points_;
  bool has_polygons_ = false;
  bool is_met_ = false;  ///< the last polygon
  float distance_ = 0, nearest_ = FLT_MAX;
};

}  // namespace

// The ray must already be in the primitive's own space, as InstancePicker::meet_ray gives it.
SurfaceHit meet_polygons(Primitive &primitive, const PickRay::Local &ray) {
  Surface plain("pick");
  RaySink sink(ray);
  sink.set_surface(plain);
  primitive.render(sink);
  return sink.take();
}

bool PickWindow::look_through(const Camera &camera, float image_aspect,
                              std::span<const float, 4> corners) {
  constexpr float kThinnest = 0.001f;  // of the camera's window
  constexpr float kHither = 0.1f;
  const Camera::Settings &settings = camera.settings;
  ImageSize image = SizeRules(g_scene->opt, settings).decide();
  const FormScale scale = compute_camera_form_scale(settings, image_aspect);
  image.x_scale = scale.x;
  image.y_scale = scale.y;
  const float whole_x = settings.window_width * scale.x, whole_y = settings.window_height * scale.y;
  // The corners may come in either order.
  const auto [x0, x1] = std::minmax(corners[0], corners[2]);
  const auto [y0, y1] = std::minmax(corners[1], corners[3]);
  WindowPart part = window_part(settings, image, {x0, y0, x1, y1});
  // Measured before the part is cut to the view, and one thin side is enough: with a whole width
  // of 4, anything narrower than 0.004 is a point.
  is_point_ = !(part.right - part.left >= kThinnest * whole_x &&
                part.top - part.bottom >= kThinnest * whole_y);
  part = {std::max(part.left, -whole_x / 2), std::max(part.bottom, -whole_y / 2),
          std::min(part.right, whole_x / 2), std::min(part.top, whole_y / 2)};
  // A part from 3 to 5 in a view that ends at 2 is cut to left 3 and right 2; the crossed edges
  // show that nothing is left.
  is_beside_view_ = part.left > part.right || part.bottom > part.top;
  centre_ = {(part.left + part.right) / 2, (part.bottom + part.top) / 2, settings.window_distance};

  perspective_ = settings.projection == tok::PERSPECTIVE;
  volume_.set_window(perspective_, settings.window_distance, whole_x, whole_y,
                     std::min(kHither, settings.hither), FLT_MAX);
  volume_.look_at(part, true);
  return view_.look_through(PlacedCamera(camera, Follow::path), image, Follow::path);
}

PickRay PickWindow::centre_ray() const {
  // In perspective the ray starts at the eye. Otherwise it starts at the centre's own x and y, so
  // that it runs parallel to the view's axis.
  const QdVector start = perspective_ ? QdVector{} : QdVector{centre_.x, centre_.y, 0};
  PickRay ray;
  ray.origin = transform_position(start, view_.eye_to_world);
  ray.direction = transform_position(centre_, view_.eye_to_world) - ray.origin;
  vector_normalize_length(ray.direction);
  return ray;
}

bool PickWindow::reaches_in(std::vector<QvPoint> &polygon) {
  volume_.clip(polygon);
  return !polygon.empty();
}

Inside PickWindow::place_of(const BoundingBox &box, const QdMatrix &to_world) {
  const QdMatrix to_eye = matrix_multiply(to_world, view_.world_to_eye);
  const Inside place = volume_.place_of(box, to_eye);
  if (place != Inside::partly) return place;
  // The volume never ends, so a box can't hold it: what is in both reaches in through a face.
  std::array<QvPoint, 8> corners = bbox_to_corners(box);
  transform_points(corners, to_eye);
  // Corner numbers in the order of bbox_to_corners(), so the two must change together.
  constexpr int kFaces[6][4] = {{0, 3, 4, 7}, {1, 2, 5, 6}, {0, 3, 2, 5},
                                {1, 4, 7, 6}, {0, 5, 6, 7}, {1, 2, 3, 4}};
  const bool meets = std::ranges::any_of(kFaces, [&](const int(&face)[4]) {
    // Filled anew for each face, because reaches_in() clips it in place.
    polygon_ = {corners[face[0]], corners[face[1]], corners[face[2]], corners[face[3]]};
    return reaches_in(polygon_);
  });
  return meets ? Inside::partly : Inside::outside;
}

void PickWindow::for_each_polygon(const Mesh &mesh, const QdMatrix &to_world, bool wholly,
                                  const std::function<void(int32_t)> &use) {
  const QdMatrix to_eye = matrix_multiply(to_world, view_.world_to_eye);
  const vec<QdVector> &vertices = mesh[kVertices].data;
  points_.resize(vertices.size());
  beyond_.resize(vertices.size());
  for (size_t i = 0; i < vertices.size(); ++i) {
    points_[i] = transform_point(vector_to_point(vertices[i]), to_eye);
    // One bit for each plane of the volume that the vertex lies beyond, worked out once for all
    // polygons that share it.
    beyond_[i] = volume_.crossed_planes({&points_[i], 1}).planes;
  }
  for (const MeshPolygon polygon : mesh.polygons()) {
    if (polygon.size < 3) continue;
    unsigned any = 0, all = ~0u;
    polygon_.clear();
    for (const int32_t corner : mesh.corners(kVertices, polygon)) {
      // Only the outer contour counts, so a window that lies within a hole still meets the
      // polygon.
      if (corner == kHoleMarker) break;
      any |= beyond_[corner - 1];
      all &= beyond_[corner - 1];
      polygon_.push_back(points_[corner - 1]);
    }
    // No bits at all means wholly inside. A bit common to all corners means wholly beyond one
    // plane: 1, 1 and 3 share bit 1 and miss. Masks 1, 2 and 0 share none, so clipping decides.
    if (!any || (!wholly && !all && reaches_in(polygon_))) use(polygon.number);
  }
}

}  // namespace qv
