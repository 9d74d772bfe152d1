/* Cameras, lights, options, atmosphere and background. */
%code {
#include "script/actions_render.h"
};

command:
    CAMERA ';'
  | CAMERA edited_camera '(' camera_settings ')' ';'
  | EYE ';'
  | EYE '?' ';'
  | EYE '(' ')' ';'
  | EYE '(' eye_start eye_points ')' ';'
  | EYEROT '(' rotation_direction '=' number ')' ';'
  | EYEROT '(' rotation_direction '=' number ',' ORIGIN '=' point ')' ';'
  | EYETRANS '(' translation_direction '=' number ')' ';'
  ;

edited_camera: handle ;
eye_start: %empty ;
eye_points:
    point_or_query
  | point_or_query ',' point_or_query
  | point_or_query ',' point_or_query ',' point
  ;

point_or_query: point | '?' ;
rotation_direction: LEFT | RIGHT | UP | DOWN | CCW | CW ;
translation_direction: LEFT | RIGHT | UP | DOWN | IN | OUT ;
camera_settings: camera_setting | camera_settings ',' camera_setting ;
camera_setting:
    %empty
  | ACTIVE
  | BDFOVERWRITE '=' on_off
  | CAMVIEW '=' number_list
  | CLIPPING '=' '(' nonnegative ',' nonnegative ')'
  | FOCALDISTANCE '=' nonnegative
  | DRT_PARAMS '=' number_list
  | FORMASPECTRATIO '=' number
  | FORMMAPPINGTYPE '=' type_1_to_5
  | INVERT '(' ENABLED '=' on_off inversion_plane ')'
  | LOOK_FROM '=' point_or_query
  | LOOK_AT '=' point_or_query
  | LOOK_UP '=' point
  | PAROVERRIDE '=' number
  | PROJECTION '=' PERSPECTIVE
  | PROJECTION '=' ORTHOGRAPHIC
  | RESOLUTIONOVERRIDE '=' pair
  | TWIST '=' number
  | VIEWPORT '=' '(' unit ',' unit ',' unit ',' unit ')'
  | WINDOW '=' number_list
  | WINDOW2 '=' number_list
  ;

inversion_plane:
    %empty
  | ',' point ',' point ',' point
  | ',' point ',' point ',' point ',' node_kind '=' handle
  ;

command:
    LIGHT edited_light '(' light_settings ')' ';'
  | MOVE '(' LIGHT '=' handle ',' point ')' ';'
  ;

edited_light: handle ;
light_settings: light_setting | light_settings ',' light_setting ;
light_setting:
    %empty
  | COLOUR '=' colour
  | CUTOFF '=' nonnegative
  | DECAY '=' count
  | DELTA '=' nonnegative
  | DIFFUSE_COMP '=' on_off
  | DISTANCE '=' nonnegative
  | DROPOFF '=' nonnegative
  | ENABLED '=' on_off
  | INTENSITY '=' number
  | SHINEAT '=' point
  | SHINEFROM '=' point
  | SPECULAR_COMP '=' on_off
  | MODEL '=' AMBIENT_COMP
  | MODEL '=' LIGHT_DIRECTION
  | MODEL '=' LIGHT_POINT
  | MODEL '=' LIGHT_SPOT
  | SHADOWMAP handle '(' shadowmap_settings ')'
  ;

shadowmap_settings: shadowmap_setting | shadowmap_settings ',' shadowmap_setting ;
shadowmap_setting:
    common_shadowmap_setting
  | ENABLED '=' on_off
  | SHADOWMAPFILENAME '=' file_name
  | USECAMERA '=' handle
  | USEGLOBALVALUES '=' on_off
  | REMOVE
  | RENAME '=' handle
  ;

common_shadowmap_setting:
    %empty
  | ATTENUATION2 '=' nonnegative
  | BIAS0 '=' nonnegative
  | BIAS1 '=' nonnegative
  | CULLINGOVERRIDE '=' culling_override
  | MINSAMPLES '=' count
  | MINSIZE '=' nonnegative
  | NUMSAMPLES '=' count
  | RESFACTOR '=' nonnegative
  | SHADOWMAPSIZE '=' count
  ;

command:
    OPTION '(' option_settings ')' ';'
  ;

option_settings: option_setting | option_settings ',' option_setting ;
option_setting:
    %empty
  | ANTIALIAS '(' antialias_settings ')'
  | AUTOREFLECTMAPRENDERCOUNT '=' number
  | AUTOCUBENVMAP '(' automap_settings ')'
  | AUTOREFLECTMAP '(' automap_settings ')'
  | AXES '(' axes_options ')'
  | COMPUTEAUTOREFLECTMAPS '=' on_off
  | CONFIRM '(' confirm_settings ')'
  | CULLING '=' BACK
  | CULLING '=' FRONT
  | CULLING '=' OFF
  | FIELD '=' OFF
  | FIELD '=' LOWER
  | FIELD '=' UPPER
  | FILTER '(' EWA '(' filter_kernel '=' number ',' optional_number_list ')' ')'
  | LINESTYLE '=' SOLID
  | LINESTYLE '=' DASHED '=' number
  | option_switch '=' on_off
  | MAXPROCESSORS '=' count
  | RENDERLEVEL '=' render_method
  | RESOLUTION '=' pair
  | SHADING '=' shading
  | SHADOWMAP '(' global_shadowmap_settings ')'
  | SHOWNORMALS '(' arrow_settings ')'
  | SHOWTANGENTS '(' arrow_settings ')'
  | SOLARIZE '(' solarize_settings ')'
  | SUBDIVISIONS '(' subdivision_settings ')'
  | TEXTURE '(' texture_options ')'
  | ZBUFFER '(' CHEAP '=' on_off ')'
  | ZBUFFER '(' DEPTHMAP '(' FILENAME '=' file_name ',' ENABLED '=' on_off ')' ')'
  ;

antialias_settings: antialias_setting | antialias_settings ',' antialias_setting ;
antialias_setting: %empty | ENABLED '=' on_off | OVERSAMPLE '=' '(' count ',' count ')' ;
axes_options: axes_option | axes_options ',' axes_option ;
axes_option: %empty | ENABLED '=' on_off | SCALE '=' nonnegative ;
confirm_settings: confirm_setting | confirm_settings ',' confirm_setting ;
confirm_setting:
    %empty
  | AUTOREFLECTMAPS '=' on_off
  | OVERWRITES '=' on_off
  | SHADOWMAPS '=' on_off
  ;

filter_kernel: BOX | TENT | QUADRATIC | CUBIC | CATROM | SINC | BESSEL | GAUSSIAN | MITCHELL ;
option_switch:
    BOUNDINGBOX | BUMPMAPPING | CLIPPING | CLOSEDEVICE | ERASEDISPLAY | FASTWIREFRAME
  | LINECLIPPING | PREVIEWMODE | QUIET | SHADOWS | SHOWBOUNDINGBOXES | SHOWPOLYGONS | SINGLESTEP
  | TRANSPARENCY
  ;

render_method:
    WIREFRAME
  | ZBUFFER
  | PAINTERS
  | RAYTRACE
  | scanline_method
  | scanline_method '(' PROCESSINGMODE '=' PREPROCESS ')'
  | scanline_method '(' PROCESSINGMODE '=' DEFERRED ')'
  | IRISPIPE
  | IRISPIPE '(' MAXPOLYGONS '=' nonnegative ')'
  ;

scanline_method: HIDDENRAS | ZSCANLINE ;
global_shadowmap_settings:
    common_shadowmap_setting
  | global_shadowmap_settings ',' common_shadowmap_setting
  ;

arrow_settings: arrow_setting | arrow_settings ',' arrow_setting ;
arrow_setting: %empty | COLOUR '=' colour | ENABLED '=' on_off | SCALE '=' nonnegative ;
solarize_settings: solarize_setting | solarize_settings ',' solarize_setting ;
solarize_setting: %empty | ENABLED '=' on_off | FILENAME '=' file_name ;
subdivision_settings: subdivision_setting | subdivision_settings ',' subdivision_setting ;
subdivision_setting: %empty | subdivided_kind '=' number_list | TRIANGLES '=' on_off ;
subdivided_kind:
    CONE | CYLINDER | DISC | NURBPATCH | PATCH | SPHERE | SWEPTCYL | REVOLVE | GENCYL
  | SUPERQUADRIC
  ;

texture_options: texture_option | texture_options ',' texture_option ;
texture_option:
    %empty
  | ENABLED '=' on_off
  | COMPRESSMIPMAP '=' on_off
  | PRELOAD '=' on_off
  | SAVEMIPMAP '=' on_off
  | FILTEROVERRIDE '=' DISABLED
  | FILTEROVERRIDE '=' filter_method
  ;

command:
    ATMOSPHERE '(' atmosphere_settings ')' ';'
  | BACKGROUND '(' background_settings ')' ';'
  ;

atmosphere_settings: atmosphere_setting | atmosphere_settings ',' atmosphere_setting ;
atmosphere_setting: %empty | FOG '(' fog_settings ')' | MIST '(' mist_settings ')' ;
fog_settings: fog_setting | fog_settings ',' fog_setting ;
fog_setting:
    %empty
  | BGFOGGED '=' on_off
  | COLOUR '=' colour
  | ENABLED '=' on_off
  | FARBLEND '=' number
  | FARDISTANCE '=' number
  | NEARBLEND '=' number
  | NEARDISTANCE '=' number
  | TYPE '=' LINEAR
  | TYPE '=' EXPONENTIAL
  | USEBGCOLOUR '=' on_off
  ;

mist_settings: mist_setting | mist_settings ',' mist_setting ;
mist_setting:
    %empty
  | BGMISTED '=' on_off
  | COLOUR '=' colour
  | ENABLED '=' on_off
  | DISTANCE '=' nonnegative
  | YACC_OFFSET '=' number
  | SCALE '=' number
  | UPAXIS '=' axis
  | USEBGCOLOUR '=' on_off
  ;

background_settings: background_setting | background_settings ',' background_setting ;
background_setting:
    %empty
  | COLOUR '=' colour
  | COLOURMAP '(' FILENAME '=' file_name ')'
  | ENABLED '=' on_off
  | GRADIENT '(' gradient_settings ')'
  | PATTERN '(' pattern_settings ')'
  | SURFACE '=' handle
  ;

gradient_settings: gradient_setting | gradient_settings ',' gradient_setting ;
gradient_setting:
    %empty
  | numbered_colour '=' colour
  | HORIZTOP '=' on_off
  | HORIZBOT '=' on_off
  | HORIZPOS '=' number
  ;

pattern_settings: pattern_setting | pattern_settings ',' pattern_setting ;
pattern_setting:
    %empty
  | TYPE '=' TYPE1
  | TYPE '=' TYPE2
  | TYPE '=' TYPE3
  | TYPE '=' TYPE4
  | COLOUR1 '=' colour
  | COLOUR2 '=' colour
  | XREPEAT '=' number
  | YREPEAT '=' number
  ;
