#include "foundation/thread_scratch.h"

#include "foundation/checked.h"
#include "foundation/per_thread.h"

#include <cstdlib>
#include <new>

namespace velt {

// Returns scratch memory of at least `bytes` bytes, uninitialized and aligned to 4096 bytes. Each thread has a single
// buffer, which grows when necessary. So the next call on the same thread returns the same memory, or frees it. Throws
// std::bad_alloc.
void* thread_scratch(size_t bytes) {
  constexpr size_t page_size = 4096;
  struct scratch_buffer {
    void* data = nullptr;
    size_t size = 0;
    void release() { std::free(data); }
  };
  scratch_buffer& buffer = per_thread<scratch_buffer>();
  if (bytes <= buffer.size) return buffer.data;
  std::free(buffer.data);
  buffer.size = round_up(bytes, page_size);
  buffer.data = std::aligned_alloc(page_size, buffer.size);
  if (!buffer.data) {
    buffer.size = 0;
    throw std::bad_alloc();
  }
  return buffer.data;
}

}  // namespace velt
