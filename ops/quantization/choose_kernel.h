// Selects the kernel that quantizes or dequantizes a tensor. There is a kernel for each quantization scheme, which
// determines how scales and zero points are applied. Kernels support several element types.
#pragma once

#include "foundation/element.h"
#include "ops/quantization/records.h"

namespace velt {

struct quantization_kernel_query {
  bool is_dequantize = false;
  bool kbit_style = false;                       // for operators other than `quantize` and `dequantize`
  quantization_scheme scheme{};
  VELTDataType input_type = 0, output_type = 0;
  VELTDataType zero_point_type = 0;              // 0 if there is no zero point
  bool has_table = false;                        // whether there is a lookup table with 16 entries
  // How many axes have blocks. Usually, these are the axes along which several elements share a scale. For `quantize`
  // and `dequantize`, they are the axes with several scales.
  enum { not_blocked, along_one_axis, along_several_axes } blocks = not_blocked;
  bool has_long_blocks = false;                  // whether there are several blocks along one axis, each with more than
                                                 // one element
};

// Returns the id of the kernel, or 0 if no kernel supports this combination of types, scheme and blocks.
constexpr uint32_t select_quantization_kernel(const quantization_kernel_query& query) {
  using enum quantization_scheme;
  const auto offset_by_scheme = [&](uint32_t first_kernel) {
    return first_kernel + 16 * (static_cast<uint32_t>(query.scheme) - 1);
  };
  const auto is_4_bit_integer = [](VELTDataType type) { return type == VELTDataTypeInt4 || type == VELTDataTypeUInt4; };
  const auto is_8_bit_integer = [](VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; };
  const bool has_several_axes = query.blocks == quantization_kernel_query::along_several_axes,
             looks_up_values = query.scheme == symmetric_lut;
  if (looks_up_values && !query.has_table) return 0;

  if (!query.is_dequantize) {
    const VELTDataType expected_zero_point_type = query.kbit_style ? query.input_type : query.output_type;
    if (!is_floating(query.input_type) ||
        !(query.kbit_style ? is_4_bit_integer(query.output_type) : is_8_bit_integer(query.output_type)) ||
        has_several_axes || (query.zero_point_type && query.zero_point_type != expected_zero_point_type))
      return 0;
    return offset_by_scheme(query.kbit_style ? KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT : KERNEL_KBIT_QUANTIZE_8BIT);
  }

  const bool are_types_supported =
      is_floating(query.output_type) &&
      (is_floating(query.input_type) || is_8_bit_integer(query.input_type) || is_4_bit_integer(query.input_type)) &&
      (!query.zero_point_type || query.zero_point_type == query.input_type ||
       query.zero_point_type == query.output_type);
  if (!are_types_supported) return 0;
  if (looks_up_values)
    return is_4_bit_integer(query.input_type) && !has_several_axes ? KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT
                                                                   : uint32_t{0};
  if (is_8_bit_integer(query.input_type) && !has_several_axes && !query.has_long_blocks &&
      (!query.zero_point_type || query.zero_point_type == query.input_type)) {
    if (query.scheme == symmetric_full) return KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8;
    if (query.scheme == asymmetric_integer_zero_point) return KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8;
  }
  if (is_4_bit_integer(query.input_type) && (!query.zero_point_type || query.zero_point_type == query.output_type)) {
    if (has_several_axes) {
      if (query.scheme == symmetric_full) return KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT;
      if (query.scheme == asymmetric_scale_outside) return KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT;
      return query.scheme == asymmetric ? uint32_t{0} : KERNEL_DEQUANTIZE_GENERIC;
    }
    if (query.scheme != asymmetric_integer_zero_point)
      return offset_by_scheme(KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT);
  }
  return KERNEL_DEQUANTIZE_GENERIC;
}

}  // namespace velt
