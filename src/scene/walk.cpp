#include "scene/walk.h"

#include <iterator>

#include "scene/scene.h"

namespace qv {
namespace {

using Path = std::vector<HierarchyNode *>;

void reset(WalkState &state) {
  Instance *world = g_scene->world;
  static_cast<WalkInheritance &>(state) = {
      .surface = &g_scene->surfaces.front(), .surface_provider = world, .selected_ancestor = world};
  state.nodes.assign(1, world);
  state.matrices.assign(1, kIdentity);
  state.depth = 0;
  state.has_next_sibling = false;
  state.callbacks_made = 0;
}

void descend(WalkState &state, int depth, HierarchyNode &node, const QdMatrix &world_matrix) {
  const size_t size = static_cast<size_t>(depth) + 1;
  if (state.nodes.size() < size) {
    state.nodes.resize(size);
    state.matrices.resize(size);
  }
  state.nodes[depth] = &node;
  state.matrices[depth] = world_matrix;
  state.depth = depth;
  // Sums of addresses would often agree: each step of the path has a weight of its own.
  state.path_key =
      (state.path_key + static_cast<uint32_t>(reinterpret_cast<uintptr_t>(&node) >> 4)) *
      0x9e3779b1u;
}

/// Steps down to an instance. The state holds what its parent hands on.
void enter_instance(WalkState &state, int depth, Instance &instance) {
  descend(state, depth, instance, matrix_multiply(instance.matrix, state.matrices[depth - 1]));

  if (!state.surface->pass_to_children) {
    state.surface = &g_scene->surfaces.front();
    state.surface_provider = &instance;
  }
  if (instance.surface) {
    state.surface = instance.surface.get();
    state.surface_provider = &instance;
  } else if (instance.master && instance.master->surface) {
    state.surface = instance.master->surface.get();
    state.surface_provider = instance.master;
  }
  if (instance.selected && !state.in_selection) {
    state.in_selection = true;
    state.selected_ancestor = &instance;
  }
  state.hidden = instance.hidden || (instance.inherit_hidden && state.hidden);
  state.has_children = !instance.children.empty();
  state.empty_master = instance.master && instance.master->primitives.empty();
}

/// Steps down to the level of a master object, which stands where its instance does.
void enter_object(WalkState &state, Object &object) {
  const QdMatrix world_matrix = state.world_matrix();
  descend(state, state.depth + 1, object, world_matrix);
  state.has_next_sibling = false;
  state.has_children = !object.children.empty();
  state.empty_master = false;
}

class TreeWalker {
 public:
  TreeWalker(const WalkCallback &callback, bool object_levels)
      : callback_(callback), object_levels_(object_levels) {
    reset(state_);
  }

  /// Walks the subtree of the path's last instance.
  int walk(const Path &path) {
    for (HierarchyNode *node : path) {
      if (!node->is_object()) {
        enter_instance(state_, state_.depth + 1, static_cast<Instance &>(*node));
      } else if (object_levels_) {
        enter_object(state_, static_cast<Object &>(*node));
      }
    }
    const HierarchyNode *parent = path.size() > 1 ? path[path.size() - 2] : nullptr;
    state_.has_next_sibling = parent && *std::prev(parent->children.end()) != path.back();

    bool go_on = visit();
    while (go_on && !pending_.empty()) {
      Siblings &siblings = pending_.back();
      if (siblings.next == siblings.end) {
        pending_.pop_back();
        continue;
      }
      Instance &child = **siblings.next++;
      siblings.fetch_ahead();
      static_cast<WalkInheritance &>(state_) = siblings.inherited;
      enter_instance(state_, siblings.depth, child);
      state_.has_next_sibling = siblings.next != siblings.end;
      go_on = visit();
    }
    return state_.callbacks_made;
  }

 private:
  /// Children of one node that are still to be visited.
  struct Siblings {
    ChildList::iterator next, end;
    int depth;
    WalkInheritance inherited;
    ChildList::iterator fetched = next;

    /// Instances lie scattered in memory: in a large scene, most of a walk was waiting for each.
    void fetch_ahead() {
      if (fetched == end) return;
      const Instance &instance = **fetched++;
      for (const void *part : std::initializer_list<const void *>{
               &instance, &instance.matrix, &instance.children, &instance.surface, &instance.hidden,
               &instance.master}) {
        __builtin_prefetch(part);
      }
    }
  };

  /// Calls back for the current instance and notes what lies below it. False: the walk ends.
  bool visit() {
    const Instance &instance = static_cast<Instance &>(state_.node());
    const WalkInheritance inherited = state_;
    const int depth = state_.depth;

    ++state_.callbacks_made;
    const Walk answer = callback_(state_);
    if (answer == Walk::stop) return false;
    if (answer == Walk::skip_below) return true;

    // The children of the master object come first, so they go on top.
    if (answer != Walk::skip_children) add_children(instance, depth + 1, inherited);
    if (!instance.master) return true;
    if (!object_levels_ || !instance.master->primitives.empty()) {
      add_children(*instance.master, depth + 1, inherited);
      return true;
    }

    static_cast<WalkInheritance &>(state_) = inherited;
    enter_object(state_, *instance.master);
    const WalkInheritance below = state_;
    const Walk object_answer = callback_(state_);
    if (object_answer == Walk::stop) return false;
    if (object_answer == Walk::go_on) add_children(*instance.master, depth + 2, below);
    return true;
  }

  void add_children(const HierarchyNode &parent, int depth, const WalkInheritance &inherited) {
    if (parent.children.empty()) return;
    Siblings &siblings = pending_.emplace_back(
        Siblings{parent.children.begin(), parent.children.end(), depth, inherited});
    constexpr int kAhead = 4;
    for (int i = 0; i < kAhead; ++i) siblings.fetch_ahead();
  }

  const WalkCallback &callback_;
  const bool object_levels_;
  WalkState state_;
  std::vector<Siblings> pending_;
};

/// The nodes from "world" to an instance's first place in the tree, with the master objects that
/// the path runs through. Empty when there is none.
Path path_to(const Instance &instance) {
  Instance *world = g_scene->world;
  Path path;
  // The walk hands out nodes that may be changed.
  HierarchyNode *node = const_cast<Instance *>(&instance);
  for (; node && node != world && !node->is_object();
       node = static_cast<Instance *>(node)->parent) {
    path.push_back(node);
  }
  if (!node) return {};

  Path top = {world};
  if (node != world) {
    // A master object can have several places: only the walk tells the first.
    top.clear();
    walk_tree(
        [&](WalkState &state) {
          if (&state.node() != node) return Walk::go_on;
          top.assign(state.nodes.begin() + 1, state.nodes.begin() + state.depth + 1);
          return Walk::stop;
        },
        {.object_levels = true});
    if (top.empty()) return {};
  }
  top.insert(top.end(), path.rbegin(), path.rend());
  return top;
}

}  // namespace

int walk_tree(const WalkCallback &callback, const WalkOptions &options) {
  const Path path = options.subset ? path_to(*options.subset) : Path{g_scene->world};
  return path.empty() ? 0 : TreeWalker(callback, options.object_levels).walk(path);
}

bool find_in_tree(const Instance &instance, WalkState &state) {
  return walk_tree(
             [&](WalkState &found) {
               state = std::move(found);
               return Walk::stop;
             },
             {.subset = &instance}) != 0;
}

bool get_instance_world_matrix(const Instance &instance, QdMatrix &out) {
  const Path path = path_to(instance);
  if (path.empty()) {
    out = instance.matrix;
    return false;
  }
  out = kIdentity;
  for (const HierarchyNode *node : path) {
    if (!node->is_object()) out = matrix_multiply(node->matrix, out);
  }
  return true;
}

}  // namespace qv
