// Of blocks, the output is as long as the first input, and the scratch tensor holds what the kernels keep of a
// sequence. Activations are [items, time, channels], or lie in blocks of 32 or 16 steps: [blocks, channels, steps].
#include "ops/attention/devices/block_shapes.h"

#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/matmul/back_end.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

constexpr int64_t rounded_up(int64_t x, int64_t step) { return (x + step - 1) / step * step; }

// Sizes from here on are beyond any memory; below, no sum of their products overflows.
constexpr int64_t too_large = 1 << 19;

class sequence_block {
 public:
  sequence_block(const ShapeCall& call, const block_form& form) : call_(call), form_(form) {}

  int deduce() {
    if (form_.kind == block_kind::norm) return copy_sizes();
    const size_t scratch = form_.kind == block_kind::three_layers ? 2 : 1;
    time_ = form_.kind == block_kind::layers && rank_of_input() != 3 ? size(first(), rank_of_input() - 2)
                                                             : length(first());
    if (time_ >= too_large) return -1;
    padded_ = rounded_up(time_, form_.steps);
    for (size_t i = 0; i < scratch; ++i) set_length(i);
    const int64_t elements = count_elements();
    if (!is_sound_) return -1;
    return call_.sizes(scratch).force(0, elements) ? 0 : -1;
  }

 private:
  size_t first() const { return call_.op.output_count; }
  uint32_t rank_of_input() const { return call_.input().rank; }
  // A dimension of an operand; 0 where there is none.
  int64_t size(size_t operand, uint32_t k) {
    const IR::SerializedTensor& tensor = get_op_tensor(call_.context, call_.op, operand);
    const int64_t found = k < tensor.rank ? get_tensor_sizes(call_.context, tensor)[k] : 0;
    is_sound_ = is_sound_ && found >= 0 && found < too_large;
    return is_sound_ ? found : 0;
  }
  int64_t length(size_t operand) {
    return size(operand, 2) == form_.steps ? form_.steps * size(operand, 0) : size(operand, 1);
  }

  void set_length(size_t output) {
    const IR::SerializedTensor& tensor = call_.output(output);
    const int64_t* declared = get_tensor_declared_sizes(call_.context, tensor);
    if (tensor.rank > 1 && declared[1] < 0) call_.sizes(output).set(1, time_);
    else call_.sizes(output).set(0, padded_ / form_.steps);
  }
  int copy_sizes() {
    for (size_t output = 0; output < 2; ++output)
      for (uint32_t k = 0; k < call_.output().rank; ++k) call_.sizes(output).set(k, size(first(), k));
    return is_sound_ ? 0 : -1;
  }

  // The widest of the layers whose biases stand in every `step`th place.
  int64_t widest(size_t from, size_t step) {
    int64_t width = 0;
    for (size_t i = from; i < call_.op.input_count; i += step) width = std::max(width, size(first() + i, 0));
    return width;
  }

  int64_t count_elements() {
    const int64_t b = form_.steps, channels = size(first(), 2), out = size(0, 2), unit = b == 32 ? 2 : 4;
    if (form_.kind == block_kind::layers)
      return unit * padded_ * (form_.widening * widest(2, 2) + rearranged_channels(out));
    if (form_.kind == block_kind::three_layers) return 4 * padded_ * widest(6, 3) + 2 * padded_ * rearranged_between();
    const int64_t keys = size(first() + 1, 1), heads = size(first() + 1, 2), depth = size(first() + 1, 3);
    if (form_.kind == block_kind::cross_attention)
      return rounded_up(keys, 64) * heads * depth / 2 + (heads * keys + channels) * padded_ +
             (channels != b || out != b ? channels * padded_ : 0);
    return unit * (heads * ((time_ + keys) * padded_ + rounded_up(keys, b) * depth) + 4 * channels * padded_ +
                   (out == b ? 0 : channels * padded_));
  }

  // Channels that have to be brought into blocks and back: none when they lie so.
  int64_t rearranged_channels(int64_t out) {
    const int64_t in = size(first(), std::max(rank_of_input(), 1u) - 1);
    if (in != form_.steps && in >= out) return in;
    return out == form_.steps ? 0 : out;
  }

  // The same for two inputs and two outputs.
  int64_t rearranged_between() {
    const int64_t b = form_.steps, in = size(first(), 2), added = size(first() + 1, 2), out = size(0, 2),
                  sum = size(1, 2);
    const bool takes_added = in < added || in == b;
    int64_t widest = takes_added ? added : in;
    if ((takes_added && added == b) || widest < out) widest = out == b ? sum : std::max(out, sum);
    else widest = std::max(widest, sum);
    if (in != b && added != b) widest = std::max(widest, in + added);
    if (out != b && sum != b) widest = std::max(widest, out + sum);
    return widest == b ? 0 : widest;
  }

  const ShapeCall& call_;
  const block_form& form_;
  int64_t time_ = 0, padded_ = 0;
  bool is_sound_ = true;
};

}  // namespace

// The scores have a tensor of their own, and the scratch tensor grows to what the larger product asks for.
int deduce_sdpa_shapes(const ShapeCall& call) {
  for (const IR::SerializedTensor* each : {&call.output(), &call.output(1), &call.input(0), &call.input(1),
                                           &call.input(2)})
    if (!is_floating(get_tensor_data_type(call.context, *each))) return -1;
  const QEF::shape key = input_sizes(call, 0), query = input_sizes(call, 1), value = input_sizes(call, 2);
  QEF::shape attended, scores = query;
  const std::string problem =
      QEF::shape_rules::scaled_dot_product_attention(query, key, value, nullptr, attended);
  if (const int failure = write_sizes(call, problem, attended)) return failure;
  scores[query.rank - 1] = key[key.rank - 2];
  if (const int failure = write_sizes(call, {}, scores, 1)) return failure;
  for (size_t i = 0; i < 3; ++i)
    if (has_unknown_size(call.context, call.input(i))) return 0;

  const auto shape = [&](const IR::SerializedTensor& tensor) { return make_tensor_shape_view(call.context, tensor); };
  const auto workspace = [&](const view& out, const view& right, const view& left, bool transpose_right) {
    const product_dims dims = plain_product(right.rank, left.rank, transpose_right, false);
    return static_cast<int64_t>(
        product_scratch_size(product_back_end::vxa3, matmul_make_params(dims, out, right, left), out, right, left));
  };
  const view products = shape(call.output(1));
  OutputSizes scratch = call.sizes(2);
  return scratch.force(0, std::max({scratch[0], workspace(products, shape(call.input(0)), shape(call.input(1)), true),
                                    workspace(shape(call.output()), shape(call.input(2)), products, false)}))
             ? 0
             : -1;
}

int deduce_korv_mha_shapes(const ShapeCall& call) {
  const IR::SerializedTensor& queries = call.input();
  if (queries.rank < 2) return -1;
  return call.sizes().set(0, get_tensor_sizes(call.context, queries)[1]) ? 0 : -1;
}

int deduce_soundstorm_shapes(const ShapeCall& call, const block_form& form) {
  return sequence_block(call, form).deduce();
}

}  // namespace velt
