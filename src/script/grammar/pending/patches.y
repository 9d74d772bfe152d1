/* Patches, NURB patches, bezier patches, and bodies that a contour makes. */
%code {
#include "script/actions_geometry.h"
};
%nterm <word> patch_basis_type knot_direction basis_type gencyl_list_kind;

primitive_item: patch | nurbpatch | revolve | gencyl | bezier | swept ;

usubdiv: %empty | USUBDIV '=' number ',' ;
vsubdiv: %empty | VSUBDIV '=' number ',' ;
pathsubdiv: %empty | PATHSUBDIV '=' number ',' ;
contoursubdiv: %empty | CONTOURSUBDIV '=' number ',' ;
optional_vertices: optional_vertex | optional_vertices ',' optional_vertex ;
flat_vertex: VERTEX '=' pair | pair | VERTEX number number | number number ;
optional_flat_vertex: %empty | flat_vertex ;
flat_vertices: optional_flat_vertex | flat_vertices ',' optional_flat_vertex ;
patch:
    PATCH '(' u_points v_points ubasis vbasis usubdiv vsubdiv VERTICES '=' '(' optional_vertices
      ')' ')' ';'
  ;

u_points: %empty | NUMUCTRLPNTS '=' count ',' ;
v_points: %empty | NUMVCTRLPNTS '=' count ',' ;
ubasis: %empty | UBASIS '(' patch_basis_settings ')' ',' ;
vbasis: %empty | VBASIS '(' patch_basis_settings ')' ',' ;
patch_basis_settings: patch_basis_setting | patch_basis_settings ',' patch_basis_setting ;
patch_basis_setting: %empty | TYPE '=' patch_basis_type | BIAS '=' number | TENSION '=' number ;
patch_basis_type: BETA | BETA2 | BEZIER | CARDINAL | TENSION ;
nurbpatch:
    NURBPATCH '(' NUMUCTRLPNTS '=' count ',' NUMVCTRLPNTS '=' count ',' UORDER '=' count ','
      VORDER '=' count ',' rational reversed_normals urange vrange usubdiv vsubdiv knots ',' knots
      ',' nurb_texture VERTICES '=' '(' control_points ')' ')' ';'
  ;

rational: %empty | RATIONAL '=' on_off ',' ;
reversed_normals: %empty | REVERSENORMALS '=' on_off ',' ;
urange: %empty | URANGE '=' '(' nonnegative ',' nonnegative ')' ',' ;
vrange: %empty | VRANGE '=' '(' nonnegative ',' nonnegative ')' ',' ;
knots: knot_direction '=' '(' knot_list ')' ;
knot_direction: UKNOTS | VKNOTS ;
knot_list: knot | knot_list ',' knot ;
knot: %empty | number ;
nurb_texture: %empty | TEXTURE '=' number_list ',' ;
control_points: control_point | control_points ',' control_point ;
control_point:
    optional_vertex
  | VERTEX '=' four_numbers
  | four_numbers
  | VERTEX four_separate_numbers
  | four_separate_numbers
  ;

revolve:
    REVOLVE '(' centered pathsubdiv contoursubdiv spin_angle CONTOUR '=' '(' basis flat_vertices
      ')' ')' ';'
  ;

centered: %empty | CENTERED '=' on_off ',' ;
spin_angle: %empty | ANGLE '=' nonnegative ',' ;
basis: %empty | BASIS '(' basis_settings ')' ',' ;
basis_settings: basis_setting | basis_settings ',' basis_setting ;
basis_setting: %empty | TYPE '=' basis_type | TENSION '=' number ;
basis_type: BETA2 | CARDINAL | POLYGON | TENSION ;
gencyl: GENCYL '(' capped pathsubdiv contoursubdiv twist_angle gencyl_offset gencyl_lists ')' ';' ;
capped: %empty | CAPPED '=' on_off ',' ;
twist_angle: %empty | TWISTANGLE '=' number ',' ;
gencyl_offset: %empty | YACC_OFFSET '=' pair ',' ;
gencyl_lists: gencyl_list | gencyl_lists ',' gencyl_list ;
gencyl_list: gencyl_list_kind '=' '(' basis gencyl_entries ')' ;
gencyl_list_kind: PATH | CONTOUR | SCALE | ROTATE | COLOUR ;
gencyl_entries: gencyl_entry | gencyl_entries ',' gencyl_entry ;
gencyl_entry: optional_vertex | flat_vertex | number | COLOUR '=' colour ;
bezier:
    BEZIER '(' NUMPATCHES '=' count ',' NUMVERTICES '=' count ',' usubdiv vsubdiv PATCHES '=' '('
      bezier_patches ')' ',' VERTICES '=' '(' optional_vertices ')' ')' ';'
  ;

bezier_patches: bezier_patch | bezier_patches ',' bezier_patch ;
bezier_patch:
    %empty
  | patch_surface '(' sixteen_listed_numbers ')'
  | patch_surface sixteen_numbers
  ;

patch_surface: %empty | SURFACE '=' handle ',' ;
separate_numbers: number number number number ;
sixteen_numbers: separate_numbers separate_numbers separate_numbers separate_numbers ;
listed_numbers: number ',' number ',' number ',' number ;
sixteen_listed_numbers: listed_numbers ',' listed_numbers ',' listed_numbers ',' listed_numbers ;
swept:
    SWEPTCYL '(' pathsubdiv usubdiv vsubdiv PATH '=' '(' basis upvector path_entries ')' ','
      CONTOUR '=' '(' basis flat_vertices ')' ')' ';'
  ;

upvector: %empty | UPVECTOR '=' point ',' ;
path_entries: path_entry | path_entries ',' path_entry ;
path_entry:
    %empty
  | KNOT '=' point
  | KNOT '=' three_numbers
  | KNOT point
  | KNOT three_numbers
  | point
  | three_numbers
  | MATRIX '(' point ',' point ',' point ')'
  | SCALE pair
  | ROTATE '(' number ')'
  | TRANSLATE pair
  ;
