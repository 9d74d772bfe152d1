// Qv_Instance and Qv_Inquire_Instance.
#include <algorithm>

#include "commands/node_command.h"
#include "core/library.h"
#include "core/report.h"
#include "quivex/scene.h"
#include "scene/auto_map_settings.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// `disabledinstance`: another instance, and whether to add it to the list or to remove it.
AutoMapParse set_disabled_instance(Args &args, const Instance &instance,
                                   std::vector<Instance *> &list) {
  const char *name;
  if (!args.parse_handle_name(name)) return AutoMapParse::failed;
  if (Args::is_marker(args.peek())) return AutoMapParse::finished;
  QdToken action;
  if (!args.parse_token_list(action, {qk_add, qk_remove})) return AutoMapParse::failed;
  return change_disabled_instance(instance, list, name, action == qk_remove)
             ? AutoMapParse::more
             : AutoMapParse::finished;
}

/// Reads sub-keywords up to the end of the group; `handle` reads the values of one.
template <class Handler>
bool for_each_sub_keyword(Args &args, std::initializer_list<QdToken> allowed, Handler &&handle) {
  AutoMapParse outcome = AutoMapParse::more;
  while (outcome == AutoMapParse::more && !Args::is_marker(args.peek())) {
    QdToken sub_keyword;
    if (!args.parse_token_list(sub_keyword, allowed)) return false;
    outcome = handle(sub_keyword);
  }
  return outcome != AutoMapParse::failed;
}

AutoMapParse more_if(bool ok) {
  return ok ? AutoMapParse::more : AutoMapParse::failed;
}

template <class Attributes>
AutoMapParse set_auto_map(QdToken sub_keyword, Args &args, const Instance &instance,
                          Attributes &map) {
  if (sub_keyword == qk_useglobalvalues) return more_if(args.parse_enabled(map.use_global_values));
  if (sub_keyword == qk_disabledinstance) {
    return set_disabled_instance(args, instance, map.disabled_instances);
  }
  return parse_auto_map_setting(sub_keyword, args, map.settings);
}

template <class Attributes>
AutoMapParse inquire_auto_map(QdToken sub_keyword, Args &args, const Attributes &map) {
  if (sub_keyword == qk_useglobalvalues) {
    return more_if(args.inquire_enabled(map.use_global_values));
  }
  return answer_auto_map_setting(sub_keyword, args, map.settings);
}

bool set_auto_cube_map(Args &args, Instance &instance) {
  AutoCubeMap &map = instance.auto_cube_map;
  return for_each_sub_keyword(
      args,
      {qk_antialiasoverride, qk_antialias, qk_cullingoverride, qk_disabledinstance, qk_framecount,
       qk_imageresolution, qk_originoffset, qk_shadows, qk_shadowsoverride, qk_texture,
       qk_textureoverride, qk_useglobalvalues},
      [&](QdToken sub_keyword) {
        if (sub_keyword == qk_originoffset) return more_if(args.parse_vector(map.origin_offset));
        return set_auto_map(sub_keyword, args, instance, map);
      });
}

bool set_auto_reflect_map(Args &args, Instance &instance) {
  return for_each_sub_keyword(
      args,
      {qk_antialiasoverride, qk_antialias, qk_cullingoverride, qk_disabledinstance, qk_framecount,
       qk_imageresolution, qk_shadows, qk_shadowsoverride, qk_texture, qk_textureoverride,
       qk_useglobalvalues},
      [&](QdToken sub_keyword) {
        return set_auto_map(sub_keyword, args, instance, instance.auto_reflect_map);
      });
}

bool inquire_auto_cube_map(Args &args, const Instance &instance) {
  const AutoCubeMap &map = instance.auto_cube_map;
  return for_each_sub_keyword(
      args,
      {qk_antialiasoverride, qk_antialias, qk_cullingoverride, qk_framecount, qk_imageresolution,
       qk_originoffset, qk_shadows, qk_shadowsoverride, qk_texture, qk_textureoverride,
       qk_useglobalvalues},
      [&](QdToken sub_keyword) {
        if (sub_keyword == qk_originoffset) return more_if(args.answer(map.origin_offset));
        return inquire_auto_map(sub_keyword, args, map);
      });
}

bool inquire_auto_reflect_map(Args &args, const Instance &instance) {
  const AutoReflectMap &map = instance.auto_reflect_map;
  return for_each_sub_keyword(
      args,
      {qk_antialiasoverride, qk_antialias, qk_cullingoverride, qk_disabledinstance, qk_framecount,
       qk_imageresolution, qk_shadows, qk_shadowsoverride, qk_texture, qk_textureoverride,
       qk_useglobalvalues},
      [&](QdToken sub_keyword) {
        if (sub_keyword == qk_disabledinstance) {
          return more_if(args.answer(static_cast<QdInt>(map.disabled_instances.size())));
        }
        return inquire_auto_map(sub_keyword, args, map);
      });
}

const DisabledLight *find_override(const Instance &instance, std::string_view light) {
  const auto &list = instance.disabled_lights;
  const auto found = std::find_if(list.begin(), list.end(), [&](const DisabledLight &entry) {
    return entry.light->name == light;
  });
  return found == list.end() ? nullptr : &*found;
}

constexpr TokenCode kComponents[] = {{kw_diffuse, tok::DIFFUSE_COMP},
                                     {kw_specular, tok::SPECULAR_COMP},
                                     {kw_illumination, tok::ILLUMINATION}};

bool set_light_override(Args &args, Instance &instance) {
  const char *light;
  if (!args.parse_handle_name(light)) return false;
  do {
    Code component;
    bool on;
    if (!args.parse_code(kComponents, component) || !args.parse_enabled(on)) return false;
    // A light without an entry is wholly on already.
    if (!on || find_override(instance, light)) {
      change_disabled_light(instance, light, component, on);
    }
  } while (!Args::is_marker(args.peek()));
  return true;
}

bool inquire_light_override(Args &args, const Instance &instance) {
  const char *light;
  if (!args.parse_handle_name(light) || !find_light(light)) return false;
  const DisabledLight *entry = find_override(instance, light);
  if (!entry) {
    report(Severity::warning, "ERR_FIND_LIGHTOVERRIDE", args.caller(), light, instance.name);
    return false;
  }
  do {
    Code component;
    if (!args.parse_code(kComponents, component)) return false;
    const bool on = component == tok::DIFFUSE_COMP    ? entry->diffuse
                    : component == tok::SPECULAR_COMP ? entry->specular
                                                      : entry->illumination;
    if (!args.inquire_enabled(on)) return false;
  } while (!Args::is_marker(args.peek()));
  return true;
}

bool set_hidden_flag(Args &args, bool &flag) {
  if (!args.parse_enabled(flag)) return false;
  g_scene->change_bits |= Scene::kInstanceChanged;
  return true;
}

std::optional<bool> set_instance(Keyword keyword, Args &args, Instance &instance) {
  switch (keyword) {
    case kw_autocubenvmap:
      return set_auto_cube_map(args, instance);
    case kw_autoreflectmap:
      return set_auto_reflect_map(args, instance);
    case kw_castsshadows:
      return args.parse_enabled(instance.casts_shadows);
    case kw_shadowed:
      return args.parse_enabled(instance.shadowed);
    case kw_hidden:
      return set_hidden_flag(args, instance.hidden);
    case kw_inherithiddenflag:
      return set_hidden_flag(args, instance.inherit_hidden);
    case kw_cullingoverride: {
      QdToken culling;
      if (!args.parse_token_list(culling, {qk_disabled, qk_back, qk_front, qk_off})) return false;
      instance.culling_override = culling_code(culling);
      return true;
    }
    case kw_lightoverride:
      return set_light_override(args, instance);
    default:
      return set_node(keyword, args, instance);
  }
}

std::optional<bool> inquire_instance(Keyword keyword, Args &args, Instance &instance) {
  switch (keyword) {
    case kw_autocubenvmap:
      return inquire_auto_cube_map(args, instance);
    case kw_autoreflectmap:
      return inquire_auto_reflect_map(args, instance);
    case kw_castsshadows:
      return args.inquire_enabled(instance.casts_shadows);
    case kw_shadowed:
      return args.inquire_enabled(instance.shadowed);
    case kw_hidden:
      return args.inquire_enabled(instance.hidden);
    case kw_inherithiddenflag:
      return args.inquire_enabled(instance.inherit_hidden);
    case kw_cullingoverride:
      return args.answer(culling_token(instance.culling_override));
    case kw_lightoverride:
      return inquire_light_override(args, instance);
    case kw_masterobject:
      return args.answer(instance.master ? instance.master->name.c_str() : nullptr);
    case kw_parent: {
      const HierarchyNode *parent = instance.parent;
      const QdToken kind = !parent ? nullptr : parent->is_object() ? qk_object : qk_instance;
      return args.answer(kind) && args.answer(parent ? parent->name.c_str() : nullptr);
    }
    default:
      return inquire_node(keyword, args, instance);
  }
}

Instance *find_named_instance(const Args &args, const char *name) {
  return check_handle_name(args.caller(), name) ? find_instance(name) : nullptr;
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Instance(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Instance()", name);
  api_entry_check(args.caller());
  Instance *instance = find_named_instance(args, name);
  if (!instance) return;
  for_each_group(args, [&](Keyword keyword) { return set_instance(keyword, args, *instance); });
}

void Qv_Inquire_Instance(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Instance()", name);
  api_entry_check(args.caller());
  Instance *instance = find_named_instance(args, name);
  if (!instance) return;
  for_each_group(args, [&](Keyword keyword) { return inquire_instance(keyword, args, *instance); });
}
