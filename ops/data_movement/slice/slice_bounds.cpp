#include "ops/data_movement/slice/slice_bounds.h"

#include "foundation/message.h"
#include "qef/slice_rules.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

namespace rules = QEF::slice_rules;
using std::optional;

bool has_values(const OpCall&, size_t) { return true; }
bool has_values(const ShapeCall& call, size_t input) { return call.has_values(input); }

bool is_bound_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8 ||
         type == VELTDataTypeBoolean;
}

// Reads one list of bounds after the other; nothing for one that has no values yet.
template <class Call> class bound_reader {
 public:
  using list = optional<std::array<int64_t, max_rank>>;

  bound_reader(const Call& call, size_t rank, size_t next) : call_(call), rank_(rank), next_(next) {}

  list read(bool is_constant, const auto* constants) {
    std::array<int64_t, max_rank> values{};
    if (is_constant) return std::copy_n(constants, rank_, values.begin()), values;
    const size_t input = next_++;
    if (!has_values(call_, input)) return provisional = true, std::nullopt;
    const IR::SerializedTensor& tensor = call_.input(input);
    if (!is_bound_type(get_tensor_data_type(call_.context, tensor)))
      failed = refuse<true>("VELT: Invalid data type for tensor.");
    else if (rank_ != 0) failed |= !read_ints(call_.context, tensor, std::span(values).first(rank_));
    return values;
  }

  bool provisional = false, failed = false;

 private:
  const Call& call_;
  size_t rank_, next_;
};

rules::bound at(const auto& list, size_t k) { return list ? rules::bound((*list)[k]) : rules::bound(); }

// One of the equal pieces along an axis.
template <class Call>
int take_piece(const Call& call, const velt_graph_slice_by_index_params& record, int64_t size, axis_slice& slice) {
  if (size % record.split_count != 0)
    return call.fail(error, "Split: axis_size=%lld not divisible by num_split %d", static_cast<long long>(size),
                     record.split_count);
  const int64_t piece = size / record.split_count;
  slice = {piece * record.split_index, piece, 1, false};
  return 0;
}

// Nothing when the bounds make no sense. An end before the begin is a mistake here, not an empty slice.
optional<axis_slice> take_range(int64_t size, rules::bound begin, rules::bound end, int64_t step) {
  const auto taken = rules::by_index(size, begin, end, step);
  if (!taken || (taken->count == 0 && begin && end && rules::by_index(size, end, begin, step)->count != 0))
    return std::nullopt;
  return axis_slice{taken->first, taken->count, taken->step, false};
}
optional<axis_slice> take_one(int64_t size, rules::bound index) {
  const auto taken = rules::single(size, index.value_or(0));
  return taken ? optional(axis_slice{taken->first, 1, 1, true}) : std::nullopt;
}

int out_of_range(const OpCall& call, size_t k, int64_t begin, int64_t count, int64_t size) {
  const auto number = [](int64_t n) { return static_cast<long long>(n); };
  const int64_t from = rules::wrapped(begin, size);
  call.fail(error, "slice index out of range: begin[%zu]=%lld end[%zu]=%lld, but shape[%zu] = %lld\n", k, number(from),
            k, number(count == -1 ? size : from + count), k, number(size));
  return index_out_of_range;
}
int out_of_range(const ShapeCall& call, size_t k, int64_t begin, int64_t count, int64_t size) {
  const auto number = [](int64_t n) { return static_cast<long long>(n); };
  return call.fail(error, "VELT slice_by_size: size[%zu]=%lld not in range [1, %lld]", k, number(count),
                   number(size - rules::wrapped(begin, size)));
}

}  // namespace

template <class Call>
static int read(const Call& call, const velt_graph_slice_by_index_params& record, std::span<const int64_t> sizes,
                size_t next, slice_bounds& result) {
  bound_reader reader(call, sizes.size(), next);
  const auto begin = reader.read(record.begin_is_constant, record.begin),
             end = reader.read(record.end_is_constant, record.end);
  const auto stride = reader.read(record.stride_is_constant, record.stride);
  const auto begin_mask = reader.read(record.begin_mask_is_constant, record.begin_mask);
  const auto end_mask = reader.read(record.end_mask_is_constant, record.end_mask);
  if (reader.failed) return -1;
  result.provisional = reader.provisional;

  for (size_t k = 0; k < sizes.size(); ++k) {
    const bool squeezed = record.squeeze_mask[k] != 0;
    if (sizes[k] < 0) {
      result.axes[k] = {0, squeezed ? 1 : -1, 1, squeezed};
    } else if (static_cast<int64_t>(k) == record.split_axis) {
      if (take_piece(call, record, sizes[k], result.axes[k]) != 0) return -1;
    } else {
      const int64_t step = at(stride, k).value_or(1);
      if (step < 0 && !record.stride_is_constant)
        return call.fail(unsupported, "Negative strides that are only discoverable at execution time not supported.");
      const rules::bound from = at(begin_mask, k).value_or(1) ? rules::bound() : at(begin, k);
      const rules::bound to = at(end_mask, k).value_or(1) ? rules::bound() : at(end, k);
      const auto taken = squeezed ? take_one(sizes[k], from) : take_range(sizes[k], from, to, step);
      if (!taken) return call.fail(error, "VELT slice_by_index: Error in shape deduction.");
      result.axes[k] = *taken;
    }
  }
  return 0;
}

template <class Call>
static int read(const Call& call, const velt_graph_slice_by_size_params& record, std::span<const int64_t> sizes,
                size_t next, slice_bounds& result) {
  bound_reader reader(call, sizes.size(), next);
  const auto begin = reader.read(record.begin_is_constant, record.begin),
             size = reader.read(record.size_is_constant, record.size);
  if (reader.failed) return -1;
  result.provisional = reader.provisional;
  for (size_t k = 0; k < sizes.size(); ++k) {
    const int64_t from = at(begin, k).value_or(0), count = at(size, k).value_or(-1);
    if (sizes[k] < 0) {
      result.axes[k] = {0, -1, 1, false};
      continue;
    }
    const auto taken = count == 0 ? std::nullopt : rules::by_size(sizes[k], from, count);
    if (!taken) return out_of_range(call, k, from, count, sizes[k]);
    result.axes[k] = {taken->first, taken->count, 1, false};
  }
  return 0;
}

template <class Call>
int evaluate_slice_expr_bound(const Call& call, uint16_t word, int64_t stored, const char* side, size_t axis,
                              size_t next, int64_t whole, optional<int64_t>& value) {
  const auto fail = [&](const char* what) {
    return call.fail(error, "VELT SLICE_EXPR: %s for slice_expr.%s[%zu] = %lld\n", what, side, axis,
                     static_cast<long long>(stored));
  };
  const auto kind = static_cast<slice_bound_kind>(word >> 8);
  if (kind == slice_bound_kind::constant) return value = stored, 0;
  if (kind == slice_bound_kind::whole) return value = whole, 0;
  if (kind != slice_bound_kind::element && kind != slice_bound_kind::extent)
    return call.fail(error, "VELT SLICE_EXPR: Unexpected kind for slice_expr.%s[%zu] = 0x%x\n", side, axis, word);
  const size_t input = next + (word & 0xff);
  if (input >= call.op.input_count) return fail("bound tensor out of bounds");
  const IR::SerializedTensor& tensor = call.input(input);
  const std::span<const int64_t> sizes(get_tensor_sizes(call.context, tensor), tensor.rank);
  const bool is_extent = kind == slice_bound_kind::extent;
  if (is_extent && (stored < 0 || stored >= int64_t{tensor.rank}))
    return fail("bound tensor shape dimn out of bounds");
  if (!is_extent && tensor.rank > 1) return fail("bound tensor is not rank 1");
  value.reset();
  if (is_extent) {
    if (sizes[size_t(stored)] >= 0) value = sizes[size_t(stored)];
    return 0;
  }
  if (!has_values(call, input) || has_unknown_size(call.context, tensor)) return 0;
  if (stored < 0 || stored >= (tensor.rank ? sizes[0] : 1)) return fail("bound tensor index is out of range");
  const view elements = make_tensor_view(call.context, tensor);
  if (elements.data_type != VELTDataTypeInt32) return call.fail(unsupported, "Unsupported data type");
  if (!elements.data) return -1;
  value = static_cast<const int32_t*>(elements.data)[tensor.rank ? stored * elements.stride[0] : 0];
  return 0;
}

template <class Call>
static int read(const Call& call, const velt_graph_slice_expr_params& record, std::span<const int64_t> sizes,
                size_t next, slice_bounds& result) {
  const auto outside = [&](const char* side, size_t k, int64_t index, const char* range) {
    return call.fail(error, "VELT SLICE_EXPR: effective index %s[%zu]=%lld not in range %c%d, %llu%c\n", side, k,
                     static_cast<long long>(index), range[0], 0, static_cast<unsigned long long>(sizes[k]), range[1]);
  };
  for (size_t k = 0; k < sizes.size(); ++k) {
    const int64_t size = sizes[k], step = record.stride[k];
    const bool squeezed = record.end_kind[k] >> 8 == static_cast<int>(slice_bound_kind::squeeze);
    optional<int64_t> begin, end = size;
    if (evaluate_slice_expr_bound(call, record.begin_kind[k], record.begin[k], "begin", k, next, 0, begin) != 0 ||
        (!squeezed &&
         evaluate_slice_expr_bound(call, record.end_kind[k], record.end[k], "end", k, next, size, end) != 0))
      return -1;
    if (size < 0) {
      result.axes[k] = {0, squeezed ? 1 : -1, 1, squeezed};
      continue;
    }
    if (!begin || !end) result.provisional = true, begin = 0, end = size;
    const int64_t from = rules::wrapped(*begin, size), to = std::min(rules::wrapped(*end, size), size);
    if (size == 0 && from == 0 && to == 0 && !squeezed) {
      result.axes[k] = {0, 0, 1, false};
      continue;
    }
    if (from < 0 || from >= size) return outside("begin", k, from, "[)");
    if (to <= 0) return outside("end", k, to, "(]");
    const auto taken = rules::inside(size, from, to, step);
    if (!taken) return -1;
    result.axes[k] = squeezed ? axis_slice{from, 1, 1, true} : axis_slice{from, taken->count, step, false};
  }
  return 0;
}

template <class Call, class Record>
int read_bounds(const Call& call, const Record& record, std::span<const int64_t> sizes, size_t next,
                slice_bounds& result) {
  result.rank = sizes.size();
  return read(call, record, sizes, next, result);
}
template int read_bounds(const OpCall&, const velt_graph_slice_by_index_params&, std::span<const int64_t>, size_t,
                         slice_bounds&);
template int read_bounds(const ShapeCall&, const velt_graph_slice_by_index_params&, std::span<const int64_t>, size_t,
                         slice_bounds&);
template int read_bounds(const OpCall&, const velt_graph_slice_expr_params&, std::span<const int64_t>, size_t,
                         slice_bounds&);
template int read_bounds(const ShapeCall&, const velt_graph_slice_expr_params&, std::span<const int64_t>, size_t,
                         slice_bounds&);
template int evaluate_slice_expr_bound(const OpCall&, uint16_t, int64_t, const char*, size_t, size_t, int64_t,
                                       optional<int64_t>&);
template int read_bounds(const OpCall&, const velt_graph_slice_by_size_params&, std::span<const int64_t>, size_t,
                         slice_bounds&);
template int read_bounds(const ShapeCall&, const velt_graph_slice_by_size_params&, std::span<const int64_t>, size_t,
                         slice_bounds&);

}  // namespace velt
