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

  int compute_gradients() {
    if (!scratch_.data) return -1;
    float* next_buffer = static_cast<float*>(scratch_.data);
    for (const attention_tensor tensor : gradient_tensors)
      tensor_gradients_[tensor] =
          std::exchange(next_buffer, next_buffer + filter_.elements_per_item(tensor) * call_.batch_size);
    ones_ = next_buffer;
    score_gradients_ = ones_ + max_length();
    std::fill_n(ones_, max_length(), 1.0f);

    int status = backpropagate_output();
    if (status == 0) status = backpropagate_attention();
    if (status != 0) return status;
    store_extra_gradient(projected_values, gradients_.extra_value, descriptors_.extra_value);
    store_extra_gradient(projected_keys, gradients_.extra_key, descriptors_.extra_key);
    return backpropagate_projections();
  }

 private:
  static constexpr attention_tensor gradient_tensors[] = {head_outputs, projected_queries, projected_keys,
                                                          projected_values};

  size_t max_length() const { return std::max(filter_.target_length, filter_.source_length); }

  std::optional<size_t> required_floats() const {
    size_t item_floats = 0;
    for (const attention_tensor tensor : gradient_tensors) item_floats += filter_.elements_per_item(tensor);
    return checked_add(checked_mul(call_.batch_size, item_floats),
                       max_length() + threads_ * queries_per_chunk_ * filter_.key_count());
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

  int backpropagate_output() const {
    const view& delta = gradients_.output.input;
    const size_t stride = item_stride_of(descriptors_.output->target_desc, delta);
    int status = store_bias_gradient(delta, stride, gradients_.output.bias, descriptors_.output->bias);
    if (status != 0) return status;
    loop_nest<3> batch;
    batch.add_dimension(call_.batch_size, {static_cast<ptrdiff_t>(filter_.elements_per_item(head_outputs)),
                                           static_cast<ptrdiff_t>(stride), 0});
    status = multiply_matrices(delta, transposed(filter_.output_weights), merge_heads(gradient_matrix(head_outputs, 0)),
                               1, false, batch, threads_);
    gradient_sum weights_gradient("output_weights_delta", descriptors_.output->weights, gradients_.output.weights, 1, 0,
                                  filter_.parameters);
    if (!weights_gradient.has_memory()) return -1;
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      view item_delta = delta;
      item_delta.data = element_ptr(delta, item * stride);
      status = multiply_matrices(transposed(merge_heads(cached_matrix(head_outputs, item * filter_.heads))), item_delta,
                                 weights_gradient.tensor(), 1, weights_gradient.begin_accumulation(), {}, threads_);
    }
    return status != 0 ? status : weights_gradient.store_result();
  }

  // --- Gradients of each head ---

  int backpropagate_attention() const {
    std::atomic<int> status = 0;
    parallel_apply(call_.batch_size * filter_.heads, threads_, [&](size_t i, size_t worker) {
      for (size_t begin = 0; begin < filter_.target_length && status == 0; begin += queries_per_chunk_)
        if (backpropagate_queries(i, {begin, std::min(begin + queries_per_chunk_, filter_.target_length)}, worker) != 0)
          status = -1;
    });
    return status;
  }

  int backpropagate_queries(size_t head_and_item, range queries, size_t worker) const {
    const size_t query_count = queries.end - queries.begin, key_count = filter_.key_count();
    const bool accumulate = queries.begin > 0;
    const view output_gradient = select_rows(gradient_matrix(head_outputs, head_and_item), queries);
    const view softmax_weights = select_rows(cached_matrix(attention_weights, head_and_item), queries);
    const view score_gradient = matrix_view(score_gradients_ + worker * queries_per_chunk_ * key_count, fp32,
                                            query_count, key_count, 1, static_cast<ptrdiff_t>(queries_per_chunk_));
    int status = multiply_matrices(output_gradient, transposed(cached_matrix(projected_values, head_and_item)),
                                   score_gradient, 1, false);
    if (status != 0) return status;
    const view applied_weights = filter_.dropout ? cached_matrix(dropped_attention, head_and_item) : softmax_weights;
    status = multiply_matrices(transposed(applied_weights), output_gradient,
                               gradient_matrix(projected_values, head_and_item), 1, accumulate);
    if (status == 0 && filter_.dropout) status = repeat_dropout(head_and_item, score_gradient);
    if (status != 0) return status;
    select_kernels_for_cpu(attention_table)
        .softmax_gradient[gemm_type_index(softmax_weights.data_type)](static_cast<float*>(score_gradient.data),
                                                                      queries_per_chunk_, softmax_weights.data,
                                                                      filter_.target_length, key_count, query_count);
    const float scale = 1 / std::sqrt(static_cast<float>(filter_.key.columns()));
    status = multiply_matrices(score_gradient, cached_matrix(projected_keys, head_and_item),
                               select_rows(gradient_matrix(projected_queries, head_and_item), queries), scale, false);
    if (status != 0) return status;
    return multiply_matrices(transposed(score_gradient),
                             select_rows(cached_matrix(projected_queries, head_and_item), queries),
                             gradient_matrix(projected_keys, head_and_item), scale, accumulate);
  }

  // Applies dropout to the gradient of the attention weights, with the same random numbers as in the forward pass.
  int repeat_dropout(size_t head_and_item, const view& score_gradient) const {
    dropout_filter filter = *filter_.dropout;
    std::memcpy(&filter.state, cache_.data[dropout_states] + head_and_item * sizeof filter.state,
                sizeof filter.state);
    filter.input.data_type = filter.output.data_type = fp32;
    return dropout_filter_apply(filter, {.batch_size = 1, .in = score_gradient.data, .out = score_gradient.data});
  }

  // --- Biases ---

  static void store_or_add_value(const view& gradient, bool accumulate, size_t column, size_t head, float value) {
    if (accumulate) value += load_element(gradient, column, head);
    const size_t offset =
        column * static_cast<size_t>(gradient.stride[0]) + head * static_cast<size_t>(gradient.stride[1]);
    convert_elements(1, fp32, &value, gradient.data_type, element_ptr(gradient, offset));
  }

  // Computes the gradient of a bias: the sum of `output_gradient` over all positions and batch items. A product with a
  // vector of ones computes the sum over the positions. `output_gradient` has the columns of all heads.
  int store_bias_gradient(const view& output_gradient, size_t item_stride, const view& bias_gradient,
                          const VELTNDArrayDescriptor& descriptor) const {
    if (!bias_gradient.data) return 0;
    const size_t columns = bias_gradient.size[0];
    const call_scratch sums(filter_.parameters, output_gradient.size[1], sizeof(float));
    if (!sums.data) return -1;
    const view position_sums = matrix_view(sums.data, fp32, output_gradient.size[1], 1, 1, 0);
    int status = 0;
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      view item_gradient = output_gradient;
      item_gradient.data = element_ptr(output_gradient, item * item_stride);
      status = multiply_matrices(transposed(item_gradient), matrix_view(ones_, fp32, output_gradient.size[0], 1, 1, 0),
                                 position_sums, 1, item > 0);
    }
    for (size_t i = 0; i < output_gradient.size[1] && status == 0; ++i)
      store_or_add_value(bias_gradient, is_accumulated_gradient(&descriptor), i % columns, i / columns,
                         static_cast<const float*>(sums.data)[i]);
    return status;
  }

  // Computes the gradient of the additional key or value. Its position comes after those of the source sequence.
  void store_extra_gradient(attention_tensor tensor, const view& extra_gradient,
                            const VELTNDArrayDescriptor* descriptor) const {
    const auto [positions, columns] = filter_.slot_size(tensor);
    for (size_t i = 0; extra_gradient.data && i < filter_.heads * columns; ++i) {
      float sum = 0;
      for (size_t item = 0; item < call_.batch_size; ++item)
        sum += tensor_gradients_[tensor][(item * filter_.heads * columns + i) * positions + filter_.source_length];
      store_or_add_value(extra_gradient, is_accumulated_gradient(descriptor), i % columns, i / columns, sum);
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

  int backpropagate_projections() const {
    const projection_step steps[] = {
        {"value_delta", projected_values, filter_.value, call_.value, gradients_.value, *descriptors_.value},
        {"key_delta", projected_keys, filter_.key, call_.key, gradients_.key, *descriptors_.key},
        {"query_delta", projected_queries, filter_.query, call_.query, gradients_.query, *descriptors_.query}};
    const void* const input_data[] = {call_.value.data, call_.key.data, call_.query.data};
    std::optional<gradient_sum> input_gradients[std::size(steps)];
    int status = 0;
    for (size_t i = 0; i < std::size(steps) && status == 0; ++i) {
      const auto& [name, tensor, projection, input, gradients, descriptors] = steps[i];
      // If several inputs are the same tensor, they share one gradient.
      size_t shared_index = 0;
      while (shared_index < i &&
             !(input_gradients[shared_index] && input_gradients[shared_index]->is_gradient_of(gradients.input) &&
               have_same_sizes(input_gradients[shared_index]->tensor(), gradients.input)))
        ++shared_index;
      // If a gradient overwrites an input, store it only at the end: the gradients of the weights still need the input.
      const bool overwrites_input = std::ranges::count(input_data, gradients.input.data) != 0;
      if (shared_index == i)
        input_gradients[i].emplace(name, descriptors.target_desc, gradients.input, call_.batch_size,
                                   item_stride_of(descriptors.target_desc, gradients.input), filter_.parameters,
                                   overwrites_input);
      status = input_gradients[shared_index]->has_memory()
                   ? backpropagate_projection(steps[i], *input_gradients[shared_index])
                   : -1;
    }
    for (const auto& sum : input_gradients)
      if (status == 0 && sum) status = sum->store_result();
    for (const projection_step& step : steps) {
      if (status != 0) break;
      if (step.tensor == projected_keys && filter_.key_count() == filter_.source_length)
        zero_unless_accumulating(step.gradients.bias, &step.descriptors.bias);
      else
        status = store_bias_gradient(projected_gradient(step), filter_.elements_per_item(step.tensor),
                                     step.gradients.bias, step.descriptors.bias);
    }
    return status;
  }

  // Returns the gradient of the projected queries, keys or values of the first batch item, without additional keys.
  view projected_gradient(const projection_step& step) const {
    view merged_gradient = merge_heads(gradient_matrix(step.tensor, 0));
    merged_gradient.size[0] = step.projection.input.size[0];
    return merged_gradient;
  }

  int backpropagate_projection(const projection_step& step, gradient_sum& input_gradient) const {
    const head_projection& projection = step.projection;
    const view merged_gradient = projected_gradient(step);
    const size_t item_size = filter_.elements_per_item(step.tensor), head_size = item_size / filter_.heads;
    const auto head_gradient = [&](size_t head) {
      view head_view = merged_gradient;
      head_view.data = element_ptr(merged_gradient, head * head_size);
      head_view.size[1] = projection.columns();
      return head_view;
    };
    loop_nest<3> batch;
    batch.add_dimension(call_.batch_size, {input_gradient.item_stride(), static_cast<ptrdiff_t>(item_size), 0});
    int status = 0;
    for (size_t head = 0; head < (projection.merges_heads ? 1 : filter_.heads) && status == 0; ++head)
      status = multiply_matrices(projection.merges_heads ? merged_gradient : head_gradient(head),
                                 transposed(projection.merges_heads ? merged_matrices(projection.weights)
                                                                    : matrix_slice(projection.weights, head)),
                                 input_gradient.tensor(), 1, input_gradient.begin_accumulation(), batch, threads_);

    gradient_sum weights_sum("weights_delta", step.descriptors.weights, step.gradients.weights, 1, 0,
                             filter_.parameters);
    if (!weights_sum.has_memory()) return -1;
    const view& weights_gradient = weights_sum.tensor();
    loop_nest<3> head_nest;
    head_nest.add_dimension(filter_.heads, {weights_gradient.stride[2], 0, static_cast<ptrdiff_t>(head_size)});
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      view input = projection.input, head_delta = head_gradient(0);
      input.data = element_ptr(step.input.data, input.data_type, item * step.input.item_stride);
      head_delta.data = element_ptr(head_delta, item * item_size);
      status = multiply_matrices(transposed(input), head_delta, matrix_slice(weights_gradient, 0), 1,
                                 weights_sum.begin_accumulation(), head_nest, threads_);
    }
    return status != 0 ? status : weights_sum.store_result();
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

int multihead_attention_filter_apply_backward(const multihead_attention_filter& filter, const attention_call& call,
                                              const attention_gradients& gradients, const void* cache_data,
                                              size_t cache_size, const caller_buffer& workspace) {
  const attention_cache cache(filter, call.batch_size, static_cast<std::byte*>(const_cast<void*>(cache_data)),
                              cache_data ? cache_size : 0);
  if (const auto all = checked_mul(filter.cache_bytes_per_item(), call.batch_size); !all || cache.bytes != *all)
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
  if (call.batch_size == 0) return zero_gradients(gradients, gradient_views), 0;
  if (!call.query.data || !call.key.data || !call.value.data || !filter.has_weights())
    return report_failure_with_errno("Multihead Attention Backward: inputs and weights must not be NULL");
  return attention_gradient_computation(filter, call, gradients, gradient_views, cache).compute_gradients();
}

}  // namespace velt
