// Executes the attention of speech models in fp16, one head after another, with fp32 scores. Some variants have a cache
// with the keys and values of previous calls.
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/attention/panel_kernels.h"
#include "kernels/gemm/gemm.h"
#include "ops/attention/executors.h"
#include "ops/attention/records.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16;

// The rows of queries, keys, values or outputs, for all heads. Strides are in elements.
struct head_rows {
  half* data;
  size_t row_count, row_stride, head_stride;

  // Describes the rows of a tensor [items, rows, heads * columns]. Only the first batch item is used.
  static head_rows from_interleaved_heads(const view& v, size_t columns) {
    return {static_cast<half*>(v.data), v.size[1], v.size[2], columns};
  }
  // Describes the rows of a tensor [..., heads, rows, columns].
  static head_rows from_separate_heads(const view& v) {
    const size_t rows = v.size[v.rank - 2], columns = v.size[v.rank - 1];
    return {static_cast<half*>(v.data), rows, columns, rows * columns};
  }
  view head_matrix(size_t head, size_t columns, size_t rows) const {     // returns a [columns, rows] matrix
    return matrix_view(data + head * head_stride, fp16, columns, rows, 1, static_cast<ptrdiff_t>(row_stride));
  }
};

struct head_attention {
  size_t heads, head_dim;
  head_rows out, queries, keys, values;
  bool is_causal;
  float scale;

  // Computes the attention of all heads. `scratch` holds fp32 scores and then fp16 attention weights, whose rows are
  // padded to multiples of 32 elements.
  int compute_attention(void* scratch, size_t scratch_bytes) const {
    const size_t rows = out.row_count, key_count = keys.row_count, padded_keys = align_up<size_t>(key_count, 32),
                 score_count = rows * padded_keys;
    if (rows == 0 || heads == 0) return 0;
    if (key_count == 0 || (is_causal && rows > key_count) || scratch_bytes / 6 < score_count) return -1;
    auto* const scores = static_cast<float*>(scratch);
    auto* const weights = reinterpret_cast<half*>(scores + score_count);
    const auto make_score_matrix = [&](const void* data, VELTDataType type) {  // returns a [keys, queries] matrix
      return matrix_view(data, type, key_count, rows, 1, static_cast<ptrdiff_t>(padded_keys));
    };
    for (size_t head = 0; head < heads; ++head) {
      if (gemm_batch(transposed(keys.head_matrix(head, head_dim, key_count)), queries.head_matrix(head, head_dim, rows),
                     make_score_matrix(scores, VELTDataTypeFloat32), {}, 1, 0, {}) != 0)
        return -1;
      std::memset(weights, 0, score_count * sizeof(half));
      for (size_t i = 0; i < rows; ++i)
        if (!select_kernels_for_cpu(panel_table)
                 .softmax_row(weights + i * padded_keys, scores + i * padded_keys, is_causal ? i + 1 : key_count,
                              scale))
          platform::log("VELT MHA: softmax result is 0.0f");
      if (gemm_batch(values.head_matrix(head, head_dim, key_count), make_score_matrix(weights, fp16),
                     out.head_matrix(head, head_dim, rows), {}, 1, 0, {}) != 0)
        return -1;
    }
    return 0;
  }
};

// Writes the cached keys or values of every head, followed by the new ones. If the cache is extended in place, copies
// nothing.
bool append_kv_cache(const view& out, const view& cached, const view& added) {
  if (cached.rank != 4 || added.rank != 3) return false;
  const size_t heads = out.size[1], rows = out.size[2], columns = out.size[3];
  const size_t cached_rows = cached.size[2], row_length = heads * columns;
  if (cached.size[1] != heads || cached.size[3] != columns || cached_rows > rows ||
      added.size[1] != rows - cached_rows || added.size[2] != row_length || cached.size[0] == 0 || added.size[0] == 0)
    return false;
  if (out.data == cached.data) return true;
  half* next_out = static_cast<half*>(out.data);
  for (size_t head = 0; head < heads; ++head) {
    next_out = std::copy_n(static_cast<const half*>(cached.data) + head * cached_rows * columns, cached_rows * columns,
                           next_out);
    for (size_t i = 0; i < rows - cached_rows; ++i)
      next_out = std::copy_n(static_cast<const half*>(added.data) + i * row_length + head * columns, columns, next_out);
  }
  return true;
}

// Where an attention kernel finds its operands: their indices and number, and the rank of keys and values. The rank is
// 3 for [items, rows, heads * columns], and larger for a cache [..., heads, rows, columns].
struct operand_indices { size_t queries, keys, values, scale, scratch, operand_count, key_rank; };
constexpr operand_indices tts_nlp_mha{2, 3, 5, 4, 1, 7, 3},
    tts_nlp_kv_cache_mha{4, 1, 2, 7, 3, 10, 4},          // appends the new keys and values to the cache
    tts_nlp_kv_cache_cross_mha{2, 3, 5, 4, 1, 6, 5};

int compute_attention(const OpCall& call, const operand_indices& indices) {
  view operands[tts_nlp_kv_cache_mha.operand_count];
  if (!load_operand_shapes(call, {operands, indices.operand_count})) return -1;
  for (size_t i = 0; i < indices.operand_count; ++i)
    if (!(operands[i].data = call.data(i)) || !is_packed(operands[i])) return -1;
  const view &out = operands[0], &queries = operands[indices.queries], &keys = operands[indices.keys],
             &values = operands[indices.values];
  const bool has_interleaved_keys = indices.key_rank == tts_nlp_mha.key_rank;
  const size_t* const end_of_batch = keys.size + (has_interleaved_keys ? 1 : indices.key_rank - 3);
  if (out.rank != 3 || queries.rank != 3 || keys.rank != indices.key_rank || !have_same_sizes(keys, values) ||
      out.size[0] == 0 || queries.size[0] == 0 || std::find(keys.size, end_of_batch, 0) != end_of_batch)
    return -1;

  int64_t heads = static_cast<int64_t>(keys.size[indices.key_rank - 3]);
  if (has_interleaved_keys && (!read_ints(call.context, call.input(4), {&heads, 1}) || heads <= 0)) return -1;
  const size_t row_length = out.size[2], head_count = static_cast<size_t>(heads),
               columns = has_interleaved_keys ? row_length / head_count : keys.size[indices.key_rank - 1];
  const auto scale = get_tensor_scalar_as_float(call.context, get_op_tensor(call.context, call.op, indices.scale));
  if (head_count * columns != row_length || (has_interleaved_keys && keys.size[2] != row_length) ||
      queries.size[1] < out.size[1] ||
      (indices.key_rank == tts_nlp_kv_cache_cross_mha.key_rank ? queries.size[2] < row_length
                                                               : queries.size[2] != row_length) ||
      !scale)
    return -1;
  if (indices.key_rank == tts_nlp_kv_cache_mha.key_rank &&
      (!append_kv_cache(keys, operands[6], operands[5]) || !append_kv_cache(values, operands[9], operands[8])))
    return -1;
  const int64_t bytes = get_tensor_byte_size(call.context, get_op_tensor(call.context, call.op, indices.scratch));
  if (bytes < 0 || reinterpret_cast<uintptr_t>(operands[indices.scratch].data) % alignof(float) != 0) return -1;
  const auto make_head_rows = [&](const view& tensor) {
    return has_interleaved_keys ? head_rows::from_interleaved_heads(tensor, columns)
                                : head_rows::from_separate_heads(tensor);
  };
  return head_attention{head_count,
                        columns,
                        head_rows::from_interleaved_heads(out, columns),
                        head_rows::from_interleaved_heads(queries, columns),
                        make_head_rows(keys),
                        make_head_rows(values),
                        call.op.kernel_id == KERNEL_TTS_NLP_MHA,
                        *scale}
      .compute_attention(operands[indices.scratch].data, static_cast<size_t>(bytes));
}

}  // namespace

int execute_tts_nlp_op(const OpCall& call) {
  switch (call.op.kernel_id) {
    case KERNEL_TTS_NLP_MHA:
    case KERNEL_TTS_NLP_CROSS_MHA: return compute_attention(call, tts_nlp_mha);
    case KERNEL_TTS_NLP_KV_CACHE_MHA: return compute_attention(call, tts_nlp_kv_cache_mha);
    case KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA: return compute_attention(call, tts_nlp_kv_cache_cross_mha);
    default: return call.fail(error, "VELT: code path not supported on this device.");
  }
}

int deduce_tts_nlp_shapes(const ShapeCall& call) {
  const uint32_t kernel_id = call.op.kernel_id;
  const bool extends_cache = kernel_id == KERNEL_TTS_NLP_KV_CACHE_MHA,
             reads_cache = kernel_id == KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA,
             is_retention = kernel_id == KERNEL_TTS_NLP_RETNET;
  const auto operand = [&](size_t i) -> auto& { return get_op_tensor(call.context, call.op, i); };
  // Returns the current size of a dimension, or 0 if the operand doesn't have it.
  const auto size_or_zero = [&](size_t i, uint32_t k) {
    return k < operand(i).rank ? get_tensor_sizes(call.context, operand(i))[k] : 0;
  };
  // The output has the batch size and number of rows of the queries.
  const size_t queries_operand = is_retention ? 6 : extends_cache ? 4 : 2;
  for (uint32_t k = 0; k < 2; ++k) call.output_sizes().set_if_dynamic(k, size_or_zero(queries_operand, k));
  if (extends_cache) {
    call.output_sizes(1).set_if_dynamic(2, size_or_zero(5, 1) + size_or_zero(6, 2));
    call.output_sizes(2).set_if_dynamic(2, size_or_zero(8, 1) + size_or_zero(9, 2));
  }
  if (is_retention) {
    call.output_sizes(1).set_if_dynamic(0, size_or_zero(7, 0));
    call.output_sizes(2).set_if_dynamic(0, 2);
    return 0;
  }
  const int64_t keys = extends_cache ? size_or_zero(1, 2) : size_or_zero(3, reads_cache ? 3 : 1);
  const auto padded_keys = checked_add<int64_t>(keys, 31);
  const auto score_count = padded_keys ? checked_mul<int64_t>(*padded_keys / 32 * 32, size_or_zero(0, 1)) : padded_keys;
  const auto bytes = kernel_id == KERNEL_TTS_NLP_FFN_GELU ? checked_mul<int64_t>(66, size_or_zero(6, 0))
                     : score_count                      ? checked_mul<int64_t>(reads_cache ? 1536 : 6, *score_count)
                                                          : score_count;
  if (!bytes || *bytes < 0) return -1;
  call.output_sizes(extends_cache ? 3 : 1).set_size(0, *bytes);
  return 0;
}

}  // namespace velt
