// The loop over the time steps of a recurrent layer, for graphs and for layers of the C interface. Inputs are
// multiplied by their weights for many steps at once. Only the products with the previous states and the cells are
// computed step by step. All computations are in fp32, whatever the types of the tensors.
#pragma once

#include "ops/recurrent/cells.h"
#include "ops/recurrent/gate_matrices.h"
#include "ops/recurrent/time_loop_partition.h"

#include <vector>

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
  packed_columns inputs, hidden[2], cells[2];
  float *sums, *recurrent_sums, *h, *c;          // the last three have a row for each sequence

  time_loop_buffers(size_t gates, const time_loop_partition& partition, bool has_peepholes, float_allocator& allocator)
      : max_steps(std::clamp<size_t>(max_steps_at_once / std::max<size_t>(partition.rows_per_chunk, 1), 1,
                                     std::max<size_t>(partition.sizes.steps, 1))),
        max_rows(max_steps * partition.rows_per_chunk), gate_stride(align_up(partition.units_per_chunk, size_t{16})),
        sum_stride(gates * gate_stride + 16) {
    const layer_sizes& sizes = partition.sizes;
    const size_t rows = partition.rows_per_chunk;
    const auto allocate_columns = [&](size_t depth, size_t count) {
      return packed_columns{allocator.allocate(packed_columns::required_floats(depth, count)), count};
    };
    inputs = allocate_columns(sizes.inputs, max_rows);
    for (packed_columns& columns : hidden) columns = allocate_columns(sizes.units, rows);
    if (has_peepholes)
      for (packed_columns& columns : cells) columns = allocate_columns(sizes.units, rows);
    sums = allocator.allocate(max_rows, sum_stride * partition.unit_chunk_count());
    for (float** buffer : {&recurrent_sums, &h, &c}) *buffer = allocator.allocate(rows, sizes.row_stride);
  }
};

// All buffers of a recurrent layer.
struct layer_buffers {
  std::optional<packed_layer_weights> weights[2];  // for each direction
  std::vector<time_loop_buffers> loop_buffers;   // for time loops that run in parallel

  // Calls `allocate_weights` for the weights of each direction. It must allocate buffers for all matrices that are
  // packed.
  template <class Reserve>
  layer_buffers(size_t gates, const time_loop_partition& partition, bool has_peepholes, float_allocator& allocator,
                const Reserve& allocate_weights) {
    for (size_t d = 0; d < partition.sizes.directions; ++d)
      allocate_weights(weights[d].emplace(gates, partition.sizes, allocator));
    for (size_t i = 0; i < partition.parallel_loop_count; ++i)
      loop_buffers.emplace_back(gates, partition, has_peepholes, allocator);
  }
};

// Computes all steps of one direction for some sequences of the batch. Sequences are sorted by length, so later steps
// may have fewer sequences. A layer must have these members:
//
//   cell                            one of cells.h
//   has_h, has_c                    whether there are initial states; otherwise they are 0
//   row_count(t)                    the number of sequences at step t
//   inputs                          the number of input values of a sequence at each step
//   load_input(t, b, k, n, out)     loads n input values of sequence b, from k on
//   load_states(t, b, h, c)         loads the initial states of a sequence that begins at step t
//   cache_values(row, slot, values) receives intermediate values of an LSTM
//   process_state(row)              receives the new states of some units, and can modify them
//   finish_step(t, rows)            is called after each step
//   finish_sequence(b, h, c)        receives the last states of a sequence
template <class Layer> class time_loop {
 public:
  time_loop(const Layer& layer, const time_loop_partition& partition, const packed_layer_weights& weights,
            const time_loop_buffers& buffers, bool is_reversed, range sequences)
      : layer_(layer), sizes_(partition.sizes), partition_(partition), weights_(weights), buffers_(buffers),
        is_reversed_(is_reversed), sequences_(sequences) {
    first_sum_rows_[0] = 0;
  }

  void run_time_steps() {
    for (size_t first_iteration = 0; first_iteration < sizes_.steps; first_iteration += buffers_.max_steps) {
      const size_t end_iteration = std::min(sizes_.steps, first_iteration + buffers_.max_steps);
      multiply_inputs(first_iteration, end_iteration);
      for (size_t iteration = first_iteration; iteration < end_iteration; ++iteration) {
        const size_t step = step_of_iteration(iteration);
        if (active_sequence_count(step) > 0)
          compute_step(iteration, step, active_sequence_count(step), first_sum_rows_[iteration - first_iteration]);
        layer_.finish_step(step, {sequences_.begin, sequences_.begin + active_sequence_count(step)});
      }
    }
    if (sizes_.steps == 0) load_initial_states(0, 0, sequences_.end - sequences_.begin);
    for (size_t sequence = sequences_.begin, offset = 0; sequence < sequences_.end;
         ++sequence, offset += sizes_.row_stride)
      layer_.finish_sequence(sequence, buffers_.h + offset, buffers_.c + offset);
  }

 private:
  using Cell = std::remove_cvref_t<decltype(std::declval<Layer>().cell)>;

  // Returns the time step of an iteration. Reversed loops begin with the last step.
  size_t step_of_iteration(size_t iteration) const { return is_reversed_ ? sizes_.steps - 1 - iteration : iteration; }
  // Returns how many sequences of this loop have an input at this step.
  size_t active_sequence_count(size_t step) const {
    return std::clamp(layer_.row_count(step), sequences_.begin, sequences_.end) - sequences_.begin;
  }

  // Returns the sums of a row, for the chunk of units that begins with `units`. Each chunk has adjacent rows, one for
  // each sequence of each step.
  float* sums_ptr(range units, size_t row) const {
    return buffers_.sums + (units.begin / partition_.units_per_chunk * buffers_.max_rows + row) * buffers_.sum_stride;
  }

  void multiply_inputs(size_t first_iteration, size_t end_iteration) {
    for (size_t iteration = first_iteration; iteration < end_iteration; ++iteration)
      first_sum_rows_[iteration - first_iteration + 1] =
          first_sum_rows_[iteration - first_iteration] + active_sequence_count(step_of_iteration(iteration));
    const size_t threads = sequences_.end - sequences_.begin < 16 ? 1 : partition_.threads_per_step;
    parallel_apply(end_iteration - first_iteration, threads, [&](size_t i, size_t) {
      for (size_t row = first_sum_rows_[i]; row < first_sum_rows_[i + 1]; ++row)
        for (size_t first_input = 0; first_input < layer_.inputs; first_input += k_block_size)
          layer_.load_input(step_of_iteration(first_iteration + i), sequences_.begin + row - first_sum_rows_[i],
                            first_input, std::min(k_block_size, layer_.inputs - first_input),
                            buffers_.inputs.element_ptr(first_input, row));
    });
    partition_.for_each_unit_chunk([&](range units) {
      weights_.input_weights.accumulate_all_gates(units, buffers_.inputs,
                                                  first_sum_rows_[end_iteration - first_iteration], sums_ptr(units, 0),
                                                  buffers_.gate_stride, buffers_.sum_stride, weights_.bias);
    });
  }

  // Loads the initial states of the sequences that begin at this step.
  void load_initial_states(size_t loaded_sequence_count, size_t step, size_t sequence_count) const {
    for (size_t row = loaded_sequence_count; row < sequence_count; ++row) {
      float *const h = buffers_.h + row * sizes_.row_stride, *const c = buffers_.c + row * sizes_.row_stride;
      layer_.load_states(step, sequences_.begin + row, h, c);
      buffers_.hidden[0].write_column(0, sizes_.units, row, h);
      if (buffers_.cells[0].data) buffers_.cells[0].write_column(0, sizes_.units, row, c);
    }
  }

  void compute_step(size_t iteration, size_t step, size_t sequence_count, size_t first_sum_row) {
    load_initial_states(iteration == 0 ? 0 : active_sequence_count(step_of_iteration(iteration - 1)), step,
                        sequence_count);
    const bool has_h = iteration > 0 || layer_.has_h, has_c = iteration > 0 || layer_.has_c;
    const auto make_cell_row = [&](range units, size_t row_index) -> cell_row {
      const size_t offset = row_index * sizes_.row_stride + units.begin;
      return {.unit_count = units.end - units.begin,
              .gate_stride = buffers_.gate_stride,
              .sums = sums_ptr(units, first_sum_row + row_index),
              .recurrent_sums = buffers_.recurrent_sums + offset,
              .h = buffers_.h + offset,
              .c = buffers_.c + offset,
              .step = step,
              .sequence = sequences_.begin + row_index,
              .first_unit = units.begin};
    };
    const auto finish_row = [&](const cell_row& row, size_t row_index) {
      layer_.cell.update_hidden_state(row, layer_);
      layer_.process_state(row);
      buffers_.hidden[1].write_column(row.first_unit, row.unit_count, row_index, row.h);
    };
    constexpr size_t last_gate = Cell::gates - 1;  // peephole weights of this gate multiply the new cell state
    partition_.for_each_unit_chunk([&](range units) {
      float* const sums = sums_ptr(units, first_sum_row);
      if (has_h) multiply_states(units, sequence_count, sums);
      for (size_t gate = 0; gate < last_gate && has_c; ++gate)
        weights_.peephole_weights.accumulate_gate(gate, units, buffers_.cells[0], sequence_count,
                                                  sums + gate * buffers_.gate_stride, buffers_.sum_stride);
      for (size_t row_index = 0; row_index < sequence_count; ++row_index) {
        const cell_row row = make_cell_row(units, row_index);
        layer_.cell.update_cell_state(row, layer_);
        if (buffers_.cells[1].data) buffers_.cells[1].write_column(row.first_unit, row.unit_count, row_index, row.c);
        if (!weights_.peephole_weights.has_gate(last_gate)) finish_row(row, row_index);
      }
    });
    if (weights_.peephole_weights.has_gate(last_gate))
      partition_.for_each_unit_chunk([&](range units) {
        weights_.peephole_weights.accumulate_gate(last_gate, units, buffers_.cells[1], sequence_count,
                                                  sums_ptr(units, first_sum_row) + last_gate * buffers_.gate_stride,
                                                  buffers_.sum_stride);
        for (size_t row_index = 0; row_index < sequence_count; ++row_index)
          finish_row(make_cell_row(units, row_index), row_index);
      });
    std::swap(buffers_.hidden[0], buffers_.hidden[1]);
    std::swap(buffers_.cells[0], buffers_.cells[1]);
  }

  void multiply_states(range units, size_t sequence_count, float* sums) const {
    const gate_matrices& weights = weights_.recurrent_weights;
    if constexpr (Cell::separate_sum_gate == Cell::gates)
      return weights.accumulate_all_gates(units, buffers_.hidden[0], sequence_count, sums, buffers_.gate_stride,
                                          buffers_.sum_stride);
    for (size_t gate = 0; gate < Cell::gates; ++gate)
      if (gate != Cell::separate_sum_gate)
        weights.accumulate_gate(gate, units, buffers_.hidden[0], sequence_count, sums + gate * buffers_.gate_stride,
                                buffers_.sum_stride);
      else
        weights.accumulate_gate(gate, units, buffers_.hidden[0], sequence_count, buffers_.recurrent_sums + units.begin,
                                sizes_.row_stride, weights_.bias + Cell::gates * sizes_.row_stride + units.begin);
  }

  const Layer& layer_;
  const layer_sizes& sizes_;
  const time_loop_partition& partition_;
  const packed_layer_weights& weights_;
  time_loop_buffers buffers_;
  const bool is_reversed_;
  const range sequences_;
  // For each iteration of the current matrix product, the first row of its sums. Each iteration has a row for each
  // active sequence.
  size_t first_sum_rows_[max_steps_at_once + 1];
};

}  // namespace velt
