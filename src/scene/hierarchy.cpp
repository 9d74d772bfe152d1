/*
 * Creates and finds the named records of the scene, links surfaces to them and keeps the children
 * of a node in order. Lookups and creations share helpers that report a failure and return null,
 * so their callers just pass the null on. Primitives and surface switches go to the object that
 * the scene holds as being defined, so one has to be set before they are added.
 */
#include "scene/hierarchy.h"

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

Object *new_object(const char *caller, std::string_view name) {
  NamedList<Object> &objects = g_scene->objects;
  if (!objects.find(name)) return &objects.add(std::string(name));
  report(Severity::error, "ERR_EXISTS_OBJ", caller, name);
  return nullptr;
}

Instance *new_instance(const char *caller, std::string_view name, Object *master) {
  NamedList<Instance> &instances = g_scene->instances;
  if (!instances.find(name)) return &instances.add(std::string(name), master);
  report(Severity::error, "ERR_EXISTS_INST", caller, name);
  return nullptr;
}

template <class T>
T *find_entity(const NamedList<T> &list, std::string_view name, const char *caller,
               ReportLabel<const char *, std::string_view> label_when_absent) {
  T *found = list.find(name);
  if (!found) report(Severity::error, label_when_absent, caller, name);
  return found;
}

}  // namespace

// --- records ------------------------------------------------------------------------------------

Object::Object(std::string name) : HierarchyNode(tok::OBJECT, std::move(name)) {}

// An instance starts with a copy of its master's matrix and axes and enters itself in the master's
// list. An empty instance has nothing to derive axes from, so its own are marked valid at once.
Instance::Instance(std::string name, Object *master)
    : HierarchyNode(tok::INSTANCE, std::move(name)), master(master) {
  if (master) {
    matrix = master->matrix;
    axes = master->axes;
    master->instances.append(*this);
  } else {
    axes.axes_valid = axes.origin_valid = 1;
  }
}

Instance::~Instance() {
  // Reaches into the master's list, so the master has to outlive its instances.
  if (master) master->instances.remove(*this);
}

// The name is the key of the set, so it must not change while a child is in there; rename() takes
// the child out first.
bool ChildList::ByName::operator()(const Instance *a, const Instance *b) const {
  return a->name < b->name;
}

ChildList::iterator ChildList::first_other() const {
  return sorted_.empty() ? begin() : std::next(all_.place_of(**sorted_.rbegin()));
}

void ChildList::add(Instance &child) {
  if (!child.master) {
    all_.append(child);
    return;
  }
  // The first sorted child whose name is not smaller: the new one goes right in front of it, or
  // behind the last sorted one if there is none. With a and c sorted, b lands before c, and d
  // lands after c but before the others.
  const auto next = sorted_.lower_bound(&child);
  all_.insert(next == sorted_.end() ? first_other() : all_.place_of(**next), child);
  if (child.shows_geometry()) {
    sorted_.insert(next, &child);
  } else {
    // This child becomes the first of the others, so the sorted ones behind it leave the set but
    // keep their places in the list. With a, c and e sorted, adding such a b gives the list a, b,
    // c, e and leaves only a in the set.
    sorted_.erase(next, sorted_.end());
  }
}

void ChildList::remove(Instance &child) {
  all_.remove(child);
  if (sorted_.erase(&child)) return;
  // It may have been the first of the others, with sorted children behind it.
  for (iterator it = first_other(); it != end() && (*it)->shows_geometry(); ++it) {
    // Takes children back while their names keep ascending. Removing b from a, b, c, e returns c
    // and e to the set; a smaller name ends the run.
    if (!sorted_.empty() && !ByName()(*sorted_.rbegin(), *it)) break;
    sorted_.insert(sorted_.end(), *it);
  }
}

void ChildList::clear() {
  all_.clear();
  sorted_.clear();
}

void ChildList::rename(Instance &child, std::string name) {
  // Erased under the old name, because the set finds its entries by name.
  const bool was_sorted = sorted_.erase(&child);
  g_scene->instances.rename(child, std::move(name));
  if (!was_sorted) return;
  all_.remove(child);
  add(child);
}

// --- finding ------------------------------------------------------------------------------------

Object *find_object(std::string_view name) {
  return find_entity(g_scene->objects, name, running_command(), "ERR_FIND_OBJ");
}

Instance *find_instance(std::string_view name) {
  return find_entity(g_scene->instances, name, running_command(), "ERR_FIND_INST");
}

Group *find_group(std::string_view name) {
  return find_entity(g_scene->groups, name, running_command(), "ERR_FIND_GRP");
}

Light *find_light(std::string_view name) {
  return find_entity(g_scene->lights, name, running_command(), "ERR_FIND_LIGHT");
}

Camera *find_camera(std::string_view name) {
  return find_entity(g_scene->cameras, name, "find_camera()", "ERR_FIND_CAMERA");
}

Texture *find_texture(std::string_view name) {
  return find_entity(g_scene->textures, name, running_command(), "ERR_FIND_TXTRDEF");
}

OutputDriver *find_output_driver(std::string_view name) {
  return find_entity(g_scene->output_drivers, name, running_command(), "ERR_FIND_OUTPUT_DRIVER");
}

// --- creating -----------------------------------------------------------------------------------

Object *add_object(std::string_view name) {
  Object *object = new_object("add_object()", name);
  if (object) {
    g_scene->object_being_defined = object;
    // Otherwise the current primitive could still be one of the object defined before.
    g_scene->current_primitive = nullptr;
  }
  return object;
}

Object *create_null_object(std::string_view name) {
  return new_object(running_command(), name);
}

Instance *add_instance(std::string_view object_name, std::string_view name) {
  Object *master = find_object(object_name);
  return master ? new_instance(running_command(), name, master) : nullptr;
}

Instance *create_null_instance(std::string_view name) {
  return new_instance(running_command(), name, nullptr);
}

Primitive &add_primitive_entry(std::unique_ptr<Primitive> primitive) {
  Scene &scene = *g_scene;
  // The address is taken before ownership moves into the vector; the primitive itself stays where
  // it is, even when the vector grows later.
  scene.current_primitive = primitive.get();
  scene.object_being_defined->primitives.push_back(std::move(primitive));
  return *scene.current_primitive;
}

// --- surfaces -----------------------------------------------------------------------------------

void set_object_surface(Surface &surface) {
  Object &object = *g_scene->object_being_defined;
  // Before the first primitive the surface belongs to the object itself, and a second call simply
  // replaces it. Later it goes into the list as a switch, so primitives already there keep theirs.
  if (object.primitives.empty()) {
    object.surface = &surface;
  } else {
    add_primitive<SurfaceSwitch>(&surface);
  }
}

void link_node_surface(Code kind, std::string_view name, std::string_view surface_name) {
  if (surface_name == kInheritedSurface) {
    report(Severity::error, "ERR_MARKER_ASSIGN", running_command(), surface_name);
    return;
  }
  Surface *surface = nullptr;
  // An empty name leaves the pointer null, which unlinks below. An unknown name returns before the
  // node is touched.
  if (!surface_name.empty() && !(surface = find_surface_or_report(surface_name))) return;

  HierarchyNode *node = nullptr;
  if (kind == tok::OBJECT) {
    node = find_object(name);
  } else {
    node = find_instance(name);
  }
  if (node) node->surface = surface;
}

}  // namespace qv
