#include "ops/recurrent/classic/lstm_passes.h"

#include "foundation/element_access.h"
#include "kernels/random/gumbel.h"
#include "ops/recurrent/classic/lstm_weights.h"
#include "ops/recurrent/time_loop.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace velt {
namespace {

// Stores `count` elements from element `offset` on. If the tensor has no data, stores nothing.
void store_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t count, const float* values) {
  if (!tensor.data) return;
  if (tensor.data_type == VELTDataTypeFloat32) {
    std::copy_n(values, count, static_cast<float*>(tensor.data) + offset);
    return;
  }
  for (size_t i = 0; i < count; ++i) ndarray_set_float(tensor, offset + i, values[i]);
}

// One direction of an LSTM layer. It has the members that `time_loop` requires.
struct lstm_direction {
  const lstm_call& call;
  const lstm_cache& cache;
  const dropout_filter* dropout;                 // applied to the outputs of this layer; may be null
  lstm_sublayer sublayer;
  lstm_cell cell = make_lstm_cell(call.layer);
  size_t inputs = sublayer.layer > 0 ? call.units : call.layer.input_size;
  bool has_h = call.layer.input_descriptor.hidden_desc.data, has_c = call.layer.input_descriptor.cell_state_desc.data;

  size_t row_count(size_t step) const { return call.row_count(step); }
  void load_input(size_t step, size_t sequence, size_t first_input, size_t count, float* out) const {
    if (sublayer.layer > 0) {
      std::copy_n(cache.input_row(sublayer, step, sequence) + first_input, count, out);
      return;
    }
    const VELTNDArrayDescriptor& x = call.layer.input_descriptor.data_desc;
    read_row(x, sequence * x.stride[1] + step * x.stride[2] + first_input, count, out);
  }
  void load_states(size_t step, size_t sequence, float* h, float* c) const {
    const auto& [data, hidden, cell_state] = call.layer.input_descriptor;
    read_row(hidden, state_offset(hidden, sublayer, sequence), call.units, h);
    read_row(cell_state, state_offset(cell_state, sublayer, sequence), call.units, c);
    // In the reverse direction, sequences may begin at different steps. The backward pass looks for the states before a
    // step in the cache, so store the initial states there, too.
    const bool begins_before_last_step = sublayer.direction == 1 && step + 1 < call.steps;
    if (!begins_before_last_step || !cache.has_all_values()) return;
    std::copy_n(h, call.units, cache.row_ptr(lstm_hidden, sublayer, step + 1, sequence));
    std::copy_n(c, call.units, cache.row_ptr(lstm_cell_state, sublayer, step + 1, sequence));
  }
  void cache_values(const cell_row& row, size_t slot, const float* values) const {
    if (float* const cached = cache.row_ptr(slot, sublayer, row.step, row.sequence))
      std::copy_n(values, row.unit_count, cached + row.first_unit);
  }
  void process_state(const cell_row& row) const {
    cache_values(row, lstm_cell_state, row.c);
    cache_values(row, lstm_hidden, row.h);
    const bool is_last_layer = sublayer.layer + 1 == call.layers;
    if (!is_last_layer) return;
    const VELTNDArrayDescriptor& y = call.layer.output_descriptor.data_desc;
    const size_t offset =
        row.first_unit + sublayer.direction * y.stride[1] + row.sequence * y.stride[2] + row.step * y.stride[3];
    store_row(y, offset, row.unit_count, row.h);
  }
  void finish_step(size_t step, range rows) const {
    if (!dropout) return;
    apply_dropout_to_rows(call, *dropout, cache.random_state(), sublayer, step, rows,
                          cache.row_ptr(lstm_hidden, sublayer, step, rows.begin),
                          cache.row_ptr(lstm_dropped_hidden, sublayer, step, rows.begin), call.row_stride);
  }
  void finish_sequence(size_t sequence, const float* h, const float* c) const {
    const auto& [data, hidden, cell_state] = call.layer.output_descriptor;
    store_row(hidden, state_offset(hidden, sublayer, sequence), call.units, h);
    store_row(cell_state, state_offset(cell_state, sublayer, sequence), call.units, c);
  }

 private:
  static lstm_cell make_lstm_cell(const lstm_layer_parameters& layer) {
    lstm_cell cell = {.gate_order = {.input = lstm_input_gate,
                                     .forget = lstm_forget_gate,
                                     .output = lstm_output_gate,
                                     .candidate = lstm_candidate_gate},
                      .state_activation = layer.hidden_activation};
    for (size_t g = 0; g < lstm_gate_count; ++g) cell.gate_activations[g] = (layer.*lstm_gates[g]).activation;
    return cell;
  }
};

// The weights of one kind, for all gates.
struct weights_of_kind {
  lstm_weight_kind kind;
  gate_matrices& matrices;
};
std::array<weights_of_kind, 3> list_kinds(packed_layer_weights& weights) {
  return {{{lstm_weight_kind::input, weights.input_weights},
           {lstm_weight_kind::recurrent, weights.recurrent_weights},
           {lstm_weight_kind::peephole, weights.peephole_weights}}};
}

// The buffers of the forward pass of an LSTM.
struct forward_buffers {
  float* converted_weights;                      // see `view_for_gemm`
  layer_buffers layer;                           // reused by all layers
  float* hidden = nullptr;                       // the outputs of a layer for the next one, if there is no cache

  forward_buffers(const lstm_call& call, const time_loop_partition& partition, bool has_cache,
                  float_allocator& allocator)
      : converted_weights(allocator.allocate(call.converted_weight_floats())),
        layer(lstm_gate_count, partition, call.has_any_weights(lstm_weight_kind::peephole), allocator) {
    for (size_t d = 0; d < call.directions; ++d) {
      for (const auto& [kind, matrices] : list_kinds(*layer.weights[d]))
        allocate_packed_weights(call, kind, weight_rows::units, matrices, allocator);
    }
    if (!has_cache && call.layers > 1)
      hidden = allocator.allocate(call.batch * call.steps * call.directions, call.row_stride);
  }
};

void pack_sublayer_weights(const lstm_call& call, lstm_sublayer sublayer, float* buffer,
                           packed_layer_weights& weights) {
  for (const auto& [kind, matrices] : list_kinds(weights))
    pack_gate_weights(call, kind, weight_rows::units, sublayer, buffer, matrices);
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    const lstm_bias bias = find_bias(call.gate(g).bias, sublayer);
    read_row(bias.tensor, bias.offset, call.units, weights.bias + g * call.row_stride);
  }
}

// Computes all layers, one after another. `for_each_time_loop` calls the function for each direction and each chunk of
// sequences (`rows`), if possible in parallel. The function computes all of their steps. A sublayer is one direction of
// a layer. `dropout` is applied to the outputs of all layers except for the last one. It may be null.
void compute_layers(const lstm_call& call, const time_loop_partition& partition, const lstm_cache& cache,
                    forward_buffers& buffers, const dropout_filter* dropout) {
  for (size_t layer = 0; layer < call.layers; ++layer) {
    for (size_t d = 0; d < call.directions; ++d)
      pack_sublayer_weights(call, {layer, d}, buffers.converted_weights, *buffers.layer.weights[d]);
    const bool is_last_layer = layer + 1 == call.layers;
    partition.for_each_time_loop([&](size_t direction, range rows, size_t loop_index) {
      const lstm_direction layer_direction = {.call = call,
                                              .cache = cache,
                                              .dropout = is_last_layer ? nullptr : dropout,
                                              .sublayer = {layer, direction}};
      const bool is_reversed = direction == 1;
      time_loop(layer_direction, partition, *buffers.layer.weights[direction], buffers.layer.loop_buffers[loop_index],
                is_reversed, rows)
          .run_time_steps();
    });
  }
}

// The distances in bytes between the sequences of a step, and between steps.
struct sequence_strides { size_t row_bytes, step_bytes; };

// Whether an output can be written to the memory of the input without overwriting inputs that weren't read yet, if one
// loop computes all sequences step by step.
bool can_overwrite_inputs(const lstm_call& call, const sequence_strides& input, const sequence_strides& output) {
  // Before a time loop writes outputs, it loads the inputs of a whole step, or of several steps with up to
  // `max_steps_at_once` rows together.
  const bool reads_all_inputs_first = call.steps == 1 || call.steps * call.batch <= max_steps_at_once;
  if (reads_all_inputs_first) return true;
  // Otherwise, the writes must stay behind the reads.
  const bool are_output_steps_separate = call.batch == 1 || output.row_bytes * call.batch <= output.step_bytes;
  return output.step_bytes <= input.step_bytes && are_output_steps_separate;
}

// Keeps a layer that runs in place from overwriting inputs before it reads them. Returns false if this is impossible,
// as it always is with two directions. With one direction, nothing has to change if output and input have the same
// layout. For other layouts, changes `partition` so that a single loop computes all sequences.
bool protect_unread_inputs(const lstm_call& call, time_loop_partition& partition) {
  const VELTNDArrayDescriptor& x = call.layer.input_descriptor.data_desc;
  const VELTNDArrayDescriptor& y = call.layer.output_descriptor.data_desc;
  const bool runs_in_place = x.data && x.data == y.data && call.layers == 1;
  if (!runs_in_place) return true;
  if (call.directions > 1) return false;

  // The dimensions of x are [inputs, batch, steps], and those of y [units, directions, batch, steps].
  const size_t x_element_size = element_bytes(x.data_type), y_element_size = element_bytes(y.data_type);
  const sequence_strides input = {.row_bytes = x.stride[1] * x_element_size,
                                  .step_bytes = x.stride[2] * x_element_size};
  const sequence_strides output = {.row_bytes = y.stride[2] * y_element_size,
                                   .step_bytes = y.stride[3] * y_element_size};
  const bool has_same_layout = (call.batch == 1 || input.row_bytes == output.row_bytes) &&
                               (call.steps == 1 || input.step_bytes == output.step_bytes);
  if (has_same_layout) return true;
  partition.rows_per_chunk = call.batch;
  partition.parallel_loop_count = 1;
  return can_overwrite_inputs(call, input, output);
}

// Computes all layers, and stores the intermediate values in `training_cache` unless it is null. The buffers are
// created twice: first to count their size, and then in the allocated memory. The caller has checked that there is a
// training cache if the layer has dropout. Returns 0, or -1 after logging an error.
int execute_forward(lstm_call& call, time_loop_partition& partition, void* training_cache) {
  constexpr const char* out_of_memory_text = "VELT LSTM Direct Apply: failed to allocate scratch buffer";
  const bool has_cache = training_cache != nullptr;
  if (!call.compute_first_rows()) return report_failure(out_of_memory_text);
  float_allocator size_counter;
  forward_buffers(call, partition, has_cache, size_counter);
  const reusable_memory memory(call.call_parameters, size_counter.used_floats());
  if (!memory.data) return report_failure(out_of_memory_text);
  float_allocator allocator(memory.data);
  forward_buffers buffers(call, partition, has_cache, allocator);

  const lstm_cache cache = has_cache ? lstm_cache(call, training_cache, lstm_cache::content::all_values)
                                     : lstm_cache(call, buffers.hidden, lstm_cache::content::hidden_states);
  if (call.layer.dropout == 0) {
    compute_layers(call, partition, cache, buffers, nullptr);
    return 0;
  }
  // The seed comes from a random generator of the whole process, so each call drops other values.
  const auto dropout_seed = static_cast<uint32_t>(next_gumbel_seeds()[0]);
  dropout_filter* const dropout = create_lstm_dropout(call, dropout_seed);
  if (!dropout) return -1;
  // The backward pass repeats the dropout from this state.
  std::memcpy(cache.random_state(), &dropout->state, sizeof dropout->state);
  compute_layers(call, partition, cache, buffers, dropout);
  free_filter<dropout_filter>(dropout);
  return 0;
}

}  // namespace

// Checks the arguments, and computes all layers. `capacity` is the size of the training cache in bytes. Does nothing if
// there is neither a cache nor an output to write. Dropout needs a cache, because the backward pass must drop the same
// values.
int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity) {
  lstm_layer_parameters completed_layer = layer;
  if (lstm_init(completed_layer) != 0) return report_failure("VELT LSTM Direct Apply: filter initialization failed");
  const auto& [data, hidden, cell_state] = completed_layer.output_descriptor;
  const bool has_results = training_cache || data.data || hidden.data || cell_state.data;
  if (!has_results) return 0;
  if (training_cache && lstm_training_cache_capacity(completed_layer) > capacity)
    return report_failure("VELT LSTM Direct Apply: training cache capacity isn't sufficient");
  if (!training_cache && completed_layer.dropout > 0)
    return report_failure("VELT LSTM Direct Apply: Dropout is only supported in the presence of a training cache\n");

  lstm_call call(completed_layer, parameters);
  time_loop_partition partition = partition_time_loops(call);
  if (!protect_unread_inputs(call, partition))
    return report_failure("VELT LSTM Direct Apply: the output of this layer cannot take the place of its input");
  return execute_forward(call, partition, training_cache);
}

}  // namespace velt
