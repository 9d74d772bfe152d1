/*
 * Copies the look of one instance to another, or the whole tree below one instance to below
 * another. Both entry points check names first and report what they refuse, then use copy_settings
 * for each instance and attach_child for its place in the tree. For a tree, subtree() first lists
 * the originals with parents ahead of children; a map from original to copy then gives each new
 * instance its parent. The world instance is refused as a source.
 */
#include <algorithm>
#include <unordered_map>

#include "core/report.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Makes the copy look like the source. Master object, parent and name stay its own; children that
/// it had become unattached.
void copy_settings(const Instance &source, Instance &copy) {
  for (Instance *child : copy.children) child->parent = nullptr;
  copy.children.clear();

  copy.matrix = source.matrix;
  copy.axes = source.axes;
  copy.opened = source.opened;
  copy.surface = source.surface;
  // The copy gets a projection object of its own, so later changes to one instance's projection
  // don't reach the other.
  if (source.projection) copy.projection = std::make_unique<TextureProjection>(*source.projection);
  // The cast limits the assignment to the InstanceAttributes part; assigning the whole Instance
  // would also overwrite name, parent and master.
  static_cast<InstanceAttributes &>(copy) = source;
  copy.auto_cube_map.faces.reset();  // they show what the source sees
  copy.auto_reflect_map.picture.reset();
  copy.raytrace.reset();
}

/// The instances below a node, parents first, without `excluded` and what is below it.
std::vector<const Instance *> subtree(const Instance &top, const Instance &excluded) {
  std::vector<const Instance *> found, pending = {&top};
  while (!pending.empty()) {
    const Instance *node = pending.back();
    pending.pop_back();
    if (node == &excluded) continue;
    if (node != &top) found.push_back(node);
    const auto first = static_cast<std::ptrdiff_t>(pending.size());
    pending.insert(pending.end(), node->children.begin(), node->children.end());
    // The last element is taken first, so the new children are reversed to come out in their own
    // order: for children A and B the stack ends in B, A, and A is visited with all below it
    // before B.
    std::reverse(pending.begin() + first, pending.end());
  }
  return found;
}

}  // namespace

void copy_instance(std::string_view source_name, std::string_view copy_name) {
  const char *const caller = running_command();
  if (source_name == copy_name) {
    report(Severity::error, "ERR_COPY_INST", caller, source_name);
    return;
  }
  const Instance *source = find_instance(source_name);
  if (!source) return;
  if (source == g_scene->world) {
    report(Severity::error, "ERR_COPY_WRLD", caller);
    return;
  }
  NamedList<Instance> &instances = g_scene->instances;
  Instance *copy = instances.find(copy_name);
  // An instance that exists already keeps its master and takes on just the settings; a new one
  // shares the master of the source.
  if (!copy) copy = &instances.add(std::string(copy_name), source->master);
  copy_settings(*source, *copy);
  // A copy that has a parent stays where it is.
  if (source->parent && !copy->parent && copy != g_scene->world) {
    attach_child(source->parent->kind, source->parent->name, copy_name);
  }
}

void copy_instance_children(std::string_view source_name, std::string_view destination_name) {
  const char *const caller = running_command();
  if (source_name == destination_name) {
    report(Severity::error, "ERR_COPY_CHILD", caller, source_name);
    return;
  }
  const Instance *source = find_instance(source_name);
  if (!source) return;
  if (source == g_scene->world) {
    report(Severity::error, "ERR_COPY_WRLD2", caller);
    return;
  }
  Instance *destination = find_instance(destination_name);
  if (!destination) return;
  if (destination->master) {
    report(Severity::error, "ERR_ATTACH_EMPTY_INST", caller, source_name, destination_name);
    return;
  }

  forget_translations();  // numbers the copies from 2 again
  // Starting with source and destination puts the source's direct children below the destination.
  // As parents come first in the list, at() finds an entry for each later one.
  std::unordered_map<const HierarchyNode *, const Instance *> copies = {{source, destination}};
  for (const Instance *original : subtree(*source, *destination)) {
    Instance &copy =
        g_scene->instances.add(make_name_unique(tok::INSTANCE, original->name), original->master);
    copy_settings(*original, copy);
    attach_child(tok::INSTANCE, copies.at(original->parent)->name, copy.name);
    copies.emplace(original, &copy);
  }
  forget_translations();
}

}  // namespace qv
