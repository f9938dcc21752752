#include "ops/recurrent/recurrent_exec.h"

#include "foundation/call_memory.h"
#include "foundation/config.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/gemm_kernels.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/time_loop.h"

#include <memory>
#include <span>

namespace velt {
namespace {

// Returns an activation with default parameters, since models can't set them. Some functions multiply their argument by
// beta, so beta must not be 0 for them.
VELTActivation make_activation(uint32_t function) {
  VELTActivation activation{};
  activation.function = static_cast<VELTActivationFunction>(function);
  activation.alpha = 1;
  if (function == VELTActivationFunctionScaledTanh || function == VELTActivationFunctionSoftplus) activation.beta = 1;
  if (function == VELTActivationFunctionGELUApproxTanh) {
    activation.alpha = 0.79788458f;              // sqrt(2 / pi)
    activation.beta = 0.044715f;
  }
  return activation;
}

lstm_cell make_lstm_cell(const lstm_params& params) {
  const VELTActivation gate = make_activation(params.recurrent_activation);
  const VELTActivation candidate = make_activation(params.cell_activation);
  return {.gate_order = {.input = 0, .forget = 1, .output = 2, .candidate = 3},  // as in the weights of models
          .gate_activations = {gate, gate, gate, candidate},
          .state_activation = make_activation(params.layer.activation),
          .clip = params.clip};
}

// --- Operands ------------------------------------------------------------------------------------------------

// Whether the units, which are the last dimension of a tensor, are contiguous. With a single unit, the stride doesn't
// matter.
bool has_contiguous_rows(const view& tensor) {
  return tensor.size[tensor.rank - 1] == 1 || tensor.stride[tensor.rank - 1] == 1;
}

// Whether a tensor has these sizes, and its elements can be read row by row.
bool has_sizes_and_contiguous_rows(const view& tensor, std::initializer_list<size_t> sizes) {
  const bool has_sizes = tensor.rank == sizes.size() && std::equal(sizes.begin(), sizes.end(), tensor.size);
  if (!has_sizes) return false;
  if (element_count(tensor) == 0) return true;
  return tensor.data && has_contiguous_rows(tensor);
}

// The weights and biases of one direction of a recurrent layer. The weight matrices have a row for each input value or
// hidden state, and a column for each unit of each gate.
struct direction_weights {
  view input_weights, recurrent_weights;
  const void *bias = nullptr, *input_bias = nullptr;
  // GRU: whether `bias` is the sum of both biases, except for the candidate gate. Its recurrent bias isn't added, but
  // stored after all others.
  bool has_merged_bias = false;
};

// The other operands of a layer. Only LSTMs have the cell states `initial_c` and `last_c`.
struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

// The parameters of a recurrent layer of any kind.
struct layer_params {
  const rnn_params& common;
  bool has_input_bias = false;                   // GRU: whether the inputs have a bias of their own
  bool reset_after = false;                      // GRU: whether the reset gate also multiplies the recurrent bias
};

struct layer_operands {
  layer_tensors tensors;
  layer_sizes sizes{};
  direction_weights weights[2];                  // for each direction
  bool has_constant_weights = false;
};

// Reads the operands of a recurrent layer in the order in which `recurrent::generate_ir` stores them. All operands
// except for the weights must have the type of the first input. For a wrong type, an empty view is returned, which
// fails all later checks of sizes.
class operand_reader {
 public:
  explicit operand_reader(const OpCall& call)
      : call_(call), type_(get_tensor_data_type(call.context, call.input())) {}
  bool has_supported_type() const { return type_ == VELTDataTypeFloat32 || type_ == VELTDataTypeFloat16; }
  view read_output() {
    const view output = make_tensor_view(call_.context, call_.output(output_index_));
    ++output_index_;
    return check_type(output);
  }
  view read_input() { return check_type(read_input_of_any_type()); }
  view read_weights() {
    const bool is_constant = input_index_ < call_.input_count() &&
                             call_.input(input_index_).id.storage() == IR::Storage::constant;
    if (!is_constant) has_constant_weights_ = false;
    const view weights = read_input_of_any_type();
    return is_floating(weights.data_type) ? weights : view{};
  }

  // Whether all weights that were read are constants.
  bool has_constant_weights() const { return has_constant_weights_; }

 private:
  view read_input_of_any_type() {
    if (input_index_ >= call_.input_count()) return {};
    const view input = make_tensor_view(call_.context, call_.input(input_index_));
    ++input_index_;
    return input;
  }
  view check_type(const view& tensor) const { return tensor.data_type == type_ ? tensor : view{}; }

  const OpCall& call_;
  const VELTDataType type_;
  size_t output_index_ = 0, input_index_ = 0;
  bool has_constant_weights_ = true;
};

// Reads the input and recurrent weights of one direction. Returns false if their types or sizes don't match.
bool read_separate_weights(operand_reader& reader, const layer_sizes& sizes, size_t column_count,
                           direction_weights& weights) {
  weights.input_weights = reader.read_weights();
  weights.recurrent_weights = reader.read_weights();
  return has_sizes_and_contiguous_rows(weights.input_weights, {sizes.inputs, column_count}) &&
         has_sizes_and_contiguous_rows(weights.recurrent_weights, {sizes.units, column_count});
}

// Does the same if both are stored in a single matrix. The rows of the input weights come first.
bool read_merged_weights(operand_reader& reader, const layer_sizes& sizes, size_t column_count,
                         direction_weights& weights) {
  const view merged_weights = reader.read_weights();
  if (!has_sizes_and_contiguous_rows(merged_weights, {sizes.inputs + sizes.units, column_count})) return false;
  weights.input_weights = merged_weights;
  weights.input_weights.size[0] = sizes.inputs;
  weights.recurrent_weights = merged_weights;
  weights.recurrent_weights.size[0] = sizes.units;
  weights.recurrent_weights.data =
      element_ptr(merged_weights, static_cast<ptrdiff_t>(sizes.inputs) * merged_weights.stride[0]);
  return true;
}

// Reads the biases of one direction: `bias`, and for some GRUs the bias of the inputs. A bias has a value for each unit
// of each gate. If the compiler has merged the two biases of a GRU, `bias` has the sums of both. The recurrent bias of
// the candidate gate can't be added, so it follows them, and `bias` has one more value for each unit. Returns false if
// types or sizes don't match.
template <class Cell>
bool read_biases(operand_reader& reader, const layer_params& params, size_t units, direction_weights& weights) {
  const size_t bias_length = Cell::gates * units;
  const auto is_packed_vector = [](const view& bias) { return bias.data && is_packed(bias); };
  if (params.common.has_bias == 1) {
    const view bias = reader.read_input();
    const size_t merged_length = bias_length + units;  // see `direction_weights`
    weights.bias = bias.data;
    weights.has_merged_bias = Cell::separate_sum_gate < Cell::gates && element_count(bias) == merged_length;
    const bool has_valid_length = weights.has_merged_bias || element_count(bias) == bias_length;
    if (!has_valid_length || !is_packed_vector(bias)) return false;
  }
  if (params.has_input_bias) {
    const view input_bias = reader.read_input();
    weights.input_bias = input_bias.data;
    if (element_count(input_bias) != bias_length || !is_packed_vector(input_bias)) return false;
  }
  return true;
}

layer_tensors read_layer_tensors(operand_reader& reader, bool has_cell_state) {
  layer_tensors tensors;
  tensors.output = reader.read_output();
  tensors.last_h = reader.read_output();
  if (has_cell_state) tensors.last_c = reader.read_output();
  tensors.input = reader.read_input();
  tensors.initial_h = reader.read_input();
  if (has_cell_state) tensors.initial_c = reader.read_input();
  return tensors;
}

bool have_valid_sizes(const layer_tensors& tensors, const layer_sizes& sizes, bool has_cell_state,
                      bool has_output_sequence) {
  const size_t output_steps = has_output_sequence ? sizes.steps : 1, total_units = sizes.directions * sizes.units;
  const auto is_valid_state = [&](const view& state) {
    return has_sizes_and_contiguous_rows(state, {sizes.batch, total_units});
  };
  return has_sizes_and_contiguous_rows(tensors.input, {sizes.steps, sizes.batch, sizes.inputs}) &&
         has_sizes_and_contiguous_rows(tensors.output, {output_steps, sizes.batch, total_units}) &&
         is_valid_state(tensors.initial_h) && is_valid_state(tensors.last_h) &&
         (!has_cell_state || (is_valid_state(tensors.initial_c) && is_valid_state(tensors.last_c)));
}

// Reads all operands of a recurrent layer. Returns false if their types or sizes don't match.
template <class Cell>
bool read_layer_operands(const OpCall& call, const layer_params& params, layer_operands& operands) {
  constexpr bool has_cell_state = std::is_same_v<Cell, lstm_cell>;
  operand_reader reader(call);
  operands.tensors = read_layer_tensors(reader, has_cell_state);
  if (!reader.has_supported_type()) return false;

  const view &input = operands.tensors.input, &initial_h = operands.tensors.initial_h;
  const size_t directions = params.common.direction == recurrent_direction::both ? 2 : 1;
  const size_t total_units = initial_h.size[1];
  if (total_units == 0 || total_units % directions != 0) return false;
  operands.sizes = {.threads = params.common.single_thread ? 1 : available_threads(resolve_thread_count(0)),
                    .steps = input.size[0],
                    .batch = input.size[1],
                    .inputs = input.size[2],
                    .units = total_units / directions,
                    .directions = directions};
  const layer_sizes& sizes = operands.sizes;
  if (!have_valid_sizes(operands.tensors, sizes, has_cell_state, params.common.output_sequence)) return false;

  const bool has_merged_weights =
      call.op.kernel_id == KERNEL_RNN_MERGED_WEIGHTS || call.op.kernel_id == KERNEL_LSTM_MERGED_WEIGHTS;
  const auto read_weights = has_merged_weights ? read_merged_weights : read_separate_weights;
  for (direction_weights& weights : std::span(operands.weights, directions)) {
    if (!read_weights(reader, sizes, Cell::gates * sizes.units, weights)) return false;
    if (!read_biases<Cell>(reader, params, sizes.units, weights)) return false;
  }
  operands.has_constant_weights = reader.has_constant_weights();
  return true;
}

// --- The layer -----------------------------------------------------------------------------------------------

// Returns a pointer to the value of a unit, for a sequence and a step. Biases have no dimension for sequences. Only
// inputs and outputs have a dimension for steps.
std::byte* unit_ptr(const view& tensor, size_t sequence, size_t unit, size_t step = 0) {
  const bool has_sequences = tensor.rank > 1, has_steps = tensor.rank > 2;
  auto offset = static_cast<ptrdiff_t>(unit);
  if (has_sequences) offset += static_cast<ptrdiff_t>(sequence) * tensor.stride[tensor.rank - 2];
  if (has_steps) offset += static_cast<ptrdiff_t>(step) * tensor.stride[0];
  return element_ptr(tensor, offset);
}

// One direction of a recurrent layer in a graph. It has the members that `time_loop` requires.
template <class Cell> struct graph_layer {
  const Cell& cell;
  const layer_tensors& tensors;
  const rnn_params& params;
  const layer_sizes& sizes;
  size_t first_unit;
  element_conversion to_fp32{tensors.input.data_type, VELTDataTypeFloat32},
      from_fp32{VELTDataTypeFloat32, tensors.input.data_type};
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
  // Returns the position of a step in the output. If only the reverse direction is computed, the output has the states
  // in the order in which they are computed, beginning with the last time step.
  size_t output_step(size_t step) const {
    return params.direction == recurrent_direction::reverse ? sizes.steps - 1 - step : step;
  }
  // Rounds and stores the new states of some units.
  void process_state(const cell_row& row) const {
    round_states(row.h, row.unit_count);
    if (tensors.initial_c.data) round_states(row.c, row.unit_count);
    if (params.output_sequence)
      from_fp32.convert(row.unit_count, row.h,
                        unit_ptr(tensors.output, row.sequence, first_unit + row.first_unit, output_step(row.step)));
  }
  void cache_values(const cell_row&, size_t, const float*) const {}
  void finish_step(size_t, range) const {}
  void finish_sequence(size_t sequence, const float* h, const float* c) const {
    if (!params.output_sequence) from_fp32.convert(sizes.units, h, unit_ptr(tensors.output, sequence, first_unit));
    from_fp32.convert(sizes.units, h, unit_ptr(tensors.last_h, sequence, first_unit));
    if (tensors.last_c.data) from_fp32.convert(sizes.units, c, unit_ptr(tensors.last_c, sequence, first_unit));
  }

  // Rounds states to fp16 if they are stored in this type, since the next step must read them as they are stored.
  void round_states(float* states, size_t count) const {
    if (tensors.input.data_type == VELTDataTypeFloat32) return;
    constexpr size_t max_states = 256;           // that are rounded at once
    half rounded_states[max_states];
    for_each_subrange({0, count}, max_states, [&](range chunk) {
      from_fp32.convert(chunk.size(), states + chunk.begin, rounded_states);
      to_fp32.convert(chunk.size(), rounded_states, states + chunk.begin);
    });
  }
};

// Adds the biases of a gate to `sums`. `biases` has a value for each unit of each gate.
void add_gate_biases(const void* biases, const element_conversion& to_fp32, size_t gate, size_t unit_count,
                     float* sums) {
  constexpr size_t max_units = 256;              // that are converted at once
  float values[max_units];
  const auto* const gate_biases = static_cast<const std::byte*>(biases) + gate * unit_count * to_fp32.source_size();
  for_each_subrange({0, unit_count}, max_units, [&](range units) {
    to_fp32.convert(units.size(), gate_biases + units.begin * to_fp32.source_size(), values);
    for (size_t i = units.begin; i < units.end; ++i) sums[i] += values[i - units.begin];
  });
}

// Stores the sum of the input bias and the recurrent bias for each gate, as fp32. In a GRU with `reset_after`, the
// reset gate multiplies the recurrent part of the candidate together with its bias. This bias is stored separately, in
// the row after those of all gates. `Cell::separate_sum_gate` is the index of the candidate gate, or the number of
// gates for other cells.
template <class Cell>
void load_biases(const direction_weights& weights, VELTDataType type, bool reset_after, const layer_sizes& sizes,
                 float* bias_sums) {
  constexpr size_t separate_row = Cell::gates, row_count = Cell::gates + 1;
  const element_conversion to_fp32(type, VELTDataTypeFloat32);
  const auto add_to_row = [&](size_t row, const void* biases, size_t gate) {
    if (biases) add_gate_biases(biases, to_fp32, gate, sizes.units, bias_sums + row * sizes.row_stride);
  };
  std::fill_n(bias_sums, row_count * sizes.row_stride, 0.0f);
  if (weights.has_merged_bias) {
    for (size_t row = 0; row < row_count; ++row) add_to_row(row, weights.bias, row);  // has the same order
    return;
  }
  for (size_t gate = 0; gate < Cell::gates; ++gate) {
    const bool is_separate = reset_after && gate == Cell::separate_sum_gate;
    add_to_row(gate, weights.input_bias, gate);
    add_to_row(is_separate ? separate_row : gate, weights.bias, gate);
  }
}

// --- Weights -------------------------------------------------------------------------------------------------

// Whether weights are multiplied so few times that reading them in place is faster than packing them first.
bool should_read_in_place(const layer_sizes& sizes) {
  constexpr size_t max_steps = 16;
  return sizes.steps <= max_steps && sizes.steps * sizes.batch <= max_outer_product_columns;
}

// Whether reading the weights in place is even faster than reading weights that an earlier execution has packed.
bool should_ignore_cache(const layer_sizes& sizes, size_t gates, VELTDataType type) {
  if (!should_read_in_place(sizes)) return false;
  // Packing converts fp16 weights to fp32, so packed weights take longer to read.
  if (is_fp16_or_bf16(type)) return true;
  // Large weights don't fit into the caches: for a single step of few sequences, one thread is faster if it reads them
  // in place.
  constexpr size_t max_sequences = 16, max_cached_weights = 6 << 20;
  const size_t weight_count = gates * sizes.directions * sizes.units * (sizes.inputs + sizes.units);
  const bool multiplies_weights_once = sizes.threads == 1 && sizes.steps == 1 && sizes.batch <= max_sequences;
  return multiplies_weights_once && weight_count > max_cached_weights;
}

// Returns the cache entry of an operation. Returns null if the context has none.
PlanCacheEntry* find_cache_entry(const OpCall& call) {
  ContextState& state = *call.context.state;
  return state.plan_cache.empty() ? nullptr : &state.plan_cache[get_op_index(call.context, call.op)];
}

// Whether constants are stored in the graph. Others can change between two executions.
bool are_constants_in_graph(const OpCall& call) {
  const std::byte* const graph = call.context.graph;
  const std::byte* const constants = call.context.data_section.data();
  return constants >= graph && constants < graph + call.context.graph_size;
}

// Decides whether the weights of a layer are packed or read in place. The results are the same. If the weights are
// constants in the graph, the context keeps the packed weights from the second execution on.
class weight_loader {
 public:
  weight_loader(const OpCall& call, const layer_sizes& sizes, size_t gates, VELTDataType type, bool are_constant)
      : sizes_(sizes), gates_(gates), reads_in_place_(should_read_in_place(sizes)) {
    if (!are_constant || !are_constants_in_graph(call)) return;
    if (should_ignore_cache(sizes, gates, type)) return;
    if (PlanCacheEntry* const entry = find_cache_entry(call)) use_cache(*entry);
  }

  // Allocates the buffers for packed weights.
  void allocate_matrices(layer_buffers& buffers, float_allocator& allocator) const {
    if (reads_in_place_) return;
    float_allocator cache_allocator(cached_weights_);
    float_allocator& matrix_allocator = cached_weights_ ? cache_allocator : allocator;
    for (size_t d = 0; d < sizes_.directions; ++d) {
      for (size_t g = 0; g < gates_; ++g) {
        buffers.weights[d]->input_weights.allocate(g, sizes_.units, sizes_.inputs, matrix_allocator);
        buffers.weights[d]->recurrent_weights.allocate(g, sizes_.units, sizes_.units, matrix_allocator);
      }
    }
  }

  void load_weights(const view& weights, gate_matrices& matrices) const {
    const view transposed_weights = transposed(weights);  // shape: [gates * units, inputs]
    if (reads_in_place_) return matrices.read_in_place(transposed_weights);
    const bool are_packed = cache_state_ && *cache_state_ == packed;
    for (size_t g = 0; g < gates_; ++g)
      matrices.pack(g, matrices.weights_of_gate(g, transposed_weights), sizes_.threads, are_packed);
  }

  // Must be called after all weights were loaded.
  void finish_loading() const {
    if (cache_state_) *cache_state_ = packed;
  }

 private:
  // State of a cache entry. It is stored in `shape_version`.
  enum : uint64_t { not_executed, executed, packed };

  // Uses the packed weights of the cache, or packs them there, unless this is the first execution.
  void use_cache(PlanCacheEntry& entry) {
    if (entry.shape_version == not_executed) {
      entry.shape_version = executed;
      return;
    }
    if (!entry.plan) entry.plan = allocate_cache();
    if (!entry.plan) return;
    const auto address = reinterpret_cast<uintptr_t>(entry.plan.get());
    cached_weights_ = reinterpret_cast<float*>(align_up(address, cache_alignment));
    cache_state_ = &entry.shape_version;
    reads_in_place_ = false;
  }

  // Allocates memory for the packed weights of all gates, which are the matrices that `allocate_matrices` allocates.
  // Returns null if there isn't enough memory.
  std::unique_ptr<std::byte[]> allocate_cache() const {
    float_allocator size_counter;
    for (size_t i = 0; i < gates_ * sizes_.directions; ++i) {
      size_counter.allocate(packed_matrix::required_floats(sizes_.units, sizes_.inputs));
      size_counter.allocate(packed_matrix::required_floats(sizes_.units, sizes_.units));
    }
    const std::optional<size_t> float_count = size_counter.used_floats();
    if (!float_count) return nullptr;
    const size_t byte_count = *float_count * sizeof(float) + cache_alignment;
    return std::unique_ptr<std::byte[]>(new (std::nothrow) std::byte[byte_count]);
  }

  static constexpr uintptr_t cache_alignment = 64;
  const layer_sizes& sizes_;
  const size_t gates_;
  bool reads_in_place_;
  float* cached_weights_ = nullptr;              // null if the context doesn't keep packed weights
  uint64_t* cache_state_ = nullptr;
};

// --- Many sequences with few units ---------------------------------------------------------------------------

// The time loop for many sequences with few units, such as recursive filters for hundreds of signals. `time_loop` calls
// several functions for each sequence at each step, which would take longer than the arithmetic. Here, all matrices are
// transposed: a row has the values of one unit for all sequences. So a step needs only a few calls. The results have
// the same bits, because products are added in the same order.
template <class Cell> class transposed_time_loop {
 public:
  // Whether this loop supports the tensors of a layer, and is faster than `time_loop`. The limits are measured.
  static bool is_fast(const layer_operands& operands) {
    const layer_sizes& sizes = operands.sizes;
    constexpr size_t min_sequences = 8, max_units = 16, max_inputs = 64;
    if (sizes.batch < std::max(min_sequences, sizes.units) || sizes.units > max_units || sizes.inputs > max_inputs)
      return false;
    const auto has_ascending_rows = [](const view& tensor) {
      return !tensor.data || tensor.stride[tensor.rank - 2] >= 0;
    };
    const auto& [input, output, initial_h, last_h, initial_c, last_c] = operands.tensors;
    const auto& [weights, weights_back] = operands.weights;
    return std::ranges::all_of(
        std::initializer_list<view>{input, output, initial_h, last_h, initial_c, last_c, weights.input_weights,
                                    weights.recurrent_weights, weights_back.input_weights,
                                    weights_back.recurrent_weights},
        has_ascending_rows);
  }

  transposed_time_loop(const graph_layer<Cell>& layer, const direction_weights& weights, bool reset_after,
                       bool is_reversed)
      : layer_(layer), is_reversed_(is_reversed), units_(layer.sizes.units),
        input_weights_(transpose_weights(weights.input_weights)),
        recurrent_weights_(transpose_weights(weights.recurrent_weights)),
        biases_(allocate_floats((Cell::gates + 1) * layer.sizes.row_stride)),
        buffer_(allocate_floats((max_inputs_at_once + (Cell::gates + 3) * units_) *
                                align_up(std::min(layer.sizes.batch, max_sequences), size_t{16}))) {
    load_biases<Cell>(weights, layer.tensors.input.data_type, reset_after, layer.sizes, biases_.get());
  }

  void run_time_steps(range sequences) {
    for_each_subrange(sequences, max_sequences, [&](range chunk) { compute_sequences(chunk); });
  }

 private:
  static constexpr size_t max_sequences = 240;   // that are computed at once, so that their states stay in the caches
  static constexpr size_t max_inputs_at_once = 16;
  static constexpr bool has_cell_state = std::is_same_v<Cell, lstm_cell>;
  static constexpr bool has_separate_sums = Cell::separate_sum_gate < Cell::gates;

  // Returns a row of fp32 weights for each unit of each gate.
  static float_buffer transpose_weights(const view& weights) {
    const size_t row_count = weights.size[0], column_count = weights.size[1];
    float_buffer transposed_weights = allocate_floats(row_count * column_count);
    const element_conversion to_fp32(weights.data_type, VELTDataTypeFloat32);
    to_fp32.convert_transposed({.width = column_count, .height = row_count}, {weights.data, row_stride(weights)},
                               {transposed_weights.get(), row_count});
    return transposed_weights;
  }

  // Computes all steps for up to `max_sequences` sequences.
  void compute_sequences(range sequences) {
    sequences_ = sequences;
    unit_stride_ = align_up(sequences.size(), size_t{16});
    const size_t state_size = units_ * unit_stride_;
    float* const inputs = buffer_.get();
    float* const h = inputs + max_inputs_at_once * unit_stride_;
    float* const c = h + state_size;
    float* const recurrent_sums = c + state_size;
    float* const sums = recurrent_sums + state_size;
    // The kernels also compute the unused ends of the rows, for which denormals would be slow.
    std::fill(inputs, recurrent_sums, 0.0f);
    load_rows(layer_.tensors.initial_h, 0, {layer_.first_unit, layer_.first_unit + units_}, h);
    if (has_cell_state) load_rows(layer_.tensors.initial_c, 0, {layer_.first_unit, layer_.first_unit + units_}, c);

    const size_t steps = layer_.sizes.steps;
    for (size_t iteration = 0; iteration < steps; ++iteration) {
      const size_t step = is_reversed_ ? steps - 1 - iteration : iteration;
      for (size_t gate = 0; gate < Cell::gates; ++gate) fill_with_biases(gate, sums + gate * state_size);
      for_each_subrange({0, layer_.inputs}, max_inputs_at_once, [&](range columns) {
        load_rows(layer_.tensors.input, step, columns, inputs);
        accumulate_product(input_weights_.get() + columns.begin, layer_.inputs, columns.size(), inputs, Cell::gates,
                           sums);
      });
      if constexpr (has_separate_sums) fill_with_biases(Cell::gates, recurrent_sums);
      multiply_states(h, sums, recurrent_sums);
      const cell_row all_rows = {.unit_count = state_size,
                                 .gate_stride = state_size,
                                 .sums = sums,
                                 .recurrent_sums = recurrent_sums,
                                 .h = h,
                                 .c = c};
      layer_.cell.update_cell_state(all_rows, layer_);
      layer_.cell.update_hidden_state(all_rows, layer_);
      layer_.round_states(h, state_size);
      if (has_cell_state) layer_.round_states(c, state_size);
      if (layer_.params.output_sequence) store_rows(h, layer_.tensors.output, layer_.output_step(step));
    }
    if (!layer_.params.output_sequence) store_rows(h, layer_.tensors.output, 0);
    store_rows(h, layer_.tensors.last_h, 0);
    if (has_cell_state) store_rows(c, layer_.tensors.last_c, 0);
  }

  // Adds the products with the previous hidden states to the sums of all gates. Those of `Cell::separate_sum_gate` are
  // added to `recurrent_sums` instead.
  void multiply_states(const float* h, float* sums, float* recurrent_sums) const {
    if constexpr (!has_separate_sums)
      return accumulate_product(recurrent_weights_.get(), units_, units_, h, Cell::gates, sums);
    for (size_t gate = 0; gate < Cell::gates; ++gate) {
      float* const gate_sums = gate == Cell::separate_sum_gate ? recurrent_sums : sums + gate * units_ * unit_stride_;
      accumulate_product(recurrent_weights_.get() + gate * units_ * units_, units_, units_, h, 1, gate_sums);
    }
  }

  // Multiplies some rows of values by the weights of all units of some gates, and adds the products to `sums`.
  void accumulate_product(const float* weights, size_t weight_stride, size_t value_count, const float* values,
                          size_t gate_count, float* sums) const {
    const gemm_block block = {.m = unit_stride_,
                              .n = gate_count * units_,
                              .k = value_count,
                              .b = weights,
                              .ldb = weight_stride,
                              .output = gemm_output::accumulating(sums, unit_stride_)};
    select_kernels_for_cpu(gemm_table).accumulate_panel_product({block, values, micropanel_rows, unit_stride_});
  }

  void fill_with_biases(size_t bias_row, float* sums) const {
    for (size_t unit = 0; unit < units_; ++unit)
      std::fill_n(sums + unit * unit_stride_, unit_stride_, biases_[bias_row * layer_.sizes.row_stride + unit]);
  }

  // Copies some columns of a tensor to rows, for the current sequences and one step.
  void load_rows(const view& tensor, size_t step, range columns, float* rows) const {
    layer_.to_fp32.convert_transposed({.width = columns.size(), .height = sequences_.size()},
                                      {unit_ptr(tensor, sequences_.begin, columns.begin, step), row_stride(tensor)},
                                      {rows, unit_stride_});
  }
  // Copies a row for each unit to the columns of a tensor that belong to this direction.
  void store_rows(const float* rows, const view& tensor, size_t step) const {
    layer_.from_fp32.convert_transposed({.width = sequences_.size(), .height = units_}, {rows, unit_stride_},
                                        {unit_ptr(tensor, sequences_.begin, layer_.first_unit, step),
                                         row_stride(tensor)});
  }
  // Returns the distance between the values of two sequences in a tensor, or between two rows of weights.
  static size_t row_stride(const view& tensor) { return static_cast<size_t>(tensor.stride[tensor.rank - 2]); }

  const graph_layer<Cell>& layer_;
  const bool is_reversed_;
  const size_t units_;
  const float_buffer input_weights_, recurrent_weights_, biases_, buffer_;
  range sequences_;
  size_t unit_stride_ = 0;                       // floats between the values of two units
};

// --- Execution -----------------------------------------------------------------------------------------------

layer_buffers allocate_layer_buffers(size_t gates, const time_loop_partition& partition, const weight_loader& loader,
                                     float_allocator& allocator) {
  constexpr bool has_peepholes = false;
  layer_buffers buffers(gates, partition, has_peepholes, allocator);
  loader.allocate_matrices(buffers, allocator);
  return buffers;
}

template <class Cell>
void load_weights_and_biases(const layer_operands& operands, const layer_params& params, const weight_loader& loader,
                             layer_buffers& buffers) {
  const VELTDataType bias_type = operands.tensors.input.data_type;
  for (size_t d = 0; d < operands.sizes.directions; ++d) {
    const direction_weights& weights = operands.weights[d];
    packed_layer_weights& packed_weights = *buffers.weights[d];
    loader.load_weights(weights.input_weights, packed_weights.input_weights);
    loader.load_weights(weights.recurrent_weights, packed_weights.recurrent_weights);
    load_biases<Cell>(weights, bias_type, params.reset_after, operands.sizes, packed_weights.bias);
  }
  loader.finish_loading();
}

// Computes a recurrent layer, which has one or both directions. A time loop computes all steps of one direction for
// some sequences of the batch (`rows`), and several loops may run in parallel. The buffers are created twice: first to
// count their size, and then in the allocated memory.
template <class Cell> int execute_layer(const OpCall& call, const Cell& cell, const layer_params& params) {
  layer_operands operands;
  if (!read_layer_operands<Cell>(call, params, operands)) return -1;
  const layer_sizes& sizes = operands.sizes;
  time_loop_partition partition(sizes, Cell::gates);
  const auto make_layer = [&](size_t direction_index) {
    return graph_layer<Cell>{.cell = cell,
                             .tensors = operands.tensors,
                             .params = params.common,
                             .sizes = sizes,
                             .first_unit = direction_index * sizes.units};
  };
  // If the layer has both directions, the second one is the reverse direction.
  const auto is_reversed = [&](size_t direction_index) {
    return params.common.direction == recurrent_direction::reverse || direction_index == 1;
  };
  if (transposed_time_loop<Cell>::is_fast(operands)) {
    // Small chunks would leave lanes of the vectors unused.
    const size_t rows_per_thread = ceil_div(sizes.batch, partition.parallel_loop_count);
    partition.rows_per_chunk = std::min(align_up(rows_per_thread, size_t{16}), time_loop_partition::max_rows);
    partition.for_each_time_loop([&](size_t direction_index, range rows, size_t) {
      const graph_layer<Cell> layer = make_layer(direction_index);
      transposed_time_loop(layer, operands.weights[direction_index], params.reset_after, is_reversed(direction_index))
          .run_time_steps(rows);
    });
    return 0;
  }

  const weight_loader loader(call, sizes, Cell::gates, operands.weights[0].input_weights.data_type,
                             operands.has_constant_weights);

  float_allocator size_counter;
  allocate_layer_buffers(Cell::gates, partition, loader, size_counter);
  const filter_parameters default_parameters{};
  const reusable_memory memory(default_parameters, size_counter.used_floats());
  if (!memory.data) return call.fail(error, "VELT: no memory for a recurrent layer");
  float_allocator allocator(memory.data);
  layer_buffers buffers = allocate_layer_buffers(Cell::gates, partition, loader, allocator);

  load_weights_and_biases<Cell>(operands, params, loader, buffers);
  partition.for_each_time_loop([&](size_t direction_index, range rows, size_t loop_index) {
    const graph_layer<Cell> layer = make_layer(direction_index);
    time_loop(layer, partition, *buffers.weights[direction_index], buffers.loop_buffers[loop_index],
              is_reversed(direction_index), rows)
        .run_time_steps();
  });
  return 0;
}

// --- A single step of an LSTM --------------------------------------------------------------------------------

// The operands of a step whose two matrix products are already computed: `input_sums` is the product of the input, and
// `state_sums` that of the hidden state. `bias` has no data if there is no bias.
struct lstm_step_operands { view last_h, last_c, input_sums, state_sums, initial_c, bias; };

// Reads the operands of a single LSTM step. `input_sums` and `state_sums` are the products of the input and of the
// hidden state with the weights of all four gates. Returns false if the types or sizes of the operands don't match.
bool read_step_operands(const OpCall& call, bool has_bias, lstm_step_operands& operands) {
  operand_reader reader(call);
  operands.last_h = reader.read_output();
  operands.last_c = reader.read_output();
  operands.input_sums = reader.read_input();
  operands.state_sums = reader.read_input();
  operands.initial_c = reader.read_input();
  if (has_bias) operands.bias = reader.read_input();
  if (!reader.has_supported_type()) return false;
  const size_t batch = operands.initial_c.size[0], units = operands.initial_c.size[1];
  return has_sizes_and_contiguous_rows(operands.last_h, {batch, units}) &&
         has_sizes_and_contiguous_rows(operands.last_c, {batch, units}) &&
         has_sizes_and_contiguous_rows(operands.initial_c, {batch, units}) &&
         has_sizes_and_contiguous_rows(operands.input_sums, {batch, 4 * units}) &&
         has_sizes_and_contiguous_rows(operands.state_sums, {batch, 4 * units}) &&
         (!has_bias || has_sizes_and_contiguous_rows(operands.bias, {4 * units}));
}

class lstm_step {
 public:
  static constexpr size_t max_units = 256;       // that are updated at once

  lstm_step(const lstm_step_operands& operands, const lstm_cell& cell)
      : operands_(operands), cell_(cell), to_fp32_(operands.initial_c.data_type, VELTDataTypeFloat32),
        from_fp32_(VELTDataTypeFloat32, operands.initial_c.data_type) {}

  // Computes the new states of at most `max_units` units of a sequence, in fp32. The tensors may have another type, so
  // values are converted before and after. `cell_` first computes the cell state c from the sums of the gates, and then
  // the hidden state h.
  void update_units(size_t sequence, range units) const {
    const size_t unit_count = units.size();
    float sums[lstm_cell::gates * max_units], h[max_units], c[max_units];
    add_gate_operands(sequence, units, sums);
    to_fp32_.convert(unit_count, unit_ptr(operands_.initial_c, sequence, units.begin), c);
    const cell_row row = {.unit_count = unit_count,
                          .gate_stride = max_units,
                          .sums = sums,
                          .recurrent_sums = nullptr,
                          .h = h,
                          .c = c};
    cell_.update_cell_state(row, without_cache());
    cell_.update_hidden_state(row, without_cache());
    from_fp32_.convert(unit_count, h, unit_ptr(operands_.last_h, sequence, units.begin));
    from_fp32_.convert(unit_count, c, unit_ptr(operands_.last_c, sequence, units.begin));
  }

 private:
  // Stores input_sums + state_sums + bias in `sums`, for some units of all gates. These tensors have the values of all
  // units for gate 0, then those for gate 1, and so on. `sums` has a row of `max_units` values for each gate. The bias
  // is a vector, for which `unit_ptr` ignores the index of the sequence.
  void add_gate_operands(size_t sequence, range units, float* sums) const {
    const size_t total_units = operands_.initial_c.size[1], unit_count = units.size();
    float addend[max_units];
    for (size_t gate = 0; gate < lstm_cell::gates; ++gate) {
      const size_t column = gate * total_units + units.begin;
      float* const gate_sums = sums + gate * max_units;
      to_fp32_.convert(unit_count, unit_ptr(operands_.input_sums, sequence, column), gate_sums);
      for (const view* addend_view : {&operands_.state_sums, &operands_.bias}) {
        if (!addend_view->data) continue;
        to_fp32_.convert(unit_count, unit_ptr(*addend_view, sequence, column), addend);
        for (size_t i = 0; i < unit_count; ++i) gate_sums[i] += addend[i];
      }
    }
  }

  const lstm_step_operands& operands_;
  const lstm_cell& cell_;
  const element_conversion to_fp32_, from_fp32_;
};

// --- Scratch tensors -----------------------------------------------------------------------------------------

std::optional<size_t> multiply_sizes(std::initializer_list<size_t> sizes) {
  std::optional<size_t> product = 1;
  for (const size_t size : sizes) product = checked_mul(product, size);
  return product;
}

// Returns the size in bytes of a scratch tensor, or nullopt after an overflow. The executors here don't use this
// memory, but the sizes are stored in graphs, so they must not change. A gate has a value for each unit. For each
// sequence of the batch, the scratch tensor can hold:
// - RNN: one gate for each step;
// - GRU and LSTM: 3 and 4 gates for each step, and for one more;
// - RNN and LSTM with merged weights: 1 and 4 gates for a single step, and the vector that the merged weights multiply:
//   the inputs (for LSTMs, once for each direction), and the hidden state, which has a value for each unit, too.
std::optional<size_t> scratch_bytes(uint32_t kernel, size_t element_size, const recurrent_sizes& sizes) {
  const auto steps = static_cast<size_t>(sizes.steps), batch = static_cast<size_t>(sizes.batch);
  const auto units = static_cast<size_t>(sizes.units), inputs = static_cast<size_t>(sizes.inputs);
  switch (kernel) {
    case KERNEL_RNN: return multiply_sizes({element_size, steps, batch, units});
    case KERNEL_GRU: {
      // One for each gate, and one for the recurrent bias of the candidate gate, which is stored separately.
      const size_t bias_rows = sizes.has_separate_biases ? gru_cell::gates + 1 : 0;
      return checked_add(multiply_sizes({element_size, steps + 1, batch, units, gru_cell::gates}),
                         multiply_sizes({element_size, units, bias_rows}));
    }
    case KERNEL_RNN_MERGED_WEIGHTS:
      return checked_add(multiply_sizes({element_size, batch, units, rnn_cell::gates + 1}),
                         multiply_sizes({element_size, batch, inputs}));
    case KERNEL_LSTM_MERGED_WEIGHTS:
      return checked_add(multiply_sizes({element_size, batch, units, lstm_cell::gates + 1}),
                         multiply_sizes({element_size, batch, inputs, sizes.directions}));
    default:                                     // KERNEL_LSTM
      return multiply_sizes({element_size, steps + 1, batch, units, lstm_cell::gates});
  }
}

}  // namespace

int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes) {
  constexpr int64_t max_size = std::numeric_limits<int64_t>::max();
  const std::optional<size_t> bytes = scratch_bytes(kernel, element_bytes(type), sizes);
  return bytes && *bytes <= size_t{max_size} ? static_cast<int64_t>(*bytes) : max_size;
}

int execute_rnn_op(const OpCall& call) {
  const auto& params = op_params<rnn_params>(call);
  const rnn_cell cell = {.state_activation = make_activation(params.activation)};
  return execute_layer(call, cell, {.common = params});
}

int execute_gru_op(const OpCall& call) {
  const auto& params = op_params<gru_params>(call);
  const gru_cell cell = {.state_activation = make_activation(params.layer.activation),
                         .gate_activation = make_activation(params.recurrent_activation)};
  return execute_layer(call, cell, {.common = params.layer,
                                    .has_input_bias = params.has_input_bias == 1,
                                    .reset_after = params.reset_after == 1});
}

int execute_lstm_op(const OpCall& call) {
  const auto& params = op_params<lstm_params>(call);
  return execute_layer(call, make_lstm_cell(params), {.common = params.layer});
}

int execute_lstm_elementwise_op(const OpCall& call) {
  const auto& params = op_params<lstm_params>(call);
  lstm_step_operands operands;
  if (!read_step_operands(call, params.layer.has_bias == 1, operands)) return -1;
  const lstm_cell cell = make_lstm_cell(params);
  const lstm_step step(operands, cell);
  const size_t batch = operands.initial_c.size[0], units = operands.initial_c.size[1];
  for (size_t sequence = 0; sequence < batch; ++sequence)
    for_each_subrange({0, units}, lstm_step::max_units, [&](range chunk) { step.update_units(sequence, chunk); });
  return 0;
}

}  // namespace velt
