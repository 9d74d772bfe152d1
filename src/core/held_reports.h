// What other threads report while they work for the library. The host hears only from the thread
// that it has called a command on, so the reports wait for that one.
#pragma once

#include <exception>
#include <functional>
#include <list>
#include <string>
#include <vector>

#include "core/report.h"

namespace qv {

class HeldReports {
 public:
  /// Does work on this thread and holds what it reports. A fatal report ends the work.
  void hold(const std::function<void()> &work);
  /// Makes the reports that are held. What else ended the work is thrown.
  void make();

  /// Takes a report when this thread's are held.
  static bool take(Severity severity, const char *label, std::span<const ReportArg> arguments);

 private:
  struct Report {
    Severity severity;
    const char *label;
    std::vector<ReportArg> arguments;
    std::list<std::string> texts;  ///< that the arguments point at
  };
  std::list<Report> reports_;
  std::exception_ptr failure_;
};

}  // namespace qv
