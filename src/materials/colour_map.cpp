// The colour maps of the current scene. Their files can't be read yet.
#include "core/report.h"
#include "scene/scene.h"
#include "scene/services.h"

namespace qv {

ColourMap *find_or_load_colormap(std::string_view name) {
  ColourMap *map = qv_current_scene->colour_maps.find(name);
  if (!map) report(Severity::error, "ERR_CMAP_NOFILE", "QV_Load_Colormap()", name);
  return map;
}

}  // namespace qv
