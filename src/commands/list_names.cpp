// The listing of the names that are defined.
#include "commands/enumerate.h"
#include "commands/listing.h"
#include "core/output.h"
#include "scene/output_driver.h"

namespace qv {
namespace {

// Lists defined names by calling enumerate() once per kind with the pattern "*" and printing from
// a callback. The callback writes a heading at the first match and a line for each match, or a
// single line when there are none. Groups go through list_groups() instead, which prints their
// members too.
void print_heading(QdToken kind, const char *plural) {
  if (kind == qk_object) {
    print_text("Master object names and number of associated instances:\n");
  } else if (kind == qk_instance) {
    print_text("\nInstances and their associated master objects:\n");
  } else {
    print_text("\nCurrently defined %s:\n", plural);
  }
}

void print_name(const QvEnumerateInfo &info) {
  if (info.kind == qk_object) {
    // The cast relies on info.kind naming the real type of the entity, so each branch may cast
    // only to its own kind.
    const auto &object = *static_cast<const Object *>(info.entity);
    print_text("\t\"%s\" : %zu\n", info.name, object.instances.size());
  } else if (info.kind == qk_instance) {
    const Object *master = static_cast<const Instance *>(info.entity)->master;
    if (master) {
      print_text("\t\"%s\" : \"%s\"\n", info.name, master->name.c_str());
    } else {
      print_text("\t\"%s\" : No master\n", info.name);
    }
  } else if (info.kind == qk_outputdriver) {
    const char *device = static_cast<const OutputDriver *>(info.entity)->record.description;
    print_text("\tHandle name = \"%s\". Device Name = \"%s\"\n", info.name, device ? device : "");
  } else {
    print_text("\t\"%s\"\n", info.name);
  }
}

/// `user1` is the plural of the kind's name.
QdInt list_names_of_kind(QvEnumerateInfo *info) {
  // Undoes the cast in list_names(), where the pointer was stored as an integer. The text must
  // outlive the enumeration, as the string literals passed below do.
  const char *plural = reinterpret_cast<const char *>(info->user1);
  if (info->num_matches > 0) {
    // call_index counts from 1, so the heading comes out once, before the first name.
    if (info->call_index == 1) print_heading(info->kind, plural);
    print_name(*info);
  } else if (info->kind == qk_object) {
    print_text("No master objects have been defined.\n");
  } else {
    print_text("\nNo %s have been defined yet\n", plural);
  }
  return 0;
}

void list_names(QdToken kind, const char *plural) {
  enumerate({.pattern = "*",
             .user1 = reinterpret_cast<intptr_t>(plural),
             .callback = list_names_of_kind,
             .kind = kind});
}

}  // namespace

void list_defined_names() {
  // The plural is unused for objects, whose heading and empty message are fixed texts.
  list_names(qk_object, "objects");
  list_names(qk_instance, "instances");
  list_groups(nullptr);
  list_names(qk_light, "lights");
  list_names(qk_surface, "surfaces");
  list_names(qk_texture, "textures");
  list_names(qk_camera, "cameras");
  list_names(qk_outputdriver, "output drivers");
}

}  // namespace qv
