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

// --- One direction of a layer, from its last step to the first -------------------------------------------------

// The weights that deltas go back through: a row for each source.
struct turned_weights {
  gate_products to_state, to_cell;

  turned_weights(const lstm_run& run, float_places& places)
      : to_state(lstm_gate_count, run.units), to_cell(lstm_gate_count, run.units) {
    reserve_weights(run, lstm_source::hidden, to_state, places, true);
    reserve_weights(run, lstm_source::cell, to_cell, places, true);
  }
  void pack(const lstm_run& run, lstm_place place, float* converted) {
    pack_weights(run, lstm_source::hidden, place, converted, to_state, true);
    pack_weights(run, lstm_source::cell, place, converted, to_cell, true);
  }
};

struct backward_walk_memory {
  packed_columns deltas[2][lstm_gate_count];     // of the step before and of this one
  float *hidden, *cell;                          // the gradients that steps hand on: a row of units for each sequence
  float *sum, *product;                          // a row each

  backward_walk_memory(const lstm_run& run, size_t rows, float_places& places)
      : hidden(places.take(rows, run.row)), cell(places.take(rows, run.row)), sum(places.take(run.row)),
        product(places.take(run.row)) {
    for (auto& step : deltas)
      for (packed_columns& each : step) each = {places.take(packed_columns::required_floats(run.units, rows)), rows};
  }
};

// Gradients of a layer's results: the caller's, or what the layer above has left, which meets dropout.
struct result_gradients {
  const lstm_descriptor& given;
  float* passed;                                 // null for the last layer
  size_t stride;
  const dropout_filter* dropout;
};

class backward_walk {
 public:
  backward_walk(const lstm_run& run, const walk_cutting& cutting, const lstm_cache& cache,
                const turned_weights& weights, backward_walk_memory& memory, const result_gradients& results,
                float* deltas, lstm_place place, range rows)
      : run_(run), cutting_(cutting), cache_(cache), weights_(weights), m_(memory), results_(results), deltas_(deltas),
        place_(place), rows_(rows) {}

  // Writes the deltas of all gates, and the gradients of the first states.
  void go(const lstm_descriptor& first_states) {
    for (size_t i = 0; i < run_.steps; ++i) step(i);
    cutting_.for_each_block([&](range units) { hand_on(run_.steps, units); });
    const auto& [data, hidden, cell] = first_states;
    for (size_t j = 0; j < rows_.end - rows_.begin; ++j) {
      const size_t b = rows_.begin + j;
      write_gradient(hidden, state_offset(hidden, place_, b), m_.hidden + j * run_.row, run_.units, false);
      write_gradient(cell, state_offset(cell, place_, b), m_.cell + j * run_.row, run_.units, false);
    }
  }

 private:
  size_t step_at(size_t position) const { return place_.direction == 0 ? run_.steps - 1 - position : position; }
  size_t active(size_t t) const { return std::clamp(run_.rows(t), rows_.begin, rows_.end) - rows_.begin; }
  // Rows of the step that was walked before.
  size_t known(size_t position) const { return position == 0 ? 0 : active(step_at(position - 1)); }

  void step(size_t position) {
    const size_t t = step_at(position), n = active(t);
    if (n > 0 && results_.dropout && results_.passed) {
      float* const rows = results_.passed + (run_.first_row(t) + rows_.begin) * results_.stride;
      drop_rows(run_, *results_.dropout, cache_.random_state(), place_, t, {rows_.begin, rows_.begin + n}, rows,
                rows, results_.stride);
    }
    const bool output_sees_cell = weights_.to_cell.has(lstm_output_gate);
    cutting_.for_each_block([&](range units) {
      const size_t u = units.begin, count = units.end - u;
      hand_on(position, units);
      for (size_t j = known(position); j < n; ++j) begin_row(j, u, count);
      for (size_t j = 0; j < n; ++j) {
        pass_output(t, j, u, count);
        if (!output_sees_cell) pass_cell(t, j, u, count);
      }
    });
    if (output_sees_cell)
      cutting_.for_each_block([&](range units) {
        weights_.to_cell.add(lstm_output_gate, units, m_.deltas[1][lstm_output_gate], n, m_.cell + units.begin,
                             run_.row);
        for (size_t j = 0; j < n; ++j) pass_cell(t, j, units.begin, units.end - units.begin);
      });
    std::swap(m_.deltas[0], m_.deltas[1]);
  }

  // What the step walked before leaves to the states that it began with.
  void hand_on(size_t position, range units) const {
    const size_t n = known(position), u = units.begin;
    for (size_t j = 0; j < n; ++j) std::fill_n(m_.hidden + j * run_.row + u, units.end - u, 0.0f);
    for (size_t g = 0; g < lstm_gate_count; ++g) {
      weights_.to_state.add(g, units, m_.deltas[0][g], n, m_.hidden + u, run_.row);
      if (g != lstm_output_gate) weights_.to_cell.add(g, units, m_.deltas[0][g], n, m_.cell + u, run_.row);
    }
  }

  // A sequence's last step has the gradients of the last states.
  void begin_row(size_t j, size_t u, size_t n) const {
    const auto& [data, hidden, cell] = results_.given;
    read_row(hidden, u + state_offset(hidden, place_, rows_.begin + j), n, m_.hidden + j * run_.row + u);
    read_row(cell, u + state_offset(cell, place_, rows_.begin + j), n, m_.cell + j * run_.row + u);
  }

  const float* cached(size_t slot, size_t t, size_t j, size_t u) const {
    return cache_.at(slot, place_, t, rows_.begin + j) + u;
  }

  // From the sum of a gate back through its activation.
  void pass_gate(size_t g, size_t t, size_t j, size_t u, size_t n, const float* delta) const {
    float* const to = deltas_ + (run_.first_row(t) + rows_.begin + j) * run_.gates_row() + g * run_.row + u;
    apply_activation_backward(
        run_.gate(g).activation,
        {.in = cached(2 * g, t, j, u), .out = cached(value_of(g), t, j, u), .out_delta = delta, .in_delta = to}, n);
    m_.deltas[1][g].write_column(u, n, j, to);
  }

  // From the hidden state to the output gate and the cell.
  void pass_output(size_t t, size_t j, size_t u, size_t n) const {
    const size_t b = rows_.begin + j;
    float *const sum = m_.sum + u, *const product = m_.product + u, *const c = m_.cell + j * run_.row + u;
    const float *const h = m_.hidden + j * run_.row + u, *const output = cached(value_of(lstm_output_gate), t, j, u),
                       *const squashed = cached(lstm_squashed_cell, t, j, u);
    if (results_.passed) std::copy_n(results_.passed + (run_.first_row(t) + b) * results_.stride + u, n, sum);
    else {
      const VELTNDArrayDescriptor& y = results_.given.data_desc;
      read_row(y, u + place_.direction * y.stride[1] + b * y.stride[2] + t * y.stride[3], n, sum);
    }
    for (size_t i = 0; i < n; ++i) sum[i] += h[i], product[i] = sum[i] * output[i], sum[i] *= squashed[i];
    apply_activation_backward(
        run_.of.hidden_activation,
        {.in = cached(lstm_cell_state, t, j, u), .out = squashed, .out_delta = product, .in_delta = product}, n);
    for (size_t i = 0; i < n; ++i) c[i] += product[i];
    pass_gate(lstm_output_gate, t, j, u, n, sum);
  }

  // From the cell to the other gates and to the cell before.
  void pass_cell(size_t t, size_t j, size_t u, size_t n) const {
    float *const product = m_.product + u, *const c = m_.cell + j * run_.row + u;
    const auto pass = [&](size_t g, const float* factor) {
      for (size_t i = 0; i < n; ++i) product[i] = c[i] * factor[i];
      pass_gate(g, t, j, u, n, product);
    };
    if (t == (place_.direction == 0 ? 0 : run_.steps - 1)) {
      const VELTNDArrayDescriptor& first = run_.of.input_descriptor.cell_state_desc;
      read_row(first, u + state_offset(first, place_, rows_.begin + j), n, m_.sum + u);
      pass(lstm_forget_gate, m_.sum + u);
    } else {
      pass(lstm_forget_gate, cached(lstm_cell_state, place_.direction == 0 ? t - 1 : t + 1, j, u));
    }
    pass(lstm_input_gate, cached(value_of(lstm_candidate_gate), t, j, u));
    pass(lstm_candidate_gate, cached(value_of(lstm_input_gate), t, j, u));
    const float* const forget = cached(value_of(lstm_forget_gate), t, j, u);
    for (size_t i = 0; i < n; ++i) c[i] *= forget[i];
  }

  const lstm_run& run_;
  const walk_cutting& cutting_;
  const lstm_cache& cache_;
  const turned_weights& weights_;
  backward_walk_memory& m_;
  const result_gradients& results_;
  float* const deltas_;
  const lstm_place place_;
  const range rows_;
};

// --- The whole pass --------------------------------------------------------------------------------------------

struct backward_memory {
  size_t width;                                  // of rows that may be inputs or units
  float *matrix, *sources;                       // weights or their gradients; what weights have met
  float *deltas[2], *passed[2];                  // of each direction, a row for each row of each step
  std::vector<turned_weights> weights;
  std::vector<backward_walk_memory> walks;
  std::optional<size_t> size;

  backward_memory(const lstm_run& run, const walk_cutting& cutting, float_places places)
      : width(std::max<size_t>(run.of.input_size, run.row)), matrix(places.take(width, run.units)),
        sources(places.take(width, run.all_rows())) {
    for (size_t d = 0; d < run.directions; ++d) {
      deltas[d] = places.take(run.gates_row(), run.all_rows());
      passed[d] = places.take(width, run.all_rows());
      weights.emplace_back(run, places);
    }
    for (size_t i = 0; i < cutting.walks_at_once; ++i) walks.emplace_back(run, cutting.rows_at_once, places);
    size = places.used();
  }
};

class backward_pass {
 public:
  backward_pass(const lstm_run& run, const walk_cutting& cutting, const lstm_layer_parameters& delta,
                const lstm_cache& cache, const dropout_filter* dropout, backward_memory& memory)
      : run_(run), cutting_(cutting), delta_(delta), cache_(cache), dropout_(dropout), m_(memory) {}

  int go() {
    for (size_t layer = run_.layers; layer-- > 0;) {
      for (size_t d = 0; d < run_.directions; ++d) m_.weights[d].pack(run_, {layer, d}, m_.matrix);
      cutting_.for_each_walk([&](size_t d, range rows, size_t walk) {
        const result_gradients results = {delta_.output_descriptor, layer + 1 < run_.layers ? m_.passed[d] : nullptr,
                                          m_.width, dropout_};
        backward_walk(run_, cutting_, cache_, m_.weights[d], m_.walks[walk], results, m_.deltas[d], {layer, d}, rows)
            .go(delta_.input_descriptor);
      });
      for (size_t d = 0; d < run_.directions; ++d)
        if (write_parameters({layer, d}) || pass_inputs({layer, d})) return -1;
    }
    write_input();
    return 0;
  }

 private:
  const float* deltas_of(lstm_place place, size_t gate) const { return m_.deltas[place.direction] + gate * run_.row; }

  // f(t, b, row) writes what the weights have met at a step of a sequence.
  template <class F> met_rows collect(const F& f) const {
    parallel_apply(run_.steps, run_.threads, [&](size_t t, size_t) {
      for (size_t b = 0; b < run_.rows(t); ++b) f(t, b, m_.sources + (run_.first_row(t) + b) * m_.width);
    });
    return {m_.sources, m_.width};
  }
  met_rows collect_inputs(lstm_place place) const {
    const VELTNDArrayDescriptor& x = run_.of.input_descriptor.data_desc;
    return collect([&](size_t t, size_t b, float* row) {
      if (place.layer > 0) std::copy_n(cache_.input(place, t, b), run_.units, row);
      else read_row(x, b * x.stride[1] + t * x.stride[2], x.size[0], row);
    });
  }
  // States before each step.
  met_rows collect_states(lstm_place place, lstm_slot slot, const VELTNDArrayDescriptor& first) const {
    return collect([&](size_t t, size_t b, float* row) {
      if (t == (place.direction == 0 ? 0 : run_.steps - 1))
        return read_row(first, state_offset(first, place, b), run_.units, row);
      std::copy_n(cache_.at(slot, place, place.direction == 0 ? t - 1 : t + 1, b), run_.units, row);
    });
  }
  met_rows collect_cells(lstm_place place) const {
    return collect([&](size_t t, size_t b, float* row) {
      std::copy_n(cache_.at(lstm_cell_state, place, t, b), run_.units, row);
    });
  }

  // The gradients of the given gates' weights, which have met `sources`.
  template <class Collect>
  int write_weights(lstm_place place, lstm_source source, range gates, const Collect& collect_sources) const {
    std::optional<met_rows> sources;
    for (size_t g = gates.begin; g < gates.end; ++g) {
      const lstm_matrix to = find_matrix(delta_.*lstm_gates[g], source, place);
      if (!to) continue;
      if (!sources) sources = collect_sources();
      if (write_weight_gradient(run_, to, deltas_of(place, g), *sources, m_.matrix)) return -1;
    }
    return 0;
  }

  int write_parameters(lstm_place place) const {
    const auto& [data, hidden, cell] = run_.of.input_descriptor;
    constexpr range all = {0, lstm_gate_count}, output = {lstm_output_gate, lstm_gate_count},
                    others = {0, lstm_output_gate};
    for (size_t g = 0; g < lstm_gate_count; ++g)
      write_bias_gradient(run_, (delta_.*lstm_gates[g]).bias, place, deltas_of(place, g), m_.matrix);
    return write_weights(place, lstm_source::input, all, [&] { return collect_inputs(place); }) ||
                   write_weights(place, lstm_source::hidden, all,
                                 [&] { return collect_states(place, lstm_hidden, hidden); }) ||
                   write_weights(place, lstm_source::cell, others,
                                 [&] { return collect_states(place, lstm_cell_state, cell); }) ||
                   write_weights(place, lstm_source::cell, output, [&] { return collect_cells(place); })
               ? -1
               : 0;
  }

  // The gradient of what has come into a layer. Both directions of the first one have the same input.
  int pass_inputs(lstm_place place) const {
    const bool is_first = place.layer == 0;
    if (is_first && !delta_.input_descriptor.data_desc.data) return 0;
    const size_t sources = is_first ? run_.of.input_size : run_.units, rows = run_.all_rows();
    float* const to = m_.passed[is_first ? 0 : place.direction];
    if (!is_first || place.direction == 0) std::fill_n(to, rows * m_.width, 0.0f);
    for (size_t g = 0; g < lstm_gate_count; ++g) {
      const lstm_matrix weights = find_matrix(run_.gate(g), lstm_source::input, place);
      if (!weights || sources == 0) continue;
      if (gemm_batch(transposed(as_floats(weights, m_.matrix)),
                     float_columns(deltas_of(place, g), run_.units, rows, run_.gates_row()),
                     float_columns(to, sources, rows, m_.width), {}, 1, 1, {}, run_.threads))
        return -1;
    }
    return 0;
  }

  void write_input() const {
    const VELTNDArrayDescriptor& to = delta_.input_descriptor.data_desc;
    if (!to.data) return;
    for (size_t t = 0; t < run_.steps; ++t)
      for (size_t b = 0; b < run_.rows(t); ++b)
        write_gradient(to, b * to.stride[1] + t * to.stride[2], m_.passed[0] + (run_.first_row(t) + b) * m_.width,
                       run_.of.input_size, accumulates(&to));
  }

  const lstm_run& run_;
  const walk_cutting& cutting_;
  const lstm_layer_parameters& delta_;
  const lstm_cache& cache_;
  const dropout_filter* const dropout_;
  backward_memory& m_;
};

// --- What is asked for -----------------------------------------------------------------------------------------

// Calls f(gradient) for all that a call writes, but for the input's.
template <class F> void for_each_written(const lstm_layer_parameters& delta, const F& f) {
  f(delta.input_descriptor.hidden_desc);
  f(delta.input_descriptor.cell_state_desc);
  for (const auto gate : lstm_gates) {
    const lstm_gate_parameters& g = delta.*gate;
    for (const VELTNDArrayDescriptor* each :
         {&g.input_weights[0], &g.input_weights[1], &g.recurrent_weights, &g.peephole_weights, &g.bias})
      f(*each);
  }
}

// Weights may have any type that can be written, others fewer.
bool have_gradient_types(const lstm_layer_parameters& delta) {
  const auto fits = [](const VELTNDArrayDescriptor& tensor) {
    return !tensor.data || is_one_of(tensor.data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt8,
                                                        VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                                        VELTDataTypeUInt16, VELTDataTypeUInt32});
  };
  const lstm_descriptor &inputs = delta.input_descriptor, &results = delta.output_descriptor;
  bool result = fits(inputs.data_desc) && fits(inputs.hidden_desc) && fits(inputs.cell_state_desc) &&
                fits(results.data_desc) && fits(results.hidden_desc);
  for (const auto gate : lstm_gates) result = result && fits((delta.*gate).bias);
  for_each_written(delta, [&](const VELTNDArrayDescriptor& tensor) {
    result = result && (!tensor.data || with_type(tensor.data_type, [](auto) {}));
  });
  return result;
}

// The gradients' tensors, with all numbers from the layer itself.
lstm_layer_parameters describe_gradients(const lstm_layer_parameters& layer, const lstm_layer_parameters& delta) {
  lstm_layer_parameters result = layer;
  result.input_descriptor = delta.input_descriptor;
  result.output_descriptor = delta.output_descriptor;
  for (const auto gate : lstm_gates) {
    result.*gate = delta.*gate;
    (result.*gate).activation = (layer.*gate).activation;
  }
  return result;
}

// Whether a forward call in place has written over what the gradients read. With a cache, only those of weights read
// the inputs and the first hidden states.
bool has_lost_inputs(const lstm_layer_parameters& layer, const lstm_layer_parameters& delta, bool has_cache) {
  const auto is_lost = [&](VELTNDArrayDescriptor lstm_descriptor::* tensor) {
    const void* const data = (layer.input_descriptor.*tensor).data;
    return data && data == (layer.output_descriptor.*tensor).data;
  };
  bool reads_input = !has_cache, reads_hidden = !has_cache;
  for (const auto gate : lstm_gates) {
    reads_input |= (delta.*gate).input_weights[0].data != nullptr;
    reads_hidden |= (delta.*gate).recurrent_weights.data != nullptr;
  }
  return (reads_input && is_lost(&lstm_descriptor::data_desc)) ||
         (reads_hidden && is_lost(&lstm_descriptor::hidden_desc)) || is_lost(&lstm_descriptor::cell_state_desc);
}

int fill_cache(const lstm_layer_parameters& layer, const filter_parameters* parameters, void* cache, size_t capacity) {
  lstm_layer_parameters forward = layer;
  for (VELTNDArrayDescriptor* each : {&forward.output_descriptor.data_desc, &forward.output_descriptor.hidden_desc,
                                      &forward.output_descriptor.cell_state_desc})
    each->data = nullptr;
  const int status = lstm_direct_apply_training_caching(forward, parameters, cache, capacity);
  if (status != 0) refuse("VELT LSTM Direct Apply Backward: failed to compute forward intermediate results");
  return status;
}

int run_backward(lstm_run& run, const lstm_layer_parameters& delta, void* training_cache) {
  const walk_cutting cutting = cut_walks(run);
  const bool has_memory = run.count_rows();
  const step_memory memory(run.resources,
                           has_memory ? backward_memory(run, cutting, float_places()).size : std::nullopt);
  if (!memory.data) return refuse("VELT LSTM Direct Apply Backward: failed to allocate scratch buffer");
  backward_memory places(run, cutting, float_places(memory.data));
  const lstm_cache cache(run, training_cache, false);
  dropout_filter* const dropout = run.of.dropout > 0 ? create_lstm_dropout(run, 0) : nullptr;
  if (run.of.dropout > 0 && !dropout) return -1;
  const int status = backward_pass(run, cutting, delta, cache, dropout, places).go();
  free_filter<dropout_filter>(dropout);
  return status;
}

}  // namespace

int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity) {
  bool asks = layer_delta.input_descriptor.data_desc.data, adds = false;
  for_each_written(layer_delta, [&](const VELTNDArrayDescriptor& tensor) {
    asks = asks || tensor.data;
    adds = adds || accumulates(&tensor);
  });
  if (!asks) return 0;
  if (adds)
    return refuse_with_errno(
        "VELT LSTM Direct Apply Backward: VELTNDArrayFlagBackpropAccumulate is only supported on "
        "layer_delta->input_descriptor.data_desc.");
  if (has_lost_inputs(layer, layer_delta, training_cache))
    return refuse("VELT LSTM Direct Apply Backward: results have replaced inputs or first states");
  lstm_layer_parameters completed = layer, delta = describe_gradients(layer, layer_delta);
  if (lstm_init(completed) != 0)
    return refuse("VELT LSTM Direct Apply Backward: layer_params initialization failed");
  if (lstm_init(delta) != 0) return refuse("VELT LSTM Direct Apply Backward: layer_delta initialization failed");
  if (!have_gradient_types(delta)) return refuse("VELT LSTM: Data type not supported, fail\n");

  lstm_run run(completed, parameters);
  const size_t needed = lstm_training_cache_capacity(completed);
  if (training_cache)
    return needed > capacity ? refuse("VELT LSTM Direct Apply Backward: training cache capacity isn't sufficient")
                             : run_backward(run, delta, training_cache);
  if (completed.dropout > 0)
    return refuse("VELT LSTM APPLY BACKWARD: Use of dropout without training cache is not supported.");
  log_when_dumping(
      "VELT LSTM APPLY BACKWARD: forward pass intermediate results weren't cached, recomputing forward pass");
  const call_memory own(run.resources, needed, 1);
  if (!own.data) return refuse("VELT LSTM Direct Apply Backward: failed to allocate training cache buffer");
  if (const int status = fill_cache(layer, parameters, own.data, needed)) return status;
  return run_backward(run, delta, own.data);
}

}  // namespace velt
