// Converts operators that quantize, dequantize or decompress tensors to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/quantization/expand_op.h"
#include "ops/quantization/quantize_op.h"

#include <numeric>

namespace velt::graph_compiler {
namespace {

// Binds an operand that is an argument in newer models, and an attribute in older ones.
template <class Op>
Tensor& read_argument_or_attribute(OperationParser<Op>& parser, const char* name, const char* parameter) {
  if (parser.qef_op.IsParameterSet(parameter)) return parser.read_input(name, parameter);
  Tensor* const tensor = read_tensor_attribute(parser.context, parser.qef_op, parameter);
  if (!tensor) parser.fail("Failed to parse " + std::string(parameter) + " argument");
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

// Reads constant weights with scales and zero points. The compiler dequantizes them to a constant tensor. Exception: if
// the graph is optimized for size, 8-bit weights stay quantized, and an operation dequantizes them at run time.
int parse_affine_dequantize(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                            const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::affine_dequantize> parser(context, qef_op, opsets);
    const Tensor& data = read_argument_or_attribute(parser, "quantized_data", "quantized_data");
    const Tensor& scale = read_argument_or_attribute(parser, "scale", "scale");
    const Tensor& zero_point = read_argument_or_attribute(parser, "zero_point", "zero_point");
    parser->axis = static_cast<uint64_t>(read_optional_axis(parser, "axis", data.rank()));
    const Tensor& out = parser.create_output("output");
    if (context.get_options().wants_small_graph() && element_bits(data.data_type) == 8)
      return parser.add_operation_to_block();
    if (const char* error_text = op::find_affine_type_error(out.data_type, data.data_type, zero_point.data_type))
      parser.fail(error_text);
    auto constant = std::make_unique<TensorConstant>(out);
    constant->attribute_strings = read_string_set_attribute(qef_op);
    const auto as_constant = [](const Tensor& tensor) -> const TensorConstant& {
      return static_cast<const TensorConstant&>(tensor);
    };
    op::set_dequantization_generator(*constant, {as_constant(data), as_constant(scale), as_constant(zero_point)},
                                     parser->axis);
    context.add_tensor(std::move(constant));
    return 0;
  });
}

// --- Scales and zero points ------------------------------------------------------------------------------------------

using QuantizeParser = OperationParser<op::quantize>;

void read_zero_point(QuantizeParser& parser, const char* parameter, quantization_scheme scheme_with_zero_point) {
  if (!parser.qef_op.IsParameterSet(parameter)) return;
  parser.read_input("zero_point", parameter);
  parser->scheme = scheme_with_zero_point;
}

void read_quantize(QuantizeParser& parser) {
  const Tensor& in = parser.read_input("input", "input");
  parser.read_input("scale", "scale");
  read_zero_point(parser, "zero_point", quantization_scheme::asymmetric_integer_zero_point);
  if (parser.find_constant_value("axis")) {
    const auto axis = static_cast<size_t>(parser.read_axis("axis", in.rank(), 0));
    if (axis >= in.rank()) parser.fail("axis is out of range");
    for (size_t k = 0; k < in.rank(); ++k)
      parser->block_sizes.push_back(k == axis ? 1 : static_cast<uint32_t>(std::max(in.shape[k], int64_t{0})));
  }
  parser.create_output("output");
}

// Reads data with blockwise scales. The block size along each dimension is the size of the data divided by the size of
// the scales.
void read_blockwise_scales(QuantizeParser& parser) {
  const Tensor &data = parser.read_input("input", "data"), &scale = parser.read_input("scale", "scale");
  read_zero_point(parser, "offset", quantization_scheme::asymmetric_scale_outside);
  const Tensor* const offset = parser->find_input("zero_point");
  const auto check_rank = [&](const char* name, const Tensor& other) {
    if (other.rank() != data.rank())
      parser.fail("input (rank " + std::to_string(data.rank()) + ") and " + name + " (rank " +
                  std::to_string(other.rank()) + ") arguments must have same rank");
  };
  check_rank("scale", scale);
  if (offset) check_rank("zero_point", *offset);
  for (size_t k = 0; k < data.rank(); ++k) {
    const std::string index_text = "->size[" + std::to_string(k) + "] = ";
    const auto describe_size = [&](const char* name, const Tensor& tensor) {
      return name + index_text + std::to_string(tensor.shape[k]);
    };
    if (scale.shape[k] <= 0 || data.shape[k] % scale.shape[k] != 0)
      parser.fail(describe_size("input", data) + " is not an exact multiple of " + describe_size("scale", scale));
    if (offset && offset->shape[k] != scale.shape[k])
      parser.fail(describe_size("scale", scale) + " is not the same as " + describe_size("offset", *offset));
    parser->block_sizes.push_back(static_cast<uint32_t>(std::max(data.shape[k], int64_t{0}) / scale.shape[k]));
  }
  parser.create_output("output");
}

// --- Values packed in bytes ------------------------------------------------------------------------------------------

void read_bit_width(QuantizeParser& parser) {
  const int32_t bit_width = parser.read_constant<int32_t>("bits", 0);
  if (bit_width < 1 || bit_width > 8) parser.fail("bits is out of range");
  parser->packed_bits = static_cast<uint32_t>(bit_width);
}

// Determines how many elements share a scale. Along the quantization axis, these are `group_size` elements, or all
// elements if the model has no group size. Along other dimensions, each element has its own scale.
void read_group_size(QuantizeParser& parser, const Tensor& input, uint32_t elements_per_byte = 1) {
  const auto axis = static_cast<size_t>(parser.read_axis("axis", input.rank(), -1));
  if (axis >= input.rank()) parser.fail("axis is out of range");
  const int32_t group_size = parser.read_constant<int32_t>("group_size", 0);
  const int64_t axis_length =
      std::max(input.shape[axis], int64_t{0}) * (axis + 1 == input.rank() ? elements_per_byte : 1);
  parser->block_sizes.assign(input.rank(), 1);
  parser->block_sizes[axis] = static_cast<uint32_t>(group_size > 0 ? group_size : axis_length);
}

constexpr NamedCode schemes[] = {
    {"ASYMMETRIC", 1}, {"ASYMMETRIC-PRESERVE-ZERO", 2}, {"SYMMETRIC-FULL", 3}, {"SYMMETRIC-RESTRICTED", 4},
    {"SYMMETRIC-CUSTOM", 5}};

void read_kbit_quantize(QuantizeParser& parser) {
  read_group_size(parser, parser.read_input("input", "x"));
  if (parser.qef_op.IsParameterSet("custom_lut")) parser.read_input("custom_lut", "custom_lut");
  std::string scheme_name = parser.read_constant<std::string>("scheme", "ASYMMETRIC");
  for (char& c : scheme_name) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  const uint32_t scheme = find_code(schemes, scheme_name, 0);
  if (scheme == 0) parser.fail("Unsupported scheme for kbit_quantize", MessageLevel::unsupported);
  parser->scheme = static_cast<quantization_scheme>(scheme);
  parser.create_output("output");
  parser.create_output("scale", 1);
  if (parser->has_zero_point()) parser.create_output("zero_point", 2);
  read_bit_width(parser);
}

void read_kbit_dequantize(QuantizeParser& parser) {
  const Tensor& packed = parser.read_input("input", "x");
  parser.read_input("scale", "scale");
  read_zero_point(parser, "zero_point", quantization_scheme::asymmetric);
  if (parser.qef_op.IsParameterSet("custom_lut")) {
    parser.read_input("custom_lut", "custom_lut");
    parser->scheme = quantization_scheme::symmetric_lut;
  }
  read_bit_width(parser);
  read_group_size(parser, packed, 8 / parser->packed_bits);
  parser.create_output("output");
}

// --- Palettes and sparse weights -------------------------------------------------------------------------------------

using DepalettizeParser = OperationParser<op::block_depalettize>;

// Determines how many indices share a lookup table along each dimension.
void read_lut_block_sizes(DepalettizeParser& parser, const Tensor& indices, const Tensor& table) {
  if (table.rank() != indices.rank() + 2)
    parser.fail("rank of lut (rank=" + std::to_string(table.rank()) +
                ") must be exactly 2 greater than that of indices (rank=" + std::to_string(indices.rank()) + ")");
  for (size_t k = 0; k < indices.rank(); ++k) {
    const int64_t index_count = indices.shape[k], table_count = table.shape[k];
    if (table_count <= 0 || index_count % table_count != 0)
      parser.fail("indices->shape[" + std::to_string(k) + "] = " + std::to_string(index_count) +
                  " is not an exact multiple of lut->shape[" + std::to_string(k) +
                  "] = " + std::to_string(table_count));
    parser->block_sizes.push_back(static_cast<uint64_t>(index_count / table_count));
  }
}

// Handles lookup tables with vectors as entries if the vectors lie along an axis other than the last one. The operation
// can only write vectors along the last dimension, so its result is reshaped and permuted.
void permute_vectors_to_axis(DepalettizeParser& parser, const Tensor& indices, int64_t vector_length) {
  const int64_t last_axis = static_cast<int64_t>(indices.rank()) - 1, axis = parser->vector_axis;
  Tensor* const result = parser.add_output("output", 0);
  const auto make_name = [&](const char* prefix) { return prefix + std::string(result->name()) + ")"; };
  const auto insert_vector_size = [&](int64_t position) {
    std::vector<int64_t> sizes = indices.shape;
    sizes.insert(sizes.begin() + position, vector_length);
    return sizes;
  };
  std::vector<int64_t> depalettized_sizes = indices.shape, permutation(indices.rank());
  depalettized_sizes.back() *= vector_length;
  std::iota(permutation.begin(), permutation.end(), 0);
  permutation.insert(permutation.begin() + axis + 1, last_axis + 1);
  Tensor* const depalettized =
      add_intermediate_tensor(parser.context, *result, make_name("lva(of:"), depalettized_sizes);
  Tensor* const with_vector_axis =
      add_intermediate_tensor(parser.context, *result, make_name("lva_reshape(of:"), insert_vector_size(last_axis + 1));
  Tensor* const permuted =
      add_intermediate_tensor(parser.context, *result, make_name("lva_permute(of:"), insert_vector_size(axis + 1));
  add_internal_op<op::reshape>(parser.context, *parser.op, "reshape", depalettized, with_vector_axis);
  add_internal_op<op::permute>(parser.context, *parser.op, "permute", with_vector_axis, permuted).perm = permutation;
  add_internal_op<op::reshape>(parser.context, *parser.op, "reshape", permuted, result);
  parser->vector_axis = last_axis;
  parser->set_output("output", depalettized);
}

void read_lut_to_dense(DepalettizeParser& parser) {
  const Tensor &indices = read_argument_or_attribute(parser, "input", "indices"),
               &table = read_argument_or_attribute(parser, "lut", "lut");
  parser->vector_axis = read_optional_axis(parser, "vector_axis", indices.rank());
  if (table.rank() != 1) read_lut_block_sizes(parser, indices, table);
  const int64_t vector_length = table.shape.back(), axis = parser->vector_axis;
  if (table.rank() != 1 && vector_length > 1 && axis >= 0 && axis + 1 < static_cast<int64_t>(indices.rank()))
    permute_vectors_to_axis(parser, indices, vector_length);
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
