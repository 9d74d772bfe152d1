/*
 * Renders the scene twice in one light, without and with shadow maps, and checks the quotient of
 * both pictures against rays. The scene's polygons pass through a sink that cuts them into
 * world-space triangles, which are sorted into a tree of boxes. For a pixel, one ray from the eye
 * finds the point shown and another from there to the light tells whether it is lit. The triangles
 * must come from the scene that is rendered, and the eye can be set up only after a render,
 * because it takes over the last view. Surfaces, lights and options stay changed afterwards.
 */
#include "shadow_rays.h"

#include <algorithm>
#include <numbers>

#include "geometry/polygon_sink.h"
#include "geometry/tessellator.h"
#include "render/pass_lights.h"
#include "scene/scene.h"
#include "scene/shadow_map_image.h"
#include "scene/walk.h"

using namespace qv;

namespace {

using Vector = Vector3d;

double length(const Vector &v) {
  return std::sqrt(dot(v, v));
}
Vector unit(const Vector &v) {
  return v * (1 / length(v));
}
double component(const Vector &v, int axis) {
  return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}

// Vectors are rows, so the translation is in the matrix's last row. With w = 1 a point is moved by
// it; with w = 0 a direction is only turned and scaled.
Vector transform(const Vector &p, const QdMatrix &matrix, double w = 1) {
  const auto &m = matrix.m;
  const auto column = [&](int i) { return p.x * m[0][i] + p.y * m[1][i] + p.z * m[2][i]; };
  return {column(0) + w * m[3][0], column(1) + w * m[3][1], column(2) + w * m[3][2]};
}

/// Cuts the polygons of primitives into triangles.
class TriangleSink : public PolygonSink {
 public:
  explicit TriangleSink(std::vector<RayScene::Triangle> &out) : out_(out) {
    wants_ = collecting_wants(false, false);
  }

  // render() calls polygon() back, so matrix, instance and surface are parked in members first.
  // The last two are pointers and must stay valid until the call returns.
  void draw(Primitive &primitive, const QdMatrix &to_world, const Instance &instance,
            Surface &surface) {
    to_world_ = to_world;
    instance_ = &instance;
    inherited_ = &surface;
    set_surface(surface);
    primitive.render(*this);
  }

 private:
  bool polygon(QvPipePoly &poly) override {
    // A polygon with holes comes in several calls, each adding a contour. Only an outline clears
    // the corners, so those of the holes are numbered on from it.
    if (!poly.is_hole) corners_.clear(), tessellator_ = {};
    tessellator_.begin_contour();
    for (int i = 0; i < poly.num_vertices; ++i) {
      // The tessellator gets the corner in the primitive's own space, corners_ gets it in the
      // world. Both grow in step, so the tessellator's indices fit corners_ too.
      const QdVector corner = xyz(poly.vertices[i]);
      corners_.push_back(transform(corner, to_world_));
      tessellator_.add_vertex(corner);
    }
    if (poly.hole_vertex_count > 0) return true;
    vec<qv::Triangle> triangles;
    vec<Crossing> crossings;
    tessellator_.triangulate(triangles, crossings);
    // Crossings of contours become new corners with the next numbers: after 8 corners the first is
    // number 8. With part = 0.25 between x = 0 and x = 4 it lies at x = 1.
    for (const auto &[from, to, part] : crossings) {
      corners_.push_back(corners_[from] + (corners_[to] - corners_[from]) * part);
    }
    for (const auto &[a, b, c] : triangles) add(a, b, c);
    return true;
  }
  Surface &inherited_surface() const override { return *inherited_; }

  void add(int a, int b, int c) {
    const Vector first = corners_[b] - corners_[a], second = corners_[c] - corners_[a];
    const Vector normal = cross(first, second);
    // The left side is both lengths times the sine of the angle between the edges, so the limit
    // holds in any unit. The negation also drops NaN and edges of length 0.
    if (!(length(normal) > 1e-12 * length(first) * length(second))) return;
    const bool catches = surface()->shadow_catcher;
    out_.push_back({corners_[a],
                    {first, second},
                    unit(normal),
                    instance_->casts_shadows && !catches,
                    catches,
                    instance_->shadowed});
  }

  std::vector<RayScene::Triangle> &out_;
  QdMatrix to_world_ = kIdentity;
  const Instance *instance_ = nullptr;
  Surface *inherited_ = nullptr;
  std::vector<Vector> corners_;
  Tessellator tessellator_;
};

/// Where a light shines from.
struct Source {
  explicit Source(const Light &light) : parallel(light.settings.model == tok::LIGHT_DIRECTION) {
    QdMatrix carrier = kIdentity;
    if (light.attached_instance) node_world_matrix(*light.attached_instance, Follow::path, carrier);
    place = parallel ? Vector(world_light_direction(light, carrier))
                     : transform(transform(light.settings.shine_from, light.matrix), carrier);
  }
  // For a lamp with a place the result reaches exactly to it, so distance 1 along such a ray is
  // the lamp. A parallel light gives only a direction.
  Vector way_from(const Vector &point) const { return parallel ? place : place - point; }

  bool parallel;
  Vector place;
};

/// The width of a shadow map's pixel at a point; 0 where there is no map.
double map_pixel(const Light &light, const Vector &point) {
  // In perspective a pixel grows with depth: at depth 10, with a divisor of 1 and a scale of 200,
  // it is 10 * 1 / 200 = 0.05 wide. Of several faces that show the point the coarsest counts; if
  // none does, the distance from the light replaces the depth.
  double widest = 0, anywhere = 0;
  for (const auto &face : light.shadow_maps.front().faces) {
    if (!face) continue;
    const Vector from_light = transform(point, face->world_to_light);
    const QdMatrix &to_pixels = face->light_to_pixels;
    const double scale = std::abs(to_pixels.m[0][0]);
    if (!face->perspective) return 1 / scale;
    const double divisor = to_pixels.m[2][2];
    anywhere = std::max(anywhere, length(from_light) * divisor / scale);
    if (from_light.z <= 0) continue;
    const Vector pixel = transform(from_light, to_pixels, 0) * (1 / (divisor * from_light.z));
    if (pixel.x < 0 || pixel.x > face->width || pixel.y < 0 || pixel.y > face->height) continue;
    widest = std::max(widest, from_light.z * divisor / scale);
  }
  return widest > 0 ? widest : anywhere;
}

/// Leaves nothing but the light's diffuse share in a picture, at its full strength everywhere.
void make_matt(const Light &only) {
  for (Surface &surface : g_scene->surfaces) {
    SurfaceSettings matt;
    // All other settings fall back to their defaults. These two are kept because the triangles
    // were gathered with them: render_model can change the shape, and shadow_catcher decides who
    // throws shadows.
    matt.diffuse = 0.9f;
    matt.ambient = matt.specular = 0;
    matt.shadow_catcher = surface.shadow_catcher;
    matt.render_model = surface.render_model;
    static_cast<SurfaceSettings &>(surface) = matt;
  }
  for (Light &light : g_scene->lights) {
    light.settings.enabled = &light == &only;
    light.settings.colour = {1, 1, 1};
    light.settings.intensity = 1;
    light.settings.decay = 0;
  }
  SceneOptions &opt = g_scene->opt;
  opt.antialias = opt.confirm_shadowmaps = false;
  opt.fog.enabled = opt.mist.enabled = false;
  opt.background = {};
}

}  // namespace

RayScene::RayScene() {
  TriangleSink sink(triangles_);
  walk_tree([&](const WalkState &state) {
    const auto &instance = static_cast<const Instance &>(state.node());
    if (state.hidden || !instance.shows_geometry()) return Walk::go_on;
    Surface *surface = state.surface;
    for (const auto &primitive : instance.master->primitives) {
      // A switch holds for the primitives after it in this instance; an empty one changes nothing.
      // Lines have no area that a ray could hit.
      if (primitive->kind == tok::SURFACE) {
        const SurfaceRef &next = static_cast<const SurfaceSwitch &>(*primitive).surface;
        if (next) surface = next.get();
      } else if (primitive->kind != tok::LINE) {
        QdMatrix matrix = state.world_matrix();
        if (primitive->matrix) matrix = matrix_multiply(*primitive->matrix, matrix);
        sink.draw(*primitive, matrix, instance, *surface);
      }
    }
    return Walk::go_on;
  });
  // split() fills in the root's bounds. In an empty scene its count of 0 would look like a box
  // with children, so cast() returns early then.
  boxes_.push_back({{}, {}, 0, static_cast<int>(triangles_.size())});
  if (!triangles_.empty()) split(0);
}

// Measures the box, then halves its triangles by number along the axis where their middles spread
// widest. This ends even if all middles coincide: 9 triangles become 4 and 5, and the 5 become 2
// and 3.
void RayScene::split(int number) {
  constexpr int kFew = 4;
  // A copy, because push_back() below may move the boxes, and first and count get another meaning
  // once there are children.
  Box box = boxes_[number];
  const auto begin = triangles_.begin() + box.first, end = begin + box.count;
  const auto middle = [](const Triangle &t, int axis) {
    return component(t.corner, axis) +
           (component(t.edges[0], axis) + component(t.edges[1], axis)) / 3;
  };
  int widest = 0;
  double width = -1;
  for (int axis = 0; axis < 3; ++axis) {
    double &low = box.low[axis] = HUGE_VAL, &high = box.high[axis] = -HUGE_VAL;
    double first = HUGE_VAL, last = -HUGE_VAL;
    for (auto t = begin; t != end; ++t) {
      const double corner = component(t->corner, axis);
      for (const double way : {0.0, component(t->edges[0], axis), component(t->edges[1], axis)}) {
        low = std::min(low, corner + way);
        high = std::max(high, corner + way);
      }
      first = std::min(first, middle(*t, axis));
      last = std::max(last, middle(*t, axis));
    }
    if (last - first > width) {
      width = last - first;
      widest = axis;
    }
  }
  boxes_[number] = box;
  if (box.count <= kFew) return;
  const int half = box.count / 2;
  std::nth_element(begin, begin + half, end, [&](const Triangle &a, const Triangle &b) {
    return middle(a, widest) < middle(b, widest);
  });
  // Both children are pushed before either is split, because cast() expects the second right
  // behind the first.
  const int child = static_cast<int>(boxes_.size());
  boxes_[number].first = child;
  boxes_[number].count = 0;
  boxes_.push_back({{}, {}, box.first, half});
  boxes_.push_back({{}, {}, box.first + half, box.count - half});
  split(child);
  split(child + 1);
}

RayScene::Hit RayScene::cast(const Vector &from, const Vector &direction, double nearest,
                             double farthest, bool shadow) const {
  constexpr double kSeam = 1e-9;  // so that no ray slips through between triangles
  // The distance doubles as the far limit: a nearer hit lowers it, and boxes behind it are then
  // skipped.
  Hit hit = {farthest};
  if (triangles_.empty()) return hit;
  double slowness[3], start[3];
  for (int axis = 0; axis < 3; ++axis) {
    // A 0 in the direction gives infinity, which min and max can take. Only a ray that starts
    // exactly on a box's side makes 0 times infinity, NaN, and then that axis rules nothing out.
    slowness[axis] = 1 / component(direction, axis);
    start[axis] = component(from, axis);
  }
  const auto meets = [&](const Box &box) {
    double enter = nearest, leave = hit.distance;
    for (int axis = 0; axis < 3; ++axis) {
      const double a = (box.low[axis] - start[axis]) * slowness[axis];
      const double b = (box.high[axis] - start[axis]) * slowness[axis];
      if (std::isnan(a) || std::isnan(b)) continue;  // along the box's side
      enter = std::max(enter, std::min(a, b));
      leave = std::min(leave, std::max(a, b));
    }
    return enter <= leave * (1 + 1e-12) + 1e-300;
  };
  // Halving keeps the tree to some 30 levels for as many triangles as an int can count, and the
  // stack grows by one per level.
  int waiting[64] = {0}, count = 1;
  while (count > 0) {
    const Box &box = boxes_[waiting[--count]];
    if (!meets(box)) continue;
    if (box.count == 0) {
      waiting[count++] = box.first;
      waiting[count++] = box.first + 1;
      continue;
    }
    for (int i = box.first; i < box.first + box.count; ++i) {
      const Triangle &t = triangles_[i];
      if (shadow && !t.casts) continue;
      // Solves from + distance * direction = corner + u * edges[0] + v * edges[1]. From (0.5, 0.5,
      // 0) along z, with the corner at (0, 0, 5) and edges (2, 0, 0) and (0, 2, 0), the
      // determinant is -4, u and v are 0.25 and the distance is 5.
      const Vector across = cross(direction, t.edges[1]), offset = from - t.corner;
      const double determinant = dot(t.edges[0], across);
      if (determinant == 0) continue;
      const double u = dot(offset, across) / determinant;
      if (u < -kSeam || u > 1 + kSeam) continue;
      const Vector other = cross(offset, t.edges[0]);
      const double v = dot(direction, other) / determinant;
      if (v < -kSeam || u + v > 1 + kSeam) continue;
      const double distance = dot(t.edges[1], other) / determinant;
      if (!(distance > nearest && distance < hit.distance)) continue;
      hit = {distance, i};
      if (shadow) return hit;
    }
  }
  return hit;
}

namespace {

/// What a place in a picture shows.
struct Seen {
  Vector point, normal;  ///< the normal points to the eye
  double pixel = 0;      ///< the picture's, in the world
  const RayScene::Triangle *triangle = nullptr;
};

/// The picture that was rendered last.
class Eye {
 public:
  // Must be made after the picture's render and before the next one, since last_view() is copied
  // here.
  Eye(const RayScene &scene, const Picture &picture)
      : scene_(scene),
        view_(last_view()),
        width_(picture.width),
        height_(picture.height),
        pixel_(1 / (view_.x_scale * width_)),
        place_(transform({}, view_.eye_to_world)) {}

  /// `x` and `y` count pixels from the top left corner.
  Seen look(double x, double y) const {
    const Vector window = {(x / width_ - view_.x_offset) / view_.x_scale,
                           ((height_ - y) / height_ - view_.y_offset) / view_.y_scale, 0};
    const double depth = view_.perspective ? 1 / double{view_.window_distance} : 0;
    const Vector from = view_.perspective ? place_ : transform(window, view_.eye_to_world);
    // The way has a z of 1 in the eye's space, so a hit's distance is its depth there and hither
    // can be the near limit. Without perspective depth is 0 and all ways are parallel.
    const Vector way = transform(window * depth + Vector(0, 0, 1), view_.eye_to_world, 0);
    const auto hit = scene_.cast(from, way, view_.hither, HUGE_VAL);
    if (!hit) return {};
    const RayScene::Triangle &triangle = scene_[hit];
    return {from + way * hit.distance,
            triangle.normal * (dot(triangle.normal, way) > 0 ? -1.0 : 1.0),
            pixel_ * (view_.perspective ? hit.distance * depth : 1), &triangle};
  }

  /// False for a surface that ends within the pixel: the picture may show another point of it.
  bool fills_pixel(const Seen &seen, double x, double y) const {
    constexpr double kWays[][2] = {{-0.5, 0}, {0.5, 0}, {0, -0.5}, {0, 0.5}};
    return std::ranges::all_of(kWays, [&](const auto &way) {
      const Seen other = look(x + way[0], y + way[1]);
      return other.triangle &&
             std::abs(dot(other.point - seen.point, seen.normal)) < seen.pixel / 20;
    });
  }

  double distance(const Vector &point) const { return length(point - place_); }

 private:
  const RayScene &scene_;
  const View view_;
  const int width_, height_;
  const double pixel_;
  const Vector place_;
};

/// The light at a point that is seen.
class LitPoint {
 public:
  // Source and seen are held by reference and must outlive this object. ray_ has to be declared
  // before steepness_, which is computed from it.
  LitPoint(const RayScene &scene, const Source &source, const Seen &seen, double eye_distance)
      : scene_(scene),
        source_(source),
        seen_(seen),
        ray_(unit(source.way_from(seen.point))),
        steepness_(dot(ray_, seen.normal)),
        rounding_(2e-6 * (length(seen.point) + eye_distance)) {}

  /// The sine of the angle between the surface and the light; negative on its dark side.
  double steepness() const { return steepness_; }

  bool is_lit() const { return is_lit(seen_.point); }

  /// True when the shadow's edge is at least that far away, across the light.
  bool is_far_from_edge(double distance) const {
    constexpr double kGrazing = 0.25;
    const bool lit = is_lit();
    const Vector side =
        unit(cross(ray_, std::abs(ray_.x) < 0.7 ? Vector(1, 0, 0) : Vector(0, 1, 0)));
    const Vector other_side = cross(ray_, side);
    for (const auto &[part, points] : {std::pair{1.0, 16}, {0.7, 12}, {0.35, 8}}) {
      for (int i = 0; i < points; ++i) {
        const double angle = 2 * std::numbers::pi * i / points;
        const Vector offset =
            (side * std::cos(angle) + other_side * std::sin(angle)) * (part * distance);
        // Along the light, into the surface's plane.
        const Vector point = seen_.point + offset - ray_ * (dot(offset, seen_.normal) / steepness_);
        if (is_lit(point) != lit) return false;
        // A round surface has a dark side behind its horizon.
        const double depth = distance / steepness_;
        // In grazing light the plane soon leaves a curved surface. At distance 1 and steepness 0.1
        // this ray searches 10 to either side of the sample; if it meets no caster, the surface
        // has bent away and the place counts as an edge.
        if (steepness_ < kGrazing &&
            !scene_.cast(point + ray_ * depth, ray_ * -1, 0, 2 * depth, true)) {
          return false;
        }
      }
    }
    return true;
  }

 private:
  bool is_lit(const Vector &point) const {
    if (!seen_.triangle->shadowed) return true;
    // Starting just above the surface keeps the ray from hitting the triangle it leaves. Distances
    // count in lengths of way, so rounding_ is divided by it, and an end just below 1 stops short
    // of the lamp.
    const Vector start = point + seen_.normal * rounding_, way = source_.way_from(start);
    const double end = source_.parallel ? HUGE_VAL : 1 - 1e-6;
    return !scene_.cast(start, way, rounding_ / length(way), end, true);
  }

  const RayScene &scene_;
  const Source &source_;
  const Seen &seen_;
  const Vector ray_;
  const double steepness_;
  const double rounding_;  ///< single precision places things no better
};

}  // namespace

ShadowVerdict judge_shadows(Screen &screen, Light &light, const RayScene &scene) {
  constexpr double kLeastSteepness = 0.05;
  constexpr float kLeastBrightness = 0.04f;
  make_matt(light);
  // The two renders differ only in this option. The shaded one comes last, and its view is the one
  // that Eye takes over.
  g_scene->opt.shadows = false;
  const Picture plain = screen.render();
  g_scene->opt.shadows = true;
  const Picture shaded = screen.render();
  const Eye eye(scene, shaded);
  const Source source(light);

  ShadowVerdict verdict;
  verdict.marks.resize(shaded.pixels.size());
  for (size_t number = 0; number < shaded.pixels.size(); ++number) {
    const double x = static_cast<double>(number % shaded.width) + 0.5;
    const double y = static_cast<double>(number / shaded.width) + 0.5;
    const Seen seen = eye.look(x, y);
    if (!seen.triangle) continue;
    const LitPoint point(scene, source, seen, eye.distance(seen.point));
    if (point.steepness() < kLeastSteepness) continue;
    // Other methods draw catchers like anything else.
    const bool catches = seen.triangle->catches && g_scene->opt.render_level == tok::ZSCANLINE;
    const float brightness = plain.pixels[number].r;
    if (!catches && brightness < kLeastBrightness) continue;
    // The part of the light that arrives: 0.3 with shadows and 0.6 without make 0.5. A catcher has
    // its shadow in alpha, so there the red is not used.
    const float share =
        catches ? 1 - shaded.pixels[number].a : shaded.pixels[number].r / brightness;

    const bool lit = point.is_lit();
    // At least the picture's own pixel, so that a very fine or absent map still leaves a margin
    // around edges.
    const double map = std::max(map_pixel(light, seen.point), seen.pixel);
    ++verdict.judged;
    verdict.shadows += !lit;
    verdict.map_pixel += map / seen.pixel;
    auto &mark = verdict.marks[number] = ShadowVerdict::right;
    // A pixel can be both: a lit point with a share of 0.3 is marked noisy but raises noise and
    // dark alike.
    const bool is_wrong = lit != (share > 0.5f), is_noisy = share > 0.02f && share < 0.98f;
    if (!is_wrong && !is_noisy) continue;
    // An edge is soft as far as the map's samples reach, farthest towards their corners.
    const double edge = (is_wrong ? 3 : 4.5) * map;
    // These checks cast many rays, so only suspects get them. A pixel excused here keeps its mark
    // of right.
    if (!eye.fills_pixel(seen, x, y) || !point.is_far_from_edge(edge)) continue;
    mark = is_noisy ? ShadowVerdict::noisy
           : lit    ? ShadowVerdict::wrongly_dark
                    : ShadowVerdict::wrongly_lit;
    verdict.noise += is_noisy;
    verdict.dark += is_wrong && lit;
    verdict.lit += is_wrong && !lit;
  }
  verdict.map_pixel /= std::max(verdict.judged, 1);
  return verdict;
}
