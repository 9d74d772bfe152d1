// Qv_Copy, Qv_Remove, Qv_Rename and Qv_Compare: a kind, names, CMDEND.
#include "commands/entities.h"
#include "commands/scenes.h"
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "image/output.h"
#include "materials/textures.h"
#include "quivex/scene.h"
#include "scene/light.h"

namespace qv {

void copy_entity(Code kind, std::string_view source, std::string_view copy) {
  switch (kind) {
    case tok::CAMERA:
      copy_camera(source, copy);
      // The copy may overwrite the settings of an existing camera, so the resolution is checked
      // after it, when the new values are in place.
      check_camera_resolution_change();
      return;
    case tok::CHILDREN:
      return copy_instance_children(source, copy);
    case tok::INSTANCE:
      return copy_instance(source, copy);
    case tok::LIGHT:
      return copy_light(source, copy);
    case tok::SURFACE:
      return copy_surface(source, copy);
    case tok::TEXTURE:
      return copy_texture(source, copy);
  }
  // Each case above returns, so only a code outside the list gets here. Qv_Copy filters its kinds
  // through copied_kind first; this covers other callers.
  report_unknown_code(running_command());
}

namespace {

/// 0 for a kind that can't be copied.
Code copied_kind(Keyword kind) {
  switch (kind) {
    case kw_camera:
      return tok::CAMERA;
    case kw_children:
      return tok::CHILDREN;
    case kw_instance:
      return tok::INSTANCE;
    case kw_light:
      return tok::LIGHT;
    case kw_surface:
      return tok::SURFACE;
    case kw_texture:
      return tok::TEXTURE;
    // Colours end up here as well, because Qv_Copy deals with them before it asks for a code. The
    // 0 carries no report; the caller makes it, as it still has the token to name.
    default:
      return 0;
  }
}

void report_bad_kind(const Args &args, QdToken kind) {
  report(Severity::error, "ERR_BAD_TOKEN", args.caller(), kind);
}

// Tells whether real arguments stand where pointers belong. A list marker in such a slot means
// that the caller left an argument out, and using it as an address would read or write at a
// meaningless place.
bool are_pointers(const Args &args, QdToken kind, std::initializer_list<Slot> slots) {
  for (const Slot slot : slots) {
    if (!Args::is_marker(slot)) continue;
    // The kind goes through slot_text because the callers run this test before check_token has
    // accepted it.
    report(Severity::error, "ERR_BAD_PARAMS_PTR", args.caller(), slot_text(kind));
    return false;
  }
  return true;
}

bool are_names(const Args &args, const char *first, const char *second) {
  return check_handle_name(args.caller(), first) && check_handle_name(args.caller(), second);
}

/// The code of a kind that can be removed and renamed; 0 after a report for any other.
Code named_kind(const Args &args, QdToken given_kind) {
  const QdToken kind = check_token(args.caller(), given_kind);
  if (!kind) return 0;
  // The switch works on the token that check_token gave back, not on the one passed in. Groups,
  // objects and output drivers are taken here though Qv_Copy refuses them; children and colours
  // are refused.
  switch (keyword_of(kind)) {
    case kw_camera:
    case kw_group:
    case kw_instance:
    case kw_light:
    case kw_object:
    case kw_outputdriver:
    case kw_surface:
    case kw_texture:
      return entity_token_to_code(kind);
    default:
      report_bad_kind(args, kind);
      return 0;
  }
}

// Takes the next slot as a name without looking at it, so the caller has to run check_handle_name
// before using it. Each call moves on by one slot, which makes the order of calls the order of the
// arguments.
const char *next_name(Args &args) {
  return static_cast<const char *>(args.next());
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Copy(QdToken given_kind, ...) {
  COMMAND_ARGS(args, "Qv_Copy()", given_kind);
  api_entry_check(args.caller());
  const Slot source = args.next();
  const Slot destination = args.next();
  // Both slots are read untyped and tested before the kind is known; the kind then decides whether
  // they are colours or names.
  if (!args.expect_end() || !are_pointers(args, given_kind, {source, destination})) return;
  const QdToken kind = check_token(args.caller(), given_kind);
  if (!kind) return;
  // A colour is a plain value in the caller's memory and not an entity of the scene. It is copied
  // before the render and name checks, which don't apply to it.
  if (kind == qk_color) {
    *static_cast<QdColor *>(const_cast<void *>(destination)) =
        *static_cast<const QdColor *>(source);
    return;
  }
  const Code code = copied_kind(keyword_of(kind));
  if (!code) return report_bad_kind(args, kind);
  const char *from = static_cast<const char *>(source),
             *to = static_cast<const char *>(destination);
  if (!refused_during_render(args.caller()) && are_names(args, from, to))
    copy_entity(code, from, to);
}

void Qv_Remove(QdToken given_kind, ...) {
  COMMAND_ARGS(args, "Qv_Remove()", given_kind);
  api_entry_check(args.caller());
  // A removal is refused during an edit too, whereas Qv_Rename is refused only during a render.
  if (refused_during_render(args.caller()) || refused_during_edit(args.caller())) return;
  const char *name = next_name(args);
  if (!args.expect_end()) return;
  const Code kind = named_kind(args, given_kind);
  if (kind && check_handle_name(args.caller(), name)) remove_any(kind, name);
}

void Qv_Rename(QdToken given_kind, ...) {
  COMMAND_ARGS(args, "Qv_Rename()", given_kind);
  api_entry_check(args.caller());
  if (refused_during_render(args.caller())) return;
  // The two declarators are evaluated from left to right, so the old name is the first argument.
  // As arguments of a single call the two reads would have no fixed order.
  const char *old_name = next_name(args), *new_name = next_name(args);
  if (!args.expect_end()) return;
  const Code kind = named_kind(args, given_kind);
  if (kind && are_names(args, old_name, new_name)) rename_any(kind, old_name, new_name);
}

void Qv_Compare(QdToken given_kind, ...) {
  COMMAND_ARGS(args, "Qv_Compare()", given_kind);
  api_entry_check(args.caller());
  const char *first = next_name(args), *second = next_name(args);
  const Slot answer = args.next();
  if (!args.expect_end() || !are_pointers(args, given_kind, {answer})) return;
  const QdToken kind = check_token(args.caller(), given_kind);
  if (!kind) return;
  if (kind != qk_surface && kind != qk_texture) return report_bad_kind(args, kind);
  // The answer is written only once the list, the kind and both names have passed; after a refusal
  // the caller's variable keeps its old value.
  if (!are_names(args, first, second)) return;
  *static_cast<QdInt *>(const_cast<void *>(answer)) =
      kind == qk_surface ? compare_surfaces(first, second) : compare_textures(first, second);
}
