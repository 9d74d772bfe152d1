// Actions of the command on the scene's options. Most rules store their value themselves.
#pragma once

#include "scene/scene.h"
#include "script/actions_lights.h"
#include "script/interpreter.h"

namespace qv {

inline SceneOptions &options() {
  return g_scene->opt;
}

/// Stores a count of at least 1; another is reported.
void set_option_count(int16_t &field, int32_t count, const char *word);
/// On ends the image under way, too.
void close_device_after_render(bool on);
void set_resolution(const NumberPair &size);
void dash_lines(float pixels_per_dash);
void set_depth_map(Name file, bool enabled);
/// Also of a surface. An empty name stands for no map.
void set_solarize_map(Interpreter &script, ColourMapRef &map, Name file);
void set_subdivisions(Code kind, const NumberList &counts);
void override_filter(const FilterMethod &filter);
void set_ewa_filter(Code kernel, float support, const NumberList &parameters);
void set_shadow_map_options(Interpreter &script);

/// The normals or tangents that are drawn.
struct ArrowDraft : Draft {
  ArrowDraft(bool &enabled, float &scale, QvRgba &colour)
      : enabled(enabled), scale(scale), colour(colour) {}

  bool &enabled;
  float &scale;
  QvRgba &colour;
};
void begin_normals(Interpreter &script);
void begin_tangents(Interpreter &script);

}  // namespace qv
