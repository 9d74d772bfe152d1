/* Patches, NURB patches, bezier patches, and bodies that a contour makes. */
%code {
#include "script/actions_patches.h"
};
%nterm <integer> usubdiv vsubdiv pathsubdiv contoursubdiv short_count;
%nterm <word> patch_basis_type knot_direction curve_basis_type gencyl_list_kind;
%nterm <pair> flat_vertex;

primitive_item: patch | nurbpatch | revolve | gencyl | bezier | swept ;

usubdiv: %empty { $$ = -1; } | USUBDIV '=' subdivision ',' { $$ = $3; } ;
vsubdiv: %empty { $$ = -1; } | VSUBDIV '=' subdivision ',' { $$ = $3; } ;
pathsubdiv: %empty { $$ = -1; } | PATHSUBDIV '=' subdivision ',' { $$ = $3; } ;
contoursubdiv: %empty { $$ = -1; } | CONTOURSUBDIV '=' subdivision ',' { $$ = $3; } ;
short_count: count { $$ = std::min($1, 32767); } ;
flat_vertex:
    VERTEX '=' pair { $$ = $3; }
  | pair
  | VERTEX number number { $$ = {$2, $3}; }
  | number number { $$ = {$1, $2}; }
  ;

/* --- patches -------------------------------------------------------------------------------- */

patch:
    patch_start '(' patch_header VERTICES '=' '(' patch_points ')' ')' ';' { end_patch(script); }
  ;
patch_start: PATCH { begin_primitive<BicubicPatch>(script); } ;
patch_header: u_points v_points ubasis vbasis usubdiv vsubdiv { check_patch(script, $5, $6); } ;
u_points:
    %empty
  | NUMUCTRLPNTS '=' short_count ',' { set_points(primitive<BicubicPatch>(script).u, $3); }
  ;
v_points:
    %empty
  | NUMVCTRLPNTS '=' short_count ',' { set_points(primitive<BicubicPatch>(script).v, $3); }
  ;
ubasis:
    %empty
  | UBASIS patch_basis ',' { primitive<BicubicPatch>(script).u.basis = complete_basis(script); }
  ;
vbasis:
    %empty
  | VBASIS patch_basis ',' { primitive<BicubicPatch>(script).v.basis = complete_basis(script); }
  ;
patch_basis: '(' { begin_settings<PatchBasis>(script); } patch_basis_settings ')' ;
patch_basis_settings: patch_basis_setting | patch_basis_settings ',' patch_basis_setting ;
patch_basis_setting:
    %empty
  | TYPE '=' patch_basis_type { settings<PatchBasis>(script).type = $3; }
  | BIAS '=' number { settings<PatchBasis>(script).bias = $3; }
  | TENSION '=' number { settings<PatchBasis>(script).tension = $3; }
  ;
patch_basis_type: BETA | BETA2 | BEZIER | CARDINAL | TENSION ;
patch_points: patch_point | patch_points ',' patch_point ;
patch_point: %empty | vertex { add_patch_point(primitive<BicubicPatch>(script), $1); } ;

/* --- NURB patches --------------------------------------------------------------------------- */

nurbpatch:
    nurb_start '(' nurb_header knots ',' knots ',' nurb_texture VERTICES '=' '(' control_points ')'
      ')' ';' { alloc_nurb_patch(take_primitive<NurbPatch>(script)); }
  ;
nurb_start: NURBPATCH { begin_primitive<NurbPatch>(script); } ;
nurb_header: nurb_sizes rational reversed_normals urange vrange usubdiv vsubdiv {
      primitive<NurbPatch>(script).u.subdivisions = $6;
      primitive<NurbPatch>(script).v.subdivisions = $7;
    }
  ;
nurb_sizes:
    NUMUCTRLPNTS '=' short_count ',' NUMVCTRLPNTS '=' short_count ',' UORDER '=' short_count ','
      VORDER '=' short_count ',' {
      set_size(primitive<NurbPatch>(script).u, $3, $11);
      set_size(primitive<NurbPatch>(script).v, $7, $15);
    }
  ;
rational: %empty | RATIONAL '=' on_off ',' { primitive<NurbPatch>(script).rational = $3; } ;
reversed_normals:
    %empty
  | REVERSENORMALS '=' on_off ',' { primitive<NurbPatch>(script).reverse_normals = $3; }
  ;
urange:
    %empty
  | URANGE '=' '(' nonnegative ',' nonnegative ')' ',' {
      set_range(primitive<NurbPatch>(script).u, $4, $6);
    }
  ;
vrange:
    %empty
  | VRANGE '=' '(' nonnegative ',' nonnegative ')' ',' {
      set_range(primitive<NurbPatch>(script).v, $4, $6);
    }
  ;
knots: knot_direction { begin_knots(script, $1); } '=' '(' knot_list ')' ;
knot_direction: UKNOTS | VKNOTS ;
knot_list: knot | knot_list ',' knot ;
knot: %empty | number { add_knot(script, $1); } ;
nurb_texture: %empty | TEXTURE '=' number_list ',' { set_nurb_texture(script, *$3); } ;
control_points: control_point | control_points ',' control_point ;
control_point:
    %empty
  | vertex { add_control_point(script, $1); }
  | VERTEX '=' four_numbers { add_control_point(script, $3); }
  | four_numbers { add_control_point(script, $1); }
  | VERTEX four_separate_numbers { add_control_point(script, $2); }
  | four_separate_numbers { add_control_point(script, $1); }
  ;

/* --- surfaces of revolution ----------------------------------------------------------------- */

revolve:
    revolve_start '(' centered pathsubdiv contoursubdiv spin_angle CONTOUR '=' '(' basis
      revolve_points ')' ')' ';' { end_revolve(script, $4, $5); }
  ;
revolve_start: REVOLVE { begin_curve<Revolve>(script); } ;
centered: %empty | CENTERED '=' on_off ',' { primitive<Revolve>(script).centered = $3; } ;
spin_angle: %empty | ANGLE '=' spin ',' { primitive<Revolve>(script).angle = $3; } ;
revolve_points: revolve_point | revolve_points ',' revolve_point ;
revolve_point:
    %empty
  | flat_vertex { primitive<Revolve>(script).profile.push_back({$1.first, $1.second, 0}); }
  ;

basis: %empty | BASIS '(' basis_settings ')' ',' ;
basis_settings: basis_setting | basis_settings ',' basis_setting ;
basis_setting:
    %empty
  | TYPE '=' curve_basis_type { settings<CurveSettings>(script).basis.type = $3; }
  | TENSION '=' number { settings<CurveSettings>(script).basis.first = $3; }
  ;
curve_basis_type: BETA2 | CARDINAL ;

/* --- generalized cylinders ------------------------------------------------------------------ */

gencyl:
    gencyl_start '(' capped pathsubdiv contoursubdiv twist_angle gencyl_offset gencyl_lists ')'
      ';' { end_gencyl(script, $4, $5); }
  ;
gencyl_start: GENCYL { begin_curve<Gencyl>(script); } ;
capped: %empty | CAPPED '=' on_off ',' { primitive<Gencyl>(script).capped = $3; } ;
twist_angle: %empty | TWISTANGLE '=' number ',' { primitive<Gencyl>(script).twist = $3; } ;
gencyl_offset: %empty | YACC_OFFSET '=' pair ',' { set_offset(primitive<Gencyl>(script), $3); } ;
gencyl_lists: gencyl_list | gencyl_lists ',' gencyl_list ;
gencyl_list:
    gencyl_list_kind { begin_gencyl_list(script, $1); } '=' '(' basis gencyl_entries ')' {
      end_gencyl_list(script);
    }
  ;
gencyl_list_kind: PATH | CONTOUR | SCALE | ROTATE | COLOUR ;
gencyl_entries: gencyl_entry | gencyl_entries ',' gencyl_entry ;
gencyl_entry:
    %empty
  | vertex { add_gencyl_point(script, $1); }
  | flat_vertex { add_gencyl_pair(script, $1); }
  | number { add_gencyl_angle(script, $1); }
  | COLOUR '=' colour { add_gencyl_colour(script, $3); }
  ;

/* --- bezier patches and swept cylinders: they are checked, and make nothing ----------------- */

bezier:
    BEZIER '(' NUMPATCHES '=' count ',' NUMVERTICES '=' count ',' usubdiv vsubdiv PATCHES '=' '('
      bezier_patches ')' ',' VERTICES '=' '(' bezier_points ')' ')' ';'
  ;
bezier_patches: bezier_patch | bezier_patches ',' bezier_patch ;
bezier_patch:
    %empty
  | patch_surface '(' sixteen_listed_numbers ')'
  | patch_surface sixteen_numbers
  ;
patch_surface: %empty | SURFACE '=' handle ',' { check_bezier_surface($3); } ;
separate_numbers: number number number number ;
sixteen_numbers: separate_numbers separate_numbers separate_numbers separate_numbers ;
listed_numbers: number ',' number ',' number ',' number ;
sixteen_listed_numbers: listed_numbers ',' listed_numbers ',' listed_numbers ',' listed_numbers ;
bezier_points: bezier_point | bezier_points ',' bezier_point ;
bezier_point: %empty | vertex ;

swept:
    swept_start '(' pathsubdiv usubdiv vsubdiv PATH '=' '(' swept_basis upvector path_entries ')'
      ',' CONTOUR '=' '(' swept_basis swept_contour ')' ')' ';'
  ;
swept_start: SWEPTCYL { begin_settings<SweptPath>(script); } ;
swept_basis: %empty | BASIS '(' swept_basis_settings ')' ',' ;
swept_basis_settings: swept_basis_setting | swept_basis_settings ',' swept_basis_setting ;
swept_basis_setting: %empty | TYPE '=' swept_basis_type | TENSION '=' number ;
swept_basis_type: CARDINAL | POLYGON | TENSION | BETA2 ;
upvector: %empty | UPVECTOR '=' point ',' { check_up_vector($3); } ;
path_entries: path_entry | path_entries ',' path_entry ;
path_entry:
    %empty
  | path_knot { settings<SweptPath>(script).begun = true; }
  | path_transform { check_path_transform(script); }
  ;
path_knot:
    KNOT '=' point
  | KNOT '=' three_numbers
  | KNOT point
  | KNOT three_numbers
  | point
  | three_numbers
  ;
path_transform:
    MATRIX '(' point ',' point ',' point ')'
  | SCALE pair
  | ROTATE '(' number ')'
  | TRANSLATE pair
  ;
swept_contour: swept_point | swept_contour ',' swept_point ;
swept_point: %empty | flat_vertex ;
