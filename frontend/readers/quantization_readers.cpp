// Converts operators that quantize, dequantize or decompress tensors to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/quantization/expand_op.h"
#include "ops/quantization/quantize_op.h"
#include "qef/shape_rule_parts.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler {
namespace {

// Binds an operand that is an argument in newer models, and an attribute in older ones.
template <class Op>
Tensor& read_argument_or_attribute(OperationParser<Op>& parser, const char* name, const char* parameter) {
  if (parser.qef_op.IsParameterSet(parameter)) return parser.read_input(name, parameter);
  Tensor* const tensor = read_tensor_attribute(parser.context, parser.qef_op, parameter);
  if (!tensor) fail_reading("Failed to parse " + std::string(parameter) + " argument");
  parser->set_input(name, tensor);
  return *tensor;
}

// Reads an axis, which a model states as an argument or as an attribute. Returns -1 if the model has neither.
template <class Op> int64_t read_optional_axis(const OperationParser<Op>& parser, const char* name, size_t rank) {
  const QEF::IRValue* value = parser.find_constant_value(name);
  if (!value) value = parser.qef_op.TryGetAttribute(name);
  if (!value) return -1;
  const int64_t axis = scalar_to_int32(*value);
  return axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
}

// Returns a constant that replaces quantized weights. Its values are computed from `quantized_data`, `scale` and
// `zero_point` when the graph is written. It has the type and the shape of `out`.
std::unique_ptr<TensorConstant> make_dequantized_constant(const OperationParser<op::affine_dequantize>& parser,
                                                          const Tensor& out) {
  const auto get_constant = [&](const char* name) -> const TensorConstant& {
    return static_cast<const TensorConstant&>(*parser->input(name));
  };
  auto constant = std::make_unique<TensorConstant>(out);
  constant->attribute_strings = read_string_set_attribute(parser.qef_op);
  op::set_dequantization_generator(*constant,
                                   {.quantized_data = get_constant("quantized_data"),
                                    .scale = get_constant("scale"),
                                    .zero_point = get_constant("zero_point")},
                                   parser->axis);
  return constant;
}

// Reads constant weights with scales and zero points. The compiler dequantizes them to a constant tensor. Exception: if
// the graph is optimized for size, 8-bit weights stay quantized, and an operation dequantizes them at run time.
// `parser` reads the operation of the model, and `parser->` accesses the new operation of the compiler.
void parse_affine_dequantize(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                             const ParseContext& opsets) {
  OperationParser<op::affine_dequantize> parser(context, qef_op, opsets);
  const Tensor& data = read_argument_or_attribute(parser, "quantized_data", "quantized_data");
  read_argument_or_attribute(parser, "scale", "scale");
  const Tensor& zero_point = read_argument_or_attribute(parser, "zero_point", "zero_point");
  parser->axis = static_cast<uint64_t>(read_optional_axis(parser, "axis", data.rank()));
  const Tensor& out = parser.create_output("output");
  const bool stays_quantized = context.get_options().wants_small_graph() && element_bits(data.data_type) == 8;
  if (stays_quantized) return parser.add_operation_to_block();
  if (const char* error_text = op::find_affine_type_error(out.data_type, data.data_type, zero_point.data_type))
    fail_reading(error_text);
  // The constant has the name of `out` and takes its place. Neither the operation nor `out` is added to the block.
  context.add_tensor(make_dequantized_constant(parser, out));
}

// --- Scales and zero points ------------------------------------------------------------------------------------------

using QuantizeParser = OperationParser<op::quantize>;

void read_zero_point(QuantizeParser& parser, const char* parameter, quantization_scheme scheme_with_zero_point) {
  if (!parser.qef_op.IsParameterSet(parameter)) return;
  parser.read_input("zero_point", parameter);
  parser->scheme = scheme_with_zero_point;
}

// Returns the number of elements along a dimension, or 0 if it is dynamic.
int64_t static_size_or_0(const Tensor& tensor, size_t axis) { return std::max(tensor.shape[axis], int64_t{0}); }

// Reads the operators `quantize` and `dequantize`. With an axis, each index along it has its own scale, and otherwise
// the whole tensor shares a scale. `block_sizes` has the number of elements that share a scale along each dimension.
// `parser` reads the operation of the model, and `parser->` accesses the new operation of the compiler.
void read_quantize(QuantizeParser& parser) {
  const Tensor& in = parser.read_input("input", "input");
  parser.read_input("scale", "scale");
  read_zero_point(parser, "zero_point", quantization_scheme::asymmetric_integer_zero_point);
  if (parser.find_constant_value("axis")) {
    // Each index along the axis has its own scale, which all elements with this index share.
    const auto axis = static_cast<size_t>(parser.read_axis("axis", in.rank()));
    if (axis >= in.rank()) fail_reading("axis is out of range");
    for (size_t k = 0; k < in.rank(); ++k) {
      const int64_t block_size = k == axis ? 1 : static_size_or_0(in, k);
      parser->block_sizes.push_back(static_cast<uint32_t>(block_size));
    }
  }
  parser.create_output("output");
}

void require_same_rank(const Tensor& data, const char* name, const Tensor& parameter) {
  if (parameter.rank() == data.rank()) return;
  fail_reading("input (rank " + std::to_string(data.rank()) + ") and " + name + " (rank " +
               std::to_string(parameter.rank()) + ") arguments must have same rank");
}

// Returns a text such as "scale->size[1] = 8" for error messages, or "scale->size[1] = ?" for a dynamic size.
std::string describe_size(const char* name, const Tensor& tensor, size_t axis) {
  return std::string(name) + "[" + std::to_string(axis) + "] = " + QEF::shape_rules::describe(tensor.shape[axis]);
}

// Reads data with blockwise scales, which are blocks of elements that share a scale and an offset. The block size along
// each dimension is the size of the data divided by the size of the scales: with data [8, 6] and scales [2, 6], a block
// has 4 x 1 elements. It is 0 if the size of the data is dynamic, and then stands for the whole dimension.
void read_blockwise_scales(QuantizeParser& parser) {
  const Tensor& data = parser.read_input("input", "data");
  const Tensor& scale = parser.read_input("scale", "scale");
  read_zero_point(parser, "offset", quantization_scheme::asymmetric_scale_outside);
  const Tensor* const offset = parser->find_input("zero_point");
  require_same_rank(data, "scale", scale);
  if (offset) require_same_rank(data, "zero_point", *offset);
  for (size_t k = 0; k < data.rank(); ++k) {
    const int64_t scale_count = scale.shape[k];
    if (scale_count <= 0 || data.shape[k] % scale_count != 0)
      fail_reading(describe_size("input->size", data, k) + " is not an exact multiple of " +
                   describe_size("scale->size", scale, k));
    if (offset && offset->shape[k] != scale_count)
      fail_reading(describe_size("scale->size", scale, k) + " is not the same as " +
                   describe_size("offset->size", *offset, k));
    parser->block_sizes.push_back(static_cast<uint32_t>(static_size_or_0(data, k) / scale_count));
  }
  parser.create_output("output");
}

// --- Values packed in bytes ------------------------------------------------------------------------------------------

void read_bit_width(QuantizeParser& parser) {
  const int32_t bit_width = parser.read_constant<int32_t>("bits");
  if (bit_width < 1 || bit_width > 8) fail_reading("bits is out of range");
  parser->packed_bits = static_cast<uint32_t>(bit_width);
}

// Determines how many elements share a scale. Along the quantization axis, these are `group_size` elements, or all
// elements if the model has no group size. Along other dimensions, each element has its own scale.
//
// If the input is packed, each element along its last dimension is a byte with `elements_per_byte` values.
void read_group_size(QuantizeParser& parser, const Tensor& input, uint32_t elements_per_byte = 1) {
  constexpr int64_t last_axis = -1;
  const auto axis = static_cast<size_t>(parser.read_axis("axis", input.rank(), last_axis));
  if (axis >= input.rank()) fail_reading("axis is out of range");
  const bool is_last_axis = axis + 1 == input.rank();
  const int64_t axis_length = static_size_or_0(input, axis) * (is_last_axis ? elements_per_byte : 1);
  const int32_t group_size = parser.read_constant<int32_t>("group_size");
  parser->block_sizes.assign(input.rank(), 1);
  parser->block_sizes[axis] = static_cast<uint32_t>(group_size > 0 ? group_size : axis_length);
}

// Reads the argument "scheme", which tells how values are mapped to integers, for example whether the integers are
// symmetric around 0. The case of its letters doesn't matter. Fails if the scheme is unknown.
quantization_scheme read_scheme(const QuantizeParser& parser) {
  struct named_scheme { std::string_view name; quantization_scheme scheme; };
  static constexpr named_scheme schemes[] = {
      {"ASYMMETRIC", quantization_scheme::asymmetric},
      {"ASYMMETRIC-PRESERVE-ZERO", quantization_scheme::asymmetric_preserve_zero},
      {"SYMMETRIC-FULL", quantization_scheme::symmetric_full},
      {"SYMMETRIC-RESTRICTED", quantization_scheme::symmetric_restricted},
      {"SYMMETRIC-CUSTOM", quantization_scheme::symmetric_lut}};
  std::string name = parser.read_constant<std::string>("scheme", "ASYMMETRIC");
  for (char& c : name)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  const auto found = std::ranges::find(schemes, name, &named_scheme::name);
  if (found == std::end(schemes))
    fail_reading("Unsupported scheme for kbit_quantize", MessageLevel::unsupported);
  return found->scheme;
}

void read_kbit_quantize(QuantizeParser& parser) {
  const Tensor& input = parser.read_input("input", "x");
  read_group_size(parser, input);
  if (parser.qef_op.IsParameterSet("custom_lut")) parser.read_input("custom_lut", "custom_lut");
  parser->scheme = read_scheme(parser);
  parser.create_output("output", 0);
  parser.create_output("scale", 1);
  if (parser->has_zero_point()) parser.create_output("zero_point", 2);
  read_bit_width(parser);
}

// Reads the operator `kbit_dequantize`, which converts integers of 1 to 8 bits to floating-point values, with a scale
// for each group of them. The bytes of its input contain several values each, if these have 4 bits or less. The
// integers may also be indices of a lookup table ("custom_lut"). `parser` reads the operation of the model, and
// `parser->` accesses the new operation of the compiler.
void read_kbit_dequantize(QuantizeParser& parser) {
  const Tensor& packed = parser.read_input("input", "x");
  parser.read_input("scale", "scale");
  read_zero_point(parser, "zero_point", quantization_scheme::asymmetric);
  if (parser.qef_op.IsParameterSet("custom_lut")) {
    parser.read_input("custom_lut", "custom_lut");
    parser->scheme = quantization_scheme::symmetric_lut;
  }
  read_bit_width(parser);
  const uint32_t elements_per_byte = 8 / parser->packed_bits;  // rounded down, for example to 2 for 3 bits
  read_group_size(parser, packed, elements_per_byte);
  parser.create_output("output");
}

// --- Palettes and sparse weights -------------------------------------------------------------------------------------

using DepalettizeParser = OperationParser<op::block_depalettize>;

// Determines how many indices share a lookup table along each dimension. `table` has several lookup tables: its first
// dimensions are those of the indices, and its last two those of a single table. For example, with indices [8, 6] and
// tables [2, 6, 16, 1], blocks of 4 x 1 indices share a table of 16 entries.
void read_lut_block_sizes(DepalettizeParser& parser, const Tensor& indices, const Tensor& table) {
  if (table.rank() != indices.rank() + 2)
    fail_reading("rank of lut (rank=" + std::to_string(table.rank()) +
                 ") must be exactly 2 greater than that of indices (rank=" + std::to_string(indices.rank()) + ")");
  for (size_t k = 0; k < indices.rank(); ++k) {
    const int64_t index_count = static_size_or_0(indices, k);
    const int64_t table_count = table.shape[k];
    if (table_count <= 0 || index_count % table_count != 0)
      fail_reading(describe_size("indices->shape", indices, k) + " is not an exact multiple of " +
                   describe_size("lut->shape", table, k));
    parser->block_sizes.push_back(static_cast<uint64_t>(index_count / table_count));
  }
}

// Adds operations after `depalettize`, which replaces indices by entries of a lookup table, if the entries are vectors
// that lie along an axis other than the last one. The operation can only write vectors along the last dimension. So the
// last dimension of its result is split into indices and vectors, the vectors are moved behind their axis, and both are
// merged.
//
// For example, if the indices are [A, B] and vectors of length V lie along axis 0, the shapes are:
//   [A, B * V] -> [A, B, V] -> [A, V, B] -> [A * V, B]
void permute_vectors_to_axis(DepalettizeParser& parser, const Tensor& indices, int64_t vector_length) {
  const size_t rank = indices.rank();
  const int64_t last_axis = static_cast<int64_t>(rank) - 1;
  const int64_t vector_axis = parser->vector_axis;
  Tensor* const result = parser.add_output("output");
  const auto add_tensor = [&](const char* name_prefix, size_list sizes) {
    const std::string name = name_prefix + result->name() + ")";
    return add_intermediate_tensor(parser.context, *result, name, std::move(sizes));
  };
  size_list depalettized_sizes = indices.shape;
  depalettized_sizes.back() = QEF::shape_rules::multiply_sizes(indices.shape.back(), vector_length);
  size_list split_sizes = indices.shape;
  split_sizes.push_back(vector_length);
  size_list permuted_sizes = indices.shape;
  permuted_sizes.insert(permuted_sizes.begin() + vector_axis + 1, vector_length);
  std::vector<int64_t> permutation(rank);
  std::iota(permutation.begin(), permutation.end(), 0);
  permutation.insert(permutation.begin() + vector_axis + 1, last_axis + 1);

  Tensor* const depalettized = add_tensor("lva(of:", depalettized_sizes);
  Tensor* const with_vector_axis = add_tensor("lva_reshape(of:", split_sizes);
  Tensor* const permuted = add_tensor("lva_permute(of:", permuted_sizes);
  add_internal_op<op::reshape>(parser.context, *parser.op, "reshape", depalettized, with_vector_axis);
  add_internal_op<op::permute>(parser.context, *parser.op, "permute", with_vector_axis, permuted).perm = permutation;
  add_internal_op<op::reshape>(parser.context, *parser.op, "reshape", permuted, result);
  parser->vector_axis = last_axis;
  parser->set_output("output", depalettized);
}

void read_lut_to_dense(DepalettizeParser& parser) {
  const Tensor& indices = read_argument_or_attribute(parser, "input", "indices");
  const Tensor& table = read_argument_or_attribute(parser, "lut", "lut");
  parser->vector_axis = read_optional_axis(parser, "vector_axis", indices.rank());
  const bool has_block_tables = table.rank() != 1;
  if (has_block_tables) read_lut_block_sizes(parser, indices, table);
  const int64_t vector_length = table.shape.back();
  const bool has_vectors = has_block_tables && vector_length > 1 && parser->vector_axis >= 0;
  const bool is_last_axis = parser->vector_axis + 1 >= static_cast<int64_t>(indices.rank());
  if (has_vectors && !is_last_axis) permute_vectors_to_axis(parser, indices, vector_length);
  else parser.create_output("output");
}

void read_sparse_to_dense(OperationParser<op::sparse_to_dense>& parser) {
  read_argument_or_attribute(parser, "nonzero_data", "nonzero_data");
  read_argument_or_attribute(parser, "mask", "mask");
  parser.create_output("output").attribute_strings.get_or_create().insert("qef_sparse_bitmap");
}

void read_cast(OperationParser<op::copy>& parser) {
  read_argument_or_attribute(parser, "input", "source_val");
  parser.create_output("output");
}

}  // namespace

NamedReaders quantization_readers() {
  return {{"dequantize", make_reader<op::quantize>(read_quantize)},
          {"quantize", make_reader<op::quantize>(read_quantize)},
          {"constexpr_affine_dequantize", parse_affine_dequantize},
          {"constexpr_blockwise_shift_scale", make_reader<op::quantize>(read_blockwise_scales)},
          {"constexpr_cast", make_reader<op::copy>(read_cast)},
          {"constexpr_lut_to_dense", make_reader<op::block_depalettize>(read_lut_to_dense)},
          {"constexpr_sparse_to_dense", make_reader<op::sparse_to_dense>(read_sparse_to_dense)},
          {"kbit_dequantize", make_reader<op::quantize>(read_kbit_dequantize)},
          {"kbit_quantize", make_reader<op::quantize>(read_kbit_quantize)}};
}

}  // namespace velt::graph_compiler
