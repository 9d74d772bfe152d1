// Counted memory. Containers of scene and render data use vec<T>, whose bytes show in the scene's
// memory statistics and in those of a render.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

namespace qv {

/// Adds to, or with a negative size takes from, the current scene's statistics.
void count_memory(int64_t bytes);

/// Reports that memory has run out, which is fatal.
[[noreturn]] void report_out_of_memory(const char *caller, size_t bytes);

template <class T>
struct CountingAllocator {
  using value_type = T;

  CountingAllocator() = default;
  template <class U>
  CountingAllocator(const CountingAllocator<U> &) {}

  T *allocate(size_t n) {
    T *block = n > SIZE_MAX / sizeof(T) ? nullptr
                                        : static_cast<T *>(::operator new(
                                              n * sizeof(T), std::align_val_t(kAlignment),
                                              std::nothrow));
    if (!block) report_out_of_memory("CountingAllocator", n * sizeof(T));
    count_memory(static_cast<int64_t>(n * sizeof(T)));
    return block;
  }
  void deallocate(T *block, size_t n) {
    ::operator delete(block, std::align_val_t(kAlignment));
    count_memory(-static_cast<int64_t>(n * sizeof(T)));
  }
  template <class U>
  bool operator==(const CountingAllocator<U> &) const {
    return true;
  }

 private:
  static constexpr size_t kAlignment = alignof(T) > 16 ? alignof(T) : 16;
};

template <class T>
using vec = std::vector<T, CountingAllocator<T>>;

}  // namespace qv
