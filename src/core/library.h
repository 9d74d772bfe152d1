// The library's life cycle and the entry guard of the exported commands.
#pragma once

#include "core/report.h"
#include "core/work.h"
#include "quivex/core.h"

namespace qv {

inline constexpr char kVersionText[] = "Quivex 2.4, 25 December 2026";

extern bool g_initialised;
extern bool g_initialising;
/// Set while a render is torn down: nothing does its normal finishing work then.
extern bool g_abort_in_progress;
extern QvRenderState g_render_state;

/// The guard of most exported commands: the library runs, no object definition is open, and the
/// last error is cleared. Exported commands only: library code calls what stands behind them.
void api_entry_check(const char *caller);

/// The guard of the commands that may run inside an object definition.
void api_definition_entry_check(const char *caller);

void check_lib_initialized(const char *caller);

/// Reports that a command cannot be used now. Answers true.
bool refuse(ReportLabel<const char *> label, const char *caller);
/// For commands that would take from a render what it works with: true after a report.
bool refused_during_render(const char *caller);

/// Makes the library's own error, confirmation and interrupt handlers current.
void reset_handlers();

/// Tears down all that is under way.
void abort_renderer();
/// Marks a tear-down while it exists.
struct AbortMark {
  AbortMark();
  ~AbortMark();
  AbortMark(const AbortMark &) = delete;
};
/// For the time after a fatal report, which never returns to what was under way, not even to a
/// tear-down.
void forget_abort();
[[noreturn]] void abort_program();

/// Polls the host's interrupt callback with progress values; true when it answers to abort.
bool check_user_interrupt(int32_t a, int32_t b);

/// The same without progress, but an answer to abort is a fatal report.
void poll_user_abort(const char *caller);

/// Tells the host's interrupt callback that work begins (1) or has ended (2).
void notify_user_interrupt(int32_t reason, int32_t a, int32_t b);

/// One key press on the console, without echo; -1 when there is no console.
int read_key();
void press_any_key();

/// The confirmation callback, null when the host has removed it.
QvUserConfirmHandler user_confirmation_handler();

}  // namespace qv
