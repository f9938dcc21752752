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

bool is_bound_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8 ||
         type == VELTDataTypeBoolean;
}

// Reads the lists of bounds of a slice: begins, ends, strides and masks, one list after the other. A list is read from
// the operation's parameters if it is constant, and otherwise from the next input. `read_list` returns nullopt if the
// values of the input aren't known yet.
template <class Call> class bound_list_reader {
 public:
  using optional_list = optional<std::array<int64_t, max_rank>>;

  bound_list_reader(const Call& call, size_t rank, size_t first_input)
      : call_(call), rank_(rank), next_input_(first_input) {}

  optional_list read_list(bool is_constant, const auto* constant_values) {
    std::array<int64_t, max_rank> values{};
    if (is_constant) return std::copy_n(constant_values, rank_, values.begin()), values;
    const size_t input = next_input_++;
    if (!are_values_known(call_, input)) return has_unknown_values = true, std::nullopt;
    const IR::SerializedTensor& tensor = call_.input(input);
    if (!is_bound_type(get_tensor_data_type(call_.context, tensor)))
      has_failed = report_failure<true>("VELT: Invalid data type for tensor.");
    else if (rank_ != 0) has_failed |= !read_ints(call_.context, tensor, std::span(values).first(rank_));
    return values;
  }

  bool has_unknown_values = false, has_failed = false;

 private:
  const Call& call_;
  size_t rank_, next_input_;
};

slice_rules::bound get_optional_bound(const auto& list, size_t k) {
  return list ? slice_rules::bound((*list)[k]) : slice_rules::bound();
}

// Computes the range of an axis that a slice selects, if it is part `split_index` of `split_count` equal parts. Returns
// 0 on success. If the axis can't be split evenly, logs an error and returns another value.
template <class Call>
int select_split_part(const Call& call, const velt_graph_slice_by_index_params& params, int64_t size,
                      axis_slice& slice) {
  if (size % params.split_count != 0)
    return call.fail(error, "Split: axis_size=%lld not divisible by num_split %d", static_cast<long long>(size),
                     params.split_count);
  const int64_t split_size = size / params.split_count;
  slice = {split_size * params.split_index, split_size, 1, false};
  return 0;
}

// Returns the range of elements between two bounds. Returns nullopt if a bound is invalid, or if the end is before the
// begin. The latter is an error, not an empty slice.
optional<axis_slice> select_range(int64_t size, slice_rules::bound begin, slice_rules::bound end, int64_t step) {
  const auto selection = slice_rules::select_by_index(size, begin, end, step);
  if (!selection ||
      (selection->count == 0 && begin && end && slice_rules::select_by_index(size, end, begin, step)->count != 0))
    return std::nullopt;
  return axis_slice{selection->first, selection->count, selection->step, false};
}
optional<axis_slice> select_single_index(int64_t size, slice_rules::bound index) {
  const auto selection = slice_rules::select_single(size, index.value_or(0));
  return selection ? optional(axis_slice{selection->first, 1, 1, true}) : std::nullopt;
}

int report_out_of_range(const OpCall& call, size_t axis, int64_t begin, int64_t count, int64_t size) {
  const auto to_printable = [](int64_t n) { return static_cast<long long>(n); };
  const int64_t first = slice_rules::wrap_index(begin, size);
  call.fail(error, "slice index out of range: begin[%zu]=%lld end[%zu]=%lld, but shape[%zu] = %lld\n", axis,
            to_printable(first), axis, to_printable(count == -1 ? size : first + count), axis, to_printable(size));
  return index_out_of_range;
}
int report_out_of_range(const ShapeCall& call, size_t axis, int64_t begin, int64_t count, int64_t size) {
  const auto to_printable = [](int64_t n) { return static_cast<long long>(n); };
  return call.fail(error, "VELT slice_by_size: size[%zu]=%lld not in range [1, %lld]", axis, to_printable(count),
                   to_printable(size - slice_rules::wrap_index(begin, size)));
}

}  // namespace

template <class Call>
static int resolve_axis_slices(const Call& call, const velt_graph_slice_by_index_params& params,
                               std::span<const int64_t> sizes, size_t first_bounds_input, slice_bounds& result) {
  bound_list_reader reader(call, sizes.size(), first_bounds_input);
  const auto begins = reader.read_list(params.begin_is_constant, params.begin),
             ends = reader.read_list(params.end_is_constant, params.end);
  const auto strides = reader.read_list(params.stride_is_constant, params.stride);
  const auto begin_masks = reader.read_list(params.begin_mask_is_constant, params.begin_mask);
  const auto end_masks = reader.read_list(params.end_mask_is_constant, params.end_mask);
  if (reader.has_failed) return -1;
  result.has_unknown_values = reader.has_unknown_values;

  for (size_t k = 0; k < sizes.size(); ++k) {
    const bool is_squeezed = params.squeeze_mask[k] != 0;
    if (sizes[k] < 0) {
      result.axes[k] = {0, is_squeezed ? 1 : -1, 1, is_squeezed};
    } else if (static_cast<int64_t>(k) == params.split_axis) {
      if (select_split_part(call, params, sizes[k], result.axes[k]) != 0) return -1;
    } else {
      const int64_t step = get_optional_bound(strides, k).value_or(1);
      if (step < 0 && !params.stride_is_constant)
        return call.fail(unsupported, "Negative strides that are only discoverable at execution time not supported.");
      const slice_rules::bound begin_bound =
          get_optional_bound(begin_masks, k).value_or(1) ? slice_rules::bound() : get_optional_bound(begins, k);
      const slice_rules::bound end_bound =
          get_optional_bound(end_masks, k).value_or(1) ? slice_rules::bound() : get_optional_bound(ends, k);
      const auto selection = is_squeezed ? select_single_index(sizes[k], begin_bound)
                                         : select_range(sizes[k], begin_bound, end_bound, step);
      if (!selection) return call.fail(error, "VELT slice_by_index: Error in shape deduction.");
      result.axes[k] = *selection;
    }
  }
  return 0;
}

template <class Call>
static int resolve_axis_slices(const Call& call, const velt_graph_slice_by_size_params& params,
                               std::span<const int64_t> sizes, size_t first_bounds_input, slice_bounds& result) {
  bound_list_reader reader(call, sizes.size(), first_bounds_input);
  const auto begins = reader.read_list(params.begin_is_constant, params.begin),
             counts = reader.read_list(params.size_is_constant, params.size);
  if (reader.has_failed) return -1;
  result.has_unknown_values = reader.has_unknown_values;
  for (size_t k = 0; k < sizes.size(); ++k) {
    const int64_t first = get_optional_bound(begins, k).value_or(0), count = get_optional_bound(counts, k).value_or(-1);
    if (sizes[k] < 0) {
      result.axes[k] = {0, -1, 1, false};
      continue;
    }
    const auto selection = count == 0 ? std::nullopt : slice_rules::select_by_size(sizes[k], first, count);
    if (!selection) return report_out_of_range(call, k, first, count, sizes[k]);
    result.axes[k] = {selection->first, selection->count, 1, false};
  }
  return 0;
}

template <class Call>
int evaluate_slice_expr_bound(const Call& call, uint16_t encoded_kind, int64_t stored_value, const char* list_name,
                              size_t axis, size_t first_bounds_input, int64_t default_value, optional<int64_t>& value) {
  const auto fail = [&](const char* error_text) {
    return call.fail(error, "VELT SLICE_EXPR: %s for slice_expr.%s[%zu] = %lld\n", error_text, list_name, axis,
                     static_cast<long long>(stored_value));
  };
  const auto kind = static_cast<slice_bound_kind>(encoded_kind >> 8);
  if (kind == slice_bound_kind::constant) return value = stored_value, 0;
  if (kind == slice_bound_kind::omitted) return value = default_value, 0;
  if (kind != slice_bound_kind::input_element && kind != slice_bound_kind::input_size)
    return call.fail(error, "VELT SLICE_EXPR: Unexpected kind for slice_expr.%s[%zu] = 0x%x\n", list_name, axis,
                     encoded_kind);
  const size_t input_index = first_bounds_input + (encoded_kind & 0xff);
  if (input_index >= call.op.input_count) return fail("bound tensor out of bounds");
  const IR::SerializedTensor& tensor = call.input(input_index);
  const std::span<const int64_t> sizes(get_tensor_sizes(call.context, tensor), tensor.rank);
  const bool is_size = kind == slice_bound_kind::input_size;
  if (is_size && (stored_value < 0 || stored_value >= int64_t{tensor.rank}))
    return fail("bound tensor shape dimn out of bounds");
  if (!is_size && tensor.rank > 1) return fail("bound tensor is not rank 1");
  value.reset();
  if (is_size) {
    if (sizes[size_t(stored_value)] >= 0) value = sizes[size_t(stored_value)];
    return 0;
  }
  if (!are_values_known(call, input_index) || has_unknown_size(call.context, tensor)) return 0;
  if (stored_value < 0 || stored_value >= (tensor.rank ? sizes[0] : 1))
    return fail("bound tensor index is out of range");
  const view bounds_view = make_tensor_view(call.context, tensor);
  if (bounds_view.data_type != VELTDataTypeInt32) return call.fail(unsupported, "Unsupported data type");
  if (!bounds_view.data) return -1;
  value = static_cast<const int32_t*>(bounds_view.data)[tensor.rank ? stored_value * bounds_view.stride[0] : 0];
  return 0;
}

template <class Call>
static int resolve_axis_slices(const Call& call, const velt_graph_slice_expr_params& params,
                               std::span<const int64_t> sizes, size_t first_bounds_input, slice_bounds& result) {
  const auto report_out_of_range_index = [&](const char* list_name, size_t k, int64_t index, const char* range) {
    return call.fail(error, "VELT SLICE_EXPR: effective index %s[%zu]=%lld not in range %c%d, %llu%c\n", list_name, k,
                     static_cast<long long>(index), range[0], 0, static_cast<unsigned long long>(sizes[k]), range[1]);
  };
  for (size_t k = 0; k < sizes.size(); ++k) {
    const int64_t size = sizes[k], step = params.stride[k];
    const bool is_squeezed = params.end_kind[k] >> 8 == static_cast<int>(slice_bound_kind::squeeze);
    optional<int64_t> begin, end = size;
    if (evaluate_slice_expr_bound(call, params.begin_kind[k], params.begin[k], "begin", k, first_bounds_input, 0,
                                  begin) != 0 ||
        (!is_squeezed && evaluate_slice_expr_bound(call, params.end_kind[k], params.end[k], "end", k,
                                                   first_bounds_input, size, end) != 0))
      return -1;
    if (size < 0) {
      result.axes[k] = {0, is_squeezed ? 1 : -1, 1, is_squeezed};
      continue;
    }
    if (!begin || !end) result.has_unknown_values = true, begin = 0, end = size;
    const int64_t first_index = slice_rules::wrap_index(*begin, size),
                  end_index = std::min(slice_rules::wrap_index(*end, size), size);
    if (size == 0 && first_index == 0 && end_index == 0 && !is_squeezed) {
      result.axes[k] = {0, 0, 1, false};
      continue;
    }
    if (first_index < 0 || first_index >= size) return report_out_of_range_index("begin", k, first_index, "[)");
    if (end_index <= 0) return report_out_of_range_index("end", k, end_index, "(]");
    const auto selection = slice_rules::select_in_range(size, first_index, end_index, step);
    if (!selection) return -1;
    result.axes[k] =
        is_squeezed ? axis_slice{first_index, 1, 1, true} : axis_slice{first_index, selection->count, step, false};
  }
  return 0;
}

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
template int evaluate_slice_expr_bound(const OpCall&, uint16_t, int64_t, const char*, size_t, size_t, int64_t,
                                       optional<int64_t>&);
template int resolve_bounds(const OpCall&, const velt_graph_slice_by_size_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);
template int resolve_bounds(const ShapeCall&, const velt_graph_slice_by_size_params&, std::span<const int64_t>, size_t,
                            slice_bounds&);

}  // namespace velt
