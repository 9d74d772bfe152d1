/* Master objects: their definition and their primitives. */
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
QUIVEX_API void Qv_Inquire_Primitive(const char *object, QdInt number, ...);

#ifdef __cplusplus
}
#endif

#endif
