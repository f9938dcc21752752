// Loops. Their variables are the operation's first outputs, which both blocks read; after the body its results are
// copied into them. Variables may change their shape from one iteration to the next: blocks that no longer fit into
// their memory are planned anew.
#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/memory_plan.h"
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

void copy_bytes(void* to, const void* const* from, size_t n) { std::memcpy(to, *from, n); }

// Copies an operand of the loop into another one. Most are a few numbers: `again` becomes the copy alone.
int copy_loop_tensor(const OpCall& loop, uint32_t destination, uint32_t source, bool single_thread, ReadyCall& again) {
  const GraphInternal& context = loop.context;
  const IR::SerializedTensor &to = resolve_mutable_version(context, get_op_tensor(context, loop.op, destination)),
                             &from = resolve_mutable_version(context, get_op_tensor(context, loop.op, source));
  if (have_same_address(context, from.id, to.id)) {      // updated in place, whatever its size
    again = {[](void*, const void* const*, size_t) {}, {}, 0, context.memory->binding, KeptPlan::for_any_sizes};
    return 0;
  }
  void* const to_data = loop.data(destination);
  const void* const from_data = loop.data(source);
  if (!to_data || !from_data) return -1;
  if (to_data == from_data) return 0;                    // the same, where sizes are unknown
  const TensorShape to_shape = get_tensor_shape(context, to), from_shape = get_tensor_shape(context, from);
  if (to_shape.data_type != from_shape.data_type ||
      !std::ranges::equal(std::span(to_shape.sizes, to.rank), std::span(from_shape.sizes, from.rank)))
    return -1;
  const int64_t bytes = compute_byte_size(from_shape);
  if (bytes >= 0 && bytes <= 4096 && to.layout == IR::Layout::plain && from.layout == IR::Layout::plain) {
    again = {copy_bytes, {to_data, const_cast<void*>(from_data)}, static_cast<size_t>(bytes), 0, 0};
    const bool is_fixed = to.rank == 0 || context.tensor_capacities.empty();
    again.binding = context.memory->binding;
    again.sizes = is_fixed ? KeptPlan::for_any_sizes : context.memory->sizes;
    return copy_bytes(to_data, &from_data, again.n), 0;
  }
  const auto plan = plan_copy(make_tensor_shape_view(context, to), make_tensor_shape_view(context, from));
  return plan ? run_copy(*plan, single_thread, to_data, to_shape.data_type, from_data, from_shape.data_type) : -1;
}

// What comes behind "while_loop:" in the name of the condition's flag.
std::string while_iteration_name(const GraphView& context, const IR::SerializedTensor& flag) {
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
        condition_{loop_.cond_block, "_cond_itr"}, body_{loop_.body_block, "_body_itr"} {
    const ContextSettings& settings = context_.settings;
    if (settings.debug_intermediates || settings.nan_inf_checks)
      name_ = while_iteration_name(context_, operand(loop_.flag_index()));
  }

  int run() {
    const auto initial = [&](uint32_t i) { return call_.op.output_count + i; };
    const auto body_result = [&](uint32_t i) { return loop_.body_result_index(i); };
    if (changes_shape_ && begin_shapes(initial) != 0) return -1;
    if (const int result = set_variables(initial)) return result;
    copies_.assign(loop_.variable_count, {});
    for (uint64_t iteration = 0;; ++iteration) {
      if (const int result = run_block(condition_, iteration)) return result;
      const void* flag = call_.data(loop_.flag_index());
      if (!flag) return -1;
      if (*static_cast<const uint8_t*>(flag) != 1) return 0;
      if (const int result = run_block(body_, iteration)) return result;
      if (changes_shape_ && take_shapes(body_result) != 0) return -1;
      if (const int result = set_variables(body_result)) return result;
    }
  }

 private:
  struct Block {
    uint32_t subgraph;
    const char* kind;                 // in the names of its runs
    bool is_planned = false, finds_shapes = false;
    uint64_t deduced_for = 0;         // the sizes that told its own; 0: an iteration may change them alone
  };

  const IR::SerializedTensor& operand(uint32_t i) const { return get_op_tensor(context_, call_.op, i); }

  int run_block(Block& block, uint64_t iteration) {
    if (changes_shape_ && plan(block) != 0) return -1;
    if (!name_) return GraphExecute(context_, block.subgraph);
    return GraphExecute(context_, block.subgraph,
                        "__wl_" + *name_ + block.kind + std::to_string(iteration) + "__");
  }

  template <class Source> int set_variables(Source&& source) {
    for (uint32_t i = 0; i < loop_.variable_count; ++i) {
      ReadyCall& copy = copies_[i];
      if (context_.memory->is_current(copy)) copy.run(copy.data[0], &copy.data[1], copy.n);
      else if (const int result =
                   copy_loop_tensor(call_, loop_.variable_index(i), source(i), loop_.single_thread, copy))
        return result;
    }
    return 0;
  }

  // The variables take their shapes from other operands, and new memory where the old is too small.
  template <class Source> int take_shapes(Source&& source) {
    for (uint32_t i = 0; i < loop_.variable_count; ++i) {
      const IR::SerializedTensor& variable = operand(loop_.variable_index(i));
      if (variable.rank == 0) continue;
      propagate_dynamic_sizes(context_, operand(source(i)), variable);
      if (make_room(context_, variable) != 0) return -1;
    }
    return 0;
  }

  template <class Source> int begin_shapes(Source&& initial) {
    if (loop_.own_subgraph == while_params::none) return -1;
    resolve_workspace_addresses(context_, get_subgraph_function(context_, loop_.own_subgraph));
    for (uint32_t i = 0; i < loop_.variable_count; ++i)
      propagate_dynamic_sizes(context_, operand(initial(i)), operand(loop_.body_result_index(i)));
    return take_shapes(initial);
  }

  // Whatever its shapes depend on has its value when a block is about to run. In most iterations all fits where it was.
  int plan(Block& block) {
    if (!block.is_planned) block.finds_shapes = subgraph_finds_shapes(context_, block.subgraph);
    if (block.is_planned && (!block.finds_shapes || block.deduced_for == context_.memory->sizes)) return 0;
    block.is_planned = true;
    context_.memory->values_told_sizes = false;
    if (deduce_ahead(context_, block.subgraph).result < 0) return -1;
    block.deduced_for = context_.memory->values_told_sizes ? 0 : context_.memory->sizes;
    return keep_last_plan(context_, block.subgraph, loop_.own_subgraph) ? 0 : place_blocks();
  }

  // The blocks lie in the loop's workspace tensor, which lies in a subgraph with memory of its own.
  int place_blocks() {
    const uint64_t size = plan_loop_workspace(context_, call_.op, context_.settings.workspace_planning_mode);
    return size == IR::none ? -1 : allocate_subgraph_workspace(context_, loop_.own_subgraph, size);
  }

  const OpCall& call_;
  GraphInternal& context_;
  const while_params& loop_;
  const bool changes_shape_;
  Block condition_, body_;
  small_vector<ReadyCall, 4> copies_{loop_.variable_count};  // what each round copies, by variable
  std::optional<std::string> name_;   // for what the debug loop prints
};

}  // namespace

int execute_subgraph_while_op(const OpCall& call) { return Loop(call).run(); }

}  // namespace velt
