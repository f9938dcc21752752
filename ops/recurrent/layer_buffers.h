// The weights and the buffers of a recurrent layer while its time loops run.
#pragma once

#include "foundation/small_vector.h"
#include "ops/recurrent/gate_matrices.h"
#include "ops/recurrent/time_loop_partition.h"

namespace velt {

// The packed weights and the biases of one direction of a recurrent layer. `bias` has a row for each gate, with a value
// for each unit. If the input and recurrent parts of a gate aren't added, one more row has the recurrent bias of this
// gate.
struct packed_layer_weights {
  gate_matrices input_weights, recurrent_weights, peephole_weights;
  float* bias;

  packed_layer_weights(size_t gates, const layer_sizes& sizes, float_allocator& allocator)
      : input_weights(gates, sizes.units), recurrent_weights(gates, sizes.units), peephole_weights(gates, sizes.units),
        bias(allocator.allocate(gates + 1, sizes.row_stride)) {}
};

// The buffers of one time loop. Inputs are multiplied by their weights for several steps at once. These steps have up
// to 256 rows, one for each sequence, so that the matrix product is fast and its result fits into the caches. A single
// step may have more rows.
inline constexpr size_t max_steps_at_once = 256;
struct time_loop_buffers {
  size_t max_steps, max_rows;
  size_t gate_stride, sum_stride;                // floats between the sums of two gates, and of two sequences
  packed_columns inputs;
  packed_columns previous_hidden, next_hidden;   // the states before and after the current step
  packed_columns previous_cells, next_cells;     // have no data if there are no peephole weights
  float *sums, *input_sums, *h, *c;          // the last three have a row for each sequence

  // Allocates the buffers for a time loop, which computes all steps of one direction for up to `rows_per_chunk`
  // sequences. `sums` has the weighted sums of all gates, with a row for each sequence of up to `max_steps` steps. If
  // threads share the units of a step, each chunk of units has its own rows. All other buffers only have a column or
  // row for each sequence. Peephole weights multiply the cell states, which must be kept as a matrix for them.
  time_loop_buffers(size_t gates, const time_loop_partition& partition, bool has_peepholes, float_allocator& allocator)
      : max_steps(count_steps_at_once(partition)), max_rows(max_steps * partition.rows_per_chunk),
        gate_stride(align_up(partition.units_per_chunk, size_t{16})),
        // The additional cache line keeps all rows from mapping to the same cache sets.
        sum_stride(gates * gate_stride + 16) {
    const layer_sizes& sizes = partition.sizes;
    const size_t rows = partition.rows_per_chunk;
    inputs = allocate_columns(sizes.inputs, max_rows, allocator);
    previous_hidden = allocate_columns(sizes.units, rows, allocator);
    next_hidden = allocate_columns(sizes.units, rows, allocator);
    if (has_peepholes) {
      previous_cells = allocate_columns(sizes.units, rows, allocator);
      next_cells = allocate_columns(sizes.units, rows, allocator);
    }
    sums = allocator.allocate(max_rows, sum_stride * partition.unit_chunk_count());
    input_sums = allocator.allocate(rows, sizes.row_stride);
    h = allocator.allocate(rows, sizes.row_stride);
    c = allocator.allocate(rows, sizes.row_stride);
  }

 private:
  static size_t count_steps_at_once(const time_loop_partition& partition) {
    const size_t steps = max_steps_at_once / std::max<size_t>(partition.rows_per_chunk, 1);
    return std::clamp<size_t>(steps, 1, std::max<size_t>(partition.sizes.steps, 1));
  }
};

// The buffers of a recurrent layer. Those of packed matrices must be allocated separately.
struct layer_buffers {
  std::optional<packed_layer_weights> weights[2];  // for each direction
  // For time loops that run in parallel. Usually there is one, which needs no allocation.
  small_vector<time_loop_buffers, 1> loop_buffers;

  layer_buffers(size_t gates, const time_loop_partition& partition, bool has_peepholes, float_allocator& allocator) {
    for (size_t d = 0; d < partition.sizes.directions; ++d) weights[d].emplace(gates, partition.sizes, allocator);
    for (size_t i = 0; i < partition.parallel_loop_count; ++i)
      loop_buffers.push_back({gates, partition, has_peepholes, allocator});
  }
};

}  // namespace velt
