// Which elements a slice takes, when its bounds stand in a record, in further inputs, or some in each.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

#include <array>

namespace velt {

// A count of -1 stands for a size that is not known yet. While shapes are deduced ahead, bounds may lack their values:
// the slice is then `provisional`, and the real one takes no more.
struct slice_bounds {
  std::array<axis_slice, max_rank> axes;
  size_t rank = 0;
  bool provisional = false;
  std::span<const axis_slice> all() const { return std::span(axes).first(rank); }
};

// Resolves the bounds of a slice of a tensor with these sizes. `Call` is an OpCall or a ShapeCall, `Record` one of the
// two slice records; bounds that are no constants are in the inputs from `next` on. 0, or a failure after a message.
template <class Call, class Record>
int read_bounds(const Call& call, const Record& record, std::span<const int64_t> sizes, size_t next,
                slice_bounds& result);

}  // namespace velt
