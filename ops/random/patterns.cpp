// Finds categorical sampling from a log-softmax that a model expresses by several operations, and replaces the
// operations by `gumbelmax`.
#include "graph/compiler/fusion.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/random/gumbelmax_op.h"
#include "ops/random/random_op.h"

namespace velt::graph_compiler {
namespace {

bool is_scalar(const Tensor& tensor, PatternMatchResult&) { return tensor.num_elements() == 1; }

// Whether samples are drawn from a single row of logits.
bool has_single_row_of_logits(const Tensor& samples, PatternMatchResult& match) {
  const auto& op = *producer_of<op::random>(&samples);
  const Tensor& logits = *op.input("input");
  return op.logits && op.inputs().size() == 1 && samples.num_elements() > 0 && !logits.shape.empty() &&
         logits.num_elements() == logits.shape.back() && is_floating(match["input"]->data_type);
}

// Matches the operation `random_categorical`, which samples from logits. With `has_cast`, a cast converts the logits to
// fp32 first, as in models that were converted to fp16 or bf16.
PatternPointer make_sampling_pattern(PatternPointer logits, bool has_cast) {
  if (has_cast) logits = produced_by("cast", {{"input", std::move(logits)}});
  return produced_by("random_categorical", {{"input", std::move(logits)}}, {.predicate = has_single_row_of_logits});
}
PatternPointer make_difference_pattern(PatternPointer x, PatternPointer y) {
  return produced_by("sub", {{"input0", std::move(x)}, {"input1", std::move(y)}});
}

// Matches sampling from a categorical distribution with the logits x - log(sum(exp(x))). The logits are reshaped before
// the sampling. `log_sum` matches the logarithm.
PatternPointer make_gumbelmax_pattern(const PatternPointer& x, PatternPointer log_sum, bool has_cast) {
  return make_sampling_pattern(produced_by("reshape", {{"input", make_difference_pattern(x, std::move(log_sum))}}),
                               has_cast);
}
PatternPointer make_log_sum_exp_pattern(bool has_cast) {
  const auto x = make_any_pattern("input");
  return make_gumbelmax_pattern(x, produced_by("reduce_log_sum_exp", {{"input", x}}, {.predicate = is_scalar}),
                                has_cast);
}

// Matches sampling with the logits x - log(sum(exp(x))), if the logarithm is computed as max(x) + log(sum(exp(x -
// max(x)))), which is numerically stable.
PatternPointer make_centered_log_sum_exp_pattern(bool has_cast) {
  const auto x = make_any_pattern("input");
  const auto max_logit = produced_by("reduce_max", {{"input", x}}, {.predicate = is_scalar});
  const auto centered_log_sum =
      produced_by("reduce_log_sum_exp", {{"input", make_difference_pattern(x, max_logit)}}, {.predicate = is_scalar});
  return make_gumbelmax_pattern(
      x, produced_by("add", {{"input0", max_logit}, {"input1", centered_log_sum}}, {.any_order = true}), has_cast);
}

// Matches sampling with the logits c - log(sum(exp(c))), where c = x - max(x), if log, sum and exp are separate
// operations.
PatternPointer make_separate_operations_pattern(bool has_cast) {
  const auto x = make_any_pattern("input");
  const auto centered = make_difference_pattern(x, produced_by("reduce_max", {{"input", x}}, {.predicate = is_scalar}));
  const auto sum = produced_by("reduce_sum", {{"input", produced_by("exp", {{"input", centered}})}},
                               {.predicate = is_scalar});
  return make_sampling_pattern(make_difference_pattern(centered, produced_by("log", {{"input", sum}})), has_cast);
}

// Replaces the matched operations by `gumbelmax`, which only supports fp32. Adds casts if necessary.
bool rewrite_gumbelmax(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  Operation& sampling_op = *block.find_sole_producer(match.root);
  const copy_description copy = {
      .kind = "copy", .type = "internal.copy", .location = std::string(sampling_op.location)};
  const auto get_fp32_tensor = [&](Tensor* tensor) {
    if (tensor->data_type == VELTDataTypeFloat32) return tensor;
    return add_tensor_like(block, *tensor, "copy(" + tensor->name() + ", fp32)", VELTDataTypeFloat32);
  };
  Tensor* const logits = match["input"];
  Tensor* const input = get_fp32_tensor(logits);
  Tensor* const output = get_fp32_tensor(match.root);
  auto op = make_internal_op<op::gumbelmax>("gumbelmax", sampling_op.location);
  op->set_input("input", input);
  block.discard_operation(&sampling_op);
  op->set_output("output", output);
  if (input != logits) insert_copy(block, copy, logits, input);
  block.add_operation(std::move(op));
  if (output != match.root) insert_copy(block, copy, output, match.root);
  return true;
}

}  // namespace

Fusions random_fusions() {
  constexpr auto is_enabled = is_optimized_for<PredefinedOptimization::WaveRNN>;
  Fusions fusions;
  for (const bool has_cast : {false, true})
    for (const auto make_pattern :
         {make_log_sum_exp_pattern, make_centered_log_sum_exp_pattern, make_separate_operations_pattern})
      fusions.push_back({make_pattern(has_cast), rewrite_gumbelmax, is_enabled});
  return fusions;
}

}  // namespace velt::graph_compiler
