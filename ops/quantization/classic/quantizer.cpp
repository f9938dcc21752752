#include "ops/quantization/classic/quantizer.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/loop_nest.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/quantization_kernels.h"
#include "kernels/quantization/scaling.h"

#include <algorithm>
#include <array>
#include <bit>

namespace velt {
namespace {

// Maximum number of elements in a chunk, which `for_each_scaled_chunk` guarantees if `is_per_element` is set.
constexpr size_t chunk_size = 1024;

using quantized_value_types = type_list<int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t>;
using unquantized_value_types = type_list<float, half, bf16, int32_t>;
using scale_types = type_list<float, half, bf16, int8_t, int16_t, int32_t, uint8_t, uint16_t, uint32_t>;
template <class Types> constexpr bool includes_type(Types, VELTDataType type) {
  return Types::index_of(type) < Types::size;
}

// --- Checks ----------------------------------------------------------------------------------------------------------

constexpr const char* supported_types_message =
    "VELT Quantization: %s function supported for the following %s descriptor data types: %s";

bool check_quantized_type(const char* function, const char* side, VELTDataType type) {
  if (includes_type(quantized_value_types{}, type)) return true;
  return log_error(supported_types_message, function, side,
                   "VELTDataTypeInt8, VELTDataTypeUInt8, VELTDataTypeInt16, VELTDataTypeUInt16, "
                   "VELTDataTypeInt32, VELTDataTypeUInt32");
}

bool check_unquantized_type(const char* function, const char* side, VELTDataType type) {
  if (includes_type(unquantized_value_types{}, type)) return true;
  return log_error(supported_types_message, function, side,
                   "VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeInt32");
}

bool check_types(const quantization_layer_parameters& layer) {
  const VELTDataType input = layer.i_desc.data_type, output = layer.o_desc.data_type;
  if (layer.function == VELTQuantize)
    return check_unquantized_type("VELTQuantize", "input", input) &&
           check_quantized_type("VELTQuantize", "output", output);
  return check_quantized_type("VELTDeQuantize", "input", input) &&
         check_unquantized_type("VELTDeQuantize", "output", output);
}

bool has_unsupported_layout(VELTDataLayout layout) {
  if (layout == VELTDataLayout8DLastMajor) return true;
  const size_t rank = layout >> 16;
  return is_first_major_layout(layout) && rank >= 1 && rank <= max_rank;
}

bool make_checked_view(const VELTNDArrayDescriptor& descriptor, const char* name, bool requires_data,
                       view& checked_view) {
  if (ndarray_to_canonical(descriptor, checked_view) != 0)
    return log_error("VELT Quantization: %s descriptor error", name);
  if (requires_data && !descriptor.data) return log_error("VELT Quantization: %s descriptor data is NULL", name);
  return true;
}

// Checks `axis_mask`, which may contain at most one axis. Sets `axis` to the dimension that has its own scales. Leaves
// `axis` unchanged if there is a single scale.
bool find_scaled_axis(const quantization_layer_parameters& layer, size_t rank, size_t& axis) {
  if (std::popcount(layer.axis_mask) > 1)
    return log_error("VELT Quantization: invalid axis_mask, number of mask set bits must be lower or equal to 1");
  const uint32_t layout_axis_mask = swap_matrix_axis_bits(layer.i_desc.layout, layer.axis_mask);
  const uint32_t batch_axis_mask = 1u << rank;
  if (layout_axis_mask > batch_axis_mask)
    return log_error("VELT Quantization: axis_mask bits are set beyond batch dimension");
  const bool has_scales = layer.scale.data || layer.bias.data;
  if (layout_axis_mask != 0 && has_scales) axis = static_cast<size_t>(std::countr_zero(layout_axis_mask));
  return true;
}

bool check_vector_layout(const VELTNDArrayDescriptor& vector, const char* name) {
  if (!vector.data || vector.layout == VELTDataLayoutVector) return true;
  return log_error("VELT Quantization Filter: %s layout must be VELTDataLayoutVector", name);
}

bool check_vector_size(const VELTNDArrayDescriptor& vector, const char* name, size_t expected_size) {
  if (!vector.data || vector.size[0] == expected_size) return true;
  return log_error("VELT Quantization: %s vector size does not match axis mask, %s size[0]=%zu, expected %zu", name,
                   name, size_t{vector.size[0]}, expected_size);
}

constexpr size_t no_axis = max_rank + 1;

struct quantization_operands {
  view in, out;
  size_t axis = no_axis;                             // the dimension that has its own scales
};

// Checks the layer, except for the sizes and types of scales and biases, and reads its operands. Returns false after
// logging an error.
bool read_checked_operands(const quantization_layer_parameters& layer, bool requires_data,
                           quantization_operands& operands) {
  const VELTNDArrayDescriptor &input = layer.i_desc, &output = layer.o_desc;
  if (input.layout != output.layout)
    return log_error("VELT Quantization: input layout and output layout must match");
  if (has_unsupported_layout(input.layout)) return log_error("VELT Quantization: unsupported input/output layouts");
  if (!make_checked_view(input, "input", requires_data, operands.in)) return false;
  if (!make_checked_view(output, "output", requires_data, operands.out)) return false;
  if (layer.function > VELTDeQuantize) return log_error("VELT Quantization: invalid quantizer function");
  if (!check_types(layer) || !find_scaled_axis(layer, operands.in.rank, operands.axis)) return false;
  if (!have_same_sizes(operands.in, operands.out))
    return log_error("VELT Quantization: Error shape of input tensor and output tensor must match");
  return check_vector_layout(layer.scale, "scale") && check_vector_layout(layer.bias, "bias");
}

// --- Conversion ------------------------------------------------------------------------------------------------------

// Applies scales and biases in fp32, for all combinations of types. Conversions from floating-point to 8-bit types have
// faster kernels.
class scaling_converter {
  static constexpr bool is_32_bit_integer(VELTDataType type) {
    return type == VELTDataTypeInt32 || type == VELTDataTypeUInt32;
  }

 public:
  explicit scaling_converter(const quantization_layer_parameters& layer)
      : is_quantizing_(layer.function == VELTQuantize), input_type_(layer.i_desc.data_type),
        output_type_(layer.o_desc.data_type),
        converts_32_bit_integers_(is_32_bit_integer(input_type_) && is_32_bit_integer(output_type_)),
        to_fp32_(input_type_, VELTDataTypeFloat32) {}

  // Converts up to `chunk_size` elements. `scales` has a scale and a bias for each element.
  void operator()(void* out, const void* in, size_t n, const block_scales& scales) const {
    float values[chunk_size];
    to_fp32_.convert(n, in, values);
    if (is_quantizing_) {
      for (size_t i = 0; i < n; ++i) values[i] = values[i] * scales.scales[i] + scales.zero_points[i];
    } else {
      for (size_t i = 0; i < n; ++i) values[i] = (values[i] - scales.zero_points[i]) / scales.scales[i];
    }
    if (!converts_32_bit_integers_) return round_to_output_type(values, n, out);
    // fp32 can't represent all 32-bit integers. Those without a scale and a bias are copied from the input instead.
    int32_t rounded_results[chunk_size];
    round_to_output_type(values, n, rounded_results);
    copy_unscaled_integers(static_cast<int32_t*>(out), static_cast<const int32_t*>(in), rounded_results, n,
                           scales.scales, scales.zero_points);
  }

 private:
  void round_to_output_type(const float* values, size_t n, void* out) const {
    constexpr quantization unscaled;
    convert_values(n, VELTDataTypeFloat32, values, unscaled, output_type_, out, unscaled);
  }

  // Corrects conversions between 32-bit integers, because fp32 can't represent all of them. With a scale of 1 and a
  // bias of 0, the integers are copied. They saturate if the output type can't represent them, because only one of the
  // types is signed.
  void copy_unscaled_integers(int32_t* out, const int32_t* in, const int32_t* rounded_results, size_t n,
                              const float* scale, const float* bias) const {
    // Integers that only one of the types can represent are negative if their bits are read as int32.
    const bool have_same_range = input_type_ == output_type_;
    const int32_t min_value = have_same_range ? std::numeric_limits<int32_t>::min() : 0;
    const int32_t saturated_result = output_type_ == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : 0;
    for (size_t i = 0; i < n; ++i) {
      const int32_t integer = in[i] < min_value ? saturated_result : in[i];
      // The compiler only vectorizes the loop if the conditions are separate, and if all loads are unconditional.
      const int32_t rounded_result = rounded_results[i];
      const int32_t result_without_bias = scale[i] == 1 ? integer : rounded_result;
      out[i] = bias[i] == 0 ? result_without_bias : rounded_result;
    }
  }

  const bool is_quantizing_;
  const VELTDataType input_type_, output_type_;
  const bool converts_32_bit_integers_;
  const element_conversion to_fp32_;
};

// Returns a view of the scales or biases. Without data, it has a single element with the default value.
view make_scale_view(const VELTNDArrayDescriptor& vector, const float& default_value) {
  view scales;
  scales.rank = 1;
  scales.stride[0] = 1;
  if (vector.data) {
    scales.size[0] = vector.size[0];
    scales.data = vector.data;
    scales.data_type = vector.data_type;
  } else {
    scales.size[0] = 1;
    scales.data = const_cast<float*>(&default_value);
    scales.data_type = VELTDataTypeFloat32;
  }
  return scales;
}

// A distance for each dimension of a tensor. Loops are sorted by it: the dimension with the largest one is outermost.
using loop_distances = std::array<uint64_t, max_rank + 1>;

// Returns the length of the innermost loop over both tensors, after merging loops where both tensors allow it.
size_t innermost_loop_length(const view& in, const view& out, const loop_distances& distances) {
  loop_nest<3> nest;
  for (size_t k = 0; k < in.rank; ++k) {
    const auto distance = static_cast<ptrdiff_t>(distances[k]);
    if (in.size[k] != 1) nest.add_dimension(in.size[k], {distance, in.stride[k], out.stride[k]});
  }
  sort_by_output_stride(nest);                           // operand 0 has the distances
  merge_dimensions(nest);
  return nest.rank == 0 ? 1 : nest.size[0];
}

// Chooses the order of the loops for tensors that may have different orders, as when interleaved channels become
// planes. Dimensions whose elements are far apart in both tensors come first, so that the inner loops stay in the
// cache. If this makes the innermost loop short, chooses the order of the input or the output instead.
loop_distances choose_loop_order(const view& in, const view& out) {
  constexpr size_t min_loop_length = 32;                 // measured
  loop_distances in_strides, out_strides, total_bytes;
  std::copy_n(in.stride, in.rank, in_strides.begin());
  if (std::equal(in.stride, in.stride + in.rank, out.stride)) return in_strides;
  std::copy_n(out.stride, out.rank, out_strides.begin());
  const size_t in_bytes = element_bytes(in.data_type), out_bytes = element_bytes(out.data_type);
  for (size_t k = 0; k < in.rank; ++k) total_bytes[k] = in_strides[k] * in_bytes + out_strides[k] * out_bytes;
  if (innermost_loop_length(in, out, total_bytes) >= min_loop_length) return total_bytes;
  const bool has_longer_input_loop =
      innermost_loop_length(in, out, in_strides) > innermost_loop_length(in, out, out_strides);
  return has_longer_input_loop ? in_strides : out_strides;
}

// Quantizes or dequantizes a tensor with the scales and biases of the layer. Each index along dimension `operands.axis`
// has its own scale and bias, or a single pair applies to all elements. There are kernels for quantizing floats to 8
// bits. `scaling_converter` supports all other types.
void quantize_tensor(const quantization_layer_parameters& layer, const quantization_operands& operands) {
  const view &in = operands.in, &out = operands.out;
  // Sort the dimensions: `for_each_scaled_chunk` needs the outermost one first.
  size_t ascending_axes[max_rank + 1];
  argsort_ascending_small(in.rank, ascending_axes, choose_loop_order(in, out).data());
  view sorted_out = out, sorted_in = in;
  block_sizes blocks{};
  for (size_t i = 0; i < in.rank; ++i) {
    const size_t k = ascending_axes[in.rank - 1 - i];
    sorted_in.size[i] = in.size[k];
    sorted_in.stride[i] = in.stride[k];
    sorted_out.size[i] = out.size[k];
    sorted_out.stride[i] = out.stride[k];
    if (k == operands.axis) blocks[i] = 1;           // each index along this dimension has its own scale
  }

  static constexpr float default_scale = 1, default_bias = 0;
  const view scale = make_scale_view(layer.scale, default_scale), bias = make_scale_view(layer.bias, default_bias);
  const size_t input_type = dequantized_types::index_of(in.data_type);
  const size_t output_type = byte_types::index_of(out.data_type);
  const bool has_kernel = input_type < dequantized_types::size && output_type < byte_types::size;
  chunk_function convert_chunk;
  if (has_kernel) convert_chunk = select_kernels_for_cpu(code_kernel_table).quantize[output_type][input_type];
  else convert_chunk = scaling_converter(layer);
  for_each_scaled_chunk({.out = sorted_out, .in = sorted_in, .scale = scale, .zero_point = bias, .block_shape = blocks,
                         .is_per_element = !has_kernel},         // `scaling_converter` needs a scale for each element
                        convert_chunk);
}

}  // namespace

// Applies the layer to a batch of `batch_size` tensors. The strides are the distances between these tensors, in
// elements. If `validate_only` is set, only checks the layer, which then needs no data. Returns 0, or -1 after logging
// an error.
int quantization_filter_apply(const quantization_layer_parameters* layer, size_t batch_size, size_t input_stride,
                              size_t output_stride, bool validate_only) {
  if (!layer) return report_failure_with_errno("VELT Quantization Filter: layer_params is NULL");
  if (batch_size == 0) return 0;
  quantization_operands operands;
  const bool requires_data = !validate_only;
  if (!read_checked_operands(*layer, requires_data, operands)) return -1;
  if (validate_only || element_count(operands.in) == 0) return 0;

  operands.in = add_batch_dimension(operands.in, batch_size, input_stride);
  operands.out = add_batch_dimension(operands.out, batch_size, output_stride);
  const size_t expected_scale_count = operands.axis == no_axis ? 1 : operands.in.size[operands.axis];
  if (!check_vector_size(layer->bias, "bias", expected_scale_count)) return -1;
  if (!check_vector_size(layer->scale, "scale", expected_scale_count)) return -1;
  for (const VELTNDArrayDescriptor* vector : {&layer->bias, &layer->scale}) {
    if (vector->data && !includes_type(scale_types{}, vector->data_type))
      return report_failure_with_errno("VELT Quantization: unsupported data type");
  }
  quantize_tensor(*layer, operands);
  return 0;
}

details_text quantization_summary(const quantization_layer_parameters& layer) {
  details_text summary("%s%s", describe_tensor("-I", layer.i_desc).c_str(),
                       describe_tensor("-O", layer.o_desc).c_str());
  if (layer.scale.data) summary.append(" -scale -SD %s", element_name(layer.scale.data_type).data());
  if (layer.bias.data) summary.append(" -bias  -BD %s", element_name(layer.bias.data_type).data());
  if (layer.axis_mask == 0) summary.append(" -axis 255 ");
  else summary.append(" -axis %d", std::min(std::countr_zero(layer.axis_mask), 8));
  summary.append(layer.function == VELTQuantize ? " -quantize " : " -dequantize ");
  return summary;
}

}  // namespace velt
