// Plans and executes the reductions of graphs, at run time and for constant folding.
#pragma once

#include "kernels/reduction/reduction.h"

namespace velt {

struct graph_reduction {
  VELTReductionFunction function = 0;
  uint32_t axes = 0;                     // mask of reduced axes: bit k for axis k of the input
  bool keep_dims = false;                // whether reduced axes remain in the output, with size 1
  float epsilon = 0;
  size_t threads = 0;                    // maximum number of threads; 0 for all cores
  VELTDataType compute_type = 0;         // type for computations that the model requests; doesn't change results
  bool operator==(const graph_reduction&) const = default;
};

// A reduction that was planned for tensors of given shapes. The addresses of the tensors in `args` can be set later,
// before `execute` is called.
struct planned_reduction {
  reduction args;
  reduction_plan plan;
  bool warns_about_compute_type = false;  // `execute` logs a warning that the requested compute type isn't supported

  void execute() const;
};
// Plans a reduction. Returns nullopt if the sizes of the output don't match the input. The types and ranks of the
// tensors must be valid.
std::optional<planned_reduction> plan_reduction_for_graph(const graph_reduction& reduction, const view& output,
                                                          const view& input);

}  // namespace velt
