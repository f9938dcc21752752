#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

enum : uint32_t {
  KERNEL_AFFINE_DEQUANTIZE = 0x1580,
  KERNEL_AFFINE_DEQUANTIZE_MATMUL_REPACK = 0x1581,
  KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK = 0x1582,
  // The ids of further schemes follow in steps of 16.
  KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT = 0x1e04,
  KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_PZ_4BIT = 0x1e14,
  KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_FULL_4BIT = 0x1e24,
  KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_RESTRICT_4BIT = 0x1e34,
  KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_LUT_4BIT = 0x1e44,
  KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT = 0x1e84,
  KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT = 0x1ea4,
  KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT = 0x1ec4,
  KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT = 0x1ee4,
  KERNEL_KBIT_QUANTIZE_8BIT = 0x1f08,              // not used by any scheme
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

// The values are part of kernel ids.
enum class quantization_scheme : uint8_t {
  asymmetric = 1,                  // codes * scale + zero point; the zero point is the minimum of a block
  asymmetric_preserve_zero,
  symmetric_full,                  // codes * scale
  symmetric_restricted,
  symmetric_lut,                   // table[codes] * scale
  asymmetric_integer_zero_point,   // (codes - zero point) * scale
  asymmetric_scale_outside         // the same formula
};

// A block length for the whole dimension. In `kbit_quantize_params`, 0 has the same meaning.
inline constexpr uint32_t no_blocks = ~uint32_t{0};

// `block_size` elements along `axis` share a scale; along other dimensions, each element has its own. With a block size
// of 1 this is reversed: each index along `axis` has a scale, which all elements with this index share.
struct kbit_quantize_params {
  uint32_t block_size, axis;
};
static_assert(sizeof(kbit_quantize_params) == 8);

// How many elements share a scale along each dimension; 0: all.
struct dequantize_nd_params {
  uint32_t block_sizes[8];
};
static_assert(sizeof(dequantize_nd_params) == 32);

// Parameters for other devices. The kernels of this library get them from the operands.
struct block_depalettize_params {
  uint8_t is_single_threaded, vector_axis, unused[2];
  uint32_t block_sizes[8];                       // indices that share a table, along each dimension
};
static_assert(sizeof(block_depalettize_params) == 36);

// There is a scale and a zero point for each index along `axis`, or one for all elements.
struct affine_dequantize_params {
  uint64_t has_one_scale;
  int64_t axis;
};
static_assert(sizeof(affine_dequantize_params) == 16);

// Parameters for weights that are repacked for a matrix product or a convolution.
struct affine_dequantize_repack_params {
  uint64_t axis, unused;
  uint32_t repack_format, padding;
};
static_assert(sizeof(affine_dequantize_repack_params) == 24);

}  // namespace velt
