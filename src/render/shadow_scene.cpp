#include "render/shadow_scene.h"

#include "render/shadow_map.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

/// How far a surface may carry polygons out of their box.
float growth(const Surface *surface) {
  if (!surface || !surface->render_model) return 0;
  const RenderModel::Extrude &extrude = surface->render_model->extrude;
  return extrude.enabled ? std::abs(extrude.depth) : 0;
}

float length(const QdVector &v) {
  return std::hypot(v.x, v.y, v.z);
}

BoundingBox grown(const BoundingBox &box, float by) {
  const QdVector margin = {by, by, by};
  return {box.minimum - margin, box.maximum + margin};
}

/// How deep things may stand in a ground, in parts of its width.
constexpr float kSunk = 1 / 64.0f;

/// True when a primitive is hardly more than its box, so that it throws no shadow on itself.
bool fills_box(const Primitive &primitive, const BoundingBox &box) {
  bool at_corners = true;
  const bool has_points = primitive.visit_points([&](const QdVector &p) {
    for (int axis = 0; axis < 3; ++axis) {
      const float low = component(box.minimum, axis), high = component(box.maximum, axis);
      at_corners &= component(p, axis) == low || component(p, axis) == high;
    }
  });
  return has_points && at_corners;
}

/// The lowest of boxes, for directions that are up. Each direction is worked out once.
class Depths {
 public:
  explicit Depths(const std::vector<BoxCorners> &boxes) : boxes_(boxes) {}

  /// How low the others reach besides a box. False for a direction too many.
  bool find(const QdVector &up, size_t besides, float &lowest) {
    constexpr size_t kMost = 16;
    auto known = std::ranges::find_if(found_, [&](const Found &found) {
      const QdVector off = found.up - up;
      return dot(off, off) < 1e-12f;
    });
    if (known == found_.end()) {
      if (found_.size() == kMost) return false;
      known = found_.insert(known, measure(up));
    }
    lowest = known->box == besides ? known->second : known->first;
    return true;
  }

 private:
  struct Found {
    QdVector up;
    size_t box = 0;  ///< the lowest one
    float first = FLT_MAX, second = FLT_MAX;
  };

  Found measure(const QdVector &up) const {
    Found found = {up};
    for (size_t i = 0; i < boxes_.size(); ++i) {
      float low = FLT_MAX;
      for (const QdVector &corner : boxes_[i]) low = std::min(low, dot(corner, up));
      if (low < found.first) {
        found.second = std::exchange(found.first, low);
        found.box = i;
      } else {
        found.second = std::min(found.second, low);
      }
    }
    return found;
  }

  const std::vector<BoxCorners> &boxes_;
  std::vector<Found> found_;
};

}  // namespace

std::array<QdVector, 3> edges_of(const BoxCorners &corners) {
  // To the neighbours of the first corner.
  std::array edges = {corners[3] - corners[0], corners[5] - corners[0], corners[7] - corners[0]};
  std::ranges::sort(edges, {}, [](const QdVector &edge) { return dot(edge, edge); });
  return edges;
}

ShadowScene::ShadowScene() {
  walk_tree([&](const WalkState &state) {
    const auto &instance = static_cast<const Instance &>(state.node());
    if (state.hidden || !instance.shows_geometry()) return Walk::go_on;
    if (!instance.casts_shadows && !instance.shadowed) return Walk::go_on;
    const Surface *surface = state.surface;
    for (const auto &primitive : instance.master->primitives) {
      if (primitive->kind == tok::SURFACE) {
        const SurfaceRef &next = static_cast<const SurfaceSwitch &>(*primitive).surface;
        if (next) surface = next.get();
      } else if (primitive->kind != tok::LINE) {
        add(*primitive, state.world_matrix(), surface, instance.casts_shadows);
      }
    }
    return Walk::go_on;
  });
  std::ranges::sort(plates_, std::greater{}, &Plate::width);
}

void ShadowScene::add(Primitive &primitive, QdMatrix matrix, const Surface *surface, bool casts) {
  const auto box = primitive.bounds(true);
  if (!box) return;
  if (primitive.matrix) matrix = matrix_multiply(*primitive.matrix, matrix);
  const float growing = growth(surface);
  BoxCorners corners;
  std::ranges::transform(bbox_to_corners(grown(*box, growing)), corners.begin(),
                         [&](const QvPoint &p) { return transform_position(xyz(p), matrix); });
  if (!std::ranges::all_of(corners, is_finite)) return;
  boxes_.push_back(corners);
  casts_.push_back(casts && !(surface && surface->shadow_catcher));
  if (!casts_.back() || growing != 0) return;

  constexpr float kFlat = 1e-5f, kSlab = 1 / 4.0f;  // of the width
  const auto edges = edges_of(corners);             // the first leads through a plate
  QdVector normal = cross(edges[1], edges[2]);
  if (vector_normalize_length(normal) < 0) return;
  const float width = length(edges[1]);
  const float flatness = std::abs(dot(edges[0], normal)) / width;
  const bool is_closed = primitive.kind == tok::BOX;  // a mesh may be an open tray
  if (flatness <= kFlat || (is_closed && flatness <= kSlab) ||
      (flatness <= kSunk && fills_box(primitive, *box))) {
    plates_.push_back({boxes_.size() - 1, normal, width});
  }
}

std::vector<BoxCorners> ShadowScene::casters(const LightSource &light, float bias) const {
  constexpr float kRounding = 2e-6f;
  Depths depths(boxes_);
  std::vector<bool> throws = casts_;
  for (const auto &[number, normal, width] : plates_) {
    const BoxCorners &plate = boxes_[number];
    const QdVector up = dot(light.way_from(plate[0]), normal) > 0 ? normal : -normal;
    float low = FLT_MAX, high = -FLT_MAX, lowest;
    for (const QdVector &corner : plate) {
      low = std::min(low, dot(corner, up));
      high = std::max(high, dot(corner, up));
    }
    if (!light.parallel && dot(light.place, up) < high) continue;
    if (!depths.find(up, number, lowest)) break;
    const float rounding = kRounding * (length(plate[0] - plate[1]) + std::abs(low));
    const float ground = std::max(low, high - kSunk * width);
    throws[number] = ground - lowest > std::max(rounding, std::min(bias, kMostBias * width));
  }
  std::vector<BoxCorners> casters;
  for (size_t i = 0; i < boxes_.size(); ++i) {
    if (throws[i]) casters.push_back(boxes_[i]);
  }
  return casters;
}

}  // namespace qv
