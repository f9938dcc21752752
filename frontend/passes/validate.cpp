// Rejects programs that can't be compiled, before other passes change them: unsupported operations, sizes that
// overflow, cycles, functions that are called twice, and states that don't support streaming.
#include "frontend/passes/passes.h"

#include <algorithm>
#include <set>

namespace velt::graph_compiler {
namespace {

int reject_oversized_outputs(const Operation& op) {
  for (const auto& [name, tensor] : op.outputs())
    if (tensor->data_size_in_bytes() == size_overflow)
      return reject(op, error, "the size of " + tensor->name() + " does not fit into 63 bits");
  return 0;
}

// Calls visit_operation(op) for all operations of a function, including nested blocks, until a call returns a nonzero
// value. Returns this value, or 0.
template <class F> int visit_nested_operations(const Subgraph& root, F&& visit_operation) {
  int result = 0;
  visit_subgraphs_pre_order(root, [&](const Subgraph& block) {
    if (!result) result = block.visit_operations(visit_operation);
    return result == 0;
  });
  return result;
}

// Whether all functions that `function` calls, directly or indirectly, exist and are called only once. Reports an error
// if not.
bool every_call_has_at_most_one_instance(const Program& program, const Function& function,
                                         std::set<std::string>& called_functions) {
  return !visit_nested_operations(function, [&](const Operation* op) {
    const std::string* name = op->called_function();
    if (!name) return 0;
    const auto report_call_error = [&](const std::string& text) {
      function.report_message(unsupported, op->location, text, op->qef_op_id);
      return 1;
    };
    if (!called_functions.insert(*name).second)
      return report_call_error("QEF program calls function " + *name + " multiple times. This is not yet supported");
    const Function* callee = program.find_function(*name);
    if (!callee) return report_call_error("Could not find " + *name + " in program!");
    return int(!every_call_has_at_most_one_instance(program, *callee, called_functions));
  });
}

}  // namespace

int validate(Subgraph& root, bool stop_at_first) {
  int result = 0;
  visit_subgraphs_post_order(root, [&](const Subgraph& block) {
    if (const Operation* op = block.dag.find_operation_on_cycle()) {
      reject(*op, error, "operation depends on its own result");
      result = -1;
      return !stop_at_first;
    }
    const auto check_operation = [&](Operation* op) {
      const bool is_invalid = reject_oversized_outputs(*op) || op->validate();
      if (is_invalid) result = -1;
      return int(is_invalid && stop_at_first);
    };
    // `visit_operations` skips dead operations. Operations that write states look dead, because written states only
    // become outputs later. So if all errors are requested, all operations are checked.
    if (!stop_at_first) std::ranges::for_each(block.unordered_operations(), check_operation);
    return !stop_at_first || !block.visit_operations(check_operation);
  });
  return result;
}

int validate_graph_pass(Program& program) {
  for (const auto& function : program.functions)
    if (validate(*function, true) < 0) return -1;
  return std::all_of(program.functions.begin(), program.functions.end(), [&](const auto& function) {
    std::set<std::string> called_functions{function->name};
    return every_call_has_at_most_one_instance(program, *function, called_functions);
  }) ? 0 : -1;
}

int detect_streaming(Subgraph& root) {
  int status = 0;
  visit_subgraphs_post_order(root, [&](const Subgraph& block) {
    status = block.visit_operations([](Operation* op) { return op->detect_streaming(); });
    return status == 0;
  });
  return status;
}

int streaming_detection_pass(Program& program) {
  for (const auto& function : program.functions) {
    if (function->options()->state_mode != StateMode::streaming) continue;
    if (const int result = detect_streaming(*function)) {
      if (result < 0) return result;
      continue;
    }
    for (Tensor* input : function->inputs)
      if (const MutableTensor* state = input->as_mutable();
          state && state->first_version()->streaming_advance_by == 0) {
        function->report_message(error, "", "Failed to determine streaming size for state " + input->name(),
                                 ~uint64_t{0});
        return -1;
      }
  }
  return 0;
}

}  // namespace velt::graph_compiler
