/*
 * Keeps what is under way in a linked list, newest first, and aborts from its head.
 */
#include "core/abortable.h"

namespace qv {
namespace {

Abortable *g_newest = nullptr;

}  // namespace

void Abortable::begin() {
  // Unlinked first, so that beginning twice moves it to the front instead of tying the list into a
  // loop.
  end();
  older_ = g_newest;
  g_newest = this;
}

void Abortable::end() {
  // Walks the links themselves, so the head needs no special case; an entry not listed changes
  // nothing.
  for (Abortable **place = &g_newest; *place; place = &(*place)->older_) {
    if (*place != this) continue;
    *place = older_;
    return;
  }
}

int abortables() {
  int count = 0;
  for (const Abortable *thing = g_newest; thing; thing = thing->older_) ++count;
  return count;
}

void abort_abortables(int keep) {
  while (abortables() > keep) {
    Abortable *newest = g_newest;
    newest->abort();
    // Guarantees progress even if abort() did not unlink it.
    newest->end();
  }
}

}  // namespace qv
