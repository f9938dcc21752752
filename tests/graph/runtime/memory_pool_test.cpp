#include "graph/runtime/memory_pool.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <cstdio>
#include <memory>
#include <vector>

namespace velt {
namespace {

class MemoryPools : public testing::Test {
 protected:
  ~MemoryPools() override { destroy_pool(pool); }
  bool grow(uint64_t pages) { return reallocate_block(pool_allocator(pool), block, pages * page_size, 64) == 0; }

  MemoryPool pool{};
  MemoryBlock block{};
};

// The test maps a page directly after the block's mapping each time, so that the mapping can't grow in place. The block
// is mapped with space for further growth, so it seldom has to move.
TEST_F(MemoryPools, BlocksThatGrowByAPageSeldomMove) {
  std::vector<void*> others;
  int moves = 0;
  for (uint64_t pages = 16; pages < 1000; ++pages) {
    const std::byte* const previous_address = block.address;
    ASSERT_TRUE(grow(pages));
    EXPECT_EQ(block.size, pages * page_size);
    block.address[block.size - 1] = std::byte{1};
    moves += block.address != previous_address;
    const MemoryBlock held = static_cast<const MemoryBlock*>(pool.blocks)[0];
    others.push_back(mmap(held.address + held.size, page_size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  }
  EXPECT_LT(moves, 20);
  for (void* other : others) munmap(other, page_size);
}

// Reserving address space for further growth is optional. Without it, a block still gets its size, and keeps its pages.
TEST_F(MemoryPools, TakeWhatTheProcessMayHave) {
  constexpr uint64_t page_count = 1 << 16;
  ASSERT_TRUE(grow(page_count));
  block.address[0] = std::byte{7};
  uint64_t used = 0;
  const std::unique_ptr<std::FILE, decltype(&std::fclose)> sizes(std::fopen("/proc/self/statm", "r"), std::fclose);
  ASSERT_TRUE(sizes && std::fscanf(sizes.get(), "%lu", &used) == 1);
  rlimit previous_limit;
  getrlimit(RLIMIT_AS, &previous_limit);
  const rlimit low_limit{(used + page_count / 4) * page_size, previous_limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_AS, &low_limit), 0);
  const bool grows = grow(page_count + 100), keeps_pages = grows && block.address[0] == std::byte{7},
             grows_beyond = grow(2 * page_count);
  setrlimit(RLIMIT_AS, &previous_limit);
  EXPECT_TRUE(keeps_pages);
  EXPECT_FALSE(grows_beyond);
  EXPECT_EQ(block.size, 0u);
  EXPECT_TRUE(grow(1));
}

}  // namespace
}  // namespace velt
