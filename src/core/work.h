// What the host has called the library for, from its outermost command to the end of it.
//
// A host may leave a callback by a jump, which runs no destructors. So it is noted where on the
// stack that command stands, and the next one clears up after it if it is not there any more: what
// was under way ends, what was kept here goes, and the scenes count anew who uses what. What only
// the stack knew is lost, but then it is just memory.
//
// Only the thread that the host has called on may ask here, no worker of the library's own.
#pragma once

#include <functional>
#include <memory>
#include <utility>

namespace qv {

/// Where a function stands on the stack: as a default argument, the one that calls.
struct StackPlace {
  const void *frame = __builtin_frame_address(0);
  const void *return_address = __builtin_return_address(0);
};

/// Clears up after what the host has left by a jump, if there is such a thing.
void end_abandoned_work(const StackPlace &place = {});
/// A fatal report has ended what is under way: the host may do anything from now on. But until it
/// leaves its handler, the stack is still there.
void forget_work();
/// True until then.
bool is_forgotten_work_on_stack();

/// Stands on the stack of an exported function while it runs.
class RunningCommand {
 public:
  explicit RunningCommand(const char *name, const StackPlace &place = {});
  ~RunningCommand();
  RunningCommand(const RunningCommand &) = delete;

 private:
  const bool outermost_;
  const char *const outer_;
  const int outer_holders_;
  const int depth_;
};

/// The exported function that the host has called, for the reports of what works for several.
const char *running_command();

/// Destroys a thing after a jump over those who would have done it, unless it is released before.
void keep(void *thing, void (*destroy)(void *));
template <class T>
void keep(std::unique_ptr<T> thing) {
  if (thing) keep(thing.release(), [](void *left) { delete static_cast<T *>(left); });
}
/// False when it is not kept.
bool release(const void *thing);

/// Holds what is too large to be lost in a jump, or more than memory. It goes with this handle, or
/// with the command when the host has jumped over that.
template <class T>
class Kept {
 public:
  explicit Kept(std::unique_ptr<T> thing) : thing_(thing.get()) { keep(std::move(thing)); }
  ~Kept() {
    if (release(thing_)) delete thing_;
  }
  Kept(const Kept &) = delete;

  explicit operator bool() const { return thing_ != nullptr; }
  T *operator->() const { return thing_; }
  T &operator*() const { return *thing_; }

 private:
  T *const thing_;
};

/// Calls the host once the running command has done its work, so that it can leave nothing half
/// done; without a command at once. What it throws has nothing to stop any more.
void call_afterwards(std::function<void()> call);
/// Makes these calls now.
void make_last_calls();

/// Stands on the stack while a command lets callbacks do with the scene what they like.
class FreeCallbacks {
 public:
  FreeCallbacks();
  ~FreeCallbacks();
  FreeCallbacks(const FreeCallbacks &) = delete;

 private:
  const int holders_;
};

/// True when a callback or the error handler has called the running command, while another one
/// works with entities of the scene.
bool is_within_command();

/// Stands on the stack while the scene must stay as it is: something is rendered, exported or
/// picked.
class RunningRender {
 public:
  explicit RunningRender(const StackPlace &place = {});
  ~RunningRender();
  RunningRender(const RunningRender &) = delete;

 private:
  const bool is_work_;  ///< no command has called for it
  const bool outermost_;
};

/// True while something is rendered, also within the host's callbacks.
bool is_rendering();

/// Set while a refused command is reported, since the error handler may call it again.
bool &reports_refusal();

}  // namespace qv
