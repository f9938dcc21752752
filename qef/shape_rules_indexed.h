// Shape rules of gathers and scatters, slices and splits.
#pragma once

#include "qef/shape_rule_parts.h"

namespace QEF::shape_rules {

// Shape rules of gathers and scatters.
shape_error gather(const shape& x, const shape& indices, int64_t axis, int64_t batch_dims, shape& result);
shape_error gather_along_axis(const shape& x, const shape& indices, int64_t axis, shape& result);
shape_error gather_nd(const shape& x, const shape& indices, int64_t batch_dims, shape& result);
shape_error scatter(const shape& data, const shape& indices, const shape& updates, int64_t axis, shape& result);
shape_error scatter_along_axis(const shape& data, const shape& indices, const shape& updates, int64_t axis,
                               shape& result);
shape_error scatter_nd(const shape& data, const shape& indices, const shape& updates, shape& result);

// Shape rules of slices. Each mask has one boolean per axis.
shape_error slice_by_index(const shape& x, int_span begin, int_span end, int_span stride, int_span begin_mask,
                           int_span end_mask, int_span squeeze_mask, shape& result);
shape_error slice_update(const shape& x, const shape& update, int_span begin, int_span end, int_span stride,
                         int_span begin_mask, int_span end_mask, int_span squeeze_mask, shape& result);
shape_error slice_by_index_grad(const shape& dy, const shape& x, int_span begin, int_span end, int_span stride,
                                int_span begin_mask, int_span end_mask, int_span squeeze_mask, shape& result);
shape_error slice_by_size(const shape& x, int_span begin, int_span size, shape& result);
shape_error slice_by_size_grad(const shape& dy, const shape& x, int_span begin, int_span size, shape& result);
// Shape rule of `split`. If `split_sizes` is omitted, all results have the same size, and `num_splits` is required. If
// `num_splits` is set, it must equal the number of results.
shape_error split(const shape& x, int64_t axis, std::optional<int64_t> num_splits, int_span split_sizes,
                  std::span<shape> results);
shape_error sliding_windows(const shape& x, int64_t axis, int64_t size, int64_t stride, shape& result);

}  // namespace QEF::shape_rules
