#include "ops/recurrent/recurrent_exec.h"

#include "ops/recurrent/layer_run.h"

#include <array>

namespace velt {
namespace {

// Models give no parameters. A beta of 0 would make a constant of functions that multiply their argument by it.
VELTActivation activation_of(uint32_t function) {
  VELTActivation activation{};
  activation.function = static_cast<VELTActivationFunction>(function);
  activation.alpha = 1;
  if (function == VELTActivationFunctionScaledTanh || function == VELTActivationFunctionSoftplus) activation.beta = 1;
  if (function == VELTActivationFunctionGELUApproxTanh) activation.alpha = 0.79788458f, activation.beta = 0.044715f;
  return activation;
}

// --- Operands ------------------------------------------------------------------------------------------------

lstm_cell make_lstm_cell(const lstm_params& record) {
  return {{activation_of(record.layer.activation), activation_of(record.recurrent_activation),
           activation_of(record.cell_activation)},
          record.clip};
}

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

// Whether all operands but the last outputs, which are scratch memory, have one type that cells are computed in.
bool have_one_type(const OpCall& call, size_t scratch = 1) {
  const VELTDataType type = get_tensor_data_type(call.context, call.input());
  for (size_t i = 0; i < call.input_count(); ++i)
    if (get_tensor_data_type(call.context, call.input(i)) != type) return false;
  for (size_t i = 0; i + scratch < call.output_count(); ++i)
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
  float_places needed;
  run.lay_out(needed);
  const filter_parameters system{};
  const step_memory memory(system, needed.used());
  if (!memory.data) return call.fail(8, "VELT: no memory for a recurrent layer");
  float_places places(memory.data);
  run.lay_out(places);
  for (size_t d = 0; d < directions; ++d)
    if (run.run(weights[d], how.direction == 1 || d == 1, d * units, d == 1)) return -1;
  return 0;
}

}  // namespace

int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes) {
  const auto steps = static_cast<size_t>(sizes.steps), batch = static_cast<size_t>(sizes.batch),
             units = static_cast<size_t>(sizes.units), inputs = static_cast<size_t>(sizes.inputs);
  using products = std::array<std::array<size_t, 4>, 2>;                // whose sum is the number of elements
  const products parts = [&]() -> products {
    switch (kernel) {
      case KERNEL_RNN: return {{{steps, batch, units, 1}}};
      case KERNEL_GRU: return {{{steps + 1, batch, units, 3}, {1, 1, units, sizes.has_apart_biases ? 4u : 0u}}};
      case KERNEL_RNN_MERGED_WEIGHTS: return {{{1, batch, units, 2}, {1, batch, inputs, 1}}};
      case KERNEL_LSTM_MERGED_WEIGHTS: return {{{1, batch, units, 5}, {1, batch, inputs, sizes.directions}}};
      default: return {{{steps + 1, batch, units, 4}}};
    }
  }();
  std::optional<size_t> bytes = 0;
  for (const auto& factors : parts) {
    std::optional<size_t> product = element_bytes(type);
    for (const size_t factor : factors) product = product ? checked_mul(*product, factor) : product;
    bytes = bytes && product ? checked_add(*bytes, *product) : std::nullopt;
  }
  constexpr int64_t most = std::numeric_limits<int64_t>::max();
  return bytes && *bytes <= size_t{most} ? static_cast<int64_t>(*bytes) : most;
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
  return run_layer(call, make_lstm_cell(record), record.layer);
}

// The sums of both products, some units at a time.
int execute_lstm_elementwise_op(const OpCall& call) {
  const auto& record = op_params<lstm_params>(call);
  if (!have_one_type(call, 0)) return -1;
  operand_reader operands(call);
  const view last_h = operands.output(), last_c = operands.output(), from_input = operands.next(),
             from_state = operands.next(), initial_c = operands.next(),
             bias = record.layer.has_bias == 1 ? operands.next() : view{};
  if (initial_c.rank != 2) return -1;
  const size_t batch = initial_c.size[0], units = initial_c.size[1];
  for (const view* state : {&last_h, &last_c, &initial_c})
    if (!has_sizes(*state, {batch, units})) return -1;
  for (const view* sums : {&from_input, &from_state})
    if (!has_sizes(*sums, {batch, 4 * units})) return -1;
  if (record.layer.has_bias == 1 && !has_sizes(bias, {4 * units})) return -1;

  constexpr size_t piece = 256;
  const lstm_cell cell = make_lstm_cell(record);
  const element_conversion widen(initial_c.data_type, VELTDataTypeFloat32),
      narrow(VELTDataTypeFloat32, initial_c.data_type);
  const auto at = [&](const view& tensor, size_t row, size_t i) {
    const ptrdiff_t start = tensor.rank == 2 ? static_cast<ptrdiff_t>(row) * tensor.stride[0] : 0;
    return static_cast<std::byte*>(tensor.data) + (start + static_cast<ptrdiff_t>(i)) *
                                                      static_cast<ptrdiff_t>(element_bytes(tensor.data_type));
  };
  for (size_t b = 0; b < batch; ++b)
    for (size_t u = 0, n; u < units; u += n) {
      float sums[4 * piece], part[piece], h[piece], c[piece];
      n = std::min(piece, units - u);
      for (size_t g = 0; g < 4; ++g) {
        widen.run(n, at(from_input, b, g * units + u), sums + g * piece);
        for (const view* more : {&from_state, &bias}) {
          if (!more->data) continue;
          widen.run(n, at(*more, b, g * units + u), part);
          for (size_t i = 0; i < n; ++i) sums[g * piece + i] += part[i];
        }
      }
      widen.run(n, at(initial_c, b, u), c);
      cell({n, piece, sums, nullptr, h, c});
      narrow.run(n, h, at(last_h, b, u));
      narrow.run(n, c, at(last_c, b, u));
    }
  return 0;
}

}  // namespace velt
