// Executes while loops. The loop variables are the first outputs of the operation. The condition and the body of the
// loop read the variables from there. After each iteration, the results of the body are copied to the variables. If
// variables change their shapes, the memory of condition and body is planned again when it no longer suffices.
#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/context.h"
#include "graph/runtime/context_state.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

namespace velt {
namespace {

void copy_bytes(void* destination, const void* const* source_pointer, size_t byte_size) {
  std::memcpy(destination, *source_pointer, byte_size);
}

void copy_nothing(void*, const void* const*, size_t) {}

bool have_same_type_and_sizes(const TensorShape& a, const TensorShape& b) {
  return a.data_type == b.data_type && std::ranges::equal(std::span(a.sizes, a.rank), std::span(b.sizes, b.rank));
}

// Returns a call that repeats a copy of contiguous elements as long as addresses and shapes stay the same.
CachedCall cache_copy(const GraphInternal& context, const IR::SerializedTensor& destination, void* destination_data,
                      const void* source_data, int64_t byte_size) {
  const bool has_static_size = destination.rank == 0 || context.tensor_capacities.empty();
  return {.run = copy_bytes,
          .operand_data = {destination_data, const_cast<void*>(source_data)},
          .n = static_cast<size_t>(byte_size),
          .address_version = context.state->address_version,
          .shape_version = has_static_size ? PlanCacheEntry::any_shape_version : context.state->shape_version};
}

// Copies an operand of the loop operation to another operand. For small tensors, also sets `cached_call` to a function
// that repeats the copy in later iterations, without looking up shapes and addresses. Copies nothing if both operands
// have the same memory, because the body updates the variable in place. Returns 0 on success.
//
// The context has a number for its current addresses, `address_version`, and one for its current shapes,
// `shape_version`. A cached call has the numbers for which it is valid, and is only used as long as they are the same.
// A call with `any_shape_version` is valid for all shapes.
int copy_operand_and_cache_call(const OpCall& loop, uint32_t destination_index, uint32_t source_index,
                                bool is_single_threaded, CachedCall& cached_call) {
  const GraphInternal& context = loop.context;
  // A state is a tensor that keeps its value between executions. If an operand is a modified version of a state, gets
  // the state itself, which owns the memory.
  const IR::SerializedTensor& destination_tensor =
      resolve_mutable_version(context, get_op_tensor(context, loop.op, destination_index));
  const IR::SerializedTensor& source_tensor =
      resolve_mutable_version(context, get_op_tensor(context, loop.op, source_index));
  const bool is_updated_in_place = have_same_address(context, source_tensor.id, destination_tensor.id);
  if (is_updated_in_place) {
    cached_call = {.run = copy_nothing,
                   .operand_data = {},
                   .n = 0,
                   .address_version = context.state->address_version,
                   .shape_version = PlanCacheEntry::any_shape_version};
    return 0;
  }

  void* const destination_data = loop.data(destination_index);
  const void* const source_data = loop.data(source_index);
  if (!destination_data || !source_data) return -1;
  // Tensors with dynamic sizes may share memory now, but not in the next iteration, so `cached_call` isn't set.
  if (destination_data == source_data) return 0;
  const TensorShape destination_shape = get_tensor_shape(context, destination_tensor);
  const TensorShape source_shape = get_tensor_shape(context, source_tensor);
  if (!have_same_type_and_sizes(destination_shape, source_shape)) return -1;

  const int64_t byte_size = compute_byte_size(source_shape);
  constexpr int64_t max_small_bytes = 4096;              // larger tensors can be copied by several threads
  const bool is_small = byte_size >= 0 && byte_size <= max_small_bytes;
  const bool are_contiguous =
      destination_tensor.layout == IR::Layout::plain && source_tensor.layout == IR::Layout::plain;
  if (!is_small || !are_contiguous) {
    const auto plan =
        plan_copy(make_tensor_shape_view(context, destination_tensor), make_tensor_shape_view(context, source_tensor));
    if (!plan) return -1;
    return run_copy(*plan, thread_limit(is_single_threaded), destination_data, destination_shape.data_type, source_data,
                    source_shape.data_type);
  }

  cached_call = cache_copy(context, destination_tensor, destination_data, source_data, byte_size);
  // Cached calls take an array with the addresses of all inputs. Here, it has one element.
  copy_bytes(destination_data, &source_data, static_cast<size_t>(byte_size));
  return 0;
}

// Returns the loop's name, for dumps of intermediate results: what follows "while_loop:" in the name of the condition's
// result.
std::string find_loop_name_for_dumps(const GraphView& context, const IR::SerializedTensor& condition_tensor) {
  if (context.debug_tensor_names.empty()) return "unknown";
  const std::string name = get_tensor_debug_name(context, condition_tensor.id.index());
  constexpr std::string_view name_marker = "while_loop:";
  const size_t marker_position = name.find(name_marker);
  if (marker_position == std::string::npos) return name;
  return name.substr(marker_position + name_marker.size());
}

class Loop {
 public:
  explicit Loop(const OpCall& call)
      : call_(call), context_(writable_context(call)), params_(op_params<while_params>(call)),
        has_dynamic_variables_(op_has_dynamic_outputs(call.context, call.op)),
        condition_{.subgraph = params_.cond_block, .dump_suffix = "_cond_itr"},
        body_{.subgraph = params_.body_block, .dump_suffix = "_body_itr"} {
    const ContextSettings& settings = context_.settings;
    if (settings.debug_intermediates || settings.nan_inf_checks)
      loop_name_ = find_loop_name_for_dumps(context_, get_operand_tensor(params_.condition_index()));
  }

  // Computes
  //   variables = initial values
  //   while (condition(variables)) variables = body(variables)
  // The condition and the body access the tensors of the variables directly.
  int execute_loop() {
    const uint32_t first_initial_value = call_.op.output_count;
    const uint32_t first_body_result = params_.body_result_index(0);
    if (has_dynamic_variables_ && initialize_shapes(first_initial_value) != 0) return -1;
    if (const int result = copy_to_variables(first_initial_value)) return result;
    // The cached copies read the initial values. The next copies read the results of the body.
    cached_copies_.assign(params_.variable_count, {});
    for (uint64_t iteration = 0;; ++iteration) {
      if (const int result = execute_block(condition_, iteration)) return result;
      const auto* const condition = static_cast<const uint8_t*>(call_.data(params_.condition_index()));
      if (!condition) return -1;
      if (*condition != 1) return 0;
      if (const int result = execute_block(body_, iteration)) return result;
      if (has_dynamic_variables_ && update_variable_shapes(first_body_result) != 0) return -1;
      if (const int result = copy_to_variables(first_body_result)) return result;
    }
  }

 private:
  struct Block {
    uint32_t subgraph;
    const char* dump_suffix;          // follows the loop's name in dumps of intermediate results
    bool is_planned = false, has_dynamic_shapes = false;
    // Version number of the shapes for which the memory of this block was planned; 0 if its shapes also depend on
    // values.
    uint64_t shape_version = 0;
  };

  const IR::SerializedTensor& get_operand_tensor(uint32_t i) const { return get_op_tensor(context_, call_.op, i); }

  int execute_block(Block& block, uint64_t iteration) {
    if (has_dynamic_variables_ && plan_block_if_needed(block) != 0) return -1;
    if (!loop_name_) return GraphExecute(context_, block.subgraph);
    return GraphExecute(context_, block.subgraph,
                        "__wl_" + *loop_name_ + block.dump_suffix + std::to_string(iteration) + "__");
  }

  // Copies successive operands of the loop operation, from index `first_source` on, to the loop variables. Repeats the
  // copies of the last iteration if no address and no shape has changed. Returns 0 on success. The order of the copies
  // doesn't matter: the compiler never stores the next value of a variable in the memory of another one (see
  // `copy_external_results` in control_readers.cpp).
  int copy_to_variables(uint32_t first_source) {
    for (uint32_t i = 0; i < params_.variable_count; ++i) {
      CachedCall& copy = cached_copies_[i];
      if (context_.state->is_current(copy)) {
        copy.repeat();
        continue;
      }
      const int result = copy_operand_and_cache_call(call_, params_.variable_index(i), first_source + i,
                                                     params_.single_thread, copy);
      if (result != 0) return result;
    }
    return 0;
  }

  // Copies the shapes of successive operands, from index `first_source` on, to the variables. Allocates more memory for
  // variables that no longer fit.
  int update_variable_shapes(uint32_t first_source) {
    for (uint32_t i = 0; i < params_.variable_count; ++i) {
      const IR::SerializedTensor& variable = get_operand_tensor(params_.variable_index(i));
      if (variable.rank == 0) continue;
      propagate_dynamic_sizes(context_, get_operand_tensor(first_source + i), variable);
      if (ensure_capacity(context_, variable) != 0) return -1;
    }
    return 0;
  }

  int initialize_shapes(uint32_t first_initial_value) {
    if (params_.own_subgraph == while_params::none) return -1;
    // `allocate_block_workspace` will store addresses in the tensors of the loop. A function's tensors store either
    // addresses or offsets (see `WorkspaceAddressState`), so all others must have addresses, too.
    resolve_workspace_addresses(context_, get_subgraph_function(context_, params_.own_subgraph));
    for (uint32_t i = 0; i < params_.variable_count; ++i)
      propagate_dynamic_sizes(context_, get_operand_tensor(first_initial_value + i),
                              get_operand_tensor(params_.body_result_index(i)));
    return update_variable_shapes(first_initial_value);
  }

  // Plans the memory of the loop's condition or body directly before its execution, when all values that determine its
  // shapes are known. Usually, the plan of the last iteration still fits.
  int plan_block_if_needed(Block& block) {
    if (!block.is_planned) block.has_dynamic_shapes = needs_shape_deduction(context_, block.subgraph);
    const bool may_have_new_shapes = block.has_dynamic_shapes && block.shape_version != context_.state->shape_version;
    if (block.is_planned && !may_have_new_shapes) return 0;
    block.is_planned = true;
    context_.state->shapes_depend_on_values = false;      // shape deduction sets it
    if (deduce_shapes_before_planning(context_, block.subgraph).result < 0) return -1;
    block.shape_version = context_.state->shapes_depend_on_values ? 0 : context_.state->shape_version;
    if (try_reuse_last_plan(context_, block.subgraph, params_.own_subgraph)) return 0;
    return allocate_block_workspace();
  }

  // Allocates the memory for the condition and the body: the workspace tensor of the loop.
  int allocate_block_workspace() {
    const uint64_t size = plan_loop_workspace(context_, call_.op, context_.settings.workspace_planning_mode);
    if (size == IR::none) return -1;
    return allocate_subgraph_workspace(context_, params_.own_subgraph, size);
  }

  const OpCall& call_;
  GraphInternal& context_;
  const while_params& params_;
  const bool has_dynamic_variables_;
  Block condition_, body_;
  // For each loop variable, the prepared call that copies its next value from the results of the body.
  small_vector<CachedCall, 4> cached_copies_{params_.variable_count};
  std::optional<std::string> loop_name_;  // only set if intermediate results are dumped or checked
};

}  // namespace

int execute_subgraph_while_op(const OpCall& call) { return Loop(call).execute_loop(); }

}  // namespace velt
