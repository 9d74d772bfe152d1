/* Meshes of indexed polygons, in the layout with commas and in the plain one. */
%code {
#include "script/actions_meshes.h"
};
%nterm <integer> vector_channel mesh_channel;

primitive_item:
    INDEXEDPOLYGONS { begin_settings<MeshDraft>(script); } '(' mesh_header VERTICES mesh_arrays ')'
      ';' { end_mesh(script); }
  ;

/* --- what it will consist of ---------------------------------------------------------------- */

mesh_header:
    mesh_sizes mesh_normals mesh_colours mesh_textures mesh_utangents mesh_vtangents mesh_opacities
      mesh_index_offset mesh_shared mesh_smoothing mesh_clockwise mesh_box { begin_mesh(script); }
  ;
mesh_sizes:
    NUMPOLYGONS '=' count ',' NUMINDICES '=' count ',' NUMVERTICES '=' count ',' {
      counts(script) = {.polygons = $3, .indices = $7, .values = {$11}};
    }
  ;
mesh_normals: %empty | NUMNORMALS '=' count ',' { counts(script).values[kNormals] = $3; } ;
mesh_colours: %empty | NUMCOLORS '=' count ',' { counts(script).values[kColours] = $3; } ;
mesh_textures: %empty | NUMTEXTURES '=' count ',' { counts(script).values[kTextures] = $3; } ;
mesh_utangents: %empty | NUMUTANGENTS '=' count ',' { counts(script).values[kUTangents] = $3; } ;
mesh_vtangents: %empty | NUMVTANGENTS '=' count ',' { counts(script).values[kVTangents] = $3; } ;
mesh_opacities: %empty | NUMOPACITIES '=' count ',' { counts(script).values[kOpacities] = $3; } ;
mesh_index_offset: %empty | INDICEOFFSET '=' integer ',' { counts(script).index_offset = $3; } ;
mesh_shared: %empty | SHAREDINDICES '(' shared_channels ')' ',' ;
shared_channels: shared_channel | shared_channels ',' shared_channel ;
shared_channel: %empty | mesh_channel { counts(script).shared[$1] = true; } ;
mesh_smoothing: %empty | CALCNORMALS '(' smoothing_settings ')' ',' ;
smoothing_settings: smoothing_setting | smoothing_settings ',' smoothing_setting ;
smoothing_setting:
    ENABLED '=' on_off { mesh(script).smooth |= $3; }
  | ANGLE '=' nonnegative { mesh(script).crease_angle = $3; }
  ;
mesh_clockwise: %empty | CLOCKWISE '=' on_off ',' { counts(script).clockwise = $3; } ;
mesh_box: %empty | BOUNDINGBOX '=' '(' point ',' point ')' ',' { set_mesh_box(script, $4, $6); } ;

vector_channel:
    NORMALS { $$ = kNormals; }
  | COLOURS { $$ = kColours; }
  | UTANGENTS { $$ = kUTangents; }
  | VTANGENTS { $$ = kVTangents; }
  | OPACITIES { $$ = kOpacities; }
  ;
mesh_channel: vector_channel | TEXTURES { $$ = kTextures; } ;

mesh_arrays:
    '=' '(' mesh_values ')' ',' INDICES '=' '(' mesh_polygons ')' channels
  | plain_values INDICES plain_polygons plain_channels
  ;

/* --- the layout with commas ----------------------------------------------------------------- */

mesh_values: mesh_value | mesh_values ',' mesh_value ;
mesh_value: %empty | vertex { add_mesh_value(script, $1); } ;
texture_values: texture_value | texture_values ',' texture_value ;
texture_value:
    %empty
  | point { add_mesh_value(script, $1); }
  | pair { add_texture_pair(script, $1); }
  | number number { add_texture_pair(script, {$1, $2}); }
  ;

mesh_polygons: mesh_polygon | mesh_polygons ',' mesh_polygon ;
mesh_polygon:
    %empty
  | polygon_smoothing count ',' '(' corners ')' { end_mesh_polygon(script, $2); }
  ;
polygon_smoothing: %empty | SMOOTHING '=' '(' smoothing_groups ')' ',' ;
smoothing_groups: smoothing_group | smoothing_groups ',' smoothing_group ;
smoothing_group: count { add_smoothing_group(script, $1); } ;
corners: corner | corners ',' corner ;
corner: mesh_index | polygon_surface ;
mesh_index: integer { add_mesh_index(script, $1); } ;
polygon_surface:
    text { set_polygon_surface(script, $1); }
  | SURFACE '=' text { set_polygon_surface(script, $3); }
  ;

channels: %empty | channels ',' channel ;
channel:
    %empty
  | vector_channel { begin_channel(script, $1); } '=' '(' mesh_values ')' ',' channel_indices
  | TEXTURES { begin_channel(script, kTextures); } '=' '(' texture_values ')' ',' channel_indices
  ;
/* Listings write `indices = ( shared )`. */
channel_indices:
    SHAREDINDICES { share_indices(script); }
  | INDICES '=' '(' index_groups ')'
  | INDICES '=' '(' text ')' { if (!share_indices(script, $4)) YYABORT; }
  ;
index_groups: index_group | index_groups ',' index_group ;
index_group: %empty | '(' corners ')' { end_index_group(script); } ;

/* --- the plain layout ----------------------------------------------------------------------- */

plain_values: plain_value | plain_values plain_value ;
plain_value: vertex { add_mesh_value(script, $1); } ;
plain_textures: plain_texture | plain_textures plain_texture ;
plain_texture:
    pair { add_texture_pair(script, $1); }
  | number number { add_texture_pair(script, {$1, $2}); }
  ;

plain_polygons: plain_polygon | plain_polygons ',' plain_polygon ;
plain_polygon:
    %empty
  | count plain_indices { end_mesh_polygon(script, $1); }
  | count plain_indices polygon_surface { end_mesh_polygon(script, $1); }
  | SMOOTHING plain_smoothing_groups
  ;
plain_indices: mesh_index | plain_indices mesh_index ;
plain_smoothing_groups: smoothing_group | plain_smoothing_groups smoothing_group ;

plain_channels:
    plain_normals plain_colours plain_texture_channel plain_utangents plain_vtangents
      plain_opacities
  ;
plain_normals: %empty | NORMALS { begin_channel(script, kNormals); } plain_channel ;
plain_colours: %empty | COLOURS { begin_channel(script, kColours); } plain_channel ;
plain_texture_channel:
    %empty
  | TEXTURES { begin_channel(script, kTextures); } plain_textures INDICES plain_groups
  ;
plain_utangents: %empty | UTANGENTS { begin_channel(script, kUTangents); } plain_channel ;
plain_vtangents: %empty | VTANGENTS { begin_channel(script, kVTangents); } plain_channel ;
plain_opacities: %empty | OPACITIES { begin_channel(script, kOpacities); } plain_channel ;
plain_channel: plain_values INDICES plain_groups ;
plain_groups: %empty { share_indices(script); } | plain_group_list ;
plain_group_list: plain_group | plain_group_list ',' plain_group ;
plain_group: plain_indices { end_index_group(script); } ;
