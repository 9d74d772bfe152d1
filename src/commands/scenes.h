// The life of scenes, with all that depends on them: picks, devices and scripts.
#pragma once

#include "scene/scene.h"

namespace qv {

/// Creates a scene with its default entities and makes it current.
Scene &new_scene();
/// Creates a scene when there is none.
void ensure_scene();
/// Empties the current scene and creates its default entities anew. Options stay.
void empty_scene();
/// Reports and answers true while a script runs, which needs its scene.
bool refused_during_script(const char *caller);
/// The same while a command works with an entity, which must not go.
bool refused_during_edit(const char *caller);
/// Removes a scene; the newest one left becomes current, if there is one.
void remove_scene(int32_t id);
void remove_all_scenes();

}  // namespace qv
