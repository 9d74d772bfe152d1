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

bool answer_on_off(Args &args, bool flag) {
  return args.answer(flag ? qk_on : qk_off);
}

/// The host reads the library's own text.
bool answer_text(Args &args, const std::string *text) {
  return args.answer(text && !text->empty() ? text->c_str() : nullptr);
}

bool inquire_map_setting(Args &args, const ShadowMap &map) {
  QdToken word;
  args.set_keyword(qk_shadowmap);
  if (!args.parse_token_list(
          word, {qk_attenuation, qk_bias0, qk_bias1, qk_cullingoverride, qk_enabled, qk_minsamples,
                 qk_minsize, qk_numsamples, qk_resfactor, qk_shadowmapfilename, qk_shadowmapsize,
                 qk_usecamera, qk_useglobalvalues})) {
    return false;
  }
  args.set_keyword(word);
  const ShadowMapSettings &params = map.params;
  switch (keyword_of(word)) {
    case kw_attenuation:
      return args.answer(params.ambient_attenuation);
    case kw_bias0:
      return args.answer(params.bias0);
    case kw_bias1:
      return args.answer(params.bias1);
    case kw_cullingoverride:
      return args.answer(culling_token(params.culling_override));
    case kw_enabled:
      return answer_on_off(args, map.enabled);
    case kw_minsamples:
      return args.answer<QdInt>(params.min_samples);
    case kw_minsize:
      return args.answer(params.min_size);
    case kw_numsamples:
      return args.answer<QdInt>(params.samples);
    case kw_resfactor:
      return args.answer(params.res_factor);
    case kw_shadowmapfilename:
      return answer_text(args, &map.file_name);
    case kw_shadowmapsize:
      return args.answer<QdInt>(params.resolution);
    case kw_usecamera:
      return answer_text(args, map.camera ? &map.camera->name : nullptr);
    default:
      return args.inquire_enabled(map.use_global_values);
  }
}

bool inquire_shadow_map(Args &args, Light &light) {
  const char *name;
  if (!args.parse_handle_name(name)) return false;
  const ShadowMap *map = find_shadowmap(light, name);
  if (!map) {
    report(Severity::warning, "ERR_FIND_SHADOWMAP", args.caller(), name);
    return false;
  }
  while (!Args::is_marker(args.peek())) {
    if (!inquire_map_setting(args, *map)) return false;
  }
  return true;
}

std::optional<bool> inquire_light(Keyword keyword, Args &args, Light &light) {
  if (keyword == kw_model) return args.answer(token_of(kLightModels, light.settings.model));
  if (keyword == kw_shadowmap) return inquire_shadow_map(args, light);
  return visit_setting<SettingInquiry>(
      args, keyword, [&](SettingInquiry &s) { light_settings(s, std::as_const(light.settings)); });
}

}  // namespace
}  // namespace qv

using namespace qv;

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
