#include "ops/attention/classic/attention_gradients.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "ops/data_movement/classic/copy_filter.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

bool load_gradient(const VELTNDArrayDescriptor& descriptor, const view& expected_shape, view& gradient) {
  const bool is_valid = descriptor.data && is_floating(descriptor.data_type) &&
                        ndarray_to_canonical(descriptor, gradient) == 0 && have_same_sizes(gradient, expected_shape);
  if (is_valid) return true;
  return log_error("Multihead Attention Backward: a gradient is missing, or is not shaped like its tensor");
}

// Loads a gradient that callers may omit. Then `gradient` stays empty.
bool load_optional_gradient(const VELTNDArrayDescriptor* descriptor, const view& expected_shape, view& gradient) {
  return !descriptor || load_gradient(*descriptor, expected_shape, gradient);
}

bool load_projection_gradients(const multihead_attention_projection* descriptors, const view& input,
                               const view& weights, const view& bias, projection_gradients& gradients) {
  if (!descriptors)
    return log_error("Multihead Attention Backward: the gradients of all four projections must be given");
  const VELTNDArrayDescriptor* const bias_descriptor = descriptors->bias.data ? &descriptors->bias : nullptr;
  return load_gradient(descriptors->target_desc, input, gradients.input) &&
         load_gradient(descriptors->weights, weights, gradients.weights) &&
         load_optional_gradient(bias_descriptor, bias, gradients.bias);
}

// Returns the expected shape of a bias gradient. Callers can ask for this gradient even if the layer has no bias.
view bias_shape(const head_projection& projection) {
  view shape;
  shape.rank = 2;
  shape.size[0] = projection.columns();
  shape.size[1] = projection.weights.size[2];
  return shape;
}

// Loads the gradients of the projection to queries, keys or values.
bool load_head_projection_gradients(const multihead_attention_projection* descriptors,
                                    const head_projection& projection, projection_gradients& gradients) {
  return load_projection_gradients(descriptors, projection.input, projection.weights, bias_shape(projection),
                                   gradients);
}

}  // namespace

// Converts the descriptors of all gradients to views, and checks that each gradient has the shape of its tensor. The
// output projection has a bias with a value for each column of the output, and `output_bias` only describes this shape.
bool load_gradients(const multihead_attention_filter& filter, const attention_gradients& descriptors,
                    all_gradients& gradients) {
  view output_bias;
  output_bias.rank = 1;
  output_bias.size[0] = filter.output.size[1];
  if (!load_head_projection_gradients(descriptors.query, filter.query, gradients.query) ||
      !load_head_projection_gradients(descriptors.key, filter.key, gradients.key) ||
      !load_head_projection_gradients(descriptors.value, filter.value, gradients.value) ||
      !load_projection_gradients(descriptors.output, filter.output, filter.output_weights, output_bias,
                                 gradients.output))
    return false;
  if ((descriptors.extra_key || descriptors.extra_value) && !filter.extra_key.data)
    return log_error("Multihead Attention Backward: the layer has no key_attn_bias and no value_attn_bias");
  return load_optional_gradient(descriptors.extra_key, filter.extra_key, gradients.extra_key) &&
         load_optional_gradient(descriptors.extra_value, filter.extra_value, gradients.extra_value);
}

void zero_unless_accumulating(const view& gradient, const VELTNDArrayDescriptor* descriptor) {
  if (gradient.data && !is_accumulated_gradient(descriptor)) canonical_zero_fill(gradient, gradient.data);
}

// Stores the gradients for an empty batch. The gradients of weights, biases and additional keys and values are sums
// over the batch, so they are 0. If the caller accumulates gradients, the old values stay.
void zero_gradients(const attention_gradients& descriptors, const all_gradients& gradients) {
  const auto zero_projection = [](const multihead_attention_projection* projection,
                                  const projection_gradients& projection_gradients) {
    zero_unless_accumulating(projection_gradients.weights, &projection->weights);
    zero_unless_accumulating(projection_gradients.bias, &projection->bias);
  };
  zero_projection(descriptors.query, gradients.query);
  zero_projection(descriptors.key, gradients.key);
  zero_projection(descriptors.value, gradients.value);
  zero_projection(descriptors.output, gradients.output);
  zero_unless_accumulating(gradients.extra_key, descriptors.extra_key);
  zero_unless_accumulating(gradients.extra_value, descriptors.extra_value);
}

// --- The size of the workspace -------------------------------------------------------------------------------

namespace {

// The types of the gradients of intermediate results.
struct intermediate_gradient_types { VELTDataType heads, scores, values, keys, queries; };

// Returns the types of the gradients of intermediate results. They only determine the size of the workspace that
// callers have to provide. With 16-bit sums, a gradient has a 16-bit type if the tensors that it is computed from have
// the same one. For example, the gradient of the keys is computed from that of the scores and from the queries.
intermediate_gradient_types choose_gradient_types(const multihead_attention_filter& filter,
                                                  const all_gradients& gradients) {
  if (!accumulates_in_16_bits(filter.parameters)) return {fp32, fp32, fp32, fp32, fp32};
  const auto type_if_equal = [](VELTDataType a, VELTDataType b) { return a == b ? a : fp32; };
  const VELTDataType weights_type = filter.output_weights.data_type;
  const VELTDataType heads =
      is_fp16_or_bf16(weights_type) ? type_if_equal(weights_type, gradients.output.weights.data_type) : fp32;
  const VELTDataType scores = type_if_equal(heads, filter.value.output_type);
  return {.heads = heads,
          .scores = scores,
          .values = type_if_equal(heads, filter.score_type),
          .keys = type_if_equal(scores, filter.query.output_type),
          .queries = type_if_equal(scores, filter.key.output_type)};
}

// Returns the size in bytes of the fp32 sums for the gradients of the inputs. Gradients that are fp32, or computed by a
// single product, need no sum. If inputs are the same tensor, they share a sum.
size_t count_input_sum_bytes(const multihead_attention_filter& filter, const all_gradients& gradients) {
  if (accumulates_in_16_bits(filter.parameters)) return 0;
  // Unused elements are null, and gradients never are.
  std::array<const void*, 3> counted_gradients{};
  size_t gradient_count = 0, bytes = 0;
  const auto count_gradient = [&](const head_projection& projection, const view& gradient) {
    if (projection.merges_heads || gradient.data_type == fp32) return;
    if (std::ranges::count(counted_gradients, gradient.data) > 0) return;
    counted_gradients[gradient_count++] = gradient.data;
    bytes += element_count(gradient) * sizeof(float);
  };
  count_gradient(filter.value, gradients.value.input);
  count_gradient(filter.key, gradients.key.input);
  count_gradient(filter.query, gradients.query.input);
  return bytes;
}

}  // namespace

// Returns the size in bytes of the workspace that callers have to provide, or nullopt after an overflow. The backward
// pass only checks this size, and allocates its own memory. The size counts the gradients of the outputs of all heads,
// of the scores of a single head, of the projected queries, keys and values, and sums for those of the inputs. If the
// heads of a projection aren't merged (`merges_heads`), only one of them is counted.
std::optional<size_t> backward_workspace_size(const multihead_attention_filter& filter, const all_gradients& gradients,
                                              size_t batch_size) {
  const intermediate_gradient_types types = choose_gradient_types(filter, gradients);
  const size_t query_count = filter.target_length, key_count = filter.key_count();
  const auto get_projection_bytes = [&](const head_projection& projection, size_t positions, VELTDataType type) {
    const size_t heads_per_product = projection.merges_heads ? filter.heads : 1;
    return positions * projection.columns() * heads_per_product * element_bytes(type);
  };
  const size_t head_bytes = query_count * filter.value.columns() * filter.heads * element_bytes(types.heads);
  const size_t score_bytes = query_count * key_count * element_bytes(types.scores);
  const size_t projection_bytes = get_projection_bytes(filter.value, key_count, types.values) +
                                  get_projection_bytes(filter.key, key_count, types.keys) +
                                  get_projection_bytes(filter.query, query_count, types.queries);
  // Only this product can overflow. The lengths, heads and columns of a layer are limited when it is created, and the
  // gradients of the inputs exist in memory.
  return checked_mul(head_bytes + score_bytes + projection_bytes + count_input_sum_bytes(filter, gradients),
                     batch_size);
}

// --- Sums ----------------------------------------------------------------------------------------------------

static bool can_accumulate_in_place(const view& tensor, bool is_read_later) {
  const bool has_contiguous_dimension = tensor.stride[0] == 1 || tensor.stride[1] == 1;
  return !is_read_later && tensor.data_type == fp32 && has_contiguous_dimension;
}

// `descriptor` and `tensor` describe the caller's gradient, and `name` is only used in messages. If the gradient can't
// be accumulated in place, `tensor_` becomes a packed fp32 matrix with the same sizes, in memory of its own.
// `has_partial_sum_` tells whether the next product must be added to values that are already there.
gradient_sum::gradient_sum(const char* name, const VELTNDArrayDescriptor& descriptor, const view& tensor,
                           const filter_parameters& parameters, const batch_options& batch)
    : name_(name), descriptor_(descriptor), batch_size_(batch.batch_size), descriptor_stride_(batch.item_stride),
      is_in_place_(can_accumulate_in_place(tensor, batch.is_read_later)),
      has_partial_sum_(is_in_place_ && is_accumulated_gradient(&descriptor)),
      item_stride_(is_in_place_ ? batch.item_stride : element_count(tensor)),
      memory_(parameters, is_in_place_ ? 0 : checked_mul(batch_size_, item_stride_), sizeof(float)), tensor_(tensor) {
  if (is_in_place_) return;
  tensor_.data_type = fp32;
  tensor_.data = memory_.data;
  ptrdiff_t stride = 1;
  for (size_t k = 0; k < tensor.rank; ++k) {
    tensor_.stride[k] = stride;
    stride *= static_cast<ptrdiff_t>(tensor.size[k]);
  }
}

// Converts the sum to the type and layout of the caller's gradient, and adds it to the old values if the caller
// accumulates gradients (`beta` is 1). Does nothing if the sum was computed in place. The index "*" stands for all
// dimensions, so each element is copied to the same position.
int gradient_sum::store_result() const {
  if (is_in_place_) return 0;
  VELTNDArrayDescriptor source{};
  source.layout = tensor_.rank == 2 ? VELTDataLayout2DLastMajor : VELTDataLayout3DLastMajor;
  source.data_type = fp32;
  source.data = tensor_.data;
  std::copy_n(tensor_.size, tensor_.rank, source.size);
  const text<64> title("%s_copy_out", name_), source_name("%s_shadow", name_);
  const float beta = is_accumulated_gradient(&descriptor_) ? 1 : 0;
  copysum_filter* const copy = create_copysum_filter(
      title.c_str(), {.name = source_name.c_str(), .indices = "*", .descriptor = &source},
      {.name = name_, .indices = "*", .descriptor = &descriptor_}, {.beta = beta, .parameters = &memory_.parameters});
  if (!copy) return -1;
  const int status =
      apply_copysum_filter(*copy, batch_size_, source.data, item_stride_, descriptor_.data, descriptor_stride_);
  destroy_copysum_filter(copy);
  return status;
}

}  // namespace velt
