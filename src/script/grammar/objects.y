/* Master objects and their simple primitives. The other kinds add to primitive_item. */
%code {
#include "script/actions_objects.h"
};
%nterm <point> vertex;
%nterm <integer> subdivision;
%nterm <number> spin;
%nterm <word> cone_kind box_kind superquadric_model;

command: DEFINE OBJECT defined_object '{' object_items '}' { end_object(script); } ;

defined_object: new_handle { begin_object(script, $1); } ;
object_items: %empty | object_items object_item ;
object_item:
    TRANSLATE point ';' { make_translate_matrix(next_transform(script), $2, false); }
  | SCALE point ';' { make_scale_matrix(next_transform(script), $2, false); }
  | ROTATE '(' axis ',' number ')' ';' {
      make_rotate_matrix(next_transform(script), $3, $5, false);
    }
  | ROTATE3D '(' number ',' point ',' point ')' ';' {
      make_rotate3d_matrix(next_transform(script), $3, $7, $5, false);
    }
  | SURFACE '=' handle ';' { switch_surface(script, $3); }
  | read_command
  | END_OF_FILE
  | primitive_item { place_primitive(script); }
  ;

primitive_item:
    SPHERE { begin_primitive<Sphere>(script); } '(' sphere_settings ')' ';' {
      alloc_sphere(take_primitive<Sphere>(script));
    }
  | cone_kind { begin_cone(script, $1); } '(' cone_settings ')' ';' { end_cone(script); }
  | DISC { begin_primitive<Disc>(script); } '(' disc_settings ')' ';' {
      alloc_disc(take_primitive<Disc>(script));
    }
  | box_kind { begin_primitive<Box>(script, $1); } '(' box_settings ')' ';' {
      alloc_box(take_primitive<Box>(script));
    }
  | RECTANGLE { begin_primitive<Rectangle>(script); } '(' rectangle_settings ')' ';' {
      alloc_rectangle(take_primitive<Rectangle>(script));
    }
  | SUPERQUADRIC { begin_primitive<Superquadric>(script); } '(' superquadric_settings ')' ';' {
      end_superquadric(script);
    }
  | LINE '(' point ',' point ')' ';' { alloc_line($3, $5); }
  | FRACTAL '(' point ',' point ',' point ',' count ',' nonnegative ',' number ',' number ','
      number ',' nonnegative ',' unit ',' unit ',' unit ')' ';'  /* is read, and makes nothing */
  | polygon_start '(' polygon_items ')' ';' { end_polygon(script); }
  | polygon_start plain_polygon_items END { end_polygon(script); }
  ;

subdivision: number { $$ = to_int<int16_t>($1); } ;
spin: nonnegative { $$ = check_spin($1); } ;

sphere_settings: sphere_setting | sphere_settings ',' sphere_setting ;
sphere_setting:
    %empty
  | CENTERVERTEX '=' point { primitive<Sphere>(script).centre = $3; }
  | RADIUS '=' nonnegative { primitive<Sphere>(script).radius = $3; }
  | CLOSED '=' on_off { primitive<Sphere>(script).closed = $3; }
  | USUBDIV '=' subdivision { primitive<Sphere>(script).u_subdivisions = $3; }
  | VSUBDIV '=' subdivision { primitive<Sphere>(script).v_subdivisions = $3; }
  | ANGLE '=' spin { primitive<Sphere>(script).angle = $3; }
  ;

cone_kind: CONE | CYLINDER ;
cone_settings: cone_setting | cone_settings ',' cone_setting ;
cone_setting:
    %empty
  | BASEVERTEX '=' point { primitive<Cone>(script).base = $3; }
  | BASERADIUS '=' nonnegative { primitive<Cone>(script).base_radius = $3; }
  | APEXRADIUS '=' nonnegative { primitive<Cone>(script).apex_radius = $3; }
  | LENGTH '=' number { settings<ConeSettings>(script).length = $3; }
  | CAPPED '=' on_off { primitive<Cone>(script).capped = $3; }
  | CLOSED '=' on_off { primitive<Cone>(script).closed = $3; }
  | SUBDIV '=' subdivision { primitive<Cone>(script).subdivisions = $3; }
  | UPAXIS '=' axis { primitive<Cone>(script).axis = $3; }
  | ANGLE '=' spin { primitive<Cone>(script).angle = $3; }
  ;

disc_settings: disc_setting | disc_settings ',' disc_setting ;
disc_setting:
    %empty
  | CENTERVERTEX '=' point { primitive<Disc>(script).centre = $3; }
  | INNERRADIUS '=' nonnegative { primitive<Disc>(script).inner_radius = $3; }
  | OUTERRADIUS '=' nonnegative { primitive<Disc>(script).outer_radius = $3; }
  | SUBDIV '=' subdivision { primitive<Disc>(script).subdivisions = $3; }
  | TWIST '=' on_off { primitive<Disc>(script).twist = $3; }
  | UPAXIS '=' axis { primitive<Disc>(script).axis = $3; }
  | ANGLE '=' spin { primitive<Disc>(script).angle = $3; }
  ;

box_kind: BOX | PRISM ;
box_settings: box_setting | box_settings ',' box_setting ;
box_setting:
    %empty
  | CENTERVERTEX '=' point { primitive<Box>(script).centre = $3; }
  | WIDTH '=' nonnegative { primitive<Box>(script).width = $3; }
  | HEIGHT '=' number { primitive<Box>(script).height = $3; }
  | LENGTH '=' nonnegative { primitive<Box>(script).length = $3; }
  | FACESELECT '=' integer { primitive<Box>(script).faces = static_cast<int16_t>($3); }
  ;

rectangle_settings: rectangle_setting | rectangle_settings ',' rectangle_setting ;
rectangle_setting:
    %empty
  | CENTERVERTEX '=' point { primitive<Rectangle>(script).centre = $3; }
  | WIDTH '=' nonnegative { primitive<Rectangle>(script).width = $3; }
  | LENGTH '=' nonnegative { primitive<Rectangle>(script).length = $3; }
  | YACC_OFFSET '=' number { primitive<Rectangle>(script).offset = $3; }
  | REVERSE '=' on_off { primitive<Rectangle>(script).reverse = $3; }
  | UPAXIS '=' axis { primitive<Rectangle>(script).axis = $3; }
  ;

superquadric_settings: superquadric_setting | superquadric_settings ',' superquadric_setting ;
superquadric_setting:
    %empty
  | MODEL '=' superquadric_model { primitive<Superquadric>(script).model = $3; }
  | CLOSED '=' on_off { primitive<Superquadric>(script).closed = $3; }
  | YACC_E1 '=' nonnegative { primitive<Superquadric>(script).e1 = $3; }
  | YACC_E2 '=' nonnegative { primitive<Superquadric>(script).e2 = $3; }
  | SCALE '=' point { primitive<Superquadric>(script).scale = $3; }
  | TAPER '=' nonnegative { primitive<Superquadric>(script).taper = $3; }
  | TOROIDRADIUS '=' nonnegative { primitive<Superquadric>(script).radius = $3; }
  | TWISTANGLE '=' number { primitive<Superquadric>(script).twist = $3; }
  | USUBDIV '=' subdivision { primitive<Superquadric>(script).u_subdivisions = $3; }
  | VSUBDIV '=' subdivision { primitive<Superquadric>(script).v_subdivisions = $3; }
  | URANGE '=' '(' unit ',' unit ')' { primitive<Superquadric>(script).u = {$4, $6}; }
  | VRANGE '=' '(' unit ',' unit ')' { primitive<Superquadric>(script).v = {$4, $6}; }
  ;
superquadric_model: ELLIPSOID | TOROID ;

polygon_start: POLYGON { begin_primitive<Polygon>(script); } ;
polygon_items: polygon_item | polygon_items ',' polygon_item ;
polygon_item:
    %empty
  | VERTEX '=' point { primitive<Polygon>(script).add_vertex($3); }
  | COLOUR '=' colour { primitive<Polygon>(script).add_colour($3); }
  | NORMAL '=' point { primitive<Polygon>(script).add_normal($3); }
  | TANGENTS '=' '(' point ',' point ')' { primitive<Polygon>(script).add_tangents($4, $6); }
  | TEXTURE '=' point { primitive<Polygon>(script).add_texture($3); }
  | TEXTURE '=' pair { primitive<Polygon>(script).add_texture({$3.first, $3.second, 1}); }
  ;

plain_polygon_items: plain_polygon_item | plain_polygon_items plain_polygon_item ;
plain_polygon_item:
    VERTEX three_numbers { primitive<Polygon>(script).add_vertex($2); }
  | three_numbers { primitive<Polygon>(script).add_vertex($1); }
  | COLOUR '=' colour { primitive<Polygon>(script).add_colour($3); }
  | COLOUR colour_term colour_term colour_term {
      primitive<Polygon>(script).add_colour({$2, $3, $4, 1});
    }
  | NORMAL three_numbers { primitive<Polygon>(script).add_normal($2); }
  | TANGENTS three_numbers three_numbers { primitive<Polygon>(script).add_tangents($2, $3); }
  | TEXTURE number number { primitive<Polygon>(script).add_texture({$2, $3, 1}); }
  ;

/* A point as the lists of the other primitives take it. */
vertex: point | three_numbers | VERTEX '=' point { $$ = $3; } | VERTEX three_numbers { $$ = $2; } ;
