#include "ops/recurrent/classic/lstm_forward.h"

#include "foundation/element_access.h"
#include "kernels/activation/activation.h"
#include "kernels/random/gumbel.h"
#include "ops/recurrent/classic/lstm_walk.h"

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

void activate(const VELTActivation& activation, const float* in, size_t n, float* out) {
  if (in != out) std::copy_n(in, n, out);        // an identity leaves its destination as it is
  apply_bias_and_activation(VELTDataTypeFloat32, out, out, activation, n, 0);
}

// The weights of one direction of a layer, and its biases as rows of floats.
struct gate_weights {
  lstm_product from_input, from_state, from_cell;
  float* bias;

  gate_weights(const lstm_run& run, float_places& places)
      : from_input(run, lstm_source::input, false, places), from_state(run, lstm_source::hidden, false, places),
        from_cell(run, lstm_source::cell, false, places), bias(places.take(lstm_gate_count, run.row)) {}

  void pack(const lstm_run& run, lstm_place place, float* converted) {
    from_input.pack(place, converted);
    from_state.pack(place, converted);
    from_cell.pack(place, converted);
    for (size_t g = 0; g < lstm_gate_count; ++g) {
      const lstm_bias given = find_bias(run.gate(g).bias, place);
      read_row(given.tensor, given.first, run.units, bias + g * run.row);
    }
  }
};

// What one walk works with. Products with the inputs are formed for some steps at once.
struct forward_walk_memory {
  size_t steps_at_once, rows_at_once;
  size_t gate, column;                           // floats of a gate's sums for a block of units, and of all for a row
  packed_columns inputs, hidden[2], cells[2];
  float *sums, *cell;

  forward_walk_memory(const lstm_run& run, const lstm_cutting& cutting, float_places& places)
      : steps_at_once(velt::steps_at_once(run.steps, cutting.rows_at_once)),
        rows_at_once(steps_at_once * cutting.rows_at_once), gate(align_up(cutting.blocks.at_once, size_t{16})),
        column(lstm_gate_count * gate + 16) {
    const size_t rows = cutting.rows_at_once;
    const auto take = [&](size_t depth, size_t count) {
      return packed_columns{places.take(packed_columns::floats(depth, count)), count};
    };
    inputs = take(std::max<size_t>(run.of.input_size, run.units), rows_at_once);
    for (packed_columns& each : hidden) each = take(run.units, rows);
    if (run.has_any(lstm_source::cell))
      for (packed_columns& each : cells) each = take(run.units, rows);
    sums = places.take(rows_at_once, column * cutting.blocks.count());
    cell = places.take(rows, run.row);
  }
};

// All steps of one direction of a layer for some rows of the batch.
class forward_walk {
 public:
  forward_walk(const lstm_run& run, const lstm_cutting& cutting, const lstm_cache& cache, const gate_weights& weights,
               forward_walk_memory& memory, lstm_place place, range rows)
      : run_(run), cutting_(cutting), cache_(cache), weights_(weights), m_(memory), place_(place), rows_(rows) {}

  void go(const dropout_filter* dropout) {
    for (size_t i = 0; i < run_.steps; i += m_.steps_at_once) {
      const size_t end = std::min(run_.steps, i + m_.steps_at_once);
      multiply_inputs(i, end);
      size_t row = 0;
      for (size_t k = i; k < end; row += active(step_at(k)), ++k) {
        step(k, row);
        if (dropout && place_.layer + 1 < run_.layers) drop(*dropout, step_at(k));
      }
    }
  }

 private:
  size_t step_at(size_t position) const { return place_.direction == 0 ? position : run_.steps - 1 - position; }
  // Rows of this walk that a step has.
  size_t active(size_t t) const { return std::clamp(run_.rows(t), rows_.begin, rows_.end) - rows_.begin; }

  // The sums of a block of units stand together, a row for each sequence of each step.
  float* sums_at(size_t unit, size_t row) const {
    return m_.sums + (unit / cutting_.blocks.at_once * m_.rows_at_once + row) * m_.column;
  }

  void multiply_inputs(size_t begin, size_t end) {
    const VELTNDArrayDescriptor& x = run_.of.input_descriptor.data_desc;
    size_t n = 0;
    for (size_t i = begin; i < end; ++i)
      for (size_t b = rows_.begin, t = step_at(i); b < rows_.begin + active(t); ++b, ++n)
        if (place_.layer > 0) m_.inputs.put(0, run_.units, n, cache_.input(place_, t, b));
        else load(m_.inputs, n, x, b * x.stride[1] + t * x.stride[2], x.size[0]);
    cutting_.blocks.for_each([&](size_t first, size_t count) {
      for (size_t g = 0; g < lstm_gate_count; ++g) {
        float* const sums = sums_at(first, 0) + g * m_.gate;
        for (size_t j = 0; j < n; ++j)
          std::copy_n(weights_.bias + g * run_.row + first, count, sums + j * m_.column);
        weights_.from_input.add(g, first, count, m_.inputs, n, sums, m_.column);
      }
    });
  }

  static void load(const packed_columns& columns, size_t column, const VELTNDArrayDescriptor& tensor, size_t offset,
                   size_t n) {
    float piece[gemm_depth];
    for (size_t k = 0, now; k < n; k += now) {
      now = std::min(gemm_depth, n - k);
      read_row(tensor, offset + k, now, piece);
      columns.put(k, now, column, piece);
    }
  }

  // Rows that have no state yet get their first one. The backward pass finds it at the step before.
  void begin_rows(size_t position, size_t t) {
    const auto& [data, hidden, cell] = run_.of.input_descriptor;
    const size_t known = position == 0 ? 0 : active(step_at(position - 1));
    for (size_t j = known; j < active(t); ++j) {
      const size_t b = rows_.begin + j;
      load(m_.hidden[0], j, hidden, state_offset(hidden, place_, b), run_.units);
      float* const c = m_.cell + j * run_.row;
      read_row(cell, state_offset(cell, place_, b), run_.units, c);
      if (m_.cells[0].data) m_.cells[0].put(0, run_.units, j, c);
      if (position == 0 || !cache_.keeps_all()) continue;
      read_row(hidden, state_offset(hidden, place_, b), run_.units, cache_.at(lstm_hidden, place_, t + 1, b));
      std::copy_n(c, run_.units, cache_.at(lstm_cell, place_, t + 1, b));
    }
  }

  void step(size_t position, size_t row) {
    const size_t t = step_at(position), n = active(t);
    const auto& first = run_.of.input_descriptor;
    const bool has_hidden = position > 0 || first.hidden_desc.data,
               has_cell = position > 0 || first.cell_state_desc.data;
    begin_rows(position, t);
    if (n == 0) return;
    const bool output_sees_cell = weights_.from_cell.has(lstm_output_gate);
    cutting_.blocks.for_each([&](size_t u, size_t count) {
      float* const sums = sums_at(u, row);
      for (size_t g = 0; g < lstm_gate_count; ++g) {
        float* const c = sums + g * m_.gate;
        if (has_hidden) weights_.from_state.add(g, u, count, m_.hidden[0], n, c, m_.column);
        if (has_cell && g != lstm_output_gate) weights_.from_cell.add(g, u, count, m_.cells[0], n, c, m_.column);
      }
      for (size_t j = 0; j < n; ++j) {
        update_cell(t, j, u, count, sums + j * m_.column);
        if (!output_sees_cell) finish(t, j, u, count, sums + j * m_.column);
      }
    });
    if (output_sees_cell)
      cutting_.blocks.for_each([&](size_t u, size_t count) {
        float* const sums = sums_at(u, row);
        weights_.from_cell.add(lstm_output_gate, u, count, m_.cells[1], n, sums + lstm_output_gate * m_.gate,
                               m_.column);
        for (size_t j = 0; j < n; ++j) finish(t, j, u, count, sums + j * m_.column);
      });
    std::swap(m_.hidden[0], m_.hidden[1]);
    std::swap(m_.cells[0], m_.cells[1]);
  }

  // A gate of some units: the sums, and what its activation makes of them, go to the cache if there is one.
  const float* open_gate(size_t g, size_t t, size_t j, size_t u, size_t n, float* sums) const {
    float* const sum = sums + g * m_.gate;
    const VELTActivation& activation = run_.gate(g).activation;
    if (!cache_.keeps_all()) return activate(activation, sum, n, sum), sum;
    std::copy_n(sum, n, cache_.at(2 * g, place_, t, rows_.begin + j) + u);
    float* const value = cache_.at(2 * g + 1, place_, t, rows_.begin + j) + u;
    activate(activation, sum, n, value);
    return value;
  }

  void update_cell(size_t t, size_t j, size_t u, size_t n, float* sums) const {
    const float* const forget = open_gate(0, t, j, u, n, sums);
    const float* const input = open_gate(1, t, j, u, n, sums);
    const float* const candidate = open_gate(2, t, j, u, n, sums);
    float* const c = m_.cell + j * run_.row + u;
    for (size_t i = 0; i < n; ++i) c[i] = forget[i] * c[i] + input[i] * candidate[i];
    if (cache_.keeps_all()) std::copy_n(c, n, cache_.at(lstm_cell, place_, t, rows_.begin + j) + u);
    if (m_.cells[1].data) m_.cells[1].put(u, n, j, c);
  }

  void finish(size_t t, size_t j, size_t u, size_t n, float* sums) const {
    const size_t b = rows_.begin + j;
    const float* const output = open_gate(lstm_output_gate, t, j, u, n, sums);
    const float* const c = m_.cell + j * run_.row + u;
    float* const h = sums;                       // the forget gate is done with
    activate(run_.of.hidden_activation, c, n, h);
    if (cache_.keeps_all()) std::copy_n(h, n, cache_.at(lstm_squashed_cell, place_, t, b) + u);
    for (size_t i = 0; i < n; ++i) h[i] *= output[i];
    m_.hidden[1].put(u, n, j, h);
    if (float* const kept = cache_.at(lstm_hidden, place_, t, b)) std::copy_n(h, n, kept + u);

    const auto& [data, hidden, cell] = run_.of.output_descriptor;
    if (place_.layer + 1 == run_.layers)
      write_row(data, u + place_.direction * data.stride[1] + b * data.stride[2] + t * data.stride[3], n, h);
    const bool is_last = place_.direction == 1 ? t == 0 : t + 1 == run_.steps || b >= run_.rows(t + 1);
    if (!is_last) return;
    write_row(hidden, u + state_offset(hidden, place_, b), n, h);
    write_row(cell, u + state_offset(cell, place_, b), n, c);
  }

  void drop(const dropout_filter& dropout, size_t t) const {
    if (active(t) == 0) return;
    drop_rows(run_, dropout, cache_.random_state(), place_, t, {rows_.begin, rows_.begin + active(t)},
              cache_.at(lstm_hidden, place_, t, rows_.begin), run_.row,
              cache_.at(lstm_dropped, place_, t, rows_.begin), run_.row);
  }

  const lstm_run& run_;
  const lstm_cutting& cutting_;
  const lstm_cache& cache_;
  const gate_weights& weights_;
  forward_walk_memory& m_;
  const lstm_place place_;
  const range rows_;
};

// All memory of a forward pass.
struct forward_memory {
  float *hidden, *converted;                     // what layers pass on without a cache; see converted_weights
  std::vector<gate_weights> weights;             // of each direction
  std::vector<forward_walk_memory> walks;        // of those that run side by side

  forward_memory(const lstm_run& run, const lstm_cutting& cutting, bool has_cache, float_places places) {
    const auto rows = checked_mul(run.batch, run.steps * run.directions);
    hidden = has_cache || run.layers == 1 ? nullptr : places.take(rows ? checked_mul(*rows, run.row) : rows);
    converted = places.take(run.converted_weights());
    for (size_t d = 0; d < run.directions; ++d) weights.emplace_back(run, places);
    for (size_t i = 0; i < cutting.walks_at_once(run); ++i) walks.emplace_back(run, cutting, places);
    size = places.used();
  }
  std::optional<size_t> size;
};

void walk_all_layers(const lstm_run& run, const lstm_cutting& cutting, const lstm_cache& cache, forward_memory& memory,
                     const dropout_filter* dropout) {
  for (size_t layer = 0; layer < run.layers; ++layer) {
    for (size_t d = 0; d < run.directions; ++d) memory.weights[d].pack(run, {layer, d}, memory.converted);
    cutting.for_each_walk(run, layer, [&](lstm_place place, range rows, size_t walk) {
      forward_walk(run, cutting, cache, memory.weights[place.direction], memory.walks[walk], place, rows).go(dropout);
    });
  }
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
  const lstm_cutting cutting(run);
  const bool has_memory = run.count_rows();
  const forward_memory needed(run, cutting, training_cache, float_places());
  const step_memory memory(run.resources, has_memory ? needed.size : std::nullopt);
  if (!memory.data) return refuse("VELT LSTM Direct Apply: failed to allocate scratch buffer");
  forward_memory places(run, cutting, training_cache, float_places(memory.data));

  const lstm_cache cache(run, training_cache ? training_cache : places.hidden, !training_cache);
  dropout_filter* dropout = nullptr;
  if (completed.dropout > 0) {
    dropout = create_lstm_dropout(run, static_cast<uint32_t>(next_gumbel_seeds()[0]));
    if (!dropout) return -1;
    std::memcpy(cache.random_state(), &dropout->state, sizeof dropout->state);
  }
  walk_all_layers(run, cutting, cache, places, dropout);
  free_filter<dropout_filter>(dropout);
  return 0;
}

}  // namespace velt
