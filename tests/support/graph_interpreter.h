// Runs a compiler graph on small vectors, in the order of execution: enough to see whether a pass keeps its meaning.
// Every operation writes its result while it still reads its operands, so shared memory shows.
#pragma once

#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/copy_op.h"
#include "tests/support/compiler_graph.h"

#include <map>

namespace velt::test {

class graph_interpreter {
 public:
  using memory = std::vector<double>;

  // A tensor's elements where they lie now: states keep theirs for all versions, views have none of their own.
  std::span<double> data(const Tensor* tensor) {
    size_t offset = 0;
    for (; tensor->is_view(); tensor = tensor->base())
      offset += static_cast<const TensorView*>(tensor)->byte_offset / sizeof(float);
    if (const MutableTensor* state = tensor->as_mutable()) tensor = state->first();
    memory& all = memory_[tensor];
    if (all.empty()) all.resize(size_t(tensor->num_elements()), -1);
    return std::span(all).subspan(offset);
  }
  std::span<double> elements(const Tensor* tensor) { return data(tensor).first(size_t(tensor->num_elements())); }

  void run(const Subgraph& block) {
    for (const Operation* op : block.dag.schedule_order()) run(*op);
  }

 private:
  void run(const Operation& op) {
    if (dynamic_cast<const op::nop*>(&op)) return;
    for (const Operation::Carried& carried : op.carried_tensors()) run(*carried.subgraph);
    if (!op.carried_tensors().empty()) return;
    const std::span<double> out = elements(op.outputs().begin()->second);
    if (dynamic_cast<const op::copy*>(&op)) {
      const std::span<double> in = elements(op.input("input"));
      if (in.data() != out.data()) std::ranges::copy(in, out.begin());
      return;
    }
    if (op.kind == "join") {
      size_t at = 0;
      for (const auto& [name, input] : op.inputs())
        for (double x : elements(input)) out[at++] = x;
      return;
    }
    if (op.kind == "update") {
      const std::span<double> in = elements(op.input("input0")), part = elements(op.input("input1"));
      if (in.data() != out.data()) std::ranges::copy(in, out.begin());
      std::ranges::copy(part, out.end() - ptrdiff_t(part.size()));
      return;
    }
    if (op.kind == "take") {
      std::ranges::copy(elements(op.inputs().begin()->second).last(out.size()), out.begin());
      return;
    }
    // Anything else mixes its operands, each read forwards and backwards.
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
