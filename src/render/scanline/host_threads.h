// Threads that the host lends to the scanline renderer.
#pragma once

#include <functional>
#include <vector>

namespace qv {

class HostThreads {
 public:
  HostThreads() = default;
  /// The pass may be left while they are at work: they are waited for.
  ~HostThreads() { stop(); }
  HostThreads(const HostThreads &) = delete;
  HostThreads &operator=(const HostThreads &) = delete;

  /// Asks the host whether it has several for what comes next.
  static bool are_lent();

  /// Has work(0) to work(count - 1) done, on any thread and in any order. They must not throw.
  void start(int count, std::function<void(int)> work);
  /// Returns when all is done.
  void finish();

  /// Holds the one lock that the threads share, while they are at work.
  class Lock {
   public:
    explicit Lock(const HostThreads &threads);
    ~Lock();
    Lock(const Lock &) = delete;

   private:
    const bool is_held_;
  };

 private:
  struct Work {
    const HostThreads *owner;
    int number;
    bool done = false;
  };
  static void do_work(void *argument);
  void stop();

  std::function<void(int)> function_;
  std::vector<Work> handed_over_;
  bool at_work_ = false;
};

}  // namespace qv
