// Operators between floats and numbers of fewer bits.
#include "graph/frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/quantization/decoder_op.h"
#include "ops/quantization/quantize_op.h"

namespace velt::graph_compiler {
namespace {

using op::decoder;

// Older models give these operands as attributes.
template <class Op> Tensor& read_operand(Reading<Op>& reading, const char* name, const char* parameter) {
  if (reading.source.IsParameterSet(parameter)) return reading.input(name, parameter);
  // An attribute has no tensor that reading.input could look up, so this one is bound by hand
  // below.
  Tensor* const tensor = read_tensor_attribute(reading.context, reading.source, parameter);
  if (!tensor) reading.fail("Failed to parse " + std::string(parameter) + " argument");
  reading->set_input(name, tensor);
  return *tensor;
}

std::optional<uint64_t> read_axis(const Reading<decoder>& reading, const char* name, size_t rank) {
  const QEF::IRValue* given = reading.value(name);
  // The parameter wins over the attribute. If both are missing, the result is empty and the
  // decoder gets no axis.
  if (!given) given = reading.source.TryGetAttribute(name);
  if (!given) return {};
  const int64_t axis = scalar_to_int32(*given);
  // A negative axis counts from the end: -1 with rank 4 is 3.
  return static_cast<uint64_t>(axis < 0 ? axis + static_cast<int64_t>(rank) : axis);
}

void read_affine(Reading<decoder>& reading) {
  // The input comes first because a negative axis needs its rank.
  const size_t rank = read_operand(reading, "input", "quantized_data").rank();
  read_operand(reading, "scale", "scale");
  read_operand(reading, "zero_point", "zero_point");
  reading->axis = read_axis(reading, "axis", rank);
  reading.output("output");
}

// --- Scales and zero points ------------------------------------------------------------------------------------------

using quantization = Reading<op::quantize>;

void read_zero_point(quantization& reading, const char* parameter, quantization_scheme with_one) {
  // Without a zero point, the scheme stays as it was.
  if (!reading.source.IsParameterSet(parameter)) return;
  reading.input("zero_point", parameter);
  reading->scheme = with_one;
}

// Serves both quantize and dequantize, and records nothing of the direction.
void read_quantize(quantization& reading) {
  const Tensor& in = reading.input("input", "input");
  reading.input("scale", "scale");
  read_zero_point(reading, "zero_point", quantization_scheme::asymmetric_integer_zero_point);
  // Without an axis, block_sizes stays empty.
  if (reading.value("axis")) {
    const auto axis = static_cast<size_t>(reading.axis("axis", in.rank(), 0));
    // A negative axis would be huge as size_t, so one comparison covers both ends.
    if (axis >= in.rank()) reading.fail("axis is out of range");
    // Each index along the axis has its own scale, which all other dimensions share: {8, 16, 4}
    // with axis 1 gives blocks of {8, 1, 4}. An unknown size is stored as 0.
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
  // The ranks must agree before the loop, which uses the same index for the shapes of all tensors.
  compare_ranks("scale", scale);
  if (offset) compare_ranks("zero_point", *offset);
  for (size_t k = 0; k < data.rank(); ++k) {
    const std::string at = "->size[" + std::to_string(k) + "] = ";
    const auto is = [&](const char* name, const Tensor& tensor) { return name + at + std::to_string(tensor.shape[k]); };
    // The test for sizes of 0 or less comes first, as it keeps the remainder from dividing by 0.
    if (scale.shape[k] <= 0 || data.shape[k] % scale.shape[k] != 0)
      reading.fail(is("input", data) + " is not an exact multiple of " + is("scale", scale));
    if (offset && offset->shape[k] != scale.shape[k])
      reading.fail(is("scale", scale) + " is not the same as " + is("offset", *offset));
    // Data of {64, 128} with scales of {64, 4} gives blocks of {1, 32}.
    reading->block_sizes.push_back(static_cast<uint32_t>(std::max(data.shape[k], int64_t{0}) / scale.shape[k]));
  }
  reading.output("output");
}

// --- Codes in bytes --------------------------------------------------------------------------------------------------

void read_bits(quantization& reading) {
  const int32_t bits = reading.constant<int32_t>("bits", 0);
  // The default of 0 fails here too, so the model must give the bits. read_kbit_dequantize relies
  // on this when it divides by them.
  if (bits < 1 || bits > 8) reading.fail("bits is out of range");
  reading->packed_bits = static_cast<uint32_t>(bits);
}

// Elements of each dimension that share a scale. Without a group size the whole axis is one group.
void read_groups(quantization& reading, const Tensor& in, uint32_t in_each_byte = 1) {
  const auto axis = static_cast<size_t>(reading.axis("axis", in.rank(), -1));
  if (axis >= in.rank()) reading.fail("axis is out of range");
  const int32_t given = reading.constant<int32_t>("group_size", 0);
  // If the input holds packed codes, its last dimension counts bytes, so the size is multiplied by
  // the codes in a byte. For example, 32 bytes of 4-bit codes are a group of 64 elements. A group
  // size from the model is taken as a number of elements and isn't scaled.
  const int64_t size = std::max(in.shape[axis], int64_t{0}) * (axis + 1 == in.rank() ? in_each_byte : 1);
  reading->block_sizes.assign(in.rank(), 1);
  reading->block_sizes[axis] = static_cast<uint32_t>(given > 0 ? given : size);
}

// read_kbit_quantize casts these codes straight to quantization_scheme, so they must match its
// values. 0 must stay free, as it marks a word that isn't in the table.
constexpr named_code schemes[] = {
    {"ASYMMETRIC", 1}, {"ASYMMETRIC-PRESERVE-ZERO", 2}, {"SYMMETRIC-FULL", 3}, {"SYMMETRIC-RESTRICTED", 4},
    {"SYMMETRIC-CUSTOM", 5}};

void read_kbit_quantize(quantization& reading) {
  read_groups(reading, reading.input("input", "x"));
  if (reading.source.IsParameterSet("custom_lut")) reading.input("custom_lut", "custom_lut");
  std::string word = reading.constant<std::string>("scheme", "ASYMMETRIC");
  // The table is in capitals, so "symmetric-full" is found as well. Only ASCII letters change,
  // whatever the locale.
  for (char& c : word) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  const uint32_t scheme = code_of_name(schemes, word, 0);
  if (scheme == 0) reading.fail("Unsupported scheme for kbit_quantize", MessageLevel::unsupported);
  reading->scheme = static_cast<quantization_scheme>(scheme);
  reading.output("output");
  reading.output("scale", 1);
  // has_zero_point() is asked only after the scheme is set. Without a zero point, the operation
  // has just two results.
  if (reading->has_zero_point()) reading.output("zero_point", 2);
  read_bits(reading);
}

// The model names no scheme here, so it follows from the operands that are present. The table is
// read after the zero point, and its scheme wins if both are given.
void read_kbit_dequantize(quantization& reading) {
  const Tensor& codes = reading.input("input", "x");
  reading.input("scale", "scale");
  read_zero_point(reading, "zero_point", quantization_scheme::asymmetric);
  if (reading.source.IsParameterSet("custom_lut")) {
    reading.input("custom_lut", "custom_lut");
    reading->scheme = quantization_scheme::symmetric_lut;
  }
  read_bits(reading);
  // Needs the bits from the line before. The division rounds down, so a byte counts as two codes
  // of 3 bits.
  read_groups(reading, codes, 8 / reading->packed_bits);
  reading.output("output");
}

// --- Palettes and bitmaps --------------------------------------------------------------------------------------------

void read_palette(Reading<decoder>& reading) {
  const size_t rank = read_operand(reading, "input", "indices").rank();
  read_operand(reading, "lut", "lut");
  reading->by = decoder::rule::looked_up;
  // The axis is counted in the dimensions of the indices, and stays empty if the model gives none.
  reading->axis = read_axis(reading, "vector_axis", rank);
  reading.output("output");
}

void read_bitmap(Reading<decoder>& reading) {
  read_operand(reading, "input", "nonzero_data");
  read_operand(reading, "mask", "mask");
  // The rule tells the decoder how to combine its operands. read_affine sets none and so keeps the
  // decoder's initial rule.
  reading->by = decoder::rule::scattered;
  reading.output("output");
}

// Reads no target type, since the output tensor has its own data type.
void read_cast(Reading<op::copy>& reading) {
  read_operand(reading, "input", "source_val");
  reading.output("output");
}

}  // namespace

ReaderRows quantization_readers() {
  return {{"dequantize", reads<op::quantize>(read_quantize)},
          {"quantize", reads<op::quantize>(read_quantize)},
          {"constexpr_affine_dequantize", reads<decoder>(read_affine)},
          {"constexpr_blockwise_shift_scale", reads<op::quantize>(read_blocks)},
          {"constexpr_cast", reads<op::copy>(read_cast)},
          {"constexpr_lut_to_dense", reads<decoder>(read_palette)},
          {"constexpr_sparse_to_dense", reads<decoder>(read_bitmap)},
          {"kbit_dequantize", reads<op::quantize>(read_kbit_dequantize)},
          {"kbit_quantize", reads<op::quantize>(read_kbit_quantize)}};
}

}  // namespace velt::graph_compiler
