#include "ops/recurrent/classic/lstm_passes.h"

#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/gemm/gemm.h"
#include "ops/recurrent/classic/lstm_gradients.h"
#include "ops/recurrent/classic/lstm_weights.h"

#include <algorithm>
#include <array>
#include <vector>

namespace velt {
namespace {

// --- Backpropagation through one direction of a layer ----------------------------------------------------------

// Packed transposed weights. The gradients of the gates are multiplied by them to get the gradients of the states.
struct transposed_weights {
  gate_matrices recurrent_weights, peephole_weights;

  transposed_weights(const lstm_call& call, float_allocator& allocator)
      : recurrent_weights(lstm_gate_count, call.units), peephole_weights(lstm_gate_count, call.units) {
    allocate_packed_weights(call, lstm_weight_kind::recurrent, weight_rows::inputs, recurrent_weights, allocator);
    allocate_packed_weights(call, lstm_weight_kind::peephole, weight_rows::inputs, peephole_weights, allocator);
  }
  void pack(const lstm_call& call, lstm_sublayer sublayer, float* buffer) {
    pack_gate_weights(call, lstm_weight_kind::recurrent, weight_rows::inputs, sublayer, buffer, recurrent_weights);
    pack_gate_weights(call, lstm_weight_kind::peephole, weight_rows::inputs, sublayer, buffer, peephole_weights);
  }
};

struct backward_loop_buffers {
  // Gradients of the gates, at the step that is being processed and at the one that was processed before it.
  packed_columns gate_deltas[lstm_gate_count], previous_gate_deltas[lstm_gate_count];
  float *hidden_delta, *cell_delta;              // gradients of the states, with a row for each sequence
  float *first_temp_row, *second_temp_row;       // temporary values of one row

  backward_loop_buffers(const lstm_call& call, size_t rows, float_allocator& allocator)
      : hidden_delta(allocator.allocate(rows, call.row_stride)), cell_delta(allocator.allocate(rows, call.row_stride)),
        first_temp_row(allocator.allocate(call.row_stride)), second_temp_row(allocator.allocate(call.row_stride)) {
    for (packed_columns& columns : previous_gate_deltas) columns = allocate_columns(call.units, rows, allocator);
    for (packed_columns& columns : gate_deltas) columns = allocate_columns(call.units, rows, allocator);
  }
};

// The gradients of a layer's outputs. For the last layer, the caller provides them in `descriptors`. For all others,
// the layer above has computed them in `upper_layer_deltas`, and dropout is applied to them. The gradients of the final
// states are in `descriptors` for all layers.
struct result_gradients {
  const lstm_descriptor& descriptors;
  float* upper_layer_deltas;                     // null for the last layer
  size_t row_stride;                             // of `upper_layer_deltas`
  const dropout_filter* dropout;                 // null if there is no dropout
};

// Computes the gradients of all gates at all steps, from the last step to the first one, for one direction of a layer
// and a range of sequences. `gate_delta_rows` receives them, with a row for each sequence of each step.
class backward_time_loop {
 public:
  backward_time_loop(const lstm_call& call, const time_loop_partition& partition, const lstm_cache& cache,
                     const transposed_weights& weights, backward_loop_buffers& buffers,
                     const result_gradients& output_gradients, float* gate_delta_rows, lstm_sublayer sublayer,
                     range sequences)
      : call_(call), partition_(partition), cache_(cache), weights_(weights), buffers_(buffers),
        output_gradients_(output_gradients), gate_delta_rows_(gate_delta_rows), sublayer_(sublayer),
        sequences_(sequences) {}

  void run_time_steps(const lstm_descriptor& initial_state_gradients) {
    for (size_t iteration = 0; iteration < call_.steps; ++iteration) compute_step(iteration);
    partition_.for_each_unit_chunk([&](range units) { backpropagate_states(call_.steps, units); });
    store_initial_state_gradients(initial_state_gradients);
  }

 private:
  // Some units of a sequence at a step. `row` is the index of the sequence in this loop.
  struct step_units { size_t step, row, first_unit, unit_count; };

  size_t step_of_iteration(size_t iteration) const {
    return sublayer_.direction == 0 ? call_.steps - 1 - iteration : iteration;
  }
  // Returns how many sequences of this loop have an input at this step.
  size_t active_sequence_count(size_t step) const {
    return std::clamp(call_.row_count(step), sequences_.begin, sequences_.end) - sequences_.begin;
  }
  // Returns the number of sequences at the previously processed step.
  size_t previous_sequence_count(size_t iteration) const {
    return iteration == 0 ? 0 : active_sequence_count(step_of_iteration(iteration - 1));
  }

  float* hidden_delta_row(size_t row) const { return buffers_.hidden_delta + row * call_.row_stride; }
  float* cell_delta_row(size_t row) const { return buffers_.cell_delta + row * call_.row_stride; }
  const float* cached_values(size_t slot, const step_units& units) const {
    return cache_.row_ptr(slot, sublayer_, units.step, sequences_.begin + units.row) + units.first_unit;
  }

  void compute_step(size_t iteration) {
    const size_t step = step_of_iteration(iteration), row_count = active_sequence_count(step);
    apply_dropout_to_output_deltas(step, row_count);
    partition_.for_each_unit_chunk([&](range units) { compute_unit_chunk(iteration, step, row_count, units); });
    // The peephole weights of the output gate need its gradients for all units, so they have to wait until all threads
    // have computed them.
    if (output_gate_reads_cell())
      partition_.for_each_unit_chunk([&](range units) { finish_unit_chunk_with_peephole(step, row_count, units); });
    std::swap(buffers_.previous_gate_deltas, buffers_.gate_deltas);
  }

  bool output_gate_reads_cell() const { return weights_.peephole_weights.has_gate(lstm_output_gate); }

  void apply_dropout_to_output_deltas(size_t step, size_t row_count) const {
    const bool has_dropout = output_gradients_.dropout && output_gradients_.upper_layer_deltas;
    if (row_count == 0 || !has_dropout) return;
    float* const rows = output_gradients_.upper_layer_deltas +
                        (call_.first_row(step) + sequences_.begin) * output_gradients_.row_stride;
    const range dropout_sequences = {sequences_.begin, sequences_.begin + row_count};
    apply_dropout_to_rows(call_, *output_gradients_.dropout, cache_.random_state(), sublayer_, step, dropout_sequences,
                          rows, rows, output_gradients_.row_stride);
  }

  // Computes the gradients of the output gate for some units. Also computes those of all other gates, unless the output
  // gate has peephole weights.
  void compute_unit_chunk(size_t iteration, size_t step, size_t row_count, range units) const {
    const size_t unit_count = units.size();
    backpropagate_states(iteration, units);
    for (size_t row = previous_sequence_count(iteration); row < row_count; ++row)
      load_final_state_deltas({step, row, units.begin, unit_count});
    for (size_t row = 0; row < row_count; ++row) {
      const step_units row_units = {step, row, units.begin, unit_count};
      backpropagate_output(row_units);
      if (!output_gate_reads_cell()) backpropagate_cell(row_units);
    }
  }

  // Adds the output gate's gradient to that of the cell state, and computes the gradients of all other gates.
  void finish_unit_chunk_with_peephole(size_t step, size_t row_count, range units) const {
    weights_.peephole_weights.accumulate_gate(lstm_output_gate, units, buffers_.gate_deltas[lstm_output_gate],
                                              row_count, buffers_.cell_delta + units.begin, call_.row_stride);
    for (size_t row = 0; row < row_count; ++row)
      backpropagate_cell({step, row, units.begin, units.size()});
  }

  // Computes the gradients of the hidden and cell states that were inputs of the previously processed step, which is
  // the next one in the forward pass. `hidden_delta` becomes the sum over all gates of transposed recurrent weights *
  // gradient of the gate. `cell_delta` already has the part that passes through the forget gate, and the products with
  // the peephole weights are added to it. `units` is the range that this thread computes.
  void backpropagate_states(size_t iteration, range units) const {
    const size_t row_count = previous_sequence_count(iteration), first_unit = units.begin;
    for (size_t row = 0; row < row_count; ++row)
      std::fill_n(hidden_delta_row(row) + first_unit, units.end - first_unit, 0.0f);
    for (size_t gate = 0; gate < lstm_gate_count; ++gate) {
      const packed_columns& gate_deltas = buffers_.previous_gate_deltas[gate];
      weights_.recurrent_weights.accumulate_gate(gate, units, gate_deltas, row_count,
                                                 buffers_.hidden_delta + first_unit, call_.row_stride);
      // The output gate reads the new cell state instead, see `finish_unit_chunk_with_peephole`.
      if (gate == lstm_output_gate) continue;
      weights_.peephole_weights.accumulate_gate(gate, units, gate_deltas, row_count, buffers_.cell_delta + first_unit,
                                                call_.row_stride);
    }
  }

  // Loads the gradients of the final states, with which the backpropagation of a sequence begins.
  void load_final_state_deltas(const step_units& units) const {
    const auto& [data, hidden, cell] = output_gradients_.descriptors;
    const size_t sequence = sequences_.begin + units.row;
    read_row(hidden, state_offset(hidden, sublayer_, sequence) + units.first_unit, units.unit_count,
             hidden_delta_row(units.row) + units.first_unit);
    read_row(cell, state_offset(cell, sublayer_, sequence) + units.first_unit, units.unit_count,
             cell_delta_row(units.row) + units.first_unit);
  }

  // Loads the gradients of the layer's outputs.
  void load_output_deltas(const step_units& units, float* output_delta) const {
    const size_t sequence = sequences_.begin + units.row;
    if (output_gradients_.upper_layer_deltas) {
      const size_t row = call_.first_row(units.step) + sequence;
      const float* const row_deltas = output_gradients_.upper_layer_deltas + row * output_gradients_.row_stride;
      std::copy_n(row_deltas + units.first_unit, units.unit_count, output_delta);
      return;
    }
    const VELTNDArrayDescriptor& y = output_gradients_.descriptors.data_desc;
    const size_t row_offset = sublayer_.direction * y.stride[1] + sequence * y.stride[2] + units.step * y.stride[3];
    read_row(y, row_offset + units.first_unit, units.unit_count, output_delta);
  }

  // Propagates the gradient of a gate's value through its activation.
  void backpropagate_gate(size_t gate, const step_units& units, const float* value_delta) const {
    const size_t row = call_.first_row(units.step) + sequences_.begin + units.row;
    float* const gate_delta =
        gate_delta_rows_ + row * call_.gates_stride() + gate * call_.row_stride + units.first_unit;
    apply_activation_backward(call_.gate(gate).activation,
                              {.in = cached_values(gate_sum_slot(gate), units),
                               .out = cached_values(activated_gate_slot(gate), units),
                               .out_delta = value_delta,
                               .in_delta = gate_delta},
                              units.unit_count);
    buffers_.gate_deltas[gate].write_column(units.first_unit, units.unit_count, units.row, gate_delta);
  }

  // Propagates the gradient of the hidden state to the output gate and the cell state. The hidden state is output gate
  // * activated cell state. Its gradient is the sum of two: that of the layer's output, and that of the step that reads
  // this hidden state.
  void backpropagate_output(const step_units& units) const {
    const float* const recurrent_delta = hidden_delta_row(units.row) + units.first_unit;
    const float* const output_gate = cached_values(activated_gate_slot(lstm_output_gate), units);
    const float* const activated_cell = cached_values(lstm_activated_cell, units);
    float* const output_delta = buffers_.first_temp_row + units.first_unit;
    float* const activated_cell_delta = buffers_.second_temp_row + units.first_unit;
    load_output_deltas(units, output_delta);
    for (size_t i = 0; i < units.unit_count; ++i) {
      const float hidden_delta = output_delta[i] + recurrent_delta[i];
      activated_cell_delta[i] = hidden_delta * output_gate[i];
      output_delta[i] = hidden_delta * activated_cell[i];
    }
    backpropagate_gate(lstm_output_gate, units, output_delta);

    float* const state_delta = activated_cell_delta;             // computed in place
    apply_activation_backward(call_.layer.hidden_activation,
                              {.in = cached_values(lstm_cell_state, units),
                               .out = activated_cell,
                               .out_delta = activated_cell_delta,
                               .in_delta = state_delta},
                              units.unit_count);
    float* const cell_delta = cell_delta_row(units.row) + units.first_unit;
    for (size_t i = 0; i < units.unit_count; ++i) cell_delta[i] += state_delta[i];
  }

  // Propagates the gradient of the cell state to the forget, input and candidate gates and to the previous cell state.
  // The cell state is forget gate * previous cell state + input gate * candidate.
  void backpropagate_cell(const step_units& units) const {
    float* const cell_delta = cell_delta_row(units.row) + units.first_unit;
    const float* const input = cached_values(activated_gate_slot(lstm_input_gate), units);
    const float* const candidate = cached_values(activated_gate_slot(lstm_candidate_gate), units);
    const float* const forget = cached_values(activated_gate_slot(lstm_forget_gate), units);
    backpropagate_product(lstm_forget_gate, units, cell_delta, load_previous_cell_state(units));
    backpropagate_product(lstm_input_gate, units, cell_delta, candidate);
    backpropagate_product(lstm_candidate_gate, units, cell_delta, input);
    for (size_t i = 0; i < units.unit_count; ++i) cell_delta[i] *= forget[i];
  }

  // Propagates the gradient of a product to a gate that was multiplied by `factor`.
  void backpropagate_product(size_t gate, const step_units& units, const float* product_delta,
                             const float* factor) const {
    float* const value_delta = buffers_.second_temp_row + units.first_unit;
    for (size_t i = 0; i < units.unit_count; ++i) value_delta[i] = product_delta[i] * factor[i];
    backpropagate_gate(gate, units, value_delta);
  }

  // Returns the cell state before a step, from the cache or the initial states.
  const float* load_previous_cell_state(const step_units& units) const {
    if (const auto previous_step = call_.previous_step(sublayer_.direction, units.step))
      return cached_values(lstm_cell_state, {*previous_step, units.row, units.first_unit, units.unit_count});
    const VELTNDArrayDescriptor& initial_cell = call_.layer.input_descriptor.cell_state_desc;
    const size_t row_offset = state_offset(initial_cell, sublayer_, sequences_.begin + units.row);
    float* const values = buffers_.first_temp_row + units.first_unit;
    read_row(initial_cell, row_offset + units.first_unit, units.unit_count, values);
    return values;
  }

  void store_initial_state_gradients(const lstm_descriptor& gradients) const {
    const auto& [data, hidden, cell] = gradients;
    for (size_t row = 0; row < sequences_.size(); ++row) {
      const size_t sequence = sequences_.begin + row;
      store_gradient(hidden, state_offset(hidden, sublayer_, sequence), hidden_delta_row(row), call_.units);
      store_gradient(cell, state_offset(cell, sublayer_, sequence), cell_delta_row(row), call_.units);
    }
  }

  const lstm_call& call_;
  const time_loop_partition& partition_;
  const lstm_cache& cache_;
  const transposed_weights& weights_;
  backward_loop_buffers& buffers_;
  const result_gradients& output_gradients_;
  float* const gate_delta_rows_;
  const lstm_sublayer sublayer_;
  const range sequences_;
};

// --- The backward pass -----------------------------------------------------------------------------------------

struct backward_buffers {
  size_t row_size;                               // floats in a row, which holds either inputs or units
  float *matrix_buffer, *collected_inputs;       // `collected_inputs`: values that were multiplied by weights
  float *gate_deltas[2], *input_deltas[2];       // for both directions: a row for each sequence of each step
  std::vector<transposed_weights> weights;
  std::vector<backward_loop_buffers> loop_buffers;

  backward_buffers(const lstm_call& call, const time_loop_partition& partition, float_allocator& allocator)
      : row_size(std::max<size_t>(call.layer.input_size, call.row_stride)),
        matrix_buffer(allocator.allocate(row_size, call.units)),
        collected_inputs(allocator.allocate(row_size, call.total_row_count())) {
    for (size_t d = 0; d < call.directions; ++d) {
      gate_deltas[d] = allocator.allocate(call.gates_stride(), call.total_row_count());
      input_deltas[d] = allocator.allocate(row_size, call.total_row_count());
      weights.emplace_back(call, allocator);
    }
    for (size_t i = 0; i < partition.parallel_loop_count; ++i)
      loop_buffers.emplace_back(call, partition.rows_per_chunk, allocator);
  }
};

class lstm_gradient_computation {
 public:
  // `dropout` may be null.
  lstm_gradient_computation(const lstm_call& call, const time_loop_partition& partition,
                            const lstm_layer_parameters& gradients, const lstm_cache& cache,
                            const dropout_filter* dropout, backward_buffers& buffers)
      : call_(call), partition_(partition), gradients_(gradients), cache_(cache), dropout_(dropout), buffers_(buffers) {
  }

  // Computes all gradients, from the last layer to the first one. Returns 0, or -1 if a matrix product fails.
  int compute_gradients() {
    for (size_t layer = call_.layers; layer-- > 0;) {
      compute_gate_deltas(layer);
      for (size_t d = 0; d < call_.directions; ++d) {
        if (store_parameter_gradients({layer, d}) != 0) return -1;
        if (backpropagate_inputs({layer, d}) != 0) return -1;
      }
    }
    store_input_gradient();
    return 0;
  }

 private:
  // Computes the gradients of all gates of a layer, and stores those of its initial states. `for_each_time_loop` calls
  // the function for each direction and each chunk of sequences (`rows`), if possible in parallel. The gradients of the
  // layer's outputs are provided by the caller for the last layer. For other layers, they are the gradients of the
  // inputs of the layer above, which are in `input_deltas`.
  void compute_gate_deltas(size_t layer) {
    for (size_t d = 0; d < call_.directions; ++d) buffers_.weights[d].pack(call_, {layer, d}, buffers_.matrix_buffer);
    const bool is_last_layer = layer + 1 == call_.layers;
    partition_.for_each_time_loop([&](size_t direction, range rows, size_t loop_index) {
      const result_gradients output_gradients = {
          .descriptors = gradients_.output_descriptor,
          .upper_layer_deltas = is_last_layer ? nullptr : buffers_.input_deltas[direction],
          .row_stride = buffers_.row_size,
          .dropout = dropout_};
      backward_time_loop(call_, partition_, cache_, buffers_.weights[direction], buffers_.loop_buffers[loop_index],
                         output_gradients, buffers_.gate_deltas[direction], {layer, direction}, rows)
          .run_time_steps(gradients_.input_descriptor);
    });
  }

  const float* gate_deltas(lstm_sublayer sublayer, size_t gate) const {
    return buffers_.gate_deltas[sublayer.direction] + gate * call_.row_stride;
  }

  // Returns the values by which the forward pass multiplied some weights, for all steps. load_row(step, sequence, row)
  // must write the values of a sequence at a step to `row`. The values are valid until the next call, which uses the
  // same buffer.
  template <class F> input_rows collect_rows(const F& load_row) const {
    parallel_apply(call_.steps, call_.threads, [&](size_t step, size_t) {
      for (size_t sequence = 0; sequence < call_.row_count(step); ++sequence) {
        const size_t row = call_.first_row(step) + sequence;
        load_row(step, sequence, buffers_.collected_inputs + row * buffers_.row_size);
      }
    });
    return {.data = buffers_.collected_inputs, .stride = buffers_.row_size};
  }
  input_rows collect_inputs(lstm_sublayer sublayer) const {
    if (sublayer.layer > 0)
      return collect_rows([&](size_t step, size_t sequence, float* row) {
        std::copy_n(cache_.input_row(sublayer, step, sequence), call_.units, row);
      });
    const VELTNDArrayDescriptor& x = call_.layer.input_descriptor.data_desc;
    return collect_rows([&](size_t step, size_t sequence, float* row) {
      read_row(x, sequence * x.stride[1] + step * x.stride[2], x.size[0], row);
    });
  }
  // Returns the hidden or cell states with which each step began.
  input_rows collect_previous_states(lstm_sublayer sublayer, lstm_slot slot,
                                     const VELTNDArrayDescriptor& initial_state) const {
    return collect_rows([&](size_t step, size_t sequence, float* row) {
      if (const auto previous_step = call_.previous_step(sublayer.direction, step))
        std::copy_n(cache_.row_ptr(slot, sublayer, *previous_step, sequence), call_.units, row);
      else
        read_row(initial_state, state_offset(initial_state, sublayer, sequence), call_.units, row);
    });
  }
  input_rows collect_new_cell_states(lstm_sublayer sublayer) const {
    return collect_rows([&](size_t step, size_t sequence, float* row) {
      std::copy_n(cache_.row_ptr(lstm_cell_state, sublayer, step, sequence), call_.units, row);
    });
  }

  // Stores the gradients of the input, recurrent or peephole weights (`kind`) of a range of gates. `collect_input_rows`
  // returns the values by which the forward pass multiplied these weights. Returns 0, or -1 if a matrix product fails.
  template <class Collect>
  int store_weight_gradients(lstm_sublayer sublayer, lstm_weight_kind kind, range gates,
                             const Collect& collect_input_rows) const {
    std::optional<input_rows> inputs;            // only collected if there is a gradient
    for (size_t gate = gates.begin; gate < gates.end; ++gate) {
      const lstm_matrix weight_gradient = find_weight_matrix(gradients_.*lstm_gates[gate], kind, sublayer);
      if (!weight_gradient) continue;
      if (!inputs) inputs = collect_input_rows();
      if (store_weight_gradient(call_, weight_gradient, gate_deltas(sublayer, gate), *inputs, buffers_.matrix_buffer))
        return -1;
    }
    return 0;
  }

  // Stores the gradients of all weights and biases of one direction of a layer. The gradient of weights is the product
  // of the gates' gradients and the values that the weights were multiplied by: inputs, hidden states or cell states
  // (peephole weights). The functions `get_...` collect these values for all steps, and are only called if the caller
  // wants a gradient that depends on them. Returns 0, or -1 if a matrix product fails.
  int store_parameter_gradients(lstm_sublayer sublayer) const {
    for (size_t gate = 0; gate < lstm_gate_count; ++gate)
      store_bias_gradient(call_, (gradients_.*lstm_gates[gate]).bias, sublayer, gate_deltas(sublayer, gate),
                          buffers_.matrix_buffer);

    const auto& [data, initial_hidden, initial_cell] = call_.layer.input_descriptor;
    const auto get_inputs = [&] { return collect_inputs(sublayer); };
    const auto get_hidden = [&] { return collect_previous_states(sublayer, lstm_hidden, initial_hidden); };
    const auto get_previous_cells = [&] { return collect_previous_states(sublayer, lstm_cell_state, initial_cell); };
    const auto get_new_cells = [&] { return collect_new_cell_states(sublayer); };
    // The peephole weights of the output gate, which is the last one, multiply the new cell state.
    constexpr range all_gates = {0, lstm_gate_count}, output_gate = {lstm_output_gate, lstm_gate_count};
    constexpr range other_gates = {0, lstm_output_gate};
    if (store_weight_gradients(sublayer, lstm_weight_kind::input, all_gates, get_inputs) != 0) return -1;
    if (store_weight_gradients(sublayer, lstm_weight_kind::recurrent, all_gates, get_hidden) != 0) return -1;
    if (store_weight_gradients(sublayer, lstm_weight_kind::peephole, other_gates, get_previous_cells) != 0) return -1;
    return store_weight_gradients(sublayer, lstm_weight_kind::peephole, output_gate, get_new_cells);
  }

  // Computes the gradient of a layer's input. In the first layer, both directions read the same input, so their
  // gradients are added. Direction 0 must come first, because it overwrites the old values. Returns 0, or -1 if a
  // matrix product fails.
  int backpropagate_inputs(lstm_sublayer sublayer) const {
    const bool is_first_layer = sublayer.layer == 0;
    if (is_first_layer && !gradients_.input_descriptor.data_desc.data) return 0;
    const size_t input_length = is_first_layer ? call_.layer.input_size : call_.units;
    const size_t row_count = call_.total_row_count();
    float* const input_delta = buffers_.input_deltas[is_first_layer ? 0 : sublayer.direction];
    const bool adds_to_other_direction = is_first_layer && sublayer.direction == 1;
    if (!adds_to_other_direction) std::fill_n(input_delta, row_count * buffers_.row_size, 0.0f);
    if (input_length == 0) return 0;

    const view input_delta_columns = fp32_columns(input_delta, input_length, row_count, buffers_.row_size);
    for (size_t gate = 0; gate < lstm_gate_count; ++gate) {
      const lstm_matrix weights = find_weight_matrix(call_.gate(gate), lstm_weight_kind::input, sublayer);
      if (!weights) continue;
      const view gate_delta_columns =
          fp32_columns(gate_deltas(sublayer, gate), call_.units, row_count, call_.gates_stride());
      const view transposed_weights = transposed(view_for_gemm(weights, buffers_.matrix_buffer));
      if (add_matrix_product(transposed_weights, gate_delta_columns, input_delta_columns) != 0) return -1;
    }
    return 0;
  }

  // Adds the product of a and b to c. Returns 0, or -1 if the product fails.
  int add_matrix_product(const view& a, const view& b, const view& c) const {
    return gemm(a, b, c, {.beta = 1, .threads = call_.threads});
  }

  // Stores the gradient of the input sequences in the type and layout that the caller wants. `input_deltas[0]` has it
  // as fp32, with a row for each sequence of each step.
  void store_input_gradient() const {
    const VELTNDArrayDescriptor& input_gradient = gradients_.input_descriptor.data_desc;
    if (!input_gradient.data) return;
    const gradient_update update =
        is_accumulated_gradient(&input_gradient) ? gradient_update::accumulate : gradient_update::overwrite;
    for (size_t step = 0; step < call_.steps; ++step) {
      for (size_t sequence = 0; sequence < call_.row_count(step); ++sequence) {
        const size_t row = call_.first_row(step) + sequence;
        store_gradient(input_gradient, sequence * input_gradient.stride[1] + step * input_gradient.stride[2],
                       buffers_.input_deltas[0] + row * buffers_.row_size, call_.layer.input_size, update);
      }
    }
  }

  const lstm_call& call_;
  const time_loop_partition& partition_;
  const lstm_layer_parameters& gradients_;
  const lstm_cache& cache_;
  const dropout_filter* const dropout_;
  backward_buffers& buffers_;
};

// --- Requested gradients ---------------------------------------------------------------------------------------

using parameter_gradients = std::array<const VELTNDArrayDescriptor*, 2 + 5 * lstm_gate_count>;

// Returns the gradients of both initial states, and those of the five parameter tensors of each gate.
parameter_gradients list_parameter_gradients(const lstm_layer_parameters& gradients) {
  parameter_gradients result = {&gradients.input_descriptor.hidden_desc, &gradients.input_descriptor.cell_state_desc};
  size_t count = 2;
  for (const auto gate : lstm_gates) {
    const auto& [input_weights, recurrent_weights, peephole_weights, bias, activation] = gradients.*gate;
    for (const VELTNDArrayDescriptor* gradient :
         {&input_weights[0], &input_weights[1], &recurrent_weights, &peephole_weights, &bias}) {
      result[count] = gradient;
      ++count;
    }
  }
  return result;
}

// Whether all gradients have supported types. Gradients of weights may have any type that can be written. All other
// gradients must have one of the types listed here.
bool have_supported_gradient_types(const lstm_layer_parameters& gradients) {
  const auto has_writable_type = [](const VELTNDArrayDescriptor* tensor) {
    return !tensor->data || dispatch_by_type(tensor->data_type, [](auto) {});
  };
  const auto has_listed_type = [](const VELTNDArrayDescriptor* tensor) {
    return !tensor->data || is_one_of(tensor->data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt8,
                                                          VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                                          VELTDataTypeUInt16, VELTDataTypeUInt32});
  };
  const lstm_descriptor &inputs = gradients.input_descriptor, &results = gradients.output_descriptor;
  // The gradient of the last cell state isn't in the list: its type is never checked.
  const std::array other_gradients = {
      &inputs.data_desc, &inputs.hidden_desc, &inputs.cell_state_desc, &results.data_desc, &results.hidden_desc,
      &gradients.input_gate.bias, &gradients.forget_gate.bias, &gradients.candidate_gate.bias,
      &gradients.output_gate.bias};
  return std::ranges::all_of(list_parameter_gradients(gradients), has_writable_type) &&
         std::ranges::all_of(other_gradients, has_listed_type);
}

// Returns a layer description that has the descriptors of the gradients in place of the tensors. Sizes and options are
// those of `layer`.
lstm_layer_parameters make_gradient_layer(const lstm_layer_parameters& layer, const lstm_layer_parameters& gradients) {
  lstm_layer_parameters result = layer;
  result.input_descriptor = gradients.input_descriptor;
  result.output_descriptor = gradients.output_descriptor;
  for (const auto gate : lstm_gates) {
    result.*gate = gradients.*gate;
    (result.*gate).activation = (layer.*gate).activation;
  }
  return result;
}

// Whether the forward pass ran in place, and has overwritten values that the gradients depend on. With a cache, the
// inputs and the initial hidden states are only needed for the gradients of weights. The initial cell states are always
// needed, for the gradient of the forget gate that multiplies them.
bool has_overwritten_inputs(const lstm_layer_parameters& layer, const lstm_layer_parameters& gradients,
                            bool has_cache) {
  const auto is_overwritten = [&](VELTNDArrayDescriptor lstm_descriptor::* tensor) {
    const void* const data = (layer.input_descriptor.*tensor).data;
    return data && data == (layer.output_descriptor.*tensor).data;
  };
  bool needs_input = !has_cache, needs_hidden = !has_cache;
  for (const auto gate : lstm_gates) {
    needs_input |= (gradients.*gate).input_weights[0].data != nullptr;
    needs_hidden |= (gradients.*gate).recurrent_weights.data != nullptr;
  }
  return (needs_input && is_overwritten(&lstm_descriptor::data_desc)) ||
         (needs_hidden && is_overwritten(&lstm_descriptor::hidden_desc)) ||
         is_overwritten(&lstm_descriptor::cell_state_desc);
}

// Repeats the forward pass to fill a training cache. Returns 0, or -1 after logging an error.
int recompute_cache(const lstm_layer_parameters& layer, const filter_parameters* parameters, void* cache,
                    size_t capacity) {
  lstm_layer_parameters forward = layer;
  for (VELTNDArrayDescriptor* tensor : {&forward.output_descriptor.data_desc, &forward.output_descriptor.hidden_desc,
                                        &forward.output_descriptor.cell_state_desc})
    tensor->data = nullptr;
  const int status = lstm_direct_apply_training_caching(forward, parameters, cache, capacity);
  if (status != 0) report_failure("VELT LSTM Direct Apply Backward: failed to compute forward intermediate results");
  return status;
}

// Computes all gradients from a training cache, which has the intermediate values of the forward pass. The buffers are
// created twice: first to count their size, and then in the allocated memory. Returns 0, or -1 after an error.
int execute_backward(lstm_call& call, const lstm_layer_parameters& gradients, void* training_cache) {
  constexpr const char* out_of_memory_text = "VELT LSTM Direct Apply Backward: failed to allocate scratch buffer";
  const time_loop_partition partition = partition_time_loops(call);
  if (!call.compute_first_rows()) return report_failure(out_of_memory_text);
  float_allocator size_counter;
  backward_buffers(call, partition, size_counter);
  const reusable_memory memory(call.call_parameters, size_counter.used_floats());
  if (!memory.data) return report_failure(out_of_memory_text);
  float_allocator allocator(memory.data);
  backward_buffers buffers(call, partition, allocator);
  const lstm_cache cache(call, training_cache, lstm_cache::content::all_values);

  dropout_filter* dropout = nullptr;
  if (call.layer.dropout > 0) {
    constexpr uint32_t unused_seed = 0;          // the random state is in the cache
    dropout = create_lstm_dropout(call, unused_seed);
    if (!dropout) return -1;
  }
  const int status = lstm_gradient_computation(call, partition, gradients, cache, dropout, buffers).compute_gradients();
  free_filter<dropout_filter>(dropout);
  return status;
}

// Executes the backward pass with a temporary cache. Returns 0, or -1 after logging an error.
int execute_both_passes(lstm_call& call, const lstm_layer_parameters& layer, const filter_parameters* parameters,
                        const lstm_layer_parameters& gradients, size_t cache_capacity) {
  if (call.layer.dropout > 0)
    return report_failure("VELT LSTM APPLY BACKWARD: Use of dropout without training cache is not supported.");
  log_verbose_message(
      "VELT LSTM APPLY BACKWARD: forward pass intermediate results weren't cached, recomputing forward pass");
  const call_scratch cache(call.call_parameters, cache_capacity, sizeof(std::byte));
  if (!cache.data)
    return report_failure("VELT LSTM Direct Apply Backward: failed to allocate training cache buffer");
  if (recompute_cache(layer, parameters, cache.data, cache_capacity) != 0) return -1;
  return execute_backward(call, gradients, cache.data);
}

}  // namespace

// Computes the gradients of an LSTM. `layer` describes the tensors of the forward pass, and `layer_delta` their
// gradients. A gradient without data isn't computed. Without a training cache, both passes are executed. All arguments
// are checked before any gradient is written.
int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity) {
  const parameter_gradients gradients = list_parameter_gradients(layer_delta);
  const auto is_requested = [](const VELTNDArrayDescriptor* gradient) { return gradient->data != nullptr; };
  const bool has_gradients =
      layer_delta.input_descriptor.data_desc.data || std::ranges::any_of(gradients, is_requested);
  if (!has_gradients) return 0;
  if (std::ranges::any_of(gradients, is_accumulated_gradient))
    return report_failure_with_errno(
        "VELT LSTM Direct Apply Backward: VELTNDArrayFlagBackpropAccumulate is only supported on "
        "layer_delta->input_descriptor.data_desc.");
  if (has_overwritten_inputs(layer, layer_delta, training_cache))
    return report_failure("VELT LSTM Direct Apply Backward: results have replaced inputs or first states");

  lstm_layer_parameters completed_layer = layer;
  if (lstm_init(completed_layer) != 0)
    return report_failure("VELT LSTM Direct Apply Backward: layer_params initialization failed");
  lstm_layer_parameters gradient_layer = make_gradient_layer(layer, layer_delta);
  if (lstm_init(gradient_layer) != 0)
    return report_failure("VELT LSTM Direct Apply Backward: layer_delta initialization failed");
  if (!have_supported_gradient_types(gradient_layer))
    return report_failure("VELT LSTM: Data type not supported, fail\n");

  lstm_call call(completed_layer, parameters);
  const size_t required_capacity = lstm_training_cache_capacity(completed_layer);
  if (!training_cache) return execute_both_passes(call, layer, parameters, gradient_layer, required_capacity);
  if (required_capacity > capacity)
    return report_failure("VELT LSTM Direct Apply Backward: training cache capacity isn't sufficient");
  return execute_backward(call, gradient_layer, training_cache);
}

}  // namespace velt
