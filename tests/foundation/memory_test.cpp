/*
 * Checks allocation through optional caller callbacks, the preallocated arena and read-only file
 * mapping. A null parameter pointer selects the default allocator. The arena hands out persistent
 * memory from the front and lends the space behind it as scratch memory to one user at a time.
 */
#include "foundation/memory.h"

#include "tests/support/messages.h"

#include <gtest/gtest.h>

#include <cstring>

namespace velt {
namespace {

TEST(Memory, AllocationAndItsFailures) {
  void* block = filter_alloc(nullptr, 100);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
  std::memset(block, 1, 100);
  block = filter_realloc(nullptr, block, 1000);
  EXPECT_EQ(static_cast<char*>(block)[99], 1);
  filter_free(nullptr, block);

  test::LogCapture log;
  filter_parameters failing_allocator = {};
  // The callback reports success but sets a null pointer, which must still count as a failure. A
  // request for 0 bytes is not reported.
  failing_allocator.allocate = [](void** memory, size_t, size_t) { *memory = nullptr; return 0; };
  EXPECT_EQ(filter_alloc(&failing_allocator, 0), nullptr);
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(filter_alloc(&failing_allocator, 5), nullptr);
  EXPECT_EQ(log.take(), "allocation failed, size=5");
  EXPECT_EQ(filter_alloc_aligned(&failing_allocator, 128, 5), nullptr);
  EXPECT_EQ(log.take(), "allocation failed, size=5, align=128");
  const growing_filter_parameters failing_reallocator{failing_allocator, [](void**, size_t, size_t) { return -1; }};
  // The address of the log merely serves as a non-null old block; the callback fails without
  // touching it.
  EXPECT_EQ(filter_realloc(&failing_reallocator, &log, 1000), nullptr);
}

TEST(Memory, ArenaHandsOutWhatFits) {
  alignas(64) std::byte memory[100];
  prealloc_arena arena{};
  arena.base = memory;
  arena.capacity = sizeof memory;
  test::LogCapture log;
  EXPECT_EQ(prealloc_claim_persistent(60, arena), memory);
  // A refused claim takes nothing, so 100 - 60 = 40 bytes remain and a scratch claim of exactly 40
  // fits below.
  EXPECT_EQ(prealloc_claim_persistent(60, arena), nullptr);
  EXPECT_EQ(log.take(), "VELT: memory usage exceeded capacity\n");
  EXPECT_EQ(prealloc_claim_scratch(41, arena), nullptr);
  EXPECT_EQ(log.take(), "VELT PreAllocated Memory: memory usage exceeded capacity\n");
  void* scratch = prealloc_claim_scratch(40, arena);
  EXPECT_EQ(scratch, memory + 60);
  // The scratch memory is still lent out, which gives another message than a lack of space.
  EXPECT_EQ(prealloc_claim_scratch(1, arena), nullptr);
  EXPECT_EQ(log.take(), "VELT PreAllocated Memory: failed to claim scratch memory\n");
  prealloc_release_scratch(arena, scratch, 40);
  EXPECT_EQ(arena.used, 60u);
  EXPECT_FALSE(arena.busy);
}

TEST(Memory, MeasuringArenaAddsUp) {
  prealloc_arena arena{};
  arena.measure_only = true;
  // When measuring, null is the normal result, and only the used size matters.
  for (size_t size : {10, 20}) EXPECT_EQ(prealloc_claim_persistent(size, arena), nullptr);
  EXPECT_EQ(arena.used, 30u);
  for (size_t size : {5000, 100}) {
    EXPECT_EQ(prealloc_claim_scratch(size, arena), nullptr);
    // The 30 + 5000 bytes are rounded up to 8192. The smaller claim after it fits into that and
    // adds nothing.
    EXPECT_EQ(arena.used, 8192u);
  }
}

TEST(Memory, MappedFiles) {
  mapped_file file;
  ASSERT_TRUE(map_file_read_only(file, "tests/foundation/memory_test.cpp"));
  // The file mapped here is this source itself, found relative to the working directory, so text
  // placed above its first include changes the outcome.
  EXPECT_EQ(std::memcmp(file.data, "#include", 8), 0);
  unmap_file(file);
  testing::internal::CaptureStderr();
  EXPECT_FALSE(map_file_read_only(file, "/nowhere"));
  // A directory can be opened but not mapped, so it reaches the second message.
  EXPECT_FALSE(map_file_read_only(file, "/"));
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "failed to open file error: /nowhere\nmmap of file failed with error: /\n");
}

}  // namespace
}  // namespace velt
