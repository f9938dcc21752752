// The loop over the time steps of a recurrent layer, for many sequences with few units, such as recursive filters for
// hundreds of signals. `time_loop` calls several functions for each sequence at each step, which would take longer than
// the arithmetic. Here, all matrices are transposed: a row has the values of one unit for all sequences. So a step
// needs only a few calls. The results have the same bits, because products are added in the same order.
#pragma once

#include "foundation/call_memory.h"
#include "kernels/gemm/gemm_kernels.h"
#include "ops/recurrent/graph_layer.h"

namespace velt {

// The values of some sequences at a time step. Each array has a row of all sequences for each input or unit. `sums` has
// the rows of all units for each gate.
struct transposed_states {
  static constexpr size_t max_inputs = 16;       // that are loaded at once
  range sequences;
  size_t row_stride, array_size;                 // in floats: of a row, and of an array with a row for each unit
  float *inputs, *h, *c, *input_sums, *sums;

  transposed_states(size_t gates, size_t units, range chunk, float_allocator& allocator)
      : sequences(chunk), row_stride(pad_row(chunk.size())), array_size(units * row_stride),
        inputs(allocator.allocate(max_inputs, row_stride)), h(allocator.allocate(array_size)),
        c(allocator.allocate(array_size)), input_sums(allocator.allocate(array_size)),
        sums(allocator.allocate(gates, array_size)) {}
};

template <class Cell> class transposed_time_loop {
 public:
  // Whether this loop is faster than `time_loop`. The limits are measured.
  static bool is_fast(const layer_sizes& sizes) {
    constexpr size_t min_sequences = 8, max_units = 16, max_inputs = 64;
    return sizes.batch >= std::max(min_sequences, sizes.units) && sizes.units <= max_units &&
           sizes.inputs <= max_inputs;
  }

  transposed_time_loop(const graph_layer<Cell>& layer, const direction_weights& weights, bool reset_after)
      : layer_(layer), units_(layer.sizes.units), input_weights_(transpose_weights(weights.input_weights)),
        recurrent_weights_(transpose_weights(weights.recurrent_weights)),
        biases_(allocate_floats((Cell::gates + 1) * layer.sizes.row_stride)) {
    load_biases(weights, layer.tensors.input.data_type, reset_after, kind_of<Cell>, layer.sizes, biases_.get());
  }

  // Computes all steps for some sequences.
  void run_time_steps(range sequences) const {
    constexpr size_t max_sequences = 240;        // that are computed at once, so that their states stay in the caches
    float_allocator size_counter;
    const range longest_chunk = {0, std::min(sequences.size(), max_sequences)};
    transposed_states(Cell::gates, units_, longest_chunk, size_counter);
    const float_buffer memory = allocate_floats(*size_counter.used_floats());
    for_each_subrange(sequences, max_sequences, [&](range chunk) {
      float_allocator allocator(memory.get());
      compute_sequences(transposed_states(Cell::gates, units_, chunk, allocator));
    });
  }

 private:
  static constexpr bool has_cell_state = kind_of<Cell>.has_cell_state;

  // Returns a row of fp32 weights for each unit of each gate.
  static float_buffer transpose_weights(const view& weights) {
    const size_t row_count = weights.size[0], column_count = weights.size[1];
    float_buffer transposed_weights = allocate_floats(row_count * column_count);
    const element_conversion to_fp32(weights.data_type, VELTDataTypeFloat32);
    to_fp32.convert_transposed({.width = column_count, .height = row_count}, {weights.data, row_stride(weights)},
                               {transposed_weights.get(), row_count});
    return transposed_weights;
  }

  void compute_sequences(const transposed_states& states) const {
    // The kernels also compute the padding of the rows, for which denormals would be slow.
    std::fill_n(states.inputs, transposed_states::max_inputs * states.row_stride, 0.0f);
    std::fill_n(states.h, states.array_size, 0.0f);
    std::fill_n(states.c, states.array_size, 0.0f);
    constexpr size_t first_step = 0;             // the only one, except in inputs and outputs
    const range units = {layer_.first_unit, layer_.first_unit + units_};
    load_rows(states, layer_.tensors.initial_h, first_step, units, states.h);
    if (has_cell_state) load_rows(states, layer_.tensors.initial_c, first_step, units, states.c);

    const size_t steps = layer_.sizes.steps;
    for (size_t iteration = 0; iteration < steps; ++iteration) {
      const size_t step = layer_.is_reversed ? steps - 1 - iteration : iteration;
      multiply_inputs(states, step);
      multiply_states(states);
      update_states(states);
      if (layer_.params.output_sequence)
        store_rows(states, states.h, layer_.tensors.output, layer_.output_step(step));
    }
    if (!layer_.params.output_sequence) store_rows(states, states.h, layer_.tensors.output, first_step);
    store_rows(states, states.h, layer_.tensors.last_h, first_step);
    if (has_cell_state) store_rows(states, states.c, layer_.tensors.last_c, first_step);
  }

  // Sets the sums of all gates to the biases, and adds the products of the inputs.
  void multiply_inputs(const transposed_states& states, size_t step) const {
    for (size_t gate = 0; gate < Cell::gates; ++gate)
      fill_with_biases(gate, states, states.sums + gate * states.array_size);
    for_each_subrange({0, layer_.inputs}, transposed_states::max_inputs, [&](range inputs) {
      load_rows(states, layer_.tensors.input, step, inputs, states.inputs);
      const weight_columns weights = {
          .data = input_weights_.get() + inputs.begin, .row_stride = layer_.inputs, .count = inputs.size()};
      accumulate_product(weights, states.inputs, states);
    });
  }

  // Adds the products of the previous hidden states to the sums of all gates. The sums of `Cell::separate_sum_gate`,
  // which only have the input part yet, are first moved to `input_sums`, and replaced by the recurrent bias.
  void multiply_states(const transposed_states& states) const {
    if constexpr (Cell::separate_sum_gate < Cell::gates) {
      float* const gate_sums = states.sums + Cell::separate_sum_gate * states.array_size;
      std::copy_n(gate_sums, states.array_size, states.input_sums);
      fill_with_biases(Cell::gates, states, gate_sums);
    }
    const weight_columns weights = {.data = recurrent_weights_.get(), .row_stride = units_, .count = units_};
    accumulate_product(weights, states.h, states);
  }

  // Computes the new states of all units and sequences as one row of a cell, which is elementwise.
  void update_states(const transposed_states& states) const {
    const cell_row all_rows = {.unit_count = states.array_size,
                               .gate_stride = states.array_size,
                               .sums = states.sums,
                               .input_sums = states.input_sums,
                               .h = states.h,
                               .c = states.c};
    layer_.cell.update_cell_state(all_rows, layer_);
    layer_.cell.update_hidden_state(all_rows, layer_);
    layer_.round_states(states.h, states.array_size);
    if (has_cell_state) layer_.round_states(states.c, states.array_size);
  }

  // Some columns of a weight matrix, which has a row for each unit of each gate.
  struct weight_columns {
    const float* data;
    size_t row_stride, count;
  };
  // Multiplies a row of values for each weight column by the weights, and adds the products to the sums of all gates.
  void accumulate_product(const weight_columns& weights, const float* values, const transposed_states& states) const {
    const size_t row_stride = states.row_stride;
    const gemm_block block = {.m = row_stride,
                              .n = Cell::gates * units_,
                              .k = weights.count,
                              .b = weights.data,
                              .ldb = weights.row_stride,
                              .output = gemm_output::accumulating(states.sums, row_stride)};
    select_kernels_for_cpu(gemm_table).accumulate_panel_product({block, values, micropanel_rows, row_stride});
  }

  void fill_with_biases(size_t bias_row, const transposed_states& states, float* sums) const {
    const float* const biases = biases_.get() + bias_row * layer_.sizes.row_stride;
    for (size_t unit = 0; unit < units_; ++unit)
      std::fill_n(sums + unit * states.row_stride, states.row_stride, biases[unit]);
  }

  // Copies some columns of a tensor to `rows`, for one step.
  void load_rows(const transposed_states& states, const view& tensor, size_t step, range columns, float* rows) const {
    const range sequences = states.sequences;
    layer_.to_fp32.convert_transposed({.width = columns.size(), .height = sequences.size()},
                                      {unit_ptr(tensor, sequences.begin, columns.begin, step), row_stride(tensor)},
                                      {rows, states.row_stride});
  }
  // Copies a row for each unit to the columns of a tensor that belong to this direction.
  void store_rows(const transposed_states& states, const float* rows, const view& tensor, size_t step) const {
    const range sequences = states.sequences;
    layer_.from_fp32.convert_transposed(
        {.width = sequences.size(), .height = units_}, {rows, states.row_stride},
        {unit_ptr(tensor, sequences.begin, layer_.first_unit, step), row_stride(tensor)});
  }
  // Returns the distance between the values of two sequences in a tensor, or between two rows of weights.
  static size_t row_stride(const view& tensor) { return static_cast<size_t>(tensor.stride[tensor.rank - 2]); }

  const graph_layer<Cell>& layer_;
  const size_t units_;
  const float_buffer input_weights_, recurrent_weights_, biases_;
};

}  // namespace velt
