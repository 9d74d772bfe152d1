/* Meshes of indexed polygons, in the layout with commas and in the plain one. */
%code {
#include "script/actions_geometry.h"
};
%nterm <point> vertex;

primitive_item: mesh ;

mesh:
    INDEXEDPOLYGONS '(' NUMPOLYGONS '=' count ',' NUMINDICES '=' count ',' NUMVERTICES '=' count
      ',' mesh_normals mesh_colours mesh_textures mesh_utangents mesh_vtangents mesh_opacities
      mesh_index_offset mesh_shared mesh_smoothing mesh_clockwise mesh_start mesh_box VERTICES
      mesh_arrays ')' ';'
  ;

mesh_start: %empty ;
mesh_normals: %empty | NUMNORMALS '=' count ',' ;
mesh_colours: %empty | NUMCOLORS '=' count ',' ;
mesh_textures: %empty | NUMTEXTURES '=' count ',' ;
mesh_utangents: %empty | NUMUTANGENTS '=' count ',' ;
mesh_vtangents: %empty | NUMVTANGENTS '=' count ',' ;
mesh_opacities: %empty | NUMOPACITIES '=' count ',' ;
mesh_index_offset: %empty | INDICEOFFSET '=' integer ',' ;
mesh_shared: %empty | SHAREDINDICES '(' shared_channels ')' ',' ;
shared_channels: shared_channel | shared_channels ',' shared_channel ;
shared_channel: %empty | mesh_channel ;
mesh_channel: NORMALS | COLOURS | TEXTURES | UTANGENTS | VTANGENTS | OPACITIES ;
mesh_smoothing: %empty | CALCNORMALS '(' smoothing_settings ')' ',' ;
smoothing_settings: smoothing_setting | smoothing_settings ',' smoothing_setting ;
smoothing_setting: ENABLED '=' on_off | ANGLE '=' nonnegative ;
mesh_clockwise: %empty | CLOCKWISE '=' on_off ',' ;
mesh_box: %empty | BOUNDINGBOX '=' '(' point ',' point ')' ',' ;
vertex: point | three_numbers | VERTEX '=' point { $$ = $3; } | VERTEX three_numbers { $$ = $2; } ;
optional_vertex: %empty | vertex ;
/* Between 0 and 1, but with three numbers as they are. */
texture_point: %empty | pair | point | number number ;
vertex_list: optional_vertex | vertex_list ',' optional_vertex ;
vertices: vertex | vertices vertex ;
texture_list: texture_point | texture_list ',' texture_point ;
texture_points: number number | texture_points number number | pair | texture_points pair ;
mesh_arrays:
    '=' '(' vertex_list ')' ',' INDICES '=' '(' polygons ')' channels
  | vertices INDICES plain_polygons plain_normals plain_colours plain_textures plain_utangents
      plain_vtangents plain_opacities
  ;

polygons: mesh_polygon | polygons ',' mesh_polygon ;
mesh_polygon: %empty | polygon_smoothing count ',' '(' indices ')' ;
polygon_smoothing: %empty | SMOOTHING '=' '(' smoothing_groups ')' ',' ;
smoothing_groups: count | smoothing_groups ',' count ;
indices: index | indices ',' index ;
/* Names of surfaces are not cut here: the library's own are longer than a host's can be. */
index: number | text | SURFACE '=' text ;
channels: %empty | channels ',' channel ;
channel:
    %empty
  | NORMALS '=' '(' vertex_list ')' ',' channel_indices
  | COLOURS '=' '(' vertex_list ')' ',' channel_indices
  | UTANGENTS '=' '(' vertex_list ')' ',' channel_indices
  | VTANGENTS '=' '(' vertex_list ')' ',' channel_indices
  | OPACITIES '=' '(' vertex_list ')' ',' channel_indices
  | TEXTURES '=' '(' texture_list ')' ',' channel_indices
  ;

/* The name is `shared`: listings write it for channels that use the vertices' indices. */
channel_indices:
    SHAREDINDICES
  | INDICES '=' '(' index_groups ')'
  | INDICES '=' '(' text ')'
  ;

index_groups: index_group | index_groups ',' index_group ;
index_group: %empty | '(' indices ')' ;
plain_polygons: plain_polygon | plain_polygons ',' plain_polygon ;
plain_polygon:
    %empty
  | count plain_indices
  | count plain_indices handle
  | count plain_indices SURFACE '=' handle
  | SMOOTHING plain_smoothing_groups
  ;

plain_indices: number | plain_indices number ;
plain_smoothing_groups: count | plain_smoothing_groups count ;
plain_groups: %empty | plain_group_list ;
plain_group_list: plain_indices | plain_group_list ',' plain_indices ;
plain_normals: %empty | NORMALS vertices INDICES plain_groups ;
plain_colours: %empty | COLOURS vertices INDICES plain_groups ;
plain_textures: %empty | TEXTURES texture_points INDICES plain_groups ;
plain_utangents: %empty | UTANGENTS vertices INDICES plain_groups ;
plain_vtangents: %empty | VTANGENTS vertices INDICES plain_groups ;
plain_opacities: %empty | OPACITIES vertices INDICES plain_groups ;
