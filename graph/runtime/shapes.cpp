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

// Sets the dynamic sizes of a tensor to get_size(dimension), for the user, who may also change the sizes of inputs.
template <class Size>
void set_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& tensor, Size&& get_size) {
  SizeWriter sizes(context, tensor, SetBy::user);
  for (size_t k = 0; k < tensor.rank; ++k)
    if (sizes.is_dynamic(k)) sizes.set_size(k, get_size(k));
}

// Sets dynamic sizes to the default sizes that the graph contains, for all tensors whose index is at least `first` and
// less than `end`.
void apply_default_shape_hints(GraphInternal& context, uint64_t first, uint64_t end) {
  for (const IR::SerializedShapeHint& hint : context.shape_hints) {
    const uint64_t index = hint.tensor.index();
    const bool is_in_range = index >= first && index < end;
    if (hint.kind != IR::ShapeHint::default_shape || !is_in_range) continue;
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

// Sets the dynamic sizes of an input to those in `user_shape`, and checks that it agrees with the static ones. An input
// without dynamic sizes needs no shape. Returns 0, or -1 after an error was logged.
int set_input_sizes(GraphInternal& context, const IR::SerializedTensor& input, size_t argument_index,
                    const velt_graph_shape_t& user_shape) {
  if (!has_user_sizes(user_shape)) {
    if (has_static_sizes(context, input)) return 0;
    return report_error(context, format_missing_size_error(context, input, argument_index).c_str());
  }
  const int64_t* declared_sizes = get_tensor_declared_sizes(context, input);
  for (size_t k = 0; k < input.rank; ++k) {
    // Callers may leave out static sizes by passing 0.
    const bool must_match = !is_unknown(declared_sizes[k]) && user_shape.shape[k] != 0;
    if (must_match && user_shape.shape[k] != static_cast<uint64_t>(declared_sizes[k]))
      return report_error(
          context, "VELT Graph: Static size specified in sizes[%zu][%zu] does not match input QEF size (argument '%s')",
          argument_index, k, argument_name(context, input));
  }
  set_dynamic_sizes(context, input, [&](size_t k) { return static_cast<int64_t>(user_shape.shape[k]); });
  return check_argument_size(context, input, argument_index);
}

// Whether the operands of an operation still fit into the memory that was planned for them. The plan may also place an
// output in the memory of an input because both have the same size. Such inputs are marked with `in_use_by_size`, and
// the sizes must then still be equal. The storage root of a tensor is the tensor that owns its memory.
bool op_fits_plan(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto operands = get_op_operands(context, op);
  // Inputs are checked, too, because scratch memory can be an input that no operation writes.
  for (const IR::TensorId id : operands) {
    const IR::SerializedTensor& root = get_storage_root(context, id);
    if (root.id.storage() == Storage::workspace && !fits_capacity(context, root)) return false;
  }

  const auto storage_bytes = [&](IR::TensorId id) {
    return get_tensor_byte_size(context, get_storage_root(context, id));
  };
  const auto* operand_uses = reinterpret_cast<const uint8_t*>(context.layout_info.data() + op.layout_offset);
  for (size_t k = op.output_count; k < operands.size(); ++k) {
    const bool may_share_memory = operand_uses[k] == IR::in_use_by_size;
    if (may_share_memory && storage_bytes(operands[k]) != storage_bytes(operands[0])) return false;
  }
  return true;
}

// Whether the results of a subgraph and of the subgraphs nested in it still fit into their planned memory.
bool subgraph_fits_plan(const GraphInternal& context, uint32_t subgraph) {
  return std::ranges::all_of(get_nested_operations(context, subgraph),
                             [&](const IR::SerializedOperationV3& op) { return op_fits_plan(context, op); });
}

// Whether a function can keep its last memory plan. If a caller begins with the largest sizes, all later executions can
// keep the plan. A very large plan is only kept if its memory is allocated already, since the allocation could fail.
bool can_keep_plan(const GraphInternal& context, const IR::SerializedFunction& function) {
  if (!context.settings.advanced_workspace_reuse || context.tensor_capacities.empty()) return false;
  const uint64_t max_size = std::max<uint64_t>(max_unchecked_bytes, context.workspace_bindings[function.index].size);
  if (context.function_workspace_sizes[function.index] > max_size) return false;
  if (context.workspace_address_states[function.index] == addresses_outside_workspace) return false;
  return subgraph_fits_plan(context, function.top_subgraph);
}

// Replaces each size in `reported_shapes` by merge_size(previous value, current size).
template <class Merge>
void merge_current_sizes_into(const GraphInternal& context, const IR::SerializedFunction& function,
                              std::span<velt_graph_shape_t> reported_shapes, Merge&& merge_size) {
  for (size_t i = 0; i < reported_shapes.size(); ++i) {
    if (!has_user_sizes(reported_shapes[i])) continue;
    const int64_t* const sizes = get_tensor_sizes(context, context.tensors[function.first_tensor + i]);
    uint64_t* const reported_sizes = reported_shapes[i].shape;
    for (size_t k = 0; k < reported_shapes[i].rank; ++k) reported_sizes[k] = merge_size(reported_sizes[k], sizes[k]);
  }
}

// Whether any current size of a tensor is larger than in `previous_shape_area`, a copy of the context's shapes.
bool has_grown(const GraphInternal& context, const IR::SerializedTensor& tensor,
               std::span<const std::byte> previous_shape_area) {
  const TensorShape previous = read_shape(previous_shape_area, resolve_mutable_version(context, tensor));
  const int64_t* const sizes = get_tensor_sizes(context, tensor);
  for (size_t k = 0; k < previous.rank; ++k)
    if (sizes[k] > previous.sizes[k]) return true;
  return false;
}

// Returns the k-th combination of assumptions to try. An assumption is a choice between two possible sizes of a
// dimension, such as those in the two branches of a conditional. Bit i of the result is set if assumption i takes its
// second size. `combination_count` is a power of 2 up to 16. Each combination occurs once, in this order:
// - k = 0: all assumptions take their first size,
// - k = 1: assumptions 0 and 2 take their second size,
// - k = 2: assumption 1, and all from assumption 3 on, take their second size,
// - k = 3: all assumptions take their second size,
// - then all others.
uint32_t choose_combination(uint32_t k, uint32_t combination_count) {
  constexpr uint32_t assumptions_0_and_2 = 0b0101;
  return k * assumptions_0_and_2 % combination_count;
}

// Raises the sizes in `reported_shapes`, the output sizes that a caller has asked for, to upper bounds for any
// execution.
//
// If a dimension can have several sizes, for example because two branches return different ones, shape deduction has
// assumed the largest one. `reported_shapes` has the output sizes that follow from this. But some outputs grow when
// other tensors shrink. So this function deduces the shapes again for each combination of smaller and larger sizes, and
// keeps the largest output sizes. Shape deduction reads the combination from `assumptions`, and counts there how many
// assumptions it makes.
void raise_reported_sizes_to_upper_bounds(GraphInternal& context, const IR::SerializedFunction& function,
                                          std::span<velt_graph_shape_t> reported_shapes, SizeAssumptions& assumptions) {
  const std::vector<std::byte> largest_shape_area(context.writable_shape_area.begin(),
                                                  context.writable_shape_area.end());
  const auto tensors = context.tensors.subspan(function.first_tensor, function.tensor_end - function.first_tensor);
  const auto keep_larger_size = [](uint64_t reported_size, int64_t size) {
    if (reported_size == 0 || size < 0) return reported_size;        // unknown
    return std::max(reported_size, static_cast<uint64_t>(size));
  };
  const auto exceeds_largest_shape = [&](const IR::SerializedTensor& tensor) {
    return has_grown(context, tensor, largest_shape_area);
  };
  // Sizes that were chosen independently may contradict each other. This must not be an error.
  const ScopedAssignment tolerate_contradictions(context.state->may_be_skipped, true);
  // If no tensor has grown after the first four combinations, the others are skipped, since they rarely change the
  // result.
  constexpr uint32_t min_tried_combinations = 4;
  uint32_t combination_count = assumptions.combination_count();
  bool any_tensor_has_grown = false;
  for (uint32_t k = 0; k < combination_count; ++k) {
    if (k >= min_tried_combinations && !any_tensor_has_grown) break;
    assumptions = {.uses_combination = true, .combination = choose_combination(k, combination_count)};
    deduce_shapes_before_planning(context, function.top_subgraph);
    // With other sizes, shape deduction may make more assumptions, so that there are more combinations.
    combination_count = std::max(combination_count, assumptions.combination_count());
    if (!any_tensor_has_grown) any_tensor_has_grown = std::ranges::any_of(tensors, exceeds_largest_shape);
    merge_current_sizes_into(context, function, reported_shapes, keep_larger_size);
  }
}

// Whether the shapes and the memory plan of a function are those that the user's last sizes have led to, and none of the
// sizes that the user has set now was new. Servers set the same sizes before each request.
bool can_keep_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  const auto& [last_function, version] = context.state->last_final_shapes;
  return last_function == &function && version == context.state->shape_version &&
         context.shape_sources[function.index] == shapes_set && !needs_workspace_planning(context, function);
}

// Deduces the shapes of a function whose input sizes are set, and writes the sizes of its outputs to `reported_shapes`.
// Some sizes may only be known during the execution, for example because two branches return tensors of different
// sizes. Then the largest possible size is assumed, and the reported sizes are upper bounds.
int deduce_and_report_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                             std::span<velt_graph_shape_t> reported_shapes) {
  // Assumptions are only tracked if the caller wants to know the output sizes.
  const bool reports_sizes = std::ranges::any_of(reported_shapes, has_user_sizes);
  SizeAssumptions assumptions;
  SizeAssumptions* const outer_assumptions = context.state->size_assumptions;
  const ScopedAssignment scoped_assumptions(context.state->size_assumptions,
                                            reports_sizes ? &assumptions : outer_assumptions);
  // A positive result means that some shapes are only known when their operation is executed.
  const int result = can_keep_shapes(context, function) ? 0 : deduce_function_shapes(context, function);
  if (result < 0) return result;
  context.shape_sources[function.index] = shapes_set;
  if (result == 0) context.state->last_final_shapes = {&function, context.state->shape_version};
  const auto replace_size = [](uint64_t, int64_t size) { return static_cast<uint64_t>(std::max<int64_t>(size, 0)); };
  merge_current_sizes_into(context, function, reported_shapes, replace_size);

  // So far, the sizes follow from the largest sizes of all tensors. But if operations compute values from sizes that
  // were assumed, an output can still get larger when another tensor is smaller.
  const bool may_report_too_little = result != 0 && assumptions.can_enlarge_results();
  if (!may_report_too_little) return result;
  const auto is_estimate = [&](const IR::SerializedTensor& output) {
    return context.state->estimated_tensors[get_storage_root(context, output.id).id.index()] &&
           !has_unknown_size(context, output);
  };
  const auto reported_outputs = get_arguments(context, function).first(reported_shapes.size());
  if (std::ranges::none_of(reported_outputs, is_estimate)) return result;
  raise_reported_sizes_to_upper_bounds(context, function, reported_shapes, assumptions);
  // Restore the shapes for the largest sizes.
  assumptions = {};
  return deduce_function_shapes(context, function);
}

int check_user_shapes(const GraphInternal& context, std::span<const IR::SerializedTensor> arguments,
                      std::span<const velt_graph_shape_t> shapes) {
  if (shapes.size() > arguments.size()) return report_error(context, "Provided too many shapes to set");
  if (!shapes.data() && !shapes.empty()) return report_error(context, "VELT Graph: set_dynamic_shapes: shapes is NULL");
  for (size_t i = 0; i < shapes.size(); ++i)
    if (has_user_sizes(shapes[i]) && shapes[i].rank != arguments[i].rank)
      return report_error(context, "VELT Graph: sizes[%zu] has rank %zu, but the argument has rank %u (argument '%s')",
                          i, size_t{shapes[i].rank}, arguments[i].rank, argument_name(context, arguments[i]));
  return 0;
}

// Sets the sizes of a function's inputs to those that the user has passed, and deduces all other shapes. `shapes` has
// an entry for each argument, outputs first; entries at the end can be left out. The entries of the outputs receive the
// sizes that were deduced. Returns 0 or a positive value on success, and a negative one on failure.
int apply_user_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                      std::span<velt_graph_shape_t> shapes) {
  const std::span<const IR::SerializedTensor> arguments = get_arguments(context, function);
  if (const int result = check_user_shapes(context, arguments, shapes)) return result;
  reset_unbounded_output_sizes(context, function);
  for (size_t i = function.output_count; i < shapes.size(); ++i)
    if (set_input_sizes(context, arguments[i], i, shapes[i]) != 0) return -1;
  // Log missing input sizes, but continue, since the arguments of the execution can still set them. Sizes are missing
  // if the caller omits them, or passes the -1 that VELTGraphGetTensor returns for dynamic sizes.
  for (size_t i = function.output_count; i < arguments.size(); ++i)
    if (has_unknown_size(context, arguments[i]))
      log_graph_message(context, error, format_missing_size_error(context, arguments[i], i).c_str());

  const size_t reported_count = std::min<size_t>(shapes.size(), function.output_count);
  return deduce_and_report_shapes(context, function, shapes.first(reported_count));
}

// Sets the first size of all arguments of a function to `batch_size`, unless it is static, and deduces all other
// shapes. Fails if an argument has another dynamic size. Returns 0 or a positive value on success, and a negative one
// on failure.
int apply_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size) {
  reset_unbounded_output_sizes(context, function);
  size_t argument_index = 0;
  for (const IR::SerializedTensor& argument : get_arguments(context, function)) {
    const int64_t* current_sizes = get_tensor_sizes(context, argument);
    set_dynamic_sizes(context, argument,
                      [&](size_t k) { return k == 0 ? static_cast<int64_t>(batch_size) : current_sizes[k]; });
    const int64_t* declared_sizes = get_tensor_declared_sizes(context, argument);
    const bool has_other_dynamic_size =
        argument.rank > 1 && std::any_of(declared_sizes + 1, declared_sizes + argument.rank, is_unknown);
    if (has_other_dynamic_size)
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

// Returns whether the outputs of an operation have dynamic sizes, and whether its shapes must be deduced at run time.
// Both are the same in all executions, so a context stores them for all operations in `op_shape_traits`. As long as
// this list is empty, this function computes them.
OpShapeTraits get_op_shape_traits(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  if (!context.state->op_shape_traits.empty())
    return context.state->op_shape_traits[get_op_index(context, op)];
  const auto is_dynamic = [&](IR::TensorId id) { return !has_static_sizes(context, get_tensor(context, id)); };
  const bool has_dynamic_outputs = std::ranges::any_of(get_op_outputs(context, op), is_dynamic);
  // These operations need shape deduction even if all sizes of their outputs are static.
  const KernelInfo* kernel = find_kernel(op.kernel_id);
  const bool creates_view = kernel && kernel->is_alias;
  const bool executes_others = op.kernel_id == KERNEL_CALL || op.kernel_id == KERNEL_SUBGRAPH_COND ||
                               op.kernel_id == KERNEL_SUBGRAPH_WHILE;
  return {.has_dynamic_outputs = has_dynamic_outputs,
          .needs_shape_deduction = has_dynamic_outputs || executes_others || creates_view};
}

// Returns the traits of all operations: whether the outputs have dynamic sizes, and whether shapes must be deduced
// before the operation is executed. Some kernels set the sizes of their output themselves. They need no shape
// deduction, unless the shapes of other tensors depend on these sizes. `shape_pass` is set if shape deduction executes
// the operation itself, because it computes sizes.
static std::vector<OpShapeTraits> find_shape_traits(const GraphInternal& context) {
  std::vector<OpShapeTraits> shape_traits;
  // For each tensor, whether shapes of other tensors depend on it.
  std::vector<bool> affects_other_shapes(context.tensors.size());
  for (const IR::SerializedOperationV3& op : context.operations) {
    shape_traits.push_back(get_op_shape_traits(context, op));
    if (!shape_traits.back().needs_shape_deduction && !op.shape_pass) continue;
    for (const IR::TensorId input : get_op_inputs(context, op)) affects_other_shapes[input.index()] = true;
  }
  for (const IR::SerializedOperationV3& op : context.operations) {
    const KernelInfo* kernel = find_kernel(op.kernel_id);
    if (!kernel || !kernel->sets_output_sizes) continue;
    const IR::TensorId output = get_op_outputs(context, op)[0];
    const IR::TensorId first_input = get_op_inputs(context, op)[0];
    // These kernels only set the sizes if they update their first input in place.
    const bool is_updated_in_place = have_same_address(context, output, first_input);
    if (is_updated_in_place && !affects_other_shapes[output.index()])
      shape_traits[get_op_index(context, op)].needs_shape_deduction = false;
  }
  return shape_traits;
}

void copy_dynamic_shape_tables(GraphInternal& context) {
  std::ranges::copy(context.declared_tensors, context.writable_tensors.begin());
  std::ranges::copy(context.declared_shape_area, context.writable_shape_area.begin());
  context.state->op_shape_traits = find_shape_traits(context);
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
    const uint64_t shape_bytes = IR::shape_block_offsets(tensor.layout, tensor.rank).size;
    std::ranges::copy(context.declared_shape_area.subspan(tensor.shape_offset, shape_bytes),
                      context.writable_shape_area.subspan(tensor.shape_offset, shape_bytes).begin());
  }
  apply_default_sizes_and_strides(context, {&function, 1});
  context.function_workspace_sizes[function.index] = IR::none;
  context.shape_sources[function.index] = shapes_missing;
}

int set_dynamic_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> shapes) {
  return apply_shapes_or_reset(context, function, [&] { return apply_user_shapes(context, function, shapes); });
}

int set_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size) {
  return apply_shapes_or_reset(context, function, [&] { return apply_batch_size(context, function, batch_size); });
}

// Plans the workspace of a function for its current shapes. Returns its size in bytes, or `IR::none` on an error.
static uint64_t plan_function_workspace(GraphInternal& context, const IR::SerializedFunction& function) {
  context.workspace_address_states[function.index] = unresolved_offsets;
  // Don't reset outputs: they already have memory if this function is called because a workspace could not be
  // allocated.
  const uint64_t first_input = function.first_tensor + function.output_count;
  std::ranges::fill(context.tensor_capacities.subspan(first_input, function.tensor_end - first_input), IR::none);
  const uint64_t workspace_size =
      plan_subgraph_workspace(context, function.top_subgraph, context.settings.workspace_planning_mode);
  context.function_workspace_sizes[function.index] = workspace_size;
  invalidate_addresses(context);
  return workspace_size;
}

// Deduces all shapes of a function from its input sizes, and plans its workspace, the memory for intermediate tensors.
// Keeps the last plan if everything still fits. Returns 0 if the shapes are final, a positive value if some are only
// known during the execution, and a negative value on failure.
int deduce_function_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  // Operations and called functions must not use the shapes of the last call any more.
  invalidate_plans(context);
  reset_callee_shapes(context, function);
  const uint64_t previous_message_count = logged_message_count();
  const DeductionResult deduction = deduce_shapes_before_planning(context, function.top_subgraph);
  if (deduction.result < 0)
    return report_failed_op(context, context.operations[deduction.failed_op], deduction.result, previous_message_count);
  if (!is_planned_at_run_time(context, function)) return 0;
  if (can_keep_plan(context, function)) return deduction.result;

  const uint64_t workspace_size = plan_function_workspace(context, function);
  const bool exceeds_memory =
      workspace_size > uint64_t{max_unchecked_bytes} && workspace_size > physical_memory_bytes();
  // Each tensor may fit into the physical memory although all tensors together don't. In this case, plan again, and
  // leave out large tensors whose size is only an estimate.
  bool& estimates_exceed_memory = context.state->estimates_exceed_memory;
  if (exceeds_memory && !estimates_exceed_memory) {
    const ScopedAssignment leave_out_estimates(estimates_exceed_memory, true);
    return deduce_function_shapes(context, function);
  }
  if (workspace_size != IR::none) return deduction.result;
  // Graphs report failed calls themselves, unless the sizes are only estimates.
  if (!context.state->called_by_graph)
    log_graph_message(context, error, "VELT Graph: the workspace would be too large");
  return -1;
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

// Deduces the shapes of a subgraph (the operations of a function, branch or loop body) from which its memory is
// planned. `rededuce_subgraph_shapes` does the work, also later during the execution. It reads and fills the members of
// the context that are set here: the first subgraph without a memory plan, the tensors whose values aren't known yet,
// and the operations whose results need no memory because of fusion.
DeductionResult deduce_shapes_before_planning(GraphInternal& context, uint32_t subgraph) {
  clear_estimates(context, subgraph);
  // This function may be called recursively, because a branch may call another function of the same context. So each
  // call has its own values of these members.
  ContextState& state = *context.state;
  const ScopedAssignment scoped_unplanned_subgraph(context.first_unplanned_subgraph, subgraph);
  const ScopedList scoped_tensors(state.tensors_without_values);
  const ScopedList scoped_operations(state.elided_operations);

  // If the shapes of the subgraph are incomplete, its nested subgraphs also deduce shapes during their execution.
  // Subgraphs that are planned during the execution set their entries of `shape_deduction_needed` again. The entries
  // are false at first, because the deduction plans fusions, which aren't allowed in subgraphs that deduce shapes.
  const uint32_t subgraph_count = context.subgraphs[subgraph].last_nested - subgraph + 1;
  const auto deduction_needed = context.shape_deduction_needed.subspan(subgraph, subgraph_count);
  std::ranges::fill(deduction_needed, false);
  const DeductionResult deduction = rededuce_subgraph_shapes(context, subgraph);
  std::ranges::fill(deduction_needed, deduction.is_incomplete);
  if (!deduction.is_incomplete) return deduction;
  // With incomplete shapes, operations aren't fused, so results that fusion would have made unnecessary need memory
  // after all. It is allocated when the operations are executed.
  for (const uint64_t op_index : state.elided_operations.innermost_list())
    mark_output_sizes_unknown(
        {.context = context, .op = context.operations[op_index], .is_executing = false, .is_speculative = true});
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
  if (is_estimated.empty()) return false;
  for (const IR::TensorId input : get_op_inputs(context, op))
    if (is_estimated[get_storage_root(context, input).id.index()]) return true;
  return false;
}

// Marks the outputs of an operation as estimates, whose sizes or values the execution may still change, or removes
// their marks. `has_estimates` is whether the operation has read or made estimates. Only outputs with dynamic sizes,
// and values that shape deduction has computed (`shape_pass`), depend on them. A mark belongs to the storage root, the
// tensor that owns the memory, so all views of a tensor share it.
static void mark_estimated_outputs(GraphInternal& context, const IR::SerializedOperationV3& op, bool has_estimates) {
  std::vector<bool>& is_estimated = context.state->estimated_tensors;
  if (is_estimated.empty()) {
    if (!has_estimates) return;
    is_estimated.resize(context.tensors.size());
  }
  const bool has_estimated_outputs = has_estimates && (op.shape_pass || op_has_dynamic_outputs(context, op));
  for (const IR::TensorId id : get_op_outputs(context, op)) {
    const uint64_t root_index = get_storage_root(context, id).id.index();
    // An operation that creates a view of an estimated tensor must not remove the tensor's mark, since other views of
    // the tensor may contain estimates.
    const bool is_view = id.storage() == Storage::view;
    is_estimated[root_index] = has_estimated_outputs || (is_view && is_estimated[root_index]);
  }
}

// Whether shape deduction has already computed the outputs of an operation, or the operation only creates a view.
static bool has_values_before_execution(const IR::SerializedOperationV3& op) {
  if (op.shape_pass) return true;
  const KernelInfo* const kernel = find_kernel(op.kernel_id);
  return kernel && kernel->is_alias;
}

// Records outputs that belong to a subgraph outside of the one being planned, such as the result of a branch. Their
// values are unknown until the subgraph is executed.
static void record_outer_outputs_without_values(GraphInternal& context, const IR::SerializedOperationV3& op) {
  for (const IR::TensorId id : get_op_outputs(context, op)) {
    const IR::SerializedTensor& root = get_storage_root(context, id);
    const bool is_outer_tensor = root.subgraph < context.first_unplanned_subgraph;
    if (is_outer_tensor && !has_values_before_execution(op))
      context.state->tensors_without_values.elements.push_back(root.id.index());
  }
}

// Whether a tensor, whose size is an estimate, is too large for a memory plan.
static bool is_too_large_for_plan(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  // A negative number of bytes means that a size is unknown, or that the tensor isn't addressable.
  if (bytes < 0) return !has_unknown_size(context, tensor);
  if (bytes <= max_unchecked_bytes) return false;
  if (context.state->estimates_exceed_memory) return true;
  // Leave room for other tensors.
  const uint64_t max_estimated_bytes = physical_memory_bytes() / 4;
  return static_cast<uint64_t>(bytes) > max_estimated_bytes;
}

// Whether an output of an operation is estimated to be too large for a memory plan. The estimate may come from a branch
// that is never executed. If the branch is executed, the output is allocated separately, with its actual size.
static bool outputs_exceed_memory(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return std::ranges::any_of(get_op_outputs(context, op).first(count_non_scratch_outputs(context, op)),
                             [&](IR::TensorId id) { return is_too_large_for_plan(context, get_tensor(context, id)); });
}

static bool has_unknown_outputs(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return std::ranges::any_of(get_op_outputs(context, op),
                             [&](IR::TensorId id) { return has_unknown_size(context, get_tensor(context, id)); });
}

// Whether an operation computes its outputs from elements that are only known during the execution. Inputs that the
// operation only copies don't count.
static bool computes_with_unknown_elements(const GraphInternal& context, const IR::SerializedOperationV3& op,
                                           const KernelInfo* kernel) {
  const auto inputs = get_op_inputs(context, op);
  const size_t copied_input_count = kernel ? std::min<size_t>(kernel->copied_inputs, inputs.size()) : 0;
  return std::ranges::any_of(inputs.subspan(copied_input_count), [&](IR::TensorId id) {
    return has_unknown_elements(context, get_tensor(context, id));
  });
}

// Executes an operation during shape deduction, because it computes sizes, such as the target of a reshape.
// `is_speculative` is whether the operation may later be executed with other sizes, or not at all. Returns 0 if the
// results are final. If they depend on sizes that are only known during the execution, marks them as unknown and
// returns `shapes_incomplete`.
static int execute_during_deduction(const GraphInternal& context, const IR::SerializedOperationV3& op,
                                    bool reads_estimates, bool is_speculative) {
  SizeAssumptions* const assumptions = context.state->size_assumptions;
  // Remember that a value depends on sizes that were only assumed.
  if (assumptions && is_speculative) assumptions->affect_computed_values = true;
  const KernelInfo* const kernel = find_kernel(op.kernel_id);
  const bool has_unknown_operands = has_unknown_outputs(context, op) ||
                                    (reads_estimates && computes_with_unknown_elements(context, op, kernel));
  int result = -1;
  // Without `state`, the operation caches no addresses, since tensors may not have any yet.
  if (!has_unknown_operands)
    result = execute_op({.context = context, .op = op, .scratch = {}, .state = nullptr}, kernel);
  if (result < 0) {
    if (!is_speculative) return result;
    for (const IR::TensorId id : get_op_outputs(context, op))
      std::ranges::fill(get_shape_workspace_data(context, get_tensor(context, id)), unknown_value_byte);
    return shapes_incomplete;
  }
  // The operation may compute the shape of its only input. The result isn't final if a size of this input is unknown.
  const bool has_single_input = op.input_count == 1;
  if (has_single_input && has_unknown_size(context, get_op_tensor(context, op, op.output_count)))
    return shapes_incomplete;
  return 0;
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

// Deduces the shapes of an operation that may be fused. Returns whether they are final.
static bool deduce_final_shapes(GraphInternal& context, const IR::SerializedOperationV3& op) {
  if (get_op_shape_traits(context, op).needs_shape_deduction) {
    const int result =
        call_shape_function({.context = context, .op = op, .is_executing = false, .is_speculative = true});
    if (result != 0) return false;
  }
  return !has_unknown_outputs(context, op);
}

// Finds out how many of these operations, from the first one on, will be executed together. Fusion elides their
// intermediate results: only the last operation writes its result to memory. Deduces the shapes of the operations on
// the way, since fusion depends on them. Returns the number of elided results, which is one less than that of fused
// operations, or 0 if the operations aren't fused.
static size_t deduce_and_count_elided_results(GraphInternal& context,
                                              std::span<const IR::SerializedOperationV3> operations) {
  constexpr size_t max_operations = 16;          // limits the time for long lists of operations
  const KernelInfo* const kernel = find_kernel(operations[0].kernel_id);
  if (!kernel || !kernel->plan_fused || context.state->estimates_exceed_memory) return 0;
  for (size_t count = 1; count <= std::min(operations.size(), max_operations); ++count) {
    const IR::SerializedOperationV3& op = operations[count - 1];
    const bool executes_subgraphs = op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_CALL;
    if (executes_subgraphs || !deduce_final_shapes(context, op)) break;
    const size_t fused_count = plan_fused_memory(context, context, operations.first(count)).operation_count;
    if (fused_count != 0) return fused_count - 1;          // only the last operation writes its result
  }
  // The operations aren't fused. So deduce the shapes of the first one again, which may mark its sizes as unknown.
  deduce_op_shapes({.context = context, .op = operations[0], .is_executing = false, .is_speculative = true});
  return 0;
}

// Deduces the output shapes of the first operation. Returns 0 if its results are elided: they are too large or unknown,
// but need no memory, because the operation will be fused with the following ones.
//
// `elided_count` is how many operations, from the first one on, are known to have elided results. If it is 0, sets it
// to the number that this function finds.
static int deduce_shapes_unless_elided(GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                                       bool is_speculative, size_t& elided_count) {
  if (elided_count != 0) return 0;
  const int result = deduce_op_shapes(
      {.context = context, .op = operations[0], .is_executing = false, .is_speculative = is_speculative});
  if (result <= 0 || !is_speculative) return result;
  elided_count = deduce_and_count_elided_results(context, operations);
  return elided_count != 0 ? 0 : result;
}

// Deduces the shapes of the operations of a subgraph in order, and executes operations that compute sizes.
//
// The deduction of an operation is speculative if it uses estimates, or if the operation may be skipped, because it is
// in a branch or loop. It then doesn't fail, but leaves sizes unknown until the operation is executed. Some shapes are
// incomplete in this case, as the result tells.
DeductionResult rededuce_subgraph_shapes(GraphInternal& context, uint32_t subgraph) {
  DeductionResult combined_result;
  const bool may_be_skipped = context.subgraphs[subgraph].is_control_flow_body || context.state->may_be_skipped;
  const auto [begin, end] = context.subgraphs[subgraph].operations();
  size_t elided_count = 0;          // how many of the next operations are fused, and won't write their results
  for (uint64_t i = begin; i < end; ++i) {
    const IR::SerializedOperationV3& op = context.operations[i];
    const bool reads_estimates = reads_estimated_tensors(context, op);
    const bool is_speculative = reads_estimates || may_be_skipped;
    // Each iteration changes the loop variables, so their current values must not be used to deduce shapes in the loop.
    if (op.kernel_id == KERNEL_SUBGRAPH_WHILE) record_outer_outputs_without_values(context, op);

    const auto remaining_operations = context.operations.subspan(i, end - i);
    const int shape_result = deduce_shapes_unless_elided(context, remaining_operations, is_speculative, elided_count);
    if (shape_result < 0) return {.result = shape_result, .failed_op = i};
    if (elided_count != 0) {
      context.state->elided_operations.elements.push_back(i);
      --elided_count;
    }

    int value_result = 0;
    if (op.shape_pass) value_result = execute_during_deduction(context, op, reads_estimates, is_speculative);
    if (value_result < 0) return {.result = value_result, .failed_op = i, .failed_in_execution = true};

    const bool is_incomplete = shape_result > 0 || value_result > 0;
    mark_estimated_outputs(context, op, is_incomplete || reads_estimates);
    // Outputs in an enclosing subgraph may still contain values of an earlier execution. Record them, so that the
    // following operations don't deduce shapes from these values.
    record_outer_outputs_without_values(context, op);
    combined_result.result = std::max({combined_result.result, shape_result, value_result});
    // `KERNEL_SUBGRAPH_IN_ORDER` executes a subgraph that deduces its own shapes later, when its memory is planned.
    if (is_incomplete && op.kernel_id != KERNEL_SUBGRAPH_IN_ORDER) combined_result.is_incomplete = true;
  }
  return combined_result;
}

// Deduces the output sizes of an operation. Returns 0 if they are final, `shapes_incomplete` if they are only known
// when the operation is executed, and a negative value after a failure. The deduction is speculative if the operation
// may later be executed with other sizes, or not at all.
int deduce_op_shapes(const ShapeCall& call) {
  const GraphInternal& context = call.context;
  if (!get_op_shape_traits(context, call.op).needs_shape_deduction) return 0;
  const int result = call_shape_function(call);
  // Estimated input sizes may contradict each other, or lead to an output that is too large for the memory. This isn't
  // an error. The output sizes stay unknown until the operation is executed.
  const bool has_failed_estimate = result < 0 && call.is_estimating_sizes();
  const bool has_upper_bounds = context.shape_bounding;              // then no size is overestimated
  const bool may_overestimate_sizes = call.is_speculative && !has_upper_bounds;
  if (has_failed_estimate || (may_overestimate_sizes && outputs_exceed_memory(context, call.op))) {
    mark_output_sizes_unknown(call);
    return shapes_incomplete;
  }
  if (result == 0 && !call.is_executing && has_unknown_outputs(context, call.op)) return shapes_incomplete;
  return result;
}

bool try_reuse_last_plan(GraphInternal& context, uint32_t subgraph, uint32_t workspace_owner) {
  uint64_t& block_size = context.subgraph_workspaces[workspace_owner].size;
  if (block_size != 0 && subgraph_fits_plan(context, subgraph)) return true;
  block_size = 0;
  return false;
}

void propagate_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& source,
                             const IR::SerializedTensor& destination) {
  const int64_t* const source_sizes = get_tensor_sizes(context, source);
  const int64_t* const destination_sizes = get_tensor_sizes(context, destination);
  const bool is_equal = source.rank == destination.rank &&
                        std::equal(source_sizes, source_sizes + source.rank, destination_sizes);
  if (is_equal) return;
  SizeWriter sizes(context, destination);
  for (size_t k = 0; k < sizes.rank(); ++k)
    sizes.set_if_dynamic(k, k < source.rank ? source_sizes[k] : IR::dynamic_size);
}

}  // namespace velt
