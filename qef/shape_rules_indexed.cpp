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
  if (!std::ranges::equal(slice.sizes(), expected_shape.sizes(), are_compatible_sizes))
    return wrong_shape_error(slice_name, slice, describe(expected_shape));
  return copy_shape(tensor, result);
}

shape_error gather(const shape& x, const shape& indices, int64_t axis, int64_t batch_dims, shape& result) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (batch_dims < 0 || batch_dims > static_cast<int64_t>(*dim) || batch_dims > indices.rank)
    return "batch_dims " + std::to_string(batch_dims) + " goes beyond axis " + std::to_string(*dim) + " or indices " +
           describe(indices);
  const size_t batch_rank = static_cast<size_t>(batch_dims);
  shape gathered;
  bool has_valid_rank = true;
  for (size_t i = 0; i < *dim; ++i) has_valid_rank &= gathered.add(x[i]);
  for (size_t i = 0; i < batch_rank; ++i)
    if (!are_compatible_sizes(x[i], indices[i]))
      return "the first " + std::to_string(batch_rank) + " sizes of " + describe(x) + " and " + describe(indices) +
             " differ";
  for (size_t i = batch_rank; i < indices.rank; ++i) has_valid_rank &= gathered.add(indices[i]);
  for (size_t i = *dim + 1; i < x.rank; ++i) has_valid_rank &= gathered.add(x[i]);
  if (!has_valid_rank) return std::string(too_many_dimensions);
  result = gathered;
  return {};
}

shape_error gather_along_axis(const shape& x, const shape& indices, int64_t axis, shape& result) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  bool are_indices_in_range = indices.rank == x.rank;
  for (size_t i = 0; are_indices_in_range && i < x.rank; ++i)
    are_indices_in_range = i == *dim || x[i] < 0 || indices[i] <= x[i];
  if (!are_indices_in_range) return "indices " + describe(indices) + " go beyond " + describe(x);
  return copy_shape(indices, result);
}

shape_error gather_nd(const shape& x, const shape& indices, int64_t batch_dims, shape& result) {
  if (batch_dims < 0 || batch_dims >= indices.rank || batch_dims > x.rank)
    return "batch_dims " + std::to_string(batch_dims) + " goes beyond " + describe(x) + " or indices " +
           describe(indices);
  const size_t batch_rank = static_cast<size_t>(batch_dims), last_dim = indices.rank - size_t{1};
  const int64_t indexed_dim_count = indices[last_dim];
  if (indexed_dim_count < 0) return "the last size of indices must be known";
  if (indexed_dim_count > static_cast<int64_t>(x.rank - batch_rank))
    return "indices name " + describe(indexed_dim_count) + " dimensions, x has " + std::to_string(x.rank - batch_rank);
  shape gathered;
  bool has_valid_rank = true;
  for (size_t i = 0; i < batch_rank; ++i) {
    if (!are_compatible_sizes(x[i], indices[i]))
      return "the first " + std::to_string(batch_rank) + " sizes of " + describe(x) + " and " + describe(indices) +
             " differ";
    has_valid_rank &= gathered.add(x[i]);
  }
  for (size_t i = batch_rank; i < last_dim; ++i) has_valid_rank &= gathered.add(indices[i]);
  for (size_t i = batch_rank + static_cast<size_t>(indexed_dim_count); i < x.rank; ++i)
    has_valid_rank &= gathered.add(x[i]);
  if (!has_valid_rank) return std::string(too_many_dimensions);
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

shape_error slice_by_index(const shape& x, int_span begin, int_span end, int_span stride, int_span begin_mask,
                           int_span end_mask, int_span squeeze_mask, shape& result) {
  const struct { text name; int_span list; } lists[] = {{"begin", begin}, {"end", end}, {"stride", stride},
      {"begin_mask", begin_mask}, {"end_mask", end_mask}, {"squeeze_mask", squeeze_mask}};
  for (const auto& [name, list] : lists)
    if (list.is_given() && list.size() != x.rank)
      return std::string(name) + " has " + std::to_string(list.size()) + " entries, x " + std::to_string(x.rank) +
             " dimensions";

  shape sliced;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t step = stride.is_given() ? stride[i] : 1;
    const int64_t is_begin_masked = begin_mask.is_given() ? begin_mask[i] : 0,
                  is_end_masked = end_mask.is_given() ? end_mask[i] : 0;
    if (step == 0) return "stride holds 0";
    const bool is_squeezed = squeeze_mask.is_given() && squeeze_mask[i] != 0;
    if (is_squeezed) {
      const int64_t index = is_begin_masked == 1 ? 0 : begin[i];
      if (index != unknown_value && is_begin_masked != unknown_value && x[i] >= 0 &&
          !slice_rules::select_single(x[i], index))
        return "index " + std::to_string(index) + " lies outside the " + describe(x[i]) + " of dimension " +
               std::to_string(i);
      continue;
    }
    const auto bound_unless_masked = [](int64_t mask, int64_t value) {
      return mask == 1 ? slice_rules::bound() : value;
    };
    const bool is_known = x[i] >= 0 && step != unknown_value && is_begin_masked != unknown_value &&
                          is_end_masked != unknown_value && (is_begin_masked || begin[i] != unknown_value) &&
                          (is_end_masked || end[i] != unknown_value);
    sliced.add(is_known ? slice_rules::select_by_index(x[i], bound_unless_masked(is_begin_masked, begin[i]),
                                                       bound_unless_masked(is_end_masked, end[i]), step)
                              ->count
                        : shape::unknown);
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

shape_error slice_by_size(const shape& x, int_span begin, int_span size, shape& result) {
  if (begin.size() != x.rank || size.size() != x.rank)
    return "begin and size need " + std::to_string(x.rank) + " entries, they have " + std::to_string(begin.size()) +
           " and " + std::to_string(size.size());
  shape sliced;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t first = begin[i], selected_count = size[i];
    if (selected_count < -1 && selected_count != unknown_value) return "size holds " + std::to_string(selected_count);
    if (x[i] >= 0 && first != unknown_value && selected_count != unknown_value) {
      const auto elements = slice_rules::select_by_size(x[i], first, selected_count);
      if (!elements)
        return "begin " + std::to_string(first) + " and size " + std::to_string(selected_count) + " go beyond the " +
               describe(x[i]) + " of dimension " + std::to_string(i);
      sliced.add(elements->count);
    } else {
      sliced.add(selected_count);               // negative if the size is unknown
    }
  }
  result = sliced;
  return {};
}

shape_error slice_by_size_grad(const shape& dy, const shape& x, int_span begin, int_span size, shape& result) {
  return check_slice_shape(slice_by_size, x, "dy", dy, result, begin, size);
}

shape_error split(const shape& x, int64_t axis, std::optional<int64_t> num_splits, int_span split_sizes,
                  std::span<shape> results) {
  const auto dim = normalize_axis(axis, x.rank);
  const int64_t result_count = static_cast<int64_t>(results.size()), axis_size = dim ? x[*dim] : 0;
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (num_splits && *num_splits != result_count)
    return "num_splits is " + std::to_string(*num_splits) + ", there are " + std::to_string(result_count) + " results";
  if (!split_sizes.is_given()) {
    if (!num_splits) return "num_splits or split_sizes is needed";
    if (axis_size >= 0 && axis_size % result_count != 0)
      return "size " + describe(axis_size) + " can't be cut into " + std::to_string(result_count) + " equal pieces";
  } else if (split_sizes.size() != results.size()) {
    return "split_sizes has " + std::to_string(split_sizes.size()) + " entries, there are " +
           std::to_string(result_count) + " results";
  }
  int128 total_size = 0;
  for (size_t i = 0; split_sizes.is_given() && i < results.size(); ++i) {
    if (split_sizes[i] < 0) return "split_sizes holds " + std::to_string(split_sizes[i]);
    total_size += split_sizes[i];
  }
  if (split_sizes.is_given() && axis_size >= 0 && total_size != axis_size)
    return "split_sizes add up to " + std::to_string(saturate(total_size)) + ", dimension " + std::to_string(*dim) +
           " has size " + describe(axis_size);
  for (size_t i = 0; i < results.size(); ++i) {
    results[i] = x;
    results[i][*dim] = split_sizes.is_given() ? split_sizes[i]
                       : axis_size < 0        ? shape::unknown
                                              : axis_size / result_count;
  }
  return {};
}

shape_error sliding_windows(const shape& x, int64_t axis, int64_t size, int64_t stride, shape& result) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (x.rank == shape::capacity) return std::string(too_many_dimensions);
  if (stride < 1) return "stride is " + std::to_string(stride) + ", not 1 or more";
  if (size < 1 || (x[*dim] >= 0 && size > x[*dim]))
    return "windows of " + std::to_string(size) + " do not fit into size " + describe(x[*dim]);
  shape windows;
  for (size_t i = 0; i < x.rank; ++i) {
    if (i != *dim) {
      windows.add(x[i]);
      continue;
    }
    windows.add(x[i] < 0 ? shape::unknown : (x[i] - size) / stride + 1);
    windows.add(size);
  }
  result = windows;
  return {};
}

}  // namespace QEF::shape_rules
