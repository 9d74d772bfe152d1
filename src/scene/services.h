// What the scene calls in the folders above it, which define it.
#pragma once

#include <span>

#include "core/services.h"
#include "quivex/render.h"
#include "scene/bdf.h"
#include "scene/scene.h"

namespace qv {

// --- geometry --------------------------------------------------------------------------------------

/// Reads one primitive's block of a scene file into the object being defined. `opcode` opened it;
/// false with `known` false when no primitive has that opcode.
bool read_primitive_block(BdfReader &file, uint16_t opcode, bool &known);
/// Makes indexed-polygon meshes of an object's primitives: of all, or of the one with a number
/// from 1.
bool convert_object_to_indexed_polygons(QvObject &object, int which);
/// Writes all objects as a script, to a file or with null to standard output.
void write_objects_script(const char *file_name);
/// The bytes of a polygon's entry, for the listing of options.
size_t polygon_datum_size();

// --- image -----------------------------------------------------------------------------------------

void init_output_resolution();
/// False after a report when a driver could not finish its image.
bool close_output_device();
void QV_Delete_OutputDriver(const char *name);
void list_output_drivers(const char *name);

// --- materials: surfaces -----------------------------------------------------------------------------

Surface_Type *lookup_surface(std::string_view name);    ///< reports nothing
Surface_Type *find_surface_ptr(std::string_view name);  ///< null after a report
void create_default_surfaces();
void delete_surface(Surface_Type &surface);
void QV_Copy_Surface(std::string_view source, std::string_view destination);
bool compare_surfaces(std::string_view first, std::string_view second);
void list_surfaces(const char *name);
void write_bdf_surfaces(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_surface(BdfReader &file, const BdfSelection &selection);

// --- materials: textures and colour maps -------------------------------------------------------------

void init_default_texture();
void delete_texture(QvTextureParams &texture);
void QV_Copy_Texture(std::string_view source, std::string_view destination);
bool compare_textures(std::string_view first, std::string_view second);
void list_textures(const char *name);
void write_bdf_textures(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_texture(BdfReader &file, const BdfSelection &selection);
void free_texture_mipmaps(const char *name);
void unload_texture_images(const char *name);
void free_postage_stamps();
/// Prints the options of the texture filters.
void print_filter_options();
/// The colour map of that name, read from its file if need be; null after a report.
ColourMap *find_or_load_colormap(std::string_view name);
void free_auto_cubenvmap_images(const char *instance_name);
void free_auto_reflectmap_image(const char *instance_name);
/// Creates the automatic environment maps that the instances need.
void QV_Auto_Envmaps_Entry();

// --- render: cameras and lights ----------------------------------------------------------------------

void create_default_camera();
void delete_camera(std::string_view name);
void copy_camera(std::string_view source, std::string_view destination);
void list_cameras(const char *name);
void write_bdf_cameras(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_camera(BdfReader &file, const BdfSelection &selection);
void resolve_camera_attachment(Resolve kind, std::string_view camera, std::string_view target);

void add_default_ambient_light();
void delete_light(QvLight &light);
void QV_Copy_Light(std::string_view source, std::string_view destination);
void attach_light(std::string_view light, std::string_view instance);
void detach_light(std::string_view light);
void detach_instance_from_lights(const QvInstance &instance);
void list_lights(const char *name);
void write_bdf_lights(BdfWriter &file, const BdfSelection &selection);
bool read_bdf_light(BdfReader &file, const BdfSelection &selection);
void resolve_light_attachment(std::string_view light, std::string_view instance);
void resolve_shadowmap_camera(std::string_view light, std::string_view map,
                              std::string_view camera);
void write_bdf_shadowmap_params(BdfWriter &file, const QvShadowMapParams &params);
/// Reads one packet of those; false when it is none of them.
bool read_bdf_shadowmap_param(BdfReader &file, uint16_t opcode, QvShadowMapParams &params);
/// Frees the computed images of a light's shadow map, of all of its, or of all lights.
void QV_Flush_Shadowmaps(const char *light, const char *map);
void Qv_Create_All_Shadowmaps();

// --- render: passes ------------------------------------------------------------------------------------

void render_world();
void render_instance_subtree(std::string_view instance);
void render_world_selected();
void render_world_changed_selection();
/// Makes a scheme the background's: COLOUR, GRADIENT or PATTERN, SURFACE with its name, or
/// COLOURMAP with its file name. What can't be found is reported.
void update_background_type(Code scheme, std::string_view name = {});
void display_area(float image_aspect, std::span<const float, 4> crop);
void get_render_statistics(QvRenderStatistics &out);
void list_matrices(const char *file_name);
/// The bytes of a span of the scanline renderer, for the listing of options.
size_t segment_size();

// --- render: picking -----------------------------------------------------------------------------------

void reset_pick_tables();
void free_pick_data();
void pick_rename_instance(std::string_view old_name, std::string_view new_name);
void pick_remove_instance_entries(std::string_view name);
void pick_instance_moved(QvInstance &instance, const HierarchyNode &parent, bool was_in_selection,
                         bool is_in_selection);

// --- script ----------------------------------------------------------------------------------------------

void list_variables();

}  // namespace qv
