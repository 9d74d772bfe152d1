// What shadow maps tell of a point: the share of samples around it that lie in the light.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/jitter.h"
#include "render/shadow_map.h"
#include "scene/scene.h"

namespace qv {
namespace {

using Image = ShadowMapImage;

LANE_FUNCTION Mask clamped(Mask x, int most) {
  x = x > 0 ? x : Mask{};
  return x < most ? x : Mask{} + most;
}

LANE_FUNCTION float least(Lanes x) {
  for (const int distance : {4, 2, 1}) {
    const Lanes other = __builtin_shuffle(x, kLaneNumbers ^ distance);
    x = x < other ? x : other;
  }
  return x[0];
}

/// Places in a picture.
struct Window {
  float left, right, low, high;
};

/// What the depths of all pixels that a window touches lie between.
LANE_FUNCTION Image::Range range_in(const Image &image, const Window &window) {
  const auto block = [](float place, int first, int last) {
    return std::clamp(static_cast<int>(place), first, last) / Image::kBlock;
  };
  const int right = block(window.right, image.min_x, image.max_x);
  const int high = block(window.high, image.min_y, image.max_y);
  Image::Range all;
  for (int row = block(window.low, image.min_y, image.max_y); row <= high; ++row) {
    for (int column = block(window.left, image.min_x, image.max_x); column <= right; ++column) {
      const auto &[nearest, farthest] = image.range(column, row);
      all = {std::min(all.nearest, nearest), std::max(all.farthest, farthest)};
    }
  }
  return all;
}

}  // namespace

/// Numbers from -1 to 1, others in each lane. They depend on where the points are only, so a
/// picture looks the same however it is divided.
class LightShadows::Jitter {
 public:
  LANE_FUNCTION Jitter(const LaneVector &points, const Mask &wanted) {
    int lane = 0;
    while (lane < kLanes - 1 && !wanted[lane]) ++lane;
    const auto bits = [](float x) { return std::bit_cast<uint32_t>(x); };
    uint32_t seed = bits(points.x[lane]) * 0x9e3779b1u ^ bits(points.y[lane]) * 0x85ebca77u ^
                    bits(points.z[lane]) * 0xc2b2ae3du;
    place_ = (seed ^ seed >> 15) % kPlaces;
  }

  LANE_FUNCTION Lanes next() {
    Lanes values;
    std::memcpy(&values, &kJitter[place_], sizeof values);
    place_ += kLanes;
    if (place_ >= kPlaces) place_ -= kPlaces;
    return values;
  }

 private:
  static constexpr uint32_t kPlaces = kJitter.size() - kLanes;
  uint32_t place_;
};

float shadow_radius(const ShadowMapSettings &settings, int width) {
  const auto scale = static_cast<float>(std::max(width / 256, 1));
  return std::max(scale * settings.res_factor, settings.min_size / 2);
}

struct LightShadows::Answer {
  Lanes visible;
  Mask covered;  ///< the picture shows all around the point; another one of the map has no say
  Mask inside;   ///< the map knows all around the point
  Mask partly;   ///< the point lies at the border of what the map knows
};

LightShadows::Face::Face(const Image &image, const ShadowMapSettings &settings, const View &view)
    : image(&image) {
  const QdMatrix to_light = matrix_multiply(view.eye_to_world, image.world_to_light);
  to_pixels = matrix_multiply(to_light, image.light_to_pixels);
  const float divisor = image.perspective ? image.light_to_pixels.m[2][2] : 1;
  for (int row = 0; row < 4; ++row) {
    to_pixels.m[row][0] /= divisor;
    to_pixels.m[row][1] /= divisor;
    to_pixels.m[row][3] = to_light.m[row][2];
  }

  radius = shadow_radius(settings, image.width);
  const auto samples = static_cast<float>(settings.samples);
  const auto whole = [](float x) { return static_cast<int>(std::min(x, 1e4f) + 0.5f); };
  if (samples > 4 * radius * radius) {
    columns = rows = whole(2 * radius);
  } else {
    rows = std::max(whole(std::sqrt(samples)), 1);
    columns = whole(samples / static_cast<float>(rows));
  }
  for (int *count : {&columns, &rows}) {
    if (*count < settings.min_samples) {
      *count = settings.min_samples;
    } else {
      *count = std::min<int>(*count, settings.samples);
    }
    if (radius < 0.0001f || *count < 1) *count = 1;
  }
  const auto column = [&](int i) {
    return QdVector{to_pixels.m[0][i], to_pixels.m[1][i], to_pixels.m[2][i]};
  };
  normal_x = cross(column(1), column(3));
  normal_y = cross(column(3), column(0));
  normal_z = cross(column(0), column(1));
  pixel = divisor / std::abs(image.light_to_pixels.m[0][0]);

  constexpr float kNoBias = 1e-5f;
  if (!settings.has_usual_bias() && settings.bias0 > kNoBias && settings.bias1 > kNoBias) {
    const float unit = vector_length(column(3));  // of the map's depths
    bias = settings.bias0 * unit;
    bias_range = (settings.bias1 - settings.bias0) * unit;
  }
  column_width = 2 * radius / static_cast<float>(columns);
  row_height = 2 * radius / static_cast<float>(rows);
}

LightShadows::LightShadows(Light &light, const View &view, const SceneOptions &options) {
  for (ShadowMap &map : light.shadow_maps) {
    if (!map.generated && !map.load_failed && !map.file_name.empty()) {
      map.load_failed = !read_shadow_images(map);
    }
    if (!map.generated || !map.enabled) continue;
    ShadowMapSettings settings = settings_in_force(map);
    if (options.preview_mode) {
      settings.samples = std::min<int16_t>(settings.samples, 8);
      settings.res_factor = std::min(settings.res_factor, 1.0f);
    }
    Map &ready = maps_.emplace_back();
    ready.attenuation = std::min(settings.ambient_attenuation, 1.0f);
    for (const auto &face : map.faces) {
      if (face && !face->empty()) ready.faces.emplace_back(*face, settings, view);
    }
    if (ready.faces.empty()) {
      maps_.pop_back();
    } else {
      dims_ambient_ |= ready.attenuation > 0;
    }
  }
}

/// The plane of the surface that is looked up: its depth in the light's picture, pixel by pixel. So
/// a surface is never taken for what throws a shadow on it, however it slants.
class LightShadows::SurfacePlane {
 public:
  /// Through points at those places of the picture.
  LANE_FUNCTION SurfacePlane(const Face &face, const LaneVector &normals, Lanes x, Lanes y,
                             Lanes depth)
      : perspective_(face.image->perspective), x_(x), y_(y) {
    constexpr float kSteepest = 64;     // beyond it the light only grazes the surface
    constexpr float kRounding = 0.05f;  // in pixels
    const Lanes normal_x = dot(normals, lanes(face.normal_x));
    const Lanes normal_y = dot(normals, lanes(face.normal_y));
    const Lanes normal_z = dot(normals, lanes(face.normal_z));
    const Lanes scale = 1 / (perspective_ ? normal_x * x + normal_y * y + normal_z : normal_z);
    const float limit = kSteepest * face.pixel;
    slope_x_ = at_least(at_most(normal_x * scale, limit), -limit);
    slope_y_ = at_least(at_most(normal_y * scale, limit), -limit);
    const Lanes size = perspective_ ? depth : lanes(1);
    pixel_ = face.pixel * size;
    slope_ = change(1) * size;
    depth_ = depth - kRounding * pixel_;
  }

  /// In the middle of pixels.
  LANE_FUNCTION Lanes depth_at(const Mask &x, const Mask &y) const {
    return raised(slope_x_ * (to_float(x) + 0.5f - x_) + slope_y_ * (to_float(y) + 0.5f - y_));
  }
  /// How far what stands on the surface, in the light, may rise above it in those pixels.
  LANE_FUNCTION Lanes rise_to(const Mask &x, const Mask &y) const {
    const Lanes steepest = 3 * pixel_ + 0.5f * slope_;
    return steepest * (magnitude(to_float(x) + 0.5f - x_) + magnitude(to_float(y) + 0.5f - y_));
  }
  /// The least and the most that it is within so many pixels.
  LANE_FUNCTION Lanes nearest(float pixels) const { return raised(change(pixels)); }
  LANE_FUNCTION Lanes farthest(float pixels) const { return raised(-change(pixels)); }
  /// How far behind it the map may have kept its depth, which must be compared within so many
  /// pixels. What lies deeper is another surface.
  LANE_FUNCTION Lanes thickness(float pixels) const {
    constexpr float kMargin = 1.25f;  // in perspective the slope is another one there
    return kMargin * most_shadow_gap(slope_, pixel_, pixels);
  }

 private:
  LANE_FUNCTION Lanes change(float pixels) const {
    return (magnitude(slope_x_) + magnitude(slope_y_)) * pixels;
  }
  /// In perspective it is the depth's reciprocal that changes evenly.
  LANE_FUNCTION Lanes raised(Lanes by) const {
    constexpr float kLeast = 1e-3f;
    return perspective_ ? depth_ / at_least(1 + by, kLeast) : depth_ - by;
  }

  const bool perspective_;
  const Lanes x_, y_;
  Lanes depth_, pixel_, slope_x_, slope_y_;
  Lanes slope_;  ///< the depth's change per pixel, at most
};

/// The share of the samples around points that lie before what throws shadows. Those beyond the end
/// of the surface don't count, or light would fall in along the edges of a closed room. Nor do
/// those beyond the border of the picture, for points in it: the next face of a point light's map
/// shows them.
Lanes LightShadows::lit_share(const Face &face, Lanes x, Lanes y, const SurfacePlane &plane,
                              Jitter jitter) {
  const Image &image = *face.image;
  const Lanes left = x - face.radius, low = y - face.radius;
  const Lanes thickness = plane.thickness(face.radius + 1);
  Mask shadowed = {}, above = {}, counted = {};
  for (int row = 0; row < face.rows; ++row) {
    for (int column = 0; column < face.columns; ++column) {
      // Anywhere in its cell of the grid.
      const Lanes across = (static_cast<float>(column) + 0.5f) + 0.5f * jitter.next();
      const Lanes up = (static_cast<float>(row) + 0.5f) + 0.5f * jitter.next();
      const Mask x_place = to_integer(left + across * face.column_width);
      const Mask y_place = to_integer(low + up * face.row_height);
      const Mask px = clamped(x_place, image.width - 1), py = clamped(y_place, image.height - 1);
      const Mask is_in_picture = (px == x_place) & (py == y_place);
      const Lanes stored = image.depths(px, py), depth = plane.depth_at(x_place, y_place);
      Lanes bias = {};
      if (face.bias > 0) bias = face.bias + (0.5f * jitter.next() + 0.5f) * face.bias_range;
      shadowed -= is_in_picture & (stored + bias < depth);
      above -= is_in_picture & (stored + bias + plane.rise_to(x_place, y_place) < depth);
      counted -= is_in_picture & (stored <= depth + thickness);
    }
  }
  const Mask centred = (x >= 0) & (x < static_cast<float>(image.width)) & (y >= 0) &
                       (y < static_cast<float>(image.height));
  const Mask samples = centred & (counted > 0) ? counted : Mask{} + face.rows * face.columns;
  const Lanes scale = 1 / to_float(samples);
  const Lanes lit = 1 - to_float(shadowed) * scale, lit_at_most = 1 - to_float(above) * scale;
  // A lit floor must not get darker where a lit wall rises from it. In deep shadow everything
  // counts, or the same floor would be bright at the wall's other foot. From half light on, only
  // what stands higher than a wall does; between them one leads evenly to the other.
  return 2 * lit < lit_at_most ? 2 * lit : lit_at_most;
}

LightShadows::Answer LightShadows::look_up(const Face &face, const LaneVector &points,
                                           const LaneVector &normals, const Mask &wanted) {
  constexpr float kNeighbours = 64;  // pixels between points that are tested together
  const Image &image = *face.image;
  const auto through = [&](int column) {
    const auto &m = face.to_pixels.m;
    return points.x * m[0][column] + points.y * m[1][column] + points.z * m[2][column] +
           m[3][column];
  };
  const Lanes depth = through(3);
  const Mask before = image.perspective ? wanted & (depth > 0) : wanted;
  const Lanes scale = image.perspective ? 1 / at_least(depth, 1e-20f) : lanes(1);
  const Lanes x = through(0) * scale, y = through(1) * scale;
  const float r = face.radius;
  const auto lies_within = [&](Lanes place, float margin, int first, int end) {
    return (place - margin >= static_cast<float>(first)) &
           (place + margin <= static_cast<float>(end));
  };
  Answer answer = {lanes(1), Mask{}, Mask{}, Mask{}};
  answer.covered = before & lies_within(x, r, 0, image.width) & lies_within(y, r, 0, image.height);
  const Mask known = before & (depth > image.min_depth) &
                     lies_within(x, -r, image.min_x, image.max_x + 1) &
                     lies_within(y, -r, image.min_y, image.max_y + 1);
  if (!any(known)) return answer;
  answer.inside = known & answer.covered & lies_within(x, r, image.min_x, image.max_x + 1) &
                  lies_within(y, r, image.min_y, image.max_y + 1);
  answer.partly = known & ~answer.inside;

  // Most points lie before or behind all depths around them. Mostly they are neighbours.
  const auto end = [&](Lanes place) { return least(known ? place : lanes(FLT_MAX)); };
  const Window all = {end(x) - r, r - end(-x), end(y) - r, r - end(-y)};
  const bool are_near = all.right - all.left + all.high - all.low < kNeighbours;
  const Image::Range around = are_near ? range_in(image, all) : Image::Range{};
  if (are_near && around.nearest >= Image::kNoDepth) return answer;

  const SurfacePlane plane(face, normals, x, y, depth);
  const Lanes nearest = plane.nearest(r + 1), farthest = plane.farthest(r + 1);
  Mask open = known;
  const auto decide = [&](const Mask &which, const Image::Range &around) {
    const Mask dark =
        which & answer.inside & (around.farthest + face.bias + face.bias_range < nearest);
    answer.visible = dark ? Lanes{} : answer.visible;
    open &= ~(dark | (which & (around.nearest + face.bias >= farthest)));
  };
  if (are_near) {
    decide(known, around);
  } else {
    for (int i = 0; i < kLanes; ++i) {
      if (!known[i]) continue;
      decide(kLaneNumbers == i, range_in(image, {x[i] - r, x[i] + r, y[i] - r, y[i] + r}));
    }
  }
  if (!any(open)) return answer;

  const Lanes share = lit_share(face, x, y, plane, Jitter(points, open));
  answer.visible = open ? share : answer.visible;
  return answer;
}

VECTORISED void LightShadows::find(const LaneVector &points, const LaneVector &normals,
                                   const Mask &wanted, Lanes &visible, Lanes &attenuation) const {
  visible = attenuation = lanes(1);
  Mask open = wanted;
  for (const Map &map : maps_) {
    Mask uncovered = open;
    for (const Face &face : map.faces) {
      const Answer answer = look_up(face, points, normals, uncovered);
      const Mask counts = answer.inside | (answer.partly & (answer.visible < visible));
      visible = counts ? answer.visible : visible;
      attenuation = counts ? lanes(map.attenuation) : attenuation;
      open &= ~answer.inside;
      uncovered &= ~answer.covered;
      if (!any(uncovered)) break;
    }
    if (!any(open)) return;
  }
}

}  // namespace qv
