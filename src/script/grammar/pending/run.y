/* Run control, display and utility commands. */
%code {
#include "script/actions_run.h"
};
%nterm <word> single_word;

read_command:
    READ file_name ';' { script.read_file($2); }
  | READ '(' file_name ')' ';' { script.read_file($3); }
  ;

command:
    read_command
  | SHOW ';'
  | SHOW '(' INSTANCE '=' handle ')' ';'
  | DISPLAY ';'
  | DISPLAY '(' INSTANCE '=' handle ')' ';'
  | DISPLAY '(' GROUP '=' handle ')' ';'
  | QUIT ';' { script.end_run(QV_SCRIPT_QUIT); }
  | RESET ';'
  | LISTSCRIPT '=' on_off ';'
  | WAITFORKEYPRESS ';'
  | PRINTF '(' expression ')' ';' { print_answer(script, $3); }
  | PRINTF '(' text ')' ';' { print_text(script, $3); }
  | SETENV ';'
  | SETENV '(' short_text ',' text ')' ';'
  | CHDIR '(' file_name ')' ';'
  | ADD COLOUR '(' colour_name ',' colour_model ',' number ',' number ',' number ')' ';'
  | LOOK_UP '(' text ')' ';'
  | HELPSTRING  /* `help` with a text takes the rest of its line */
  | single_word ';'
  | HISTORY '(' count ')' ';'
  | DIR '(' file_name ')' ';'
  | EDIT '(' file_name ')' ';'
  | EXEC '(' text ')' ';'
  | UNIXSOCKET '(' count ',' variable ',' text ')' ';'
  ;

single_word:
    OPTION | COMMENT | CLOSE | WIRE | HIDE | ZBUF | ZSCAN | PIPE | SHELL_ESC | HELP | NEWS | DIR
  | GRIPE | HISTORY | CLEAR | VIEWPORT
  ;
