// Merges weights and biases of recurrent layers into single constants, which are computed when the graph is written.
#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "ops/recurrent/recurrent_op.h"

#include <algorithm>
#include <array>

namespace velt::graph_compiler::op {
namespace {

template <class T> float load_bias(const ConstantDescriptor& bias, size_t i) {
  return to_float(reinterpret_cast<const T*>(bias.data)[static_cast<ptrdiff_t>(i) * bias.strides[0]]);
}

// Adds the recurrent and the input biases of the gates reset, candidate and update. If the output has room for a fourth
// gate, the reset gate multiplies the candidate's recurrent bias. So this bias isn't added, but stored at the end.
template <class T>
void sum_biases(const ConstantDescriptor& output, const ConstantDescriptor& recurrent_bias,
                const ConstantDescriptor& input_bias) {
  const auto bias_size = static_cast<size_t>(recurrent_bias.shape[0]);
  T* const sums = reinterpret_cast<T*>(output.data);
  for (size_t i = 0; i < bias_size; ++i)
    sums[i] = from_float<T>(load_bias<T>(input_bias, i) + load_bias<T>(recurrent_bias, i));
  const bool has_separate_bias = output.shape[0] > recurrent_bias.shape[0];
  if (!has_separate_bias) return;

  const size_t units = bias_size / 3, first_candidate = units;  // the candidate is the second gate
  for (size_t i = 0; i < units; ++i) {
    sums[first_candidate + i] = from_float<T>(load_bias<T>(input_bias, first_candidate + i));
    sums[bias_size + i] = from_float<T>(load_bias<T>(recurrent_bias, first_candidate + i));
  }
}

// `biases` has the recurrent bias and the input bias.
bool generate_biases(const ConstantDescriptor& output, std::span<const ConstantDescriptor> biases,
                     const GeneratorParams*) {
  const auto sum = output.data_type == VELTDataTypeFloat16 ? sum_biases<half> : sum_biases<float>;
  sum(output, biases[0], biases[1]);
  return true;
}

// Returns how to copy a constant matrix to the rows of `merged` that begin with `first_row`.
constant_copy plan_copy_to_rows(const TensorConstant& merged, int64_t first_row, const Tensor& weights) {
  view rows = view_of(merged);
  rows.size[0] = static_cast<size_t>(weights.shape[0]);
  return {.source = static_cast<const TensorConstant*>(&weights),
          .nest = plan_static_copy(rows, view_of(weights)),
          .out_offset = first_row * merged.strides[0]};
}

}  // namespace

// Merges constants into the form that kernels read: the biases of a GRU, and the weights for inputs and hidden states
// of other layers. These weights form one matrix if there is a single step. With more steps, they stay separate,
// because the inputs of many steps are multiplied at once, but the hidden states step by step.
void recurrent::merge_constants() {
  if (cell_type == cell::gru) return merge_biases();
  const bool has_single_step = input("input")->shape[0] == 1;
  if (!has_single_step) return;
  const VELTDataType type = input("weight_ih")->data_type;
  const auto is_absent_or_compatible = [&](const char* name) {
    const Tensor* weights = find_input(name);
    return !weights || (weights->is_constant() && weights->data_type == type);
  };
  if (!std::ranges::all_of(weight_names, is_absent_or_compatible)) return;
  merge_weights("weight_ih", "weight_hh", "weight");
  if (direction == recurrent_direction::both) merge_weights("weight_ih_back", "weight_hh_back", "weight_back");
}

// Replaces two constant matrices by a single one, in which the rows of `input_name` come first. For example, [10, N]
// and [20, N] become [30, N]. The data is only copied when the graph is written.
void recurrent::merge_weights(const char* input_name, const char* state_name, const char* merged_name) {
  const Tensor& input_weights = *input(input_name);
  const Tensor& recurrent_weights = *input(state_name);
  const int64_t input_rows = input_weights.shape[0], recurrent_rows = recurrent_weights.shape[0];
  auto merged = std::make_unique<TensorConstant>(input_weights);
  merged->set_name("merged(" + input_weights.name() + "," + recurrent_weights.name() + ")");
  merged->set_shape({input_rows + recurrent_rows, input_weights.shape[1]});
  set_copy_generator(*merged, {plan_copy_to_rows(*merged, 0, input_weights),
                               plan_copy_to_rows(*merged, input_rows, recurrent_weights)});
  remove_input(input_name);
  remove_input(state_name);
  set_input(merged_name, owner->add_tensor(std::move(merged)));
}

// Merges the two constant biases of a GRU, for the inputs and for the hidden states, by adding them for each of the
// three gates. With `reset_after`, the reset gate multiplies the recurrent part of the candidate together with its
// bias. This bias isn't added then, but stored in place of a fourth gate.
void recurrent::merge_biases() {
  const Tensor *recurrent_bias = find_input("bias"), *input_bias = find_input("input_bias");
  if (!recurrent_bias || !input_bias) return;
  if (!recurrent_bias->is_constant() || !input_bias->is_constant()) return;
  if (recurrent_bias->shape != input_bias->shape) return;
  const int64_t units = input_bias->shape[0] / 3, merged_gates = reset_after ? 4 : 3;
  auto merged_bias = std::make_unique<TensorConstant>(*input_bias);
  merged_bias->set_name("repacked_bias={" + input_bias->name() + "," + recurrent_bias->name() + "}");
  merged_bias->set_shape({units * merged_gates});
  merged_bias->set_generator(generate_biases, {static_cast<const TensorConstant*>(recurrent_bias)->source,
                                               static_cast<const TensorConstant*>(input_bias)->source});
  remove_input("input_bias");
  set_input("bias", owner->add_tensor(std::move(merged_bias)));
}

}  // namespace velt::graph_compiler::op
