#include "frontend/readers/readers.h"
#include "kernels/reduction/reduction.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler {
namespace {

// Reads the axes along which a reduction computes sums, maxima or other results, and sorts them. If the model doesn't
// state them, these are all axes, or the last one for functions that return indices, such as argmax. `parser` reads the
// operation of the model, and `parser->` accesses the new operation of the compiler.
void read_reduced_axes(OperationParser<op::reduce>& parser) {
  const size_t rank = parser->input("input")->rank();
  const bool has_single_axis = returns_indices(parser->function);
  const char* const parameter = has_single_axis ? "axis" : "axes";
  std::vector<int64_t>& axes = parser->axes;
  if (parser.find_constant_value(parameter)) {
    axes = parser.read_axes(parameter, rank);
  } else if (has_single_axis) {
    axes = {static_cast<int64_t>(rank) - 1};
  } else {
    axes.resize(rank);
    std::iota(axes.begin(), axes.end(), 0);
  }
  for (const int64_t axis : axes)
    if (axis < 0 || axis >= static_cast<int64_t>(rank)) fail_reading(parser->kind + ": an axis lies outside the input");
  std::ranges::sort(axes);
}

}  // namespace

// Returns the functions that convert reductions and `cumsum` of the model to the compiler's operations. Each entry
// lists the names of operators, the class of the operation that is created, and the steps that initialize it. For
// example, store_axis(&op::prefix_sum::axis, "axis") stores the constant argument "axis" in a member of the operation.
NamedReaders reduction_readers() {
  NamedReaders readers;
  // All reductions share one reader: the constructor of `op::reduce` finds the function by the name of the operator.
  const OpReader reduction_reader =
      make_reader<op::reduce>(store_input("input", "x"), read_reduced_axes,
                              store_constant(&op::reduce::keep_dims, "keep_dims"), store_output());
  for (const reduction_function& function : reduction_functions)
    if (function.operator_name) readers.push_back({function.operator_name, reduction_reader});
  add_readers(readers, {"cumsum"},
              make_reader<op::prefix_sum>(store_input("input", "x"), store_axis(&op::prefix_sum::axis, "axis"),
                                          store_constant(&op::prefix_sum::exclusive, "exclusive"),
                                          store_constant(&op::prefix_sum::reverse, "reverse"), store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
