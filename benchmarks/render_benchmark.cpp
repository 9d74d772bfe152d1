// Renders with the z-buffer, from the host's call to the last row that its driver receives.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>

#include "polygons.h"
#include "quivex/quivex.h"

namespace {

/// The rows of the picture as a host would keep them.
std::vector<QdColor> g_picture(static_cast<size_t>(kWidth) * kHeight);

QdShort take_row(QvRenderState *, const QvScanlineInfo *line) {
  QdColor *row = &g_picture[static_cast<size_t>(line->row) * kWidth];
  if (line->constant) {
    std::fill_n(row, line->count, *line->colour_line);
  } else {
    std::memcpy(row, line->colour_line, line->count * sizeof(QdColor));
  }
  return 0;
}

QdShort no_work(QvRenderState *) {
  return 0;
}

void print_problem(const QvErrorReport *report) {
  if (report->severity >= 3) std::fprintf(stderr, "%s\n", report->message);
}

void define_mesh() {
  const QdFloat radius = kMeshRadius;
  const QdInt steps = kMeshSteps;
  Qv_Primitive(qk_sphere, qk_radius, &radius, CMDSEP, qk_usubdiv, &steps, CMDSEP, qk_vsubdiv,
               &steps, CMDEND);
}

void define_large() {
  const Quads quads = make_large();
  for (size_t i = 0; i < quads.size(); i += 4) {
    Qv_Polygon_Begin(CMDEND);
    for (size_t corner = i; corner < i + 4; ++corner) {
      Qv_Polygon_Data(qk_normal, &quads[corner].normal, CMDEND);
      Qv_Polygon_Data(qk_vertex, &quads[corner].position, CMDEND);
    }
    Qv_Polygon_End(CMDEND);
  }
}

void set_up(void (*define)(), QdToken shading) {
  Qv_Initialize(QUIVEX_HOME, nullptr);
  Qv_Set_Error_Handler(print_problem);
  Qv_Object_Define("shape", CMDEND);
  define();
  Qv_Object_End(CMDEND);
  Qv_Add_Instance(qk_instance, "shown", qk_object, "shape", CMDEND);
  Qv_Attach(qk_instance, "shown", qk_instance, "world", CMDEND);

  const QdVector from = {0, 0, kEyeDistance}, at = {0, 0, 0};
  const QdFloat distance = kWindowDistance, window[] = {kWindowWidth, kWindowHeight};
  Qv_Camera("default", qk_lookfrom, &from, CMDSEP, qk_lookat, &at, CMDSEP, qk_focallength,
            &distance, CMDSEP, qk_window, window, CMDEND);
  Qv_Light("lamp", qk_shinefrom, &kLamp, CMDEND);

  const QdInt size[] = {kWidth, kHeight};
  Qv_Option(qk_renderlevel, qk_zbuffer, CMDSEP, qk_shading, shading, CMDSEP, qk_resolution, size,
            CMDEND);
  Qv_Output_Driver("host", qk_userdefined, "host", qk_od_fn_initialize, no_work, qk_od_fn_close,
                   no_work, qk_od_fn_outputscanline, take_row, CMDEND);
}

void render(benchmark::State &state, void (*define)(), QdToken shading) {
  set_up(define, shading);
  for (auto _ : state) Qv_Render(CMDEND);
  Qv_Reset();
}

BENCHMARK_CAPTURE(render, mesh_flat, define_mesh, "flat")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, mesh_gouraud, define_mesh, "gouraud")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, mesh_smooth, define_mesh, "smooth")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, large_flat, define_large, "flat")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, large_gouraud, define_large, "gouraud")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, large_smooth, define_large, "smooth")->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char **argv) {
  // Memory that one picture has used stays with the process for the next, whoever renders it.
  mallopt(M_MMAP_THRESHOLD, 1 << 30);
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
