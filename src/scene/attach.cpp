/*
 * Hangs instances below other instances or master objects, takes them off again, and ties cameras
 * to instances. Attaching and moving look up both names, test the pair and then change the tree; a
 * refused request leaves the scene as it was. Moving also turns the child's place in the world
 * into a matrix relative to the new parent. Tree changes go through link() and unlink(), which
 * keep both directions of the relation in step.
 */
#include <unordered_set>

#include "core/report.h"
#include "scene/camera.h"
#include "scene/scene.h"
#include "scene/walk.h"

namespace qv {
namespace {

// Both pointers are set or both are null, so callers test the parent alone.
struct Attachment {
  HierarchyNode *parent = nullptr;
  Instance *child = nullptr;
};

/// The two nodes, or null ones after a report.
Attachment find_attachment(const char *caller, Code parent_kind, std::string_view parent_name,
                           std::string_view child_name) {
  Scene &scene = *g_scene;
  Instance *child = scene.instances.find(child_name);
  if (child && child == scene.world) {
    report(Severity::error, "ERR_CHILD_WORLD", caller);
    return {};
  }
  if (!child) {
    report(Severity::error, "ERR_FIND_CHILD", caller, child_name);
    return {};
  }
  if (parent_kind == tok::INSTANCE) {
    Instance *parent = scene.instances.find(parent_name);
    if (parent) return {parent, child};
    report(Severity::error, "ERR_FIND_PARENT_INST", caller, parent_name);
  } else {
    Object *parent = scene.objects.find(parent_name);
    if (parent) return {parent, child};
    report(Severity::error, "ERR_FIND_PARENT_OBJ", caller, parent_name);
  }
  return {};
}

/// True when the node hangs below the instance, also by way of master objects. Looks upwards, where
/// the tree hardly branches.
bool is_below(const HierarchyNode &node, const Instance &top) {
  // This shortcut answers false even when the node is the instance itself, so can_attach()
  // compares those two on its own.
  if (top.children.empty() && (!top.master || top.master->children.empty())) return false;
  std::vector<const HierarchyNode *> pending = {&node};
  // An object can be reached through several instances but is expanded once; an instance has a
  // single parent and needs no such record.
  std::unordered_set<const HierarchyNode *> objects_seen;
  while (!pending.empty()) {
    const HierarchyNode *current = pending.back();
    pending.pop_back();
    if (current == &top) return true;
    if (!current->is_object()) {
      const HierarchyNode *parent = static_cast<const Instance *>(current)->parent;
      if (parent) pending.push_back(parent);
    } else if (objects_seen.insert(current).second) {
      const Object *object = static_cast<const Object *>(current);
      pending.insert(pending.end(), object->instances.begin(), object->instances.end());
    }
  }
  return false;
}

/// False after a report when the parent cannot take the child.
bool can_attach(const char *caller, const HierarchyNode &parent, const Instance &child) {
  if (parent.is_object()) {
    const Object &object = static_cast<const Object &>(parent);
    // Tested apart because is_below() misses it when the master has no children yet.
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
  } else if (static_cast<const Instance &>(parent).master) {
    report(Severity::error, "ERR_ATTACH_EMPTY_INST", caller, child.name, parent.name);
  } else if (is_below(parent, child)) {
    report(Severity::error, "ERR_ATTACH_PARENT_LOOP1", caller, child.name, parent.name);
  } else {
    return true;
  }
  return false;
}

// The child must have no parent here, or the old one would keep it in its list.
void link(HierarchyNode &parent, Instance &child) {
  parent.children.add(child);
  child.parent = &parent;
  g_scene->change_bits |= Scene::kHierarchyChanged;
}

// The child must have a parent, which is needed for the removal before the pointer is cleared.
void unlink(Instance &child) {
  child.parent->children.remove(child);
  child.parent = nullptr;
  g_scene->change_bits |= Scene::kHierarchyChanged;
}

/// How a node stands in the world.
struct Place {
  QdMatrix matrix;
  Surface *surface;  ///< in force
  bool in_selection = false;
};

Surface *own_surface(const Instance &instance) {
  if (!instance.surface && instance.master) return instance.master->surface.get();
  return instance.surface.get();
}

// An instance that is not found in the tree counts as placed by its own matrix alone and outside
// the selection, with the first surface of the scene unless it or its master has one.
Place place_in_world(const Instance &instance) {
  WalkState state;
  if (find_in_tree(instance, state)) {
    return {state.world_matrix(), state.surface, state.in_selection};
  }
  Surface *surface = own_surface(instance);
  return {instance.matrix, surface ? surface : &g_scene->surfaces.front()};
}

}  // namespace

// The child's matrix stays as it is and now counts relative to the parent. A child that has a
// parent already is refused; move_instance() takes those.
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
  const char *const caller = running_command();
  Instance *child = find_instance(child_name);
  if (!child) return false;
  if (child == g_scene->world) {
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

  // Has to come before unlink(), as the place depends on the old parents.
  const Place old_place = place_in_world(*child);
  Place parent_place;
  if (parent->is_object()) {
    // A master object has no one place in the world that the child could keep its own in.
    Surface *surface = parent->surface.get();
    parent_place = {kIdentity, surface ? surface : &g_scene->surfaces.front()};
    child->matrix = kIdentity;
  } else {
    parent_place = place_in_world(static_cast<Instance &>(*parent));
    QdMatrix inverse;
    // Below a parent that flattens everything, no matrix could keep the place.
    if (!matrix_invert(parent_place.matrix, inverse)) inverse = kIdentity;
    // The world matrix is the child's own times the parent's, so the parent's inverse cancels out.
    // A child at x = 5 moved below a parent at x = 2, both unrotated and unscaled, gets x = 3.
    child->matrix = matrix_multiply(old_place.matrix, inverse);
    g_scene->change_bits |= Scene::kTransformChanged;
  }

  if (child->parent) unlink(*child);
  link(*parent, *child);
  const Surface *inherited =
      parent_place.surface->pass_to_children ? parent_place.surface : &g_scene->surfaces.front();
  // Keeps the old surface only where the new parent would hand down another and neither the child
  // nor its master has one.
  if (old_place.surface != inherited && !own_surface(*child)) child->surface = old_place.surface;
  return InstanceMove{*child, old_place.in_selection, parent_place.in_selection};
}

// The camera only points to its instance and is no child of it, so the hierarchy stays untouched.
// An earlier attachment is overwritten.
void attach_camera(std::string_view camera_name, std::string_view instance_name) {
  Camera *camera = find_camera(camera_name);
  if (!camera) return;
  Instance *instance = find_instance(instance_name);
  if (!instance) return;
  if (instance->master) {
    report(Severity::error, "ERR_ATTACH_CAM_EMPTY_INST", "Qv_Attach()", camera_name, instance_name,
           instance_name);
    return;
  }
  camera->settings.attached_instance = instance;
}

void detach_camera(std::string_view camera_name) {
  if (Camera *camera = find_camera(camera_name)) camera->settings.attached_instance = nullptr;
}

}  // namespace qv
