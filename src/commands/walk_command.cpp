// Qv_Walk_Tree: the walk of the tree for hosts.
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/scene.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

// The host sees this value in `hidden`, not 1, so the field is 0 or 4.
constexpr uint16_t kHiddenFlag = 4;

/// Keeps one record for each depth of the path and hands the current one to the host.
class HostWalk {
 public:
  HostWalk(intptr_t user1, intptr_t user2, QvWalkTreeCallback callback)
      : user1_(user1), user2_(user2), callback_(callback) {}

  // Depth counts from 1, so a node at depth 3 uses records_[2], and a depth of 0 would index out
  // of range. In a full walk the records before it still describe the ancestors, as each was
  // filled on the way down.
  Walk call(const WalkState &state) {
    const size_t depth = static_cast<size_t>(state.depth);
    if (records_.size() < depth) {
      records_.resize(depth);
      // Growing may move the storage, so all records get the new address, not just those added.
      // The vector never shrinks, which leaves the records in place when the walk comes back up.
      for (QvWalkInfo &record : records_) record.records = records_.data();
    }
    QvWalkInfo &info = records_[depth - 1];
    fill(state, info);
    // Without a callback the walk still runs to its end, which lets a host simply count the nodes.
    if (!callback_) return Walk::go_on;
    // Set beforehand, so a callback that leaves it alone lets the walk go on.
    QdInt result = 0;
    callback_(&info, &result);
    switch (result) {
      case 1:
        return Walk::stop;
      case 2:
      case 4:
        return Walk::skip_below;
      case 3:
        return Walk::skip_children;
      default:
        return Walk::go_on;
    }
  }

 private:
  void fill(const WalkState &state, QvWalkInfo &info) {
    HierarchyNode &node = state.node();
    // Siblings share the record of their depth, so it is cleared first; otherwise an object could
    // show the selection or hidden state of an instance filled in before it. This also wipes
    // `records`, which is set again further down.
    info = {};
    info.name = node.name.c_str();
    info.path_key = state.path_key;
    info.user1 = user1_;
    info.user2 = user2_;
    info.opened = node.opened;
    if (node.is_object()) {
      info.empty_object = 1;
    } else {
      const Instance &instance = static_cast<Instance &>(node);
      info.empty_instance = !instance.master;
      info.in_selection = state.in_selection;
      info.selected_ancestor = state.selected_ancestor->name.c_str();
      info.hidden = instance.hidden ? kHiddenFlag : 0;
    }
    info.surface = state.surface->name.c_str();
    info.surface_provider = state.surface_provider->name.c_str();
    info.surface_provider_kind = state.surface_provider->is_object() ? qk_object : qk_instance;
    info.depth = state.depth;
    info.has_next_sibling = state.has_next_sibling;
    info.has_children = state.has_children;
    info.empty_master = state.empty_master;
    info.world_matrix = state.world_matrix();
    info.local_matrix = node.matrix;
    info.callback = callback_;
    info.records = records_.data();
    info.node = static_cast<Entity *>(&node);
    info.selected_ancestor_node = static_cast<Entity *>(state.selected_ancestor);
    // This and the matrix reference below point into the walk's own state, so they hold only as
    // long as that state is unchanged.
    info.node_stack = reinterpret_cast<void *const *>(state.nodes.data());
    info.surface_record = static_cast<Entity *>(state.surface);
    info.world_matrix_reference = &state.world_matrix();
    info.inherited_hidden = state.hidden;
  }

  const intptr_t user1_, user2_;
  const QvWalkTreeCallback callback_;
  std::vector<QvWalkInfo> records_;
};

enum class Extent { all, subset, search };

/// Reads what is to be walked. False after a report.
bool parse_extent(Args &args, Extent &extent, Instance *&instance) {
  extent = Extent::all;
  // With nothing named, `instance` is left as the caller set it, so it has to come in as null for
  // a walk of everything.
  if (args.peek() == CMDEND) return true;
  const QdToken keyword = check_token(args.caller(), args.next());
  if (!keyword) return false;
  args.set_keyword(keyword);
  if (keyword != qk_subset && keyword != qk_search) {
    report(Severity::error, "ERR_BAD_TOKEN", args.caller(), keyword);
    return false;
  }
  extent = keyword == qk_subset ? Extent::subset : Extent::search;
  const char *name;
  if (!args.parse_handle_name(name) || !args.end_list()) return false;
  instance = find_instance(name);
  // The pointer turns into the result: an unknown name gives false, and nothing is walked.
  return instance;
}

// Returns how many nodes were visited. A search makes at most one call, so it gives 0 or 1, and
// the host's answer has no effect. Its record has the ancestors' slots in front of it, but they
// were never filled.
int walk_for_host(HostWalk &host, Extent extent, const Instance *instance) {
  if (extent == Extent::search) {
    WalkState state;
    if (!find_in_tree(*instance, state)) return 0;
    host.call(state);
    return 1;
  }
  // A null `instance` sets no subset, so this one call serves both the full walk and the partial
  // one.
  return walk_tree([&](WalkState &state) { return host.call(state); },
                   {.subset = instance, .object_levels = true});
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Walk_Tree(QdInt *count, intptr_t user1, intptr_t user2, QvWalkTreeCallback callback, ...) {
  COMMAND_ARGS(args, "Qv_Walk_Tree()", callback);
  api_entry_check(args.caller());
  Extent extent;
  Instance *instance = nullptr;
  // Stays -1 if the arguments are refused, which tells the host such a call from a search that
  // found nothing and gives 0.
  QdInt visited = -1;
  if (parse_extent(args, extent, instance)) {
    HostWalk host(user1, user2, callback);
    visited = walk_for_host(host, extent, instance);
  }
  if (count) *count = visited;
}
