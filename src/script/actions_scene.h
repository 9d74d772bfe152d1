// Actions of the commands on the scene. Most rules call the functions that a host's commands call;
// here is what they need besides.
#pragma once

#include "commands/entities.h"
#include "commands/flush.h"
#include "commands/listing.h"
#include "core/colour_names.h"
#include "scene/light.h"
#include "scene/transform.h"
#include "script/interpreter.h"

namespace qv {

struct GroupDraft : Draft {
  explicit GroupDraft(Name name) : name(name) {}
  const Name name;
};
void add_to_group(Interpreter &script, Code kind, Name entity);

/// `word` names the operation: `translate`, or `ptranslate` for one in front of the matrix.
void transform(Code word, Code kind, Name entity, Transformation values);

// --- local axes: a copy, which the end of the command stores -------------------------------------

struct AxesDraft : Draft {
  explicit AxesDraft(HierarchyNode &node) : node(node), axes(node.axes) {}
  bool edits_in_place() const override { return true; }
  HierarchyNode &node;
  QdAxes axes;
};
void begin_local_axes(Interpreter &script, Code kind, Name node);
inline QdAxes &local_axes(Interpreter &script) {
  return script.draft<AxesDraft>().axes;
}
void set_local_axes(Interpreter &script);

// --- an instance, which each setting changes at once ---------------------------------------------

struct InstanceDraft : Draft {
  explicit InstanceDraft(Instance &instance) : instance(instance) {}
  bool edits_in_place() const override { return true; }
  Instance &instance;
  // Of the automatic map whose settings are read.
  bool *use_global_values = nullptr;
  std::vector<Instance *> *left_out = nullptr;
};
void begin_instance(Interpreter &script, Name instance);
inline Instance &edited_instance(Interpreter &script) {
  return script.draft<InstanceDraft>().instance;
}
void set_hidden(bool &flag, bool on);

template <class Attributes>
void edit_map(Interpreter &script, Attributes &map) {
  InstanceDraft &draft = script.draft<InstanceDraft>();
  draft.use_global_values = &map.use_global_values;
  draft.left_out = &map.disabled_instances;
  script.automap = &map.settings;
}
void use_global_values(Interpreter &script, bool on);
/// Leaves another instance out of the map, or takes it in again.
void leave_out(Interpreter &script, Name instance, bool out);

}  // namespace qv
