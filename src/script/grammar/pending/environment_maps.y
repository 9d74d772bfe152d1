/* Automatic environment maps as files. */
%code {
#include "script/actions_environment_maps.h"
};

command:
    made_map '(' INSTANCE '=' handle ',' FILENAME '=' file_name recompute_setting ')' ';'
  ;

made_map: MAKECUBICALENVMAP | MAKEPLANARREFLECTMAP ;
recompute_setting: %empty | ',' RECOMPUTEIMAGES '=' on_off | ',' RECOMPUTEIMAGE '=' on_off ;
