// Qv_Inquire_Light.
#include "core/args.h"
#include "core/choices.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/render.h"
#include "render/light_settings.h"
#include "scene/scene.h"
#include "scene/shadow_map.h"

namespace qv {
namespace {

/// The host reads the library's own text.
bool answer_text(Args &args, const std::string *text) {
  // Missing text and empty text both come back as a null pointer, so the host has one case to
  // test.
  return args.answer(text && !text->empty() ? text->c_str() : nullptr);
}

// Finds the map before any of its keywords is answered; an unknown name gives a warning and stops
// the inquiry. The keywords shared with Qv_Light come from shadow_map_settings(), so a setting
// added there can be both set and asked for.
bool inquire_shadow_map(Args &args, Light &light) {
  const char *name;
  if (!args.parse_handle_name(name)) return false;
  const ShadowMap *map = find_shadow_map(light, name);
  if (!map) {
    report(Severity::warning, "ERR_FIND_SHADOWMAP", args.caller(), name);
    return false;
  }
  return visit_settings<SettingInquiry>(args, [&](SettingInquiry &s) {
    shadow_map_settings(s, map->params);
    s.flag(kw_enabled, map->enabled);
    s.at(kw_shadowmapfilename, [&] { return answer_text(args, &map->file_name); });
    s.at(kw_usecamera,
         [&] { return answer_text(args, map->camera ? &map->camera->name : nullptr); });
    s.enabled(kw_useglobalvalues, map->use_global_values);
  });
}

std::optional<bool> inquire_light(Keyword keyword, Args &args, Light &light) {
  if (keyword == kw_model) return args.answer(token_of(kLightModels, light.settings.model));
  if (keyword == kw_shadowmap) return inquire_shadow_map(args, light);
  // The list that sets a light is visited here with const settings, so answering cannot change
  // them.
  return visit_setting<SettingInquiry>(
      args, keyword, [&](SettingInquiry &s) { light_settings(s, std::as_const(light.settings)); });
}

}  // namespace
}  // namespace qv

using namespace qv;

// Answers group by group into what the host's list names. An unknown light is reported before any
// of the list is read.
void Qv_Inquire_Light(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Light()", name);
  api_entry_check(args.caller());
  if (!check_handle_name(args.caller(), name)) return;
  Light *light = g_scene->lights.find(name);
  if (!light) {
    report(Severity::error, "ERR_LIGHT_NOT_FOUND", args.caller(), name);
    return;
  }
  for_each_group(args, [&](Keyword keyword) { return inquire_light(keyword, args, *light); });
}
