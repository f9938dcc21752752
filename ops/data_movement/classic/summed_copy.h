// Copies a tensor to a smaller one, in which each element is the sum of several input elements.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"

namespace velt {

// Computes an output element for each position of `output_nest`, whose runs have one element. The element is the sum of
// the input elements at all offsets of `sum_nest` from this position, multiplied by the factor in `copy_settings` and
// converted to the output's type. It replaces the old element, or is added to it if `copy_settings` accumulates.
//
// If an axis of `output_nest` has an output stride of 0, the results along this axis are added to the same element, in
// order. If `copy_settings` doesn't accumulate, the caller must set such an output to 0 first.
//
// Additions have a fixed order: sums start from 0, and the innermost axis of `sum_nest` comes first. The type of the
// sums is
//
// - the output's type, if both types are integers, or both are bool;
// - the output's 16-bit floating-point type, rounded after each addition, if both types are equal and `fp16_sums` is
//   set, or if an int32 or another 16-bit type is copied and `sum_nest` is empty;
// - fp32 otherwise. Long sums are split into partial sums, which are added in double precision.
void run_summed_copy(const loop_nest<2>& output_nest, const loop_nest<1>& sum_nest, size_t threads, void* out,
                     VELTDataType out_type, const void* in, VELTDataType in_type, const copy_options& copy_settings,
                     bool fp16_sums);

}  // namespace velt
