// What is under way and may have to end at any moment: a render pass, an image being saved, a
// script.
//
// A host can leave its error handler by a jump, which runs no destructors. So whatever holds more
// than its own memory is reachable from here.
#pragma once

namespace qv {

class Abortable {
 public:
  Abortable() = default;
  virtual ~Abortable() { end(); }
  Abortable(const Abortable &) = delete;
  Abortable &operator=(const Abortable &) = delete;

  /// Lets go of everything. A fatal report on the way calls this again, to do what is left.
  virtual void abort() = 0;

 protected:
  /// From now on an abort ends it, before all that is under way already.
  void begin();
  void end();

 private:
  friend int abortables();
  friend void abort_abortables(int keep);
  Abortable *older_ = nullptr;
};

/// The number of things under way.
int abortables();
/// Ends them, the newest first, until only the first `keep` are left.
void abort_abortables(int keep = 0);

}  // namespace qv
