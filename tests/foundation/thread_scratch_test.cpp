/*
 * Checks that thread_scratch still gives usable memory in destructors that run while a thread
 * ends.
 */
#include "foundation/thread_scratch.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

namespace velt {
namespace {

TEST(ThreadMemory, ServesObjectsThatEndAfterIt) {
  struct late_destructor {
    ~late_destructor() {
      void* const block = std::aligned_alloc(4096, 8192);
      EXPECT_NE(thread_scratch(8192), block);
      std::free(block);
    }
  };
  std::thread([] {
    thread_local late_destructor object;
    // Constructed before the first scratch block, the object is destroyed after whatever that call
    // registers.
    static_cast<void>(&object);
    thread_scratch(8192);
  }).join();
}

}  // namespace
}  // namespace velt
