/*
 * Gathers the boxes of the shown primitives in world space and picks those that matter as shadow
 * casters for a light. The constructor walks the scene tree once, and add() appends to boxes_ and
 * casts_ in step, so that one index serves both; flat casters are also noted in plates_ with the
 * index of their box. casters() only reads these lists, so one object can serve many lights.
 */
#include "render/shadow_scene.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

/// How far a surface may carry polygons out of their box.
float growth(const Surface *surface) {
  // The sign of the depth doesn't matter: -2 gives a margin of 2 on every side.
  if (!surface || !surface->render_model) return 0;
  const RenderModel::Extrude &extrude = surface->render_model->extrude;
  return extrude.enabled ? std::abs(extrude.depth) : 0;
}

BoundingBox grown(const BoundingBox &box, float by) {
  const QdVector margin = {by, by, by};
  return {box.minimum - margin, box.maximum + margin};
}

/// The edges of a box, from the shortest to the longest.
std::array<QdVector, 3> edges_of(const BoxCorners &corners) {
  // To the neighbours of the first corner.
  std::array edges = {corners[3] - corners[0], corners[5] - corners[0], corners[7] - corners[0]};
  std::ranges::sort(edges, {}, [](const QdVector &edge) { return dot(edge, edge); });
  return edges;
}

}  // namespace

ShadowScene::ShadowScene() {
  walk_tree([&](const WalkState &state) {
    const auto &instance = static_cast<const Instance &>(state.node());
    if (state.hidden || !instance.shows_geometry()) return Walk::go_on;
    if (!instance.casts_shadows && !instance.shadowed) return Walk::go_on;
    // A local copy, so a surface switch holds for the later primitives of this instance but not
    // for other nodes.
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
  // casters() looks at the first plates only, so the widest must lead.
  std::ranges::sort(plates_, std::greater{}, &Plate::width);
}

void ShadowScene::add(Primitive &primitive, QdMatrix matrix, const Surface *surface, bool casts) {
  const auto box = primitive.bounds(true);
  if (!box) return;
  // The primitive's own matrix stands on the left, so it acts before that of the instance.
  if (primitive.matrix) matrix = matrix_multiply(*primitive.matrix, matrix);
  const float growing = growth(surface);
  BoxCorners corners;
  std::ranges::transform(bbox_to_corners(grown(*box, growing)), corners.begin(),
                         [&](const QvPoint &p) { return transform_position(xyz(p), matrix); });
  if (!std::ranges::all_of(corners, is_finite)) return;
  boxes_.push_back(corners);
  // A shadow catcher keeps its box in boxes_ but never counts as a caster.
  casts_.push_back(casts && !(surface && surface->shadow_catcher));
  if (!casts_.back() || growing != 0) return;

  constexpr float kFlat = 1e-5f;  // of the width
  const auto edges = edges_of(corners);
  QdVector normal = cross(edges[1], edges[2]);
  if (vector_normalize_length(normal) < 0) return;
  const float width = vector_length(edges[1]);
  // The shortest edge is measured along the normal of the other two. A box of 10 by 4 by 0 has
  // width 4, so it may be up to 4e-5 thick and still be a plate.
  if (std::abs(dot(edges[0], normal)) <= kFlat * width) {
    plates_.push_back({boxes_.size() - 1, normal, width});
  }
}

std::vector<BoxCorners> ShadowScene::casters(const LightSource &light) const {
  constexpr size_t kMostPlates = 16;  // the others don't make the map much wider
  constexpr float kRounding = 2e-6f;
  // is_needed marks boxes that stand in for a dropped plate. They must stay casters, or the reason
  // for dropping it would be gone.
  std::vector<bool> throws = casts_, is_needed(boxes_.size());
  for (const auto &[number, normal, width] : plates_ | std::views::take(kMostPlates)) {
    if (is_needed[number]) continue;
    const BoxCorners &plate = boxes_[number];
    const QdVector up = dot(light.way_from(plate[0]), normal) > 0 ? normal : -normal;
    const auto height = [&](const QdVector &p) { return dot(p, up); };
    const float level = std::ranges::min(plate | std::views::transform(height));
    // The tolerance grows with the plate and its distance from the origin, as float errors do: a
    // corner distance of 100 at level 50 gives 3e-4.
    const float rounding = kRounding * (vector_length(plate[0] - plate[1]) + std::abs(level));
    std::vector<size_t> behind;
    for (size_t i = 0; i < boxes_.size(); ++i) {
      const float lowest = std::ranges::min(boxes_[i] | std::views::transform(height));
      if (i != number && lowest < level - rounding) behind.push_back(i);
    }
    // The plate stays if something behind it throws no shadow, as its own shadow might be missed
    // there. With nothing behind, the test holds and the plate goes. Once a ground is dropped, it
    // no longer throws, so a flat table top above it stays.
    if (!std::ranges::all_of(behind, [&](size_t i) { return throws[i]; })) continue;
    throws[number] = false;
    for (const size_t i : behind) is_needed[i] = true;
  }
  std::vector<BoxCorners> casters;
  for (size_t i = 0; i < boxes_.size(); ++i) {
    if (throws[i]) casters.push_back(boxes_[i]);
  }
  return casters;
}

}  // namespace qv
