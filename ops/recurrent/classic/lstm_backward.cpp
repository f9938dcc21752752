#include "ops/recurrent/classic/lstm_passes.h"

#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/gemm/gemm.h"
#include "ops/recurrent/classic/lstm_gradients.h"
#include "ops/recurrent/classic/lstm_weights.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// --- Backpropagation through one direction of a layer ----------------------------------------------------------

// Packed transposed weights. The gradients of the gates are multiplied by them to get the gradients of the states.
struct transposed_weights {
  gate_matrices recurrent_weights, peephole_weights;

  transposed_weights(const lstm_call& call, float_allocator& allocator)
      : recurrent_weights(lstm_gate_count, call.units), peephole_weights(lstm_gate_count, call.units) {
    allocate_packed_weights(call, lstm_weight_kind::recurrent, recurrent_weights, allocator, true);
    allocate_packed_weights(call, lstm_weight_kind::peephole, peephole_weights, allocator, true);
  }
  void pack(const lstm_call& call, lstm_sublayer sublayer, float* buffer) {
    pack_gate_weights(call, lstm_weight_kind::recurrent, sublayer, buffer, recurrent_weights, true);
    pack_gate_weights(call, lstm_weight_kind::peephole, sublayer, buffer, peephole_weights, true);
  }
};

struct backward_loop_buffers {
  // Gradients of the gates, at the previously processed step and at the one that is being processed.
  packed_columns gate_deltas[2][lstm_gate_count];
  float *hidden_delta, *cell_delta;              // gradients of the states, with a row for each sequence
  float *first_temp_row, *second_temp_row;       // temporary values of one row

  backward_loop_buffers(const lstm_call& call, size_t rows, float_allocator& allocator)
      : hidden_delta(allocator.allocate(rows, call.row_stride)), cell_delta(allocator.allocate(rows, call.row_stride)),
        first_temp_row(allocator.allocate(call.row_stride)), second_temp_row(allocator.allocate(call.row_stride)) {
    for (auto& step_deltas : gate_deltas)
      for (packed_columns& columns : step_deltas)
        columns = {allocator.allocate(packed_columns::required_floats(call.units, rows)), rows};
  }
};

// The gradients of a layer's outputs. For the last layer, the caller provides them in `descriptors`. For all others,
// the layer above has computed them in `upper_layer_deltas`, and dropout is applied to them. The gradients of the final
// states are in `descriptors` for all layers.
struct result_gradients {
  const lstm_descriptor& descriptors;
  float* upper_layer_deltas;                     // null for the last layer
  size_t row_stride;
  const dropout_filter* dropout;
};

class backward_time_loop {
 public:
  backward_time_loop(const lstm_call& call, const time_loop_partition& partition, const lstm_cache& cache,
                     const transposed_weights& weights, backward_loop_buffers& buffers,
                     const result_gradients& output_gradients, float* gate_delta_rows, lstm_sublayer sublayer,
                     range sequences)
      : call_(call), partition_(partition), cache_(cache), weights_(weights), buffers_(buffers),
        output_gradients_(output_gradients), gate_delta_rows_(gate_delta_rows), sublayer_(sublayer),
        sequences_(sequences) {}

  // Computes the gradients of all gates at all steps, and stores those of the initial states.
  void run_time_steps(const lstm_descriptor& initial_state_gradients) {
    for (size_t iteration = 0; iteration < call_.steps; ++iteration) compute_step(iteration);
    partition_.for_each_unit_chunk([&](range units) { backpropagate_states(call_.steps, units); });
    const auto& [data, hidden, cell] = initial_state_gradients;
    for (size_t row = 0; row < sequences_.end - sequences_.begin; ++row) {
      const size_t sequence = sequences_.begin + row;
      store_gradient(hidden, state_offset(hidden, sublayer_, sequence), buffers_.hidden_delta + row * call_.row_stride,
                     call_.units, false);
      store_gradient(cell, state_offset(cell, sublayer_, sequence), buffers_.cell_delta + row * call_.row_stride,
                     call_.units, false);
    }
  }

 private:
  size_t step_of_iteration(size_t iteration) const {
    return sublayer_.direction == 0 ? call_.steps - 1 - iteration : iteration;
  }
  size_t active_sequence_count(size_t step) const {
    return std::clamp(call_.row_count(step), sequences_.begin, sequences_.end) - sequences_.begin;
  }
  // Returns the number of sequences at the previously processed step.
  size_t previous_sequence_count(size_t iteration) const {
    return iteration == 0 ? 0 : active_sequence_count(step_of_iteration(iteration - 1));
  }

  void compute_step(size_t iteration) {
    const size_t step = step_of_iteration(iteration), row_count = active_sequence_count(step);
    if (row_count > 0 && output_gradients_.dropout && output_gradients_.upper_layer_deltas) {
      float* const rows = output_gradients_.upper_layer_deltas +
                          (call_.first_row(step) + sequences_.begin) * output_gradients_.row_stride;
      apply_dropout_to_rows(call_, *output_gradients_.dropout, cache_.random_state(), sublayer_, step,
                            {sequences_.begin, sequences_.begin + row_count}, rows, rows, output_gradients_.row_stride);
    }
    const bool output_gate_reads_cell = weights_.peephole_weights.has_gate(lstm_output_gate);
    partition_.for_each_unit_chunk([&](range units) {
      const size_t first_unit = units.begin, unit_count = units.end - first_unit;
      backpropagate_states(iteration, units);
      for (size_t row = previous_sequence_count(iteration); row < row_count; ++row)
        load_final_state_deltas(row, first_unit, unit_count);
      for (size_t row = 0; row < row_count; ++row) {
        backpropagate_output(step, row, first_unit, unit_count);
        if (!output_gate_reads_cell) backpropagate_cell(step, row, first_unit, unit_count);
      }
    });
    if (output_gate_reads_cell)
      partition_.for_each_unit_chunk([&](range units) {
        weights_.peephole_weights.accumulate_gate(lstm_output_gate, units, buffers_.gate_deltas[1][lstm_output_gate],
                                                  row_count, buffers_.cell_delta + units.begin, call_.row_stride);
        for (size_t row = 0; row < row_count; ++row)
          backpropagate_cell(step, row, units.begin, units.end - units.begin);
      });
    std::swap(buffers_.gate_deltas[0], buffers_.gate_deltas[1]);
  }

  // Propagates the gate gradients of the previously processed step to the hidden and cell states that were its inputs.
  void backpropagate_states(size_t iteration, range units) const {
    const size_t row_count = previous_sequence_count(iteration), first_unit = units.begin;
    for (size_t row = 0; row < row_count; ++row)
      std::fill_n(buffers_.hidden_delta + row * call_.row_stride + first_unit, units.end - first_unit, 0.0f);
    for (size_t gate = 0; gate < lstm_gate_count; ++gate) {
      weights_.recurrent_weights.accumulate_gate(gate, units, buffers_.gate_deltas[0][gate], row_count,
                                                 buffers_.hidden_delta + first_unit, call_.row_stride);
      if (gate != lstm_output_gate)
        weights_.peephole_weights.accumulate_gate(gate, units, buffers_.gate_deltas[0][gate], row_count,
                                                  buffers_.cell_delta + first_unit, call_.row_stride);
    }
  }

  // Loads the gradients of the final states, with which the backpropagation of a sequence begins.
  void load_final_state_deltas(size_t row, size_t first_unit, size_t unit_count) const {
    const auto& [data, hidden, cell] = output_gradients_.descriptors;
    read_row(hidden, first_unit + state_offset(hidden, sublayer_, sequences_.begin + row), unit_count,
             buffers_.hidden_delta + row * call_.row_stride + first_unit);
    read_row(cell, first_unit + state_offset(cell, sublayer_, sequences_.begin + row), unit_count,
             buffers_.cell_delta + row * call_.row_stride + first_unit);
  }

  const float* cached_values(size_t slot, size_t step, size_t row, size_t first_unit) const {
    return cache_.row_ptr(slot, sublayer_, step, sequences_.begin + row) + first_unit;
  }

  // Propagates the gradient of a gate's value through its activation.
  void backpropagate_gate(size_t gate, size_t step, size_t row, size_t first_unit, size_t unit_count,
                          const float* value_delta) const {
    float* const gate_delta = gate_delta_rows_ +
                              (call_.first_row(step) + sequences_.begin + row) * call_.gates_stride() +
                              gate * call_.row_stride + first_unit;
    apply_activation_backward(call_.gate(gate).activation,
                              {.in = cached_values(2 * gate, step, row, first_unit),
                               .out = cached_values(activated_gate_slot(gate), step, row, first_unit),
                               .out_delta = value_delta,
                               .in_delta = gate_delta},
                              unit_count);
    buffers_.gate_deltas[1][gate].write_column(first_unit, unit_count, row, gate_delta);
  }

  // Propagates the gradient of the hidden state to the output gate and the cell state.
  void backpropagate_output(size_t step, size_t row, size_t first_unit, size_t unit_count) const {
    const size_t sequence = sequences_.begin + row;
    float *const output_delta = buffers_.first_temp_row + first_unit,
                 *const state_delta = buffers_.second_temp_row + first_unit,
                 *const cell_delta = buffers_.cell_delta + row * call_.row_stride + first_unit;
    const float *const hidden_delta = buffers_.hidden_delta + row * call_.row_stride + first_unit,
                       *const output = cached_values(activated_gate_slot(lstm_output_gate), step, row, first_unit),
                       *const activated_cell = cached_values(lstm_activated_cell, step, row, first_unit);
    if (output_gradients_.upper_layer_deltas)
      std::copy_n(output_gradients_.upper_layer_deltas +
                      (call_.first_row(step) + sequence) * output_gradients_.row_stride + first_unit,
                  unit_count, output_delta);
    else {
      const VELTNDArrayDescriptor& y = output_gradients_.descriptors.data_desc;
      read_row(y, first_unit + sublayer_.direction * y.stride[1] + sequence * y.stride[2] + step * y.stride[3],
               unit_count, output_delta);
    }
    for (size_t i = 0; i < unit_count; ++i)
      output_delta[i] += hidden_delta[i], state_delta[i] = output_delta[i] * output[i],
          output_delta[i] *= activated_cell[i];
    apply_activation_backward(call_.layer.hidden_activation,
                              {.in = cached_values(lstm_cell_state, step, row, first_unit),
                               .out = activated_cell,
                               .out_delta = state_delta,
                               .in_delta = state_delta},
                              unit_count);
    for (size_t i = 0; i < unit_count; ++i) cell_delta[i] += state_delta[i];
    backpropagate_gate(lstm_output_gate, step, row, first_unit, unit_count, output_delta);
  }

  // Propagates the gradient of the cell state to the forget, input and candidate gates and to the previous cell state.
  void backpropagate_cell(size_t step, size_t row, size_t first_unit, size_t unit_count) const {
    float *const gate_value_delta = buffers_.second_temp_row + first_unit,
                 *const cell_delta = buffers_.cell_delta + row * call_.row_stride + first_unit;
    const auto backpropagate_product = [&](size_t gate, const float* factor) {
      for (size_t i = 0; i < unit_count; ++i) gate_value_delta[i] = cell_delta[i] * factor[i];
      backpropagate_gate(gate, step, row, first_unit, unit_count, gate_value_delta);
    };
    if (step == (sublayer_.direction == 0 ? 0 : call_.steps - 1)) {
      const VELTNDArrayDescriptor& initial_cell = call_.layer.input_descriptor.cell_state_desc;
      read_row(initial_cell, first_unit + state_offset(initial_cell, sublayer_, sequences_.begin + row), unit_count,
               buffers_.first_temp_row + first_unit);
      backpropagate_product(lstm_forget_gate, buffers_.first_temp_row + first_unit);
    } else {
      backpropagate_product(
          lstm_forget_gate,
          cached_values(lstm_cell_state, sublayer_.direction == 0 ? step - 1 : step + 1, row, first_unit));
    }
    backpropagate_product(lstm_input_gate,
                          cached_values(activated_gate_slot(lstm_candidate_gate), step, row, first_unit));
    backpropagate_product(lstm_candidate_gate,
                          cached_values(activated_gate_slot(lstm_input_gate), step, row, first_unit));
    const float* const forget = cached_values(activated_gate_slot(lstm_forget_gate), step, row, first_unit);
    for (size_t i = 0; i < unit_count; ++i) cell_delta[i] *= forget[i];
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
  std::optional<size_t> required_floats;

  backward_buffers(const lstm_call& call, const time_loop_partition& partition, float_allocator allocator)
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
    required_floats = allocator.used_floats();
  }
};

class lstm_gradient_computation {
 public:
  lstm_gradient_computation(const lstm_call& call, const time_loop_partition& partition,
                            const lstm_layer_parameters& gradients, const lstm_cache& cache,
                            const dropout_filter* dropout, backward_buffers& buffers)
      : call_(call), partition_(partition), gradients_(gradients), cache_(cache), dropout_(dropout), buffers_(buffers) {
  }

  int compute_gradients() {
    for (size_t layer = call_.layers; layer-- > 0;) {
      for (size_t d = 0; d < call_.directions; ++d) buffers_.weights[d].pack(call_, {layer, d}, buffers_.matrix_buffer);
      partition_.for_each_time_loop([&](size_t direction, range rows, size_t loop_index) {
        const result_gradients output_gradients = {
            gradients_.output_descriptor, layer + 1 < call_.layers ? buffers_.input_deltas[direction] : nullptr,
            buffers_.row_size, dropout_};
        backward_time_loop(call_, partition_, cache_, buffers_.weights[direction], buffers_.loop_buffers[loop_index],
                           output_gradients, buffers_.gate_deltas[direction], {layer, direction}, rows)
            .run_time_steps(gradients_.input_descriptor);
      });
      for (size_t d = 0; d < call_.directions; ++d)
        if (store_parameter_gradients({layer, d}) || backpropagate_inputs({layer, d})) return -1;
    }
    store_input_gradient();
    return 0;
  }

 private:
  const float* gate_deltas(lstm_sublayer sublayer, size_t gate) const {
    return buffers_.gate_deltas[sublayer.direction] + gate * call_.row_stride;
  }

  // Returns the values by which the forward pass multiplied some weights, for all steps. load_row(step, sequence, row)
  // must write the values of a sequence at a step to `row`.
  template <class F> input_rows collect_rows(const F& load_row) const {
    parallel_apply(call_.steps, call_.threads, [&](size_t step, size_t) {
      for (size_t sequence = 0; sequence < call_.row_count(step); ++sequence)
        load_row(step, sequence, buffers_.collected_inputs + (call_.first_row(step) + sequence) * buffers_.row_size);
    });
    return {buffers_.collected_inputs, buffers_.row_size};
  }
  input_rows collect_inputs(lstm_sublayer sublayer) const {
    const VELTNDArrayDescriptor& x = call_.layer.input_descriptor.data_desc;
    return collect_rows([&](size_t step, size_t sequence, float* row) {
      if (sublayer.layer > 0) std::copy_n(cache_.input_row(sublayer, step, sequence), call_.units, row);
      else read_row(x, sequence * x.stride[1] + step * x.stride[2], x.size[0], row);
    });
  }
  // Returns the hidden or cell states with which each step began.
  input_rows collect_previous_states(lstm_sublayer sublayer, lstm_slot slot,
                                     const VELTNDArrayDescriptor& initial_state) const {
    return collect_rows([&](size_t step, size_t sequence, float* row) {
      if (step == (sublayer.direction == 0 ? 0 : call_.steps - 1))
        return read_row(initial_state, state_offset(initial_state, sublayer, sequence), call_.units, row);
      std::copy_n(cache_.row_ptr(slot, sublayer, sublayer.direction == 0 ? step - 1 : step + 1, sequence), call_.units,
                  row);
    });
  }
  input_rows collect_cells(lstm_sublayer sublayer) const {
    return collect_rows([&](size_t step, size_t sequence, float* row) {
      std::copy_n(cache_.row_ptr(lstm_cell_state, sublayer, step, sequence), call_.units, row);
    });
  }

  // Stores the gradients of the input, recurrent or peephole weights (`kind`) of a range of gates. `collect_input_rows`
  // returns the values by which the forward pass multiplied these weights.
  template <class Collect>
  int store_weight_gradients(lstm_sublayer sublayer, lstm_weight_kind kind, range gates,
                             const Collect& collect_input_rows) const {
    std::optional<input_rows> inputs;
    for (size_t gate = gates.begin; gate < gates.end; ++gate) {
      const lstm_matrix weight_gradient = find_weight_matrix(gradients_.*lstm_gates[gate], kind, sublayer);
      if (!weight_gradient) continue;
      if (!inputs) inputs = collect_input_rows();
      if (store_weight_gradient(call_, weight_gradient, gate_deltas(sublayer, gate), *inputs, buffers_.matrix_buffer))
        return -1;
    }
    return 0;
  }

  int store_parameter_gradients(lstm_sublayer sublayer) const {
    const auto& [data, hidden, cell] = call_.layer.input_descriptor;
    constexpr range all_gates = {0, lstm_gate_count}, output_gate = {lstm_output_gate, lstm_gate_count},
                    other_gates = {0, lstm_output_gate};
    for (size_t gate = 0; gate < lstm_gate_count; ++gate)
      store_bias_gradient(call_, (gradients_.*lstm_gates[gate]).bias, sublayer, gate_deltas(sublayer, gate),
                          buffers_.matrix_buffer);
    return store_weight_gradients(sublayer, lstm_weight_kind::input, all_gates,
                                  [&] { return collect_inputs(sublayer); }) ||
                   store_weight_gradients(sublayer, lstm_weight_kind::recurrent, all_gates,
                                          [&] { return collect_previous_states(sublayer, lstm_hidden, hidden); }) ||
                   store_weight_gradients(sublayer, lstm_weight_kind::peephole, other_gates,
                                          [&] { return collect_previous_states(sublayer, lstm_cell_state, cell); }) ||
                   store_weight_gradients(sublayer, lstm_weight_kind::peephole, output_gate,
                                          [&] { return collect_cells(sublayer); })
               ? -1
               : 0;
  }

  // Computes the gradient of a layer's input. In the first layer, both directions read the same input, so their
  // gradients are added.
  int backpropagate_inputs(lstm_sublayer sublayer) const {
    const bool is_first_layer = sublayer.layer == 0;
    if (is_first_layer && !gradients_.input_descriptor.data_desc.data) return 0;
    const size_t input_length = is_first_layer ? call_.layer.input_size : call_.units,
                 row_count = call_.total_row_count();
    float* const input_delta = buffers_.input_deltas[is_first_layer ? 0 : sublayer.direction];
    if (!is_first_layer || sublayer.direction == 0) std::fill_n(input_delta, row_count * buffers_.row_size, 0.0f);
    for (size_t gate = 0; gate < lstm_gate_count; ++gate) {
      const lstm_matrix weights = find_weight_matrix(call_.gate(gate), lstm_weight_kind::input, sublayer);
      if (!weights || input_length == 0) continue;
      if (gemm_batch(transposed(view_for_gemm(weights, buffers_.matrix_buffer)),
                     fp32_columns(gate_deltas(sublayer, gate), call_.units, row_count, call_.gates_stride()),
                     fp32_columns(input_delta, input_length, row_count, buffers_.row_size), {}, 1, 1, {},
                     call_.threads))
        return -1;
    }
    return 0;
  }

  void store_input_gradient() const {
    const VELTNDArrayDescriptor& input_gradient = gradients_.input_descriptor.data_desc;
    if (!input_gradient.data) return;
    for (size_t step = 0; step < call_.steps; ++step)
      for (size_t sequence = 0; sequence < call_.row_count(step); ++sequence)
        store_gradient(input_gradient, sequence * input_gradient.stride[1] + step * input_gradient.stride[2],
                       buffers_.input_deltas[0] + (call_.first_row(step) + sequence) * buffers_.row_size,
                       call_.layer.input_size, is_accumulated_gradient(&input_gradient));
  }

  const lstm_call& call_;
  const time_loop_partition& partition_;
  const lstm_layer_parameters& gradients_;
  const lstm_cache& cache_;
  const dropout_filter* const dropout_;
  backward_buffers& buffers_;
};

// --- Requested gradients ---------------------------------------------------------------------------------------

// Calls process_gradient(gradient) for the gradients of all parameters and initial states.
template <class F> void for_each_parameter_gradient(const lstm_layer_parameters& gradients, const F& process_gradient) {
  process_gradient(gradients.input_descriptor.hidden_desc);
  process_gradient(gradients.input_descriptor.cell_state_desc);
  for (const auto gate : lstm_gates) {
    const lstm_gate_parameters& gate_gradients = gradients.*gate;
    for (const VELTNDArrayDescriptor* gradient :
         {&gate_gradients.input_weights[0], &gate_gradients.input_weights[1], &gate_gradients.recurrent_weights,
          &gate_gradients.peephole_weights, &gate_gradients.bias})
      process_gradient(*gradient);
  }
}

// Whether all gradients have supported types. Gradients of weights may have any type that can be written. All other
// gradients must have one of the types listed here.
bool have_supported_gradient_types(const lstm_layer_parameters& gradients) {
  const auto is_supported = [](const VELTNDArrayDescriptor& tensor) {
    return !tensor.data || is_one_of(tensor.data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt8,
                                                        VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                                        VELTDataTypeUInt16, VELTDataTypeUInt32});
  };
  const lstm_descriptor &inputs = gradients.input_descriptor, &results = gradients.output_descriptor;
  bool are_supported = is_supported(inputs.data_desc) && is_supported(inputs.hidden_desc) &&
                       is_supported(inputs.cell_state_desc) && is_supported(results.data_desc) &&
                       is_supported(results.hidden_desc);
  for (const auto gate : lstm_gates) are_supported = are_supported && is_supported((gradients.*gate).bias);
  for_each_parameter_gradient(gradients, [&](const VELTNDArrayDescriptor& tensor) {
    are_supported = are_supported && (!tensor.data || dispatch_by_type(tensor.data_type, [](auto) {}));
  });
  return are_supported;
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
// inputs and the initial hidden states are only needed for the gradients of weights.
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

int execute_backward(lstm_call& call, const lstm_layer_parameters& gradients, void* training_cache) {
  const time_loop_partition partition = partition_time_loops(call);
  const bool has_first_rows = call.compute_first_rows();
  const reusable_memory memory(
      call.call_parameters,
      has_first_rows ? backward_buffers(call, partition, float_allocator()).required_floats : std::nullopt);
  if (!memory.data) return report_failure("VELT LSTM Direct Apply Backward: failed to allocate scratch buffer");
  backward_buffers buffers(call, partition, float_allocator(memory.data));
  const lstm_cache cache(call, training_cache, false);
  dropout_filter* const dropout = call.layer.dropout > 0 ? create_lstm_dropout(call, 0) : nullptr;
  if (call.layer.dropout > 0 && !dropout) return -1;
  const int status = lstm_gradient_computation(call, partition, gradients, cache, dropout, buffers).compute_gradients();
  free_filter<dropout_filter>(dropout);
  return status;
}

}  // namespace

int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity) {
  bool has_gradients = layer_delta.input_descriptor.data_desc.data, accumulates_parameters = false;
  for_each_parameter_gradient(layer_delta, [&](const VELTNDArrayDescriptor& tensor) {
    has_gradients = has_gradients || tensor.data;
    accumulates_parameters = accumulates_parameters || is_accumulated_gradient(&tensor);
  });
  if (!has_gradients) return 0;
  if (accumulates_parameters)
    return report_failure_with_errno(
        "VELT LSTM Direct Apply Backward: VELTNDArrayFlagBackpropAccumulate is only supported on "
        "layer_delta->input_descriptor.data_desc.");
  if (has_overwritten_inputs(layer, layer_delta, training_cache))
    return report_failure("VELT LSTM Direct Apply Backward: results have replaced inputs or first states");
  lstm_layer_parameters completed_layer = layer, gradient_layer = make_gradient_layer(layer, layer_delta);
  if (lstm_init(completed_layer) != 0)
    return report_failure("VELT LSTM Direct Apply Backward: layer_params initialization failed");
  if (lstm_init(gradient_layer) != 0)
    return report_failure("VELT LSTM Direct Apply Backward: layer_delta initialization failed");
  if (!have_supported_gradient_types(gradient_layer))
    return report_failure("VELT LSTM: Data type not supported, fail\n");

  lstm_call call(completed_layer, parameters);
  const size_t required_capacity = lstm_training_cache_capacity(completed_layer);
  if (training_cache)
    return required_capacity > capacity
               ? report_failure("VELT LSTM Direct Apply Backward: training cache capacity isn't sufficient")
               : execute_backward(call, gradient_layer, training_cache);
  if (completed_layer.dropout > 0)
    return report_failure("VELT LSTM APPLY BACKWARD: Use of dropout without training cache is not supported.");
  log_verbose_message(
      "VELT LSTM APPLY BACKWARD: forward pass intermediate results weren't cached, recomputing forward pass");
  const call_scratch temporary_cache(call.call_parameters, required_capacity, 1);
  if (!temporary_cache.data)
    return report_failure("VELT LSTM Direct Apply Backward: failed to allocate training cache buffer");
  if (const int status = recompute_cache(layer, parameters, temporary_cache.data, required_capacity)) return status;
  return execute_backward(call, gradient_layer, temporary_cache.data);
}

}  // namespace velt
