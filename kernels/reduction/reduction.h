// Reductions of any axes of a tensor: sums, means, maxima, minima, norms, argmax and others.
#pragma once

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "kernels/reduction/kernel_tables.h"

#include <velt/reduction.h>

namespace velt {

// Function that is applied to the accumulator of each group at the end.
enum class reduction_epilogue : uint8_t { none, mean, square_root, logarithm, index };

struct reduction_function {
  VELTReductionFunction function;
  const char* operator_name;       // operator in models; null if only layers of the C interface have the function
  reduction_op op;
  reduction_epilogue epilogue;
  reduction_derivative derivative;  // formula of the gradient; `none` if the function has no gradient
};

inline constexpr reduction_function reduction_functions[] = {
    {VELTReductionMax, "reduce_max", reduction_op::maximum, reduction_epilogue::none, reduction_derivative::if_equal},
    {VELTReductionMin, "reduce_min", reduction_op::minimum, reduction_epilogue::none, reduction_derivative::if_equal},
    {VELTReductionArgMax, "reduce_argmax", reduction_op::argmax, reduction_epilogue::index, reduction_derivative::none},
    {VELTReductionArgMin, "reduce_argmin", reduction_op::argmin, reduction_epilogue::index, reduction_derivative::none},
    {VELTReductionMean, "reduce_mean", reduction_op::sum, reduction_epilogue::mean,
     reduction_derivative::divided_by_count},
    {VELTReductionMeanNonZero, nullptr, reduction_op::sum, reduction_epilogue::mean, reduction_derivative::none},
    {VELTReductionSum, "reduce_sum", reduction_op::sum, reduction_epilogue::none, reduction_derivative::unscaled},
    {VELTReductionSumSquare, "reduce_sum_square", reduction_op::sum_of_squares, reduction_epilogue::none,
     reduction_derivative::times_twice_element},
    {VELTReductionSumLog, nullptr, reduction_op::sum_of_logs, reduction_epilogue::none,
     reduction_derivative::divided_by_element},
    {VELTReductionL1Norm, "reduce_l1_norm", reduction_op::sum_of_magnitudes, reduction_epilogue::none,
     reduction_derivative::times_sign},
    {VELTReductionAny, nullptr, reduction_op::any, reduction_epilogue::none, reduction_derivative::none},
    {VELTReductionAll, nullptr, reduction_op::all, reduction_epilogue::none, reduction_derivative::none},
    {VELTReductionL2Norm, "reduce_l2_norm", reduction_op::sum_of_squares, reduction_epilogue::square_root,
     reduction_derivative::times_element_over_norm},
    {VELTReductionLogSumExp, "reduce_log_sum_exp", reduction_op::sum_of_exps, reduction_epilogue::logarithm,
     reduction_derivative::times_softmax},
    {VELTReductionProd, "reduce_prod", reduction_op::product, reduction_epilogue::none,
     reduction_derivative::times_result_over_element},
    {VELTReductionLogSum, "reduce_log_sum", reduction_op::sum, reduction_epilogue::logarithm,
     reduction_derivative::divided_by_sum},
};

// Returns the properties of a reduction function, or null if the function is unknown.
constexpr const reduction_function* find_reduction_function(VELTReductionFunction function) {
  for (const reduction_function& entry : reduction_functions)
    if (entry.function == function) return &entry;
  return nullptr;
}
constexpr bool returns_indices(VELTReductionFunction function) {
  return function == VELTReductionArgMax || function == VELTReductionArgMin;
}

// Whether the function can reduce elements of `input_type` to results of `output_type`.
bool supports_reduction(VELTReductionFunction function, VELTDataType input_type, VELTDataType output_type);

// Order of the additions, which affects rounding.
enum class summation_order : uint8_t {
  graph,        // contiguous elements are added in the order of `row_sum` (kernels/simd/row_sum.h); the loops over
                // all other reduced axes that can't be merged are reversed: the outermost becomes the innermost
  adjacent_axes,  // for packed tensors whose reduced axes are adjacent; long rows have eight partial sums
  separate_axes,  // for packed tensors with kept axes between the reduced ones
  strided       // for tensors that aren't packed
};

// Returns the order of additions for classic layers, which are the layers of the C interface that run without a graph.
// `is_packed` tells whether both tensors are packed. The output has size 1 along the reduced axes.
summation_order classic_layer_sum_order(bool is_packed, const view& input, const view& output);

// Arguments of a reduction. The input, the output and the weights have the same rank.
// - `weights` has one weight for each input element, or no data.
// - The output has the sizes of the input. Its sizes along the reduced axes are ignored.
// - Argmax and argmin return indices along the only reduced axis that has more than one element.
struct reduction {
  VELTReductionFunction function = 0;
  float epsilon = 0;
  summation_order sum_order = summation_order::graph;
  innermost_axis innermost = innermost_axis::last;
  uint32_t reduced_axes = 0;
  view input, output, weights;
  size_t threads = 0;              // maximum number of threads; 0: all cores
};

// Computes every element of the output. The types must be supported (see `supports_reduction`). The result of an empty
// group is the initial value of the function, such as 0 for a sum and 1 for a product, except that a mean is NaN, or 0
// for int32. Results don't depend on the number of threads.
void reduce(const reduction& args);

// Loop nests of a reduction, which depend only on the shapes. Callers that reduce tensors of the same shape repeatedly
// create the plan once.
struct reduction_plan : axis_plan<3> {   // operands: input, output, weights
  bool has_contiguous_elements = false;  // whether the elements of each group are contiguous, and there are no weights
  // Number of adjacent groups that are folded together, such as 3 for the coordinates x, y and z of many points.
  // `group_nest` then only iterates over the points.
  size_t adjacent_group_count = 1;
};
reduction_plan plan_reduction(const reduction& args);
void reduce(const reduction& args, const reduction_plan& plan);

}  // namespace velt
