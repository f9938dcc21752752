#include "frontend/passes/passes.h"
#include "graph/compiler/traversal.h"
#include "platform/log.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Returns a pass that calls `process_function` for each function of the program. The pass returns the first negative
// result of these calls, otherwise the largest result.
compiler_pass make_pass_reporting_changes(const char* name, int (*process_function)(Function&)) {
  const auto process_program = [process_function](Program& program) {
    int max_result = 0;
    for (const auto& function : program.functions) {
      const int result = process_function(*function);
      if (result < 0) return result;
      max_result = std::max(max_result, result);
    }
    return max_result;
  };
  return {.run = process_program, .name = name};
}

// Returns a pass that calls `process_function` for each function of the program. Nonzero results of `process_function`
// are errors: the pass returns the first one, or 1 if there is none.
compiler_pass make_pass_reporting_errors(const char* name, int (*process_function)(Function&)) {
  const auto process_program = [process_function](Program& program) {
    for (const auto& function : program.functions) {
      const int failure = process_function(*function);
      if (failure != 0) return failure;
    }
    return 1;
  };
  return {.run = process_program, .name = name};
}

// Replaces dynamic strides of intermediate buffers that the operation writes, if their shape is static. Callers of a
// graph can't set these strides, and called functions expect those that the runtime would choose. Returns 0, or a
// nonzero value after reporting that elements of a result would overlap.
int resolve_strides_of_results(Operation* op) {
  for (const auto& [name, result] : op->outputs()) {
    auto* const buffer = dynamic_cast<TensorBuffer*>(static_cast<Tensor*>(result));
    if (!buffer || !buffer->has_dynamic_strides() || buffer->has_dynamic_shape()) continue;
    TensorBuffer resolved = *buffer;
    if (!resolved.resolve_dynamic_strides())
      return reject(*op, error,
                    "the result's elements overlap, since its strides are " + format_list(resolved.strides));
    if (!buffer->is_function_output) buffer->strides = resolved.strides;
  }
  return 0;
}

// Converts the floating-point types first, because strides depend on them.
int convert_types_and_strides(Function& function) {
  const int result = transform_precision(function);
  for (const Subgraph* block : nested_blocks_first(function))
    if (block->visit_operations(resolve_strides_of_results) != 0) return -1;
  return result;
}

// Calls `prepare` for all operations, with the processing unit that the scheduler has chosen: nested blocks first, each
// block in the order of execution. Stops at the first nonzero result, which is an error, and returns it.
int prepare_scheduled_operations(Function& function, int (Operation::*prepare)(TargetUnit)) {
  for (const Subgraph* block : nested_blocks_first(function))
    for (Operation* op : block->operations) {
      const int failure = (op->*prepare)(block->target_unit_of(op));
      if (failure != 0) return failure;
    }
  return 0;
}
int finalize_kernels(Function& function) {
  return prepare_scheduled_operations(function, &Operation::finalize_kernel);
}
int repack_data(Function& function) { return prepare_scheduled_operations(function, &Operation::repack_data); }
int repack_data_pass(Program& program) {
  transpose_weights_for_many_rows(program);
  return make_pass_reporting_errors("repack_data_pass", repack_data).run(program);
}

}  // namespace

// Returns a compiler pass that repeats `passes`, until all of them have run in turn without a change. A pass returns a
// positive number if it changed the program, and a negative one after an error, which ends the repetition.
compiler_pass repeat_until_no_change(std::vector<compiler_pass> passes) {
  const auto run_repeatedly = [passes = std::move(passes)](Program& program) {
    bool changed = true;
    while (changed) {
      changed = false;
      for (const compiler_pass& pass : passes) {
        const int result = pass.run(program);
        program.free_discarded_operations();
        if (result < 0) return result;
        if (result > 0) changed = true;
      }
    }
    return 0;
  };
  return {.run = run_repeatedly, .name = "repeat_until_no_change"};
}

// Returns all passes of the compiler in the order of execution. Most are functions that process the whole program.
// Others are written for a single function of it. `make_pass_reporting_changes` and `make_pass_reporting_errors` apply
// those to all functions, and differ in what a nonzero result means.
std::vector<compiler_pass> compiler_passes() {
  const compiler_pass dead_code_elimination{dead_code_elimination_pass, "dead_code_elimination"};
  return {
      // Normalize the program, convert its types, and report errors of the model.
      make_pass_reporting_changes("normalize_graph_pass", normalize),
      make_pass_reporting_changes("transform_precision_pass", convert_types_and_strides),
      {validate_graph_pass, "validate_graph_pass"},
      {streaming_detection_pass, "streaming_detection_pass"},
      // Replace operations by fewer or faster ones. Each of these passes may enable the others.
      repeat_until_no_change({
          repeat_until_no_change({{local_opt_pass, "local_opt_pass"}, dead_code_elimination}),
          {constexpr_opt_pass, "constexpr_opt_pass"},
          {fusion_opt_pass, "fusion_opt_pass"},
          {shape_op_replacement_pass, "shape_op_replacement_pass"},
          dead_code_elimination,
      }),
      {slice_slide_pass, "slice_slide_pass"},
      dead_code_elimination,
      // Let tensors share memory. `reorder_for_io_overwrites` follows the views that `aliasing_opt_pass` creates.
      {aliasing_opt_pass, "aliasing_opt_pass"},
      {reorder_for_io_overwrites, "reorder_for_io_overwrites"},
      // Choose when and where each operation runs, which determines its kernel and the layout of its constants.
      {dynamic_shape_subgraph_partition_pass, "dynamic_shape_subgraph_partition_pass"},
      {handle_dynamic_while_loops, "handle_dynamic_while_loops"},
      {scheduler_pass, "scheduler_pass"},
      make_pass_reporting_errors("finalize_kernel_pass", finalize_kernels),
      {repack_data_pass, "repack_data_pass"},
      // Write the graph. The workspace is planned last, with the code that also plans it at run time.
      {persistent_memory_layout_pass, "persistent_memory_layout_pass"},
      {generate_ir_pass, "generate_ir_pass"},
      {workspace_layout_pass, "workspace_layout_pass"},
  };
}

bool run_passes(Program& program, const std::vector<compiler_pass>& passes, uint64_t trace_id) {
  for (size_t i = 0; i < passes.size(); ++i) {
    std::string interval_name;
    if (trace_id != 0) interval_name = std::to_string(i) + ": " + passes[i].name;
    const platform::marked_interval interval(trace_id, "compiler_pass", interval_name.c_str());
    const int result = passes[i].run(program);
    program.free_discarded_operations();
    if (result < 0) return false;
  }
  return true;
}

}  // namespace velt::graph_compiler
