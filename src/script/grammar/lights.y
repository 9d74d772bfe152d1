/* Lights and their shadow maps. */
%code {
#include "script/actions_lights.h"
};
%nterm <word> light_model;

command:
    LIGHT light '(' light_settings ')' ';' { end_light(script); }
  | MOVE '(' LIGHT '=' handle ',' point ')' ';' { set_light_vector($5, $7); }
  ;

light: handle { begin_light(script, $1); } ;
light_settings: light_setting | light_settings ',' light_setting ;
light_setting:
    %empty
  | COLOUR '=' colour { edited_light(script).colour = rgb($3); }
  | CUTOFF '=' nonnegative { edited_light(script).cutoff = $3; }
  | DECAY '=' count { edited_light(script).decay = to_int<int16_t>($3); }
  | DELTA '=' nonnegative { edited_light(script).delta = $3; }
  | DIFFUSE_COMP '=' on_off { edited_light(script).diffuse = $3; }
  | DISTANCE '=' nonnegative { set_light_distance(script, $3); }
  | DROPOFF '=' nonnegative { edited_light(script).dropoff = to_int<int16_t>($3); }
  | ENABLED '=' on_off { edited_light(script).enabled = $3; }
  | INTENSITY '=' number { edited_light(script).intensity = $3; }
  | SHINEAT '=' point { edited_light(script).shine_at = $3; }
  | SHINEFROM '=' point { edited_light(script).shine_from = $3; }
  | SPECULAR_COMP '=' on_off { edited_light(script).specular = $3; }
  | MODEL '=' light_model { change_light_model(script.draft<LightDraft>().light, $3); }
  | SHADOWMAP shadow_map '(' shadow_map_settings ')' { end_shadow_map(script); }
  ;

light_model: AMBIENT_COMP | LIGHT_DIRECTION | LIGHT_POINT | LIGHT_SPOT ;

shadow_map: handle { begin_shadow_map(script, $1); } ;
shadow_map_settings: shadow_map_setting | shadow_map_settings ',' shadow_map_setting ;
shadow_map_setting:
    common_shadow_map_setting
  | ENABLED '=' on_off { shadow_map_changes(script).enabled = $3; }
  | SHADOWMAPFILENAME '=' file_name { shadow_map_changes(script).file_name = $3; }
  | USECAMERA '=' handle { shadow_map_changes(script).camera = $3; }
  | USEGLOBALVALUES '=' on_off { shadow_map_changes(script).use_global_values = $3; }
  | REMOVE { script.draft<LightDraft>().removes_map = true; }
  | RENAME '=' handle { rename_shadow_map(script, $3); }
  ;

/* Also of the options for all shadow maps. */
common_shadow_map_setting:
    %empty
  | ATTENUATION2 '=' nonnegative { shadow_map_changes(script).ambient_attenuation = $3; }
  | BIAS0 '=' nonnegative { shadow_map_changes(script).bias0 = $3; }
  | BIAS1 '=' nonnegative { shadow_map_changes(script).bias1 = $3; }
  | CULLINGOVERRIDE '=' culling_override { shadow_map_changes(script).culling_override = $3; }
  | MINSAMPLES '=' count { shadow_map_changes(script).min_samples = to_int<int16_t>($3); }
  | MINSIZE '=' nonnegative { shadow_map_changes(script).min_size = $3; }
  | NUMSAMPLES '=' count { shadow_map_changes(script).samples = to_int<int16_t>($3); }
  | RESFACTOR '=' nonnegative { shadow_map_changes(script).res_factor = $3; }
  | SHADOWMAPSIZE '=' count { shadow_map_changes(script).resolution = to_int<int16_t>($3); }
  ;
