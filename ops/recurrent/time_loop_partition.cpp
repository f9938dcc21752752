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
  if (!parameters.allocate && size_ > 0 && size_ <= cached.size) {
    data = std::exchange(cached.data, nullptr);
    size_ = std::exchange(cached.size, 0);
  } else {
    data = filter_alloc(&parameters, size_);
  }
}

reusable_memory::~reusable_memory() {
  cached_buffer& cached = per_thread<cached_buffer>();
  if (data && !parameters_.allocate && size_ <= max_cached_bytes && size_ > cached.size) {
    std::swap(data, cached.data);
    cached.size = size_;
  }
  filter_free(&parameters_, data);
}

}  // namespace velt
