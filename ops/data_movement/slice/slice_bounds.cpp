#include "ops/data_movement/slice/slice_bounds.h"

#include "foundation/message.h"
#include "qef/slice_rules.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

namespace slice_rules = QEF::slice_rules;
using std::optional;

bool are_values_known(const OpCall&, size_t) { return true; }
bool are_values_known(const ShapeCall& call, size_t input) { return call.are_input_values_known(input); }

axis_slice make_slice_of_unknown_size(bool is_squeezed) {
  return {.count = is_squeezed ? 1 : -1, .is_squeezed = is_squeezed};
}

// --- Lists of bounds -----------------------------------------------------------------------------------------------

bool is_bound_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8 ||
         type == VELTDataTypeBoolean;
}

// A list with one bound for each dimension, or nullopt if the values of the input that supplies it aren't known yet.
using bound_list = optional<std::array<int64_t, max_rank>>;

// Reads the lists of bounds of a slice: begins, ends, strides and masks, one list after the other. A list is read from
// the operation's parameters if it is constant, and otherwise from the next input.
template <class Call> class bound_list_reader {
 public:
  bound_list_reader(const Call& call, size_t rank, size_t first_input)
      : call_(call), rank_(rank), next_input_(first_input) {}

  // Returns the next list: `constant_values` from the operation's parameters if `is_constant`, and otherwise the values
  // of the next input. Returns nullopt if these aren't known yet, as during shape inference. If they can't be read,
  // sets `has_failed`.
  bound_list read_list(bool is_constant, const auto* constant_values) {
    std::array<int64_t, max_rank> values{};
    if (is_constant) {
      std::copy_n(constant_values, rank_, values.begin());
      return values;
    }
    const size_t input = next_input_;
    ++next_input_;
    if (!are_values_known(call_, input)) {
      has_unknown_values = true;
      return std::nullopt;
    }
    if (!read_input(call_.input(input), std::span(values).first(rank_))) has_failed = true;
    return values;
  }

  bool has_unknown_values = false, has_failed = false;

 private:
  bool read_input(const IR::SerializedTensor& tensor, std::span<int64_t> values) const {
    if (!is_bound_type(get_tensor_data_type(call_.context, tensor)))
      return report_failure<false>("VELT: Invalid data type for tensor.");
    return values.empty() || read_ints(call_.context, tensor, values);
  }

  const Call& call_;
  size_t rank_, next_input_;
};

slice_rules::bound get_bound(const bound_list& list, size_t axis) {
  return list ? slice_rules::bound((*list)[axis]) : std::nullopt;
}
// Returns nullopt if the mask omits the bound. A mask whose values aren't known yet counts as set, so that the slice
// isn't smaller than the final one.
slice_rules::bound get_unmasked_bound(const bound_list& list, const bound_list& mask, size_t axis) {
  const bool is_omitted = get_bound(mask, axis).value_or(1) != 0;
  return is_omitted ? std::nullopt : get_bound(list, axis);
}

// --- Slices by begin and end ---------------------------------------------------------------------------------------

struct slice_lists { bound_list begins, ends, strides, begin_masks, end_masks; };

// Computes the range of an axis that a slice selects, if it is part `split_index` of `split_count` equal parts. Returns
// 0 on success. If the axis can't be split evenly, logs an error and returns another value.
template <class Call>
int select_split_part(const Call& call, const velt_graph_slice_by_index_params& params, int64_t size,
                      axis_slice& slice) {
  if (size % params.split_count != 0)
    return call.fail(error, "Split: axis_size=%lld not divisible by num_split %d", size, params.split_count);
  const int64_t split_size = size / params.split_count;
  slice = {.first = split_size * params.split_index, .count = split_size};
  return 0;
}

// Returns the range of elements between two bounds. Returns nullopt if a bound is invalid, or if the end is before the
// begin. The latter is an error, not an empty slice.
optional<axis_slice> select_range(int64_t size, slice_rules::bound begin, slice_rules::bound end, int64_t step) {
  const auto selection = slice_rules::select_by_index(size, begin, end, step);
  if (!selection) return std::nullopt;
  if (selection->count == 0 && begin && end) {
    const bool is_end_before_begin = slice_rules::select_by_index(size, end, begin, step)->count != 0;
    if (is_end_before_begin) return std::nullopt;
  }
  return axis_slice{.first = selection->first, .count = selection->count, .step = selection->step};
}
optional<axis_slice> select_single_index(int64_t size, slice_rules::bound index) {
  const auto selection = slice_rules::select_single(size, index.value_or(0));
  if (!selection) return std::nullopt;
  return axis_slice{.first = selection->first, .is_squeezed = true};
}

// Computes the elements that the bounds select in dimension `axis`, which has `size` elements. A negative size isn't
// known yet. `lists` has the bounds of all dimensions. A bound whose mask is set is omitted, so the slice begins or
// ends with the dimension. A squeezed dimension has a single selected element, and is removed from the output. Returns
// 0, or logs an error and returns another value.
//
// The operator `split` becomes a slice for each of its results. Such a slice has no bounds for `split_axis`, but
// selects one of several equal parts.
template <class Call>
int resolve_axis(const Call& call, const velt_graph_slice_by_index_params& params, const slice_lists& lists,
                 size_t axis, int64_t size, axis_slice& slice) {
  const bool is_squeezed = params.squeeze_mask[axis] != 0;
  if (size < 0) {
    slice = make_slice_of_unknown_size(is_squeezed);
    return 0;
  }
  if (static_cast<int64_t>(axis) == params.split_axis) return select_split_part(call, params, size, slice);
  const int64_t step = get_bound(lists.strides, axis).value_or(1);
  if (step < 0 && !params.stride_is_constant)
    return call.fail(unsupported, "Negative strides that are only discoverable at execution time not supported.");
  const slice_rules::bound begin = get_unmasked_bound(lists.begins, lists.begin_masks, axis);
  const slice_rules::bound end = get_unmasked_bound(lists.ends, lists.end_masks, axis);
  const optional<axis_slice> selection =
      is_squeezed ? select_single_index(size, begin) : select_range(size, begin, end, step);
  if (!selection) return call.fail(error, "VELT slice_by_index: Error in shape deduction.");
  slice = *selection;
  return 0;
}

// Computes the elements that the bounds select in each dimension, and stores them in `result`. `sizes` is the shape of
// the sliced tensor. Each list of bounds is constant, or comes from an input. The first of these inputs has the number
// `first_bounds_input`. Returns 0, or another value after an error.
template <class Call>
int resolve_axis_slices(const Call& call, const velt_graph_slice_by_index_params& params,
                        std::span<const int64_t> sizes, size_t first_bounds_input, slice_bounds& result) {
  bound_list_reader reader(call, sizes.size(), first_bounds_input);
  // The lists are read in this order, which is that of the inputs.
  const slice_lists lists = {
      .begins = reader.read_list(params.begin_is_constant, params.begin),
      .ends = reader.read_list(params.end_is_constant, params.end),
      .strides = reader.read_list(params.stride_is_constant, params.stride),
      .begin_masks = reader.read_list(params.begin_mask_is_constant, params.begin_mask),
      .end_masks = reader.read_list(params.end_mask_is_constant, params.end_mask)};
  if (reader.has_failed) return -1;
  result.has_unknown_values = reader.has_unknown_values;
  for (size_t k = 0; k < sizes.size(); ++k)
    if (resolve_axis(call, params, lists, k, sizes[k], result.axes[k]) != 0) return -1;
  return 0;
}

// --- Slices by begin and size --------------------------------------------------------------------------------------

int report_out_of_range(const OpCall& call, size_t axis, int64_t begin, int64_t count, int64_t size) {
  const int64_t first = slice_rules::wrap_index(begin, size);
  const int64_t end = count == -1 ? size : first + count;
  call.fail(error, "slice index out of range: begin[%zu]=%lld end[%zu]=%lld, but shape[%zu] = %lld\n", axis, first,
            axis, end, axis, size);
  return index_out_of_range;
}
int report_out_of_range(const ShapeCall& call, size_t axis, int64_t begin, int64_t count, int64_t size) {
  const int64_t max_count = size - slice_rules::wrap_index(begin, size);
  return call.fail(error, "VELT slice_by_size: size[%zu]=%lld not in range [1, %lld]", axis, count, max_count);
}

// Computes the elements that the bounds select in each dimension. Bounds that aren't known yet select all elements. A
// requested count of -1 selects all remaining elements, and a count of 0 is an error. In the result, a count of -1
// means that the size of the dimension isn't known yet.
template <class Call>
int resolve_axis_slices(const Call& call, const velt_graph_slice_by_size_params& params, std::span<const int64_t> sizes,
                        size_t first_bounds_input, slice_bounds& result) {
  bound_list_reader reader(call, sizes.size(), first_bounds_input);
  const bound_list begins = reader.read_list(params.begin_is_constant, params.begin);
  const bound_list counts = reader.read_list(params.size_is_constant, params.size);
  if (reader.has_failed) return -1;
  result.has_unknown_values = reader.has_unknown_values;
  for (size_t k = 0; k < sizes.size(); ++k) {
    constexpr int64_t unknown_count = -1, all_remaining = -1;
    if (sizes[k] < 0) {
      result.axes[k] = {.count = unknown_count};
      continue;
    }
    const int64_t first = get_bound(begins, k).value_or(0);
    const int64_t count = get_bound(counts, k).value_or(all_remaining);
    const auto selection = slice_rules::select_by_size(sizes[k], first, count);
    if (!selection || count == 0) return report_out_of_range(call, k, first, count, sizes[k]);
    result.axes[k] = {.first = selection->first, .count = selection->count};
  }
  return 0;
}

// --- Slices whose bounds come from several tensors -----------------------------------------------------------------

// Returns the kind of a bound in the parameters of an operation. It is in the upper 8 bits, and the lower ones have the
// number of an input.
slice_bound_kind decode_bound_kind(uint16_t encoded_kind) { return static_cast<slice_bound_kind>(encoded_kind >> 8); }

// A bound in the parameters of an operation.
struct stored_bound {
  const char* list_name;                         // "begin" or "end", for messages
  size_t axis;
  uint16_t encoded_kind;
  int64_t value;

  slice_bound_kind kind() const { return decode_bound_kind(encoded_kind); }
  size_t input_index() const { return encoded_kind & 0xff; }  // relative to the first input that supplies bounds
};

template <class Call> int report_invalid_bound(const Call& call, const stored_bound& bound, const char* error_text) {
  return call.fail(error, "VELT SLICE_EXPR: %s for slice_expr.%s[%zu] = %lld\n", error_text, bound.list_name,
                   bound.axis, bound.value);
}

// Sets `value` to a size of an input, or to nullopt if the size isn't known yet.
template <class Call>
int evaluate_size_of_input(const Call& call, const stored_bound& bound, size_t input, optional<int64_t>& value) {
  const IR::SerializedTensor& tensor = call.input(input);
  if (bound.value < 0 || bound.value >= int64_t{tensor.rank})
    return report_invalid_bound(call, bound, "bound tensor shape dimn out of bounds");
  const int64_t size = get_tensor_sizes(call.context, tensor)[bound.value];
  value = size < 0 ? std::nullopt : optional(size);
  return 0;
}

// Sets `value` to element number `bound.value` of an input, which is a scalar or a vector. During shape inference, the
// element may not be known yet. Then sets `value` to nullopt. Returns 0, or logs an error and returns another value.
template <class Call>
int evaluate_input_element(const Call& call, const stored_bound& bound, size_t input, optional<int64_t>& value) {
  const IR::SerializedTensor& tensor = call.input(input);
  if (tensor.rank > 1) return report_invalid_bound(call, bound, "bound tensor is not rank 1");
  value = std::nullopt;
  if (!are_values_known(call, input) || has_unknown_size(call.context, tensor)) return 0;
  const int64_t length = tensor.rank == 0 ? 1 : get_tensor_sizes(call.context, tensor)[0];
  if (bound.value < 0 || bound.value >= length)
    return report_invalid_bound(call, bound, "bound tensor index is out of range");
  const view elements = make_tensor_view(call.context, tensor);
  if (elements.data_type != VELTDataTypeInt32) return call.fail(unsupported, "Unsupported data type");
  if (!elements.data) return -1;
  const ptrdiff_t stride = tensor.rank == 0 ? 0 : elements.stride[0];
  value = static_cast<const int32_t*>(elements.data)[bound.value * stride];
  return 0;
}

// Sets `value` to a bound: to a constant, to `default_value` if the bound is omitted, or to a value that an input
// supplies. It is nullopt if this value isn't known yet. Returns 0, or logs an error and returns another value.
template <class Call>
int evaluate_bound(const Call& call, const stored_bound& bound, size_t first_bounds_input, int64_t default_value,
                   optional<int64_t>& value) {
  switch (bound.kind()) {
    case slice_bound_kind::constant: value = bound.value; return 0;
    case slice_bound_kind::omitted: value = default_value; return 0;
    case slice_bound_kind::input_element:
    case slice_bound_kind::input_size: break;
    default:
      return call.fail(error, "VELT SLICE_EXPR: Unexpected kind for slice_expr.%s[%zu] = 0x%x\n", bound.list_name,
                       bound.axis, bound.encoded_kind);
  }
  const size_t input = first_bounds_input + bound.input_index();
  if (input >= call.op.input_count) return report_invalid_bound(call, bound, "bound tensor out of bounds");
  return bound.kind() == slice_bound_kind::input_size ? evaluate_size_of_input(call, bound, input, value)
                                                      : evaluate_input_element(call, bound, input, value);
}

}  // namespace

template <class Call>
int evaluate_slice_begin(const Call& call, const velt_graph_slice_expr_params& params, size_t axis,
                         size_t first_bounds_input, optional<int64_t>& value) {
  const stored_bound bound = {
      .list_name = "begin", .axis = axis, .encoded_kind = params.begin_kind[axis], .value = params.begin[axis]};
  constexpr int64_t default_value = 0;
  return evaluate_bound(call, bound, first_bounds_input, default_value, value);
}
template <class Call>
int evaluate_slice_end(const Call& call, const velt_graph_slice_expr_params& params, size_t axis, int64_t axis_size,
                       size_t first_bounds_input, optional<int64_t>& value) {
  const stored_bound bound = {
      .list_name = "end", .axis = axis, .encoded_kind = params.end_kind[axis], .value = params.end[axis]};
  return evaluate_bound(call, bound, first_bounds_input, axis_size, value);
}

namespace {

// Computes the elements that the bounds select in dimension `axis`, and stores them in `result`. Each bound is a
// constant or a value of an input, and negative indices count from the end. An end of the kind `squeeze` selects the
// single element at the begin, and removes the dimension from the output. `size` is negative if it isn't known yet.
// Returns 0, or logs an error and returns another value.
template <class Call>
int resolve_axis(const Call& call, const velt_graph_slice_expr_params& params, size_t axis, int64_t size,
                 size_t first_bounds_input, slice_bounds& result) {
  const bool is_squeezed = decode_bound_kind(params.end_kind[axis]) == slice_bound_kind::squeeze;
  optional<int64_t> begin, end = size;
  if (evaluate_slice_begin(call, params, axis, first_bounds_input, begin) != 0) return -1;
  if (!is_squeezed && evaluate_slice_end(call, params, axis, size, first_bounds_input, end) != 0) return -1;
  axis_slice& slice = result.axes[axis];
  if (size < 0) {
    slice = make_slice_of_unknown_size(is_squeezed);
    return 0;
  }
  if (!begin || !end) {
    // Selects all elements until the bounds are known.
    result.has_unknown_values = true;
    begin = 0;
    end = size;
  }
  const int64_t first_index = slice_rules::wrap_index(*begin, size);
  const int64_t end_index = std::min(slice_rules::wrap_index(*end, size), size);
  // A selection without elements is only valid if the axis has none, and otherwise an error.
  const bool selects_empty_axis = size == 0 && first_index == 0 && end_index == 0 && !is_squeezed;
  if (selects_empty_axis) {
    slice = {.count = 0};
    return 0;
  }
  if (first_index < 0 || first_index >= size)
    return call.fail(error, "VELT SLICE_EXPR: effective index begin[%zu]=%lld not in range [0, %llu)\n", axis,
                     first_index, size);
  if (end_index <= 0)
    return call.fail(error, "VELT SLICE_EXPR: effective index end[%zu]=%lld not in range (0, %llu]\n", axis, end_index,
                     size);
  const int64_t step = params.stride[axis];
  const auto selection = slice_rules::select_in_range(size, first_index, end_index, step);
  if (!selection) return -1;
  if (is_squeezed) slice = {.first = first_index, .is_squeezed = true};
  else slice = {.first = first_index, .count = selection->count, .step = step};
  return 0;
}

template <class Call>
int resolve_axis_slices(const Call& call, const velt_graph_slice_expr_params& params, std::span<const int64_t> sizes,
                        size_t first_bounds_input, slice_bounds& result) {
  for (size_t k = 0; k < sizes.size(); ++k)
    if (resolve_axis(call, params, k, sizes[k], first_bounds_input, result) != 0) return -1;
  return 0;
}

}  // namespace

template <class Call, class Params>
int resolve_bounds(const Call& call, const Params& params, std::span<const int64_t> sizes, size_t first_bounds_input,
                   slice_bounds& bounds) {
  bounds.rank = sizes.size();
  return resolve_axis_slices(call, params, sizes, first_bounds_input, bounds);
}
template int resolve_bounds(const OpCall&, const velt_graph_slice_by_index_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int resolve_bounds(const ShapeCall&, const velt_graph_slice_by_index_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int resolve_bounds(const OpCall&, const velt_graph_slice_expr_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int resolve_bounds(const ShapeCall&, const velt_graph_slice_expr_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int resolve_bounds(const OpCall&, const velt_graph_slice_by_size_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int resolve_bounds(const ShapeCall&, const velt_graph_slice_by_size_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int evaluate_slice_begin(const OpCall&, const velt_graph_slice_expr_params&, size_t, size_t,
                                  optional<int64_t>&);
template int evaluate_slice_end(const OpCall&, const velt_graph_slice_expr_params&, size_t, int64_t, size_t,
                                optional<int64_t>&);

}  // namespace velt
