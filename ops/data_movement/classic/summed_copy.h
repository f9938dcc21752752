// A copy whose output elements are sums over the input.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"

namespace velt {

// Computes an output element for each position of `output_nest`, whose runs have one element. It is the sum of the
// input elements at all offsets of `sum_nest` from this position, multiplied by the factor and converted. It is stored,
// or added to the old element. Axes with an output stride of 0 accumulate in the output, in order. Unless `terms` says
// to accumulate, the caller must set the output to 0 first.
//
// The order of additions is fixed: sums start from 0, and the innermost axis of `sum_nest` comes first. The type of the
// sums is
// - the output's type, if both types are integers, or both are bool;
// - the output's 16-bit floating-point type, rounded after each step, if both types are equal and `fp16_sums` is set,
//   or if an int32 or another 16-bit type is copied without summands;
// - fp32 otherwise. Long sums are split, and their parts are added in double precision.
void run_summed_copy(const loop_nest<2>& output_nest, const loop_nest<1>& sum_nest, size_t threads, void* out,
                     VELTDataType out_type, const void* in, VELTDataType in_type, const copy_options& terms,
                     bool fp16_sums);

}  // namespace velt
