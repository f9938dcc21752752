#pragma once

#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t {
  KERNEL_AFFINE_DEQUANTIZE = 0x1580,
  KERNEL_AFFINE_DEQUANTIZE_MATMUL_REPACK = 0x1581,
  KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK = 0x1582,
  // A kernel for each quantization scheme: the ids of consecutive schemes differ by 16.
  KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT = 0x1e04,
  KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_PZ_4BIT = 0x1e14,
  KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_FULL_4BIT = 0x1e24,
  KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_RESTRICT_4BIT = 0x1e34,
  KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_LUT_4BIT = 0x1e44,
  KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT = 0x1e84,
  KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT = 0x1ea4,
  KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT = 0x1ec4,
  KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT = 0x1ee4,
  KERNEL_KBIT_QUANTIZE_8BIT = 0x1f08,              // the ids of kernels for 8-bit values follow; no kernel has this id
                                                   // itself
  KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8 = 0x1f28,
  KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8 = 0x1f58,
  KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8 = 0x1fa8,
  KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8 = 0x1fd8,
  KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC = 0x2100,
  KERNEL_BLOCK_DEPALETTIZE_UINT4_GENERIC = 0x2101,
  KERNEL_BLOCK_DEPALETTIZE_UINT1_GENERIC = 0x2102,
  KERNEL_BLOCK_DEPALETTIZE_UINT2_GENERIC = 0x2103,
  KERNEL_BLOCK_DEPALETTIZE_UINT6_GENERIC = 0x2104,
  KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC = 0x2105,
  KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT = 0x2204,
  KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT = 0x2214,
  KERNEL_DEQUANTIZE_GENERIC = 0x2300,
};
inline constexpr uint32_t no_kernel = 0;

constexpr bool is_depalettizing_kernel(uint32_t kernel) {
  return kernel >= KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC && kernel <= KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC;
}
constexpr bool is_8_bit_quantization_kernel(uint32_t kernel) {
  return kernel >= KERNEL_KBIT_QUANTIZE_8BIT && kernel <= KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8;
}
// Whether a kernel for quantization schemes has `dequantize_nd_params`. All others have `kbit_quantize_params`.
constexpr bool supports_blocks_of_any_shape(uint32_t kernel) { return kernel >= KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT; }

// How quantized values are converted to floats. Kernel ids are computed from these values.
enum class quantization_scheme : uint8_t {
  asymmetric = 1,                  // value * scale + zero point, which is the minimum of a block
  asymmetric_preserve_zero,
  symmetric_full,                  // value * scale
  symmetric_restricted,
  symmetric_lut,                   // table[value] * scale
  asymmetric_integer_zero_point,   // (value - zero point) * scale
  asymmetric_scale_outside         // (value - zero point) * scale
};

// Block size for blocks that cover the whole dimension. A block size of 0 means the same in `kbit_quantize_params`.
inline constexpr uint32_t no_blocks = ~uint32_t{0};

// `block_size` elements along `axis` share a scale, and along other dimensions, each element has its own scale. A block
// size of 1 means the opposite: each index along `axis` has one scale, shared by all elements with this index.
struct kbit_quantize_params {
  uint32_t block_size, axis;
};
static_assert(sizeof(kbit_quantize_params) == 8);

// Number of elements along each dimension that share a scale; 0 for all elements along the dimension.
struct dequantize_nd_params {
  uint32_t block_sizes[8];
};
static_assert(sizeof(dequantize_nd_params) == 32);

// The kernels of this library derive most of these parameters from the operands, and only read `vector_axis`, to deduce
// shapes. The others are for kernels of other devices.
struct block_depalettize_params {
  uint8_t is_single_threaded, vector_axis, unused[2];
  uint32_t block_sizes[8];                       // number of indices along each dimension that share a table
};
static_assert(sizeof(block_depalettize_params) == 36);

// Parameters of an affine dequantization. Each index along `axis` has its own scale and zero point, unless
// `has_one_scale` is set.
struct affine_dequantize_params {
  uint64_t has_one_scale;
  int64_t axis;
};
static_assert(sizeof(affine_dequantize_params) == 16);

// Parameters for dequantizing weights that were repacked for a matrix product or a convolution.
struct affine_dequantize_repack_params {
  uint64_t axis, unused;
  uint32_t repack_format, padding;
};
static_assert(sizeof(affine_dequantize_repack_params) == 24);

}  // namespace velt
