#include "frontend/readers/readers.h"
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler {
namespace {

void read_axes(Reading<op::reduce>& reading) {
  const auto rank = static_cast<int64_t>(reading->input("input")->rank());
  const bool finds_position = reading->function == VELTReductionArgMax || reading->function == VELTReductionArgMin;
  const char* const parameter = finds_position ? "axis" : "axes";
  std::vector<int64_t>& axes = reading->axes;
  if (reading.value(parameter)) {
    axes = reading.ints(parameter);
    for (int64_t& axis : axes) axis += axis < 0 ? rank : 0;
  } else {
    axes.resize(finds_position ? 1 : static_cast<size_t>(rank));
    std::iota(axes.begin(), axes.end(), finds_position ? rank - 1 : 0);
  }
  if (std::ranges::any_of(axes, [&](int64_t axis) { return axis < 0 || axis >= rank; }))
    reading.fail(reading->kind + ": an axis lies outside the input");
  std::ranges::sort(axes);
}

// An operation that the model does not show.
template <class Op> Operation& add_step(const Reading<op::reduce>& reading, std::unique_ptr<Op> step, const char* kind,
                                        std::initializer_list<std::pair<const char*, Tensor*>> inputs, Tensor* output) {
  step->kind = kind;
  step->type = std::string("internal.") + kind;
  step->location = reading->location;
  for (const auto& [name, tensor] : inputs) step->set_input(name, tensor);
  step->set_output("output", output);
  return *reading.context.subgraph().add_operation(std::move(step));
}

// Exponentials overflow soon: they are taken less the largest element, which is added to the result.
void separate_largest(Reading<op::reduce>& reading) {
  Subgraph& block = reading.context.subgraph();
  Tensor* const x = reading->input("input");
  Tensor* const result = reading.output_now("output", 0);
  size_list kept = x->shape;
  for (const int64_t axis : reading->axes) kept[static_cast<size_t>(axis)] = 1;
  const auto add_kept = [&](const Tensor& like, const std::string& name) {
    Tensor* tensor = add_clone(block, like, name);
    tensor->set_shape(kept);
    return tensor;
  };
  Tensor* const largest = add_kept(*x, x->name() + "_reduce_max");
  auto maximum = std::make_unique<op::reduce>("reduce_max");
  maximum->axes = reading->axes;
  maximum->keep_dims = true;
  add_step(reading, std::move(maximum), "reduce_max", {{"input", x}}, largest);

  Tensor* const rest = add_clone(block, *x, x->name() + "_normalized");
  add_step(reading, std::make_unique<op::binary_arithmetic>("sub"), "sub", {{"input0", x}, {"input1", largest}}, rest);

  Tensor* const reduced = add_kept(*result, result->name() + "_normalized");
  reading->set_input("input", rest);
  reading->set_output("output", reduced);
  Tensor* sum = result;
  if (!reading->keep_dims) {
    sum = add_kept(*result, result->name() + "_keep_dims");
    auto squeeze = std::make_unique<op::copy>();
    if (x->has_dynamic_shape()) squeeze->dropped = static_cast<uint8_t>(reading->mask());
    add_step(reading, std::move(squeeze), "squeeze", {{"input", sum}}, result);
    reading->keep_dims = true;
  }
  add_step(reading, std::make_unique<op::binary_arithmetic>("add"), "add", {{"input0", largest}, {"input1", reduced}},
           sum);
}

}  // namespace

ReaderRows reduction_readers() {
  ReaderRows rows;
  const auto keep_dims = number(&op::reduce::keep_dims, "keep_dims");
  add_rows(rows,
           {"reduce_max", "reduce_min", "reduce_argmax", "reduce_argmin", "reduce_mean", "reduce_sum",
            "reduce_sum_square", "reduce_l1_norm", "reduce_l2_norm", "reduce_prod", "reduce_log_sum"},
           reads<op::reduce>(in("input", "x"), read_axes, keep_dims, out()));
  add_rows(rows, {"reduce_log_sum_exp"}, reads<op::reduce>(in("input", "x"), read_axes, keep_dims, separate_largest));
  add_rows(rows, {"cumsum"},
           reads<op::prefix_sum>(in("input", "x"), axis(&op::prefix_sum::axis, "axis", 0),
                                 number(&op::prefix_sum::exclusive, "exclusive"),
                                 number(&op::prefix_sum::reverse, "reverse"), out()));
  return rows;
}

}  // namespace velt::graph_compiler
