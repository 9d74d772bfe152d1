// The option settings of a scene.
#pragma once

#include <string>

#include "scene/exceptions.h"
#include "scene/light.h"
#include "scene/surface.h"

namespace qv {

/// An output size in pixels; two numbers below 1 stand for none.
inline bool is_resolution(int x, int y) {
  return (x >= 2 && y >= 2) || (x <= 0 && y <= 0);
}

struct SceneOptions {
  // --- what is rendered, and how ---
  Code render_level = tok::ZSCANLINE;  ///< ZBUFFER, PAINTERS, WIREFRAME, HIDDENRAS, SHADOWMAP ...
  Code shading = tok::SMOOTH_SHADING;  ///< OFF, FLAT_SHADING, GOURAUD_SHADING or SMOOTH_SHADING
  Code culling = tok::OFF;             ///< OFF, FRONT or BACK
  bool antialias = false;
  int16_t oversample_x = 1, oversample_y = 4;
  bool transparency = true;
  bool texturing = true;
  bool bump_mapping = true;
  bool shadows = true;
  bool preview_mode = false;
  bool deferred = true;   ///< the scanline renderer takes primitives when their row comes
  Code field = tok::OFF;  ///< OFF, UPPER or LOWER
  bool boundingbox_clipping = true;
  bool clipping = false;
  bool zbuffer_cheap = false;  ///< 16-bit depths
  bool depth_map_enabled = false;
  std::string depth_map_file;

  // --- lines ---
  bool fast_wireframe = false;
  bool line_clipping = false;
  bool dashed_lines = false;
  int16_t pixels_per_dash = 0;
  bool axes = false;
  float axes_scale = 0;
  bool show_bounding_boxes = false;
  bool show_polygons = false;
  bool show_normals = false, show_tangents = false;
  float normal_scale = 1, tangent_scale = 1;
  QvRgba normal_colour = {1, 1, 1, 1}, tangent_colour = {1, 1, 1, 1};
  bool zbuffer_outline = false;  ///< outlines for surfaces without their own setting
  QvRgba outline_colour = {1, 1, 1, 1};

  // --- output ---
  Code display_mode = tok::DEBUG;  ///< USERDEFINED: the output drivers; DEBUG: none
  std::string device_file_name;
  int16_t resolution_x = -1, resolution_y = -1;
  bool close_device = true;
  bool erase_display = true;
  float debug_selector = 0;
  bool single_step = false;

  // --- confirmations ---
  bool confirm_overwrites = true;
  bool confirm_shadowmaps = true;
  bool confirm_autoreflectmaps = true;

  // --- textures and automatic maps ---
  bool preload_textures = false;
  bool save_mipmaps = false;
  bool compress_mipmaps = false;
  bool use_postage_stamps = false;
  Code filter_override = tok::DISABLED;
  bool ewa_pyramid = false;
  int16_t ewa_clamp = 0;
  int16_t autoreflectmap_render_count = 1;
  bool compute_autoreflectmaps = true;
  AutoMapSettings auto_cube_map;
  AutoMapSettings auto_reflect_map = {.image_resolution = 512};
  ShadowMapSettings shadowmap;

  // --- subdivisions of curved primitives ---
  struct Subdivisions {
    int16_t cone = 6, cylinder = 6, disc = 6;
    int16_t nurb_u = 14, nurb_v = 14;
    int16_t patch_u = 6, patch_v = 6;
    int16_t sphere_u = 6, sphere_v = 6;
    int16_t swept_cylinder = 1;
    bool triangles = false;
    int16_t revolve_rotation = 10, revolve_spline = 4;
    int16_t gencyl_path = 2, gencyl_contour = 2;
    int16_t superquadric_u = 15, superquadric_v = 15;
  } subdivisions;

  // --- background ---
  struct Background {
    Code scheme = tok::COLOUR;  ///< COLOUR, SURFACE, COLOURMAP, PATTERN or GRADIENT
    bool colouring = true;
    SurfaceRef surface;
    ColourMapRef colour_map;
    QvRgba pattern_colour1 = {1, 1, 1, 1}, pattern_colour2 = {0, 0, 0, 1};
    float x_repeat = 8, y_repeat = 8;
    Code pattern = tok::TYPE1;
    QvRgba top = {0.4f, 0.4f, 0.98f, 1}, top_horizon = {0.78f, 0.78f, 0.98f, 1};
    QvRgba bottom_horizon = {0, 0, 0, 1}, bottom = {0.6f, 0.6f, 0.78f, 1};
    bool top_horizon_enabled = true, bottom_horizon_enabled = true;
    float horizon = 0.5f;
    QvRgba colour = {0, 0, 0, 1};
  } background;

  // --- atmosphere ---
  struct Fog {
    bool enabled = false;
    Code type = tok::LINEAR;
    bool use_background_colour = false;
    bool fog_background = true;
    QvRgba colour = {1, 1, 1, 1};
    float near_distance = 0, far_distance = 1000, near_blend = 0, far_blend = 1;
  } fog;
  struct Mist {
    bool enabled = false;
    Code up_axis = tok::Y_AXIS;
    bool use_background_colour = false;
    bool mist_background = true;
    float thickness = 1, base_altitude = 0, distance = 1;
    float inverse_thickness = 1, inverse_distance = 1;  ///< kept when the value becomes 0
    QvRgba colour = {1, 1, 1, 1};
  } mist;

  Code solarize = tok::OFF;
  ColourMapRef solarize_map;

  // --- renderers of other makes ---
  int32_t irispipe_max_polygons = 10000;
  int16_t max_reflect_depth = 3, max_refract_depth = 3;
  struct HostRenderer {
    void *callback = nullptr;
    int32_t param1 = 0, param2 = 0;
  } custom, multiprocessor;
  int16_t max_processors = 0;
};

}  // namespace qv
