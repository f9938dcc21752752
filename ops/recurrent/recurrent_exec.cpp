#include "ops/recurrent/recurrent_exec.h"

#include "foundation/config.h"
#include "kernels/conversion/conversion.h"
#include "ops/recurrent/layer_scan.h"
#include "ops/recurrent/records.h"

#include <array>
#include <span>
#include <vector>

namespace velt {
namespace {

// Models can't set the parameters of activations. Some functions multiply their argument by beta, so it must not be 0.
VELTActivation make_activation(uint32_t function) {
  VELTActivation activation{};
  activation.function = static_cast<VELTActivationFunction>(function);
  activation.alpha = 1;
  if (function == VELTActivationFunctionScaledTanh || function == VELTActivationFunctionSoftplus) activation.beta = 1;
  if (function == VELTActivationFunctionGELUApproxTanh) activation.alpha = 0.79788458f, activation.beta = 0.044715f;
  return activation;
}

// --- Operands ------------------------------------------------------------------------------------------------

lstm_cell make_lstm_cell(const lstm_params& record) {
  const VELTActivation gate = make_activation(record.recurrent_activation);
  return {{.input = 0, .forget = 1, .output = 2, .candidate = 3},
          {gate, gate, gate, make_activation(record.cell_activation)},
          make_activation(record.layer.activation),
          record.clip};
}

// The last stride doesn't matter if there is only one unit.
bool has_contiguous_rows(const view& tensor) {
  return tensor.size[tensor.rank - 1] == 1 || tensor.stride[tensor.rank - 1] == 1;
}

bool has_sizes(const view& tensor, std::initializer_list<size_t> sizes) {
  return tensor.rank == sizes.size() && std::equal(sizes.begin(), sizes.end(), tensor.size) &&
         (element_count(tensor) == 0 || (tensor.data && has_contiguous_rows(tensor)));
}

// Weights and biases of a direction. Matrices have a row for each input value.
struct direction_weights {
  view input_weights, state_weights;
  const void *bias = nullptr, *input_bias = nullptr;
  bool has_merged_bias = false;                  // gru: `bias` has the sums of both biases, and then the recurrent one
                                                 // of the candidate
};

// Reads the operands in order. All except weights must have the type of the first input. For other types, an empty view
// is returned, which fails all checks of sizes.
class operand_reader {
 public:
  explicit operand_reader(const OpCall& call)
      : call_(call), type_(get_tensor_data_type(call.context, call.input())) {}
  bool has_supported_type() const { return type_ == VELTDataTypeFloat32 || type_ == VELTDataTypeFloat16; }
  view next_output() { return check_type(make_tensor_view(call_.context, call_.output(outputs_++))); }
  view next_input() { return check_type(next_input_of_any_type()); }

  // Reads matrices with a row of `width` values for each input. In merged weights, the rows for inputs are followed by
  // those for states.
  bool read_weights(direction_weights& weights, bool are_merged, size_t inputs, size_t units, size_t width) {
    weights.input_weights = next_weights();
    if (!are_merged) {
      weights.state_weights = next_weights();
      return has_sizes(weights.input_weights, {inputs, width}) && has_sizes(weights.state_weights, {units, width});
    }
    if (!has_sizes(weights.input_weights, {inputs + units, width})) return false;
    weights.state_weights = weights.input_weights;
    weights.input_weights.size[0] = inputs, weights.state_weights.size[0] = units;
    weights.state_weights.data =
        element_ptr(weights.input_weights, static_cast<ptrdiff_t>(inputs) * weights.input_weights.stride[0]);
    return true;
  }
  bool read_bias(const void*& bias, size_t width, bool* is_merged = nullptr) {
    const view tensor = next_input();
    bias = tensor.data;
    if (is_merged) *is_merged = element_count(tensor) == width / 3 * 4;
    return bias && (element_count(tensor) == width || (is_merged && *is_merged)) && is_packed(tensor);
  }

  bool has_constant_weights = true;

 private:
  view next_weights() {
    has_constant_weights = has_constant_weights && inputs_ < call_.input_count() &&
                           call_.input(inputs_).id.storage() == IR::Storage::constant;
    const view weights = next_input_of_any_type();
    return is_floating(weights.data_type) ? weights : view{};
  }
  view next_input_of_any_type() {
    return inputs_ < call_.input_count() ? make_tensor_view(call_.context, call_.input(inputs_++)) : view{};
  }
  view check_type(const view& tensor) const { return tensor.data_type == type_ ? tensor : view{}; }

  const OpCall& call_;
  const VELTDataType type_;
  size_t outputs_ = 0, inputs_ = 0;
};

// --- The layer -----------------------------------------------------------------------------------------------

// Returns a pointer to a unit. Biases have no dimension for sequences, and only inputs and outputs have one for steps.
std::byte* unit_ptr(const view& tensor, size_t b, size_t unit, size_t step = 0) {
  const ptrdiff_t offset = (tensor.rank > 1 ? static_cast<ptrdiff_t>(b) * tensor.stride[tensor.rank - 2] : 0) +
                           (tensor.rank > 2 ? static_cast<ptrdiff_t>(step) * tensor.stride[0] : 0);
  return element_ptr(tensor, offset + static_cast<ptrdiff_t>(unit));
}

struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

// One direction of a layer, with the members that layer_scan.h lists.
template <class Cell> struct graph_layer : without_cache {
  const Cell& cell;
  const layer_tensors& tensors;
  const rnn_params& params;
  const layer_sizes& sizes;
  size_t first_unit;
  element_conversion to_fp32{tensors.input.data_type, VELTDataTypeFloat32},
      from_fp32{VELTDataTypeFloat32, tensors.input.data_type};
  size_t element_size = element_bytes(tensors.input.data_type);
  size_t inputs = sizes.inputs;
  bool has_h = true, has_c = true;

  size_t rows(size_t) const { return sizes.batch; }
  void load_input(size_t step, size_t b, size_t k, size_t n, float* out) const {
    to_fp32.convert(n, unit_ptr(tensors.input, b, k, step), out);
  }
  void load_states(size_t, size_t b, float* h, float* c) const {
    to_fp32.convert(sizes.units, unit_ptr(tensors.initial_h, b, first_unit), h);
    if (tensors.initial_c.data) to_fp32.convert(sizes.units, unit_ptr(tensors.initial_c, b, first_unit), c);
  }
  // If the only direction is reversed, the output has the states in the order in which they are computed.
  void process_state(const cell_row& row) const {
    round_states(row.h, row.n);
    if (tensors.initial_c.data) round_states(row.c, row.n);
    const size_t step = params.direction == 1 ? sizes.steps - 1 - row.step : row.step;
    if (params.output_sequence)
      from_fp32.convert(row.n, row.h, unit_ptr(tensors.output, row.sequence, first_unit + row.unit, step));
  }
  void finish_step(size_t, range) const {}
  void finish_sequence(size_t b, const float* h, const float* c) const {
    if (!params.output_sequence) from_fp32.convert(sizes.units, h, unit_ptr(tensors.output, b, first_unit));
    from_fp32.convert(sizes.units, h, unit_ptr(tensors.last_h, b, first_unit));
    if (tensors.last_c.data) from_fp32.convert(sizes.units, c, unit_ptr(tensors.last_c, b, first_unit));
  }

  // The next step reads the states as they are stored, in fp16.
  void round_states(float* states, size_t n) const {
    for (size_t i = 0; i < n && element_size != 4; ++i) states[i] = to_float(to_half(states[i]));
  }
};

// Stores a bias for each gate, and the recurrent bias of the gate whose parts are separate.
template <class Cell>
void load_biases(const direction_weights& weights, VELTDataType type, bool reset_after, const layer_sizes& sizes,
                 float* out) {
  std::fill_n(out, (Cell::gates + 1) * sizes.row_stride, 0.0f);
  std::vector<float> biases;
  const auto add = [&](const void* source, size_t gates, bool is_recurrent) {
    if (!source) return;
    biases.resize(gates * sizes.units);
    element_conversion(type, VELTDataTypeFloat32).convert(biases.size(), source, biases.data());
    for (size_t g = 0; g < gates; ++g) {
      float* const sums =
          out + (is_recurrent && reset_after && g == Cell::separate_gate ? Cell::gates : g) * sizes.row_stride;
      for (size_t i = 0; i < sizes.units; ++i) sums[i] += biases[g * sizes.units + i];
    }
  };
  if (!weights.has_merged_bias) add(weights.input_bias, Cell::gates, false);
  add(weights.bias, Cell::gates + weights.has_merged_bias, !weights.has_merged_bias);
}

// Chooses how weights are accessed: packed, or in place if they are multiplied only a few times. The sums are the same.
// From the second execution on, the context keeps packed weights, if they are constants in the graph.
struct weight_access {
  enum : uint64_t { not_executed, executed, packed };          // state of the weights in a context
  bool in_place;
  float* cached_weights = nullptr;
  uint64_t* cache_state = nullptr;

  weight_access(const OpCall& call, const layer_sizes& sizes, size_t gates, VELTDataType type, bool are_constant) {
    constexpr size_t max_steps = 16, max_sequences = 16, large_weights = 6 << 20;
    in_place = sizes.steps <= max_steps && sizes.steps * sizes.batch <= max_outer_product_columns;
    ContextState* const memory = call.context.state;
    // Packed fp16 weights are fp32, so reading them takes longer. Large weights don't fit into the caches: for a single
    // step of few sequences, one thread reads them faster in place.
    const bool has_large_weights =
        gates * sizes.directions * sizes.units * (sizes.inputs + sizes.units) > large_weights;
    const bool reads_weights_once = sizes.threads == 1 && sizes.steps == 1 && sizes.batch <= max_sequences;
    const bool avoids_packing = in_place && (is_fp16_or_bf16(type) || (has_large_weights && reads_weights_once));
    if (memory->plan_cache.empty() || !are_constant || avoids_packing) return;
    const std::byte *const graph = call.context.graph, *const constants = call.context.data_section.data();
    // constants outside of the graph can change
    if (constants < graph || constants >= graph + call.context.graph_size) return;
    PlanCacheEntry& plan = memory->plan_cache[get_op_index(call.context, call.op)];
    if (plan.shape_version == not_executed) {
      plan.shape_version = executed;
      return;
    }
    float_allocator size_counter;
    for (size_t i = 0; i < gates * sizes.directions; ++i)
      for (const size_t depth : {sizes.inputs, sizes.units})
        size_counter.allocate(packed_matrix::required_floats(sizes.units, depth));
    if (!plan.plan && size_counter.used())
      plan.plan.reset(new (std::nothrow) std::byte[*size_counter.used() * sizeof(float) + 64]);
    if (!plan.plan) return;
    cached_weights = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(plan.plan.get()), uintptr_t{64}));
    in_place = false;
    cache_state = &plan.shape_version;
  }

  void load_weights(const view& weights, const layer_sizes& sizes, size_t gates, gate_matrices& matrices) const {
    const view rows = transposed(weights);           // from [inputs, gates * units], with a row for each unit
    if (in_place) return matrices.read_in_place(rows);
    for (size_t g = 0; g < gates; ++g)
      matrices.pack(g, matrices.rows_of_gate(g, rows), sizes.threads, cache_state && *cache_state == packed);
  }
};

struct layer_operands {
  layer_tensors tensors;
  layer_sizes sizes{};
  direction_weights weights[2];                  // for each direction
  bool are_constant = false;                     // whether the weights are constants
};

// Returns false if the sizes of operands don't match.
template <class Cell>
bool read_operands(const OpCall& call, const rnn_params& params, const gru_params* gru, layer_operands& operands) {
  constexpr bool has_cell = Cell::gates == 4;
  operand_reader reader(call);
  layer_tensors& t = operands.tensors;
  t.output = reader.next_output(), t.last_h = reader.next_output();
  if (has_cell) t.last_c = reader.next_output();
  t.input = reader.next_input(), t.initial_h = reader.next_input();
  if (has_cell) t.initial_c = reader.next_input();

  const size_t directions = params.direction == 2 ? 2 : 1, all_units = t.initial_h.size[1];
  if (!reader.has_supported_type() || all_units % directions) return false;
  const layer_sizes sizes =
      operands.sizes = {.threads = params.single_thread ? 1 : available_threads(resolve_thread_count(0)),
                        .steps = t.input.size[0],
                        .batch = t.input.size[1],
                        .inputs = t.input.size[2],
                        .units = all_units / directions,
                        .directions = directions};
  if (sizes.units == 0 || !has_sizes(t.input, {sizes.steps, sizes.batch, sizes.inputs}) ||
      !has_sizes(t.output, {params.output_sequence ? sizes.steps : 1, sizes.batch, all_units}))
    return false;
  for (const view* state : {&t.initial_h, &t.last_h, &t.initial_c, &t.last_c})
    if ((has_cell || state == &t.initial_h || state == &t.last_h) && !has_sizes(*state, {sizes.batch, all_units}))
      return false;

  const size_t width = Cell::gates * sizes.units;
  const bool are_merged =
      call.op.kernel_id == KERNEL_RNN_MERGED_WEIGHTS || call.op.kernel_id == KERNEL_LSTM_MERGED_WEIGHTS;
  for (direction_weights& weights : std::span(operands.weights, directions))
    if (!reader.read_weights(weights, are_merged, sizes.inputs, sizes.units, width) ||
        (params.has_bias == 1 && !reader.read_bias(weights.bias, width, gru ? &weights.has_merged_bias : nullptr)) ||
        (gru && gru->has_input_bias == 1 && !reader.read_bias(weights.input_bias, width)))
      return false;
  operands.are_constant = reader.has_constant_weights;
  return true;
}

template <class Cell>
int execute_layer(const OpCall& call, const Cell& cell, const rnn_params& params, const gru_params* gru = nullptr) {
  layer_operands operands;
  if (!read_operands<Cell>(call, params, gru, operands)) return -1;
  const auto& [t, sizes, weights, are_constant] = operands;
  const scan_partition partition(sizes, Cell::gates, false);
  const weight_access access(call, sizes, Cell::gates, weights[0].input_weights.data_type, are_constant);
  const auto allocate_memory = [&](float_allocator& allocator) {
    float_allocator cache_allocator(access.cached_weights);
    return layer_memory(Cell::gates, partition, false, allocator, [&](scan_weights& layer_weights) {
      for (size_t g = 0; g < Cell::gates && !access.in_place; ++g) {
        layer_weights.input_weights.allocate(g, sizes.units, sizes.inputs,
                                             access.cached_weights ? cache_allocator : allocator);
        layer_weights.state_weights.allocate(g, sizes.units, sizes.units,
                                             access.cached_weights ? cache_allocator : allocator);
      }
    });
  };
  float_allocator size_counter;
  allocate_memory(size_counter);
  const filter_parameters default_parameters{};
  const reusable_memory memory(default_parameters, size_counter.used());
  if (!memory.data) return call.fail(error, "VELT: no memory for a recurrent layer");
  float_allocator allocator(memory.data);
  layer_memory allocated = allocate_memory(allocator);
  for (size_t d = 0; d < sizes.directions; ++d) {
    access.load_weights(weights[d].input_weights, sizes, Cell::gates, allocated.weights[d]->input_weights);
    access.load_weights(weights[d].state_weights, sizes, Cell::gates, allocated.weights[d]->state_weights);
    load_biases<Cell>(weights[d], t.input.data_type, gru && gru->reset_after == 1, sizes, allocated.weights[d]->bias);
  }
  if (access.cache_state) *access.cache_state = weight_access::packed;
  partition.for_each_scan([&](size_t d, range rows, size_t scan) {
    const graph_layer<Cell> layer{{}, cell, t, params, sizes, d * sizes.units};
    layer_scan(layer, partition, *allocated.weights[d], allocated.scans[scan], params.direction == 1 || d == 1, rows)
        .run();
  });
  return 0;
}

}  // namespace

int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes) {
  const auto steps = static_cast<size_t>(sizes.steps), batch = static_cast<size_t>(sizes.batch),
             units = static_cast<size_t>(sizes.units), inputs = static_cast<size_t>(sizes.inputs);
  // the number of elements is the sum of two products
  using products = std::array<std::array<size_t, 4>, 2>;
  const products parts = [&]() -> products {
    switch (kernel) {
      case KERNEL_RNN: return {{{steps, batch, units, 1}}};
      case KERNEL_GRU: return {{{steps + 1, batch, units, 3}, {1, 1, units, sizes.has_separate_biases ? 4u : 0u}}};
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
  constexpr int64_t max_size = std::numeric_limits<int64_t>::max();
  return bytes && *bytes <= size_t{max_size} ? static_cast<int64_t>(*bytes) : max_size;
}

int execute_rnn_op(const OpCall& call) {
  const auto& record = op_params<rnn_params>(call);
  return execute_layer(call, rnn_cell{make_activation(record.activation)}, record);
}

int execute_gru_op(const OpCall& call) {
  const auto& record = op_params<gru_params>(call);
  const gru_cell cell = {make_activation(record.layer.activation), make_activation(record.recurrent_activation)};
  return execute_layer(call, cell, record.layer, &record);
}

int execute_lstm_op(const OpCall& call) {
  const auto& record = op_params<lstm_params>(call);
  return execute_layer(call, make_lstm_cell(record), record.layer);
}

// Adds both products and the bias, and computes the cells, for some units at a time.
int execute_lstm_elementwise_op(const OpCall& call) {
  const auto& record = op_params<lstm_params>(call);
  operand_reader operands(call);
  const view last_h = operands.next_output(), last_c = operands.next_output(), from_input = operands.next_input(),
             from_state = operands.next_input(), initial_c = operands.next_input(),
             bias = record.layer.has_bias == 1 ? operands.next_input() : view{};
  if (!operands.has_supported_type()) return -1;
  const size_t batch = initial_c.size[0], units = initial_c.size[1];
  for (const view* state : {&last_h, &last_c, &initial_c})
    if (!has_sizes(*state, {batch, units})) return -1;
  for (const view* sums : {&from_input, &from_state})
    if (!has_sizes(*sums, {batch, 4 * units})) return -1;
  if (record.layer.has_bias == 1 && !has_sizes(bias, {4 * units})) return -1;

  constexpr size_t chunk_size = 256;
  const lstm_cell cell = make_lstm_cell(record);
  const element_conversion to_fp32(initial_c.data_type, VELTDataTypeFloat32),
      from_fp32(VELTDataTypeFloat32, initial_c.data_type);
  for (size_t b = 0; b < batch; ++b)
    for (size_t u = 0, n; u < units; u += n) {
      float sums[4 * chunk_size], addend[chunk_size], h[chunk_size], c[chunk_size];
      n = std::min(chunk_size, units - u);
      for (size_t g = 0; g < 4; ++g) {
        to_fp32.convert(n, unit_ptr(from_input, b, g * units + u), sums + g * chunk_size);
        for (const view* other : {&from_state, &bias}) {
          if (!other->data) continue;
          to_fp32.convert(n, unit_ptr(*other, b, g * units + u), addend);
          for (size_t i = 0; i < n; ++i) sums[g * chunk_size + i] += addend[i];
        }
      }
      to_fp32.convert(n, unit_ptr(initial_c, b, u), c);
      const cell_row row = {n, chunk_size, sums, nullptr, h, c};
      cell.update_cell(row, without_cache()), cell.update_state(row, without_cache());
      from_fp32.convert(n, h, unit_ptr(last_h, b, u));
      from_fp32.convert(n, c, unit_ptr(last_c, b, u));
    }
  return 0;
}

}  // namespace velt
