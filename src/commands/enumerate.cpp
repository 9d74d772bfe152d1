/*
 * Lists scene entities, the entries they hold and colour names by pattern, and tells whether a
 * name exists. Qv_Enumerate turns its arguments into a request, and enumerate checks the pattern
 * and picks the list and its accessors by kind and sub-kind. The templates gather the matches and
 * pass them to call_back, which hands out one record, refilled for each match. An empty optional
 * means that the kinds have no enumeration, and enumerate turns it into a report.
 */
#include "commands/enumerate.h"

#include <optional>
#include <ranges>

#include "core/args.h"
#include "core/colour_names.h"
#include "core/library.h"
#include "core/report.h"
#include "scene/scene.h"
#include "scene/user_data.h"

namespace qv {
namespace {

int enumerate_colour_names(const EnumerateRequest &request) {
  const ColourNames *names = loaded_colour_names("QV_Enumerate_Colorname_List()");
  if (!names) return 0;
  // One colour serves all matches and is overwritten for each, so a callback that wants to keep it
  // has to copy it. Channels are divided by 255: 51 becomes 0.2 and 255 becomes 1.
  QdColor colour;
  return enumerate_names(
      request, names->entries(), [&](const std::string &name, QvEnumerateInfo &info) {
        const ColourName *found = names->find(name);
        if (found) {
          colour = {found->red / 255.0f, found->green / 255.0f, found->blue / 255.0f};
          info.entry = &colour;
        }
        return found;
      });
}

int enumerate_surfaces(const EnumerateRequest &request) {
  auto &surfaces = g_scene->surfaces;
  // enumerate_names sees just the filtered view, so the inherited surface is neither counted nor
  // used as the first entity when nothing matches.
  const auto is_listed = [](const Surface &s) { return s.name != kInheritedSurface; };
  return enumerate_names(
      request, surfaces | std::views::filter(is_listed),
      [&](const std::string &name, QvEnumerateInfo &) { return surfaces.find(name); });
}

using DisabledInstances = std::vector<Instance *>;

/// The entries of lists that instances, lights and surfaces hold. Nothing for other pairs of kinds.
std::optional<int> enumerate_sub_kind(const EnumerateRequest &request) {
  Scene &scene = *g_scene;
  const Keyword kind = keyword_of(request.kind), sub_kind = keyword_of(request.sub_kind);
  // The reference in the return type matters: enumerate_entries keeps the c_str() of this name in
  // the record, and it would dangle if the lambda returned a copy.
  const auto name_of_instance = [](const Instance *i) -> const std::string & { return i->name; };

  if (kind == kw_instance && sub_kind == kw_lightoverride) {
    return enumerate_entries(
        request, scene.instances, &Instance::disabled_lights,
        [](const DisabledLight &entry) -> const std::string & { return entry.light->name; });
  }
  if (kind == kw_instance && sub_kind == kw_cubenvmapdisabledinst) {
    return enumerate_entries(
        request, scene.instances,
        [](Instance &i) -> DisabledInstances & { return i.auto_cube_map.disabled_instances; },
        name_of_instance);
  }
  if (kind == kw_instance && sub_kind == kw_reflectmapdisabledinst) {
    return enumerate_entries(
        request, scene.instances,
        [](Instance &i) -> DisabledInstances & { return i.auto_reflect_map.disabled_instances; },
        name_of_instance);
  }
  if (kind == kw_light && sub_kind == kw_shadowmap) {
    return enumerate_entries(request, scene.lights, &Light::shadow_maps, &ShadowMap::name);
  }
  if (kind == kw_surface && sub_kind == kw_texture) {
    return enumerate_entries(request, scene.surfaces, &Surface::layers, &TextureLayer::name);
  }
  return std::nullopt;
}

/// Nothing for a kind that has no enumeration.
std::optional<int> enumerate_kind(const EnumerateRequest &request) {
  Scene &scene = *g_scene;
  switch (keyword_of(request.kind)) {
    case kw_camera:
      return enumerate_names(request, scene.cameras);
    case kw_colorname:
      return enumerate_colour_names(request);
    case kw_group:
      return enumerate_names(request, scene.groups);
    case kw_instance:
      return enumerate_names(request, scene.instances);
    case kw_light:
      return enumerate_names(request, scene.lights);
    case kw_object:
      return enumerate_names(request, scene.objects);
    case kw_outputdriver:
      return enumerate_names(request, scene.output_drivers);
    case kw_surface:
      return enumerate_surfaces(request);
    case kw_texture:
      return enumerate_names(request, scene.textures);
    case kw_userdata:
      // Without user data there is nothing to match, but a callback still gets its single call
      // with zero matches. The null locate isn't reached, as call_back uses it only for matches.
      if (!scene.user_data) return call_back(request, {}, nullptr, nullptr);
      return enumerate_names<UserDataItem>(request, *scene.user_data);
    default:
      return std::nullopt;
  }
}

bool has_sub_kinds(QdToken kind) {
  return kind == qk_instance || kind == qk_light || kind == qk_surface;
}

/// Reads the kinds. False after a report.
bool parse_kinds(Args &args, QdToken given_kind, EnumerateRequest &request) {
  request.kind = check_token(args.caller(), given_kind);
  if (!request.kind) return false;
  // Only instances, lights and surfaces may be followed by a second word; after any other kind it
  // makes expect_end fail. If the list ends here, sub_kind stays null and the entities themselves
  // are enumerated.
  if (has_sub_kinds(request.kind) && args.peek() != CMDEND) {
    request.sub_kind = check_token(args.caller(), args.next());
    if (!request.sub_kind) return false;
  }
  return args.expect_end();
}

// Looks the name up directly in the list of its kind. Unlike the enumeration of surfaces this
// doesn't leave out the inherited one. Kinds without a case, such as user data, answer false
// without a report.
bool name_exists(QdToken kind, const char *name) {
  const Scene &scene = *g_scene;
  switch (keyword_of(kind)) {
    case kw_camera:
      return scene.cameras.find(name);
    case kw_group:
      return scene.groups.find(name);
    case kw_instance:
      return scene.instances.find(name);
    case kw_light:
      return scene.lights.find(name);
    case kw_object:
      return scene.objects.find(name);
    case kw_outputdriver:
      return scene.output_drivers.find(name);
    case kw_surface:
      return scene.surfaces.find(name);
    case kw_texture:
      return scene.textures.find(name);
    default:
      return false;
  }
}

}  // namespace

int call_back(const EnumerateRequest &request, const std::vector<EnumerateMatch> &matches,
              const void *first,
              const std::function<bool(const EnumerateMatch &, QvEnumerateInfo &)> &locate) {
  const int count = static_cast<int>(matches.size());
  if (!request.callback) return count;
  const FreeCallbacks free;

  QvEnumerateInfo info = {};
  info.call_index = 1;
  info.num_matches = count;
  info.kind = request.kind;
  info.sub_kind = request.sub_kind;
  info.user1 = request.user1;
  info.user2 = request.user2;
  // With no match the callback runs once all the same: num_matches is 0, the names are null, and
  // entity is whatever the caller gave as first. Its answer is ignored.
  if (matches.empty()) {
    info.entity = const_cast<void *>(first);
    request.callback(&info);
    return 0;
  }
  for (const EnumerateMatch &match : matches) {
    // The totals include the terminating zeros and are ready before the first call: "cat" and
    // "horse" make 4 + 6 = 10 bytes. With a sub-kind the entity's name counts once for each of its
    // entries.
    info.name_bytes += static_cast<QdInt>(match.name.size() + 1);
    if (!request.sub_kind) continue;
    info.second_name_bytes += static_cast<QdInt>(match.second_name.size() + 1);
  }
  // The id is noted up front because the callback may delete the scene or make another one
  // current.
  const int32_t scene = g_scene->id;
  for (const EnumerateMatch &match : matches) {
    if (!scene_exists(scene)) break;  // its lists are gone as well
    // A match that is gone is skipped without raising call_index, so the calls count 1, 2, 3
    // without gaps. num_matches and the byte totals keep their first values and can exceed what is
    // handed out.
    if (!locate(match, info)) continue;
    if (request.callback(&info) != 0) break;
    ++info.call_index;
  }
  return count;
}

int enumerate(const EnumerateRequest &request) {
  // Trying the pattern on a throwaway word finds a bad one even when the list is empty and no name
  // would be compared.
  if (pattern_match(request.pattern, "dummy", true) == Match::bad_pattern) return -1;
  const std::optional<int> count =
      request.sub_kind ? enumerate_sub_kind(request) : enumerate_kind(request);
  if (count) return *count;
  report(Severity::error, "ERR_BAD_TOKEN", "Qv_Enumerate()",
         request.sub_kind ? request.sub_kind : request.kind);
  return -1;
}

}  // namespace qv

using namespace qv;

void Qv_Enumerate(QdInt *count, const char *pattern, QdShort ignore_case, intptr_t user1,
                  intptr_t user2, QvEnumerateCallback callback, QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Enumerate()", kind);
  api_entry_check(args.caller());
  EnumerateRequest request = {.pattern = pattern,
                              .ignore_case = ignore_case != 0,
                              .user1 = user1,
                              .user2 = user2,
                              .callback = callback};
  // A list that can't be parsed gives -1 like a failed enumeration, and the callback isn't called.
  const QdInt matches = parse_kinds(args, kind, request) ? enumerate(request) : -1;
  if (count) *count = matches;
}

void Qv_Handle_Name_Exists(const char *name, QdInt *exists, QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Handle_Name_Exists()", kind);
  api_entry_check(args.caller());
  *exists = 0;
  if (!args.expect_end() || !name || !is_token(kind)) return;
  // Colour names aren't held by the scene, so they are counted by an enumeration without a
  // callback.
  if (kind == qk_colorname) {
    *exists = enumerate({.pattern = name, .kind = kind});
  } else {
    *exists = name_exists(kind, name);
  }
}
