// Qv_Light.
#include <algorithm>

#include "core/args.h"
#include "core/choices.h"
#include "core/colour.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"
#include "render/light_settings.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

bool parse_optional_file_name(Args &args, std::optional<std::string_view> &out) {
  const char *name;
  if (!args.parse_filename(true, name)) return false;
  out = name;
  return true;
}

/// A camera's name; null or empty for none.
bool parse_optional_camera(Args &args, std::optional<std::string_view> &out) {
  // A marker is recognised before the first character is read, so it is not followed as if it were
  // text. It then goes on to check_handle_name() like a name.
  const char *name = reinterpret_cast<const char *>(args.next_word());
  const bool is_none = !name || (!Args::is_marker(name) && *name == '\0');
  if (!is_none && !check_handle_name(args.caller(), name)) return false;
  // Empty text still fills the optional, which keeps "no camera" apart from a keyword that was not
  // given.
  out = is_none ? "" : name;
  return true;
}

/// What the words behind `shadowmap` and a map's name ask for.
struct ShadowMapRequest {
  const char *name;
  bool remove = false;
  ShadowMapChanges changes;
};

// Renames at once, while the list is still being read. The request then moves on to the new name,
// so that the changes applied after the list look for the right map. When the rename fails, the
// old name stays and reading goes on.
bool rename_map(Args &args, Light &light, ShadowMapRequest &request) {
  const char *new_name;
  if (!args.parse_handle_name(new_name)) return false;
  if (rename_light_shadow_map(light, request.name, new_name)) request.name = new_name;
  return true;
}

// Collects the changes of one map and applies them after the whole list has been read, so a bad
// list changes no settings and removes nothing; a rename that was already done stays. When removal
// is asked for, the collected changes are dropped.
bool set_shadow_map(Args &args, Light &light) {
  ShadowMapRequest request;
  if (!args.parse_handle_name(request.name)) return false;
  const auto list = [&](SettingParser &s) {
    ShadowMapChanges &changes = request.changes;
    shadow_map_settings(s, changes);
    s.flag(kw_enabled, changes.enabled);
    // The assignment yields true, which also tells the parser that the keyword went well.
    s.at(kw_remove, [&] { return request.remove = true; });
    s.at(kw_rename, [&] { return rename_map(args, light, request); });
    s.at(kw_shadowmapfilename, [&] { return parse_optional_file_name(args, changes.file_name); });
    s.at(kw_usecamera, [&] { return parse_optional_camera(args, changes.camera); });
    s.enabled(kw_useglobalvalues, changes.use_global_values);
  };
  if (!visit_settings<SettingParser>(args, list)) return false;
  if (!request.remove) {
    change_shadow_map(light, request.name, request.changes);
  } else if (ShadowMap *map = find_shadow_map(light, request.name)) {
    remove_shadow_map(light, *map);
  } else {
    report(Severity::warning, "ERR_LIGHT_SM_DEL", args.caller(), request.name, light.name);
  }
  return true;
}

bool set_model(Args &args, Light &light) {
  Code model;
  if (!args.parse_code(kLightModels, model)) return false;
  change_light_model(light, model);
  return true;
}

std::optional<bool> set_light(Keyword keyword, Args &args, Light &light, bool &distance_given) {
  if (keyword == kw_model) return set_model(args, light);
  if (keyword == kw_shadowmap) return set_shadow_map(args, light);
  const std::optional<bool> done = visit_setting<SettingParser>(
      args, keyword, [&](SettingParser &s) { light_settings(s, light.settings); });
  // The distance is in the list of light_settings(), so done holds a value here. A given distance
  // of 0.5 sets the flag, and check_light_params() then keeps it instead of taking the distance of
  // the point shone at.
  if (keyword == kw_distance) distance_given = *done;
  return done;
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Light(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Light()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;

  // An existing light changes group by group; a new one joins the scene when its list was good.
  Light *existing = g_scene->lights.find(name);
  // A render may be making the light's shadow maps, or looking them up.
  if (existing && std::ranges::any_of(existing->shadow_maps, &ShadowMap::enabled) &&
      refused_during_render(args.caller())) {
    return;
  }
  // Built in either case, so that the reference below can stand for the old light or the new one.
  // For an existing light it goes unused; a new one is moved into the scene with its shadow maps.
  Light prepared(name);
  Light &light = existing ? *existing : prepared;
  bool distance_given = false;
  const bool complete = for_each_group(
      args, [&](Keyword keyword) { return set_light(keyword, args, light, distance_given); });
  if (!complete) return;
  if (existing) {
    check_light_params(*existing, distance_given);
  } else {
    alloc_light(std::move(prepared), distance_given);
  }
}
