/*
 * Turns the counters and clocks of a pass into one record that outlives it. start_statistics
 * clears both, record_statistics fills the record at the end of the pass, and
 * get_render_statistics copies it out. The record is shared by all passes, so each start wipes the
 * numbers of the pass before.
 */
#include "render/statistics.h"

#include <cmath>

#include "render/pass.h"
#include "render/render.h"

namespace qv {
namespace {

QvRenderStatistics g_statistics;

}  // namespace

void start_statistics(PassStatistics &statistics, bool counts_memory) {
  statistics = {};
  statistics.clock.start();
  statistics.scan_clock.start();
  g_statistics = {};
  if (!counts_memory) return;
  g_scene->memory.peak = g_scene->memory.current = 0;
}

void record_statistics(RenderPass &pass) {
  PassStatistics &statistics = pass.statistics;
  statistics.clock.stop();
  // Cleared first, so the scan times stay 0 for methods that don't report them.
  QvRenderStatistics &out = g_statistics = {};
  out.polygons = static_cast<float>(statistics.polygons);
  out.max_vertices = static_cast<float>(statistics.max_vertices);
  out.shaded_samples = static_cast<float>(statistics.shaded_samples);
  out.lines = static_cast<float>(statistics.lines);
  out.seconds_precise = static_cast<float>(statistics.clock.seconds());
  // Whole seconds, rounded down: 2.7 gives 2.
  out.seconds = std::floor(out.seconds_precise);
  const Code method = pass.options.render_level;
  if (method == tok::HIDDENRAS || method == tok::ZSCANLINE || method == tok::SHADOWMAP) {
    out.scan_seconds_precise = static_cast<float>(statistics.scan_clock.seconds());
    out.scan_seconds = std::floor(out.scan_seconds_precise);
  }
  // The method comes after the common numbers and may replace them, except for the peak memory,
  // which is set last.
  if (pass.method) pass.method->statistics(out);
  out.peak_memory = static_cast<float>(g_scene->memory.peak);
}

void get_render_statistics(QvRenderStatistics &out) {
  out = g_statistics;
}

}  // namespace qv
