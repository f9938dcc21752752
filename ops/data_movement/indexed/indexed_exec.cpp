#include "ops/data_movement/indexed/indexed_exec.h"

#include "foundation/element.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shape_routines.h"
#include "graph/runtime/shapes.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/data_movement/indexed/updater.h"
#include "ops/one_thread.h"
#include "qef/shape_rules_indexed.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace velt {
namespace {

using QEF::shape;
namespace shape_rules = QEF::shape_rules;

bool is_index_type(VELTDataType type) {
  static constexpr VELTDataType types[] = {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                           VELTDataTypeUInt16};
  return std::ranges::count(types, type) != 0;
}

constexpr invalid_index_policy decode_index_policy(uint32_t code) {
  constexpr invalid_index_policy policies[] = {invalid_index_policy::wrap_or_use_first, invalid_index_policy::reject,
                                               invalid_index_policy::use_first};
  return policies[code];
}

// Returns the shape of the indices of a gather or scatter, as a view without data. The indices are the second input, or
// constants that are stored after the operation's parameters.
//
// A list may be accessed with a single index whose tensor has any rank. In this case, `scalar_indices` tells what the
// index selects: one element of the list, or a list with one element.
template <class Params> view make_indices_view(const OpCall& call, const Params& params) {
  view indices;
  indices.size[0] = params.inline_index_count();
  indices.stride[0] = 1;
  indices.data_type = VELTDataTypeInt32;
  if (!params.has_inline_indices()) {
    indices = make_tensor_shape_view(call.context, call.input(1));
    if (params.list_form != 1 || element_count(indices) != 1) return indices;
    indices.size[0] = 1;
  }
  indices.rank = params.scalar_indices == 1 ? 0 : 1;
  return indices;
}
template <class Params> shape infer_index_shape(const ShapeCall& call, const Params& params) {
  const shape result = params.has_inline_indices() ? shape{params.inline_index_count()} : input_sizes(call, 1);
  const int64_t count = shape_rules::count_elements(result.sizes());
  if (!params.has_inline_indices() && (params.list_form != 1 || count != 1)) return result;
  return params.scalar_indices == 1 ? shape{} : shape{count};
}

std::optional<access_plan> plan_access_of_form(index_form form, const indexed_tensors& tensors, int32_t axis,
                                               int32_t batch_dims) {
  // as unsigned numbers, negative values are larger than any rank, and the functions below reject them
  const auto axis_index = static_cast<size_t>(axis), batch_rank = static_cast<size_t>(batch_dims);
  return form == index_form::slices     ? plan_slice_access(tensors, axis_index, batch_rank)
         : form == index_form::elements ? plan_element_access(tensors, axis_index)
                                        : plan_tuple_access(tensors, batch_rank);
}

// Calls execute(operands) with the operands of a gather or scatter. `make_plan` plans how they are accessed, and this
// plan is cached until the shapes change. The two operand numbers count the outputs first, then the inputs. If the
// indexed tensor `has_variable_length`, its length may change without a new plan.
template <class Params, class MakePlan, class Function>
auto with_cached_operands(const OpCall& call, const Params& params, size_t indexed_operand_number,
                          size_t gathered_operand_number, bool has_variable_length, MakePlan&& make_plan,
                          Function&& execute) {
  const auto make_operands = [&](indexed_operands& operands) {
    const auto make_shape_view = [&](size_t i) {
      return make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, i));
    };
    operands = {make_shape_view(indexed_operand_number),
                make_indices_view(call, params),
                make_shape_view(gathered_operand_number),
                {}};
    if (is_index_type(operands.indices.data_type)) operands.plan = make_plan(operands.tensors());
    return true;
  };
  const std::array resizable_operands{indexed_operand_number, call.output_count()};
  const CachedPlan<indexed_operands> plan(call, make_operands,
                                          std::span(resizable_operands).first(has_variable_length ? 2 : 0));
  indexed_operands& operands = *plan;
  operands.indexed.data = call.data(indexed_operand_number),
  operands.gathered.data = call.data(gathered_operand_number);
  operands.indices.data = params.has_inline_indices() ? const_cast<int32_t*>(params.inline_indices())
                                                      : call.data(call.output_count() + 1);
  if (operands.plan && has_variable_length) {
    const int64_t length =
        get_tensor_sizes(call.context, get_op_tensor(call.context, call.op, indexed_operand_number))[0];
    operands.indexed.size[0] = operands.plan->selected_dimensions[0].size =
        static_cast<size_t>(std::max<int64_t>(length, 0));
  }
  return execute(operands);
}

// Repeats a gather or scatter with the plan that its previous execution has cached. In a loop of the graph, all
// iterations after the first only call this function.
template <index_side out_side> void repeat_cached_copy(void* plan, const void* const*, size_t threads) {
  const auto& operands = *static_cast<const indexed_operands*>(plan);
  copy_selected_slices(*operands.plan, operands.tensors(), operands.index_policy, out_side, threads);
}
bool can_reject_indices(invalid_index_policy index_policy) {
  return index_policy == invalid_index_policy::reject || index_policy == invalid_index_policy::wrap_or_reject;
}

int log_if_failed(const OpCall& call, int status, const char* out_of_range_message, const char* failure_message) {
  if (status == index_out_of_range) log_graph_message(call.context, information, out_of_range_message, &call.op);
  else if (status != 0) log_graph_message(call.context, error, failure_message, &call.op);
  return status;
}

bool has_data(const view& tensor) { return tensor.data || element_count(tensor) == 0; }
bool all_have_data(const indexed_operands& operands) {
  return has_data(operands.indexed) && has_data(operands.indices) && has_data(operands.gathered);
}

}  // namespace

// --- Gathers -------------------------------------------------------------------------------------------------------

template <class Function> static auto with_gather_operands(const OpCall& call, Function&& function) {
  const auto& params = op_params<velt_graph_gather_params>(call);
  const auto make_plan = [&](const indexed_tensors& tensors) {
    return plan_access_of_form(params.form(), tensors, params.axis, params.batch_rank());
  };
  const bool is_list_read = params.list_form == 1 && params.form() == index_form::slices && params.axis == 0;
  return with_cached_operands(call, params, call.output_count(), 0, is_list_read, make_plan,
                              [&](indexed_operands& operands) {
                                operands.index_policy = decode_index_policy(params.index_policy_code());
                                return function(operands);
                              });
}

indexed_operands load_gather_operands(const OpCall& call) {
  return with_gather_operands(call, [](const indexed_operands& operands) { return operands; });
}

int execute_gather_op(const OpCall& call) {
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  return with_gather_operands(call, [&](indexed_operands& operands) {
    if (!all_have_data(operands)) return -1;
    const bool single_thread = op_params<velt_graph_gather_params>(call).single_thread;
    const int status = operands.plan ? copy_selected_slices(*operands.plan, operands.tensors(), operands.index_policy,
                                                            gathered_side, single_thread)
                                     : -1;
    if (status == 0 && !can_reject_indices(operands.index_policy))
      call.cache_call(repeat_cached_copy<gathered_side>, {&operands}, single_thread);
    return log_if_failed(call, status, "Gather op failed with out of bound index", "Gather op failed");
  });
}

int deduce_gather_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_gather_params>(call);
  const shape in_shape = input_sizes(call), indices_shape = infer_index_shape(call, params);
  const int32_t batch_dims = params.batch_rank();
  shape result;
  const std::string error_text = params.form() == index_form::slices
                                     ? shape_rules::gather(in_shape, indices_shape, params.axis, batch_dims, result)
                                 : params.form() == index_form::elements
                                     ? shape_rules::gather_along_axis(in_shape, indices_shape, params.axis, result)
                                     : shape_rules::gather_nd(in_shape, indices_shape, batch_dims, result);
  return write_output_shape(call, error_text, result);
}

// --- Scatters ------------------------------------------------------------------------------------------------------

int execute_scatter_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_scatter_params>(call);
  if (params.list_form == 1) return execute_list_write(call);
  if (op_has_dynamic_outputs(call.context, call.op))
    propagate_dynamic_sizes(writable_context(call), call.input(), call.output());
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  const auto make_plan = [&](const indexed_tensors& tensors) {
    return plan_access_of_form(params.form(), tensors, params.axis, 0);
  };
  return with_cached_operands(
      call, params, 0, call.output_count() + 2, false, make_plan, [&](indexed_operands& operands) {
        if (!all_have_data(operands)) return -1;
        operands.index_policy = decode_index_policy(params.index_policy_code());
        const bool single_thread = is_single_threaded<velt_graph_scatter_params>(call);
        // A scatter only writes the selected elements. If input and output don't share memory, all other elements have
        // to be copied from the input first.
        const bool in_place =
            &call.output() == &call.input() || operands.indexed.data == call.data(call.output_count());
        const auto copy_input_to_output = [&] {
          const view &out = operands.indexed, in = make_tensor_view(call.context, call.input());
          const auto nest = has_data(in) ? plan_copy(out, in) : std::nullopt;
          return nest && run_copy(*nest, single_thread, out.data, out.data_type, in.data, in.data_type) == 0;
        };
        const int status =
            operands.plan && (in_place || copy_input_to_output())
                ? scatter(*operands.plan, operands.tensors(), operands.index_policy, params.mode(), single_thread)
                : -1;
        if (status == 0 && in_place && params.mode() == VELTScatterModeUpdate &&
            !can_reject_indices(operands.index_policy))
          call.cache_call(repeat_cached_copy<indexed_side>, {&operands}, single_thread);
        return log_if_failed(call, status, "Scatter op failed with out of bound index", "Scatter op failed");
      });
}

// --- Writes to lists -----------------------------------------------------------------------------------------------

namespace {

// Calls function(indices) with the indices at which a list is written. Returns -1 if the indices can't be read. A
// single index, which is the usual case, needs no allocation.
template <class Function>
int with_list_indices(const GraphInternal& context, const IR::SerializedOperationV3& op, Function&& function) {
  const auto& params = op_params<velt_graph_scatter_params>(context, op);
  size_t index_count = params.scalar_indices == 1 ? 1 : params.inline_index_count();
  const IR::SerializedTensor* index_tensor = nullptr;
  if (!params.has_inline_indices()) {
    index_tensor = &get_op_tensor(context, op, op.output_count + 1);
    const int64_t count = shape_rules::count_elements({get_tensor_sizes(context, *index_tensor), index_tensor->rank});
    if (count < 0 || (index_tensor->rank > 1 && count != 1)) return -1;
    index_count = static_cast<size_t>(count);
  }
  int64_t single_index;
  std::vector<int64_t> index_buffer(index_count > 1 ? index_count : 0);
  const std::span<int64_t> indices(index_count > 1 ? index_buffer.data() : &single_index, index_count);
  if (!index_tensor) std::copy_n(params.inline_indices(), index_count, indices.begin());
  else if (index_count > 0 && !read_ints(context, *index_tensor, indices)) return -1;
  return function(std::span<const int64_t>(indices));
}

// Sets the length of a list that an operation writes to: the list grows until it contains the largest index. Returns
// false if the declared shape of the output doesn't permit the new length.
bool set_list_output_sizes(GraphInternal& context, const IR::SerializedOperationV3& op,
                           std::span<const int64_t> indices) {
  const TensorShape list_shape = get_tensor_shape(context, get_op_tensor(context, op, op.output_count));
  int64_t length = list_shape.sizes[0];
  if (length >= 0)
    for (const int64_t index : indices) length = std::max(length, index + 1);
  SizeWriter sizes(context, get_op_tensor(context, op, 0));
  for (size_t k = 0; k < list_shape.rank; ++k) {
    const int64_t size = k == 0 ? length : list_shape.sizes[k];
    sizes.set_if_dynamic(k, size);
    if (size >= 0 && sizes[k] != size) return false;
  }
  return true;
}

// How an operation writes to a list, which is a tensor. An element of the list is a row of this tensor. Rows are
// contiguous.
struct list_write_plan {
  int64_t row_bytes;             // size of a row in bytes
  // Whether output and input share memory, as for a list that is changed in each iteration of a loop.
  bool is_in_place;
};

// Returns the size in bytes of an element of a list, which is a row of a tensor. Returns -1 if the rows aren't
// contiguous.
int64_t contiguous_row_bytes(const TensorShape& list_shape) {
  TensorShape row_shape = list_shape;
  --row_shape.rank, ++row_shape.sizes;
  if (row_shape.strides) ++row_shape.strides;
  const int64_t row_bytes = compute_byte_size(row_shape),
                element_size = static_cast<int64_t>(element_bytes(list_shape.data_type));
  return !list_shape.strides ||
                 (list_shape.strides[0] <= row_bytes && list_shape.strides[0] * element_size == row_bytes)
             ? row_bytes
             : -1;
}

bool plan_list_write(const OpCall& call, size_t written_rows, list_write_plan& plan) {
  const IR::SerializedTensor &input = call.input(), &output = call.output();
  const TensorShape list_shape = get_tensor_shape(call.context, input),
                    value = get_tensor_shape(call.context, call.input(call.input_count() - 1));
  if (list_shape.data_type != value.data_type || element_bytes(list_shape.data_type) == 0) return false;
  const int64_t value_bytes = compute_byte_size(value);
  plan = {contiguous_row_bytes(list_shape), have_same_address(call.context, output.id, input.id)};
  return plan.row_bytes >= 0 && plan.row_bytes == contiguous_row_bytes(get_tensor_shape(call.context, output)) &&
         value_bytes >= 0 &&
         (plan.row_bytes == 0 || value_bytes / plan.row_bytes >= static_cast<int64_t>(written_rows));
}

// Allocates memory for a list that grows from `old_length` to `new_length` rows, and copies the old rows to it. If
// output and input share memory, only enlarges this memory. Returns false if this fails.
bool allocate_and_copy_list(const OpCall& call, const list_write_plan& plan, int64_t old_length, int64_t new_length) {
  GraphInternal& context = writable_context(call);
  if (!plan.is_in_place) {
    if (op_has_dynamic_outputs(context, call.op) && ensure_capacity(context, call.output()) != 0) return false;
    void* const out = call.data(0);
    const void* const in = call.data(call.output_count());
    return out && in && (out == in || std::memmove(out, in, static_cast<size_t>(old_length * plan.row_bytes)));
  }
  if (new_length == old_length) return true;
  const IR::SerializedTensor& storage = get_storage_root(context, call.input().id);
  if (!op_has_dynamic_outputs(context, call.op) || storage.id.storage() != IR::Storage::workspace) return false;
  SizeWriter(context, storage).set_size(0, new_length);
  return ensure_capacity(context, storage, OldContent::keep) == 0;
}

// Writes the values of the last input to those rows of a list that the indices select. If the list becomes longer, all
// other new rows are set to 0.
int write_list_elements(const OpCall& call, std::span<const int64_t> indices) {
  const int64_t old_length = get_tensor_sizes(call.context, call.input())[0];
  if (op_has_dynamic_outputs(call.context, call.op) && !set_list_output_sizes(writable_context(call), call.op, indices))
    return -1;
  const std::array resizable_operands{size_t{0}, call.output_count()};
  const auto make_plan = [&](list_write_plan& new_plan) { return plan_list_write(call, indices.size(), new_plan); };
  const CachedPlan<list_write_plan> plan(call, make_plan, resizable_operands);
  if (!plan) return -1;
  const int64_t new_length = get_tensor_sizes(call.context, call.output())[0], row_bytes = plan->row_bytes;
  int64_t new_bytes;
  if (old_length < 0 || new_length < old_length || __builtin_mul_overflow(new_length, row_bytes, &new_bytes)) return -1;
  if (new_bytes == 0) return 0;
  if (!allocate_and_copy_list(call, *plan, old_length, new_length)) return -1;
  // A list that is changed in place and isn't a view owns its memory, which `allocate_and_copy_list` has enlarged. In
  // all other cases, the output has enough memory already.
  const bool owns_storage = plan->is_in_place && call.input().id.storage() == IR::Storage::workspace;
  auto* const out = static_cast<std::byte*>(call.data(owns_storage ? call.output_count() : 0));
  const auto* next_value = static_cast<const std::byte*>(call.data(call.output_count() + call.input_count() - 1));
  if (!out || !next_value) return -1;
  // Sets new rows of the list to 0. If there is only one index and the list becomes longer, this index selects the last
  // row. That row is written below, so it isn't cleared.
  const int64_t cleared_row_count = new_length - old_length - (new_length > old_length && indices.size() == 1);
  std::memset(out + old_length * row_bytes, 0, static_cast<size_t>(cleared_row_count * row_bytes));
  for (const int64_t index : indices) {
    const int64_t row = index < 0 ? index + new_length : index;
    if (row < 0 || row >= new_length) return index_out_of_range;
    std::memcpy(out + row * row_bytes, next_value, static_cast<size_t>(row_bytes));
    next_value += row_bytes;
  }
  return 0;
}

}  // namespace

int execute_list_write(const OpCall& call) {
  if (call.input().rank == 0 || call.input().rank != call.output().rank) return -1;
  const int status =
      with_list_indices(call.context, call.op, [&](auto indices) { return write_list_elements(call, indices); });
  return log_if_failed(call, status, "Scatter op failed with out of bound index", "Scatter op failed");
}

int deduce_scatter_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_scatter_params>(call);
  if (params.list_form != 1) return deduce_same_shape(call);
  if (call.input().rank == 0 || call.input().rank != call.output().rank) return -1;
  if (!params.has_inline_indices() &&
      (!call.are_input_values_known(1) || has_unknown_size(call.context, call.input(1))))
    return mark_sizes_unknown(call);
  return with_list_indices(call.context, call.op, [&](auto indices) {
    return set_list_output_sizes(call.context, call.op, indices)
               ? 0
               : call.fail(error, "the result has another shape than the model says");
  });
}

int execute_list_length_op(const OpCall& call) {
  const view length_view = make_tensor_view(call.context, call.output());
  if (!length_view.data || length_view.data_type != VELTDataTypeInt32 || element_count(length_view) == 0 ||
      call.input().rank == 0)
    return -1;
  *static_cast<int32_t*>(length_view.data) = static_cast<int32_t>(get_tensor_sizes(call.context, call.input())[0]);
  return 0;
}

}  // namespace velt
