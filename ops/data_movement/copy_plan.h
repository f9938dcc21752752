// The strided copy behind everything that moves data: from one tensor into another, converted where the types differ.
#pragma once

#include "foundation/loop_nest.h"

#include <velt/types.h>

#include <span>

namespace velt {

// One dimension of what moves; strides in elements.
struct axis { size_t size; ptrdiff_t to, from; };

// The same copy in as few and as long runs as possible. A size of 0 gives a run of 0.
loop_nest<2> plan_copy(std::span<const axis> axes);

// 0, or -1 with nothing written when there is no conversion between the types. Types below 8 bits only move as they
// are, in one run.
int run_copy(const loop_nest<2>& plan, bool single_thread, void* to, VELTDataType to_type, const void* from,
             VELTDataType from_type);

}  // namespace velt
