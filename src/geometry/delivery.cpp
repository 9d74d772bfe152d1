// A primitive's polygons go to a callback: its renderer runs as for a picture, but the pipeline
// ends at the callback.
#include <optional>

#include "geometry/pipeline.h"
#include "scene/scene.h"

namespace qv {

namespace {

struct Delivery {
  QvSendPolyRecord record;
  PipeWants saved_wants;
  Surface_Type *saved_surface;
  bool saved_fast_wireframe;
};
std::optional<Delivery> g_delivery;

}  // namespace

QvSendPolyRecord *active_delivery() {
  return g_delivery ? &g_delivery->record : nullptr;
}

bool Start_SendPolyDataDirectlyToHost(QvPolygonCallback callback, const intptr_t (&user)[4],
                                      bool texture_coordinates, bool tangents) {
  if (g_delivery || is_pipeline_open()) return false;
  // Meshes take a short cut to the lines of a fast wireframe, which would bypass the callback.
  bool &fast_wireframe = qv_current_scene->opt.fast_wireframe;
  g_delivery = {{callback, user[0], user[1], user[2], user[3], 0, nullptr},
                g_pipe_wants,
                current_surface(),
                std::exchange(fast_wireframe, false)};
  g_pipe_wants.vertex_attributes = true;
  g_pipe_wants.uv = texture_coordinates;
  g_pipe_wants.tangents = tangents;
  return true;
}

void End_SendPolyDataDirectlyToHost() {
  if (!g_delivery) return;
  qv_current_scene->opt.fast_wireframe = g_delivery->saved_fast_wireframe;
  g_pipe_wants = g_delivery->saved_wants;
  restore_current_surface(g_delivery->saved_surface);
  g_delivery.reset();
}

void send_polygon_to_host(QvPipePoly &poly) {
  QvSendPolyRecord *const record = active_delivery();
  if (!record || !record->callback) return;
  record->polygon = &poly;
  record->status = 0;
  record->callback(record);
}

void Send_Primitive_PolyData_To_Host(QvPrimitiveEntry &primitive, QvPolygonCallback callback,
                                     const intptr_t (&user)[4], bool texture_coordinates,
                                     bool tangents) {
  if (!callback ||
      !Start_SendPolyDataDirectlyToHost(callback, user, texture_coordinates, tangents)) {
    return;
  }
  // A callback may leave by an exception.
  struct End {
    ~End() { End_SendPolyDataDirectlyToHost(); }
  } end;
  primitive.render();
}

}  // namespace qv
