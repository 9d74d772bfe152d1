// Qv_Flush.
#include "commands/flush.h"
#include "commands/scenes.h"
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "materials/textures.h"
#include "quivex/scene.h"
#include "render/automatic_maps.h"
#include "scene/shadow_map.h"

namespace qv {

// Passes null names on as they are, which stands for all. A code without a case does nothing.
void flush(Code what, const char *name, const char *shadow_map) {
  switch (what) {
    case tok::AUTOCUBENVMAPS:
      return free_automatic_cube_maps(name);
    case tok::AUTOREFLECTMAPS:
      return free_automatic_reflect_map(name);
    case tok::IMAGES:
      return unload_texture_images(name);
    case tok::MIPMAPS:
      return free_texture_mipmaps(name);
    case tok::POSTAGESTAMP:
      return free_postage_stamps();
    case tok::SHADOWMAPS:
      return flush_shadow_maps(name, shadow_map);
    case tok::STRUCTURES:
      return empty_scene();
  }
}

namespace {

/// Flushes the data of the entity that the list names behind `qualifier`, or without one of all.
void flush_named(Args &args, Code what, QdToken qualifier) {
  const char *name = nullptr;
  // With nothing behind the keyword the name stays null and all are flushed. Otherwise the
  // qualifier has to come first and then the name: MIPMAPS, TEXTURE, "wood" sets name to "wood".
  if (!Args::is_marker(args.peek()) &&
      !(args.expect_token(qualifier) && args.parse_handle_name(name))) {
    return;
  }
  // Flushing waits until the list has proved complete, so that a malformed one frees nothing.
  if (args.end_list()) flush(what, name);
}

void flush_shadowmaps(Args &args) {
  const char *light = nullptr, *map = nullptr;
  // LIGHT and SHADOWMAP may come in either order, and each may be absent; a repeated one replaces
  // the earlier name.
  while (!Args::is_marker(args.peek())) {
    const QdToken word = check_token(args.caller(), args.next());
    if (!word) return;
    if (word == qk_light || word == qk_shadowmap) {
      // The conditional picks the variable itself, so parse_handle_name writes straight into light
      // or map.
      if (!args.parse_handle_name(word == qk_light ? light : map)) return;
    } else {
      // skip_bad_token isn't given the word, so it is made the current keyword first. If the skip
      // succeeds, the loop goes on with the next word.
      args.set_keyword(word);
      if (!args.skip_bad_token()) return;
    }
  }
  flush(tok::SHADOWMAPS, light, map);
}

void parse_flush(Args &args, QdToken what) {
  args.set_keyword(what);
  switch (keyword_of(what)) {
    case kw_autocubenvmaps:
      return flush_named(args, tok::AUTOCUBENVMAPS, qk_instance);
    case kw_autoreflectmaps:
      return flush_named(args, tok::AUTOREFLECTMAPS, qk_instance);
    case kw_images:
      return flush_named(args, tok::IMAGES, qk_texture);
    case kw_mipmaps:
      return flush_named(args, tok::MIPMAPS, qk_texture);
    case kw_postagestamp:
      return flush(tok::POSTAGESTAMP);
    case kw_shadowmaps:
      return flush_shadowmaps(args);
    case kw_structures:
      if (args.end_list()) flush(tok::STRUCTURES);
      return;
    default:
      report(Severity::error, "ERR_BAD_TOKEN", args.caller(), what);
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Flush(QdToken what, ...) {
  COMMAND_ARGS(args, "Qv_Flush()", what);
  api_entry_check(args.caller());
  // Both refusals come before the list is read, so nothing is freed or emptied while a render or
  // an edit is under way.
  if (refused_during_render(args.caller()) || refused_during_edit(args.caller())) return;
  if (const QdToken keyword = check_token(args.caller(), what)) parse_flush(args, keyword);
}
