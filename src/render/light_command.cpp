// Qv_Light.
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

/// Reads a value that counts as given from then on.
template <class T>
bool parse(Args &args, bool (Args::*read)(T &), std::optional<T> &out) {
  T value;
  if (!(args.*read)(value)) return false;
  out = value;
  return true;
}

bool parse_optional_file_name(Args &args, std::optional<std::string_view> &out) {
  const char *name;
  if (!args.parse_filename(true, name)) return false;
  out = name;
  return true;
}

/// A camera's name; null or empty for none.
bool parse_optional_camera(Args &args, std::optional<std::string_view> &out) {
  const char *name = reinterpret_cast<const char *>(args.next_word());
  const bool is_none = !name || (!Args::is_marker(name) && *name == '\0');
  if (!is_none && !check_handle_name(args.caller(), name)) return false;
  out = is_none ? "" : name;
  return true;
}

bool parse_culling(Args &args, std::optional<Code> &out) {
  QdToken culling;
  if (!args.parse_token_list(culling, {qk_disabled, qk_back, qk_front, qk_off})) return false;
  out = culling_code(culling);
  return true;
}

/// What the words behind `shadowmap` and a map's name ask for.
struct ShadowMapRequest {
  const char *name;
  bool remove = false;
  ShadowMapChanges changes;
};

bool rename_map(Args &args, Light &light, ShadowMapRequest &request) {
  const char *new_name;
  if (!args.parse_handle_name(new_name)) return false;
  if (rename_shadowmap_node(light, request.name, new_name)) request.name = new_name;
  return true;
}

bool parse_map_setting(Args &args, Light &light, ShadowMapRequest &request) {
  QdToken word;
  args.set_keyword(qk_shadowmap);
  if (!args.parse_token_list(
          word, {qk_attenuation, qk_bias0, qk_bias1, qk_cullingoverride, qk_enabled, qk_minsamples,
                 qk_minsize, qk_numsamples, qk_remove, qk_rename, qk_resfactor,
                 qk_shadowmapfilename, qk_shadowmapsize, qk_usecamera, qk_useglobalvalues})) {
    return false;
  }
  args.set_keyword(word);
  ShadowMapChanges &changes = request.changes;
  switch (keyword_of(word)) {
    case kw_attenuation:
      return parse(args, &Args::parse_nonneg_float, changes.ambient_attenuation);
    case kw_bias0:
      return parse(args, &Args::parse_nonneg_float, changes.bias0);
    case kw_bias1:
      return parse(args, &Args::parse_nonneg_float, changes.bias1);
    case kw_cullingoverride:
      return parse_culling(args, changes.culling_override);
    case kw_enabled:
      return parse(args, &Args::parse_onoff, changes.enabled);
    case kw_minsamples:
      return parse(args, &Args::parse_nonneg_short, changes.min_samples);
    case kw_minsize:
      return parse(args, &Args::parse_nonneg_float, changes.min_size);
    case kw_numsamples:
      return parse(args, &Args::parse_nonneg_short, changes.samples);
    case kw_remove:
      return request.remove = true;
    case kw_rename:
      return rename_map(args, light, request);
    case kw_resfactor:
      return parse(args, &Args::parse_nonneg_float, changes.res_factor);
    case kw_shadowmapfilename:
      return parse_optional_file_name(args, changes.file_name);
    case kw_shadowmapsize:
      return parse(args, &Args::parse_posnz_short, changes.resolution);
    case kw_usecamera:
      return parse_optional_camera(args, changes.camera);
    default:
      return parse(args, &Args::parse_enabled, changes.use_global_values);
  }
}

bool set_shadow_map(Args &args, Light &light) {
  ShadowMapRequest request;
  if (!args.parse_handle_name(request.name)) return false;
  while (!Args::is_marker(args.peek())) {
    if (!parse_map_setting(args, light, request)) return false;
  }
  if (!request.remove) {
    change_shadow_map(light, request.name, request.changes);
  } else if (ShadowMap *map = find_shadowmap(light, request.name)) {
    remove_shadowmap_node(light, *map);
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
