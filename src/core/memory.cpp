/*
 * Keeps the current scene's byte counts, provides large blocks aligned to huge pages, and wraps
 * the C heap for callers of the library. Blocks from the Qv_ functions are not counted and belong
 * to malloc, so they must go back through Qv_Free_Memory and not through free_large.
 */
#include "core/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "core/report.h"
#include "core/scene_state.h"

namespace qv {

void count_memory(int64_t bytes) {
  SceneState *scene = current_scene_state();
  if (!scene) return;
  static std::mutex mutex;  // threads that shade rows use memory too
  const std::lock_guard lock(mutex);
  MemoryStats &memory = scene->memory;
  // Freeing 100 bytes when 60 are counted gives 0, not -40. The peak is taken after this, and the
  // total grows by allocations only.
  memory.current = std::max<int64_t>(memory.current + bytes, 0);
  memory.peak = std::max(memory.peak, memory.current);
  if (bytes > 0) memory.total += bytes;
}

static constexpr size_t kHugePage = size_t{2} << 20;

void *allocate_large(size_t bytes) {
  void *block = ::operator new(bytes, std::align_val_t(kHugePage), std::nothrow);
  // Only whole huge pages are advised: of 5 MiB, the first 4. The result is ignored because this
  // is a mere hint.
  if (block) madvise(block, bytes / kHugePage * kHugePage, MADV_HUGEPAGE);
  return block;
}

// The alignment must be the one that allocate_large used.
void free_large(void *block) {
  ::operator delete(block, std::align_val_t(kHugePage));
}

void heap_shrink() {
  malloc_trim(0);
}

void report_out_of_memory(const char *caller, size_t bytes) {
  report(Severity::fatal, "FATAL_OUT_OF_MEM", caller, bytes);
  std::abort();  // not reached: a fatal report never returns
}

}  // namespace qv

using namespace qv;

void *Qv_Alloc_Memory(QdInt reports, QdInt zero_fill, size_t size) {
  constexpr char kCaller[] = "Qv_Alloc_Memory()";
  if (size == 0) {
    if (reports) report(Severity::error, "FATAL_ALLOC_BAD", kCaller, size);
    return nullptr;
  }
  void *block = zero_fill ? std::calloc(1, size) : std::malloc(size);
  if (!block && reports) report(Severity::error, "FATAL_OUT_OF_MEM", kCaller, size);
  return block;
}

// On failure or size 0 the old block stays allocated and still belongs to the caller. A null block
// makes this a plain allocation.
void *Qv_Realloc_Memory(QdInt reports, void *block, size_t size) {
  constexpr char kCaller[] = "Qv_Realloc_Memory()";
  if (size == 0) {
    if (reports) report(Severity::error, "FATAL_REALLOC_BAD", kCaller, size);
    return nullptr;
  }
  void *resized = std::realloc(block, size);
  if (!resized && reports) report(Severity::error, "FATAL_OUT_OF_MEM2", kCaller, size);
  return resized;
}

void Qv_Free_Memory(void *block) {
  std::free(block);
}
