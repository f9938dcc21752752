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
constexpr size_t bytes_per_score = sizeof(float) + sizeof(half);         // for a score and its attention weight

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
  bool is_causal;                            // query i only attends to keys 0 to i
  float scale;

  // Computes the attention of all heads. `scratch` holds fp32 scores and then fp16 attention weights, whose rows are
  // padded to multiples of 32 elements. Returns -1 if the scratch memory is too small, or if there are too few keys.
  int compute_attention(void* scratch, size_t scratch_bytes) const {
    const size_t query_count = out.row_count, key_count = keys.row_count, score_count = query_count * padded_keys();
    if (query_count == 0 || heads == 0) return 0;
    const bool has_enough_keys = key_count > 0 && (!is_causal || key_count >= query_count);
    if (!has_enough_keys || scratch_bytes / bytes_per_score < score_count) return -1;
    auto* const scores = static_cast<float*>(scratch);
    auto* const weights = reinterpret_cast<half*>(scores + score_count);
    for (size_t head = 0; head < heads; ++head)
      if (compute_head(head, scores, weights) != 0) return -1;
    return 0;
  }

 private:
  size_t padded_keys() const { return align_up<size_t>(keys.row_count, 32); }
  view make_score_matrix(const void* data, VELTDataType type) const {    // returns a [keys, queries] matrix
    return matrix_view(data, type, keys.row_count, out.row_count, 1, static_cast<ptrdiff_t>(padded_keys()));
  }

  int compute_head(size_t head, float* scores, half* weights) const {
    const size_t query_count = out.row_count, key_count = keys.row_count;
    const view head_queries = queries.head_matrix(head, head_dim, query_count);
    const view head_keys = keys.head_matrix(head, head_dim, key_count);
    const view head_values = values.head_matrix(head, head_dim, key_count);
    const view head_out = out.head_matrix(head, head_dim, query_count);
    if (gemm(transposed(head_keys), head_queries, make_score_matrix(scores, VELTDataTypeFloat32)) != 0) return -1;
    apply_softmax(scores, weights);
    return gemm(head_values, make_score_matrix(weights, fp16), head_out);
  }

  // Stores the softmax of the scores in `weights`. Keys that a query doesn't attend to, and the padding, have weight 0.
  void apply_softmax(float* scores, half* weights) const {
    const auto softmax_row = select_kernels_for_cpu(panel_table).softmax_row;
    std::memset(weights, 0, out.row_count * padded_keys() * sizeof(half));
    for (size_t query = 0; query < out.row_count; ++query) {
      const size_t offset = query * padded_keys(), attended_keys = is_causal ? query + 1 : keys.row_count;
      const bool has_weights = softmax_row(weights + offset, scores + offset, attended_keys, scale);
      if (!has_weights) platform::log("VELT MHA: softmax result is 0.0f");
    }
  }
};

// Writes the cached keys or values of every head, followed by the new ones. The cache and the output have a matrix for
// each head, [1, heads, rows, columns]. In the new rows, all heads are side by side: [1, rows, heads * columns]. If the
// output has the same memory as the cache, copies nothing: the memory must already contain both. Returns false if the
// shapes don't match.
bool append_kv_cache(const view& out, const view& cached, const view& added) {
  if (cached.rank != 4 || added.rank != 3 || cached.size[0] == 0 || added.size[0] == 0) return false;
  const size_t heads = out.size[1], rows = out.size[2], columns = out.size[3];
  const size_t cached_rows = cached.size[2], added_rows = added.size[1], added_row_length = added.size[2];
  if (cached.size[1] != heads || cached.size[3] != columns || added_row_length != heads * columns) return false;
  if (cached_rows > rows || added_rows != rows - cached_rows) return false;
  if (out.data == cached.data) return true;
  auto* next_out = static_cast<half*>(out.data);
  const size_t cached_elements = cached_rows * columns;  // of one head
  for (size_t head = 0; head < heads; ++head) {
    const half* const cached_head = static_cast<const half*>(cached.data) + head * cached_elements;
    const half* const added_head = static_cast<const half*>(added.data) + head * columns;
    next_out = std::copy_n(cached_head, cached_elements, next_out);
    for (size_t i = 0; i < added_rows; ++i)
      next_out = std::copy_n(added_head + i * added_row_length, columns, next_out);
  }
  return true;
}

// Where an attention kernel finds its operands, as indices, and how keys and values are stored.
struct attention_variant {
  size_t queries, keys, values, scale, scratch, operand_count;
  // The rank of keys and values. It is 3 for [items, rows, heads * columns], and larger for a cache [..., heads, rows,
  // columns].
  size_t key_rank;
  bool extends_cache = false;                // appends new keys and values to the cache
  bool allows_wide_queries = false;          // queries may have more columns than the output

  bool has_cache() const { return key_rank > 3; }
};
constexpr attention_variant tts_nlp_mha = {
    .queries = 2, .keys = 3, .values = 5, .scale = 4, .scratch = 1, .operand_count = 7, .key_rank = 3};
constexpr attention_variant tts_nlp_kv_cache_mha = {
    .queries = 4, .keys = 1, .values = 2, .scale = 7, .scratch = 3, .operand_count = 10, .key_rank = 4,
    .extends_cache = true};
constexpr attention_variant tts_nlp_kv_cache_cross_mha = {
    .queries = 2, .keys = 3, .values = 5, .scale = 4, .scratch = 1, .operand_count = 6, .key_rank = 5,
    .allows_wide_queries = true};
constexpr size_t max_operand_count = tts_nlp_kv_cache_mha.operand_count;

// Loads the operands of an attention. Returns false if an operand has no data or isn't packed.
bool load_packed_operands(const OpCall& call, std::span<view> operands) {
  if (!load_operand_shapes(call, operands)) return false;
  for (size_t i = 0; i < operands.size(); ++i) {
    operands[i].data = call.data(i);
    if (!operands[i].data || !is_packed(operands[i])) return false;
  }
  return true;
}

bool have_valid_shapes(const view& out, const view& queries, const view& keys, const view& values,
                       const attention_variant& variant) {
  if (out.rank != 3 || queries.rank != 3 || keys.rank != variant.key_rank || !have_same_sizes(keys, values))
    return false;
  const size_t batch_rank = variant.has_cache() ? variant.key_rank - 3 : 1;
  const bool has_keys = std::find(keys.size, keys.size + batch_rank, 0) == keys.size + batch_rank;
  const size_t row_length = out.size[2], query_length = queries.size[2];
  const bool has_query_length = variant.allows_wide_queries ? query_length >= row_length : query_length == row_length;
  return out.size[0] > 0 && queries.size[0] > 0 && has_keys && queries.size[1] >= out.size[1] && has_query_length;
}

struct head_sizes { size_t count, columns; };

// Returns the number of heads and the size of their rows. A cache has a separate matrix for each head, so its shape
// tells both. Otherwise, all heads are side by side in each row, and an operand has their number. Returns nullopt if
// all heads together don't have the row length of the output.
std::optional<head_sizes> get_head_sizes(const OpCall& call, const view& keys, size_t row_length,
                                         const attention_variant& variant) {
  if (variant.has_cache()) {
    const size_t count = keys.size[variant.key_rank - 3], columns = keys.size[variant.key_rank - 1];
    if (count * columns != row_length) return std::nullopt;
    return head_sizes{.count = count, .columns = columns};
  }
  constexpr size_t head_count_input = 4;
  const IR::SerializedTensor& head_count_tensor = call.input(head_count_input);
  int64_t head_count = 0;
  if (!read_ints(call.context, head_count_tensor, {&head_count, 1}) || head_count <= 0) return std::nullopt;
  const auto count = static_cast<size_t>(head_count);
  if (row_length % count != 0 || keys.size[2] != row_length) return std::nullopt;
  return head_sizes{.count = count, .columns = row_length / count};
}

// Appends the new keys and values to the cache. `operands` are those of KERNEL_TTS_NLP_KV_CACHE_MHA, see records.h.
// Returns false if their shapes don't match.
bool extend_cache(std::span<const view> operands) {
  const view &keys = operands[tts_nlp_kv_cache_mha.keys], &values = operands[tts_nlp_kv_cache_mha.values];
  const view &new_keys = operands[5], &old_keys = operands[6], &new_values = operands[8], &old_values = operands[9];
  return append_kv_cache(keys, old_keys, new_keys) && append_kv_cache(values, old_values, new_values);
}

// Loads and checks the operands of an attention kernel, and computes the attention. `variant` has the index of each
// operand, because the kernels have different orders. Without a cache, the rows of keys and values contain all heads
// side by side. In a cache, each head has its own matrix. Only KERNEL_TTS_NLP_MHA is causal: a query doesn't attend to
// later keys.
int compute_attention(const OpCall& call, const attention_variant& variant) {
  view operand_array[max_operand_count];
  const std::span operands(operand_array, variant.operand_count);
  if (!load_packed_operands(call, operands)) return -1;
  const view &out = operands[0], &queries = operands[variant.queries];
  const view &keys = operands[variant.keys], &values = operands[variant.values];
  void* const scratch = operands[variant.scratch].data;
  if (!have_valid_shapes(out, queries, keys, values, variant)) return -1;
  const auto heads = get_head_sizes(call, keys, out.size[2], variant);
  const auto scale = get_tensor_scalar_as_float(call.context, get_op_tensor(call.context, call.op, variant.scale));
  if (!heads || !scale) return -1;
  if (variant.extends_cache && !extend_cache(operands)) return -1;
  const int64_t scratch_bytes =
      get_tensor_byte_size(call.context, get_op_tensor(call.context, call.op, variant.scratch));
  if (scratch_bytes < 0 || reinterpret_cast<uintptr_t>(scratch) % alignof(float) != 0) return -1;

  const auto make_key_rows = [&](const view& tensor) {
    return variant.has_cache() ? head_rows::from_separate_heads(tensor)
                               : head_rows::from_interleaved_heads(tensor, heads->columns);
  };
  const head_attention attention = {.heads = heads->count,
                                    .head_dim = heads->columns,
                                    .out = head_rows::from_interleaved_heads(out, heads->columns),
                                    .queries = head_rows::from_interleaved_heads(queries, heads->columns),
                                    .keys = make_key_rows(keys),
                                    .values = make_key_rows(values),
                                    .is_causal = call.op.kernel_id == KERNEL_TTS_NLP_MHA,
                                    .scale = *scale};
  return attention.compute_attention(scratch, static_cast<size_t>(scratch_bytes));
}

// --- Shape inference ---

// Returns the current size of a dimension, or 0 if the operand doesn't have it.
int64_t get_size_or_zero(const ShapeCall& call, size_t operand, uint32_t dimension) {
  const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, operand);
  return dimension < tensor.rank ? get_tensor_sizes(call.context, tensor)[dimension] : 0;
}

// Sets the batch size and the number of rows of the output to those of an operand.
void copy_batch_and_rows(const ShapeCall& call, size_t operand) {
  for (uint32_t k = 0; k < 2; ++k) call.output_sizes().set_if_dynamic(k, get_size_or_zero(call, operand, k));
}

// Sets the size of output `scratch`, a tensor of bytes. Returns -1 if the size is unknown.
int set_scratch_size(const ShapeCall& call, size_t scratch, std::optional<int64_t> bytes) {
  if (!bytes || *bytes < 0) return -1;
  call.output_sizes(scratch).set_size(0, *bytes);
  return 0;
}

// Returns the size of the scratch tensor for the scores of all rows of the output, or nullopt after an overflow.
std::optional<int64_t> compute_score_bytes(const ShapeCall& call, int64_t keys, int64_t bytes_per_score) {
  const auto keys_plus_31 = checked_add<int64_t>(keys, 31);
  if (!keys_plus_31) return std::nullopt;
  const int64_t padded_keys = *keys_plus_31 / 32 * 32, rows = get_size_or_zero(call, 0, 1);
  return checked_mul(checked_mul(padded_keys, rows), bytes_per_score);
}

// The operands are listed in records.h.
int deduce_mha_shapes(const ShapeCall& call) {
  copy_batch_and_rows(call, tts_nlp_mha.queries);
  const int64_t keys = get_size_or_zero(call, tts_nlp_mha.keys, 1);
  return set_scratch_size(call, tts_nlp_mha.scratch, compute_score_bytes(call, keys, bytes_per_score));
}

int deduce_kv_cache_mha_shapes(const ShapeCall& call) {
  constexpr size_t new_keys = 5, old_keys = 6, new_values = 8, old_values = 9;
  copy_batch_and_rows(call, tts_nlp_kv_cache_mha.queries);
  const int64_t key_count = get_size_or_zero(call, new_keys, 1) + get_size_or_zero(call, old_keys, 2);
  const int64_t value_count = get_size_or_zero(call, new_values, 1) + get_size_or_zero(call, old_values, 2);
  call.output_sizes(tts_nlp_kv_cache_mha.keys).set_if_dynamic(2, key_count);
  call.output_sizes(tts_nlp_kv_cache_mha.values).set_if_dynamic(2, value_count);
  const int64_t keys = get_size_or_zero(call, tts_nlp_kv_cache_mha.keys, 2);
  return set_scratch_size(call, tts_nlp_kv_cache_mha.scratch, compute_score_bytes(call, keys, bytes_per_score));
}

int deduce_kv_cache_cross_mha_shapes(const ShapeCall& call) {
  constexpr int64_t device_bytes_per_score = 1536;       // devices need more than the kernel for this processor
  copy_batch_and_rows(call, tts_nlp_kv_cache_cross_mha.queries);
  const int64_t keys = get_size_or_zero(call, tts_nlp_kv_cache_cross_mha.keys, 3);
  return set_scratch_size(call, tts_nlp_kv_cache_cross_mha.scratch,
                          compute_score_bytes(call, keys, device_bytes_per_score));
}

int deduce_ffn_shapes(const ShapeCall& call) {
  constexpr size_t scratch = 1, input = 2, second_bias = 6;
  constexpr int64_t scratch_bytes_per_column = 66;
  copy_batch_and_rows(call, input);
  return set_scratch_size(call, scratch,
                          checked_mul(scratch_bytes_per_column, get_size_or_zero(call, second_bias, 0)));
}

int deduce_retnet_shapes(const ShapeCall& call) {
  constexpr size_t kv_output = 1, scaled_key_output = 2, queries = 6, values = 7;
  copy_batch_and_rows(call, queries);
  call.output_sizes(kv_output).set_if_dynamic(0, get_size_or_zero(call, values, 0));
  call.output_sizes(scaled_key_output).set_if_dynamic(0, 2);
  return 0;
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
  switch (call.op.kernel_id) {
    case KERNEL_TTS_NLP_KV_CACHE_MHA: return deduce_kv_cache_mha_shapes(call);
    case KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA: return deduce_kv_cache_cross_mha_shapes(call);
    case KERNEL_TTS_NLP_FFN_GELU: return deduce_ffn_shapes(call);
    case KERNEL_TTS_NLP_RETNET: return deduce_retnet_shapes(call);
    default: return deduce_mha_shapes(call);
  }
}

}  // namespace velt
