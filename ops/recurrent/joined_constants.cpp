// Weights and biases of recurrent layers that become one constant when the graph is written.
#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "ops/recurrent/recurrent_op.h"

#include <algorithm>
#include <array>

namespace velt::graph_compiler::op {
namespace {

// Inputs: the biases of the states and of the inputs, each for reset, candidate and update. The output has their sums;
// with a fourth part, that is the state's bias of the candidate, which the reset gate meets.
template <class T> void add_biases(const ConstantDescriptor& output, std::span<const ConstantDescriptor> biases) {
  const auto at = [&](size_t which, size_t i) {
    const ConstantDescriptor& bias = biases[which];
    return to_float(reinterpret_cast<const T*>(bias.data)[static_cast<ptrdiff_t>(i) * bias.strides[0]]);
  };
  const size_t all = static_cast<size_t>(biases[0].shape[0]), units = all / 3;
  const bool is_apart = static_cast<size_t>(output.shape[0]) > all;
  T* const sums = reinterpret_cast<T*>(output.data);
  for (size_t i = 0; i < all; ++i)
    sums[i] = from_float<T>(is_apart && i / units == 1 ? at(1, i) : at(1, i) + at(0, i));
  for (size_t i = 0; is_apart && i < units; ++i) sums[all + i] = from_float<T>(at(0, units + i));
}

bool generate_biases(const ConstantDescriptor& output, std::span<const ConstantDescriptor> biases,
                     const GeneratorRecord*) {
  (output.data_type == VELTDataTypeFloat16 ? add_biases<half> : add_biases<float>)(output, biases);
  return true;
}

}  // namespace

void recurrent::join_constants() {
  if (of == cell::gru) return merge_biases();
  const VELTDataType type = input("weight_ih")->data_type;
  const auto fits = [&](const char* name) {
    const Tensor* weights = find_input(name);
    return !weights || (weights->is_constant() && weights->data_type == type);
  };
  if (input("input")->shape[0] != 1 ||
      !std::ranges::all_of(std::array{"weight_ih", "weight_hh", "weight_ih_back", "weight_hh_back"}, fits))
    return;
  merge_weights("weight_ih", "weight_hh", "weight");
  if (direction == 2) merge_weights("weight_ih_back", "weight_hh_back", "weight_back");
}

void recurrent::merge_weights(const char* from_input, const char* from_state, const char* merged) {
  const Tensor *first = input(from_input), *second = input(from_state);
  auto constant = std::make_unique<TensorConstant>(*first);
  constant->set_name("merged(" + first->name() + "," + second->name() + ")");
  constant->set_shape({first->shape[0] + second->shape[0], first->shape[1]});
  const auto copy_of = [&](const Tensor* weights, int64_t row) {
    view rows = view_of(*constant);
    rows.size[0] = static_cast<size_t>(weights->shape[0]);
    return constant_copy{static_cast<const TensorConstant*>(weights), copy_between(rows, view_of(*weights)),
                         row * constant->strides[0]};
  };
  set_copies(*constant, {copy_of(first, 0), copy_of(second, first->shape[0])});
  remove_input(from_input);
  remove_input(from_state);
  set_input(merged, owner->add_tensor(std::move(constant)));
}

void recurrent::merge_biases() {
  const Tensor *of_state = find_input("bias"), *of_input = find_input("input_bias");
  if (!of_state || !of_input || !of_state->is_constant() || !of_input->is_constant() ||
      of_state->shape != of_input->shape)
    return;
  auto sum = std::make_unique<TensorConstant>(*of_input);
  sum->set_name("repacked_bias={" + of_input->name() + "," + of_state->name() + "}");
  sum->set_shape({of_input->shape[0] / 3 * (reset_after ? 4 : 3)});
  sum->set_generator(generate_biases, {static_cast<const TensorConstant*>(of_state)->source,
                                       static_cast<const TensorConstant*>(of_input)->source});
  remove_input("input_bias");
  set_input("bias", owner->add_tensor(std::move(sum)));
}

}  // namespace velt::graph_compiler::op
