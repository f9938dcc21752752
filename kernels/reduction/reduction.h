// Many elements become one: sums, means, extremes, norms and their places, over any dimensions of any tensor.
#pragma once

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "kernels/reduction/kernel_tables.h"

#include <velt/reduction.h>

namespace velt {

// What becomes of a group's state.
enum class reduction_finish : uint8_t { none, mean, root, logarithm, position };

struct reduction_function {
  VELTReductionFunction code;
  const char* name;                // the operator's; null where only layers have the function
  reduction_step step;
  reduction_finish finish;
  reduction_slope slope;           // of the gradient
};

inline constexpr reduction_function reduction_functions[] = {
    {VELTReductionMax, "reduce_max", reduction_step::maximum, reduction_finish::none, reduction_slope::where_equal},
    {VELTReductionMin, "reduce_min", reduction_step::minimum, reduction_finish::none, reduction_slope::where_equal},
    {VELTReductionArgMax, "reduce_argmax", reduction_step::argmax, reduction_finish::position, reduction_slope::none},
    {VELTReductionArgMin, "reduce_argmin", reduction_step::argmin, reduction_finish::position, reduction_slope::none},
    {VELTReductionMean, "reduce_mean", reduction_step::sum, reduction_finish::mean, reduction_slope::share},
    {VELTReductionMeanNonZero, nullptr, reduction_step::sum, reduction_finish::mean, reduction_slope::none},
    {VELTReductionSum, "reduce_sum", reduction_step::sum, reduction_finish::none, reduction_slope::one},
    {VELTReductionSumSquare, "reduce_sum_square", reduction_step::squares, reduction_finish::none,
     reduction_slope::twice_element},
    {VELTReductionSumLog, nullptr, reduction_step::logarithms, reduction_finish::none, reduction_slope::reciprocal},
    {VELTReductionL1Norm, "reduce_l1_norm", reduction_step::magnitudes, reduction_finish::none, reduction_slope::sign},
    {VELTReductionAny, nullptr, reduction_step::any, reduction_finish::none, reduction_slope::none},
    {VELTReductionAll, nullptr, reduction_step::all, reduction_finish::none, reduction_slope::none},
    {VELTReductionL2Norm, "reduce_l2_norm", reduction_step::squares, reduction_finish::root,
     reduction_slope::over_root},
    {VELTReductionLogSumExp, "reduce_log_sum_exp", reduction_step::exponentials, reduction_finish::logarithm,
     reduction_slope::softmax},
    {VELTReductionProd, "reduce_prod", reduction_step::product, reduction_finish::none, reduction_slope::other_factors},
    {VELTReductionLogSum, "reduce_log_sum", reduction_step::sum, reduction_finish::logarithm,
     reduction_slope::reciprocal_of_sum},
};

// Null for a code that names no function.
constexpr const reduction_function* find_reduction_function(VELTReductionFunction code) {
  for (const reduction_function& row : reduction_functions)
    if (row.code == code) return &row;
  return nullptr;
}
constexpr bool finds_position(VELTReductionFunction code) {
  return code == VELTReductionArgMax || code == VELTReductionArgMin;
}

// Whether a function turns elements of one type into the other.
bool has_reduction(VELTReductionFunction function, VELTDataType from, VELTDataType to);

// How sums are formed: what decides their last bits.
enum class reduction_order : uint8_t {
  graph,        // rows as `row_sum` adds them; of several dimensions that don't merge the outermost turns fastest
  block,        // neighbouring dimensions of packed tensors; long rows in eight parts
  scattered,    // other dimensions of packed tensors
  strided       // tensors with gaps
};

// The order of the classic layers. The output has size 1 where dimensions are reduced; `packed`: neither side has gaps.
reduction_order order_of_layers(bool packed, const view& input, const view& output);

// Input, output and weights have one rank and hold their data. A weight belongs to each element of the input; without
// data there are none. The output has the input's sizes where `covered` has no bit, and is not looked at elsewhere.
// Positions are those along the one covered dimension that has more than one element.
struct reduction {
  VELTReductionFunction function = 0;
  float epsilon = 0;
  reduction_order order = reduction_order::graph;
  fastest innermost = fastest::last;
  uint32_t covered = 0;
  view input, output, weights;
  size_t threads = 0;              // at most; 0: all
};

// Writes every element of the output. The function must have the types. Groups without elements get what the function
// starts from: a sum of 0, a product of 1, a mean that is NaN, or 0 for int32. Results don't depend on the threads.
void reduce(const reduction& work);

// What follows from everything but the data: who reduces tensors of the same shape again and again finds it once.
struct reduction_plan : axis_plan<3> {   // of input, output and weights
  bool has_rows = false;                 // members are neighbours
  // Groups that are neighbours by the few, such as x, y and z of each of many points, are folded together: `groups` has
  // the first one of each item, here of each point.
  size_t neighbours = 1;
};
reduction_plan plan_reduction(const reduction& work);
void reduce(const reduction& work, const reduction_plan& plan);

}  // namespace velt
