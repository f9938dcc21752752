// Operators between floats and numbers of fewer bits.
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

// Older models give these operands as attributes.
template <class Op> Tensor& read_operand(Reading<Op>& reading, const char* name, const char* parameter) {
  if (reading.source.IsParameterSet(parameter)) return reading.input(name, parameter);
  Tensor* const tensor = read_tensor_attribute(reading.context, reading.source, parameter);
  if (!tensor) reading.fail("Failed to parse " + std::string(parameter) + " argument");
  reading->set_input(name, tensor);
  return *tensor;
}

// An axis that may be an attribute; -1 without one.
template <class Op> int64_t read_axis(const Reading<Op>& reading, const char* name, size_t rank) {
  const QEF::IRValue* given = reading.value(name);
  if (!given) given = reading.source.TryGetAttribute(name);
  if (!given) return -1;
  const int64_t axis = scalar_to_int32(*given);
  return axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
}

// A constant, or an operation where the graph is to be small.
int parse_affine(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::affine_dequantize> reading(context, source, names);
    const Tensor& data = read_operand(reading, "quantized_data", "quantized_data");
    const Tensor& scale = read_operand(reading, "scale", "scale");
    const Tensor& zero = read_operand(reading, "zero_point", "zero_point");
    reading->axis = static_cast<uint64_t>(read_axis(reading, "axis", data.rank()));
    const Tensor& out = reading.output("output");
    if (context.get_options().wants_small_graph() && element_bits(data.data_type) == 8)
      return reading.finish();
    if (const char* complaint = op::complaint_about(out.data_type, data.data_type, zero.data_type))
      reading.fail(complaint);
    auto constant = std::make_unique<TensorConstant>(out);
    constant->attribute_strings = read_string_set_attribute(source);
    const auto as_constant = [](const Tensor& tensor) -> const TensorConstant& {
      return static_cast<const TensorConstant&>(tensor);
    };
    op::set_dequantized(*constant, {as_constant(data), as_constant(scale), as_constant(zero)}, reading->axis);
    context.add_tensor(std::move(constant));
    return 0;
  });
}

// --- Scales and zero points ------------------------------------------------------------------------------------------

using quantization = Reading<op::quantize>;

void read_zero_point(quantization& reading, const char* parameter, quantization_scheme with_one) {
  if (!reading.source.IsParameterSet(parameter)) return;
  reading.input("zero_point", parameter);
  reading->scheme = with_one;
}

void read_quantize(quantization& reading) {
  const Tensor& in = reading.input("input", "input");
  reading.input("scale", "scale");
  read_zero_point(reading, "zero_point", quantization_scheme::asymmetric_integer_zero_point);
  if (reading.value("axis")) {
    const auto axis = static_cast<size_t>(reading.axis("axis", in.rank(), 0));
    if (axis >= in.rank()) reading.fail("axis is out of range");
    for (size_t k = 0; k < in.rank(); ++k)
      reading->block_sizes.push_back(k == axis ? 1 : static_cast<uint32_t>(std::max(in.shape[k], int64_t{0})));
  }
  reading.output("output");
}

// Elements that share a scale, from the sizes of both.
void read_blocks(quantization& reading) {
  const Tensor &data = reading.input("input", "data"), &scale = reading.input("scale", "scale");
  read_zero_point(reading, "offset", quantization_scheme::asymmetric_scale_outside);
  const Tensor* const offset = reading->find_input("zero_point");
  const auto compare_ranks = [&](const char* name, const Tensor& other) {
    if (other.rank() != data.rank())
      reading.fail("input (rank " + std::to_string(data.rank()) + ") and " + name + " (rank " +
                   std::to_string(other.rank()) + ") arguments must have same rank");
  };
  compare_ranks("scale", scale);
  if (offset) compare_ranks("zero_point", *offset);
  for (size_t k = 0; k < data.rank(); ++k) {
    const std::string at = "->size[" + std::to_string(k) + "] = ";
    const auto is = [&](const char* name, const Tensor& tensor) { return name + at + std::to_string(tensor.shape[k]); };
    if (scale.shape[k] <= 0 || data.shape[k] % scale.shape[k] != 0)
      reading.fail(is("input", data) + " is not an exact multiple of " + is("scale", scale));
    if (offset && offset->shape[k] != scale.shape[k])
      reading.fail(is("scale", scale) + " is not the same as " + is("offset", *offset));
    reading->block_sizes.push_back(static_cast<uint32_t>(std::max(data.shape[k], int64_t{0}) / scale.shape[k]));
  }
  reading.output("output");
}

// --- Codes in bytes --------------------------------------------------------------------------------------------------

void read_bits(quantization& reading) {
  const int32_t bits = reading.constant<int32_t>("bits", 0);
  if (bits < 1 || bits > 8) reading.fail("bits is out of range");
  reading->packed_bits = static_cast<uint32_t>(bits);
}

// Elements of each dimension that share a scale. Without a group size the whole axis is one group.
void read_groups(quantization& reading, const Tensor& in, uint32_t in_each_byte = 1) {
  const auto axis = static_cast<size_t>(reading.axis("axis", in.rank(), -1));
  if (axis >= in.rank()) reading.fail("axis is out of range");
  const int32_t given = reading.constant<int32_t>("group_size", 0);
  const int64_t size = std::max(in.shape[axis], int64_t{0}) * (axis + 1 == in.rank() ? in_each_byte : 1);
  reading->block_sizes.assign(in.rank(), 1);
  reading->block_sizes[axis] = static_cast<uint32_t>(given > 0 ? given : size);
}

constexpr NamedCode schemes[] = {
    {"ASYMMETRIC", 1}, {"ASYMMETRIC-PRESERVE-ZERO", 2}, {"SYMMETRIC-FULL", 3}, {"SYMMETRIC-RESTRICTED", 4},
    {"SYMMETRIC-CUSTOM", 5}};

void read_kbit_quantize(quantization& reading) {
  read_groups(reading, reading.input("input", "x"));
  if (reading.source.IsParameterSet("custom_lut")) reading.input("custom_lut", "custom_lut");
  std::string word = reading.constant<std::string>("scheme", "ASYMMETRIC");
  for (char& c : word) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  const uint32_t scheme = code_of_name(schemes, word, 0);
  if (scheme == 0) reading.fail("Unsupported scheme for kbit_quantize", MessageLevel::unsupported);
  reading->scheme = static_cast<quantization_scheme>(scheme);
  reading.output("output");
  reading.output("scale", 1);
  if (reading->has_zero_point()) reading.output("zero_point", 2);
  read_bits(reading);
}

void read_kbit_dequantize(quantization& reading) {
  const Tensor& codes = reading.input("input", "x");
  reading.input("scale", "scale");
  read_zero_point(reading, "zero_point", quantization_scheme::asymmetric);
  if (reading.source.IsParameterSet("custom_lut")) {
    reading.input("custom_lut", "custom_lut");
    reading->scheme = quantization_scheme::symmetric_lut;
  }
  read_bits(reading);
  read_groups(reading, codes, 8 / reading->packed_bits);
  reading.output("output");
}

// --- Palettes and bitmaps --------------------------------------------------------------------------------------------

using palette = Reading<op::block_depalettize>;

// Indices that share a table, along each dimension.
void read_table_blocks(palette& reading, const Tensor& indices, const Tensor& table) {
  if (table.rank() != indices.rank() + 2)
    reading.fail("rank of lut (rank=" + std::to_string(table.rank()) +
                 ") must be exactly 2 greater than that of indices (rank=" + std::to_string(indices.rank()) + ")");
  for (size_t k = 0; k < indices.rank(); ++k) {
    const int64_t size = indices.shape[k], blocks = table.shape[k];
    if (blocks <= 0 || size % blocks != 0)
      reading.fail("indices->shape[" + std::to_string(k) + "] = " + std::to_string(size) +
                   " is not an exact multiple of lut->shape[" + std::to_string(k) + "] = " + std::to_string(blocks));
    reading->block_sizes.push_back(static_cast<uint64_t>(size / blocks));
  }
}

// The vectors of a table lie along the last dimension first, and are moved to their own then.
void arrange_vectors(palette& reading, const Tensor& indices, int64_t length) {
  const int64_t last = static_cast<int64_t>(indices.rank()) - 1, axis = reading->vector_axis;
  Tensor* const result = reading.output_now("output", 0);
  const auto named = [&](const char* prefix) { return prefix + std::string(result->name()) + ")"; };
  const auto with_vectors = [&](int64_t at) {
    std::vector<int64_t> sizes = indices.shape;
    sizes.insert(sizes.begin() + at, length);
    return sizes;
  };
  std::vector<int64_t> sizes = indices.shape, order(indices.rank());
  sizes.back() *= length;
  std::iota(order.begin(), order.end(), 0);
  order.insert(order.begin() + axis + 1, last + 1);
  Tensor* const rows = add_like(reading.context, *result, named("lva(of:"), sizes);
  Tensor* const apart = add_like(reading.context, *result, named("lva_reshape(of:"), with_vectors(last + 1));
  Tensor* const moved = add_like(reading.context, *result, named("lva_permute(of:"), with_vectors(axis + 1));
  add_between<op::reshape>(reading.context, *reading.op, "reshape", rows, apart);
  add_between<op::permute>(reading.context, *reading.op, "permute", apart, moved).perm = order;
  add_between<op::reshape>(reading.context, *reading.op, "reshape", moved, result);
  reading->vector_axis = last;
  reading->set_output("output", rows);
}

void read_palette(palette& reading) {
  const Tensor &indices = read_operand(reading, "input", "indices"), &table = read_operand(reading, "lut", "lut");
  reading->vector_axis = read_axis(reading, "vector_axis", indices.rank());
  if (table.rank() != 1) read_table_blocks(reading, indices, table);
  const int64_t length = table.shape.back(), axis = reading->vector_axis;
  if (table.rank() != 1 && length > 1 && axis >= 0 && axis + 1 < static_cast<int64_t>(indices.rank()))
    arrange_vectors(reading, indices, length);
  else reading.output("output");
}

void read_bitmap(Reading<op::sparse_to_dense>& reading) {
  read_operand(reading, "nonzero_data", "nonzero_data");
  read_operand(reading, "mask", "mask");
  reading.output("output").attribute_strings.edit().insert("qef_sparse_bitmap");
}

void read_cast(Reading<op::copy>& reading) {
  read_operand(reading, "input", "source_val");
  reading.output("output");
}

}  // namespace

ReaderRows quantization_readers() {
  return {{"dequantize", reads<op::quantize>(read_quantize)},
          {"quantize", reads<op::quantize>(read_quantize)},
          {"constexpr_affine_dequantize", parse_affine},
          {"constexpr_blockwise_shift_scale", reads<op::quantize>(read_blocks)},
          {"constexpr_cast", reads<op::copy>(read_cast)},
          {"constexpr_lut_to_dense", reads<op::block_depalettize>(read_palette)},
          {"constexpr_sparse_to_dense", reads<op::sparse_to_dense>(read_bitmap)},
          {"kbit_dequantize", reads<op::quantize>(read_kbit_dequantize)},
          {"kbit_quantize", reads<op::quantize>(read_kbit_quantize)}};
}

}  // namespace velt::graph_compiler
