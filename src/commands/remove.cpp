/*
 * Removes one entity, chosen by its kind and name. Most kinds are looked up first and then deleted
 * through the entity found, so a name that leads to nothing deletes nothing. Cameras and output
 * drivers are deleted by name directly. The world instance and the default texture are refused
 * with a report, and a kind without a case ends in the report at the bottom.
 */
#include "commands/entities.h"
#include "core/report.h"
#include "image/driver_commands.h"
#include "image/output.h"
#include "materials/textures.h"
#include "scene/scene.h"

namespace qv {

void remove_any(Code kind, std::string_view name) {
  const char *caller = "do_remove()";
  switch (kind) {
    case tok::CAMERA:
      delete_camera(name);
      // Comes after the deletion, so that the check sees the cameras that are left.
      check_camera_resolution_change();
      return;
    case tok::INSTANCE:
      if (name == "world") {
        report(Severity::error, "ERR_RM_WLD_INST", caller);
      } else if (Instance *instance = find_instance(name)) {
        delete_instance(*instance);
      }
      return;
    case tok::GROUP:
      if (Group *group = find_group(name)) remove_group(*group);
      return;
    case tok::LIGHT:
      if (Light *light = find_light(name)) delete_light(*light);
      return;
    case tok::OBJECT:
      if (Object *object = find_object(name)) delete_object(*object);
      return;
    case tok::OUTPUTDRIVER:
      // A string_view need not end in a zero, so a string is made for the call; it lives until the
      // statement ends.
      delete_output_driver(std::string(name).c_str());
      return;
    case tok::SURFACE:
      if (Surface *surface = find_surface_or_report(name)) delete_surface(*surface);
      return;
    case tok::TEXTURE:
      if (name == "default") {
        report(Severity::error, "ERR_RM_DEF_TEXTURE", caller);
      } else if (Texture *texture = find_texture(name)) {
        delete_texture(*texture);
      }
      return;
  }
  report_unknown_code(caller);
}

}  // namespace qv
