/*
 * Opens, fills and closes the draft behind a light command. Settings go through the draft's light
 * reference, so they reach a light found by begin_light at once, while a new one enters the scene
 * only in end_light. Shadow map changes are gathered first and applied together by end_shadow_map.
 */
#include "script/actions_lights.h"

#include "core/report.h"
#include "scene/scene.h"
#include "script/value_forms.h"

namespace qv {

void begin_light(Interpreter &script, Name name) {
  script.begin<LightDraft>(name, g_scene->lights.find(name));
}

void end_light(Interpreter &script) {
  LightDraft &draft = script.draft<LightDraft>();
  if (!draft.is_new()) {
    check_light_params(draft.light, draft.distance_given);
  } else if (!alloc_light(std::move(draft.prepared), draft.distance_given)) {
    report(Severity::error, "YACC_LITE_ABRT", kScriptParser, draft.prepared.name);
  }
}

void set_light_distance(Interpreter &script, float distance) {
  edited_light(script).distance = distance;
  script.draft<LightDraft>().distance_given = true;
}

void begin_shadow_map(Interpreter &script, Name name) {
  LightDraft &draft = script.draft<LightDraft>();
  draft.map = name;
  draft.removes_map = false;
  // Changes left from an earlier map of the same light would otherwise be applied to this one too.
  draft.changes = {};
}

void rename_shadow_map(Interpreter &script, Name name) {
  LightDraft &draft = script.draft<LightDraft>();
  // end_shadow_map looks the map up by draft.map, so that follows the new name only when the
  // renaming succeeded.
  if (rename_light_shadow_map(draft.light, draft.map, name)) draft.map = name;
}

void end_shadow_map(Interpreter &script) {
  const LightDraft &draft = script.draft<LightDraft>();
  if (!draft.removes_map) {
    change_shadow_map(draft.light, draft.map, draft.changes);
  } else if (ShadowMap *map = find_shadow_map(draft.light, draft.map)) {
    remove_shadow_map(draft.light, *map);
  } else {
    report(Severity::warning, "YACC_LIGHT_SM_DEL", kScriptParser, draft.map, draft.light.name);
  }
}

}  // namespace qv
