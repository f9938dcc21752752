// Loops. Their variables are the operation's first outputs, which both blocks read; after the body its results are
// copied into them. Variables may change their shape from one iteration to the next: blocks that no longer fit into
// their memory are planned anew.
#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/plan.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/context.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

namespace velt {
namespace {

// Not `run_copy`: loops move few elements many times, and what that prepares makes an iteration a third slower.
int copy_loop_tensor(const GraphInternal& context, const IR::SerializedTensor& destination,
                     const IR::SerializedTensor& source, bool single_thread) {
  if (&destination == &source) return 0;                 // the body has computed it in place
  const view to = make_tensor_view(context, destination), from = make_tensor_view(context, source);
  const bool same_shape = to.rank == from.rank && std::equal(to.size, to.size + to.rank, from.size);
  if (!to.data || !from.data || !same_shape || to.data_type != from.data_type) return -1;
  if (to.data == from.data) return 0;                    // the same, where sizes are unknown
  const size_t bytes = element_bytes(to.data_type);
  if (bytes == 0) {          // elements below 8 bits lie packed
    std::memcpy(to.data, from.data, static_cast<size_t>(get_tensor_byte_size(context, source)));
    return 0;
  }
  run_plan<2> plan;
  for (size_t k = to.rank; k-- > 0;) plan.nest.add(to.size[k], {to.stride[k], from.stride[k]});
  drop_units(plan.nest);
  merge(plan.nest);
  take_run(plan.nest);
  plan.split = split_runs(plan.nest.rows(), plan.nest.run, single_thread);
  run_pieces(plan, [&](const auto& offset, size_t count) {
    const auto size = static_cast<ptrdiff_t>(bytes);
    std::memcpy(static_cast<std::byte*>(to.data) + offset[0] * size,
                static_cast<const std::byte*>(from.data) + offset[1] * size, count * bytes);
  });
  return 0;
}

// What comes behind "while_loop:" in the name of the condition's flag.
std::string while_iteration_name(const GraphInternal& context, const IR::SerializedTensor& flag) {
  if (context.debug_tensor_names.empty()) return "unknown";
  const std::string name = get_tensor_debug_name(context, flag.id.index()), mark = "while_loop:";
  const size_t found = name.find(mark);
  return found == name.npos ? name : name.substr(found + mark.size());
}

class Loop {
 public:
  explicit Loop(const OpCall& call)
      : call_(call), context_(writable_context(call)), loop_(op_params<while_params>(call)),
        changes_shape_(op_has_dynamic_outputs(call.context, call.op)) {
    const ContextSettings& settings = own_settings(context_);
    if (settings.debug_intermediates || settings.nan_inf_checks)
      name_ = while_iteration_name(context_, operand(loop_.flag()));
  }

  int run() {
    if (changes_shape_ && begin_shapes() != 0) return -1;
    if (const int result = set_variables([&](uint32_t i) { return call_.op.output_count + i; })) return result;
    for (uint64_t iteration = 0;; ++iteration) {
      if (const int result = run_block(loop_.cond_block, "_cond_itr", iteration)) return result;
      const void* flag = get_tensor_data(context_, operand(loop_.flag()));
      if (!flag) return -1;
      if (*static_cast<const uint8_t*>(flag) != 1) return 0;
      if (const int result = run_block(loop_.body_block, "_body_itr", iteration)) return result;
      const auto body_result = [&](uint32_t i) { return loop_.body_result(i); };
      if (changes_shape_ && take_shapes(body_result) != 0) return -1;
      if (const int result = set_variables(body_result)) return result;
      if (!changes_shape_) continue;
      if (deduce_blocks() != 0) return -1;
      if (!fits_last_plan(context_, loop_.own_subgraph) && plan_blocks() != 0) return -1;
    }
  }

 private:
  const IR::SerializedTensor& operand(uint32_t i) const { return get_op_tensor(context_, call_.op, i); }

  int run_block(uint32_t block, const char* kind, uint64_t iteration) {
    if (!name_) return GraphExecute(context_, block);
    return GraphExecute(context_, block, "__wl_" + *name_ + kind + std::to_string(iteration) + "__");
  }

  template <class Source> int set_variables(Source&& source) {
    for (uint32_t i = 0; i < loop_.variables; ++i)
      if (const int result =
              copy_loop_tensor(context_, operand(loop_.variable(i)), operand(source(i)), loop_.single_thread))
        return result;
    return 0;
  }

  // The variables take their shapes from other operands, and new memory where the old is too small.
  template <class Source> int take_shapes(Source&& source) {
    for (uint32_t i = 0; i < loop_.variables; ++i) {
      const IR::SerializedTensor& variable = operand(loop_.variable(i));
      propagate_dynamic_sizes(context_, operand(source(i)), variable);
      if (make_room(context_, variable) != 0) return -1;
    }
    return 0;
  }

  int begin_shapes() {
    if (loop_.own_subgraph == while_params::none) return -1;
    resolve_workspace_addresses(context_, get_subgraph_function(context_, loop_.own_subgraph));
    const auto initial = [&](uint32_t i) { return call_.op.output_count + i; };
    for (uint32_t i = 0; i < loop_.variables; ++i)
      propagate_dynamic_sizes(context_, operand(initial(i)), operand(loop_.body_result(i)));
    if (take_shapes(initial) != 0 || deduce_blocks() != 0) return -1;
    return plan_blocks();
  }

  int deduce_blocks() {
    for (const uint32_t block : {loop_.cond_block, loop_.body_block}) {
      const int result = rededuce_subgraph_shapes(context_, block, false, context_.shape_bounding);
      if (result < 0) return -1;
      if (result > 0) context_.shape_deduction_needed[get_subgraph_function(context_, block).position] = 1;
    }
    return 0;
  }

  // The blocks lie in the loop's workspace tensor, which lies in a subgraph with memory of its own.
  int plan_blocks() {
    if (plan_while_workspace(context_, call_.op, own_settings(context_).workspace_planning_mode) != 0) return -1;
    const uint64_t size = plan_subgraph_workspace(context_, loop_.own_subgraph, 0);
    if (size == IR::none) return -1;
    rebase_subgraph_workspace_offsets(context_, call_.op, {loop_.cond_block, loop_.body_block}, loop_.workspace());
    if (allocate_subgraph_workspace(context_, loop_.own_subgraph, size) != 0) return -1;
    rebase_subgraph_tree_workspace(
        context_, loop_.own_subgraph,
        reinterpret_cast<uintptr_t>(context_.subgraph_workspaces[loop_.own_subgraph].address));
    return 0;
  }

  const OpCall& call_;
  GraphInternal& context_;
  const while_params& loop_;
  const bool changes_shape_;
  std::optional<std::string> name_;   // for what the debug loop prints
};

}  // namespace

int execute_subgraph_while_op(const OpCall& call) { return Loop(call).run(); }

}  // namespace velt
