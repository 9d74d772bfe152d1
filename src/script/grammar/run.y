/* Run control, display and utility commands. */
%code {
#include "script/actions_run.h"
};
%nterm <word> plain_command;

command:
    read_command
  | SHOW ';' { show_world(); }
  | SHOW '(' INSTANCE '=' handle ')' ';' { show_instance($5); }
  | DISPLAY ';' { display_all(); }
  | DISPLAY '(' INSTANCE '=' handle ')' ';' { display_one($5); }
  | DISPLAY '(' GROUP '=' handle ')' ';' { display_members($5); }
  | QUIT ';' { script.end_run(QV_SCRIPT_QUIT); }
  | RESET ';' { request_reset(script); }
  | LISTSCRIPT '=' on_off ';' { switch_listing(script, $3); }
  | WAITFORKEYPRESS ';' { wait_for_key(); }
  | PRINTF '(' expression ')' ';' { print_answer(script, $3); }
  | PRINTF '(' text ')' ';' { print_text(script, $3); }
  | SETENV ';' { print_environment(); }
  | SETENV '(' short_text ',' text ')' ';' { set_environment($3, $5); }
  | CHDIR '(' file_name ')' ';' { change_folder($3); }
  | ADD COLOUR '(' colour_name ',' colour_model ',' number ',' number ',' number ')' ';' {
      add_lookup_colour($4, $6, {$8, $10, $12});
    }
  | LOOK_UP '(' text ')' ';' { list_colour_names($3.c_str()); }
  | plain_command ';' { run_plain_command(script, $1); }
  | ignored_command
  ;

read_command:
    READ file_name ';' { script.read_file($2); }
  | READ '(' file_name ')' ';' { script.read_file($3); }
  ;

plain_command: OPTION | COMMENT | CLOSE | WIRE | HIDE | ZBUF | ZSCAN | PIPE ;

/* Commands of terminals and shells that scripts may still hold. */
ignored_command:
    SHELL_ESC ';'
  | HELP ';'
  | HELPSTRING  /* `help` with a text takes the rest of its line */
  | NEWS ';'
  | DIR ';'
  | GRIPE ';'
  | HISTORY ';'
  | CLEAR ';'
  | VIEWPORT ';'
  | HISTORY '(' count ')' ';'
  | DIR '(' file_name ')' ';'
  | EDIT '(' file_name ')' ';'
  | EXEC '(' text ')' ';'
  | UNIXSOCKET '(' count ',' variable ',' text ')' ';'
  ;
