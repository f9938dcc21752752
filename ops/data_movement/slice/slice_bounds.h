// Evaluates the bounds of slices, which are constants or values of inputs.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

#include <array>
#include <optional>

namespace velt {

// The range that a slice selects in each dimension. `count` is -1 if the size of the dimension isn't known. During
// shape inference, the values of inputs may not be known yet. In this case, `has_unknown_values` is set, and the ranges
// have at least as many elements as they will have with the final values.
struct slice_bounds {
  std::array<axis_slice, max_rank> axes;
  size_t rank = 0;
  bool has_unknown_values = false;
  std::span<const axis_slice> as_span() const { return std::span(axes).first(rank); }
};

// Evaluates the bounds of a slice of a tensor with the given sizes. The bounds are constants in the operation's
// parameters, or values of inputs, beginning with input number `first_bounds_input`. `Call` is `OpCall` or `ShapeCall`.
// `Params` is the type of the parameters: `velt_graph_slice_by_index_params`, `velt_graph_slice_by_size_params` or
// `velt_graph_slice_expr_params`. Returns 0 on success. Otherwise logs an error and returns an error code.
template <class Call, class Params>
int resolve_bounds(const Call& call, const Params& params, std::span<const int64_t> sizes, size_t first_bounds_input,
                   slice_bounds& bounds);

// Evaluate the begin or the end of a slice in dimension `axis`. An omitted begin is 0, and an omitted end is
// `axis_size`. Set `value` to nullopt if the bound isn't known yet. Return 0 on success. Otherwise log an error and
// return another value.
template <class Call>
int evaluate_slice_begin(const Call& call, const velt_graph_slice_expr_params& params, size_t axis,
                         size_t first_bounds_input, std::optional<int64_t>& value);
template <class Call>
int evaluate_slice_end(const Call& call, const velt_graph_slice_expr_params& params, size_t axis, int64_t axis_size,
                       size_t first_bounds_input, std::optional<int64_t>& value);

}  // namespace velt
