// Evaluates the bounds of slices, which are in a record, in further inputs, or in both.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

#include <array>
#include <optional>

namespace velt {

// The elements that a slice selects. A count of -1 is an unknown size. During shape inference, inputs may not have
// their values yet. Then the slice `is_provisional`, and selects at least as many elements as the final one.
struct slice_bounds {
  std::array<axis_slice, max_rank> axes;
  size_t rank = 0;
  bool is_provisional = false;
  std::span<const axis_slice> as_span() const { return std::span(axes).first(rank); }
};

// Evaluates a bound of a slice expression, which belongs to `axis` of the list "begin" or "end". Stores nullopt in
// `value` if the bound isn't known yet, and `default_value` if it is omitted. Returns 0, or logs an error and returns
// -1.
template <class Call>
int evaluate_slice_expr_bound(const Call& call, uint16_t encoded_kind, int64_t stored_value, const char* list_name,
                              size_t axis, size_t first_bound_input, int64_t default_value,
                              std::optional<int64_t>& value);

// Evaluates the bounds of a slice of a tensor with the given sizes. `Call` is an OpCall or a ShapeCall, and `Record`
// one of the three records of slices. Bounds that aren't constant are in the inputs from `first_bound_input` on.
// Returns 0, or logs an error and returns its code.
template <class Call, class Record>
int resolve_bounds(const Call& call, const Record& record, std::span<const int64_t> sizes, size_t first_bound_input,
                   slice_bounds& result);

}  // namespace velt
