// Actions of the commands on lights.
#pragma once

#include "core/colour.h"
#include "scene/shadow_map.h"
#include "script/interpreter.h"

namespace qv {

/// What a group of settings changes in shadow maps.
struct ShadowMapDraft : Draft {
  ShadowMapChanges changes;
};
inline ShadowMapChanges &shadow_map_changes(Interpreter &script) {
  return script.draft<ShadowMapDraft>().changes;
}

/// A new light, which joins the scene at the end of its command, or an existing one, which each
/// setting changes at once.
struct LightDraft : ShadowMapDraft {
  LightDraft(Name name, Light *existing) : prepared(name), light(existing ? *existing : prepared) {}
  bool is_new() const { return &light == &prepared; }
  bool edits_in_place() const override { return !is_new(); }

  Light prepared;
  Light &light;
  bool distance_given = false;

  // The shadow map whose settings are read.
  std::string_view map;
  bool removes_map = false;
};
void begin_light(Interpreter &script, Name name);
void end_light(Interpreter &script);

inline Light::Settings &edited_light(Interpreter &script) {
  return script.draft<LightDraft>().light.settings;
}
void set_light_distance(Interpreter &script, float distance);

void begin_shadow_map(Interpreter &script, Name name);
void rename_shadow_map(Interpreter &script, Name name);
void end_shadow_map(Interpreter &script);

}  // namespace qv
