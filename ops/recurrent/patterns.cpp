// Fuses the elementwise operations of GRU cells and of their gradients.
#include "graph/compiler/fusion.h"
#include "ops/recurrent/gru_fused_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::gru_fused;

PatternPointer make_number_pattern(float value) {
  constexpr std::string_view no_name;
  return make_constant_pattern(no_name, value_equals(value));
}

PatternPointer make_one_minus_pattern(PatternPointer x, PatternOptions details = {}) {
  return produced_by("sub", {{"input0", make_number_pattern(1)}, {"input1", std::move(x)}}, std::move(details));
}

// Whether all tensors of the fused operation have the shape and type of `root`, and the pass supports this type.
template <gru_pass pass> bool has_matching_tensors(const Tensor& root, PatternMatchResult& match) {
  const bool is_supported = root.rank() == 2 && !root.has_dynamic_shape() && supports_gru_gates(pass, root.data_type);
  if (!is_supported) return false;
  const auto matches_root = [&](std::string_view name) {
    const Tensor& tensor = name == "output" ? root : *match[name];
    return tensor.shape == root.shape && tensor.data_type == root.data_type;
  };
  const auto [outputs, inputs] = gru_fused::operand_names_of(pass);
  return std::ranges::all_of(outputs, matches_root) && std::ranges::all_of(inputs, matches_root);
}

// Replaces the matched operations by a single one. `match` has the tensors that the pattern has found, under the names
// of the fused operation's inputs and outputs. The main output is `match.root`. Intermediate results that other
// operations read become further outputs.
template <gru_pass pass> bool replace_with_gru_fused(const PatternMatchResult& match) {
  constexpr std::string_view kinds[] = {"grufused", "grufused_train", "gru_fused_update_gate_backward",
                                        "gru_fused_reset_gate_backward"};
  const auto [outputs, inputs] = gru_fused::operand_names_of(pass);
  auto fused = std::make_unique<gru_fused>(pass);
  Subgraph& block = *match.root->owner;
  for (const std::string_view name : inputs) fused->set_input(name, match[name]);
  for (const std::string_view name : outputs) {
    if (name == "output") {
      fused->set_output(name, match.root);         // `replace_root_producer` removes the old producer
      continue;
    }
    Tensor* const intermediate_result = match[name];
    block.discard_operation(block.find_sole_producer(intermediate_result));
    fused->set_output(name, intermediate_result);
  }
  replace_root_producer(match, std::move(fused), kinds[static_cast<size_t>(pass)]);
  return true;
}

// Matches the new state of a GRU cell, (1 - z) * tanh(r * recurrent + input) + z * state, with the reset gate r and the
// update gate z. Each gate is the sigmoid of the sum of an input part and a recurrent part. Names that end in _r, _u
// and _e belong to the reset gate, the update gate and the candidate, which is the result of tanh. In training, other
// operations may also read the gates.
template <gru_pass pass> PatternPointer make_grufused_pattern() {
  constexpr bool keeps_gates = pass == gru_pass::training;
  const auto make_binary_pattern = [](std::string_view kind, PatternPointer a, PatternPointer b) {
    return produced_by(kind, {{"input0", std::move(a)}, {"input1", std::move(b)}});
  };
  const auto make_gate_pattern = [&](std::string_view kind, std::string_view name, PatternPointer sum) {
    return produced_by(kind, {{"input", std::move(sum)}}, {.name = name, .keeps_result = keeps_gates});
  };
  const auto reset_sum = make_binary_pattern("add", make_any_pattern("recurrent_r"), make_any_pattern("input_r"));
  const auto reset_gate = make_gate_pattern("sigmoid", "sigmoid_r", reset_sum);
  const auto update_sum = make_binary_pattern("add", make_any_pattern("recurrent_u"), make_any_pattern("input_u"));
  const auto update_gate = make_gate_pattern("sigmoid", "sigmoid_u", update_sum);
  const auto gated_state = make_binary_pattern("mul", reset_gate, make_any_pattern("recurrent_e"));
  const auto candidate_sum = make_binary_pattern("add", gated_state, make_any_pattern("input_e"));
  const auto candidate = make_gate_pattern("tanh", "tanh", candidate_sum);

  const auto one_minus_update = make_one_minus_pattern(update_gate, {.name = "sub", .keeps_result = keeps_gates});
  const auto weighted_candidate = commutative_op("mul", one_minus_update, candidate);
  const auto weighted_state = make_binary_pattern("mul", update_gate, make_any_pattern("hinput"));
  return commutative_op("add", weighted_candidate, weighted_state, {.predicate = has_matching_tensors<pass>});
}

// In a GRU, the reset gate multiplies the recurrent part of the candidate. So the gradient of this part is the product
// of the candidate's gradient and the reset gate. Finds this product, and adds it to the matched operations as
// "recurrent_e_grad". The pattern can't contain it, because it isn't needed for the result `root`: it is a second
// consumer of the candidate's gradient. Returns false if there is no such product, or if the candidate's gradient has
// more consumers.
bool find_recurrent_delta(const Tensor& root, PatternMatchResult& match) {
  const Tensor* const delta = match["candidate_delta"];
  const Tensor* const gate = match["sigmoid"];
  Operation* product = nullptr;
  for (Operation* user : root.owner->users_of(delta)) {
    const bool is_in_pattern = std::ranges::count(match.operations, user) != 0;
    if (is_in_pattern) continue;
    const bool is_product = user->kind == "mul" && user->reads(gate) && user->reads(delta) && gate != delta;
    if (!is_product || product) return false;
    product = user;
  }
  if (!product) return false;
  Tensor* const recurrent_delta = product->output("output");
  match.operations.push_back(product);
  match.kept_tensors.push_back(recurrent_delta);
  match.record_name("recurrent_e_grad", recurrent_delta);
  return has_matching_tensors<gru_pass::reset_backward>(root, match);
}

// Matches s * (1 - s), the derivative of a sigmoid with the value s.
PatternPointer make_sigmoid_derivative_pattern() {
  const auto gate = make_any_pattern("sigmoid");
  return commutative_op("mul", gate, make_one_minus_pattern(gate));
}

// Matches the gradient of the reset gate's sum.
PatternPointer make_grufused_reset_gate_backward_pattern() {
  const auto state_delta = commutative_op("mul", make_any_pattern("gru_grad"), make_any_pattern("sub"));
  const auto tanh_slope = make_one_minus_pattern(produced_by("square", {{"input", make_any_pattern("tanh")}}));
  const auto candidate_delta =
      commutative_op("mul", state_delta, tanh_slope, {.name = "input_e_grad", .keeps_result = true});
  const auto copy = produced_by("identity", {{"input", candidate_delta}}, {.name = "candidate_delta"});
  const auto gate_delta = commutative_op("mul", copy, make_any_pattern("recurrent_e"));
  return commutative_op("mul", gate_delta, make_sigmoid_derivative_pattern(), {.predicate = find_recurrent_delta});
}

// Matches the gradient of the update gate's sum.
PatternPointer make_grufused_update_gate_backward_pattern() {
  const auto delta = make_any_pattern("gru_grad");
  const auto candidate_product = commutative_op("mul", delta, make_any_pattern("tanh"));
  const auto candidate_term = commutative_op("mul", candidate_product, make_number_pattern(-1));
  const auto state_term = commutative_op("mul", delta, make_any_pattern("state"));
  const auto gate_delta = commutative_op("add", candidate_term, state_term);
  return commutative_op("mul", gate_delta, make_sigmoid_derivative_pattern(),
                        {.predicate = has_matching_tensors<gru_pass::update_backward>});
}

}  // namespace

Fusions recurrent_fusions() {
  constexpr auto is_enabled = is_optimized_for<PredefinedOptimization::WaveRNN>;
  return {
      {make_grufused_pattern<gru_pass::forward>(), replace_with_gru_fused<gru_pass::forward>, is_enabled},
      {make_grufused_pattern<gru_pass::training>(), replace_with_gru_fused<gru_pass::training>, is_enabled},
      {make_grufused_reset_gate_backward_pattern(), replace_with_gru_fused<gru_pass::reset_backward>, is_enabled},
      {make_grufused_update_gate_backward_pattern(), replace_with_gru_fused<gru_pass::update_backward>, is_enabled}};
}

}  // namespace velt::graph_compiler
