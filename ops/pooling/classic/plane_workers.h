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
  // Allocates a scratch buffer of `scratch_bytes` bytes for each thread. If the layer has preallocated memory (an
  // arena), the buffers are taken from it, and have at least `min_arena_bytes` bytes each. The arena isn't used if
  // `min_arena_bytes` is 0.
  plane_workers(const stored_filter_parameters& parameters, size_t scratch_bytes, std::optional<size_t> min_arena_bytes)
      : parameters_(parameters), worker_count_(std::max<size_t>(1, layer_thread_count(parameters))) {
    const bool has_arena =
        parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1 && min_arena_bytes != size_t{0};
    const auto min_worker_bytes = has_arena && min_arena_bytes
                                      ? std::optional(std::max(scratch_bytes, *min_arena_bytes))
                                  : has_arena ? min_arena_bytes
                                              : scratch_bytes;
    const auto total_bytes =
        min_worker_bytes && *min_worker_bytes < size_t{1} << 47
            ? checked_mul(bytes_per_worker_ = align_up(*min_worker_bytes, size_t{16384}), worker_count_)
            : std::nullopt;
    if (!total_bytes) { has_failed_ = true; return; }
    total_bytes_ = scratch_bytes || has_arena ? *total_bytes : 0;
    if (has_arena) arena_ = parameters.memory + 1;
    scratch_buffers_ = static_cast<std::byte*>(arena_ ? prealloc_claim_scratch(total_bytes_, *arena_)
                                                      : filter_alloc(&parameters_, total_bytes_));
    has_failed_ = total_bytes_ != 0 && !scratch_buffers_ && !measures_size_only();
  }
  ~plane_workers() {
    if (arena_) prealloc_release_scratch(*arena_, scratch_buffers_, total_bytes_);
    else filter_free(&parameters_, scratch_buffers_);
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
                         scratch_buffers_
                             ? reinterpret_cast<float*>(scratch_buffers_ + worker_index * bytes_per_worker_)
                             : nullptr;
                     const size_t first_plane = chunk_index / chunks_per_plane * planes_per_chunk;
                     process_planes(range{first_plane, std::min(plane_count, first_plane + planes_per_chunk)},
                                    even_chunk(row_count, chunk_index % chunks_per_plane, chunks_per_plane), scratch);
                   });
  }

 private:
  const stored_filter_parameters& parameters_;
  size_t worker_count_, bytes_per_worker_ = 0, total_bytes_ = 0;
  prealloc_arena* arena_ = nullptr;
  std::byte* scratch_buffers_ = nullptr;
  bool has_failed_ = false;
};

}  // namespace velt
