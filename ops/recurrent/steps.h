// What all recurrent layers share: memory in one block, and units that are cut for threads.
#pragma once

#include "foundation/checked.h"
#include "foundation/loop_nest.h"
#include "foundation/work_split.h"
#include "platform/parallel.h"

#include <velt/types.h>

#include <optional>

namespace velt {

// Memory for one call, aligned to 64 bytes; null for a size that is not known, and when there is none. Unless the
// caller has functions of his own, the thread keeps it for the next call: a large block would come fresh from the
// system, which takes longer than many steps.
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
    const auto padded = checked_add(checked_add(used_, count), 15);
    used_ = padded ? std::optional(*padded / 16 * 16) : padded;
    return memory_ ? memory_ + start : nullptr;
  }
  float* take(size_t a, size_t b) { return take(checked_mul(a, b)); }
  std::optional<size_t> used() const { return used_; }

 private:
  float* memory_;
  std::optional<size_t> used_ = 0;
};

struct layer_sizes {
  size_t threads, steps, batch, inputs, units, directions;
  size_t row = align_up(units, size_t{16});      // floats between the states of two sequences
};

// How a layer is cut for threads, as many as its products are worth. Of a batch of many short rows, each thread takes
// some through all steps, and both directions run side by side: nobody waits. Otherwise threads share the units of each
// step, unless an activation needs them all.
struct walk_cutting {
  static constexpr size_t most_rows = 1024;      // that take the steps together: sums of more would leave the caches
  const layer_sizes& of;
  size_t rows_at_once, units_at_once;
  size_t threads = 1, walks_at_once;             // for the units of a step, and for rows and directions

  walk_cutting(const layer_sizes& of, size_t gates, bool needs_all_units)
      : of(of), rows_at_once(std::min(of.batch, most_rows)), units_at_once(of.units) {
    constexpr size_t short_row = 128;
    const size_t of_step = (of.batch + 3) * of.units * gates;  // a weight is read in the time of three products
    const auto worth = [&](size_t products) { return std::clamp<size_t>(products >> 18, 1, of.threads); };
    if (of.threads > 1 && std::max(of.units, of.inputs) <= short_row && of.batch >= 4 * of.threads)
      rows_at_once = std::min(rows_at_once, (of.batch - 1) / of.threads + 1);
    else if (!needs_all_units)
      threads = worth(of_step * of.units);
    if (threads > 1) units_at_once = chunk_length(of.units, threads);
    const size_t all = of_step * of.steps * of.directions * (of.inputs + of.units);
    walks_at_once = threads > 1 ? 1 : std::min(worth(all), walks());
  }

  size_t blocks() const { return (of.units - 1) / units_at_once + 1; }
  // Calls f(units) for each block of a step.
  template <class F> void for_each_block(const F& f) const {
    parallel_apply(blocks(), threads, [&](size_t i, size_t) {
      f(range{i * units_at_once, std::min(of.units, (i + 1) * units_at_once)});
    });
  }
  // Calls f(direction, rows, memory) for both directions and all chunks of rows; `memory` numbers what runs side by
  // side.
  template <class F> void for_each_walk(const F& f) const {
    parallel_apply(walks(), walks_at_once, [&](size_t i, size_t worker) {
      const size_t first = i / of.directions * rows_at_once;
      f(i % of.directions, range{first, std::min(of.batch, first + rows_at_once)}, worker);
    });
  }

 private:
  size_t walks() const { return of.batch == 0 ? 0 : of.directions * ((of.batch - 1) / rows_at_once + 1); }
};

}  // namespace velt
