#include "core/work.h"

#include <dlfcn.h>
#include <pthread.h>
#include <unwind.h>

#include <array>
#include <cstdint>
#include <deque>
#include <utility>
#include <vector>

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
  int commands = 0;                        ///< under way; none after a fatal report
  bool has_leftovers = false;              ///< it has ended, but a jump has left a part of it
  int holders = 0;                         ///< running commands that hold entities of the scene
  bool renders = false;
  bool reports_refusal = false;
} g_work;

struct KeptThing {
  void *thing;
  void (*destroy)(void *);
};
std::vector<KeptThing> g_kept;
std::deque<std::function<void()>> g_last_calls;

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

/// The host has a part in this as well, and may leave that too: then the next one goes on with it.
void clear_up(const StackPlace &place) {
  const int kept = g_work.abortables;
  g_work = {.outermost = place, .thread = pthread_self(), .abortables = kept};
  g_command = kNoCommand;
  if (SceneState *scene = current_scene_state()) {
    script_hooks.drop_definition();
    {
      const AbortMark mark;
      abort_abortables(kept);
    }
    g_render_state.current_driver = nullptr;  // it may have stood on the stack
    // In their order: entities that have gone stand behind those who use them.
    for (const KeptThing &left : std::exchange(g_kept, {})) left.destroy(left.thing);
    scene->count_users();
  }
  make_last_calls();
  g_work = {};
}

/// False when it is a part of other work.
bool begin_work(const StackPlace &place) {
  if (g_work.outermost.frame) return false;
  if (g_work.has_leftovers) clear_up(place);
  g_work = {.outermost = place, .thread = pthread_self(), .abortables = abortables()};
  return true;
}

void end_work() {
  g_work = {.abortables = g_work.abortables, .has_leftovers = g_work.has_leftovers};
}

bool begin_command(const StackPlace &place) {
  if (begin_work(place)) return true;
  // Looking costs microseconds, and callbacks may call commands for every vertex. From another
  // thread, only a command that must have the scene for itself looks, or the first one after a
  // fatal report.
  const void *&known =
      g_work.parts[reinterpret_cast<uintptr_t>(place.frame) / 16 % g_work.parts.size()];
  if (known == place.frame || (!is_own_thread() && g_work.commands > 0)) return false;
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
  clear_up(place);
}

void forget_work() {
  g_work = {.outermost = g_work.outermost,
            .thread = g_work.thread,
            .has_leftovers = g_work.has_leftovers || g_work.outermost.frame};
  g_command = kNoCommand;
}

bool is_forgotten_work_on_stack() {
  return g_work.outermost.frame && g_work.has_leftovers;
}

void keep(void *thing, void (*destroy)(void *)) {
  g_kept.push_back({thing, destroy});
}

bool release(const void *thing) {
  return std::erase_if(g_kept, [&](const KeptThing &kept) { return kept.thing == thing; }) > 0;
}

void call_afterwards(std::function<void()> call) {
  g_last_calls.push_back(std::move(call));
  if (g_work.commands == 0) make_last_calls();
}

void make_last_calls() {
  while (!g_last_calls.empty()) {
    const std::function<void()> call = std::move(g_last_calls.front());
    g_last_calls.pop_front();
    try {
      call();
    } catch (...) {
    }
  }
}

RunningCommand::RunningCommand(const char *name, const StackPlace &place)
    : outermost_(begin_command(place)),
      outer_(std::exchange(g_command, name)),
      outer_holders_(g_work.holders++),
      depth_(++g_work.commands) {}

RunningCommand::~RunningCommand() {
  g_command = outer_;
  g_work.holders = outer_holders_;
  make_last_calls();
  if (g_work.commands != depth_) g_work.has_leftovers = true;
  g_work.commands = depth_ - 1;
  if (outermost_) end_work();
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
  if (is_work_) end_work();
}

bool is_rendering() {
  if (g_work.renders) end_abandoned_work();
  return g_work.renders;
}

bool &reports_refusal() {
  return g_work.reports_refusal;
}

}  // namespace qv
