// The scanline renderer, smooth and anti-aliased, on one thread and on all of the machine, and
// beside it the same polygons through the ray tracer POV-Ray on one thread, where it is installed.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "../examples/lend_threads.h"
#include "shape.h"

namespace {

// Times the same polygons in two renderers, with a plain surface, a picture or marble on them. For
// the library, scanline builds the scene in this process, give_look dresses the instance, and
// take_row receives the rows and drops them. For POV-Ray, write_scene puts the polygons into a
// file, povray_pigment describes the look, and povray runs the program and reads the time from its
// output. Camera, lamp and the placing of the picture are stated once for each side and must
// agree, or the two draw different images. The macros at the end register the pairs.
QdShort take_row(QvRenderState *, const QvScanlineInfo *line) {
  benchmark::DoNotOptimize(*line);
  return 0;
}

QdShort no_work(QvRenderState *) {
  return 0;
}

void print_problem(const QvErrorReport *report) {
  if (report->severity >= 3) std::fprintf(stderr, "%s\n", report->message);
}

// --- what the polygons look like -----------------------------------------------------------------

enum class Look { plain, image, marble };
// Twice the sphere's radius of 2.2, so that the picture just covers it.
constexpr float kImageWidth = 4.4f;  ///< of the picture that is thrown on the shape

// Both renderers read this one file, and each write_image replaces it.
std::string image_path() {
  return std::filesystem::temp_directory_path() / "quivex_benchmark.tga";
}

/// A TARGA picture of coloured waves.
void write_image() {
  constexpr int kSize = 512;
  std::FILE *file = std::fopen(image_path().c_str(), "wb");
  // An uncompressed picture of 24 bits a pixel. Sizes are stored low byte first: 512 is 0 and then
  // 2. With the low byte fixed at 0, kSize must be a multiple of 256.
  const unsigned char header[18] = {0, 0, 2, 0, 0,          0, 0,          0,  0,
                                    0, 0, 0, 0, kSize >> 8, 0, kSize >> 8, 24, 0};
  std::fwrite(header, 1, sizeof header, file);
  for (int y = 0; y < kSize; ++y) {
    for (int x = 0; x < kSize; ++x) {
      // Each wave gives one byte of the pixel, in TARGA's order of blue, green, red.
      for (const double wave : {x * 0.13, y * 0.07, (x + y) * 0.05}) {
        // The sine moves this between 0 and 254, so it fits a byte.
        std::fputc(static_cast<int>(127 * (1 + std::sin(wave))), file);
      }
    }
  }
  std::fclose(file);
}

// To be called when the instance "shown" exists, as the mapping and the surface are tied to it by
// name. A plain look leaves the instance as it is.
void give_look(Look look) {
  if (look == Look::plain) return;
  if (look == Look::image) {
    write_image();
    // The three points span the square from -2.2 to 2.2 in x and y at z = 0: its lower left corner
    // and the ends of its two sides.
    const QdVector corner = {-kImageWidth / 2, -kImageWidth / 2, 0};
    const QdVector right = {kImageWidth / 2, corner.y, 0}, up = {corner.x, kImageWidth / 2, 0};
    Qv_Texture("look", qk_image, qk_textureimage, qk_targa, image_path().c_str(), CMDEND);
    Qv_TxtrParam(qk_instance, "shown", qk_enabled, qk_on, CMDSEP, qk_origin, &corner, CMDSEP,
                 qk_upoint, &right, CMDSEP, qk_vpoint, &up, CMDSEP, qk_model, qk_orthographic,
                 CMDEND);
  } else {
    Qv_Texture("look", qk_procedural, qk_name, "marble", CMDEND);
  }
  // The way from picture to shape: the texture "look" becomes a layer of the surface "shown",
  // which is then linked to the instance of that name.
  Qv_Surface("shown", qk_texture, "layer", qk_texturelink, "look", CMDEND);
  Qv_Surfacelink(qk_surface, "shown", qk_instance, "shown", CMDEND);
}

std::string povray_pigment(Look look) {
  switch (look) {
    case Look::image:
      // POV-Ray lays an image on the square from 0 to 1. Moving it by -0.5 and then scaling it by
      // 4.4 gives -2.2 to 2.2, as in give_look. The other way round, the shift would be too small
      // to centre it.
      return "image_map { tga \"" + image_path() + "\" interpolate 2 } translate <-0.5, -0.5, 0> " +
             "scale " + std::to_string(kImageWidth);
    case Look::marble:
      return "marble turbulence 1 octaves 6 color_map { [0 rgb 0] [1 rgb 1] }";
    default:
      return "rgb 1";
  }
}

void scanline(benchmark::State &state, Quads (*make)(), Look look, bool threads) {
  Qv_Initialize(QUIVEX_HOME, nullptr);
  Qv_Set_Error_Handler(print_problem);
  define_shape(make());
  Qv_Add_Instance(qk_instance, "shown", qk_object, "shape", CMDEND);
  Qv_Attach(qk_instance, "shown", qk_instance, "world", CMDEND);

  give_look(look);
  const QdVector from = {0, 0, kEyeDistance}, at = {0, 0, 0};
  const QdFloat distance = kWindowDistance, window[] = {kWindowWidth, kWindowHeight};
  Qv_Camera("default", qk_lookfrom, &from, CMDSEP, qk_lookat, &at, CMDSEP, qk_focallength,
            &distance, CMDSEP, qk_window, window, CMDEND);
  Qv_Light("lamp", qk_shinefrom, &kLamp, CMDEND);
  const QdInt size[] = {kWidth, kHeight};
  Qv_Option(qk_resolution, size, CMDSEP, qk_antialias, qk_enabled, qk_on, CMDEND);
  Qv_Output_Driver("host", qk_userdefined, "host", qk_od_fn_initialize, no_work, qk_od_fn_close,
                   no_work, qk_od_fn_outputscanline, take_row, CMDEND);

  // Must come after Qv_Initialize and before the first render.
  if (threads) lend_threads();

  // Each render is handed the same structure, so the counters below tell of the last one.
  QvRenderStatistics statistics = {};
  for (auto _ : state) Qv_Render(qk_statistics, &statistics, CMDEND);
  state.counters["polygons"] = statistics.scanline_polygons;
  state.counters["megabytes"] = statistics.peak_memory / 1e6;
  Qv_Reset();
}

// --- POV-Ray -------------------------------------------------------------------------------------

void write_scene(const std::string &name, const Quads &quads, Look look) {
  std::FILE *file = std::fopen(name.c_str(), "w");
  // POV-Ray's z axis points the other way, so every z is negated, here and for the corners and
  // normals below. The eye at 8 thus goes to -8, and the window keeps its size and distance.
  std::fprintf(file,
               "camera { location <0, 0, %g> right x*%g up y*%g direction z*%g }\n"
               "light_source { <%g, %g, %g> rgb 1 shadowless }\nmesh {\n",
               -kEyeDistance, kWindowWidth, kWindowHeight, kWindowDistance, kLamp.x, kLamp.y,
               -kLamp.z);
  for (size_t i = 0; i < quads.size(); i += 4) {
    // Cuts each quadrilateral in two along a diagonal: corners 0, 1, 2 and then 0, 2, 3.
    for (const size_t third : {i + 2, i + 3}) {
      // Opens the triangle before its first corner, then turns into the comma before the other
      // two.
      const char *before = "smooth_triangle {";
      for (const size_t corner : {i, third - 1, third}) {
        const auto &[p, n] = quads[corner];
        std::fprintf(file, "%s <%g, %g, %g>, <%g, %g, %g>", before, p.x, p.y, -p.z, n.x, n.y, -n.z);
        before = ",";
      }
      std::fputs(" }\n", file);
    }
  }
  // The last brace closes the mesh that was opened with the lamp, so pigment and finish hold for
  // all triangles.
  std::fprintf(file,
               "pigment { %s } finish { ambient 0.3 diffuse 0.4 phong 0.7 phong_size 32 } }\n",
               povray_pigment(look).c_str());
  std::fclose(file);
}

// Counts user time of children that have ended and been waited for, so only differences between
// two calls tell something.
double child_seconds() {
  rusage usage;
  getrusage(RUSAGE_CHILDREN, &usage);
  return static_cast<double>(usage.ru_utime.tv_sec) +
         1e-6 * static_cast<double>(usage.ru_utime.tv_usec);
}

/// The time is what POV-Ray tells of tracing alone; "whole" is its whole run, with reading the
/// scene.
void povray(benchmark::State &state, Quads (*make)(), Look look) {
  if (std::system("command -v povray >/dev/null") != 0) {
    state.SkipWithError("povray is not installed");
    return;
  }
  const std::string scene = std::filesystem::temp_directory_path() / "quivex_benchmark.pov";
  if (look == Look::image) write_image();
  write_scene(scene, make(), look);
  // One thread, anti-aliased, with neither a picture file nor a window. The messages come on
  // stderr, which is led into the pipe to be read.
  const std::string command = "povray +I" + scene + " -F +W" + std::to_string(kWidth) + " +H" +
                              std::to_string(kHeight) + " -D +WT1 +A 2>&1";
  // Taken after the look for the program, whose shell would otherwise be counted.
  const double begin = child_seconds();
  for (auto _ : state) {
    std::FILE *output = popen(command.c_str(), "r");
    bool traced = false;
    double seconds = 0;
    for (char line[200]; std::fgets(line, sizeof line, output);) {
      const std::string_view text = line;
      // Other stages can report their threads in the same words, so the pattern is tried only once
      // the trace has been announced, and the first time found is kept.
      if (text.find("Trace Time:") != text.npos) traced = true;
      if (traced && seconds == 0) std::sscanf(line, " using 1 thread(s) with %lf", &seconds);
    }
    // Waits for the child, without which child_seconds would not include it.
    pclose(output);
    state.SetIterationTime(seconds);
  }
  state.counters["whole_ms"] =
      1000 * (child_seconds() - begin) / static_cast<double>(state.iterations());
  std::filesystem::remove(scene);
}

// Registers each case twice. Lent threads do work that the main thread's processor time does not
// show, so the second takes real time.
#define DRAWN(name, ...)                                                                \
  BENCHMARK_CAPTURE(scanline, name, __VA_ARGS__, false)->Unit(benchmark::kMillisecond); \
  BENCHMARK_CAPTURE(scanline, name##_threads, __VA_ARGS__, true)                        \
      ->Unit(benchmark::kMillisecond)                                                   \
      ->UseRealTime()
DRAWN(mesh, make_mesh, Look::plain);
DRAWN(mesh_image, make_mesh, Look::image);
DRAWN(mesh_marble, make_mesh, Look::marble);
DRAWN(large, make_large, Look::plain);
DRAWN(large_image, make_large, Look::image);

// The time is the one handed to SetIterationTime, not the clock around the loop.
#define TRACED(name, ...) \
  BENCHMARK_CAPTURE(povray, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseManualTime()
TRACED(mesh, make_mesh, Look::plain);
TRACED(mesh_image, make_mesh, Look::image);
TRACED(mesh_marble, make_mesh, Look::marble);
TRACED(large, make_large, Look::plain);
TRACED(large_image, make_large, Look::image);

}  // namespace

BENCHMARK_MAIN();
