// The copy whose output elements are sums over the input.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"

namespace velt {

// For each position of `outputs` (run 1): the sum of the input elements at all offsets of `summands` from there, times
// the factor, converted, and stored or added to the output element. Along axes with an output stride of 0, positions
// are added up one after another; the caller has cleared the output if it does not accumulate.
//
// The order of the additions is fixed: from zero, the fastest axis of `summands` first. They are made in fp32, parts of
// long sums being joined in double precision; between integers, and between truth values, in the output's type; and in
// its 16-bit type, every step rounded, where the copy changes from one 16-bit type or int32 to another one without
// summands, or where `narrow_sums` asks for it and both types are equal.
void run_summed_copy(const loop_nest<2>& outputs, const loop_nest<1>& summands, size_t threads, void* to,
                     VELTDataType to_type, const void* from, VELTDataType from_type, const copy_terms& terms,
                     bool narrow_sums);

}  // namespace velt
