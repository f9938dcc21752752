#include "frontend/readers/readers.h"
#include "kernels/reduction/reduction.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler {
namespace {

void read_reduced_axes(OperationParser<op::reduce>& parser) {
  const auto rank = static_cast<int64_t>(parser->input("input")->rank());
  const bool takes_single_axis = returns_indices(parser->function);
  const char* const parameter = takes_single_axis ? "axis" : "axes";
  std::vector<int64_t>& axes = parser->axes;
  if (parser.find_constant_value(parameter)) {
    axes = parser.read_ints(parameter);
    for (int64_t& axis : axes) axis += axis < 0 ? rank : 0;
  } else {
    axes.resize(takes_single_axis ? 1 : static_cast<size_t>(rank));
    std::iota(axes.begin(), axes.end(), takes_single_axis ? rank - 1 : 0);
  }
  if (std::ranges::any_of(axes, [&](int64_t axis) { return axis < 0 || axis >= rank; }))
    parser.fail(parser->kind + ": an axis lies outside the input");
  std::ranges::sort(axes);
}

}  // namespace

NamedReaders reduction_readers() {
  NamedReaders readers;
  const OpReader reduction_reader =
      make_reader<op::reduce>(store_input("input", "x"), read_reduced_axes,
                              store_constant(&op::reduce::keep_dims, "keep_dims"), store_output());
  for (const reduction_function& function : reduction_functions)
    if (function.operator_name) readers.push_back({function.operator_name, reduction_reader});
  add_readers(readers, {"cumsum"},
              make_reader<op::prefix_sum>(store_input("input", "x"), store_axis(&op::prefix_sum::axis, "axis", 0),
                                          store_constant(&op::prefix_sum::exclusive, "exclusive"),
                                          store_constant(&op::prefix_sum::reverse, "reverse"), store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
