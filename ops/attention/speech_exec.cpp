// Attention of speech models: half precision, a head after the other, with scores in fp32. Some variants keep the keys
// and values of earlier calls.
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

// Rows of elements, of which each head has its part.
struct head_rows {
  half* data;
  size_t count, row_step, head_step;

  // [items, rows, heads * columns], of which the first item counts.
  static head_rows joined(const view& v, size_t columns) {
    return {static_cast<half*>(v.data), v.size[1], v.size[2], columns};
  }
  // [..., heads, rows, columns]
  static head_rows apart(const view& v) {
    const size_t rows = v.size[v.rank - 2], columns = v.size[v.rank - 1];
    return {static_cast<half*>(v.data), rows, columns, rows * columns};
  }
  view of_head(size_t head, size_t columns, size_t rows) const {         // [columns, rows]
    return matrix_view(data + head * head_step, fp16, columns, rows, 1, static_cast<ptrdiff_t>(row_step));
  }
};

struct attention {
  size_t heads, head_dim;
  head_rows out, queries, keys, values;
  bool is_causal;
  float scale;

  // `scratch`: scores in fp32, then weights in fp16. Rows begin at multiples of 32.
  int run(void* scratch, size_t scratch_bytes) const {
    const size_t rows = out.count, n = keys.count, row = align_up<size_t>(n, 32), size = rows * row;
    if (rows == 0 || heads == 0) return 0;
    if (n == 0 || (is_causal && rows > n) || scratch_bytes / 6 < size) return -1;
    auto* const scores = static_cast<float*>(scratch);
    auto* const weights = reinterpret_cast<half*>(scores + size);
    const auto of_queries = [&](const void* data, VELTDataType type) {   // [keys, queries]
      return matrix_view(data, type, n, rows, 1, static_cast<ptrdiff_t>(row));
    };
    for (size_t head = 0; head < heads; ++head) {
      if (gemm_batch(transposed(keys.of_head(head, head_dim, n)), queries.of_head(head, head_dim, rows),
                     of_queries(scores, VELTDataTypeFloat32), {}, 1, 0, {}) != 0)
        return -1;
      std::memset(weights, 0, size * sizeof(half));
      for (size_t i = 0; i < rows; ++i)
        if (!for_this_processor(panel_table)
                 .softmax_row(weights + i * row, scores + i * row, is_causal ? i + 1 : n, scale))
          platform::log("VELT MHA: softmax result is 0.0f");
      if (gemm_batch(values.of_head(head, head_dim, n), of_queries(weights, fp16), out.of_head(head, head_dim, rows),
                     {}, 1, 0, {}) != 0)
        return -1;
    }
    return 0;
  }
};

// Every head's old rows, then its new ones. Nothing moves when the cache grows where it is.
bool append(const view& to, const view& old, const view& added) {
  if (old.rank != 4 || added.rank != 3) return false;
  const size_t heads = to.size[1], rows = to.size[2], columns = to.size[3];
  const size_t before = old.size[2], width = heads * columns;
  if (old.size[1] != heads || old.size[3] != columns || before > rows || added.size[1] != rows - before ||
      added.size[2] != width || old.size[0] == 0 || added.size[0] == 0)
    return false;
  if (to.data == old.data) return true;
  half* out = static_cast<half*>(to.data);
  for (size_t head = 0; head < heads; ++head) {
    out = std::copy_n(static_cast<const half*>(old.data) + head * before * columns, before * columns, out);
    for (size_t i = 0; i < rows - before; ++i)
      out = std::copy_n(static_cast<const half*>(added.data) + i * width + head * columns, columns, out);
  }
  return true;
}

// Where a variant has its operands, and how many dimensions keys and values have: [items, rows, heads * columns], or
// those of a cache, [..., heads, rows, columns].
struct variant { size_t queries, keys, values, scale, scratch, count, rank; };
constexpr variant tts_nlp_mha{2, 3, 5, 4, 1, 7, 3},
    tts_nlp_kv_cache_mha{4, 1, 2, 7, 3, 10, 4},          // whose cache grows
    tts_nlp_kv_cache_cross_mha{2, 3, 5, 4, 1, 6, 5};

int attend(const OpCall& call, const variant& at) {
  view v[tts_nlp_kv_cache_mha.count];
  if (!load_shapes(call, {v, at.count})) return -1;
  for (size_t i = 0; i < at.count; ++i)
    if (!(v[i].data = call.data(i)) || !is_packed(v[i])) return -1;
  const view &out = v[0], &queries = v[at.queries], &keys = v[at.keys], &values = v[at.values];
  const bool is_plain = at.rank == tts_nlp_mha.rank;
  const size_t* const end_of_items = keys.size + (is_plain ? 1 : at.rank - 3);
  if (out.rank != 3 || queries.rank != 3 || keys.rank != at.rank || !same_sizes(keys, values) || out.size[0] == 0 ||
      queries.size[0] == 0 || std::find(keys.size, end_of_items, 0) != end_of_items)
    return -1;

  int64_t heads = static_cast<int64_t>(keys.size[at.rank - 3]);
  if (is_plain && (!read_ints(call.context, call.input(4), {&heads, 1}) || heads <= 0)) return -1;
  const size_t width = out.size[2], count = static_cast<size_t>(heads),
               columns = is_plain ? width / count : keys.size[at.rank - 1];
  const auto scale = get_tensor_scalar_as_float(call.context, get_op_tensor(call.context, call.op, at.scale));
  if (count * columns != width || (is_plain && keys.size[2] != width) || queries.size[1] < out.size[1] ||
      (at.rank == tts_nlp_kv_cache_cross_mha.rank ? queries.size[2] < width : queries.size[2] != width) || !scale)
    return -1;
  if (at.rank == tts_nlp_kv_cache_mha.rank && (!append(keys, v[6], v[5]) || !append(values, v[9], v[8]))) return -1;
  const int64_t bytes = get_tensor_byte_size(call.context, get_op_tensor(call.context, call.op, at.scratch));
  if (bytes < 0 || reinterpret_cast<uintptr_t>(v[at.scratch].data) % alignof(float) != 0) return -1;
  const auto rows_of = [&](const view& of) { return is_plain ? head_rows::joined(of, columns) : head_rows::apart(of); };
  return attention{count, columns, head_rows::joined(out, columns), head_rows::joined(queries, columns), rows_of(keys),
                   rows_of(values), call.op.kernel_id == KERNEL_TTS_NLP_MHA, *scale}
      .run(v[at.scratch].data, static_cast<size_t>(bytes));
}

}  // namespace

int execute_tts_nlp_op(const OpCall& call) {
  switch (call.op.kernel_id) {
    case KERNEL_TTS_NLP_MHA:
    case KERNEL_TTS_NLP_CROSS_MHA: return attend(call, tts_nlp_mha);
    case KERNEL_TTS_NLP_KV_CACHE_MHA: return attend(call, tts_nlp_kv_cache_mha);
    case KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA: return attend(call, tts_nlp_kv_cache_cross_mha);
    default: return call.fail(error, "VELT: code path not supported on this device.");
  }
}

int deduce_tts_nlp_shapes(const ShapeCall& call) {
  const uint32_t id = call.op.kernel_id;
  const bool extends_cache = id == KERNEL_TTS_NLP_KV_CACHE_MHA, reads_cache = id == KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA,
             is_retention = id == KERNEL_TTS_NLP_RETNET;
  const auto operand = [&](size_t i) -> auto& { return get_op_tensor(call.context, call.op, i); };
  // A dimension's current size; 0 where there is none.
  const auto size = [&](size_t i, uint32_t k) {
    return k < operand(i).rank ? get_tensor_sizes(call.context, operand(i))[k] : 0;
  };
  // The rows of the output are those of the queries.
  const size_t queries = is_retention ? 6 : extends_cache ? 4 : 2;
  for (uint32_t k = 0; k < 2; ++k) call.sizes().set(k, size(queries, k));
  if (extends_cache) {
    call.sizes(1).set(2, size(5, 1) + size(6, 2));
    call.sizes(2).set(2, size(8, 1) + size(9, 2));
  }
  if (is_retention) {
    call.sizes(1).set(0, size(7, 0));
    call.sizes(2).set(0, 2);
    return 0;
  }
  const int64_t keys = extends_cache ? size(1, 2) : size(3, reads_cache ? 3 : 1);
  const auto row = checked_add<int64_t>(keys, 31);
  const auto padded = row ? checked_mul<int64_t>(*row / 32 * 32, size(0, 1)) : row;
  const auto bytes = id == KERNEL_TTS_NLP_FFN_GELU ? checked_mul<int64_t>(66, size(6, 0))
                     : padded                      ? checked_mul<int64_t>(reads_cache ? 1536 : 6, *padded)
                                                   : padded;
  if (!bytes || *bytes < 0) return -1;
  call.sizes(extends_cache ? 3 : 1).force(0, *bytes);
  return 0;
}

}  // namespace velt
