// Counted memory. Containers of scene and render data use vec<T>, whose bytes show in the scene's
// memory statistics and in those of a render.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

namespace qv {

/// Adds to, or with a negative size takes from, the current scene's statistics. A render pass sets
/// them to 0 at its start; what was counted before that and is freed later never makes them
/// negative.
void count_memory(int64_t bytes);

/// Reports that memory has run out, which is fatal.
[[noreturn]] void report_out_of_memory(const char *caller, size_t bytes);

/// From this size on, a block asks for huge pages: it is then ready for use many times faster.
inline constexpr size_t kLargeBlock = size_t{4} << 20;
void *allocate_large(size_t bytes);  ///< null when there is no memory
void free_large(void *block);

/// Gives freed memory back to the system.
void heap_shrink();

template <class T>
struct CountingAllocator {
  using value_type = T;

  CountingAllocator() = default;
  template <class U>
  CountingAllocator(const CountingAllocator<U> &) {}

  T *allocate(size_t n) {
    void *block = nullptr;
    if (n <= SIZE_MAX / sizeof(T)) {
      if (is_large(n)) {
        block = allocate_large(n * sizeof(T));
      } else if constexpr (kOverAligned) {
        block = ::operator new(n * sizeof(T), std::align_val_t(alignof(T)), std::nothrow);
      } else {
        block = ::operator new(n * sizeof(T), std::nothrow);
      }
    }
    if (!block) report_out_of_memory("CountingAllocator::allocate()", n * sizeof(T));
    count_memory(static_cast<int64_t>(n * sizeof(T)));
    return static_cast<T *>(block);
  }
  void deallocate(T *block, size_t n) {
    count_memory(-static_cast<int64_t>(n * sizeof(T)));
    if (is_large(n)) {
      free_large(block);
    } else if constexpr (kOverAligned) {
      ::operator delete(block, std::align_val_t(alignof(T)));
    } else {
      ::operator delete(block);
    }
  }
  template <class U>
  bool operator==(const CountingAllocator<U> &) const {
    return true;
  }

 private:
  static bool is_large(size_t n) { return n >= kLargeBlock / sizeof(T); }
  static constexpr bool kOverAligned = alignof(T) > __STDCPP_DEFAULT_NEW_ALIGNMENT__;
};

template <class T>
using vec = std::vector<T, CountingAllocator<T>>;

/// Makes room at the end of a list that is either short or very long: once it is not short, it
/// moves to a place where it can grow for long. The room that it does not use costs nothing there.
template <class T>
void make_room(vec<T> &list, size_t count) {
  constexpr size_t kShort = 4096, kLong = 4 * kLargeBlock / sizeof(T);
  const size_t size = list.size() + count;
  if (size > list.capacity() && size > kShort) list.reserve(std::max(4 * size, kLong));
}

}  // namespace qv
