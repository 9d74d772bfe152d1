/*
 * Switches the scene's background to another scheme and keeps the surface and the colour map it
 * holds in step with that scheme. An unknown surface changes nothing, while a missing colour map
 * falls back to the plain colour.
 */
#include "render/background_scheme.h"

#include <utility>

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
      // Leaving before the first write keeps the old scheme together with its surface and map.
      return;
    }
    background.surface = surface;
  } else {
    background.surface = nullptr;
  }
  // The old map leaves the scene only when nothing here holds it any longer.
  ColourMapRef old_map = std::exchange(background.colour_map, nullptr);
  const std::string_view map_name = scheme == tok::COLOURMAP ? name : "none";
  background.colour_map = find_or_load_colormap(map_name, std::move(old_map));
  // COLOURMAP is thus never stored without a map.
  if (scheme == tok::COLOURMAP && !background.colour_map) scheme = tok::COLOUR;
  background.scheme = scheme;
}

}  // namespace qv
