// Least behaviour of what is not built yet. Each function gives way to its real definition; the
// file goes when none is left.
#include "core/services.h"
#include "geometry/pipeline.h"
#include "image/device.h"
#include "render/view.h"
#include "scene/services.h"
#include "scene/walk.h"

#define STAND_IN __attribute__((weak))

namespace qv {

struct QvSurfaceTexture {};
struct QvShadowMapImage {};

// core upwards
STAND_IN void ensure_scene() {}
STAND_IN void delete_all_scenes() {}
STAND_IN void QV_Global_Init() {}
STAND_IN Code current_render_method() { return tok::ZSCANLINE; }
STAND_IN bool cancel_image_save() { return false; }
STAND_IN bool close_pipeline() { return false; }
STAND_IN void abort_script_files() {}
STAND_IN void recover_from_error() {}
STAND_IN bool send_to_script_callback(const char *) { return false; }
STAND_IN SceneState *current_scene_state() {
  static SceneState state;
  return &state;
}

// geometry
STAND_IN bool read_primitive_block(BdfReader &, uint16_t, bool &known) { return known = false; }
STAND_IN bool convert_object_to_indexed_polygons(QvObject &, int) { return true; }
STAND_IN void Reset_Patch_Subdivisions() {}

// image
STAND_IN void init_output_resolution() {}
STAND_IN void close_output_device() {}
STAND_IN void QV_Delete_OutputDriver(const char *) {}
STAND_IN void list_output_drivers(const char *) {}
STAND_IN OutputDriver::OutputDriver(std::string name)
    : Comm_Type(tok::OUTPUTDRIVER, std::move(name)), record() {}
STAND_IN OutputDriver::~OutputDriver() {}

// materials
STAND_IN Surface_Type::Surface_Type(std::string name) : Comm_Type(tok::SURFACE, std::move(name)) {}
STAND_IN Surface_Type::~Surface_Type() {}
STAND_IN void SurfaceSwitch::write(BdfWriter &) const {}
STAND_IN void SurfaceSwitch::list() const {}
STAND_IN Surface_Type *lookup_surface(std::string_view name) {
  return qv_current_scene->surfaces.find(name);
}
STAND_IN Surface_Type *find_surface_ptr(std::string_view name) { return lookup_surface(name); }
STAND_IN void create_default_surfaces() {
  qv_current_scene->surfaces.add(kDefaultSurface);
  qv_current_scene->surfaces.add(kInheritedSurface);
}
STAND_IN void delete_surface(Surface_Type &surface) { qv_current_scene->surfaces.remove(surface); }
STAND_IN void QV_Copy_Surface(std::string_view, std::string_view) {}
STAND_IN bool compare_surfaces(std::string_view, std::string_view) { return false; }
STAND_IN void list_surfaces(const char *) {}
STAND_IN void write_bdf_surfaces(BdfWriter &, const BdfSelection &) {}
STAND_IN bool read_bdf_surface(BdfReader &, const BdfSelection &) { return false; }
STAND_IN void init_default_texture() { qv_current_scene->textures.add("default"); }
STAND_IN void delete_texture(QvTextureParams &texture) {
  qv_current_scene->textures.remove(texture);
}
STAND_IN void QV_Copy_Texture(std::string_view, std::string_view) {}
STAND_IN bool compare_textures(std::string_view, std::string_view) { return false; }
STAND_IN void list_textures(const char *) {}
STAND_IN void write_bdf_textures(BdfWriter &, const BdfSelection &) {}
STAND_IN bool read_bdf_texture(BdfReader &, const BdfSelection &) { return false; }
STAND_IN void free_texture_mipmaps(const char *) {}
STAND_IN void unload_texture_images(const char *) {}
STAND_IN void free_postage_stamps() {}
STAND_IN ColourMap *find_or_load_colormap(std::string_view) { return nullptr; }
STAND_IN void free_auto_cubenvmap_images(const char *) {}
STAND_IN void free_auto_reflectmap_image(const char *) {}
STAND_IN void QV_Auto_Envmaps_Entry() {}

// render
STAND_IN void create_default_camera() {
  qv_current_scene->active_camera = &qv_current_scene->cameras.add("default");
}
STAND_IN void delete_camera(std::string_view) {}
STAND_IN void copy_camera(std::string_view, std::string_view) {}
STAND_IN void list_cameras(const char *) {}
STAND_IN void write_bdf_cameras(BdfWriter &, const BdfSelection &) {}
STAND_IN bool read_bdf_camera(BdfReader &, const BdfSelection &) { return false; }
STAND_IN void resolve_camera_attachment(Resolve, std::string_view, std::string_view) {}
STAND_IN QvShadowMap::QvShadowMap() {}
STAND_IN QvShadowMap::~QvShadowMap() {}
STAND_IN void add_default_ambient_light() {
  qv_current_scene->lights.add("defaultambient").settings.model = tok::AMBIENT_COMP;
}
STAND_IN void delete_light(QvLight &light) { qv_current_scene->lights.remove(light); }
STAND_IN void QV_Copy_Light(std::string_view, std::string_view) {}
STAND_IN void attach_light(std::string_view, std::string_view) {}
STAND_IN void detach_light(std::string_view) {}
STAND_IN void detach_instance_from_lights(const QvInstance &) {}
STAND_IN void list_lights(const char *) {}
STAND_IN void write_bdf_lights(BdfWriter &, const BdfSelection &) {}
STAND_IN bool read_bdf_light(BdfReader &, const BdfSelection &) { return false; }
STAND_IN void resolve_light_attachment(std::string_view, std::string_view) {}
STAND_IN void resolve_shadowmap_camera(std::string_view, std::string_view, std::string_view) {}
STAND_IN void write_bdf_shadowmap_params(BdfWriter &, const QvShadowMapParams &) {}
STAND_IN bool read_bdf_shadowmap_param(BdfReader &, uint16_t, QvShadowMapParams &) { return false; }
STAND_IN void QV_Flush_Shadowmaps(const char *, const char *) {}
STAND_IN void Qv_Create_All_Shadowmaps() {}
STAND_IN void render_world() {}
STAND_IN void render_instance_subtree(std::string_view) {}
STAND_IN void render_world_selected() {}
STAND_IN void render_world_changed_selection() {}
STAND_IN void display_area(float, std::span<const float, 4>) {}
STAND_IN void get_render_statistics(QvRenderStatistics &out) { out = {}; }
STAND_IN void list_matrices(const char *) {}

// picking
STAND_IN void reset_pick_tables() {}
STAND_IN void free_pick_data() {}
STAND_IN void pick_rename_instance(std::string_view, std::string_view) {}
STAND_IN void pick_remove_instance_entries(std::string_view) {}
STAND_IN void pick_instance_moved(QvInstance &, const HierarchyNode &, bool, bool) {}

// script
STAND_IN void list_variables() {}

}  // namespace qv
