/* Fog, mist and background. Each setting acts at once. */
%code {
#include "script/actions_backdrop.h"
};
%nterm <word> fog_type pattern_type;

command:
    ATMOSPHERE '(' atmosphere_settings ')' ';'
  | BACKGROUND '(' background_settings ')' ';'
  ;

atmosphere_settings: atmosphere_setting | atmosphere_settings ',' atmosphere_setting ;
atmosphere_setting:
    %empty
  | FOG '(' { script.begin<FogDraft>(); } fog_settings ')' { check_fog(script); }
  | MIST '(' mist_settings ')'
  ;

fog_settings: fog_setting | fog_settings ',' fog_setting ;
fog_setting:
    %empty
  | BGFOGGED '=' on_off { fog().fog_background = $3; }
  | COLOUR '=' colour { fog().colour = $3; }
  | ENABLED '=' on_off { fog().enabled = $3; }
  | FARBLEND '=' number { fog().far_blend = $3; }
  | FARDISTANCE '=' number { fog().far_distance = $3; }
  | NEARBLEND '=' number { fog().near_blend = $3; }
  | NEARDISTANCE '=' number { fog().near_distance = $3; }
  | TYPE '=' fog_type { fog().type = $3; }
  | USEBGCOLOUR '=' on_off { fog().use_background_colour = $3; }
  ;
fog_type: LINEAR | EXPONENTIAL ;

mist_settings: mist_setting | mist_settings ',' mist_setting ;
mist_setting:
    %empty
  | BGMISTED '=' on_off { mist().mist_background = $3; }
  | COLOUR '=' colour { mist().colour = $3; }
  | ENABLED '=' on_off { mist().enabled = $3; }
  | DISTANCE '=' nonnegative { set_mist_distance($3); }
  | YACC_OFFSET '=' number { mist().base_altitude = $3; }
  | SCALE '=' number { set_mist_thickness($3); }
  | UPAXIS '=' axis { mist().up_axis = $3; }
  | USEBGCOLOUR '=' on_off { mist().use_background_colour = $3; }
  ;

/* --- background ------------------------------------------------------------------------------ */

background_settings: background_setting | background_settings ',' background_setting ;
background_setting:
    %empty
  | COLOUR '=' colour { set_background_colour($3); }
  | COLOURMAP '(' FILENAME '=' file_name ')' { update_background_type($1, $5); }
  | ENABLED '=' on_off { background().colouring = $3; }
  | GRADIENT '(' gradient_settings ')' { update_background_type($1); }
  | PATTERN '(' pattern_settings ')' { update_background_type($1); }
  | SURFACE '=' handle { set_background_surface($3); }
  ;

gradient_settings: gradient_setting | gradient_settings ',' gradient_setting ;
gradient_setting:
    %empty
  | COLOUR1 '=' colour { background().top = $3; }
  | COLOUR2 '=' colour { background().top_horizon = $3; }
  | COLOUR3 '=' colour { background().bottom_horizon = $3; }
  | COLOUR4 '=' colour { background().bottom = $3; }
  | HORIZTOP '=' on_off { background().top_horizon_enabled = $3; }
  | HORIZBOT '=' on_off { background().bottom_horizon_enabled = $3; }
  | HORIZPOS '=' number { background().horizon = $3; }
  ;

pattern_settings: pattern_setting | pattern_settings ',' pattern_setting ;
pattern_setting:
    %empty
  | TYPE '=' pattern_type { background().pattern = $3; }
  | COLOUR1 '=' colour { background().pattern_colour1 = $3; }
  | COLOUR2 '=' colour { background().pattern_colour2 = $3; }
  | XREPEAT '=' number { background().x_repeat = $3; }
  | YREPEAT '=' number { background().y_repeat = $3; }
  ;
pattern_type: TYPE1 | TYPE2 | TYPE3 | TYPE4 ;
