// Actions of the commands on fog, mist and background. Most rules store their value themselves.
#pragma once

#include "render/background_scheme.h"
#include "scene/scene.h"
#include "script/interpreter.h"
#include "script/value.h"

namespace qv {

inline SceneOptions::Fog &fog() {
  return g_scene->opt.fog;
}
inline SceneOptions::Mist &mist() {
  return g_scene->opt.mist;
}
inline SceneOptions::Background &background() {
  return g_scene->opt.background;
}

/// The fog as it was before the command: settings act at once.
struct FogDraft : Draft {
  const SceneOptions::Fog before = fog();
};
/// Takes back a fog that begins beyond its end.
void check_fog(Interpreter &script);

void set_mist_distance(float distance);
void set_mist_thickness(float thickness);
void set_background_colour(const QvRgba &colour);
void set_background_surface(Name surface);

}  // namespace qv
