#include "render/pipeline_dump.h"

#include "core/files.h"
#include "scene/scene.h"

namespace qv {

FILE *g_pipe_dump = nullptr;

namespace {
File g_log;
}

void open_pipe_dump() {
  constexpr float kToOutput = -999, kToFile = -888;
  const SceneOptions &opt = qv_current_scene->opt;
  if (opt.display_mode != tok::DEBUG) return;
  if (opt.debug_selector == kToOutput) g_pipe_dump = stdout;
  if (opt.debug_selector == kToFile) {
    g_log.reset(std::fopen("debug.log", "a"));
    g_pipe_dump = g_log.get();
  }
}

void close_pipe_dump() {
  g_pipe_dump = nullptr;
  g_log.reset();
}

void print_pipe_data(FILE *stream, const char *title, const QvPipePoly &poly) {
  std::fprintf(stream, "%s\t(Vertices)%s%s%s%s\n", title, poly.num_normals ? " (Normals)" : "",
               poly.num_colours ? " (Colours)" : "", poly.has_uv ? " (Texture)" : "",
               poly.has_tangents ? " (Tangent U) (Tangent V)" : "");
  const auto print_direction = [&](const char *name, const QvPoint &v) {
    std::fprintf(stream, " %s:(%.2g,%.2g,%.2g)", name, v.x, v.y, v.z);
  };
  for (int i = 0; i < poly.num_vertices; ++i) {
    const QvPoint &v = poly.vertices[i];
    std::fprintf(stream, "\tV:(%.2g,%.2g,%.2g,%.2g)", v.x, v.y, v.z, v.w);
    if (i < poly.num_normals) print_direction("N", poly.normals[i]);
    if (i < poly.num_colours) {
      const QvRgba &c = poly.colours[i];
      std::fprintf(stream, " C:(%.2g,%.2g,%.2g,%.2g)", c.r, c.g, c.b, c.a);
    }
    if (poly.has_uv)
      std::fprintf(stream, " T:(%.2g,%.2g)", poly.texcoords[i].x, poly.texcoords[i].y);
    if (poly.has_tangents) {
      print_direction("TU", poly.tangents_u[i]);
      print_direction("TV", poly.tangents_v[i]);
    }
    std::fputc('\n', stream);
  }
}

}  // namespace qv
