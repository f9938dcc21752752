#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

enum : uint32_t {
  KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8 = 0x1f28,
  KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8 = 0x1f58,
  KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8 = 0x1fa8,
  KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8 = 0x1fd8,
  KERNEL_DEQUANTIZE_GENERIC = 0x2300,
};

inline constexpr uint32_t one_block = ~uint32_t{0};

struct kbit_quantize_params {
  uint32_t block_size, axis;                   // one_block: one factor for everything
};
static_assert(sizeof(kbit_quantize_params) == 8);

struct dequantize_nd_params {
  uint32_t block_sizes[8];                     // by dimension; all 0: one factor for everything
};
static_assert(sizeof(dequantize_nd_params) == 32);

}  // namespace velt
