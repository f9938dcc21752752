#include "foundation/checked.h"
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

bool check_key_mask(const multihead_attention_filter& filter, const VELTNDArrayDescriptor& mask) {
  if (layout_rank(mask.layout) != 1)
    return log_error("VELT Multihead Attention Apply: key_mask must be a 1D tensor.\n");
  if (mask.data_type != VELTDataTypeBoolean)
    return log_error("VELT Multihead Attention Apply: key_mask must have type VELTDataTypeBoolean.\n");
  if (mask.size[0] == filter.source_length) return true;
  return log_error(
      "VELT Multihead Attention Apply: key_mask must have size exactly source_length (key_mask.size[0] = %zu, "
      "source_length = %zu).\n",
      mask.size[0], filter.source_length);
}

// Logs that an additive mask with two, three or four dimensions has other sizes than expected. Returns false.
bool log_mask_shape_error(size_t rank, const size_t* expected, const size_t* actual) {
  if (rank == 4)
    return log_error(
        "VELT Multihead Attention Apply: 4D add_to_attention must have shape (batch_size, num_heads, target_length, "
        "source_length) = (%zu, %zu, %zu, %zu), but passed tensor has shape (%zu, %zu, %zu, %zu).\n",
        expected[0], expected[1], expected[2], expected[3], actual[0], actual[1], actual[2], actual[3]);
  if (rank == 3)
    return log_error(
        "VELT Multihead Attention Apply: 3D add_to_attention must have shape (num_heads, target_length, "
        "source_length) = (%zu, %zu, %zu), but passed tensor has shape (%zu, %zu, %zu).\n",
        expected[0], expected[1], expected[2], actual[0], actual[1], actual[2]);
  return log_error(
      "VELT Multihead Attention Apply: 2D add_to_attention must have shape (target_length, source_length) = (%zu, "
      "%zu), but passed tensor has shape (%zu, %zu).\n",
      expected[0], expected[1], actual[0], actual[1]);
}

// Whether an additive mask has the last two, three or four of the dimensions [items, heads, queries, keys].
bool check_additive_mask(const multihead_attention_filter& filter, size_t batch_size, const view& mask) {
  if (mask.rank < 2 || mask.rank > 4)
    return log_error("VELT Multihead Attention Apply: unsupported layout for argument add_to_attention.");
  const size_t all_sizes[] = {batch_size, filter.heads, filter.target_length, filter.source_length};
  const size_t* const expected_sizes = std::end(all_sizes) - mask.rank;
  if (!std::equal(mask.size, mask.size + mask.rank, expected_sizes))
    return log_mask_shape_error(mask.rank, expected_sizes, mask.size);
  if (is_floating(mask.data_type) || mask.data_type == VELTDataTypeBoolean) return true;
  return log_error(
      "VELT Multihead Attention Apply: add_to_attention must have type VELTDataTypeBoolean or "
      "VELTDataTypeFloat32.\n");
}

// --- Scores: column-major matrices [queries, keys] -----------------------------------------------------------

constexpr float minus_infinity = -std::numeric_limits<float>::infinity();

void store_score(const view& scores, size_t query, size_t key, float value) {
  const size_t offset = key * static_cast<size_t>(scores.stride[1]) + query;
  if (scores.data_type == VELTDataTypeFloat32) static_cast<float*>(scores.data)[offset] = value;
  else if (scores.data_type == VELTDataTypeFloat16) static_cast<half*>(scores.data)[offset] = to_half(value);
  else static_cast<bf16*>(scores.data)[offset] = to_bf16(value);
}

// Sets scores to minus infinity where the boolean mask is true, and to 0 elsewhere.
void store_boolean_mask(const view& scores, const view& mask) {
  const auto* const is_masked = static_cast<const uint8_t*>(mask.data);
  for (size_t key = 0; key < mask.size[1]; ++key)
    for (size_t query = 0; query < mask.size[0]; ++query) {
      const ptrdiff_t offset =
          static_cast<ptrdiff_t>(query) * mask.stride[0] + static_cast<ptrdiff_t>(key) * mask.stride[1];
      store_score(scores, query, key, is_masked[offset] ? minus_infinity : 0);
    }
}

// Sets is_fully_masked[i] to whether all scores of query i are `masked_score`. The scores [queries, keys] are
// column-major, so the scores of all queries for one key are contiguous. Stops as soon as every query has an unmasked
// key.
template <class T> void find_masked_queries(const view& scores, T masked_score, bool* is_fully_masked) {
  const size_t query_count = scores.size[0];
  std::fill_n(is_fully_masked, query_count, true);
  const T* key_scores = static_cast<const T*>(scores.data);
  for (size_t key = 0; key < scores.size[1]; ++key) {
    for (size_t query = 0; query < query_count; ++query) {
      const bool is_masked = key_scores[query] == masked_score;
      is_fully_masked[query] = is_fully_masked[query] && is_masked;
    }
    const bool has_fully_masked_query = std::count(is_fully_masked, is_fully_masked + query_count, true) > 0;
    if (!has_fully_masked_query) return;
    key_scores += scores.stride[1];
  }
}
void find_masked_queries(const view& scores, bool* is_fully_masked) {
  if (scores.data_type == VELTDataTypeFloat32)
    return find_masked_queries<float>(scores, minus_infinity, is_fully_masked);
  const bool is_half = scores.data_type == VELTDataTypeFloat16;
  const uint16_t masked_bits = is_half ? to_half(minus_infinity).bits : to_bf16(minus_infinity).bits;
  find_masked_queries<uint16_t>(scores, masked_bits, is_fully_masked);
}

// Replaces the scores of up to `max_queries_per_chunk` queries by their softmax. If all keys of a query are masked, its
// attention weights are 0, not NaN.
void apply_masked_softmax(const view& scores) {
  const size_t query_count = scores.size[0], key_count = scores.size[1];
  const auto key_stride = static_cast<size_t>(scores.stride[1]);
  std::array<bool, max_queries_per_chunk> is_fully_masked;
  find_masked_queries(scores, is_fully_masked.data());
  softmax_columns(scores.data_type, softmax_kind::softmax, scores.data, scores.data, key_count, query_count, key_stride,
                  key_stride);
  for (size_t query = 0; query < query_count; ++query) {
    if (!is_fully_masked[query]) continue;
    for (size_t key = 0; key < key_count; ++key) store_score(scores, query, key, 0);
  }
}

// --- Forward pass --------------------------------------------------------------------------------------------

// Computes the layer for some batch items at a time: first the queries, keys and values of all heads, then the
// attention of each head, and then the output projection.
class attention_forward_computation {
 public:
  // Uses the workspace of the caller if it is large enough, and otherwise allocates memory. Members are initialized in
  // the order of their declarations, and each may depend on those before it. With dropout, a chunk has all queries of a
  // head, because the dropout layer processes all attention weights of a head at once.
  attention_forward_computation(const multihead_attention_filter& filter, const attention_call& call,
                                const view& additive_mask, const view& key_mask, const attention_cache& cache,
                                const caller_buffer& workspace)
      : filter_(filter), call_(call), additive_mask_(additive_mask), key_mask_(key_mask), cache_(cache),
        threads_(layer_thread_count(filter.parameters)),
        queries_per_chunk_(filter.dropout ? filter.target_length
                                          : std::min(filter.target_length, max_queries_per_chunk)),
        items_per_chunk_(choose_items_per_chunk()),
        scores_bytes_(align_up(queries_per_chunk_ * filter.key_count() * element_bytes(filter.score_type), alignment)),
        memory_size_(plan_memory()),
        uses_workspace_(workspace.data && *workspace.size >= memory_size_ + alignment - 1),
        memory_(filter.parameters, uses_workspace_ ? 0 : memory_size_, sizeof(std::byte)),
        memory_start_(reinterpret_cast<std::byte*>(
            align_up(reinterpret_cast<uintptr_t>(uses_workspace_ ? workspace.data : memory_.data), alignment))) {}

  // Returns 0, or -1 if memory is exhausted or a product fails.
  int compute_all_items() {
    if (!memory_start_) return -1;
    for (const attention_tensor tensor : projections) pack_weights(tensor);
    for (first_item_ = 0; first_item_ < call_.batch_size; first_item_ += items_per_chunk_) {
      item_count_ = std::min(items_per_chunk_, call_.batch_size - first_item_);
      if (const int status = compute_item_chunk(); status != 0) return status;
    }
    // Every head has used its own part of the random stream. Skip all of these parts in the stream of the layer.
    if (filter_.dropout && uses_random_words())
      filter_.dropout->state.forward.skip_words(call_.batch_size * filter_.heads * random_words_per_head());
    return 0;
  }

 private:
  static constexpr attention_tensor projections[] = {projected_queries, projected_keys, projected_values};
  static constexpr size_t alignment = 64;                // of all buffers, in bytes

  // --- Memory ---

  size_t chunks_per_head() const { return (filter_.target_length - 1) / queries_per_chunk_ + 1; }

  // Returns how many batch items are computed at a time, so that there are about four chunks of queries per thread.
  size_t choose_items_per_chunk() const {
    const size_t min_chunks = 4 * threads_, chunks_per_item = filter_.heads * chunks_per_head();
    return std::min(call_.batch_size, ceil_div(min_chunks, chunks_per_item));
  }

  // Computes the offsets of all buffers, and returns their total size. The buffers hold the scores of each thread,
  // matrices that the cache doesn't contain, and packed weights.
  size_t plan_memory() {
    size_t total_bytes = threads_ * scores_bytes_;
    for (const attention_tensor tensor : {head_outputs, projected_values, projected_keys, projected_queries}) {
      tensor_offsets_[tensor] = total_bytes;
      const bool is_cached = cache_.data[tensor];
      if (!is_cached) total_bytes += align_up(items_per_chunk_ * filter_.bytes_per_item(tensor), alignment);
    }
    for (const attention_tensor tensor : projections) {
      view& weights = weights_[tensor];
      weights = projection_of(tensor).weights;
      const bool is_readable_in_place = weights.stride[0] == 1 || weights.stride[1] == 1 || filter_.heads == 1;
      if (is_readable_in_place) continue;
      // The heads are interleaved, so their matrices have no contiguous rows or columns. Each one is packed.
      weights.stride[0] = 1;
      weights.stride[1] = static_cast<ptrdiff_t>(weights.size[0]);
      weights.stride[2] = static_cast<ptrdiff_t>(weights.size[0] * weights.size[1]);
      packed_weight_offsets_[tensor] = total_bytes;
      total_bytes += align_up(element_count(weights) * element_bytes(weights.data_type), alignment);
    }
    return total_bytes;
  }

  const head_projection& projection_of(attention_tensor tensor) const {
    if (tensor == projected_queries) return filter_.query;
    return tensor == projected_keys ? filter_.key : filter_.value;
  }

  // Packs the weights of a projection if their heads are interleaved: once, instead of for each batch item.
  void pack_weights(attention_tensor tensor) {
    if (packed_weight_offsets_[tensor] == 0) return;
    view& packed = weights_[tensor];
    const view& weights = projection_of(tensor).weights;
    packed.data = memory_start_ + packed_weight_offsets_[tensor];
    const bool single_thread = threads_ == 1;
    run_copy(*plan_copy(packed, weights), thread_limit(single_thread), packed.data, packed.data_type, weights.data,
             weights.data_type);
  }

  // Returns the data of a tensor for one batch item. `item` counts from `first_item_`.
  std::byte* item_data(attention_tensor tensor, size_t item) const {
    const size_t bytes = filter_.bytes_per_item(tensor);
    if (cache_.data[tensor]) return cache_.data[tensor] + (first_item_ + item) * bytes;
    return memory_start_ + tensor_offsets_[tensor] + item * bytes;
  }
  ptrdiff_t item_stride(attention_tensor tensor) const {
    return static_cast<ptrdiff_t>(filter_.elements_per_item(tensor));
  }
  view head_view(attention_tensor tensor, size_t item, size_t head) const {
    return head_matrix(filter_, tensor, item_data(tensor, item), filter_.tensor_type(tensor), head);
  }

  // --- Steps ---

  // Computes the layer for `item_count_` batch items, beginning with `first_item_`. Projects the inputs to the queries,
  // keys and values of all heads, and appends the optional additional keys. Then threads compute the attention in
  // tasks: a task has up to `queries_per_chunk_` queries of one head of one item. Successive tasks belong to the same
  // head, and successive heads to the same item. At last, the output projection combines the heads. Returns 0, or
  // another value if a product fails.
  int compute_item_chunk() {
    int status = project_input(projected_queries, call_.query, filter_.query.bias.data);
    if (status == 0) status = project_input(projected_keys, call_.key, filter_.uses_key_bias());
    if (status == 0) status = project_input(projected_values, call_.value, filter_.value.bias.data);
    if (status != 0) return status;
    if (filter_.key_count() != filter_.source_length) {
      append_extra_keys(projected_keys, filter_.extra_key);
      append_extra_keys(projected_values, filter_.extra_value);
    }

    std::atomic<int> attention_status = 0;
    parallel_apply(item_count_ * filter_.heads * chunks_per_head(), threads_, [&](size_t i, size_t worker) {
      const size_t begin = i % chunks_per_head() * queries_per_chunk_, head_and_item = i / chunks_per_head();
      const range queries = {begin, std::min(begin + queries_per_chunk_, filter_.target_length)};
      const size_t item = head_and_item / filter_.heads, head = head_and_item % filter_.heads;
      if (compute_attention(item, head, queries, worker) != 0) attention_status = -1;
    });
    if (attention_status != 0) return attention_status;
    return project_heads();
  }

  // Computes the queries, keys or values of all heads, without additional keys: input * weights + bias. The bias is
  // stored in the result first, and the product added to it. If the weights of all heads form a single matrix
  // (`merges_heads`), one product computes all heads, otherwise each head has its own. `batch` repeats the product for
  // each batch item, and for each head if they are separate.
  int project_input(attention_tensor tensor, const batched_data& batched_input, bool has_bias) const {
    const head_projection& projection = projection_of(tensor);
    const view& weights = weights_[tensor];
    if (has_bias) initialize_with_bias(tensor);
    view input = projection.input, out = head_view(tensor, 0, 0);
    input.data = element_ptr(batched_input.data, input.data_type, first_item_ * batched_input.item_stride);
    out.size[0] = input.size[0];
    const matrix_product_options options = {.accumulate = has_bias, .threads = threads_};
    loop_nest<3> batch;                                  // strides of the output, input and weights
    batch.add_dimension(item_count_, {item_stride(tensor), static_cast<ptrdiff_t>(batched_input.item_stride), 0});
    if (projection.merges_heads) {
      out.size[1] *= filter_.heads;
      return multiply_matrices(input, merged_matrices(weights), out, options, batch);
    }
    const ptrdiff_t head_stride = out.stride[1] * static_cast<ptrdiff_t>(projection.columns());
    batch.add_dimension(filter_.heads, {head_stride, 0, weights.stride[2]});
    return multiply_matrices(input, matrix_slice(weights, 0), out, options, batch);
  }

  void initialize_with_bias(attention_tensor tensor) const {
    const head_projection& projection = projection_of(tensor);
    for (size_t item = 0; item < item_count_; ++item)
      for (size_t head = 0; head < filter_.heads; ++head) {
        view matrix_of_head = head_view(tensor, item, head);
        matrix_of_head.size[0] = projection.input.size[0];
        fill_with_bias(matrix_of_head, projection.bias, head);
      }
  }

  // Stores the additional keys or values after those of the source sequence.
  void append_extra_keys(attention_tensor tensor, const view& extra) const {
    const size_t last_key = filter_.key_count() - 1;
    for (size_t item = 0; item < item_count_; ++item)
      for (size_t head = 0; head < filter_.heads; ++head) {
        const view matrix_of_head = head_view(tensor, item, head);
        for (size_t column = 0; column < matrix_of_head.size[1]; ++column) {
          if (extra.data)
            store_element(matrix_of_head, filter_.source_length, column, load_element(extra, column, head));
          if (filter_.adds_zero_key) store_element(matrix_of_head, last_key, column, 0);
        }
      }
  }

  // Computes softmax(scale * queries * transposed keys + mask) * values for some queries of a head. Stores the result
  // in the matrix of the head in `head_outputs`. `item` counts from `first_item_`, and `worker` is the index of the
  // thread. With dropout, some attention weights are set to 0 after the softmax.
  int compute_attention(size_t item, size_t head, range queries, size_t worker) {
    const view scores = get_score_matrix(item, head, queries, worker);
    const bool has_additive_mask = additive_mask_.data;
    if (has_additive_mask) store_additive_mask(scores, item, head, queries);
    const float scale = 1 / std::sqrt(static_cast<float>(filter_.key.columns()));
    int status = multiply_matrices(select_rows(head_view(projected_queries, item, head), queries),
                                   transposed(head_view(projected_keys, item, head)), scores,
                                   {.alpha = scale, .accumulate = has_additive_mask});
    if (status != 0) return status;
    if (key_mask_.data) apply_key_mask(scores, item);
    apply_softmax(scores);

    view weights = scores;
    if (filter_.dropout) {
      if (cache_.data[dropped_attention]) weights = head_view(dropped_attention, item, head);
      status = apply_dropout((first_item_ + item) * filter_.heads + head, scores, weights);
      if (status != 0) return status;
    }
    return multiply_matrices(weights, head_view(projected_values, item, head),
                             select_rows(head_view(head_outputs, item, head), queries));
  }

  // Returns the matrix for the scores of some queries: in the cache, if that keeps the attention weights, otherwise in
  // the memory of the thread.
  view get_score_matrix(size_t item, size_t head, range queries, size_t worker) const {
    if (cache_.data[attention_weights]) return select_rows(head_view(attention_weights, item, head), queries);
    return matrix_view(memory_start_ + worker * scores_bytes_, filter_.score_type, queries.size(),
                       filter_.key_count(), 1, static_cast<ptrdiff_t>(queries_per_chunk_));
  }

  // Initializes the scores [queries, keys] with the additive mask. The product of queries and keys is then added. The
  // mask has the last two, three or four of the dimensions [items, heads, queries, keys]. Additional keys aren't
  // masked, so their scores begin with 0. They follow the keys of the source sequence. The scores are column-major:
  // those of all queries for one key are contiguous.
  void store_additive_mask(const view& scores, size_t item, size_t head, range queries) const {
    const size_t query_count = scores.size[0], rank = additive_mask_.rank;
    // The strides of the mask's dimensions, from the last one on. They are 0 for dimensions that it doesn't have.
    const ptrdiff_t* const strides = additive_mask_.stride;
    const ptrdiff_t key_stride = strides[rank - 1], query_stride = strides[rank - 2];
    const ptrdiff_t head_stride = rank >= 3 ? strides[rank - 3] : 0, batch_stride = rank >= 4 ? strides[rank - 4] : 0;
    const size_t first_offset = (first_item_ + item) * static_cast<size_t>(batch_stride) +
                                head * static_cast<size_t>(head_stride) +
                                queries.begin * static_cast<size_t>(query_stride);
    const view mask = matrix_view(element_ptr(additive_mask_, first_offset), additive_mask_.data_type, query_count,
                                  filter_.source_length, query_stride, key_stride);
    view source_scores = scores;                         // without additional keys
    source_scores.size[1] = filter_.source_length;
    constexpr size_t single_thread = 1;
    if (mask.data_type == VELTDataTypeBoolean) store_boolean_mask(source_scores, mask);
    else
      run_copy(*plan_copy(source_scores, mask), single_thread, source_scores.data, source_scores.data_type, mask.data,
               mask.data_type);
    for (size_t key = filter_.source_length; key < scores.size[1]; ++key)
      std::memset(element_ptr(scores, key * static_cast<size_t>(scores.stride[1])), 0,
                  query_count * element_bytes(scores.data_type));
  }

  void apply_key_mask(const view& scores, size_t item) const {
    const auto* const mask =
        static_cast<const uint8_t*>(key_mask_.data) + (first_item_ + item) * call_.key_mask_stride;
    for (size_t key = 0; key < filter_.source_length; ++key) {
      const bool is_masked = mask[static_cast<ptrdiff_t>(key) * key_mask_.stride[0]] == 1;
      if (!is_masked) continue;
      for (size_t query = 0; query < scores.size[0]; ++query) store_score(scores, query, key, minus_infinity);
    }
  }

  // Replaces the scores [queries, keys] by their softmax over the keys. They are column-major: the scores of all
  // queries for one key are contiguous. With a mask, all keys of a query may be masked, and `apply_masked_softmax` sets
  // its weights to 0 instead of NaN. It supports up to `max_queries_per_chunk` queries, so longer matrices are split.
  void apply_softmax(const view& scores) const {
    const size_t query_count = scores.size[0], key_count = scores.size[1];
    const auto key_stride = static_cast<size_t>(scores.stride[1]);
    const bool has_mask = key_mask_.data || additive_mask_.data;
    for (size_t begin = 0; begin < query_count; begin += max_queries_per_chunk) {
      const size_t end = std::min(query_count, begin + max_queries_per_chunk);
      void* const data = element_ptr(scores, begin);
      if (has_mask) apply_masked_softmax(select_rows(scores, {begin, end}));
      else
        softmax_columns(scores.data_type, softmax_kind::softmax, data, data, key_count, end - begin, key_stride,
                        key_stride);
    }
  }

  size_t random_words_per_head() const { return filter_.target_length * filter_.key_count(); }
  // Whether dropout needs random numbers. Callers set its rate to 0 when they only validate a model.
  bool uses_random_words() const { return filter_.dropout->rate != 0; }

  int apply_dropout(size_t head_and_item, const view& in, const view& out) const {
    dropout_filter dropout = *filter_.dropout;
    if (uses_random_words()) dropout.state.forward.skip_words(head_and_item * random_words_per_head());
    if (cache_.data[dropout_states])
      std::memcpy(cache_.data[dropout_states] + head_and_item * sizeof dropout.state, &dropout.state,
                  sizeof dropout.state);
    return dropout_filter_apply(dropout, {.batch_size = 1, .in = in.data, .out = out.data});
  }

  // Returns the layer's output for one batch item. `item` counts from `first_item_`.
  view get_output(size_t item) const {
    view out = filter_.output;
    out.data = element_ptr(call_.output.data, out.data_type, (first_item_ + item) * call_.output.item_stride);
    return out;
  }

  int project_heads() const {
    const bool has_bias = filter_.output_bias.data;
    if (has_bias)
      for (size_t item = 0; item < item_count_; ++item) fill_with_bias(get_output(item), filter_.output_bias, 0);
    view heads = head_view(head_outputs, 0, 0);
    heads.size[1] *= filter_.heads;
    loop_nest<3> batch;                                  // strides of the output, heads and weights
    batch.add_dimension(item_count_, {static_cast<ptrdiff_t>(call_.output.item_stride), item_stride(head_outputs), 0});
    return multiply_matrices(heads, filter_.output_weights, get_output(0),
                             {.accumulate = has_bias, .threads = threads_}, batch);
  }

  const multihead_attention_filter& filter_;
  const attention_call& call_;
  const view &additive_mask_, &key_mask_;
  const attention_cache& cache_;
  const size_t threads_;
  const size_t queries_per_chunk_, items_per_chunk_;  // queries and batch items that are processed at a time
  const size_t scores_bytes_;
  // `plan_memory` sets the next three members while `memory_size_` is initialized, so they must be declared before it.
  // `packed_weight_offsets_` is 0 for weights that are read in place. Packed weights never have this offset, because
  // the scores come first.
  std::array<size_t, attention_tensor_count> tensor_offsets_{}, packed_weight_offsets_{};
  std::array<view, attention_tensor_count> weights_{};         // weights of the projections, packed if necessary
  const size_t memory_size_;
  const bool uses_workspace_;                // false: the caller's workspace is missing or too small
  const call_scratch memory_;
  std::byte* const memory_start_;
  size_t first_item_ = 0, item_count_ = 0;   // batch items that are computed at the moment
};

// Loads the masks of a call. Masks that the caller omits stay empty. Returns false if a mask is invalid.
bool load_masks(const multihead_attention_filter& filter, const attention_call& call, view& key_mask,
                view& additive_mask) {
  if (call.key_mask) {
    if (!check_key_mask(filter, *call.key_mask)) return false;
    if (ndarray_to_canonical(*call.key_mask, key_mask) != 0) return false;
  }
  if (call.add_to_attention) {
    if (ndarray_to_canonical(*call.add_to_attention, additive_mask) != 0) return false;
    if (!check_additive_mask(filter, call.batch_size, additive_mask)) return false;
  }
  return true;
}

// Whether the caller only asks for the size of a buffer.
bool requests_size(const caller_buffer& buffer) { return buffer.size && !buffer.data; }

// Returns how many bytes the cache may have. There is no limit if the caller asks for its size.
size_t get_cache_capacity(const caller_buffer& cache_memory) {
  constexpr size_t unlimited = ~size_t{0};
  if (requests_size(cache_memory)) return unlimited;
  return cache_memory.data ? *cache_memory.size : 0;
}

}  // namespace

// Computes the output of a multi-head attention layer. If the caller asks for the size of the cache or of the
// workspace, only stores these sizes. The cache keeps intermediate values for the backward pass, and may be missing or
// too small for some of them.
int multihead_attention_filter_apply(const multihead_attention_filter& filter, const attention_call& call,
                                     const caller_buffer& cache_memory, const caller_buffer& workspace) {
  view additive_mask, key_mask;
  if (!load_masks(filter, call, key_mask, additive_mask)) return -1;
  if (cache_memory.data && !cache_memory.size)
    return report_failure_with_errno(
        "VELT Multihead Attention Apply: If backprop_cache is non-NULL, backprop_cache_size must also be non-NULL");
  if (!checked_mul(call.batch_size, filter.cache_bytes_per_item()))
    return report_failure_with_errno("VELT Multihead Attention Apply: invalid batch size");

  const attention_cache cache(filter, call.batch_size, static_cast<std::byte*>(cache_memory.data),
                              get_cache_capacity(cache_memory));
  if (requests_size(cache_memory)) *cache_memory.size = cache.bytes;
  if (requests_size(workspace)) *workspace.size = cache.workspace_bytes;
  if (requests_size(cache_memory) || requests_size(workspace)) return 0;

  if (workspace.data && !workspace.size)
    return report_failure_with_errno(
        "VELT Multihead Attention Apply: If workspace is non-NULL, workspace_size must also be non-NULL");
  if (workspace.data && *workspace.size < cache.workspace_bytes)
    return report_failure_with_errno(
        "VELT Multihead Attention Apply: Supplied workspace is too small (size %ld, but required %ld)",
        static_cast<long>(*workspace.size), static_cast<long>(cache.workspace_bytes));
  if (call.batch_size == 0) return 0;
  if (!call.query.data || !call.key.data || !call.value.data || !call.output.data || !filter.has_weights())
    return report_failure_with_errno("VELT Multihead Attention Apply: inputs, weights and output must not be NULL");
  return attention_forward_computation(filter, call, additive_mask, key_mask, cache, workspace).compute_all_items();
}

}  // namespace velt
