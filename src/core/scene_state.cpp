/*
 * Holds the one pointer through which the core reaches the current scene's state, without owning
 * it.
 */
#include "core/scene_state.h"

#include "core/colour_names.h"

namespace qv {
namespace {

SceneState *g_current = nullptr;

}  // namespace

// Defined here because destroying the unique_ptr member needs the complete ColourNames type.
SceneState::SceneState() = default;
SceneState::~SceneState() = default;

SceneState *current_scene_state() {
  return g_current;
}

void set_current_scene_state(SceneState *state) {
  g_current = state;
}

}  // namespace qv
