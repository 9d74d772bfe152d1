// Least behaviour of what is not built yet. Each function gives way to its real definition; the
// file goes when none is left.
#include "core/output.h"
#include "image/device.h"
#include "materials/textures.h"
#include "render/automatic_maps.h"
#include "render/background_scheme.h"
#include "render/pass.h"
#include "render/pick_list.h"
#include "render/shading.h"
#include "render/shadow_map.h"
#include "render/view.h"
#include "scene/scene.h"
#include "scene/walk.h"

#define STAND_IN __attribute__((weak))

namespace qv {

// materials
STAND_IN void free_auto_cubenvmap_images(const char *) {}
STAND_IN void free_auto_reflectmap_image(const char *) {}
STAND_IN void render_automatic_maps() {}

// render
STAND_IN void render_shadow_maps() {}
STAND_IN bool read_shadow_images(ShadowMap &) {
  return false;
}
STAND_IN void load_light_shadowmaps(Light &, const View &) {}
STAND_IN float sample_shadowmap(const Light &, const QdVector &, float &attenuation) {
  attenuation = 0;
  return 1;
}

// picking
STAND_IN bool picks_polygons() {
  return false;
}
STAND_IN bool is_changed_selection(const WalkState &) {
  return false;
}
STAND_IN bool is_in_pick_list(const HierarchyNode &node) {
  return !node.is_object() && static_cast<const Instance &>(node).selected;
}
STAND_IN void reset_pick_tables() {}
STAND_IN void free_pick_data() {}
STAND_IN void pick_rename_instance(std::string_view, std::string_view) {}
STAND_IN void pick_remove_instance_entries(std::string_view) {}
STAND_IN void pick_instance_moved(Instance &, const HierarchyNode &, bool, bool) {}

}  // namespace qv
