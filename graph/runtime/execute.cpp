#include "graph/runtime/execute.h"

#include "foundation/message.h"
#include "graph/ir/kernel_info.h"
#include "graph/runtime/context.h"
#include "graph/runtime/debug_tools.h"
#include "graph/runtime/run_operations.h"

#include <ctime>

namespace velt {
namespace {

uint64_t read_clock_ns(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return static_cast<uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(time.tv_nsec);
}

struct NoHooks {
  static constexpr bool wants_every_operation = false;
  void before_operation(const IR::SerializedOperationV3&) {}
  void before_execution(const IR::SerializedOperationV3&) {}
  void on_skipped(const IR::SerializedOperationV3&) {}
  void after_operation(const IR::SerializedOperationV3&) {}
  static constexpr bool allows_fusion(const KernelInfo&) { return true; }
};

// Hooks that record performance data and emit trace marks while a subgraph is executed.
class MeasuringHooks : public NoHooks {
 public:
  static constexpr bool wants_every_operation = true;
  MeasuringHooks(GraphInternal& context, bool emits_marks) : context_(context), emits_marks_(emits_marks) {}

  void before_operation(const IR::SerializedOperationV3&) {
    if (emits_marks_) mark_start_ = read_clock_ns(CLOCK_BOOTTIME);
    if (!context_.performance_data.empty()) execution_start_ = read_clock_ns(CLOCK_MONOTONIC_RAW);
  }
  void after_operation(const IR::SerializedOperationV3& op) {
    if (!context_.performance_data.empty() && !executes_subgraphs(op)) record_time(op);
    if (emits_marks_ && platform::is_tracing_enabled()) emit_mark(op);
  }
  // Marks are emitted after each operation, so the operations must be executed one by one.
  bool allows_fusion(const KernelInfo& kernel) const { return !emits_marks_ && kernel.is_measured_fused; }

 private:
  void record_time(const IR::SerializedOperationV3& op) {
    PerformanceRecord& performance = context_.performance_data[get_op_index(context_, op)];
    const uint64_t now = read_clock_ns(CLOCK_MONOTONIC_RAW);
    ++performance.executions;
    performance.nanoseconds += now - execution_start_;
    execution_start_ = now;                        // so that the time of fused operations is only recorded once
  }
  void emit_mark(const IR::SerializedOperationV3& op) const {
    const text<256> message("%llu %llu: %s", static_cast<unsigned long long>(mark_start_),
                            static_cast<unsigned long long>(get_op_index(context_, op)), get_kernel_name(op.kernel_id));
    platform::emit_trace_mark(platform::trace_mark_kind::event, platform::trace_id(&op), "execute_op", message.c_str());
  }
  // Whether an operation only executes subgraphs. The time is recorded for the operations in these subgraphs instead.
  static bool executes_subgraphs(const IR::SerializedOperationV3& op) {
    return op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER || op.kernel_id == KERNEL_SUBGRAPH_COND ||
           op.kernel_id == KERNEL_SUBGRAPH_WHILE;
  }
  GraphInternal& context_;
  bool emits_marks_;
  uint64_t execution_start_ = 0, mark_start_ = 0;
};

void warn_if_marks_disabled(const GraphInternal& context, uint32_t subgraph) {
  if (subgraph == 0 && !platform::is_tracing_enabled())
    log_graph_message(context, warning, platform::marks_are_disabled);
}

}  // namespace

// Sets `scratch` to the scratch buffer that all operations of a function share. In the function's workspace, it comes
// after the memory that was planned for intermediate tensors. If the workspace is too small, logs an error and returns
// false.
bool get_function_scratch(GraphInternal& context, const IR::SerializedFunction& function,
                          std::span<std::byte>& scratch) {
  if (function.scratch_size == 0) return true;
  const WorkspaceBinding& workspace = get_workspace_binding(context, function);
  const uint64_t planned_size = context.function_workspace_sizes[function.index];
  const uint64_t scratch_begin = align_up(planned_size, scratch_alignment);
  // If the workspace isn't planned, `planned_size` is `IR::none`, and `scratch_begin` has overflowed.
  const bool is_planned = planned_size <= workspace.size;
  const bool is_in_workspace = is_planned && scratch_begin <= workspace.size &&
                               function.scratch_size <= workspace.size - scratch_begin;
  if (!is_in_workspace) {
    log_graph_message(context, error, "GraphExecute: scratch buffer exceeds workspace.");
    return false;
  }
  scratch = {workspace.address + scratch_begin, function.scratch_size};
  return true;
}

int prepare_outputs(GraphInternal& context, const IR::SerializedOperationV3& op, bool deduces_shapes,
                    uint64_t previous_message_count) {
  if (deduces_shapes) {
    const int result =
        deduce_op_shapes({.context = context, .op = op, .is_executing = true, .is_speculative = false});
    if (result != 0) return report_failed_op(context, op, result, previous_message_count);
  }
  if (ensure_output_capacity(context, op) == 0) return 0;
  const char* const message = "VELT Graph Execute: a tensor has outgrown the memory that was planned for it";
  log_graph_message(context, error, message, &op);
  return -1;
}

bool allows_fusion(const GraphInternal& context, uint32_t subgraph) {
  if (context.shape_deduction_needed[subgraph]) return false;
  const ContextSettings& settings = context.settings;
  const bool inspects_results = settings.debug_intermediates || settings.nan_inf_checks;
  const bool measures_operations = settings.signposts || !context.performance_data.empty();
  return !inspects_results && !measures_operations;
}

// Executes a subgraph: the operations of a function, branch or loop body. Chooses the hooks that `run_operations` calls
// for each operation: those for debugging if results are checked, those for measuring if times are recorded or marked
// in a trace (`signposts`), otherwise none. Returns 0, or the result of the first operation that fails. `name`
// distinguishes nested executions in the output for debugging.
[[gnu::hot]] int GraphExecute(GraphInternal& context, uint32_t subgraph, std::string_view name) {
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  const bool lacks_persistent_memory = function.persistent_size != 0 && !context.persistent_memory;
  if (subgraph == function.top_subgraph && lacks_persistent_memory)
    return report_error(context, "VELT Graph Execute: missing persistent memory, please allocate memory based on "
                                 "VELTGraphGetExecutionContextSize");
  const ContextSettings& settings = context.settings;
  if (settings.debug_intermediates || settings.nan_inf_checks) return GraphExecuteDebug(context, subgraph, name);
  if (settings.signposts) warn_if_marks_disabled(context, subgraph);
  if (settings.signposts || !context.performance_data.empty())
    return run_operations(context, subgraph, MeasuringHooks(context, settings.signposts));
  return run_operations(context, subgraph, NoHooks());
}

int execute_op(const OpCall& call, const KernelInfo* kernel) {
  if (kernel && kernel->execute) return kernel->execute(call);
  return call.fail(error, "VELT Graph Execute: Unrecognized kernel id %u", call.op.kernel_id);
}

}  // namespace velt
