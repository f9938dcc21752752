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
  half* data = nullptr;
  size_t count = 0;
  ptrdiff_t row_step = 0, head_step = 0;

  view of_head(size_t head, size_t columns) const {      // [columns, rows]
    view m;
    m.rank = 2;
    m.size[0] = columns, m.size[1] = count;
    m.stride[0] = 1, m.stride[1] = row_step;
    m.data = data + static_cast<ptrdiff_t>(head) * head_step;
    m.data_type = fp16;
    return m;
  }
};

struct attention {
  size_t heads = 0, head_dim = 0;
  head_rows out, queries, keys, values;
  bool is_causal = false;
  float scale = 1;
  std::byte* scratch = nullptr;
  size_t scratch_bytes = 0;

  // Scores in fp32, then weights in fp16. Rows begin at multiples of 32.
  size_t row() const { return align_up<size_t>(keys.count, 32); }

  int run() const {
    const size_t rows = out.count, n = keys.count, size = rows * row();
    if (rows == 0 || heads == 0) return 0;
    if (n == 0 || (is_causal && rows > n) || scratch_bytes / 6 < size) return -1;
    auto* const scores = reinterpret_cast<float*>(scratch);
    auto* const weights = reinterpret_cast<half*>(scores + size);
    view score_matrix, weight_matrix;                    // [keys, queries]
    score_matrix.rank = 2;
    score_matrix.size[0] = n, score_matrix.size[1] = rows;
    score_matrix.stride[0] = 1, score_matrix.stride[1] = static_cast<ptrdiff_t>(row());
    weight_matrix = score_matrix;
    score_matrix.data = scores, score_matrix.data_type = VELTDataTypeFloat32;
    weight_matrix.data = weights, weight_matrix.data_type = fp16;
    for (size_t head = 0; head < heads; ++head) {
      view of_queries = queries.of_head(head, head_dim);
      of_queries.size[1] = rows;
      if (gemm_batch(turned(keys.of_head(head, head_dim)), of_queries, score_matrix, {}, 1, 0, {}) != 0) return -1;
      std::memset(weights, 0, size * sizeof(half));
      for (size_t i = 0; i < rows; ++i)
        if (!for_this_processor(panel_table)
                 .softmax_row(weights + i * row(), scores + i * row(), is_causal ? i + 1 : n, scale))
          platform::log("VELT MHA: softmax result is 0.0f");
      if (gemm_batch(values.of_head(head, head_dim), weight_matrix, out.of_head(head, head_dim), {}, 1, 0, {}) != 0)
        return -1;
    }
    return 0;
  }
};

// The operands with their data. False when one is missing, has another rank or is not packed.
template <size_t N>
bool load_packed(const OpCall& call, const std::array<std::pair<size_t, size_t>, N>& places,
                 std::array<view, N>& views) {
  for (size_t i = 0; i < N; ++i) {
    const auto [operand, rank] = places[i];
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, operand);
    if (has_unknown_size(call.context, tensor)) return false;
    view& v = views[i];
    v = make_tensor_shape_view(call.context, tensor);
    v.data = call.data(operand);
    if (v.rank != rank || !v.data) return false;
    ptrdiff_t stride = 1;
    for (size_t d = rank; d-- > 0; stride *= static_cast<ptrdiff_t>(v.size[d]))
      if (v.size[d] != 1 && v.stride[d] != stride) return false;
  }
  return true;
}

bool load_scale(const OpCall& call, size_t operand, attention& a) {
  const auto scale = get_tensor_scalar_as_float(call.context, get_op_tensor(call.context, call.op, operand));
  a.scale = scale.value_or(0);
  return scale.has_value();
}

bool load_scratch(const OpCall& call, size_t operand, attention& a) {
  const int64_t bytes = get_tensor_byte_size(call.context, get_op_tensor(call.context, call.op, operand));
  a.scratch = static_cast<std::byte*>(call.data(operand));
  a.scratch_bytes = bytes > 0 ? static_cast<size_t>(bytes) : 0;
  return a.scratch && reinterpret_cast<uintptr_t>(a.scratch) % alignof(float) == 0;
}

// [items, rows, columns], of which the first item counts.
head_rows rows_of(const view& v, size_t head_dim) {
  return {static_cast<half*>(v.data), v.size[1], static_cast<ptrdiff_t>(v.size[2]), static_cast<ptrdiff_t>(head_dim)};
}
// [..., heads, rows, columns]
head_rows cached_rows(const view& v) {
  const size_t rows = v.size[v.rank - 2], columns = v.size[v.rank - 1];
  return {static_cast<half*>(v.data), rows, static_cast<ptrdiff_t>(columns), static_cast<ptrdiff_t>(rows * columns)};
}

bool has_item(const view& v) { return v.size[0] > 0; }

int tts_nlp_mha(const OpCall& call) {
  std::array<view, 4> v;
  if (!load_packed<4>(call, {{{0, 3}, {2, 3}, {3, 3}, {5, 3}}}, v)) return -1;
  const auto& [out, queries, keys, values] = v;
  int64_t heads = 0;
  attention a;
  if (!read_ints(call.context, get_op_tensor(call.context, call.op, 6), std::span(&heads, 1)) ||
      !load_scale(call, 4, a) || !load_scratch(call, 1, a))
    return -1;
  const size_t width = out.size[2];
  if (heads <= 0 || width % static_cast<size_t>(heads) != 0 || !std::ranges::all_of(v, has_item)) return -1;
  if (queries.size[1] < out.size[1] || values.size[1] != keys.size[1]) return -1;
  for (const view* each : {&queries, &keys, &values})
    if (each->size[2] != width) return -1;
  a.heads = static_cast<size_t>(heads);
  a.head_dim = width / a.heads;
  a.out = rows_of(out, a.head_dim), a.queries = rows_of(queries, a.head_dim);
  a.keys = rows_of(keys, a.head_dim), a.values = rows_of(values, a.head_dim);
  a.is_causal = call.op.kernel_id == KERNEL_TTS_NLP_MHA;
  return a.run();
}

// Every head's old rows, then its new ones. Nothing moves when the cache grows where it is.
bool append(const view& to, const view& old, const view& added) {
  const size_t heads = to.size[1], rows = to.size[2], columns = to.size[3];
  const size_t before = old.size[2], width = heads * columns;
  if (old.size[1] != heads || old.size[3] != columns || before > rows || added.size[1] != rows - before ||
      added.size[2] != width || !has_item(to) || !has_item(old) || !has_item(added))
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

int tts_nlp_kv_cache_mha(const OpCall& call) {
  std::array<view, 8> v;
  if (!load_packed<8>(call, {{{0, 3}, {1, 4}, {2, 4}, {4, 3}, {5, 3}, {6, 4}, {8, 3}, {9, 4}}}, v)) return -1;
  const auto& [out, keys, values, queries, new_keys, old_keys, new_values, old_values] = v;
  attention a;
  a.heads = keys.size[1], a.head_dim = keys.size[3];
  const size_t width = a.heads * a.head_dim;
  if (out.size[2] != width || queries.size[2] != width || queries.size[1] < out.size[1] || !same_sizes(keys, values) ||
      !has_item(out) || !has_item(queries) || !load_scale(call, 7, a))
    return -1;
  if (!append(keys, old_keys, new_keys) || !append(values, old_values, new_values) || !load_scratch(call, 3, a))
    return -1;
  a.out = rows_of(out, a.head_dim), a.queries = rows_of(queries, a.head_dim);
  a.keys = cached_rows(keys), a.values = cached_rows(values);
  return a.run();
}

int tts_nlp_kv_cache_cross_mha(const OpCall& call) {
  std::array<view, 4> v;
  if (!load_packed<4>(call, {{{0, 3}, {2, 3}, {3, 5}, {5, 5}}}, v)) return -1;
  const auto& [out, queries, keys, values] = v;
  attention a;
  a.heads = keys.size[2], a.head_dim = keys.size[4];
  const size_t width = a.heads * a.head_dim;
  if (out.size[2] != width || queries.size[2] < width || queries.size[1] < out.size[1] || !same_sizes(keys, values) ||
      !std::ranges::all_of(v, has_item) || keys.size[1] == 0 || !load_scale(call, 4, a) || !load_scratch(call, 1, a))
    return -1;
  a.out = rows_of(out, a.head_dim), a.queries = rows_of(queries, a.head_dim);
  a.keys = cached_rows(keys), a.values = cached_rows(values);
  return a.run();
}

}  // namespace

int execute_tts_nlp_op(const OpCall& call) {
  switch (call.op.kernel_id) {
    case KERNEL_TTS_NLP_MHA:
    case KERNEL_TTS_NLP_CROSS_MHA: return tts_nlp_mha(call);
    case KERNEL_TTS_NLP_KV_CACHE_MHA: return tts_nlp_kv_cache_mha(call);
    case KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA: return tts_nlp_kv_cache_cross_mha(call);
    default: return call.fail(8, "VELT: code path not supported on this device.");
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
