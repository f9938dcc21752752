// Reductions of any axes of a tensor: sums, means, maxima, minima, norms, argmax and others.
#pragma once

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "kernels/reduction/kernel_tables.h"

#include <velt/reduction.h>

namespace velt {

// The function that is applied to the accumulator of each group.
enum class reduction_epilogue : uint8_t { none, mean, square_root, logarithm, index };

struct reduction_function {
  VELTReductionFunction function;
  const char* operator_name;       // null if only classic layers have the function
  reduction_step step;
  reduction_epilogue epilogue;
  reduction_slope slope;           // for the gradient
};

inline constexpr reduction_function reduction_functions[] = {
    {VELTReductionMax, "reduce_max", reduction_step::maximum, reduction_epilogue::none, reduction_slope::where_equal},
    {VELTReductionMin, "reduce_min", reduction_step::minimum, reduction_epilogue::none, reduction_slope::where_equal},
    {VELTReductionArgMax, "reduce_argmax", reduction_step::argmax, reduction_epilogue::index, reduction_slope::none},
    {VELTReductionArgMin, "reduce_argmin", reduction_step::argmin, reduction_epilogue::index, reduction_slope::none},
    {VELTReductionMean, "reduce_mean", reduction_step::sum, reduction_epilogue::mean, reduction_slope::over_count},
    {VELTReductionMeanNonZero, nullptr, reduction_step::sum, reduction_epilogue::mean, reduction_slope::none},
    {VELTReductionSum, "reduce_sum", reduction_step::sum, reduction_epilogue::none, reduction_slope::one},
    {VELTReductionSumSquare, "reduce_sum_square", reduction_step::squares, reduction_epilogue::none,
     reduction_slope::twice_element},
    {VELTReductionSumLog, nullptr, reduction_step::logarithms, reduction_epilogue::none, reduction_slope::reciprocal},
    {VELTReductionL1Norm, "reduce_l1_norm", reduction_step::magnitudes, reduction_epilogue::none,
     reduction_slope::sign},
    {VELTReductionAny, nullptr, reduction_step::any, reduction_epilogue::none, reduction_slope::none},
    {VELTReductionAll, nullptr, reduction_step::all, reduction_epilogue::none, reduction_slope::none},
    {VELTReductionL2Norm, "reduce_l2_norm", reduction_step::squares, reduction_epilogue::square_root,
     reduction_slope::over_norm},
    {VELTReductionLogSumExp, "reduce_log_sum_exp", reduction_step::exponentials, reduction_epilogue::logarithm,
     reduction_slope::softmax},
    {VELTReductionProd, "reduce_prod", reduction_step::product, reduction_epilogue::none,
     reduction_slope::other_factors},
    {VELTReductionLogSum, "reduce_log_sum", reduction_step::sum, reduction_epilogue::logarithm,
     reduction_slope::reciprocal_of_sum},
};

// Returns null for an unknown function.
constexpr const reduction_function* find_reduction_function(VELTReductionFunction function) {
  for (const reduction_function& entry : reduction_functions)
    if (entry.function == function) return &entry;
  return nullptr;
}
constexpr bool returns_indices(VELTReductionFunction function) {
  return function == VELTReductionArgMax || function == VELTReductionArgMin;
}

// Whether a function can reduce elements of `input_type` to results of `output_type`.
bool supports_reduction(VELTReductionFunction function, VELTDataType input_type, VELTDataType output_type);

// The order of additions, on which rounding depends.
enum class reduction_order : uint8_t {
  graph,        // rows in the order of `row_sum`; of several axes that can't be merged, the outermost is the innermost
                // loop
  adjacent_axes,  // adjacent axes of packed tensors; long rows have eight partial sums
  separate_axes,  // other axes of packed tensors
  strided       // tensors that aren't packed
};

// Returns the order that classic layers use. The output has size 1 along reduced axes. `is_packed`: both tensors are
// packed.
reduction_order classic_layer_order(bool is_packed, const view& input, const view& output);

// Input, output and weights have the same rank. There is a weight for each input element, or `weights` has no data. The
// output has the sizes of the input, except along reduced axes, where its size is ignored. Argmax and argmin return
// indices along the only reduced axis that has more than one element.
struct reduction {
  VELTReductionFunction function = 0;
  float epsilon = 0;
  reduction_order order = reduction_order::graph;
  innermost_axis innermost = innermost_axis::last;
  uint32_t reduced_axes = 0;
  view input, output, weights;
  size_t threads = 0;              // maximum; 0: all cores
};

// Computes every element of the output. The types must be supported (`supports_reduction`). The result of an empty
// group is the initial value of the function, such as 0 for a sum and 1 for a product. A mean is NaN then, or 0 for
// int32. Results don't depend on the number of threads.
void reduce(const reduction& args);

// What doesn't depend on the data. Callers that reduce tensors of the same shape repeatedly create the plan once.
struct reduction_plan : axis_plan<3> {   // of input, output and weights
  bool has_contiguous_members = false;   // so that each group is a row
  // If a few groups are adjacent, such as x, y and z of many points, they are folded together. `groups` then has only
  // the first one of each item, here of each point.
  size_t adjacent_groups = 1;
};
reduction_plan plan_reduction(const reduction& args);
void reduce(const reduction& args, const reduction_plan& plan);

}  // namespace velt
