// Deduces the shapes of fused blocks for speech and language models. The outputs are as long as the first input.
// Activations are stored as [items, time, channels], or in blocks of 16 or 32 time steps as [blocks, channels, steps].
#include "ops/attention/devices/block_shapes.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/matmul/back_end.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

// Larger tensors wouldn't fit into any memory. Below this limit, sums of products of sizes can't overflow.
constexpr int64_t size_limit = 1 << 19;

// Deduces the shapes of a block whose first input is a sequence. Operands are outputs and inputs in this order.
class sequence_block_shapes {
 public:
  sequence_block_shapes(const ShapeCall& call, const block_form& form) : call_(call), block_(form) {}

  int deduce_shapes() {
    if (block_.kind == block_kind::norm) return copy_input_sizes();
    step_count_ = get_step_count();
    if (step_count_ >= size_limit) return -1;
    padded_step_count_ = round_up(step_count_, block_.steps_per_block);
    const size_t sequence_outputs = block_.kind == block_kind::three_feed_forward ? 2 : 1;
    for (size_t output = 0; output < sequence_outputs; ++output) set_step_count(output);
    const int64_t scratch_elements = count_scratch_elements();
    if (!is_valid_) return -1;
    const size_t scratch_output = sequence_outputs;
    return call_.output_sizes(scratch_output).set_size(0, scratch_elements) ? 0 : -1;
  }

 private:
  size_t input_index(size_t input) const { return call_.op.output_count + input; }  // index among all operands

  // Returns the size of a dimension, or 0 if the operand doesn't have it. A size that is unknown or too large makes the
  // shapes invalid.
  int64_t load_checked_size(size_t operand, uint32_t dimension_index) {
    const IR::SerializedTensor& tensor = get_op_tensor(call_.context, call_.op, operand);
    const int64_t current_size =
        dimension_index < tensor.rank ? get_tensor_sizes(call_.context, tensor)[dimension_index] : 0;
    is_valid_ = is_valid_ && current_size >= 0 && current_size < size_limit;
    return is_valid_ ? current_size : 0;
  }
  int64_t load_channel_count(size_t operand) { return load_checked_size(operand, 2); }

  // Whether a tensor is stored in blocks of time steps. Then its last size is the number of steps in a block, and not
  // the number of channels.
  bool is_in_blocks(int64_t last_size) const { return last_size == block_.steps_per_block; }

  int copy_input_sizes() {
    for (size_t output = 0; output < 2; ++output)
      for (uint32_t k = 0; k < call_.output().rank; ++k)
        call_.output_sizes(output).set_if_dynamic(k, load_checked_size(input_index(0), k));
    return is_valid_ ? 0 : -1;
  }

  // Returns the number of time steps of the first input.
  int64_t get_step_count() {
    const size_t input = input_index(0);
    const uint32_t rank = call_.input().rank;
    if (block_.kind == block_kind::feed_forward && rank != 3) return load_checked_size(input, rank - 2);
    if (is_in_blocks(load_checked_size(input, 2))) return block_.steps_per_block * load_checked_size(input, 0);
    return load_checked_size(input, 1);
  }

  void set_step_count(size_t output) {
    const IR::SerializedTensor& tensor = call_.output(output);
    const int64_t* const declared_sizes = get_tensor_declared_sizes(call_.context, tensor);
    const bool has_dynamic_steps = tensor.rank > 1 && declared_sizes[1] < 0;
    if (has_dynamic_steps) call_.output_sizes(output).set_if_dynamic(1, step_count_);
    else call_.output_sizes(output).set_if_dynamic(0, padded_step_count_ / block_.steps_per_block);
  }

  // --- Sizes of the scratch tensor, in elements ---

  int64_t count_scratch_elements() {
    switch (block_.kind) {
      case block_kind::feed_forward: return count_feed_forward_elements();
      case block_kind::three_feed_forward: return count_three_feed_forward_elements();
      case block_kind::rotary_attention: return count_rotary_attention_elements();
      case block_kind::cross_attention: return count_cross_attention_elements();
      case block_kind::norm: break;
    }
    return 0;
  }

  // Returns how many scratch elements a value takes. The kernels for blocks of 32 steps need fewer.
  int64_t elements_per_value() const { return block_.steps_per_block == 32 ? 2 : 4; }

  int64_t count_feed_forward_elements() {
    const int64_t width = block_.width_factor * find_max_layer_width(2, 2);
    return elements_per_value() * padded_step_count_ * (width + count_repacked_channels());
  }

  int64_t count_three_feed_forward_elements() {
    const int64_t width = find_max_layer_width(6, 3);
    return 4 * padded_step_count_ * width + 2 * padded_step_count_ * count_repacked_channels_of_pairs();
  }

  // The second input of attention has the keys: [items, keys, heads, depth].
  struct key_sizes { int64_t keys, heads, depth; };
  key_sizes load_key_sizes() {
    return {.keys = load_checked_size(input_index(1), 1),
            .heads = load_checked_size(input_index(1), 2),
            .depth = load_checked_size(input_index(1), 3)};
  }

  int64_t count_rotary_attention_elements() {
    const auto [keys, heads, depth] = load_key_sizes();
    const int64_t input_size = load_channel_count(input_index(0)) * padded_step_count_;
    const int64_t input_copies = is_in_blocks(load_channel_count(0)) ? 4 : 5;
    const int64_t score_count = heads * (step_count_ + keys) * padded_step_count_;
    const int64_t padded_key_size = heads * round_up(keys, block_.steps_per_block) * depth;
    return elements_per_value() * (score_count + padded_key_size + input_copies * input_size);
  }

  int64_t count_cross_attention_elements() {
    const auto [keys, heads, depth] = load_key_sizes();
    const int64_t in_channels = load_channel_count(input_index(0)), out_channels = load_channel_count(0);
    const int64_t input_size = in_channels * padded_step_count_;
    const int64_t input_copies = is_in_blocks(in_channels) && is_in_blocks(out_channels) ? 1 : 2;
    const int64_t score_count = heads * keys * padded_step_count_;
    return round_up(keys, 64) * heads * depth / 2 + score_count + input_copies * input_size;
  }

  // Returns the width of the widest layer in a fused block. The width of a layer is the size of its bias. The biases
  // are every `distance`th input from `first_bias` on.
  int64_t find_max_layer_width(size_t first_bias, size_t distance) {
    int64_t width = 0;
    for (size_t i = first_bias; i < call_.op.input_count; i += distance)
      width = std::max(width, load_checked_size(input_index(i), 0));
    return width;
  }

  // Returns how many channels are converted to or from blocks of time steps, or 0 if they are already stored in blocks.
  // The scratch tensor holds the converted activations.
  int64_t count_repacked_channels() {
    const uint32_t last_dimension = std::max(call_.input().rank, 1u) - 1;
    const int64_t in_channels = load_checked_size(input_index(0), last_dimension), out_channels = load_channel_count(0);
    if (!is_in_blocks(in_channels) && in_channels >= out_channels) return in_channels;
    return is_in_blocks(out_channels) ? 0 : out_channels;
  }

  // Returns how many channels are converted to or from blocks of time steps in a fused block with two inputs and two
  // outputs. Activations are stored either as [steps, channels] or in blocks of steps, and `is_in_blocks` recognizes
  // the latter by the size of their last dimension. The scratch tensor first holds the converted inputs, and later the
  // outputs. So the result is the larger of two sums: the channels of all inputs, and those of all outputs, that aren't
  // stored in blocks.
  //
  // This is only true for tensors with at least as many channels as a block has steps. For fewer channels, the result
  // can be smaller, since sizes of blocks and numbers of channels are compared. Compiled graphs have these sizes.
  int64_t count_repacked_channels_of_pairs() {
    const int64_t first_in = load_channel_count(input_index(0)), second_in = load_channel_count(input_index(1));
    const int64_t first_out = load_channel_count(0), second_out = load_channel_count(1);
    // First, the number of channels of the widest single tensor that isn't stored in blocks.
    const bool uses_second_input = is_in_blocks(first_in) || first_in < second_in;
    const int64_t in_channels = uses_second_input ? second_in : first_in;
    const bool converts_input = !is_in_blocks(in_channels);
    int64_t channels = 0;
    if (converts_input && in_channels >= first_out) channels = std::max(in_channels, second_out);
    else if (is_in_blocks(first_out)) channels = second_out;
    else channels = std::max(first_out, second_out);
    // If both inputs are converted, or both outputs, the scratch tensor holds the channels of both.
    if (!is_in_blocks(first_in) && !is_in_blocks(second_in)) channels = std::max(channels, first_in + second_in);
    if (!is_in_blocks(first_out) && !is_in_blocks(second_out)) channels = std::max(channels, first_out + second_out);
    return is_in_blocks(channels) ? 0 : channels;
  }

  const ShapeCall& call_;
  const block_form& block_;
  int64_t step_count_ = 0, padded_step_count_ = 0;
  bool is_valid_ = true;
};

// Returns the size of the workspace that the matrix accelerator needs for a product of matrices, in bytes.
int64_t get_accelerator_workspace_size(const view& out, const view& right, const view& left, bool transpose_right) {
  constexpr bool transpose_left = false;
  const product_dims dims = matmul_dims(right.rank, left.rank, transpose_right, transpose_left);
  const velt_graph_matmul_params params = matmul_make_params(dims, out, right, left);
  return static_cast<int64_t>(product_scratch_size(product_back_end::vxa3, params, out, right, left));
}

}  // namespace

// Deduces the shapes of the output, the scores and the scratch tensor. The scratch tensor must be large enough for the
// workspace of each of the two matrix products.
int deduce_sdpa_shapes(const ShapeCall& call) {
  constexpr size_t score_output = 1, scratch_output = 2;
  const IR::SerializedTensor &key = call.input(0), &query = call.input(1), &value = call.input(2);
  const IR::SerializedTensor &output = call.output(0), &scores = call.output(score_output);
  for (const IR::SerializedTensor* tensor : {&output, &scores, &key, &query, &value})
    if (!is_floating(get_tensor_data_type(call.context, *tensor))) return -1;

  const QEF::shape key_shape = input_sizes(call, 0), query_shape = input_sizes(call, 1);
  QEF::shape output_shape;
  const std::string error_text = QEF::shape_rules::scaled_dot_product_attention(
      query_shape, key_shape, input_sizes(call, 2), nullptr, output_shape);
  if (const int failure = write_output_shape(call, error_text, output_shape)) return failure;
  QEF::shape score_shape = query_shape;
  score_shape[query_shape.rank - 1] = key_shape[key_shape.rank - 2];
  if (const int failure = write_output_shape(call, no_error, score_shape, score_output)) return failure;
  for (const IR::SerializedTensor* input : {&key, &query, &value})
    if (has_unknown_size(call.context, *input)) return 0;

  const auto get_shape = [&](const IR::SerializedTensor& tensor) {
    return make_tensor_shape_view(call.context, tensor);
  };
  constexpr bool transpose_keys = true, transpose_values = false;
  const int64_t score_workspace =
      get_accelerator_workspace_size(get_shape(scores), get_shape(key), get_shape(query), transpose_keys);
  const int64_t output_workspace =
      get_accelerator_workspace_size(get_shape(output), get_shape(value), get_shape(scores), transpose_values);
  // The compiler has already given the scratch tensor a size, which is only increased.
  SizeWriter scratch_sizes = call.output_sizes(scratch_output);
  return scratch_sizes.set_size(0, std::max({scratch_sizes[0], score_workspace, output_workspace})) ? 0 : -1;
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
