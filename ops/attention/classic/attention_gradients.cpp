#include "ops/attention/classic/attention_gradients.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "ops/data_movement/classic/copy_filter.h"

#include <algorithm>

namespace velt {
namespace {


bool load_gradient(const VELTNDArrayDescriptor& descriptor, const view& expected_shape, view& gradient) {
  if (descriptor.data && is_floating(descriptor.data_type) && ndarray_to_canonical(descriptor, gradient) == 0 &&
      have_same_sizes(gradient, expected_shape))
    return true;
  return log_error("Multihead Attention Backward: a gradient is missing, or is not shaped like its tensor");
}

bool load_projection_gradients(const multihead_attention_projection* descriptors, const view& input,
                               const view& weights, const view& bias, projection_gradients& gradients) {
  if (!descriptors)
    return log_error("Multihead Attention Backward: the gradients of all four projections must be given");
  return load_gradient(descriptors->target_desc, input, gradients.input) &&
         load_gradient(descriptors->weights, weights, gradients.weights) &&
         (!descriptors->bias.data || load_gradient(descriptors->bias, bias, gradients.bias));
}

// Returns the expected shape of a bias gradient. Callers can ask for this gradient even if the layer has no bias.
view bias_shape(const head_projection& projection) {
  view shape;
  shape.rank = 2;
  shape.size[0] = projection.columns();
  shape.size[1] = projection.weights.size[2];
  return shape;
}

}  // namespace

bool load_gradients(const multihead_attention_filter& filter, const attention_gradients& descriptors,
                    all_gradients& gradients) {
  view output_bias;
  output_bias.rank = 1;
  output_bias.size[0] = filter.output.size[1];
  if (!load_projection_gradients(descriptors.query, filter.query.input, filter.query.weights, bias_shape(filter.query),
                                 gradients.query) ||
      !load_projection_gradients(descriptors.key, filter.key.input, filter.key.weights, bias_shape(filter.key),
                                 gradients.key) ||
      !load_projection_gradients(descriptors.value, filter.value.input, filter.value.weights, bias_shape(filter.value),
                                 gradients.value) ||
      !load_projection_gradients(descriptors.output, filter.output, filter.output_weights, output_bias,
                                 gradients.output))
    return false;
  if ((descriptors.extra_key || descriptors.extra_value) && !filter.extra_key.data)
    return log_error("Multihead Attention Backward: the layer has no key_attn_bias and no value_attn_bias");
  return (!descriptors.extra_key || load_gradient(*descriptors.extra_key, filter.extra_key, gradients.extra_key)) &&
         (!descriptors.extra_value ||
          load_gradient(*descriptors.extra_value, filter.extra_value, gradients.extra_value));
}

void zero_unless_accumulating(const view& gradient, const VELTNDArrayDescriptor* descriptor) {
  if (gradient.data && !is_accumulated_gradient(descriptor)) canonical_zero_fill(gradient, gradient.data);
}

void zero_gradients(const attention_gradients& descriptors, const all_gradients& gradients) {
  for (const auto& [projection, projection_gradients] : {std::pair{descriptors.query, &gradients.query},
                                                         {descriptors.key, &gradients.key},
                                                         {descriptors.value, &gradients.value},
                                                         {descriptors.output, &gradients.output}}) {
    zero_unless_accumulating(projection_gradients->weights, &projection->weights);
    zero_unless_accumulating(projection_gradients->bias, &projection->bias);
  }
  zero_unless_accumulating(gradients.extra_key, descriptors.extra_key);
  zero_unless_accumulating(gradients.extra_value, descriptors.extra_value);
}

std::optional<size_t> backward_workspace_size(const multihead_attention_filter& filter, const all_gradients& gradients,
                                              size_t batch_size) {
  const bool fp16_sums = accumulates_in_16_bits(filter.parameters);
  const auto choose_sum_type = [&](bool is_fp16_or_bf16_sum, VELTDataType type) {
    return fp16_sums && is_fp16_or_bf16_sum ? type : fp32;
  };
  const VELTDataType weights_type = filter.output_weights.data_type;
  const VELTDataType heads_type = choose_sum_type(
                         is_fp16_or_bf16(weights_type) && weights_type == gradients.output.weights.data_type,
                         weights_type),
                     scores_type = choose_sum_type(heads_type == filter.value.output_type, heads_type),
                     values_type = choose_sum_type(heads_type == filter.score_type, heads_type),
                     keys_type = choose_sum_type(scores_type == filter.query.output_type, scores_type),
                     queries_type = choose_sum_type(scores_type == filter.key.output_type, scores_type);
  const size_t query_count = filter.target_length, key_count = filter.key_count();
  const auto matrix_bytes = [&](const head_projection& projection, size_t positions, VELTDataType type) {
    return positions * projection.columns() * (projection.merges_heads ? filter.heads : 1) * element_bytes(type);
  };
  size_t bytes = query_count * filter.value.columns() * filter.heads * element_bytes(heads_type) +
                 query_count * key_count * element_bytes(scores_type) +
                 matrix_bytes(filter.value, key_count, values_type) + matrix_bytes(filter.key, key_count, keys_type) +
                 matrix_bytes(filter.query, query_count, queries_type);
  const void* counted_inputs[2] = {};
  for (const auto& [projection, delta] : {std::pair{&filter.value, &gradients.value.input},
                                          {&filter.key, &gradients.key.input},
                                          {&filter.query, &gradients.query.input}}) {
    if (fp16_sums || projection->merges_heads || delta->data_type == fp32 ||
        std::ranges::find(counted_inputs, delta->data) != counted_inputs + 2)
      continue;
    (counted_inputs[0] ? counted_inputs[1] : counted_inputs[0]) = delta->data;
    bytes += element_count(*delta) * sizeof(float);
  }
  return checked_mul(bytes, batch_size);
}

gradient_sum::gradient_sum(const char* name, const VELTNDArrayDescriptor& descriptor, const view& tensor,
                           size_t batch_size, size_t item_stride, const filter_parameters& parameters,
                           bool is_read_later)
    : name_(name), descriptor_(descriptor), batch_size_(batch_size), descriptor_stride_(item_stride),
      is_in_place_(!is_read_later && tensor.data_type == fp32 && (tensor.stride[0] == 1 || tensor.stride[1] == 1)),
      has_partial_sum_(is_in_place_ && is_accumulated_gradient(&descriptor)),
      item_stride_(is_in_place_ ? item_stride : element_count(tensor)),
      memory_(parameters, is_in_place_ ? 0 : checked_mul(batch_size, item_stride_), sizeof(float)), tensor_(tensor) {
  if (is_in_place_) return;
  tensor_.data_type = fp32;
  tensor_.data = memory_.data;
  ptrdiff_t stride = 1;
  for (size_t k = 0; k < tensor.rank; stride *= static_cast<ptrdiff_t>(tensor.size[k++])) tensor_.stride[k] = stride;
}

int gradient_sum::store_result() const {
  if (is_in_place_) return 0;
  VELTNDArrayDescriptor source{};
  source.layout = tensor_.rank == 2 ? VELTDataLayout2DLastMajor : VELTDataLayout3DLastMajor;
  source.data_type = fp32;
  source.data = tensor_.data;
  std::copy_n(tensor_.size, tensor_.rank, source.size);
  const text<64> title("%s_copy_out", name_), source_name("%s_shadow", name_);
  copysum_filter* const copy =
      create_copysum_filter(title.c_str(), source_name.c_str(), "*", name_, "*", &source, 1,
                            is_accumulated_gradient(&descriptor_) ? 1 : 0, &descriptor_, &memory_.parameters);
  if (!copy) return -1;
  const int status =
      apply_copysum_filter(*copy, batch_size_, source.data, item_stride_, descriptor_.data, descriptor_stride_);
  destroy_copysum_filter(copy);
  return status;
}

}  // namespace velt
