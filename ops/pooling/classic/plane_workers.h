// Processes the planes of images on several threads, each with its own scratch buffer.
#pragma once

#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/memory.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

class plane_workers {
 public:
  // Allocates a scratch buffer of `scratch_size` bytes for each thread. If the layer has preallocated memory, the
  // buffers are taken from its arena, and have at least `min_arena_size` bytes each. The arena isn't used if
  // `min_arena_size` is 0.
  plane_workers(const stored_filter_parameters& parameters, size_t scratch_size, std::optional<size_t> min_arena_size)
      : parameters_(parameters), worker_count_(std::max<size_t>(1, layer_thread_count(parameters))) {
    const bool has_arena =
        parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1 && min_arena_size != size_t{0};
    const auto worker_size = has_arena && min_arena_size ? std::optional(std::max(scratch_size, *min_arena_size))
                             : has_arena                 ? min_arena_size
                                                         : scratch_size;
    const auto total_size = worker_size && *worker_size < size_t{1} << 47
                                ? checked_mul(worker_size_ = align_up(*worker_size, size_t{16384}), worker_count_)
                                : std::nullopt;
    if (!total_size) { has_failed_ = true; return; }
    total_size_ = scratch_size || has_arena ? *total_size : 0;
    if (has_arena) arena_ = parameters.memory + 1;
    scratch_ = static_cast<std::byte*>(arena_ ? prealloc_claim_scratch(total_size_, *arena_)
                                              : filter_alloc(&parameters_, total_size_));
    has_failed_ = total_size_ != 0 && !scratch_ && !measures_size_only();
  }
  ~plane_workers() {
    if (arena_) prealloc_release_scratch(*arena_, scratch_, total_size_);
    else filter_free(&parameters_, scratch_);
  }
  plane_workers(const plane_workers&) = delete;
  bool measures_size_only() const { return arena_ && arena_->measure_only; }
  bool has_allocation_failed() const { return has_failed_; }
  bool has_arena() const { return arena_ != nullptr; }

  // Calls process_planes(planes, rows, scratch) on several threads, for ranges that cover all planes. If there are
  // fewer planes than threads, large planes are split into ranges of rows.
  template <class F>
  void process_in_parallel(size_t plane_count, size_t row_count, size_t plane_elements, F&& process_planes) const {
    constexpr size_t chunk_elements = 0x10000;
    plane_elements = std::max<size_t>(1, plane_elements);
    const size_t planes_per_chunk = std::clamp<size_t>(chunk_elements / plane_elements, 1,
                                                       std::max<size_t>(1, plane_count / worker_count_)),
                 chunks_per_plane = plane_count < worker_count_
                                        ? std::clamp<size_t>(plane_elements / chunk_elements, 1, row_count)
                                        : 1;
    parallel_apply((plane_count + planes_per_chunk - 1) / planes_per_chunk * chunks_per_plane, worker_count_,
                   [&](size_t chunk_index, size_t worker_index) {
                     float* const scratch =
                         scratch_ ? reinterpret_cast<float*>(scratch_ + worker_index * worker_size_) : nullptr;
                     const size_t first_plane = chunk_index / chunks_per_plane * planes_per_chunk;
                     process_planes(range{first_plane, std::min(plane_count, first_plane + planes_per_chunk)},
                                    even_chunk(row_count, chunk_index % chunks_per_plane, chunks_per_plane), scratch);
                   });
  }

 private:
  const stored_filter_parameters& parameters_;
  size_t worker_count_, worker_size_ = 0, total_size_ = 0;
  prealloc_arena* arena_ = nullptr;
  std::byte* scratch_ = nullptr;
  bool has_failed_ = false;
};

}  // namespace velt
