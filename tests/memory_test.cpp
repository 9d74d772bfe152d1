/*
 * Tests how the containers count their bytes in the scene state, and how the allocator and the
 * functions for the host report that memory is out.
 */
#include "core/memory.h"

#include "core/scene_state.h"
#include "support.h"

namespace {

TEST_F(LibraryTest, MemoryStatisticsFollowTheContainers) {
  qv::MemoryStats &memory = qv::current_scene_state()->memory;
  memory = {};
  {
    const qv::vec<int> a(25);
    qv::vec<char> b(50);
    EXPECT_EQ(memory.current, 150);
    b = qv::vec<char>();
    EXPECT_EQ(memory.current, 100);
    memory.current = memory.peak = 0;  // a render pass starts
    const qv::vec<char> c(30);
    EXPECT_EQ(memory.peak, 30);
  }
  // The reset made current forget the 100 bytes of a, so releasing a and c would give -100, but
  // the count stops at 0. The total was not reset: 100 + 50 + 30.
  EXPECT_EQ(memory.current, 0);
  EXPECT_EQ(memory.total, 180);
}

TEST_F(LibraryTest, ContainersReportThatMemoryIsOut) {
  // The byte count, eight times this, does not fit in size_t.
  EXPECT_THROW(qv::CountingAllocator<double>().allocate(SIZE_MAX / 4), FatalReport);
  EXPECT_EQ(reports(), "FATAL_OUT_OF_MEM");
}

TEST_F(LibraryTest, HostsMemory) {
  auto *bytes = static_cast<unsigned char *>(Qv_Alloc_Memory(1, 1, 100));
  ASSERT_NE(bytes, nullptr);
  // This gives 7 only if the block starts zeroed.
  bytes[99] += 7;
  bytes = static_cast<unsigned char *>(Qv_Realloc_Memory(1, bytes, 100000));
  EXPECT_EQ(bytes[99], 7);
  const volatile size_t too_much = SIZE_MAX / 2;
  EXPECT_EQ(Qv_Realloc_Memory(1, bytes, too_much), nullptr);
  EXPECT_EQ(reports(), "FATAL_OUT_OF_MEM2");
  // A failed reallocation leaves the old block to the caller.
  Qv_Free_Memory(bytes);
  EXPECT_EQ(Qv_Alloc_Memory(0, 0, 0), nullptr);
  EXPECT_EQ(reports(), "");
  EXPECT_EQ(Qv_Alloc_Memory(1, 0, 0), nullptr);
  EXPECT_EQ(reports(), "FATAL_ALLOC_BAD");
}

}  // namespace
