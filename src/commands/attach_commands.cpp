/*
 * Hangs cameras, lights and instances in the scene's tree, takes them out or moves them, and links
 * surfaces to nodes. Each command draws its positional arguments through next_text, checks them
 * and only then calls the one function that changes the scene, so a refused call leaves the tree
 * alone. Keywords have to pass check_token before parse_node_kind or can_hang sees them, because
 * those compare pointers. An instance moves through reattach_instance, which also tells the pick
 * list.
 */
#include "commands/entities.h"
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/scene.h"
#include "render/pick_list.h"
#include "scene/light.h"

namespace qv {

// When move_instance gives nothing, the pick list is left as it was. On success it gets the
// selection state from before and after the move, since a new parent can put the instance into or
// out of the selection.
bool reattach_instance(std::string_view child, std::string_view parent, Code parent_kind) {
  const auto move = move_instance(child, parent, parent_kind);
  if (!move) return false;
  pick_instance_moved(move->instance, move->was_in_selection, move->is_in_selection);
  return true;
}

}  // namespace qv

using namespace qv;

namespace {

const char *next_text(Args &args) {
  return reinterpret_cast<const char *>(args.next_word());
}

/// The code of a kind of node that has children or a surface; 0 after a report.
Code parse_node_kind(const char *caller, QdToken kind) {
  if (kind == qk_instance) return tok::INSTANCE;
  if (kind == qk_object) return tok::OBJECT;
  report(Severity::error, "ERR_WRONG_TOKEN_2", caller, kind, qk_instance, qk_object);
  return 0;
}

/// Reports a kind that cannot hang in the tree.
bool can_hang(const char *caller, QdToken kind) {
  if (kind == qk_camera || kind == qk_light || kind == qk_instance) return true;
  report(Severity::error, "ERR_WRONG_TOKEN_3", caller, kind, qk_camera, qk_light, qk_instance);
  return false;
}

}  // namespace

void Qv_Attach(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Attach()", kind);
  const char *caller = args.caller();
  api_entry_check(caller);
  if (refused_during_render(caller)) return;
  const char *name = next_text(args);
  QdToken parent_kind = next_text(args);
  const char *parent = next_text(args);
  // The order of the tests matters: the checked kinds replace the raw arguments, which may be
  // plain text, so that can_hang gets the qk_ pointer it compares with.
  if (!args.expect_end() || !(kind = check_token(caller, kind)) ||
      !(parent_kind = check_token(caller, parent_kind)) || !can_hang(caller, kind) ||
      !check_handle_name(caller, name) || !check_handle_name(caller, parent)) {
    return;
  }
  if (kind == qk_instance) {
    // An instance may hang from an object or an instance, cameras and lights from an instance
    // only. attach_child takes the parent before the child, the other way round from the two calls
    // below.
    if (Code code = parse_node_kind(caller, parent_kind)) attach_child(code, parent, name);
  } else if (parent_kind != qk_instance) {
    report(Severity::error, "ERR_WRONG_TOKEN", caller, parent_kind, qk_instance);
  } else if (kind == qk_camera) {
    attach_camera(name, parent);
  } else {
    // A light is all that can_hang leaves for this branch; another kind let through there would
    // end up here.
    attach_light(name, parent);
  }
}

void Qv_Reattach(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Reattach()", kind);
  const char *caller = args.caller();
  api_entry_check(caller);
  if (refused_during_render(caller)) return;
  const char *name = next_text(args);
  QdToken parent_kind = next_text(args);
  const char *parent = next_text(args);
  if (!args.expect_end() || !(kind = check_token(caller, kind)) ||
      !(parent_kind = check_token(caller, parent_kind))) {
    return;
  }
  if (kind != qk_instance) {
    report(Severity::error, "ERR_WRONG_TOKEN", caller, kind, qk_instance);
    return;
  }
  if (!check_handle_name(caller, name) || !check_handle_name(caller, parent)) return;
  if (Code code = parse_node_kind(caller, parent_kind)) reattach_instance(name, parent, code);
}

void Qv_Detach(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Detach()", kind);
  const char *caller = args.caller();
  api_entry_check(caller);
  if (refused_during_render(caller)) return;
  const char *name = next_text(args);
  if (!args.expect_end() || !(kind = check_token(caller, kind)) || !can_hang(caller, kind) ||
      !check_handle_name(caller, name)) {
    return;
  }
  if (kind == qk_camera) {
    detach_camera(name);
  } else if (kind == qk_light) {
    detach_light(name);
  } else {
    detach_child(name);
  }
}

void Qv_Surfacelink(QdToken what, ...) {
  COMMAND_ARGS(args, "Qv_Surfacelink()", what);
  const char *caller = args.caller();
  api_entry_check(caller);
  if (refused_during_render(caller)) return;
  const char *surface = next_text(args);
  QdToken kind = next_text(args);
  const char *name = next_text(args);
  if (!args.expect_end() || !(kind = check_token(caller, kind))) return;
  const Code code = parse_node_kind(caller, kind);
  if (!code || !(what = check_token(caller, what))) return;
  if (what != qk_surface) {
    report(Severity::error, "ERR_WRONG_TOKEN", caller, what, qk_surface);
    return;
  }
  // A null or empty surface name asks to unlink. It skips the name check and goes on as "", so
  // link_node_surface doesn't get a null.
  const bool unlink = !surface || !*surface;
  if (!check_handle_name(caller, name) || (!unlink && !check_handle_name(caller, surface))) return;
  link_node_surface(code, name, unlink ? "" : surface);
}
