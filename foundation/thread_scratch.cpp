#include "foundation/thread_scratch.h"

#include "foundation/per_thread.h"

#include <cstdlib>
#include <new>

namespace velt {

void* thread_scratch(size_t bytes) {
  struct scratch_buffer {
    void* data = nullptr;
    size_t size = 0;
    void release() { std::free(data); }
  };
  scratch_buffer& buffer = per_thread<scratch_buffer>();
  if (buffer.size < bytes) {
    std::free(buffer.data);
    buffer.size = round_up(bytes, 4096);
    buffer.data = std::aligned_alloc(4096, buffer.size);
    if (!buffer.data) {
      buffer.size = 0;
      throw std::bad_alloc();
    }
  }
  return buffer.data;
}

}  // namespace velt
