// Executes a compiler graph on small vectors, in the scheduled order, to test that a pass doesn't change the results.
// Operations write their results while they still read their operands, so wrongly shared memory changes the results.
#pragma once

#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/copy_op.h"
#include "tests/support/compiler_graph.h"

#include <map>

namespace velt::test {

class graph_interpreter {
 public:
  using memory = std::vector<double>;

  // Returns the elements of a tensor's storage. All versions of a state share one array, and views refer to that of
  // their base.
  std::span<double> data(const Tensor* tensor) {
    size_t offset = 0;
    for (; tensor->is_view(); tensor = tensor->view_target_or_self())
      offset += static_cast<const TensorView*>(tensor)->byte_offset / sizeof(float);
    if (const MutableTensor* state = tensor->as_state()) tensor = state->first_version();
    memory& values = memory_[tensor];
    if (values.empty()) values.resize(size_t(tensor->num_elements()), -1);
    return std::span(values).subspan(offset);
  }
  std::span<double> elements(const Tensor* tensor) { return data(tensor).first(size_t(tensor->num_elements())); }

  void run(const Subgraph& block) {
    for (const Operation* op : block.dag.schedule_order()) run(*op);
  }

 private:
  void run(const Operation& op) {
    if (dynamic_cast<const op::nop*>(&op)) return;
    for (const Operation::NestedSubgraph& nested : op.nested_subgraphs()) run(*nested.subgraph);
    if (!op.nested_subgraphs().empty()) return;
    const std::span<double> out = elements(op.outputs().begin()->second);
    if (dynamic_cast<const op::copy*>(&op)) {
      const std::span<double> in = elements(op.input("input"));
      if (in.data() != out.data()) std::ranges::copy(in, out.begin());
      return;
    }
    if (op.kind == "join") {
      size_t position = 0;
      for (const auto& [name, input] : op.inputs())
        for (double x : elements(input)) out[position++] = x;
      return;
    }
    if (op.kind == "update") {
      const std::span<double> in = elements(op.input("input0")), update = elements(op.input("input1"));
      if (in.data() != out.data()) std::ranges::copy(in, out.begin());
      std::ranges::copy(update, out.end() - ptrdiff_t(update.size()));
      return;
    }
    if (op.kind == "take") {
      std::ranges::copy(elements(op.inputs().begin()->second).last(out.size()), out.begin());
      return;
    }
    // All other operations compute a result that depends on all elements of the operands and on their order.
    for (size_t i = 0; i < out.size(); ++i) {
      double sum = 1;
      for (const auto& [name, input] : op.inputs()) {
        const std::span<double> in = elements(input);
        sum = sum * 0.75 + in[i % in.size()] + 2 * in[in.size() - 1 - i % in.size()];
      }
      out[i] = sum;
    }
  }

  std::map<const Tensor*, memory> memory_;
};

}  // namespace velt::test
