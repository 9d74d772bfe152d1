#include "core/block_pool.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

#include "core/memory.h"

namespace qv {
namespace {

constexpr size_t kAlignment = 16;
constexpr size_t kHeapBytes = 256 * 1024;

constexpr size_t round_up(size_t size) {
  return (size + kAlignment - 1) & ~(kAlignment - 1);
}

/// The list that holds free blocks of a size, which is 32 or more.
constexpr size_t list_of(size_t size) {
  const int shift = std::bit_width(size) - 5;  // leaves 16 to 31
  return static_cast<size_t>(shift) * 16 + (size >> shift) - 32;
}

/// The first list whose blocks all have that size at least.
constexpr size_t list_that_fits(size_t size) {
  const int shift = std::bit_width(size) - 5;
  return list_of(size + (size_t{1} << shift) - 1);
}

}  // namespace

/// What stands in front of a block. Blocks tile their heap; one of size 0 ends it.
struct BlockPool::Block {
  uint32_t is_free;
  uint32_t previous_size;  ///< of the block in front of this one in memory, 0 for the first
  size_t size;             ///< with this header
  // Of a free block only: these bytes are the user's otherwise.
  Block *next_free, *previous_free;

  static constexpr size_t kHeader = 16;

  void *data() { return reinterpret_cast<char *>(this) + kHeader; }
  static Block *of(void *data) {
    return reinterpret_cast<Block *>(static_cast<char *>(data) - kHeader);
  }
  Block *next() { return reinterpret_cast<Block *>(reinterpret_cast<char *>(this) + size); }
  Block *previous() {
    return reinterpret_cast<Block *>(reinterpret_cast<char *>(this) - previous_size);
  }
};

struct alignas(kAlignment) BlockPool::Heap {
  size_t bytes;  ///< of the whole heap
  size_t index;  ///< in the pool's table

  Block *first() { return reinterpret_cast<Block *>(this + 1); }
  static Heap *of(Block *first) { return reinterpret_cast<Heap *>(first) - 1; }
};

BlockPool::~BlockPool() {
  for (Heap *heap : heaps_) {
    count_memory(-static_cast<int64_t>(heap->bytes));
    ::operator delete(heap);
  }
  ::operator delete(spare_);
}

void *BlockPool::do_allocate(size_t bytes, size_t alignment) {
  if (alignment > kAlignment) throw std::bad_alloc();
  if (bytes > PTRDIFF_MAX) report_out_of_memory("BlockPool::allocate()", bytes);
  const size_t size = std::max(round_up(bytes) + Block::kHeader, sizeof(Block));

  Block *block = take_free_block(size);
  if (!block) block = add_heap(size);
  if (block->size - size >= sizeof(Block)) {
    const size_t rest_size = block->size - size;
    block->size = size;
    Block *rest = block->next();
    rest->previous_size = static_cast<uint32_t>(size);
    rest->size = rest_size;
    link(rest);
  }
  return block->data();
}

void BlockPool::do_deallocate(void *pointer, size_t, size_t) {
  Block *block = Block::of(pointer);
  if (Block *next = block->next(); next->is_free) {
    unlink(next);
    block->size += next->size;
  }
  if (block->previous_size != 0 && block->previous()->is_free) {
    const size_t size = block->size;
    block = block->previous();
    unlink(block);
    block->size += size;
  }
  if (block->previous_size == 0 && block->next()->size == 0) {
    release_heap(Heap::of(block));
  } else {
    link(block);
  }
}

BlockPool::Block *BlockPool::take_free_block(size_t size) {
  if (size > kHeapBytes) return nullptr;
  const size_t list = list_that_fits(size);
  size_t word = list / 64;
  uint64_t candidates = has_free_[word] & (~uint64_t{0} << list % 64);
  while (candidates == 0) {
    if (++word == has_free_.size()) return nullptr;
    candidates = has_free_[word];
  }
  Block *block = free_[word * 64 + std::countr_zero(candidates)];
  unlink(block);
  return block;
}

/// A new heap's only block, which is free but in no list.
BlockPool::Block *BlockPool::add_heap(size_t size) {
  const size_t frame = sizeof(Heap) + Block::kHeader;
  const size_t bytes = std::max(size + frame, kHeapBytes);
  Heap *heap = bytes == kHeapBytes ? std::exchange(spare_, nullptr) : nullptr;
  if (!heap) heap = static_cast<Heap *>(::operator new(bytes, std::nothrow));
  if (!heap) report_out_of_memory("BlockPool::allocate()", bytes);
  count_memory(static_cast<int64_t>(bytes));

  *heap = {bytes, heaps_.size()};
  heaps_.push_back(heap);
  Block *block = heap->first();
  block->is_free = false;
  block->previous_size = 0;
  block->size = bytes - frame;
  block->next()->is_free = false;
  block->next()->size = 0;
  return block;
}

void BlockPool::release_heap(Heap *heap) {
  heaps_.back()->index = heap->index;
  heaps_[heap->index] = heaps_.back();
  heaps_.pop_back();
  count_memory(-static_cast<int64_t>(heap->bytes));
  if (heap->bytes == kHeapBytes && !spare_) {
    spare_ = heap;
  } else {
    ::operator delete(heap);
  }
}

void BlockPool::link(Block *block) {
  const size_t list = list_of(block->size);
  block->is_free = true;
  block->next()->previous_size = static_cast<uint32_t>(block->size);
  block->previous_free = nullptr;
  block->next_free = free_[list];
  if (block->next_free) block->next_free->previous_free = block;
  free_[list] = block;
  has_free_[list / 64] |= uint64_t{1} << list % 64;
}

/// Takes a free block out of its list, for use.
void BlockPool::unlink(Block *block) {
  const size_t list = list_of(block->size);
  block->is_free = false;
  if (block->next_free) block->next_free->previous_free = block->previous_free;
  if (block->previous_free) {
    block->previous_free->next_free = block->next_free;
  } else if (!(free_[list] = block->next_free)) {
    has_free_[list / 64] &= ~(uint64_t{1} << list % 64);
  }
}

}  // namespace qv
