// Lends the threads of the machine to the scanline renderer. A host can copy this file, and call
// lend_threads() after Qv_Initialize.
#pragma once

#include <quivex/quivex.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

class LentThreads {
 public:
  /// Answers the library's requests.
  static void answer(QvMultiprocessorRequest *request) {
    static LentThreads threads;
    switch (request->code) {
      case QV_MP_WORKERS:
        request->a = static_cast<QdInt>(threads.threads_.size()) + 1;
        break;
      case QV_MP_RUN:
        threads.add({request->work, request->argument});
        break;
      case QV_MP_WAIT:
        threads.finish();
        break;
      case QV_MP_LOCK:
        threads.shared_.lock();
        break;
      case QV_MP_UNLOCK:
        threads.shared_.unlock();
        break;
    }
  }

 private:
  struct Work {
    void (*function)(void *argument);
    void *argument;
  };

  LentThreads() {
    try {
      for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i) {
        threads_.emplace_back([this] { serve(); });
      }
    } catch (const std::system_error &) {
      // The system allows no more: those that have started do.
    }
  }
  ~LentThreads() {
    {
      const std::lock_guard lock(mutex_);
      ends_ = true;
    }
    changed_.notify_all();
    for (std::thread &thread : threads_) thread.join();
  }

  void add(const Work &work) {
    {
      const std::lock_guard lock(mutex_);
      waiting_.push_back(work);
      ++unfinished_;
      has_work_ = true;
    }
    changed_.notify_one();
  }

  /// The thread that waits works too.
  void finish() {
    std::unique_lock lock(mutex_);
    while (!waiting_.empty()) do_next(lock);
    lock.unlock();
    while (unfinished_ > 0) std::this_thread::yield();
  }

  void serve() {
    std::unique_lock lock(mutex_);
    while (!ends_) {
      if (waiting_.empty()) {
        lock.unlock();
        const bool sees_work = look_out();
        lock.lock();
        // Another thread may have taken it; more follows.
        if (!sees_work) changed_.wait(lock, [this] { return ends_ || !waiting_.empty(); });
      } else {
        do_next(lock);
      }
    }
  }

  /// The next work mostly follows within a millisecond, and a thread that sleeps takes long to
  /// wake.
  bool look_out() const {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2);
    while (!has_work_ && std::chrono::steady_clock::now() < end) std::this_thread::yield();
    return has_work_;
  }

  void do_next(std::unique_lock<std::mutex> &lock) {
    const Work work = waiting_.back();
    waiting_.pop_back();
    has_work_ = !waiting_.empty();
    lock.unlock();
    work.function(work.argument);
    --unfinished_;
    lock.lock();
  }

  std::vector<Work> waiting_;
  bool ends_ = false;
  std::mutex mutex_;  ///< guards them
  std::atomic<bool> has_work_ = false;
  std::atomic<int> unfinished_ = 0;
  std::mutex shared_;  ///< for the library
  std::condition_variable changed_;
  std::vector<std::thread> threads_;
};

inline void lend_threads() {
  Qv_Option(qk_multiprocessor, qk_cbptr, LentThreads::answer, CMDEND);
}
