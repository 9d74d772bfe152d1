/*
 * Tests the pool that hands out memory blocks from larger heaps. One test takes and returns blocks
 * at random, each filled with its own byte, to show that they do not overlap and that empty heaps
 * go back. The other counts heaps to show that freed neighbours are joined and used again.
 */
#include "core/block_pool.h"

#include <algorithm>
#include <cstring>
#include <random>

#include "core/scene_state.h"
#include "support.h"

namespace {

TEST_F(LibraryTest, BlockPoolKeepsItsBlocksApart) {
  struct Taken {
    unsigned char *data;
    size_t size;
    unsigned char fill;
  };
  // The fixed seed makes each run take the same steps.
  std::mt19937 random(1);
  qv::MemoryStats &memory = qv::current_scene_state()->memory;
  const int64_t before = memory.current;
  qv::BlockPool pool;
  std::vector<Taken> taken;
  const auto give_back = [&](size_t i) {
    const Taken block = taken[i];
    // The last entry fills the gap, so removal takes the same time anywhere in the list.
    taken[i] = taken.back();
    taken.pop_back();
    // If another block had been written over this one, a byte would differ from its fill.
    ASSERT_TRUE(std::all_of(block.data, block.data + block.size,
                            [&](unsigned char byte) { return byte == block.fill; }));
    pool.deallocate(block.data, block.size);
  };

  for (int step = 0; step < 200000; ++step) {
    // Grows, then shrinks, and so on.
    if (taken.empty() || random() % 100 < (step / 20000 % 2 ? 40u : 60u)) {
      // About one in a thousand requests may be far larger than the rest. A size of 0 can occur
      // too.
      const size_t size = random() % 1000 == 0 ? random() % 600000 : random() % 700;
      const auto fill = static_cast<unsigned char>(random());
      auto *data = static_cast<unsigned char *>(pool.allocate(size));
      ASSERT_EQ(reinterpret_cast<uintptr_t>(data) % 16, 0u);
      std::memset(data, fill, size);
      taken.push_back({data, size, fill});
    } else {
      give_back(random() % taken.size());
    }
  }
  EXPECT_GT(memory.current, before);
  while (!taken.empty()) give_back(random() % taken.size());
  EXPECT_EQ(pool.heap_count(), 0u);
  // The statistics must return to where they began, heaps included.
  EXPECT_EQ(memory.current, before);
}

TEST_F(LibraryTest, BlockPoolUsesFreedSpaceAgain) {
  qv::BlockPool pool;
  std::vector<void *> blocks(1000);
  for (void *&block : blocks) block = pool.allocate(200);
  const size_t heaps = pool.heap_count();
  EXPECT_EQ(heaps, 1u);
  // Two neighbours together hold what neither could.
  for (size_t i = 0; i < blocks.size(); i += 4) {
    pool.deallocate(blocks[i], 200);
    pool.deallocate(blocks[i + 1], 200);
  }
  for (size_t i = 0; i < blocks.size() / 4; ++i) EXPECT_TRUE(pool.allocate(400));
  EXPECT_EQ(pool.heap_count(), heaps);
  // More than the first heap has left, so a second one is needed.
  EXPECT_TRUE(pool.allocate(300000));
  EXPECT_EQ(pool.heap_count(), heaps + 1);
}

}  // namespace
