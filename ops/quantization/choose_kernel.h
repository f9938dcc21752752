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

constexpr bool is_4_bit_integer(VELTDataType type) { return is_one_of(type, {VELTDataTypeInt4, VELTDataTypeUInt4}); }
constexpr bool is_8_bit_integer(VELTDataType type) { return is_one_of(type, {VELTDataTypeInt8, VELTDataTypeUInt8}); }

// Returns the kernel for a scheme, if each scheme has one. `first_kernel` is that of the first scheme, and the ids of
// consecutive schemes differ by 16.
constexpr uint32_t kernel_for_scheme(uint32_t first_kernel, quantization_scheme scheme) {
  return first_kernel + 16 * (static_cast<uint32_t>(scheme) - static_cast<uint32_t>(quantization_scheme::asymmetric));
}

constexpr uint32_t select_quantizing_kernel(const quantization_kernel_query& query) {
  const bool has_several_axes = query.blocks == quantization_kernel_query::along_several_axes;
  if (!is_floating(query.input_type) || has_several_axes) return no_kernel;
  const VELTDataType expected_zero_point_type = query.kbit_style ? query.input_type : query.output_type;
  if (query.zero_point_type != no_data_type && query.zero_point_type != expected_zero_point_type) return no_kernel;
  if (query.kbit_style) {
    if (!is_4_bit_integer(query.output_type)) return no_kernel;
    return kernel_for_scheme(KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT, query.scheme);
  }
  if (!is_8_bit_integer(query.output_type)) return no_kernel;
  return kernel_for_scheme(KERNEL_KBIT_QUANTIZE_8BIT, query.scheme);
}

// Returns the kernel for 4-bit values that aren't indices into a table, with zero points of the output's type.
constexpr uint32_t select_nibble_dequantizing_kernel(const quantization_kernel_query& query) {
  using enum quantization_scheme;
  const bool has_several_axes = query.blocks == quantization_kernel_query::along_several_axes;
  if (!has_several_axes) {
    if (query.scheme == asymmetric_integer_zero_point) return KERNEL_DEQUANTIZE_GENERIC;
    // Each other scheme has its own kernel. `asymmetric` is the first scheme, and its kernel has the first id.
    constexpr uint32_t first_kernel = KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT;
    return kernel_for_scheme(first_kernel, query.scheme);
  }
  switch (query.scheme) {
    case symmetric_full: return KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT;
    case asymmetric_scale_outside: return KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT;
    case asymmetric: return no_kernel;
    default: return KERNEL_DEQUANTIZE_GENERIC;
  }
}

// Returns the kernel that dequantizes values, or `no_kernel` if none supports the types and blocks. The kernels for
// 8-bit values need zero points of the quantized type, and those for 4-bit values need zero points of the output's
// type. `KERNEL_DEQUANTIZE_GENERIC` is for cases without a kernel of their own.
constexpr uint32_t select_dequantizing_kernel(const quantization_kernel_query& query) {
  using enum quantization_scheme;
  const bool has_4_bits = is_4_bit_integer(query.input_type), has_8_bits = is_8_bit_integer(query.input_type);
  if (!is_floating(query.output_type)) return no_kernel;
  if (!has_4_bits && !has_8_bits && !is_floating(query.input_type)) return no_kernel;
  const bool has_zero_point = query.zero_point_type != no_data_type;
  const bool supports_quantized_zero_point = !has_zero_point || query.zero_point_type == query.input_type;
  const bool supports_float_zero_point = !has_zero_point || query.zero_point_type == query.output_type;
  if (!supports_quantized_zero_point && !supports_float_zero_point) return no_kernel;

  const bool has_several_axes = query.blocks == quantization_kernel_query::along_several_axes;
  if (query.scheme == symmetric_lut) {
    if (!has_4_bits || has_several_axes) return no_kernel;
    return KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT;
  }
  // The 8-bit kernels support a single scale, or one for each index along an axis.
  if (has_8_bits && supports_quantized_zero_point && !has_several_axes && !query.has_long_blocks) {
    if (query.scheme == symmetric_full) return KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8;
    if (query.scheme == asymmetric_integer_zero_point) return KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8;
  }
  if (has_4_bits && supports_float_zero_point) return select_nibble_dequantizing_kernel(query);
  return KERNEL_DEQUANTIZE_GENERIC;
}

// Returns the id of the kernel, or 0 if no kernel supports this combination of types, scheme and blocks.
constexpr uint32_t select_quantization_kernel(const quantization_kernel_query& query) {
  if (query.scheme == quantization_scheme::symmetric_lut && !query.has_table) return no_kernel;
  return query.is_dequantize ? select_dequantizing_kernel(query) : select_quantizing_kernel(query);
}

}  // namespace velt
