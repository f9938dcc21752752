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

// --- The pass ------------------------------------------------------------------------------------------------

class backward_pass {
 public:
  backward_pass(const multihead_attention_filter& f, const attention_call& call, const attention_gradients& from,
                const all_gradients& g, const attention_cache& cache)
      : f_(f), call_(call), from_(from), g_(g), cache_(cache), threads_(thread_count_of(f.parameters)),
        height_(f.dropout ? f.target_length : std::min(f.target_length, queries_at_once)),
        memory_(f.parameters, count_floats(), sizeof(float)) {}

  int run() {
    if (!memory_.data) return -1;
    float* next = static_cast<float*>(memory_.data);
    for (const attention_slot slot : slots)
      deltas_[slot] = std::exchange(next, next + f_.slot_elements(slot) * call_.batch_size);
    ones_ = next;
    scores_ = ones_ + longest();
    std::fill_n(ones_, longest(), 1.0f);

    int status = differentiate_output();
    if (status == 0) status = differentiate_attention();
    if (status != 0) return status;
    store_extra(projected_values, g_.value_extra, from_.value_extra);
    store_extra(projected_keys, g_.key_extra, from_.key_extra);
    return differentiate_projections();
  }

 private:
  static constexpr attention_slot slots[] = {head_outputs, projected_queries, projected_keys, projected_values};

  size_t longest() const { return std::max(f_.target_length, f_.source_length); }

  std::optional<size_t> count_floats() const {
    size_t of_item = 0;
    for (const attention_slot slot : slots) of_item += f_.slot_elements(slot);
    return checked_add(checked_mul(call_.batch_size, of_item), longest() + threads_ * height_ * f_.all_keys());
  }

  // What a head has in a slot, and the gradient of that; heads are counted through all items.
  view cached(attention_slot slot, size_t index) const {
    return head_matrix(f_, slot, cache_.place[slot], f_.slot_type(slot), index);
  }
  view delta_of(attention_slot slot, size_t index) const { return head_matrix(f_, slot, deltas_[slot], fp32, index); }
  // All heads of an item, whose columns follow each other.
  view joined(view head) const {
    head.size[1] *= f_.heads;
    return head;
  }

  int differentiate_output() const {
    const view& delta = g_.output.input;
    const size_t stride = item_stride_of(from_.output->target_desc, delta);
    int status = store_bias(delta, stride, g_.output.bias, from_.output->bias);
    if (status != 0) return status;
    loop_nest<3> batch;
    batch.add(call_.batch_size,
              {static_cast<ptrdiff_t>(f_.slot_elements(head_outputs)), static_cast<ptrdiff_t>(stride), 0});
    status = multiply(delta, transposed(f_.output_weights), joined(delta_of(head_outputs, 0)), 1, false, batch,
                      threads_);
    gradient_sum weights("output_weights_delta", from_.output->weights, g_.output.weights, 1, 0, f_.parameters);
    if (!weights.has_memory()) return -1;
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      view from = delta;
      from.data = element_ptr(delta, item * stride);
      status = multiply(transposed(joined(cached(head_outputs, item * f_.heads))), from, weights.tensor(), 1,
                        weights.keeps(), {}, threads_);
    }
    return status != 0 ? status : weights.finish();
  }

  // --- One head of one item ---

  int differentiate_attention() const {
    std::atomic<int> status = 0;
    parallel_apply(call_.batch_size * f_.heads, threads_, [&](size_t i, size_t worker) {
      for (size_t begin = 0; begin < f_.target_length && status == 0; begin += height_)
        if (differentiate_queries(i, {begin, std::min(begin + height_, f_.target_length)}, worker) != 0) status = -1;
    });
    return status;
  }

  int differentiate_queries(size_t index, range queries, size_t worker) const {
    const size_t n = queries.end - queries.begin, all_keys = f_.all_keys();
    const bool keeps = queries.begin > 0;
    const view out = rows_of(delta_of(head_outputs, index), queries);
    const view weights = rows_of(cached(attention_weights, index), queries);
    const view delta = matrix_view(scores_ + worker * height_ * all_keys, fp32, n, all_keys, 1,
                                 static_cast<ptrdiff_t>(height_));
    int status = multiply(out, transposed(cached(projected_values, index)), delta, 1, false);
    if (status != 0) return status;
    const view used = f_.dropout ? cached(dropped_attention, index) : weights;
    status = multiply(transposed(used), out, delta_of(projected_values, index), 1, keeps);
    if (status == 0 && f_.dropout) status = drop_again(index, delta);
    if (status != 0) return status;
    for_this_processor(attention_table)
        .softmax_gradient[gemm_type_index(weights.data_type)](static_cast<float*>(delta.data), height_, weights.data,
                                                              f_.target_length, all_keys, n);
    const float scale = 1 / std::sqrt(static_cast<float>(f_.key.columns()));
    status = multiply(delta, cached(projected_keys, index), rows_of(delta_of(projected_queries, index), queries),
                      scale, false);
    if (status != 0) return status;
    return multiply(transposed(delta), rows_of(cached(projected_queries, index), queries),
                    delta_of(projected_keys, index), scale, keeps);
  }

  // The same words as in the forward pass meet the gradients.
  int drop_again(size_t index, const view& delta) const {
    dropout_filter filter = *f_.dropout;
    std::memcpy(&filter.state, cache_.place[dropout_states] + index * sizeof filter.state, sizeof filter.state);
    filter.input.data_type = filter.output.data_type = fp32;
    return dropout_filter_apply(filter, {.batch_size = 1, .in = delta.data, .out = delta.data});
  }

  // --- Biases ---

  static void store(const view& to, bool accumulate, size_t column, size_t head, float value) {
    if (accumulate) value += value_at(to, column, head);
    const size_t place = column * static_cast<size_t>(to.stride[0]) + head * static_cast<size_t>(to.stride[1]);
    convert_elements(1, fp32, &value, to.data_type, element_ptr(to, place));
  }

  // The sums over positions and items: products with ones. `source` has the columns of all heads.
  int store_bias(const view& source, size_t item_stride, const view& to, const VELTNDArrayDescriptor& delta) const {
    if (!to.data) return 0;
    const size_t columns = to.size[0];
    const call_memory sums(f_.parameters, source.size[1], sizeof(float));
    if (!sums.data) return -1;
    const view result = matrix_view(sums.data, fp32, source.size[1], 1, 1, 0);
    int status = 0;
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      view from = source;
      from.data = element_ptr(source, item * item_stride);
      status = multiply(transposed(from), matrix_view(ones_, fp32, source.size[0], 1, 1, 0), result, 1, item > 0);
    }
    for (size_t i = 0; i < source.size[1] && status == 0; ++i)
      store(to, accumulates(&delta), i % columns, i / columns, static_cast<const float*>(sums.data)[i]);
    return status;
  }

  // The position behind the source's.
  void store_extra(attention_slot slot, const view& to, const VELTNDArrayDescriptor* descriptor) const {
    const auto [positions, columns] = f_.slot_size(slot);
    for (size_t i = 0; to.data && i < f_.heads * columns; ++i) {
      float sum = 0;
      for (size_t item = 0; item < call_.batch_size; ++item)
        sum += deltas_[slot][(item * f_.heads * columns + i) * positions + f_.source_length];
      store(to, accumulates(descriptor), i % columns, i / columns, sum);
    }
  }

  // --- Projections ---

  // What one of them has read and made, and the gradients of that.
  struct side {
    const char* name;
    attention_slot slot;
    const head_projection& p;
    const attention_input& input;
    const side_gradients& g;
    const multihead_attention_projection& delta;
  };

  int differentiate_projections() const {
    const side sides[] = {{"value_delta", projected_values, f_.value, call_.value, g_.value, *from_.value},
                          {"key_delta", projected_keys, f_.key, call_.key, g_.key, *from_.key},
                          {"query_delta", projected_queries, f_.query, call_.query, g_.query, *from_.query}};
    const void* const data_of_inputs[] = {call_.value.data, call_.key.data, call_.query.data};
    std::optional<gradient_sum> inputs[std::size(sides)];
    int status = 0;
    for (size_t i = 0; i < std::size(sides) && status == 0; ++i) {
      const auto& [name, slot, p, input, g, delta] = sides[i];
      // Inputs that are read twice have one gradient.
      size_t sum = 0;
      while (sum < i && !(inputs[sum] && inputs[sum]->is_for(g.input) && same_sizes(inputs[sum]->tensor(), g.input)))
        ++sum;
      // The gradients of weights need the inputs.
      const bool is_input = std::ranges::count(data_of_inputs, g.input.data) != 0;
      if (sum == i)
        inputs[i].emplace(name, delta.target_desc, g.input, call_.batch_size,
                          item_stride_of(delta.target_desc, g.input), f_.parameters, is_input);
      status = inputs[sum]->has_memory() ? differentiate_projection(sides[i], *inputs[sum]) : -1;
    }
    for (const auto& sum : inputs)
      if (status == 0 && sum) status = sum->finish();
    for (const side& s : sides) {
      if (status != 0) break;
      if (s.slot == projected_keys && f_.all_keys() == f_.source_length) clear_sum(s.g.bias, &s.delta.bias);
      else status = store_bias(projected(s), f_.slot_elements(s.slot), s.g.bias, s.delta.bias);
    }
    return status;
  }

  // The gradient of what it has made of its input, in the first item.
  view projected(const side& s) const {
    view all = joined(delta_of(s.slot, 0));
    all.size[0] = s.p.input.size[0];
    return all;
  }

  int differentiate_projection(const side& s, gradient_sum& of_input) const {
    const head_projection& p = s.p;
    const view all = projected(s);
    const size_t item_size = f_.slot_elements(s.slot), head_size = item_size / f_.heads;
    const auto of_head = [&](size_t head) {
      view m = all;
      m.data = element_ptr(all, head * head_size);
      m.size[1] = p.columns();
      return m;
    };
    loop_nest<3> items;
    items.add(call_.batch_size, {of_input.item_stride(), static_cast<ptrdiff_t>(item_size), 0});
    int status = 0;
    for (size_t head = 0; head < (p.all_heads ? 1 : f_.heads) && status == 0; ++head)
      status = multiply(p.all_heads ? all : of_head(head),
                        transposed(p.all_heads ? all_matrices_of(p.weights) : matrix_of(p.weights, head)),
                        of_input.tensor(), 1, of_input.keeps(), items, threads_);

    gradient_sum weights("weights_delta", s.delta.weights, s.g.weights, 1, 0, f_.parameters);
    if (!weights.has_memory()) return -1;
    const view& to = weights.tensor();
    loop_nest<3> heads;
    heads.add(f_.heads, {to.stride[2], 0, static_cast<ptrdiff_t>(head_size)});
    for (size_t item = 0; item < call_.batch_size && status == 0; ++item) {
      view from = p.input, delta = of_head(0);
      from.data = element_ptr(s.input.data, from.data_type, item * s.input.stride);
      delta.data = element_ptr(delta, item * item_size);
      status = multiply(transposed(from), delta, matrix_of(to, 0), 1, weights.keeps(), heads, threads_);
    }
    return status != 0 ? status : weights.finish();
  }

  const multihead_attention_filter& f_;
  const attention_call& call_;
  const attention_gradients& from_;
  const all_gradients& g_;
  const attention_cache& cache_;
  const size_t threads_, height_;                        // height: queries at a time
  const call_memory memory_;
  std::array<float*, attention_slots> deltas_{};         // of all items
  float *ones_ = nullptr, *scores_ = nullptr;            // scores: a matrix for each thread
};

}  // namespace

int multihead_attention_filter_apply_backward(const multihead_attention_filter& f, const attention_call& call,
                                              const attention_gradients& gradients, const void* cache_data,
                                              size_t cache_size, const caller_memory& workspace) {
  const attention_cache cache(f, call.batch_size, static_cast<std::byte*>(const_cast<void*>(cache_data)),
                              cache_data ? cache_size : 0);
  if (const auto all = checked_mul(f.cache_bytes(), call.batch_size); !all || cache.bytes != *all)
    return refuse_with_errno(
        "Multihead Attention Backward: Only support for a full-size backprop_cache has been implemented.");
  all_gradients g;
  if (!load_gradients(f, gradients, g)) return -1;
  const auto required = backward_workspace_size(f, g, call.batch_size);
  if (!required) return refuse_with_errno("Multihead Attention Backward: invalid batch size");
  if (workspace.data && !workspace.size)
    return refuse_with_errno(
        "Multihead Attention Backward: If workspace is non-NULL, workspace_size must also be non-NULL");
  if (workspace.size && !workspace.data) {
    *workspace.size = *required;
    return 0;
  }
  if (workspace.data && *workspace.size < *required)
    return refuse_with_errno(
        "Multihead Attention Backward: Insufficient workspace supplied (%zu bytes). Require %zu bytes.",
        *workspace.size, *required);
  if (call.batch_size == 0) return zero_gradients(gradients, g), 0;
  if (!call.query.data || !call.key.data || !call.value.data || !f.has_weights())
    return refuse_with_errno("Multihead Attention Backward: inputs and weights must not be NULL");
  return backward_pass(f, call, gradients, g, cache).run();
}

}  // namespace velt
