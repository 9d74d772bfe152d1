#include "render/raytrace.h"

#include <unordered_map>
#include <vector>

#include "core/report.h"
#include "scene/raytrace_data.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

using Box = std::optional<QvBoundingBox>;

void include(Box &target, const Box &source) {
  if (source) BB_Union(target, *source);
}

Box transformed(const Box &box, const QdMatrix &matrix) {
  return box ? Box(transform_bb(*box, matrix)) : Box();
}

QvRaytraceInstanceData &data_of(QvInstance &instance) {
  if (!instance.raytrace) instance.raytrace = std::make_unique<QvRaytraceInstanceData>();
  return *instance.raytrace;
}

Walk raytrace_preprocess_instances(QvWalkState &state) {
  auto &instance = static_cast<QvInstance &>(state.node());
  QvRaytraceInstanceData &data = data_of(instance);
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
  void run(QvInstance &root) {
    visit(root);
    while (!stack_.empty()) {
      auto &[node, entered] = stack_.back();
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
    QvObject *master = node.is_object() ? nullptr : static_cast<QvInstance &>(node).master;
    if (master && !children_of_masters_.contains(master)) visit(*master);
    for (QvInstance *child : node.children) visit(*child);
  }

  void leave(HierarchyNode &node) {
    Box children;
    for (QvInstance *child : node.children) include(children, data_of(*child).total_box);
    if (node.is_object()) {
      children_of_masters_[static_cast<QvObject *>(&node)] = children;
      return;
    }
    auto &instance = static_cast<QvInstance &>(node);
    QvRaytraceInstanceData &data = data_of(instance);
    data.children_box = children;
    data.prims_box = data.master_children_box = std::nullopt;
    if (instance.master) {
      data.prims_box = transformed(object_bounds(*instance.master), instance.matrix);
      data.master_children_box =
          transformed(children_of_masters_[instance.master], instance.matrix);
    }
    data.geometry_box = data.prims_box;
    include(data.geometry_box, transformed(children, instance.matrix));
    data.total_box = data.geometry_box;
    include(data.total_box, data.master_children_box);
  }

  std::vector<Step> stack_;
  std::unordered_map<const QvObject *, Box> children_of_masters_;
};

}  // namespace

void prepare_raytrace(const QvInstance *subset) {
  if (subset) free_raytrace_data();
  if (!qv_current_scene->quiet) {
    report(Severity::info, "INFO_RT_PREPROCESS", "raytrace_subset_of_children()");
  }
  walk_tree(raytrace_preprocess_instances, {.subset = subset});
  BoxBuilder().run(*qv_current_scene->world);
}

void free_raytrace_data() {
  for (QvInstance &instance : qv_current_scene->instances) instance.raytrace.reset();
}

}  // namespace qv
