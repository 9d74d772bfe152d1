#include "scene/hierarchy.h"

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

QvObject *new_object(const char *caller, std::string_view name) {
  NamedList<QvObject> &objects = qv_current_scene->objects;
  if (!objects.find(name)) return &objects.add(std::string(name));
  report(Severity::error, "ERR_EXISTS_OBJ", caller, name);
  return nullptr;
}

QvInstance *new_instance(const char *caller, std::string_view name, QvObject *master) {
  NamedList<QvInstance> &instances = qv_current_scene->instances;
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

QvObject::QvObject(std::string name) : HierarchyNode(tok::OBJECT, std::move(name)) {}

QvInstance::QvInstance(std::string name, QvObject *master)
    : HierarchyNode(tok::INSTANCE, std::move(name)), master(master) {
  if (master) {
    matrix = master->matrix;
    axes = master->axes;
    master->instances.append(*this);
  } else {
    axes.axes_valid = axes.origin_valid = 1;
  }
}

QvInstance::~QvInstance() {
  if (master) master->instances.remove(*this);
}

bool ChildList::ByName::operator()(const QvInstance *a, const QvInstance *b) const {
  return a->name < b->name;
}

ChildList::iterator ChildList::first_other() const {
  return sorted_.empty() ? begin() : std::next(all_.place_of(**sorted_.rbegin()));
}

void ChildList::add(QvInstance &child) {
  if (!child.master) {
    all_.append(child);
    return;
  }
  const auto next = sorted_.lower_bound(&child);
  all_.insert(next == sorted_.end() ? first_other() : all_.place_of(**next), child);
  if (child.shows_geometry()) {
    sorted_.insert(next, &child);
  } else {
    sorted_.erase(next, sorted_.end());
  }
}

void ChildList::remove(QvInstance &child) {
  all_.remove(child);
  if (sorted_.erase(&child)) return;
  // It may have been the first of the others, with sorted children behind it.
  for (iterator it = first_other(); it != end() && (*it)->shows_geometry(); ++it) {
    if (!sorted_.empty() && !ByName()(*sorted_.rbegin(), *it)) break;
    sorted_.insert(sorted_.end(), *it);
  }
}

void ChildList::clear() {
  all_.clear();
  sorted_.clear();
}

void ChildList::rename(QvInstance &child, std::string name) {
  const bool was_sorted = sorted_.erase(&child);
  qv_current_scene->instances.rename(child, std::move(name));
  if (!was_sorted) return;
  all_.remove(child);
  add(child);
}

// --- finding ------------------------------------------------------------------------------------

QvObject *find_object(std::string_view name) {
  return find_entity(qv_current_scene->objects, name, "find_object()", "ERR_FIND_OBJ");
}

QvInstance *find_instance(std::string_view name) {
  return find_entity(qv_current_scene->instances, name, "find_instance()", "ERR_FIND_INST");
}

QvGroup *find_group(std::string_view name) {
  return find_entity(qv_current_scene->groups, name, "find_group()", "ERR_FIND_GRP");
}

QvLight *find_light(std::string_view name) {
  return find_entity(qv_current_scene->lights, name, "find_light()", "ERR_FIND_LIGHT");
}

Camera_Type *find_camera(std::string_view name) {
  return find_entity(qv_current_scene->cameras, name, "find_camera()", "ERR_FIND_CAMERA");
}

QvTextureParams *find_texture(std::string_view name) {
  return find_entity(qv_current_scene->textures, name, "find_texture()", "ERR_FIND_TXTRDEF");
}

OutputDriver *find_outputdriver(std::string_view name) {
  return find_entity(qv_current_scene->output_drivers, name, "find_outputdriver()",
                     "ERR_FIND_OUTPUT_DRIVER");
}

// --- creating -----------------------------------------------------------------------------------

QvObject *add_object(std::string_view name) {
  QvObject *object = new_object("add_object()", name);
  if (object) {
    qv_current_scene->object_being_defined = object;
    qv_current_scene->current_primitive = nullptr;
  }
  return object;
}

QvObject *create_null_object(std::string_view name) {
  return new_object("create_null_object()", name);
}

QvInstance *add_instance(std::string_view object_name, std::string_view name) {
  QvObject *master = find_object(object_name);
  return master ? new_instance("add_instance()", name, master) : nullptr;
}

QvInstance *create_null_instance(std::string_view name) {
  return new_instance("create_null_instance()", name, nullptr);
}

QvPrimitiveEntry &add_primitive_entry(std::unique_ptr<QvPrimitiveEntry> primitive) {
  QvScene &scene = *qv_current_scene;
  scene.current_primitive = primitive.get();
  scene.object_being_defined->primitives.push_back(std::move(primitive));
  return *scene.current_primitive;
}

// --- surfaces -----------------------------------------------------------------------------------

void set_object_surface(Surface_Type &surface) {
  QvObject &object = *qv_current_scene->object_being_defined;
  if (object.primitives.empty()) {
    object.surface = &surface;
  } else {
    add_primitive<SurfaceSwitch>(&surface);
  }
}

void change_instobj_surf_ptr(Code kind, std::string_view name, std::string_view surface_name) {
  if (surface_name == kInheritedSurface) {
    report(Severity::error, "ERR_MARKER_ASSIGN", "change_instobj_surf_ptr()", surface_name);
    return;
  }
  Surface_Type *surface = nullptr;
  if (!surface_name.empty() && !(surface = find_surface_ptr(surface_name))) return;

  HierarchyNode *node = nullptr;
  if (kind == tok::OBJECT) {
    node = find_object(name);
  } else {
    node = find_instance(name);
  }
  if (node) node->surface = surface;
}

}  // namespace qv
