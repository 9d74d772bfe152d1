/*
 * Takes objects, instances and groups out of the scene and cuts the links that other entities hold
 * to them. The free functions at the end each start a Removal, which warns about every link it
 * cuts through its own code. Removing an object removes its instances too, while children are only
 * detached and live on. The entity itself goes last, because the warnings need its name.
 */
#include <algorithm>

#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// The removal of an entity with all that goes with it. Each step leaves the scene whole before it
/// warns, since the host may leave the library from its error handler.
class Removal {
 public:
  void remove(Object &object);
  void remove(Instance &instance);
  void leave_group(Entity &entity);

 private:
  /// All warnings of one removal count as one towards the errors that a script may make.
  template <class... Args>
  void warn(std::type_identity_t<ReportLabel<Args...>> label, const Args &...args) {
    // Goes back to the count from the start of the removal, so that ten warnings weigh no more
    // than one. Instances removed with their object share that start, being handled by the same
    // Removal.
    g_scene->script.error_count = errors_before_;
    report(Severity::warning, label, args...);
  }

  const int16_t errors_before_ = g_scene->script.error_count;
};

void detach_children(HierarchyNode &node) {
  for (Instance *child : node.children) child->parent = nullptr;
  node.children.clear();
}

void Removal::remove(Instance &instance) {
  const char *caller = "delete_instance()";
  if (const Group *group = instance.group) {
    // Warns before leaving, because leave_group deletes a group that becomes empty and its name
    // would be gone.
    warn("ERR_RM_GRP_INST", caller, instance.name, group->name);
    leave_group(instance);
  }
  delete_disabled_instance(instance);
  for (Camera &camera : g_scene->cameras) {
    if (camera.settings.attached_instance == &instance) {
      camera.settings.attached_instance = nullptr;
      warn("ERR_RM_CAM_INST", caller, instance.name, camera.name);
    }
    if (camera.settings.invert && camera.settings.invert->attached_to == &instance) {
      camera.settings.invert->attached_to = nullptr;
      warn("ERR_RM_INST_INVT", caller, instance.name, camera.name);
    }
  }
  detach_instance_from_lights(instance);
  if (HierarchyNode *parent = instance.parent) {
    parent->children.remove(instance);
    instance.parent = nullptr;
    warn("ERR_DETACH_PI", caller, instance.name, parent->name);
  }
  detach_children(instance);
  // The hook still gets a living instance, but one already cut from its group, cameras, parent and
  // children.
  if (g_scene->instance_goes) g_scene->instance_goes(instance);
  g_scene->instances.remove(instance);
}

void Removal::remove(Object &object) {
  const char *caller = "delete_object()";
  if (const Group *group = object.group) {
    warn("ERR_RM_OBJ_GRP", caller, object.name, group->name);
    leave_group(object);
  }
  for (Camera &camera : g_scene->cameras) {
    if (camera.settings.invert && camera.settings.invert->attached_to == &object) {
      camera.settings.invert->attached_to = nullptr;
      warn("ERR_RM_OBJ_INVT", caller, object.name, camera.name);
    }
  }
  while (!object.instances.empty()) {
    // Takes the first instance anew each time, since the removal destroys it. The loop ends only
    // if that removal also takes it out of object.instances.
    Instance &instance = **object.instances.begin();
    warn("ERR_RM_OBJ_INST", caller, instance.name, object.name);
    remove(instance);
  }
  detach_children(object);

  Scene &scene = *g_scene;
  // Neither pointer may outlast an object that is deleted while it is being defined.
  if (scene.object_being_defined == &object) {
    scene.object_being_defined = nullptr;
    scene.current_primitive = nullptr;
  }
  scene.objects.remove(object);
}

void Removal::leave_group(Entity &entity) {
  const char *const caller = running_command();
  Group *group = std::exchange(entity.group, nullptr);
  if (!group) {
    report(Severity::error, "ERR_GROUP_ASSOC2", caller, entity.name);
    return;
  }
  group->members.remove(entity);
  if (!group->members.empty()) return;
  // Copied because the next line destroys the group, and the warning comes after it.
  const std::string name = group->name;
  g_scene->groups.remove(*group);
  warn("ERR_DEL_GRP", caller, name);
}

}  // namespace

// The members stay in the scene and merely lose their link, which must be cleared while the group
// still exists. Nothing is warned about here.
void remove_group(Group &group) {
  for (Entity *member : group.members) member->group = nullptr;
  g_scene->groups.remove(group);
}

void delete_object(Object &object) {
  Removal().remove(object);
}
void delete_instance(Instance &instance) {
  Removal().remove(instance);
}
void remove_from_group(Entity &entity) {
  Removal().leave_group(entity);
}

}  // namespace qv
