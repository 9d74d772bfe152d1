// Qv_Pick and Qv_Inquire_Pick.
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "geometry/host_arrays.h"
#include "render/pick.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Reads what to look through, up to the end of the group.
bool parse_window(Args &args, PickTarget &target) {
  const Camera *camera = nullptr;
  // 0 stands for not given, which is clear because a given ratio must be greater than 0.
  float aspect = 0;
  const float *corners = nullptr;
  while (!Args::is_marker(args.peek())) {
    QdToken word;
    if (!args.parse_token_list(word,
                               {qk_camera, qk_imageaspectratio, qk_cropwindow, qk_allinside})) {
      return false;
    }
    switch (keyword_of(word)) {
      case kw_camera: {
        const char *name;
        if (!args.parse_handle_name(name) || !(camera = find_camera(name))) return false;
        break;
      }
      case kw_imageaspectratio:
        if (!args.parse_float(aspect)) return false;
        if (!(aspect > 0)) {
          report(Severity::error, "ERR_PICK_AR_NZ", args.caller());
          return false;
        }
        break;
      case kw_cropwindow:
        if (!args.parse_float_array(4, false, true, corners)) return false;
        break;
      default: {
        bool all_inside;
        if (!args.parse_enabled(all_inside)) return false;
        // Goes straight into the settings, so it stays in force for later picks, even if the rest
        // of the group fails.
        pick_list().info.all_inside = all_inside;
      }
    }
  }
  // The camera, the aspect ratio and the crop window are required in any order; the first one
  // missing is reported. all_inside may be left out and then keeps its value.
  if (!camera) {
    report(Severity::error, "ERR_PICK_NO_CAM", args.caller());
  } else if (aspect == 0) {
    report(Severity::error, "ERR_PICK_NO_AR", args.caller());
  } else if (!corners) {
    report(Severity::error, "ERR_PICK_NO_CROP", args.caller());
  } else {
    return target.window.look_through(*camera, aspect, std::span<const float, 4>(corners, 4));
  }
  return false;
}

bool parse_method(Args &args, PickTarget &target) {
  QvPickInfo &info = pick_list().info;
  if (!args.parse_token_list(info.method, {qk_all, qk_none, qk_invert, qk_byinstancename,
                                           qk_byrayintersect, qk_bysurfacename, qk_bywindow})) {
    return false;
  }
  // Drops the aim of an earlier method group in the same call, so the last one counts alone.
  target = {};
  const char *name;
  switch (keyword_of(info.method)) {
    case kw_byinstancename:
      if (!args.parse_handle_name(name)) return false;
      target.instance = find_instance(name);
      // A null pointer turns into false here, which makes the command fail without a pick.
      return target.instance;
    case kw_bysurfacename:
      if (!args.parse_handle_name(name)) return false;
      target.surface = find_surface_or_report(name);
      return target.surface;
    case kw_byrayintersect:
      if (!args.parse_vector(target.ray.origin) || !args.parse_vector(target.ray.direction)) {
        return false;
      }
      // PickRay needs unit length, since its distances are measured along the direction.
      vector_normalize_length(target.ray.direction);
      return true;
    case kw_bywindow:
      return parse_window(args, target);
    default:
      return true;
  }
}

bool parse_type(Args &args) {
  PickList &list = pick_list();
  QdToken type;
  if (!args.parse_token_list(type, {qk_polygon, qk_instance})) return false;
  // Instances and polygons are selected in different ways, so a change of type starts from
  // nothing, while naming the current type again keeps the selection.
  if (type != list.info.type) list.unselect_all(true);
  list.info.type = type;
  return true;
}

// Three answers: true for a group that was read, false for one that failed, and nothing for a
// keyword that isn't known here. Settings change at once, but a method is only noted, and Qv_Pick
// runs it after all groups. Multiselect given after the method therefore still counts.
std::optional<bool> parse_pick(Args &args, Keyword keyword, PickTarget &target) {
  QvPickInfo &info = pick_list().info;
  switch (keyword) {
    case kw_cleanup:
      pick_list().prune();
      info.selection_changed = info.unselection_changed = 0;
      return true;
    case kw_hierarchymode:
      return args.parse_token_list(info.hierarchy_mode, {qk_tree, qk_branch, qk_leaf});
    case kw_method:
      return parse_method(args, target);
    case kw_multiselect: {
      bool enabled;
      if (!args.parse_enabled(enabled)) return false;
      info.multiselect = enabled;
      return true;
    }
    case kw_selectmode:
      return args.parse_token_list(info.select_mode, {qk_select, qk_unselect, qk_toggle});
    case kw_type:
      return parse_type(args);
    default:
      return std::nullopt;
  }
}

/// An array that ends with a null pointer, or null for no names.
char **copy_names(const std::vector<std::string> &names) {
  if (names.empty()) return nullptr;
  std::vector<char *> copies;
  for (const std::string &name : names) {
    // The size + 1 takes the closing zero along: "ab" copies three characters.
    copies.push_back(copy_for_host(std::span<const char>(name.c_str(), name.size() + 1)));
  }
  // Marks the end, as no count is handed over: two names give three pointers.
  copies.push_back(nullptr);
  return copy_for_host(std::span<char *const>(copies));
}

bool answer_surfaces(Args &args) {
  char ***of_instances = args.next_output_pointer<char **>();
  char ***of_objects = of_instances ? args.next_output_pointer<char **>() : nullptr;
  // Both pointers must be there before anything is copied or written, so a failure leaves the
  // host's variables alone.
  if (!of_objects) return false;
  const PickedSurfaces surfaces = picked_surfaces();
  *of_instances = copy_names(surfaces.of_instances);
  *of_objects = copy_names(surfaces.of_objects);
  return true;
}

std::optional<bool> answer_pick(Args &args, Keyword keyword) {
  const QvPickInfo &info = pick_list().info;
  switch (keyword) {
    case kw_hierarchymode:
      return args.answer(info.hierarchy_mode);
    case kw_multiselect:
      return args.inquire_enabled(info.multiselect);
    case kw_pickinfo:
      // Hands out the address of the live record instead of a copy, so what a host reads through
      // it changes with later picks.
      return args.answer(&info);
    case kw_selectmode:
      return args.answer(info.select_mode);
    case kw_type:
      return args.answer(info.type);
    case kw_surfacesofselected:
      return answer_surfaces(args);
    default:
      return std::nullopt;
  }
}

}  // namespace
}  // namespace qv

using namespace qv;

void Qv_Pick(QdToken keyword, ...) {
  COMMAND_ARGS(args, "Qv_Pick()", keyword);
  // The first keyword is a named parameter and not among the variable arguments, so it is put back
  // in front for the loop over the groups.
  args.prepend(keyword);
  api_entry_check(args.caller());
  if (refused_during_render(args.caller())) return;
  // Without a method group, the call only changes settings; the method of an earlier call must not
  // run again.
  pick_list().info.method = nullptr;
  PickTarget target;
  const bool ok =
      for_each_group(args, [&](Keyword word) { return parse_pick(args, word, target); });
  // A failed group prevents the pick, but settings read before it stay changed.
  if (ok && pick_list().info.method) pick(target);
}

void Qv_Inquire_Pick(QdToken keyword, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Pick()", keyword);
  args.prepend(keyword);
  api_entry_check(args.caller());
  for_each_group(args, [&](Keyword word) { return answer_pick(args, word); });
}
