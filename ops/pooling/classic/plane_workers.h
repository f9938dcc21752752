// Processes the planes of images on several threads, each with its own scratch buffer.
#pragma once

#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/memory.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// The planes that `plane_workers` processes.
struct plane_work {
  size_t plane_count = 0, elements_per_plane = 0;
  size_t splittable_row_count = 1;       // large planes may be split into up to so many ranges of rows
};

class plane_workers {
 public:
  // Allocates a scratch buffer of `scratch_bytes` bytes for each thread. If the layer has preallocated memory (an
  // arena), the buffers are taken from it, and have at least `min_arena_bytes` bytes each. The arena isn't used if
  // `min_arena_bytes` is 0. A `min_arena_bytes` of nullopt stands for an overflow, so that the allocation fails.
  plane_workers(const stored_filter_parameters& parameters, size_t scratch_bytes, std::optional<size_t> min_arena_bytes)
      : parameters_(parameters), worker_count_(std::max<size_t>(1, layer_thread_count(parameters))) {
    const bool has_preallocated_memory =
        parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1;
    const bool uses_arena = has_preallocated_memory && min_arena_bytes != size_t{0};
    if (!uses_arena) {
      if (scratch_bytes != 0) allocate(scratch_bytes);
    } else if (min_arena_bytes) {
      constexpr size_t scratch_arena = 1;                  // arena 0 holds the layers
      allocate_from_arena(parameters.memory[scratch_arena], std::max(scratch_bytes, *min_arena_bytes));
    } else {
      has_failed_ = true;
    }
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
  template <class F> void process_in_parallel(const plane_work& work, F&& process_planes) const {
    constexpr size_t elements_per_chunk = 1 << 16;
    const size_t plane_count = work.plane_count;
    const size_t elements_per_plane = std::max<size_t>(1, work.elements_per_plane);
    // A chunk consists of one or more whole planes, or of a range of rows of a single plane.
    const size_t planes_per_worker = std::max<size_t>(1, plane_count / worker_count_);
    const size_t planes_per_chunk = std::clamp<size_t>(elements_per_chunk / elements_per_plane, 1, planes_per_worker);
    size_t chunks_per_plane = 1;
    if (plane_count < worker_count_)
      chunks_per_plane = std::clamp<size_t>(elements_per_plane / elements_per_chunk, 1, work.splittable_row_count);
    const size_t chunk_count = (plane_count + planes_per_chunk - 1) / planes_per_chunk * chunks_per_plane;
    parallel_apply(chunk_count, worker_count_, [&](size_t chunk, size_t worker) {
      const size_t first_plane = chunk / chunks_per_plane * planes_per_chunk;
      const range planes{first_plane, std::min(plane_count, first_plane + planes_per_chunk)};
      const range rows = even_chunk(work.splittable_row_count, chunk % chunks_per_plane, chunks_per_plane);
      process_planes(planes, rows, scratch_of_worker(worker));
    });
  }

 private:
  void allocate(size_t bytes_per_worker) {
    if (set_buffer_size(bytes_per_worker))
      scratch_buffers_ = static_cast<std::byte*>(filter_alloc(&parameters_, total_bytes_));
    has_failed_ = !scratch_buffers_;
  }
  void allocate_from_arena(prealloc_arena& arena, size_t bytes_per_worker) {
    has_failed_ = !set_buffer_size(bytes_per_worker);
    if (has_failed_) return;
    arena_ = &arena;
    scratch_buffers_ = static_cast<std::byte*>(prealloc_claim_scratch(total_bytes_, arena));
    has_failed_ = !scratch_buffers_ && !measures_size_only();
  }
  // Returns false if the buffers are too large.
  bool set_buffer_size(size_t bytes_per_worker) {
    constexpr size_t alignment = 1 << 14, address_space_bytes = size_t{1} << 47;
    if (bytes_per_worker >= address_space_bytes) return false;
    bytes_per_worker_ = align_up(bytes_per_worker, alignment);
    const std::optional<size_t> total_bytes = checked_mul(bytes_per_worker_, worker_count_);
    total_bytes_ = total_bytes.value_or(0);
    return total_bytes.has_value();
  }
  float* scratch_of_worker(size_t worker) const {
    return scratch_buffers_ ? reinterpret_cast<float*>(scratch_buffers_ + worker * bytes_per_worker_) : nullptr;
  }

  const stored_filter_parameters& parameters_;
  size_t worker_count_, bytes_per_worker_ = 0, total_bytes_ = 0;
  prealloc_arena* arena_ = nullptr;
  std::byte* scratch_buffers_ = nullptr;
  bool has_failed_ = false;
};

}  // namespace velt
