// Planes shared out to threads, each with memory of its own.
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
  // `bytes` for each worker; layers that must not allocate claim at least `claimed` bytes for each from their arena,
  // and leave it alone if that is 0.
  plane_workers(const kept_filter_parameters& parameters, size_t bytes, std::optional<size_t> claimed)
      : parameters_(parameters), workers_(std::max<size_t>(1, thread_count_of(parameters))) {
    const bool has_arena =
        parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1 && claimed != size_t{0};
    const auto each = has_arena && claimed ? std::optional(std::max(bytes, *claimed)) : has_arena ? claimed : bytes;
    const auto all =
        each && *each < size_t{1} << 47 ? checked_mul(each_ = align_up(*each, size_t{16384}), workers_) : std::nullopt;
    if (!all) { failed_ = true; return; }
    size_ = bytes || has_arena ? *all : 0;
    if (has_arena) arena_ = parameters.memory + 1;
    memory_ =
        static_cast<std::byte*>(arena_ ? prealloc_claim_scratch(size_, *arena_) : filter_alloc(&parameters_, size_));
    failed_ = size_ != 0 && !memory_ && !only_measures();
  }
  ~plane_workers() {
    if (arena_) prealloc_release_scratch(*arena_, memory_, size_);
    else filter_free(&parameters_, memory_);
  }
  plane_workers(const plane_workers&) = delete;
  bool only_measures() const { return arena_ && arena_->measure_only; }
  bool failed() const { return failed_; }
  bool has_arena() const { return arena_ != nullptr; }

  // f(planes, rows, memory) for all planes below `count`, each of about `work` elements. If there are fewer planes than
  // workers, large ones are cut between their rows.
  template <class F> void run(size_t count, size_t rows, size_t work, F&& f) const {
    constexpr size_t piece = 0x10000;
    work = std::max<size_t>(1, work);
    const size_t planes = std::clamp<size_t>(piece / work, 1, std::max<size_t>(1, count / workers_)),
                 parts = count < workers_ ? std::clamp<size_t>(work / piece, 1, rows) : 1;
    parallel_apply((count + planes - 1) / planes * parts, workers_, [&](size_t i, size_t worker) {
      float* const memory = memory_ ? reinterpret_cast<float*>(memory_ + worker * each_) : nullptr;
      const size_t first = i / parts * planes;
      f(range{first, std::min(count, first + planes)}, even_chunk(rows, i % parts, parts), memory);
    });
  }

 private:
  const kept_filter_parameters& parameters_;
  size_t workers_, each_ = 0, size_ = 0;
  prealloc_arena* arena_ = nullptr;
  std::byte* memory_ = nullptr;
  bool failed_ = false;
};

}  // namespace velt
