#include "ops/recurrent/classic/lstm_passes.h"

#include "foundation/element_access.h"
#include "kernels/random/gumbel.h"
#include "ops/recurrent/classic/lstm_weights.h"
#include "ops/recurrent/layer_walk.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace velt {
namespace {

void write_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t n, const float* row) {
  if (!tensor.data) return;
  if (tensor.data_type == VELTDataTypeFloat32) std::copy_n(row, n, static_cast<float*>(tensor.data) + offset);
  else
    for (size_t i = 0; i < n; ++i) ndarray_set_float(tensor, offset + i, row[i]);
}

// One direction of a layer, as `layer_walk` wants it.
struct classic_layer {
  const lstm_run& run;
  const lstm_cache& cache;
  const dropout_filter* dropout;                 // behind this layer, or null
  lstm_place place;
  lstm_cell cell = make_lstm_cell(run.of);
  size_t inputs = place.layer > 0 ? run.units : run.of.input_size;
  bool has_h = run.of.input_descriptor.hidden_desc.data, has_c = run.of.input_descriptor.cell_state_desc.data;

  size_t rows(size_t t) const { return run.rows(t); }
  void load_input(size_t t, size_t b, size_t k, size_t n, float* to) const {
    const VELTNDArrayDescriptor& x = run.of.input_descriptor.data_desc;
    if (place.layer > 0) std::copy_n(cache.input(place, t, b) + k, n, to);
    else read_row(x, b * x.stride[1] + t * x.stride[2] + k, n, to);
  }
  void load_states(size_t t, size_t b, float* h, float* c) const {
    const auto& [data, hidden, cell_state] = run.of.input_descriptor;
    read_row(hidden, state_offset(hidden, place, b), run.units, h);
    read_row(cell_state, state_offset(cell_state, place, b), run.units, c);
    // Where the backward pass finds them, if others have begun before.
    if (place.direction == 0 || t + 1 == run.steps || !cache.keeps_all()) return;
    std::copy_n(h, run.units, cache.at(lstm_hidden, place, t + 1, b));
    std::copy_n(c, run.units, cache.at(lstm_cell_state, place, t + 1, b));
  }
  void keep(const cell_row& row, size_t slot, const float* values) const {
    if (float* const kept = cache.at(slot, place, row.step, row.sequence)) std::copy_n(values, row.n, kept + row.unit);
  }
  void take(const cell_row& row) const {
    keep(row, lstm_cell_state, row.c);
    keep(row, lstm_hidden, row.h);
    const VELTNDArrayDescriptor& y = run.of.output_descriptor.data_desc;
    if (place.layer + 1 == run.layers)
      write_row(y, row.unit + place.direction * y.stride[1] + row.sequence * y.stride[2] + row.step * y.stride[3],
                row.n, row.h);
  }
  void end_step(size_t t, range rows) const {
    if (dropout)
      drop_rows(run, *dropout, cache.random_state(), place, t, rows, cache.at(lstm_hidden, place, t, rows.begin),
                cache.at(lstm_dropped, place, t, rows.begin), run.row);
  }
  void end(size_t b, const float* h, const float* c) const {
    const auto& [data, hidden, cell_state] = run.of.output_descriptor;
    write_row(hidden, state_offset(hidden, place, b), run.units, h);
    write_row(cell_state, state_offset(cell_state, place, b), run.units, c);
  }

 private:
  static lstm_cell make_lstm_cell(const lstm_layer_parameters& of) {
    lstm_cell cell = {.at = {.input = lstm_input_gate,
                             .forget = lstm_forget_gate,
                             .output = lstm_output_gate,
                             .candidate = lstm_candidate_gate},
                      .state = of.hidden_activation};
    for (size_t g = 0; g < lstm_gate_count; ++g) cell.functions[g] = (of.*lstm_gates[g]).activation;
    return cell;
  }
};

// All memory of a forward pass.
struct forward_memory {
  float *hidden, *converted;                     // what layers pass on without a cache; see converted_weights
  layer_memory layer;                            // for one after the other

  forward_memory(const lstm_run& run, const walk_cutting& cutting, bool has_cache, float_places& places)
      : hidden(has_cache || run.layers == 1 ? nullptr : places.take(run.batch * run.steps * run.directions, run.row)),
        converted(places.take(run.converted_weights())),
        layer(lstm_gate_count, cutting, run.has_any(lstm_source::cell), places, [&](walk_weights& weights) {
          reserve_weights(run, lstm_source::input, weights.from_input, places);
          reserve_weights(run, lstm_source::hidden, weights.from_state, places);
          reserve_weights(run, lstm_source::cell, weights.from_cell, places);
        }) {}
};

void load_weights(const lstm_run& run, lstm_place place, float* converted, walk_weights& to) {
  pack_weights(run, lstm_source::input, place, converted, to.from_input);
  pack_weights(run, lstm_source::hidden, place, converted, to.from_state);
  pack_weights(run, lstm_source::cell, place, converted, to.from_cell);
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    const lstm_bias given = find_bias(run.gate(g).bias, place);
    read_row(given.tensor, given.first, run.units, to.bias + g * run.row);
  }
}

void walk_all_layers(const lstm_run& run, const walk_cutting& cutting, const lstm_cache& cache, forward_memory& memory,
                     const dropout_filter* dropout) {
  for (size_t layer = 0; layer < run.layers; ++layer) {
    for (size_t d = 0; d < run.directions; ++d)
      load_weights(run, {layer, d}, memory.converted, *memory.layer.weights[d]);
    cutting.for_each_walk([&](size_t d, range rows, size_t walk) {
      const classic_layer one = {run, cache, layer + 1 < run.layers ? dropout : nullptr, {layer, d}};
      layer_walk(one, cutting, *memory.layer.weights[d], memory.layer.walks[walk], d == 1, rows).go();
    });
  }
}

// A single layer writes while it reads. One direction would read what the other has written. Results that don't lie
// where the inputs of their rows do come from one walk, which `cutting` becomes: it has read all steps before, or stays
// behind them.
bool overwrites_unread_inputs(const lstm_run& run, walk_cutting& cutting) {
  const VELTNDArrayDescriptor &x = run.of.input_descriptor.data_desc, &y = run.of.output_descriptor.data_desc;
  if (!x.data || x.data != y.data || run.layers > 1) return false;
  if (run.directions > 1) return true;
  const size_t x_bytes = element_bytes(x.data_type), x_row = x.stride[1] * x_bytes, x_step = x.stride[2] * x_bytes,
               y_bytes = element_bytes(y.data_type), y_row = y.stride[2] * y_bytes, y_step = y.stride[3] * y_bytes;
  const bool has_one_row = run.batch == 1, has_one_step = run.steps == 1;
  if ((has_one_row || x_row == y_row) && (has_one_step || x_step == y_step)) return false;
  const bool reads_all_before = has_one_step || run.steps * run.batch <= most_steps_at_once,
             stays_behind = y_step <= x_step && (has_one_row || y_row * run.batch <= y_step);
  cutting.rows_at_once = run.batch, cutting.walks_at_once = 1;
  return !reads_all_before && !stays_behind;
}

}  // namespace

int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity) {
  lstm_layer_parameters completed = layer;
  if (lstm_init(completed) != 0) return refuse("VELT LSTM Direct Apply: filter initialization failed");
  const auto& results = completed.output_descriptor;
  if (!training_cache && !results.data_desc.data && !results.hidden_desc.data && !results.cell_state_desc.data)
    return 0;
  if (training_cache && lstm_training_cache_capacity(completed) > capacity)
    return refuse("VELT LSTM Direct Apply: training cache capacity isn't sufficient");
  if (!training_cache && completed.dropout > 0)
    return refuse("VELT LSTM Direct Apply: Dropout is only supported in the presence of a training cache\n");

  lstm_run run(completed, parameters);
  walk_cutting cutting = cut_walks(run);
  if (overwrites_unread_inputs(run, cutting))
    return refuse("VELT LSTM Direct Apply: the output of this layer cannot take the place of its input");
  const bool has_memory = run.count_rows();
  float_places needed;
  forward_memory(run, cutting, training_cache, needed);
  const step_memory memory(run.resources, has_memory ? needed.used() : std::nullopt);
  if (!memory.data) return refuse("VELT LSTM Direct Apply: failed to allocate scratch buffer");
  float_places places(memory.data);
  forward_memory ready(run, cutting, training_cache, places);

  const lstm_cache cache(run, training_cache ? training_cache : ready.hidden, !training_cache);
  dropout_filter* dropout = nullptr;
  if (completed.dropout > 0) {
    dropout = create_lstm_dropout(run, static_cast<uint32_t>(next_gumbel_seeds()[0]));
    if (!dropout) return -1;
    std::memcpy(cache.random_state(), &dropout->state, sizeof dropout->state);
  }
  walk_all_layers(run, cutting, cache, ready, dropout);
  free_filter<dropout_filter>(dropout);
  return 0;
}

}  // namespace velt
