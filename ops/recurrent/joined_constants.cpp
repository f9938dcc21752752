// Merges weights and biases of recurrent layers into single constants, which are computed when the graph is written.
#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "ops/recurrent/recurrent_op.h"

#include <algorithm>
#include <array>

namespace velt::graph_compiler::op {
namespace {

// Adds the recurrent biases (biases[0]) and the input biases (biases[1]) of the gates reset, candidate and update. If
// the output is large enough for a fourth gate, the candidate's biases aren't added: the recurrent one is stored at the
// end, because the reset gate multiplies it.
template <class T> void sum_biases(const ConstantDescriptor& output, std::span<const ConstantDescriptor> biases) {
  const auto load_bias_value = [&](size_t bias_index, size_t i) {
    const ConstantDescriptor& bias = biases[bias_index];
    return to_float(reinterpret_cast<const T*>(bias.data)[static_cast<ptrdiff_t>(i) * bias.strides[0]]);
  };
  const size_t bias_size = static_cast<size_t>(biases[0].shape[0]), units = bias_size / 3;
  const bool has_separate_bias = static_cast<size_t>(output.shape[0]) > bias_size;
  T* const sums = reinterpret_cast<T*>(output.data);
  for (size_t i = 0; i < bias_size; ++i)
    sums[i] = from_float<T>(has_separate_bias && i / units == 1 ? load_bias_value(1, i)
                                                                : load_bias_value(1, i) + load_bias_value(0, i));
  for (size_t i = 0; has_separate_bias && i < units; ++i)
    sums[bias_size + i] = from_float<T>(load_bias_value(0, units + i));
}

bool generate_biases(const ConstantDescriptor& output, std::span<const ConstantDescriptor> biases,
                     const GeneratorParams*) {
  (output.data_type == VELTDataTypeFloat16 ? sum_biases<half> : sum_biases<float>)(output, biases);
  return true;
}

}  // namespace

void recurrent::merge_constants() {
  if (cell_type == cell::gru) return merge_biases();
  const VELTDataType type = input("weight_ih")->data_type;
  const auto is_compatible_constant = [&](const char* name) {
    const Tensor* weights = find_input(name);
    return !weights || (weights->is_constant() && weights->data_type == type);
  };
  if (input("input")->shape[0] != 1 ||
      !std::ranges::all_of(std::array{"weight_ih", "weight_hh", "weight_ih_back", "weight_hh_back"},
                           is_compatible_constant))
    return;
  merge_weights("weight_ih", "weight_hh", "weight");
  if (direction == 2) merge_weights("weight_ih_back", "weight_hh_back", "weight_back");
}

void recurrent::merge_weights(const char* input_name, const char* state_name, const char* merged_name) {
  const Tensor *input_weights = input(input_name), *recurrent_weights = input(state_name);
  auto constant = std::make_unique<TensorConstant>(*input_weights);
  constant->set_name("merged(" + input_weights->name() + "," + recurrent_weights->name() + ")");
  constant->set_shape({input_weights->shape[0] + recurrent_weights->shape[0], input_weights->shape[1]});
  const auto plan_copy = [&](const Tensor* weights, int64_t row) {
    view rows = view_of(*constant);
    rows.size[0] = static_cast<size_t>(weights->shape[0]);
    return constant_copy{static_cast<const TensorConstant*>(weights), plan_static_copy(rows, view_of(*weights)),
                         row * constant->strides[0]};
  };
  set_copy_generator(*constant, {plan_copy(input_weights, 0), plan_copy(recurrent_weights, input_weights->shape[0])});
  remove_input(input_name);
  remove_input(state_name);
  set_input(merged_name, owner->add_tensor(std::move(constant)));
}

void recurrent::merge_biases() {
  const Tensor *state_bias = find_input("bias"), *input_bias = find_input("input_bias");
  if (!state_bias || !input_bias || !state_bias->is_constant() || !input_bias->is_constant() ||
      state_bias->shape != input_bias->shape)
    return;
  auto merged_bias = std::make_unique<TensorConstant>(*input_bias);
  merged_bias->set_name("repacked_bias={" + input_bias->name() + "," + state_bias->name() + "}");
  merged_bias->set_shape({input_bias->shape[0] / 3 * (reset_after ? 4 : 3)});
  merged_bias->set_generator(generate_biases, {static_cast<const TensorConstant*>(state_bias)->source,
                                               static_cast<const TensorConstant*>(input_bias)->source});
  remove_input("input_bias");
  set_input("bias", owner->add_tensor(std::move(merged_bias)));
}

}  // namespace velt::graph_compiler::op
