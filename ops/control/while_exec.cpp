// Loops. Their variables are the operation's first outputs, which both blocks read; after the body its results are
// copied into them. Variables may change their shape from one iteration to the next: blocks that no longer fit into
// their memory are planned anew.
#include "foundation/message.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/plan.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/context.h"
#include "graph/runtime/context_memory.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

namespace velt {
namespace {

// Whether the body has changed a variable where it lies.
bool is_in_place(const IR::SerializedTensor& variable, const IR::SerializedTensor& result) {
  return &variable == &result || (result.id.storage() == IR::Storage::view && result.target() == variable.id &&
                                  result.data_offset == 0);
}

int copy_loop_tensor(const GraphInternal& context, const IR::SerializedTensor& destination,
                     const IR::SerializedTensor& source, bool single_thread) {
  const IR::SerializedTensor &to = resolve_version(context, destination), &from = resolve_version(context, source);
  if (is_in_place(to, from)) return 0;
  void* const to_data = get_tensor_data(context, to);
  const void* const from_data = get_tensor_data(context, from);
  if (!to_data || !from_data) return -1;
  if (to_data == from_data) return 0;                    // the same, where sizes are unknown
  const TensorShape to_shape = get_tensor_shape(context, to), from_shape = get_tensor_shape(context, from);
  if (to_shape.data_type != from_shape.data_type ||
      !std::ranges::equal(std::span(to_shape.sizes, to.rank), std::span(from_shape.sizes, from.rank)))
    return -1;
  // Most variables are a few numbers, and planning a copy takes far longer than they do.
  const int64_t bytes = shape_byte_size(from_shape);
  if (bytes >= 0 && bytes <= 4096 && to.layout == IR::Layout::plain && from.layout == IR::Layout::plain)
    return std::memcpy(to_data, from_data, static_cast<size_t>(bytes)), 0;
  const auto plan = plan_copy(make_tensor_shape_view(context, to), make_tensor_shape_view(context, from));
  return plan ? run_copy(*plan, single_thread, to_data, to_shape.data_type, from_data, from_shape.data_type) : -1;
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
        changes_shape_(op_has_dynamic_outputs(call.context, call.op)),
        blocks_find_shapes_(changes_shape_ && (subgraph_finds_shapes(call.context, loop_.cond_block) ||
                                               subgraph_finds_shapes(call.context, loop_.body_block))) {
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
      if (!blocks_find_shapes_ || deduced_for_ == context_.memory->sizes) continue;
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
      if (!is_in_place(variable, operand(source(i))) && make_room(context_, variable) != 0) return -1;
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
    context_.memory->values_told_sizes = false;
    for (const uint32_t block : {loop_.cond_block, loop_.body_block}) {
      const int result = rededuce_subgraph_shapes(context_, block, false, context_.shape_bounding);
      if (result < 0) return -1;
      if (result > 0) context_.shape_deduction_needed[get_subgraph_function(context_, block).position] = 1;
    }
    deduced_for_ = context_.memory->values_told_sizes ? 0 : context_.memory->sizes;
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
  const bool changes_shape_, blocks_find_shapes_;
  uint64_t deduced_for_ = 0;          // the sizes that told those of the blocks; 0: an iteration may change them alone
  std::optional<std::string> name_;   // for what the debug loop prints
};

}  // namespace

int execute_subgraph_while_op(const OpCall& call) { return Loop(call).run(); }

}  // namespace velt
