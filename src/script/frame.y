/* The frame of the command language: how one command is parsed, and the forms of values that all
 * commands share. The families of commands follow, each in its own file of grammar/. */
%define api.pure full
%define api.prefix {script_}
%define api.token.prefix {TK_}
%define api.value.type {qv::Value}
%define parse.error custom
%param {qv::Interpreter &script}
%expect 0

%code requires {
#include "script/interpreter.h"
}

%code {
#include "script/parser.h"
#include "script/value_forms.h"

// All of the deepest nesting lies on the stack, as a host may leave a command by an exception.
#define YYINITDEPTH 10000
#define YYMAXDEPTH 10000

using namespace qv;

static int script_lex(Value *value, Interpreter &script) { return script.scanner().next(*value); }

/* What Bison reports itself: its stack is full. */
static void script_error(Interpreter &script, const char *) {
  script.syntax_error("parser stack overflow");
}
}

%token END_OF_FILE 7 "'007'"

%nterm <number> expression product factor number nonnegative unit optional_unit colour_term
%nterm <integer> integer count
%nterm <on> on_off
%nterm <word> axis colour_model
%nterm <text> handle new_handle file_name text short_text colour_name variable
%nterm <pair> pair
%nterm <point> point three_numbers
%nterm <colour> colour colour_terms four_numbers four_separate_numbers
%nterm <numbers> number_list numbers optional_number_list
%nterm <matrix> matrix
%nterm <filter> filter_method
%nterm <word> node_kind culling_override shading texture_format numbered_colour type_1_to_5

%%

/* Every way to the end of a command leaves the parser at once: no token behind it is read. */
input:
    %empty
  | input command { YYABORT; }
  | input END_OF_FILE { YYABORT; }
  ;

/* --- numbers ------------------------------------------------------------------------------------ */

expression:
    product
  | expression '+' product { $$ = $1 + $3; }
  | expression '-' product { $$ = $1 - $3; }
  ;

product:
    factor
  | product '*' factor { $$ = $1 * $3; }
  | product '/' factor { $$ = $1 / $3; }
  ;

factor:
    number
  | '-' number { $$ = -$2; }
  ;

number:
    FLOAT_ARG
  | '(' expression ')' { $$ = $2; }
  | VARIABLE { $$ = script.variables().lookup_variable($1); }
  | POWER expression ',' expression ')' { $$ = power($2, $4); }
  | FUNC expression ')' { $$ = call_function($1, $2); }
  ;

integer: number { $$ = to_int<int32_t>($1); } ;
count: number { $$ = check_count($1); } ;
nonnegative: number { $$ = check_nonnegative($1); } ;
unit: number { $$ = check_unit($1); } ;
optional_unit: %empty { $$ = 0; } | unit ;

/* --- names -------------------------------------------------------------------------------------- */

handle: STRING { $$ = check_handle(script, $1); } ;
new_handle: STRING { $$ = check_new_handle($1); } ;
file_name: STRING { $$ = check_file_name(script, $1); } ;
text: STRING ;
short_text: STRING { $$ = cut(script, $1, 39); } ;
colour_name: STRING { $$ = cut(script, $1, 19); } ;
variable: VARIABLE { $$ = cut(script, $1, 20); } ;

/* --- groups of numbers -------------------------------------------------------------------------- */

pair: '(' number ',' number ')' { $$ = {$2, $4}; } ;
point: '(' number ',' number ',' number ')' { $$ = {$2, $4, $6}; } ;
three_numbers: number number number { $$ = {$1, $2, $3}; } ;
four_numbers: '(' number ',' number ',' number ',' number ')' { $$ = {$2, $4, $6, $8}; } ;
four_separate_numbers: number number number number { $$ = {$1, $2, $3, $4}; } ;

number_list:
    number { $$ = start_numbers(script, $1); }
  | '(' numbers ')' { $$ = $2; }
  ;
optional_number_list: %empty { $$ = clear_numbers(script); } | number_list ;
numbers:
    number ',' number { start_numbers(script, $1); $$ = add_number(script, $3); }
  | numbers ',' number { if (!($$ = add_number(script, $3))) YYABORT; }
  ;

matrix:
    '(' point ',' point ',' point ',' point ')' { $$ = make_matrix(script, $2, $4, $6, $8); }
  ;

/* --- colours and words -------------------------------------------------------------------------- */

colour:
    '(' NAME ',' colour_name ')' { $$ = named_colour($4); }
  | '(' colour_terms ')' { $$ = model_colour(tok::RGB, $2); }
  | '(' colour_model ',' colour_terms ')' { $$ = model_colour($2, $4); }
  ;
colour_terms:
    colour_term { $$ = {$1, 0, 0, 1}; }
  | colour_term ',' colour_term ',' colour_term { $$ = {$1, $3, $5, 1}; }
  | colour_term ',' colour_term ',' colour_term ',' colour_term { $$ = {$1, $3, $5, $7}; }
  ;
colour_term: number { $$ = check_colour_term($1); } ;
colour_model:
    RGB | RGB2 | HSV | HLS | CMY | XYZ1 | XYZ2 | XYZ3 | xyY1 | xyY2 | xyY3 | YIQ ;

on_off: ON { $$ = true; } | OFF { $$ = false; } ;
axis: X_AXIS | Y_AXIS | Z_AXIS ;

node_kind: INSTANCE | OBJECT ;
culling_override: DISABLED | BACK | FRONT | OFF ;
shading: OFF | FLAT_SHADING | GOURAUD_SHADING | SMOOTH_SHADING ;
texture_format: DGPRLE | RASTER | TIFFIMG | TARGA | GIF | FLIC | JPEG | BMP | IFFIMG ;
numbered_colour: COLOUR1 | COLOUR2 | COLOUR3 | COLOUR4 ;
type_1_to_5: TYPE1 | TYPE2 | TYPE3 | TYPE4 | TYPE5 ;

filter_method:
    POINTSAMPLE { $$ = {$1, kNotGiven, kNotGiven}; }
  | BILINEAR { $$ = {$1, kNotGiven, kNotGiven}; }
  | MIPMAP { $$ = {$1, kNotGiven, kNotGiven}; }
  | EWA { $$ = {$1, kNotGiven, kNotGiven}; }
  | EWA '(' count ')' { $$ = {$1, $3, kNotGiven}; }
  | EWA '(' count ',' count ')' { $$ = {$1, $3, $5}; }
  ;

/* --- automatic maps, of an instance and of the scene -------------------------------------------- */

automap_settings: automap_setting | automap_settings ',' automap_setting ;
automap_setting:
    %empty
  | FRAMECOUNT '=' count { set_automap(script, $1, $3); }
  | IMAGERESOLUTION '=' count { set_automap(script, $1, $3); }
  | ANTIALIASOVERRIDE '=' on_off { set_automap(script, $1, $3); }
  | ANTIALIAS '(' automap_antialias_settings ')'
  | CULLINGOVERRIDE '=' culling_override { set_automap(script, $1, $3); }
  | SHADOWSOVERRIDE '=' on_off { set_automap(script, $1, $3); }
  | SHADOWS '=' on_off { set_automap(script, $1, $3); }
  | TEXTUREOVERRIDE '=' on_off { set_automap(script, $1, $3); }
  | TEXTURE '=' on_off { set_automap(script, $1, $3); }
  ;
automap_antialias_settings:
    automap_antialias_setting
  | automap_antialias_settings ',' automap_antialias_setting
  ;
automap_antialias_setting:
    %empty
  | ENABLED '=' on_off { set_automap(script, tok::ANTIALIAS, $3); }
  | OVERSAMPLE '=' '(' count ',' count ')' {
      set_oversample(script.automap->oversample_x, script.automap->oversample_y, $4, $6);
    }
  ;

/* --- variables ---------------------------------------------------------------------------------- */

command:
    ';'
  | FLOAT variable ';' { script.variables().set_variable($2, 0); }
  | FLOAT variable '=' expression ';' { script.variables().set_variable($2, $4); }
  | variable '=' expression ';' { script.variables().set_variable($1, $3); }
  ;
