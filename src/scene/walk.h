// The walk of the instance tree that every renderer, picker and exporter uses.
#pragma once

#include <functional>
#include <vector>

#include "scene/hierarchy.h"

namespace qv {

/// What a callback answers.
enum class Walk { go_on = 0, stop = 1, skip_below = 2, skip_children = 3 };

/// Where the walk stands, and what the node there inherits.
struct QvWalkState {
  std::vector<HierarchyNode *> nodes;  ///< the path: nodes[depth] is the current node, of world 1
  std::vector<QdMatrix> matrices;      ///< their composite matrices; entry 0 is the identity
  int depth = 0;

  Surface_Type *surface = nullptr;            ///< in force
  HierarchyNode *surface_provider = nullptr;  ///< the node that supplies it
  QvInstance *selected_ancestor = nullptr;    ///< the first selected one, "world" when none is
  bool in_selection = false;
  bool hidden = false;
  bool has_next_sibling = false;
  bool has_children = false;
  bool empty_master = false;  ///< the node's master object has no primitives
  uint32_t path_key = 0;
  int callbacks_made = 0;

  HierarchyNode &node() const { return *nodes[depth]; }
  const QdMatrix &world_matrix() const { return matrices[depth]; }
};

using QvWalkCallback = std::function<Walk(QvWalkState &)>;

struct WalkOptions {
  /// Starts the callbacks at this instance and ends the walk after its subtree.
  const QvInstance *subset = nullptr;
  /// Also visits master objects without primitives, as levels of their own.
  bool object_levels = false;
};

/// Depth-first from "world", parents before children. Answers the number of instances visited.
int walk_tree(const QvWalkCallback &callback, const WalkOptions &options = {});

/// The state at an instance. False when it is not below "world".
bool find_in_tree(const QvInstance &instance, QvWalkState &state);

/// An instance's matrix to the world; its own matrix, and false, when it is not below "world".
bool get_instance_world_matrix(const QvInstance &instance, QdMatrix &out);

}  // namespace qv
