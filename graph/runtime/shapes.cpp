#include "graph/runtime/shapes.h"

#include "foundation/message.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_row.h"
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

// Estimates of less are planned whatever memory there is.
constexpr int64_t little = int64_t{1} << 30;

// Of the machine, in bytes; 0 where nobody tells.
uint64_t all_memory() {
  struct sysinfo machine;
  return sysinfo(&machine) == 0 ? uint64_t{machine.totalram} * machine.mem_unit : 0;
}

// Sets the unknown sizes of a tensor to size_of(dimension).
template <class Size>
void set_open_sizes(GraphInternal& context, const IR::SerializedTensor& tensor, Size&& size_of, bool by_caller = true) {
  OutputSizes sizes(context, tensor, by_caller);
  for (size_t k = 0; k < tensor.rank; ++k)
    if (sizes.is_unknown(k)) sizes.force(k, size_of(k));
}

// Of the tensors from `first` to `end`.
void apply_default_shape_hints(GraphInternal& context, uint64_t first, uint64_t end) {
  for (const IR::SerializedShapeHint& hint : context.shape_hints) {
    const uint64_t index = hint.tensor.index();
    if (hint.kind != IR::ShapeHint::default_shape || index < first || index >= end) continue;
    const auto* sizes = reinterpret_cast<const int64_t*>(context.declared_shape_area.data() + hint.values_offset);
    set_open_sizes(context, get_tensor(context, hint.tensor), [&](size_t k) { return sizes[k]; });
  }
}

std::span<const IR::SerializedTensor> arguments_of(const GraphView& context,
                                                   const IR::SerializedFunction& function) {
  return context.tensors.subspan(function.first_tensor, function.output_count + function.input_count);
}

// After the shapes of some functions became the declared ones.
void complete_declared_shapes(GraphInternal& context, std::span<const IR::SerializedFunction> functions) {
  apply_default_shape_hints(context, functions.front().first_tensor, functions.back().tensor_end);
  // No run finds the strides of an output whose sizes are known, and those of inputs come later, with the tensor.
  for (const IR::SerializedFunction& function : functions)
    for (const IR::SerializedTensor& argument : arguments_of(context, function))
      if (!has_unknown_size(context, argument)) update_tensor_strides(context, argument);
}

// Sizes that only a run can tell are 0 until then.
void reset_unbounded_output_sizes(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!function.has_unbounded_sizes()) return;
  for (const IR::SerializedTensor& output : arguments_of(context, function).first(function.output_count))
    set_open_sizes(context, output, [](size_t) { return 0; });
}

bool is_given(const velt_graph_shape_t& shape) { return shape.rank != 0 && shape.shape; }

const char* name_of(const GraphView& context, const IR::SerializedTensor& argument) {
  return get_argument_name(context, get_subgraph_function(context, argument.subgraph), argument.id);
}

text<256> missing_size(const GraphView& context, const IR::SerializedTensor& input, size_t position) {
  return text<256>("VELT Graph: Missing required dynamic size for %zu-th argument (argument '%s')", position,
                   name_of(context, input));
}

// 0, or -1 after a message.
int take_input_sizes(GraphInternal& context, const IR::SerializedTensor& input, size_t position,
                     const velt_graph_shape_t& given) {
  const int64_t* declared = get_tensor_declared_sizes(context, input);
  if (!is_given(given)) {
    if (std::none_of(declared, declared + input.rank, is_unknown)) return 0;
    return refuse(context, missing_size(context, input, position).c_str());
  }
  for (size_t k = 0; k < input.rank; ++k)
    if (!is_unknown(declared[k]) && given.shape[k] != 0 && given.shape[k] != static_cast<uint64_t>(declared[k]))
      return refuse(context,
                    "VELT Graph: Static size specified in sizes[%zu][%zu] does not match input QEF size (argument '%s')",
                    position, k, name_of(context, input));
  set_open_sizes(context, input, [&](size_t k) { return static_cast<int64_t>(given.shape[k]); });
  return refuse_overflow(context, input, position);
}

// What the last planning decided for an operation: places for its outputs, and inputs that hand their memory over to an
// output of the same size.
bool fits_last_plan(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto bytes_of = [&](IR::TensorId id) { return get_tensor_byte_size(context, get_storage_root(context, id)); };
  // Scratch memory may be an input, which no other operation has as its output.
  const auto has_place = [&](IR::TensorId id) {
    const IR::SerializedTensor& memory = get_storage_root(context, id);
    return memory.id.storage() != Storage::workspace || has_room(context, memory);
  };
  const auto operands = get_op_operands(context, op);
  const std::byte* uses = context.layout_info.data() + op.layout_offset;
  for (size_t k = op.output_count; k < operands.size(); ++k)
    if (static_cast<uint8_t>(uses[k]) == IR::in_use_by_size && bytes_of(operands[k]) != bytes_of(operands[0]))
      return false;
  return std::ranges::all_of(operands, has_place);
}

// Those of a subgraph and of all that are nested in it.
std::span<const IR::SerializedOperationV3> operations_within(const GraphInternal& context, uint32_t subgraph) {
  const IR::SerializedSubgraph &first = context.subgraphs[subgraph], &last = context.subgraphs[first.last_nested];
  return context.operations.subspan(first.first_operation, last.operations().end - first.first_operation);
}

// Whether what a subgraph and those nested in it write still fits where the last planning put it.
bool fits_last_plan(const GraphInternal& context, uint32_t subgraph) {
  return std::ranges::all_of(operations_within(context, subgraph), [&](const IR::SerializedOperationV3& op) {
    return fits_last_plan(context, op);
  });
}

// The same of a whole function. Whoever begins with the largest sizes needs no other plan afterwards. A very large one
// counts only if a run has had its memory: there may be none.
bool fits_last_plan(const GraphInternal& context, const IR::SerializedFunction& function) {
  if (!context.settings.advanced_workspace_reuse || context.tensor_capacities.empty()) return false;
  const uint64_t most = std::max<uint64_t>(little, context.workspace_bindings[function.index].size);
  if (context.function_workspace_sizes[function.index] > most) return false;
  if (context.workspace_addresses_resolved[function.index] == addresses_moved) return false;
  return fits_last_plan(context, function.top_subgraph);
}

// Makes each size in the entries of a function's results merge(told, size).
template <class Merge>
void tell_sizes(const GraphInternal& context, const IR::SerializedFunction& function,
                std::span<velt_graph_shape_t> results, Merge&& merge) {
  for (size_t i = 0; i < results.size(); ++i) {
    const int64_t* const sizes = get_tensor_sizes(context, context.tensors[function.first_tensor + i]);
    uint64_t* const told = results[i].shape;
    if (is_given(results[i])) std::transform(told, told + results[i].rank, sizes, told, merge);
  }
}

// Some results grow as other sizes shrink: they may be larger than what was told, which follows from the largest sizes.
void tell_larger_sizes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> results, SizeChoices& choices) {
  const std::vector<std::byte> largest(context.own_shape_area.begin(), context.own_shape_area.end());
  const auto has_grown = [&](const IR::SerializedTensor& tensor) {
    const TensorShape before = read_shape(largest, resolve_mutable_version(context, tensor));
    return !std::equal(before.sizes, before.sizes + before.rank, get_tensor_sizes(context, tensor),
                       std::greater_equal());
  };
  const auto tensors = context.tensors.subspan(function.first_tensor, function.tensor_end - function.first_tensor);
  // Such sizes need not fit each other: nothing fails.
  const Restored runs(context.memory->may_not_run, true);
  // First, all choices take the first size, then every second one takes the other, then the rest, then all. If nothing
  // has grown by then, hardly anything does.
  uint32_t ways = choices.ways();
  bool some_have_grown = false;
  for (uint32_t k = 0; k < ways && (k <= 3 || some_have_grown); ++k) {
    choices = {true, 5 * k % ways};
    deduce_ahead(context, function.top_subgraph);
    ways = std::max(ways, choices.ways());       // some choices depend on others
    some_have_grown |= std::ranges::any_of(tensors, has_grown);
    tell_sizes(context, function, results, [](uint64_t told, int64_t size) {
      return told == 0 || size < 0 ? told : std::max(told, static_cast<uint64_t>(size));
    });
  }
}

// Deduces the shapes of a function whose inputs have some, and writes those of the results into their entries.
int deduce_told_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> results) {
  SizeChoices choices;
  SizeChoices* const before = context.memory->choices;
  const Restored asked(context.memory->choices, std::ranges::any_of(results, is_given) ? &choices : before);
  const int result = deduce_function_shapes(context, function);
  if (result < 0) return result;
  context.shapes_supplied[function.index] = shapes_set;
  tell_sizes(context, function, results, [](uint64_t, int64_t size) { return std::max<int64_t>(size, 0); });

  const auto is_estimate = [&](const IR::SerializedTensor& tensor) {
    return context.memory->estimates[get_storage_root(context, tensor.id).id.index()] &&
           !has_unknown_size(context, tensor);
  };
  if (result == 0 || !choices.may_shrink() ||
      std::ranges::none_of(arguments_of(context, function).first(results.size()), is_estimate))
    return result;
  tell_larger_sizes(context, function, results, choices);
  choices = {};
  return deduce_function_shapes(context, function);
}

int take_shapes(GraphInternal& context, const IR::SerializedFunction& function, std::span<velt_graph_shape_t> shapes) {
  const std::span<const IR::SerializedTensor> arguments = arguments_of(context, function);
  if (shapes.size() > arguments.size()) return refuse(context, "Provided too many shapes to set");
  if (!shapes.data() && !shapes.empty()) return refuse(context, "VELT Graph: set_dynamic_shapes: shapes is NULL");
  for (size_t i = 0; i < shapes.size(); ++i)
    if (is_given(shapes[i]) && shapes[i].rank != arguments[i].rank)
      return refuse(context, "VELT Graph: sizes[%zu] has rank %zu, but the argument has rank %u (argument '%s')", i,
                    size_t{shapes[i].rank}, arguments[i].rank, name_of(context, arguments[i]));
  reset_unbounded_output_sizes(context, function);
  for (size_t i = function.output_count; i < shapes.size(); ++i)
    if (take_input_sizes(context, arguments[i], i, shapes[i]) != 0) return -1;
  // The arguments of a run may still tell sizes that are left out, or -1 as VELTGraphGetTensor gives them.
  for (size_t i = function.output_count; i < arguments.size(); ++i)
    if (has_unknown_size(context, arguments[i]))
      log_graph_message(context, error, missing_size(context, arguments[i], i).c_str());

  return deduce_told_shapes(context, function, shapes.first(std::min<size_t>(shapes.size(), function.output_count)));
}

int take_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size) {
  reset_unbounded_output_sizes(context, function);
  size_t position = 0;
  for (const IR::SerializedTensor& argument : arguments_of(context, function)) {
    const int64_t* declared = get_tensor_declared_sizes(context, argument);
    const int64_t* current = get_tensor_sizes(context, argument);
    set_open_sizes(context, argument, [&](size_t k) { return k == 0 ? static_cast<int64_t>(batch_size) : current[k]; });
    if (argument.rank > 1 && std::any_of(declared + 1, declared + argument.rank, is_unknown))
      return refuse(
          context,
          "VELT Graph: Called batch size interface, but graph requires a non-batch dynamic size for argument %zu",
          position);
    if (const int result = refuse_overflow(context, argument, position)) return result;
    ++position;
  }
  return deduce_told_shapes(context, function, {});
}

// Sizes that `take` can't plan for are forgotten, also where memory ends on the way.
template <class Take>
int take_or_forget(GraphInternal& context, const IR::SerializedFunction& function, Take&& take) {
  try {
    const int result = take();
    if (result < 0) forget_shapes(context, function);
    return result;
  } catch (...) {
    forget_shapes(context, function);
    throw;
  }
}

}  // namespace

OpShapes shapes_of_op(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  if (!context.memory->op_shapes.empty())
    return context.memory->op_shapes[get_op_index(context, op)];
  const auto is_dynamic = [&](IR::TensorId id) {
    const TensorShape declared = get_tensor_declared_shape(context, get_tensor(context, id));
    return std::any_of(declared.sizes, declared.sizes + declared.rank, is_unknown);
  };
  const bool has_dynamic_outputs = std::ranges::any_of(get_op_outputs(context, op), is_dynamic);
  // Operations whose outputs are other tensors' memory have shapes to deduce even where none is open; so have those
  // that run others, for what is inside.
  const KernelRow* row = find_kernel(op.kernel_id);
  return {has_dynamic_outputs, has_dynamic_outputs || op.kernel_id == KERNEL_CALL ||
                                   op.kernel_id == KERNEL_SUBGRAPH_COND || op.kernel_id == KERNEL_SUBGRAPH_WHILE ||
                                   (row && row->is_alias)};
}

void copy_dynamic_shape_tables(GraphInternal& context) {
  std::ranges::copy(context.declared_tensors, context.own_tensors.begin());
  std::ranges::copy(context.declared_shape_area, context.own_shape_area.begin());
  std::vector<OpShapes> shapes;
  std::vector<bool> are_followed(context.tensors.size());        // tensors whose sizes tell those of others
  for (const IR::SerializedOperationV3& op : context.operations) {
    shapes.push_back(shapes_of_op(context, op));
    if (shapes.back().are_deduced || op.shape_pass)
      for (const IR::TensorId id : get_op_operands(context, op).subspan(op.output_count))
        are_followed[id.index()] = true;
  }
  for (const IR::SerializedOperationV3& op : context.operations) {
    const KernelRow* row = find_kernel(op.kernel_id);
    if (!row || !row->sets_output_sizes) continue;
    const auto operands = get_op_operands(context, op);
    if (have_same_address(context, operands[0], operands[op.output_count]) && !are_followed[operands[0].index()])
      shapes[get_op_index(context, op)].are_deduced = false;
  }
  context.memory->op_shapes = std::move(shapes);
  complete_declared_shapes(context, context.functions);
}

int refuse_overflow(const GraphInternal& context, const IR::SerializedTensor& argument, size_t position) {
  const TensorShape shape = get_tensor_shape(context, argument);
  const bool fits = compute_byte_size(shape) >= 0 && has_addressable_size(shape);
  if (fits || has_unknown_size(context, argument)) return 0;
  return refuse(context, "VELT Graph: args[%zu] is too large (argument '%s')", position, name_of(context, argument));
}

void forget_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!function.has_dynamic_sizes()) return;
  for (uint64_t i = function.first_tensor; i < function.tensor_end; ++i) {
    const IR::SerializedTensor& tensor = context.declared_tensors[i];
    std::ranges::copy(
        context.declared_shape_area.subspan(tensor.shape_offset, IR::block_of(tensor.layout, tensor.rank).size),
        context.own_shape_area.begin() + static_cast<ptrdiff_t>(tensor.shape_offset));
  }
  complete_declared_shapes(context, {&function, 1});
  context.function_workspace_sizes[function.index] = IR::none;
  context.shapes_supplied[function.index] = shapes_missing;
}

int set_dynamic_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> shapes) {
  return take_or_forget(context, function, [&] { return take_shapes(context, function, shapes); });
}

int set_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size) {
  return take_or_forget(context, function, [&] { return take_batch_size(context, function, batch_size); });
}

int deduce_function_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  forget_plans(context);
  forget_called_shapes(context, function);
  const uint64_t sent = messages_sent();
  const Deduction deduced = deduce_ahead(context, function.top_subgraph);
  if (deduced.result < 0)
    return fail_operation(context, context.operations[deduced.failed], deduced.result, sent);
  if (!plans_function(context, function)) return 0;
  if (fits_last_plan(context, function)) return deduced.result;

  context.workspace_addresses_resolved[function.index] = offsets;
  // Results have their memory already where a run plans again, since there was none for the workspace.
  const uint64_t first = function.first_tensor + function.output_count;
  std::ranges::fill(context.tensor_capacities.subspan(first, function.tensor_end - first), IR::none);
  const uint64_t size =
      plan_subgraph_workspace(context, function.top_subgraph, context.settings.workspace_planning_mode);
  context.function_workspace_sizes[function.index] = size;
  forget_places(context);
  // Several estimates may need more memory than there is, though none does alone.
  bool& has_asked = context.memory->has_asked_for_too_much;
  if (!has_asked && size > uint64_t{little} && size > all_memory()) {
    const Restored before(has_asked, true);
    return deduce_function_shapes(context, function);
  }
  return size == IR::none ? -1 : deduced.result;
}

static void leave_outputs_unknown(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.output_count; ++i) leave_unknown(call, i);
}

// What was an estimate ahead of the run, or when a branch asked, may be certain now. Pieces of a tensor would hand on
// what it was.
static void forget_estimates(GraphInternal& context, uint32_t subgraph) {
  std::vector<bool>& estimates = context.memory->estimates;
  if (estimates.empty()) return;
  for (const IR::SerializedOperationV3& op : operations_within(context, subgraph))
    for (const IR::TensorId id : get_op_outputs(context, op))
      estimates[get_storage_root(context, id).id.index()] = false;
}

Deduction deduce_ahead(GraphInternal& context, uint32_t subgraph) {
  forget_estimates(context, subgraph);
  const Restored unplanned(context.unplanned_from, subgraph);
  // A branch may call a function of the same context, which has a list of its own.
  const Restored awaited(context.memory->awaited, {});
  // Blocks follow what is around them. Parts that are planned in the run are asked again by then.
  const auto needed =
      context.shape_deduction_needed.subspan(subgraph, context.subgraphs[subgraph].last_nested - subgraph + 1);
  std::vector<uint64_t>& left_out = context.memory->left_out;
  const Restored around(left_out, {});
  std::ranges::fill(needed, false);
  const Deduction deduced = rededuce_subgraph_shapes(context, subgraph);
  std::ranges::fill(needed, deduced.is_open);
  // Then each operation runs on its own, and makes room for its results by then.
  for (size_t i = 0; i < left_out.size() && deduced.is_open; ++i)
    leave_outputs_unknown({context, context.operations[left_out[i]], false, true});
  return deduced;
}

bool subgraph_finds_shapes(const GraphInternal& context, uint32_t subgraph) {
  const auto [begin, end] = context.subgraphs[subgraph].operations();
  return std::ranges::any_of(context.operations.subspan(begin, end - begin), [&](const auto& op) {
    return op.shape_pass || shapes_of_op(context, op).are_deduced;
  });
}

// Whether an operation reads sizes, or numbers computed from them, that the run may still change.
static bool reads_estimates(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const std::vector<bool>& estimates = context.memory->estimates;
  const auto inputs = get_op_operands(context, op).subspan(op.output_count);
  return !estimates.empty() &&
         std::ranges::any_of(inputs,
                             [&](IR::TensorId id) { return estimates[get_storage_root(context, id).id.index()]; });
}

static void note_estimates(GraphInternal& context, const IR::SerializedOperationV3& op, bool are_estimates) {
  std::vector<bool>& estimates = context.memory->estimates;
  if (are_estimates && estimates.empty()) estimates.resize(context.tensors.size());
  if (estimates.empty()) return;
  are_estimates &= op.shape_pass || op_has_dynamic_outputs(context, op);
  for (const IR::TensorId id : get_op_outputs(context, op)) {
    const uint64_t memory = get_storage_root(context, id).id.index();
    const bool is_piece = id.storage() == Storage::view;       // of something whose other pieces may be estimates
    estimates[memory] = are_estimates || (is_piece && estimates[memory]);
  }
}

// The result of a branch lies around the part that writes it: its values are not there before that runs.
static void note_awaited(GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto shows_what_is_there = [&] {
    const KernelRow* const row = find_kernel(op.kernel_id);
    return op.shape_pass || (row && row->is_alias);
  };
  for (const IR::TensorId id : get_op_outputs(context, op))
    if (const IR::SerializedTensor& memory = get_storage_root(context, id);
        memory.subgraph < context.unplanned_from && !shows_what_is_there())
      context.memory->awaited.push_back(memory.id.index());
}

// Estimates must not ask for all memory: the branch that they come from may never run. Whoever writes such a tensor
// makes room for the size that it has by then, which no other tensor shares.
static bool asks_for_too_much(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const auto is_too_much = [&](int64_t bytes) {
    if (bytes <= little) return false;
    return context.memory->has_asked_for_too_much || static_cast<uint64_t>(bytes) > all_memory() / 4;
  };
  return std::ranges::any_of(get_op_outputs(context, op).first(count_results(context, op)), [&](IR::TensorId id) {
    const IR::SerializedTensor& tensor = get_tensor(context, id);
    const int64_t bytes = get_tensor_byte_size(context, tensor);
    return is_too_much(bytes) || (bytes < 0 && !has_unknown_size(context, tensor));
  });
}

static bool has_unknown_outputs(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return std::ranges::any_of(get_op_outputs(context, op),
                             [&](IR::TensorId id) { return has_unknown_size(context, get_tensor(context, id)); });
}

// Runs an operation that computes sizes. What follows from one that only the run finds is unknown; then it answers 2.
static int run_shape_pass(const GraphInternal& context, const IR::SerializedOperationV3& op, bool is_estimated,
                          bool is_uncertain) {
  const KernelRow* const row = find_kernel(op.kernel_id);
  const auto inputs = get_op_operands(context, op).subspan(op.output_count);
  const size_t moved = row ? std::min<size_t>(row->copied_inputs, inputs.size()) : 0;
  const bool waits = is_estimated && std::ranges::any_of(inputs.subspan(moved), [&](IR::TensorId id) {
    return has_unknown_elements(context, get_tensor(context, id));
  });
  if (SizeChoices* const choices = context.memory->choices) choices->are_measured |= is_uncertain;
  const int result = waits || has_unknown_outputs(context, op) ? -1 : execute_op({context, op, {}, nullptr}, row);
  // Whatever measures a tensor has no other input.
  if (result >= 0) return inputs.size() == 1 && has_unknown_size(context, get_tensor(context, inputs[0])) ? 2 : 0;
  if (!is_uncertain) return result;
  for (const IR::TensorId id : get_op_outputs(context, op))
    std::ranges::fill(deduced_bytes(context, get_tensor(context, id)), unknown_byte);
  return 2;
}

static int deduce_sizes(const ShapeCall& call) {
  const KernelRow* row = find_kernel(call.op.kernel_id);
  if (!row || !row->deduce_shapes)
    return call.fail(unsupported, "VELT Graph Shape Deduction: Unsupported kernel id %u", call.op.kernel_id);
  const int result = row->deduce_shapes(call);
  if (result >= 0 && !row->is_alias && !outputs_hold_their_elements(call.context, call.op))
    return call.fail(error, "VELT Graph Shape Deduction: an output has more elements than its memory has room for");
  return result;
}

// Large results ask for no memory where operations that run as one leave them out. That follows from the sizes of all:
// deduces them, and answers how many are left out, from that of the first operation on.
static size_t count_left_out_results(GraphInternal& context, std::span<const IR::SerializedOperationV3> operations) {
  constexpr size_t most = 16;                    // no operation waits for sizes of very many others
  const KernelRow* const row = find_kernel(operations[0].kernel_id);
  if (!row || !row->plan_fused || context.memory->has_asked_for_too_much) return 0;
  const auto runs_others = [](const IR::SerializedOperationV3& op) {
    return op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_CALL;
  };
  for (size_t i = 0; i < std::min(operations.size(), most) && !runs_others(operations[i]); ++i) {
    const IR::SerializedOperationV3& op = operations[i];
    const bool is_known = !shapes_of_op(context, op).are_deduced || deduce_sizes({context, op, false, true}) == 0;
    if (!is_known || has_unknown_outputs(context, op)) break;
    if (const size_t joined = plan_fused_operations(context, context, operations.first(i + 1)).operations)
      return joined - 1;
  }
  deduce_op_shapes(context, operations[0], false, true);
  return 0;
}

Deduction rededuce_subgraph_shapes(GraphInternal& context, uint32_t subgraph) {
  Deduction all;
  const bool may_not_run = context.subgraphs[subgraph].is_control_flow_body || context.memory->may_not_run;
  const auto [begin, end] = context.subgraphs[subgraph].operations();
  uint64_t left_out_end = begin;
  for (uint64_t i = begin; i < end; ++i) {
    const IR::SerializedOperationV3& op = context.operations[i];
    const bool is_estimated = reads_estimates(context, op), is_uncertain = is_estimated || may_not_run;
    // What the variables of a loop hold now tells its blocks nothing: each round changes them.
    if (op.kernel_id == KERNEL_SUBGRAPH_WHILE) note_awaited(context, op);
    int deduced = i < left_out_end ? 0 : deduce_op_shapes(context, op, false, is_uncertain);
    if (deduced < 0) return {deduced, false, i};
    if (deduced > 0 && is_uncertain)
      if (const size_t left_out = count_left_out_results(context, context.operations.subspan(i, end - i)))
        left_out_end = i + left_out, deduced = 0;
    if (i < left_out_end) context.memory->left_out.push_back(i);
    if (op.shape_pass) {
      const int result = run_shape_pass(context, op, is_estimated, is_uncertain);
      if (result < 0) return {result, false, i, true};
      deduced = std::max(deduced, result);
    }
    note_estimates(context, op, deduced > 0 || is_estimated);
    note_awaited(context, op);
    all.result = std::max(all.result, deduced);
    all.is_open |= deduced > 0 && op.kernel_id != KERNEL_SUBGRAPH_IN_ORDER;
  }
  return all;
}

int deduce_op_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, bool executing, bool is_uncertain) {
  if (!shapes_of_op(context, op).are_deduced) return 0;
  const ShapeCall call{context, op, executing, is_uncertain};
  const int result = deduce_sizes(call);
  const bool may_be_less = is_uncertain && !context.shape_bounding;        // else the caller wants to know bounds
  if ((result < 0 && call.is_estimate()) || (may_be_less && asks_for_too_much(context, op))) {
    leave_outputs_unknown(call);
    return 2;
  }
  return result == 0 && !executing && has_unknown_outputs(context, op) ? 2 : result;
}

bool keep_last_plan(GraphInternal& context, uint32_t subgraph, uint32_t owner) {
  uint64_t& memory = context.subgraph_workspaces[owner].size;
  const bool is_kept = memory != 0 && fits_last_plan(context, subgraph);
  if (!is_kept) memory = 0;
  return is_kept;
}

void propagate_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& source,
                             const IR::SerializedTensor& destination) {
  const int64_t *sizes = get_tensor_sizes(context, source), *before = get_tensor_sizes(context, destination);
  if (source.rank == destination.rank && std::equal(sizes, sizes + source.rank, before)) return;
  set_open_sizes(
      context, destination, [&](size_t k) { return k < source.rank ? sizes[k] : IR::dynamic_size; }, false);
}

}  // namespace velt
