/*
 * Edits textures and texture projections on copies, which are stored when their command ends. A
 * texture draft collects the settings together with a TextureUpdate, which notes what the command
 * named, and end_texture passes both on. A projection draft copies the projection of an object or
 * instance and writes it back if its axes prove good. The setters between begin and end touch
 * nothing but the draft.
 */
#include "script/actions_textures.h"

#include "core/report.h"
#include "materials/texture_projection.h"
#include "scene/scene.h"

namespace qv {

TextureDraft::TextureDraft(Name name, bool procedural)
    : name(name), settings(texture_settings_for_edit(g_scene->textures.find(name), procedural)) {}

void begin_texture(Interpreter &script, Name name, bool procedural) {
  script.begin<TextureDraft>(name, procedural);
}

void end_texture(Interpreter &script) {
  TextureDraft &draft = script.draft<TextureDraft>();
  // Must come before the next call, which moves the settings out of the draft.
  draft.settings.pattern.update_fractal_weight();
  update_texture(draft.name, std::move(draft.settings), draft.update);
}

void set_pattern(Interpreter &script, Code pattern) {
  TextureDraft &draft = script.draft<TextureDraft>();
  draft.settings.pattern.code = pattern;
  // Tells update_texture that the command chose a pattern, which the code alone wouldn't show if
  // it equals the old one.
  draft.update.names_pattern = true;
}

void set_texture_image(Interpreter &script, Code type, Name file) {
  TextureUpdate &update = script.draft<TextureDraft>().update;
  // Type and file are just noted here; end_texture hands them on.
  update.image_type = type;
  update.image_file = file;
}

void set_texture_filter(Interpreter &script, const FilterMethod &filter) {
  ImageMapping &mapping = edited_mapping(script);
  set_filter(filter, mapping.sampling, mapping.ewa_pyramid, mapping.ewa_clamp);
}

void set_key_tolerance(Interpreter &script, const QdVector &tolerance) {
  const auto &[red, green, blue] = tolerance;
  edited_mapping(script).alpha.tolerance = {key_tolerance(to_int<int32_t>(red)),
                                            key_tolerance(to_int<int32_t>(green)),
                                            key_tolerance(to_int<int32_t>(blue))};
}

void begin_projection(Interpreter &script, Code kind, Name name) {
  HierarchyNode *node;
  if (kind == tok::OBJECT) {
    node = g_scene->objects.find(name);
    if (!node) report(Severity::fatal, "YACC_NO_OBJECT_DEF", kScriptParser, *name.text);
  } else {
    node = g_scene->instances.find(name);
    if (!node) report(Severity::fatal, "YACC_NO_INSTANCE_DEF", kScriptParser, *name.text);
  }
  // A node gets a projection on first use. It stays on the node even if end_projection doesn't
  // accept the edited copy.
  if (!node->projection) node->projection = std::make_unique<TextureProjection>();
  script.begin<ProjectionDraft>(*node->projection);
}

void end_projection(Interpreter &script) {
  ProjectionDraft &draft = script.draft<ProjectionDraft>();
  // With any other result the copy is dropped and the node keeps the projection it had.
  if (find_projection_axes(draft.projection) == ProjectionAxes::good) {
    draft.target = draft.projection;
  }
}

}  // namespace qv
