#include "ops/quantization/classic/quantizer.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/quantization_kernels.h"
#include "kernels/quantization/scaling.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr size_t chunk_size = 1024;                  // elements converted at a time

using quantized_types = type_list<int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t>;
using unquantized_types = type_list<float, half, bf16, int32_t>;
using scale_types = type_list<float, half, bf16, int8_t, int16_t, int32_t, uint8_t, uint16_t, uint32_t>;
template <class Types> constexpr bool includes_type(Types, VELTDataType type) {
  return Types::index_of(type) < Types::size;
}

// --- Checks ----------------------------------------------------------------------------------------------------------

constexpr const char* supported_types_message =
    "VELT Quantization: %s function supported for the following %s descriptor data types: %s";
constexpr const char *quantized_type_names =
                         "VELTDataTypeInt8, VELTDataTypeUInt8, VELTDataTypeInt16, VELTDataTypeUInt16, "
                         "VELTDataTypeInt32, VELTDataTypeUInt32",
                     *unquantized_type_names =
                         "VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeInt32";

bool has_unsupported_layout(VELTDataLayout layout) {
  const size_t rank = layout >> 16;
  return layout == 0x88000 || ((layout & 0xffff) == 0x8001 && rank >= 1 && rank <= max_rank);
}

bool check_types(const quantization_layer_parameters& layer) {
  const bool is_quantizing = layer.function == VELTQuantize;
  const char* const function = is_quantizing ? "VELTQuantize" : "VELTDeQuantize";
  const auto check_type = [&](const char* side, VELTDataType type, bool is_unquantized) {
    return (is_unquantized ? includes_type(unquantized_types{}, type) : includes_type(quantized_types{}, type)) ||
           log_error(supported_types_message, function, side,
                     is_unquantized ? unquantized_type_names : quantized_type_names);
  };
  return check_type("input", layer.i_desc.data_type, is_quantizing) &&
         check_type("output", layer.o_desc.data_type, !is_quantizing);
}

bool make_checked_view(const VELTNDArrayDescriptor& descriptor, const char* name, bool requires_data,
                       view& checked_view) {
  if (ndarray_to_canonical(descriptor, checked_view) != 0)
    return log_error("VELT Quantization: %s descriptor error", name);
  return !requires_data || descriptor.data || log_error("VELT Quantization: %s descriptor data is NULL", name);
}

// Checks `axis_mask`, which may contain at most one axis. Sets `axis` to the dimension that has its own scales. Leaves
// `axis` unchanged if there is a single scale.
bool find_scaled_axis(const quantization_layer_parameters& layer, size_t rank, size_t& axis) {
  if (std::popcount(layer.axis_mask) > 1)
    return log_error("VELT Quantization: invalid axis_mask, number of mask set bits must be lower or equal to 1");
  const uint32_t layout_axis_mask = swap_matrix_axis_bits(layer.i_desc.layout, layer.axis_mask);
  if (layout_axis_mask > 1u << rank)
    return log_error("VELT Quantization: axis_mask bits are set beyond batch dimension");
  if (layout_axis_mask && (layer.scale.data || layer.bias.data))
    axis = static_cast<size_t>(std::countr_zero(layout_axis_mask));
  return true;
}

bool check_vector_layout(const VELTNDArrayDescriptor& vector, const char* name) {
  return !vector.data || vector.layout == VELTDataLayoutVector ||
         log_error("VELT Quantization Filter: %s layout must be VELTDataLayoutVector", name);
}

bool check_vector_size(const VELTNDArrayDescriptor& vector, const char* name, size_t expected_size) {
  return !vector.data || vector.size[0] == expected_size ||
         log_error("VELT Quantization: %s vector size does not match axis mask, %s size[0]=%zu, expected %zu", name,
                  name, size_t{vector.size[0]}, expected_size);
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

  void operator()(void* out, const void* in, size_t n, const block_scales& scales) const {
    float values[chunk_size];
    to_fp32_.convert(n, in, values);
    if (is_quantizing_) for (size_t i = 0; i < n; ++i) values[i] = values[i] * scales.scales[i] + scales.zero_points[i];
    else for (size_t i = 0; i < n; ++i) values[i] = (values[i] - scales.zero_points[i]) / scales.scales[i];
    if (!converts_32_bit_integers_)
      return void(convert_values(n, VELTDataTypeFloat32, values, {}, output_type_, out, {}));
    int32_t rounded_results[chunk_size];
    convert_values(n, VELTDataTypeFloat32, values, {}, output_type_, rounded_results, {});
    copy_unscaled_integers(static_cast<int32_t*>(out), static_cast<const int32_t*>(in), rounded_results, n,
                           scales.scales, scales.zero_points);
  }

 private:
  // Corrects conversions between 32-bit integers, because fp32 can't represent all of them. With a scale of 1 and a
  // bias of 0, the integers are copied. They saturate if the output type can't represent them, because only one of the
  // types is signed.
  void copy_unscaled_integers(int32_t* out, const int32_t* in, const int32_t* rounded_results, size_t n,
                              const float* scale, const float* bias) const {
    const int32_t min_value = input_type_ == output_type_ ? std::numeric_limits<int32_t>::min() : 0,
                  out_of_range_result = output_type_ == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : 0;
    for (size_t i = 0; i < n; ++i) {
      const int32_t saturated_input = in[i] < min_value ? out_of_range_result : in[i], fp32_result = rounded_results[i],
                    unscaled = scale[i] == 1 ? saturated_input : fp32_result;
      out[i] = bias[i] == 0 ? unscaled : fp32_result;
    }
  }

  const bool is_quantizing_;
  const VELTDataType input_type_, output_type_;
  const bool converts_32_bit_integers_;
  const element_conversion to_fp32_;
};

// --- Iteration -------------------------------------------------------------------------------------------------------

constexpr size_t no_axis = max_rank + 1;

view make_scale_view(const VELTNDArrayDescriptor& vector, const float& default_value) {
  return vector.data ? matrix_view(vector.data, vector.data_type, 1, vector.size[0], 1, 1)
                     : matrix_view(&default_value, VELTDataTypeFloat32, 1, 1, 1, 1);
}

void quantize_tensor(const quantization_layer_parameters& layer, const view& out, const view& in, size_t axis) {
  static constexpr float one = 1, zero = 0;
  size_t axes_by_stride[max_rank + 1];
  uint64_t input_strides[max_rank + 1];
  std::copy_n(in.stride, in.rank, input_strides);
  argsort_ascending_small(in.rank, axes_by_stride, input_strides);
  view sorted_out = out, sorted_in = in;
  block_sizes blocks{};
  for (size_t i = 0; i < in.rank; ++i) {
    const size_t k = axes_by_stride[in.rank - 1 - i];
    sorted_out.size[i] = sorted_in.size[i] = in.size[k];
    sorted_out.stride[i] = out.stride[k], sorted_in.stride[i] = in.stride[k];
    blocks[i] = k == axis;
  }
  const size_t input_type_index = dequantized_types::index_of(sorted_in.data_type);
  const bool has_kernel = input_type_index < dequantized_types::size && element_bytes(sorted_out.data_type) == 1;
  const chunk_function convert_chunk =
      has_kernel ? chunk_function(select_kernels_for_cpu(code_kernel_table)
                                      .quantize[sorted_out.data_type == VELTDataTypeUInt8][input_type_index])
                 : scaling_converter(layer);
  for_each_scaled_chunk({sorted_out, sorted_in, make_scale_view(layer.scale, one), make_scale_view(layer.bias, zero),
                         blocks, false, !has_kernel},
                        convert_chunk);
}

}  // namespace

int quantization_filter_apply(const quantization_layer_parameters* layer, size_t batch_size, size_t input_stride,
                              size_t output_stride, bool validate_only) {
  if (!layer) return log_error("VELT Quantization Filter: layer_params is NULL"), -1;
  if (batch_size == 0) return 0;
  const VELTNDArrayDescriptor &input = layer->i_desc, &output = layer->o_desc;
  view in, out;
  size_t axis = no_axis;
  const bool is_valid =
      (input.layout == output.layout || log_error("VELT Quantization: input layout and output layout must match")) &&
      (!has_unsupported_layout(input.layout) || log_error("VELT Quantization: unsupported input/output layouts")) &&
      make_checked_view(input, "input", !validate_only, in) &&
      make_checked_view(output, "output", !validate_only, out) &&
      (layer->function <= VELTDeQuantize || log_error("VELT Quantization: invalid quantizer function")) &&
      check_types(*layer) && find_scaled_axis(*layer, in.rank, axis) &&
      (have_same_sizes(in, out) ||
       log_error("VELT Quantization: Error shape of input tensor and output tensor must match")) &&
      check_vector_layout(layer->scale, "scale") && check_vector_layout(layer->bias, "bias");
  if (!is_valid) return -1;
  if (validate_only || element_count(in) == 0) return 0;
  in = add_batch_dimension(in, batch_size, input_stride), out = add_batch_dimension(out, batch_size, output_stride);
  const size_t expected_scale_count = axis == no_axis ? 1 : in.size[axis];
  if (!check_vector_size(layer->bias, "bias", expected_scale_count) ||
      !check_vector_size(layer->scale, "scale", expected_scale_count))
    return -1;
  for (const VELTNDArrayDescriptor* vector : {&layer->bias, &layer->scale})
    if (vector->data && !includes_type(scale_types{}, vector->data_type))
      return report_failure_with_errno("VELT Quantization: unsupported data type");
  quantize_tensor(*layer, out, in, axis);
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
