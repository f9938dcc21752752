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
  Tensor* const tensor = read_tensor_attribute(reading.context, reading.source, parameter);
  if (!tensor) reading.fail("Failed to parse " + std::string(parameter) + " argument");
  reading->set_input(name, tensor);
  return *tensor;
}

std::optional<uint64_t> read_axis(const Reading<decoder>& reading, const char* name, size_t rank) {
  const QEF::IRValue* given = reading.value(name);
  if (!given) given = reading.source.TryGetAttribute(name);
  if (!given) return {};
  const int64_t axis = scalar_to_int32(*given);
  return static_cast<uint64_t>(axis < 0 ? axis + static_cast<int64_t>(rank) : axis);
}

void read_affine(Reading<decoder>& reading) {
  const size_t rank = read_operand(reading, "input", "quantized_data").rank();
  read_operand(reading, "scale", "scale");
  read_operand(reading, "zero_point", "zero_point");
  reading->axis = read_axis(reading, "axis", rank);
  reading.output("output");
}

void read_blocks(Reading<decoder>& reading) {
  reading.input("input", "data");
  reading.input("scale", "scale");
  if (reading.source.IsParameterSet("offset")) reading.input("zero_point", "offset");
  reading.output("output");
}

void read_palette(Reading<decoder>& reading) {
  const size_t rank = read_operand(reading, "input", "indices").rank();
  read_operand(reading, "lut", "lut");
  reading->by = decoder::rule::looked_up;
  reading->axis = read_axis(reading, "vector_axis", rank);
  reading.output("output");
}

void read_bitmap(Reading<decoder>& reading) {
  read_operand(reading, "input", "nonzero_data");
  read_operand(reading, "mask", "mask");
  reading->by = decoder::rule::scattered;
  reading.output("output");
}

void read_quantize(Reading<op::quantize>& reading) {
  const size_t rank = reading.input("input", "input").rank();
  reading.input("scale", "scale");
  if (reading.source.IsParameterSet("zero_point")) reading.input("zero_point", "zero_point");
  if (reading.value("axis")) reading->axis = static_cast<uint32_t>(reading.axis("axis", rank, 0));
  reading.output("output");
}

void read_cast(Reading<op::copy>& reading) {
  read_operand(reading, "input", "source_val");
  reading.output("output");
}

}  // namespace

ReaderRows quantization_readers() {
  return {{"dequantize", reads<op::quantize>(read_quantize)},
          {"quantize", reads<op::quantize>(read_quantize)},
          {"constexpr_affine_dequantize", reads<decoder>(read_affine)},
          {"constexpr_blockwise_shift_scale", reads<decoder>(read_blocks)},
          {"constexpr_cast", reads<op::copy>(read_cast)},
          {"constexpr_lut_to_dense", reads<decoder>(read_palette)},
          {"constexpr_sparse_to_dense", reads<decoder>(read_bitmap)}};
}

}  // namespace velt::graph_compiler
