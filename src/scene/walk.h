// The walk of the instance tree that every renderer, picker and exporter uses.
#pragma once

#include <functional>
#include <vector>

#include "scene/hierarchy.h"

namespace qv {

/// What a callback answers.
enum class Walk { go_on = 0, stop = 1, skip_below = 2, skip_children = 3 };

/// What a node of the tree hands on to its children.
struct WalkInheritance {
  Surface *surface = nullptr;                 ///< in force
  HierarchyNode *surface_provider = nullptr;  ///< the node that supplies it
  Instance *selected_ancestor = nullptr;      ///< the first selected one, "world" when none is
  bool in_selection = false;
  bool hidden = false;    ///< by its own flag, or by a parent's that it inherits
  uint32_t path_key = 0;  ///< tells the paths to one instance apart
};

/// Where the walk stands, and what is in force there. What a callback changes in it lasts until the
/// callback returns.
struct WalkState : WalkInheritance {
  std::vector<HierarchyNode *> nodes;  ///< the path: nodes[depth] is the current node, of world 1
  std::vector<QdMatrix> matrices;      ///< their composite matrices; entry 0 is the identity
  int depth = 0;

  bool has_next_sibling = false;
  bool has_children = false;
  bool empty_master = false;  ///< the node's master object has no primitives
  int callbacks_made = 0;     ///< for instances only

  HierarchyNode &node() const { return *nodes[depth]; }
  const QdMatrix &world_matrix() const { return matrices[depth]; }
};

using WalkCallback = std::function<Walk(WalkState &)>;

struct WalkOptions {
  /// Starts the callbacks at this instance and ends the walk after its subtree. An instance that
  /// has several places in the tree is walked at the first.
  const Instance *subset = nullptr;
  /// Also visits master objects without primitives, as levels of their own.
  bool object_levels = false;
};

/// Depth-first from "world", parents before children. Answers the number of instances visited.
/// A callback may change the nodes, but must take none from the tree.
int walk_tree(const WalkCallback &callback, const WalkOptions &options = {});

/// The state at an instance, at its first place in the tree. False when it is not below "world".
bool find_in_tree(const Instance &instance, WalkState &state);

/// An instance's matrix to the world; its own matrix, and false, when it is not below "world".
bool get_instance_world_matrix(const Instance &instance, QdMatrix &out);

/// The box around everything that is neither hidden nor left out; nothing for a scene without
/// geometry.
std::optional<BoundingBox> worldspace_extents(
    bool shadow_casters_only = false,
    const std::function<bool(const Instance &)> &leaves_out = nullptr);

}  // namespace qv
