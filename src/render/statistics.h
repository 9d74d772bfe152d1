// What a render pass has done, for Qv_Render.
#pragma once

#include <chrono>
#include <cstdint>

#include "quivex/render.h"

namespace qv {

class RenderPass;

class Stopwatch {
 public:
  void start() { start_ = end_ = Clock::now(); }
  void stop() { end_ = Clock::now(); }
  double seconds() const { return std::chrono::duration<double>(end_ - start_).count(); }

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point start_, end_;
};

struct PassStatistics {
  int polygons = 0, lines = 0, max_vertices = 0;
  int64_t shaded_samples = 0;
  Stopwatch clock;
  Stopwatch
      scan_clock;  ///< the work after the last polygon, which methods that work row by row tell
};

/// A pass begins: counters and clock start anew, and unless it is part of another pass, memory.
void start_statistics(PassStatistics &statistics, bool counts_memory);
/// Keeps the numbers of a pass that ends, for get_render_statistics. Its method is still there.
void record_statistics(RenderPass &pass);

}  // namespace qv
