/*
 * Shares out numbered pieces of work among the host's threads, with each step a request to one
 * callback in the scene's options. start() hands over the pieces with do_work() as their entry;
 * finish() waits through stop() and then does on its own thread what was not marked done. A Lock
 * sends requests only if at_work_ was set when it was made.
 */
#include "render/scanline/host_threads.h"

#include <atomic>

#include "quivex/render.h"
#include "scene/scene.h"

namespace qv {
namespace {

QdInt send(uint16_t code, QdInt a = 0, void (*work)(void *) = nullptr, void *argument = nullptr) {
  auto &[callback, word1, word2] = g_scene->opt.multiprocessor;
  if (!callback) return a;
  // Several threads may send requests at once.
  const std::atomic_ref kept1(word1), kept2(word2);
  QvMultiprocessorRequest request = {code, kept1, kept2, a, work, argument};
  const QvMultiprocessorRequest sent = request;
  reinterpret_cast<QvMultiprocessorCallback>(callback)(&request);
  // Written back only if the host changed it, or this thread could overwrite a newer word from
  // another.
  if (request.user_word1 != sent.user_word1) kept1 = request.user_word1;
  if (request.user_word2 != sent.user_word2) kept2 = request.user_word2;
  return request.a;
}

}  // namespace

HostThreads::Lock::Lock(const HostThreads &threads) : is_held_(threads.at_work_) {
  if (is_held_) send(QV_MP_LOCK);
}
HostThreads::Lock::~Lock() {
  if (is_held_) send(QV_MP_UNLOCK);
}

bool HostThreads::are_lent() {
  const SceneOptions &opt = g_scene->opt;
  // A host that ignores the request leaves 0 in it, which counts as no threads.
  return opt.multiprocessor.callback && opt.max_processors != 1 && send(QV_MP_WORKERS) > 1;
}

void HostThreads::do_work(void *argument) {
  Work &work = *static_cast<Work *>(argument);
  send(QV_MP_WORK_BEGINS, work.number);
  work.owner->function_(work.number);
  work.done = true;
  send(QV_MP_WORK_ENDS, work.number);
}

void HostThreads::start(int count, std::function<void(int)> work) {
  function_ = std::move(work);
  handed_over_.clear();
  handed_over_.reserve(count);  // they stay where they are
  // Set before the first piece runs, because a Lock made there reads it.
  at_work_ = true;
  send(QV_MP_OPEN);
  send(QV_MP_START);
  for (int i = 0; i < count; ++i) {
    send(QV_MP_RUN, 0, do_work, &handed_over_.emplace_back(this, i));
  }
}

void HostThreads::finish() {
  stop();
  for (const Work &work : handed_over_) {
    if (!work.done) function_(work.number);  // a host that knows nothing of the request
  }
}

void HostThreads::stop() {
  if (!at_work_) return;
  send(QV_MP_WAIT, static_cast<QdInt>(handed_over_.size()));
  send(QV_MP_STOP);
  send(QV_MP_CLOSE);
  at_work_ = false;
}

}  // namespace qv
