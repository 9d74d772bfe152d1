// Renders with the z-buffer, from the host's call to the last row that its driver receives.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>

#include "shape.h"

namespace {

/// The rows of the picture as a host would keep them.
std::vector<QdColor> g_picture(static_cast<size_t>(kWidth) * kHeight);

// Row 2 starts at element 3840 of the picture. A constant line brings a single colour that stands
// for all its count pixels, so copying count colours from it would read too far. The picture has
// room for kWidth by kHeight, the resolution that set_up asks for.
QdShort take_row(QvRenderState *, const QvScanlineInfo *line) {
  QdColor *row = &g_picture[static_cast<size_t>(line->row) * kWidth];
  if (line->constant) {
    std::fill_n(row, line->count, *line->colour_line);
  } else {
    std::memcpy(row, line->colour_line, line->count * sizeof(QdColor));
  }
  return 0;
}

// Stands in for both the driver's start and its close, where this host has nothing to do.
QdShort no_work(QvRenderState *) {
  return 0;
}

// Lesser messages are dropped. The others go to stderr and stay out of the results on stdout.
void print_problem(const QvErrorReport *report) {
  if (report->severity >= 3) std::fprintf(stderr, "%s\n", report->message);
}

// Builds the whole scene anew. The library must be initialized first, and the object must be
// defined before the instance "shown" refers to it.
void set_up(const Quads &quads, QdToken shading) {
  Qv_Initialize(QUIVEX_HOME, nullptr);
  Qv_Set_Error_Handler(print_problem);
  define_shape(quads);
  Qv_Add_Instance(qk_instance, "shown", qk_object, "shape", CMDEND);
  Qv_Attach(qk_instance, "shown", qk_instance, "world", CMDEND);

  const QdVector from = {0, 0, kEyeDistance}, at = {0, 0, 0};
  // The window has the same shape as the picture: 1920 / 8 and 1080 / 4.5 are both 240 pixels to a
  // unit.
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

// The scene is made before the clock starts and rendered unchanged in each iteration. Qv_Reset
// clears it away, so that the next benchmark can begin with set_up again.
void render(benchmark::State &state, Quads (*make)(), QdToken shading) {
  set_up(make(), shading);
  for (auto _ : state) Qv_Render(CMDEND);
  Qv_Reset();
}

BENCHMARK_CAPTURE(render, mesh_flat, make_mesh, "flat")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, mesh_gouraud, make_mesh, "gouraud")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, mesh_smooth, make_mesh, "smooth")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, large_flat, make_large, "flat")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, large_gouraud, make_large, "gouraud")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(render, large_smooth, make_large, "smooth")->Unit(benchmark::kMillisecond);

}  // namespace

// Written out in place of BENCHMARK_MAIN, because the memory settings must be made before the
// first benchmark runs.
int main(int argc, char **argv) {
  // Memory that one picture has used stays with the process for the next, whoever renders it.
  mallopt(M_MMAP_THRESHOLD, 1 << 30);
  // mallopt takes an int, so this is the highest threshold that can be given.
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
