// Which elements a slice takes, when its bounds stand in a record, in further inputs, or some in each.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

#include <array>
#include <optional>

namespace velt {

// A count of -1 stands for a size that is not known yet. While shapes are deduced ahead, bounds may lack their values:
// the slice is then `provisional`, and the real one takes no more.
struct slice_bounds {
  std::array<axis_slice, max_rank> axes;
  size_t rank = 0;
  bool provisional = false;
  std::span<const axis_slice> all() const { return std::span(axes).first(rank); }
};

// One bound of a slice expression, `axis` of its "begin" or "end": nothing while it can't be known. `whole` is what a
// bound of that kind stands for. 0, or -1 after a message.
template <class Call>
int evaluate_slice_expr_bound(const Call& call, uint16_t word, int64_t stored, const char* side, size_t axis,
                              size_t next, int64_t whole, std::optional<int64_t>& value);

// Resolves the bounds of a slice of a tensor with these sizes. `Call` is an OpCall or a ShapeCall, `Record` one of the
// three slice records; bounds that are no constants are in the inputs from `next` on. 0, or a failure after a message.
template <class Call, class Record>
int read_bounds(const Call& call, const Record& record, std::span<const int64_t> sizes, size_t next,
                slice_bounds& result);

}  // namespace velt
