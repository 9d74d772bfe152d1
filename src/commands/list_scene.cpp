// Listings of objects, instances and groups, and the choice among all listings.
#include "commands/listing.h"
#include "core/colour_names.h"
#include "core/library.h"
#include "core/output.h"
#include "core/report.h"
#include "core/script_hooks.h"
#include "geometry/listing.h"
#include "image/driver_commands.h"
#include "materials/textures.h"
#include "render/render.h"
#include "scene/axes.h"
#include "scene/scene.h"
#include "scene/user_data.h"

namespace qv {
namespace {

// Prints objects, instances and groups in full, and sends a listing request to the function for
// its kind. list_data() is the entry by token code, and list_all() runs a fixed series of
// listings. In the three listers defined here a null name means everything and a given name means
// one entity. Objects and instances share the printers for axes and projections, and refer to each
// other by name only, so a listing does not descend through the hierarchy.
void print_projection(const TextureProjection &projection) {
  print_text("\t\tExplicit texture coordinate parameterization:\n\t\t\tMethod = ");
  print_token_word(projection.model);
  print_text("\n\t\t\tEnable = %s\n\t\t\tProjection done in ", on_off(projection.enabled));
  print_token_word(projection.coord_system);
  print_text("-space\n\t\t\tOrigin = ");
  print_vector(projection.origin, true);
  print_text("\t\t\tU axis point = ");
  print_vector(projection.upoint, true);
  print_text("\t\t\tV axis point = ");
  print_vector(projection.vpoint, true);
  print_text("\t\t\tW axis point = ");
  print_vector(projection.wpoint, true);
}

// Takes the common base, so that objects and instances can both pass themselves.
void print_axes(const HierarchyNode &node) {
  print_text("\t\t'Opened' flag = %s\n\t\tLocal axes:\n", on_off(node.opened));
  list_axes(node.axes);
}

void print_primitives(const Object &object) {
  if (object.primitives.empty()) print_text("\t\tNo primitives defined for this object\n");
  for (const auto &primitive : object.primitives) {
    primitive->list();
    // The matrix is optional, and only a primitive that has its own gets this extra block.
    if (!primitive->matrix) continue;
    print_text("\t\t\tPrivate transformation matrix:\n");
    matrix_print(*primitive->matrix);
  }
}

void print_object(const Object &object) {
  const size_t instances = object.instances.size();
  // Only a count of exactly 1 drops the plural: 0 gives "0 instances", 1 gives "1 instance".
  print_text("\t\"%s\" : %zu instance%s\n", object.name.c_str(), instances,
             instances == 1 ? "" : "s");
  print_bounding_box(object.bounding_box);
  print_axes(object);
  if (object.projection) print_projection(*object.projection);
  print_text("\t\tObject transformation matrix:\n");
  matrix_print(object.matrix);
  if (object.surface) print_text("\t\tSurface = \"%s\"\n", object.surface->name.c_str());
  // The heading covers the empty case, so the loop after it needs no test and simply prints
  // nothing.
  print_text(object.children.empty() ? "\t\tNo children instances are attached.\n"
                                     : "\t\tAttached children:\n");
  for (const Instance *child : object.children) print_text("\t\t\t\"%s\"\n", child->name.c_str());
  print_primitives(object);
}

void print_disabled_lights(const Instance &instance) {
  print_text(instance.disabled_lights.empty() ? "\t\tNo disabled lights\n"
                                              : "\t\tDisabled lights:\n");
  for (const DisabledLight &entry : instance.disabled_lights) {
    print_text("\t\t\t%s:\n", entry.light->name.c_str());
    // These flags say what still works, so a line is printed for each one that is false. With
    // illumination and specular true and diffuse false, only the diffuse line appears; with all
    // three false, all three lines do.
    if (!entry.illumination) print_text("\t\t\t\tCompletely disabled\n");
    if (!entry.diffuse) print_text("\t\t\t\tDiffuse illumination disabled\n");
    if (!entry.specular) print_text("\t\t\t\tSpecular illumination disabled\n");
  }
}

void print_instance(const Instance &instance) {
  // An instance may have no master, so the pointer is tested before its name is read.
  print_text("\t%s : %s\n", instance.name.c_str(),
             instance.master ? instance.master->name.c_str() : "No master object");
  // The parent can be an object or another instance, and is_object() picks the word. An unattached
  // instance prints no line here.
  if (const HierarchyNode *parent = instance.parent) {
    print_text("\t\tis attached to %s %s\n", parent->is_object() ? "object" : "instance",
               parent->name.c_str());
  }
  print_axes(instance);
  print_text("\t\tInstance attributes:\n");
  print_text("\t\t\tInstance %s.\n",
             instance.casts_shadows ? "casts shadows" : "does not cast shadows");
  print_text("\t\t\tInstance %s shadowed.\n", instance.shadowed ? "can get" : "does not get");
  print_text("\t\t\tThis instance is currently %shidden.\n", instance.hidden ? "" : "not ");
  print_text("\t\t\tThis instance's 'inherit hide flag' is %s.\n", on_off(instance.inherit_hidden));
  print_text("\t\t\tFace culling override option is: ");
  print_token_word(instance.culling_override);
  print_text("\n");
  // Prints with three tabs and more, which places it under the attributes heading above.
  list_auto_maps(instance);
  print_disabled_lights(instance);
  if (instance.projection) print_projection(*instance.projection);
  if (instance.surface) {
    print_text("\t\tSurface definition = %s\n", instance.surface->name.c_str());
  }
  print_text("\t\tInstance transformation matrix:\n");
  matrix_print(instance.matrix);
}

void print_group(const Group &group) {
  // The count is cast to int to match "%d".
  print_text("\t%s : %d\n", group.name.c_str(), static_cast<int>(group.members.size()));
  if (group.members.empty()) print_text("\t\tThis group empty (it shouldn't be!)\n");
  for (const Entity *member : group.members) {
    print_text("\t\t");
    // Members are held by their common base and can differ in kind, so the kind is printed before
    // each name.
    print_token_word(member->kind);
    print_text(" : %s\n", member->name.c_str());
  }
}

}  // namespace

void list_masters(const char *name) {
  if (name) {
    // When nothing is found under the name, this function prints nothing itself, not even a
    // heading.
    if (const Object *object = find_object(name)) print_object(*object);
    return;
  }
  const NamedList<Object> &objects = g_scene->objects;
  print_text(objects.empty() ? "No master objects have been defined.\n"
                             : "Master object names, their associated instances, ctm, children and "
                               "primitives:\n");
  for (const Object &object : objects) print_object(object);
}

void list_instances(const char *name) {
  if (name) {
    if (const Instance *instance = find_instance(name)) print_instance(*instance);
    return;
  }
  // Printed even when there are no instances, unlike the headings for objects and groups, which
  // change to a message.
  print_text("\nInstances, their associated master objects, and ctm:\n");
  for (const Instance &instance : g_scene->instances) print_instance(instance);
}

// Also called with null by list_defined_names(), so a change to this output shows up in the
// listing of names too.
void list_groups(const char *name) {
  if (name) {
    if (const Group *group = find_group(name)) print_group(*group);
    return;
  }
  const NamedList<Group> &groups = g_scene->groups;
  print_text(groups.empty()
                 ? "\nNo groups defined.\n"
                 : "\nGroup name, number of entries associated with it, and its entries:\n");
  for (const Group &group : groups) print_group(group);
}

// Null asks each lister for everything. Names, colours and script variables are not part of this
// series and have to be requested through list_data().
void list_all() {
  list_masters(nullptr);
  list_instances(nullptr);
  list_groups(nullptr);
  list_lights(nullptr);
  list_children(nullptr);
  list_textures(nullptr);
  list_surfaces(nullptr);
  list_cameras(nullptr);
  list_output_drivers(nullptr);
  list_user_data(nullptr);
  list_matrices(nullptr);
}

void list_data(Code kind, const char *argument) {
  constexpr char kCaller[] = "list_data()";
  // Makes an empty argument equal to a missing one. It must come before the switch, because the
  // cases below, and the listers here, test only for null.
  if (argument && *argument == '\0') argument = nullptr;
  switch (kind) {
    case tok::OBJECT:
      return list_masters(argument);
    case tok::INSTANCE:
      return list_instances(argument);
    case tok::GROUP:
      return list_groups(argument);
    case tok::CHILDREN:
      return list_children(argument);
    case tok::NAMES:
      // This listing takes no argument, so one that was given is ignored; the same goes for the
      // variables below.
      return list_defined_names();
    case tok::LIGHT:
      return list_lights(argument);
    case tok::CAMERA:
      return list_cameras(argument);
    case tok::SURFACE:
      return list_surfaces(argument);
    case tok::TEXTURE:
      return list_textures(argument);
    case tok::OUTPUTDRIVER:
      return list_output_drivers(argument);
    case tok::COLOURS:
      // The argument chooses between two different functions here, where the other listings pass
      // it on.
      return argument ? list_colour_names(argument) : show_colours();
    case tok::USERDATA:
      return list_user_data(argument);
    case tok::VARIABLES:
      return script_hooks.list_variables();
    case tok::MATRICES:
      return list_matrices(argument);
    case tok::INDEXEDPOLYGONS:
      return write_objects_script(argument);
    case tok::CAD3DOBJECTS:  // a format that nothing is written in any more
      // A missing name is still reported as an error, while a call with a name returns without
      // output.
      if (!argument) report(Severity::error, "ERR_CAD3D_NAME", kCaller);
      return;
    default:
      report_unknown_code(kCaller);
  }
}

}  // namespace qv
