/*
 * Checks that arena blocks are aligned to 16 bytes, do not overlap and can be released by a thread
 * other than the one that allocated them. The tests fill blocks with bytes that can be computed
 * again later, so a block that runs into another shows up as a wrong byte. Every release passes
 * the block's current size along with its address.
 */
#include "foundation/arena.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <thread>
#include <vector>

namespace velt {
namespace {

TEST(BlockMemory, ObjectsLieApartAndMayDieElsewhere) {
  struct object { unsigned char* memory; size_t size; };
  std::vector<object> objects;
  const auto make = [&] {
    for (size_t i = 0; i < 20000; ++i) {
      // Every hundredth object has 30000 bytes, the others 1 to 500: i = 3 gives 1 + 21 % 500 =
      // 22.
      const size_t size = i % 100 == 0 ? 30000 : 1 + i * 7 % 500;
      objects.push_back({static_cast<unsigned char*>(arena_allocate(size)), size});
      std::memset(objects.back().memory, int(i % 251), size);
    }
  };
  std::thread(make).join();                    // the thread ends before its objects are released
  make();
  for (size_t i = 0; i < objects.size(); ++i) {
    const auto& [memory, size] = objects[i];
    ASSERT_EQ(reinterpret_cast<uintptr_t>(memory) % 16, 0u);
    // Both calls of make count from 0, so object 20005 holds the byte 5.
    ASSERT_TRUE(memory[0] == i % 20000 % 251 && memory[size - 1] == i % 20000 % 251);
  }
  std::thread([&] {
    for (size_t i = 0; i < objects.size(); i += 2) arena_release(objects[i].memory, objects[i].size);
  }).join();
  for (size_t i = 1; i < objects.size(); i += 2) arena_release(objects[i].memory, objects[i].size);
}

TEST(BlockMemory, ObjectsKeepTheirBytesWhileOthersComeAndGo) {
  struct object { unsigned char* memory; size_t size; };
  std::vector<object> objects;
  for (uint32_t step = 0, random = 1; step < 200000; ++step) {
    random = random * 1664525 + 1013904223;
    const size_t size = 1 + (random >> 16) % 700, index = (random >> 8) % 50;
    // The list never exceeds 50 objects: an index past its end adds one, any other checks and
    // removes one. The fill byte follows from the size, so it need not be stored.
    if (objects.size() <= index) {
      objects.push_back({static_cast<unsigned char*>(arena_allocate(size)), size});
      std::memset(objects.back().memory, int(size % 251), size);
      continue;
    }
    const auto [memory, old_size] = objects[index];
    for (const size_t i : {size_t{0}, old_size / 2, old_size - 1}) ASSERT_EQ(memory[i], old_size % 251);
    arena_release(memory, old_size);
    objects.erase(objects.begin() + ptrdiff_t(index));
  }
  for (const object& remaining : objects) arena_release(remaining.memory, remaining.size);
}

TEST(BlockMemory, TheLastObjectGrowsWhereItLies) {
  auto* first = static_cast<unsigned char*>(arena_allocate(40));
  const bool grows = arena_resize_in_place(first, 40, 300);    // the address sanitizer separates all objects
  if (grows) std::memset(first, 7, 300);
  auto* second = static_cast<unsigned char*>(arena_allocate(40));
  std::memset(second, 9, 40);
  if (grows) {
    EXPECT_GE(second, first + 300);
    EXPECT_EQ(first[299], 7);
  }
  // The second object now lies behind the first and blocks its growth.
  EXPECT_FALSE(arena_resize_in_place(first, grows ? 300 : 40, 500));
  EXPECT_FALSE(arena_resize_in_place(second, 40, size_t{1} << 22));
  arena_release(first, grows ? 300 : 40);
  arena_release(second, 40);
}

}  // namespace
}  // namespace velt
