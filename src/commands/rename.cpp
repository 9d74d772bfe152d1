/*
 * Gives an entity a new name, unless it is protected or the name is taken. rename_any() first
 * turns away the protected entities, then picks the list, the lookup and the report label for the
 * kind. Most kinds go through rename_entity(), while instances need a path of their own because
 * they may sit in the list of a parent. Objects and instances are renamed in the pick list too,
 * before their own name changes.
 */
#include "commands/entities.h"
#include "core/report.h"
#include "render/pick_list.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr const char *kCaller = "do_rename()";

// Looks for the new name first, so a taken name is reported even if the old one is unknown. An
// entity renamed to the name it already has finds itself and is refused as well. `find` is passed
// in because the kinds differ in their lookup: the one for surfaces reports a missing name.
template <class T>
bool rename_entity(NamedList<T> &list, T *(*find)(std::string_view), std::string_view old_name,
                   std::string_view new_name,
                   ReportLabel<const char *, std::string_view> label_when_taken) {
  if (list.find(new_name)) {
    report(Severity::error, label_when_taken, kCaller, new_name);
    return false;
  }
  T *entity = find(old_name);
  if (entity) list.rename(*entity, std::string(new_name));
  return entity != nullptr;
}

bool rename_instance(std::string_view old_name, std::string_view new_name) {
  if (g_scene->instances.find(new_name)) {
    report(Severity::error, "ERR_EXISTS_INST", kCaller, new_name);
    return false;
  }
  Instance *instance = find_instance(old_name);
  if (!instance) return false;
  // Done while the instance still carries its old name, and only once nothing can refuse the
  // rename any more.
  pick_list().rename(*instance, new_name);
  // An attached instance is renamed through the children of its parent and a free one through the
  // scene's list, because the rename has to go through the list that holds it.
  if (instance->parent) {
    instance->parent->children.rename(*instance, std::string(new_name));
  } else {
    g_scene->instances.rename(*instance, std::string(new_name));
  }
  return true;
}

/// Reports an attempt to rename an entity that every scene has.
bool is_protected(Code kind, std::string_view name) {
  // Protection depends on kind and name together: "default" is refused for a camera or a texture,
  // but an object of that name may be renamed.
  if (kind == tok::CAMERA && name == "default") {
    report(Severity::error, "ERR_RENAME_DEFCAM", kCaller);
  } else if (kind == tok::INSTANCE && name == "world") {
    report(Severity::error, "ERR_RENAME_WORLD", kCaller);
  } else if (kind == tok::LIGHT && name == "defaultambient") {
    report(Severity::error, "ERR_RENAME_DEFAMB", kCaller);
  } else if (kind == tok::SURFACE && (name == kDefaultSurface || name == kInheritedSurface)) {
    report(Severity::error, "ERR_RENAME_DEFSURF", kCaller, name);
  } else if (kind == tok::TEXTURE && name == "default") {
    report(Severity::error, "ERR_RENAME_DEFTXTR", kCaller);
  } else {
    return false;
  }
  return true;
}

}  // namespace

bool rename_any(Code kind, std::string_view old_name, std::string_view new_name) {
  Scene &scene = *g_scene;
  if (is_protected(kind, old_name)) return false;
  switch (kind) {
    case tok::CAMERA:
      return rename_entity(scene.cameras, find_camera, old_name, new_name, "ERR_EXISTS_CAMERA");
    case tok::INSTANCE:
      return rename_instance(old_name, new_name);
    case tok::GROUP:
      return rename_entity(scene.groups, find_group, old_name, new_name, "ERR_EXISTS_GROUP");
    case tok::LIGHT:
      return rename_entity(scene.lights, find_light, old_name, new_name, "ERR_EXISTS_LIGHT");
    case tok::OBJECT:
      // rename_entity() knows nothing of picks, so the pick list is handled here. Both conditions
      // of a successful rename are tested beforehand; otherwise the picks would take a name that
      // the object never gets.
      if (const Object *object = scene.objects.find(old_name)) {
        if (!scene.objects.find(new_name)) pick_list().rename(*object, new_name);
      }
      return rename_entity(scene.objects, find_object, old_name, new_name, "ERR_EXISTS_OBJ");
    case tok::OUTPUTDRIVER:
      return rename_entity(scene.output_drivers, find_output_driver, old_name, new_name,
                           "ERR_EXISTS_OUTPUT_DRIVER");
    case tok::SURFACE:
      return rename_entity(scene.surfaces, find_surface_or_report, old_name, new_name,
                           "ERR_SURF_ALLOCD");
    case tok::TEXTURE:
      return rename_entity(scene.textures, find_texture, old_name, new_name, "ERR_EXISTS_TXTR");
  }
  report_unknown_code(kCaller);
  return false;
}

}  // namespace qv
