#include "render/background_scheme.h"

#include "core/report.h"
#include "materials/textures.h"
#include "scene/scene.h"

namespace qv {

void update_background_type(Code scheme, std::string_view name) {
  SceneOptions::Background &background = g_scene->opt.background;
  if (scheme == tok::SURFACE) {
    Surface *const surface = lookup_surface(name);
    if (!surface) {
      report(Severity::error, "ERR_BG_SURF", "update_background_type()", name);
      return;
    }
    background.surface = surface;
  } else {
    background.surface = nullptr;
  }
  if (scheme == tok::COLOURMAP) {
    background.colour_map = find_or_load_colormap(name, background.colour_map);
    if (!background.colour_map) scheme = tok::COLOUR;
  } else {
    find_or_load_colormap("none", std::exchange(background.colour_map, nullptr));
  }
  background.scheme = scheme;
}

}  // namespace qv
