#include "render/statistics.h"

#include <chrono>

#include "render/methods.h"
#include "render/render.h"
#include "scene/scene.h"

namespace qv {
namespace {

class Stopwatch {
 public:
  void start() { start_ = end_ = Clock::now(); }
  void stop() { end_ = Clock::now(); }
  double seconds() const { return std::chrono::duration<double>(end_ - start_).count(); }

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point start_, end_;
};

Stopwatch g_pass_clock, g_scan_clock;
QvRenderStatistics g_statistics;

}  // namespace

void reset_statistics() {
  g_statistics = {};
  g_pass_clock.start();
  g_scan_clock.start();
  qv_current_scene->memory.peak = qv_current_scene->memory.current = 0;
}

void start_scan_clock() {
  g_scan_clock.start();
}

void stop_scan_clock() {
  g_scan_clock.stop();
}

void record_statistics() {
  g_pass_clock.stop();
  QvRenderStatistics &out = g_statistics = {};
  out.polygons = static_cast<float>(g_pass.polygons);
  out.max_vertices = static_cast<float>(g_pass.max_vertices);
  out.shaded_samples = static_cast<float>(g_pass.shaded_samples);
  out.lines = static_cast<float>(g_pass.lines);
  out.seconds_precise = static_cast<float>(g_pass_clock.seconds());
  out.seconds = std::floor(out.seconds_precise);
  const Code method = g_pass.traits->code;
  if (method == tok::HIDDENRAS || method == tok::ZSCANLINE || method == tok::SHADOWMAP) {
    out.scan_seconds_precise = static_cast<float>(g_scan_clock.seconds());
    out.scan_seconds = std::floor(out.scan_seconds_precise);
  }
  if (g_pass.method) g_pass.method->statistics(out);
  out.peak_memory = static_cast<float>(qv_current_scene->memory.peak);
}

void get_render_statistics(QvRenderStatistics &out) {
  out = g_statistics;
}

}  // namespace qv
