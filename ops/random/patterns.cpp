// Choices from a log-softmax, written in parts, are the largest logits with Gumbel noise added.
#include "graph/compiler/fusion.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/random/gumbelmax_op.h"
#include "ops/random/random_op.h"

namespace velt::graph_compiler {
namespace {

bool is_scalar(const Tensor& tensor, PatternMatchResult&) { return tensor.num_elements() == 1; }

// Logits that are one row as a whole.
bool is_choice_from_one_row(const Tensor& choices, PatternMatchResult& match) {
  const auto& op = *producer_of<op::random>(&choices);
  const Tensor& rows = *op.input("input");
  return op.logits && op.inputs().size() == 1 && choices.num_elements() > 0 && !rows.shape.empty() &&
         rows.num_elements() == rows.shape.back() && is_floating(match["input"]->data_type);
}

// Narrowed models widen their logits for the choice.
PatternPointer choice_from(PatternPointer logits, bool is_narrowed) {
  if (is_narrowed) logits = produced_by("cast", {{"input", std::move(logits)}});
  return produced_by("random_categorical", {{"input", std::move(logits)}}, {.predicate = is_choice_from_one_row});
}
PatternPointer difference(PatternPointer x, PatternPointer y) {
  return produced_by("sub", {{"input0", std::move(x)}, {"input1", std::move(y)}});
}

// x - log(sum(exp(x))), reshaped.
PatternPointer make_gumbelmax_pattern(const PatternPointer& x, PatternPointer log_sum, bool is_narrowed) {
  return choice_from(produced_by("reshape", {{"input", difference(x, std::move(log_sum))}}), is_narrowed);
}
PatternPointer make_plain_pattern(bool is_narrowed) {
  const auto x = make_any_pattern("input");
  return make_gumbelmax_pattern(x, produced_by("reduce_log_sum_exp", {{"input", x}}, {.predicate = is_scalar}),
                                is_narrowed);
}

// The same sum by way of the largest logit.
PatternPointer make_centered_pattern(bool is_narrowed) {
  const auto x = make_any_pattern("input");
  const auto largest = produced_by("reduce_max", {{"input", x}}, {.predicate = is_scalar});
  const auto rest = produced_by("reduce_log_sum_exp", {{"input", difference(x, largest)}}, {.predicate = is_scalar});
  return make_gumbelmax_pattern(
      x, produced_by("add", {{"input0", largest}, {"input1", rest}}, {.any_order = true}), is_narrowed);
}

// Everything written out: c - log(sum(exp(c))), where c = x - max(x).
PatternPointer make_written_out_pattern(bool is_narrowed) {
  const auto x = make_any_pattern("input");
  const auto centered = difference(x, produced_by("reduce_max", {{"input", x}}, {.predicate = is_scalar}));
  const auto sum = produced_by("reduce_sum", {{"input", produced_by("exp", {{"input", centered}})}},
                               {.predicate = is_scalar});
  return choice_from(difference(centered, produced_by("log", {{"input", sum}})), is_narrowed);
}

// The noise is fp32, and so are both operands.
bool rewrite_gumbelmax(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  Operation& choice = *block.sole_producer_of(match.root);
  const copy_description copy = {"copy", "internal.copy", std::string(choice.location)};
  const auto in_fp32 = [&](Tensor* tensor) {
    return tensor->data_type == VELTDataTypeFloat32
               ? tensor
               : add_clone(block, *tensor, "copy(" + tensor->name() + ", fp32)", VELTDataTypeFloat32);
  };
  Tensor *const logits = match["input"], *const input = in_fp32(logits), *const output = in_fp32(match.root);
  auto op = make_internal<op::gumbelmax>("gumbelmax", choice.location);
  op->set_input("input", input);
  block.drop_operation(&choice);
  op->set_output("output", output);
  if (input != logits) insert_copy(block, copy, logits, input);
  block.add_operation(std::move(op));
  if (output != match.root) insert_copy(block, copy, output, match.root);
  return true;
}

}  // namespace

Fusions random_fusions() {
  constexpr auto is_wanted = only_for<PredefinedOptimization::WaveRNN>;
  Fusions fusions;
  for (const bool is_narrowed : {false, true})
    for (const auto make : {make_plain_pattern, make_centered_pattern, make_written_out_pattern})
      fusions.push_back({make(is_narrowed), rewrite_gumbelmax, is_wanted});
  return fusions;
}

}  // namespace velt::graph_compiler
