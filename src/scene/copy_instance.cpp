#include <algorithm>
#include <unordered_map>

#include "core/report.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {
namespace {

/// Makes the copy look like the source. Master object, parent and name stay its own; children that
/// it had become unattached.
void copy_settings(const QvInstance &source, QvInstance &copy) {
  for (QvInstance *child : copy.children) child->parent = nullptr;
  copy.children.clear();

  copy.matrix = source.matrix;
  copy.axes = source.axes;
  copy.opened = source.opened;
  copy.selected = source.selected;
  copy.surface = source.surface;
  if (source.projection) copy.projection = std::make_unique<QvTxtrProjection>(*source.projection);
  static_cast<QvInstanceAttributes &>(copy) = source;
  copy.raytrace.reset();
}

/// The instances below a node, parents first, without `excluded` and what is below it.
std::vector<const QvInstance *> subtree(const QvInstance &top, const QvInstance &excluded) {
  std::vector<const QvInstance *> found, pending = {&top};
  while (!pending.empty()) {
    const QvInstance *node = pending.back();
    pending.pop_back();
    if (node == &excluded) continue;
    if (node != &top) found.push_back(node);
    const auto first = static_cast<std::ptrdiff_t>(pending.size());
    pending.insert(pending.end(), node->children.begin(), node->children.end());
    std::reverse(pending.begin() + first, pending.end());
  }
  return found;
}

}  // namespace

void QV_Copy_Instance(std::string_view source_name, std::string_view copy_name) {
  const char *caller = "QV_Copy_Instance()";
  if (source_name == copy_name) {
    report(Severity::error, "ERR_COPY_INST", caller, source_name);
    return;
  }
  const QvInstance *source = find_instance(source_name);
  if (!source) return;
  if (source == qv_current_scene->world) {
    report(Severity::error, "ERR_COPY_WRLD", caller);
    return;
  }
  NamedList<QvInstance> &instances = qv_current_scene->instances;
  QvInstance *copy = instances.find(copy_name);
  if (!copy) copy = &instances.add(std::string(copy_name), source->master);
  copy_settings(*source, *copy);
  if (source->parent && !copy->parent && copy != qv_current_scene->world) {
    attach_child(source->parent->kind, source->parent->name, copy_name);
  }
}

void QV_Copy_Instance_Children(std::string_view source_name, std::string_view destination_name) {
  const char *caller = "QV_Copy_Instance_Children()";
  if (source_name == destination_name) {
    report(Severity::error, "ERR_COPY_CHILD", caller, source_name);
    return;
  }
  const QvInstance *source = find_instance(source_name);
  if (!source) return;
  if (source == qv_current_scene->world) {
    report(Severity::error, "ERR_COPY_WRLD2", caller);
    return;
  }
  QvInstance *destination = find_instance(destination_name);
  if (!destination) return;
  if (destination->master) {
    report(Severity::error, "ERR_ATTACH_EMPTY_INST", caller, source_name, destination_name);
    return;
  }

  QV_BDF_Free_Translations();  // numbers the copies from 2 again
  std::unordered_map<const HierarchyNode *, const QvInstance *> copies = {{source, destination}};
  for (const QvInstance *original : subtree(*source, *destination)) {
    QvInstance &copy = qv_current_scene->instances.add(
        QV_BDF_MakeNameUnique(tok::INSTANCE, original->name), original->master);
    copy_settings(*original, copy);
    attach_child(tok::INSTANCE, copies.at(original->parent)->name, copy.name);
    copies.emplace(original, &copy);
  }
  QV_BDF_Free_Translations();
}

}  // namespace qv
