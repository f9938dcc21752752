// The strided copy behind all operations that move elements, in graphs and in classic layers. They list the axes to
// iterate over, and these functions choose the fastest algorithm.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"

#include <span>

namespace velt {

// Strides are in elements of the respective tensor. `in_stride` may be negative or 0.
struct copy_axis { size_t size = 1; ptrdiff_t out_stride = 0, in_stride = 0; };

// Plans a copy with as few and as long runs as both sides allow, in the order of the output's memory. Takes up to 9
// axes. If one has size 0, the nest is empty. Axes with an output stride of 0 become the innermost loops, and keep
// their order.
loop_nest<2> plan_copy(std::span<const copy_axis> axes);

// Copies the elements of a loop nest. If the types differ, it converts as `convert_elements` does. Large copies use
// several threads, unless `single_thread` is set. No other elements of the output are written.
//
// Input and output must not overlap, with one exception: on a single thread they may start at the same address with
// equal strides, if the output's elements aren't larger than the input's. Elements of less than 8 bits are copied as
// packed bits, and must be a single run.
//
// Returns 0, or -1 if the types can't be copied or converted. Then nothing is written.
int run_copy(const loop_nest<2>& nest, bool single_thread, void* out, VELTDataType out_type, const void* in,
             VELTDataType in_type);

// The same with a given conversion, on at most `threads` threads (0: all). Here, axes may have an output stride of 0:
// if the conversion accumulates, their elements are summed up in order.
void run_copy(const loop_nest<2>& nest, size_t threads, void* out, const void* in,
              const element_conversion& conversion);

}  // namespace velt
