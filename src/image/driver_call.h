// Calling an output driver's callbacks.
#pragma once

#include "core/library.h"
#include "core/report.h"
#include "scene/output_driver.h"

namespace qv {

/// A report with the caller's name, the driver's description and its handle name.
using DriverLabel = ReportLabel<const char *, const char *, const char *>;

inline void report_driver(Severity severity, DriverLabel label, const char *caller,
                          const OutputDriver &driver) {
  report(severity, label, caller, driver.record.description, driver.name.c_str());
}

/// Calls a callback with its driver as the current one. True also when the driver has none.
template <class Callback, class... Args>
bool call_driver(OutputDriver &driver, Callback callback, Args... args) {
  if (!callback) return true;
  g_render_state.current_driver = &driver.record;
  return callback(&g_render_state, args...) == 0;
}

}  // namespace qv
