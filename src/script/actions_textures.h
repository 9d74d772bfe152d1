// Actions of the commands on textures and their projections.
#pragma once

#include "materials/textures.h"
#include "script/interpreter.h"
#include "script/value_forms.h"

namespace qv {

/// A copy of a texture's settings, which the end of the command stores.
struct TextureDraft : Draft {
  TextureDraft(Name name, bool procedural);

  const Name name;
  TextureSettings settings;
  TextureUpdate update;
};
void begin_texture(Interpreter &script, Name name, bool procedural);
void end_texture(Interpreter &script);

inline TextureSettings &edited_texture(Interpreter &script) {
  return script.draft<TextureDraft>().settings;
}
inline PatternParams &edited_pattern(Interpreter &script) {
  return edited_texture(script).pattern;
}
inline ImageMapping &edited_mapping(Interpreter &script) {
  return edited_texture(script).mapping;
}
void set_pattern(Interpreter &script, Code pattern);
void set_texture_image(Interpreter &script, Code type, Name file);
void set_texture_filter(Interpreter &script, const FilterMethod &filter);
void set_key_tolerance(Interpreter &script, const QdVector &tolerance);

/// A copy of an object's or an instance's projection, which the end of the command stores.
struct ProjectionDraft : Draft {
  explicit ProjectionDraft(TextureProjection &target) : target(target), projection(target) {}

  bool edits_in_place() const override { return true; }

  TextureProjection &target;
  TextureProjection projection;
};
void begin_projection(Interpreter &script, Code kind, Name node);
void end_projection(Interpreter &script);

inline TextureProjection &edited_projection(Interpreter &script) {
  return script.draft<ProjectionDraft>().projection;
}

}  // namespace qv
