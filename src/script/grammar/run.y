/* Run control, display and utility commands. */
%code {
#include "script/actions_run.h"
};

command:
    read_command
  | PRINTF '(' expression ')' ';' { print_answer(script, $3); }
  | PRINTF '(' text ')' ';' { print_text(script, $3); }
  | QUIT ';' { script.end_run(QV_SCRIPT_QUIT); }
  ;

read_command:
    READ file_name ';' { script.read_file($2); }
  | READ '(' file_name ')' ';' { script.read_file($3); }
  ;
