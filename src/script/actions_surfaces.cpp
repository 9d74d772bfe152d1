/*
 * Edits surfaces and their texture layers through one SurfaceDraft. Its settings refer either to a
 * scene surface, which changes at once, or to the draft's own storage, which joins the scene when
 * the command ends. Layers work the same way one level down: begin_layer picks an existing layer
 * or a fresh one, the setters write through that pointer, and end_layer links or adds it. The
 * functions that end a map or an extrusion check the finished group, as its settings can come in
 * any order.
 */
#include "script/actions_surfaces.h"

#include <algorithm>
#include <cmath>

#include "core/report.h"
#include "scene/scene.h"
#include "scene/transform.h"
#include "script/value_forms.h"

namespace qv {

void begin_surface(Interpreter &script, Name name) {
  script.begin<SurfaceDraft>(name, lookup_surface(name));
}

void end_surface(Interpreter &script) {
  const SurfaceDraft &draft = script.draft<SurfaceDraft>();
  // An existing surface has been changed in place already, so just a new one is left to store.
  if (draft.is_new()) alloc_surface(draft.name, draft.prepared);
}

// Remembers where the colour and its switch live, so that the settings read next can reach both
// without knowing which colour of the surface they belong to.
void edit_colour(Interpreter &script, QvRgba &colour, bool &enabled) {
  SurfaceDraft &draft = script.draft<SurfaceDraft>();
  draft.colour = &colour;
  draft.colour_enabled = &enabled;
}

void set_refraction(Interpreter &script, float index) {
  // An index of exactly 1 is accepted. A smaller one, or NaN, fails the comparison and leaves the
  // old index in place.
  if (index >= 1) {
    edited_surface(script).index_of_refraction = index;
  } else {
    report(Severity::error, "ERR_BAD_IOR", kScriptParser);
  }
}

void set_texture_scale(float &reciprocal, float scale) {
  // Testing the reciprocal catches more than 0: an infinite scale gives 0, and NaN stays NaN, and
  // neither is normal. A scale of 4 stores 0.25, and negative scales pass.
  if (std::isnormal(1 / scale)) {
    reciprocal = 1 / scale;
  } else {
    report(Severity::error, "YACC_UVSCALE", kScriptParser);
  }
}

// --- groups --------------------------------------------------------------------------------------

QvRgba &chrome_colour(Interpreter &script, Code colour) {
  // The chrome group must exist by now, as the optional is dereferenced unchecked. begin_group
  // creates it.
  Chrome &chrome = *edited_surface(script).chrome;
  switch (colour) {
    case tok::COLOUR1:
      return chrome.ground;
    case tok::COLOUR2:
      return chrome.horizon;
    case tok::COLOUR3:
      return chrome.sky;
    default:
      return chrome.zenith;
  }
}

ImageMapping &cube_image(Interpreter &script, Code face) {
  constexpr Code kFaces[] = {tok::FRONT, tok::BACK, tok::LEFT, tok::RIGHT, tok::TOP, tok::BOTTOM};
  // The position in kFaces is the index into the map's faces, so the order of the list matters:
  // LEFT is found at 2 and gives faces[2]. The face has to be one of these six.
  return edited_surface(script).cubical_map->faces[std::ranges::find(kFaces, face) - kFaces];
}

void end_reflect_map(Interpreter &script) {
  ReflectMapSettings &map = *edited_surface(script).reflect_map;
  // An automatic map needs no image, so just an enabled map with neither is switched off.
  if (!map.enabled || map.automatic || map.mapping.image) return;
  map.enabled = false;
  report(Severity::error, "YACC_REFLECTMAP_FN", kScriptParser);
}

void end_cubical_map(Interpreter &script) {
  CubeMapSettings &map = *edited_surface(script).cubical_map;
  if (!map.enabled || map.automatic || map.has_image()) return;
  map.enabled = false;
  report(Severity::error, "ERR_CUBICALENVMAP_2D", kScriptParser);
}

void end_spherical_map(Interpreter &script) {
  SphereMapSettings &map = *edited_surface(script).spherical_map;
  // Here a texture is needed, and it must not be procedural. The two failures get different
  // messages, and a procedural texture is also detached.
  if (!map.enabled || (map.texture && !map.texture->procedural)) return;
  map.enabled = false;
  if (map.texture) {
    map.texture = nullptr;
    report(Severity::error, "YACC_SPHENV_2D", kScriptParser);
  } else {
    report(Severity::error, "YACC_SPHENV_FN", kScriptParser);
  }
}

void enable_render_models(Interpreter &script, bool on) {
  RenderModel &models = *edited_surface(script).render_model;
  models.zbuffer_outline.enabled = on;
  models.outline.enabled = on;
  models.extrude.enabled = on;
  models.fake_shadow.enabled = on;
}

void set_extruded_faces(Interpreter &script, const QdVector &enables) {
  RenderModel::Extrude &extrude = edited_surface(script).render_model->extrude;
  // Each number becomes an integer before it is compared with 0, unlike the shadow planes, where
  // the component itself is compared and 0.5 switches a plane on.
  extrude.front_face = to_int<int32_t>(enables.x) != 0;
  extrude.side_faces = to_int<int32_t>(enables.y) != 0;
  extrude.back_face = to_int<int32_t>(enables.z) != 0;
}

void end_extrusion(Interpreter &script) {
  RenderModel::Extrude &extrude = edited_surface(script).render_model->extrude;
  if (extrude.front_face || extrude.side_faces || extrude.back_face) return;
  // An extrusion with all three kinds of face off falls back to its sides, so at least one kind
  // stays on after the command.
  extrude.side_faces = true;
  report(Severity::error, "YACC_EXTRUDE_ENABLE", kScriptParser);
}

void set_shadow_planes(Interpreter &script, const QdVector &enables) {
  RenderModel::FakeShadow &shadow = edited_surface(script).render_model->fake_shadow;
  for (int axis = 0; axis < 3; ++axis) shadow.plane_enabled[axis] = component(enables, axis) != 0;
}

void place_shadow_planes(Interpreter &script, const QdVector &positions) {
  RenderModel::FakeShadow &shadow = edited_surface(script).render_model->fake_shadow;
  for (int axis = 0; axis < 3; ++axis) shadow.plane_position[axis] = component(positions, axis);
}

// --- texture layers ------------------------------------------------------------------------------

void begin_layer(Interpreter &script, Name name) {
  SurfaceDraft &draft = script.draft<SurfaceDraft>();
  draft.layer_name = name;
  // Cleared so that a texture named for the previous layer isn't linked to this one.
  draft.texture = {};
  draft.layer = find_layer(draft.settings.layers, name);
  // In a new surface, a layer that is found was added earlier in this same command, so its name is
  // a duplicate. In an existing surface, the same find means that the layer is to be edited.
  if (draft.layer && draft.is_new()) {
    report(Severity::fatal, "YACC_TXTR_REF_NODE_EXISTS", kScriptParser, *name.text);
  }
  if (draft.layer) return;
  draft.new_layer = {};
  draft.new_layer.name = name;
  draft.layer = &draft.new_layer;
}

void end_layer(Interpreter &script) {
  SurfaceDraft &draft = script.draft<SurfaceDraft>();
  // The pointer tells the cases apart. An existing layer keeps its texture unless another was
  // named, while a new layer without a texture is reported and not added.
  if (draft.layer != &draft.new_layer) {
    if (!draft.texture.empty()) link_layer_texture(*draft.layer, draft.texture);
  } else if (draft.texture.empty()) {
    report(Severity::error, "YACC_TXTRLINK", kScriptParser);
  } else {
    add_texture_layer(draft.settings.layers, std::move(draft.new_layer), draft.texture);
  }
}

void remove_layer(Interpreter &script) {
  SurfaceDraft &draft = script.draft<SurfaceDraft>();
  if (draft.is_new()) {
    report(Severity::error, "YACC_TXTR_RM", kScriptParser);
  } else {
    remove_surface_layer(draft.settings.layers, draft.layer_name);
  }
}

void rename_layer(Interpreter &script, Name name) {
  SurfaceDraft &draft = script.draft<SurfaceDraft>();
  if (draft.is_new()) {
    report(Severity::error, "YACC_TXTR_RENAME", kScriptParser);
  } else {
    // The layer is looked up by the name that begin_layer recorded.
    rename_surface_layer(draft.settings.layers, draft.layer_name, name);
  }
}

void transform_layer(Interpreter &script, const Transformation &operation) {
  transform_texture("do_texture_matrix_op()", operation, edited_layer(script).transform);
}

LayerColour &changed_colour(Interpreter &script, Code word) {
  TextureLayer &layer = edited_layer(script);
  switch (word) {
    case tok::AMBIENTCOLOUR:
      return layer.ambient_colour;
    case tok::SPECULARCOLOUR:
      return layer.specular_colour;
    case tok::LUMINOUSCOLOUR:
      return layer.luminous_colour;
    // Any word not listed selects the layer's main colour.
    default:
      return layer.colour;
  }
}

LayerNumber &changed_number(Interpreter &script, Code word) {
  TextureLayer &layer = edited_layer(script);
  switch (word) {
    case tok::DIFFUSE_COMP:
      return layer.diffuse;
    case tok::AMBIENT_COMP:
      return layer.ambient;
    case tok::LUMINOUS_COMP:
      return layer.luminous;
    case tok::SPECULAR_COMP:
      return layer.specular;
    case tok::REFLECT_COMP:
      return layer.reflect;
    case tok::FACEOPACITY:
      return layer.face_opacity;
    default:
      return layer.reflect_opacity;
  }
}

// Handles the two bump words itself and leaves the rest to changed_number, where an unlisted word
// ends at the reflection opacity.
LayerScale &changed_scale(Interpreter &script, Code word) {
  if (word == tok::BUMPU) return edited_layer(script).bump_u;
  if (word == tok::BUMPV) return edited_layer(script).bump_v;
  return changed_number(script, word);
}

}  // namespace qv
