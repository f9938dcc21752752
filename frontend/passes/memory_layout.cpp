// Assigns offsets to tensors: in persistent memory, which keeps its contents between executions, and in the workspace,
// which is planned by graph/ir/memory_plan.h.
#include "frontend/passes/passes.h"
#include "graph/compiler/traversal.h"
#include "graph/ir/access.h"
#include "graph/ir/memory_plan.h"
#include "graph/ir/verify.h"

#include <algorithm>
#include <vector>

namespace velt::graph_compiler {
namespace {

// Assigns an offset to the memory that each operation of a function keeps between executions. The memory of the
// function begins at `function_offset`, a multiple of `persistent_alignment`. Returns the size of this memory in bytes.
uint64_t plan_persistent_memory(Function& function, uint64_t function_offset) {
  const bool wants_small_graph = function.options()->wants_small_graph();
  uint64_t function_size = 0;
  for (const Subgraph* block : nested_blocks_first(function)) {
    for (Operation* op : block->operations) {
      const Tensor* const persistent_memory = op->get_persistent_memory();       // belongs to this operation alone
      if (!persistent_memory) continue;
      function_size = align_up(function_size, uint64_t{persistent_memory->required_alignment(wants_small_graph)});
      op->set_persistent_memory_offset(function_offset + function_size);
      function_size += uint64_t(persistent_memory->data_size_in_bytes());
    }
  }
  return function_size;
}

// Assigns offsets to the small tensors that are computed by shape deduction. All functions of the graph use the same
// memory for these tensors. Returns the size of this memory in bytes.
uint64_t plan_shape_workspace(const WorkspacePlan& plan) {
  uint64_t size = 0;
  for (IR::SerializedTensor& tensor : plan.tensors) {
    if (tensor.id.storage() != IR::Storage::shape_workspace) continue;
    size = align_up(size, std::max<uint64_t>(1, tensor.target_or_alignment));
    tensor.data_offset = size;
    size += uint64_t(compute_byte_size(get_tensor_declared_shape(plan.graph, tensor)));
  }
  return size;
}

// Reports invalid parameters of an operation, for example parameters that its kernel doesn't support. Graph
// verification would reject them, so the graph couldn't be loaded.
int report_invalid_record(const GraphView& graph, const InvalidRecord& invalid_record,
                          const GraphOptionsInternal& options) {
  const std::string record_kind = invalid_record.record_kind;
  // Earlier passes reject recursion, so calls are only invalid if they are nested too deeply.
  const std::string problem =
      record_kind == "calls of function"
          ? ": calls, branches and loops are nested too deeply (operations whose sizes depend on computed values, such "
            "as results of loops, count as nested, too)"
          : ", its " + record_kind + " " + std::to_string(invalid_record.index) + " would be invalid";
  const std::string text = "the model can't be compiled" + problem;
  const bool has_description = record_kind == "operation" && !graph.debug_operations.empty();
  const char* const description = has_description ? get_op_description(graph, invalid_record.index) : nullptr;
  options.report(error, text.c_str(), description);
  return -1;
}

// Plans the workspace of a function, and stores its size in the serialized function. Workspaces with dynamic sizes are
// planned at run time. Returns false after reporting an error if the workspace is too large.
bool try_plan_function_workspace(const WorkspacePlan& plan, const Function& function, uint32_t planning_mode,
                                 IR::SerializedFunction& function_record) {
  function_record.workspace_size = IR::none;
  if (function_record.has_dynamic_sizes() || function.plans_memory_at_run_time) return true;
  function_record.workspace_size = plan_subgraph_workspace(plan, function_record.top_subgraph, planning_mode);
  if (function_record.workspace_size != IR::none) return true;
  function.report_message(error, "func " + function.name,
                          "the memory for intermediate results does not fit into 63 bits", no_model_operation);
  return false;
}

}  // namespace

// Assigns offsets to the memory that operations keep between executions. The functions have separate memory.
int persistent_memory_layout_pass(Program& program) {
  uint64_t function_offset = 0;
  for (const auto& function : program.functions) {
    function_offset = align_up(function_offset, persistent_alignment);
    function->persistent_byte_size = plan_persistent_memory(*function, function_offset);
    function_offset += function->persistent_byte_size;
  }
  return 1;
}

// Plans the memory for the intermediate results of all functions (their workspaces). Stores the offsets of the tensors
// in the serialized graph, which has been written, but isn't visible to other processes yet, so it can still be
// changed. Small tensors that determine shapes have a workspace of their own. Returns 1, or -1 after an error.
int workspace_layout_pass(Program& program) {
  const GraphOptionsInternal& options = *program.options();
  std::byte* const graph_data = program.graph_output->data();
  constexpr bool allow_incomplete = true;                          // workspace sizes are still missing
  GraphView graph;
  init_graph_sections(graph, graph_data, program.graph_output->size(), allow_incomplete);
  if (graph.status != ViewStatus::valid) return -1;
  const std::optional<InvalidRecord> invalid_record = verify_graph(graph, allow_incomplete);
  if (invalid_record) return report_invalid_record(graph, *invalid_record, options);

  std::vector<uint64_t> capacities;                                // `plan` refers to this memory
  const WorkspacePlan plan = make_workspace_plan(graph, capacities, options);
  reinterpret_cast<IR::SerializedHeader*>(graph_data)->shape_workspace_size = plan_shape_workspace(plan);
  const auto planning_mode = uint32_t(options.workspace_planning_mode);
  for (size_t k = 0; k < program.functions.size(); ++k) {
    auto& function_record = const_cast<IR::SerializedFunction&>(graph.functions[k]);
    if (!try_plan_function_workspace(plan, *program.functions[k], planning_mode, function_record)) return -1;
  }
  return 1;
}

}  // namespace velt::graph_compiler
