#include "core/held_reports.h"

#include <utility>

namespace qv {
namespace {

thread_local HeldReports *t_holder = nullptr;

struct FatalReportHeld {};

}  // namespace

void HeldReports::hold(const std::function<void()> &work) {
  HeldReports *const outer = std::exchange(t_holder, this);
  try {
    work();
  } catch (const FatalReportHeld &) {
  } catch (...) {
    failure_ = std::current_exception();
  }
  t_holder = outer;
}

void HeldReports::make() {
  // They stay in the list meanwhile, for the host may leave its handler by a jump.
  for (; !reports_.empty(); reports_.pop_front()) {
    const Report &held = reports_.front();
    report_arguments(held.severity, held.label, held.arguments);
  }
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
}

bool HeldReports::take(Severity severity, const char *label, std::span<const ReportArg> arguments) {
  if (!t_holder) return false;
  Report &held = t_holder->reports_.emplace_back(severity, label);
  for (const ReportArg &argument : arguments) {
    const bool is_text = argument.kind() == ReportArg::Kind::text;
    held.arguments.push_back(is_text ? held.texts.emplace_back(argument.text()) : argument);
  }
  if (severity == Severity::fatal) throw FatalReportHeld();
  return true;
}

}  // namespace qv
