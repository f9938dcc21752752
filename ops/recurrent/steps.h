// What all recurrent layers share: memory in one block, and units that are cut for threads.
#pragma once

#include "foundation/checked.h"
#include "foundation/work_split.h"

#include <velt/types.h>

#include <optional>

namespace velt {

// Memory for one call, aligned to 64 bytes; null for a size that is not known, and when there is none. Unless the caller
// has functions of his own, the thread keeps it for the next call: a large block would come fresh from the system, which
// takes longer than many steps.
class step_memory {
 public:
  step_memory(const filter_parameters& from, std::optional<size_t> floats);
  ~step_memory();
  step_memory(const step_memory&) = delete;
  void* data = nullptr;

 private:
  const filter_parameters& from_;
  size_t size_ = 0;
};

// Places for floats, each aligned to 64 bytes. Without memory it only counts them.
class float_places {
 public:
  explicit float_places(void* memory = nullptr) : memory_(static_cast<float*>(memory)) {}
  float* take(std::optional<size_t> count) {
    const size_t start = used_.value_or(0);
    const auto end = used_ && count ? checked_add(start, *count) : std::nullopt,
               padded = end ? checked_add(*end, size_t{15}) : end;
    used_ = padded ? std::optional(*padded / 16 * 16) : padded;
    return memory_ ? memory_ + start : nullptr;
  }
  float* take(size_t a, size_t b) { return take(checked_mul(a, b)); }
  std::optional<size_t> used() const { return used_; }

 private:
  float* memory_;
  std::optional<size_t> used_ = 0;
};

// Every step waits for the last one, so that its units are shared out: whole ones, or blocks for as many threads as its
// products, `work` of them, are worth.
struct unit_blocks {
  size_t units, at_once, threads = 1;

  unit_blocks(size_t units, size_t work, size_t most_threads) : units(units), at_once(units) {
    constexpr size_t least_work = 1 << 16;
    threads = std::clamp<size_t>(work / least_work, 1, most_threads);
    if (threads > 1) at_once = cut_run(units, threads);
  }
  size_t count() const { return (units - 1) / at_once + 1; }
  // Calls f(first, count) for each block.
  template <class F> void for_each(const F& f) const {
    if (threads == 1) return f(size_t{0}, units);
    parallel_apply(count(), threads,
                   [&](size_t i, size_t) { f(i * at_once, std::min(at_once, units - i * at_once)); });
  }
};

// Steps whose inputs are multiplied together: enough rows for a fast product, and few enough for the caches.
constexpr size_t steps_at_once(size_t steps, size_t rows) {
  return std::clamp<size_t>(256 / std::max<size_t>(rows, 1), 1, std::max<size_t>(steps, 1));
}

}  // namespace velt
