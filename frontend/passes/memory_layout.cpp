// Assigns offsets to tensors: in persistent memory, which keeps its contents between executions, and in the workspace,
// which is planned by graph/ir/memory_plan.h.
#include "frontend/passes/passes.h"
#include "graph/ir/access.h"
#include "graph/ir/memory_plan.h"
#include "graph/ir/verify.h"

#include <algorithm>
#include <set>
#include <vector>

namespace velt::graph_compiler {

int persistent_memory_layout_pass(Program& program) {
  uint64_t function_offset = 0;
  for (const auto& function : program.functions) {
    function_offset = align_up(function_offset, uint64_t{256});
    uint64_t function_size = 0;
    const bool wants_small_graph = function->options()->wants_small_graph();
    visit_subgraphs_post_order(*function, [&](Subgraph& block) {
      std::set<const Tensor*> assigned_tensors;
      for (Operation* op : block.operations) {
        Tensor* persistent_tensor = op->get_persistent_memory();
        if (!persistent_tensor || !assigned_tensors.insert(persistent_tensor->view_target_or_self()).second) continue;
        persistent_tensor = persistent_tensor->view_target_or_self();
        function_size = align_up(function_size, uint64_t{persistent_tensor->required_alignment(wants_small_graph)});
        op->set_persistent_memory_offset(function_offset + function_size);
        function_size += uint64_t(persistent_tensor->data_size_in_bytes());
      }
      return true;
    });
    function->persistent_byte_size = function_size;
    function_offset += function_size;
  }
  return 1;
}

namespace {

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
  const bool has_description =
      std::string_view(invalid_record.record_kind) == "operation" && !graph.debug_operations.empty();
  options.report(error, ("the model can't be compiled, its " + std::string(invalid_record.record_kind) + " " +
                         std::to_string(invalid_record.index) + " would be invalid").c_str(),
                 has_description ? get_op_description(graph, invalid_record.index) : nullptr);
  return -1;
}

}  // namespace

// Plans the memory for the intermediate results of all functions (their workspaces), and stores the offsets of the
// tensors in the serialized graph. The graph has been written, but isn't visible to other processes yet, so it can
// still be changed.
int workspace_layout_pass(Program& program) {
  GraphView graph;
  std::byte* graph_data = program.graph_output->data();
  init_graph_sections(graph, graph_data, program.graph_output->size(), true);
  if (graph.status != ViewStatus::valid) return -1;
  if (const std::optional<InvalidRecord> invalid_record = verify_graph(graph, true))
    return report_invalid_record(graph, *invalid_record, *program.options());
  std::vector<uint64_t> capacities;
  const WorkspacePlan plan = make_workspace_plan(graph, capacities, *program.options());
  reinterpret_cast<IR::SerializedHeader*>(graph_data)->shape_workspace_size = plan_shape_workspace(plan);

  for (size_t k = 0; k < program.functions.size(); ++k) {
    auto& function_record = const_cast<IR::SerializedFunction&>(graph.functions[k]);
    function_record.workspace_size = IR::none;  // the workspace is planned at run time
    if (function_record.has_dynamic_sizes() || program.functions[k]->plans_memory_at_run_time) continue;
    function_record.workspace_size = plan_subgraph_workspace(plan, function_record.top_subgraph,
                                                             uint32_t(program.options()->workspace_planning_mode));
    if (function_record.workspace_size == IR::none) {
      program.functions[k]->report_message(error, "func " + program.functions[k]->name,
                                           "the memory for intermediate results does not fit into 63 bits",
                                           ~uint64_t{0});
      return -1;
    }
  }
  return 1;
}

}  // namespace velt::graph_compiler
