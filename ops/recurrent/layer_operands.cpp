/*
 * Turns the operands of a recurrent operation into checked views, and the biases into rows of
 * fp32. The reader steps through outputs and inputs with an index for each, so the order of calls
 * alone decides which operand a view gets: first the tensors, then the weights and biases of one
 * direction after the other. The sizes come from the input and the initial state, and what is read
 * afterwards is compared with them. A missing input or a wrong type isn't reported where it is
 * read, but ends as a failed check of sizes or data.
 */
#include "ops/recurrent/layer_operands.h"

#include "foundation/config.h"
#include "kernels/conversion/conversion.h"

#include <span>

namespace velt {

view operand_reader::read_output() {
  const view output = make_tensor_view(call_.context, call_.output(output_index_));
  // The index moves on even if the type is wrong, so that later outputs keep their places.
  ++output_index_;
  return check_type(output);
}

view operand_reader::read_weights() {
  // This must look at the operand before the read below moves the index. A missing operand counts
  // as not constant, and one such operand clears the flag for good.
  const bool is_constant = input_index_ < call_.input_count() &&
                           call_.input(input_index_).id.storage() == IR::Storage::constant;
  if (!is_constant) has_constant_weights_ = false;
  const view weights = read_input_of_any_type();
  // Weights may have another floating-point type than the first input, so they bypass
  // `check_type`.
  return is_floating(weights.data_type) ? weights : view{};
}

view operand_reader::read_input_of_any_type() {
  if (input_index_ >= call_.input_count()) return {};
  const view input = make_tensor_view(call_.context, call_.input(input_index_));
  ++input_index_;
  return input;
}

bool has_sizes_and_contiguous_rows(const view& tensor, std::initializer_list<size_t> sizes) {
  // The ranks are compared first, so `std::equal` reads no more sizes than the tensor has.
  const bool has_sizes = tensor.rank == sizes.size() && std::equal(sizes.begin(), sizes.end(), tensor.size);
  if (!has_sizes) return false;
  // An empty tensor passes without data and whatever its strides, since nothing will be read from
  // it.
  if (element_count(tensor) == 0) return true;
  if (!tensor.data) return false;
  const size_t last_dim = tensor.rank - 1;
  return tensor.size[last_dim] == 1 || tensor.stride[last_dim] == 1;  // a single element needs no stride
}

namespace {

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
  // Both views keep the strides and columns of the merged matrix; just their first row and row
  // count differ. With 3 inputs and 2 units, the matrix has 5 rows: rows 0 to 2 are input weights,
  // and the recurrent ones begin 3 * stride[0] elements further on.
  weights.input_weights = merged_weights;
  weights.input_weights.size[0] = sizes.inputs;
  weights.recurrent_weights = merged_weights;
  weights.recurrent_weights.size[0] = sizes.units;
  weights.recurrent_weights.data =
      element_ptr(merged_weights, static_cast<ptrdiff_t>(sizes.inputs) * merged_weights.stride[0]);
  return true;
}

// Reads the biases of one direction: `bias`, and for some GRUs the bias of the inputs. A bias has a value for each unit
// of each gate. If the compiler has merged the two biases of a GRU, `bias` has one more value for each unit: see
// `direction_weights::has_merged_bias`. Returns false if types or sizes don't match.
bool read_biases(operand_reader& reader, const layer_params& params, const cell_kind& cell, size_t units,
                 direction_weights& weights) {
  const size_t bias_length = cell.gates * units;
  // Only the pointer of a bias is kept, without strides, so its values have to be adjacent.
  const auto is_packed_vector = [](const view& bias) { return bias.data && is_packed(bias); };
  if (params.common.has_bias == 1) {
    const view bias = reader.read_input();
    weights.bias = bias.data;
    const bool can_have_merged_bias = cell.separate_sum_gate < cell.gates;
    // With 3 gates and 4 units, 12 values are a plain bias and 16 a merged one. A cell without a
    // separate gate accepts just the plain length.
    weights.has_merged_bias = can_have_merged_bias && element_count(bias) == bias_length + units;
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

// Calls for outputs and inputs could be interleaved, but the order within each group must stay.
// Without a cell state, the reads of `last_c` and `initial_c` are left out, so that they don't
// consume the operand after them.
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
  // The directions lie side by side in a row: two directions of 8 units need 16 columns. Without
  // an output sequence, the output still has a dimension for steps, of size 1.
  const size_t output_steps = has_output_sequence ? sizes.steps : 1, total_units = sizes.directions * sizes.units;
  const auto is_valid_state = [&](const view& state) {
    return has_sizes_and_contiguous_rows(state, {sizes.batch, total_units});
  };
  return has_sizes_and_contiguous_rows(tensors.input, {sizes.steps, sizes.batch, sizes.inputs}) &&
         has_sizes_and_contiguous_rows(tensors.output, {output_steps, sizes.batch, total_units}) &&
         is_valid_state(tensors.initial_h) && is_valid_state(tensors.last_h) &&
         (!has_cell_state || (is_valid_state(tensors.initial_c) && is_valid_state(tensors.last_c)));
}

// Adds the biases of a gate to `sums`. `biases` has a value for each unit of each gate.
void add_gate_biases(const void* biases, const element_conversion& to_fp32, size_t gate, size_t unit_count,
                     float* sums) {
  constexpr size_t max_units = 256;              // that are converted at once
  float values[max_units];
  // Offsets are in bytes, as the source may be fp16: with 100 units, gate 2 then begins 2 * 100 *
  // 2 = 400 bytes in.
  const auto* const gate_biases = static_cast<const std::byte*>(biases) + gate * unit_count * to_fp32.source_size();
  for_each_subrange({0, unit_count}, max_units, [&](range units) {
    to_fp32.convert(units.size(), gate_biases + units.begin * to_fp32.source_size(), values);
    for (size_t i = units.begin; i < units.end; ++i) sums[i] += values[i - units.begin];
  });
}

}  // namespace

bool read_layer_operands(const OpCall& call, const layer_params& params, const cell_kind& cell,
                         layer_operands& operands) {
  operand_reader reader(call);
  operands.tensors = read_layer_tensors(reader, cell.has_cell_state);
  if (!reader.has_supported_type()) return false;

  const view& input = operands.tensors.input;
  const view& initial_h = operands.tensors.initial_h;
  const size_t directions = params.common.direction == recurrent_direction::both ? 2 : 1;
  // These sizes are taken before any rank is known. `have_valid_sizes` then holds the same tensors
  // against them, rank included, before weights are read.
  const size_t total_units = initial_h.size[1];
  // With two directions, 7 columns are rejected, and 8 give 4 units for each.
  if (total_units == 0 || total_units % directions != 0) return false;
  const size_t max_threads = thread_limit(params.common.single_thread);
  operands.sizes = {.threads = available_threads(resolve_thread_count(max_threads)),
                    .steps = input.size[0],
                    .batch = input.size[1],
                    .inputs = input.size[2],
                    .units = total_units / directions,
                    .directions = directions};
  const layer_sizes& sizes = operands.sizes;
  if (!have_valid_sizes(operands.tensors, sizes, cell.has_cell_state, params.common.output_sequence)) return false;

  const bool has_merged_weights =
      call.op.kernel_id == KERNEL_RNN_MERGED_WEIGHTS || call.op.kernel_id == KERNEL_LSTM_MERGED_WEIGHTS;
  const auto read_weights = has_merged_weights ? read_merged_weights : read_separate_weights;
  for (direction_weights& weights : std::span(operands.weights, directions)) {
    if (!read_weights(reader, sizes, cell.gates * sizes.units, weights)) return false;
    if (!read_biases(reader, params, cell, sizes.units, weights)) return false;
  }
  operands.has_constant_weights = reader.has_constant_weights();
  return true;
}

void load_biases(const direction_weights& weights, VELTDataType type, bool reset_after, const cell_kind& cell,
                 const layer_sizes& sizes, float* biases) {
  const size_t last_row = cell.gates, row_count = cell.gates + 1;
  const element_conversion to_fp32(type, VELTDataTypeFloat32);
  const auto add_to_row = [&](size_t row, const void* addends, size_t gate) {
    if (addends) add_gate_biases(addends, to_fp32, gate, sizes.units, biases + row * sizes.row_stride);
  };
  // Rows are added to below, so they must start at zero; a null bias leaves them as they are.
  // `biases` needs room for `gates + 1` rows.
  std::fill_n(biases, row_count * sizes.row_stride, 0.0f);
  if (weights.has_merged_bias) {                 // the compiler has stored the same rows
    for (size_t row = 0; row < row_count; ++row) add_to_row(row, weights.bias, row);
    return;
  }
  for (size_t gate = 0; gate < cell.gates; ++gate) {
    // If gate 2 of 3 is separate, row 2 gets only its input bias and row 3 its recurrent bias,
    // while rows 0 and 1 get both.
    const bool is_separate = reset_after && gate == cell.separate_sum_gate;
    add_to_row(gate, weights.input_bias, gate);
    add_to_row(is_separate ? last_row : gate, weights.bias, gate);
  }
}

}  // namespace velt
