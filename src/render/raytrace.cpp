/*
 * Instances get what ray tracing needs to know of them in two passes over the scene tree. A walk
 * stores matrices and flags, then the boxes are built from the leaves up, since each box is made
 * of those below it. Both passes write to one record per instance, created by whichever comes to
 * it first.
 */
#include "render/raytrace.h"

#include <unordered_map>
#include <vector>

#include "core/report.h"
#include "scene/extents.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

using Box = std::optional<BoundingBox>;

void include(Box &target, const Box &source) {
  if (source) unite(target, *source);
}

Box transformed(const Box &box, const QdMatrix &matrix) {
  return box ? Box(transform_box(*box, matrix)) : Box();
}

RaytraceData &data_of(Instance &instance) {
  if (!instance.raytrace) instance.raytrace = std::make_unique<RaytraceData>();
  return *instance.raytrace;
}

// An instance without a master sets only the first of the two emptiness flags.
Walk raytrace_preprocess_instances(WalkState &state) {
  auto &instance = static_cast<Instance &>(state.node());
  RaytraceData &data = data_of(instance);
  data.matrix = state.world_matrix();
  matrix_invert(data.matrix, data.inverse_matrix);
  data.no_master = !instance.master;
  data.no_primitives = instance.master && instance.master->primitives.empty();
  data.hidden = state.hidden;
  return Walk::go_on;
}

/// Fills the boxes from the leaves to the root. A master object that several instances share is
/// measured once, and no depth of the tree exhausts the stack.
class BoxBuilder {
 public:
  void run(Instance &root) {
    visit(root);
    while (!stack_.empty()) {
      auto &[node, entered] = stack_.back();
      // The mark is set before entering, because entering pushes onto the stack and may move its
      // steps. A node stays below what it pushed and is left once all that is done.
      if (!std::exchange(entered, true)) {
        enter(*node);
      } else {
        leave(*node);
        stack_.pop_back();
      }
    }
  }

 private:
  struct Step {
    HierarchyNode *node;
    bool entered;
  };

  void visit(HierarchyNode &node) { stack_.push_back({&node, false}); }

  void enter(HierarchyNode &node) {
    Object *master = node.is_object() ? nullptr : static_cast<Instance &>(node).master;
    if (master && !children_of_masters_.contains(master)) visit(*master);
    for (Instance *child : node.children) visit(*child);
  }

  void leave(HierarchyNode &node) {
    Box children;
    // A child's total box already includes the child's own matrix, so it can be united here as it
    // is.
    for (Instance *child : node.children) include(children, data_of(*child).total_box);
    if (node.is_object()) {
      children_of_masters_[static_cast<Object *>(&node)] = children;
      return;
    }
    auto &instance = static_cast<Instance &>(node);
    RaytraceData &data = data_of(instance);
    data.children_box = children;
    // The record may be from an earlier run, so boxes that an instance without a master does not
    // fill are emptied.
    data.prims_box = data.master_children_box = std::nullopt;
    if (instance.master) {
      data.prims_box = transformed_bounds(*instance.master, instance.matrix);
      data.master_children_box =
          transformed(children_of_masters_[instance.master], instance.matrix);
    }
    // From here on boxes are in the parent's space, whereas `children_box` stays in the instance's
    // own. If the matrix moves by 5 in x, children from 0 to 1 count as 5 to 6. Only the total
    // includes the master's children.
    data.geometry_box = data.prims_box;
    include(data.geometry_box, transformed(children, instance.matrix));
    data.total_box = data.geometry_box;
    include(data.total_box, data.master_children_box);
  }

  std::vector<Step> stack_;
  std::unordered_map<const Object *, Box> children_of_masters_;
};

}  // namespace

void prepare_raytrace(const Instance *subset) {
  if (subset) free_raytrace_data();
  if (!g_scene->quiet) {
    report(Severity::info, "INFO_RT_PREPROCESS", "raytrace_subset_of_children()");
  }
  walk_tree(raytrace_preprocess_instances, {.subset = subset});
  // The boxes are built from the world's root even when a subset is given.
  BoxBuilder().run(*g_scene->world);
}

void free_raytrace_data() {
  for (Instance &instance : g_scene->instances) instance.raytrace.reset();
}

}  // namespace qv
