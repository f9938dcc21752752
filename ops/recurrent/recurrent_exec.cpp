// A layer's inputs are multiplied by their weights for all steps at once. What is left for each step is the product
// with the last states, and the cells, which compute in fp32 whatever the type of the tensors.
#include "ops/recurrent/recurrent_exec.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/recurrent/records.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>

namespace velt {
namespace {

struct activations { VELTActivation state, gate, candidate; };

VELTActivation activation_of(uint32_t function) {
  VELTActivation activation{};
  activation.function = static_cast<VELTActivationFunction>(function);
  activation.alpha = 1;
  return activation;
}

void activate(float* x, size_t n, const VELTActivation& activation) {
  apply_bias_and_activation(VELTDataTypeFloat32, x, x, activation, n, 0);
}

// One row of a step: what the inputs and the last states gave for each gate, and the states. `hidden_bias` is what only
// the candidate's recurrent product gets; null: nothing.
struct cell_row {
  size_t units;
  const float* from_input;
  float* from_state;
  const float* hidden_bias;
  float *h, *c;
};

struct rnn_cell {
  static constexpr size_t gates = 1;
  activations functions;
  void operator()(const cell_row& row) const {
    for (size_t i = 0; i < row.units; ++i) row.h[i] = row.from_input[i] + row.from_state[i];
    activate(row.h, row.units, functions.state);
  }
};

struct gru_cell {                                // reset, candidate, update
  static constexpr size_t gates = 3;
  activations functions;
  void operator()(const cell_row& row) const {
    const size_t n = row.units;
    float *const reset = row.from_state, *const candidate = reset + n, *const update = candidate + n;
    const float *const x = row.from_input, *const x_candidate = x + n, *const x_update = x_candidate + n;
    if (row.hidden_bias)
      for (size_t i = 0; i < n; ++i) candidate[i] += row.hidden_bias[i];
    for (size_t i = 0; i < n; ++i) reset[i] += x[i], update[i] += x_update[i];
    activate(reset, n, functions.gate);
    activate(update, n, functions.gate);
    for (size_t i = 0; i < n; ++i) candidate[i] = reset[i] * candidate[i] + x_candidate[i];
    activate(candidate, n, functions.state);
    for (size_t i = 0; i < n; ++i) row.h[i] = update[i] * row.h[i] + (1 - update[i]) * candidate[i];
  }
};

struct lstm_cell {                               // input, forget, output, candidate
  static constexpr size_t gates = 4;
  activations functions;
  float clip;
  void operator()(const cell_row& row) const {
    const size_t n = row.units;
    float* const s = row.from_state;
    for (size_t i = 0; i < 4 * n; ++i) s[i] += row.from_input[i];
    activate(s, 3 * n, functions.gate);
    activate(s + 3 * n, n, functions.candidate);
    for (size_t i = 0; i < n; ++i) row.c[i] = s[i] * s[3 * n + i] + s[n + i] * row.c[i];
    if (clip != 0)
      for (size_t i = 0; i < n; ++i) row.c[i] = std::clamp(row.c[i], -clip, clip);
    std::copy_n(row.c, n, row.h);                // an identity leaves its destination as it is
    activate(row.h, n, functions.state);
    for (size_t i = 0; i < n; ++i) row.h[i] *= s[2 * n + i];
  }
};

// --- Layers --------------------------------------------------------------------------------------------------

// Weights and biases of a direction, a row for each input.
struct layer_weights {
  view from_input, from_state;
  const void *bias = nullptr, *input_bias = nullptr;
  bool is_whole_bias = false;                    // gru: the inputs' biases, then the candidate's recurrent one
};

struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

template <class Cell> class layer_run {
 public:
  layer_run(const Cell& cell, const layer_tensors& tensors, const rnn_params& how, bool reset_after, size_t directions)
      : cell_(cell), t_(tensors), how_(how), reset_after_(reset_after), steps_(tensors.input.size[0]),
        batch_(tensors.input.size[1]), inputs_(tensors.input.size[2]), units_(tensors.initial_h.size[1] / directions),
        bytes_(element_bytes(tensors.input.data_type)), widen_(tensors.input.data_type, VELTDataTypeFloat32),
        narrow_(VELTDataTypeFloat32, tensors.input.data_type) {}

  // Floats for one direction; nothing when they cannot be counted.
  std::optional<size_t> room() const {
    const auto rows = checked_add(steps_, size_t{3}), cells = rows ? checked_mul(*rows, batch_) : rows,
               values = cells ? checked_mul(*cells, width()) : cells;
    return values ? checked_add(*values, 4 * width() + units_) : values;
  }

  int run(const layer_weights& weights, bool backwards, size_t first_unit, bool reverses_output, float* memory) {
    float *const projections = memory, *const products = projections + steps_ * batch_ * width(),
                 *const h = products + batch_ * width(), *const c = h + batch_ * units_,
                 *const bias = c + batch_ * units_;
    const float* const hidden_bias = load_biases(weights, bias);
    read_states(t_.initial_h, first_unit, h);
    if (t_.initial_c.data) read_states(t_.initial_c, first_unit, c);
    if (int failure = project_inputs(weights.from_input, bias, projections)) return failure;
    for (size_t i = 0; i < steps_; ++i) {
      const size_t step = backwards ? steps_ - 1 - i : i;
      if (int failure = multiply(h, VELTDataTypeFloat32, {1, static_cast<ptrdiff_t>(units_)}, units_, batch_,
                                 weights.from_state, nullptr, products))
        return failure;
      for (size_t b = 0; b < batch_; ++b)
        cell_({units_, projections + (step * batch_ + b) * width(), products + b * width(), hidden_bias,
               h + b * units_, c + b * units_});
      round(h);
      if (t_.initial_c.data) round(c);
      if (how_.output_sequence) write_states(t_.output, first_unit, h, reverses_output ? step : i);
    }
    if (!how_.output_sequence && steps_ > 0) write_states(t_.output, first_unit, h, 0);
    write_states(t_.last_h, first_unit, h, 0);
    if (t_.last_c.data) write_states(t_.last_c, first_unit, c, 0);
    return 0;
  }

 private:
  size_t width() const { return Cell::gates * units_; }

  int multiply(const void* x, VELTDataType type, std::array<ptrdiff_t, 2> stride, size_t k, size_t rows,
               const view& weights, const float* bias, float* y) const {
    if (rows == 0) return 0;
    const float_layer layer = {.k = k,
                               .neurons = width(),
                               .rows = rows,
                               .x = {const_cast<void*>(x), type, {stride[0], stride[1]}},
                               .w = {weights.data, weights.data_type, {weights.stride[1], weights.stride[0]}},
                               .y = {y, VELTDataTypeFloat32, {1, static_cast<ptrdiff_t>(width())}},
                               .bias = {const_cast<float*>(bias), VELTDataTypeFloat32, {1, 0}}};
    return fully_connected(layer, {}, how_.single_thread);
  }

  // All steps at once where their rows lie at equal distances.
  int project_inputs(const view& weights, const float* bias, float* projections) const {
    const view& x = t_.input;
    const bool is_even = x.stride[0] == x.stride[1] * static_cast<ptrdiff_t>(batch_);
    const size_t together = is_even ? steps_ : 1;
    for (size_t step = 0; step < steps_; step += together) {
      const void* const from = static_cast<const std::byte*>(x.data) +
                               static_cast<ptrdiff_t>(step) * x.stride[0] * static_cast<ptrdiff_t>(bytes_);
      if (int failure = multiply(from, x.data_type, {x.stride[2], x.stride[1]}, inputs_, together * batch_, weights,
                                 bias, projections + step * batch_ * width()))
        return failure;
    }
    return 0;
  }

  // The biases that come with the inputs. Answers the one that a reset gate meets, or null.
  const float* load_biases(const layer_weights& weights, float* bias) const {
    const size_t n = width();
    std::fill_n(bias, n + units_, 0.0f);
    if (weights.is_whole_bias) {
      widen_.run(n + units_, weights.bias, bias);
      return reset_after_ ? bias + n : nullptr;
    }
    if (weights.input_bias) widen_.run(n, weights.input_bias, bias);
    if (!weights.bias) return nullptr;
    float* const given = bias + n + units_;
    widen_.run(n, weights.bias, given);
    for (size_t i = 0; i < n; ++i) {
      const bool is_candidate = reset_after_ && i / units_ == 1;
      (is_candidate ? bias[n + i - units_] : bias[i]) += given[i];
    }
    return reset_after_ ? bias + n : nullptr;
  }

  const std::byte* row_of(const view& states, size_t first_unit, size_t step, size_t b) const {
    const ptrdiff_t row = states.stride[states.rank - 2];
    const ptrdiff_t at = static_cast<ptrdiff_t>(b) * row + static_cast<ptrdiff_t>(first_unit) +
                         (states.rank == 3 ? static_cast<ptrdiff_t>(step) * states.stride[0] : 0);
    return static_cast<const std::byte*>(states.data) + at * static_cast<ptrdiff_t>(bytes_);
  }
  void read_states(const view& from, size_t first_unit, float* states) const {
    for (size_t b = 0; b < batch_; ++b) widen_.run(units_, row_of(from, first_unit, 0, b), states + b * units_);
  }
  void write_states(const view& to, size_t first_unit, const float* states, size_t step) const {
    for (size_t b = 0; b < batch_; ++b)
      narrow_.run(units_, states + b * units_, const_cast<std::byte*>(row_of(to, first_unit, step, b)));
  }
  // The next step reads what the tensors hold.
  void round(float* states) const {
    if (bytes_ == 4) return;
    for (size_t i = 0; i < batch_ * units_; ++i) states[i] = to_float(to_half(states[i]));
  }

  const Cell& cell_;
  const layer_tensors& t_;
  const rnn_params& how_;
  const bool reset_after_;
  const size_t steps_, batch_, inputs_, units_, bytes_;
  const element_conversion widen_, narrow_;
};

// --- Operands ------------------------------------------------------------------------------------------------

bool has_sizes(const view& tensor, std::initializer_list<size_t> sizes) {
  return tensor.rank == sizes.size() && std::equal(sizes.begin(), sizes.end(), tensor.size) &&
         (element_count(tensor) == 0 || (tensor.data && tensor.stride[tensor.rank - 1] == 1));
}

class operand_reader {
 public:
  explicit operand_reader(const OpCall& call) : call_(call) {}
  view output() { return make_tensor_view(call_.context, call_.output(outputs_++)); }
  view next() {
    return inputs_ < call_.input_count() ? make_tensor_view(call_.context, call_.input(inputs_++)) : view{};
  }

  // A matrix with a row of `width` values for each input. Merged weights are followed by those of the states.
  bool read_weights(layer_weights& weights, bool are_merged, size_t inputs, size_t units, size_t width) {
    weights.from_input = next();
    if (!are_merged) {
      weights.from_state = next();
      return has_sizes(weights.from_input, {inputs, width}) && has_sizes(weights.from_state, {units, width});
    }
    if (!has_sizes(weights.from_input, {inputs + units, width})) return false;
    weights.from_state = weights.from_input;
    weights.from_state.data = static_cast<std::byte*>(weights.from_input.data) +
                              static_cast<ptrdiff_t>(inputs) * weights.from_input.stride[0] *
                                  static_cast<ptrdiff_t>(element_bytes(weights.from_input.data_type));
    return true;
  }
  bool read_bias(const void*& bias, size_t width, bool* is_whole = nullptr) {
    const view given = next();
    bias = given.data;
    if (is_whole) *is_whole = element_count(given) == width / 3 * 4;
    return bias && (element_count(given) == width || (is_whole && *is_whole)) && given.stride[given.rank - 1] == 1;
  }

 private:
  const OpCall& call_;
  size_t outputs_ = 0, inputs_ = 0;
};

// Whether all operands but the scratch memory have one type that cells are computed in.
bool have_one_type(const OpCall& call) {
  const VELTDataType type = get_tensor_data_type(call.context, call.input());
  for (size_t i = 0; i < call.input_count(); ++i)
    if (get_tensor_data_type(call.context, call.input(i)) != type) return false;
  for (size_t i = 0; i + 1 < call.output_count(); ++i)
    if (get_tensor_data_type(call.context, call.output(i)) != type) return false;
  return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16;
}

template <class Cell>
int run_layer(const OpCall& call, const Cell& cell, const rnn_params& how, const gru_params* gru = nullptr) {
  if (!have_one_type(call)) return -1;
  constexpr bool has_cell = Cell::gates == 4;
  operand_reader operands(call);
  layer_tensors t;
  t.output = operands.output(), t.last_h = operands.output();
  if (has_cell) t.last_c = operands.output();
  t.input = operands.next(), t.initial_h = operands.next();
  if (has_cell) t.initial_c = operands.next();

  const size_t directions = how.direction == 2 ? 2 : 1;
  if (t.input.rank != 3 || t.initial_h.rank != 2 || t.initial_h.size[1] % directions) return -1;
  const size_t steps = t.input.size[0], batch = t.input.size[1], all_units = t.initial_h.size[1],
               units = all_units / directions, width = Cell::gates * units;
  if (units == 0 || !has_sizes(t.output, {how.output_sequence ? steps : 1, batch, all_units}) ||
      (element_count(t.input) != 0 && !t.input.data))
    return -1;
  for (const view* each : {&t.initial_h, &t.last_h, &t.initial_c, &t.last_c})
    if ((has_cell || each == &t.initial_h || each == &t.last_h) && !has_sizes(*each, {batch, all_units})) return -1;

  const bool are_merged =
      call.op.kernel_id == KERNEL_RNN_MERGED_WEIGHTS || call.op.kernel_id == KERNEL_LSTM_MERGED_WEIGHTS;
  layer_weights weights[2];
  for (size_t d = 0; d < directions; ++d)
    if (!operands.read_weights(weights[d], are_merged, t.input.size[2], units, width) ||
        (how.has_bias == 1 && !operands.read_bias(weights[d].bias, width, gru ? &weights[d].is_whole_bias : nullptr)) ||
        (gru && gru->has_input_bias == 1 && !operands.read_bias(weights[d].input_bias, width)))
      return -1;

  layer_run<Cell> run(cell, t, how, gru && gru->reset_after == 1, directions);
  const std::optional<size_t> room = run.room();
  const std::unique_ptr<float[]> memory(room && *room < size_t{1} << 40 ? new (std::nothrow) float[*room] : nullptr);
  if (!memory) return call.fail(8, "VELT: no memory for a recurrent layer");
  for (size_t d = 0; d < directions; ++d)
    if (run.run(weights[d], how.direction == 1 || d == 1, d * units, d == 1, memory.get())) return -1;
  return 0;
}

}  // namespace

int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes) {
  const int64_t steps = kernel == KERNEL_RNN ? sizes.steps : sizes.steps + 1,
                gates = kernel == KERNEL_RNN ? 1 : kernel == KERNEL_GRU ? 3 : 4;
  const auto values = checked_mul(static_cast<size_t>(steps * gates), static_cast<size_t>(sizes.batch)),
             all = values ? checked_mul(*values, static_cast<size_t>(sizes.units) * element_bytes(type)) : values;
  return all && *all <= static_cast<size_t>(std::numeric_limits<int64_t>::max()) ? static_cast<int64_t>(*all)
                                                                                 : std::numeric_limits<int64_t>::max();
}

int execute_rnn_op(const OpCall& call) {
  const auto& record = op_params<rnn_params>(call);
  return run_layer(call, rnn_cell{{activation_of(record.activation), {}, {}}}, record);
}

int execute_gru_op(const OpCall& call) {
  const auto& record = op_params<gru_params>(call);
  const gru_cell cell = {{activation_of(record.layer.activation), activation_of(record.recurrent_activation), {}}};
  return run_layer(call, cell, record.layer, &record);
}

int execute_lstm_op(const OpCall& call) {
  const auto& record = op_params<lstm_params>(call);
  const lstm_cell cell = {{activation_of(record.layer.activation), activation_of(record.recurrent_activation),
                           activation_of(record.cell_activation)},
                          record.clip};
  return run_layer(call, cell, record.layer);
}

}  // namespace velt
