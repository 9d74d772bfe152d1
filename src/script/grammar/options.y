/* The options of the scene. Each acts at once. */
%code {
#include "script/actions_options.h"
};
%nterm <word> culling field filter_kernel plain_method scanline_method processing_mode;
%nterm <word> subdivided_kind;

command:
    OPTION '(' option_settings ')' ';'
  ;

option_settings: option_setting | option_settings ',' option_setting ;
option_setting:
    %empty
  | BOUNDINGBOX '=' on_off { options().boundingbox_clipping = $3; }
  | BUMPMAPPING '=' on_off { options().bump_mapping = $3; }
  | CLIPPING '=' on_off { options().clipping = $3; }
  | CLOSEDEVICE '=' on_off { close_device_after_render($3); }
  | COMPUTEAUTOREFLECTMAPS '=' on_off { options().compute_autoreflectmaps = $3; }
  | ERASEDISPLAY '=' on_off { options().erase_display = $3; }
  | FASTWIREFRAME '=' on_off { options().fast_wireframe = $3; }
  | LINECLIPPING '=' on_off { options().line_clipping = $3; }
  | PREVIEWMODE '=' on_off { options().preview_mode = $3; }
  | QUIET '=' on_off { g_scene->quiet = $3; }
  | SHADOWS '=' on_off { options().shadows = $3; }
  | SHOWBOUNDINGBOXES '=' on_off { options().show_bounding_boxes = $3; }
  | SHOWPOLYGONS '=' on_off { options().show_polygons = $3; }
  | SINGLESTEP '=' on_off { options().single_step = $3; }
  | TRANSPARENCY '=' on_off { options().transparency = $3; }
  | ANTIALIAS '(' antialias_settings ')'
  | AUTOREFLECTMAPRENDERCOUNT '=' integer {
      set_option_count(options().autoreflectmap_render_count, $3, "autoreflectmaprendercount");
    }
  | cube_map_options '(' automap_settings ')'
  | reflection_map_options '(' automap_settings ')'
  | AXES '(' axes_options ')'
  | CONFIRM '(' confirm_settings ')'
  | CULLING '=' culling { options().culling = $3; }
  | FIELD '=' field { options().field = $3; }
  | FILTER '(' EWA '(' filter_kernel '=' number ',' optional_number_list ')' ')' {
      set_ewa_filter($5, $7, *$9);
    }
  | LINESTYLE '=' SOLID { options().dashed_lines = false; }
  | LINESTYLE '=' DASHED '=' number { dash_lines($5); }
  | MAXPROCESSORS '=' count { options().max_processors = to_int<int16_t>($3); }
  | RENDERLEVEL '=' render_method
  | RESOLUTION '=' pair { set_resolution($3); }
  | SHADING '=' shading { options().shading = $3; }
  | shadow_map_options '(' common_shadow_map_settings ')' { set_shadow_map_options(script); }
  | arrows '(' arrow_settings ')'
  | SOLARIZE '(' solarize_settings ')'
  | SUBDIVISIONS '(' subdivision_settings ')'
  | TEXTURE '(' texture_options ')'
  | ZBUFFER '(' CHEAP '=' on_off ')' { options().zbuffer_cheap = $5; }
  | ZBUFFER '(' DEPTHMAP '(' FILENAME '=' file_name ',' ENABLED '=' on_off ')' ')' {
      set_depth_map($7, $11);
    }
  ;

culling: OFF | FRONT | BACK ;
field: OFF | LOWER | UPPER ;

antialias_settings: antialias_setting | antialias_settings ',' antialias_setting ;
antialias_setting:
    %empty
  | ENABLED '=' on_off { options().antialias = $3; }
  | OVERSAMPLE '=' '(' count ',' count ')' {
      set_oversample(options().oversample_x, options().oversample_y, $4, $6);
    }
  ;

cube_map_options: AUTOCUBENVMAP { script.automap = &options().auto_cube_map; } ;
reflection_map_options: AUTOREFLECTMAP { script.automap = &options().auto_reflect_map; } ;

axes_options: axes_option | axes_options ',' axes_option ;
axes_option:
    %empty
  | ENABLED '=' on_off { options().axes = $3; }
  | SCALE '=' nonnegative { options().axes_scale = $3; }
  ;

confirm_settings: confirm_setting | confirm_settings ',' confirm_setting ;
confirm_setting:
    %empty
  | AUTOREFLECTMAPS '=' on_off { options().confirm_autoreflectmaps = $3; }
  | OVERWRITES '=' on_off { options().confirm_overwrites = $3; }
  | SHADOWMAPS '=' on_off { options().confirm_shadowmaps = $3; }
  ;

filter_kernel: BOX | TENT | QUADRATIC | CUBIC | CATROM | SINC | BESSEL | GAUSSIAN | MITCHELL ;

render_method:
    plain_method { options().render_level = $1; }
  | scanline_method { options().render_level = $1; }
  | scanline_method '(' PROCESSINGMODE '=' processing_mode ')' {
      options().render_level = $1;
      options().deferred = $5 == tok::DEFERRED;
    }
  | IRISPIPE '(' MAXPOLYGONS '=' nonnegative ')' {
      options().render_level = $1;
      options().irispipe_max_polygons = to_int<int32_t>($5);
    }
  ;
plain_method: WIREFRAME | ZBUFFER | PAINTERS | RAYTRACE | IRISPIPE ;
scanline_method: HIDDENRAS | ZSCANLINE ;
processing_mode: PREPROCESS | DEFERRED ;

shadow_map_options: SHADOWMAP { script.begin<ShadowMapDraft>(); } ;
common_shadow_map_settings:
    common_shadow_map_setting
  | common_shadow_map_settings ',' common_shadow_map_setting
  ;

arrows:
    SHOWNORMALS { begin_normals(script); }
  | SHOWTANGENTS { begin_tangents(script); }
  ;
arrow_settings: arrow_setting | arrow_settings ',' arrow_setting ;
arrow_setting:
    %empty
  | COLOUR '=' colour { script.draft<ArrowDraft>().colour = $3; }
  | ENABLED '=' on_off { script.draft<ArrowDraft>().enabled = $3; }
  | SCALE '=' nonnegative { script.draft<ArrowDraft>().scale = $3 > 0 ? $3 : 1; }
  ;

solarize_settings: solarize_setting | solarize_settings ',' solarize_setting ;
solarize_setting:
    %empty
  | ENABLED '=' on_off { options().solarize = $3 ? tok::ON : tok::OFF; }
  | FILENAME '=' text { set_solarize_map(script, options().solarize_map, $3); }
  ;

subdivision_settings: subdivision_setting | subdivision_settings ',' subdivision_setting ;
subdivision_setting:
    %empty
  | subdivided_kind '=' number_list { set_subdivisions($1, *$3); }
  | TRIANGLES '=' on_off { options().subdivisions.triangles = $3; }
  ;
subdivided_kind:
    CONE | CYLINDER | DISC | NURBPATCH | PATCH | SPHERE | SWEPTCYL | REVOLVE | GENCYL
  | SUPERQUADRIC
  ;

texture_options: texture_option | texture_options ',' texture_option ;
texture_option:
    %empty
  | ENABLED '=' on_off { options().texturing = $3; }
  | COMPRESSMIPMAP '=' on_off { options().compress_mipmaps = $3; }
  | PRELOAD '=' on_off { options().preload_textures = $3; }
  | SAVEMIPMAP '=' on_off { options().save_mipmaps = $3; }
  | FILTEROVERRIDE '=' DISABLED { options().filter_override = $3; }
  | FILTEROVERRIDE '=' filter_method { override_filter($3); }
  ;
