/*
 * Implements the graph operations that turn 8-bit affine quantized data into fp16 or fp32. An
 * operation either becomes a constant, whose generator gets the sources of the data, the scale and
 * the zero point, or is emitted as a kernel call with its parameters. The methods that repack or
 * transpose weights don't touch the elements: they build a new constant with a generator, adapt
 * the output tensor to it, and then replace the operation's input. State such as `axis` and
 * `convolution_format` must therefore be final before `generate_ir` reads it.
 */
#include "ops/quantization/affine_dequantize_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/static_copy.h"
#include "ops/one_thread.h"
#include "ops/quantization/quantize_op.h"

namespace velt::graph_compiler::op {
// Returns the message for the first type that doesn't fit, or null if all fit. A zero point must
// have the type of the data or be floating-point: int8 data with an fp16 zero point passes, but
// uint8 data with an int8 zero point doesn't.
const char* find_affine_type_error(VELTDataType output, VELTDataType data, VELTDataType zero_point) {
  if (output != VELTDataTypeFloat16 && output != VELTDataTypeFloat32)
    return "Unsupported output data type, only {fp32, fp16} supported";
  if (!is_8_bit_integer(data)) return "Unsupported input data type, only {int8, uint8} supported";
  // Zero points are floating-point if the model uses half precision.
  if (zero_point != data && !is_floating(zero_point))
    return "Unsupported zero point data type, only {float, uint8} supported with uint8 input";
  return nullptr;
}

// Only attaches the generator and its inputs. Their order is data, scale, zero point, while the
// kernel call in `add_affine_call` has the zero point before the scale, so the two lists can't be
// exchanged.
void set_dequantization_generator(TensorConstant& constant, const affine_weights& weights, uint64_t axis) {
  auto parameters = std::make_shared<dequantization_parameters>();
  parameters->blocks = per_channel_blocks(axis);
  constant.set_generator(generate_dequantized,
                         {weights.quantized_data.source, weights.scale.source, weights.zero_point.source}, parameters);
}

// Carries over the kind, the location and `axis`. This method doesn't connect any tensors to the
// copy.
std::unique_ptr<Operation> affine_dequantize::clone_decompression() const {
  auto copy = make_internal_op<affine_dequantize>(kind, location);
  copy->axis = axis;
  return copy;
}

std::string affine_dequantize::to_string() const {
  return std::string(output("output")->name()) + " = affine_dequantize(" +
         std::string(input("quantized_data")->name()) + ")";
}

int affine_dequantize::validate() {
  const Tensor& out = *output("output");
  // The shape is tested before the types, so an output with a dynamic shape gets this message even
  // if its type is wrong too.
  if (out.has_dynamic_shape())
    return reject(*this, error, "affine_dequantize should output a const Tensor with known shape");
  const char* const type_error =
      find_affine_type_error(out.data_type, input("quantized_data")->data_type, input("zero_point")->data_type);
  if (type_error) return reject(*this, error, type_error);
  return 0;
}

// All three inputs must be constants, because the casts below are unchecked. The new constant is
// made from the output tensor, and `fold_to_constant` receives it with its generator already set.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> affine_dequantize::constexpr_replace_op() const {
  auto constant = std::make_unique<TensorConstant>(*output("output"));
  const auto get_constant_operand = [&](const char* name) -> const TensorConstant& {
    return static_cast<const TensorConstant&>(*input(name));
  };
  const affine_weights weights = {.quantized_data = get_constant_operand("quantized_data"),
                                  .scale = get_constant_operand("scale"),
                                  .zero_point = get_constant_operand("zero_point")};
  set_dequantization_generator(*constant, weights, axis);
  return fold_to_constant(*this, std::move(constant));
}

// Shared by both operations, whose kernels take the same tensors but different parameter
// structures, hence the template.
template <class Params>
static int add_affine_call(IR::gen::Builder& builder, const Operation& op, const TensorMap& ir_tensors, uint32_t kernel,
                           const Params& params) {
  IR::gen::Operation call =
      make_kernel_call(op, ir_tensors, kernel, {"output"}, {"quantized_data", "zero_point", "scale"});
  set_kernel_params(call, op, params);
  builder.add_operation(std::move(call));
  return 0;
}

int affine_dequantize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // Only a scalar counts as one scale. A scale of shape {1} has rank 1, so the flag is false for
  // it.
  const bool has_one_scale = input("scale")->rank() == 0;
  const affine_dequantize_params params = {.has_one_scale = has_one_scale, .axis = static_cast<int64_t>(axis)};
  return add_affine_call(builder, *this, ir_tensors, KERNEL_AFFINE_DEQUANTIZE, params);
}

int affine_dequantize_weights_repack::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // `convolution_format` is 0 unless `repack_for_convolution` has set it, so 0 selects the kernel
  // for matrix multiplication.
  const bool is_for_convolution = convolution_format != 0;
  const uint32_t kernel =
      is_for_convolution ? KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK : KERNEL_AFFINE_DEQUANTIZE_MATMUL_REPACK;
  const affine_dequantize_repack_params params = {
      .axis = axis, .unused = 0, .repack_format = convolution_format, .padding = 0};
  return add_affine_call(builder, *this, ir_tensors, kernel, params);
}

// Replaces the constant weights by weights that are repacked for a convolution. These have `channels` output channels,
// of which some may be padding.
//
// `generate` computes the repacked weights, with the parameters in `record`, when the compiler writes the graph. Their
// elements are in the order of `format`, which no shape describes, so the output is a vector.
void affine_dequantize_weights_repack::repack_for_convolution(uint32_t format, int64_t channels, VELTDataType type,
                                                              GenerateDataFunction generate,
                                                              std::shared_ptr<const GeneratorParams> record) {
  // Must not be 0, or `generate_ir` would choose the matrix multiplication kernel for weights in a
  // convolution's order.
  convolution_format = format;
  const auto& data = static_cast<const TensorConstant&>(*input("quantized_data"));
  // Starts as a copy of the original constant, then gets its own name, shape and generator. The
  // generator's input is still the original source.
  auto constant = std::make_unique<TensorConstant>(data);
  constant->set_name("affine_dequantize_input_repacked_for_conv(" + std::string(data.name()) + ")");
  size_list shape = data.shape;
  // Counts the padding channels too. For example, weights of shape {30, 8, 3, 3} with 32 channels
  // become {32, 8, 3, 3}, and the output below becomes a vector of 32 * 8 * 3 * 3 = 2304 elements.
  shape[0] = channels;
  constant->set_shape(std::move(shape));
  constant->set_generator(generate, {data.source}, std::move(record));

  Tensor& out = *output("output");
  out.set_name("affine_dequantize_output_repacked_for_conv(" + std::string(out.name()) + ")");
  // The element count has to be read here, before `constant` is moved to the owner below.
  out.set_shape({static_cast<int64_t>(constant->num_elements())});
  out.data_type = type;
  set_input("quantized_data", owner->add_tensor(std::move(constant)));
}

// Tells whether the weights are an int8 matrix with fp16 scales and int8 zero points along its
// rows, such as data {48, 128} with two vectors of 48. Only ranks are tested, not the lengths of
// the vectors. After `transpose_quantized_data` has changed `axis` from 0 to 1, the result is
// false.
bool affine_dequantize::has_scaled_int8_rows() const {
  const Tensor &data = *input("quantized_data"), &zero_point = *input("zero_point"), &scale = *input("scale");
  const bool has_scaled_rows = axis == 0 && data.rank() == 2 && zero_point.rank() == 1 && scale.rank() == 1;
  const bool has_int8_weights = data.data_type == VELTDataTypeInt8 && zero_point.data_type == VELTDataTypeInt8;
  return has_scaled_rows && has_int8_weights && scale.data_type == VELTDataTypeFloat16;
}

// Replaces the constant matrix "quantized_data" by its transpose, and adapts `axis`, the dimension that has its own
// scales, and the shape of the output.
//
// The transposed constant has no data yet. It is copied from the original one when the compiler writes the graph.
void affine_dequantize::transpose_quantized_data() {
  // Keeps just the first two dimensions, so both the data and the output must be matrices.
  const auto swap_dimensions = [](const size_list& shape) { return size_list{shape[1], shape[0]}; };
  const auto& data = static_cast<const TensorConstant&>(*input("quantized_data"));
  auto constant = std::make_unique<TensorConstant>(data);
  constant->set_name("internal_transposed(" + std::string(data.name()) + ")");
  constant->set_shape(swap_dimensions(data.shape));
  // The new shape must be set before this, since the copy is planned between views of equal shape.
  // With data {48, 128}, the constant and the transposed view of the data are both {128, 48}.
  const auto transposing_copy = plan_static_copy(view_of(*constant), transposed(view_of(data)));
  set_copy_generator(*constant, {{.source = &data, .nest = transposing_copy}});

  Tensor& out = *output("output");
  out.set_name("internal_transposed(" + std::string(out.name()) + ")");
  out.set_shape(swap_dimensions(out.shape));
  // The scales and zero points stay unchanged: each still belongs to the same elements, which now
  // lie along the other dimension.
  axis = axis == 0 ? 1 : 0;
  set_input("quantized_data", owner->add_tensor(std::move(constant)));
}

}  // namespace velt::graph_compiler::op
