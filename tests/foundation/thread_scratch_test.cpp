#include "foundation/thread_scratch.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

namespace velt {
namespace {

TEST(ThreadMemory, ServesObjectsThatEndAfterIt) {
  struct late {
    ~late() {
      void* const mine = std::aligned_alloc(4096, 8192);
      EXPECT_NE(thread_scratch(8192), mine);
      std::free(mine);
    }
  };
  std::thread([] {
    thread_local late object;
    static_cast<void>(&object);
    thread_scratch(8192);
  }).join();
}

}  // namespace
}  // namespace velt
