// What a render pass has done, for Qv_Render.
#pragma once

namespace qv {

/// A pass begins: counters, memory and clock start anew.
void reset_statistics();
/// The work after the last polygon, which methods that work row by row tell apart.
void start_scan_clock();
void stop_scan_clock();
/// Keeps the numbers of a pass that ends. Its method is still there.
void record_statistics();

}  // namespace qv
