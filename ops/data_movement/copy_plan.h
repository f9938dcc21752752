// Strided copies. All operations that move elements use them, in graphs and in the C interface. Callers list the axes
// to iterate over. `plan_copy` converts the axes to a loop nest, and `run_copy` chooses the fastest algorithm for the
// nest.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"
#include "platform/parallel.h"

#include <span>

namespace velt {

// A loop of a copy: its number of iterations, and the distance between the elements of successive iterations in the
// output and in the input. Strides are in elements, and `in_stride` may be negative or 0.
struct copy_axis { size_t size = 1; ptrdiff_t out_stride = 0, in_stride = 0; };

// Returns the loop nest of a copy along up to 9 axes. Contiguous elements are merged into runs, and loops are ordered
// like the output's memory. The nest is empty if an axis has size 0. Axes with an output stride of 0, which sum up
// elements, become the innermost loops and keep their order.
loop_nest<2> plan_copy(std::span<const copy_axis> axes);

// Copies all elements of a loop nest from `in` to `out`. If the types differ, elements are converted like in
// `convert_elements`. Large copies use up to `max_threads` threads (0: no limit). Output elements outside the nest
// aren't written.
//
// Input and output must not overlap, with one exception: on a single thread, they may start at the same address if
// their strides are equal and the output's elements aren't larger than the input's. Elements of less than 8 bits are
// copied as packed bits, and must be a single run.
//
// Returns 0 on success. If the types can't be copied or converted, returns -1 and writes nothing.
int run_copy(const loop_nest<2>& nest, size_t max_threads, void* out, VELTDataType out_type, const void* in,
             VELTDataType in_type);

// Copies all elements of a loop nest with the given conversion, on up to `max_threads` threads. Axes may have an output
// stride of 0 if the conversion accumulates. Elements along such an axis are added up in order.
void run_copy(const loop_nest<2>& nest, size_t max_threads, void* out, const void* in,
              const element_conversion& conversion);

}  // namespace velt
