/*
 * Builds bounding boxes from the bottom up: a primitive's box is brought into object space, an
 * object's boxes go through a world matrix, and a walk over the tree unites what the instances
 * contribute. A box stored on the object takes the place of those of its primitives. An empty
 * optional means "no box" throughout, and only the API command turns it into a pair of vectors.
 */
#include "scene/extents.h"

#include "core/args.h"
#include "core/library.h"
#include "quivex/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

/// A primitive's box in the space of its object. Surface switches have none.
std::optional<BoundingBox> primitive_bounds(Primitive &primitive) {
  std::optional<BoundingBox> box = primitive.bounds(true);
  if (box && primitive.matrix) box = transform_box(*box, *primitive.matrix);
  return box;
}

}  // namespace

std::optional<BoundingBox> object_bounds(const Object &object) {
  if (object.bounding_box) return object.bounding_box;
  std::optional<BoundingBox> all;
  for (const auto &primitive : object.primitives) {
    if (const auto box = primitive_bounds(*primitive)) unite(all, *box);
  }
  return all;
}

std::optional<BoundingBox> transformed_bounds(const Object &object, const QdMatrix &matrix) {
  std::optional<BoundingBox> all;
  // Tested before the stored box: an object without primitives yields nothing here even if it was
  // given a box, whereas object_bounds() would return that box.
  if (object.primitives.empty()) return all;
  if (object.bounding_box) return transform_box(*object.bounding_box, matrix);
  // One by one: turned boxes of parts are tighter than the turned box of the whole.
  for (const auto &primitive : object.primitives) {
    if (const auto box = primitive_bounds(*primitive)) unite(all, transform_box(*box, matrix));
  }
  return all;
}

std::optional<BoundingBox> worldspace_extents(
    bool shadow_casters_only, const std::function<bool(const Instance &)> &leaves_out) {
  std::optional<BoundingBox> all;
  walk_tree([&](const WalkState &state) {
    const Instance &instance = static_cast<Instance &>(state.node());
    if (state.hidden || !instance.master) return Walk::go_on;
    if (shadow_casters_only && !instance.casts_shadows) return Walk::go_on;
    // An empty function leaves nothing out; it has to be tested first because calling an empty
    // std::function throws.
    if (leaves_out && leaves_out(instance)) return Walk::go_on;
    if (const auto box = transformed_bounds(*instance.master, state.world_matrix())) {
      unite(all, *box);
    }
    return Walk::go_on;
  });
  return all;
}

}  // namespace qv

using namespace qv;

void Qv_Compute_Worldspace_Extents(QdVector *minimum, QdVector *maximum, ...) {
  COMMAND_ARGS(args, "Qv_Compute_Worldspace_Extents()", maximum);
  api_entry_check(args.caller());
  bool shadow_casters_only = false;
  while (const QdToken keyword = args.next_group()) {
    if (keyword == qk_excludensci) {
      shadow_casters_only = true;
      if (!args.end_group()) return;
    } else if (!args.skip_bad_token()) {
      return;
    }
  }
  // The outputs are written only once the whole argument list has been accepted, so after an early
  // return the caller's vectors keep their old values.
  if (!args.ended()) return;

  const std::optional<BoundingBox> box = worldspace_extents(shadow_casters_only);
  *minimum = box ? box->minimum : kNoBoxMinimum;
  *maximum = box ? box->maximum : -kNoBoxMinimum;
}
