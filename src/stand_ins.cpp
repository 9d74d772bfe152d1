// Least behaviour of what is not built yet. Each function gives way to its real definition; the
// file goes when none is left.
#include "core/output.h"
#include "core/services.h"
#include "geometry/pipeline.h"
#include "image/device.h"
#include "image/dither.h"
#include "image/file_driver.h"
#include "image/image_reader.h"
#include "image/polyfile.h"
#include "image/quantizer.h"
#include "image/services.h"
#include "materials/environment_maps.h"
#include "render/pass.h"
#include "render/shadow_map.h"
#include "render/view.h"
#include "scene/services.h"
#include "scene/walk.h"

#define STAND_IN __attribute__((weak))

namespace qv {

struct QvSurfaceTexture {};

// core upwards
STAND_IN bool close_pipeline() { return false; }
STAND_IN void abort_script_files() {}
STAND_IN void recover_from_error() {}
STAND_IN bool send_to_script_callback(const char *) { return false; }

// geometry
STAND_IN bool convert_object_to_indexed_polygons(QvObject &, int) { return true; }
STAND_IN void Reset_Patch_Subdivisions() {}

// listings
STAND_IN void print_bounding_box(const std::optional<QvBoundingBox> &box) {
  if (!box) return;
  QV_Printf("\t\t\tBounding box:\n\t\t\t\t");
  print_vector(box->minimum, false);
  QV_Printf(" to ");
  print_vector(box->maximum, true);
}

// pipeline
STAND_IN PipeArrays g_pipe;
STAND_IN PipeWants g_pipe_wants;
STAND_IN PipeArrays &pipe_reserve(int vertices) {
  const size_t size = static_cast<size_t>(vertices);
  if (g_pipe.vertices.size() < size) {
    g_pipe.vertices.resize(size);
    g_pipe.normals.resize(size);
    g_pipe.colours.resize(size);
    g_pipe.texcoords.resize(size);
    g_pipe.tangents_u.resize(size);
    g_pipe.tangents_v.resize(size);
  }
  return g_pipe;
}
STAND_IN QvPipePoly init_pipe_poly(int vertices) {
  QvPipePoly poly = {};
  poly.num_vertices = vertices;
  poly.closed = 1;
  poly.vertices = g_pipe.vertices.data();
  poly.normals = g_pipe.normals.data();
  poly.colours = g_pipe.colours.data();
  poly.texcoords = g_pipe.texcoords.data();
  poly.tangents_u = g_pipe.tangents_u.data();
  poly.tangents_v = g_pipe.tangents_v.data();
  return poly;
}
STAND_IN bool is_pipeline_open() { return false; }
STAND_IN bool render_polygon(QvPipePoly &poly) {
  send_polygon_to_host(poly);
  return true;
}

// image
STAND_IN OutputFit g_output_fit;
STAND_IN void init_output_resolution() {}
STAND_IN void close_output_device() {}
STAND_IN void QV_Delete_OutputDriver(const char *) {}
STAND_IN void list_output_drivers(const char *) {}
STAND_IN OutputDriver::OutputDriver(std::string name)
    : Comm_Type(tok::OUTPUTDRIVER, std::move(name)), record() {}
STAND_IN OutputDriver::~OutputDriver() {}
STAND_IN std::unique_ptr<FileDriver> make_bmp_driver() { return nullptr; }
STAND_IN std::unique_ptr<FileDriver> make_gif_driver() { return nullptr; }
STAND_IN std::unique_ptr<FileDriver> make_jpeg_driver() { return nullptr; }
STAND_IN std::unique_ptr<FileDriver> make_rle_driver() { return nullptr; }
STAND_IN std::unique_ptr<FileDriver> make_tiff_driver() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_bmp_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_flic_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_gif_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_iff_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_jpeg_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_rle_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageReader> make_tiff_reader() { return nullptr; }
STAND_IN std::unique_ptr<ImageQuantizer> make_image_quantizer() { return nullptr; }
STAND_IN bool setup_generic_colormap(OutputDriver &) { return false; }
STAND_IN void map_row_to_palette(const QvOutputDriver &, int, const QdColor *, int, uint8_t *) {}
STAND_IN void write_polygon_file_header(FILE *) {}
STAND_IN void write_polygon_file_trailer(FILE *) {}

// materials
STAND_IN Surface_Type::Surface_Type(std::string name) : Comm_Type(tok::SURFACE, std::move(name)) {}
STAND_IN Surface_Type::~Surface_Type() {}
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
STAND_IN void setup_env_map_matrices() {}
STAND_IN ReflectionPlane get_reflectmap_plane() { return {}; }
STAND_IN ColourMap *find_or_load_colormap(std::string_view) { return nullptr; }
STAND_IN void free_auto_cubenvmap_images(const char *) {}
STAND_IN void free_auto_reflectmap_image(const char *) {}
STAND_IN void QV_Auto_Envmaps_Entry() {}
STAND_IN void QV_AutoEnvMap_Store_Scanline(int, const QvRgba *) {}

// render
STAND_IN RenderPass g_pass;
STAND_IN void Qv_Create_All_Shadowmaps() {}
STAND_IN bool Read_Shadowmap_Images(QvShadowMap &) { return false; }
STAND_IN void load_light_shadowmaps(QvLight &) {}
STAND_IN void render_world() {}
STAND_IN void render_instance_subtree(std::string_view) {}
STAND_IN void render_world_selected() {}
STAND_IN void render_world_changed_selection() {}
STAND_IN void update_background_type(Code scheme, std::string_view name) {
  SceneOptions::Background &background = qv_current_scene->opt.background;
  if (scheme == tok::SURFACE) {
    Surface_Type *surface = lookup_surface(name);
    if (!surface) return;
    background.surface = surface;
  } else if (scheme == tok::COLOURMAP) {
    background.colour_map = find_or_load_colormap(name);
    if (!background.colour_map) scheme = tok::COLOUR;
  }
  background.scheme = scheme;
}
STAND_IN void display_area(float, std::span<const float, 4>) {}
STAND_IN void get_render_statistics(QvRenderStatistics &out) { out = {}; }
STAND_IN void apply_atmosphere(int, int, double, const QdVector *, QvRgba &, bool) {}
STAND_IN void solarize_colour(QvRgba &, const Surface_Type *) {}
STAND_IN void WritePrologue(FILE *, const char *, float, float, float, float) {}
STAND_IN void ps_set_dash(FILE *) {}
STAND_IN void WriteTrailer(FILE *, const char *) {}

// picking
STAND_IN void reset_pick_tables() {}
STAND_IN void free_pick_data() {}
STAND_IN void pick_rename_instance(std::string_view, std::string_view) {}
STAND_IN void pick_remove_instance_entries(std::string_view) {}
STAND_IN void pick_instance_moved(QvInstance &, const HierarchyNode &, bool, bool) {}

// script
STAND_IN void list_variables() {}

}  // namespace qv
