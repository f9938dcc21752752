#include "ops/quantization/transposed_weights.h"

#include "graph/compiler/subgraph.h"
#include "kernels/quantization/expand.h"
#include "ops/data_movement/static_copy.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/quantization/expand_op.h"
#include "ops/quantization/quantize_op.h"

#include <algorithm>
#include <bit>

namespace velt::graph_compiler::op {
namespace {

struct quantized_value_transposition final : ComparableParams<quantized_value_transposition> {
  code_matrix codes;
  size_t transposed_row_stride = 0;                  // distance of the rows of the result, in quantized values
  bool operator==(const quantized_value_transposition&) const = default;
};

bool generate_transposed_codes(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                               const GeneratorParams* generator_params) {
  const auto& parameters = *static_cast<const quantized_value_transposition*>(generator_params);
  transpose_codes(parameters.codes, inputs[0].data, parameters.transposed_row_stride, output.data);
  return true;
}

size_list swap_first_dimensions(size_list shape) {
  std::swap(shape[0], shape[1]);
  return shape;
}

const TensorConstant& get_constant_input(const Operation& op, const char* input_name) {
  return static_cast<const TensorConstant&>(*op.input(input_name));
}

std::unique_ptr<TensorConstant> make_transposed_constant(const Tensor& original, size_list shape) {
  auto transposed_constant = std::make_unique<TensorConstant>(original);
  transposed_constant->set_name("internal_transposed(" + std::string(original.name()) + ")");
  transposed_constant->set_shape(std::move(shape));
  return transposed_constant;
}

// Replaces a constant input by a transposed matrix of quantized values. A value may have fewer bits than an element of
// the tensor, which then contains several values.
void transpose_quantized_input(Operation& op, const char* input_name, const code_matrix& codes,
                               size_t transposed_row_stride, size_list shape) {
  const TensorConstant& operand = get_constant_input(op, input_name);
  auto parameters = std::make_shared<quantized_value_transposition>();
  parameters->codes = codes;
  parameters->transposed_row_stride = transposed_row_stride;
  auto transposed_constant = make_transposed_constant(operand, std::move(shape));
  transposed_constant->set_generator(generate_transposed_codes, {operand.source}, std::move(parameters));
  op.set_input(input_name, op.owner->add_tensor(std::move(transposed_constant)));
}

// Replaces a constant input by one with its first two dimensions exchanged.
void transpose_constant_input(Operation& op, const char* input_name) {
  const TensorConstant& operand = get_constant_input(op, input_name);
  const uint32_t bits = element_bits(operand.data_type);
  if (bits < 8) {                                    // such operands are matrices
    const auto rows = static_cast<size_t>(operand.shape[0]), columns = static_cast<size_t>(operand.shape[1]);
    const code_matrix codes = {.bits = bits, .rows = rows, .columns = columns, .row_stride = columns};
    const size_t transposed_row_stride = rows;       // without padding between the rows
    return transpose_quantized_input(op, input_name, codes, transposed_row_stride,
                                     swap_first_dimensions(operand.shape));
  }
  auto transposed_constant = make_transposed_constant(operand, swap_first_dimensions(operand.shape));
  const auto transposing_copy = plan_static_copy(view_of(*transposed_constant), transposed(view_of(operand)));
  // The data is copied when the compiler writes the graph.
  set_copy_generator(*transposed_constant, {{.source = &operand, .nest = transposing_copy}});
  op.set_input(input_name, op.owner->add_tensor(std::move(transposed_constant)));
}

// Transposes the input if each of its bytes contains two values. Each row begins with a whole byte.
void transpose_packed_nibbles(quantize& op) {
  const Tensor& out = *op.output("output");
  const auto rows = static_cast<size_t>(out.shape[0]), columns = static_cast<size_t>(out.shape[1]);
  const code_matrix codes = {.bits = 4, .rows = rows, .columns = columns, .row_stride = columns + columns % 2};
  const size_t transposed_row_stride = rows + rows % 2;
  const int64_t bytes_per_transposed_row = (out.shape[0] + 1) / 2;
  transpose_quantized_input(op, "input", codes, transposed_row_stride, {out.shape[1], bytes_per_transposed_row});
}

// Transposes the constant inputs of a dequantization: the quantized values and, if they are matrices, scales and zero
// points. Also swaps the block sizes. If `packed_bits` is 4, each byte contains two quantized values.
void transpose_inputs(quantize& op) {
  if (op.packed_bits == 4) transpose_packed_nibbles(op);
  else transpose_constant_input(op, "input");

  const Tensor& out = *op.output("output");
  const auto has_several_blocks_along = [&](size_t axis) {
    return axis < op.block_sizes.size() && op.block_sizes[axis] != 0 && op.block_sizes[axis] != out.shape[axis];
  };
  // Otherwise, the scales have only one index that varies, and keep their order.
  const bool has_scale_matrix = has_several_blocks_along(0) && has_several_blocks_along(1);
  for (const char* name : {"scale", "zero_point"})
    if (has_scale_matrix && op.find_input(name)) transpose_constant_input(op, name);
  if (!op.block_sizes.empty()) std::swap(op.block_sizes[0], op.block_sizes[1]);
}

// Transposes the constant inputs of a depalettization: the indices and, if each block of indices has its own lookup
// table, the matrix of tables. `vector_axis` can stay as it is, because `can_transpose_weights` only allows tables with
// scalar entries.
void transpose_inputs(block_depalettize& op) {
  const Tensor &out = *op.output("output"), &table = *op.input("lut");
  const bool has_index_stream = table.rank() == 1;
  if (has_index_stream) {                            // indices are packed without padding between rows
    const auto bits = static_cast<unsigned>(std::countr_zero(static_cast<uint64_t>(table.shape[0])));
    const auto rows = static_cast<size_t>(out.shape[0]), columns = static_cast<size_t>(out.shape[1]);
    const code_matrix codes = {.bits = bits, .rows = rows, .columns = columns, .row_stride = columns};
    return transpose_quantized_input(op, "input", codes, rows, op.input("input")->shape);
  }
  transpose_constant_input(op, "input");
  transpose_constant_input(op, "lut");
  std::swap(op.block_sizes[0], op.block_sizes[1]);
}

// Returns the number of adjacent elements along an axis that share a palette or scale.
uint64_t find_scale_block_length(const Operation& decompression, size_t axis) {
  const auto axis_length = uint64_t(decompression.output("output")->shape[axis]);
  if (const auto* depalettization = dynamic_cast<const block_depalettize*>(&decompression)) {
    const Tensor& table = *depalettization->input("lut");
    const bool has_single_palette = table.rank() == 1 || table.shape[axis] == 1;
    return has_single_palette ? axis_length : depalettization->block_sizes[axis];
  }
  if (const auto* affine = dynamic_cast<const affine_dequantize*>(&decompression)) {
    const bool has_single_scale = affine->input("scale")->rank() == 0 && affine->input("zero_point")->rank() == 0;
    return has_single_scale || affine->axis != axis ? axis_length : 1;
  }
  const std::vector<uint32_t>& blocks = dynamic_cast<const quantize&>(decompression).block_sizes;
  const bool has_single_block = blocks.empty() || blocks[axis] == 0;
  return has_single_block ? axis_length : blocks[axis];
}

}  // namespace

bool has_long_blocks(const Operation& decompression, size_t axis) {
  // Minimum numbers of elements that share a palette or a scale.
  constexpr uint64_t min_palette_block = 512, min_scale_block = 32;
  const uint64_t block_length = find_scale_block_length(decompression, axis);
  const bool is_single_block = block_length == uint64_t(decompression.output("output")->shape[axis]);
  const bool has_palettes = dynamic_cast<const block_depalettize*>(&decompression);
  return is_single_block || block_length >= (has_palettes ? min_palette_block : min_scale_block);
}

// Whether `transpose_weights` supports the operation, and transposed weights can be decompressed fast. This is the case
// if many adjacent elements of a column, which becomes a row, share a palette or scale (see `has_long_blocks`).
bool can_transpose_weights(const Operation& decompression, int64_t min_row_length) {
  const Tensor& out = *decompression.output("output");
  if (out.rank() != 2) return false;
  const bool has_long_columns = has_long_blocks(decompression, 0);
  if (const auto* depalettization = dynamic_cast<const block_depalettize*>(&decompression)) {
    const Tensor& table = *depalettization->input("lut");
    const bool has_scalar_entries = table.rank() == 1 || table.shape.back() == 1;
    return has_scalar_entries && has_long_columns;
  }
  if (has_long_columns) return true;
  const bool has_scale_per_element = find_scale_block_length(decompression, 0) == 1;
  if (!has_scale_per_element) return false;
  constexpr int64_t min_single_thread_row_length = 128;          // measured
  if (has_single_thread_option(decompression)) min_row_length = std::max(min_row_length, min_single_thread_row_length);
  // With one scale for each row (index of axis 0), all columns have the same scales. They become the rows, each of
  // which then uses the same scales, so their length doesn't matter.
  const bool has_row_scales = find_scale_block_length(decompression, 1) == uint64_t(out.shape[1]);
  return has_row_scales || out.shape[0] >= min_row_length;
}

void transpose_weights(Operation& decompression) {
  if (auto* affine = dynamic_cast<affine_dequantize*>(&decompression)) return affine->transpose_quantized_data();
  if (auto* depalettization = dynamic_cast<block_depalettize*>(&decompression)) transpose_inputs(*depalettization);
  else transpose_inputs(dynamic_cast<quantize&>(decompression));
  Tensor& out = *decompression.output("output");
  out.set_shape(swap_first_dimensions(out.shape));
}

}  // namespace velt::graph_compiler::op
