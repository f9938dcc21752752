/*
 * Lends a per-thread buffer to one object at a time: the constructor moves it out of the thread's
 * slot or allocates a new one, and the destructor puts it back or frees it.
 */
#include "ops/recurrent/time_loop_partition.h"

#include "foundation/memory.h"
#include "foundation/per_thread.h"

#include <cstdlib>
#include <utility>

namespace velt {
namespace {

constexpr size_t max_cached_bytes = size_t{1} << 28;  // maximum size in bytes of the buffer that a thread keeps

struct cached_buffer {
  void* data = nullptr;
  size_t size = 0;
  void release() { std::free(data); }
};

}  // namespace

reusable_memory::reusable_memory(const filter_parameters& parameters, std::optional<size_t> floats)
    : parameters_(parameters), size_(checked_mul(floats, sizeof(float)).value_or(0)) {
  cached_buffer& cached = per_thread<cached_buffer>();
  const bool is_cached_buffer_large_enough = size_ > 0 && size_ <= cached.size;
  if (parameters.allocate || !is_cached_buffer_large_enough) {
    data = filter_alloc(&parameters, size_);
    return;
  }
  // Empties the slot, so a second object on this thread can't get the same buffer while this one
  // lives.
  data = std::exchange(cached.data, nullptr);
  // Takes over the full capacity: a 4 MiB buffer lent for 1 MiB goes back as 4 MiB.
  size_ = std::exchange(cached.size, 0);
}

reusable_memory::~reusable_memory() {
  cached_buffer& cached = per_thread<cached_buffer>();
  // Borrowing left size 0 in the slot, so the buffer returns unless another object has since
  // stored one at least as large.
  const bool replaces_cached_buffer = size_ > cached.size && size_ <= max_cached_bytes;
  if (data && !parameters_.allocate && replaces_cached_buffer) {
    std::swap(data, cached.data);                // frees the old buffer below
    cached.size = size_;
  }
  filter_free(&parameters_, data);
}

}  // namespace velt
