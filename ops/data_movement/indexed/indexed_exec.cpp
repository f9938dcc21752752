#include "ops/data_movement/indexed/indexed_exec.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/small_vector.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shape_routines.h"
#include "graph/runtime/shapes.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/updater.h"
#include "ops/one_thread.h"
#include "qef/shape_rules_indexed.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace velt {

invalid_index_policy decode_index_policy(uint32_t index_policy_code) {
  constexpr invalid_index_policy policies[] = {invalid_index_policy::wrap_or_use_first, invalid_index_policy::reject,
                                               invalid_index_policy::use_first};
  return policies[index_policy_code];
}

std::optional<access_plan> plan_access_of_form(index_form form, const indexed_tensors& tensors, int32_t axis,
                                               int32_t batch_dims) {
  // As unsigned numbers, negative values are larger than any rank, and the functions below reject them.
  const auto axis_index = static_cast<size_t>(axis);
  const auto batch_rank = static_cast<size_t>(batch_dims);
  switch (form) {
    case index_form::slices: return plan_slice_access(tensors, axis_index, batch_rank);
    case index_form::elements: return plan_element_access(tensors, axis_index);
    case index_form::tuples: break;
  }
  return plan_tuple_access(tensors, batch_rank);
}

// --- Operands ------------------------------------------------------------------------------------------------------

namespace {

using QEF::shape;
namespace shape_rules = QEF::shape_rules;

bool is_index_type(VELTDataType type) {
  static constexpr VELTDataType types[] = {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                           VELTDataTypeUInt16};
  return std::ranges::count(types, type) != 0;
}

// Returns the indices of a gather or scatter as a view without data. They are the second input, or constants that are
// stored after the operation's parameters.
//
// A list (`list_form` is 1) may be accessed with a single index whose tensor has any rank. In this case,
// `scalar_indices` tells what the index selects: one element of the list, or a list with one element.
template <class Params> view make_indices_view(const OpCall& call, const Params& params) {
  view indices;
  if (params.has_inline_indices()) {
    indices.data_type = VELTDataTypeInt32;
    indices.size[0] = params.inline_index_count();
    indices.stride[0] = 1;
  } else {
    indices = make_tensor_shape_view(call.context, call.input(1));
    const bool is_single_list_index = params.list_form == 1 && element_count(indices) == 1;
    if (!is_single_list_index) return indices;
    indices.size[0] = 1;
  }
  indices.rank = params.scalar_indices == 1 ? 0 : 1;
  return indices;
}
// Returns the shape of `make_indices_view` during shape inference.
template <class Params> shape infer_index_shape(const ShapeCall& call, const Params& params) {
  int64_t index_count = 1;
  if (params.has_inline_indices()) {
    index_count = params.inline_index_count();
  } else {
    const shape tensor_shape = input_sizes(call, 1);
    const bool is_single_list_index = params.list_form == 1 && shape_rules::count_elements(tensor_shape.sizes()) == 1;
    if (!is_single_list_index) return tensor_shape;
  }
  return params.scalar_indices == 1 ? shape{} : shape{index_count};
}

// Tells which operands a gather or scatter accesses. Operand numbers count the outputs first, then the inputs.
struct access_description {
  size_t indexed_operand, gathered_operand;
  int32_t batch_dims = 0;
  // Whether the first size of the indexed tensor may change without a new plan, as for a list.
  bool has_variable_length = false;
};

// The operands of a gather or scatter, and the plan to access them. The plan is cached until the shapes change.
class cached_operands {
 public:
  template <class Params>
  cached_operands(const OpCall& call, const Params& params, const access_description& access)
      : operands_(
            call,
            [&](indexed_operands& operands) {
              operands = plan_operands(call, params, access);
              return true;
            },
            std::span(&access.indexed_operand, access.has_variable_length ? 1 : 0)) {
    load_data_pointers(call, params, access);
    if (access.has_variable_length && operands_->plan) update_length(call, access.indexed_operand);
  }

  indexed_operands& operator*() const { return *operands_; }

 private:
  // Returns the operands of a gather or scatter without data pointers, and the plan that tells how to find the slices
  // that the indices select. There is no plan if the shapes don't match, or if the indices have an unsupported type.
  // `access` tells which operands are the tensor that is indexed and the one with the gathered slices.
  template <class Params>
  static indexed_operands plan_operands(const OpCall& call, const Params& params, const access_description& access) {
    const auto make_shape_view = [&](size_t operand) {
      return make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, operand));
    };
    indexed_operands operands = {
        .indexed = make_shape_view(access.indexed_operand),
        .indices = make_indices_view(call, params),
        .gathered = make_shape_view(access.gathered_operand),
        .plan = std::nullopt,
        .index_policy = decode_index_policy(params.index_policy_code())};
    if (is_index_type(operands.indices.data_type))
      operands.plan = plan_access_of_form(params.form(), operands.tensors(), params.axis, access.batch_dims);
    return operands;
  }

  template <class Params>
  void load_data_pointers(const OpCall& call, const Params& params, const access_description& access) {
    operands_->indexed.data = call.data(access.indexed_operand);
    operands_->gathered.data = call.data(access.gathered_operand);
    const size_t index_operand = call.output_count() + 1;
    operands_->indices.data =
        params.has_inline_indices() ? const_cast<int32_t*>(params.inline_indices()) : call.data(index_operand);
  }

  // Adapts the plan to the current length of the indexed tensor.
  void update_length(const OpCall& call, size_t indexed_operand) {
    const int64_t* const sizes =
        get_tensor_sizes(call.context, get_op_tensor(call.context, call.op, indexed_operand));
    operands_->indexed.size[0] = static_cast<size_t>(std::max<int64_t>(sizes[0], 0));
    operands_->plan->selected_dimensions[0].size = operands_->indexed.size[0];
  }

  CachedPlan<indexed_operands> operands_;
};

bool has_data(const view& tensor) { return tensor.data || element_count(tensor) == 0; }
bool all_have_data(const indexed_operands& operands) {
  return has_data(operands.indexed) && has_data(operands.indices) && has_data(operands.gathered);
}

// Repeats a gather or scatter with the plan that its previous execution has cached. In a loop of the graph, all
// iterations after the first only call this function.
template <index_side out_side> void repeat_cached_copy(void* plan, const void* const*, size_t threads) {
  const auto& operands = *static_cast<const indexed_operands*>(plan);
  copy_selected_slices(*operands.plan, operands.tensors(), operands.index_policy, out_side, threads);
}

int log_if_failed(const OpCall& call, int status, const char* out_of_range_message, const char* failure_message) {
  if (status == index_out_of_range) log_graph_message(call.context, information, out_of_range_message, &call.op);
  else if (status != 0) log_graph_message(call.context, error, failure_message, &call.op);
  return status;
}

}  // namespace

// --- Gathers -------------------------------------------------------------------------------------------------------

static cached_operands load_cached_gather_operands(const OpCall& call) {
  const auto& params = op_params<velt_graph_gather_params>(call);
  const bool is_list_read = params.list_form == 1 && params.form() == index_form::slices && params.axis == 0;
  return cached_operands(call, params,
                         {.indexed_operand = call.output_count(),
                          .gathered_operand = 0,
                          .batch_dims = params.batch_rank(),
                          .has_variable_length = is_list_read});
}

indexed_operands load_gather_operands(const OpCall& call) { return *load_cached_gather_operands(call); }

// Gathers the slices or elements that the indices select. The plan for the current shapes is cached. `index_policy`
// tells what happens to an index that is out of range. If no index can be rejected, and so the call can't fail, further
// iterations of a loop in the graph only call `repeat_cached_copy` (see `OpCall::cache_call`).
int execute_gather_op(const OpCall& call) {
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  const cached_operands cached = load_cached_gather_operands(call);
  indexed_operands& operands = *cached;
  if (!all_have_data(operands)) return -1;
  const size_t max_threads = thread_limit(op_params<velt_graph_gather_params>(call).single_thread);
  int status = -1;
  if (operands.plan)
    status = copy_selected_slices(*operands.plan, operands.tensors(), operands.index_policy, gathered_side,
                                  max_threads);
  // `operands` belongs to the plan cache of the graph, so it remains valid after this call.
  if (status == 0 && !can_reject_indices(operands.index_policy))
    call.cache_call(repeat_cached_copy<gathered_side>, {&operands}, max_threads);
  return log_if_failed(call, status, "Gather op failed with out of bound index", "Gather op failed");
}

std::string infer_gather_shape(index_form form, const QEF::shape& x, const QEF::shape& indices, int64_t axis,
                               int64_t batch_dims, QEF::shape& result) {
  switch (form) {
    case index_form::slices: return shape_rules::gather(x, indices, axis, batch_dims, result);
    case index_form::elements: return shape_rules::gather_along_axis(x, indices, axis, result);
    case index_form::tuples: break;
  }
  return shape_rules::gather_nd(x, indices, batch_dims, result);
}

int deduce_gather_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_gather_params>(call);
  shape result;
  const std::string error_text = infer_gather_shape(params.form(), input_sizes(call), infer_index_shape(call, params),
                                                    params.axis, params.batch_rank(), result);
  return write_output_shape(call, error_text, result);
}

// --- Writes to lists -----------------------------------------------------------------------------------------------

namespace {

// Reads the indices at which a list is written. They are constants that are stored after the operation's parameters, or
// the second input. Returns false if they can't be read.
bool read_list_indices(const GraphInternal& context, const IR::SerializedOperationV3& op, size_list& indices) {
  const auto& params = op_params<velt_graph_scatter_params>(context, op);
  if (params.has_inline_indices()) {
    const bool has_scalar_index = params.scalar_indices == 1;      // there is a single index, which isn't in a vector
    const size_t count = has_scalar_index ? 1 : params.inline_index_count();
    indices.assign(params.inline_indices(), params.inline_indices() + count);
    return true;
  }
  const size_t index_operand = op.output_count + 1;
  const IR::SerializedTensor& index_tensor = get_op_tensor(context, op, index_operand);
  const int64_t count = shape_rules::count_elements({get_tensor_sizes(context, index_tensor), index_tensor.rank});
  // Only a single index may have a tensor with several dimensions. A `size_list` has at most UINT32_MAX elements.
  if (count < 0 || count > UINT32_MAX || (index_tensor.rank > 1 && count != 1)) return false;
  indices.resize(static_cast<size_t>(count));
  return count == 0 || read_ints(context, index_tensor, indices);
}

// Sets the length of a list that an operation writes to: the list grows until it contains the largest index. Returns
// false if the declared shape of the output doesn't permit the new length.
bool set_list_output_sizes(GraphInternal& context, const IR::SerializedOperationV3& op, const size_list& indices) {
  const size_t output_operand = 0, list_operand = op.output_count;
  const TensorShape list_shape = get_tensor_shape(context, get_op_tensor(context, op, list_operand));
  int64_t length = list_shape.sizes[0];
  const bool is_length_known = length >= 0;
  if (is_length_known)
    for (const int64_t index : indices) length = std::max(length, index + 1);
  SizeWriter sizes(context, get_op_tensor(context, op, output_operand));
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
  --row_shape.rank;
  ++row_shape.sizes;
  if (!list_shape.strides) return compute_byte_size(row_shape);
  ++row_shape.strides;
  const int64_t row_bytes = compute_byte_size(row_shape);
  const int64_t row_stride = list_shape.strides[0];
  if (row_stride > row_bytes) return -1;         // the product below could overflow
  return row_stride * static_cast<int64_t>(element_bytes(list_shape.data_type)) == row_bytes ? row_bytes : -1;
}

// Returns false if the types or sizes of the operands don't match, or if rows aren't contiguous.
bool plan_list_write(const OpCall& call, size_t written_rows, list_write_plan& plan) {
  const TensorShape in_shape = get_tensor_shape(call.context, call.input());
  const TensorShape out_shape = get_tensor_shape(call.context, call.output());
  const TensorShape values_shape = get_tensor_shape(call.context, call.input(call.input_count() - 1));
  if (in_shape.data_type != values_shape.data_type || element_bytes(in_shape.data_type) == 0) return false;
  plan = {.row_bytes = contiguous_row_bytes(in_shape),
          .is_in_place = have_same_address(call.context, call.output().id, call.input().id)};
  if (plan.row_bytes < 0 || plan.row_bytes != contiguous_row_bytes(out_shape)) return false;
  const int64_t value_bytes = compute_byte_size(values_shape);
  if (value_bytes < 0) return false;
  return plan.row_bytes == 0 || value_bytes / plan.row_bytes >= static_cast<int64_t>(written_rows);
}

// Allocates memory for the output if necessary, and copies the first `bytes` bytes of the list to it. Returns false if
// this fails.
bool copy_list(const OpCall& call, int64_t bytes) {
  GraphInternal& context = writable_context(call);
  if (op_has_dynamic_outputs(context, call.op) && ensure_capacity(context, call.output()) != 0) return false;
  void* const out = call.data(0);
  const void* const in = call.data(call.output_count());
  if (!out || !in) return false;
  if (out != in) std::memmove(out, in, static_cast<size_t>(bytes));
  return true;
}

// Enlarges the memory of a list that is changed in place, and keeps its content. Returns false if this fails.
bool enlarge_list(const OpCall& call, int64_t new_length) {
  GraphInternal& context = writable_context(call);
  const IR::SerializedTensor& storage = get_storage_root(context, call.input().id);
  if (!op_has_dynamic_outputs(context, call.op) || storage.id.storage() != IR::Storage::workspace) return false;
  SizeWriter(context, storage).set_size(0, new_length);
  return ensure_capacity(context, storage, OldContent::keep) == 0;
}

// Returns the memory of the output, which has room for `new_length` rows and contains the old rows. A list is a tensor,
// and each of its elements is a row. Returns null if an allocation fails. If the list isn't changed in place, its old
// rows are copied to the output first. A tensor with the storage `workspace` owns its memory, and isn't a view, a
// constant or an argument.
std::byte* prepare_list_memory(const OpCall& call, const list_write_plan& plan, int64_t old_length,
                               int64_t new_length) {
  if (!plan.is_in_place) {
    if (!copy_list(call, old_length * plan.row_bytes)) return nullptr;
  } else if (new_length > old_length) {
    if (!enlarge_list(call, new_length)) return nullptr;
  }
  // In place, input and output begin at the same address, so it can be looked up for either of them. If the input owns
  // the memory, `enlarge_list` has enlarged it for the new rows. In all other cases, the output has enough memory
  // already.
  const bool owns_storage = plan.is_in_place && call.input().id.storage() == IR::Storage::workspace;
  const size_t output_operand = 0, input_operand = call.output_count();
  return static_cast<std::byte*>(call.data(owns_storage ? input_operand : output_operand));
}

// Copies successive rows of `values` to the rows of a list that the indices select. Returns `index_out_of_range` after
// the first invalid index, and otherwise 0.
int write_rows(std::byte* list, int64_t length, int64_t row_bytes, const size_list& indices, const std::byte* values) {
  for (const int64_t index : indices) {
    const int64_t row = index < 0 ? index + length : index;
    if (row < 0 || row >= length) return index_out_of_range;
    std::memcpy(list + row * row_bytes, values, static_cast<size_t>(row_bytes));
    values += row_bytes;
  }
  return 0;
}

// Writes the values of the last input to those elements of a list that the indices select. A list is a tensor, and each
// of its elements is a row. If the list becomes longer, all other new rows are set to 0.
int write_list_elements(const OpCall& call, const size_list& indices) {
  // Read before the output gets its new length, since input and output may share memory and sizes.
  const int64_t old_length = get_tensor_sizes(call.context, call.input())[0];
  if (op_has_dynamic_outputs(call.context, call.op) && !set_list_output_sizes(writable_context(call), call.op, indices))
    return -1;
  // The plan doesn't depend on the lengths of the lists, which are the first sizes of output and input.
  const std::array resizable_operands{size_t{0}, call.output_count()};
  const auto make_plan = [&](list_write_plan& new_plan) { return plan_list_write(call, indices.size(), new_plan); };
  const CachedPlan<list_write_plan> plan(call, make_plan, resizable_operands);
  if (!plan) return -1;
  const int64_t new_length = get_tensor_sizes(call.context, call.output())[0];
  const int64_t row_bytes = plan->row_bytes;
  const std::optional<int64_t> new_bytes = checked_mul(new_length, row_bytes);
  if (old_length < 0 || new_length < old_length || !new_bytes) return -1;
  if (*new_bytes == 0) return 0;

  std::byte* const list = prepare_list_memory(call, *plan, old_length, new_length);
  const size_t values_operand = call.output_count() + call.input_count() - 1;
  const auto* const values = static_cast<const std::byte*>(call.data(values_operand));
  if (!list || !values) return -1;
  int64_t cleared_row_count = new_length - old_length;
  // A single index that makes the list longer selects the last row. That row is written below, so it isn't cleared.
  if (cleared_row_count > 0 && indices.size() == 1) --cleared_row_count;
  std::memset(list + old_length * row_bytes, 0, static_cast<size_t>(cleared_row_count * row_bytes));
  return write_rows(list, new_length, row_bytes, indices, values);
}

int execute_list_write(const OpCall& call) {
  if (call.input().rank == 0 || call.input().rank != call.output().rank) return -1;
  size_list indices;
  const int status = read_list_indices(call.context, call.op, indices) ? write_list_elements(call, indices) : -1;
  return log_if_failed(call, status, "Scatter op failed with out of bound index", "Scatter op failed");
}

int deduce_list_write_shape(const ShapeCall& call) {
  if (call.input().rank == 0 || call.input().rank != call.output().rank) return -1;
  const bool has_constant_indices = op_params<velt_graph_scatter_params>(call).has_inline_indices();
  if (!has_constant_indices && (!call.are_input_values_known(1) || has_unknown_size(call.context, call.input(1))))
    return mark_sizes_unknown(call);
  size_list indices;
  if (!read_list_indices(call.context, call.op, indices)) return -1;
  if (!set_list_output_sizes(call.context, call.op, indices))
    return call.fail(error, "the result has another shape than the model says");
  return 0;
}

}  // namespace

int execute_list_length_op(const OpCall& call) {
  const view length_view = make_tensor_view(call.context, call.output());
  if (!length_view.data || length_view.data_type != VELTDataTypeInt32 || element_count(length_view) == 0 ||
      call.input().rank == 0)
    return -1;
  *static_cast<int32_t*>(length_view.data) = static_cast<int32_t>(get_tensor_sizes(call.context, call.input())[0]);
  return 0;
}

// --- Scatters ------------------------------------------------------------------------------------------------------

static bool copy_input_to_output(const OpCall& call, const view& out, bool single_thread) {
  const view in = make_tensor_view(call.context, call.input());
  if (!has_data(in)) return false;
  const std::optional<loop_nest<2>> nest = plan_copy(out, in);
  return nest && run_copy(*nest, thread_limit(single_thread), out.data, out.data_type, in.data, in.data_type) == 0;
}

std::string infer_scatter_shape(index_form form, const shape& x, const shape& indices, const shape& updates,
                                int64_t axis, shape& result) {
  switch (form) {
    case index_form::slices: return shape_rules::scatter(x, indices, updates, axis, result);
    case index_form::elements: return shape_rules::scatter_along_axis(x, indices, updates, axis, result);
    case index_form::tuples: break;
  }
  return shape_rules::scatter_nd(x, indices, updates, result);
}

// Logs an error if the updates don't have the shape that the indices require.
static void log_shape_mismatch(const OpCall& call, const indexed_operands& operands) {
  const auto& params = op_params<velt_graph_scatter_params>(call);
  shape result;
  const std::string error_text = infer_scatter_shape(params.form(), shape_of(operands.indexed),
                                                     shape_of(operands.indices), shape_of(operands.gathered),
                                                     params.axis, result);
  if (!error_text.empty()) log_graph_message(call.context, error, error_text.c_str(), &call.op);
}

// Copies the input to the output, unless they share memory, and then updates the slices or elements that the indices
// select. The third input has the updates. A scatter to a list has its own function, since the list may become longer.
//
// If the scatter only copies slices and can't fail, further iterations of a loop in the graph only call
// `repeat_cached_copy` (see `OpCall::cache_call`).
int execute_scatter_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_scatter_params>(call);
  const bool is_list_write = params.list_form == 1;
  if (is_list_write) return execute_list_write(call);
  if (op_has_dynamic_outputs(call.context, call.op))
    propagate_dynamic_sizes(writable_context(call), call.input(), call.output());
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  const size_t input_operand = call.output_count();
  const size_t updates_operand = input_operand + 2;
  const cached_operands cached(call, params, {.indexed_operand = 0, .gathered_operand = updates_operand});
  indexed_operands& operands = *cached;
  if (!all_have_data(operands)) return -1;
  if (!operands.plan) log_shape_mismatch(call, operands);

  const bool single_thread = is_single_threaded<velt_graph_scatter_params>(call);
  const size_t max_threads = thread_limit(single_thread);
  // A scatter only writes the selected elements. If input and output don't share memory, all other elements have to be
  // copied from the input first.
  const bool is_in_place = &call.output() == &call.input() || operands.indexed.data == call.data(input_operand);
  int status = -1;
  if (operands.plan && (is_in_place || copy_input_to_output(call, operands.indexed, single_thread)))
    status = scatter(*operands.plan, operands.tensors(), operands.index_policy, params.mode(), max_threads);
  const bool only_copies_slices = is_in_place && params.mode() == VELTScatterModeUpdate;
  if (status == 0 && only_copies_slices && !can_reject_indices(operands.index_policy))
    call.cache_call(repeat_cached_copy<indexed_side>, {&operands}, max_threads);
  return log_if_failed(call, status, "Scatter op failed with out of bound index", "Scatter op failed");
}

int deduce_scatter_shape(const ShapeCall& call) {
  const bool is_list_write = op_params<velt_graph_scatter_params>(call).list_form == 1;
  return is_list_write ? deduce_list_write_shape(call) : deduce_same_shape(call);
}

}  // namespace velt
