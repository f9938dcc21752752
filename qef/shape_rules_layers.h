// Shape rules of matrix products, normalizations, reductions, recurrent layers, and operators on quantized data.
#pragma once

#include "qef/shape_rule_parts.h"

namespace QEF::shape_rules {

// Shape rules of elementwise operators with parameters for each channel.
shape_error prelu(const shape& x, const shape& alpha, shape& result);
shape_error softplus_parametric(const shape& x, const shape& alpha, const shape& beta, shape& result);

// Shape rules of matrix products and attention.
shape_error linear(const shape& x, const shape& weight, const shape* bias, shape& result);
shape_error matmul(const shape& x, const shape& y, bool transpose_x, bool transpose_y, shape& result);
shape_error einsum(shapes values, text equation, shape& result);
shape_error scaled_dot_product_attention(const shape& query, const shape& key, const shape& value,
                                         const shape* attn_mask, shape& result);

// Shape rules of normalizations and reductions.
shape_error batch_norm(const shape& x, const shape& mean, const shape& variance, const shape* gamma, const shape* beta,
                       shape& result);
shape_error instance_norm(const shape& x, const shape* gamma, const shape* beta, shape& result);
shape_error layer_norm(const shape& x, const shape* gamma, const shape* beta, int_span axes, shape& result);
shape_error local_response_norm(const shape& x, int64_t size, shape& result);
shape_error reduce(const shape& x, int_span axes, bool keep_dims, shape& result);
shape_error reduce_arg(const shape& x, int64_t axis, bool keep_dims, shape& result);
shape_error topk(const shape& x, int64_t k, int64_t axis, std::span<shape> results);

// Shape rules of recurrent layers. `gates` is 1 for rnn, 3 for gru and 4 for lstm. The results are the output sequence,
// the last hidden state, and for lstm the last cell state.
shape_error recurrent(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                      const shape* bias, const shape* input_bias, int64_t gates, bool output_sequence,
                      std::span<shape> results);
// The shapes of an LSTM's weights in one direction. `bias` may be null. For the backward direction, all three may be
// null.
struct lstm_weights { const shape *ih, *hh, *bias; };
shape_error lstm(const shape& x, const shape& initial_h, const shape& initial_c, const lstm_weights& forward,
                 const lstm_weights& backward, bool bidirectional, bool output_sequence, std::span<shape> results);

// Shape rules of operators on quantized or compressed data.
shape_error quantize(const shape& input, const shape& scale, const shape* zero_point, std::optional<int64_t> axis,
                     shape& result);
shape_error constexpr_blockwise_shift_scale(const shape& data, const shape& scale, const shape* offset, shape& result);
shape_error constexpr_affine_dequantize(const shape& data, const shape& zero_point, const shape& scale, int64_t axis,
                                        shape& result);
shape_error constexpr_lut_to_dense(const shape& indices, const shape& lut, std::optional<int64_t> vector_axis,
                                   shape& result);
// Checks the declared shape in `result`. The mask has one bit for each element of the result, stored in integers of
// `mask_width` bits.
shape_error constexpr_sparse_to_dense(const shape& mask, int64_t mask_width, shape& result);
// The results of `kbit_quantize` are the quantized values, the scales, and optionally the zero points. If the group
// size is 0, the whole axis is one group.
shape_error kbit_quantize(const shape& x, int64_t bits, int64_t group_size, int64_t axis, std::span<shape> results);
shape_error kbit_dequantize(const shape& x, const shape& scale, const shape* zero_point, int64_t bits,
                            int64_t group_size, int64_t axis, int_span output_shape, shape& result);

}  // namespace QEF::shape_rules
