// Selects the kernel that quantizes or dequantizes a tensor. There is a kernel for each quantization scheme, which
// determines how scales and zero points are applied. Kernels support several element types.
#pragma once

#include "foundation/element.h"
#include "ops/quantization/records.h"

namespace velt {

struct quantization_case {
  bool is_dequantize = false;
  bool kbit_style = false;                       // not one of the operators `quantize` and `dequantize`
  quantization_scheme scheme{};
  VELTDataType input_type = 0, output_type = 0;
  VELTDataType zero_point_type = 0;              // 0 if there is no zero point
  bool has_table = false;                        // whether there is a lookup table with 16 entries
  // Along how many axes blocks have more than one element, or channels have different scales.
  enum { not_blocked, along_one_axis, along_several_axes } blocks = not_blocked;
  bool has_long_blocks = false;                  // whether there are several blocks along one axis, each with more than
                                                 // one element
};

// Returns the id of the kernel, or 0 if no kernel supports this case.
constexpr uint32_t select_quantization_kernel(const quantization_case& args) {
  using enum quantization_scheme;
  const auto kernel_of_scheme = [&](uint32_t first_kernel) {
    return first_kernel + 16 * (static_cast<uint32_t>(args.scheme) - 1);
  };
  const auto is_nibble = [](VELTDataType type) { return type == VELTDataTypeInt4 || type == VELTDataTypeUInt4; };
  const auto is_byte = [](VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; };
  const bool has_several_axes = args.blocks == quantization_case::along_several_axes,
             looks_up_values = args.scheme == symmetric_lut;
  if (looks_up_values && !args.has_table) return 0;

  if (!args.is_dequantize) {
    const VELTDataType expected_zero_type = args.kbit_style ? args.input_type : args.output_type;
    if (!is_floating(args.input_type) || !(args.kbit_style ? is_nibble(args.output_type) : is_byte(args.output_type)) ||
        has_several_axes || (args.zero_point_type && args.zero_point_type != expected_zero_type))
      return 0;
    return kernel_of_scheme(args.kbit_style ? KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT : KERNEL_KBIT_QUANTIZE_8BIT);
  }

  const bool are_types_supported =
      is_floating(args.output_type) &&
      (is_floating(args.input_type) || is_byte(args.input_type) || is_nibble(args.input_type)) &&
      (!args.zero_point_type || args.zero_point_type == args.input_type || args.zero_point_type == args.output_type);
  if (!are_types_supported) return 0;
  if (looks_up_values)
    return is_nibble(args.input_type) && !has_several_axes ? KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT : uint32_t{0};
  if (is_byte(args.input_type) && !has_several_axes && !args.has_long_blocks &&
      (!args.zero_point_type || args.zero_point_type == args.input_type)) {
    if (args.scheme == symmetric_full) return KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8;
    if (args.scheme == asymmetric_integer_zero_point) return KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8;
  }
  if (is_nibble(args.input_type) && (!args.zero_point_type || args.zero_point_type == args.output_type)) {
    if (has_several_axes) {
      if (args.scheme == symmetric_full) return KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT;
      if (args.scheme == asymmetric_scale_outside) return KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT;
      return args.scheme == asymmetric ? uint32_t{0} : KERNEL_DEQUANTIZE_GENERIC;
    }
    if (args.scheme != asymmetric_integer_zero_point)
      return kernel_of_scheme(KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT);
  }
  return KERNEL_DEQUANTIZE_GENERIC;
}

}  // namespace velt
