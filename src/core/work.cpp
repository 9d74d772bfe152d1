#include "core/work.h"

#include <dlfcn.h>
#include <pthread.h>
#include <unwind.h>

#include <array>
#include <cstdint>
#include <utility>

#include "core/abortable.h"
#include "core/library.h"
#include "core/scene_state.h"
#include "core/script_hooks.h"

namespace qv {
namespace {

constexpr char kNoCommand[] = "Quivex";

const char *g_command = kNoCommand;

struct {
  StackPlace outermost = {nullptr, nullptr};  ///< no frame: there is no work
  pthread_t thread = {};
  std::array<const void *, 8> parts = {};  ///< frames of commands found to be called within it
  int abortables = 0;                      ///< that were under way before
  int holders = 0;                         ///< running commands that hold entities of the scene
  bool renders = false;
  bool reports_refusal = false;
} g_work;

bool is_own_thread() {
  return pthread_equal(g_work.thread, pthread_self());
}

/// False for the host's, unless it has linked the library into its program.
bool is_own_code(uintptr_t address) {
  Dl_info other = {}, own = {};
  dladdr(reinterpret_cast<const void *>(address), &other);
  dladdr(&g_work, &own);
  return other.dli_fbase == own.dli_fbase;
}

/// Looks for a function among those that have called this one. A stack that cannot be followed so
/// far counts as one that has it.
bool is_on_stack(const StackPlace &place) {
  struct Search {
    const StackPlace &place;
    uintptr_t code = 0;  ///< of the function before
    bool found = true;
  } search = {place};
  const auto visit = [](_Unwind_Context *caller, void *data) {
    auto &search = *static_cast<Search *>(data);
    const uintptr_t code = _Unwind_GetIP(caller);
    if (_Unwind_GetCFA(caller) <= reinterpret_cast<uintptr_t>(search.place.frame)) {
      search.code = code;
      return _URC_NO_REASON;
    }
    // The host may have called a function of its own from the same place since.
    search.found = code == reinterpret_cast<uintptr_t>(search.place.return_address) &&
                   is_own_code(search.code);
    return _URC_END_OF_STACK;
  };
  _Unwind_Backtrace(visit, &search);
  return search.found;
}

/// False when it is a part of other work.
bool begin_work(const StackPlace &place) {
  if (g_work.outermost.frame) return false;
  g_work = {.outermost = place, .thread = pthread_self(), .abortables = abortables()};
  return true;
}

bool begin_command(const StackPlace &place) {
  if (begin_work(place)) return true;
  // Looking costs microseconds, and callbacks may call commands for every vertex. From another
  // thread, only a command that must have the scene for itself looks.
  const void *&known =
      g_work.parts[reinterpret_cast<uintptr_t>(place.frame) / 16 % g_work.parts.size()];
  if (known == place.frame || !is_own_thread()) return false;
  end_abandoned_work(place);
  known = place.frame;
  return begin_work(place);
}

bool begin_render(const StackPlace &place) {
  end_abandoned_work();
  return begin_work(place);
}

}  // namespace

void end_abandoned_work(const StackPlace &place) {
  const StackPlace &outermost = g_work.outermost;
  if (!outermost.frame) return;
  if (is_own_thread() && place.frame < outermost.frame && is_on_stack(outermost)) return;
  const int kept = g_work.abortables;
  forget_work();
  if (current_scene_state()->script.parsing) script_hooks.drop_definition();
  const AbortMark mark;
  abort_abortables(kept);
  g_render_state.current_driver = nullptr;  // it may have stood on the stack
}

void forget_work() {
  g_work = {};
  g_command = kNoCommand;
}

RunningCommand::RunningCommand(const char *name, const StackPlace &place)
    : outermost_(begin_command(place)),
      outer_(std::exchange(g_command, name)),
      outer_holders_(g_work.holders++) {}

RunningCommand::~RunningCommand() {
  g_command = outer_;
  g_work.holders = outer_holders_;
  if (outermost_) g_work = {};
}

const char *running_command() {
  return g_command;
}

FreeCallbacks::FreeCallbacks() : holders_(g_work.holders--) {}

FreeCallbacks::~FreeCallbacks() {
  g_work.holders = holders_;
}

bool is_within_command() {
  if (g_work.holders > 1) end_abandoned_work();
  return g_work.holders > 1;
}

RunningRender::RunningRender(const StackPlace &place)
    : is_work_(begin_render(place)), outermost_(!std::exchange(g_work.renders, true)) {}

RunningRender::~RunningRender() {
  if (outermost_) g_work.renders = false;
  if (is_work_) g_work = {};
}

bool is_rendering() {
  if (g_work.renders) end_abandoned_work();
  return g_work.renders;
}

bool &reports_refusal() {
  return g_work.reports_refusal;
}

}  // namespace qv
