// The one strided copy: every operation that moves elements, in graphs and in the classic interface, lists the
// axes it walks and lets these functions find the fastest way.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"

#include <span>

namespace velt {

// Strides count elements of their own side; `from` may be negative or 0.
struct axis { size_t size = 1; ptrdiff_t to = 0, from = 0; };

// As few and as long runs as both sides allow, in the order of the output's memory. At most 9 axes; one of size
// 0 leaves nothing to do. Axes with an output stride of 0 come first and keep their order.
loop_nest<2> plan_copy(std::span<const axis> axes);

// Copies what the nest says, converting between different types as `convert_elements` does, on as many threads as
// the work is worth, or on the calling one alone. Writes no other element. Source and output don't overlap; or, on one
// thread, they start at the same address with the same strides, and the output's elements are not the larger ones.
// Types below 8 bits are moved as packed bits, and only in one run.
// Returns 0; -1, with nothing written, for types that cannot be copied or converted.
int run_copy(const loop_nest<2>& nest, bool single_thread, void* to, VELTDataType to_type, const void* from,
             VELTDataType from_type);

// The same with a conversion that is made already, on at most `threads` threads (0: as many as there are). Here axes
// may have an output stride of 0: with a conversion that accumulates, their elements are added up, one after another.
void run_copy(const loop_nest<2>& nest, size_t threads, void* to, const void* from,
              const element_conversion& conversion);

}  // namespace velt
