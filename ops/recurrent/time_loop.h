// The loop over the time steps of a recurrent layer, for graphs and for layers of the C interface. Inputs are
// multiplied by their weights for many steps at once. Only the products with the previous states and the cells are
// computed step by step. All computations are in fp32, whatever the types of the tensors.
#pragma once

#include "ops/recurrent/cells.h"
#include "ops/recurrent/layer_buffers.h"

namespace velt {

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

  // Computes all steps. Multiplies the inputs of several steps by their weights at once, then computes these steps one
  // after another, and continues with the next ones. Iterations count steps in the order of computation: a reversed
  // loop begins with the last step. Sequences can have different lengths, so a step may have no input for some of them.
  // Finally, passes the last states of each sequence to the layer.
  void run_time_steps() {
    for (size_t first_iteration = 0; first_iteration < sizes_.steps; first_iteration += buffers_.max_steps) {
      const size_t end_iteration = std::min(sizes_.steps, first_iteration + buffers_.max_steps);
      multiply_inputs(first_iteration, end_iteration);
      for (size_t iteration = first_iteration; iteration < end_iteration; ++iteration) {
        const size_t step = step_of_iteration(iteration), sequence_count = active_sequence_count(step);
        if (sequence_count > 0)
          compute_step({.iteration = iteration,
                        .step = step,
                        .sequence_count = sequence_count,
                        .first_sum_row = first_sum_rows_[iteration - first_iteration]});
        layer_.finish_step(step, {sequences_.begin, sequences_.begin + sequence_count});
      }
    }
    const size_t total_sequence_count = sequences_.size();
    if (sizes_.steps == 0) load_initial_states(0, {0, total_sequence_count});  // they are also the last states
    for (size_t row = 0; row < total_sequence_count; ++row) {
      const size_t offset = row * sizes_.row_stride;
      layer_.finish_sequence(sequences_.begin + row, buffers_.h + offset, buffers_.c + offset);
    }
  }

 private:
  using Cell = std::remove_cvref_t<decltype(std::declval<Layer>().cell)>;

  // The peephole weights of this gate multiply the new cell state. Those of all other gates multiply the previous one.
  static constexpr size_t last_gate = Cell::gates - 1;

  struct time_step {
    size_t iteration, step;
    size_t sequence_count;                       // sequences that have an input at this step
    size_t first_sum_row;                        // see `first_sum_rows_`
  };

  // Returns the time step of an iteration. Reversed loops begin with the last step.
  size_t step_of_iteration(size_t iteration) const { return is_reversed_ ? sizes_.steps - 1 - iteration : iteration; }
  // Returns how many sequences of this loop have an input at this step.
  size_t active_sequence_count(size_t step) const {
    return std::clamp(layer_.row_count(step), sequences_.begin, sequences_.end) - sequences_.begin;
  }

  // Returns the sums of a row, for the chunk of units that begins with `units`. Each chunk has adjacent rows, one for
  // each sequence of each step.
  float* sums_ptr(range units, size_t row) const {
    const size_t unit_chunk = units.begin / partition_.units_per_chunk;
    return buffers_.sums + (unit_chunk * buffers_.max_rows + row) * buffers_.sum_stride;
  }

  // Computes the sums of all gates for several steps, from the inputs and the biases. The sums have a row for each
  // sequence of each step, so that a single matrix product computes them. For example, if these steps have 3, 3 and 2
  // sequences, `first_sum_rows_` is 0, 3, 6, 8.
  void multiply_inputs(size_t first_iteration, size_t end_iteration) {
    const size_t step_count = end_iteration - first_iteration;
    for (size_t i = 0; i < step_count; ++i)
      first_sum_rows_[i + 1] = first_sum_rows_[i] + active_sequence_count(step_of_iteration(first_iteration + i));
    constexpr size_t min_parallel_sequences = 16;  // loading fewer inputs isn't worth several threads
    const size_t sequence_count = sequences_.size();
    const size_t threads = sequence_count < min_parallel_sequences ? 1 : partition_.threads_per_step;
    parallel_apply(step_count, threads, [&](size_t i, size_t) {
      load_inputs(step_of_iteration(first_iteration + i), {first_sum_rows_[i], first_sum_rows_[i + 1]});
    });
    const size_t row_count = first_sum_rows_[step_count];
    partition_.for_each_unit_chunk([&](range units) {
      float* const sums = sums_ptr(units, 0);
      for (size_t gate = 0; gate < Cell::gates; ++gate)
        fill_with_biases(gate, units, row_count, sums + gate * buffers_.gate_stride);
      weights_.input_weights.accumulate_all_gates(units, buffers_.inputs, row_count, sums, buffers_.gate_stride,
                                                  buffers_.sum_stride);
    });
  }

  // Sets the sums of some units of a gate to their biases, in each row. `bias_row` is the gate, or `Cell::gates` for
  // the recurrent bias of `Cell::separate_sum_gate`.
  void fill_with_biases(size_t bias_row, range units, size_t row_count, float* gate_sums) const {
    const float* const biases = weights_.bias + bias_row * sizes_.row_stride + units.begin;
    for (size_t row = 0; row < row_count; ++row)
      std::copy_n(biases, pad_row(units.size()), gate_sums + row * buffers_.sum_stride);
  }

  // Loads the inputs of all sequences at a step into `rows` of the input buffer.
  void load_inputs(size_t step, range rows) const {
    for (size_t row = rows.begin; row < rows.end; ++row) {
      const size_t sequence = sequences_.begin + row - rows.begin;
      for (size_t first_input = 0; first_input < layer_.inputs; first_input += k_block_size) {
        const size_t count = std::min(k_block_size, layer_.inputs - first_input);
        layer_.load_input(step, sequence, first_input, count, buffers_.inputs.element_ptr(first_input, row));
      }
    }
  }

  // Loads the initial states of the sequences that begin at this step.
  void load_initial_states(size_t step, range rows) const {
    for (size_t row = rows.begin; row < rows.end; ++row) {
      float* const h = buffers_.h + row * sizes_.row_stride;
      float* const c = buffers_.c + row * sizes_.row_stride;
      layer_.load_states(step, sequences_.begin + row, h, c);
      buffers_.previous_hidden.write_column(0, sizes_.units, row, h);
      if (has_peepholes()) buffers_.previous_cells.write_column(0, sizes_.units, row, c);
    }
  }

  bool has_peepholes() const { return buffers_.next_cells.data; }
  bool last_gate_reads_cell() const { return weights_.peephole_weights.has_gate(last_gate); }

  void compute_step(const time_step& current) {
    const size_t previous_sequence_count =
        current.iteration == 0 ? 0 : active_sequence_count(step_of_iteration(current.iteration - 1));
    load_initial_states(current.step, {previous_sequence_count, current.sequence_count});
    partition_.for_each_unit_chunk([&](range units) { update_cells(current, units); });
    // The last gate needs the new cell states of all units, so it has to wait until all threads have computed them.
    if (last_gate_reads_cell())
      partition_.for_each_unit_chunk([&](range units) { finish_cells_with_peephole(current, units); });
    std::swap(buffers_.previous_hidden, buffers_.next_hidden);
    std::swap(buffers_.previous_cells, buffers_.next_cells);
  }

  // Computes the new cell states of some units. First adds the products with the previous hidden states to the sums of
  // the gates, and those of the peephole weights with the previous cell states. Also computes the new hidden states,
  // unless the last gate reads the new cell states: then `finish_cells_with_peephole` computes them later.
  void update_cells(const time_step& current, range units) const {
    float* const sums = sums_ptr(units, current.first_sum_row);
    const bool is_first = current.iteration == 0;  // without initial states, the first step has nothing to multiply
    if (!is_first || layer_.has_h) multiply_states(units, current.sequence_count, sums);
    if (!is_first || layer_.has_c) {
      for (size_t gate = 0; gate < last_gate; ++gate)
        weights_.peephole_weights.accumulate_gate(gate, units, buffers_.previous_cells, current.sequence_count,
                                                  sums + gate * buffers_.gate_stride, buffers_.sum_stride);
    }
    for (size_t row_index = 0; row_index < current.sequence_count; ++row_index) {
      const cell_row row = make_cell_row(current, units, row_index);
      layer_.cell.update_cell_state(row, layer_);  // the layer can cache intermediate values
      if (has_peepholes()) buffers_.next_cells.write_column(row.first_unit, row.unit_count, row_index, row.c);
      if (!last_gate_reads_cell()) finish_row(row, row_index);
    }
  }

  // Adds the peephole product of the last gate, and computes the new hidden states of some units.
  void finish_cells_with_peephole(const time_step& current, range units) const {
    float* const last_gate_sums = sums_ptr(units, current.first_sum_row) + last_gate * buffers_.gate_stride;
    weights_.peephole_weights.accumulate_gate(last_gate, units, buffers_.next_cells, current.sequence_count,
                                              last_gate_sums, buffers_.sum_stride);
    for (size_t row_index = 0; row_index < current.sequence_count; ++row_index)
      finish_row(make_cell_row(current, units, row_index), row_index);
  }

  cell_row make_cell_row(const time_step& current, range units, size_t row_index) const {
    const size_t offset = row_index * sizes_.row_stride + units.begin;
    return {.unit_count = units.size(),
            .gate_stride = buffers_.gate_stride,
            .sums = sums_ptr(units, current.first_sum_row + row_index),
            .input_sums = buffers_.input_sums + offset,
            .h = buffers_.h + offset,
            .c = buffers_.c + offset,
            .step = current.step,
            .sequence = sequences_.begin + row_index,
            .first_unit = units.begin};
  }

  void finish_row(const cell_row& row, size_t row_index) const {
    layer_.cell.update_hidden_state(row, layer_);
    layer_.process_state(row);
    buffers_.next_hidden.write_column(row.first_unit, row.unit_count, row_index, row.h);
  }

  // Adds the products with the previous hidden states to the sums of some units.
  void multiply_states(range units, size_t sequence_count, float* sums) const {
    if constexpr (Cell::separate_sum_gate < Cell::gates) separate_input_sums(units, sequence_count, sums);
    weights_.recurrent_weights.accumulate_all_gates(units, buffers_.previous_hidden, sequence_count, sums,
                                                    buffers_.gate_stride, buffers_.sum_stride);
  }

  // Moves the sums of `Cell::separate_sum_gate`, which only have the input part yet, to `input_sums`. Replaces them by
  // the recurrent bias, to which the recurrent part is added.
  void separate_input_sums(range units, size_t sequence_count, float* sums) const {
    float* const gate_sums = sums + Cell::separate_sum_gate * buffers_.gate_stride;
    for (size_t row = 0; row < sequence_count; ++row)
      std::copy_n(gate_sums + row * buffers_.sum_stride, units.size(),
                  buffers_.input_sums + row * sizes_.row_stride + units.begin);
    fill_with_biases(Cell::gates, units, sequence_count, gate_sums);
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
