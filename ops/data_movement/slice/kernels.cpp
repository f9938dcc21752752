// Executes slices, slice updates and gradients of slices, infers the shapes of their results, and checks their
// parameters in serialized graphs. Also has the entries of the graph runtime's kernel table for these operations.
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/slice/slice_bounds.h"
#include "qef/slice_rules.h"

#include <algorithm>
#include <cstring>

namespace velt {

// --- Checks of parameters -------------------------------------------------------------------------------------------

// Whether a slice operation has all inputs that it needs: `data_input_count` tensors, and a list of bounds for each
// element of `constant_flags` that is 0. All other lists are constants in the operation's parameters.
static bool has_required_inputs(const Operands& operands, size_t data_input_count,
                                std::initializer_list<uint8_t> constant_flags) {
  const auto bounds_input_count =
      static_cast<size_t>(std::count(constant_flags.begin(), constant_flags.end(), uint8_t{0}));
  return operands.input_count() >= data_input_count + bounds_input_count;
}
static bool has_required_inputs(const Operands& operands, size_t data_input_count,
                                const velt_graph_slice_by_index_params& params) {
  return has_required_inputs(operands, data_input_count,
                             {params.begin_is_constant, params.end_is_constant, params.stride_is_constant,
                              params.begin_mask_is_constant, params.end_mask_is_constant});
}

static bool is_valid_operation(const velt_graph_slice_by_index_params& params, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC;
  const size_t data_input_count = is_gradient ? 2 : 1;
  if (!has_required_inputs(operands, data_input_count, params)) return false;
  const bool is_part_of_split = params.split_axis >= 0;
  if (!is_part_of_split) return true;
  return params.split_count > 0 && params.split_index >= 0 && params.split_index < params.split_count;
}

static bool is_valid_operation(const velt_graph_slice_update_dynamic_params& params, const Operands& operands) {
  constexpr size_t data_input_count = 2;
  return has_required_inputs(operands, data_input_count, params.bounds) && params.bounds.split_axis < 0;
}

// Only verifies the rank and the strides of a slice. Its bounds are checked when the operation is executed.
static bool is_valid_operation(const velt_graph_slice_expr_params& params, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return rank <= max_rank && std::all_of(params.stride, params.stride + rank, [](int64_t step) { return step >= 1; });
}

static bool is_valid_operation(const velt_graph_slice_by_size_params& params, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC;
  const size_t data_input_count = is_gradient ? 2 : 1;
  return has_required_inputs(operands, data_input_count, {params.begin_is_constant, params.size_is_constant});
}

namespace {

// --- Slices --------------------------------------------------------------------------------------------------------

// The number of the first input that supplies bounds. Updates and gradients have a second data input before it.
constexpr size_t first_bounds_input = 1, first_bounds_input_of_update = 2;

std::span<const int64_t> get_current_sizes(const GraphView& context, const IR::SerializedTensor& tensor) {
  return {get_tensor_sizes(context, tensor), tensor.rank};
}

// Logs an error and returns false if the slice `in` has other sizes than the output.
bool has_expected_sizes(const OpCall& call, const view& out, const view& in) {
  for (size_t k = 0; k < std::min(out.rank, in.rank); ++k) {
    if (out.size[k] == in.size[k]) continue;
    call.fail(error, "Slice: output.shape[%zu] = %zu, where it was expected to be %zu", k, out.size[k], in.size[k]);
    return false;
  }
  return true;
}

// Copies a slice of the input to the output. The bounds of the slice are constants in the parameters, or values of
// further inputs. Only in the first case, the plan of the copy is cached until the shapes change. Returns the error
// code of invalid bounds, or the result of the copy.
template <class Params> int execute_slice(const OpCall& call) {
  const auto& params = op_params<Params>(call);
  int bounds_status = 0;
  const auto plan_slice_copy = [&](const view& out, view& in) -> std::optional<input_copy> {
    slice_bounds bounds;
    bounds_status =
        resolve_bounds(call, params, get_current_sizes(call.context, call.input()), first_bounds_input, bounds);
    if (bounds_status != 0) return std::nullopt;
    const ptrdiff_t offset = slice_view(in, bounds.as_span());
    return has_expected_sizes(call, out, in) ? plan_input_copy(out, in, offset) : std::nullopt;
  };
  const bool has_bounds_inputs = call.input_count() > first_bounds_input;
  const int copy_status = execute_input_copy(call, params.single_thread, plan_slice_copy, has_bounds_inputs);
  // Invalid bounds have their own error codes.
  return bounds_status != 0 ? bounds_status : copy_status;
}

// Makes `tensor` a view of a slice of `sliced_tensor`, by setting its strides and its offset. Returns 0 or -1.
int set_slice_layout(const ShapeCall& call, const IR::SerializedTensor& tensor,
                     const IR::SerializedTensor& sliced_tensor, const slice_bounds& bounds) {
  view layout = make_tensor_shape_view(call.context, sliced_tensor);
  const ptrdiff_t offset = slice_view(layout, bounds.as_span());
  return layout.rank == tensor.rank ? set_view_layout(call, tensor, layout, offset) : -1;
}

// The result of a shape function: `shapes_incomplete` if shapes or layouts depend on values that are only known when
// the operation is executed.
int get_shape_status(const slice_bounds& bounds) { return bounds.has_unknown_values ? shapes_incomplete : 0; }

// Computes the range that a slice selects in each dimension (`bounds`), and writes its shape to the output. Squeezed
// dimensions are removed from the shape. Returns 0 on success, and otherwise the result of the shape function.
template <class Params> int write_slice_shape(const ShapeCall& call, slice_bounds& bounds) {
  if (const int status = resolve_bounds(call, op_params<Params>(call), get_current_sizes(call.context, call.input()),
                                        first_bounds_input, bounds))
    return status;
  QEF::shape result;
  for (const axis_slice& slice : bounds.as_span())
    if (!slice.is_squeezed) result.add(slice.count);
  if (const int status = write_output_shape(call, no_error, result)) return status;
  // Bounds that aren't known yet don't restrict the slice, so the sizes above are maxima. But a smaller slice can make
  // other tensors larger. So shapes are also inferred for a slice without elements (see `AssumedSize`). Unknown sizes
  // are negative, and stay unknown.
  if (bounds.has_unknown_values && call.should_assume_empty()) {
    SizeWriter sizes = call.output_sizes();
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, std::min<int64_t>(sizes[k], 0));
  }
  return 0;
}

template <class Params> int deduce_slice_shape(const ShapeCall& call) {
  slice_bounds bounds;
  if (const int status = write_slice_shape<Params>(call, bounds)) return status;
  return get_shape_status(bounds);
}

// Infers the shape of a slice that isn't copied, but is a view of the input.
template <class Params> int deduce_slice_alias_shape(const ShapeCall& call) {
  slice_bounds bounds;
  if (const int status = write_slice_shape<Params>(call, bounds)) return status;
  const bool is_input_size_known = !has_unknown_size(call.context, call.input());
  if (is_input_size_known && set_slice_layout(call, call.output(), call.input(), bounds) != 0) return -1;
  return get_shape_status(bounds);
}

// --- Copies --------------------------------------------------------------------------------------------------------

// Copies input number `input_index` to the output, with the loop nest that `params` contains. The copy begins at
// element `out_offset` of the output.
int run_copy_from_params(const OpCall& call, size_t input_index, const velt_graph_copy_params& params,
                         int64_t out_offset = 0) {
  const input_copy plan = {
      .nest = make_copy_nest(params), .out_type = params.type, .in_type = params.type, .out_offset = out_offset};
  return run_input_copy(call, input_index, plan, params.single_thread);
}

int copy_view(const view& out, const view& in, const loop_nest<2>& nest, bool single_thread) {
  return run_copy(nest, thread_limit(single_thread), out.data, out.data_type, in.data, in.data_type);
}

view select_slice(view tensor, const slice_bounds& bounds) {
  const ptrdiff_t offset = slice_view(tensor, bounds.as_span());
  advance_data(tensor, offset);
  return tensor;
}

// --- Updates -------------------------------------------------------------------------------------------------------

// Copies the input to the output, unless they share memory, and then the second input, the update, to a slice of the
// output. The parameters contain the loop nests of both copies. The offset of the slice in the output is constant, or a
// third input supplies it. In this case, it must be checked here that the slice stays within the output.
int execute_slice_update_op(const OpCall& call) {
  constexpr size_t tensor_input = 0, update_input = 1, offset_input = 2;
  const auto& params = op_params<velt_graph_slice_update_params>(call);
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  // A state is a tensor that keeps its value between executions. Modified versions of a state have no memory of their
  // own, so `resolve_mutable_version` returns the state instead.
  const void* const out = get_tensor_data(call.context, resolve_mutable_version(call.context, call.output()));
  const void* const in = get_tensor_data(call.context, resolve_mutable_version(call.context, call.input()));
  if (!out || !in) return -1;
  // The record has no field for the offset of the slice, in elements. `dest_type` holds it, because the update isn't
  // converted and so has no second type.
  int64_t update_offset = params.update_copy.dest_type;
  if (call.input_count() > offset_input) {
    if (!read_ints(call.context, call.input(offset_input), {&update_offset, 1}) || update_offset < 0) return -1;
    if (!is_output_in_bounds(params.update_copy, static_cast<uint64_t>(update_offset),
                             static_cast<uint64_t>(out_bytes)))
      return -1;
  }
  if (out != in && run_copy_from_params(call, tensor_input, params.input_copy) != 0) return -1;
  return run_copy_from_params(call, update_input, params.update_copy, update_offset);
}

// Copies the input to the output, unless they share memory, and then overwrites a slice of the output with the second
// input. The bounds of the slice are constants in the parameters, or values of further inputs.
int execute_slice_update_dynamic_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_slice_update_dynamic_params>(call);
  const view update = make_tensor_view(call.context, call.input(1));
  if (update.data_type != out.data_type)
    return call.fail(error, "Slice update: update data type must match output data type.");
  if (in.data_type != out.data_type)
    return call.fail(error, "Slice update: input data type must match output data type.");

  // Plans both copies before anything is written, since the shapes may not match.
  const auto full_copy = plan_copy(out, in);
  slice_bounds bounds;
  if (const int status = resolve_bounds(call, params.bounds, get_current_sizes(call.context, call.input()),
                                        first_bounds_input_of_update, bounds))
    return status;
  const view out_slice = select_slice(out, bounds);
  const auto update_copy = plan_copy(out_slice, update);
  if (!full_copy || !update_copy)
    return call.fail(error, "Slice Update: the sizes of input, update and output don't fit each other");
  if (out.data != in.data && copy_view(out, in, *full_copy, params.single_thread) != 0) return -1;
  if (update_copy->run_count() == 0) return 0;
  return update.data ? copy_view(out_slice, update, *update_copy, params.single_thread) : -1;
}

using axis_indices = std::array<int64_t, max_rank>;

// A range of elements in memory.
struct memory_region { int64_t first_offset, length; };

// Returns the region of a packed tensor from the element at `begin` to the one before `end` in each dimension. Returns
// nullopt if an index is out of range.
std::optional<memory_region> find_region(const view& tensor, const axis_indices& begin, const axis_indices& end) {
  int64_t first_offset = 0, last_offset = 0;
  for (size_t k = 0; k < tensor.rank; ++k) {
    const auto size = static_cast<int64_t>(tensor.size[k]);
    if (begin[k] < 0 || begin[k] > size || end[k] < 0 || end[k] > size) return std::nullopt;
    first_offset += begin[k] * tensor.stride[k];
    last_offset += (end[k] - 1) * tensor.stride[k];
  }
  return memory_region{first_offset, std::max<int64_t>(last_offset - first_offset + 1, 0)};
}

// Copies `in` to `out`. Then overwrites a part of `out` with the operation's second input. In memory, this part is
// contiguous. Its first element is at position `begin`, and its last element is one before `end` in each dimension.
int overwrite_region(const OpCall& call, const view& out, const view& in, const axis_indices& begin,
                     const axis_indices& end) {
  constexpr bool single_thread = true;
  const view updates = make_tensor_view(call.context, call.input(1));
  const auto full_copy = plan_copy(out, in);
  if (!full_copy || !is_packed(out) || updates.data_type != out.data_type) return -1;
  const std::optional<memory_region> region = find_region(out, begin, end);
  if (!region) return -1;
  const auto length = static_cast<size_t>(region->length);
  const bool has_all_updates = updates.data && is_packed(updates) && length <= element_count(updates);
  if (length != 0 && !has_all_updates) return -1;

  if (out.data != in.data && copy_view(out, in, *full_copy, single_thread) != 0) return -1;
  view out_region = out;
  advance_data(out_region, region->first_offset);
  const copy_axis region_axis[] = {{.size = length, .out_stride = 1, .in_stride = 1}};
  return copy_view(out_region, updates, plan_copy(region_axis), single_thread);
}

// Copies a state, and overwrites a part of it with new values. The third and fourth input hold the begin and the end of
// this part in each dimension.
int execute_append_slice_op(const OpCall& call, const view& out, const view& in) {
  axis_indices begin{}, end{};
  if (!read_ints(call.context, call.input(2), std::span(begin).first(out.rank))) return -1;
  if (!read_ints(call.context, call.input(3), std::span(end).first(out.rank))) return -1;
  return overwrite_region(call, out, in, begin, end);
}

// Copies a state, and overwrites a part of it with new values. Each bound of this part is a constant, an element of an
// input, or a size of an input. Negative indices count from the end of the axis. An end beyond the axis is clamped. A
// begin beyond the axis is an error, which `overwrite_region` detects.
int execute_append_slice_korv_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_slice_expr_params>(call);
  const std::span<const int64_t> sizes = get_current_sizes(call.context, call.input());
  axis_indices begin{}, end{};
  for (size_t k = 0; k < sizes.size(); ++k) {
    std::optional<int64_t> first_index, end_index;
    if (evaluate_slice_begin(call, params, k, first_bounds_input_of_update, first_index) != 0) return -1;
    if (evaluate_slice_end(call, params, k, sizes[k], first_bounds_input_of_update, end_index) != 0) return -1;
    if (!first_index || !end_index) return -1;
    begin[k] = QEF::slice_rules::wrap_index(*first_index, sizes[k]);
    end[k] = std::min(QEF::slice_rules::wrap_index(*end_index, sizes[k]), sizes[k]);
  }
  return overwrite_region(call, out, in, begin, end);
}

// Makes the input "update" of a slice update a view of the slice that it replaces. The operation that computes "update"
// then writes to the output directly.
int deduce_slice_update_alias_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_slice_update_dynamic_params>(call);
  if (has_unknown_size(call.context, call.output())) return 0;
  slice_bounds bounds;
  if (const int status = resolve_bounds(call, params.bounds, get_current_sizes(call.context, call.output()),
                                        first_bounds_input_of_update, bounds))
    return status;
  if (set_slice_layout(call, call.input(1), call.output(), bounds) != 0) return -1;
  return get_shape_status(bounds);
}

// --- Gradients -----------------------------------------------------------------------------------------------------

void fill_with_zeros(const view& tensor) {
  const auto nest = plan_copy(tensor, tensor);
  for_each_run(*nest, all_runs(*nest), [&](const auto& run_offsets, size_t run_length) {
    std::memset(element_ptr(tensor, run_offsets[0]), 0, run_length * element_bytes(tensor.data_type));
  });
}

template <class Params> int execute_slice_gradient(const OpCall& call, const view& out, const view& dy) {
  const auto& params = op_params<Params>(call);
  slice_bounds bounds;
  if (const int status = resolve_bounds(call, params, get_current_sizes(call.context, call.output()),
                                        first_bounds_input_of_update, bounds))
    return status;
  const view out_slice = select_slice(out, bounds);
  const auto gradient_copy = plan_copy(out_slice, dy);
  if (!gradient_copy) return -1;
  fill_with_zeros(out);
  return copy_view(out_slice, dy, *gradient_copy, params.single_thread);
}

int execute_slice_grad_op(const OpCall& call, const view& out, const view&) {
  const auto& params = op_params<velt_graph_slice_grad_params>(call);
  constexpr size_t dy_input = 0;
  fill_with_zeros(out);
  return run_copy_from_params(call, dy_input, params.copy, static_cast<int64_t>(params.dest_offset));
}

int deduce_slice_grad_shape(const ShapeCall& call) {
  constexpr size_t x_input = 1;
  return write_output_shape(call, no_error, input_sizes(call, x_input));
}

// --- Kernel table entries --------------------------------------------------------------------------------------------

constexpr KernelInfo slice_update_kernel(KernelName name) {
  return in_place(kernel<velt_graph_slice_update_params>(name, {.min_inputs = 2}, execute_slice_update_op));
}

using index_params = velt_graph_slice_by_index_params;
using size_params = velt_graph_slice_by_size_params;
using expression_params = velt_graph_slice_expr_params;
constexpr auto execute_slice_by_index_dynamic_op = execute_slice<index_params>;
constexpr auto execute_slice_by_size_dynamic_op = execute_slice<size_params>;
constexpr auto execute_slice_expr_op = execute_slice<expression_params>;
constexpr auto execute_slice_by_index_grad_dynamic_op = execute_with_views<execute_slice_gradient<index_params>>;
constexpr auto execute_slice_by_size_grad_dynamic_op = execute_with_views<execute_slice_gradient<size_params>>;
constexpr auto deduce_slice_by_index_shape = deduce_slice_shape<index_params>;
constexpr auto deduce_slice_by_size_shape = deduce_slice_shape<size_params>;
constexpr auto deduce_slice_expr_shape = deduce_slice_shape<expression_params>;

constexpr KernelInfo kernel_table[] = {
    kernel<index_params>(named<KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC>, {.min_inputs = 1},
                         execute_slice_by_index_dynamic_op, deduce_slice_by_index_shape),
    alias_kernel<index_params>(named<KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC>, {.min_inputs = 1},
                               deduce_slice_alias_shape<index_params>),
    kernel<size_params>(named<KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC>, {.min_inputs = 1}, execute_slice_by_size_dynamic_op,
                        deduce_slice_by_size_shape),
    alias_kernel<size_params>(named<KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC>, {.min_inputs = 1},
                              deduce_slice_alias_shape<size_params>),
    kernel<expression_params>(named<KERNEL_COPY_SLICE_EXPR>, {.min_inputs = 1}, execute_slice_expr_op,
                              deduce_slice_expr_shape),
    kernel_without_params(named<KERNEL_COPY_APPEND_SLICE_KORV_V0>, {.min_inputs = 4},
                          execute_with_views<execute_append_slice_op>, deduce_same_shape),
    kernel<expression_params>(named<KERNEL_COPY_APPEND_SLICE_KORV_V1>, {.min_inputs = 2},
                              execute_with_views<execute_append_slice_korv_op>, deduce_same_shape),

    slice_update_kernel(named<KERNEL_COPY_SLICE_UPDATE>),
    slice_update_kernel(named<KERNEL_COPY_SLICE_UPDATE_VXA1>),
    slice_update_kernel(named<KERNEL_COPY_SLICE_UPDATE_VXA2>),
    slice_update_kernel(named<KERNEL_COPY_SLICE_UPDATE_VXA3>),
    slice_update_kernel(named<KERNEL_COPY_SLICE_UPDATE_SME2_0>),
    in_place(kernel<velt_graph_slice_update_dynamic_params>(named<KERNEL_COPY_SLICE_UPDATE_DYNAMIC>, {.min_inputs = 2},
                                                            execute_with_views<execute_slice_update_dynamic_op>,
                                                            deduce_same_shape)),
    alias_kernel<velt_graph_slice_update_dynamic_params, created_view::second_input_of_output>(
        named<KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC>, {.min_inputs = 2}, deduce_slice_update_alias_shape),

    kernel<velt_graph_slice_grad_params>(named<KERNEL_COPY_SLICE_GRAD>, {.min_inputs = 1},
                                         execute_with_views<execute_slice_grad_op>),
    kernel<index_params>(named<KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC>, {.min_inputs = 2},
                         execute_slice_by_index_grad_dynamic_op, deduce_slice_grad_shape),
    kernel<size_params>(named<KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC>, {.min_inputs = 2},
                        execute_slice_by_size_grad_dynamic_op, deduce_slice_grad_shape),
};

}  // namespace

extern const std::span<const KernelInfo> slice_kernels = kernel_table;

}  // namespace velt
