#include "ops/recurrent/recurrent_exec.h"

#include "foundation/config.h"
#include "kernels/conversion/conversion.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/time_loop.h"

#include <array>
#include <span>
#include <vector>

namespace velt {
namespace {

// Returns an activation with default parameters, since models can't set them. Some functions multiply their argument by
// beta, so beta must not be 0 for them.
VELTActivation make_activation(uint32_t function) {
  VELTActivation activation{};
  activation.function = static_cast<VELTActivationFunction>(function);
  activation.alpha = 1;
  if (function == VELTActivationFunctionScaledTanh || function == VELTActivationFunctionSoftplus) activation.beta = 1;
  if (function == VELTActivationFunctionGELUApproxTanh) activation.alpha = 0.79788458f, activation.beta = 0.044715f;
  return activation;
}

// --- Operands ------------------------------------------------------------------------------------------------

lstm_cell make_lstm_cell(const lstm_params& params) {
  const VELTActivation gate = make_activation(params.recurrent_activation);
  return {{.input = 0, .forget = 1, .output = 2, .candidate = 3},
          {gate, gate, gate, make_activation(params.cell_activation)},
          make_activation(params.layer.activation),
          params.clip};
}

// Whether the units, which are the last dimension of a tensor, are contiguous. With a single unit, the stride doesn't
// matter.
bool has_contiguous_rows(const view& tensor) {
  return tensor.size[tensor.rank - 1] == 1 || tensor.stride[tensor.rank - 1] == 1;
}

bool has_sizes_and_contiguous_rows(const view& tensor, std::initializer_list<size_t> sizes) {
  return tensor.rank == sizes.size() && std::equal(sizes.begin(), sizes.end(), tensor.size) &&
         (element_count(tensor) == 0 || (tensor.data && has_contiguous_rows(tensor)));
}

// The weights and biases of one direction of a recurrent layer. The weight matrices have a row for each input value or
// hidden state.
struct direction_weights {
  view input_weights, recurrent_weights;
  const void *bias = nullptr, *input_bias = nullptr;
  // GRU: whether `bias` is the sum of both biases, except for the candidate gate. Its recurrent bias isn't added, but
  // stored after all others.
  bool has_merged_bias = false;
};

// Reads the operands of a recurrent layer in order. All operands except for the weights must have the type of the first
// input. For a wrong type, an empty view is returned, which fails all later checks of sizes.
class operand_reader {
 public:
  explicit operand_reader(const OpCall& call)
      : call_(call), type_(get_tensor_data_type(call.context, call.input())) {}
  bool has_supported_type() const { return type_ == VELTDataTypeFloat32 || type_ == VELTDataTypeFloat16; }
  view read_output() { return check_type(make_tensor_view(call_.context, call_.output(output_index_++))); }
  view read_input() { return check_type(read_input_of_any_type()); }

  // Reads the weights of a recurrent layer for its inputs and states. They have a row of `total_gate_units` values for
  // each input or state. Merged weights are one matrix, where the rows for the inputs come first.
  bool read_weights(direction_weights& weights, bool are_merged, size_t inputs, size_t units, size_t total_gate_units) {
    weights.input_weights = read_weight_matrix();
    if (!are_merged) {
      weights.recurrent_weights = read_weight_matrix();
      return has_sizes_and_contiguous_rows(weights.input_weights, {inputs, total_gate_units}) &&
             has_sizes_and_contiguous_rows(weights.recurrent_weights, {units, total_gate_units});
    }
    if (!has_sizes_and_contiguous_rows(weights.input_weights, {inputs + units, total_gate_units})) return false;
    weights.recurrent_weights = weights.input_weights;
    weights.input_weights.size[0] = inputs, weights.recurrent_weights.size[0] = units;
    weights.recurrent_weights.data =
        element_ptr(weights.input_weights, static_cast<ptrdiff_t>(inputs) * weights.input_weights.stride[0]);
    return true;
  }
  bool read_bias(const void*& bias, size_t total_gate_units, bool* is_merged = nullptr) {
    const view tensor = read_input();
    bias = tensor.data;
    if (is_merged) *is_merged = element_count(tensor) == total_gate_units / 3 * 4;
    return bias && (element_count(tensor) == total_gate_units || (is_merged && *is_merged)) && is_packed(tensor);
  }

  bool has_constant_weights = true;

 private:
  view read_weight_matrix() {
    has_constant_weights = has_constant_weights && input_index_ < call_.input_count() &&
                           call_.input(input_index_).id.storage() == IR::Storage::constant;
    const view weights = read_input_of_any_type();
    return is_floating(weights.data_type) ? weights : view{};
  }
  view read_input_of_any_type() {
    return input_index_ < call_.input_count() ? make_tensor_view(call_.context, call_.input(input_index_++)) : view{};
  }
  view check_type(const view& tensor) const { return tensor.data_type == type_ ? tensor : view{}; }

  const OpCall& call_;
  const VELTDataType type_;
  size_t output_index_ = 0, input_index_ = 0;
};

// --- The layer -----------------------------------------------------------------------------------------------

// Returns a pointer to the value of a unit, for a sequence and a step. Biases have no dimension for sequences. Only
// inputs and outputs have a dimension for steps.
std::byte* unit_ptr(const view& tensor, size_t sequence, size_t unit, size_t step = 0) {
  const ptrdiff_t offset = (tensor.rank > 1 ? static_cast<ptrdiff_t>(sequence) * tensor.stride[tensor.rank - 2] : 0) +
                           (tensor.rank > 2 ? static_cast<ptrdiff_t>(step) * tensor.stride[0] : 0);
  return element_ptr(tensor, offset + static_cast<ptrdiff_t>(unit));
}

struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

// One direction of a recurrent layer in a graph. It has the members that `time_loop` requires.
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

  size_t row_count(size_t) const { return sizes.batch; }
  void load_input(size_t step, size_t sequence, size_t first_input, size_t count, float* out) const {
    to_fp32.convert(count, unit_ptr(tensors.input, sequence, first_input, step), out);
  }
  void load_states(size_t, size_t sequence, float* h, float* c) const {
    to_fp32.convert(sizes.units, unit_ptr(tensors.initial_h, sequence, first_unit), h);
    if (tensors.initial_c.data) to_fp32.convert(sizes.units, unit_ptr(tensors.initial_c, sequence, first_unit), c);
  }
  // Stores the new states of some units. If only the reverse direction is computed, the output has the states in the
  // order in which they are computed, beginning with the last time step.
  void process_state(const cell_row& row) const {
    round_states(row.h, row.unit_count);
    if (tensors.initial_c.data) round_states(row.c, row.unit_count);
    const size_t step = params.direction == 1 ? sizes.steps - 1 - row.step : row.step;
    if (params.output_sequence)
      from_fp32.convert(row.unit_count, row.h,
                        unit_ptr(tensors.output, row.sequence, first_unit + row.first_unit, step));
  }
  void finish_step(size_t, range) const {}
  void finish_sequence(size_t sequence, const float* h, const float* c) const {
    if (!params.output_sequence) from_fp32.convert(sizes.units, h, unit_ptr(tensors.output, sequence, first_unit));
    from_fp32.convert(sizes.units, h, unit_ptr(tensors.last_h, sequence, first_unit));
    if (tensors.last_c.data) from_fp32.convert(sizes.units, c, unit_ptr(tensors.last_c, sequence, first_unit));
  }

  // Rounds states to fp16 if they are stored in this type, since the next step must read them as they are stored.
  void round_states(float* states, size_t count) const {
    for (size_t i = 0; i < count && element_size != 4; ++i) states[i] = to_float(to_half(states[i]));
  }
};

// Stores the sum of the input bias and the recurrent bias for each gate. If the input and recurrent parts of a gate
// aren't added, its recurrent bias is stored separately.
template <class Cell>
void load_biases(const direction_weights& weights, VELTDataType type, bool reset_after, const layer_sizes& sizes,
                 float* bias_sums) {
  std::fill_n(bias_sums, (Cell::gates + 1) * sizes.row_stride, 0.0f);
  std::vector<float> biases;
  const auto add_bias_to_sums = [&](const void* bias, size_t gates, bool is_recurrent) {
    if (!bias) return;
    biases.resize(gates * sizes.units);
    element_conversion(type, VELTDataTypeFloat32).convert(biases.size(), bias, biases.data());
    for (size_t gate = 0; gate < gates; ++gate) {
      float* const sums =
          bias_sums +
          (is_recurrent && reset_after && gate == Cell::separate_sum_gate ? Cell::gates : gate) * sizes.row_stride;
      for (size_t i = 0; i < sizes.units; ++i) sums[i] += biases[gate * sizes.units + i];
    }
  };
  if (!weights.has_merged_bias) add_bias_to_sums(weights.input_bias, Cell::gates, false);
  add_bias_to_sums(weights.bias, Cell::gates + weights.has_merged_bias, !weights.has_merged_bias);
}

// Decides whether weights are packed or read in place, which is faster if they are multiplied only a few times. The
// results are the same. If the weights are constants in the graph, the context keeps the packed weights from the second
// execution on.
struct weight_loader {
  enum : uint64_t { not_executed, executed, packed };          // state of the weights that the context caches
  bool reads_in_place;
  float* cached_weights = nullptr;
  uint64_t* cache_state = nullptr;

  weight_loader(const OpCall& call, const layer_sizes& sizes, size_t gates, VELTDataType type, bool are_constant) {
    constexpr size_t max_steps = 16, max_sequences = 16, large_weights = 6 << 20;
    reads_in_place = sizes.steps <= max_steps && sizes.steps * sizes.batch <= max_outer_product_columns;
    ContextState* const context_state = call.context.state;
    // Packing converts fp16 weights to fp32, so packed weights take longer to read. Large weights don't fit into the
    // caches: for a single step of few sequences, one thread is faster if it reads them in place.
    const bool has_large_weights =
        gates * sizes.directions * sizes.units * (sizes.inputs + sizes.units) > large_weights;
    const bool multiplies_weights_once = sizes.threads == 1 && sizes.steps == 1 && sizes.batch <= max_sequences;
    const bool avoids_packing =
        reads_in_place && (is_fp16_or_bf16(type) || (has_large_weights && multiplies_weights_once));
    if (context_state->plan_cache.empty() || !are_constant || avoids_packing) return;
    const std::byte *const graph = call.context.graph, *const constants = call.context.data_section.data();
    // constants outside of the graph can change
    if (constants < graph || constants >= graph + call.context.graph_size) return;
    PlanCacheEntry& cache_entry = context_state->plan_cache[get_op_index(call.context, call.op)];
    if (cache_entry.shape_version == not_executed) {
      cache_entry.shape_version = executed;
      return;
    }
    float_allocator size_counter;
    for (size_t i = 0; i < gates * sizes.directions; ++i)
      for (const size_t depth : {sizes.inputs, sizes.units})
        size_counter.allocate(packed_matrix::required_floats(sizes.units, depth));
    if (!cache_entry.plan && size_counter.used_floats())
      cache_entry.plan.reset(new (std::nothrow) std::byte[*size_counter.used_floats() * sizeof(float) + 64]);
    if (!cache_entry.plan) return;
    cached_weights =
        reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(cache_entry.plan.get()), uintptr_t{64}));
    reads_in_place = false;
    cache_state = &cache_entry.shape_version;
  }

  void load_weights(const view& weights, const layer_sizes& sizes, size_t gates, gate_matrices& matrices) const {
    const view transposed_weights = transposed(weights);  // shape: [gates * units, inputs]
    if (reads_in_place) return matrices.read_in_place(transposed_weights);
    for (size_t g = 0; g < gates; ++g)
      matrices.pack(g, matrices.weights_of_gate(g, transposed_weights), sizes.threads,
                    cache_state && *cache_state == packed);
  }
};

struct layer_operands {
  layer_tensors tensors;
  layer_sizes sizes{};
  direction_weights weights[2];                  // for each direction
  bool are_constant = false;                     // whether the weights are constants
};

// Reads all operands of a recurrent layer. Returns false if their types or sizes don't match.
template <class Cell>
bool read_layer_operands(const OpCall& call, const rnn_params& params, const gru_params* gru,
                         layer_operands& operands) {
  constexpr bool has_cell_state = Cell::gates == 4;
  operand_reader reader(call);
  layer_tensors& tensors = operands.tensors;
  tensors.output = reader.read_output(), tensors.last_h = reader.read_output();
  if (has_cell_state) tensors.last_c = reader.read_output();
  tensors.input = reader.read_input(), tensors.initial_h = reader.read_input();
  if (has_cell_state) tensors.initial_c = reader.read_input();

  const size_t directions = params.direction == 2 ? 2 : 1, total_units = tensors.initial_h.size[1];
  if (!reader.has_supported_type() || total_units % directions) return false;
  const layer_sizes sizes =
      operands.sizes = {.threads = params.single_thread ? 1 : available_threads(resolve_thread_count(0)),
                        .steps = tensors.input.size[0],
                        .batch = tensors.input.size[1],
                        .inputs = tensors.input.size[2],
                        .units = total_units / directions,
                        .directions = directions};
  if (sizes.units == 0 || !has_sizes_and_contiguous_rows(tensors.input, {sizes.steps, sizes.batch, sizes.inputs}) ||
      !has_sizes_and_contiguous_rows(tensors.output,
                                     {params.output_sequence ? sizes.steps : 1, sizes.batch, total_units}))
    return false;
  for (const view* state : {&tensors.initial_h, &tensors.last_h, &tensors.initial_c, &tensors.last_c})
    if ((has_cell_state || state == &tensors.initial_h || state == &tensors.last_h) &&
        !has_sizes_and_contiguous_rows(*state, {sizes.batch, total_units}))
      return false;

  const size_t total_gate_units = Cell::gates * sizes.units;
  const bool has_merged_weights =
      call.op.kernel_id == KERNEL_RNN_MERGED_WEIGHTS || call.op.kernel_id == KERNEL_LSTM_MERGED_WEIGHTS;
  for (direction_weights& weights : std::span(operands.weights, directions))
    if (!reader.read_weights(weights, has_merged_weights, sizes.inputs, sizes.units, total_gate_units) ||
        (params.has_bias == 1 &&
         !reader.read_bias(weights.bias, total_gate_units, gru ? &weights.has_merged_bias : nullptr)) ||
        (gru && gru->has_input_bias == 1 && !reader.read_bias(weights.input_bias, total_gate_units)))
      return false;
  operands.are_constant = reader.has_constant_weights;
  return true;
}

template <class Cell>
int execute_layer(const OpCall& call, const Cell& cell, const rnn_params& params, const gru_params* gru = nullptr) {
  layer_operands operands;
  if (!read_layer_operands<Cell>(call, params, gru, operands)) return -1;
  const auto& [tensors, sizes, weights, are_constant] = operands;
  const time_loop_partition partition(sizes, Cell::gates, false);
  const weight_loader loader(call, sizes, Cell::gates, weights[0].input_weights.data_type, are_constant);
  const auto allocate_buffers = [&](float_allocator& allocator) {
    float_allocator cache_allocator(loader.cached_weights);
    return layer_buffers(Cell::gates, partition, false, allocator, [&](packed_layer_weights& layer_weights) {
      for (size_t g = 0; g < Cell::gates && !loader.reads_in_place; ++g) {
        layer_weights.input_weights.allocate(g, sizes.units, sizes.inputs,
                                             loader.cached_weights ? cache_allocator : allocator);
        layer_weights.recurrent_weights.allocate(g, sizes.units, sizes.units,
                                                 loader.cached_weights ? cache_allocator : allocator);
      }
    });
  };
  float_allocator size_counter;
  allocate_buffers(size_counter);
  const filter_parameters default_parameters{};
  const reusable_memory memory(default_parameters, size_counter.used_floats());
  if (!memory.data) return call.fail(error, "VELT: no memory for a recurrent layer");
  float_allocator allocator(memory.data);
  layer_buffers buffers = allocate_buffers(allocator);
  for (size_t d = 0; d < sizes.directions; ++d) {
    loader.load_weights(weights[d].input_weights, sizes, Cell::gates, buffers.weights[d]->input_weights);
    loader.load_weights(weights[d].recurrent_weights, sizes, Cell::gates, buffers.weights[d]->recurrent_weights);
    load_biases<Cell>(weights[d], tensors.input.data_type, gru && gru->reset_after == 1, sizes,
                      buffers.weights[d]->bias);
  }
  if (loader.cache_state) *loader.cache_state = weight_loader::packed;
  partition.for_each_time_loop([&](size_t direction, range rows, size_t loop_index) {
    const graph_layer<Cell> layer{{}, cell, tensors, params, sizes, direction * sizes.units};
    time_loop(layer, partition, *buffers.weights[direction], buffers.loop_buffers[loop_index],
              params.direction == 1 || direction == 1, rows)
        .run_time_steps();
  });
  return 0;
}

}  // namespace

int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes) {
  const auto steps = static_cast<size_t>(sizes.steps), batch = static_cast<size_t>(sizes.batch),
             units = static_cast<size_t>(sizes.units), inputs = static_cast<size_t>(sizes.inputs);
  // The dimensions of one or two buffers that the scratch tensor has room for.
  using buffer_dimensions = std::array<std::array<size_t, 4>, 2>;
  const buffer_dimensions buffers = [&]() -> buffer_dimensions {
    switch (kernel) {
      case KERNEL_RNN: return {{{steps, batch, units, 1}}};
      case KERNEL_GRU: return {{{steps + 1, batch, units, 3}, {1, 1, units, sizes.has_separate_biases ? 4u : 0u}}};
      case KERNEL_RNN_MERGED_WEIGHTS: return {{{1, batch, units, 2}, {1, batch, inputs, 1}}};
      case KERNEL_LSTM_MERGED_WEIGHTS: return {{{1, batch, units, 5}, {1, batch, inputs, sizes.directions}}};
      default: return {{{steps + 1, batch, units, 4}}};
    }
  }();
  std::optional<size_t> bytes = 0;
  for (const auto& dimensions : buffers) {
    std::optional<size_t> buffer_bytes = element_bytes(type);
    for (const size_t size : dimensions) buffer_bytes = checked_mul(buffer_bytes, size);
    bytes = checked_add(bytes, buffer_bytes);
  }
  constexpr int64_t max_size = std::numeric_limits<int64_t>::max();
  return bytes && *bytes <= size_t{max_size} ? static_cast<int64_t>(*bytes) : max_size;
}

int execute_rnn_op(const OpCall& call) {
  const auto& params = op_params<rnn_params>(call);
  return execute_layer(call, rnn_cell{make_activation(params.activation)}, params);
}

int execute_gru_op(const OpCall& call) {
  const auto& params = op_params<gru_params>(call);
  const gru_cell cell = {make_activation(params.layer.activation), make_activation(params.recurrent_activation)};
  return execute_layer(call, cell, params.layer, &params);
}

int execute_lstm_op(const OpCall& call) {
  const auto& params = op_params<lstm_params>(call);
  return execute_layer(call, make_lstm_cell(params), params.layer);
}

// Computes a step of an LSTM whose two matrix products, of the input and of the hidden state, are already computed.
// Adds them and the bias, and updates the cell, for up to 256 units at a time.
int execute_lstm_elementwise_op(const OpCall& call) {
  const auto& params = op_params<lstm_params>(call);
  operand_reader operands(call);
  const view last_h = operands.read_output(), last_c = operands.read_output(), input_sums = operands.read_input(),
             state_sums = operands.read_input(), initial_c = operands.read_input(),
             bias = params.layer.has_bias == 1 ? operands.read_input() : view{};
  if (!operands.has_supported_type()) return -1;
  const size_t batch = initial_c.size[0], units = initial_c.size[1];
  for (const view* state : {&last_h, &last_c, &initial_c})
    if (!has_sizes_and_contiguous_rows(*state, {batch, units})) return -1;
  for (const view* sums : {&input_sums, &state_sums})
    if (!has_sizes_and_contiguous_rows(*sums, {batch, 4 * units})) return -1;
  if (params.layer.has_bias == 1 && !has_sizes_and_contiguous_rows(bias, {4 * units})) return -1;

  constexpr size_t chunk_size = 256;
  const lstm_cell cell = make_lstm_cell(params);
  const element_conversion to_fp32(initial_c.data_type, VELTDataTypeFloat32),
      from_fp32(VELTDataTypeFloat32, initial_c.data_type);
  for (size_t sequence = 0; sequence < batch; ++sequence)
    for (size_t first_unit = 0, unit_count; first_unit < units; first_unit += unit_count) {
      float sums[4 * chunk_size], addend[chunk_size], h[chunk_size], c[chunk_size];
      unit_count = std::min(chunk_size, units - first_unit);
      for (size_t gate = 0; gate < 4; ++gate) {
        to_fp32.convert(unit_count, unit_ptr(input_sums, sequence, gate * units + first_unit),
                        sums + gate * chunk_size);
        for (const view* addend_view : {&state_sums, &bias}) {
          if (!addend_view->data) continue;
          to_fp32.convert(unit_count, unit_ptr(*addend_view, sequence, gate * units + first_unit), addend);
          for (size_t i = 0; i < unit_count; ++i) sums[gate * chunk_size + i] += addend[i];
        }
      }
      to_fp32.convert(unit_count, unit_ptr(initial_c, sequence, first_unit), c);
      const cell_row row = {unit_count, chunk_size, sums, nullptr, h, c};
      cell.update_cell_state(row, without_cache()), cell.update_hidden_state(row, without_cache());
      from_fp32.convert(unit_count, h, unit_ptr(last_h, sequence, first_unit));
      from_fp32.convert(unit_count, c, unit_ptr(last_c, sequence, first_unit));
    }
  return 0;
}

}  // namespace velt
