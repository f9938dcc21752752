// Which kernel quantizes or dequantizes. It says how scales and zero points are applied; the operands' types say the
// rest.
#pragma once

#include "foundation/element.h"
#include "ops/quantization/records.h"

namespace velt {

struct quantization_case {
  bool is_dequantize = false;
  bool kbit_style = false;                       // to 4 bits, with scales that it finds; else to 8 bits
  quantization_scheme scheme{};
  VELTDataType in = 0, out = 0;
  VELTDataType zero_point = 0;                   // 0: there is none
  bool has_table = false;                        // of 16 entries
  // Where blocks are longer than one element, or scales of channels differ.
  enum { nowhere, along_one_axis, along_several_axes } blocks = nowhere;
  bool has_long_blocks = false;                  // along that axis, and more than one
};

// 0 when there is none.
constexpr uint32_t select_quantization_kernel(const quantization_case& of) {
  using enum quantization_scheme;
  const auto by_scheme = [&](uint32_t first) { return first + 16 * (static_cast<uint32_t>(of.scheme) - 1); };
  const auto is_nibble = [](VELTDataType type) { return type == VELTDataTypeInt4 || type == VELTDataTypeUInt4; };
  const auto is_byte = [](VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; };
  const bool has_several = of.blocks == quantization_case::along_several_axes, looks_up = of.scheme == symmetric_lut;
  if (looks_up && !of.has_table) return 0;

  if (!of.is_dequantize) {
    const VELTDataType partner = of.kbit_style ? of.in : of.out;
    if (!is_floating(of.in) || !(of.kbit_style ? is_nibble(of.out) : is_byte(of.out)) || has_several ||
        (of.zero_point && of.zero_point != partner))
      return 0;
    return by_scheme(of.kbit_style ? KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT : KERNEL_KBIT_QUANTIZE_8BIT);
  }

  const bool fits_types = is_floating(of.out) && (is_floating(of.in) || is_byte(of.in) || is_nibble(of.in)) &&
                          (!of.zero_point || of.zero_point == of.in || of.zero_point == of.out);
  if (!fits_types) return 0;
  if (looks_up) return is_nibble(of.in) && !has_several ? KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT : uint32_t{0};
  if (is_byte(of.in) && !has_several && !of.has_long_blocks && (!of.zero_point || of.zero_point == of.in)) {
    if (of.scheme == symmetric_full) return KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8;
    if (of.scheme == asymmetric_integer_zero_point) return KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8;
  }
  if (is_nibble(of.in) && (!of.zero_point || of.zero_point == of.out)) {
    if (has_several) {
      if (of.scheme == symmetric_full) return KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT;
      if (of.scheme == asymmetric_scale_outside) return KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT;
      return of.scheme == asymmetric ? uint32_t{0} : KERNEL_DEQUANTIZE_GENERIC;
    }
    if (of.scheme != asymmetric_integer_zero_point) return by_scheme(KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT);
  }
  return KERNEL_DEQUANTIZE_GENERIC;
}

}  // namespace velt
