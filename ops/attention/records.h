// Fused transformer blocks in the serialized graph. They have no parameter records: all that they need comes as
// operands, whose places the kernel fixes. All elements are fp16, but for rotations, which may be fp32, the output of
// KERNEL_ATTENTION, which may be fp32 too, and the number of heads, an int32.
#pragma once

#include "foundation/checked.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace velt {

// Of those that run here, outputs stand before the bar, and `?` marks what may be missing. The others are for devices.
enum : uint32_t {
  KERNEL_MUL_TO_MASK_MATMUL_ADD_FP32_VXA2 = 0x1d02,
  KERNEL_MUL_TO_MASK_MATMUL_ADD_BF16_FP32_VXA3,
  KERNEL_MATMUL_MUL_TO_MASK_ADD_FP32_VXA2 = 0x1d12,
  KERNEL_MATMUL_MUL_TO_MASK_ADD_BF16_FP32_VXA3,
  KERNEL_MATMUL_ADD_FP32_VXA2 = 0x1d22,
  KERNEL_KORV_MHA_V2_BF16_FP32_VXA3 = 0x1d36,
  KERNEL_TTS_NLP_MHA = 0x1d40,                   // output scratch | queries keys scale values heads
  KERNEL_TTS_NLP_CROSS_MHA,                      // the same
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
  KERNEL_MATMUL_SOFTMAX_MATMUL = 0x1d70,         // output scratch | queries turned_keys values mask_or_scale?
  KERNEL_ROTATION = 0x1d72,                      // output | input cos sin
  // output scratch | params input rms_scale qkv_bias qkv_weights out_bias out_weights rot_cos? rot_sin?
  KERNEL_ATTENTION = 0x1d80,
  KERNEL_SDPA_VXA3 = 0x2400,
  KERNEL_SDPA_VXA2
};

// The constant "params" of KERNEL_ATTENTION, given as 32 elements of int8. The rotation tables are there when either is
// rotated.
struct attention_params {
  enum : uint64_t { rotate_query = 1, rotate_key = 2, scale_query = 4, gate = 8 };
  uint64_t flags;
  uint64_t heads, head_dim;
  float norm_epsilon;                    // added to a row's sum of squares
  float query_scale;                     // of rotated queries, if `scale_query` is set
};
static_assert(sizeof(attention_params) == 32);

// Scratch tensors are fp16 of shape [slots, elements of a slot]. As many threads work as there are slots. These are the
// least elements that a slot must have; nothing when they cannot be counted.

// KERNEL_MATMUL_SOFTMAX_MATMUL: the queries of a tile, and their scores or probabilities.
constexpr std::optional<size_t> matmul_softmax_matmul_slot(size_t keys, size_t query_size) {
  const auto columns = checked_add(keys, query_size);
  return columns ? checked_mul<size_t>(64, *columns) : columns;
}

// KERNEL_ATTENTION: three regions for matrices of up to `width` columns, the wider of input and heads, and the scores.
// Sequences and models of a million are beyond any memory, and not counted.
constexpr size_t attention_region(size_t rows, size_t width) {
  return align_up(align_up<size_t>(rows, 64) * width, size_t{8192});
}
constexpr std::optional<size_t> attention_slot(size_t rows, size_t width, size_t heads) {
  if (std::max({rows, width, heads}) >= 1 << 20) return std::nullopt;
  return 3 * attention_region(rows, width) + heads * align_up<size_t>(rows, 64) * rows;
}

}  // namespace velt
