// Deduces the shapes of fused blocks for speech and language models. The outputs are as long as the first input.
// Activations are stored as [items, time, channels], or in blocks of 16 or 32 time steps as [blocks, channels, steps].
#include "ops/attention/devices/block_shapes.h"

#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/matmul/back_end.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

constexpr int64_t round_up_to(int64_t x, int64_t multiple) { return (x + multiple - 1) / multiple * multiple; }

// Larger tensors wouldn't fit into any memory. Below this limit, sums of products of sizes can't overflow.
constexpr int64_t size_limit = 1 << 19;

class sequence_block_shapes {
 public:
  sequence_block_shapes(const ShapeCall& call, const block_form& form) : call_(call), block_(form) {}

  int deduce_shapes() {
    if (block_.kind == block_kind::norm) return copy_input_sizes();
    const size_t scratch_output = block_.kind == block_kind::three_feed_forward ? 2 : 1;
    step_count_ = block_.kind == block_kind::feed_forward && input_rank() != 3
                      ? load_checked_size(first_input_index(), input_rank() - 2)
                      : sequence_length(first_input_index());
    if (step_count_ >= size_limit) return -1;
    padded_step_count_ = round_up_to(step_count_, block_.steps_per_block);
    for (size_t i = 0; i < scratch_output; ++i) set_sequence_length(i);
    const int64_t scratch_elements = count_scratch_elements();
    if (!is_valid_) return -1;
    return call_.output_sizes(scratch_output).set_size(0, scratch_elements) ? 0 : -1;
  }

 private:
  size_t first_input_index() const { return call_.op.output_count; }
  uint32_t input_rank() const { return call_.input().rank; }
  // Returns the size of a dimension, or 0 if the operand doesn't have it. A size that is unknown or too large makes the
  // shapes invalid.
  int64_t load_checked_size(size_t operand, uint32_t dimension_index) {
    const IR::SerializedTensor& tensor = get_op_tensor(call_.context, call_.op, operand);
    const int64_t current_size =
        dimension_index < tensor.rank ? get_tensor_sizes(call_.context, tensor)[dimension_index] : 0;
    is_valid_ = is_valid_ && current_size >= 0 && current_size < size_limit;
    return is_valid_ ? current_size : 0;
  }
  int64_t sequence_length(size_t operand) {
    return load_checked_size(operand, 2) == block_.steps_per_block
               ? block_.steps_per_block * load_checked_size(operand, 0)
               : load_checked_size(operand, 1);
  }

  void set_sequence_length(size_t output) {
    const IR::SerializedTensor& tensor = call_.output(output);
    const int64_t* declared = get_tensor_declared_sizes(call_.context, tensor);
    if (tensor.rank > 1 && declared[1] < 0) call_.output_sizes(output).set_if_dynamic(1, step_count_);
    else call_.output_sizes(output).set_if_dynamic(0, padded_step_count_ / block_.steps_per_block);
  }
  int copy_input_sizes() {
    for (size_t output = 0; output < 2; ++output)
      for (uint32_t k = 0; k < call_.output().rank; ++k)
        call_.output_sizes(output).set_if_dynamic(k, load_checked_size(first_input_index(), k));
    return is_valid_ ? 0 : -1;
  }

  // Returns the width of the widest layer in a fused block. The width of a layer is the size of its bias, and the
  // biases are every `stride`th input.
  int64_t max_layer_width(size_t first_layer, size_t stride) {
    int64_t width = 0;
    for (size_t i = first_layer; i < call_.op.input_count; i += stride)
      width = std::max(width, load_checked_size(first_input_index() + i, 0));
    return width;
  }

  int64_t count_scratch_elements() {
    const int64_t block_steps = block_.steps_per_block, in_channels = load_checked_size(first_input_index(), 2),
                  out_channels = load_checked_size(0, 2), unit = block_steps == 32 ? 2 : 4;
    if (block_.kind == block_kind::feed_forward)
      return unit * padded_step_count_ *
             (block_.width_factor * max_layer_width(2, 2) + count_repacked_channels(out_channels));
    if (block_.kind == block_kind::three_feed_forward)
      return 4 * padded_step_count_ * max_layer_width(6, 3) +
             2 * padded_step_count_ * count_repacked_channels_of_pairs();
    const int64_t keys = load_checked_size(first_input_index() + 1, 1),
                  heads = load_checked_size(first_input_index() + 1, 2),
                  depth = load_checked_size(first_input_index() + 1, 3);
    if (block_.kind == block_kind::cross_attention)
      return round_up_to(keys, 64) * heads * depth / 2 + (heads * keys + in_channels) * padded_step_count_ +
             (in_channels != block_steps || out_channels != block_steps ? in_channels * padded_step_count_ : 0);
    return unit * (heads * ((step_count_ + keys) * padded_step_count_ + round_up_to(keys, block_steps) * depth) +
                   4 * in_channels * padded_step_count_ +
                   (out_channels == block_steps ? 0 : in_channels * padded_step_count_));
  }

  // Returns how many channels are converted to or from blocks of time steps, or 0 if they are already stored in blocks.
  // The scratch tensor holds the converted activations.
  int64_t count_repacked_channels(int64_t out_channels) {
    const int64_t in_channels = load_checked_size(first_input_index(), std::max(input_rank(), 1u) - 1);
    if (in_channels != block_.steps_per_block && in_channels >= out_channels) return in_channels;
    return out_channels == block_.steps_per_block ? 0 : out_channels;
  }

  // Returns how many channels are converted to or from blocks of time steps in a fused block with two inputs and two
  // outputs.
  int64_t count_repacked_channels_of_pairs() {
    const int64_t block_steps = block_.steps_per_block, in_channels = load_checked_size(first_input_index(), 2),
                  second_input_channels = load_checked_size(first_input_index() + 1, 2),
                  out_channels = load_checked_size(0, 2), sum_channels = load_checked_size(1, 2);
    const bool uses_second_input = in_channels < second_input_channels || in_channels == block_steps;
    int64_t max_channels = uses_second_input ? second_input_channels : in_channels;
    if ((uses_second_input && second_input_channels == block_steps) || max_channels < out_channels)
      max_channels = out_channels == block_steps ? sum_channels : std::max(out_channels, sum_channels);
    else max_channels = std::max(max_channels, sum_channels);
    if (in_channels != block_steps && second_input_channels != block_steps)
      max_channels = std::max(max_channels, in_channels + second_input_channels);
    if (out_channels != block_steps && sum_channels != block_steps)
      max_channels = std::max(max_channels, out_channels + sum_channels);
    return max_channels == block_steps ? 0 : max_channels;
  }

  const ShapeCall& call_;
  const block_form& block_;
  int64_t step_count_ = 0, padded_step_count_ = 0;
  bool is_valid_ = true;
};

}  // namespace

// Deduces the shapes of the output, the scores and the scratch tensor. The scratch tensor must be large enough for the
// workspace of each of the two matrix products.
int deduce_sdpa_shapes(const ShapeCall& call) {
  for (const IR::SerializedTensor* tensor : {&call.output(), &call.output(1), &call.input(0), &call.input(1),
                                             &call.input(2)})
    if (!is_floating(get_tensor_data_type(call.context, *tensor))) return -1;
  const QEF::shape key = input_sizes(call, 0), query = input_sizes(call, 1), value = input_sizes(call, 2);
  QEF::shape output_shape, score_shape = query;
  const std::string error_text =
      QEF::shape_rules::scaled_dot_product_attention(query, key, value, nullptr, output_shape);
  if (const int failure = write_output_shape(call, error_text, output_shape)) return failure;
  score_shape[query.rank - 1] = key[key.rank - 2];
  if (const int failure = write_output_shape(call, {}, score_shape, 1)) return failure;
  for (size_t i = 0; i < 3; ++i)
    if (has_unknown_size(call.context, call.input(i))) return 0;

  const auto shape = [&](const IR::SerializedTensor& tensor) { return make_tensor_shape_view(call.context, tensor); };
  const auto workspace_size = [&](const view& out, const view& right, const view& left, bool transpose_right) {
    const product_dims dims = matmul_dims(right.rank, left.rank, transpose_right, false);
    return static_cast<int64_t>(
        product_scratch_size(product_back_end::vxa3, matmul_make_params(dims, out, right, left), out, right, left));
  };
  const view scores = shape(call.output(1));
  SizeWriter scratch = call.output_sizes(2);
  return scratch.set_size(
             0, std::max({scratch[0], workspace_size(scores, shape(call.input(0)), shape(call.input(1)), true),
                          workspace_size(shape(call.output()), shape(call.input(2)), scores, false)}))
             ? 0
             : -1;
}

int deduce_korv_mha_shapes(const ShapeCall& call) {
  const IR::SerializedTensor& queries = call.input();
  if (queries.rank < 2) return -1;
  return call.output_sizes().set_if_dynamic(0, get_tensor_sizes(call.context, queries)[1]) ? 0 : -1;
}

int deduce_soundstorm_shapes(const ShapeCall& call, const block_form& form) {
  return sequence_block_shapes(call, form).deduce_shapes();
}

}  // namespace velt
