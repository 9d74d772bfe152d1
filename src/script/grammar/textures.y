/* Textures and their projections. */
%code {
#include "script/actions_textures.h"
};
%nterm <word> procedural_pattern type_1_to_10 projection_model projection_space;

command:
    TEXTURE procedural_texture procedural_settings ')' ';' { end_texture(script); }
  | TEXTURE image_texture image_settings ')' ';' { end_texture(script); }
  | TXTRPARAM '(' texture_projection projection_settings ')' ';' { end_projection(script); }
  ;

procedural_texture: handle '(' PROCEDURAL ',' { begin_texture(script, $1, true); } ;
procedural_settings: procedural_setting | procedural_settings ',' procedural_setting ;
procedural_setting:
    %empty
  | COLOUR1 '=' colour { edited_pattern(script).colour1 = $3; }
  | COLOUR2 '=' colour { edited_pattern(script).colour2 = $3; }
  | COLOUR3 '=' colour { edited_pattern(script).colour3 = $3; }
  | NAME '=' procedural_pattern { set_pattern(script, $3); }
  | ENABLED '=' on_off { edited_texture(script).enabled = $3; }
  | FREQUENCY '=' nonnegative { edited_pattern(script).frequency = $3; }
  | PARAM1 '=' number { edited_pattern(script).param[0] = $3; }
  | PARAM2 '=' number { edited_pattern(script).param[1] = $3; }
  | PARAM3 '=' number { edited_pattern(script).param[2] = $3; }
  | PARAM4 '=' number { edited_pattern(script).param[3] = $3; }
  | PARAM5 '=' number { edited_pattern(script).param[4] = $3; }
  | PARAM6 '=' number { edited_pattern(script).param[5] = $3; }
  | NUMOCTAVES '=' count { set_octaves(edited_pattern(script), $3, kScriptParser); }
  | TURBSCALE '=' nonnegative { edited_pattern(script).turbulence = $3; }
  | COLOURMAP '(' FILENAME '=' file_name ')' {
      PatternParams &pattern = edited_pattern(script);
      pattern.colour_map = find_or_load_colormap($5, pattern.colour_map);
    }
  ;

procedural_pattern: OFF | RGB | HSV | HLS | CMY | XYZ1 | YIQ | BUMP | PROC_TEXTURE ;

image_texture: handle '(' IMAGE_TOKEN ',' { begin_texture(script, $1, false); } ;
image_settings: image_setting | image_settings ',' image_setting ;
image_setting:
    %empty
  | TEXTUREIMAGE '=' '(' texture_format ',' file_name ')' { set_texture_image(script, $4, $6); }
  | ALPHACHANSRC '=' '(' alpha_source_settings ')'
  | FILTER '=' filter_method { set_texture_filter(script, $3); }
  | ENABLED '=' on_off { edited_texture(script).enabled = $3; }
  | MIPMAP_BLUR '=' unit { edited_mapping(script).mipmap_blur = $3; }
  | WRAPU '=' on_off { edited_mapping(script).wrap_u = $3; }
  | WRAPV '=' on_off { edited_mapping(script).wrap_v = $3; }
  | COMPUTEMAP '=' on_off { edited_texture(script).map_matrix_computed = $3; }
  | CROPWINDOW '=' '(' unit ',' unit ',' unit ',' unit ')' {
      edited_mapping(script).window = {$4, $6, $8, $10};
    }
  ;

alpha_source_settings: alpha_source_setting | alpha_source_settings ',' alpha_source_setting ;
alpha_source_setting:
    %empty
  | TYPE '=' OFF { edited_mapping(script).alpha.type = tok::OFF; }
  | TYPE '=' type_1_to_10 { edited_mapping(script).alpha.type = $3; }
  | INVERT '=' on_off { edited_mapping(script).alpha.invert = $3; }
  | CHROMAKEYCOLOR '=' colour { edited_mapping(script).alpha.key_colour = $3; }
  | CHROMAKEYTOLERANCE '=' point { set_key_tolerance(script, $3); }
  ;

type_1_to_10: type_1_to_5 | TYPE6 | TYPE7 | TYPE8 | TYPE9 | TYPE10 ;

texture_projection: node_kind '=' handle { begin_projection(script, $1, $3); } ;
projection_settings: %empty | projection_settings ',' projection_setting ;
projection_setting:
    %empty
  | ENABLED '=' on_off { edited_projection(script).enabled = $3; }
  | MODEL '=' projection_model { edited_projection(script).model = $3; }
  | COORDSYSTEM '=' projection_space { edited_projection(script).coord_system = $3; }
  | ORIGIN '=' point { edited_projection(script).origin = $3; }
  | UPOINT '=' point { edited_projection(script).upoint = $3; }
  | VPOINT '=' point { edited_projection(script).vpoint = $3; }
  | WPOINT '=' point { edited_projection(script).wpoint = $3; }
  ;

projection_model: ORTHOGRAPHIC | SPHERICAL | CYLINDRICAL | BOX ;
projection_space: PRIMITIVE | INSTANCE | OBJECT | WORLD ;
