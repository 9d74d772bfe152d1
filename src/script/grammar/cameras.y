/* Cameras, and the eye of the active one. */
%code {
#include "script/actions_cameras.h"
};
%nterm <word> rotation_direction translation_direction projection;

command:
    CAMERA ';' { list_active_camera(); }
  | CAMERA camera '(' camera_settings ')' ';' { end_camera(script); }
  ;

camera: handle { begin_camera(script, $1); } ;
camera_settings: camera_setting | camera_settings ',' camera_setting ;
camera_setting:
    %empty
  | ACTIVE { script.draft<CameraDraft>().activate = true; }
  | BDFOVERWRITE '=' on_off { edited_camera(script).bdf_overwrite = $3; }
  | CAMVIEW '=' number_list { set_camera_view(script, *$3); }
  | CLIPPING '=' '(' nonnegative ',' nonnegative ')' { set_clipping(script, $4, $6); }
  | FOCALDISTANCE '=' nonnegative { set_focal_distance(script, $3); }
  | DRT_PARAMS '=' number_list { change_jitter(edited_camera(script), given($3)); }
  | FORMASPECTRATIO '=' number { edited_camera(script).form_aspect_ratio = $3; }
  | FORMMAPPINGTYPE '=' type_1_to_5 { edited_camera(script).form_mapping_type = $3; }
  | INVERT '(' mirror ')'
  | LOOK_FROM '=' eye_position
  | LOOK_AT '=' eye_target
  | LOOK_UP '=' eye_up
  | PAROVERRIDE '=' number { edited_camera(script).pixel_aspect_override = $3; }
  | PROJECTION '=' projection { edited_camera(script).projection = $3; }
  | RESOLUTIONOVERRIDE '=' pair { override_resolution(script, $3); }
  | TWIST '=' number { edited_camera(script).twist = $3; }
  | VIEWPORT '=' '(' unit ',' unit ',' unit ',' unit ')' {
      set_camera_viewport(edited_camera(script), {$4, $6, $8, $10});
    }
  | WINDOW '=' number_list { change_window_values(edited_camera(script), $1, given($3)); }
  | WINDOW2 '=' number_list { change_window_values(edited_camera(script), $1, given($3)); }
  ;

projection: PERSPECTIVE | ORTHOGRAPHIC ;

mirror:
    ENABLED '=' on_off { enable_camera_mirror(edited_camera(script), $3); }
  | ENABLED '=' on_off ',' point ',' point ',' point {
      change_camera_mirror(edited_camera(script), {$3, $5, $7, $9});
    }
  | ENABLED '=' on_off ',' point ',' point ',' point ',' node_kind '=' handle {
      attach_mirror(script, {$3, $5, $7, $9}, $11, $13);
    }
  ;

/* --- the eye of the active camera ------------------------------------------------------------ */

command:
    EYE ';' { print_eye(); }
  | EYE '(' ')' ';' { print_eye(); }
  | EYE eye_start '?' ';' { end_eye(script); }
  | EYE '(' eye_start eye_vectors ')' ';' { end_eye(script); }
  | EYEROT '(' rotation_direction '=' number ')' ';' { turn_eye($3, $5, nullptr); }
  | EYEROT '(' rotation_direction '=' number ',' ORIGIN '=' point ')' ';' { turn_eye($3, $5, &$9); }
  | EYETRANS '(' translation_direction '=' number ')' ';' { move_eye($3, $5); }
  ;

eye_start: %empty { begin_eye(script); } ;
eye_vectors:
    eye_position
  | eye_position ',' eye_target
  | eye_position ',' eye_target ',' eye_up
  ;

/* A question mark keeps the vector. */
eye_position: point { edited_camera(script).look_from = $1; } | '?' ;
eye_target: point { edited_camera(script).look_at = $1; } | '?' ;
eye_up: point { set_look_up(script, $1); } ;

rotation_direction: LEFT | RIGHT | UP | DOWN | CCW | CW ;
translation_direction: LEFT | RIGHT | UP | DOWN | IN | OUT ;
