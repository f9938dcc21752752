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
  return mask.size[0] == filter.source_length ||
         log_error(
             "VELT Multihead Attention Apply: key_mask must have size exactly source_length (key_mask.size[0] = %zu, "
             "source_length = %zu).\n",
             mask.size[0], filter.source_length);
}

bool check_additive_mask(const multihead_attention_filter& filter, size_t batch_size, const view& mask) {
  const size_t expected_4d_shape[] = {batch_size, filter.heads, filter.target_length, filter.source_length};
  const size_t *const expected_sizes = expected_4d_shape + 4 - mask.rank, *const mask_sizes = mask.size;
  const bool has_expected_shape =
      mask.rank >= 2 && mask.rank <= 4 && std::equal(mask_sizes, mask_sizes + mask.rank, expected_sizes);
  if (!has_expected_shape) switch (mask.rank) {
      case 4:
        return log_error(
            "VELT Multihead Attention Apply: 4D add_to_attention must have shape (batch_size, num_heads, "
            "target_length, "
            "source_length) = (%zu, %zu, %zu, %zu), but passed tensor has shape (%zu, %zu, %zu, %zu).\n",
            expected_sizes[0], expected_sizes[1], expected_sizes[2], expected_sizes[3], mask_sizes[0], mask_sizes[1],
            mask_sizes[2], mask_sizes[3]);
      case 3:
        return log_error(
            "VELT Multihead Attention Apply: 3D add_to_attention must have shape (num_heads, target_length, "
            "source_length) = (%zu, %zu, %zu), but passed tensor has shape (%zu, %zu, %zu).\n",
            expected_sizes[0], expected_sizes[1], expected_sizes[2], mask_sizes[0], mask_sizes[1], mask_sizes[2]);
      case 2:
        return log_error(
            "VELT Multihead Attention Apply: 2D add_to_attention must have shape (target_length, source_length) = "
            "(%zu, "
            "%zu), but passed tensor has shape (%zu, %zu).\n",
            expected_sizes[0], expected_sizes[1], mask_sizes[0], mask_sizes[1]);
      default:
        return log_error("VELT Multihead Attention Apply: unsupported layout for argument add_to_attention.");
    }
  return is_floating(mask.data_type) || mask.data_type == VELTDataTypeBoolean ||
         log_error(
             "VELT Multihead Attention Apply: add_to_attention must have type VELTDataTypeBoolean or "
             "VELTDataTypeFloat32.\n");
}

// --- Forward pass --------------------------------------------------------------------------------------------

class attention_forward_computation {
 public:
  attention_forward_computation(const multihead_attention_filter& filter, const attention_call& call,
                                const view& additive_mask, const view& key_mask, const attention_cache& cache,
                                const caller_buffer& workspace)
      : filter_(filter), call_(call), additive_mask_(additive_mask), key_mask_(key_mask), cache_(cache),
        threads_(layer_thread_count(filter.parameters)),
        queries_per_chunk_(filter.dropout ? filter.target_length
                                          : std::min(filter.target_length, max_queries_per_chunk)),
        items_per_chunk_(std::min(call.batch_size, (4 * threads_ - 1) / (filter.heads * query_chunk_count()) + 1)),
        scores_bytes_(align_up(queries_per_chunk_ * filter.key_count() * element_bytes(filter.score_type), size_t{64})),
        memory_size_(plan_memory()), uses_workspace_(workspace.data && *workspace.size >= memory_size_ + 63),
        memory_(filter.parameters, uses_workspace_ ? 0 : 1, memory_size_),
        memory_start_(reinterpret_cast<std::byte*>(
            align_up(reinterpret_cast<uintptr_t>(uses_workspace_ ? workspace.data : memory_.data), uintptr_t{64}))) {}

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

  size_t query_chunk_count() const { return (filter_.target_length - 1) / queries_per_chunk_ + 1; }  // per head

  // Computes the offsets of all buffers, and returns their total size. The buffers hold the scores of each thread,
  // matrices that the cache doesn't contain, and packed weights.
  size_t plan_memory() {
    size_t total_bytes = threads_ * scores_bytes_;
    for (const attention_tensor tensor : {head_outputs, projected_values, projected_keys, projected_queries}) {
      tensor_offsets_[tensor] = total_bytes;
      if (!cache_.data[tensor])
        total_bytes += align_up(items_per_chunk_ * filter_.bytes_per_item(tensor), size_t{64});
    }
    for (const attention_tensor tensor : projections) {
      view& weights = weights_[tensor] = projection_of(tensor).weights;
      if (weights.stride[0] == 1 || weights.stride[1] == 1 || filter_.heads == 1) continue;
      for (size_t k = 0, stride = 1; k < weights.rank; stride *= weights.size[k++])
        weights.stride[k] = static_cast<ptrdiff_t>(stride);
      packed_weight_offsets_[tensor] = total_bytes;
      total_bytes += align_up(element_count(weights) * element_bytes(weights.data_type), size_t{64});
    }
    return total_bytes;
  }

  const head_projection& projection_of(attention_tensor tensor) const {
    return tensor == projected_queries ? filter_.query : tensor == projected_keys ? filter_.key : filter_.value;
  }
  // Packs the weights of a projection if their heads are interleaved: once, instead of for each batch item.
  void pack_weights(attention_tensor tensor) {
    if (packed_weight_offsets_[tensor] == 0) return;
    view& packed = weights_[tensor];
    const view& weights = projection_of(tensor).weights;
    packed.data = memory_start_ + packed_weight_offsets_[tensor];
    run_copy(*plan_copy(packed, weights), threads_ == 1, packed.data, packed.data_type, weights.data,
             weights.data_type);
  }

  // Returns the data of a tensor for one batch item. `item` counts from `first_item_`.
  std::byte* item_data(attention_tensor tensor, size_t item) const {
    const size_t bytes = filter_.bytes_per_item(tensor);
    return cache_.data[tensor] ? cache_.data[tensor] + (first_item_ + item) * bytes
                               : memory_start_ + tensor_offsets_[tensor] + item * bytes;
  }
  ptrdiff_t item_stride(attention_tensor tensor) const {
    return static_cast<ptrdiff_t>(filter_.elements_per_item(tensor));
  }
  view head_view(attention_tensor tensor, size_t item, size_t head) const {
    return head_matrix(filter_, tensor, item_data(tensor, item), filter_.tensor_type(tensor), head);
  }

  int compute_item_chunk() {
    int status = project_input(projected_queries, call_.query, filter_.query.bias.data);
    if (status == 0) status = project_input(projected_keys, call_.key, filter_.uses_key_bias());
    if (status == 0) status = project_input(projected_values, call_.value, filter_.value.bias.data);
    if (status != 0) return status;
    append_extra_keys(projected_keys, filter_.extra_key);
    append_extra_keys(projected_values, filter_.extra_value);

    std::atomic<int> attention_status = 0;
    parallel_apply(item_count_ * filter_.heads * query_chunk_count(), threads_, [&](size_t i, size_t worker) {
      const size_t begin = i % query_chunk_count() * queries_per_chunk_, head_and_item = i / query_chunk_count();
      if (compute_attention(head_and_item / filter_.heads, head_and_item % filter_.heads,
                            {begin, std::min(begin + queries_per_chunk_, filter_.target_length)}, worker) != 0)
        attention_status = -1;
    });
    return attention_status != 0 ? attention_status.load() : project_heads();
  }

  int project_input(attention_tensor tensor, const batched_data& batched_input, bool has_bias) const {
    const head_projection& projection = projection_of(tensor);
    const view& weights = weights_[tensor];
    for (size_t i = 0; i < item_count_ * filter_.heads && has_bias; ++i) {
      view matrix_of_head = head_view(tensor, i / filter_.heads, i % filter_.heads);
      matrix_of_head.size[0] = projection.input.size[0];
      fill_with_bias(matrix_of_head, projection.bias, i % filter_.heads);
    }
    view input = projection.input, out = head_view(tensor, 0, 0);
    input.data = element_ptr(batched_input.data, input.data_type, first_item_ * batched_input.item_stride);
    out.size[0] = input.size[0];
    if (projection.merges_heads) out.size[1] *= filter_.heads;
    loop_nest<3> batch;
    batch.add_dimension(item_count_, {item_stride(tensor), static_cast<ptrdiff_t>(batched_input.item_stride), 0});
    if (!projection.merges_heads)
      batch.add_dimension(filter_.heads,
                          {out.stride[1] * static_cast<ptrdiff_t>(projection.columns()), 0, weights.stride[2]});
    return multiply_matrices(input, projection.merges_heads ? merged_matrices(weights) : matrix_slice(weights, 0), out,
                             1, has_bias, batch, threads_);
  }

  // Stores the additional keys or values after those of the source sequence.
  void append_extra_keys(attention_tensor tensor, const view& extra) const {
    const size_t key_count = filter_.key_count();
    const VELTDataType type = filter_.tensor_type(tensor);
    for (size_t i = 0; i < item_count_ * filter_.heads && key_count != filter_.source_length; ++i) {
      const view matrix_of_head = head_view(tensor, i / filter_.heads, i % filter_.heads);
      for (size_t j = 0; j < matrix_of_head.size[1]; ++j) {
        const auto write_element = [&](size_t position, float value) {
          convert_elements(1, VELTDataTypeFloat32, &value, type,
                           element_ptr(matrix_of_head.data, type, j * key_count + position));
        };
        if (extra.data) write_element(filter_.source_length, load_element(extra, j, i % filter_.heads));
        if (filter_.adds_zero_key) write_element(key_count - 1, 0);
      }
    }
  }

  int compute_attention(size_t item, size_t head, range queries, size_t worker) {
    const size_t query_count = queries.end - queries.begin, key_count = filter_.key_count();
    const view thread_scores = matrix_view(memory_start_ + worker * scores_bytes_, filter_.score_type, query_count,
                                           key_count, 1, static_cast<ptrdiff_t>(queries_per_chunk_));
    const view scores = cache_.data[attention_weights]
                            ? select_rows(head_view(attention_weights, item, head), queries)
                            : thread_scores;
    if (additive_mask_.data) store_additive_mask(scores, item, head, queries);
    const float scale = 1 / std::sqrt(static_cast<float>(filter_.key.columns()));
    int status =
        multiply_matrices(select_rows(head_view(projected_queries, item, head), queries),
                          transposed(head_view(projected_keys, item, head)), scores, scale, additive_mask_.data);
    if (status != 0) return status;
    mask_and_apply_softmax(scores, item);
    view weights = scores;
    if (filter_.dropout) {
      if (cache_.data[dropped_attention]) weights = head_view(dropped_attention, item, head);
      status = apply_dropout((first_item_ + item) * filter_.heads + head, scores, weights);
    }
    if (status != 0) return status;
    return multiply_matrices(weights, head_view(projected_values, item, head),
                             select_rows(head_view(head_outputs, item, head), queries), 1, false);
  }

  // Initializes the scores with the additive mask. Additional keys aren't masked, so their scores begin with 0. The
  // product of queries and keys is then added.
  void store_additive_mask(const view& scores, size_t item, size_t head, range queries) const {
    const ptrdiff_t* const strides_end = additive_mask_.stride + additive_mask_.rank;
    const auto offset_along = [&](size_t dimension, size_t position) {
      return additive_mask_.rank < dimension
                 ? 0
                 : static_cast<size_t>(strides_end[-static_cast<ptrdiff_t>(dimension)]) * position;
    };
    const size_t first_offset =
        offset_along(4, first_item_ + item) + offset_along(3, head) + offset_along(2, queries.begin);
    const auto column_stride = static_cast<size_t>(scores.stride[1]), query_count = scores.size[0];
    if (additive_mask_.data_type == VELTDataTypeBoolean) {
      const auto* const is_masked = static_cast<const uint8_t*>(additive_mask_.data) + first_offset;
      for (size_t key = 0; key < filter_.source_length; ++key)
        for (size_t query = 0; query < query_count; ++query)
          store_score(scores, query, key,
                      is_masked[offset_along(2, query) + offset_along(1, key)] ? minus_infinity : 0);
    } else {
      const view mask = matrix_view(element_ptr(additive_mask_, first_offset), additive_mask_.data_type, query_count,
                                    filter_.source_length, strides_end[-2], strides_end[-1]);
      view source_scores = scores;
      source_scores.size[1] = filter_.source_length;
      run_copy(*plan_copy(source_scores, mask), true, source_scores.data, source_scores.data_type, mask.data,
               mask.data_type);
    }
    for (size_t key = filter_.source_length; key < scores.size[1]; ++key)
      std::memset(element_ptr(scores, key * column_stride), 0, query_count * element_bytes(scores.data_type));
  }

  static constexpr float minus_infinity = -std::numeric_limits<float>::infinity();

  static void store_score(const view& scores, size_t query, size_t key, float value) {
    const size_t offset = key * static_cast<size_t>(scores.stride[1]) + query;
    if (scores.data_type == VELTDataTypeFloat32) static_cast<float*>(scores.data)[offset] = value;
    else if (scores.data_type == VELTDataTypeFloat16) static_cast<half*>(scores.data)[offset] = to_half(value);
    else static_cast<bf16*>(scores.data)[offset] = to_bf16(value);
  }

  // Masks keys, and replaces the scores by their softmax. If all keys of a query are masked, its attention weights are
  // 0.
  void mask_and_apply_softmax(const view& scores, size_t item) const {
    const size_t query_count = scores.size[0], key_count = scores.size[1];
    const auto column_stride = static_cast<size_t>(scores.stride[1]);
    if (key_mask_.data) {
      const auto* const mask =
          static_cast<const uint8_t*>(key_mask_.data) + (first_item_ + item) * call_.key_mask_stride;
      for (size_t key = 0; key < filter_.source_length; ++key)
        if (mask[static_cast<ptrdiff_t>(key) * key_mask_.stride[0]] == 1)
          for (size_t query = 0; query < query_count; ++query) store_score(scores, query, key, minus_infinity);
    }
    std::array<bool, max_queries_per_chunk> is_fully_masked{};
    const bool may_be_fully_masked = key_mask_.data || additive_mask_.data;
    for (size_t begin = 0; begin < query_count; begin += max_queries_per_chunk) {
      const size_t end = std::min(query_count, begin + max_queries_per_chunk);
      void* const data = element_ptr(scores, begin);
      if (may_be_fully_masked) find_masked_queries(scores, data, end - begin, is_fully_masked.data());
      softmax_columns(scores.data_type, softmax_kind::softmax, data, data, key_count, end - begin, column_stride,
                      column_stride);
      for (size_t query = begin; query < end; ++query)
        for (size_t key = 0; key < key_count && is_fully_masked[query - begin]; ++key)
          store_score(scores, query, key, 0);
    }
  }

  // Finds the queries whose scores are all minus infinity, among `query_count` queries. Stops at the first key where no
  // such query is left.
  static void find_masked_queries(const view& scores, const void* first_query_scores, size_t query_count,
                                  bool* is_fully_masked) {
    const auto find_in_scores = [&]<class T>(const T* scores_of_key, T masked_score) {
      std::fill_n(is_fully_masked, query_count, true);
      for (size_t key = 0, fully_masked_count = query_count; key < scores.size[1] && fully_masked_count > 0;
           ++key, scores_of_key += scores.stride[1]) {
        fully_masked_count = 0;
        for (size_t query = 0; query < query_count; ++query) {
          is_fully_masked[query] = is_fully_masked[query] & (scores_of_key[query] == masked_score);
          fully_masked_count += is_fully_masked[query];
        }
      }
    };
    if (scores.data_type == VELTDataTypeFloat32)
      return find_in_scores(static_cast<const float*>(first_query_scores), minus_infinity);
    const bool is_half = scores.data_type == VELTDataTypeFloat16;
    find_in_scores(static_cast<const uint16_t*>(first_query_scores),
                   is_half ? to_half(minus_infinity).bits : to_bf16(minus_infinity).bits);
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

  int project_heads() const {
    view out = filter_.output;
    const auto output_item_stride = static_cast<ptrdiff_t>(call_.output.item_stride);
    const auto output_of_item = [&](size_t item) {
      out.data = element_ptr(call_.output.data, out.data_type, (first_item_ + item) * call_.output.item_stride);
      return out;
    };
    for (size_t item = 0; item < item_count_ && filter_.output_bias.data; ++item)
      fill_with_bias(output_of_item(item), filter_.output_bias, 0);
    view heads = head_view(head_outputs, 0, 0);
    heads.size[1] *= filter_.heads;
    loop_nest<3> batch;
    batch.add_dimension(item_count_, {output_item_stride, item_stride(head_outputs), 0});
    return multiply_matrices(heads, filter_.output_weights, output_of_item(0), 1, filter_.output_bias.data, batch,
                             threads_);
  }

  const multihead_attention_filter& filter_;
  const attention_call& call_;
  const view &additive_mask_, &key_mask_;
  const attention_cache& cache_;
  const size_t threads_;
  const size_t queries_per_chunk_, items_per_chunk_;  // queries and batch items that are processed at a time
  const size_t scores_bytes_;
  // packed_weight_offsets_ is 0 for weights that are read in place
  std::array<size_t, attention_tensor_count> tensor_offsets_{}, packed_weight_offsets_{};
  std::array<view, attention_tensor_count> weights_{};         // weights of the projections, packed if necessary
  const size_t memory_size_;
  const bool uses_workspace_;                // false: the caller's workspace is missing or too small
  const call_scratch memory_;
  std::byte* const memory_start_;
  size_t first_item_ = 0, item_count_ = 0;   // batch items that are computed at the moment
};

}  // namespace

int multihead_attention_filter_apply(const multihead_attention_filter& filter, const attention_call& call,
                                     const caller_buffer& cache_memory, const caller_buffer& workspace) {
  view additive_mask, key_mask;
  if (call.key_mask && (!check_key_mask(filter, *call.key_mask) || ndarray_to_canonical(*call.key_mask, key_mask) != 0))
    return -1;
  if (call.add_to_attention && (ndarray_to_canonical(*call.add_to_attention, additive_mask) != 0 ||
                                !check_additive_mask(filter, call.batch_size, additive_mask)))
    return -1;
  if (cache_memory.data && !cache_memory.size)
    return report_failure_with_errno(
        "VELT Multihead Attention Apply: If backprop_cache is non-NULL, backprop_cache_size must also be non-NULL");

  if (!checked_mul(call.batch_size, filter.cache_bytes_per_item()))
    return report_failure_with_errno("VELT Multihead Attention Apply: invalid batch size");
  const bool requests_cache_size = cache_memory.size && !cache_memory.data,
             requests_workspace_size = workspace.size && !workspace.data;
  const attention_cache cache(filter, call.batch_size, static_cast<std::byte*>(cache_memory.data),
                              requests_cache_size          ? ~size_t{0}
                              : cache_memory.data ? *cache_memory.size
                                                  : 0);
  if (requests_cache_size) *cache_memory.size = cache.bytes;
  if (requests_workspace_size) *workspace.size = cache.workspace_bytes;
  if (requests_cache_size || requests_workspace_size) return 0;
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
