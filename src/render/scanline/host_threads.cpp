#include "render/scanline/host_threads.h"

#include <exception>
#include <mutex>
#include <thread>

#include "quivex/render.h"
#include "scene/scene.h"

namespace qv {
namespace {

std::mutex g_words_mutex;  ///< guards the user words: two threads may send requests at once

QdInt send(uint16_t code, QdInt a = 0, void (*work)(void *) = nullptr, void *argument = nullptr) {
  auto &[callback, word1, word2] = g_scene->opt.multiprocessor;
  if (!callback) return a;
  QvMultiprocessorRequest request = {code, 0, 0, a, work, argument};
  {
    const std::lock_guard lock(g_words_mutex);
    request.user_word1 = word1;
    request.user_word2 = word2;
  }
  const QvMultiprocessorRequest sent = request;
  reinterpret_cast<QvMultiprocessorCallback>(callback)(&request);
  const std::lock_guard lock(g_words_mutex);
  if (request.user_word1 != sent.user_word1) word1 = request.user_word1;
  if (request.user_word2 != sent.user_word2) word2 = request.user_word2;
  return request.a;
}

/// What is handed to the host's thread. It outlives a pass that the work aborts.
struct Work {
  const std::function<void()> &function;
  bool done = false;
  std::exception_ptr failure = nullptr;
};

void run_work(void *argument) {
  Work &work = *static_cast<Work *>(argument);
  send(QV_MP_WORK_BEGINS);
  try {
    work.function();
  } catch (...) {
    work.failure = std::current_exception();
  }
  send(QV_MP_LOCK);
  work.done = true;
  send(QV_MP_UNLOCK);
  send(QV_MP_WORK_ENDS);
}

/// The thread that has asked for the host's threads; none while they are not in use.
std::thread::id g_renderer;

}  // namespace

bool host_lends_threads() {
  const SceneOptions &opt = g_scene->opt;
  return opt.multiprocessor.callback && opt.max_processors != 1 && send(QV_MP_WORKERS) > 1;
}

void run_on_host_thread(const std::function<void()> &function) {
  Work work = {.function = function};
  g_renderer = std::this_thread::get_id();
  send(QV_MP_OPEN);
  send(QV_MP_START);
  send(QV_MP_RUN, 0, run_work, &work);
  send(QV_MP_WAIT, 1);
  release_host_threads();
  if (work.failure) std::rethrow_exception(work.failure);
  if (!work.done) function();  // a host that knows nothing of this request
}

void release_host_threads() {
  // A fatal report of the work itself comes here from the host's thread, which cannot wait for
  // itself.
  if (g_renderer != std::this_thread::get_id()) return;
  g_renderer = {};
  send(QV_MP_STOP);
  send(QV_MP_CLOSE);
}

}  // namespace qv
