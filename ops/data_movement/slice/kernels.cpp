// Slices, taken from a tensor and replaced in one: what their records must say, executors and shapes.
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/slice/slice_bounds.h"
#include "qef/slice_rules.h"

#include <algorithm>
#include <cstring>

namespace velt {

// Whether there is an input for every list of bounds that is no constant.
static bool has_bounds(const Operands& operands, size_t fixed_inputs, std::initializer_list<uint8_t> constant) {
  const auto missing = static_cast<size_t>(std::count(constant.begin(), constant.end(), uint8_t{0}));
  return operands.input_count() >= fixed_inputs + missing;
}
static bool has_bounds(const Operands& operands, size_t fixed_inputs, const velt_graph_slice_by_index_params& record) {
  return has_bounds(operands, fixed_inputs,
                    {record.begin_is_constant, record.end_is_constant, record.stride_is_constant,
                     record.begin_mask_is_constant, record.end_mask_is_constant});
}

static bool verify(const velt_graph_slice_by_index_params& record, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC;
  return has_bounds(operands, is_gradient ? 2 : 1, record) &&
         (record.split_axis < 0 ||
          (record.split_count > 0 && record.split_index >= 0 && record.split_index < record.split_count));
}

static bool verify(const velt_graph_slice_update_dynamic_params& record, const Operands& operands) {
  return has_bounds(operands, 2, record.bounds) && record.bounds.split_axis < 0;
}

// Bounds are evaluated when they are needed.
static bool verify(const velt_graph_slice_expr_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return rank <= max_rank && std::all_of(record.stride, record.stride + rank, [](int64_t step) { return step >= 1; });
}

static bool verify(const velt_graph_slice_by_size_params& record, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC;
  return has_bounds(operands, is_gradient ? 2 : 1, {record.begin_is_constant, record.size_is_constant});
}

namespace {

std::span<const int64_t> current_sizes(const GraphView& context, const IR::SerializedTensor& tensor) {
  return {get_tensor_sizes(context, tensor), tensor.rank};
}

template <class Record> int take_slice(const OpCall& call) {
  const auto& record = op_params<Record>(call);
  int failure = -1;
  const auto plan = [&](const view& to, view& from) -> std::optional<input_copy> {
    slice_bounds bounds;
    failure = read_bounds(call, record, current_sizes(call.context, call.input()), 1, bounds);
    if (failure != 0) return std::nullopt;
    const ptrdiff_t first = cut(from, bounds.all());
    failure = -1;
    for (size_t k = 0; k < to.rank && k < from.rank; ++k)
      if (to.size[k] != from.size[k])
        return call.fail(error, "Slice: output.shape[%zu] = %zu, where it was expected to be %zu", k, to.size[k],
                         from.size[k]),
               std::nullopt;
    return plan_input(to, from, first);
  };
  const bool has_given_bounds = call.input_count() > 1;
  return copy_input(call, record.single_thread, plan, has_given_bounds) == 0 ? 0 : failure;
}

// The sizes of the output; where it is a view of the input, its place too.
template <class Record, bool alias = false> int deduce_slice_shape(const ShapeCall& call) {
  slice_bounds bounds;
  if (const int failure =
          read_bounds(call, op_params<Record>(call), current_sizes(call.context, call.input()), 1, bounds))
    return failure;
  QEF::shape result;
  for (const axis_slice& slice : bounds.all())
    if (!slice.squeezed) result.add(slice.count);
  if (const int failure = write_sizes(call, {}, result)) return failure;
  if (bounds.provisional && call.may_be_empty()) {
    OutputSizes sizes = call.sizes();            // those that the model states stay
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set(k, std::min<int64_t>(sizes[k], 0));
  }
  if (alias && !has_unknown_size(call.context, call.input())) {
    view seen = make_tensor_shape_view(call.context, call.input());
    const ptrdiff_t offset = cut(seen, bounds.all());
    if (place_view(call, call.output(), seen, offset) != 0) return -1;
  }
  return bounds.provisional ? 2 : 0;
}

// Copies an input to the place in the output that begins with element `first`.
int run_record(const OpCall& call, size_t input, const velt_graph_copy_params& record, int64_t first = 0) {
  return run_input(call, input, {copy_nest(record), record.type, record.type, first}, record.single_thread);
}

// --- Updates -------------------------------------------------------------------------------------------------------

int execute_slice_update_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_slice_update_params>(call);
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const void* const to = get_tensor_data(call.context, resolve_mutable_version(call.context, call.output()));
  const void* const from = get_tensor_data(call.context, resolve_mutable_version(call.context, call.input()));
  if (!to || !from) return -1;
  int64_t offset = record.update_copy.dest_type;
  if (call.input_count() > 2 &&
      (!read_ints(call.context, call.input(2), {&offset, 1}) || offset < 0 ||
       !fits_output(record.update_copy, static_cast<uint64_t>(offset), static_cast<uint64_t>(bytes))))
    return -1;
  if (to != from && run_record(call, 0, record.input_copy) != 0) return -1;
  return run_record(call, 1, record.update_copy, offset);
}

int execute_slice_update_dynamic_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_slice_update_dynamic_params>(call);
  const view update = make_tensor_view(call.context, call.input(1));
  if (update.data_type != to.data_type)
    return call.fail(error, "Slice update: update data type must match output data type.");
  if (from.data_type != to.data_type)
    return call.fail(error, "Slice update: input data type must match output data type.");

  // Everything is checked before anything is written.
  const auto whole = plan_copy(to, from);
  slice_bounds bounds;
  if (const int failure = read_bounds(call, record.bounds, current_sizes(call.context, call.input()), 2, bounds))
    return failure;
  view place = to;
  advance(place, cut(place, bounds.all()));
  const auto part = plan_copy(place, update);
  if (!whole || !part)
    return call.fail(error, "Slice Update: the sizes of input, update and output don't fit each other");
  if (to.data != from.data &&
      run_copy(*whole, record.single_thread, to.data, to.data_type, from.data, from.data_type) != 0)
    return -1;
  if (part->run_count() == 0) return 0;
  return update.data ? run_copy(*part, record.single_thread, place.data, place.data_type, update.data, update.data_type)
                     : -1;
}

using bounds_list = std::array<int64_t, max_rank>;

// From the first element of the region to the last one, whatever lies between them.
int append_slice(const OpCall& call, const view& to, const view& from, const bounds_list& begin,
                 const bounds_list& end) {
  const view updates = make_tensor_view(call.context, call.input(1));
  const auto whole = plan_copy(to, from);
  if (!whole || !is_packed(to) || updates.data_type != to.data_type) return -1;
  int64_t first = 0, last = 0;
  for (size_t k = 0; k < to.rank; ++k) {
    const auto size = static_cast<int64_t>(to.size[k]);
    if (begin[k] < 0 || begin[k] > size || end[k] < 0 || end[k] > size) return -1;
    first += begin[k] * to.stride[k];
    last += (end[k] - 1) * to.stride[k];
  }
  const int64_t count = std::max<int64_t>(last - first + 1, 0);
  if (count != 0 && (!updates.data || !is_packed(updates) || static_cast<size_t>(count) > element_count(updates)))
    return -1;
  if (to.data != from.data && run_copy(*whole, true, to.data, to.data_type, from.data, from.data_type) != 0) return -1;
  view part = to;
  advance(part, first);
  const axis run[] = {{static_cast<size_t>(count), 1, 1}};
  return run_copy(plan_copy(run), true, part.data, part.data_type, updates.data, updates.data_type);
}

// Between the bounds in two inputs.
int execute_append_slice_between_op(const OpCall& call, const view& to, const view& from) {
  bounds_list begin{}, end{};
  return read_ints(call.context, call.input(2), std::span(begin).first(to.rank)) &&
                 read_ints(call.context, call.input(3), std::span(end).first(to.rank))
             ? append_slice(call, to, from, begin, end)
             : -1;
}

// Between those of an expression, which count and end as the slices do that they come from.
int execute_append_slice_korv_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_slice_expr_params>(call);
  const std::span<const int64_t> sizes = current_sizes(call.context, call.input());
  bounds_list begin{}, end{};
  for (size_t k = 0; k < sizes.size(); ++k) {
    std::optional<int64_t> first, last;
    if (evaluate_slice_expr_bound(call, record.begin_kind[k], record.begin[k], "begin", k, 2, 0, first) != 0 ||
        evaluate_slice_expr_bound(call, record.end_kind[k], record.end[k], "end", k, 2, sizes[k], last) != 0 ||
        !first || !last)
      return -1;
    begin[k] = QEF::slice_rules::wrapped(*first, sizes[k]);
    end[k] = std::min(QEF::slice_rules::wrapped(*last, sizes[k]), sizes[k]);
  }
  return append_slice(call, to, from, begin, end);
}

// --- Gradients -----------------------------------------------------------------------------------------------------

void clear(const view& tensor) {
  const auto nest = plan_copy(tensor, tensor);
  for_each_run(*nest, all_runs(*nest), [&](const auto& offset, size_t run) {
    std::memset(element_ptr(tensor, offset[0]), 0, run * element_bytes(tensor.data_type));
  });
}

template <class Record> int place_gradient(const OpCall& call, const view& to, const view& dy) {
  const auto& record = op_params<Record>(call);
  slice_bounds bounds;
  if (const int failure = read_bounds(call, record, current_sizes(call.context, call.output()), 2, bounds))
    return failure;
  view part = to;
  advance(part, cut(part, bounds.all()));
  const auto nest = plan_copy(part, dy);
  if (!nest) return -1;
  clear(to);
  return run_copy(*nest, record.single_thread, part.data, part.data_type, dy.data, dy.data_type);
}

int execute_slice_grad_op(const OpCall& call, const view& to, const view&) {
  const auto& record = op_params<velt_graph_slice_grad_params>(call);
  clear(to);
  return run_record(call, 0, record.copy, static_cast<int64_t>(record.dest_offset));
}

int deduce_slice_grad_shape(const ShapeCall& call) { return write_sizes(call, {}, input_sizes(call, 1)); }

// Places the update in the output.
int deduce_slice_update_alias_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_slice_update_dynamic_params>(call);
  slice_bounds bounds;
  if (has_unknown_size(call.context, call.output())) return 0;
  if (const int failure = read_bounds(call, record.bounds, current_sizes(call.context, call.output()), 2, bounds))
    return failure;
  view seen = make_tensor_shape_view(call.context, call.output());
  const ptrdiff_t offset = cut(seen, bounds.all());
  if (seen.rank != call.input(1).rank || place_view(call, call.input(1), seen, offset) != 0) return -1;
  return bounds.provisional ? 2 : 0;
}

// --- Rows ----------------------------------------------------------------------------------------------------------

constexpr KernelRow slice_update_record(KernelName name) {
  return kernel<velt_graph_slice_update_params>(name, 1, 2, execute_slice_update_op);
}

using by_index = velt_graph_slice_by_index_params;
using by_size = velt_graph_slice_by_size_params;
using by_expression = velt_graph_slice_expr_params;
constexpr auto execute_slice_by_index_dynamic_op = take_slice<by_index>;
constexpr auto execute_slice_by_size_dynamic_op = take_slice<by_size>;
constexpr auto execute_slice_expr_op = take_slice<by_expression>;
constexpr auto execute_slice_by_index_grad_dynamic_op = with_views<place_gradient<by_index>>;
constexpr auto execute_slice_by_size_grad_dynamic_op = with_views<place_gradient<by_size>>;
constexpr auto deduce_slice_by_index_shape = deduce_slice_shape<by_index>;
constexpr auto deduce_slice_by_size_shape = deduce_slice_shape<by_size>;
constexpr auto deduce_slice_expr_shape = deduce_slice_shape<by_expression>;

constexpr KernelRow rows[] = {
    kernel<by_index>(named<KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC>, 1, 1, execute_slice_by_index_dynamic_op,
                     deduce_slice_by_index_shape),
    alias<by_index>(named<KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC>, 1, deduce_slice_shape<by_index, true>),
    kernel<by_size>(named<KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC>, 1, 1, execute_slice_by_size_dynamic_op,
                    deduce_slice_by_size_shape),
    alias<by_size>(named<KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC>, 1, deduce_slice_shape<by_size, true>),
    kernel<by_expression>(named<KERNEL_COPY_SLICE_EXPR>, 1, 1, execute_slice_expr_op, deduce_slice_expr_shape),
    kernel_without_params(named<KERNEL_COPY_APPEND_SLICE_KORV_V0>, 1, 4, with_views<execute_append_slice_between_op>,
                          deduce_same_shape),
    kernel<by_expression>(named<KERNEL_COPY_APPEND_SLICE_KORV_V1>, 1, 2, with_views<execute_append_slice_korv_op>,
                          deduce_same_shape),

    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_VXA1>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_VXA2>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_VXA3>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_SME2_0>),
    kernel<velt_graph_slice_update_dynamic_params>(named<KERNEL_COPY_SLICE_UPDATE_DYNAMIC>, 1, 2,
                                                   with_views<execute_slice_update_dynamic_op>, deduce_same_shape),
    alias<velt_graph_slice_update_dynamic_params, true>(named<KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC>, 2,
                                                        deduce_slice_update_alias_shape),

    kernel<velt_graph_slice_grad_params>(named<KERNEL_COPY_SLICE_GRAD>, 1, 1, with_views<execute_slice_grad_op>),
    kernel<by_index>(named<KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC>, 1, 2, execute_slice_by_index_grad_dynamic_op,
                     deduce_slice_grad_shape),
    kernel<by_size>(named<KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC>, 1, 2, execute_slice_by_size_grad_dynamic_op,
                    deduce_slice_grad_shape),
};

}  // namespace

extern const std::span<const KernelRow> slice_kernels = rows;

}  // namespace velt
