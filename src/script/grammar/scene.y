/* Commands on the scene: its nodes, their hierarchy, transforms and attributes, and copies, names
 * and lists of all entities. */
%code {
#include "script/actions_scene.h"
};
%nterm <text> handle_or_all;
%nterm <word> member_kind copied_kind entity_kind matrix_kind transformed_kind vector_transform;
%nterm <word> axis_rotation line_transform light_part listed_kind listed_to_file flushed_of_all;
%nterm <on> add_or_remove;

/* --- nodes and hierarchy --------------------------------------------------------------------- */

command:
    ADD INSTANCE '(' new_handle ',' handle ')' ';' { add_instance($6, $4); }
  | ADD INSTANCE '(' INSTANCE '=' new_handle ',' OBJECT '=' handle ')' ';' { add_instance($10, $6); }
  | NULLNODE '(' INSTANCE '=' new_handle ')' ';' { create_null_instance($5); }
  | NULLNODE '(' OBJECT '=' new_handle ')' ';' { create_null_object($5); }
  | ADD TO GROUP group '(' group_members ')' ';'
  | REMOVE GROUP ENTRY '(' member_kind '=' handle ')' ';' { delete_node_from_group($5, $7); }
  | ATTACH '(' CHILDINSTANCE '=' handle ',' PARENTINSTANCE '=' handle ')' ';' {
      attach_child(tok::INSTANCE, $9, $5);
    }
  | ATTACH '(' CHILDINSTANCE '=' handle ',' PARENTOBJECT '=' handle ')' ';' {
      attach_child(tok::OBJECT, $9, $5);
    }
  | ATTACH '(' CHILDINSTANCE '=' handle ')' ';' { attach_child(tok::INSTANCE, "world", $5); }
  | REATTACH '(' CHILDINSTANCE '=' handle ',' PARENTINSTANCE '=' handle ')' ';' {
      reattach_instance($5, $9, tok::INSTANCE);
    }
  | REATTACH '(' CHILDINSTANCE '=' handle ',' PARENTOBJECT '=' handle ')' ';' {
      reattach_instance($5, $9, tok::OBJECT);
    }
  | DETACH '(' INSTANCE '=' handle ')' ';' { detach_child($5); }
  | ATTACH '(' LIGHT '=' handle ',' PARENTINSTANCE '=' handle ')' ';' { attach_light($5, $9); }
  | DETACH '(' LIGHT '=' handle ')' ';' { detach_light($5); }
  | ATTACH '(' CAMERA '=' handle ',' PARENTINSTANCE '=' handle ')' ';' { attach_camera($5, $9); }
  | DETACH '(' CAMERA '=' handle ')' ';' { detach_camera($5); }
  ;

group: handle { script.begin<GroupDraft>($1); } ;
group_members: group_member | group_members ',' group_member ;
group_member: %empty | member_kind '=' handle { add_to_group(script, $1, $3); } ;
member_kind: OBJECT | INSTANCE | LIGHT ;

/* --- entities of all kinds ------------------------------------------------------------------- */

command:
    COPY '(' copied_kind ',' handle ',' new_handle ')' ';' { copy_entity($3, $5, $7); }
  | COPY '(' COLOUR ',' colour_name ',' colour_name ')' ';' { copy_lookup_colour($5, $7); }
  | REMOVE '(' entity_kind '=' handle ')' ';' { remove_any($3, $5); }
  | RENAME '(' entity_kind ',' handle ',' new_handle ')' ';' { rename_any($3, $5, $7); }
  | SURFACELINK '(' node_kind '=' handle ',' SURFACE '=' handle ')' ';' {
      link_node_surface($3, $5, $9);
    }
  ;

copied_kind: CAMERA | CHILDREN | INSTANCE | LIGHT | SURFACE | TEXTURE ;
entity_kind: CAMERA | INSTANCE | GROUP | LIGHT | OBJECT | SURFACE | TEXTURE | OUTPUTDRIVER ;

/* --- matrices and places --------------------------------------------------------------------- */

command:
    MATRIX '(' matrix_kind '=' handle ',' matrix ')' ';' { change_matrix($3, $5, *$7); }
  | vector_transform '(' transformed_kind '=' handle_or_all ',' point ')' ';' {
      transform($1, $3, $5, {.third = $7});
    }
  | axis_rotation '(' transformed_kind '=' handle_or_all ',' axis ',' number ')' ';' {
      transform($1, $3, $5, {.angle = $9, .axis = $7});
    }
  | line_transform '(' transformed_kind '=' handle_or_all ',' number ',' point ',' point ')' ';' {
      transform($1, $3, $5, {.angle = $7, .first = $9, .second = $11});
    }
  | LOCALAXES '(' axes_owner axes_settings ')' ';' { set_local_axes(script); }
  | BOUNDINGBOX '(' OBJECT '=' handle ',' point ',' point ')' ';' { set_object_box($5, $7, $9); }
  | DIMEN '(' OBJECT '=' handle ')' ';' { bounds_object($5); }
  | DIMEN '(' INSTANCE '=' handle ')' ';' { list_dimensions($5); }
  ;

handle_or_all: handle | ALL { $$ = script.scanner().keep("all"); } ;
matrix_kind: OBJECT | INSTANCE | TEXTURE | LIGHT ;
transformed_kind: matrix_kind | GROUP ;
vector_transform: TRANSLATE | PTRANSLATE | SCALE | PSCALE ;
axis_rotation: ROTATE | PROTATE ;
line_transform: ROTATE3D | PROTATE3D | SHEAR | PSHEAR ;

axes_owner: node_kind '=' handle { begin_local_axes(script, $1, $3); } ;
axes_settings: %empty | axes_settings ',' axes_setting ;
axes_setting:
    %empty
  | MATRIX '=' matrix { local_axes(script).frame = *$3; }
  | SCALE '=' number { local_axes(script).scale = $3; }
  | AXESVALID '=' on_off { local_axes(script).axes_valid = $3; }
  | ORIGINVALID '=' on_off { local_axes(script).origin_valid = $3; }
  | GLOBALAXESALIGNED '=' on_off { local_axes(script).aligned_to_global_axes = $3; }
  ;

/* --- attributes of an instance --------------------------------------------------------------- */

command:
    INSTANCE edited_instance '(' instance_settings ')' ';'
  ;

edited_instance: handle { begin_instance(script, $1); } ;
instance_settings: instance_setting | instance_settings ',' instance_setting ;
instance_setting:
    %empty
  | CASTSSHADOWS '=' on_off { edited_instance(script).casts_shadows = $3; }
  | SHADOWED '=' on_off { edited_instance(script).shadowed = $3; }
  | HIDDEN '=' on_off { set_hidden(edited_instance(script).hidden, $3); }
  | INHERITHIDDENFLAG '=' on_off { set_hidden(edited_instance(script).inherit_hidden, $3); }
  | CULLINGOVERRIDE '=' culling_override { edited_instance(script).culling_override = $3; }
  | LIGHTOVERRIDE handle '(' light_part '=' on_off ')' {
      change_disabled_light(edited_instance(script), $2, $4, $6);
    }
  | cube_map '(' instance_cube_settings ')'
  | reflection_map '(' instance_reflection_settings ')'
  ;
light_part: ILLUMINATION | DIFFUSE_COMP | SPECULAR_COMP ;

cube_map: AUTOCUBENVMAP { edit_map(script, edited_instance(script).auto_cube_map); } ;
reflection_map: AUTOREFLECTMAP { edit_map(script, edited_instance(script).auto_reflect_map); } ;
instance_cube_settings: instance_cube_setting | instance_cube_settings ',' instance_cube_setting ;
instance_cube_setting:
    instance_reflection_setting
  | ORIGINOFFSET '=' point { edited_instance(script).auto_cube_map.origin_offset = $3; }
  ;
instance_reflection_settings:
    instance_reflection_setting
  | instance_reflection_settings ',' instance_reflection_setting
  ;
instance_reflection_setting:
    automap_setting
  | USEGLOBALVALUES '=' on_off { use_global_values(script, $3); }
  | DISABLED '(' INSTANCE '=' handle ',' add_or_remove ')' { leave_out(script, $5, $7); }
  ;
add_or_remove: ADD { $$ = true; } | REMOVE { $$ = false; } ;

/* --- lists and what can be worked out again -------------------------------------------------- */

command:
    LIST ';' { list_all(); }
  | LIST listed_kind ';' { list_data($2, nullptr); }
  | LIST listed_kind handle ';' { list_data($2, $3.c_str()); }
  | LIST listed_kind '(' handle ')' ';' { list_data($2, $4.c_str()); }
  | LIST listed_to_file ';' { list_data($2, nullptr); }
  | LIST listed_to_file file_name ';' { list_data($2, $3.c_str()); }
  | LIST listed_to_file '(' file_name ')' ';' { list_data($2, $4.c_str()); }
  | FLUSH '(' flushed ')' ';'
  ;

listed_kind:
    OBJECT | INSTANCE | TEXTURE | LIGHT | COLOURS | GROUP | NAMES | SURFACE | VARIABLES | CAMERA
  | OUTPUTDRIVER | USERDATA
  ;
listed_to_file: CHILDREN | MATRICES | INDEXEDPOLYGONS | CAD3DOBJECTS ;

flushed:
    flushed_of_all { flush($1); }
  | AUTOREFLECTMAPS ',' INSTANCE '=' handle { flush($1, $5.c_str()); }
  | IMAGES ',' TEXTURE '=' handle { flush($1, $5.c_str()); }
  | MIPMAPS ',' TEXTURE '=' handle { flush($1, $5.c_str()); }
  | SHADOWMAPS ',' LIGHT '=' handle { flush($1, $5.c_str()); }
  | SHADOWMAPS ',' LIGHT '=' handle ',' SHADOWMAP '=' handle {
      flush($1, $5.c_str(), $9.c_str());
    }
  ;
flushed_of_all: AUTOREFLECTMAPS | IMAGES | MIPMAPS | POSTAGESTAMP | SHADOWMAPS | STRUCTURES ;
