// The operands of fused transformer blocks in the serialized graph. These blocks have no parameter structs: all
// parameters are operands in a fixed order. Operands are fp16, except for the number of heads, which is an int32.
// Rotations and the output of KERNEL_ATTENTION may also be fp32.
#pragma once

#include "foundation/checked.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace velt {

// The comments list the operands of all kernels that exist for x86: the outputs, a bar, and the inputs. `?` marks
// optional operands. Kernels without a comment only exist for devices.
enum : uint32_t {
  KERNEL_MUL_TO_MASK_MATMUL_ADD_FP32_VXA2 = 0x1d02,
  KERNEL_MUL_TO_MASK_MATMUL_ADD_BF16_FP32_VXA3,
  KERNEL_MATMUL_MUL_TO_MASK_ADD_FP32_VXA2 = 0x1d12,
  KERNEL_MATMUL_MUL_TO_MASK_ADD_BF16_FP32_VXA3,
  KERNEL_MATMUL_ADD_FP32_VXA2 = 0x1d22,
  KERNEL_KORV_MHA_V2_BF16_FP32_VXA3 = 0x1d36,
  KERNEL_TTS_NLP_MHA = 0x1d40,                   // output scratch | queries keys scale values heads
  KERNEL_TTS_NLP_CROSS_MHA,                      // same operands as KERNEL_TTS_NLP_MHA
  KERNEL_TTS_SOUNDSTORM_FFN_SILU, KERNEL_TTS_SOUNDSTORM_ROPE_MHA,
  KERNEL_TTS_SOUNDSTORM_CONV_GELU_MODULE, KERNEL_TTS_SOUNDSTORM_LAYER_NORM,
  KERNEL_TTS_SOUNDSTORM_FFN_GELU, KERNEL_TTS_SOUNDSTORM_FFN_MF_GELU,
  KERNEL_TTS_SOUNDSTORM_CONV_SWIGLU_MODULE, KERNEL_TTS_SOUNDSTORM_FFN_MF_SILU,
  KERNEL_TTS_SOUNDSTORM_CONV_MF_SWIGLU_MODULE,
  KERNEL_TTS_SOUNDSTORM_FFN_NORM_FFN_NORM_FFN_NORM,
  // output keys values scratch | queries new_keys old_keys scale new_values old_values
  KERNEL_TTS_NLP_KV_CACHE_MHA,
  KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA,             // output scratch | queries keys scale values
  KERNEL_TTS_NLP_FFN_GELU,
  KERNEL_TTS_NLP_RETNET,
  KERNEL_TTS_SOUNDSTORM_FIXED_CONV_MF_SWIGLU_MODULE,
  KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_SILU, KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_MF_SILU,
  KERNEL_TTS_SOUNDSTORM_ENCODER_ROPE_MHA, KERNEL_TTS_SOUNDSTORM_ENCODER_CROSS_MHA,
  KERNEL_MATMUL_SOFTMAX_MATMUL = 0x1d70,         // output scratch | queries transposed_keys values mask_or_scale?
  KERNEL_ROTATION = 0x1d72,                      // output | input cos sin
  // output scratch | params input rms_scale qkv_bias qkv_weights out_bias out_weights rot_cos? rot_sin?
  KERNEL_ATTENTION = 0x1d80,
  KERNEL_SDPA_VXA3 = 0x2400,
  KERNEL_SDPA_VXA2
};

// The parameters of KERNEL_ATTENTION. They are stored in the constant "params" as 32 int8 elements. If queries or keys
// are rotated, the rotation tables are required.
struct attention_params {
  enum : uint64_t { rotate_query = 1, rotate_key = 2, scale_query = 4, gate = 8 };
  uint64_t flags;
  uint64_t heads, head_dim;
  float norm_epsilon;                    // added to the sum of squares of a row
  float query_scale;                     // factor for rotated queries, if `scale_query` is set
};
static_assert(sizeof(attention_params) == 32);

// Scratch tensors are fp16 and have a row for each thread. The functions `..._scratch_size` return the minimum number
// of elements in a row, or nullopt if it overflows.

// Returns the minimum row size of the scratch tensor for KERNEL_MATMUL_SOFTMAX_MATMUL. A row holds 64 queries and their
// scores.
constexpr std::optional<size_t> matmul_softmax_matmul_scratch_size(size_t keys, size_t query_size) {
  const auto columns = checked_add(keys, query_size);
  return columns ? checked_mul<size_t>(64, *columns) : columns;
}

// Returns the number of elements of a region in the scratch tensor of KERNEL_ATTENTION. `width` is the larger number of
// columns of the input and of all heads.
constexpr size_t attention_region_size(size_t rows, size_t width) {
  return align_up(align_up<size_t>(rows, 64) * width, size_t{8192});
}
// Returns the minimum row size of the scratch tensor for KERNEL_ATTENTION. A row has three regions for the queries,
// keys and values, and one for the scores. Sizes from 2^20 on wouldn't fit into any memory, and are rejected.
constexpr std::optional<size_t> attention_scratch_size(size_t rows, size_t width, size_t heads) {
  if (std::max({rows, width, heads}) >= 1 << 20) return std::nullopt;
  return 3 * attention_region_size(rows, width) + heads * align_up<size_t>(rows, 64) * rows;
}

}  // namespace velt
