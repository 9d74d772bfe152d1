/*
 * Carries out the scene commands that need more than a direct call: group members, matrix
 * operations, local axes and instance settings. Commands with a draft begin by finding their node
 * and handing it to the interpreter, and later actions fetch that draft back, so the begin
 * function must have run first. Axes are edited as a copy and stored at the end, whereas an
 * instance changes with each setting.
 */
#include "script/actions_scene.h"

#include "core/report.h"
#include "scene/scene.h"
#include "script/value_forms.h"

namespace qv {

void add_to_group(Interpreter &script, Code kind, Name entity) {
  append_to_group(kind, script.draft<GroupDraft>().name, entity);
}

void transform(Code word, Code kind, Name entity, Transformation values) {
  struct Operation {
    Code word, kind;
  };
  constexpr Operation kPremultiplying[] = {
      {tok::PTRANSLATE, tok::TRANSLATE}, {tok::PSCALE, tok::SCALE}, {tok::PROTATE, tok::ROTATE},
      {tok::PROTATE3D, tok::ROTATE3D},   {tok::PSHEAR, tok::SHEAR},
  };
  values.kind = word;
  bool premultiply = false;
  // A word from the table is replaced by its plain form and multiplies in front: ptranslate
  // becomes translate with premultiply true. Other words pass through unchanged with premultiply
  // false.
  for (const Operation &operation : kPremultiplying) {
    if (operation.word != word) continue;
    values.kind = operation.kind;
    premultiply = true;
  }
  // The line of a rotation leads from its second point to its first.
  if (values.kind == tok::ROTATE3D) std::swap(values.first, values.second);
  apply_matrix_operation(values, premultiply, kind, entity);
}

void begin_local_axes(Interpreter &script, Code kind, Name name) {
  HierarchyNode *node = nullptr;
  if (kind == tok::OBJECT) {
    node = find_object(name);
  } else {
    node = find_instance(name);
  }
  // The draft holds a reference, so a missing node has to be fatal here.
  if (!node) report(Severity::fatal, "YACC_LCLAXES1", kScriptParser, *name.text);
  script.begin<AxesDraft>(*node);
}

void set_local_axes(Interpreter &script) {
  const AxesDraft &draft = script.draft<AxesDraft>();
  draft.node.axes = draft.axes;
}

void begin_instance(Interpreter &script, Name name) {
  Instance *instance = g_scene->instances.find(name);
  if (!instance) report(Severity::fatal, "YACC_NO_INSTANCE_DEF", kScriptParser, *name.text);
  script.begin<InstanceDraft>(*instance);
}

void set_hidden(bool &flag, bool on) {
  flag = on;
  // The bit is set even if the flag already had this value.
  g_scene->change_bits |= Scene::kInstanceChanged;
}

void use_global_values(Interpreter &script, bool on) {
  *script.draft<InstanceDraft>().use_global_values = on;
}

void leave_out(Interpreter &script, Name name, bool out) {
  const InstanceDraft &draft = script.draft<InstanceDraft>();
  // The callee takes the opposite sense, so leaving out passes false. edit_map must have set
  // left_out before this.
  change_disabled_instance(draft.instance, *draft.left_out, name, !out);
}

}  // namespace qv
