/*
 * Maintains group membership, which is stored twice: in the group's member list and in the
 * entity's group pointer, so both have to change together. Entities are looked up by kind and
 * name, and a group comes into being with its first member.
 */
#include "core/library.h"
#include "core/report.h"
#include "scene/scene.h"

namespace qv {
namespace {

Entity *find_group_entity(const char *caller, Code kind, std::string_view name) {
  switch (kind) {
    case tok::OBJECT:
      return find_object(name);
    case tok::INSTANCE:
      return find_instance(name);
    case tok::LIGHT:
      return find_light(name);
  }
  report_unknown_code(caller);
  return nullptr;
}

}  // namespace

void append_to_group(Code kind, std::string_view group_name, std::string_view entity_name) {
  Entity *entity = find_group_entity(running_command(), kind, entity_name);
  if (!entity) return;
  // Has to come before the group is looked up or added, or a refused entity could leave a new,
  // empty group behind. Being in the very same group already is refused as well.
  if (entity->group) {
    report(Severity::error, "ERR_GROUP1", running_command(), entity->group->name);
    return;
  }
  NamedList<Group> &groups = g_scene->groups;
  Group *group = groups.find(group_name);
  if (!group) group = &groups.add(std::string(group_name));
  group->members.append(*entity);
  entity->group = group;
}

void delete_node_from_group(Code kind, std::string_view entity_name) {
  Entity *entity = find_group_entity("delete_node_from_group()", kind, entity_name);
  if (entity) remove_from_group(*entity);
}

bool check_for_groups() {
  if (!g_scene->groups.empty()) return false;
  report(Severity::error, "ERR_NO_GROUPS", running_command());
  return true;
}

bool check_for_instances() {
  if (g_scene->instances.size() > 1) return false;
  report(Severity::error, "ERR_NO_INST_DEF", running_command());
  return true;
}

}  // namespace qv
