/*
 * Allocates memory for floats and keeps up to one released block per thread, which a later request
 * without its own allocator takes over if it fits.
 */
#include "ops/recurrent/steps.h"

#include "foundation/memory.h"
#include "foundation/per_thread.h"

#include <cstdlib>
#include <utility>

namespace velt {
namespace {

constexpr size_t most_kept = size_t{1} << 28;    // bytes

struct kept_block {
  void* data = nullptr;
  size_t size = 0;
  void release() { std::free(data); }
};

}  // namespace

step_memory::step_memory(const filter_parameters& from, std::optional<size_t> floats)
    : from_(from), size_(checked_mul(floats, sizeof(float)).value_or(0)) {
  kept_block& last = per_thread<kept_block>();
  if (!from.allocate && size_ > 0 && size_ <= last.size) {
    data = std::exchange(last.data, nullptr);
    // Takes the block's full size: 100 bytes served from a 400-byte block still count as 400 when
    // it is kept again.
    size_ = std::exchange(last.size, 0);
  } else {
    data = filter_alloc(&from, size_);
  }
}

step_memory::~step_memory() {
  kept_block& last = per_thread<kept_block>();
  if (data && !from_.allocate && size_ <= most_kept && size_ > last.size) {
    // `data` now holds the smaller block kept before, or null, which is freed below.
    std::swap(data, last.data);
    last.size = size_;
  }
  filter_free(&from_, data);
}

}  // namespace velt
