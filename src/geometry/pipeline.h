// The display pipeline as primitives see it. A primitive's renderer fills the shared arrays with
// one polygon after the other and hands each to render_polygon:
//
//   PipeArrays &arrays = pipe_reserve(4);
//   arrays.vertices[0] = ...;
//   QvPipePoly poly = init_pipe_poly(4);
//   render_polygon(poly);
#pragma once

#include "core/memory.h"
#include "quivex/geometry.h"
#include "scene/hierarchy.h"

namespace qv {

struct QvIndexedPolygonsData;

/// One element per vertex. They only grow, and growing loses their contents.
struct PipeArrays {
  vec<QvPoint> vertices;
  vec<QvPoint> normals;
  vec<QvRgba> colours;
  vec<QdVector> texcoords;
  vec<QvPoint> tangents_u, tangents_v;

  void reserve(int count) {
    if (vertices.size() < static_cast<size_t>(count)) grow(count);
  }
  /// Points a polygon at the arrays.
  void attach(QvPipePoly &poly) {
    poly.vertices = vertices.data();
    poly.normals = normals.data();
    poly.colours = colours.data();
    poly.texcoords = texcoords.data();
    poly.tangents_u = tangents_u.data();
    poly.tangents_v = tangents_v.data();
  }

 private:
  void grow(int count);
};

/// What the pass and the current surface want from a primitive.
struct PipeWants {
  bool vertex_attributes = false;  ///< normals and colours
  bool uv = false;
  bool tangents = false;
  QvRgba colour = {1, 1, 1, 1};  ///< of the surface in force
};

extern PipeArrays g_pipe;
extern PipeWants g_pipe_wants;

/// Makes room for a polygon of that many vertices in all arrays.
PipeArrays &pipe_reserve(int vertices);

/// A closed polygon of the arrays' first vertices, with no normals, colours or texture yet.
QvPipePoly init_pipe_poly(int vertices);

/// Sends a polygon on its way. False when it was dropped: culled, clipped away or seen edge-on.
/// What it points at is read only.
bool render_polygon(QvPipePoly &poly);

/// Lets the render method draw a whole mesh at once. False: its polygons are to be sent one by one.
bool render_whole_mesh(const QvIndexedPolygonsData &mesh);

/// Makes a surface current for the polygons that follow. During a delivery the wishes for texture
/// coordinates and tangents stay those of the receiver.
void setup_surface_for_render(Surface_Type &surface);
/// The current surface; null for none.
Surface_Type *current_surface();
/// Ends the use of a surface where none is rendered any more: `surface` was current before.
void restore_current_surface(Surface_Type *surface);

/// The surface that the current instance supplies, for polygons that inherit it.
Surface_Type *inherited_surface();

/// True when the pass draws nothing but the picked polygons of meshes.
bool draws_picked_polygons();

/// The name of the instance being rendered, for reports.
const char *current_instance_name();

/// A primitive's polygons go to a callback instead of being drawn.
void Send_Primitive_PolyData_To_Host(QvPrimitiveEntry &primitive, QvPolygonCallback callback,
                                     const intptr_t (&user)[4], bool texture_coordinates,
                                     bool tangents);
/// True while they do. At most one delivery runs, and none inside a render.
bool Start_SendPolyDataDirectlyToHost(QvPolygonCallback callback, const intptr_t (&user)[4],
                                      bool texture_coordinates, bool tangents);
void End_SendPolyDataDirectlyToHost();
QvSendPolyRecord *active_delivery();
/// The last stage of the pipeline during a delivery, in place of those that transform and draw.
void send_polygon_to_host(QvPipePoly &poly);
/// True while a render pass is under way.
bool is_pipeline_open();

}  // namespace qv
