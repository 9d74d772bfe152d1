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

/// `disabledinstance`: another instance, and whether to add it to the list or to remove it. What is
/// refused ends the group.
bool set_disabled_instance(Args &args, const Instance &instance, std::vector<Instance *> &list) {
  const ReportedAs reported_as(args, AutoMapParser::kReportedAs, keyword_of(args.keyword()));
  const char *name;
  if (!args.parse_handle_name(name)) return false;
  // A name with no action behind it is accepted and changes nothing.
  if (Args::is_marker(args.peek())) return true;
  QdToken action;
  if (!args.parse_token_list(action, {qk_add, qk_remove})) return false;
  // A successful change carries on with the group. After a refused one the result is still true if
  // the list has nothing more; otherwise end_group deals with what is left and gives the result.
  return change_disabled_instance(instance, list, name, action == qk_remove) ||
         Args::is_marker(args.peek()) || args.end_group();
}

// Shared by setting and inquiring: s is a parser or an inquiry, and map is const for the latter. A
// setting added here is therefore available in both commands.
void cube_map_settings(auto &s, auto &map) {
  auto_map_settings(s, kw_autocubenvmap, map.settings, false);
  s.vector(kw_originoffset, map.origin_offset);
  s.enabled(kw_useglobalvalues, map.use_global_values);
}

void reflect_map_settings(auto &s, auto &map) {
  auto_map_settings(s, kw_autoreflectmap, map.settings, false);
  s.enabled(kw_useglobalvalues, map.use_global_values);
}

bool set_auto_cube_map(Args &args, Instance &instance) {
  AutoCubeMap &map = instance.auto_cube_map;
  return visit_settings<AutoMapParser>(args, [&](AutoMapParser &s) {
    cube_map_settings(s, map);
    // Kept out of the shared list because setting takes a name and an action, which an inquiry has
    // no use for.
    s.at(kw_disabledinstance,
         [&] { return set_disabled_instance(args, instance, map.disabled_instances); });
  });
}

bool set_auto_reflect_map(Args &args, Instance &instance) {
  AutoReflectMap &map = instance.auto_reflect_map;
  return visit_settings<AutoMapParser>(args, [&](AutoMapParser &s) {
    reflect_map_settings(s, map);
    s.at(kw_disabledinstance,
         [&] { return set_disabled_instance(args, instance, map.disabled_instances); });
  });
}

bool inquire_auto_cube_map(Args &args, const AutoCubeMap &map) {
  return visit_settings<AutoMapInquiry>(args,
                                        [&](AutoMapInquiry &s) { cube_map_settings(s, map); });
}

bool inquire_auto_reflect_map(Args &args, const AutoReflectMap &map) {
  return visit_settings<AutoMapInquiry>(args, [&](AutoMapInquiry &s) {
    reflect_map_settings(s, map);
    // An inquiry answers how many instances are in the list; their names come from Qv_Enumerate
    // with the matching sub-kind.
    s.number(kw_disabledinstance, static_cast<QdInt>(map.disabled_instances.size()));
  });
}

// Finds the entry of a light by name, or null. The pointer leads into the instance's list, so it
// must not be kept across a change of that list.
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
  // Pairs of a component and a switch follow the name, at least one of them. Each pair is applied
  // at once, so earlier ones stay in force when a later one is refused.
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
  // The light itself is looked up first, so the warning below is only for a light that exists but
  // has no entry on this instance.
  if (!args.parse_handle_name(light) || !find_light(light)) return false;
  const DisabledLight *entry = find_override(instance, light);
  if (!entry) {
    report(Severity::warning, "ERR_FIND_LIGHTOVERRIDE", args.caller(), light, instance.name);
    return false;
  }
  do {
    Code component;
    if (!args.parse_code(kComponents, component)) return false;
    // parse_code lets through only the codes in kComponents, so the last branch can only mean
    // illumination. A further row in that table would need a branch of its own here.
    const bool on = component == tok::DIFFUSE_COMP    ? entry->diffuse
                    : component == tok::SPECULAR_COMP ? entry->specular
                                                      : entry->illumination;
    if (!args.inquire_enabled(on)) return false;
  } while (!Args::is_marker(args.peek()));
  return true;
}

// The plain settings of an instance, listed once for both commands. The inquiry passes a const
// instance, so it can read but not write them.
void instance_settings(auto &s, auto &instance) {
  s.enabled(kw_castsshadows, instance.casts_shadows);
  s.enabled(kw_shadowed, instance.shadowed);
  s.enabled(kw_hidden, instance.hidden);
  s.enabled(kw_inherithiddenflag, instance.inherit_hidden);
  s.code(kw_cullingoverride, kCullings, instance.culling_override);
}

std::optional<bool> set_instance(Keyword keyword, Args &args, Instance &instance) {
  switch (keyword) {
    case kw_autocubenvmap:
      return set_auto_cube_map(args, instance);
    case kw_autoreflectmap:
      return set_auto_reflect_map(args, instance);
    case kw_lightoverride:
      return set_light_override(args, instance);
    case kw_hidden:
    case kw_inherithiddenflag:
      // Marks the scene as changed before the value is read, so the bit is set even if the value
      // is then refused. The case breaks instead of returning because the shared list below still
      // has to read the value.
      g_scene->change_bits |= Scene::kInstanceChanged;
      break;
    default:
      break;
  }
  const auto list = [&](SettingParser &s) { instance_settings(s, instance); };
  const std::optional<bool> done = visit_setting<SettingParser>(args, keyword, list);
  // This tests whether done holds an answer, not whether the answer is true. A setting that was
  // recognised but failed gives false and stops here; only a keyword unknown to the list goes on
  // to set_node.
  return done ? done : set_node(keyword, args, instance);
}

std::optional<bool> inquire_instance(Keyword keyword, Args &args, Instance &instance) {
  switch (keyword) {
    case kw_autocubenvmap:
      return inquire_auto_cube_map(args, instance.auto_cube_map);
    case kw_autoreflectmap:
      return inquire_auto_reflect_map(args, instance.auto_reflect_map);
    case kw_lightoverride:
      return inquire_light_override(args, instance);
    case kw_masterobject:
      // An instance without a master answers a null name.
      return args.answer(instance.master ? instance.master->name.c_str() : nullptr);
    case kw_parent: {
      const HierarchyNode *parent = instance.parent;
      // Two answers go out, first the kind of the parent and then its name. Without a parent both
      // are null, and the name is left out if the kind could not be answered.
      const QdToken kind = !parent ? nullptr : parent->is_object() ? qk_object : qk_instance;
      return args.answer(kind) && args.answer(parent ? parent->name.c_str() : nullptr);
    }
    default:
      break;
  }
  // as_const makes the shared list work on a const instance here, although the function itself
  // holds a changeable one.
  const auto list = [&](SettingInquiry &s) { instance_settings(s, std::as_const(instance)); };
  const std::optional<bool> done = visit_setting<SettingInquiry>(args, keyword, list);
  return done ? done : inquire_node(keyword, args, instance);
}

// A name that check_handle_name refuses isn't looked up, so callers have to test for null in both
// cases.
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
  // The instance is looked up once and then serves all groups of the list; set_instance gets the
  // keyword of each and reads the arguments behind it.
  for_each_group(args, [&](Keyword keyword) { return set_instance(keyword, args, *instance); });
}

void Qv_Inquire_Instance(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Instance()", name);
  api_entry_check(args.caller());
  Instance *instance = find_named_instance(args, name);
  if (!instance) return;
  // Goes through the groups as Qv_Instance does, but inquire_instance answers values where
  // set_instance reads them.
  for_each_group(args, [&](Keyword keyword) { return inquire_instance(keyword, args, *instance); });
}
