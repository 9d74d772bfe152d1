// What the host has called the library for, from its outermost command to the end of it.
//
// A host may leave a callback by a jump, which runs no destructors. So it is noted where on the
// stack that command stands, and the next one ends what was under way if it is not there any more.
// Only the thread that the host has called on may ask here, no worker of the library's own.
#pragma once

namespace qv {

/// Where a function stands on the stack: as a default argument, the one that calls.
struct StackPlace {
  const void *frame = __builtin_frame_address(0);
  const void *return_address = __builtin_return_address(0);
};

/// Ends what the host has left by a jump, if there is such a thing.
void end_abandoned_work(const StackPlace &place = {});
/// The host may do anything from now on: what is under way will never be returned to.
void forget_work();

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
};

/// The exported function that the host has called, for the reports of what works for several.
const char *running_command();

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
