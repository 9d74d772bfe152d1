// The library's life cycle and the entry guard of the exported commands.
#pragma once

#include <cstddef>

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

/// Stands on the stack while something is rendered, so that commands of the host's callbacks are
/// known. A host may leave a callback by a jump, which runs no destructor. Its next commands are
/// then called from about where it had called for the render, not from below this object: `room`
/// keeps the two apart.
class RunningRender {
 public:
  [[gnu::noinline]] RunningRender();
  ~RunningRender();
  RunningRender(const RunningRender &) = delete;

 private:
  const bool outermost_;
  [[maybe_unused]] std::byte room_[size_t{16} << 10];
};

/// True while something is rendered, also within the host's callbacks.
bool is_rendering();
/// Ends what is left of a render that the host has jumped out of.
void end_abandoned_render();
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
/// Clears the marks of a tear-down. A host may leave it for good, out of its error handler.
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
