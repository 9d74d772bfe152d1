/* Master objects: how they are defined. docs/host-shapes.md lists what their shapes take. */
#ifndef QUIVEX_GEOMETRY_H
#define QUIVEX_GEOMETRY_H

#include "quivex/core.h"

#ifdef __cplusplus
extern "C" {
#endif

/* One polygon of the display pipeline, as renderers and callbacks receive it. The arrays are
 * reused for the next polygon. */
typedef struct QvPipePoly {
  QdInt num_vertices;
  QdInt num_normals; /* 0, 1 or num_vertices */
  QdInt num_colours; /* 0, 1 or num_vertices */
  const QdVector *plane_normal;
  uint16_t closed;
  uint16_t texture_kinds; /* 0x40 two-dimensional, 0x80 solid textures */
  uint16_t has_uv, has_tangents;
  uint16_t polygon_selected, instance_selected;
  uint16_t is_hole;       /* a hole of the polygon sent before */
  QdInt hole_vertex_count; /* index entries of the holes that follow, with their markers */
  const char *surface_name;
  QvPoint *vertices;
  QvPoint *normals;
  QvRgba *colours;
  QvPoint *tangents_u, *tangents_v;
  QdVector *texcoords;
  uint8_t attribute_flags, single_value_flags;
} QvPipePoly;

/* What a polygon callback receives. */
typedef struct QvSendPolyRecord {
  void (*callback)(struct QvSendPolyRecord *record);
  intptr_t user1, user2, user3, user4;
  uint16_t status;
  QvPipePoly *polygon;
} QvSendPolyRecord;

typedef void (*QvPolygonCallback)(QvSendPolyRecord *record);

/* The arrays of a mesh, for the group qk_data of a qk_indexedpolygons primitive. A polygon is a run
 * of vertex indices; -999 in it stands before the corners of a hole. The other channels have an
 * index for each vertex index, negative where a polygon has no values, or share those of the
 * vertices. */
typedef struct QdIndexedPolygons {
  QdVector *vertices, *normals, *textures, *utangents, *vtangents;
  QdColor *colours, *opacities;
  QdInt *vertex_indices, *normal_indices, *colour_indices, *texture_indices;
  QdInt *opacity_indices, *utangent_indices, *vtangent_indices;
  QdInt *vertices_per_polygon;
  QdInt shared_mask; /* 1 normals, 2 colours, 4 textures, 8 and 16 u and v tangents, 32 opacities */
  QdInt num_polygons, num_indices;
  QdInt num_vertices, num_normals, num_colours, num_textures, num_utangents, num_vtangents;
  QdInt num_opacities;
  char **surface_names; /* null, or one per polygon: null or from Qv_Alloc_Memory */
} QdIndexedPolygons;
typedef QdIndexedPolygons QvIndexedPolygonsArrays;

/* A master object is defined between Qv_Object_Define(name, CMDEND) and Qv_Object_End(CMDEND), and
 * goes again when nothing was added to it. */
QUIVEX_API void Qv_Object_Define(const char *name, ...);
QUIVEX_API void Qv_Object_End(QdToken end, ...);
/* Qv_Add_Instance(qk_instance, "name", qk_object, "master", CMDEND) */
QUIVEX_API void Qv_Add_Instance(QdToken instance, ...);
/* Qv_Add_Empty_Node(qk_instance or qk_object, "name", CMDEND) */
QUIVEX_API void Qv_Add_Empty_Node(QdToken kind, ...);

/* A polygon datum by datum, in Qv_Polygon_Data: qk_vertex, qk_normal, qk_texture and qk_tangents
 * with pointers to their values, or qk_color with a colour model and one. Normals and colours apply
 * to the vertices after them. */
QUIVEX_API void Qv_Polygon_Begin(QdToken end, ...);
QUIVEX_API void Qv_Polygon_Data(QdToken kind, ...);
QUIVEX_API void Qv_Polygon_End(QdToken end, ...);

/* A whole primitive from its kind and groups of keywords with pointers to their values:
 * Qv_Primitive(qk_sphere, qk_radius, &radius, CMDSEP, qk_centervertex, &centre, CMDEND) */
QUIVEX_API void Qv_Primitive(QdToken kind, ...);

/* Looks into an object's primitive `number`, counted from 0: its kind, which is null for lines and
 * surface switches, and then
 *
 *   qk_boundingbox, &minimum, &maximum
 *   qk_sendpolydata, qk_cbptr, callback, qk_param1, &number, qk_param2, &number
 *   qk_indexedpolygons, and of a mesh
 *     qk_numpolygons, &count, qk_flags, &bytes, qk_verticesperpoly, &shorts,
 *     qk_selectedpolygonslist, &bytes, qk_surfacelink, &names,
 *     qk_vertex, &count, &vectors, &indices,
 *     qk_normal or another channel, &count, &vectors, &indices, &shared
 *
 * The arrays are the mesh's own. Only the surface names are copies: free each of them and their
 * array with Qv_Free_Memory. The polygons reach the callback with its two numbers as user1 and
 * user2. */
QUIVEX_API void Qv_Inquire_Primitive(QdToken object, const char *name, QdInt number, QdToken *kind,
                                     ...);

/* A primitive that the host generates whenever it is needed:
 *
 *   QdInt user1 = 7, user2 = 0;
 *   Qv_Primitive(qk_userdefined, callback, &user1, &user2, CMDEND)
 *
 * The two numbers have 32 bits: a pointer does not fit. Let one be the place in a table of the
 * host's own, or have the callback put a pointer into its request when QV_UDP_INIT comes first.
 *
 * The library calls the callback with one request after the other. Between QV_UDP_INIT and
 * QV_UDP_SHUTDOWN it asks for a polygon, then for its vertices, then for the next polygon. */

/* QvUdpRequest.code */
enum {
  QV_UDP_INIT = 0,
  QV_UDP_SHUTDOWN = 1,
  QV_UDP_DELETE = 2,     /* the primitive goes; no other request comes after this one */
  QV_UDP_PROCESSING = 3, /* what to compute before the polygons are drawn */
  QV_UDP_PROCESSED = 4,  /* the results of it */
  QV_UDP_BOX = 5,        /* optional: the bounding box */
  QV_UDP_POLYGON = 6,
  QV_UDP_VERTEX = 7
};
/* QvUdpRequest.status */
enum {
  QV_UDP_OK = 0,
  QV_UDP_FAILED = 1,
  QV_UDP_NO_MORE = 2,        /* polygons, or vertices of this one */
  QV_UDP_LAST_POLYGON = 3,   /* it follows, and no other */
  QV_UDP_LAST_VERTEX = 4,    /* here it is */
  QV_UDP_LAST_OF_CONTOUR = 5 /* here it is, and a hole of the same polygon follows */
};
/* QvUdpRequest.wanted */
enum {
  QV_UDP_WANTS_NORMAL = 0x01,
  QV_UDP_WANTS_TEXTURE = 0x02,
  QV_UDP_WANTS_COLOUR = 0x04,
  QV_UDP_WANTS_TANGENT_U = 0x08,
  QV_UDP_WANTS_TANGENT_V = 0x10,
  QV_UDP_WANTS_OPACITY = 0x20,
  QV_UDP_WANTS_PLANE_NORMAL = 0x40,
  QV_UDP_WANTS_SURFACE = 0x80
};
/* QvUdpRequest.present; directions are taken as they are, or normalised first */
enum {
  QV_UDP_HAS_NORMAL_TO_NORMALISE = 0x0001,
  QV_UDP_HAS_NORMAL = 0x0002,
  QV_UDP_HAS_TEXTURE = 0x0004,
  QV_UDP_HAS_COLOUR = 0x0008, /* of the polygon or the vertex, as the opacity */
  QV_UDP_HAS_TANGENT_U_TO_NORMALISE = 0x0010,
  QV_UDP_HAS_TANGENT_V_TO_NORMALISE = 0x0020,
  QV_UDP_HAS_TANGENT_U = 0x0040,
  QV_UDP_HAS_TANGENT_V = 0x0080,
  QV_UDP_HAS_OPACITY = 0x0100,
  QV_UDP_HAS_PLANE_NORMAL_TO_NORMALISE = 0x0200,
  QV_UDP_HAS_PLANE_NORMAL = 0x0400,
  QV_UDP_HAS_SURFACE = 0x0800,
  QV_UDP_HAS_BOX = 0x1000
};
/* QvUdpRequest.processing */
enum { QV_UDP_WELD_VERTICES = 0x01, QV_UDP_SMOOTH_NORMALS = 0x02, QV_UDP_WELD_NORMALS = 0x04 };

typedef struct QvUdpRequest {
  uint16_t code, wanted;
  intptr_t user1, user2; /* the host may change them; they come back with the next request */

  /* The host's answer. The library reads what `present` names before it calls again. */
  uint16_t status, present;
  const QdVector *box_minimum, *box_maximum;
  const QdVector *plane_normal;
  const QdColor *polygon_colour;
  const float *polygon_opacity;
  const char *surface_name;
  const QdVector *vertex; /* always needed with a vertex */
  const QdVector *normal;
  const float *texture; /* u and v */
  const QdColor *colour;
  const QdVector *tangent_u, *tangent_v;
  const float *opacity;

  /* The answer to QV_UDP_PROCESSING. */
  uint16_t processing;
  float angle; /* up to which neighbours are smooth, 0 to 180 degrees */
  float vertex_tolerance, normal_tolerance;

  /* What QV_UDP_PROCESSED brings, null for what was not computed. Indices count from 1, one per
   * corner, with -999 before each hole. A host keeps an array by clearing its pointer here, and
   * frees it with Qv_Free_Memory. */
  uint16_t *polygon_sizes;
  QdVector *vertices;
  QdInt *vertex_indices;
  QdVector *normals;
  QdInt *normal_indices;
} QvUdpRequest;

typedef void (*QvUdpCallback)(QvUdpRequest *request);

/* Allocates the arrays of a mesh, for the host to fill: 0 for success, else 1. `end` is CMDEND. */
QUIVEX_API QdInt Qv_Alloc_IndexedPolygons(QdIndexedPolygons *mesh, QdInt polygons, QdInt indices,
                                          QdInt vertices, QdInt normals, QdInt colours,
                                          QdInt textures, QdInt utangents, QdInt vtangents,
                                          QdInt opacities, QdInt shared_mask, QdInt surface_names,
                                          QdToken end);
/* Frees them, with the names, but not the record. */
QUIVEX_API void Qv_Free_IndexedPolygons(QdIndexedPolygons *mesh, QdToken end);

/* Changes the mesh that is an object's primitive `number`, counted from 0. Answers the result of
 * the last operation: a number of polygons, normals or coordinates, and below 0 when it was
 * interrupted or none ran. -2 after qk_combine also says that nothing is left of the mesh.
 *
 *   qk_calcnormals, qk_angle, &degrees      qk_calcnormals, qk_bitmasks, uint32_t per polygon
 *   qk_combine, qk_all or a channel, &tolerance
 *   qk_copysubset, "object", flags          qk_deletesubset, flags
 *   qk_surfacelink, "surface", flags        qk_clearallsurfaces
 *   qk_flipallnormals                       qk_flipnormalsinward, qk_flipnormalsoutward
 *   qk_unifyorientation                     qk_removedblsided, &tolerance
 *
 * Flags are one byte per polygon. qk_deletesubset leaves them inverted unless all were set. */
QUIVEX_API QdInt Qv_Manipulate_IndexedPolygons(const char *object, QdInt number, ...);
/* The unit normal of a polygon of 1-based vertex indices; 0 when it has no area. */
QUIVEX_API QdInt Qv_Make_Indexed_Normal(const QdVector *vertices, const QdInt *indices,
                                        QdShort count, QdVector *normal);

#ifdef __cplusplus
}
#endif

#endif
