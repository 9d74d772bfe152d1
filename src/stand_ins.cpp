// Least behaviour of what is not built yet. Each function gives way to its real definition; the
// file goes when none is left.
#include "core/output.h"
#include "core/services.h"
#include "geometry/pipeline.h"
#include "image/device.h"
#include "image/services.h"
#include "materials/environment_maps.h"
#include "materials/textures.h"
#include "render/pass.h"
#include "render/shading.h"
#include "render/shadow_map.h"
#include "render/view.h"
#include "render/automatic_maps.h"
#include "render/background_scheme.h"
#include "render/pick_list.h"
#include "scene/scene.h"
#include "scene/walk.h"

#define STAND_IN __attribute__((weak))

namespace qv {

// materials
STAND_IN void setup_env_map_matrices() {}
STAND_IN ReflectionPlane get_reflectmap_plane() { return {}; }
STAND_IN void free_auto_cubenvmap_images(const char *) {}
STAND_IN void free_auto_reflectmap_image(const char *) {}
STAND_IN void QV_Auto_Envmaps_Entry() {}
STAND_IN bool is_left_out_of_current_map(const QvInstance &) { return false; }
STAND_IN void restore_after_envmap() {}
STAND_IN void QV_AutoEnvMap_Store_Scanline(int, const QvRgba *) {}

// render
STAND_IN void Qv_Create_All_Shadowmaps() {}
STAND_IN void remove_shadowmap_camera() {}
STAND_IN bool Read_Shadowmap_Images(QvShadowMap &) { return false; }
STAND_IN void load_light_shadowmaps(QvLight &) {}
STAND_IN float sample_shadowmap(const QvLight &, const QdVector &, float &attenuation) {
  attenuation = 0;
  return 1;
}
STAND_IN void ProcessTexture(QvShadeRequest &, uint16_t) {}

// picking
STAND_IN bool picks_polygons() { return false; }
STAND_IN bool is_changed_selection(const QvWalkState &) { return false; }
STAND_IN bool is_in_pick_list(const HierarchyNode &node) {
  return !node.is_object() && static_cast<const QvInstance &>(node).selected;
}
STAND_IN void reset_pick_tables() {}
STAND_IN void free_pick_data() {}
STAND_IN void pick_rename_instance(std::string_view, std::string_view) {}
STAND_IN void pick_remove_instance_entries(std::string_view) {}
STAND_IN void pick_instance_moved(QvInstance &, const HierarchyNode &, bool, bool) {}

}  // namespace qv
