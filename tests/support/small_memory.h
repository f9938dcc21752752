// An allocator for contexts whose blocks have exactly the requested size, so that the address sanitizer detects each
// access beyond their end.
#pragma once

#include <velt/context.h>

#include <cstdlib>
#include <vector>

namespace velt::test {

// Blocks are limited to 1 MiB. The allocator must outlive the context.
class SmallMemory {
 public:
  void set_as_allocator(velt_graph_context_t context) {
    VELTGraphContextSetWorkspaceAllocationCallback_v2(context, reallocate, release, 0, this);
    VELTGraphContextSetOutputAllocationCallback_v2(context, reallocate, release, 0, this);
  }

 private:
  static int reallocate(void* context, size_t, void** address, size_t alignment, size_t size) {
    void* block = nullptr;
    if (size > 1 << 20 || posix_memalign(&block, alignment, size) != 0) return -1;
    static_cast<SmallMemory*>(context)->blocks_.push_back(*address = block);
    return 0;
  }
  static void release(void* context, size_t) {
    for (void* block : static_cast<SmallMemory*>(context)->blocks_) std::free(block);
    static_cast<SmallMemory*>(context)->blocks_.clear();
  }
  std::vector<void*> blocks_;
};

}  // namespace velt::test
