// Decides how threads share the work of a recurrent layer, and allocates the buffers of the layer.
#pragma once

#include "foundation/checked.h"
#include "foundation/loop_nest.h"
#include "foundation/work_split.h"
#include "platform/parallel.h"

#include <velt/types.h>

#include <optional>

namespace velt {

// A buffer for one call, aligned to 64 bytes. `data` is null if the size is nullopt or memory is exhausted. The thread
// keeps the buffer for its next call, unless the caller has own allocation functions. For a new large buffer, the
// system would have to map and clear pages, which takes longer than many steps.
class reusable_memory {
 public:
  reusable_memory(const filter_parameters& parameters, std::optional<size_t> floats);
  ~reusable_memory();
  reusable_memory(const reusable_memory&) = delete;
  void* data = nullptr;

 private:
  const filter_parameters& parameters_;
  size_t size_ = 0;
};

// Splits a buffer into arrays of floats, each aligned to 64 bytes. If the buffer is null, only computes the required
// size. So structs that allocate their arrays in the constructor are created twice:
//
//   float_allocator size_counter;
//   buffers(size_counter);
//   const reusable_memory memory(parameters, size_counter.used_floats());
//   float_allocator allocator(memory.data);
//   buffers b(allocator);
class float_allocator {
 public:
  explicit float_allocator(void* memory = nullptr) : memory_(static_cast<float*>(memory)) {}
  float* allocate(std::optional<size_t> count) {
    constexpr size_t floats_per_cache_line = 16;
    const size_t offset = used_floats_.value_or(0);
    used_floats_ = checked_add(checked_add(used_floats_, count), floats_per_cache_line - 1);
    if (used_floats_) *used_floats_ -= *used_floats_ % floats_per_cache_line;
    return memory_ ? memory_ + offset : nullptr;
  }
  float* allocate(size_t rows, size_t row_size) { return allocate(checked_mul(rows, row_size)); }
  std::optional<size_t> used_floats() const { return used_floats_; }

 private:
  float* memory_;
  std::optional<size_t> used_floats_ = 0;
};

// Returns the number of floats in a row of states or sums with its padding. Kernels process 16 floats at a time.
constexpr size_t pad_row(size_t length) { return align_up(length, size_t{16}); }

struct layer_sizes {
  size_t threads, steps, batch, inputs, units, directions;
  size_t row_stride = pad_row(units);            // floats between the states of two sequences
};

// How a recurrent layer is split for threads. The number of threads depends on the number of multiply-accumulates.
// - If the batch has many short rows, each thread computes all steps of some rows, and both directions run in parallel.
//   Threads don't have to wait for each other.
// - Otherwise, threads share the units of each step, unless an activation needs all units.
struct time_loop_partition {
  static constexpr size_t max_rows = 1024;       // maximum chunk size, so that sums fit into the caches
  const layer_sizes& sizes;
  size_t rows_per_chunk, units_per_chunk;
  size_t threads_per_step = 1;                   // threads that share the units of a step
  size_t parallel_loop_count = 1;                // time loops that run at the same time

  // Decides how threads share the work of a layer. A batch with many short rows is split into a chunk of rows for each
  // thread, which computes all steps of its rows. Otherwise, several threads share the units of a step if it has enough
  // work. If neither is the case, threads run several time loops side by side: a time loop computes all steps of one
  // direction for a chunk of rows. `needs_all_units` means that a cell must be computed for all units at once.
  time_loop_partition(const layer_sizes& layer, size_t gates, bool needs_all_units = false)
      : sizes(layer), rows_per_chunk(std::min(layer.batch, max_rows)), units_per_chunk(layer.units) {
    // Costs are in multiply-accumulates (MACs). Each weight is read once, and multiplied by a value of each sequence.
    // Reading it is estimated to take as long as 3 MACs.
    constexpr size_t macs_per_weight_read = 3;
    const size_t cost_per_input = (layer.batch + macs_per_weight_read) * layer.units * gates;
    if (has_many_short_rows()) {
      rows_per_chunk = std::min(rows_per_chunk, (layer.batch - 1) / layer.threads + 1);
    } else if (!needs_all_units) {
      // A step only multiplies the states of all units. The layer's inputs are multiplied for many steps at once.
      threads_per_step = useful_thread_count(cost_per_input * layer.units);
    }
    if (threads_per_step > 1) {
      units_per_chunk = chunk_length(layer.units, threads_per_step);
      return;
    }
    const size_t total_cost = cost_per_input * layer.steps * layer.directions * (layer.inputs + layer.units);
    parallel_loop_count = std::min(useful_thread_count(total_cost), time_loop_count());
  }

  size_t unit_chunk_count() const { return (sizes.units - 1) / units_per_chunk + 1; }
  // Calls f(units) for each chunk of units, on several threads.
  template <class F> void for_each_unit_chunk(const F& f) const {
    parallel_apply(unit_chunk_count(), threads_per_step, [&](size_t i, size_t) {
      f(range{i * units_per_chunk, std::min(sizes.units, (i + 1) * units_per_chunk)});
    });
  }
  // Calls f(direction, rows, memory) for both directions and all chunks of rows. `memory` is the index of a buffer,
  // below `parallel_loop_count`. Calls that run at the same time get different buffers.
  template <class F> void for_each_time_loop(const F& f) const {
    parallel_apply(time_loop_count(), parallel_loop_count, [&](size_t i, size_t worker) {
      const size_t direction = i % sizes.directions;
      const size_t first_row = i / sizes.directions * rows_per_chunk;
      f(direction, range{first_row, std::min(sizes.batch, first_row + rows_per_chunk)}, worker);
    });
  }

 private:
  // Whether each thread gets some rows, and none of them is long.
  bool has_many_short_rows() const {
    constexpr size_t max_short_row_length = 128, min_rows_per_thread = 4;
    return sizes.threads > 1 && std::max(sizes.units, sizes.inputs) <= max_short_row_length &&
           sizes.batch >= min_rows_per_thread * sizes.threads;
  }
  // Returns how many threads are worth their overhead, for a cost in MACs.
  size_t useful_thread_count(size_t cost) const {
    constexpr size_t min_cost_per_thread = size_t{1} << 18;
    return std::clamp<size_t>(cost / min_cost_per_thread, 1, sizes.threads);
  }
  size_t time_loop_count() const {
    return sizes.batch == 0 ? 0 : sizes.directions * ((sizes.batch - 1) / rows_per_chunk + 1);
  }
};

}  // namespace velt
