// Deduces the shapes of outputs, which are as long as the first input, and the size of the scratch tensors. Activations
// are [items, time, channels], or stored in blocks of 32 or 16 time steps: [blocks, channels, steps].
#include "ops/attention/devices/block_shapes.h"

#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/matmul/back_end.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

constexpr int64_t round_up_to(int64_t x, int64_t multiple) { return (x + multiple - 1) / multiple * multiple; }

// Larger sizes exceed any memory. Below this limit, no sum of products overflows.
constexpr int64_t size_limit = 1 << 19;

class sequence_block {
 public:
  sequence_block(const ShapeCall& call, const block_form& form) : call_(call), form_(form) {}

  int deduce() {
    if (form_.kind == block_kind::norm) return copy_sizes();
    const size_t scratch_output = form_.kind == block_kind::three_feed_forward ? 2 : 1;
    time_ = form_.kind == block_kind::feed_forward && input_rank() != 3 ? dimension(first(), input_rank() - 2)
                                                                : sequence_length(first());
    if (time_ >= size_limit) return -1;
    padded_ = round_up_to(time_, form_.steps_per_block);
    for (size_t i = 0; i < scratch_output; ++i) set_length(i);
    const int64_t elements = count_elements();
    if (!is_valid_) return -1;
    return call_.output_sizes(scratch_output).force_size(0, elements) ? 0 : -1;
  }

 private:
  size_t first() const { return call_.op.output_count; }
  uint32_t input_rank() const { return call_.input().rank; }
  // Returns the size of a dimension, or 0 if the operand doesn't have it.
  int64_t dimension(size_t operand, uint32_t k) {
    const IR::SerializedTensor& tensor = get_op_tensor(call_.context, call_.op, operand);
    const int64_t current_size = k < tensor.rank ? get_tensor_sizes(call_.context, tensor)[k] : 0;
    is_valid_ = is_valid_ && current_size >= 0 && current_size < size_limit;
    return is_valid_ ? current_size : 0;
  }
  int64_t sequence_length(size_t operand) {
    return dimension(operand, 2) == form_.steps_per_block ? form_.steps_per_block * dimension(operand, 0)
                                                          : dimension(operand, 1);
  }

  void set_length(size_t output) {
    const IR::SerializedTensor& tensor = call_.output(output);
    const int64_t* declared = get_tensor_declared_sizes(call_.context, tensor);
    if (tensor.rank > 1 && declared[1] < 0) call_.output_sizes(output).set_if_dynamic(1, time_);
    else call_.output_sizes(output).set_if_dynamic(0, padded_ / form_.steps_per_block);
  }
  int copy_sizes() {
    for (size_t output = 0; output < 2; ++output)
      for (uint32_t k = 0; k < call_.output().rank; ++k)
        call_.output_sizes(output).set_if_dynamic(k, dimension(first(), k));
    return is_valid_ ? 0 : -1;
  }

  // Returns the width of the widest layer. The biases of the layers are every `stride`th input.
  int64_t max_layer_width(size_t from, size_t stride) {
    int64_t width = 0;
    for (size_t i = from; i < call_.op.input_count; i += stride) width = std::max(width, dimension(first() + i, 0));
    return width;
  }

  int64_t count_elements() {
    const int64_t steps = form_.steps_per_block, channels = dimension(first(), 2), out = dimension(0, 2),
                  unit = steps == 32 ? 2 : 4;
    if (form_.kind == block_kind::feed_forward)
      return unit * padded_ * (form_.width_factor * max_layer_width(2, 2) + repacked_channels(out));
    if (form_.kind == block_kind::three_feed_forward)
      return 4 * padded_ * max_layer_width(6, 3) + 2 * padded_ * repacked_channels_of_pairs();
    const int64_t keys = dimension(first() + 1, 1), heads = dimension(first() + 1, 2),
                  depth = dimension(first() + 1, 3);
    if (form_.kind == block_kind::cross_attention)
      return round_up_to(keys, 64) * heads * depth / 2 + (heads * keys + channels) * padded_ +
             (channels != steps || out != steps ? channels * padded_ : 0);
    return unit * (heads * ((time_ + keys) * padded_ + round_up_to(keys, steps) * depth) + 4 * channels * padded_ +
                   (out == steps ? 0 : channels * padded_));
  }

  // Returns the number of channels that must be converted to or from blocks of time steps; 0 if they are stored in
  // blocks.
  int64_t repacked_channels(int64_t out) {
    const int64_t in = dimension(first(), std::max(input_rank(), 1u) - 1);
    if (in != form_.steps_per_block && in >= out) return in;
    return out == form_.steps_per_block ? 0 : out;
  }

  // Does the same for two inputs and two outputs.
  int64_t repacked_channels_of_pairs() {
    const int64_t steps = form_.steps_per_block, in = dimension(first(), 2), added = dimension(first() + 1, 2),
                  out = dimension(0, 2), sum = dimension(1, 2);
    const bool uses_second_input = in < added || in == steps;
    int64_t max_channels = uses_second_input ? added : in;
    if ((uses_second_input && added == steps) || max_channels < out)
      max_channels = out == steps ? sum : std::max(out, sum);
    else max_channels = std::max(max_channels, sum);
    if (in != steps && added != steps) max_channels = std::max(max_channels, in + added);
    if (out != steps && sum != steps) max_channels = std::max(max_channels, out + sum);
    return max_channels == steps ? 0 : max_channels;
  }

  const ShapeCall& call_;
  const block_form& form_;
  int64_t time_ = 0, padded_ = 0;
  bool is_valid_ = true;
};

}  // namespace

// Scores have a tensor of their own. The scratch tensor is enlarged to the workspace of the larger matrix product.
int deduce_sdpa_shapes(const ShapeCall& call) {
  for (const IR::SerializedTensor* tensor : {&call.output(), &call.output(1), &call.input(0), &call.input(1),
                                             &call.input(2)})
    if (!is_floating(get_tensor_data_type(call.context, *tensor))) return -1;
  const QEF::shape key = input_sizes(call, 0), query = input_sizes(call, 1), value = input_sizes(call, 2);
  QEF::shape output_shape, score_shape = query;
  const std::string problem =
      QEF::shape_rules::scaled_dot_product_attention(query, key, value, nullptr, output_shape);
  if (const int failure = write_output_shape(call, problem, output_shape)) return failure;
  score_shape[query.rank - 1] = key[key.rank - 2];
  if (const int failure = write_output_shape(call, {}, score_shape, 1)) return failure;
  for (size_t i = 0; i < 3; ++i)
    if (has_unknown_size(call.context, call.input(i))) return 0;

  const auto shape = [&](const IR::SerializedTensor& tensor) { return make_tensor_shape_view(call.context, tensor); };
  const auto workspace = [&](const view& out, const view& right, const view& left, bool transpose_right) {
    const product_dims dims = matmul_dims(right.rank, left.rank, transpose_right, false);
    return static_cast<int64_t>(
        product_scratch_size(product_back_end::vxa3, matmul_make_params(dims, out, right, left), out, right, left));
  };
  const view products = shape(call.output(1));
  SizeWriter scratch = call.output_sizes(2);
  return scratch.force_size(0,
                            std::max({scratch[0], workspace(products, shape(call.input(0)), shape(call.input(1)), true),
                                      workspace(shape(call.output()), shape(call.input(2)), products, false)}))
             ? 0
             : -1;
}

int deduce_korv_mha_shapes(const ShapeCall& call) {
  const IR::SerializedTensor& queries = call.input();
  if (queries.rank < 2) return -1;
  return call.output_sizes().set_if_dynamic(0, get_tensor_sizes(call.context, queries)[1]) ? 0 : -1;
}

int deduce_soundstorm_shapes(const ShapeCall& call, const block_form& form) {
  return sequence_block(call, form).deduce();
}

}  // namespace velt
