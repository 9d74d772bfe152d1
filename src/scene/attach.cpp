#include <unordered_set>

#include "core/report.h"
#include "scene/camera.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

struct Attachment {
  HierarchyNode *parent = nullptr;
  QvInstance *child = nullptr;
};

/// The two nodes, or null ones after a report.
Attachment find_attachment(const char *caller, Code parent_kind, std::string_view parent_name,
                           std::string_view child_name) {
  QvScene &scene = *qv_current_scene;
  QvInstance *child = scene.instances.find(child_name);
  if (child && child == scene.world) {
    report(Severity::error, "ERR_CHILD_WORLD", caller);
    return {};
  }
  if (!child) {
    report(Severity::error, "ERR_FIND_CHILD", caller, child_name);
    return {};
  }
  if (parent_kind == tok::INSTANCE) {
    QvInstance *parent = scene.instances.find(parent_name);
    if (parent) return {parent, child};
    report(Severity::error, "ERR_FIND_PARENT_INST", caller, parent_name);
  } else {
    QvObject *parent = scene.objects.find(parent_name);
    if (parent) return {parent, child};
    report(Severity::error, "ERR_FIND_PARENT_OBJ", caller, parent_name);
  }
  return {};
}

/// True when the node hangs below the instance, also by way of master objects. Looks upwards, where
/// the tree hardly branches.
bool is_below(const HierarchyNode &node, const QvInstance &top) {
  if (top.children.empty() && (!top.master || top.master->children.empty())) return false;
  std::vector<const HierarchyNode *> pending = {&node};
  std::unordered_set<const HierarchyNode *> objects_seen;
  while (!pending.empty()) {
    const HierarchyNode *current = pending.back();
    pending.pop_back();
    if (current == &top) return true;
    if (!current->is_object()) {
      const HierarchyNode *parent = static_cast<const QvInstance *>(current)->parent;
      if (parent) pending.push_back(parent);
    } else if (objects_seen.insert(current).second) {
      const QvObject *object = static_cast<const QvObject *>(current);
      pending.insert(pending.end(), object->instances.begin(), object->instances.end());
    }
  }
  return false;
}

/// False after a report when the parent cannot take the child.
bool can_attach(const char *caller, const HierarchyNode &parent, const QvInstance &child) {
  if (parent.is_object()) {
    const QvObject &object = static_cast<const QvObject &>(parent);
    if (child.master == &object) {
      report(Severity::error, "ERR_ATTACH_OBJECT_ERR", caller, child.name, object.name);
    } else if (!object.primitives.empty()) {
      report(Severity::error, "ERR_ATTACH_EMPTY_OBJ", caller, child.name, object.name);
    } else if (is_below(object, child)) {
      report(Severity::error, "ERR_ATTACH_PARENT_LOOP2", caller, child.name, object.name);
    } else {
      return true;
    }
    return false;
  }
  if (&parent == &child) {
    report(Severity::error, "ERR_ATTACH_INST_ERR", caller, child.name);
  } else if (static_cast<const QvInstance &>(parent).master) {
    report(Severity::error, "ERR_ATTACH_EMPTY_INST", caller, child.name, parent.name);
  } else if (is_below(parent, child)) {
    report(Severity::error, "ERR_ATTACH_PARENT_LOOP1", caller, child.name, parent.name);
  } else {
    return true;
  }
  return false;
}

void link(HierarchyNode &parent, QvInstance &child) {
  parent.children.add(child);
  child.parent = &parent;
  qv_current_scene->change_bits |= QvScene::kHierarchyChanged;
}

void unlink(QvInstance &child) {
  child.parent->children.remove(child);
  child.parent = nullptr;
  qv_current_scene->change_bits |= QvScene::kHierarchyChanged;
}

/// How a node stands in the world.
struct Place {
  QdMatrix matrix;
  Surface_Type *surface;  ///< in force
  bool in_selection = false;
};

Surface_Type *own_surface(const QvInstance &instance) {
  if (!instance.surface && instance.master) return instance.master->surface.get();
  return instance.surface.get();
}

Place place_in_world(const QvInstance &instance) {
  QvWalkState state;
  if (find_in_tree(instance, state)) {
    return {state.world_matrix(), state.surface, state.in_selection};
  }
  Surface_Type *surface = own_surface(instance);
  return {instance.matrix, surface ? surface : &qv_current_scene->surfaces.front()};
}

}  // namespace

bool attach_child(Code parent_kind, std::string_view parent_name, std::string_view child_name) {
  const char *caller = "attach_child()";
  const auto [parent, child] = find_attachment(caller, parent_kind, parent_name, child_name);
  if (!parent) return false;
  if (child->parent) {
    report(Severity::error, "ERR_CHILD_ALR_ATTACHED", caller, child_name);
    return false;
  }
  if (!can_attach(caller, *parent, *child)) return false;
  link(*parent, *child);
  return true;
}

bool detach_child(std::string_view child_name) {
  const char *caller = "detach_child()";
  QvInstance *child = find_instance(child_name);
  if (!child) return false;
  if (child == qv_current_scene->world) {
    report(Severity::error, "ERR_CHILD_WORLD", caller);
    return false;
  }
  if (!child->parent) {
    report(Severity::error, "ERR_CHILD_NOT_ATT", caller, child_name);
    return false;
  }
  unlink(*child);
  return true;
}

std::optional<InstanceMove> move_instance(std::string_view child_name, std::string_view parent_name,
                                          Code parent_kind) {
  const char *caller = "ReAttachInstance()";
  const auto [parent, child] = find_attachment(caller, parent_kind, parent_name, child_name);
  if (!parent || !can_attach(caller, *parent, *child)) return std::nullopt;

  const Place old_place = place_in_world(*child);
  Place parent_place;
  if (parent->is_object()) {
    // A master object has no one place in the world that the child could keep its own in.
    Surface_Type *surface = parent->surface.get();
    parent_place = {kIdentity, surface ? surface : &qv_current_scene->surfaces.front()};
    child->matrix = kIdentity;
  } else {
    parent_place = place_in_world(static_cast<QvInstance &>(*parent));
    QdMatrix inverse;
    // Below a parent that flattens everything, no matrix could keep the place.
    if (!matrix_invert(parent_place.matrix, inverse)) inverse = kIdentity;
    child->matrix = matrix_multiply(old_place.matrix, inverse);
    qv_current_scene->change_bits |= QvScene::kTransformChanged;
  }

  if (child->parent) unlink(*child);
  link(*parent, *child);
  const Surface_Type *inherited = parent_place.surface->pass_to_children
                                      ? parent_place.surface
                                      : &qv_current_scene->surfaces.front();
  if (old_place.surface != inherited && !own_surface(*child)) child->surface = old_place.surface;
  return InstanceMove{*child, *parent, old_place.in_selection, parent_place.in_selection};
}

void attach_camera(std::string_view camera_name, std::string_view instance_name) {
  Camera_Type *camera = find_camera(camera_name);
  if (!camera) return;
  QvInstance *instance = find_instance(instance_name);
  if (!instance) return;
  if (instance->master) {
    report(Severity::error, "ERR_ATTACH_CAM_EMPTY_INST", "Qv_Attach()", camera_name, instance_name,
           instance_name);
    return;
  }
  camera->settings.attached_instance = instance;
}

void detach_camera(std::string_view camera_name) {
  if (Camera_Type *camera = find_camera(camera_name)) camera->settings.attached_instance = nullptr;
}

}  // namespace qv
