#include "ops/recurrent/classic/lstm_passes.h"

#include "foundation/element_access.h"
#include "kernels/random/gumbel.h"
#include "ops/recurrent/classic/lstm_weights.h"
#include "ops/recurrent/time_loop.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace velt {
namespace {

void store_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t count, const float* values) {
  if (!tensor.data) return;
  if (tensor.data_type == VELTDataTypeFloat32) std::copy_n(values, count, static_cast<float*>(tensor.data) + offset);
  else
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
    const VELTNDArrayDescriptor& x = call.layer.input_descriptor.data_desc;
    if (sublayer.layer > 0) std::copy_n(cache.input_row(sublayer, step, sequence) + first_input, count, out);
    else read_row(x, sequence * x.stride[1] + step * x.stride[2] + first_input, count, out);
  }
  void load_states(size_t step, size_t sequence, float* h, float* c) const {
    const auto& [data, hidden, cell_state] = call.layer.input_descriptor;
    read_row(hidden, state_offset(hidden, sublayer, sequence), call.units, h);
    read_row(cell_state, state_offset(cell_state, sublayer, sequence), call.units, c);
    // In the reverse direction, sequences may begin at different steps. The backward pass looks for the states before a
    // step in the cache, so store the initial states there, too.
    if (sublayer.direction == 0 || step + 1 == call.steps || !cache.has_all_slots()) return;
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
    const VELTNDArrayDescriptor& y = call.layer.output_descriptor.data_desc;
    if (sublayer.layer + 1 == call.layers)
      store_row(y,
                row.first_unit + sublayer.direction * y.stride[1] + row.sequence * y.stride[2] + row.step * y.stride[3],
                row.unit_count, row.h);
  }
  void finish_step(size_t step, range rows) const {
    if (dropout)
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

// The buffers of the forward pass of an LSTM.
struct forward_buffers {
  float *hidden, *converted_weights;             // `hidden`: outputs for the next layer, if there is no cache
  layer_buffers layer;                           // reused by all layers

  forward_buffers(const lstm_call& call, const time_loop_partition& partition, bool has_cache,
                  float_allocator& allocator)
      : hidden(has_cache || call.layers == 1
                   ? nullptr
                   : allocator.allocate(call.batch * call.steps * call.directions, call.row_stride)),
        converted_weights(allocator.allocate(call.converted_weight_floats())),
        layer(lstm_gate_count, partition, call.has_any_weights(lstm_weight_kind::peephole), allocator,
              [&](packed_layer_weights& weights) {
                allocate_packed_weights(call, lstm_weight_kind::input, weights.input_weights, allocator);
                allocate_packed_weights(call, lstm_weight_kind::recurrent, weights.recurrent_weights, allocator);
                allocate_packed_weights(call, lstm_weight_kind::peephole, weights.peephole_weights, allocator);
              }) {}
};

void pack_sublayer_weights(const lstm_call& call, lstm_sublayer sublayer, float* buffer,
                           packed_layer_weights& weights) {
  pack_gate_weights(call, lstm_weight_kind::input, sublayer, buffer, weights.input_weights);
  pack_gate_weights(call, lstm_weight_kind::recurrent, sublayer, buffer, weights.recurrent_weights);
  pack_gate_weights(call, lstm_weight_kind::peephole, sublayer, buffer, weights.peephole_weights);
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    const lstm_bias bias = find_bias(call.gate(g).bias, sublayer);
    read_row(bias.tensor, bias.offset, call.units, weights.bias + g * call.row_stride);
  }
}

void compute_layers(const lstm_call& call, const time_loop_partition& partition, const lstm_cache& cache,
                    forward_buffers& buffers, const dropout_filter* dropout) {
  for (size_t layer = 0; layer < call.layers; ++layer) {
    for (size_t d = 0; d < call.directions; ++d)
      pack_sublayer_weights(call, {layer, d}, buffers.converted_weights, *buffers.layer.weights[d]);
    partition.for_each_time_loop([&](size_t direction, range rows, size_t loop_index) {
      const lstm_direction layer_direction = {
          call, cache, layer + 1 < call.layers ? dropout : nullptr, {layer, direction}};
      time_loop(layer_direction, partition, *buffers.layer.weights[direction], buffers.layer.loop_buffers[loop_index],
                direction == 1, rows)
          .run_time_steps();
    });
  }
}

// Whether a layer that runs in place would overwrite inputs before it reads them. With two directions, it always would.
// With one direction, it doesn't if output and input have the same layout. For other layouts, `partition` is changed so
// that a single loop computes all sequences. This is safe if the loop reads all inputs first, or if its writes stay
// behind its reads.
bool overwrites_unread_inputs(const lstm_call& call, time_loop_partition& partition) {
  const VELTNDArrayDescriptor &x = call.layer.input_descriptor.data_desc, &y = call.layer.output_descriptor.data_desc;
  if (!x.data || x.data != y.data || call.layers > 1) return false;
  if (call.directions > 1) return true;
  const size_t x_element_size = element_bytes(x.data_type), x_row_bytes = x.stride[1] * x_element_size,
               x_step_bytes = x.stride[2] * x_element_size, y_element_size = element_bytes(y.data_type),
               y_row_bytes = y.stride[2] * y_element_size, y_step_bytes = y.stride[3] * y_element_size;
  const bool has_one_row = call.batch == 1, has_one_step = call.steps == 1;
  if ((has_one_row || x_row_bytes == y_row_bytes) && (has_one_step || x_step_bytes == y_step_bytes)) return false;
  const bool reads_all_inputs_first = has_one_step || call.steps * call.batch <= max_steps_at_once,
             writes_behind_reads =
                 y_step_bytes <= x_step_bytes && (has_one_row || y_row_bytes * call.batch <= y_step_bytes);
  partition.rows_per_chunk = call.batch, partition.parallel_loop_count = 1;
  return !reads_all_inputs_first && !writes_behind_reads;
}

}  // namespace

int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity) {
  lstm_layer_parameters completed_layer = layer;
  if (lstm_init(completed_layer) != 0) return report_failure("VELT LSTM Direct Apply: filter initialization failed");
  const auto& results = completed_layer.output_descriptor;
  if (!training_cache && !results.data_desc.data && !results.hidden_desc.data && !results.cell_state_desc.data)
    return 0;
  if (training_cache && lstm_training_cache_capacity(completed_layer) > capacity)
    return report_failure("VELT LSTM Direct Apply: training cache capacity isn't sufficient");
  if (!training_cache && completed_layer.dropout > 0)
    return report_failure("VELT LSTM Direct Apply: Dropout is only supported in the presence of a training cache\n");

  lstm_call call(completed_layer, parameters);
  time_loop_partition partition = partition_time_loops(call);
  if (overwrites_unread_inputs(call, partition))
    return report_failure("VELT LSTM Direct Apply: the output of this layer cannot take the place of its input");
  const bool has_first_rows = call.compute_first_rows();
  float_allocator size_counter;
  forward_buffers(call, partition, training_cache, size_counter);
  const reusable_memory memory(call.call_parameters, has_first_rows ? size_counter.used_floats() : std::nullopt);
  if (!memory.data) return report_failure("VELT LSTM Direct Apply: failed to allocate scratch buffer");
  float_allocator allocator(memory.data);
  forward_buffers buffers(call, partition, training_cache, allocator);

  const lstm_cache cache(call, training_cache ? training_cache : buffers.hidden, !training_cache);
  dropout_filter* dropout = nullptr;
  if (completed_layer.dropout > 0) {
    dropout = create_lstm_dropout(call, static_cast<uint32_t>(next_gumbel_seeds()[0]));
    if (!dropout) return -1;
    std::memcpy(cache.random_state(), &dropout->state, sizeof dropout->state);
  }
  compute_layers(call, partition, cache, buffers, dropout);
  free_filter<dropout_filter>(dropout);
  return 0;
}

}  // namespace velt
