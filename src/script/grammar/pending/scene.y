/* Commands on the scene: its nodes, their hierarchy, transforms and attributes, and copies, names and
 * lists of all entities. */
%code {
#include "script/actions_scene.h"
};
%nterm <text> handle_or_all axes_owner edited_instance;
%nterm <word> member_kind copied_kind entity_kind matrix_kind transformed_kind vector_transform;
%nterm <word> axis_rotation line_transform light_part listed_kind;

command:
    ADD INSTANCE '(' handle ',' handle ')' ';'
  | ADD INSTANCE '(' INSTANCE '=' handle ',' OBJECT '=' handle ')' ';'
  | NULLNODE '(' INSTANCE '=' handle ')' ';'
  | NULLNODE '(' OBJECT '=' handle ')' ';'
  | ADD TO GROUP handle '(' group_members ')' ';'
  | REMOVE GROUP ENTRY '(' member_kind '=' handle ')' ';'
  | ATTACH '(' CHILDINSTANCE '=' handle ',' PARENTINSTANCE '=' handle ')' ';'
  | ATTACH '(' CHILDINSTANCE '=' handle ',' PARENTOBJECT '=' handle ')' ';'
  | ATTACH '(' CHILDINSTANCE '=' handle ')' ';'
  | REATTACH '(' CHILDINSTANCE '=' handle ',' PARENTINSTANCE '=' handle ')' ';'
  | REATTACH '(' CHILDINSTANCE '=' handle ',' PARENTOBJECT '=' handle ')' ';'
  | DETACH '(' INSTANCE '=' handle ')' ';'
  | ATTACH '(' LIGHT '=' handle ',' PARENTINSTANCE '=' handle ')' ';'
  | DETACH '(' LIGHT '=' handle ')' ';'
  | ATTACH '(' CAMERA '=' handle ',' PARENTINSTANCE '=' handle ')' ';'
  | DETACH '(' CAMERA '=' handle ')' ';'
  | COPY '(' copied_kind ',' handle ',' handle ')' ';'
  | COPY '(' CAMERA ',' handle ',' handle ')' ';'
  | COPY '(' CHILDREN ',' handle ',' handle ')' ';'
  | COPY '(' COLOUR ',' colour_name ',' colour_name ')' ';'
  | REMOVE '(' entity_kind '=' handle ')' ';'
  | RENAME '(' entity_kind ',' handle ',' handle ')' ';'
  | SURFACELINK '(' node_kind '=' handle ',' SURFACE '=' handle ')' ';'
  | MATRIX '(' matrix_kind '=' handle ',' matrix ')' ';'
  | vector_transform '(' transformed_kind '=' handle_or_all ',' point ')' ';'
  | axis_rotation '(' transformed_kind '=' handle_or_all ',' axis ',' number ')' ';'
  | line_transform '(' transformed_kind '=' handle_or_all ',' number ',' point ',' point ')' ';'
  | LOCALAXES '(' node_kind '=' axes_owner axes_settings ')' ';'
  | BOUNDINGBOX '(' OBJECT '=' handle ',' point ',' point ')' ';'
  | DIMEN '(' node_kind '=' handle ')' ';'
  | INSTANCE edited_instance '(' instance_settings ')' ';'
  | LIST ';'
  | LIST listed_kind ';'
  | LIST listed_kind handle ';'
  | LIST listed_kind '(' handle ')' ';'
  | FLUSH '(' flushed ')' ';'
  ;

handle_or_all: handle | ALL { $$ = script.scanner().keep("all"); } ;
axes_owner: handle ;
edited_instance: handle ;
group_members: group_member | group_members ',' group_member ;
group_member: %empty | member_kind '=' handle ;
member_kind: OBJECT | INSTANCE | LIGHT ;
copied_kind: INSTANCE | LIGHT | SURFACE | TEXTURE ;
entity_kind: CAMERA | INSTANCE | GROUP | LIGHT | OBJECT | SURFACE | TEXTURE | OUTPUTDRIVER ;
matrix_kind: OBJECT | INSTANCE | TEXTURE | LIGHT ;
transformed_kind: matrix_kind | GROUP ;
vector_transform: TRANSLATE | PTRANSLATE | SCALE | PSCALE ;
axis_rotation: ROTATE | PROTATE ;
line_transform: ROTATE3D | PROTATE3D | SHEAR | PSHEAR ;
axes_settings: %empty | axes_settings ',' axes_setting ;
axes_setting:
    %empty
  | MATRIX '=' matrix
  | SCALE '=' number
  | AXESVALID '=' on_off
  | ORIGINVALID '=' on_off
  | GLOBALAXESALIGNED '=' on_off
  ;

instance_settings: instance_setting | instance_settings ',' instance_setting ;
instance_setting:
    %empty
  | CASTSSHADOWS '=' on_off
  | SHADOWED '=' on_off
  | HIDDEN '=' on_off
  | INHERITHIDDENFLAG '=' on_off
  | CULLINGOVERRIDE '=' culling_override
  | LIGHTOVERRIDE handle '(' light_part '=' on_off ')'
  | AUTOCUBENVMAP '(' instance_cube_settings ')'
  | AUTOREFLECTMAP '(' instance_reflection_settings ')'
  ;

light_part: ILLUMINATION | DIFFUSE_COMP | SPECULAR_COMP ;
instance_cube_settings: instance_cube_setting | instance_cube_settings ',' instance_cube_setting ;
instance_cube_setting: instance_reflection_setting | ORIGINOFFSET '=' point ;
instance_reflection_settings:
    instance_reflection_setting
  | instance_reflection_settings ',' instance_reflection_setting
  ;

instance_reflection_setting:
    automap_setting
  | USEGLOBALVALUES '=' on_off
  | DISABLED '(' INSTANCE '=' handle ',' add_or_remove ')'
  ;

add_or_remove: ADD | REMOVE ;
listed_kind:
    OBJECT | INSTANCE | TEXTURE | LIGHT | COLOURS | GROUP | CHILDREN | NAMES | SURFACE | VARIABLES
  | CAD3DOBJECTS | MATRICES | CAMERA | OUTPUTDRIVER | USERDATA | INDEXEDPOLYGONS
  ;

flushed:
    AUTOREFLECTMAPS
  | AUTOREFLECTMAPS ',' INSTANCE '=' handle
  | IMAGES
  | IMAGES ',' TEXTURE '=' handle
  | MIPMAPS
  | MIPMAPS ',' TEXTURE '=' handle
  | POSTAGESTAMP
  | SHADOWMAPS
  | SHADOWMAPS ',' LIGHT '=' handle
  | SHADOWMAPS ',' LIGHT '=' handle ',' SHADOWMAP '=' handle
  | STRUCTURES
  ;
