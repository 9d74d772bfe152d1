// Memory for the many small records that a render pass makes and drops, in blocks cut from large
// heaps: for std::pmr containers, or directly through allocate() and deallocate().
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <vector>

namespace qv {

/// Blocks are aligned to 16 bytes, at most. Freed neighbours merge, a heap without blocks goes back
/// to the system, and all that is left goes with the pool.
class BlockPool : public std::pmr::memory_resource {
 public:
  BlockPool() = default;
  ~BlockPool() override;
  BlockPool(const BlockPool &) = delete;
  BlockPool &operator=(const BlockPool &) = delete;

  size_t heap_count() const { return heaps_.size(); }

 private:
  struct Heap;
  struct Block;

  void *do_allocate(size_t bytes, size_t alignment) override;
  void do_deallocate(void *pointer, size_t bytes, size_t alignment) override;
  bool do_is_equal(const memory_resource &other) const noexcept override { return this == &other; }

  Block *take_free_block(size_t size);
  Block *add_heap(size_t size);
  void release_heap(Heap *heap);
  void link(Block *block);
  void unlink(Block *block);

  // Free blocks in lists by size. Each power of two has 16 lists, so that the head of the next list
  // up always fits and none is walked. Free blocks never exceed a standard heap.
  static constexpr size_t kLists = 256;
  std::array<Block *, kLists> free_ = {};
  std::array<uint64_t, kLists / 64> has_free_ = {};  ///< one bit for each list

  std::vector<Heap *> heaps_;
  Heap *spare_ = nullptr;  ///< an empty heap kept for the next need; it does not count as in use
};

}  // namespace qv
