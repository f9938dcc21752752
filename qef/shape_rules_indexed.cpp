#include "qef/shape_rules_indexed.h"

#include "qef/shape_rules.h"
#include "qef/slice_rules.h"

namespace QEF::shape_rules {

// Checks an operator that updates a slice of a tensor, or that computes the gradient of a slice. `slice` must have the
// shape that `slice_rule` infers for a slice of `tensor`. The result has the shape of `tensor`.
template <class... Parameters>
static shape_error check_slice_shape(shape_error (*slice_rule)(Parameters...), const shape& tensor, text slice_name,
                                     const shape& slice, shape& result, auto... rule_arguments) {
  shape expected_shape;
  if (const shape_error error = slice_rule(tensor, rule_arguments..., expected_shape)) return error;
  if (!are_compatible_shapes(slice, expected_shape))
    return wrong_shape_error(slice_name, slice, describe(expected_shape));
  return copy_shape(tensor, result);
}

// Checks that x and `indices` begin with the same `batch_rank` sizes.
static shape_error check_batch_sizes(const shape& x, const shape& indices, size_t batch_rank) {
  for (size_t i = 0; i < batch_rank; ++i)
    if (!are_compatible_sizes(x[i], indices[i]))
      return "the first " + std::to_string(batch_rank) + " sizes of " + describe(x) + " and " + describe(indices) +
             " differ";
  return {};
}

// Shape rule of the operator `gather`, which selects slices of x along the dimension `axis`. The result has the shape
// of x, with the shape of `indices` in place of this dimension. For example, x [4, 5, 6] and indices [2, 3] with axis =
// 1 become [4, 2, 3, 6].
//
// The first `batch_dims` dimensions of x and `indices` are batch dimensions: each batch item has its own indices, so
// these dimensions occur only once in the result. Returns an error text, or an empty text on success.
shape_error gather(const shape& x, const shape& indices, int64_t axis, int64_t batch_dims, shape& result) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (batch_dims < 0 || batch_dims > static_cast<int64_t>(*dim) || batch_dims > indices.rank)
    return "batch_dims " + std::to_string(batch_dims) + " goes beyond axis " + std::to_string(*dim) + " or indices " +
           describe(indices);
  const size_t batch_rank = static_cast<size_t>(batch_dims);
  if (const shape_error error = check_batch_sizes(x, indices, batch_rank)) return error;

  // The dimensions of `indices`, without the batch dimensions, replace the gathered dimension of x.
  const auto index_sizes = indices.sizes().subspan(batch_rank);
  if (x.rank - 1 + index_sizes.size() > shape::capacity) return std::string(too_many_dimensions);
  shape gathered;
  append_sizes(gathered, x.sizes().first(*dim));
  append_sizes(gathered, index_sizes);
  append_sizes(gathered, x.sizes().subspan(*dim + 1));
  result = gathered;
  return {};
}

shape_error gather_along_axis(const shape& x, const shape& indices, int64_t axis, shape& result) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  // Along all other axes, an element of x is only read for an index at the same position.
  bool are_positions_in_range = indices.rank == x.rank;
  for (size_t i = 0; i < x.rank; ++i) {
    const bool exceeds_x = x[i] >= 0 && indices[i] > x[i];
    if (i != *dim && exceeds_x) are_positions_in_range = false;
  }
  if (!are_positions_in_range) return "indices " + describe(indices) + " go beyond " + describe(x);
  return copy_shape(indices, result);
}

// Shape rule of the operator `gather_nd`. Each row of `indices`, along its last dimension, has K coordinates, which
// select an element or slice of x. For example, x [4, 5, 6] and indices [7, 2] become [7, 6]: seven times, two
// coordinates select a slice of 6 elements.
//
// The first `batch_dims` dimensions of x and `indices` are batch dimensions, which must agree, and occur only once in
// the result. Returns an error text, or an empty text on success.
shape_error gather_nd(const shape& x, const shape& indices, int64_t batch_dims, shape& result) {
  if (batch_dims < 0 || batch_dims >= indices.rank || batch_dims > x.rank)
    return "batch_dims " + std::to_string(batch_dims) + " goes beyond " + describe(x) + " or indices " +
           describe(indices);
  const size_t batch_rank = static_cast<size_t>(batch_dims);
  // The last dimension of `indices` contains the coordinates of an element or slice of x.
  const int64_t coordinate_count = indices.sizes().back();
  if (coordinate_count < 0) return "the last size of indices must be known";
  const size_t indexable_rank = x.rank - batch_rank;
  if (coordinate_count > static_cast<int64_t>(indexable_rank))
    return "indices name " + describe(coordinate_count) + " dimensions, x has " + std::to_string(indexable_rank);
  if (const shape_error error = check_batch_sizes(x, indices, batch_rank)) return error;

  const auto index_sizes = indices.sizes().first(indices.rank - size_t{1}).subspan(batch_rank);
  const auto slice_sizes = x.sizes().subspan(batch_rank + static_cast<size_t>(coordinate_count));
  if (batch_rank + index_sizes.size() + slice_sizes.size() > shape::capacity) return std::string(too_many_dimensions);
  shape gathered;
  append_sizes(gathered, x.sizes().first(batch_rank));
  append_sizes(gathered, index_sizes);
  append_sizes(gathered, slice_sizes);
  result = gathered;
  return {};
}

shape_error scatter(const shape& data, const shape& indices, const shape& updates, int64_t axis, shape& result) {
  return check_slice_shape(gather, data, "updates", updates, result, indices, axis, int64_t{0});
}

shape_error scatter_along_axis(const shape& data, const shape& indices, const shape& updates, int64_t axis,
                               shape& result) {
  return check_slice_shape(gather_along_axis, data, "updates", updates, result, indices, axis);
}

shape_error scatter_nd(const shape& data, const shape& indices, const shape& updates, shape& result) {
  return check_slice_shape(gather_nd, data, "updates", updates, result, indices, int64_t{0});
}

// --- Slices

// A bound of a slice on one axis. Without a value, the slice begins or ends where the axis does.
struct slice_bound {
  bool is_known = true;                         // false if the bound is only known at run time
  slice_rules::bound value = {};
};

// Returns values[i], unless `mask`, a list of booleans that can be omitted, tells to ignore it.
static slice_bound read_slice_bound(int_span values, int_span mask, size_t i) {
  const int64_t is_masked = mask.is_given() ? mask[i] : 0;
  if (is_masked == unknown_value) return {.is_known = false};
  if (is_masked) return {};
  return {.is_known = values[i] != unknown_value, .value = values[i]};
}

// Shape rule of the operator `slice_by_index`, which selects the elements x[begin : end : stride] in each dimension.
// Each list has one entry per dimension, or is omitted. Where `begin_mask` or `end_mask` is true, the slice begins or
// ends where the dimension does. Where `squeeze_mask` is true, the single index `begin` is selected, and the dimension
// is removed. Entries that are only known at run time are `unknown_value`. Returns an error text, or an empty text on
// success.
shape_error slice_by_index(const shape& x, int_span begin, int_span end, int_span stride, int_span begin_mask,
                           int_span end_mask, int_span squeeze_mask, shape& result) {
  const struct { text name; int_span list; } named_lists[] = {
      {"begin", begin}, {"end", end}, {"stride", stride},
      {"begin_mask", begin_mask}, {"end_mask", end_mask}, {"squeeze_mask", squeeze_mask}};
  for (const auto& [name, list] : named_lists)
    if (list.is_given() && list.size() != x.rank)
      return std::string(name) + " has " + std::to_string(list.size()) + " entries, x " + std::to_string(x.rank) +
             " dimensions";

  shape sliced;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t step = stride.is_given() ? stride[i] : 1;
    if (step == 0) return "stride holds 0";
    const slice_bound first = read_slice_bound(begin, begin_mask, i);

    // A squeezed axis has a single index, `begin`, and is removed.
    const bool is_squeezed = squeeze_mask.is_given() && squeeze_mask[i] != 0;
    if (is_squeezed) {
      const int64_t index = first.value.value_or(0);
      const bool is_out_of_range = first.is_known && x[i] >= 0 && !slice_rules::select_single(x[i], index);
      if (is_out_of_range)
        return "index " + std::to_string(index) + " lies outside the " + describe(x[i]) + " of dimension " +
               std::to_string(i);
      continue;
    }

    const slice_bound last = read_slice_bound(end, end_mask, i);
    const bool is_size_known = x[i] >= 0 && step != unknown_value && first.is_known && last.is_known;
    // `select_by_index` only fails if the step is 0, which was rejected above.
    if (is_size_known) sliced.add(slice_rules::select_by_index(x[i], first.value, last.value, step)->count);
    else sliced.add(shape::unknown);
  }
  result = sliced;
  return {};
}

shape_error slice_update(const shape& x, const shape& update, int_span begin, int_span end, int_span stride,
                         int_span begin_mask, int_span end_mask, int_span squeeze_mask, shape& result) {
  return check_slice_shape(slice_by_index, x, "update", update, result, begin, end, stride, begin_mask, end_mask,
                           squeeze_mask);
}

shape_error slice_by_index_grad(const shape& dy, const shape& x, int_span begin, int_span end, int_span stride,
                                int_span begin_mask, int_span end_mask, int_span squeeze_mask, shape& result) {
  return check_slice_shape(slice_by_index, x, "dy", dy, result, begin, end, stride, begin_mask, end_mask, squeeze_mask);
}

// Shape rule of the operator `slice_by_size`. In dimension i, it selects size[i] elements of x from index begin[i] on,
// or all elements up to the end if size[i] is -1. Entries that are only known at run time are `unknown_value`. Returns
// an error text, or an empty text on success.
shape_error slice_by_size(const shape& x, int_span begin, int_span size, shape& result) {
  if (begin.size() != x.rank || size.size() != x.rank)
    return "begin and size need " + std::to_string(x.rank) + " entries, they have " + std::to_string(begin.size()) +
           " and " + std::to_string(size.size());
  shape sliced;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t first = begin[i];
    const int64_t selected_count = size[i];     // -1 selects all elements from `first` on
    if (selected_count < -1 && selected_count != unknown_value) return "size holds " + std::to_string(selected_count);
    const bool is_range_known = x[i] >= 0 && first != unknown_value && selected_count != unknown_value;
    if (!is_range_known) {
      sliced.add(selected_count);               // A negative count becomes an unknown size.
      continue;
    }
    const auto elements = slice_rules::select_by_size(x[i], first, selected_count);
    if (!elements)
      return "begin " + std::to_string(first) + " and size " + std::to_string(selected_count) + " go beyond the " +
             describe(x[i]) + " of dimension " + std::to_string(i);
    sliced.add(elements->count);
  }
  result = sliced;
  return {};
}

shape_error slice_by_size_grad(const shape& dy, const shape& x, int_span begin, int_span size, shape& result) {
  return check_slice_shape(slice_by_size, x, "dy", dy, result, begin, size);
}

static shape_error split_evenly(const shape& x, size_t dim, std::span<shape> results) {
  const int64_t result_count = static_cast<int64_t>(results.size());
  const int64_t axis_size = x[dim];
  if (axis_size >= 0 && axis_size % result_count != 0)
    return "size " + describe(axis_size) + " can't be cut into " + std::to_string(result_count) + " equal pieces";
  shape piece = x;
  piece[dim] = axis_size < 0 ? shape::unknown : axis_size / result_count;
  std::ranges::fill(results, piece);
  return {};
}

// Infers the results of `split` if the program gives the size of each part. Dimension `dim` of x is divided into
// `results.size()` parts with the sizes `split_sizes`, which must add up to the size of x. A negative size of x is
// unknown. Returns an error text, or an empty text on success.
static shape_error split_by_sizes(const shape& x, size_t dim, int_span split_sizes, std::span<shape> results) {
  if (split_sizes.size() != results.size())
    return "split_sizes has " + std::to_string(split_sizes.size()) + " entries, there are " +
           std::to_string(results.size()) + " results";
  int128 total_size = 0;
  for (size_t i = 0; i < results.size(); ++i) {
    if (split_sizes[i] < 0) return "split_sizes holds " + std::to_string(split_sizes[i]);
    total_size += split_sizes[i];
  }
  const int64_t axis_size = x[dim];
  if (axis_size >= 0 && total_size != axis_size)
    return "split_sizes add up to " + std::to_string(saturate(total_size)) + ", dimension " + std::to_string(dim) +
           " has size " + describe(axis_size);
  for (size_t i = 0; i < results.size(); ++i) {
    results[i] = x;
    results[i][dim] = split_sizes[i];
  }
  return {};
}

shape_error split(const shape& x, int64_t axis, std::optional<int64_t> num_splits, int_span split_sizes,
                  std::span<shape> results) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (num_splits && *num_splits != static_cast<int64_t>(results.size()))
    return "num_splits is " + std::to_string(*num_splits) + ", there are " + std::to_string(results.size()) +
           " results";
  if (split_sizes.is_given()) return split_by_sizes(x, *dim, split_sizes, results);
  if (!num_splits) return "num_splits or split_sizes is needed";
  return split_evenly(x, *dim, results);
}

// Shape rule of the operator `sliding_windows`, which copies overlapping windows of `size` elements along a dimension.
// Each window begins `stride` elements after the previous one. For example, 10 elements with size = 4 and stride = 3
// become [3, 4]: three windows of four elements. Returns an error text, or an empty text on success.
shape_error sliding_windows(const shape& x, int64_t axis, int64_t size, int64_t stride, shape& result) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (x.rank == shape::capacity) return std::string(too_many_dimensions);
  if (stride < 1) return "stride is " + std::to_string(stride) + ", not 1 or more";
  const int64_t axis_size = x[*dim];
  if (size < 1 || (axis_size >= 0 && size > axis_size))
    return "windows of " + std::to_string(size) + " do not fit into size " + describe(axis_size);

  // The number of windows and their size replace the size of the axis.
  const int64_t window_count = axis_size < 0 ? shape::unknown : (axis_size - size) / stride + 1;
  shape windows;
  append_sizes(windows, x.sizes().first(*dim));
  windows.add(window_count);
  windows.add(size);
  append_sizes(windows, x.sizes().subspan(*dim + 1));
  result = windows;
  return {};
}

}  // namespace QEF::shape_rules
