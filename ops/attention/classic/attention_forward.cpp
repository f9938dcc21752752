#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "ops/attention/classic/attention_pass.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/copy_plan.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <limits>

namespace velt {
namespace {

// --- Arguments -----------------------------------------------------------------------------------------------

bool check_key_mask(const multihead_attention_filter& f, const VELTNDArrayDescriptor& mask) {
  if (layout_rank(mask.layout) != 1)
    return log_error("VELT Multihead Attention Apply: key_mask must be a 1D tensor.\n");
  if (mask.data_type != VELTDataTypeBoolean)
    return log_error("VELT Multihead Attention Apply: key_mask must have type VELTDataTypeBoolean.\n");
  return mask.size[0] == f.source_length ||
         log_error(
             "VELT Multihead Attention Apply: key_mask must have size exactly source_length (key_mask.size[0] = %zu, "
             "source_length = %zu).\n",
             mask.size[0], f.source_length);
}

bool check_term(const multihead_attention_filter& f, size_t batch_size, const view& term) {
  const size_t expected[] = {batch_size, f.heads, f.target_length, f.source_length};
  const size_t *const e = expected + 4 - term.rank, *const s = term.size;
  const bool fits = term.rank >= 2 && term.rank <= 4 && std::equal(s, s + term.rank, e);
  if (!fits) switch (term.rank) {
      case 4:
        return log_error(
            "VELT Multihead Attention Apply: 4D add_to_attention must have shape (batch_size, num_heads, "
            "target_length, "
            "source_length) = (%zu, %zu, %zu, %zu), but passed tensor has shape (%zu, %zu, %zu, %zu).\n",
            e[0], e[1], e[2], e[3], s[0], s[1], s[2], s[3]);
      case 3:
        return log_error(
            "VELT Multihead Attention Apply: 3D add_to_attention must have shape (num_heads, target_length, "
            "source_length) = (%zu, %zu, %zu), but passed tensor has shape (%zu, %zu, %zu).\n",
            e[0], e[1], e[2], s[0], s[1], s[2]);
      case 2:
        return log_error(
            "VELT Multihead Attention Apply: 2D add_to_attention must have shape (target_length, source_length) = "
            "(%zu, "
            "%zu), but passed tensor has shape (%zu, %zu).\n",
            e[0], e[1], s[0], s[1]);
      default:
        return log_error("VELT Multihead Attention Apply: unsupported layout for argument add_to_attention.");
    }
  return is_floating(term.data_type) || term.data_type == VELTDataTypeBoolean ||
         log_error(
             "VELT Multihead Attention Apply: add_to_attention must have type VELTDataTypeBoolean or "
             "VELTDataTypeFloat32.\n");
}

// --- The pass ------------------------------------------------------------------------------------------------

class forward_pass {
 public:
  forward_pass(const multihead_attention_filter& f, const attention_call& call, const view& term, const view& key_mask,
               const attention_cache& cache, const caller_memory& workspace)
      : f_(f), call_(call), term_(term), key_mask_(key_mask), cache_(cache), threads_(thread_count_of(f.parameters)),
        height_(f.dropout ? f.target_length : std::min(f.target_length, queries_at_once)),
        items_(std::min(call.batch_size, (4 * threads_ - 1) / (f.heads * pieces()) + 1)),
        scores_bytes_(align_up(height_ * f.all_keys() * element_bytes(f.score_type), size_t{64})),
        bytes_(layout_memory()),
        has_room_(workspace.data && *workspace.size >= bytes_ + 63),
        memory_(f.parameters, has_room_ ? 0 : 1, bytes_),
        data_(reinterpret_cast<std::byte*>(
            align_up(reinterpret_cast<uintptr_t>(has_room_ ? workspace.data : memory_.data), uintptr_t{64}))) {}

  int run() {
    if (!data_) return -1;
    for (const attention_slot slot : projections) order_weights(slot);
    for (first_ = 0; first_ < call_.batch_size; first_ += items_) {
      count_ = std::min(items_, call_.batch_size - first_);
      if (const int status = compute_items(); status != 0) return status;
    }
    // Heads drew from copies of the stream, each from its own place on.
    if (f_.dropout && draws()) f_.dropout->state.forward.skip(call_.batch_size * f_.heads * words_of_head());
    return 0;
  }

 private:
  static constexpr attention_slot projections[] = {projected_queries, projected_keys, projected_values};

  size_t pieces() const { return (f_.target_length - 1) / height_ + 1; }  // of a head's queries

  // Places for some items at a time, where the cache has none, and scores for every thread.
  size_t layout_memory() {
    size_t size = threads_ * scores_bytes_;
    for (const attention_slot slot : {head_outputs, projected_values, projected_keys, projected_queries}) {
      own_[slot] = size;
      if (!cache_.place[slot]) size += align_up(items_ * f_.slot_bytes(slot), size_t{64});
    }
    for (const attention_slot slot : projections) {
      view& weights = weights_[slot] = projection_of(slot).weights;
      if (weights.stride[0] == 1 || weights.stride[1] == 1 || f_.heads == 1) continue;
      for (size_t k = 0, stride = 1; k < weights.rank; stride *= weights.size[k++])
        weights.stride[k] = static_cast<ptrdiff_t>(stride);
      ordered_[slot] = size;
      size += align_up(element_count(weights) * element_bytes(weights.data_type), size_t{64});
    }
    return size;
  }

  const head_projection& projection_of(attention_slot slot) const {
    return slot == projected_queries ? f_.query : slot == projected_keys ? f_.key : f_.value;
  }
  // Weights whose heads are neighbours are brought into the order of their product once, not for every item.
  void order_weights(attention_slot slot) {
    if (ordered_[slot] == 0) return;
    view& to = weights_[slot];
    const view& from = projection_of(slot).weights;
    to.data = data_ + ordered_[slot];
    run_copy(*plan_copy(to, from), threads_ == 1, to.data, to.data_type, from.data, from.data_type);
  }

  // An item's part of a slot; `item` counts from the first one at hand.
  std::byte* at(attention_slot slot, size_t item) const {
    const size_t bytes = f_.slot_bytes(slot);
    return cache_.place[slot] ? cache_.place[slot] + (first_ + item) * bytes
                              : data_ + own_[slot] + item * bytes;
  }
  ptrdiff_t item_stride(attention_slot slot) const { return static_cast<ptrdiff_t>(f_.slot_elements(slot)); }
  view matrix(attention_slot slot, size_t item, size_t head) const {
    return head_matrix(f_, slot, at(slot, item), f_.slot_type(slot), head);
  }

  int compute_items() {
    int status = project(projected_queries, call_.query, f_.query.bias.data);
    if (status == 0) status = project(projected_keys, call_.key, f_.uses_key_bias());
    if (status == 0) status = project(projected_values, call_.value, f_.value.bias.data);
    if (status != 0) return status;
    add_positions(projected_keys, f_.key_extra);
    add_positions(projected_values, f_.value_extra);

    std::atomic<int> attended = 0;
    parallel_apply(count_ * f_.heads * pieces(), threads_, [&](size_t i, size_t worker) {
      const size_t begin = i % pieces() * height_, head = i / pieces();
      if (attend(head / f_.heads, head % f_.heads,
                 {begin, std::min(begin + height_, f_.target_length)}, worker) != 0)
        attended = -1;
    });
    return attended != 0 ? attended.load() : join_heads();
  }

  int project(attention_slot slot, const attention_input& in, bool has_bias) const {
    const head_projection& p = projection_of(slot);
    const view& weights = weights_[slot];
    for (size_t i = 0; i < count_ * f_.heads && has_bias; ++i) {
      view to = matrix(slot, i / f_.heads, i % f_.heads);
      to.size[0] = p.input.size[0];
      fill_with_bias(to, p.bias, i % f_.heads);
    }
    view from = p.input, to = matrix(slot, 0, 0);
    from.data = element_ptr(in.data, from.data_type, first_ * in.stride);
    to.size[0] = from.size[0];
    if (p.all_heads) to.size[1] *= f_.heads;
    loop_nest<3> batch;
    batch.add(count_, {item_stride(slot), static_cast<ptrdiff_t>(in.stride), 0});
    if (!p.all_heads) batch.add(f_.heads, {to.stride[1] * static_cast<ptrdiff_t>(p.columns()), 0, weights.stride[2]});
    return multiply(from, p.all_heads ? all_matrices_of(weights) : matrix_of(weights, 0), to, 1, has_bias, batch,
                    threads_);
  }

  // The positions behind the source's.
  void add_positions(attention_slot slot, const view& extra) const {
    const size_t keys = f_.all_keys();
    const VELTDataType type = f_.slot_type(slot);
    for (size_t i = 0; i < count_ * f_.heads && keys != f_.source_length; ++i) {
      const view to = matrix(slot, i / f_.heads, i % f_.heads);
      for (size_t j = 0; j < to.size[1]; ++j) {
        const auto write = [&](size_t position, float value) {
          convert_elements(1, VELTDataTypeFloat32, &value, type, element_ptr(to.data, type, j * keys + position));
        };
        if (extra.data) write(f_.source_length, value_at(extra, j, i % f_.heads));
        if (f_.add_zero) write(keys - 1, 0);
      }
    }
  }

  int attend(size_t item, size_t head, range queries, size_t worker) {
    const size_t n = queries.end - queries.begin, keys = f_.all_keys();
    const view own =
        matrix_view(data_ + worker * scores_bytes_, f_.score_type, n, keys, 1, static_cast<ptrdiff_t>(height_));
    const view scores =
        cache_.place[attention_weights] ? rows_of(matrix(attention_weights, item, head), queries) : own;
    if (term_.data) write_term(scores, item, head, queries);
    const float scale = 1 / std::sqrt(static_cast<float>(f_.key.columns()));
    int status = multiply(rows_of(matrix(projected_queries, item, head), queries),
                          transposed(matrix(projected_keys, item, head)), scores, scale, term_.data);
    if (status != 0) return status;
    normalise(scores, item);
    view weights = scores;
    if (f_.dropout) {
      if (cache_.place[dropped_attention]) weights = matrix(dropped_attention, item, head);
      status = drop((first_ + item) * f_.heads + head, scores, weights);
    }
    if (status != 0) return status;
    return multiply(weights, matrix(projected_values, item, head), rows_of(matrix(head_outputs, item, head), queries),
                    1, false);
  }

  // What is added to the scores; 0 for the positions that were added.
  void write_term(const view& scores, size_t item, size_t head, range queries) const {
    const ptrdiff_t* const stride = term_.stride + term_.rank;
    const auto step = [&](size_t dimension, size_t position) {
      return term_.rank < dimension ? 0 : static_cast<size_t>(stride[-static_cast<ptrdiff_t>(dimension)]) * position;
    };
    const size_t first = step(4, first_ + item) + step(3, head) + step(2, queries.begin);
    const auto columns = static_cast<size_t>(scores.stride[1]), n = scores.size[0];
    if (term_.data_type == VELTDataTypeBoolean) {
      const auto* const is_hidden = static_cast<const uint8_t*>(term_.data) + first;
      for (size_t s = 0; s < f_.source_length; ++s)
        for (size_t t = 0; t < n; ++t) write(scores, t, s, is_hidden[step(2, t) + step(1, s)] ? minus_infinity : 0);
    } else {
      const view from =
          matrix_view(element_ptr(term_, first), term_.data_type, n, f_.source_length, stride[-2], stride[-1]);
      view to = scores;
      to.size[1] = f_.source_length;
      run_copy(*plan_copy(to, from), true, to.data, to.data_type, from.data, from.data_type);
    }
    for (size_t s = f_.source_length; s < scores.size[1]; ++s)
      std::memset(element_ptr(scores, s * columns), 0, n * element_bytes(scores.data_type));
  }

  static constexpr float minus_infinity = -std::numeric_limits<float>::infinity();

  static void write(const view& scores, size_t t, size_t s, float value) {
    const size_t place = s * static_cast<size_t>(scores.stride[1]) + t;
    if (scores.data_type == VELTDataTypeFloat32) static_cast<float*>(scores.data)[place] = value;
    else if (scores.data_type == VELTDataTypeFloat16) static_cast<half*>(scores.data)[place] = to_half(value);
    else static_cast<bf16*>(scores.data)[place] = to_bf16(value);
  }

  // Masks keys, then makes weights of the scores. A query without any key has no weights: 0 everywhere.
  void normalise(const view& scores, size_t item) const {
    const size_t n = scores.size[0], keys = scores.size[1];
    const auto column = static_cast<size_t>(scores.stride[1]);
    if (key_mask_.data) {
      const auto* const mask = static_cast<const uint8_t*>(key_mask_.data) + (first_ + item) * call_.key_mask_stride;
      for (size_t s = 0; s < f_.source_length; ++s)
        if (mask[static_cast<ptrdiff_t>(s) * key_mask_.stride[0]] == 1)
          for (size_t t = 0; t < n; ++t) write(scores, t, s, minus_infinity);
    }
    std::array<bool, queries_at_once> is_empty{};
    const bool may_be_empty = key_mask_.data || term_.data;
    for (size_t begin = 0; begin < n; begin += queries_at_once) {
      const size_t end = std::min(n, begin + queries_at_once);
      void* const data = element_ptr(scores, begin);
      if (may_be_empty) find_empty(scores, data, end - begin, is_empty.data());
      softmax_columns(scores.data_type, softmax_kind::softmax, data, data, keys, end - begin, column, column);
      for (size_t t = begin; t < end; ++t)
        for (size_t s = 0; s < keys && is_empty[t - begin]; ++s) write(scores, t, s, 0);
    }
  }

  // Which of n neighbouring queries have a score of minus infinity for every key. Mostly the first key tells.
  static void find_empty(const view& scores, const void* first, size_t n, bool* is_empty) {
    const auto find = [&]<class T>(const T* line, T minus) {
      std::fill_n(is_empty, n, true);
      for (size_t s = 0, left = n; s < scores.size[1] && left > 0; ++s, line += scores.stride[1]) {
        left = 0;
        for (size_t t = 0; t < n; ++t) {
          is_empty[t] = is_empty[t] & (line[t] == minus);
          left += is_empty[t];
        }
      }
    };
    if (scores.data_type == VELTDataTypeFloat32) return find(static_cast<const float*>(first), minus_infinity);
    const bool is_half = scores.data_type == VELTDataTypeFloat16;
    find(static_cast<const uint16_t*>(first), is_half ? to_half(minus_infinity).bits : to_bf16(minus_infinity).bits);
  }

  size_t words_of_head() const { return f_.target_length * f_.all_keys(); }
  // As the dropout itself: a validation, at rate 0, uses up no words.
  bool draws() const { return f_.dropout->rate != 0; }

  int drop(size_t index, const view& from, const view& to) const {
    dropout_filter own = *f_.dropout;
    if (draws()) own.state.forward.skip(index * words_of_head());
    if (cache_.place[dropout_states])
      std::memcpy(cache_.place[dropout_states] + index * sizeof own.state, &own.state, sizeof own.state);
    return dropout_filter_apply(own, {.batch_size = 1, .in = from.data, .out = to.data});
  }

  int join_heads() const {
    view out = f_.output;
    const auto stride = static_cast<ptrdiff_t>(call_.output.stride);
    const auto at_item = [&](size_t item) {
      out.data = element_ptr(call_.output.data, out.data_type, (first_ + item) * call_.output.stride);
      return out;
    };
    for (size_t item = 0; item < count_ && f_.output_bias.data; ++item)
      fill_with_bias(at_item(item), f_.output_bias, 0);
    view heads = matrix(head_outputs, 0, 0);
    heads.size[1] *= f_.heads;
    loop_nest<3> batch;
    batch.add(count_, {stride, item_stride(head_outputs), 0});
    return multiply(heads, f_.output_weights, at_item(0), 1, f_.output_bias.data, batch, threads_);
  }

  const multihead_attention_filter& f_;
  const attention_call& call_;
  const view &term_, &key_mask_;
  const attention_cache& cache_;
  const size_t threads_;
  const size_t height_, items_;              // queries of one piece, and items that are computed at a time
  const size_t scores_bytes_;
  std::array<size_t, attention_slots> own_{}, ordered_{};      // 0: weights that are read where they are
  std::array<view, attention_slots> weights_{};                // of each projection
  const size_t bytes_;
  const bool has_room_;                      // in the caller's workspace
  const call_memory memory_;
  std::byte* const data_;
  size_t first_ = 0, count_ = 0;             // the items at hand
};

}  // namespace

int multihead_attention_filter_apply(const multihead_attention_filter& f, const attention_call& call,
                                     const caller_memory& cache_memory, const caller_memory& workspace) {
  view term, key_mask;
  if (call.key_mask && (!check_key_mask(f, *call.key_mask) || ndarray_to_canonical(*call.key_mask, key_mask) != 0))
    return -1;
  if (call.add_to_attention &&
      (ndarray_to_canonical(*call.add_to_attention, term) != 0 || !check_term(f, call.batch_size, term)))
    return -1;
  if (cache_memory.data && !cache_memory.size)
    return refuse_with_errno(
        "VELT Multihead Attention Apply: If backprop_cache is non-NULL, backprop_cache_size must also be non-NULL");

  if (!checked_mul(call.batch_size, f.cache_bytes()))
    return refuse_with_errno("VELT Multihead Attention Apply: invalid batch size");
  const bool asks_cache = cache_memory.size && !cache_memory.data, asks_workspace = workspace.size && !workspace.data;
  const attention_cache cache(f, call.batch_size, static_cast<std::byte*>(cache_memory.data),
                              asks_cache          ? ~size_t{0}
                              : cache_memory.data ? *cache_memory.size
                                                  : 0);
  if (asks_cache) *cache_memory.size = cache.bytes;
  if (asks_workspace) *workspace.size = cache.workspace;
  if (asks_cache || asks_workspace) return 0;
  if (workspace.data && !workspace.size)
    return refuse_with_errno(
        "VELT Multihead Attention Apply: If workspace is non-NULL, workspace_size must also be non-NULL");
  if (workspace.data && *workspace.size < cache.workspace)
    return refuse_with_errno(
        "VELT Multihead Attention Apply: Supplied workspace is too small (size %ld, but required %ld)",
        static_cast<long>(*workspace.size), static_cast<long>(cache.workspace));
  if (call.batch_size == 0) return 0;
  if (!call.query.data || !call.key.data || !call.value.data || !call.output.data || !f.has_weights())
    return refuse_with_errno("VELT Multihead Attention Apply: inputs, weights and output must not be NULL");
  return forward_pass(f, call, term, key_mask, cache, workspace).run();
}

}  // namespace velt
