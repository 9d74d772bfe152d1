// The listing of every polygon on its way through the pipeline, for the output type `debug`.
#include "render/pass.h"

namespace qv {

/// The pass has a listing when the scene's debug value asks for one: on standard output, or at the
/// end of the file debug.log.
void Pipeline::open_dump() {
  constexpr float kToOutput = -999, kToFile = -888;
  const SceneOptions &opt = pass_.options;
  if (opt.display_mode != tok::DEBUG) return;
  if (opt.debug_selector == kToOutput) dump_ = stdout;
  if (opt.debug_selector == kToFile) {
    dump_file_.reset(std::fopen("debug.log", "a"));
    dump_ = dump_file_.get();
  }
}

void Pipeline::dump_projection(int vertices) const {
  std::fputs("Pipeline vertices in NDC coordinates:\n", dump_);
  for (int i = 0; i < vertices; ++i) {
    std::fprintf(dump_, "\t%d : (%g,%g)\n", i, ndc_[i].x, ndc_[i].y);
  }
  std::fputc('\n', dump_);
}

void Pipeline::dump(const char *title, const QvPipePoly &poly) const {
  FILE *const stream = dump_;
  if (!stream) return;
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
