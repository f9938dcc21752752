#include "ops/recurrent/recurrent_exec.h"

#include "foundation/config.h"
#include "kernels/conversion/conversion.h"
#include "ops/recurrent/layer_walk.h"
#include "ops/recurrent/records.h"

#include <array>
#include <span>
#include <vector>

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
  const VELTActivation gate = activation_of(record.recurrent_activation);
  return {{.input = 0, .forget = 1, .output = 2, .candidate = 3},
          {gate, gate, gate, activation_of(record.cell_activation)},
          activation_of(record.layer.activation),
          record.clip};
}

// The last stride means nothing to layers of one unit.
bool has_dense_rows(const view& tensor) {
  return tensor.size[tensor.rank - 1] == 1 || tensor.stride[tensor.rank - 1] == 1;
}

bool has_sizes(const view& tensor, std::initializer_list<size_t> sizes) {
  return tensor.rank == sizes.size() && std::equal(sizes.begin(), sizes.end(), tensor.size) &&
         (element_count(tensor) == 0 || (tensor.data && has_dense_rows(tensor)));
}

// Weights and biases of a direction, a row for each input.
struct layer_weights {
  view from_input, from_state;
  const void *bias = nullptr, *input_bias = nullptr;
  bool is_whole_bias = false;                    // gru: the inputs' biases, then the candidate's recurrent one
};

// All but weights have the type of the first input. What has another one is read as an empty view, which fits nothing.
class operand_reader {
 public:
  explicit operand_reader(const OpCall& call)
      : call_(call), type_(get_tensor_data_type(call.context, call.input())) {}
  bool knows_type() const { return type_ == VELTDataTypeFloat32 || type_ == VELTDataTypeFloat16; }
  view output() { return if_of_type(make_tensor_view(call_.context, call_.output(outputs_++))); }
  view next() { return if_of_type(next_of_any_type()); }

  // A matrix with a row of `width` values for each input. Merged weights are followed by those of the states.
  bool read_weights(layer_weights& weights, bool are_merged, size_t inputs, size_t units, size_t width) {
    weights.from_input = next_weights();
    if (!are_merged) {
      weights.from_state = next_weights();
      return has_sizes(weights.from_input, {inputs, width}) && has_sizes(weights.from_state, {units, width});
    }
    if (!has_sizes(weights.from_input, {inputs + units, width})) return false;
    weights.from_state = weights.from_input;
    weights.from_input.size[0] = inputs, weights.from_state.size[0] = units;
    weights.from_state.data =
        element_ptr(weights.from_input, static_cast<ptrdiff_t>(inputs) * weights.from_input.stride[0]);
    return true;
  }
  bool read_bias(const void*& bias, size_t width, bool* is_whole = nullptr) {
    const view given = next();
    bias = given.data;
    if (is_whole) *is_whole = element_count(given) == width / 3 * 4;
    return bias && (element_count(given) == width || (is_whole && *is_whole)) && is_packed(given);
  }

  bool has_constant_weights = true;

 private:
  view next_weights() {
    has_constant_weights = has_constant_weights && inputs_ < call_.input_count() &&
                           call_.input(inputs_).id.storage() == IR::Storage::constant;
    const view weights = next_of_any_type();
    return is_floating(weights.data_type) ? weights : view{};
  }
  view next_of_any_type() {
    return inputs_ < call_.input_count() ? make_tensor_view(call_.context, call_.input(inputs_++)) : view{};
  }
  view if_of_type(const view& tensor) const { return tensor.data_type == type_ ? tensor : view{}; }

  const OpCall& call_;
  const VELTDataType type_;
  size_t outputs_ = 0, inputs_ = 0;
};

// --- The layer -----------------------------------------------------------------------------------------------

// Some unit of a sequence at a step. Biases have neither sequences nor steps, and states no steps.
std::byte* place_of(const view& tensor, size_t b, size_t unit, size_t step = 0) {
  const ptrdiff_t at = (tensor.rank > 1 ? static_cast<ptrdiff_t>(b) * tensor.stride[tensor.rank - 2] : 0) +
                       (tensor.rank > 2 ? static_cast<ptrdiff_t>(step) * tensor.stride[0] : 0);
  return element_ptr(tensor, at + static_cast<ptrdiff_t>(unit));
}

struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

// One direction, as `layer_walk` wants it.
template <class Cell> struct graph_layer : forgetful {
  const Cell& cell;
  const layer_tensors& t;
  const rnn_params& how;
  const layer_sizes& sizes;
  size_t first_unit;
  element_conversion widen{t.input.data_type, VELTDataTypeFloat32}, narrow{VELTDataTypeFloat32, t.input.data_type};
  size_t bytes = element_bytes(t.input.data_type);
  size_t inputs = sizes.inputs;
  bool has_h = true, has_c = true;

  size_t rows(size_t) const { return sizes.batch; }
  void load_input(size_t step, size_t b, size_t k, size_t n, float* to) const {
    widen.run(n, place_of(t.input, b, k, step), to);
  }
  void load_states(size_t, size_t b, float* h, float* c) const {
    widen.run(sizes.units, place_of(t.initial_h, b, first_unit), h);
    if (t.initial_c.data) widen.run(sizes.units, place_of(t.initial_c, b, first_unit), c);
  }
  // A single reversed direction writes its states in the order of its steps.
  void take(const cell_row& row) const {
    round(row.h, row.n);
    if (t.initial_c.data) round(row.c, row.n);
    const size_t step = how.direction == 1 ? sizes.steps - 1 - row.step : row.step;
    if (how.output_sequence) narrow.run(row.n, row.h, place_of(t.output, row.sequence, first_unit + row.unit, step));
  }
  void end_step(size_t, range) const {}
  void end(size_t b, const float* h, const float* c) const {
    if (!how.output_sequence) narrow.run(sizes.units, h, place_of(t.output, b, first_unit));
    narrow.run(sizes.units, h, place_of(t.last_h, b, first_unit));
    if (t.last_c.data) narrow.run(sizes.units, c, place_of(t.last_c, b, first_unit));
  }

  // The next step reads what the tensors hold.
  void round(float* states, size_t n) const {
    for (size_t i = 0; i < n && bytes != 4; ++i) states[i] = to_float(to_half(states[i]));
  }
};

// One for each gate, then the one that a reset gate meets.
template <class Cell>
void load_biases(const layer_weights& weights, VELTDataType type, bool reset_after, const layer_sizes& of, float* to) {
  std::fill_n(to, (Cell::gates + 1) * of.row, 0.0f);
  std::vector<float> given;
  const auto add = [&](const void* from, size_t gates, bool is_recurrent) {
    if (!from) return;
    given.resize(gates * of.units);
    element_conversion(type, VELTDataTypeFloat32).run(given.size(), from, given.data());
    for (size_t g = 0; g < gates; ++g) {
      float* const sums = to + (is_recurrent && reset_after && g == Cell::apart ? Cell::gates : g) * of.row;
      for (size_t i = 0; i < of.units; ++i) sums[i] += given[g * of.units + i];
    }
  };
  if (!weights.is_whole_bias) add(weights.input_bias, Cell::gates, false);
  add(weights.bias, Cell::gates + weights.is_whole_bias, !weights.is_whole_bias);
}

// How a run reads its weights: packed, or where they lie, if few steps meet them. The sums are the same. From its
// second run on, a context keeps those packed that are constants of its graph.
struct weight_reading {
  enum : uint64_t { never_run, has_run, are_packed };          // what a context knows of its weights
  bool in_place;
  float* kept = nullptr;
  uint64_t* state = nullptr;

  weight_reading(const OpCall& call, const layer_sizes& of, size_t gates, VELTDataType type, bool are_constant) {
    constexpr size_t most_steps = 16, few_sequences = 16, large = 6 << 20;
    in_place = of.steps <= most_steps && of.steps * of.batch <= max_outer_product_columns;
    ContextMemory* const memory = call.context.memory;
    // Halves would be more to read when they are packed. Large weights come from memory, which one thread reads faster
    // where they lie, for a single step of few sequences.
    const bool are_large = gates * of.directions * of.units * (of.inputs + of.units) > large;
    const bool is_one_read = of.threads == 1 && of.steps == 1 && of.batch <= few_sequences;
    const bool stay = in_place && (is_fp16_or_bf16(type) || (are_large && is_one_read));
    if (memory->plans.empty() || !are_constant || stay) return;
    const std::byte *const graph = call.context.graph, *const constants = call.context.data_section.data();
    if (constants < graph || constants >= graph + call.context.graph_size) return;     // the caller may change them
    KeptPlan& plan = memory->plans[get_op_index(call.context, call.op)];
    if (plan.sizes == never_run) {
      plan.sizes = has_run;
      return;
    }
    float_places needed;
    for (size_t i = 0; i < gates * of.directions; ++i)
      for (const size_t depth : {of.inputs, of.units}) needed.take(packed_matrix::required_floats(of.units, depth));
    if (!plan.plan && needed.used())
      plan.plan.reset(new (std::nothrow) std::byte[*needed.used() * sizeof(float) + 64]);
    if (!plan.plan) return;
    kept = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(plan.plan.get()), uintptr_t{64}));
    in_place = false;
    state = &plan.sizes;
  }

  void load(const view& given, const layer_sizes& of, size_t gates, gate_products& to) const {
    const view rows = transposed(given);             // [inputs, gates * units], as rows for each unit
    if (in_place) return to.read_in_place(rows);
    for (size_t g = 0; g < gates; ++g) to.pack(g, to.rows_of(g, rows), of.threads, state && *state == are_packed);
  }
};

struct layer_operands {
  layer_tensors tensors;
  layer_sizes sizes{};
  layer_weights weights[2];                      // of each direction
  bool are_constant = false;                     // the weights
};

// False where an operand hasn't the sizes that the others ask for.
template <class Cell>
bool read_operands(const OpCall& call, const rnn_params& how, const gru_params* gru, layer_operands& to) {
  constexpr bool has_cell = Cell::gates == 4;
  operand_reader operands(call);
  layer_tensors& t = to.tensors;
  t.output = operands.output(), t.last_h = operands.output();
  if (has_cell) t.last_c = operands.output();
  t.input = operands.next(), t.initial_h = operands.next();
  if (has_cell) t.initial_c = operands.next();

  const size_t directions = how.direction == 2 ? 2 : 1, all_units = t.initial_h.size[1];
  if (!operands.knows_type() || all_units % directions) return false;
  const layer_sizes of = to.sizes = {.threads = how.single_thread ? 1 : available_threads(thread_count_for(0)),
                                     .steps = t.input.size[0],
                                     .batch = t.input.size[1],
                                     .inputs = t.input.size[2],
                                     .units = all_units / directions,
                                     .directions = directions};
  if (of.units == 0 || !has_sizes(t.input, {of.steps, of.batch, of.inputs}) ||
      !has_sizes(t.output, {how.output_sequence ? of.steps : 1, of.batch, all_units}))
    return false;
  for (const view* each : {&t.initial_h, &t.last_h, &t.initial_c, &t.last_c})
    if ((has_cell || each == &t.initial_h || each == &t.last_h) && !has_sizes(*each, {of.batch, all_units}))
      return false;

  const size_t width = Cell::gates * of.units;
  const bool are_merged =
      call.op.kernel_id == KERNEL_RNN_MERGED_WEIGHTS || call.op.kernel_id == KERNEL_LSTM_MERGED_WEIGHTS;
  for (layer_weights& weights : std::span(to.weights, directions))
    if (!operands.read_weights(weights, are_merged, of.inputs, of.units, width) ||
        (how.has_bias == 1 && !operands.read_bias(weights.bias, width, gru ? &weights.is_whole_bias : nullptr)) ||
        (gru && gru->has_input_bias == 1 && !operands.read_bias(weights.input_bias, width)))
      return false;
  to.are_constant = operands.has_constant_weights;
  return true;
}

template <class Cell>
int run_layer(const OpCall& call, const Cell& cell, const rnn_params& how, const gru_params* gru = nullptr) {
  layer_operands operands;
  if (!read_operands<Cell>(call, how, gru, operands)) return -1;
  const auto& [t, of, weights, are_constant] = operands;
  const walk_cutting cutting(of, Cell::gates, false);
  const weight_reading reading(call, of, Cell::gates, weights[0].from_input.data_type, are_constant);
  const auto lay_out = [&](float_places& places) {
    float_places kept(reading.kept);
    return layer_memory(Cell::gates, cutting, false, places, [&](walk_weights& made) {
      for (size_t g = 0; g < Cell::gates && !reading.in_place; ++g) {
        made.from_input.reserve(g, of.units, of.inputs, reading.kept ? kept : places);
        made.from_state.reserve(g, of.units, of.units, reading.kept ? kept : places);
      }
    });
  };
  float_places needed;
  lay_out(needed);
  const filter_parameters system{};
  const step_memory memory(system, needed.used());
  if (!memory.data) return call.fail(error, "VELT: no memory for a recurrent layer");
  float_places places(memory.data);
  layer_memory ready = lay_out(places);
  for (size_t d = 0; d < of.directions; ++d) {
    reading.load(weights[d].from_input, of, Cell::gates, ready.weights[d]->from_input);
    reading.load(weights[d].from_state, of, Cell::gates, ready.weights[d]->from_state);
    load_biases<Cell>(weights[d], t.input.data_type, gru && gru->reset_after == 1, of, ready.weights[d]->bias);
  }
  if (reading.state) *reading.state = weight_reading::are_packed;
  cutting.for_each_walk([&](size_t d, range rows, size_t walk) {
    const graph_layer<Cell> layer{{}, cell, t, how, of, d * of.units};
    layer_walk(layer, cutting, *ready.weights[d], ready.walks[walk], how.direction == 1 || d == 1, rows).go();
  });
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
    for (const size_t factor : factors) product = checked_mul(product, factor);
    bytes = checked_add(bytes, product);
  }
  constexpr int64_t most = std::numeric_limits<int64_t>::max();
  return bytes && *bytes <= size_t{most} ? static_cast<int64_t>(*bytes) : most;
}

int execute_rnn_op(const OpCall& call) {
  const auto& record = op_params<rnn_params>(call);
  return run_layer(call, rnn_cell{activation_of(record.activation)}, record);
}

int execute_gru_op(const OpCall& call) {
  const auto& record = op_params<gru_params>(call);
  const gru_cell cell = {activation_of(record.layer.activation), activation_of(record.recurrent_activation)};
  return run_layer(call, cell, record.layer, &record);
}

int execute_lstm_op(const OpCall& call) {
  const auto& record = op_params<lstm_params>(call);
  return run_layer(call, make_lstm_cell(record), record.layer);
}

// The sums of both products, some units at a time.
int execute_lstm_elementwise_op(const OpCall& call) {
  const auto& record = op_params<lstm_params>(call);
  operand_reader operands(call);
  const view last_h = operands.output(), last_c = operands.output(), from_input = operands.next(),
             from_state = operands.next(), initial_c = operands.next(),
             bias = record.layer.has_bias == 1 ? operands.next() : view{};
  if (!operands.knows_type()) return -1;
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
  for (size_t b = 0; b < batch; ++b)
    for (size_t u = 0, n; u < units; u += n) {
      float sums[4 * piece], part[piece], h[piece], c[piece];
      n = std::min(piece, units - u);
      for (size_t g = 0; g < 4; ++g) {
        widen.run(n, place_of(from_input, b, g * units + u), sums + g * piece);
        for (const view* more : {&from_state, &bias}) {
          if (!more->data) continue;
          widen.run(n, place_of(*more, b, g * units + u), part);
          for (size_t i = 0; i < n; ++i) sums[g * piece + i] += part[i];
        }
      }
      widen.run(n, place_of(initial_c, b, u), c);
      const cell_row row = {n, piece, sums, nullptr, h, c};
      cell.update(row, forgetful()), cell.finish(row, forgetful());
      narrow.run(n, h, place_of(last_h, b, u));
      narrow.run(n, c, place_of(last_c, b, u));
    }
  return 0;
}

}  // namespace velt
