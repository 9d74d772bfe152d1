/* Automatic maps as files. */
%code {
#include "render/automatic_maps.h"
};
%nterm <on> recompute_setting;

command:
    MAKECUBICALENVMAP '(' INSTANCE '=' handle ',' FILENAME '=' file_name recompute_setting ')' ';' {
      write_cube_map_files(*$5.text, *$9.text, $10);
    }
  | MAKEPLANARREFLECTMAP '(' INSTANCE '=' handle ',' FILENAME '=' file_name recompute_setting ')' ';' {
      write_reflect_map_file(*$5.text, *$9.text, $10);
    }
  ;

recompute_setting:
    %empty { $$ = false; }
  | ',' RECOMPUTEIMAGES '=' on_off { $$ = $4; }
  | ',' RECOMPUTEIMAGE '=' on_off { $$ = $4; }
  ;
