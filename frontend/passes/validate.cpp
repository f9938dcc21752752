// Rejects programs that can't be compiled, before other passes change them: unsupported operations, sizes that
// overflow, cycles, functions that are called twice, and states that don't support streaming.
#include "frontend/passes/passes.h"
#include "graph/compiler/traversal.h"

#include <algorithm>
#include <set>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace velt::graph_compiler {
namespace {

int reject_oversized_outputs(const Operation& op) {
  for (const auto& [name, tensor] : op.outputs())
    if (tensor->data_size_in_bytes() == size_overflow)
      return reject(op, error, "the size of " + tensor->name() + " does not fit into 63 bits");
  return 0;
}

void report_call_error(const Function& function, const Operation& call, const std::string& text) {
  function.report_message(unsupported, call.location, text, call.qef_op_id);
}

// The calls that each function contains, by the name of the function. Functions share callees, so the lists are read
// much more often than there are functions.
using calls_by_function = std::unordered_map<std::string_view, std::vector<Operation*>>;

// Whether all functions that `function` calls, directly or indirectly, exist and are called only once. Reports an error
// if not. Adds the names of these functions to `called_functions`.
bool every_call_has_at_most_one_instance(const Program& program, const calls_by_function& calls,
                                         const std::string& function, std::set<std::string_view>& called_functions) {
  for (const Operation* call : calls.at(function)) {
    const std::string& name = *call->called_function();
    const bool is_first_call = called_functions.insert(name).second;
    if (!is_first_call) {
      report_call_error(*program.find_function(function), *call,
                        "QEF program calls function " + name + " multiple times. This is not yet supported");
      return false;
    }
    if (!calls.contains(name)) {
      report_call_error(*program.find_function(function), *call, "Could not find " + name + " in program!");
      return false;
    }
    if (!every_call_has_at_most_one_instance(program, calls, name, called_functions)) return false;
  }
  return true;
}

bool is_valid(Operation& op) { return reject_oversized_outputs(op) == 0 && op.validate() == 0; }

// Checks the operations of a block, but not those of nested blocks. Reports an error for each invalid operation, or
// only for the first one if `stop_at_first`. Returns whether all operations are valid.
bool validate_operations(const Subgraph& block, bool stop_at_first) {
  if (const Operation* op = block.dag.find_operation_on_cycle()) {
    reject(*op, error, "operation depends on its own result");
    return false;
  }
  if (stop_at_first) return block.visit_operations([](Operation* op) { return is_valid(*op) ? 0 : -1; }) == 0;
  // `visit_operations` skips dead operations. Operations that write states look dead, because written states only
  // become outputs later. So if all errors are requested, all operations are checked.
  bool are_all_valid = true;
  for (Operation* op : block.unordered_operations())
    if (!is_valid(*op)) are_all_valid = false;
  return are_all_valid;
}

}  // namespace

int validate(Subgraph& root, bool stop_at_first) {
  int result = 0;
  for (const Subgraph* block : nested_blocks_first(root)) {
    if (validate_operations(*block, stop_at_first)) continue;
    result = -1;
    if (stop_at_first) break;
  }
  return result;
}

int validate_graph_pass(Program& program) {
  for (const auto& function : program.functions) {
    constexpr bool stop_at_first = true;
    if (validate(*function, stop_at_first) < 0) return -1;
  }
  calls_by_function calls;
  for (const auto& function : program.functions) calls.emplace(function->name, find_calls(*function));
  for (const auto& function : program.functions) {
    std::set<std::string_view> called_functions{function->name};
    if (!every_call_has_at_most_one_instance(program, calls, function->name, called_functions)) return -1;
  }
  return 0;
}

int detect_streaming(Subgraph& root) {
  for (const Subgraph* block : nested_blocks_first(root)) {
    const int failure = block->visit_operations([](Operation* op) { return op->detect_streaming(); });
    if (failure != 0) return failure;
  }
  return 0;
}

// Determines by how many bytes each execution advances the states of streaming functions, which process a signal piece
// by piece. A state keeps its value between executions. Reports an error and returns -1 if the number of bytes is
// unknown for a state.
int streaming_detection_pass(Program& program) {
  for (const auto& function : program.functions) {
    if (function->options()->state_mode != StateMode::streaming) continue;
    if (detect_streaming(*function) != 0) return -1;
    for (const Tensor* input : function->inputs) {
      const MutableTensor* state = input->as_state();
      if (!state || state->first_version()->streaming_advance_by != 0) continue;
      function->report_message(error, "", "Failed to determine streaming size for state " + input->name(),
                               no_model_operation);
      return -1;
    }
  }
  return 0;
}

}  // namespace velt::graph_compiler
