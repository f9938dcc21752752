#include "graph/runtime/shapes.h"

#include "foundation/message.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"
#include "graph/ir/memory_plan.h"
#include "graph/ir/verify.h"
#include "graph/runtime/context.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shape_routines.h"
#include "graph/runtime/workspace.h"

#include <sys/sysinfo.h>

#include <algorithm>

namespace velt {
namespace {

using IR::Storage;

bool is_unknown(int64_t size) { return size < 0; }

// Memory for estimated sizes up to this limit is planned without comparing the sizes with the physical memory.
constexpr int64_t max_unchecked_bytes = int64_t{1} << 30;

// Returns the size of the machine's memory in bytes, or 0 if it is unknown.
uint64_t physical_memory_bytes() {
  struct sysinfo system_info;
  return sysinfo(&system_info) == 0 ? uint64_t{system_info.totalram} * system_info.mem_unit : 0;
}

// Sets the dynamic sizes of a tensor to get_size(dimension).
template <class Size>
void set_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& tensor, Size&& get_size,
                       bool set_by_user = true) {
  SizeWriter sizes(context, tensor, set_by_user);
  for (size_t k = 0; k < tensor.rank; ++k)
    if (sizes.is_dynamic(k)) sizes.set_size(k, get_size(k));
}

// Sets dynamic sizes to the default sizes that the graph contains, for all tensors whose index is at least `first` and
// less than `end`.
void apply_default_shape_hints(GraphInternal& context, uint64_t first, uint64_t end) {
  for (const IR::SerializedShapeHint& hint : context.shape_hints) {
    const uint64_t index = hint.tensor.index();
    if (hint.kind != IR::ShapeHint::default_shape || index < first || index >= end) continue;
    const auto* sizes = reinterpret_cast<const int64_t*>(context.declared_shape_area.data() + hint.values_offset);
    set_dynamic_sizes(context, get_tensor(context, hint.tensor), [&](size_t k) { return sizes[k]; });
  }
}

std::span<const IR::SerializedTensor> get_arguments(const GraphView& graph,
                                                    const IR::SerializedFunction& function) {
  return graph.tensors.subspan(function.first_tensor, function.output_count + function.input_count);
}

// Applies default sizes to the tensors of `functions`, and computes strides. Call this after the shapes were reset to
// those that the graph declares.
void apply_default_sizes_and_strides(GraphInternal& context, std::span<const IR::SerializedFunction> functions) {
  apply_default_shape_hints(context, functions.front().first_tensor, functions.back().tensor_end);
  // Compute the strides of arguments with known sizes, since no execution computes those of outputs. The strides of
  // other arguments are computed when their sizes are set.
  for (const IR::SerializedFunction& function : functions)
    for (const IR::SerializedTensor& argument : get_arguments(context, function))
      if (!has_unknown_size(context, argument)) update_tensor_strides(context, argument);
}

// Sets the dynamic sizes of all outputs to 0 if some sizes of the function are only known during the execution.
void reset_unbounded_output_sizes(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!function.has_unbounded_sizes()) return;
  for (const IR::SerializedTensor& output : get_arguments(context, function).first(function.output_count))
    set_dynamic_sizes(context, output, [](size_t) { return 0; });
}

bool has_user_sizes(const velt_graph_shape_t& shape) { return shape.rank != 0 && shape.shape; }

const char* argument_name(const GraphView& graph, const IR::SerializedTensor& argument) {
  return get_argument_name(graph, get_subgraph_function(graph, argument.subgraph), argument.id);
}

text<256> format_missing_size_error(const GraphView& graph, const IR::SerializedTensor& input, size_t argument_index) {
  return text<256>("VELT Graph: Missing required dynamic size for %zu-th argument (argument '%s')", argument_index,
                   argument_name(graph, input));
}

// Sets the dynamic sizes of an input to those in `user_shape`. Returns 0, or -1 after an error was logged.
int set_input_sizes(GraphInternal& context, const IR::SerializedTensor& input, size_t argument_index,
                    const velt_graph_shape_t& user_shape) {
  const int64_t* declared_sizes = get_tensor_declared_sizes(context, input);
  if (!has_user_sizes(user_shape)) {
    if (std::none_of(declared_sizes, declared_sizes + input.rank, is_unknown)) return 0;
    return report_error(context, format_missing_size_error(context, input, argument_index).c_str());
  }
  for (size_t k = 0; k < input.rank; ++k)
    if (!is_unknown(declared_sizes[k]) && user_shape.shape[k] != 0 &&
        user_shape.shape[k] != static_cast<uint64_t>(declared_sizes[k]))
      return report_error(
          context, "VELT Graph: Static size specified in sizes[%zu][%zu] does not match input QEF size (argument '%s')",
          argument_index, k, argument_name(context, input));
  set_dynamic_sizes(context, input, [&](size_t k) { return static_cast<int64_t>(user_shape.shape[k]); });
  return check_argument_size(context, input, argument_index);
}

// Whether the operands of an operation still fit into their planned memory. The plan may also place an output in the
// memory of an input because both have the same size. Then their sizes must still be equal.
bool fits_planned_workspace(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto storage_bytes = [&](IR::TensorId id) {
    return get_tensor_byte_size(context, get_storage_root(context, id));
  };
  // Inputs are checked, too, because scratch memory can be an input that no operation writes.
  const auto fits_own_memory = [&](IR::TensorId id) {
    const IR::SerializedTensor& root = get_storage_root(context, id);
    return root.id.storage() != Storage::workspace || fits_capacity(context, root);
  };
  const auto operands = get_op_operands(context, op);
  const std::byte* operand_uses = context.layout_info.data() + op.layout_offset;
  for (size_t k = op.output_count; k < operands.size(); ++k)
    if (static_cast<uint8_t>(operand_uses[k]) == IR::in_use_by_size &&
        storage_bytes(operands[k]) != storage_bytes(operands[0]))
      return false;
  return std::ranges::all_of(operands, fits_own_memory);
}

// Returns the operations of a subgraph and of all subgraphs nested in it.
std::span<const IR::SerializedOperationV3> get_nested_operations(const GraphInternal& context, uint32_t subgraph) {
  const IR::SerializedSubgraph &first = context.subgraphs[subgraph], &last = context.subgraphs[first.last_nested];
  return context.operations.subspan(first.first_operation, last.operations().end - first.first_operation);
}

// Whether the results of a subgraph and of the subgraphs nested in it still fit into their planned memory.
bool fits_planned_workspace(const GraphInternal& context, uint32_t subgraph) {
  return std::ranges::all_of(get_nested_operations(context, subgraph), [&](const IR::SerializedOperationV3& op) {
    return fits_planned_workspace(context, op);
  });
}

// Whether a function can keep its last memory plan. If a caller begins with the largest sizes, all later executions can
// keep the plan. A very large plan is only kept if its memory is allocated already, since the allocation could fail.
bool fits_planned_workspace(const GraphInternal& context, const IR::SerializedFunction& function) {
  if (!context.settings.advanced_workspace_reuse || context.tensor_capacities.empty()) return false;
  const uint64_t max_size = std::max<uint64_t>(max_unchecked_bytes, context.workspace_bindings[function.index].size);
  if (context.function_workspace_sizes[function.index] > max_size) return false;
  if (context.workspace_addresses_resolved[function.index] == addresses_outside_workspace) return false;
  return fits_planned_workspace(context, function.top_subgraph);
}

// Replaces each size in `reported_shapes` by merge_size(previous value, current size).
template <class Merge>
void merge_current_sizes_into(const GraphInternal& context, const IR::SerializedFunction& function,
                              std::span<velt_graph_shape_t> reported_shapes, Merge&& merge_size) {
  for (size_t i = 0; i < reported_shapes.size(); ++i) {
    const int64_t* const sizes = get_tensor_sizes(context, context.tensors[function.first_tensor + i]);
    uint64_t* const reported_sizes = reported_shapes[i].shape;
    if (has_user_sizes(reported_shapes[i]))
      std::transform(reported_sizes, reported_sizes + reported_shapes[i].rank, sizes, reported_sizes, merge_size);
  }
}

// Raises the sizes in `reported_shapes` to upper bounds for any execution. `reported_shapes` already has the output
// sizes for the largest possible sizes of all tensors. But some outputs grow when other tensors shrink, so this
// function also deduces shapes with other combinations of sizes (see `AssumedSize`).
void raise_reported_sizes_to_upper_bounds(GraphInternal& context, const IR::SerializedFunction& function,
                                          std::span<velt_graph_shape_t> reported_shapes, SizeAssumptions& assumptions) {
  const std::vector<std::byte> largest_shape_area(context.writable_shape_area.begin(),
                                                  context.writable_shape_area.end());
  const auto has_grown = [&](const IR::SerializedTensor& tensor) {
    const TensorShape largest_shape = read_shape(largest_shape_area, resolve_mutable_version(context, tensor));
    return !std::equal(largest_shape.sizes, largest_shape.sizes + largest_shape.rank, get_tensor_sizes(context, tensor),
                       std::greater_equal());
  };
  const auto tensors = context.tensors.subspan(function.first_tensor, function.tensor_end - function.first_tensor);
  // Sizes that were chosen independently may contradict each other. This must not be an error.
  const ScopedAssignment tolerate_contradictions(context.state->may_be_skipped, true);
  // An assumption is a choice between two possible sizes of a dimension. In the first four combinations,
  // - all assumptions take their first size,
  // - assumptions 0 and 2 take their second size,
  // - assumption 1, and all from assumption 3 on, take their second size,
  // - all assumptions take their second size.
  //
  // If no tensor has grown by then, the remaining combinations are skipped, since they rarely change the result.
  uint32_t combination_count = assumptions.combination_count();
  bool any_tensor_has_grown = false;
  for (uint32_t k = 0; k < combination_count && (k <= 3 || any_tensor_has_grown); ++k) {
    assumptions = {true, 5 * k % combination_count};
    deduce_shapes_before_planning(context, function.top_subgraph);
    // With other sizes, shape deduction may make more assumptions, so that there are more combinations.
    combination_count = std::max(combination_count, assumptions.combination_count());
    any_tensor_has_grown |= std::ranges::any_of(tensors, has_grown);
    merge_current_sizes_into(context, function, reported_shapes, [](uint64_t reported, int64_t size) {
      return reported == 0 || size < 0 ? reported : std::max(reported, static_cast<uint64_t>(size));
    });
  }
}

// Deduces the shapes of a function whose input sizes are set, and writes the sizes of its outputs to `reported_shapes`.
int deduce_and_report_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                             std::span<velt_graph_shape_t> reported_shapes) {
  SizeAssumptions assumptions;
  SizeAssumptions* const outer_assumptions = context.state->size_assumptions;
  const ScopedAssignment scoped_assumptions(
      context.state->size_assumptions,
      std::ranges::any_of(reported_shapes, has_user_sizes) ? &assumptions : outer_assumptions);
  const int result = deduce_function_shapes(context, function);
  if (result < 0) return result;
  context.shapes_supplied[function.index] = shapes_set;
  merge_current_sizes_into(context, function, reported_shapes,
                           [](uint64_t, int64_t size) { return std::max<int64_t>(size, 0); });

  const auto is_estimate = [&](const IR::SerializedTensor& tensor) {
    return context.state->estimated_tensors[get_storage_root(context, tensor.id).id.index()] &&
           !has_unknown_size(context, tensor);
  };
  if (result == 0 || !assumptions.can_enlarge_results() ||
      std::ranges::none_of(get_arguments(context, function).first(reported_shapes.size()), is_estimate))
    return result;
  raise_reported_sizes_to_upper_bounds(context, function, reported_shapes, assumptions);
  assumptions = {};
  return deduce_function_shapes(context, function);
}

int apply_user_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                      std::span<velt_graph_shape_t> shapes) {
  const std::span<const IR::SerializedTensor> arguments = get_arguments(context, function);
  if (shapes.size() > arguments.size()) return report_error(context, "Provided too many shapes to set");
  if (!shapes.data() && !shapes.empty()) return report_error(context, "VELT Graph: set_dynamic_shapes: shapes is NULL");
  for (size_t i = 0; i < shapes.size(); ++i)
    if (has_user_sizes(shapes[i]) && shapes[i].rank != arguments[i].rank)
      return report_error(context, "VELT Graph: sizes[%zu] has rank %zu, but the argument has rank %u (argument '%s')",
                          i, size_t{shapes[i].rank}, arguments[i].rank, argument_name(context, arguments[i]));
  reset_unbounded_output_sizes(context, function);
  for (size_t i = function.output_count; i < shapes.size(); ++i)
    if (set_input_sizes(context, arguments[i], i, shapes[i]) != 0) return -1;
  // Log missing input sizes, but continue, since the arguments of the execution can still set them. Sizes are missing
  // if the caller omits them, or passes the -1 that VELTGraphGetTensor returns for dynamic sizes.
  for (size_t i = function.output_count; i < arguments.size(); ++i)
    if (has_unknown_size(context, arguments[i]))
      log_graph_message(context, error, format_missing_size_error(context, arguments[i], i).c_str());

  return deduce_and_report_shapes(context, function,
                                  shapes.first(std::min<size_t>(shapes.size(), function.output_count)));
}

int apply_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size) {
  reset_unbounded_output_sizes(context, function);
  size_t argument_index = 0;
  for (const IR::SerializedTensor& argument : get_arguments(context, function)) {
    const int64_t* declared_sizes = get_tensor_declared_sizes(context, argument);
    const int64_t* current_sizes = get_tensor_sizes(context, argument);
    set_dynamic_sizes(context, argument,
                      [&](size_t k) { return k == 0 ? static_cast<int64_t>(batch_size) : current_sizes[k]; });
    if (argument.rank > 1 && std::any_of(declared_sizes + 1, declared_sizes + argument.rank, is_unknown))
      return report_error(
          context,
          "VELT Graph: Called batch size interface, but graph requires a non-batch dynamic size for argument %zu",
          argument_index);
    if (const int result = check_argument_size(context, argument, argument_index)) return result;
    ++argument_index;
  }
  return deduce_and_report_shapes(context, function, {});
}

// Calls `apply_shapes`, which sets shapes. If it fails or throws an exception, resets the shapes of the function.
template <class Apply>
int apply_shapes_or_reset(GraphInternal& context, const IR::SerializedFunction& function, Apply&& apply_shapes) {
  try {
    const int result = apply_shapes();
    if (result < 0) reset_shapes(context, function);
    return result;
  } catch (...) {
    reset_shapes(context, function);
    throw;
  }
}

}  // namespace

OpShapeTraits get_op_shape_traits(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  if (!context.state->op_shape_traits.empty())
    return context.state->op_shape_traits[get_op_index(context, op)];
  const auto is_dynamic = [&](IR::TensorId id) {
    const TensorShape declared = get_tensor_declared_shape(context, get_tensor(context, id));
    return std::any_of(declared.sizes, declared.sizes + declared.rank, is_unknown);
  };
  const bool has_dynamic_outputs = std::ranges::any_of(get_op_outputs(context, op), is_dynamic);
  // Some operations need shape deduction even if all sizes of their outputs are static: those whose outputs are views
  // of other tensors, and those that execute subgraphs or functions.
  const KernelInfo* kernel = find_kernel(op.kernel_id);
  return {has_dynamic_outputs, has_dynamic_outputs || op.kernel_id == KERNEL_CALL ||
                                   op.kernel_id == KERNEL_SUBGRAPH_COND || op.kernel_id == KERNEL_SUBGRAPH_WHILE ||
                                   (kernel && kernel->is_alias)};
}

void copy_dynamic_shape_tables(GraphInternal& context) {
  std::ranges::copy(context.declared_tensors, context.writable_tensors.begin());
  std::ranges::copy(context.declared_shape_area, context.writable_shape_area.begin());
  std::vector<OpShapeTraits> shape_traits;
  // For each tensor, whether shapes of other tensors depend on it.
  std::vector<bool> affects_other_shapes(context.tensors.size());
  for (const IR::SerializedOperationV3& op : context.operations) {
    shape_traits.push_back(get_op_shape_traits(context, op));
    if (shape_traits.back().needs_shape_deduction || op.shape_pass)
      for (const IR::TensorId id : get_op_operands(context, op).subspan(op.output_count))
        affects_other_shapes[id.index()] = true;
  }
  for (const IR::SerializedOperationV3& op : context.operations) {
    const KernelInfo* kernel = find_kernel(op.kernel_id);
    if (!kernel || !kernel->sets_output_sizes) continue;
    const auto operands = get_op_operands(context, op);
    if (have_same_address(context, operands[0], operands[op.output_count]) &&
        !affects_other_shapes[operands[0].index()])
      shape_traits[get_op_index(context, op)].needs_shape_deduction = false;
  }
  context.state->op_shape_traits = std::move(shape_traits);
  apply_default_sizes_and_strides(context, context.functions);
}

int check_argument_size(const GraphInternal& context, const IR::SerializedTensor& argument, size_t argument_index) {
  const TensorShape shape = get_tensor_shape(context, argument);
  const bool is_addressable = compute_byte_size(shape) >= 0 && has_addressable_size(shape);
  if (is_addressable || has_unknown_size(context, argument)) return 0;
  return report_error(context, "VELT Graph: args[%zu] is too large (argument '%s')", argument_index,
                      argument_name(context, argument));
}

void reset_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!function.has_dynamic_sizes()) return;
  for (uint64_t i = function.first_tensor; i < function.tensor_end; ++i) {
    const IR::SerializedTensor& tensor = context.declared_tensors[i];
    std::ranges::copy(context.declared_shape_area.subspan(tensor.shape_offset,
                                                          IR::shape_block_offsets(tensor.layout, tensor.rank).size),
                      context.writable_shape_area.begin() + static_cast<ptrdiff_t>(tensor.shape_offset));
  }
  apply_default_sizes_and_strides(context, {&function, 1});
  context.function_workspace_sizes[function.index] = IR::none;
  context.shapes_supplied[function.index] = shapes_missing;
}

int set_dynamic_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> shapes) {
  return apply_shapes_or_reset(context, function, [&] { return apply_user_shapes(context, function, shapes); });
}

int set_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size) {
  return apply_shapes_or_reset(context, function, [&] { return apply_batch_size(context, function, batch_size); });
}

int deduce_function_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  invalidate_plans(context);
  reset_callee_shapes(context, function);
  const uint64_t previous_message_count = logged_message_count();
  const DeductionResult deduction = deduce_shapes_before_planning(context, function.top_subgraph);
  if (deduction.result < 0)
    return report_failed_op(context, context.operations[deduction.failed_op], deduction.result, previous_message_count);
  if (!is_planned_at_run_time(context, function)) return 0;
  if (fits_planned_workspace(context, function)) return deduction.result;

  context.workspace_addresses_resolved[function.index] = unresolved_offsets;
  // Don't reset outputs: they already have memory if this function is called because a workspace could not be
  // allocated.
  const uint64_t first_input = function.first_tensor + function.output_count;
  std::ranges::fill(context.tensor_capacities.subspan(first_input, function.tensor_end - first_input), IR::none);
  const uint64_t workspace_size =
      plan_subgraph_workspace(context, function.top_subgraph, context.settings.workspace_planning_mode);
  context.function_workspace_sizes[function.index] = workspace_size;
  invalidate_addresses(context);
  // Each tensor may fit into the physical memory although all tensors together don't. In this case, plan again, and
  // leave out large tensors whose size is only an estimate.
  bool& estimates_exceed_memory = context.state->estimates_exceed_memory;
  if (!estimates_exceed_memory && workspace_size > uint64_t{max_unchecked_bytes} &&
      workspace_size > physical_memory_bytes()) {
    const ScopedAssignment assumed(estimates_exceed_memory, true);
    return deduce_function_shapes(context, function);
  }
  return workspace_size == IR::none ? -1 : deduction.result;
}

static void mark_output_sizes_unknown(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.output_count; ++i) mark_sizes_unknown(call, i);
}

// Removes the marks of tensors with estimated sizes or values in a subgraph, before its shapes are deduced again. Sizes
// that were estimated before the execution, or for a call in a branch, may be final now. Old marks would also spread
// from views to their targets.
static void clear_estimates(GraphInternal& context, uint32_t subgraph) {
  std::vector<bool>& is_estimated = context.state->estimated_tensors;
  if (is_estimated.empty()) return;
  for (const IR::SerializedOperationV3& op : get_nested_operations(context, subgraph))
    for (const IR::TensorId id : get_op_outputs(context, op))
      is_estimated[get_storage_root(context, id).id.index()] = false;
}

DeductionResult deduce_shapes_before_planning(GraphInternal& context, uint32_t subgraph) {
  clear_estimates(context, subgraph);
  const ScopedAssignment scoped_unplanned(context.first_unplanned_subgraph, subgraph);
  // Use a separate list of tensors without values, because this function may be called recursively: a branch may call
  // another function of the same context.
  const ScopedAssignment scoped_unwritten(context.state->tensors_without_values, {});
  // If the shapes of the subgraph are incomplete, its nested subgraphs also deduce shapes during their execution.
  // Subgraphs that are planned during the execution set their entries of `shape_deduction_needed` again.
  const auto deduction_needed =
      context.shape_deduction_needed.subspan(subgraph, context.subgraphs[subgraph].last_nested - subgraph + 1);
  std::vector<uint64_t>& elided_operations = context.state->elided_operations;
  const ScopedAssignment scoped_elided(elided_operations, {});
  std::ranges::fill(deduction_needed, false);
  const DeductionResult deduction = rededuce_subgraph_shapes(context, subgraph);
  std::ranges::fill(deduction_needed, deduction.is_incomplete);
  // If shapes are incomplete, operations aren't fused, so results that fusion would have made unnecessary need memory
  // after all. It is allocated when the operations are executed.
  for (size_t i = 0; i < elided_operations.size() && deduction.is_incomplete; ++i)
    mark_output_sizes_unknown({context, context.operations[elided_operations[i]], false, true});
  return deduction;
}

bool needs_shape_deduction(const GraphInternal& context, uint32_t subgraph) {
  const auto [begin, end] = context.subgraphs[subgraph].operations();
  return std::ranges::any_of(context.operations.subspan(begin, end - begin), [&](const auto& op) {
    return op.shape_pass || get_op_shape_traits(context, op).needs_shape_deduction;
  });
}

// Whether an operation reads a tensor whose sizes or values are estimates, which the execution may change.
static bool reads_estimated_tensors(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const std::vector<bool>& is_estimated = context.state->estimated_tensors;
  const auto inputs = get_op_operands(context, op).subspan(op.output_count);
  return !is_estimated.empty() &&
         std::ranges::any_of(inputs,
                             [&](IR::TensorId id) { return is_estimated[get_storage_root(context, id).id.index()]; });
}

static void mark_estimated_outputs(GraphInternal& context, const IR::SerializedOperationV3& op, bool has_estimates) {
  std::vector<bool>& is_estimated = context.state->estimated_tensors;
  if (has_estimates && is_estimated.empty()) is_estimated.resize(context.tensors.size());
  if (is_estimated.empty()) return;
  has_estimates &= op.shape_pass || op_has_dynamic_outputs(context, op);
  for (const IR::TensorId id : get_op_outputs(context, op)) {
    const uint64_t root_index = get_storage_root(context, id).id.index();
    // An operation that creates a view of an estimated tensor must not remove the tensor's mark, since other views of
    // the tensor may contain estimates.
    const bool is_view = id.storage() == Storage::view;
    is_estimated[root_index] = has_estimates || (is_view && is_estimated[root_index]);
  }
}

// Records outputs that belong to a subgraph outside of the one being planned, such as the result of a branch. Their
// values are unknown until the subgraph is executed.
static void record_outer_outputs_without_values(GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto has_values_already = [&] {
    const KernelInfo* const kernel = find_kernel(op.kernel_id);
    return op.shape_pass || (kernel && kernel->is_alias);
  };
  for (const IR::TensorId id : get_op_outputs(context, op))
    if (const IR::SerializedTensor& root = get_storage_root(context, id);
        root.subgraph < context.first_unplanned_subgraph && !has_values_already())
      context.state->tensors_without_values.push_back(root.id.index());
}

// Whether an output of an operation is estimated to be too large for a memory plan. The estimate may come from a branch
// that is never executed. If the branch is executed, the output is allocated separately, with its actual size.
static bool outputs_exceed_memory(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto is_too_large = [&](int64_t bytes) {
    if (bytes <= max_unchecked_bytes) return false;
    return context.state->estimates_exceed_memory || static_cast<uint64_t>(bytes) > physical_memory_bytes() / 4;
  };
  return std::ranges::any_of(get_op_outputs(context, op).first(count_non_scratch_outputs(context, op)),
                             [&](IR::TensorId id) {
                               const IR::SerializedTensor& tensor = get_tensor(context, id);
                               const int64_t bytes = get_tensor_byte_size(context, tensor);
                               return is_too_large(bytes) || (bytes < 0 && !has_unknown_size(context, tensor));
                             });
}

static bool has_unknown_outputs(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return std::ranges::any_of(get_op_outputs(context, op),
                             [&](IR::TensorId id) { return has_unknown_size(context, get_tensor(context, id)); });
}

// Executes an operation during shape deduction, because it computes sizes. Returns 2 if the results depend on sizes
// that are only known during the execution, and marks these results as unknown.
static int execute_during_deduction(const GraphInternal& context, const IR::SerializedOperationV3& op,
                                    bool reads_estimates, bool is_speculative) {
  const KernelInfo* const kernel = find_kernel(op.kernel_id);
  const auto inputs = get_op_operands(context, op).subspan(op.output_count);
  const size_t copied_input_count = kernel ? std::min<size_t>(kernel->copied_inputs, inputs.size()) : 0;
  const bool depends_on_unknown_elements =
      reads_estimates && std::ranges::any_of(inputs.subspan(copied_input_count), [&](IR::TensorId id) {
        return has_unknown_elements(context, get_tensor(context, id));
      });
  if (SizeAssumptions* const assumptions = context.state->size_assumptions)
    assumptions->affect_computed_values |= is_speculative;
  const int result = depends_on_unknown_elements || has_unknown_outputs(context, op)
                         ? -1
                         : execute_op({context, op, {}, nullptr}, kernel);
  // The operation may compute the shape of its only input. The result isn't final if a size of this input is unknown.
  if (result >= 0) return inputs.size() == 1 && has_unknown_size(context, get_tensor(context, inputs[0])) ? 2 : 0;
  if (!is_speculative) return result;
  for (const IR::TensorId id : get_op_outputs(context, op))
    std::ranges::fill(get_shape_workspace_data(context, get_tensor(context, id)), unknown_value_byte);
  return 2;
}

static int call_shape_function(const ShapeCall& call) {
  const KernelInfo* kernel = find_kernel(call.op.kernel_id);
  if (!kernel || !kernel->deduce_shapes)
    return call.fail(unsupported, "VELT Graph Shape Deduction: Unsupported kernel id %u", call.op.kernel_id);
  const int result = kernel->deduce_shapes(call);
  if (result >= 0 && !kernel->is_alias && !outputs_have_storage_for_all_elements(call.context, call.op))
    return call.fail(error, "VELT Graph Shape Deduction: an output has more elements than its memory has room for");
  return result;
}

// Deduces the shapes of operations that may be fused, until it is clear how many of them will be. The large
// intermediate results of fused operations need no memory. Returns how many operations, from the first one on, have
// such results.
static size_t deduce_and_count_elided_results(GraphInternal& context,
                                              std::span<const IR::SerializedOperationV3> operations) {
  constexpr size_t max_operations = 16;          // limits the time for long lists of operations
  const KernelInfo* const kernel = find_kernel(operations[0].kernel_id);
  if (!kernel || !kernel->plan_fused || context.state->estimates_exceed_memory) return 0;
  const auto executes_subgraphs = [](const IR::SerializedOperationV3& op) {
    return op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_CALL;
  };
  for (size_t i = 0; i < std::min(operations.size(), max_operations) && !executes_subgraphs(operations[i]); ++i) {
    const IR::SerializedOperationV3& op = operations[i];
    const bool has_known_shapes =
        !get_op_shape_traits(context, op).needs_shape_deduction || call_shape_function({context, op, false, true}) == 0;
    if (!has_known_shapes || has_unknown_outputs(context, op)) break;
    if (const size_t fused_count = plan_fused_memory(context, context, operations.first(i + 1)).operation_count)
      return fused_count - 1;
  }
  deduce_op_shapes(context, operations[0], false, true);
  return 0;
}

DeductionResult rededuce_subgraph_shapes(GraphInternal& context, uint32_t subgraph) {
  DeductionResult combined_result;
  const bool may_be_skipped = context.subgraphs[subgraph].is_control_flow_body || context.state->may_be_skipped;
  const auto [begin, end] = context.subgraphs[subgraph].operations();
  uint64_t elided_end = begin;
  for (uint64_t i = begin; i < end; ++i) {
    const IR::SerializedOperationV3& op = context.operations[i];
    const bool reads_estimates = reads_estimated_tensors(context, op),
               is_speculative = reads_estimates || may_be_skipped;
    // Each iteration changes the loop variables, so their current values must not be used to deduce shapes in the loop.
    if (op.kernel_id == KERNEL_SUBGRAPH_WHILE) record_outer_outputs_without_values(context, op);
    int op_result = i < elided_end ? 0 : deduce_op_shapes(context, op, false, is_speculative);
    if (op_result < 0) return {op_result, false, i};
    if (op_result > 0 && is_speculative)
      if (const size_t elided_count = deduce_and_count_elided_results(context, context.operations.subspan(i, end - i)))
        elided_end = i + elided_count, op_result = 0;
    if (i < elided_end) context.state->elided_operations.push_back(i);
    if (op.shape_pass) {
      const int result = execute_during_deduction(context, op, reads_estimates, is_speculative);
      if (result < 0) return {result, false, i, true};
      op_result = std::max(op_result, result);
    }
    mark_estimated_outputs(context, op, op_result > 0 || reads_estimates);
    record_outer_outputs_without_values(context, op);
    combined_result.result = std::max(combined_result.result, op_result);
    combined_result.is_incomplete |= op_result > 0 && op.kernel_id != KERNEL_SUBGRAPH_IN_ORDER;
  }
  return combined_result;
}

int deduce_op_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, bool is_executing,
                     bool is_speculative) {
  if (!get_op_shape_traits(context, op).needs_shape_deduction) return 0;
  const ShapeCall call{context, op, is_executing, is_speculative};
  const int result = call_shape_function(call);
  // false if the sizes are upper bounds already
  const bool may_overestimate_sizes = is_speculative && !context.shape_bounding;
  if ((result < 0 && call.is_estimating_sizes()) || (may_overestimate_sizes && outputs_exceed_memory(context, op))) {
    mark_output_sizes_unknown(call);
    return 2;
  }
  return result == 0 && !is_executing && has_unknown_outputs(context, op) ? 2 : result;
}

bool try_reuse_last_plan(GraphInternal& context, uint32_t subgraph, uint32_t workspace_owner) {
  uint64_t& block_size = context.subgraph_workspaces[workspace_owner].size;
  const bool can_reuse_plan = block_size != 0 && fits_planned_workspace(context, subgraph);
  if (!can_reuse_plan) block_size = 0;
  return can_reuse_plan;
}

void propagate_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& source,
                             const IR::SerializedTensor& destination) {
  const int64_t *sizes = get_tensor_sizes(context, source), *previous_sizes = get_tensor_sizes(context, destination);
  if (source.rank == destination.rank && std::equal(sizes, sizes + source.rank, previous_sizes)) return;
  set_dynamic_sizes(
      context, destination, [&](size_t k) { return k < source.rank ? sizes[k] : IR::dynamic_size; }, false);
}

}  // namespace velt
