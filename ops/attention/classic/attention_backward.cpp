#include "foundation/element.h"
#include "kernels/attention/attention_kernels.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/matrix.h"
#include "ops/attention/classic/attention_gradients.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <optional>

namespace velt {
namespace {

// --- Backward pass -------------------------------------------------------------------------------------------

// Stores a value in element (column, head) of the gradient of a bias, or adds it to the old value.
void store_or_add_value(const view& gradient, bool accumulate, size_t column, size_t head, float value) {
  if (accumulate) value += load_element(gradient, column, head);
  store_element(gradient, column, head, value);
}

class attention_gradient_computation {
 public:
  attention_gradient_computation(const multihead_attention_filter& filter, const attention_call& call,
                                 const attention_gradients& descriptors, const all_gradients& gradients,
                                 const attention_cache& cache)
      : filter_(filter), call_(call), descriptors_(descriptors), gradients_(gradients), cache_(cache),
        threads_(layer_thread_count(filter.parameters)),
        queries_per_chunk_(filter.dropout ? filter.target_length
                                          : std::min(filter.target_length, max_queries_per_chunk)),
        scratch_(filter.parameters, required_floats(), sizeof(float)) {}

  // Returns 0, or another value if memory is exhausted or a product fails.
  int compute_gradients() {
    if (!scratch_.data) return -1;
    assign_buffers();
    int status = backpropagate_output();
    if (status == 0) status = backpropagate_attention();
    if (status != 0) return status;
    store_extra_gradient(projected_values, gradients_.extra_value, descriptors_.extra_value);
    store_extra_gradient(projected_keys, gradients_.extra_key, descriptors_.extra_key);
    return backpropagate_projections();
  }

 private:
  // --- Memory ---

  static constexpr attention_tensor gradient_tensors[] = {head_outputs, projected_queries, projected_keys,
                                                          projected_values};

  size_t max_length() const { return std::max(filter_.target_length, filter_.source_length); }

  std::optional<size_t> required_floats() const {
    size_t item_floats = 0;
    for (const attention_tensor tensor : gradient_tensors) item_floats += filter_.elements_per_item(tensor);
    const size_t score_floats = threads_ * queries_per_chunk_ * filter_.key_count();
    return checked_add(checked_mul(call_.batch_size, item_floats), max_length() + score_floats);
  }

  void assign_buffers() {
    float* next_buffer = static_cast<float*>(scratch_.data);
    for (const attention_tensor tensor : gradient_tensors) {
      tensor_gradients_[tensor] = next_buffer;
      next_buffer += filter_.elements_per_item(tensor) * call_.batch_size;
    }
    ones_ = next_buffer;
    std::fill_n(ones_, max_length(), 1.0f);
    score_gradients_ = ones_ + max_length();
  }

  // Returns the cached matrix of a head. `head_and_item` counts the heads of all batch items.
  view cached_matrix(attention_tensor tensor, size_t head_and_item) const {
    return head_matrix(filter_, tensor, cache_.data[tensor], filter_.tensor_type(tensor), head_and_item);
  }
  // Returns the gradient of a head's cached matrix. `head_and_item` counts the heads of all batch items.
  view gradient_matrix(attention_tensor tensor, size_t head_and_item) const {
    return head_matrix(filter_, tensor, tensor_gradients_[tensor], fp32, head_and_item);
  }
  // Returns the matrices of all heads of a batch item as a single matrix. Their columns are adjacent.
  view merge_heads(view first_head) const {
    first_head.size[1] *= filter_.heads;
    return first_head;
  }
  static view offset_by(view tensor, size_t elements) {
    tensor.data = element_ptr(tensor, elements);
    return tensor;
  }

  // --- Output projection ---

  // Computes the gradients of the output projection, output = heads * weights + bias. `heads` has the outputs of all
  // heads side by side. `delta` is the gradient of the layer's output, which the caller provides. The gradient of
  // `heads` is delta * transposed weights. That of the weights is the sum of transposed heads * delta over all batch
  // items.
  int backpropagate_output() const {
    const view& delta = gradients_.output.input;
    const size_t delta_stride = item_stride_of(descriptors_.output->target_desc, delta);
    int status = store_bias_gradient(delta, delta_stride, gradients_.output.bias, descriptors_.output->bias);
    if (status != 0) return status;
    const view head_delta = merge_heads(gradient_matrix(head_outputs, 0));
    const auto head_delta_stride = static_cast<ptrdiff_t>(filter_.elements_per_item(head_outputs));
    // Repeats the product for each batch item. The strides are those of `head_delta`, `delta` and the weights.
    loop_nest<3> batch;
    batch.add_dimension(call_.batch_size, {head_delta_stride, static_cast<ptrdiff_t>(delta_stride), 0});
    status = multiply_matrices(delta, transposed(filter_.output_weights), head_delta, {.threads = threads_}, batch);

    gradient_sum weights_gradient("output_weights_delta", descriptors_.output->weights, gradients_.output.weights,
                                  filter_.parameters, {});
    if (!weights_gradient.has_memory()) return -1;
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      const view heads = merge_heads(cached_matrix(head_outputs, item * filter_.heads));
      const bool accumulate = weights_gradient.begin_accumulation();
      status = multiply_matrices(transposed(heads), offset_by(delta, item * delta_stride), weights_gradient.tensor(),
                                 {.accumulate = accumulate, .threads = threads_});
    }
    if (status != 0) return status;
    return weights_gradient.store_result();
  }

  // --- Gradients of each head ---

  int backpropagate_attention() const {
    std::atomic<int> status = 0;
    parallel_apply(call_.batch_size * filter_.heads, threads_, [&](size_t head_and_item, size_t worker) {
      for (size_t begin = 0; begin < filter_.target_length && status == 0; begin += queries_per_chunk_) {
        const range queries = {begin, std::min(begin + queries_per_chunk_, filter_.target_length)};
        if (backpropagate_queries(head_and_item, queries, worker) != 0) status = -1;
      }
    });
    return status;
  }

  // Computes the gradients of some queries of a head, and their part of the gradients of its keys and values. `worker`
  // is the index of the thread. For the weights P = softmax(S), the scores S = scale * Q * K^T and the output P * V,
  // the gradients are, where d stands for the gradient of a matrix and ^T for the transposed matrix:
  //
  //   dP = d(output) * V^T, dV = P^T * d(output), dQ = scale * dS * K, dK = scale * dS^T * Q
  //
  // With dropout, `queries` are always all queries of the head, and dV uses the weights after dropout.
  int backpropagate_queries(size_t head_and_item, range queries, size_t worker) const {
    const view output_gradient = select_rows(gradient_matrix(head_outputs, head_and_item), queries);
    const view softmax_weights = select_rows(cached_matrix(attention_weights, head_and_item), queries);
    const view applied_weights = filter_.dropout ? cached_matrix(dropped_attention, head_and_item) : softmax_weights;
    const view head_queries = select_rows(cached_matrix(projected_queries, head_and_item), queries);
    const view keys = cached_matrix(projected_keys, head_and_item);
    const view values = cached_matrix(projected_values, head_and_item);
    const view query_gradient = select_rows(gradient_matrix(projected_queries, head_and_item), queries);
    const view key_gradient = gradient_matrix(projected_keys, head_and_item);
    const view value_gradient = gradient_matrix(projected_values, head_and_item);
    const view score_gradient = get_score_gradient(queries.size(), worker);
    const bool has_earlier_chunk = queries.begin > 0;    // which also contributes to the keys and values

    int status = multiply_matrices(output_gradient, transposed(values), score_gradient);
    if (status != 0) return status;
    status = multiply_matrices(transposed(applied_weights), output_gradient, value_gradient,
                               {.accumulate = has_earlier_chunk});
    if (status != 0) return status;
    if (filter_.dropout) status = repeat_dropout(head_and_item, score_gradient);
    if (status != 0) return status;
    backpropagate_softmax(softmax_weights, score_gradient);

    const float scale = 1 / std::sqrt(static_cast<float>(filter_.key.columns()));
    status = multiply_matrices(score_gradient, keys, query_gradient, {.alpha = scale});
    if (status != 0) return status;
    return multiply_matrices(transposed(score_gradient), head_queries, key_gradient,
                             {.alpha = scale, .accumulate = has_earlier_chunk});
  }

  // Returns a matrix [queries, keys] in the memory of a thread. It first holds the gradient of the attention weights,
  // and then that of the scores.
  view get_score_gradient(size_t query_count, size_t worker) const {
    const size_t key_count = filter_.key_count();
    return matrix_view(score_gradients_ + worker * queries_per_chunk_ * key_count, fp32, query_count, key_count, 1,
                       static_cast<ptrdiff_t>(queries_per_chunk_));
  }

  // Replaces the gradient of the attention weights by that of the scores.
  void backpropagate_softmax(const view& softmax_weights, const view& gradient) const {
    const auto softmax_gradient =
        select_kernels_for_cpu(attention_table).softmax_gradient[gemm_type_index(softmax_weights.data_type)];
    softmax_gradient(static_cast<float*>(gradient.data), queries_per_chunk_, softmax_weights.data,
                     filter_.target_length, gradient.size[1], gradient.size[0]);
  }

  // Applies dropout to the gradient of the attention weights, with the same random numbers as in the forward pass.
  int repeat_dropout(size_t head_and_item, const view& score_gradient) const {
    dropout_filter filter = *filter_.dropout;
    std::memcpy(&filter.state, cache_.data[dropout_states] + head_and_item * sizeof filter.state,
                sizeof filter.state);
    filter.input.data_type = fp32;
    filter.output.data_type = fp32;
    return dropout_filter_apply(filter, {.batch_size = 1, .in = score_gradient.data, .out = score_gradient.data});
  }

  // --- Biases ---

  // Computes the gradient of a bias: the sum of `output_gradient` over all positions and batch items. A product with a
  // vector of ones computes the sum over the positions. `output_gradient` has the columns of all heads.
  int store_bias_gradient(const view& output_gradient, size_t item_stride, const view& bias_gradient,
                          const VELTNDArrayDescriptor& descriptor) const {
    if (!bias_gradient.data) return 0;
    const size_t position_count = output_gradient.size[0], column_count = output_gradient.size[1];
    const call_scratch sums(filter_.parameters, column_count, sizeof(float));
    if (!sums.data) return -1;
    const view sum_column = matrix_view(sums.data, fp32, column_count, 1, 1, 0);
    const view column_of_ones = matrix_view(ones_, fp32, position_count, 1, 1, 0);
    for (size_t item = 0; item < call_.batch_size; ++item) {
      const view item_gradient = offset_by(output_gradient, item * item_stride);
      const int status =
          multiply_matrices(transposed(item_gradient), column_of_ones, sum_column, {.accumulate = item > 0});
      if (status != 0) return status;
    }
    const bool accumulate = is_accumulated_gradient(&descriptor);
    const size_t columns_per_head = bias_gradient.size[0];
    for (size_t i = 0; i < column_count; ++i)
      store_or_add_value(bias_gradient, accumulate, i % columns_per_head, i / columns_per_head,
                         static_cast<const float*>(sums.data)[i]);
    return 0;
  }

  // Computes the gradient of the additional key or value, if the caller wants it: the sum over the batch. A batch item
  // has a column-major matrix for each head, in which the additional key follows the positions of the source sequence.
  void store_extra_gradient(attention_tensor tensor, const view& extra_gradient,
                            const VELTNDArrayDescriptor* descriptor) const {
    if (!extra_gradient.data) return;
    const bool accumulate = is_accumulated_gradient(descriptor);
    const auto [positions, columns] = filter_.slot_size(tensor);
    const size_t item_size = filter_.heads * columns * positions;
    for (size_t i = 0; i < filter_.heads * columns; ++i) {
      const float* const extra_element = tensor_gradients_[tensor] + i * positions + filter_.source_length;
      float sum = 0;
      for (size_t item = 0; item < call_.batch_size; ++item) sum += extra_element[item * item_size];
      store_or_add_value(extra_gradient, accumulate, i % columns, i / columns, sum);
    }
  }

  // --- Projections ---

  // The projection of an input to queries, keys or values, and the gradients of its operands.
  struct projection_step {
    const char* name;
    attention_tensor tensor;
    const head_projection& projection;
    const batched_data& input;
    const projection_gradients& gradients;
    const multihead_attention_projection& descriptors;
  };

  // Computes the gradients of the inputs, weights and biases of all projections. In self-attention, several projections
  // have the same input. Their gradients are added up in a common element of `input_gradients`, and only stored when
  // all projections have contributed. The order of `steps` affects how this sum is rounded.
  int backpropagate_projections() const {
    const projection_step steps[] = {
        {"value_delta", projected_values, filter_.value, call_.value, gradients_.value, *descriptors_.value},
        {"key_delta", projected_keys, filter_.key, call_.key, gradients_.key, *descriptors_.key},
        {"query_delta", projected_queries, filter_.query, call_.query, gradients_.query, *descriptors_.query}};
    std::optional<gradient_sum> input_gradients[std::size(steps)];
    for (const projection_step& step : steps) {
      gradient_sum& input_gradient = find_or_add_input_gradient(step, input_gradients);
      if (!input_gradient.has_memory()) return -1;
      int status = backpropagate_to_input(step, input_gradient);
      if (status == 0) status = backpropagate_to_weights(step);
      if (status != 0) return status;
    }
    for (const std::optional<gradient_sum>& sum : input_gradients) {
      const int status = sum ? sum->store_result() : 0;
      if (status != 0) return status;
    }
    for (const projection_step& step : steps)
      if (const int status = store_projection_bias_gradient(step); status != 0) return status;
    return 0;
  }

  // Returns the sum of the gradients of a projection's input. If several inputs are the same tensor, they share a sum.
  // Otherwise, stores a new sum in the first unused element of `sums`.
  gradient_sum& find_or_add_input_gradient(const projection_step& step, std::optional<gradient_sum>* sums) const {
    const view& gradient = step.gradients.input;
    for (; *sums; ++sums)
      if ((*sums)->is_gradient_of(gradient) && have_same_sizes((*sums)->tensor(), gradient)) return **sums;
    // If a gradient overwrites an input, store it only at the end: the gradients of the weights still need the input.
    const bool overwrites_input =
        gradient.data == call_.value.data || gradient.data == call_.key.data || gradient.data == call_.query.data;
    const gradient_sum::batch_options batch = {
        .batch_size = call_.batch_size,
        .item_stride = item_stride_of(step.descriptors.target_desc, gradient),
        .is_read_later = overwrites_input};
    return sums->emplace(step.name, step.descriptors.target_desc, gradient, filter_.parameters, batch);
  }

  // Returns the gradient of the projected queries, keys or values of the first batch item, without additional keys.
  view projected_gradient(const projection_step& step) const {
    view merged_gradient = merge_heads(gradient_matrix(step.tensor, 0));
    merged_gradient.size[0] = step.projection.input.size[0];
    return merged_gradient;
  }
  // Returns the part of `projected_gradient` that belongs to a head.
  view projected_head_gradient(const projection_step& step, size_t head) const {
    view gradient = gradient_matrix(step.tensor, head);
    gradient.size[0] = step.projection.input.size[0];
    return gradient;
  }

  // Adds the gradient of the projection's input for all batch items: the gradient of the projected queries, keys or
  // values, multiplied by the transposed weights. If the weights of all heads form a single matrix (`merges_heads`),
  // one product computes the sum over the heads, otherwise the products of all heads are added up. `begin_accumulation`
  // tells whether `input_gradient` already has a sum, also from another projection of the same input.
  int backpropagate_to_input(const projection_step& step, gradient_sum& input_gradient) const {
    const view& weights = step.projection.weights;
    const auto item_size = static_cast<ptrdiff_t>(filter_.elements_per_item(step.tensor));
    loop_nest<3> batch;                                  // strides of the input gradient, `projected_gradient`, weights
    batch.add_dimension(call_.batch_size, {input_gradient.item_stride(), item_size, 0});
    if (step.projection.merges_heads) {
      const bool accumulate = input_gradient.begin_accumulation();
      return multiply_matrices(projected_gradient(step), transposed(merged_matrices(weights)), input_gradient.tensor(),
                               {.accumulate = accumulate, .threads = threads_}, batch);
    }
    for (size_t head = 0; head < filter_.heads; ++head) {
      const bool accumulate = input_gradient.begin_accumulation();
      const int status = multiply_matrices(projected_head_gradient(step, head), transposed(matrix_slice(weights, head)),
                                           input_gradient.tensor(), {.accumulate = accumulate, .threads = threads_},
                                           batch);
      if (status != 0) return status;
    }
    return 0;
  }

  // Computes the gradient of the projection's weights: the sum of transposed input * `head_gradient` over all batch
  // items. `head_gradient` is the gradient of the projected queries, keys or values of a head, and `heads` repeats the
  // product for each head. `begin_accumulation` tells whether the sum already has earlier products.
  int backpropagate_to_weights(const projection_step& step) const {
    gradient_sum weights_sum("weights_delta", step.descriptors.weights, step.gradients.weights, filter_.parameters, {});
    if (!weights_sum.has_memory()) return -1;
    const view& weights_gradient = weights_sum.tensor();
    const size_t item_size = filter_.elements_per_item(step.tensor);
    const auto head_size = static_cast<ptrdiff_t>(item_size / filter_.heads);
    loop_nest<3> heads;                                  // strides of `weights_gradient`, the input, `head_gradient`
    heads.add_dimension(filter_.heads, {weights_gradient.stride[2], 0, head_size});
    for (size_t item = 0; item < call_.batch_size; ++item) {
      view input = step.projection.input;
      input.data = element_ptr(step.input.data, input.data_type, item * step.input.item_stride);
      const view head_gradient = offset_by(projected_head_gradient(step, 0), item * item_size);
      const bool accumulate = weights_sum.begin_accumulation();
      const int status = multiply_matrices(transposed(input), head_gradient, matrix_slice(weights_gradient, 0),
                                           {.accumulate = accumulate, .threads = threads_}, heads);
      if (status != 0) return status;
    }
    return weights_sum.store_result();
  }

  int store_projection_bias_gradient(const projection_step& step) const {
    // Without additional keys, the bias of the keys doesn't affect the result.
    if (step.tensor == projected_keys && filter_.key_count() == filter_.source_length) {
      zero_unless_accumulating(step.gradients.bias, &step.descriptors.bias);
      return 0;
    }
    return store_bias_gradient(projected_gradient(step), filter_.elements_per_item(step.tensor), step.gradients.bias,
                               step.descriptors.bias);
  }

  const multihead_attention_filter& filter_;
  const attention_call& call_;
  const attention_gradients& descriptors_;
  const all_gradients& gradients_;
  const attention_cache& cache_;
  const size_t threads_, queries_per_chunk_;             // queries that a thread processes at a time
  const call_scratch scratch_;
  std::array<float*, attention_tensor_count> tensor_gradients_{};  // gradients of the cached matrices, for all batch
                                                                   // items
  float *ones_ = nullptr, *score_gradients_ = nullptr;   // score_gradients_: one matrix for each thread
};

}  // namespace

// Computes all gradients of a multi-head attention layer. The cache must have all tensors that the forward pass can
// store. If the caller passes `workspace.size` without data, only stores the required size there. The workspace is
// checked, but not used: the computation allocates its own memory.
int multihead_attention_filter_apply_backward(const multihead_attention_filter& filter, const attention_call& call,
                                              const attention_gradients& gradients, const void* cache_data,
                                              size_t cache_size, const caller_buffer& workspace) {
  const attention_cache cache(filter, call.batch_size, static_cast<std::byte*>(const_cast<void*>(cache_data)),
                              cache_data ? cache_size : 0);
  const auto full_cache_size = checked_mul(filter.cache_bytes_per_item(), call.batch_size);
  if (!full_cache_size || cache.bytes != *full_cache_size)
    return report_failure_with_errno(
        "Multihead Attention Backward: Only support for a full-size backprop_cache has been implemented.");
  all_gradients gradient_views;
  if (!load_gradients(filter, gradients, gradient_views)) return -1;
  const auto required = backward_workspace_size(filter, gradient_views, call.batch_size);
  if (!required) return report_failure_with_errno("Multihead Attention Backward: invalid batch size");
  if (workspace.data && !workspace.size)
    return report_failure_with_errno(
        "Multihead Attention Backward: If workspace is non-NULL, workspace_size must also be non-NULL");
  if (workspace.size && !workspace.data) {
    *workspace.size = *required;
    return 0;
  }
  if (workspace.data && *workspace.size < *required)
    return report_failure_with_errno(
        "Multihead Attention Backward: Insufficient workspace supplied (%zu bytes). Require %zu bytes.",
        *workspace.size, *required);
  if (call.batch_size == 0) {
    zero_gradients(gradients, gradient_views);
    return 0;
  }
  if (!call.query.data || !call.key.data || !call.value.data || !filter.has_weights())
    return report_failure_with_errno("Multihead Attention Backward: inputs and weights must not be NULL");
  return attention_gradient_computation(filter, call, gradients, gradient_views, cache).compute_gradients();
}

}  // namespace velt
