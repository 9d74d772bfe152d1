/* Master objects and their simple primitives. The other kinds of primitives add to primitive_item. */
%code {
#include "script/actions_geometry.h"
};

command:
    DEFINE OBJECT defined_object '{' object_items '}'
  ;

defined_object: handle ;
object_items: %empty | object_items object_item ;
object_item:
    TRANSLATE '(' number ',' number ',' number ')' ';'
  | SCALE '(' number ',' number ',' number ')' ';'
  | ROTATE '(' axis ',' number ')' ';'
  | ROTATE3D '(' number ',' point ',' point ')' ';'
  | primitive_item
  ;

primitive_item:
    SURFACE '=' handle ';'
  | read_command
  | END_OF_FILE
  | SPHERE primitive_start '(' primitive_settings ')' ';'
  | CYLINDER primitive_start '(' primitive_settings ')' ';'
  | CONE primitive_start '(' primitive_settings ')' ';'
  | DISC primitive_start '(' primitive_settings ')' ';'
  | BOX primitive_start '(' primitive_settings ')' ';'
  | PRISM primitive_start '(' primitive_settings ')' ';'
  | RECTANGLE primitive_start '(' primitive_settings ')' ';'
  | SUPERQUADRIC primitive_start '(' superquadric_settings ')' ';'
  | LINE '(' point ',' point ')' ';'
  | FRACTAL '(' point ',' point ',' point ',' count ',' nonnegative ',' number ',' number ','
      number ',' nonnegative ',' unit ',' unit ',' unit ')' ';'
  | POLYGON polygon_start '(' polygon_items ')' ';'
  | POLYGON polygon_start plain_polygon_items END
  ;

primitive_start: %empty ;
polygon_start: %empty ;
primitive_settings: primitive_setting | primitive_settings ',' primitive_setting ;
primitive_setting:
    %empty
  | CENTERVERTEX '=' point
  | RADIUS '=' nonnegative
  | CLOSED '=' on_off
  | USUBDIV '=' number
  | VSUBDIV '=' number
  | ANGLE '=' nonnegative
  | BASEVERTEX '=' point
  | BASERADIUS '=' nonnegative
  | APEXRADIUS '=' nonnegative
  | LENGTH '=' number
  | CAPPED '=' on_off
  | SUBDIV '=' number
  | UPAXIS '=' axis
  | INNERRADIUS '=' nonnegative
  | OUTERRADIUS '=' nonnegative
  | TWIST '=' on_off
  | WIDTH '=' nonnegative
  | HEIGHT '=' number
  | FACESELECT '=' number
  | YACC_OFFSET '=' number
  | REVERSE '=' on_off
  ;

superquadric_settings: superquadric_setting | superquadric_settings ',' superquadric_setting ;
superquadric_setting:
    %empty
  | MODEL '=' ELLIPSOID
  | MODEL '=' TOROID
  | CLOSED '=' on_off
  | YACC_E1 '=' nonnegative
  | YACC_E2 '=' nonnegative
  | SCALE '=' point
  | TAPER '=' nonnegative
  | TOROIDRADIUS '=' nonnegative
  | TWISTANGLE '=' number
  | USUBDIV '=' number
  | VSUBDIV '=' number
  | URANGE '=' '(' unit ',' unit ')'
  | VRANGE '=' '(' unit ',' unit ')'
  ;

polygon_items: polygon_item | polygon_items ',' polygon_item ;
polygon_item:
    %empty
  | VERTEX '=' point
  | COLOUR '=' colour
  | NORMAL '=' point
  | TANGENTS '=' '(' point ',' point ')'
  | TEXTURE '=' point
  | TEXTURE '=' pair
  ;

plain_polygon_items: plain_polygon_item | plain_polygon_items plain_polygon_item ;
plain_polygon_item:
    VERTEX three_numbers
  | three_numbers
  | COLOUR '=' colour
  | COLOUR colour_term colour_term colour_term
  | NORMAL three_numbers
  | TANGENTS three_numbers three_numbers
  | TEXTURE number number
  ;
