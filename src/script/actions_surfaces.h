// Actions of the command on surfaces and their texture layers. Most rules store their value
// themselves.
#pragma once

#include "core/args.h"
#include "scene/surface.h"
#include "script/interpreter.h"

namespace qv {

/// A new surface, which joins the scene at the end of its command, or an existing one, which each
/// setting changes at once.
struct SurfaceDraft : Draft {
  SurfaceDraft(Name name, SurfaceSettings *existing)
      : name(name), settings(existing ? *existing : prepared) {}
  bool is_new() const { return &settings == &prepared; }
  bool edits_in_place() const override { return !is_new(); }

  const Name name;
  SurfaceSettings prepared;
  SurfaceSettings &settings;

  // The colour with a switch whose settings are read.
  QvRgba *colour = nullptr;
  bool *colour_enabled = nullptr;

  // The texture layer whose settings are read: a new one, or one of the surface's.
  std::string_view layer_name, texture;
  TextureLayer new_layer;
  TextureLayer *layer = nullptr;
};
void begin_surface(Interpreter &script, Name name);
void end_surface(Interpreter &script);

inline SurfaceSettings &edited_surface(Interpreter &script) {
  return script.draft<SurfaceDraft>().settings;
}
void edit_colour(Interpreter &script, QvRgba &colour, bool &enabled);
void set_refraction(Interpreter &script, float index);
/// Stores the reciprocal of a scale. 0 is reported and changes nothing.
void set_texture_scale(float &reciprocal, float scale);

// --- groups that a surface has once they are named -----------------------------------------------

template <class T>
void begin_group(std::optional<T> &group) {
  if (!group) group.emplace();
}
inline void reset_rotation(std::optional<QdMatrix> &rotation) {
  if (rotation) rotation = kIdentity;
}
QvRgba &chrome_colour(Interpreter &script, Code colour);
ImageMapping &cube_image(Interpreter &script, Code face);

// What is enabled without anything to show is reported and switched off.
void end_reflect_map(Interpreter &script);
void end_cubical_map(Interpreter &script);
void end_spherical_map(Interpreter &script);

void enable_render_models(Interpreter &script, bool on);
void set_extruded_faces(Interpreter &script, const QdVector &enables);
void end_extrusion(Interpreter &script);
void set_shadow_planes(Interpreter &script, const QdVector &enables);
void place_shadow_planes(Interpreter &script, const QdVector &positions);

// --- texture layers ------------------------------------------------------------------------------

void begin_layer(Interpreter &script, Name name);
void end_layer(Interpreter &script);
void remove_layer(Interpreter &script);
void rename_layer(Interpreter &script, Name name);

inline TextureLayer &edited_layer(Interpreter &script) {
  return *script.draft<SurfaceDraft>().layer;
}
void transform_layer(Interpreter &script, const Transformation &operation);

// What the layer can change, by its word.
LayerColour &changed_colour(Interpreter &script, Code word);
LayerNumber &changed_number(Interpreter &script, Code word);
LayerScale &changed_scale(Interpreter &script, Code word);

}  // namespace qv
