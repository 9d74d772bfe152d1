#include "core/scene_state.h"

#include "core/colour_names.h"

namespace qv {

SceneState::SceneState() = default;
SceneState::~SceneState() = default;

}  // namespace qv
