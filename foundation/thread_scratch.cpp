#include "foundation/thread_scratch.h"

#include "foundation/per_thread.h"

#include <cstdlib>
#include <new>

namespace velt {

void* thread_scratch(size_t bytes) {
  struct memory {
    void* data = nullptr;
    size_t size = 0;
    void release() { std::free(data); }
  };
  memory& own = per_thread<memory>();
  if (own.size < bytes) {
    std::free(own.data);
    own.size = round_up(bytes, 4096);
    own.data = std::aligned_alloc(4096, own.size);
    if (!own.data) {
      own.size = 0;
      throw std::bad_alloc();
    }
  }
  return own.data;
}

}  // namespace velt
