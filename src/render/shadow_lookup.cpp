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

LANE_FUNCTION Mask round_down(Lanes x) {
  const Mask whole = to_integer(x);
  return whole + (to_float(whole) > x);
}
LANE_FUNCTION Mask round_up(Lanes x) {
  const Mask whole = to_integer(x);
  return whole - (to_float(whole) < x);
}

/// Pixels of a map, with both ends.
struct Window {
  Mask left, right, low, high;
};

LANE_FUNCTION Mask clamped(Mask x, int low, int high) {
  x = x > low ? x : Mask{} + low;
  return x < high ? x : Mask{} + high;
}

LANE_FUNCTION int least(Mask x) {
  for (const int distance : {4, 2, 1}) {
    const Mask other = __builtin_shuffle(x, kLaneNumbers ^ distance);
    x = x < other ? x : other;
  }
  return x[0];
}

/// What the depths in a part of an image lie between.
LANE_FUNCTION Image::Range range_in(const Image &image, unsigned left, unsigned right, unsigned low,
                                    unsigned high) {
  Image::Range all;
  for (unsigned row = low / Image::kBlock; row <= high / Image::kBlock; ++row) {
    for (unsigned column = left / Image::kBlock; column <= right / Image::kBlock; ++column) {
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
  Mask inside;  ///< the map knows all around the point
  Mask partly;  ///< the point lies at the border of what the map knows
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
  constexpr float kNoBias = 1e-5f;
  if (settings.bias0 > kNoBias && settings.bias1 > kNoBias) {
    bias = settings.bias0;
    bias_range = settings.bias1 - settings.bias0;
  }
  bias_scale = kMostBias * static_cast<float>(image.width) * divisor /
               (std::abs(image.light_to_pixels.m[0][0]) * std::max(bias, kNoBias));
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

/// The share of the samples around points that lie before what throws shadows. `left` and `low` are
/// where the samples begin. For points in the picture those beyond its border don't count, since
/// shadows go on there: the next face of a point light's map shows them.
Lanes LightShadows::lit_share(const Face &face, Lanes left, Lanes low, Lanes depth,
                              Lanes bias_scale, Jitter jitter) {
  const Image &image = *face.image;
  const auto is_in_picture = [&](const Mask &x, const Mask &y) {
    return (x >= 0) & (x < image.width) & (y >= 0) & (y < image.height);
  };
  Mask shadowed = {}, counted = {};
  for (int row = 0; row < face.rows; ++row) {
    for (int column = 0; column < face.columns; ++column) {
      // Anywhere in its cell of the grid.
      const Lanes across = (static_cast<float>(column) + 0.5f) + 0.5f * jitter.next();
      const Lanes up = (static_cast<float>(row) + 0.5f) + 0.5f * jitter.next();
      const Mask x_place = to_integer(left + across * face.column_width);
      const Mask y_place = to_integer(low + up * face.row_height);
      const Mask px = clamped(x_place, image.min_x, image.max_x);
      const Mask py = clamped(y_place, image.min_y, image.max_y);
      const Mask is_known = (px == x_place) & (py == y_place);
      const Lanes stored = is_known ? image.depths(px, py) : lanes(Image::kNoDepth);
      const Lanes bias = face.bias + (0.5f * jitter.next() + 0.5f) * face.bias_range;
      shadowed -= stored + bias_scale * bias < depth;
      counted -= is_in_picture(x_place, y_place);
    }
  }
  const Mask centred = is_in_picture(to_integer(left + face.radius), to_integer(low + face.radius));
  const Mask samples = centred & (counted > 0) ? counted : Mask{} + face.rows * face.columns;
  return 1 - to_float(shadowed) / to_float(samples);
}

LightShadows::Answer LightShadows::look_up(const Face &face, const LaneVector &points,
                                           const Mask &wanted) {
  constexpr int kNeighbours = 64;  // pixels between points that are tested together
  const Image &image = *face.image;
  const auto through = [&](int column) {
    const auto &m = face.to_pixels.m;
    return points.x * m[0][column] + points.y * m[1][column] + points.z * m[2][column] +
           m[3][column];
  };
  const Lanes depth = through(3);
  Answer answer = {lanes(1), Mask{}, Mask{}};
  const Mask behind_some = wanted & (depth > image.min_depth);
  if (!any(behind_some)) return answer;

  const Lanes bias_scale =
      at_most(image.perspective ? face.bias_scale * depth : lanes(face.bias_scale), 1);
  const Lanes scale = image.perspective ? 1 / at_least(depth, image.min_depth) : lanes(1);
  Lanes x = through(0) * scale, y = through(1) * scale;
  const float r = face.radius;
  const auto reaches = [&](Lanes place, int first, int last) {
    return (place + r > static_cast<float>(first - 1)) & (place - r < static_cast<float>(last + 1));
  };
  const Mask known =
      behind_some & reaches(x, image.min_x, image.max_x) & reaches(y, image.min_y, image.max_y);
  if (!any(known)) return answer;
  // The others may lie too far away for whole numbers.
  x = known ? x : Lanes{};
  y = known ? y : Lanes{};
  const Window wide = {round_down(x - r), round_up(x + r), round_down(y - r), round_up(y + r)};
  const Window window = {
      clamped(wide.left, image.min_x, image.max_x), clamped(wide.right, image.min_x, image.max_x),
      clamped(wide.low, image.min_y, image.max_y), clamped(wide.high, image.min_y, image.max_y)};
  answer.partly = known & ((window.left != wide.left) | (window.right != wide.right) |
                           (window.low != wide.low) | (window.high != wide.high));
  answer.inside = known & ~answer.partly;

  // Most points lie before or behind all depths around them. Mostly they are neighbours.
  Mask open = known;
  const auto decide = [&](const Mask &which, const Image::Range &around) {
    const Mask dark = which & answer.inside &
                      (around.farthest + bias_scale * (face.bias + face.bias_range) < depth);
    answer.visible = dark ? Lanes{} : answer.visible;
    open &= ~(dark | (which & (around.nearest + bias_scale * face.bias >= depth)));
  };
  const Window all = {known ? window.left : Mask{} + image.max_x, known ? window.right : Mask{},
                      known ? window.low : Mask{} + image.max_y, known ? window.high : Mask{}};
  const int left_most = least(all.left), right_most = -least(-all.right);
  const int lowest = least(all.low), highest = -least(-all.high);
  if (right_most - left_most + highest - lowest < kNeighbours) {
    decide(known, range_in(image, left_most, right_most, lowest, highest));
  } else {
    for (int i = 0; i < kLanes; ++i) {
      if (!known[i]) continue;
      decide(kLaneNumbers == i,
             range_in(image, window.left[i], window.right[i], window.low[i], window.high[i]));
    }
  }
  if (!any(open)) return answer;

  const Lanes share = lit_share(face, x - r, y - r, depth, bias_scale, Jitter(points, open));
  answer.visible = open ? share : answer.visible;
  return answer;
}

VECTORISED void LightShadows::find(const LaneVector &points, const Mask &wanted, Lanes &visible,
                                   Lanes &attenuation) const {
  visible = attenuation = lanes(1);
  Mask open = wanted;
  for (const Map &map : maps_) {
    for (const Face &face : map.faces) {
      const Answer answer = look_up(face, points, open);
      const Mask counts = answer.inside | (answer.partly & (answer.visible < visible));
      visible = counts ? answer.visible : visible;
      attenuation = counts ? lanes(map.attenuation) : attenuation;
      open &= ~answer.inside;
      if (!any(open)) return;
    }
  }
}

}  // namespace qv
