/*
 * Checks that blocks of call memory are separate and aligned to 64 bytes, and that released blocks
 * do not pile up. Blocks are released with the size they were requested with, either by hand or by
 * the destructor of a buffer.
 */
#include "foundation/call_memory.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <span>
#include <thread>
#include <vector>

namespace velt {
namespace {

constexpr size_t max_small_size = 1 << 16, max_kept_size = 1 << 24;

// Later rounds get the blocks that earlier ones have released, also in another thread.
TEST(CallMemory, HasSeparateAlignedBlocks) {
  // The sizes lie just below, at and just above the two limits. Size 0 must give a usable pointer
  // as well.
  const size_t sizes[] = {0,  1,   64,  65,  128, 129, 5000, max_small_size - 1, max_small_size, max_small_size + 1,
                          1 << 20, max_kept_size, max_kept_size + 1};
  for (int round = 0; round < 3; ++round) {
    std::vector<std::span<unsigned char>> blocks;
    for (int copy = 0; copy < 2; ++copy)
      for (const size_t size : sizes) {
        blocks.emplace_back(static_cast<unsigned char*>(allocate_call_memory(size)), size);
        ASSERT_TRUE(blocks.back().data());
        EXPECT_EQ(reinterpret_cast<uintptr_t>(blocks.back().data()) % 64, 0);
        // The count after insertion serves as the fill byte, so block i holds i + 1 and an overlap
        // would lower the count checked below.
        std::ranges::fill(blocks.back(), static_cast<unsigned char>(blocks.size()));
      }
    for (size_t i = 0; i < blocks.size(); ++i)
      EXPECT_EQ(std::ranges::count(blocks[i], static_cast<unsigned char>(i + 1)), blocks[i].size()) << i;
    const auto release_blocks = [&] {
      for (const std::span<unsigned char> block : blocks) release_call_memory(block.data(), block.size());
    };
    if (round == 1) std::thread(release_blocks).join();
    else release_blocks();
  }
}

TEST(CallMemory, KeepsFewBlocks) {
  const size_t used_before = mallinfo2().uordblks;
  std::vector<call_buffer<float>> buffers;
  for (int i = 0; i < 200; ++i) buffers.push_back(allocate_floats(10'000));
  buffers.clear();
  // The 200 buffers took 200 * 40000 bytes, about 8 MB. At most 1 MiB and 1000 bytes may stay in
  // use, including the vector's own storage, which clear() keeps.
  EXPECT_LE(mallinfo2().uordblks, used_before + (1 << 20) + 1000);
}

}  // namespace
}  // namespace velt
